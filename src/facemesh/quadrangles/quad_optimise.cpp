// The drivers of the quadrangle work. After the frontal generation they alternate the swaps and the smoothing of the
// triangle optimisation with a fixed sequence of operators, under limits on the corner angles that tighten; a finished
// mesh of quadrangles is only smoothed, and an imported one judged.
#include "facemesh/quadrangles/quad_optimise.h"

#include "facemesh/in_space/untangle.h"
#include "facemesh/metric_length.h"
#include "facemesh/quadrangles/full_quads.h"
#include "facemesh/triangles/front.h"
#include "facemesh/triangles/optimise.h"
#include "foundation/geometry.h"

#include <algorithm>
#include <cmath>
#include <iterator>

constexpr double first_gain_factor = 0.8; // of the first swaps, which may cost some shape
constexpr int first_swap_limit = 150;
constexpr int swap_limit = 10;
constexpr int smoothing_limit = 5;
constexpr int long_smoothing_limit = 50;
constexpr double ratio_bound = 1; // every side that isn't exactly right moves its vertex
constexpr int pass_count = 6;
constexpr int counters_back = 2;
constexpr double passing_skews[] = {0.9999, 0.999, 0.99, 0.95}; // then the one asked for

// Tolerances of the metric lengths of an imported mesh.
constexpr double polygon_tolerance = 0.65;
constexpr double first_tolerance = 0.6;
constexpr double last_tolerance = 0.5;
constexpr double measuring_step = 0.55; // minimum parameter step that allows one split

// ---- Set-up ----

// Makes the work arrays, with everything stamped as changed at counter 1.
static int start_optimisation(mesh2d &mesh)
{
    TRY(mesh2d_build_neighbours(mesh));
    TRY(mesh2d_alloc_quality_arrays(mesh));
    mesh.point_changed.fill(1);
    for (mesh2d_shape &shape : mesh.shapes)
        shape.changed = 1;
    return status_ok;
}

int mesh2d_quad_lock_fixed(mesh2d &mesh)
{
    for (int t = 1; t <= mesh.triangle_count; t++) {
        mesh2d_triangle &triangle = mesh.triangles[t];
        if (!triangle.pair || !in_domain(mesh, triangle) || triangle.mark != mesh2d_mark_free)
            continue;
        int corners[4];
        mesh2d_pair_corners(mesh, t, partner_edge(triangle), corners);
        const bool is_fixed = std::all_of(corners, corners + 4, [&](int p) {
            mesh2d_size size;
            return mesh2d_vertex_size(mesh, p, size) == status_ok && (size.flags & mesh2d_size_in_layer);
        });
        if (is_fixed && mesh2d_quad_convex_uv(mesh, corners[0], corners[1], corners[2], corners[3]))
            triangle.mark = mesh.triangles[partner(triangle)].mark = mesh2d_mark_locked;
    }
    return status_ok;
}

// ---- Frontal meshes ----

// One round of all operators but those at the boundary.
static int mesh2d_quad_run_operators(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    quad_thresholds again = thresholds; // for what the operators have changed since the first check
    again.flags |= quad_thresholds_changed;
    TRY(mesh2d_quad_unpair_invalid(mesh, stamp, thresholds));
    TRY(mesh2d_quad_remove_free_vertex(mesh, stamp, thresholds));
    TRY(mesh2d_quad_split_vertex(mesh, stamp, thresholds));
    TRY(mesh2d_quad_pair_free_triangles(mesh, stamp, thresholds));
    TRY(mesh2d_quad_collapse_pair_vertex(mesh, stamp, thresholds));
    TRY(mesh2d_quad_merge_opposite(mesh, stamp, thresholds));
    TRY(mesh2d_quad_pair_free_triangles(mesh, stamp, thresholds));
    TRY(mesh2d_quad_collapse_fan_vertex(mesh, stamp, thresholds));
    TRY(mesh2d_quad_merge_adjacent(mesh, stamp, thresholds));
    TRY(mesh2d_quad_resplit_pentagon(mesh, stamp, thresholds));
    TRY(mesh2d_quad_unpair_invalid(mesh, stamp, again));
    TRY(mesh2d_quad_pair_free_triangles(mesh, stamp, thresholds));
    TRY(mesh2d_quad_collapse_diagonal(mesh, stamp, thresholds));
    TRY(mesh2d_quad_collapse_triangle_edge(mesh, stamp, thresholds));
    TRY(mesh2d_quad_unpair_invalid(mesh, stamp, again));
    return mesh2d_quad_pair_free_triangles(mesh, stamp, thresholds);
}

quad_thresholds mesh2d_asked_thresholds(const mesh2d &mesh)
{
    quad_thresholds thresholds;
    thresholds.equiangle_skew = mesh2d_skew_limit(mesh.quadrilateral_equiangle_skew);
    thresholds.near_boundary_equiangle_skew = mesh2d_skew_limit(mesh.quadrilateral_near_boundary_equiangle_skew);
    thresholds.planarity_threshold = 0.5 * (std::cos(mesh.quadrilateral_planarity_threshold_value) + 1);
    thresholds.flags = quad_thresholds_convex;
    return thresholds;
}

// Operators reshape also what was made near the boundary, and no other check dissolves it.
static void dissolve_skewed_near_boundary(mesh2d &mesh, double limit)
{
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        int c[4];
        if (!triangle.pair || !in_domain(mesh, triangle) || triangle.mark != mesh2d_mark_near_boundary)
            continue;
        mesh2d_pair_corners(mesh, t, partner_edge(triangle), c);
        if (mesh2d_quad_is_skewed(mesh, c, limit))
            mesh2d_unpair(mesh, t);
    }
}

static int optimise(mesh2d &mesh)
{
    quad_thresholds thresholds = mesh2d_asked_thresholds(mesh);
    const double asked_skew = thresholds.equiangle_skew;
    thresholds.equiangle_skew = passing_skews[0];

    TRY(start_optimisation(mesh));
    int counter = 1;
    TRY(mesh2d_quad_lock_fixed(mesh));
    if (mesh.flags & mesh2d_anisotropic) {
        thresholds.flags |= quad_thresholds_lengths;
        TRY(mesh2d_quad_unpair_invalid(mesh, counter, thresholds));
    }
    const mesh2d_swap_criteria criteria = mesh2d_quality_criteria(mesh);
    mesh2d_swap_criteria first_criteria = criteria;
    first_criteria.gain_factor = first_gain_factor;
    int swaps, moved;
    TRY(mesh2d_quality_swap_loop(mesh, first_criteria, counter, 1, first_swap_limit, swaps));

    const auto run_operators = [&] {
        TRY(mesh2d_quad_run_operators(mesh, counter, thresholds));
        return mesh.avoid_triangles_near_boundary ? mesh2d_quad_run_boundary_operators(mesh, counter, thresholds)
                                                  : status_ok;
    };
    TRY(run_operators());
    int start = 1;
    for (int pass = 1; pass <= pass_count; pass++) {
        thresholds.equiangle_skew = pass <= std::ssize(passing_skews) ? passing_skews[pass - 1] : asked_skew;
        if (pass == pass_count)
            TRY(mesh2d_quad_run_operators(mesh, counter, thresholds));
        TRY(mesh2d_quality_swap_loop(mesh, criteria, counter, start, swap_limit, swaps));
        TRY(mesh2d_smooth_vertices(mesh, counter, start, smoothing_limit, ratio_bound, 1.0, moved));
        TRY(run_operators());
        start = counter - counters_back;
        counter++;
        if (!swaps && !moved) {
            if (pass >= pass_count - 1)
                break;
            pass = pass_count - 1; // the last one is next
        }
    }
    int split;
    TRY(mesh2d_halve_long_edges(mesh, 0, counter, split));
    if (split > 0) { // around zones of small sizes vertices moved far, and the passes saw only the last of their moves
        TRY(mesh2d_quality_swap_loop(mesh, criteria, counter, 1, swap_limit, swaps));
        TRY(mesh2d_quad_pair_free_triangles(mesh, counter, thresholds));
    }
    dissolve_skewed_near_boundary(mesh, thresholds.near_boundary_equiangle_skew);
    return status_ok;
}

// The elements of full quadrangles are cut next, which relies on this.
static int prepare_cut(mesh2d &mesh)
{
    if (mesh.midpoints.heads.empty())
        return status_ok;
    bool untangled;
    int stamp = 0, split = 0;
    TRY(mesh2d_untangle(mesh, 0, &untangled));
    if (untangled) // to unfold an element its sides may have grown
        TRY(mesh2d_halve_long_edges(mesh, 0, stamp, split));
    if (split > 0)
        TRY(mesh2d_quad_pair_free_triangles(mesh, 0, mesh2d_asked_thresholds(mesh)));
    return mesh2d_fullquad_prepare_split(mesh);
}

int mesh2d_optimise_quads(mesh2d &mesh)
{
    (void)optimise(mesh); // what fails leaves the mesh as good as it got
    const int status = prepare_cut(mesh);
    mesh2d_free_quality_arrays(mesh);
    return status;
}

// The cosine of a corner near a half turn, without its sign.
static double flat_cosine()
{
    return std::sqrt(1 - mesh2d_least_quad_sine * mesh2d_least_quad_sine);
}

// Gives a quadrangle the diagonal that leaves the better triangles.
static int choose_diagonal(mesh2d &mesh, int t)
{
    int c[4], done;
    mesh2d_pair_corners(mesh, t, partner_edge(mesh.triangles[t]), c); // the diagonal runs from c[1] to c[3]
    const auto worst = [&](int first, int second, int a, int b) {
        const bool turned = signed_area(mesh, first, a, b) <= 0 || signed_area(mesh, second, b, a) <= 0;
        return turned
                   ? INFINITY
                   : std::max(mesh2d_triangle_quality(mesh, first, a, b), mesh2d_triangle_quality(mesh, second, b, a));
    };
    return worst(c[1], c[3], c[2], c[0]) < worst(c[0], c[2], c[1], c[3])
               ? mesh2d_swap_with_quality(mesh, t, partner_edge(mesh.triangles[t]), done)
               : status_ok;
}

// Swaps the longest edge of a free triangle with a corner near a half turn, where a quadrangle loses a half to it.
static int mend_flat_triangle(mesh2d &mesh, int t, bool &mended)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    mended = false;
    for (int k = 0; k < 3 && !mended; k++) {
        const int n = triangle.neighbours[k], other = partner(mesh.triangles[n]), *v = triangle.vertices;
        const double cosine = mesh2d_corner_measure(mesh.points[v[k]].xyz, mesh.points[v[next_corner(k)]].xyz,
                                                    mesh.points[v[previous_corner(k)]].xyz);
        if (cosine > -flat_cosine() || !other || triangle.kinds[k] || is_pinned(mesh, n) || is_pinned(mesh, other))
            continue;
        int done;
        TRY(mesh2d_swap_with_quality(mesh, t, k, done));
        mended = done;
        for (const int changed : {t, n, other})
            if (done)
                mesh.triangles[changed].mark = mesh2d_mark_free;
    }
    return status_ok;
}

int mesh2d_quad_dissolve_flat(mesh2d &mesh)
{
    quad_thresholds flat;
    flat.equiangle_skew = flat_cosine();
    flat.flags = quad_thresholds_convex;
    bool any = false;
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const int n = partner(mesh.triangles[t]);
        if (is_spare(mesh, t)) {
            bool mended;
            TRY(mend_flat_triangle(mesh, t, mended));
            any |= mended;
            continue;
        }
        if (n < t || !in_domain(mesh, mesh.triangles[t]) || is_pinned(mesh, t) || is_pinned(mesh, n) ||
            mesh2d_quad_check_pair(mesh, t, n, flat, 0))
            continue;
        TRY(choose_diagonal(mesh, t));
        mesh2d_unpair(mesh, t);
        mesh.triangles[t].mark = mesh.triangles[n].mark = mesh2d_mark_free;
        any = true;
    }
    // What was a diagonal may be long for a side, and to unfold an element its sides may have grown.
    if (mesh.flags & mesh2d_uneven) {
        int stamp = 0, split;
        TRY(mesh2d_halve_long_edges(mesh, 0, stamp, split, true));
        any |= split > 0;
    }
    quad_thresholds wanted =
        mesh2d_asked_thresholds(mesh); // may allow any corner, and the same quadrangles would come back
    wanted.equiangle_skew = std::min(wanted.equiangle_skew, flat.equiangle_skew);
    return any ? mesh2d_quad_pair_free_triangles(mesh, 0, wanted) : status_ok;
}

// ---- Finished meshes ----

// Whether an edge's metric length is measured: not those of layers and of quadrangles' diagonals.
static bool is_measured(const mesh2d &mesh, int t, int k)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    if (k == partner_edge(triangle) || triangle.kinds[k])
        return false;
    const int n = triangle.neighbours[k];
    if (n < t && in_domain(mesh, mesh.triangles[n]) && mesh.triangles[n].mark != mesh2d_mark_layer)
        return false; // measured from there
    const auto in_layer = [&](int p) {
        const int layer = mesh.points[p].layer;
        return layer == mesh2d_layer_vertex_point || layer == mesh2d_layer_point;
    };
    return !(mesh.layers &&
             (in_layer(triangle.vertices[next_corner(k)]) || in_layer(triangle.vertices[previous_corner(k)])));
}

// Whether a quadrangle passes far below the surface, as those do that close a small ball from side to side of its rim.
static bool hides_shape(mesh2d &mesh, int t)
{
    constexpr double deepest = 0.35; // of its diagonal, which then takes 140 degrees of a circle
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int k = partner_edge(triangle);
    const mesh2d_point &a = mesh.points[triangle.vertices[next_corner(k)]];
    const mesh2d_point &b = mesh.points[triangle.vertices[previous_corner(k)]];
    vec3 middle;
    double part;
    surface_eval_move(mesh.eval, to_real(mesh, 0.5 * (a.uv + b.uv)));
    return mesh2d_surface_point(mesh.eval, middle) == status_ok &&
           point_segment_dist2(middle, a.xyz, b.xyz, part) > deepest * deepest * length2(b.xyz - a.xyz);
}

// Judges an imported structured mesh by its metric lengths and its shapes: mesh2d_rejected is the verdict. The largest
// deviation of a length is told when none is beyond the tolerance.
static int mesh2d_quad_accept_structured(mesh2d &mesh, double target_length, double tolerance, double &largest)
{
    largest = 0;
    mesh2d_length_polyline &polyline = mesh.polylines[0];
    if (!polyline.eval)
        polyline.eval = &mesh.eval;
    polyline.flags = mesh2d_polyline_refine;
    mesh.minimum_step = measuring_step;
    const auto is_judged = [&](int t) {
        return in_domain(mesh, mesh.triangles[t]) && mesh.triangles[t].mark != mesh2d_mark_layer;
    };
    for (int t = 1; t <= mesh.triangle_count; t++)
        for (int k = 0; k < 3 && is_judged(t); k++) {
            if (!is_measured(mesh, t, k))
                continue;
            const int *v = mesh.triangles[t].vertices;
            mesh2d_length_end ends[2];
            TRY(mesh2d_vertex_end(mesh, v[next_corner(k)], false, ends[0]));
            TRY(mesh2d_vertex_end(mesh, v[previous_corner(k)], false, ends[1]));
            TRY(mesh2d_integrate_length(mesh, ends[0], ends[1], polyline));
            const double excess = polyline.samples.back().length_3d - target_length;
            largest = std::max(largest, mesh.flags & mesh2d_strip ? excess : std::fabs(excess));
            if (largest > tolerance) {
                mesh.flags |= mesh2d_rejected;
                return status_ok;
            }
        }
    quad_thresholds thresholds;
    thresholds.flags = quad_thresholds_convex;
    // A short rim without a vertex inside. Longer ones bound strips, and those with a seam tubes, which show most of
    // their shape.
    constexpr int longest_rim = 8;
    const bool may_be_flat = mesh.point_count == mesh.base_point_count && !mesh.has_periodicity &&
                             mesh.point_count <= mesh2d_box_corners + longest_rim;
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (is_judged(t) && mesh.triangles[t].pair &&
            (!mesh2d_quad_check_pair(mesh, t, partner(mesh.triangles[t]), thresholds, 0) ||
             (may_be_flat && hides_shape(mesh, t)))) {
            mesh.flags |= mesh2d_rejected;
            break;
        }
    return status_ok;
}

static int postprocess(mesh2d &mesh)
{
    const bool imported = mesh.flags & mesh2d_imported, judged = imported && !mesh.layers;
    const double side = imported && mesh2d_makes(mesh, "quad_dominant") ? 1.0 : 0.5;
    const auto allowed = [&](double tolerance) {
        return side * (mesh.flags & mesh2d_balanced ? polygon_tolerance : tolerance);
    };
    double deviation = 0;
    TRY(start_optimisation(mesh));
    TRY(mesh2d_quad_lock_fixed(mesh));
    if (judged)
        TRY(mesh2d_quad_accept_structured(mesh, side, allowed(first_tolerance), deviation));
    if (judged && (mesh.flags & mesh2d_rejected))
        return status_ok;
    int counter = 1, moved;
    const int iterations = imported ? smoothing_limit : long_smoothing_limit;
    TRY(mesh2d_smooth_vertices(mesh, counter, 1, iterations, ratio_bound, side, moved));
    if (judged && moved > 0)
        return mesh2d_quad_accept_structured(mesh, side, allowed(last_tolerance), deviation);
    if (deviation > allowed(last_tolerance)) // all is as it was judged before
        mesh.flags |= mesh2d_rejected;
    return status_ok;
}

int mesh2d_quad_postprocess(mesh2d &mesh)
{
    if (postprocess(mesh) != status_ok && (mesh.flags & mesh2d_imported))
        mesh.flags |= mesh2d_rejected; // a mesh that couldn't be judged is none to keep
    mesh2d_free_quality_arrays(mesh);
    return status_ok;
}
