// Sizes may change so much along an edge of the front that no place over it has the right length from both ends, though
// much room is left: around a zone of small sizes, near the tip of a cone or where sizes are stretched. What the front
// leaves there are inner edges of many sizes, and the optimisation makes others, since it gives up lengths for shapes.
// After both, and whatever the sizes are, longest-edge bisection mends that: an edge that is longer than allowed is
// halved when it is the longest of both its triangles. Any other would leave needles, and call for points without end
// beside edges that stay.
#include "facemesh/in_space/poles.h"
#include "facemesh/in_space/spatial_element.h"
#include "facemesh/quadrangles/quads.h"
#include "facemesh/triangles/front.h"
#include "facemesh/triangles/optimise.h"

#include <algorithm>

namespace
{

struct long_edge {
    int a, b;
    vec2 middle;   // by length
    double excess; // length over the one allowed
};

struct halving {
    mesh2d &mesh;
    mesh2d_insert_workspace workspace{};
    buffer<spatial_normal> normals{};
    buffer<long_edge> edges{};
    buffer<double> excess{};  // of a triangle's longest edge; infinite since the triangle has changed
    buffer<int> fan{};        // triangles around a pole
    buffer<int> changed{};    // triangles, in this round
    double spread = INFINITY; // of the sizes at the vertices: the largest over the least
};

} // namespace

static bool is_to_be_cut(const mesh2d &mesh)
{
    return !mesh.midpoints.heads.empty();
}

// The largest metric length of an edge. The optimisation makes some longer, and shortens those of stretched
// quadrangles, which points on their sides would part; the diagonal of one may be as long as that of a square.
static double longest_allowed(const mesh2d &mesh, bool is_diagonal)
{
    constexpr double sqrt2 = 1.4142135623730951;
    const bool parts =
        mesh.optimise && mesh.flags & mesh2d_anisotropic && !is_triangle_mode(mesh) && !is_to_be_cut(mesh);
    const double longest = mesh.shapes.empty() && !parts ? 1.7 : 2;
    return is_diagonal ? sqrt2 * longest : longest;
}

static float smallest_size(const mesh2d &mesh, const mesh2d_size &size)
{
    const float *h = size.metric.sizes;
    return mesh.flags & mesh2d_anisotropic ? std::min({h[0], h[1], h[2]}) : h[0];
}

// Smoothing and unfolding keep lengths and heights where some sizes are much smaller than others.
static void note_uneven_sizes(halving &h)
{
    mesh2d &mesh = h.mesh;
    constexpr float nearly_even = 1.5F;
    float least = INFINITY, largest = 0;
    for (int v = mesh2d_box_corners + 1; v <= mesh.point_count; v++)
        if (const mesh2d_size size = mesh2d_get_size(mesh, v); size.flags & mesh2d_size_valid) {
            least = std::min(least, smallest_size(mesh, size));
            largest = std::max(largest, smallest_size(mesh, size));
        }
    if (largest > nearly_even * least)
        mesh.flags |= mesh2d_uneven;
    if (!(mesh.flags & mesh2d_anisotropic))
        h.spread = largest / least;
}

// ---- Points ----

// Whether a point on an edge of a triangle makes one that lies on its back in space, where none did: as between a
// curved border and the long chords that stand for it.
static bool folds(halving &h, const long_edge &edge, int point, int t)
{
    const auto worst_sine = [&](int end) {
        const int *v = h.mesh.triangles[t].vertices;
        spatial_element element{3, {}};
        std::replace_copy(v, v + 3, element.corners, end, point);
        return spatial_place_corners(h.mesh, h.normals, element) ? spatial_worst_sine(element) : -INFINITY;
    };
    return std::min(worst_sine(edge.a), worst_sine(edge.b)) < std::min(0.0, worst_sine(0));
}

// Whether the corner of a triangle beyond an edge stands where a point is to halve that. Swaps would make a long edge
// again, for ever nearer points.
static bool is_taken(const mesh2d &mesh, const long_edge &edge, int point, int t)
{
    constexpr double too_close = 0.05; // metric length
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int apex = triangle.vertices[third_corner(corner_of(triangle, edge.a), corner_of(triangle, edge.b))];
    const vec2 &uv = mesh.points[point].uv;
    return mesh2d_length_in(mesh.metrics[point], mesh2d_seen_from(mesh, apex, uv) - uv) < too_close;
}

// Whether a point isn't between the ends of an edge, which lie on one side of it on a surface that hardly bends there.
// Where parameters run unevenly the way from end to end is a detour, and a point on it halves nothing.
static bool is_aside(halving &h, const long_edge &edge, int point)
{
    constexpr double bends_little = 0.9; // a cosine
    const buffer<mesh2d_point> &points = h.mesh.points;
    const vec3 &at = points[point].xyz;
    spatial_element seen{3, {edge.a, edge.b, point}};
    return dot(points[edge.a].xyz - at, points[edge.b].xyz - at) > 0 &&
           spatial_place_corners(h.mesh, h.normals, seen) && dot(seen.normals[0], seen.normals[2]) > bends_little &&
           dot(seen.normals[1], seen.normals[2]) > bends_little;
}

// Puts a point among some triangles, if may_stay(point); the edges around stay as they are.
template <class stay_fn>
static int add_point(halving &h, const vec2 &uv, const int *region, int count, int &stamp, stay_fn may_stay, bool &done)
{
    mesh2d &mesh = h.mesh;
    int point, ok = 0;
    bool placed;
    TRY(mesh2d_add_point(mesh, {}, {}, point));
    TRY(h.normals.resize(mesh.points.count));
    int status = mesh2d_try_to_place_vertex(mesh, point, uv, placed);
    if (placed && may_stay(point))
        status = mesh2d_insert_in_region(mesh, h.workspace, point, region, count, ok);
    done = status == status_ok && ok;
    if (!done) {
        mesh.point_count--;
        return status;
    }
    TRY(h.excess.resize(mesh.triangle_count + 1));
    TRY(mesh2d_vertex_ball(mesh, point, h.workspace.cavity));
    for (const int t : h.workspace.cavity) {
        if (!mesh.shapes.empty())
            mesh2d_stamp_triangle(mesh, t, stamp);
        h.excess[t] = INFINITY;
        TRY(h.changed.append(t));
    }
    return status_ok;
}

// A zone of small sizes may lie between the corners of elements that are to be cut: it gets a vertex that knows of it.
static int find_hidden_zones(halving &h, int &stamp)
{
    constexpr float much_smaller = 0.5F;
    mesh2d &mesh = h.mesh;
    for (int t = 1, count = mesh.triangle_count; t <= count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!in_domain(mesh, triangle) || triangle.mark != mesh2d_mark_free)
            continue;
        const int *v = triangle.vertices;
        float least = INFINITY;
        for (int k = 0; k < 3; k++)
            if (const mesh2d_size size = mesh2d_get_size(mesh, v[k]); size.flags & mesh2d_size_valid)
                least = std::min(least, much_smaller * smallest_size(mesh, size));
        vec2 hidden;
        bool found = false;
        for (int k = 0; k < 3; k++) {
            const vec2 at = mesh.points[v[k]].uv;
            const vec2 uv = 0.5 * at + 0.25 * (mesh2d_seen_from(mesh, v[next_corner(k)], at) +
                                               mesh2d_seen_from(mesh, v[previous_corner(k)], at));
            mesh2d_size size;
            if (mesh2d_metric_at_uv(mesh, mesh.eval, uv, nullptr, size) != status_ok ||
                smallest_size(mesh, size) >= least)
                continue;
            least = smallest_size(mesh, size);
            hidden = uv;
            found = true;
        }
        if (found)
            TRY(add_point(
                h, hidden, &t, 1, stamp, [](int) { return true; }, found));
    }
    return status_ok;
}

// ---- Edges ----

// Raises a length of an edge to the one that the metric at a vertex gives it.
static int measure_by(mesh2d &mesh, int vertex, const vec2 &edge, double &length)
{
    mesh2d_metric2d &metric = mesh.metrics[vertex];
    if (!(metric.flags & mesh2d_size_valid))
        TRY(mesh2d_vertex_metric2d(mesh, vertex, metric));
    length = std::max(length, mesh2d_length_in(metric, edge));
    return status_ok;
}

// The same for all corners around: those of its two triangles and of the triangles beside them.
static int measure_by_surroundings(mesh2d &mesh, int t, int k, const vec2 &edge, double &length)
{
    for (const int side : {t, mesh.triangles[t].neighbours[k]}) {
        const mesh2d_triangle &triangle = mesh.triangles[side];
        for (int i = 0; i < 3; i++)
            if (const mesh2d_triangle &beside = mesh.triangles[triangle.neighbours[i]]; in_domain(mesh, beside))
                TRY(measure_by(mesh, beside.vertices[edge_towards(beside, side)], edge, length));
    }
    return status_ok;
}

// Measures an edge of a triangle along the surface, unless the metrics around tell that it is short. One that stays is
// straight in space, and counts by the size close beside it, which its own may not know of. It goes before others that
// are hardly longer: points on these would lie flat on it. Where only the size beside it calls it long, as at the
// border of a zone, that holds in a triangle lower than this size, or much of the zone would wait for it.
static int measure(const halving &h, int t, int k, bool stays, long_edge &edge)
{
    mesh2d &mesh = h.mesh;
    constexpr double short_by_corners = 1.4;
    constexpr double finest_threshold = 0.1;
    constexpr double advantage = 1.4; // in length, of an edge that stays
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int a = triangle.vertices[next_corner(k)], b = triangle.vertices[previous_corner(k)];
    const vec2 uv[2] = {mesh2d_seen_from(mesh, a, mesh.points[b].uv), mesh2d_seen_from(mesh, b, mesh.points[a].uv)};
    const vec2 way = uv[1] - uv[0], middle = 0.5 * (uv[0] + uv[1]);
    const double longest = longest_allowed(mesh, k == partner_edge(triangle)), usual = mesh.integration_threshold;
    double length = 0;
    mesh2d_metric2d metric;
    mesh2d_size size;
    edge = {a, b, {}, 0};
    if (stays) {
        const vec2 beside = 0.8 * middle + 0.2 * mesh2d_seen_from(mesh, triangle.vertices[k], middle);
        TRY(mesh2d_metric_at_uv(mesh, mesh.eval, beside, nullptr, size));
        const vec3 &start = mesh.points[a].xyz, &end = mesh.points[b].xyz,
                   &apex = mesh.points[triangle.vertices[k]].xyz;
        double foot, height, own;
        mesh2d_size sizes[2];
        TRY(mesh2d_vertex_size(mesh, a, sizes[0]));
        TRY(mesh2d_vertex_size(mesh, b, sizes[1]));
        TRY(mesh2d_length_3d(mesh, start, sizes[0], end, sizes[1], own));
        (void)point_segment_dist2(apex, start, end, foot);
        TRY(mesh2d_length_3d(mesh, apex, size, start + foot * (end - start), size, height));
        TRY(mesh2d_length_3d(mesh, start, size, end, size, length));
        edge.excess = own > longest || (length > longest && height < 1) ? advantage * length / longest : 0;
        return status_ok;
    }
    for (const int end : {a, b})
        TRY(measure_by(mesh, end, way, length));
    if (length * h.spread > short_by_corners)
        TRY(measure_by_surroundings(mesh, t, k, way, length));
    edge.excess = length / longest;
    if (length <= short_by_corners)
        return status_ok;
    mesh2d_length_end ends[2];
    TRY(mesh2d_vertex_end(mesh, a, true, ends[0]));
    TRY(mesh2d_vertex_end(mesh, b, true, ends[1]));
    ends[0].uv = uv[0];
    ends[1].uv = uv[1];
    // The smaller the sizes beside an edge, the narrower may be a zone of them that crosses it between two samples.
    mesh.integration_threshold = std::clamp(longest / length, finest_threshold, usual);
    const int status = mesh2d_integrate_length(mesh, ends[0], ends[1], mesh.polylines[0]);
    mesh.integration_threshold = usual;
    TRY(status);
    length = mesh.polylines[0].samples.back().length_3d;
    edge.middle =
        mesh2d_polyline_place(mesh.polylines[0], &mesh2d_length_sample::length_3d, 0.5 * length, uv[0], uv[1]);
    // A zone narrower than the edge counts little in the whole. Wrong derivatives count for nothing on an edge that is
    // short in space: there would be no end.
    double in_space;
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, middle, &metric, size));
    TRY(mesh2d_length_3d(mesh, mesh.points[a].xyz, size, mesh.points[b].xyz, size, in_space));
    edge.excess = std::max(length, in_space > 1 ? mesh2d_length_in(metric, way) : 0) / longest;
    return status_ok;
}

// Opens the triangles that changed since a stamp, and those beside them: whether an edge is the longest tell both.
static void open_changed(halving &h, int start)
{
    const mesh2d &mesh = h.mesh;
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (mesh.shapes.empty() || mesh.shapes[t].changed >= start) {
            h.excess[t] = INFINITY;
            for (const int n : mesh.triangles[t].neighbours)
                h.excess[n] = INFINITY;
        }
}

// Lists the long edges of triangles that have changed.
static int find_long_edges(halving &h)
{
    mesh2d &mesh = h.mesh;
    buffer<bool> open;
    TRY(open.resize(mesh.triangle_count + 1));
    for (int t = 1; t <= mesh.triangle_count; t++) {
        open[t] = h.excess[t] > 1;
        h.excess[t] = open[t] ? 0 : h.excess[t];
    }
    h.edges.clear();
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!open[t] || !in_domain(mesh, triangle) || triangle.mark != mesh2d_mark_free)
            continue;
        TRY(mesh2d_check_interrupt_in_loop(mesh));
        if (const mesh2d_triangle *ahead = mesh2d_triangle_ahead(mesh, t)) {
            call_for(mesh.points, ahead->vertices);
            call_for(mesh.metrics, ahead->vertices);
            call_for(mesh.triangles, ahead->neighbours);
        }
        for (int k = 0; k < 3; k++) {
            const int n = triangle.neighbours[k];
            const bool stays = triangle.kinds[k] || mesh.triangles[n].mark != mesh2d_mark_free;
            long_edge edge;
            if ((!stays && open[n] && n < t) || measure(h, t, k, stays, edge) != status_ok)
                continue;
            h.excess[t] = std::max(h.excess[t], edge.excess);
            if (stays)
                continue;
            h.excess[n] = std::max(h.excess[n], edge.excess);
            if (edge.excess > 1 && open[n]) // else the neighbour is still to be measured, and may have a longer one
                TRY(h.edges.append(edge));
        }
    }
    return status_ok;
}

// Swaps edges around the triangles that changed: flat ones side by side would else call for ever more points.
static int swap_around(halving &h, int &stamp)
{
    constexpr int most_passes = 10;
    mesh2d &mesh = h.mesh;
    int swaps;
    if (!mesh.shapes.empty()) {
        const int before = stamp;
        TRY(mesh2d_quality_swap_loop(mesh, mesh2d_quality_criteria(mesh), stamp, before, most_passes, swaps));
        open_changed(h, before + 1);
        return status_ok;
    }
    for (int pass = 0, i = 0; pass < most_passes; pass++)
        for (const int end = h.changed.count, again = mesh2d_next_visit_stamp(mesh); i < end; i++)
            for (int k = 0; k < 3; k++) {
                const int t = h.changed[i], n = mesh.triangles[t].neighbours[k];
                if (mesh.triangles[t].kinds[k] || mesh.triangles[n].mark != mesh2d_mark_free)
                    continue;
                TRY(mesh2d_swap_metric_delaunay(mesh, t, k, {.area_tolerance = 1e-8}, swaps));
                for (const int swapped : {t, n})
                    if (swaps && mesh.triangles[swapped].stamp != again) {
                        mesh.triangles[swapped].stamp = again;
                        h.excess[swapped] = INFINITY;
                        TRY(h.changed.append(swapped));
                    }
            }
    return status_ok;
}

int mesh2d_halve_long_edges(mesh2d &mesh, int start, int &stamp, int &count, bool is_last)
{
    constexpr int most_rounds = 200; // each may show the next piece of a narrow zone
    halving h{mesh};
    // What folds after the front the optimisation unfolds, and what folds before the cut is unfolded then.
    const bool may_fold = !is_last && (mesh.shapes.empty() || is_to_be_cut(mesh));
    TRY(mesh2d_insert_workspace_init(h.workspace));
    TRY(h.excess.resize(mesh.triangle_count + 1));
    open_changed(h, start);
    mesh.polylines[0].flags = mesh2d_polyline_refine | mesh2d_polyline_length_2d;
    if (mesh.shapes.empty() && is_to_be_cut(mesh) && mesh.size_everywhere == 0)
        TRY(find_hidden_zones(h, stamp));
    note_uneven_sizes(h);
    count = 0;
    for (int round = 0, before = -1; round < most_rounds && count > before; round++) {
        before = count;
        TRY(find_long_edges(h));
        h.changed.clear();
        std::sort(h.edges.begin(), h.edges.end(), [](const long_edge &a, const long_edge &b) {
            return a.excess != b.excess ? a.excess > b.excess : std::pair(a.a, a.b) < std::pair(b.a, b.b);
        });
        for (const long_edge &edge : h.edges) {
            int t;
            TRY(mesh2d_check_interrupt_in_loop(mesh));
            TRY(mesh2d_find_edge(mesh, edge.a, edge.b, t));
            if (!t)
                continue; // gone: a point came among the triangles around a pole
            const int k = third_corner(corner_of(mesh.triangles[t], edge.a), corner_of(mesh.triangles[t], edge.b));
            const int region[] = {t, mesh.triangles[t].neighbours[k]};
            if (edge.excess < std::max(h.excess[region[0]], h.excess[region[1]]))
                continue; // a longer one comes first, or one did
            const auto may_stay = [&](int point) {
                return !is_aside(h, edge, point) && std::none_of(region, region + 2, [&](int side) {
                    return is_taken(mesh, edge, point, side) || (!may_fold && folds(h, edge, point, side));
                });
            };
            const int pole = mesh.points[edge.a].pole ? edge.a : mesh.points[edge.b].pole ? edge.b : 0;
            bool done;
            if (pole) // the way to it, right across its side, may pass through any triangle around
                TRY(mesh2d_vertex_ball(mesh, pole, h.fan));
            TRY(add_point(h, edge.middle, pole ? h.fan.data : region, pole ? h.fan.count : 2, stamp, may_stay, done));
            count += done;
            if (!done)
                h.excess[region[0]] = h.excess[region[1]] = 0; // the others no longer wait for it
        }
        if (count > before)
            TRY(swap_around(h, stamp));
    }
    mesh.colours.release();
    return status_ok;
}
