// Edge swaps: the change of the two triangles itself, and the tests that decide on it.
#include "facemesh/delaunay.h"

#include "facemesh/metric_length.h"
#include "facemesh/quality.h"
#include "foundation/geometry.h"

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

// The corners around an edge: t = (a, b, c) seen from the corner opposite the edge, d opposite in the neighbour n.
struct swap_corners {
    int n, a, b, c, d;
};

// Whether an edge may be swapped at all: not a constrained one, nor one of a layer, of a frozen triangle or of the
// border.
static int find_swap_corners(const mesh2d &mesh, int t, int edge, int frozen_colour, swap_corners &corners, bool &free)
{
    free = false;
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int n = triangle.neighbours[edge];
    if (!n || triangle.kinds[edge] || triangle.mark == mesh2d_mark_layer || mesh.triangles[n].mark == mesh2d_mark_layer)
        return status_ok;
    if (frozen_colour && !mesh.colours.empty() &&
        (mesh.colours[t] == frozen_colour || mesh.colours[n] == frozen_colour))
        return status_ok;
    const int back = edge_towards(mesh.triangles[n], t);
    if (back < 0)
        return status_error;
    corners = {n, triangle.vertices[edge], triangle.vertices[next_corner(edge)],
               triangle.vertices[previous_corner(edge)], mesh.triangles[n].vertices[back]};
    free = !(mesh.points[corners.a].layer | mesh.points[corners.b].layer | mesh.points[corners.c].layer |
             mesh.points[corners.d].layer);
    return status_ok;
}

// Signed areas before, (a, b, c) and (b, d, c), and after, (a, d, c) and (a, b, d).
struct swap_areas {
    double before[2], after[2];
};

static swap_areas areas_of_swap(const mesh2d &mesh, const swap_corners &s)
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

static bool turns_over(const mesh2d &mesh, const swap_corners &s)
{
    return (is_turned_over(mesh, s.a, s.d, s.c) || is_turned_over(mesh, s.a, s.b, s.d)) &&
           !is_turned_over(mesh, s.a, s.b, s.c) && !is_turned_over(mesh, s.b, s.d, s.c);
}

// ---- Criteria ----

static int length_gains(mesh2d &mesh, const swap_corners &s, double factor, bool &gains)
{
    const int corners[4] = {s.a, s.b, s.c, s.d};
    mesh2d_size sizes[4];
    for (int i = 0; i < 4; i++)
        TRY(mesh2d_vertex_size(mesh, corners[i], sizes[i]));
    double before, after;
    TRY(mesh2d_length_3d(mesh, mesh.points[s.b].xyz, sizes[1], mesh.points[s.c].xyz, sizes[2], before));
    TRY(mesh2d_length_3d(mesh, mesh.points[s.a].xyz, sizes[0], mesh.points[s.d].xyz, sizes[3], after));
    gains = !(std::fabs(before - 1) < factor * std::fabs(after - 1));
    return status_ok;
}

// The squared distance of an edge's middle from the surface.
static int chordal_deviation2(mesh2d &mesh, int p, int q, double &deviation2)
{
    vec3 middle;
    surface_eval_move(mesh.eval, to_real(mesh, 0.5 * (mesh.points[p].uv + mesh.points[q].uv)));
    TRY(mesh2d_surface_point(mesh.eval, middle));
    deviation2 = length2(middle - 0.5 * (mesh.points[p].xyz + mesh.points[q].xyz));
    return status_ok;
}

// How two triangles' normals agree, from 0 for opposite to 1 for equal.
static double normal_agreement(const mesh2d &mesh, const int (&first)[3], const int (&second)[3])
{
    vec3 n1, n2;
    const auto xyz = [&](int p) -> const vec3 & { return mesh.points[p].xyz; };
    mesh2d_triangle_normal(xyz(first[0]), xyz(first[1]), xyz(first[2]), n1);
    mesh2d_triangle_normal(xyz(second[0]), xyz(second[1]), xyz(second[2]), n2);
    return 0.5 * (dot(n1, n2) + 1);
}

// Goes through the criteria in their order until one refuses the swap or forces it.
static int criteria_allow(mesh2d &mesh, const swap_corners &s, const swap_areas &areas,
                          const mesh2d_swap_criteria &criteria, bool &allowed)
{
    allowed = false;
    if (criteria.length_factor != 0) {
        bool gains = false;
        TRY(length_gains(mesh, s, criteria.length_factor, gains));
        if (!gains)
            return status_ok;
    }
    if (criteria.gain_factor != 0) {
        const auto quality = [&](int p, int q, int r) {
            const vec3 &x = mesh.points[p].xyz, &y = mesh.points[q].xyz, &z = mesh.points[r].xyz;
            return mesh2d_triangle_quality(x, y, z, triangle_area_3d(x, y, z));
        };
        const double before = std::max(quality(s.a, s.b, s.c), quality(s.b, s.d, s.c));
        const double after = std::max(quality(s.a, s.d, s.c), quality(s.a, s.b, s.d));
        const bool good = criteria.acceptable_quality != 0 && before <= criteria.acceptable_quality;
        if (!good && before < criteria.gain_factor * after)
            return status_ok;
        if (criteria.forcing_limit != 0 && before > criteria.forcing_limit) {
            allowed = true;
            return status_ok;
        }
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
        TRY(chordal_deviation2(mesh, s.b, s.c, before2));
        TRY(chordal_deviation2(mesh, s.a, s.d, after2));
        if (before2 < criteria.chordal_factor * criteria.chordal_factor * after2)
            return status_ok;
    }
    if (criteria.normal_agreement != 0) {
        const double after = normal_agreement(mesh, {s.a, s.b, s.d}, {s.a, s.d, s.c});
        const double before = normal_agreement(mesh, {s.a, s.b, s.c}, {s.b, s.d, s.c});
        if (std::clamp(std::min(after, before), -1.0, 1.0) < criteria.normal_agreement)
            return status_ok;
    }
    allowed = true;
    return status_ok;
}

static bool strictly_in_circle(mesh2d &mesh, int point, int triangle)
{
    const mesh2d_circle &circle = mesh2d_circumcircle(mesh, triangle);
    return length2(mesh.points[point].uv - circle.centre) < circle.radius2;
}

int mesh2d_swap_edge(mesh2d &mesh, int t, int edge, const mesh2d_swap_criteria &criteria, int &swapped)
{
    swapped = 0;
    swap_corners s;
    bool allowed;
    TRY(find_swap_corners(mesh, t, edge, criteria.frozen_colour, s, allowed));
    if (!allowed)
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

int mesh2d_swap_metric_delaunay(mesh2d &mesh, int t, int edge, const mesh2d_swap_criteria &criteria, int &swapped)
{
    swapped = 0;
    swap_corners s;
    bool allowed;
    TRY(find_swap_corners(mesh, t, edge, criteria.frozen_colour, s, allowed));
    if (!allowed ||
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
