// Sizes may change so much along an edge of the front that no place over it has the right length from both ends, though
// much room is left: around a zone of small sizes, or near the tip of a cone where they are stretched. At a pole the
// parameters do the same to even sizes. What the front leaves there are inner edges of many sizes. They are halved
// until none is too long, and once more after the optimisation: around such a zone it gives up lengths for shapes.
// Full quadrangles are made of elements of twice the size, cut through the middles of their sides. A zone may lie
// between the corners of these, and most of an edge's length in one half of it: there each half is measured. They are
// so large that the optimisation may take the few points that give a surface its shape, whatever the sizes.
#include "facemesh/in_space/poles.h"
#include "facemesh/in_space/spatial_element.h"
#include "facemesh/quadrangles/full_quad_outline.h"
#include "facemesh/quadrangles/quads.h"
#include "facemesh/triangles/front.h"
#include "facemesh/triangles/optimise.h"

#include <algorithm>

// Metric length of an edge that stays.
constexpr double longest_even = 2.0;
constexpr double longest_uneven = 1.6;
constexpr double longest_stretched = 3.0;
constexpr double longest_optimised = 2.0; // after the optimisation
constexpr double short_by_corners = 1.4;  // of an edge that needs no more than a look at the metrics there
constexpr double clearly_shorter = 0.9;   // of an edge that is halved then: the new ones to the corners opposite

// The same of edges that are to be cut, where sizes jump. Nothing shortens their halves, and smoothing may stretch
// them.
constexpr double longest_to_cut = 1.3;
constexpr double longest_optimised_to_cut = 1.6;

constexpr double sqrt2 = 1.4142135623730951;
constexpr int most_rounds = 200;         // each may show the next piece of a narrow zone
constexpr double finest_threshold = 0.1; // of the integration along an edge

namespace
{

struct long_edge {
    int a, b;
    vec2 middle; // by length
    double length;
};

struct long_edge_search {
    double longest, longest_diagonal; // the second of quadrangles
    bool along_surface;               // what lies between the ends counts, too
    bool by_cut = false;              // of quadrangles what the cut will make counts, not the diagonal
};

} // namespace

// Whether the elements are to be cut through the middles of their sides.
static bool is_to_be_cut(const mesh2d &mesh)
{
    return !mesh.midpoints.heads.empty();
}

// The same where some sizes are much smaller than others: a zone of these may lie between the corners of an element.
static bool may_hide_zones(const mesh2d &mesh)
{
    return is_to_be_cut(mesh) && mesh.flags & mesh2d_uneven;
}

namespace
{

struct size_range {
    const mesh2d &mesh;
    float least = INFINITY, largest = 0;

    void add(const mesh2d_size &size)
    {
        const float *h = size.metric.sizes;
        const float smallest = mesh.flags & mesh2d_anisotropic ? std::min({h[0], h[1], h[2]}) : h[0];
        least = std::min(least, smallest);
        largest = std::max(largest, smallest);
    }
    void add_vertex(int v)
    {
        if (const mesh2d_size size = mesh2d_get_size(mesh, v); size.flags & mesh2d_size_valid)
            add(size);
    }
    bool is_wider_than(float ratio) const { return largest > ratio * least; }
};

} // namespace

// Adds the sizes between the corners of a triangle, where it is to be cut.
static void add_sizes_inside(mesh2d &mesh, const mesh2d_triangle &t, size_range &range)
{
    const int *v = t.vertices;
    for (int k = 0; k < 3; k++) {
        const vec2 at = mesh.points[v[k]].uv;
        const vec2 others =
            mesh2d_seen_from(mesh, v[next_corner(k)], at) + mesh2d_seen_from(mesh, v[previous_corner(k)], at);
        mesh2d_size size;
        if (mesh2d_metric_at_uv(mesh, mesh.eval, 0.5 * at + 0.25 * others, nullptr, size) == status_ok)
            range.add(size);
    }
}

// Whether some sizes are much smaller than others, at the vertices or where edges are to be cut.
static bool look_for_uneven_sizes(mesh2d &mesh)
{
    constexpr float nearly_even = 1.5F;
    size_range range{mesh};
    for (int v = mesh2d_box_corners + 1; v <= mesh.point_count; v++)
        range.add_vertex(v);
    for (int t = 1; t <= mesh.triangle_count && is_to_be_cut(mesh) && mesh.size_everywhere == 0; t++) {
        if (range.is_wider_than(nearly_even))
            break;
        if (in_domain(mesh, mesh.triangles[t]))
            add_sizes_inside(mesh, mesh.triangles[t], range);
    }
    return range.is_wider_than(nearly_even);
}

// The same, which the mesh remembers.
static bool has_uneven_sizes(mesh2d &mesh)
{
    const bool uneven = look_for_uneven_sizes(mesh);
    if (uneven)
        mesh.flags |= mesh2d_uneven;
    return uneven;
}

// Whether sizes change at once from one corner of a triangle to the next, or within it, as at the border of a zone.
static bool sizes_jump(mesh2d &mesh)
{
    constexpr float steep = 3; // more than a gradation makes of it
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!in_domain(mesh, triangle))
            continue;
        size_range range{mesh};
        for (const int v : triangle.vertices)
            range.add_vertex(v);
        if (!range.is_wider_than(steep))
            add_sizes_inside(mesh, triangle, range);
        if (range.is_wider_than(steep))
            return true;
    }
    return false;
}

// The greatest length that one of the metrics at the corners of a triangle gives an edge, if it is more than known
// before. These are there already, and around an edge they tell of most edges that they are short: a zone of small
// sizes that an edge crosses has such a corner, or gets one when the longer edges around are halved. Only a zone
// narrower than the edge may lie between all corners.
static int length_by_corners(mesh2d &mesh, const mesh2d_triangle &t, const vec2 &edge, double &length)
{
    for (const int v : t.vertices) {
        mesh2d_metric2d metric;
        TRY(mesh2d_vertex_metric2d(mesh, v, metric));
        length = std::max(length, mesh2d_length_in(metric, edge));
    }
    return status_ok;
}

// Measures an edge along the surface, in pieces no longer than the threshold.
static int integrate(mesh2d &mesh, const mesh2d_length_end (&ends)[2], double threshold, double &length)
{
    const double usual = mesh.integration_threshold;
    mesh.integration_threshold = threshold;
    const int status = mesh2d_integrate_length(mesh, ends[0], ends[1], mesh.polylines[0]);
    mesh.integration_threshold = usual;
    TRY(status);
    length = mesh.polylines[0].samples.back().length_3d;
    return status_ok;
}

// Twice the length of the longer half of an edge that is to be cut in its middle.
static int measure_halves(mesh2d &mesh, const mesh2d_length_end (&ends)[2], double &length)
{
    mesh2d_length_end middle;
    middle.uv = 0.5 * (ends[0].uv + ends[1].uv);
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, middle.uv, &middle.metric, middle.size));
    TRY(mesh2d_surface_point(mesh.eval, middle.xyz));
    length = 0;
    for (const mesh2d_length_end &end : ends) {
        double half;
        TRY(integrate(mesh, {end, middle}, finest_threshold, half));
        length = std::max(length, 2 * half);
    }
    return status_ok;
}

// The length by the size in the middle, if it is greater: a zone narrower than the edge counts little in the whole.
static int raise_to_middle(mesh2d &mesh, const mesh2d_length_end (&ends)[2], double &length)
{
    mesh2d_metric2d metric;
    mesh2d_size size;
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, 0.5 * (ends[0].uv + ends[1].uv), &metric, size));
    length = std::max(length, mesh2d_length_in(metric, ends[1].uv - ends[0].uv));
    return status_ok;
}

// Measures the edge of a triangle along the surface, or only from end to end when that shows that it is short. Even
// sizes without directions need no more than that, unless the elements are to be cut.
static int measure(mesh2d &mesh, const mesh2d_triangle &t, int k, double longest, bool along_surface, long_edge &edge)
{
    const int a = t.vertices[next_corner(k)], b = t.vertices[previous_corner(k)];
    const vec2 uv[2] = {mesh2d_seen_from(mesh, a, mesh.points[b].uv), mesh2d_seen_from(mesh, b, mesh.points[a].uv)};
    edge = {a, b, 0.5 * (uv[0] + uv[1]), 0};
    double &length = edge.length;
    double by_corners = longest;
    if (along_surface) {
        by_corners = 0;
        TRY(length_by_corners(mesh, t, uv[1] - uv[0], by_corners));
        TRY(length_by_corners(mesh, mesh.triangles[t.neighbours[k]], uv[1] - uv[0], by_corners));
        if (by_corners <= std::min(longest, short_by_corners) && !may_hide_zones(mesh))
            return status_ok;
    }
    mesh2d_length_end ends[2];
    TRY(mesh2d_vertex_end(mesh, a, true, ends[0]));
    TRY(mesh2d_vertex_end(mesh, b, true, ends[1]));
    if (!along_surface) {
        if (!(mesh.flags & mesh2d_anisotropic))
            return mesh2d_length_3d(mesh, ends[0].xyz, ends[0].size, ends[1].xyz, ends[1].size, length);
        length = mesh2d_length_2d(ends[0].uv, ends[0].metric, ends[1].uv, ends[1].metric);
        if (length <= longest)
            return status_ok;
    }
    ends[0].uv = uv[0];
    ends[1].uv = uv[1];
    TRY(integrate(mesh, ends, mesh.integration_threshold, length));
    // The smaller the sizes beside an edge, the narrower may be a zone of them that crosses it between two samples.
    const double finer = std::max(finest_threshold, longest / by_corners);
    if (length <= longest && finer < mesh.integration_threshold)
        TRY(integrate(mesh, ends, finer, length));
    edge.middle =
        mesh2d_polyline_place(mesh.polylines[0], &mesh2d_length_sample::length_3d, 0.5 * length, uv[0], uv[1]);
    if (along_surface && length <= longest)
        return is_to_be_cut(mesh) ? measure_halves(mesh, ends, length) : raise_to_middle(mesh, ends, length);
    return status_ok;
}

// Twice the longest of the sides that the cut will make inside a quadrangle, and where they meet. They may cross a zone
// of small sizes that the quadrangle's own sides pass by. Beside a side that stays and is about as long they are right.
static int measure_cut(mesh2d &mesh, int t, long_edge &edge)
{
    int c[4];
    mesh2d_pair_corners(mesh, t, partner_edge(mesh.triangles[t]), c); // the diagonal runs from c[1] to c[3]
    element_outline outline(mesh, c, 4);
    mesh2d_length_end ends[5]; // the points that will cut the sides, and the centre
    bool stays[4];
    for (int i = 0; i < 4; i++) {
        const int a = c[i], b = c[(i + 1) % 4], *known = pair_map_find(mesh.midpoints, {a, b});
        ends[i].uv = known && *known != no_midpoint ? mesh.points[*known].uv : mesh2d_fullquad_edge_middle(mesh, a, b);
        outline.places[2 * i + 1] = ends[i].uv;
        stays[i] = known;
    }
    mesh2d_fullquad_find_centre(outline, ends[4].uv);
    for (mesh2d_length_end &end : ends) {
        TRY(mesh2d_metric_at_uv(mesh, mesh.eval, end.uv, nullptr, end.size));
        TRY(mesh2d_surface_point(mesh.eval, end.xyz));
    }
    edge = {c[1], c[3], ends[4].uv, 0};
    double longest_staying = 0;
    for (int i = 0; i < 4; i++) {
        const auto add_half = [&](const vec3 &end, const mesh2d_size &size, double &longest) {
            double half;
            TRY(mesh2d_length_3d(mesh, ends[i].xyz, ends[i].size, end, size, half));
            longest = std::max(longest, 2 * half);
            return status_ok;
        };
        TRY(add_half(ends[4].xyz, ends[4].size, edge.length));
        for (int k = i; k <= i + 1 && stays[i]; k++) {
            mesh2d_size size;
            TRY(mesh2d_vertex_size(mesh, c[k % 4], size));
            TRY(add_half(mesh.points[c[k % 4]].xyz, size, longest_staying));
        }
    }
    if (longest_staying >= clearly_shorter * edge.length)
        edge.length = 0;
    return status_ok;
}

// Lists the long edges between triangles that are open.
static int find_long_edges(mesh2d &mesh, const long_edge_search &search, const buffer<bool> &open,
                           buffer<long_edge> &edges)
{
    edges.clear();
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!open[t] || !in_domain(mesh, triangle) || triangle.mark != mesh2d_mark_free)
            continue;
        TRY(mesh2d_check_interrupt_in_loop(mesh));
        for (int k = 0; k < 3; k++) {
            const int n = triangle.neighbours[k];
            if (triangle.kinds[k] || n < t || !open[n] || mesh.triangles[n].mark != mesh2d_mark_free)
                continue;
            const bool is_diagonal = k == partner_edge(triangle);
            const double longest = is_diagonal ? search.longest_diagonal : search.longest;
            long_edge edge;
            const int status = is_diagonal && search.by_cut
                                   ? measure_cut(mesh, t, edge)
                                   : measure(mesh, triangle, k, longest, search.along_surface, edge);
            if (status == status_ok && edge.length > longest)
                TRY(edges.append(edge));
        }
    }
    return status_ok;
}

// A triangle at an edge and the corner opposite; 0 when the edge has gone.
static int find_triangle(mesh2d &mesh, const long_edge &edge, int &t, int &k)
{
    TRY(mesh2d_find_edge(mesh, edge.a, edge.b, t));
    if (t)
        k = third_corner(corner_of(mesh.triangles[t], edge.a), corner_of(mesh.triangles[t], edge.b));
    return status_ok;
}

// Where an edge passes a vertex so closely that it can't be halved, the triangle there is flat, and the other diagonal
// may be better.
static int swap_instead(mesh2d &mesh, const long_edge &edge, bool &done)
{
    constexpr double area_tolerance = 1e-8;
    int t, k, swapped = 0;
    TRY(find_triangle(mesh, edge, t, k));
    if (!t)
        return status_ok;
    const int status = mesh2d_swap_metric_delaunay(mesh, t, k, {.area_tolerance = area_tolerance}, swapped);
    done = swapped;
    return carry_on(status);
}

static int halve(mesh2d_frontal_context &context, const long_edge &edge, bool &done)
{
    mesh2d &mesh = *context.mesh;
    mesh2d_insert_workspace &workspace = context.workspace;
    mesh2d_front_point point;
    done = false;
    point.uv = edge.middle;
    if (mesh2d_metric_at_uv(mesh, mesh.eval, point.uv, &point.metric, point.size) != status_ok ||
        mesh2d_surface_point(mesh.eval, point.xyz) != status_ok)
        return status_ok;
    int close;
    TRY(mesh2d_frontal_too_close(context, point.uv, point.xyz, point.metric, point.size, close));
    if (close)
        return status_ok;
    TRY(mesh2d_reserve(mesh, 1, 0));
    TRY(mesh2d_add_point(mesh, point.uv, point.xyz, point.vertex));
    mesh.metrics[point.vertex] = point.metric;
    mesh2d_set_size(mesh, point.vertex, point.size);
    workspace.start = mesh.points[edge.a].triangle;
    workspace.point = point.vertex;
    workspace.metric = point.metric;
    workspace.criterion = mesh2d_criterion::metric;
    constexpr float tolerance = 1e-6f;
    int ok;
    bool flat = false;
    TRY(mesh2d_delaunay_cavity(mesh, workspace, tolerance, 1, ok));
    if (ok)
        TRY(mesh2d_frontal_lies_on_edge(mesh, workspace, point, flat));
    if (!ok || flat)
        return status_ok; // the next compaction drops the point
    TRY(mesh2d_delaunay_fill(mesh, workspace));
    mesh.points[point.vertex].flags |= mesh2d_point_inserted;
    done = true;
    return mesh2d_point_grid_insert(context.point_grid, point.uv, point.vertex);
}

// Adds the triangles that an attempt to halve an edge has made, or the one at an edge that is still there.
static int add_tried(mesh2d &mesh, const long_edge &edge, int points_before, buffer<int> &ball, buffer<int> &tried)
{
    int t, k;
    if (mesh.point_count > points_before && mesh.points[mesh.point_count].flags & mesh2d_point_inserted) {
        TRY(mesh2d_vertex_ball(mesh, mesh.point_count, ball));
        for (const int made : ball)
            TRY(tried.append(made));
        return status_ok;
    }
    TRY(find_triangle(mesh, edge, t, k));
    if (t)
        return tried.append(t);
    TRY(tried.append(mesh.points[edge.a].triangle)); // they hold the two that a swap makes
    return tried.append(mesh.points[edge.b].triangle);
}

// Calls halve(edge, done) for the long edges until there are none, or none can be halved; count tells how many were.
// After the first round only edges around those that were tried can be long, and around the triangles that
// settle(tried) adds after every round.
template <class halve_fn, class settle_fn>
static int halve_in_rounds(mesh2d &mesh, const long_edge_search &search, halve_fn halve, settle_fn settle, int &count)
{
    buffer<long_edge> edges;
    buffer<int> tried, ball;
    buffer<bool> open;
    TRY(open.resize(mesh.triangle_count + 1));
    open.fill(true);
    count = 0;
    for (int round = 0, before = -1; round < most_rounds && count > before; round++) {
        before = count;
        TRY(find_long_edges(mesh, search, open, edges));
        tried.clear();
        for (const long_edge &edge : edges) {
            const int points_before = mesh.point_count;
            bool done;
            TRY(mesh2d_check_interrupt_in_loop(mesh));
            TRY(halve(edge, done));
            count += done;
            TRY(add_tried(mesh, edge, points_before, ball, tried));
        }
        if (count > before)
            TRY(settle(tried));
        TRY(open.resize(mesh.triangle_count + 1));
        open.fill(false);
        for (const int t : tried) {
            open[t] = true;
            for (const int n : mesh.triangles[t].neighbours)
                open[n] = true; // it may have lost its other half
        }
    }
    return status_ok;
}

int mesh2d_frontal_halve_long_edges(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    const bool stretched = mesh.flags & mesh2d_anisotropic, uneven = has_uneven_sizes(mesh);
    if (mesh.poles.empty() && !uneven && !(stretched && is_triangle_mode(mesh)))
        return status_ok;
    const double longest = uneven      ? (is_to_be_cut(mesh) && sizes_jump(mesh) ? longest_to_cut : longest_uneven)
                           : stretched ? longest_stretched
                                       : longest_even;
    const long_edge_search search = {longest, uneven ? sqrt2 * longest : longest, uneven};
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (in_domain(mesh, mesh.triangles[t]) && mesh.triangles[t].mark == mesh2d_mark_free)
            mesh.colours[t] = static_cast<uint16_t>(context.free_colour);
    context.workspace.colour = context.free_colour;
    mesh.polylines[0].flags = mesh2d_polyline_refine | mesh2d_polyline_length_2d;
    int halved;
    return halve_in_rounds(
        mesh, search,
        [&](const long_edge &edge, bool &done) {
            TRY(halve(context, edge, done));
            return done || !uneven ? status_ok : swap_instead(mesh, edge, done);
        },
        [](buffer<int> &) { return status_ok; }, halved);
}

// ---- After the optimisation ----

// Whether a point on an edge is joined to the corner opposite by a clearly shorter edge, or one that isn't long. It
// isn't beside a long edge that must stay: there such points would call for others again and again, ever closer to it.
// So there the new edge is measured as the next search will.
static bool shortens(mesh2d &mesh, const long_edge &edge, double longest, int point, int t, int k)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int corner = triangle.vertices[k];
    const bool by_halves = is_to_be_cut(mesh) && (triangle.kinds[next_corner(k)] || triangle.kinds[previous_corner(k)]);
    mesh2d_length_end ends[2];
    double length;
    if (mesh2d_vertex_end(mesh, point, true, ends[0]) != status_ok ||
        mesh2d_vertex_end(mesh, corner, true, ends[1]) != status_ok)
        return false;
    ends[1].uv = mesh2d_seen_from(mesh, corner, ends[0].uv);
    return (by_halves ? measure_halves(mesh, ends, length)
                      : integrate(mesh, ends, mesh.integration_threshold, length)) == status_ok &&
           length < std::max(clearly_shorter * edge.length, longest);
}

// Whether a triangle has an edge that must stay and is long by the sizes around, or lies among points put beside such.
static int lies_beside_long_edge(mesh2d &mesh, int t, double longest, bool &lies)
{
    const mesh2d_triangle triangle = mesh.triangles[t];
    for (int k = 0; k < 3 && !lies; k++) {
        const int n = triangle.neighbours[k];
        lies = mesh.points[triangle.vertices[k]].flags & mesh2d_point_beside_long;
        if (triangle.kinds[k] || mesh.triangles[n].mark != mesh2d_mark_free) {
            const int a = triangle.vertices[next_corner(k)], b = triangle.vertices[previous_corner(k)];
            const vec2 edge =
                mesh2d_seen_from(mesh, a, mesh.points[b].uv) - mesh2d_seen_from(mesh, b, mesh.points[a].uv);
            double length = 0;
            TRY(length_by_corners(mesh, triangle, edge, length));
            lies |= length > longest;
        }
    }
    return status_ok;
}

// Whether a point on an edge would make a triangle that lies on its back in space, as between a curved border and the
// long chords that stand for it: no later move helps where there are many of them.
static int would_fold(mesh2d &mesh, buffer<spatial_normal> &normals, const int (&region)[2], const long_edge &edge,
                      int point, bool &folds)
{
    TRY(normals.resize(mesh.points.count));
    for (const int t : region)
        for (const int end : {edge.a, edge.b}) {
            spatial_element half{3, {}};
            std::replace_copy(mesh.triangles[t].vertices, mesh.triangles[t].vertices + 3, half.corners, end, point);
            folds |= !spatial_place_corners(mesh, normals, half) || spatial_worst_sine(half) < 0;
        }
    return status_ok;
}

// Puts a point on an edge and leaves the edges around as they are. Beside a long edge that stays, one that such a point
// has made only gets another when that leads to an end.
static int split(mesh2d &mesh, mesh2d_insert_workspace &workspace, buffer<spatial_normal> &normals,
                 const long_edge &edge, double longest, int stamp, bool &done)
{
    int t, k, point, ok = 0;
    done = false;
    TRY(find_triangle(mesh, edge, t, k));
    if (!t)
        return status_ok;
    const int n = mesh.triangles[t].neighbours[k], back = edge_towards(mesh.triangles[n], t), region[] = {t, n};
    bool is_beside = false;
    TRY(lies_beside_long_edge(mesh, t, longest, is_beside));
    TRY(lies_beside_long_edge(mesh, n, longest, is_beside));
    const bool is_made = (mesh.points[edge.a].flags | mesh.points[edge.b].flags) & mesh2d_point_beside_long;
    bool placed;
    TRY(mesh2d_add_point(mesh, {}, {}, point));
    int status = mesh2d_try_to_place_vertex(mesh, point, edge.middle, placed);
    bool folds = false;
    if (placed && !is_to_be_cut(mesh)) // the cut makes other elements
        TRY(would_fold(mesh, normals, region, edge, point, folds));
    if (placed && !folds &&
        (!is_made || (shortens(mesh, edge, longest, point, t, k) && shortens(mesh, edge, longest, point, n, back))))
        status = mesh2d_insert_in_region(mesh, workspace, point, region, 2, ok);
    if (status != status_ok || !ok) {
        mesh.point_count--;
        return status;
    }
    done = true;
    if (is_beside)
        mesh.points[point].flags |= mesh2d_point_beside_long;
    TRY(mesh2d_vertex_ball(mesh, point, workspace.cavity));
    for (const int changed : workspace.cavity)
        mesh2d_stamp_triangle(mesh, changed, stamp);
    return status_ok;
}

// Swaps edges around the triangles with the stamp: flat ones side by side would else call for ever more points.
// Around a zone triangles to be cut keep their corners, which the cut halves, unless a few rounds don't end it.
static int swap_around_new_points(mesh2d &mesh, int &stamp, int &round, buffer<int> &swapped)
{
    constexpr int few_rounds = 5;
    constexpr int most_passes = 10;
    const int before = stamp;
    int swaps;
    if (mesh.shapes.empty() || (may_hide_zones(mesh) && ++round <= few_rounds))
        return status_ok;
    TRY(mesh2d_quality_swap_loop(mesh, mesh2d_quality_criteria(mesh), stamp, before, most_passes, swaps));
    for (int t = 1; t <= mesh.triangle_count && swaps > 0; t++)
        if (mesh.shapes[t].changed > before)
            TRY(swapped.append(t));
    return status_ok;
}

int mesh2d_split_long_edges(mesh2d &mesh, int &stamp, int &count)
{
    count = 0;
    if (!has_uneven_sizes(mesh) && !is_to_be_cut(mesh))
        return status_ok;
    const bool hides_zones = may_hide_zones(mesh);
    const double longest = hides_zones && sizes_jump(mesh) ? longest_optimised_to_cut : longest_optimised;
    const long_edge_search search = {longest, hides_zones ? longest : INFINITY, true, hides_zones};
    mesh2d_insert_workspace workspace;
    TRY(mesh2d_insert_workspace_init(workspace));
    mesh.polylines[0].flags = mesh2d_polyline_refine | mesh2d_polyline_length_2d;
    buffer<spatial_normal> normals;
    int round = 0;
    const int status = halve_in_rounds(
        mesh, search,
        [&](const long_edge &edge, bool &done) {
            return split(mesh, workspace, normals, edge, search.longest, stamp, done);
        },
        [&](buffer<int> &tried) { return swap_around_new_points(mesh, stamp, round, tried); }, count);
    mesh.colours.release();
    return status;
}
