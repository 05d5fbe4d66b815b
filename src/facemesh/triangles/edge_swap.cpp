// Edge swaps, also called flips: the change of the two triangles itself, the tests that decide on it, and the passes
// over all edges.
#include "facemesh/triangles/delaunay.h"

#include "facemesh/metric_length.h"
#include "facemesh/quality.h"

#include <algorithm>
#include <cmath>

int mesh2d_flip_edge(mesh2d &mesh, int t, int edge)
{
    const int n = mesh.triangles[t].neighbours[edge];
    const int back = n ? edge_towards(mesh.triangles[n], t) : -1;
    if (back < 0)
        return status_error;
    const mesh2d_triangle first = mesh.triangles[t], second = mesh.triangles[n];
    const int a = first.vertices[edge], b = first.vertices[next_corner(edge)],
              c = first.vertices[previous_corner(edge)];
    const int d = second.vertices[back];

    // The edges a-b and d-c change triangles.
    const int ab = previous_corner(edge), ca = next_corner(edge), dc = previous_corner(back), bd = next_corner(back);
    const int across_ab = first.neighbours[ab], across_dc = second.neighbours[dc];
    const int back_ab = across_ab ? edge_towards(mesh.triangles[across_ab], t) : 0;
    const int back_dc = across_dc ? edge_towards(mesh.triangles[across_dc], n) : 0;
    if (back_ab < 0 || back_dc < 0)
        return status_error;
    mesh2d_unpair(mesh, t);
    mesh2d_unpair(mesh, n);
    if (across_ab)
        mesh.triangles[across_ab].neighbours[back_ab] = n;
    if (across_dc)
        mesh.triangles[across_dc].neighbours[back_dc] = t;

    const auto set = [](mesh2d_triangle &triangle, const int(&vertices)[3], const int(&neighbours)[3],
                        const uint8_t(&kinds)[3]) {
        std::copy(vertices, vertices + 3, triangle.vertices);
        std::copy(neighbours, neighbours + 3, triangle.neighbours);
        std::copy(kinds, kinds + 3, triangle.kinds);
    };
    set(mesh.triangles[t], {a, d, c}, {across_dc, first.neighbours[ca], n}, {second.kinds[dc], first.kinds[ca], 0});
    set(mesh.triangles[n], {a, b, d}, {second.neighbours[bd], t, across_ab}, {second.kinds[bd], 0, first.kinds[ab]});
    mesh.points[a].triangle = mesh.points[c].triangle = mesh.points[d].triangle = t;
    mesh.points[b].triangle = n;
    mesh2d_triangle_changed(mesh, t);
    mesh2d_triangle_changed(mesh, n);
    return status_ok;
}

int mesh2d_find_swap_corners(const mesh2d &mesh, int t, int edge, int frozen_colour, mesh2d_swap_corners &corners,
                             bool &free)
{
    free = false;
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int n = triangle.neighbours[edge];
    if (!n || triangle.kinds[edge])
        return status_ok;
    if (frozen_colour && !mesh.colours.empty() &&
        (mesh.colours[t] == frozen_colour || mesh.colours[n] == frozen_colour))
        return status_ok;
    const int back = edge_towards(mesh.triangles[n], t);
    if (back < 0)
        return status_error;
    corners = {t,
               n,
               triangle.vertices[edge],
               triangle.vertices[next_corner(edge)],
               triangle.vertices[previous_corner(edge)],
               mesh.triangles[n].vertices[back]};
    free = true;
    return status_ok;
}

static bool touches_layer(const mesh2d &mesh, const mesh2d_swap_corners &s)
{
    return mesh.triangles[s.t].mark == mesh2d_mark_layer || mesh.triangles[s.n].mark == mesh2d_mark_layer;
}

// Signed areas before, (a, b, c) and (b, d, c), and after, (a, d, c) and (a, b, d).
struct swap_areas {
    double before[2], after[2];
};

static swap_areas areas_of_swap(const mesh2d &mesh, const mesh2d_swap_corners &s)
{
    const vec2 &a = mesh.points[s.a].uv, &b = mesh.points[s.b].uv, &c = mesh.points[s.c].uv, &d = mesh.points[s.d].uv;
    return {{signed_area(a, b, c), signed_area(b, d, c)}, {signed_area(a, d, c), signed_area(a, b, d)}};
}

// A triangle under the tolerance is accepted only when there was one as small before.
static bool areas_allow(const swap_areas &areas, double tolerance)
{
    const double after = std::min(areas.after[0], areas.after[1]);
    return after >= tolerance || after >= std::min(areas.before[0], areas.before[1]);
}

static bool turns_over(const mesh2d &mesh, const mesh2d_swap_corners &s)
{
    return (is_turned_over(mesh, s.a, s.d, s.c) || is_turned_over(mesh, s.a, s.b, s.d)) &&
           !is_turned_over(mesh, s.a, s.b, s.c) && !is_turned_over(mesh, s.b, s.d, s.c);
}

// ---- Criteria ----

// Goes through the criteria in their order until one refuses the swap.
static int criteria_allow(mesh2d &mesh, const mesh2d_swap_corners &s, const swap_areas &areas,
                          const mesh2d_swap_criteria &criteria, bool &allowed)
{
    allowed = false;
    if (criteria.gain_factor != 0) {
        const auto quality = [&](int p, int q, int r) { return mesh2d_triangle_quality(mesh, p, q, r); };
        const double before = std::max(quality(s.a, s.b, s.c), quality(s.b, s.d, s.c));
        const double after = std::max(quality(s.a, s.d, s.c), quality(s.a, s.b, s.d));
        const bool good = criteria.acceptable_quality != 0 && before <= criteria.acceptable_quality;
        if (!good && before < criteria.gain_factor * after)
            return status_ok;
    }
    if (criteria.plane_gain_factor != 0) {
        const vec2 &a = mesh.points[s.a].uv, &b = mesh.points[s.b].uv, &c = mesh.points[s.c].uv,
                   &d = mesh.points[s.d].uv;
        const double before = std::max(mesh2d_triangle_quality_2d(a, b, c, areas.before[0]),
                                       mesh2d_triangle_quality_2d(b, d, c, areas.before[1]));
        const double after = std::max(mesh2d_triangle_quality_2d(a, d, c, areas.after[0]),
                                      mesh2d_triangle_quality_2d(a, b, d, areas.after[1]));
        if (before < criteria.plane_gain_factor * after)
            return status_ok;
    }
    if (criteria.chordal_factor != 0 && mesh.eval.surface) {
        double before2, after2;
        TRY(mesh2d_chordal_deviation2(mesh, s.b, s.c, before2));
        TRY(mesh2d_chordal_deviation2(mesh, s.a, s.d, after2));
        if (before2 < criteria.chordal_factor * criteria.chordal_factor * after2)
            return status_ok;
    }
    allowed = true;
    return status_ok;
}

static bool strictly_in_circle(const mesh2d &mesh, int point, int triangle)
{
    const mesh2d_circle circle = mesh2d_circumcircle(mesh, triangle);
    return length2(mesh.points[point].uv - circle.centre) < circle.radius2;
}

int mesh2d_swap_edge(mesh2d &mesh, int t, int edge, const mesh2d_swap_criteria &criteria, int &swapped)
{
    swapped = 0;
    mesh2d_swap_corners s;
    bool allowed;
    TRY(mesh2d_find_swap_corners(mesh, t, edge, criteria.frozen_colour, s, allowed));
    if (!allowed || touches_layer(mesh, s))
        return status_ok;
    const swap_areas areas = areas_of_swap(mesh, s);
    if (!areas_allow(areas, criteria.area_tolerance))
        return status_ok;
    if (!criteria.circumcircle || !(strictly_in_circle(mesh, s.d, t) || strictly_in_circle(mesh, s.a, s.n))) {
        TRY(criteria_allow(mesh, s, areas, criteria, allowed));
        if (!allowed)
            return status_ok;
    }
    swapped = 1;
    return mesh2d_flip_edge(mesh, t, edge);
}

// Whether d surely lies outside the circumcircle of (a, b, c) as mesh2d_in_circle_metric measures it, which holds for
// nearly all edges: the angles at a and d, opposite the edge, add up to less than a half turn. Needs no division, and
// leaves to the full test what lies near the circle.
static bool is_clearly_outside(const mesh2d &mesh, const mesh2d_swap_corners &s)
{
    constexpr double margin = 1e-6; // of the power of d, over the squared radius
    const mesh2d_metric2d &a = mesh.metrics[s.a], &b = mesh.metrics[s.b], &c = mesh.metrics[s.c],
                          &d = mesh.metrics[s.d];
    if (!(a.flags & b.flags & c.flags & d.flags & mesh2d_size_valid))
        return false;
    const double m11 = a.m11 + b.m11 + c.m11 + 3 * d.m11, m12 = a.m12 + b.m12 + c.m12 + 3 * d.m12,
                 m22 = a.m22 + b.m22 + c.m22 + 3 * d.m22;
    const auto product = [&](const vec2 &p, const vec2 &q) {
        return p.x * (m11 * q.x + m12 * q.y) + p.y * (m12 * q.x + m22 * q.y);
    };
    const vec2 &at_a = mesh.points[s.a].uv, &at_b = mesh.points[s.b].uv, &at_c = mesh.points[s.c].uv,
               &at_d = mesh.points[s.d].uv;
    const vec2 ab = at_b - at_a, ac = at_c - at_a, db = at_b - at_d, dc = at_c - at_d;
    const double sine_a = cross(ab, ac), sine_d = cross(dc, db); // times the lengths of the sides
    const double cosine_a = product(ab, ac), ab2 = product(ab, ab), ac2 = product(ac, ac);
    const double sine_of_sum = sine_a * product(dc, db) + sine_d * cosine_a;
    return 4 * (m11 * m22 - m12 * m12) * sine_a * sine_of_sum > margin * ab2 * ac2 * (ab2 + ac2 - 2 * cosine_a);
}

int mesh2d_swap_metric_delaunay(mesh2d &mesh, int t, int edge, const mesh2d_swap_criteria &criteria, int &swapped)
{
    swapped = 0;
    mesh2d_swap_corners s;
    bool allowed;
    TRY(mesh2d_find_swap_corners(mesh, t, edge, criteria.frozen_colour, s, allowed));
    if (!allowed || is_clearly_outside(mesh, s) || touches_layer(mesh, s) ||
        ((mesh.points[s.a].flags | mesh.points[s.b].flags | mesh.points[s.c].flags | mesh.points[s.d].flags) &
         mesh2d_point_tight))
        return status_ok;
    if (!areas_allow(areas_of_swap(mesh, s), criteria.area_tolerance) || turns_over(mesh, s))
        return status_ok;
    mesh2d_metric2d metric;
    int inside = 0;
    TRY(mesh2d_vertex_metric2d(mesh, s.d, metric));
    TRY(mesh2d_in_circle_metric(mesh, metric, mesh.points[s.d].uv, t, inside));
    if (!inside)
        return status_ok;
    swapped = 1;
    return mesh2d_flip_edge(mesh, t, edge);
}

// ---- Swap passes ----

// Tries every edge in cycles. A triangle without a swap is left out of the next ones, until a neighbour's swap changes
// it. With stop_when_level it also ends when a cycle swaps as many edges as the one before and brings no triangle back.
template <class skip_fn, class swap_fn>
static int swap_in_cycles(mesh2d &mesh, int limit, bool stop_when_level, skip_fn skip, swap_fn swap)
{
    const int stamp = mesh2d_next_visit_stamp(mesh);
    for (int t = 1; t <= mesh.triangle_count; t++)
        mesh.triangles[t].stamp = stamp;
    int status = status_ok, previous_swaps = -1;
    for (int cycle = 0; cycle < limit; cycle++) {
        int swaps = 0, brought_back = 0;
        for (int t = 1; t <= mesh.triangle_count; t++) {
            mesh2d_triangle &triangle = mesh.triangles[t];
            if (triangle.stamp != stamp || !is_live(triangle) || skip(triangle))
                continue;
            if (const mesh2d_triangle *ahead = mesh2d_triangle_ahead(mesh, t)) {
                call_for(mesh.points, ahead->vertices);
                call_for(mesh.metrics, ahead->vertices);
                call_for(mesh.triangles, ahead->neighbours);
            }
            bool changed = false;
            for (int k = 0; k < 3; k++) {
                const int n = triangle.neighbours[k];
                if (!n)
                    continue;
                int swapped = 0;
                status = swap(t, k, swapped);
                if (!swapped)
                    continue;
                swaps++;
                changed = true;
                brought_back += mesh.triangles[n].stamp != stamp;
                mesh.triangles[n].stamp = stamp;
            }
            if (!changed)
                triangle.stamp = 0;
        }
        if (!swaps || (stop_when_level && swaps == previous_swaps && !brought_back))
            break;
        previous_swaps = swaps;
    }
    return status;
}

int mesh2d_swap_pass(mesh2d &mesh, int metric)
{
    constexpr int most_cycles = 500;
    mesh2d_swap_criteria criteria;
    criteria.area_tolerance = 1e-8;
    if (!metric)
        criteria.plane_gain_factor = 1.001;
    return swap_in_cycles(
        mesh, most_cycles, true,
        [&](const mesh2d_triangle &t) { return !in_domain(mesh, t) || t.mark == mesh2d_mark_layer; },
        [&](int t, int k, int &swapped) {
            return metric ? mesh2d_swap_metric_delaunay(mesh, t, k, criteria, swapped)
                          : mesh2d_swap_edge(mesh, t, k, criteria, swapped);
        });
}

int mesh2d_swap_pass_circumcircle(mesh2d &mesh)
{
    constexpr int most_cycles = 70;
    mesh2d_swap_criteria criteria;
    criteria.area_tolerance = 1e-12;
    criteria.circumcircle = 1;
    criteria.plane_gain_factor = INFINITY; // nothing but the circles asks for a swap
    return swap_in_cycles(
        mesh, most_cycles, false, [](const mesh2d_triangle &) { return false; },
        [&](int t, int k, int &swapped) { return mesh2d_swap_edge(mesh, t, k, criteria, swapped); });
}
