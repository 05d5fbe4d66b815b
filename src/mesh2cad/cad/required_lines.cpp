// Lines that the caller wants to find in the new mesh, point for point. Each lies along curves of the CAD, edges or
// wires, that have its reference as their tag: every point goes to the nearest of them, where one ends and the next
// begins to both. Curves with the same tag beside the line are left to other lines and to the mesher.
#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "mesh2cad/cad/build.h"
#include "sizing/cad_entities.h"
#include "sizing/cad_properties.h"

constexpr int no_curve = -1;
constexpr double near_support = 1e-3;     // squared distances, in parts of the squared length of a segment
constexpr double near_arc = 4e-2;         // likewise, where the curve bends away from its segments
constexpr double near_extremity = 1e-5;   // in parts of a segment
constexpr double closing_distance = 1e-9; // squared, in parts of the squared length of the first segment

struct reference_line {
    int reference = 0;
    int count = 0;
    const int32_t *ids = nullptr; // of its points; they become their tags
    const vec3 *points = nullptr;
    bool closed = false; // the last point is the first one again, and is left out
};

// A point of a line on a curve.
struct imposed_point {
    int point = 0; // of the line, from 0
    double t = 0;
    vec2 uv;
};

struct point_fit {
    double distance2 = INFINITY; // from the curve
    bool at_end = false;         // nearest to one of the two ends
};

struct line_curve {
    orvel_cad_face *face = nullptr; // of an edge
    orvel_cad_edge *edge = nullptr;
    orvel_cad_wire *wire = nullptr; // one of the two
    int id = 0;
    int support_count = 0;
    const double *t = nullptr;
    const vec2 *uv = nullptr; // of an edge
    const vec3 *xyz = nullptr;

    buffer<imposed_point> candidates;                            // in the order of the curve
    buffer<point_fit> fits;                                      // by point of the line
    double start_distance2 = INFINITY, end_distance2 = INFINITY; // of the points there
};

static int refuse(const mesh2cad_context &context, const reference_line &line, const char *why)
{
    char text[200];
    format_text(text, "The required line %ld %s\n", line.reference, why);
    mesh2cad_report(context, 0, text, nullptr, 0);
    return status_error;
}

// ---- Points on a curve ----

// The segment of the curve that is nearest to a point, 0 when all are too far; `along` is the place on it.
static int nearest_segment(const line_curve &e, const vec3 &p, double most, double &distance2, double &along)
{
    int nearest = 0;
    distance2 = INFINITY;
    for (int s = 1; s < e.support_count; s++) {
        double at;
        const double d = point_segment_dist2(p, e.xyz[s - 1], e.xyz[s], at);
        if (d < distance2 && d <= most * length2(e.xyz[s] - e.xyz[s - 1])) {
            nearest = s;
            distance2 = d;
            along = at;
        }
    }
    return nearest;
}

// Notes a point that is nearer to an end than those before it.
static bool comes_nearer(double distance2, double &least)
{
    const bool nearer = distance2 < least;
    least = std::min(least, distance2);
    return nearer;
}

// Whether a point is on a curve: on its segment s, or on the surface there when that is bent.
static bool is_on(const line_curve &e, const vec3 &p, int s, const vec2 &uv, double distance2)
{
    vec3 on_face;
    const double most2 = near_support * length2(e.xyz[s] - e.xyz[s - 1]);
    return distance2 <= most2 ||
           (e.face && surface_point(e.face, uv, on_face) == status_ok && length2(p - on_face) <= most2);
}

static int project_line(const mesh2cad_context &context, const reference_line &line, line_curve &e)
{
    const double most = context.quadratic ? near_arc : near_support;
    TRY(e.fits.resize_for_overwrite(line.count));
    e.fits.fill({});
    for (int i = 0; i < line.count - (line.closed ? 1 : 0); i++) {
        point_fit &fit = e.fits[i];
        double along = 0;
        const int s = nearest_segment(e, line.points[i], most, fit.distance2, along);
        const vec2 uv = s && e.uv ? e.uv[s - 1] + along * (e.uv[s] - e.uv[s - 1]) : vec2{};
        if (!s || !is_on(e, line.points[i], s, uv, fit.distance2)) {
            fit.distance2 = INFINITY;
            continue;
        }
        if (s == 1 && along < near_extremity)
            fit.at_end = comes_nearer(fit.distance2, e.start_distance2);
        else if (s == e.support_count - 1 && along > 1 - near_extremity)
            fit.at_end = comes_nearer(fit.distance2, e.end_distance2);
        TRY(e.candidates.append({i, e.t[s - 1] + along * (e.t[s] - e.t[s - 1]), uv}));
    }
    std::sort(e.candidates.begin(), e.candidates.end(), [](const imposed_point &a, const imposed_point &b) {
        return a.t != b.t ? a.t < b.t : a.point < b.point;
    });
    return status_ok;
}

// ---- The curves of a line ----

static int read_support(line_curve &e)
{
    const double *uv = nullptr, *xyz = nullptr;
    TRY(e.edge ? orvel_cad_edge_get_support_vertices(e.edge, &e.support_count, &e.t, &uv, &xyz)
               : orvel_cad_wire_get_support_vertices(e.wire, &e.support_count, &e.t, &xyz));
    e.uv = reinterpret_cast<const vec2 *>(uv);
    e.xyz = reinterpret_cast<const vec3 *>(xyz);
    return status_ok;
}

// Every curve counts once, on the first face that has it, and for the first line that runs along it.
static int collect_curves(orvel_cad *cad, const reference_line &line, const int_set &taken,
                          owned_row<line_curve> &curves)
{
    int_set seen;
    TRY(hash_resize(seen, 11, 0));
    const auto take = [&](orvel_cad_face *face, orvel_cad_edge *edge, orvel_cad_wire *wire) {
        int32_t tag = 0, id = 0;
        TRY(edge ? orvel_cad_edge_get_tag(edge, &tag) : orvel_cad_wire_get_tag(wire, &tag));
        TRY(edge ? orvel_cad_edge_get_id(edge, &id) : orvel_cad_wire_get_id(wire, &id));
        if (tag != line.reference || hash_find(taken, id) || hash_find(seen, id))
            return status_ok;
        auto found = owned<line_curve>::make();
        if (!found)
            return status_no_memory;
        found->face = face;
        found->edge = edge;
        found->wire = wire;
        found->id = id;
        TRY(hash_stored(hash_insert(seen, id)));
        TRY(read_support(*found));
        return curves.append(std::move(found));
    };
    TRY(cad_visit_faces(cad, [&](orvel_cad_face *face) {
        return cad_visit_edges(face, [&](orvel_cad_edge *edge) { return take(face, edge, nullptr); });
    }));
    return cad_visit_wires(cad, [&](orvel_cad_wire *wire) { return take(nullptr, nullptr, wire); });
}

// The curve that a point is nearest to.
static int curve_of(const owned_row<line_curve> &curves, int point)
{
    int best = no_curve;
    for (int e = 0; e < curves.count(); e++)
        if (curves[e]->fits[point].distance2 < (best == no_curve ? INFINITY : curves[best]->fits[point].distance2))
            best = e;
    return best;
}

static int keep_own_points(const owned_row<line_curve> &curves, int e, buffer<imposed_point> &kept)
{
    kept.clear();
    for (const imposed_point &at : curves[e]->candidates) {
        const int best = curve_of(curves, at.point);
        if (best == e || (curves[e]->fits[at.point].at_end && curves[best]->fits[at.point].at_end))
            TRY(kept.append(at));
    }
    return status_ok;
}

// Whether a line runs along a curve, and doesn't only touch its ends: it has a point between them, or goes from one
// point to the next there.
static bool runs_along(const reference_line &line, const line_curve &e, const buffer<imposed_point> &kept)
{
    for (int i = 0; i < kept.count; i++) {
        const int step = i > 0 ? std::abs(kept[i].point - kept[i - 1].point) : 0;
        if (!e.fits[kept[i].point].at_end || step == 1 || (line.closed && step == line.count - 2))
            return true;
    }
    return false;
}

// ---- Closed lines ----

// A point where a closed curve begins and ends has to be there twice.
static int close_line(const mesh2cad_context &context, const reference_line &line, const line_curve &e,
                      buffer<imposed_point> &kept)
{
    int32_t from = 0, to = 0;
    TRY(e.edge ? orvel_cad_edge_get_extremities(e.edge, &from, &to)
               : orvel_cad_wire_get_extremities(e.wire, &from, &to));
    const int end = e.support_count - 1;
    const double middle = 0.5 * (e.t[0] + e.t[end]);
    const bool begins = e.fits[kept[0].point].at_end && kept[0].t < middle;
    const bool ends = e.fits[kept.back().point].at_end && kept.back().t > middle;
    if (from != to)
        return refuse(context, line, "is closed, and the edges with its tag are not");
    if (begins == ends) // none, or two points at one place
        return status_ok;
    const vec2 uv = !e.uv ? vec2{} : begins ? e.uv[end] : e.uv[0];
    if (begins)
        return kept.append({kept[0].point, e.t[end], uv});
    TRY(kept.append({kept.back().point, e.t[0], uv}));
    std::rotate(kept.begin(), kept.end() - 1, kept.end());
    return status_ok;
}

// ---- Writing ----

// Whether a point is not the end `a` of a curve, which goes on to b there.
static bool is_off(const vec3 &p, const vec3 &a, const vec3 &b)
{
    return length2(p - a) > near_support * length2(b - a);
}

static int write_points(orvel_dcad_edge_discretization *given, const reference_line &line,
                        const buffer<imposed_point> &kept)
{
    TRY(orvel_dcad_edge_discretization_set_vertex_count(given, kept.count));
    for (int i = 0; i < kept.count; i++) {
        const int point = kept[i].point;
        TRY(orvel_dcad_edge_discretization_set_vertex_coordinates(given, i + 1, kept[i].t, kept[i].uv.data(),
                                                                  line.points[point].data()));
        TRY(orvel_dcad_edge_discretization_set_vertex_tag(given, i + 1, line.ids[point]));
    }
    return status_ok;
}

static int write_points(orvel_dcad_wire_discretization *given, const reference_line &line,
                        const buffer<imposed_point> &kept)
{
    TRY(orvel_dcad_wire_discretization_set_vertex_count(given, kept.count));
    for (int i = 0; i < kept.count; i++) {
        const int point = kept[i].point;
        TRY(orvel_dcad_wire_discretization_set_vertex_coordinates(given, i + 1, kept[i].t, line.points[point].data()));
        TRY(orvel_dcad_wire_discretization_set_vertex_tag(given, i + 1, line.ids[point]));
    }
    return status_ok;
}

static int impose_points(orvel_dcad *dcad, const reference_line &line, const line_curve &e,
                         const buffer<imposed_point> &kept)
{
    orvel_dcad_edge_discretization *on_edge = nullptr;
    orvel_dcad_wire_discretization *on_wire = nullptr;
    TRY(e.edge ? orvel_dcad_get_edge_discretization(dcad, e.edge, &on_edge)
               : orvel_dcad_get_wire_discretization(dcad, e.wire, &on_wire));
    TRY(on_edge ? write_points(on_edge, line, kept) : write_points(on_wire, line, kept));
    const auto set = [&](int property) {
        return on_edge ? orvel_dcad_edge_discretization_set_property(on_edge, property)
                       : orvel_dcad_wire_discretization_set_property(on_wire, property);
    };
    const int end = e.support_count - 1;
    if (is_off(line.points[kept[0].point], e.xyz[0], e.xyz[1]))
        TRY(set(dcad_first_is_inside));
    if (is_off(line.points[kept.back().point], e.xyz[end], e.xyz[end - 1]))
        TRY(set(dcad_last_is_inside));
    return set(dcad_required);
}

// ---- Lines ----

static int read_line(const mesh2cad_context &context, orvel_mesh *mesh, int number, reference_line &line)
{
    const double *positions = nullptr;
    TRY(orvel_mesh_get_required_discretization_on_reference_line(mesh, number, &line.reference, &line.count, &line.ids,
                                                                 &positions));
    line.points = reinterpret_cast<const vec3 *>(positions);
    if (line.count < 2)
        return status_ok;
    const double step2 = line.count == 2 ? 1 : length2(line.points[1] - line.points[0]);
    if (!(step2 > 0))
        return refuse(context, line, "begins with the same point twice");
    const int last = line.count - 1;
    line.closed =
        line.ids[0] == line.ids[last] && length2(line.points[last] - line.points[0]) < closing_distance * step2;
    if (line.closed)
        mesh2cad_trace(context, 100, "closd req dis % i \n", line.reference);
    return status_ok;
}

static int report_lost(const mesh2cad_context &context, const reference_line &line, const buffer<bool> &found)
{
    const int count = line.count - (line.closed ? 1 : 0);
    const int data[2] = {line.reference, static_cast<int>(std::count(found.begin(), found.begin() + count, false))};
    if (data[1] == 0)
        return status_ok;
    char text[200];
    format_text(text,
                "The required line %ld leaves the edges with its tag at %ld of its points, which the mesh lacks\n",
                data[0], data[1]);
    mesh2cad_report(context, 0, text, data, 2);
    return status_ok;
}

static int impose_line(const mesh2cad_context &context, const reference_line &line, orvel_cad *cad, orvel_dcad *dcad,
                       int_set &taken)
{
    owned_row<line_curve> curves;
    buffer<imposed_point> kept;
    buffer<bool> found; // by point
    int_vector along;   // the curves that the line runs along
    TRY(found.resize(line.count));
    TRY(collect_curves(cad, line, taken, curves));
    for (line_curve *e : curves) {
        if (line.closed)
            mesh2cad_trace(context, 100, "closd req dis filtr \n");
        TRY(project_line(context, line, *e));
    }
    for (int e = 0; e < curves.count(); e++) {
        TRY(keep_own_points(curves, e, kept));
        for (const imposed_point &at : kept)
            found[at.point] = true; // the mesh has the ends of a curve in any case
        if (runs_along(line, *curves[e], kept))
            TRY(along.append(e));
    }
    for (const int e : along) {
        TRY(keep_own_points(curves, e, kept));
        if (line.closed && along.count == 1)
            TRY(close_line(context, line, *curves[e], kept));
        TRY(impose_points(dcad, line, *curves[e], kept));
        TRY(hash_stored(hash_insert(taken, curves[e]->id)));
    }
    return report_lost(context, line, found);
}

int mesh2cad_required_discretizations(const mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad)
{
    orvel_mesh *mesh = context.caller_mesh ? context.caller_mesh : context.mesh; // a cleaned one has no lines
    int32_t count = 0;
    int_set taken;
    TRY(orvel_mesh_get_required_discretization_on_reference_line_count(mesh, &count));
    TRY(hash_resize(taken, 10, 0));
    for (int32_t i = 1; i <= count; i++) {
        reference_line line;
        TRY(read_line(context, mesh, i, line));
        TRY(impose_line(context, line, cad, dcad, taken));
    }
    return status_ok;
}
