// Triangle optimisation: edges are swapped for shape and for a smaller chordal error, between rounds of smoothing.
// Change stamps confine every sweep to what the one before touched.
#include "facemesh/triangles/optimise.h"

#include "facemesh/in_space/poles.h"
#include "facemesh/metric_length.h"
#include "facemesh/quality.h"
#include "facemesh/triangles/front.h"

#include <algorithm>
#include <cmath>

constexpr double quality_margin = 3; // over the anisotropic ratio: shapes that are good enough
constexpr double gain_factor = 1.001;
constexpr double chordal_factor = 1.001;
constexpr double area_guard = 1e-8;
constexpr int swap_pass_limit = 300;
constexpr int few_iterations = 3; // of the smoothing; many when sizes are bounds
constexpr int many_iterations = 50;
constexpr int counters_back = 3;    // from which the second round starts
constexpr int splitting_rounds = 5; // at most: the swaps after one may leave or make other long edges

constexpr double folded = -0.3;           // dot of the normals across an edge
constexpr double kept_length_error = 0.4; // from which an edge gives way to one from a degenerate edge
constexpr double flat_tolerance = 0.05;   // of the dot of the normals
constexpr double strict_flat_tolerance = 1e-9;
constexpr double longest = 1.5;       // metric length of an edge that is made for its other merits
constexpr double far_too_long = 2;    // metric length of an edge that is not made of a shorter one
constexpr double flat_quality = 100;  // of a triangle that goes by any swap: a side too long for it can be halved
constexpr double better_length = 0.8; // length error of an edge that is kept, over that of the other diagonal
constexpr double far_worse = 5;       // quality that is given up for any that much better

// How much worse a shape may become for an edge that lies closer to the surface.
constexpr struct {
    double closer2; // least squared deviation before / after
    double quality; // least quality before / after
} trades[] = {{4, 0.6}, {16, 0.3}, {100, 0.12}};

constexpr double fair_ratio = 1.1; // metric lengths from its inverse to it are right

// ---- Swaps ----

// The triangles t and n of an edge, as they are or as a swap would make them.
struct swap_triangles {
    double qualities[2];
    vec3 normals[2];
    bool has_normal[2];

    double worst_quality() const { return std::max(qualities[0], qualities[1]); }
    int normal_count() const { return has_normal[0] + has_normal[1]; }
    // The dot product of the normals, 1 when one of them is missing.
    double agreement() const { return normal_count() == 2 ? dot(normals[0], normals[1]) : 1; }
};

static double cached_quality(mesh2d &mesh, int t, int p, int q, int r)
{
    double &kept = mesh.shapes[t].quality;
    if (kept == 0)
        kept = mesh2d_triangle_quality(mesh, p, q, r);
    return kept;
}

static swap_triangles triangles_before(mesh2d &mesh, const mesh2d_swap_corners &s)
{
    swap_triangles before;
    before.qualities[0] = cached_quality(mesh, s.t, s.a, s.b, s.c);
    before.qualities[1] = cached_quality(mesh, s.n, s.b, s.d, s.c);
    before.has_normal[0] = mesh2d_triangle_normal(mesh, s.a, s.b, s.c, before.normals[0]);
    before.has_normal[1] = mesh2d_triangle_normal(mesh, s.b, s.d, s.c, before.normals[1]);
    return before;
}

static swap_triangles triangles_after(const mesh2d &mesh, const mesh2d_swap_corners &s)
{
    swap_triangles after;
    after.qualities[0] = mesh2d_triangle_quality(mesh, s.a, s.d, s.c);
    after.qualities[1] = mesh2d_triangle_quality(mesh, s.a, s.b, s.d);
    after.has_normal[0] = mesh2d_triangle_normal(mesh, s.a, s.d, s.c, after.normals[0]);
    after.has_normal[1] = mesh2d_triangle_normal(mesh, s.a, s.b, s.d, after.normals[1]);
    return after;
}

// Whether the new triangles are sound in the plane, and the new edge no longer than the largest size.
static bool is_sound(const mesh2d &mesh, const mesh2d_swap_corners &s, double area_tolerance)
{
    const mesh2d_point &a = mesh.points[s.a], &b = mesh.points[s.b], &c = mesh.points[s.c], &d = mesh.points[s.d];
    if (mesh.max_size != 0) {
        const double after = length2(d.xyz - a.xyz);
        if (after > mesh.max_size2 && length2(c.xyz - b.xyz) < after)
            return false;
    }
    const double smallest = std::min(signed_area(a.uv, d.uv, c.uv), signed_area(a.uv, b.uv, d.uv));
    return smallest >= area_tolerance ||
           smallest >= std::min(signed_area(b.uv, d.uv, c.uv), signed_area(a.uv, b.uv, c.uv));
}

// How far the normals of triangles that count as flat may deviate, as 1 minus their dot product.
static double flatness(const mesh2d &mesh)
{
    return mesh.respect_chordal_error != 0 ? strict_flat_tolerance : flat_tolerance;
}

// Whether two normals, of any length, agree within the tolerance and are well clear of it.
static bool agree(const vec3 &m, const vec3 &n, double tolerance)
{
    constexpr double well_within = 0.9;
    const double product = dot(m, n), least = 1 - well_within * tolerance;
    return product > 0 && product * product > least * least * length2(m) * length2(n);
}

// Whether a swap surely doesn't gain, which holds for nearly all edges and needs neither roots nor sizes: the triangles
// lie flat before and after, and a new one is worse than both old ones. Its longest side is at least the new edge, and
// its perimeter twice that.
static bool is_hopeless(mesh2d &mesh, const mesh2d_swap_corners &s)
{
    constexpr double rounding = 1 + 1e-9;
    const mesh2d_point &a = mesh.points[s.a], &b = mesh.points[s.b], &c = mesh.points[s.c], &d = mesh.points[s.d];
    if ((a.flags | b.flags | c.flags | d.flags) & mesh2d_point_degenerate)
        return false;
    const double first = cached_quality(mesh, s.t, s.a, s.b, s.c), second = cached_quality(mesh, s.n, s.b, s.d, s.c);
    const double worst = rounding * std::max(first, second);
    const vec3 ab = b.xyz - a.xyz, ac = c.xyz - a.xyz, ad = d.xyz - a.xyz;
    const vec3 adc = cross(ad, ac), abd = cross(ab, ad);
    const double least = 4 * equilateral_shape * length2(ad); // quality of a new triangle times twice its area
    const double tolerance = flatness(mesh);
    return least * least > worst * worst * std::min(length2(adc), length2(abd)) && agree(adc, abd, tolerance) &&
           agree(cross(ab, ac), cross(d.xyz - b.xyz, c.xyz - b.xyz), tolerance);
}

static int metric_length(mesh2d &mesh, int p, int q, double &length)
{
    TRY(mesh2d_keep_vertex_size(mesh, p));
    TRY(mesh2d_keep_vertex_size(mesh, q));
    return mesh2d_length_3d(mesh, mesh.points[p].xyz, mesh2d_get_size(mesh, p), mesh.points[q].xyz,
                            mesh2d_get_size(mesh, q), length);
}

// The length of an edge by the metric at one end or the other, whichever says less. An edge that leaves a zone of small
// sizes is short by it, and one that lies within is long.
static double least_length(const mesh2d &mesh, int p, int q)
{
    const vec3 way = mesh.points[q].xyz - mesh.points[p].xyz;
    const double distance = length(way);
    const auto size_at = [&](int end) {
        return mesh.flags & mesh2d_anisotropic ? metric_size_along(mesh.size_metrics[end], way / distance)
                                               : isotropic_size(mesh2d_get_size(mesh, end));
    };
    return distance > 0 ? distance / std::max<double>(size_at(p), size_at(q)) : 0;
}

// The stretch that the metrics around an edge ask for.
static double wanted_stretch(const mesh2d &mesh, const mesh2d_swap_corners &s)
{
    double stretch = 1;
    for (const int p : {s.a, s.b, s.c, s.d}) {
        const float *h = mesh.size_metrics[p].sizes;
        const auto [least, greatest] = std::minmax({h[0], h[1], h[2]});
        stretch = std::max<double>(stretch, greatest / least);
    }
    return stretch;
}

// Where the surface is curved a swap must pay in shape or in closeness to it, and not cost too much of the other.
// lengthens tells of a new edge far longer than wanted.
static int gains_on_curved_surface(mesh2d &mesh, const mesh2d_swap_corners &s, const mesh2d_swap_criteria &criteria,
                                   const swap_triangles &old, double new_quality, bool lengthens, bool &gains)
{
    const double old_quality = old.worst_quality();
    double before = 1, after = 1; // squared deviations
    const int flags = mesh.points[s.a].flags | mesh.points[s.b].flags | mesh.points[s.c].flags | mesh.points[s.d].flags;
    if (!(flags & mesh2d_point_tight)) {
        TRY(mesh2d_chordal_deviation2(mesh, s.b, s.c, before));
        TRY(mesh2d_chordal_deviation2(mesh, s.a, s.d, after));
    }
    const double factor2 = criteria.chordal_factor * criteria.chordal_factor;
    if (old_quality <= criteria.gain_factor * new_quality) {
        if (before < factor2 * after || lengthens) {
            gains = false;
            return status_ok;
        }
    } else if (factor2 * after < before) {
        gains = true;
        return status_ok;
    }
    const double good = criteria.acceptable_quality;
    const bool was_good = good != 0 && old.qualities[0] < good && old.qualities[1] < good;
    gains = !was_good && old_quality > far_worse * new_quality;
    for (const auto &trade : trades)
        gains |= new_quality <= good && before > trade.closer2 * after && old_quality > trade.quality * new_quality;
    return status_ok;
}

static int swap_gains(mesh2d &mesh, const mesh2d_swap_corners &s, mesh2d_swap_criteria criteria,
                      const swap_triangles &old, const swap_triangles &made, bool &gains)
{
    gains = false;
    const double old_agreement = old.agreement(), new_agreement = made.agreement();
    if (made.normal_count() < old.normal_count() || (new_agreement < folded && new_agreement < old_agreement))
        return status_ok;
    double old_length, new_length;
    TRY(metric_length(mesh, s.b, s.c, old_length));
    TRY(metric_length(mesh, s.a, s.d, new_length));
    if (new_length > far_too_long && old.worst_quality() < flat_quality) {
        const double least = least_length(mesh, s.a, s.d);
        if (least > far_too_long && least > least_length(mesh, s.b, s.c))
            return status_ok;
    }
    if (mesh.flags & mesh2d_anisotropic) // any stretch may be allowed, but none is good that nobody asks for
        criteria.acceptable_quality = std::min(criteria.acceptable_quality, wanted_stretch(mesh, s) + quality_margin);
    const double old_error = std::fabs(old_length - 1), new_error = std::fabs(new_length - 1);

    const bool lengthens = new_length > std::max(old_length, longest);

    const double old_quality = old.worst_quality(), new_quality = made.worst_quality();

    // An edge from the end of a degenerate one is made and taken away for its length, but not made at the shape's cost.
    const auto is_degenerate = [&](int p) { return (mesh.points[p].flags & mesh2d_point_degenerate) != 0; };
    if (is_degenerate(s.a) || is_degenerate(s.d)) {
        gains = !(old_error < kept_length_error) && !lengthens && !(new_quality > far_worse * old_quality);
        return status_ok;
    }
    if (is_degenerate(s.b) || is_degenerate(s.c)) {
        gains = old_length > longest && new_length < old_length;
        return status_ok;
    }

    const double tolerance = flatness(mesh);
    if (std::fabs(old_agreement - 1) >= tolerance || std::fabs(new_agreement - 1) >= tolerance) {
        const bool too_long = mesh.respect_chordal_error == 0 && lengthens;
        return gains_on_curved_surface(mesh, s, criteria, old, new_quality, too_long, gains);
    }
    const bool is_good = old_error <= better_length * new_error && old_quality <= criteria.acceptable_quality;
    gains = !(old_quality <= new_quality || is_good);
    return status_ok;
}

// Swaps the edge between a triangle and its neighbour when shape, size and surface gain by it.
static int mesh2d_quality_swap(mesh2d &mesh, int t, int edge, const mesh2d_swap_criteria &criteria, int &swapped)
{
    swapped = 0;
    const int n = mesh.triangles[t].neighbours[edge];
    const int own_bit = 1 << edge, other_bit = 1 << (edge_towards(mesh.triangles[n], t) & 3);
    if ((mesh.shapes[t].hopeless & own_bit) && (mesh.shapes[n].hopeless & other_bit))
        return status_ok; // as seen from the neighbour
    mesh2d_swap_corners s;
    bool free, gains;
    TRY(mesh2d_find_swap_corners(mesh, t, edge, criteria.frozen_colour, s, free));
    if (!free || !is_sound(mesh, s, criteria.area_tolerance))
        return status_ok;
    if (is_hopeless(mesh, s)) {
        mesh.shapes[t].hopeless |= own_bit;
        mesh.shapes[n].hopeless |= other_bit;
        return status_ok;
    }
    const swap_triangles old = triangles_before(mesh, s), made = triangles_after(mesh, s);
    TRY(swap_gains(mesh, s, criteria, old, made, gains));
    if (!gains)
        return status_ok;
    TRY(mesh2d_flip_edge(mesh, t, edge));
    mesh.shapes[s.t].quality = made.qualities[0];
    mesh.shapes[s.n].quality = made.qualities[1];
    swapped = 1;
    return status_ok;
}

int mesh2d_quality_swap_loop(mesh2d &mesh, const mesh2d_swap_criteria &criteria, int &counter, int start,
                             int pass_limit, int &swaps)
{
    swaps = 0;
    TRY(mesh2d_build_neighbours(mesh));
    for (int pass = 1; pass <= pass_limit; pass++) {
        const int threshold = pass == 1 ? start : counter;
        const int before = swaps;
        TRY(mesh2d_check_interrupt(mesh));
        for (int t = 1; t <= mesh.triangle_count; t++) {
            const mesh2d_triangle &triangle = mesh.triangles[t];
            if (mesh.shapes[t].changed < threshold || !in_domain(mesh, triangle) || triangle.pair ||
                triangle.mark != mesh2d_mark_free)
                continue;
            if (const mesh2d_triangle *ahead = mesh2d_triangle_ahead(mesh, t)) {
                call_for(mesh.points, ahead->vertices);
                call_for(mesh.triangles, ahead->neighbours);
                call_for(mesh.shapes, ahead->neighbours);
            }
            for (int k = 0; k < 3; k++) {
                const int n = triangle.neighbours[k];
                if (!n || mesh.triangles[n].pair || mesh.triangles[n].mark == mesh2d_mark_layer)
                    continue;
                int swapped;
                (void)mesh2d_quality_swap(mesh, t, k, criteria, swapped); // what can't be judged stays as it is
                if (!swapped)
                    continue;
                mesh2d_set_changed(mesh, t, counter + 1);
                mesh2d_set_changed(mesh, n, counter + 1);
                swaps++;
            }
        }
        if (swaps == before)
            break;
        counter++;
    }
    return status_ok;
}

// ---- Collapses ----

int mesh2d_collapse_kind3_apexes(mesh2d &mesh)
{
    buffer<int> ball;
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!in_domain(mesh, triangle) || triangle.pair || triangle.mark != mesh2d_mark_free)
            continue;
        int k = 0;
        while (k < 3 && triangle.kinds[k] != mesh2d_kind_degenerate)
            k++;
        if (k == 3 || triangle.vertices[k] <= mesh.base_point_count)
            continue;
        const int p = triangle.vertices[k];
        const int first = triangle.vertices[next_corner(k)], second = triangle.vertices[previous_corner(k)];
        TRY(mesh2d_vertex_ball(mesh, p, ball));
        if (ball.count > 3)
            continue;
        int done;
        TRY(mesh2d_collapse_vertex(mesh, p, std::min(first, second), nullptr, 0, done));
        if (!done)
            TRY(mesh2d_collapse_vertex(mesh, p, std::max(first, second), nullptr, 0, done));
    }
    return status_ok;
}

// ---- Driver ----

mesh2d_swap_criteria mesh2d_quality_criteria(const mesh2d &mesh)
{
    mesh2d_swap_criteria criteria;
    criteria.acceptable_quality = mesh.anisotropic_ratio + quality_margin;
    criteria.gain_factor = gain_factor;
    criteria.chordal_factor = chordal_factor;
    criteria.area_tolerance = area_guard;
    return criteria;
}

int mesh2d_optimise_triangles(mesh2d &mesh)
{
    TRY(mesh2d_build_neighbours(mesh));
    const mesh2d_swap_criteria criteria = mesh2d_quality_criteria(mesh);
    TRY(mesh2d_alloc_quality_arrays(mesh));
    int counter = 1;
    mesh.point_changed.fill(1);
    for (mesh2d_shape &shape : mesh.shapes)
        shape.changed = 1;

    const int iterations = mesh.max_size == 0 && mesh.respect_chordal_error == 0 ? few_iterations : many_iterations;
    const int rounds = mesh.optimisation_level ? 2 : 1;
    int smoothing_start = 1;
    for (int round = 1; round <= rounds; round++) {
        const int start = round == 1 ? 1 : counter - counters_back;
        int swaps, moved;
        TRY(mesh2d_quality_swap_loop(mesh, criteria, counter, start, swap_pass_limit, swaps));
        smoothing_start = counter;
        TRY(mesh2d_smooth_vertices(mesh, counter, start, iterations, fair_ratio, 1.0, moved));
        counter++;
        if (!swaps && !moved)
            break;
    }
    for (int round = 0, split = 1; round < splitting_rounds && split > 0; round++) {
        constexpr int first_change = 2; // the front has halved what was long before
        int swaps;
        TRY(mesh2d_halve_long_edges(mesh, round == 0 ? first_change : 0, counter, split));
        if (split > 0 || mesh.max_size != 0) // vertices that were pulled towards others have moved on since the swaps
            TRY(mesh2d_quality_swap_loop(mesh, criteria, counter, smoothing_start, swap_pass_limit, swaps));
    }
    return mesh2d_collapse_kind3_apexes(mesh);
}
