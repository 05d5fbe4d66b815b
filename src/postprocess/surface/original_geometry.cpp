// Faces, edges, wires and vertices made by the CAD preprocessing know what they came from: each support of the result
// mesh keeps that entity and the parameters there, for the location queries and for the tags of the original faces.

#include "postprocess/surface/original_geometry.h"

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "postprocess/element_grid.h"
#include "postprocess/operators/vertex_move.h"
#include "run/smesh_parallel.h"
#include "sizing/cad_properties.h"

#include <mutex>

constexpr int most_passes = 10;
constexpr int partial_moves = 10;      // tried in place of a move that is refused
constexpr double same_place = 1e-12;   // of the diagonal of the mesh
constexpr double near_surface = 1e-10; // likewise: a projection ends there
constexpr int most_projection_steps = 10;
constexpr double clearly_nearer2 = 0.25; // of a squared distance: no rounding
constexpr int steps_along_curve = 1000;  // to the end of a range
constexpr double wire_step = 0.01;       // longest move on a wire, in parts of its shortest edge
constexpr int most_halvings = 11;

// ---- What a support came from ----

static int map_support(smesh_vertex_support &support)
{
    const auto keep = [&support](void *original, const vec2 &uv) {
        support.original = original;
        support.original_uv = uv;
        return status_ok;
    };
    vec2 uv;
    double range[2];
    switch (support.kind) {
    case smesh_support_edge: {
        int32_t is_free = 0;
        TRY(orvel_cad_edge_query_property(support.edge(), cad_edge_free, &is_free));
        if (is_free || support.flags & smesh_support_on_original)
            return status_ok;
        orvel_cad_edge *edge = nullptr;
        TRY(orvel_cad_edge_get_original_geometry(support.edge(), support.uv.x, &edge, &uv.x, &range[0], &range[1]));
        return keep(edge, uv);
    }
    case smesh_support_face: {
        orvel_cad_face *face = nullptr;
        TRY(orvel_cad_face_get_original_geometry(support.face(), support.uv.data(), &face, uv.data()));
        return keep(face, uv);
    }
    case smesh_support_wire: {
        orvel_cad_wire *wire = nullptr;
        TRY(orvel_cad_wire_get_original_geometry(support.wire(), support.uv.x, &wire, &uv.x, &range[0], &range[1]));
        return keep(wire, uv);
    }
    case smesh_support_vertex: {
        orvel_cad_vertex *vertex = nullptr;
        TRY(orvel_cad_vertex_get_original_geometry(support.cad_vertex(), &vertex));
        return keep(vertex, uv);
    }
    default: return status_ok;
    }
}

int mpp_map_supports_to_original_geometry(smesh &mesh)
{
    for (const smesh_vertex &vertex : mesh.vertices)
        for (int k = 0; is_live(vertex) && !(vertex.flags & smesh_vertex_on_original) && k < vertex.supports.count; k++)
            TRY(map_support(mesh.support(vertex, k)));
    return status_ok;
}

// ---- Moves ----

namespace
{

struct projection_counts {
    int on_plane_curves = 0, towards_plane_curves = 0; // on the surface, by a curve in the parameter plane
    int on_curves = 0, towards_curves = 0;
    int missed_curves = 0;
    int on_surfaces = 0, missed_surfaces = 0;
    int missed = 0, missed_nodes = 0;
};

// Where the original of a support is.
struct original_place {
    vec3 xyz;
    bool is_in_plane = false; // known by a curve in the parameter plane alone
};

struct projection {
    smesh &mesh;
    int pass = 0;
    smesh_move_options options{};
    projection_counts counts{};
    double tolerance = 0; // within which two places are one
};

// A vertex on its way, while it is visited.
struct visit {
    projection &p;
    int vertex;
    bool may_move = true;   // or else the visit ends with a warning where it wants to
    bool has_curve = false; // which binds it more than a face

    vec3 &xyz() const { return p.mesh.vertex(vertex).xyz; }
    unsigned &flags() const { return p.mesh.vertex(vertex).flags; }
    bool is_placed() const { return flags() & smesh_vertex_on_original; }
    bool is_at(const vec3 &target) const { return length(target - xyz()) <= p.tolerance; }

    void place(smesh_vertex_support &support) const
    {
        support.flags |= smesh_support_on_original;
        flags() |= smesh_vertex_on_original;
    }
    // A curve binds a vertex more than the faces that it is on.
    void arrive(smesh_vertex_support &support, const original_place &at) const
    {
        const bool is_face = support.kind == smesh_support_face;
        support.flags |= smesh_support_on_original;
        if (!is_face || !has_curve)
            place(support);
        (is_face ? p.counts.on_surfaces : at.is_in_plane ? p.counts.on_plane_curves : p.counts.on_curves)++;
    }
    // The supports at which it has arrived are elsewhere after a move.
    int move(const vec3 &target, const smesh_move_options &options, bool &moved) const
    {
        if (!may_move)
            return status_warning;
        if (options.check_intersections) // most meshes need no move, and then no grid
            TRY(smesh_make_element_grid(p.mesh));
        TRY(smesh_move_vertex(p.mesh, vertex, target, options, moved));
        if (moved)
            clear(smesh_support_on_original);
        return status_ok;
    }
    void clear(unsigned support_flags) const
    {
        const smesh_vertex &record = p.mesh.vertex(vertex);
        for (int k = 0; k < record.supports.count; k++)
            p.mesh.support(record, k).flags &= ~support_flags;
    }
    int move_on_wire(const vec3 &target, bool &moved) const
    {
        return may_move ? smesh_move_vertex_on_wire(p.mesh, vertex, target, wire_step, moved) : status_warning;
    }
    // As far as the elements allow it; `whole` tells whether it arrived.
    int move_towards(const vec3 &target, bool &moved, bool &whole) const
    {
        const vec3 from = xyz();
        moved = false;
        for (int i = 0; i < partial_moves && !moved; i++) {
            TRY(move(target + static_cast<double>(i) / partial_moves * (from - target), p.options, moved));
            whole = moved && i == 0;
        }
        return status_ok;
    }
};

} // namespace

// ---- On curves ----

// A point of an original edge: on its curve in space, or else on the surface.
static bool evaluate(orvel_cad_edge *edge, orvel_cad_face *face, double t, original_place &at)
{
    vec2 uv;
    at.is_in_plane = orvel_cad_edge_curve3d(edge, t, at.xyz.data()) != status_ok;
    return !at.is_in_plane || (orvel_cad_edge_curve(edge, t, uv.data(), nullptr, nullptr) == status_ok &&
                               surface_point(face, uv, at.xyz) == status_ok);
}

// Follows a curve from t towards an end of a range as long as that leads nearer to a point.
static void follow(orvel_cad_edge *edge, orvel_cad_face *face, double end, const vec3 &point, double &t,
                   original_place &nearest)
{
    const double step = (end - t) / steps_along_curve, start = t;
    for (int i = 1; i < steps_along_curve; i++) {
        original_place at;
        if (!evaluate(edge, face, start + i * step, at) || !(length2(at.xyz - point) < length2(nearest.xyz - point)))
            return;
        t = start + i * step;
        nearest.xyz = at.xyz;
    }
}

static int project_on_edge(visit &v, smesh_vertex_support &support, original_place &at)
{
    projection &p = v.p;
    auto *edge = static_cast<orvel_cad_edge *>(support.original);
    double &t = support.original_uv.x;
    if (p.pass == 1) {
        const double start = t;
        double range[2];
        orvel_cad_face *face = nullptr;
        TRY(orvel_cad_edge_get_face(edge, &face));
        TRY(orvel_cad_edge_get_original_geometry(support.edge(), support.uv.x, nullptr, nullptr, &range[0], &range[1]));
        for (int end = 1; end >= 0 && t == start; end--)
            follow(edge, face, range[end], v.xyz(), t, at);
    }
    if (v.is_at(at.xyz)) {
        v.arrive(support, at);
        return status_ok;
    }
    if (v.is_placed()) // two curves that don't quite meet: the first one has it
        return status_ok;
    bool moved = false, whole = false;
    TRY(v.move_towards(at.xyz, moved, whole));
    if (whole)
        v.arrive(support, at);
    else if (moved)
        (at.is_in_plane ? p.counts.towards_plane_curves : p.counts.towards_curves)++;
    return status_ok;
}

static int project_on_wire(visit &v, smesh_vertex_support &support, original_place &place)
{
    projection &p = v.p;
    auto *wire = static_cast<orvel_cad_wire *>(support.original);
    const auto at = [wire](double parameter, vec3 &xyz) {
        return orvel_cad_wire_curve(wire, parameter, xyz.data(), nullptr, nullptr) == status_ok;
    };
    if (v.is_placed() || v.has_curve)
        return status_ok;
    bool moved = false;
    TRY(v.move_on_wire(place.xyz, moved));
    if (moved) {
        v.arrive(support, place);
        return status_ok;
    }
    vec3 target, ends[2];
    double range[2];
    TRY(orvel_cad_wire_get_original_geometry(support.wire(), support.uv.x, nullptr, nullptr, &range[0], &range[1]));
    if (!at(range[0], ends[0]) || !at(range[1], ends[1]))
        return status_ok;
    for (int i = 0; i < most_halvings; i++) {
        const double middle = 0.5 * (range[0] + range[1]);
        if (!at(middle, target))
            return status_ok;
        TRY(v.move_on_wire(target, moved));
        if (moved) {
            support.original_uv.x = middle;
            v.place(support);
            p.counts.towards_curves++;
            return status_ok;
        }
        double s = 0;
        const bool first =
            point_segment_dist2(v.xyz(), ends[0], target, s) <= point_segment_dist2(v.xyz(), target, ends[1], s);
        range[first ? 1 : 0] = middle;
        ends[first ? 1 : 0] = target;
    }
    return status_ok;
}

// ---- On faces and at points ----

// Of a place that comes again with each period, the copy nearest to another one.
static int nearest_copy(orvel_cad_face *face, const vec2 &near, vec2 &uv)
{
    vec2 period;
    TRY(orvel_cad_face_get_surface_periodicity(face, nullptr, nullptr, &period.x, &period.y));
    for (int axis = 0; axis < 2; axis++)
        if (period[axis] > 0)
            uv[axis] += period[axis] * std::round((near[axis] - uv[axis]) / period[axis]);
    return status_ok;
}

// Where a patch was cut open its vertices lie on one face twice. Where the second search misses them, beside a pole for
// one, they are where the first one found them.
static int take_from_cut(const visit &v, orvel_cad_face *face, const vec2 &near, vec2 &uv, bool &found)
{
    const smesh &mesh = v.p.mesh;
    const smesh_vertex &vertex = mesh.vertex(v.vertex);
    for (int k = 0; k < vertex.supports.count; k++) {
        const smesh_vertex_support &other = mesh.support(vertex, k);
        if (other.kind != smesh_support_face || other.original != face || !(other.flags & smesh_support_on_original))
            continue;
        uv = other.original_uv;
        found = true;
        return nearest_copy(face, near, uv);
    }
    return status_ok;
}

// Where a curve of the face passes through a vertex, if that is clearly nearer than a projection came, to `target`.
// Between the points of a curve uv runs straight, which beside a pole leads past it, and a projection hardly comes back
// from the far side. `missed` turns off where a surface that closes without a period has a curve through `target`, too:
// one of its sides lies a little off the other.
static int take_from_curve(const visit &v, orvel_cad_face *face, const vec3 &target, const vec2 &near, vec2 &uv,
                           bool &found, bool &missed)
{
    const smesh &mesh = v.p.mesh;
    const smesh_vertex &vertex = mesh.vertex(v.vertex);
    const double nearer2 = clearly_nearer2 * length2(target - v.xyz());
    bool passes = false;
    vec2 place, period;
    TRY(orvel_cad_face_get_surface_periodicity(face, nullptr, nullptr, &period.x, &period.y));
    const bool has_sides = !(period.x > 0 || period.y > 0);
    for (int k = 0; k < vertex.supports.count; k++) {
        const smesh_vertex_support &support = mesh.support(vertex, k);
        if (support.kind != smesh_support_edge || !support.original || support.flags & smesh_support_set_aside)
            continue;
        auto *edge = static_cast<orvel_cad_edge *>(support.original);
        orvel_cad_face *owner = nullptr;
        TRY(orvel_cad_edge_get_face(edge, &owner));
        vec2 at;
        vec3 xyz;
        if (owner != face ||
            orvel_cad_edge_curve(edge, support.original_uv.x, at.data(), nullptr, nullptr) != status_ok ||
            surface_point(face, at, xyz) != status_ok)
            continue;
        missed = missed && !(has_sides && length2(xyz - target) < nearer2);
        if (!passes && length2(xyz - v.xyz()) < nearer2) {
            place = at;
            passes = true;
        }
    }
    if (!passes || !missed)
        return status_ok;
    TRY(nearest_copy(face, near, place));
    uv = place;
    found = true;
    return status_ok;
}

// A mesh sewn from patches has vertices that lie off their faces: they go to the nearest point, or learn where it is
// when a curve or another face holds them.
static int project_sewn_vertex(visit &v, smesh_vertex_support &support, orvel_cad_face *face)
{
    projection &p = v.p;
    surface_projection search;
    search.near[0] = &support.original_uv;
    search.max_steps = most_projection_steps;
    vec2 uv = support.original_uv;
    vec3 target;
    const double near = near_surface * p.mesh.diagonal;
    if (surface_newton_project(face, v.xyz(), uv, target, near * near, &search) != status_ok)
        return status_ok;
    bool found = search.gain > 0;
    bool missed = search.residual > near * near;
    if (v.has_curve && missed)
        TRY(take_from_curve(v, face, target, support.original_uv, uv, found, missed));
    const bool is_held = v.has_curve || v.is_placed();
    if (is_held && missed)
        TRY(take_from_cut(v, face, support.original_uv, uv, found));
    if (!found && is_held)
        return status_ok;
    bool moved = is_held, whole = false;
    if (!is_held)
        TRY(v.move_towards(target, moved, whole));
    if (moved)
        support.original_uv = uv;
    if (whole)
        v.place(support);
    if (!is_held)
        p.counts.on_surfaces += moved;
    return status_ok;
}

static int project_on_face(visit &v, smesh_vertex_support &support, original_place &at)
{
    projection &p = v.p;
    if (p.mesh.state_flags & smesh_state_regularise_boundary || v.is_placed() || v.has_curve) {
        TRY(project_sewn_vertex(v, support, static_cast<orvel_cad_face *>(support.original)));
    } else {
        bool moved = false;
        TRY(v.move(at.xyz, p.options, moved));
        if (moved) {
            v.arrive(support, at);
            return status_ok;
        }
    }
    if (p.pass == most_passes && !v.is_placed())
        p.counts.missed_surfaces++;
    return status_ok;
}

static int project_on_vertex(visit &v, smesh_vertex_support &support, original_place &at)
{
    const smesh_move_options careful{0.95, 0.95, 0.9, 0.001, v.p.options.check_intersections};
    bool moved = false;
    TRY(v.move(at.xyz, careful, moved));
    if (moved)
        v.arrive(support, at);
    return status_ok;
}

// ---- All vertices ----

// Whether a support and its original are one place of one surface, however many faces know that.
static bool is_same_place(const smesh_vertex_support &support)
{
    const vec2 &uv = support.uv, &original = support.original_uv;
    orvel_cad_surface_fn surfaces[2];
    void *data[2];
    return uv.x == original.x && uv.y == original.y &&
           orvel_cad_face_get_surf(support.face(), &surfaces[0], &data[0]) == status_ok &&
           orvel_cad_face_get_surf(static_cast<orvel_cad_face *>(support.original), &surfaces[1], &data[1]) ==
               status_ok &&
           surfaces[0] == surfaces[1] && data[0] == data[1];
}

static int find_original(visit &v, const smesh_vertex_support &support, original_place &at, bool &found)
{
    void *original = support.original;
    const double t = support.original_uv.x;
    double *xyz = at.xyz.data();
    switch (support.kind) {
    case smesh_support_vertex:
        found = orvel_cad_vertex_get_coordinates(static_cast<orvel_cad_vertex *>(original), xyz) == status_ok;
        return status_ok;
    case smesh_support_edge: {
        orvel_cad_face *face = nullptr;
        TRY(orvel_cad_edge_get_face(static_cast<orvel_cad_edge *>(original), &face));
        v.has_curve = v.has_curve || face;
        found = face && evaluate(static_cast<orvel_cad_edge *>(original), face, t, at);
        return status_ok;
    }
    case smesh_support_face:
        at.xyz = v.xyz();
        found = (support.flags & smesh_support_evaluated && is_same_place(support)) ||
                surface_point(static_cast<orvel_cad_face *>(original), support.original_uv, at.xyz) == status_ok;
        return status_ok;
    default:
        found = orvel_cad_wire_curve(static_cast<orvel_cad_wire *>(original), t, xyz, nullptr, nullptr) == status_ok;
        return status_ok;
    }
}

static int project(visit &v, smesh_vertex_support &support)
{
    original_place at;
    bool found = false;
    TRY(find_original(v, support, at, found));
    if (!found)
        return status_ok;
    if (v.is_at(at.xyz)) {
        v.arrive(support, at);
        return status_ok;
    }
    switch (support.kind) {
    case smesh_support_vertex: return project_on_vertex(v, support, at);
    case smesh_support_edge: return project_on_edge(v, support, at);
    case smesh_support_face: return project_on_face(v, support, at);
    default: return project_on_wire(v, support, at);
    }
}

// A point of the CAD says more of a vertex than a curve, and that more than a face.
static int visit_supports(visit &v)
{
    smesh &mesh = v.p.mesh;
    for (const int kind : {smesh_support_vertex, smesh_support_edge, smesh_support_face, smesh_support_wire})
        for (int k = 0; k < mesh.vertex(v.vertex).supports.count; k++) {
            smesh_vertex_support &support = mesh.support(mesh.vertex(v.vertex), k);
            if (support.kind != kind || support.flags & (smesh_support_on_original | smesh_support_set_aside))
                continue;
            if (v.p.pass == 1)
                TRY(map_support(support));
            if (support.original && !(v.flags() & smesh_vertex_moved)) // else it left its place for good
                TRY(project(v, support));
        }
    return status_ok;
}

static bool is_awaited(const smesh_vertex &vertex)
{
    return is_live(vertex) && !(vertex.flags & smesh_vertex_on_original);
}

// Nearly all vertices are at their place from the beginning. Only those that have to move need a turn.
static void settle(projection &p, int vertex)
{
    smesh_vertex &record = p.mesh.vertex(vertex);
    const projection_counts before = p.counts;
    visit v{p, vertex, false};
    v.clear(smesh_support_on_original); // it may have been moved since
    if (visit_supports(v) != status_ok || !v.is_placed()) {
        v.clear(smesh_support_on_original);
        record.flags &= ~smesh_vertex_on_original;
        p.counts = before;
    }
    v.clear(smesh_support_evaluated); // it may move from now on
}

static int settle_all(projection &p)
{
    if (std::none_of(p.mesh.vertices.begin(), p.mesh.vertices.end(), is_awaited))
        return status_ok;
    std::mutex lock; // of the counts
    return smesh_visit_vertices_with_cad(p.mesh, [&](int begin, int end) {
        projection own{p.mesh, 1, {}, {}, p.tolerance};
        for (int i = begin; i < end; i++)
            if (is_awaited(p.mesh.vertex(i)))
                settle(own, i);
        const std::lock_guard guard(lock);
        p.counts.on_plane_curves += own.counts.on_plane_curves;
        p.counts.on_curves += own.counts.on_curves;
        p.counts.on_surfaces += own.counts.on_surfaces;
        return status_ok;
    });
}

// Early passes allow short moves that hardly change the elements, the last one allows a fifth of their quality.
static void relax(projection &p)
{
    const double d = std::pow(0.6, most_passes - p.pass);
    p.options.min_factor = 0.95 - 0.75 * d;
    p.options.max_factor = 0.95 - 0.85 * d;
    p.options.min_cosine = 0.9 - 0.4 * d;
    p.options.step_factor = 0.001 + 0.499 * d;
}

static bool has_original_curve(const smesh &mesh, const smesh_vertex &vertex)
{
    for (int k = 0; k < vertex.supports.count; k++) {
        const smesh_vertex_support &support = mesh.support(vertex, k);
        orvel_cad_face *face = nullptr;
        if (support.kind == smesh_support_edge && support.original &&
            orvel_cad_edge_get_face(static_cast<orvel_cad_edge *>(support.original), &face) == status_ok && face)
            return true;
    }
    return false;
}

static void count_missed(projection &p)
{
    for (const smesh_vertex &vertex : p.mesh.vertices) {
        if (!is_awaited(vertex))
            continue;
        p.counts.missed++;
        p.counts.missed_curves += has_original_curve(p.mesh, vertex);
        for (int k = 0; vertex.flags & smesh_vertex_second_order && k < vertex.supports.count; k++)
            p.counts.missed_nodes += p.mesh.support(vertex, k).kind == smesh_support_none;
    }
}

static void report(const projection &p)
{
    const struct {
        const char *name;
        int count;
    } lines[] = {{"curve.2d_projection.count", p.counts.on_plane_curves},
                 {"curve.2d_search.count", p.counts.towards_plane_curves},
                 {"curve.3d_projection.count", p.counts.on_curves},
                 {"curve.3d_search.count", p.counts.towards_curves},
                 {"curve.missing_exact.count", p.counts.missed_curves},
                 {"surface.projection.count", p.counts.on_surfaces},
                 {"surface.missing_exact.count", p.counts.missed_surfaces},
                 {"missing_exact.count", p.counts.missed},
                 {"missing_exact.high_order.count", p.counts.missed_nodes}};
    for (const auto &line : lines) {
        char name[64];
        format_text(name, "original_geometry.%s", line.name);
        smesh_report_counter(p.mesh, name, line.count);
    }
}

static int project_all(projection &p)
{
    smesh &mesh = p.mesh;
    p.tolerance = same_place * mesh.diagonal;
    p.options.check_intersections = mesh.has_option(smesh_option_correct_intersections) &&
                                    mesh.state_flags & smesh_state_intersections_done &&
                                    !(mesh.state_flags & smesh_state_quadrangles) && !mesh.elements.empty();
    TRY(settle_all(p));
    bool is_done = false;
    for (p.pass = 1; p.pass <= most_passes && !is_done; p.pass++) {
        relax(p);
        is_done = true;
        for (int i = 1; i <= mesh.vertices.count; i++)
            if (is_awaited(mesh.vertex(i))) {
                TRY(smesh_check_interrupt_in_loop(mesh));
                visit v{p, i};
                TRY(visit_supports(v));
                is_done = is_done && !is_awaited(mesh.vertex(i));
            }
    }
    if (!is_done)
        count_missed(p);
    report(p);
    return status_ok;
}

int mpp_project_on_original_geometry(smesh &mesh)
{
    projection p{mesh};
    const int status = project_all(p);
    mesh.element_grid.reset();
    return status;
}
