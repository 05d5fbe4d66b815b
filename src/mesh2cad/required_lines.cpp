// Lines that the caller wants to find in the new mesh, point for point. Each lies along the CAD edges that have its
// reference as their tag: every point goes to the nearest of them, where one edge ends and the next begins to both.
#include "foundation/geometry.h"
#include "mesh2cad/build.h"
#include "sizing/cad_entities.h"
#include "sizing/cad_properties.h"

constexpr int no_edge = -1;
constexpr double near_support = 1e-3;     // squared distances, in parts of the squared length of a segment
constexpr double near_extremity = 1e-5;   // in parts of a segment
constexpr double closing_distance = 1e-9; // squared, in parts of the squared length of the first segment

struct reference_line {
    int reference = 0;
    int count = 0;
    const int32_t *ids = nullptr; // of its points; they become their tags
    const vec3 *points = nullptr;
    bool closed = false; // the last point is the first one again, and is left out
};

// A point of a line on an edge.
struct imposed_point {
    int point = 0; // of the line, from 0
    double t = 0;
    vec2 uv;
};

struct point_fit {
    double distance2 = INFINITY; // from the edge
    bool at_end = false;         // nearest to one of the two ends
};

struct line_edge {
    orvel_cad_edge *edge = nullptr;
    int support_count = 0;
    const double *t = nullptr;
    const vec2 *uv = nullptr;
    const vec3 *xyz = nullptr;

    buffer<imposed_point> candidates;                            // in the order of the edge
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

// ---- Points on an edge ----

// The segment of the edge that is nearest to a point, 0 when all are too far; `along` is the place on it.
static int nearest_segment(const line_edge &e, const vec3 &p, double &distance2, double &along)
{
    int nearest = 0;
    distance2 = INFINITY;
    for (int s = 1; s < e.support_count; s++) {
        double at;
        const double d = point_segment_dist2(p, e.xyz[s - 1], e.xyz[s], at);
        if (d < distance2 && d <= near_support * length2(e.xyz[s] - e.xyz[s - 1])) {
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

static int project(const reference_line &line, line_edge &e)
{
    TRY(e.fits.resize_for_overwrite(line.count));
    e.fits.fill({});
    for (int i = 0; i < line.count - (line.closed ? 1 : 0); i++) {
        point_fit &fit = e.fits[i];
        double along = 0;
        const int s = nearest_segment(e, line.points[i], fit.distance2, along);
        if (!s)
            continue;
        if (s == 1 && along < near_extremity)
            fit.at_end = comes_nearer(fit.distance2, e.start_distance2);
        else if (s == e.support_count - 1 && along > 1 - near_extremity)
            fit.at_end = comes_nearer(fit.distance2, e.end_distance2);
        TRY(e.candidates.append(
            {i, e.t[s - 1] + along * (e.t[s] - e.t[s - 1]), e.uv[s - 1] + along * (e.uv[s] - e.uv[s - 1])}));
    }
    std::sort(e.candidates.begin(), e.candidates.end(), [](const imposed_point &a, const imposed_point &b) {
        return a.t != b.t ? a.t < b.t : a.point < b.point;
    });
    return status_ok;
}

// ---- The edges of a line ----

static int read_support(orvel_cad_edge *edge, line_edge &e)
{
    const double *uv = nullptr, *xyz = nullptr;
    e.edge = edge;
    TRY(orvel_cad_edge_get_support_vertices(edge, &e.support_count, &e.t, &uv, &xyz));
    e.uv = reinterpret_cast<const vec2 *>(uv);
    e.xyz = reinterpret_cast<const vec3 *>(xyz);
    return status_ok;
}

// Every curve counts once, on the first face that has it, and for the first line that names it.
static int collect_edges(orvel_cad *cad, const reference_line &line, int_set &taken, owned_row<line_edge> &edges)
{
    const auto take = [&](orvel_cad_edge *edge) {
        int32_t tag = 0, id = 0;
        TRY(orvel_cad_edge_get_tag(edge, &tag));
        TRY(orvel_cad_edge_get_id(edge, &id));
        if (tag != line.reference || int_set_find(taken, id))
            return status_ok;
        auto found = owned<line_edge>::make();
        if (!found)
            return status_no_memory;
        TRY(hash_stored(int_set_insert(taken, id)));
        TRY(read_support(edge, *found));
        return edges.append(std::move(found));
    };
    return cad_visit_faces(cad, [&](orvel_cad_face *face) { return cad_visit_edges(face, take); });
}

// The edge that a point is nearest to.
static int edge_of(const owned_row<line_edge> &edges, int point)
{
    int best = no_edge;
    for (int e = 0; e < edges.count(); e++)
        if (edges[e]->fits[point].distance2 < (best == no_edge ? INFINITY : edges[best]->fits[point].distance2))
            best = e;
    return best;
}

static int keep_own_points(const owned_row<line_edge> &edges, int e, buffer<imposed_point> &kept)
{
    kept.clear();
    for (const imposed_point &at : edges[e]->candidates) {
        const int best = edge_of(edges, at.point);
        if (best == e || (edges[e]->fits[at.point].at_end && edges[best]->fits[at.point].at_end))
            TRY(kept.append(at));
    }
    return status_ok;
}

// ---- Closed lines ----

// The point where a closed edge begins and ends has to be there twice.
static int close(const mesh2cad_context &context, const reference_line &line, const line_edge &e,
                 buffer<imposed_point> &kept)
{
    int32_t from = 0, to = 0;
    TRY(orvel_cad_edge_get_extremities(e.edge, &from, &to));
    const int end = e.support_count - 1;
    const double middle = 0.5 * (e.t[0] + e.t[end]);
    const bool begins = !kept.empty() && e.fits[kept[0].point].at_end && kept[0].t < middle;
    const bool ends = !kept.empty() && e.fits[kept.back().point].at_end && kept.back().t > middle;
    if (from != to || !(begins || ends))
        return refuse(context, line, "is closed and has no point where its edge begins");
    if (begins && ends) // two points, one place
        return status_ok;
    if (begins)
        return kept.append({kept[0].point, e.t[end], e.uv[end]});
    TRY(kept.append({kept.back().point, e.t[0], e.uv[0]}));
    std::rotate(kept.begin(), kept.end() - 1, kept.end());
    return status_ok;
}

// ---- Writing ----

// Whether a point is not the end `a` of an edge, which goes on to b there.
static bool is_off(const vec3 &p, const vec3 &a, const vec3 &b)
{
    return length2(p - a) > near_support * length2(b - a);
}

static int write(orvel_dcad *dcad, const reference_line &line, const line_edge &e, const buffer<imposed_point> &kept)
{
    orvel_dcad_edge_discretization *given = nullptr;
    TRY(orvel_dcad_get_edge_discretization(dcad, e.edge, &given));
    TRY(orvel_dcad_edge_discretization_set_vertex_count(given, kept.count));
    for (int i = 0; i < kept.count; i++) {
        const int point = kept[i].point;
        TRY(orvel_dcad_edge_discretization_set_vertex_coordinates(given, i + 1, kept[i].t, kept[i].uv.data(),
                                                                  line.points[point].data()));
        TRY(orvel_dcad_edge_discretization_set_vertex_tag(given, i + 1, line.ids[point]));
    }
    const int end = e.support_count - 1;
    if (kept.empty() || is_off(line.points[kept[0].point], e.xyz[0], e.xyz[1]))
        TRY(orvel_dcad_edge_discretization_set_property(given, dcad_first_is_inside));
    if (kept.empty() || is_off(line.points[kept.back().point], e.xyz[end], e.xyz[end - 1]))
        TRY(orvel_dcad_edge_discretization_set_property(given, dcad_last_is_inside));
    return orvel_dcad_edge_discretization_set_property(given, dcad_required);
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

static int impose_line(const mesh2cad_context &context, const reference_line &line, orvel_cad *cad, orvel_dcad *dcad,
                       int_set &taken)
{
    owned_row<line_edge> edges;
    buffer<imposed_point> kept;
    TRY(collect_edges(cad, line, taken, edges));
    for (line_edge *e : edges) {
        if (line.closed)
            mesh2cad_trace(context, 100, "closd req dis filtr \n");
        TRY(project(line, *e));
    }
    for (int e = 0; e < edges.count(); e++) {
        TRY(keep_own_points(edges, e, kept));
        if (line.closed && edges.count() == 1)
            TRY(close(context, line, *edges[e], kept));
        TRY(write(dcad, line, *edges[e], kept));
    }
    return status_ok;
}

int mesh2cad_required_discretizations(const mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad)
{
    orvel_mesh *mesh = context.caller_mesh ? context.caller_mesh : context.mesh; // a cleaned one has no lines
    int32_t count = 0;
    int_set taken;
    TRY(orvel_mesh_get_required_discretization_on_reference_line_count(mesh, &count));
    TRY(int_set_resize(taken, 10, 0));
    for (int32_t i = 1; i <= count; i++) {
        reference_line line;
        TRY(read_line(context, mesh, i, line));
        TRY(impose_line(context, line, cad, dcad, taken));
    }
    return status_ok;
}
