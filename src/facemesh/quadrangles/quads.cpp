// What makes a good quadrangle, and the two passes that hold a mesh to it: one dissolves what has become bad, the other
// pairs free triangles, the best quadrangles first.
#include "facemesh/quadrangles/quads.h"

#include "facemesh/metric_length.h"
#include "facemesh/triangles/front.h"

#include <cmath>

constexpr double longest_side = 2.5;        // metric length
constexpr double planarity_rounding = 1e-9; // 0.004 degrees: corners on a pipe lie in a plane but for that
constexpr float region_area_tolerance = 1e-6f;
constexpr double pairing_limits[] = {2, 4, 10, 30, 1000};

// ---- Triangles and elements ----

int mesh2d_elements_around(const mesh2d &mesh, const buffer<int> &ball, quad_element *elements)
{
    int count = 0;
    for (int i = 0; i < ball.count; i++) {
        const int t = ball[i], other = partner(mesh.triangles[t]);
        const bool known =
            other && count > 0 &&
            (elements[count - 1].triangle == other || (i == ball.count - 1 && elements[0].triangle == other));
        if (!known)
            elements[count++] = {t, other};
    }
    return count;
}

void mesh2d_stamp_triangle(mesh2d &mesh, int t, int stamp)
{
    if (mesh.shapes.empty())
        return;
    mesh.shapes[t].quality = 0;
    if (stamp)
        mesh2d_set_changed(mesh, t, stamp);
}

int mesh2d_place_vertex(mesh2d &mesh, int vertex, const vec2 &uv)
{
    vertex_place place;
    place.uv = uv;
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, uv, &place.metric, place.size));
    TRY(mesh2d_surface_point(mesh.eval, place.xyz));
    mesh2d_put_vertex(mesh, vertex, place);
    return status_ok;
}

int mesh2d_try_to_place_vertex(mesh2d &mesh, int vertex, const vec2 &uv, bool &placed)
{
    const int status = mesh2d_place_vertex(mesh, vertex, uv);
    placed = status == status_ok;
    return carry_on(status);
}

int mesh2d_insert_in_region(mesh2d &mesh, mesh2d_insert_workspace &workspace, int point, const int *region, int count,
                            int &ok)
{
    TRY(mesh2d_next_colour(mesh));
    for (int i = 0; i < count; i++)
        mesh.colours[region[i]] = static_cast<uint16_t>(mesh.colour);
    workspace.point = point;
    workspace.start = region[0];
    workspace.colour = mesh.colour;
    workspace.criterion = mesh2d_criterion::isotropic;
    return mesh2d_insert_point(mesh, workspace, region_area_tolerance, 1, ok);
}

// ---- Validity ----

static vec3 unit_normal(const vec3 &a, const vec3 &b, const vec3 &c)
{
    vec3 normal;
    triangle_unit_normal(a, b, c, normal);
    return normal;
}

bool mesh2d_quad_fold_test(const mesh2d &mesh, int c0, int c1, int c2, int c3)
{
    const vec3 &p0 = mesh.points[c0].xyz, &p1 = mesh.points[c1].xyz, &p2 = mesh.points[c2].xyz,
               &p3 = mesh.points[c3].xyz;
    const double d1 = dot(unit_normal(p0, p1, p2), unit_normal(p0, p2, p3));
    const double d2 = dot(unit_normal(p1, p2, p3), unit_normal(p1, p3, p0));
    return !(d1 * d2 < 0);
}

bool mesh2d_pair_fold_test(const mesh2d &mesh, int t, int edge)
{
    int c[4];
    mesh2d_pair_corners(mesh, t, edge, c);
    return mesh2d_quad_fold_test(mesh, c[0], c[1], c[2], c[3]);
}

// Whether two opposite corners lie on either side of the plane that holds the diagonal a-b and the normal of the
// triangle of one of them.
static bool diagonal_separates(const vec3 &a, const vec3 &b, const vec3 &corner, const vec3 &opposite,
                               const vec3 &normal)
{
    const vec3 across = cross(b - a, normal);
    return dot(across, corner - a) * dot(across, opposite - a) < 0;
}

// The cosine between two vectors; 0 when one of them has no length.
static double cosine(const vec3 &a, const vec3 &b)
{
    const double lengths2 = length2(a) * length2(b);
    return lengths2 > 0 ? dot(a, b) / std::sqrt(lengths2) : 0;
}

static bool sides_are_short(mesh2d &mesh, const int (&corners)[4])
{
    mesh2d_size sizes[4];
    for (int i = 0; i < 4; i++)
        if (mesh2d_vertex_size(mesh, corners[i], sizes[i]) != status_ok)
            return false;
    const auto longest_measure = [](const mesh2d_size &size) {
        const float *h = size.metric.sizes;
        return 1.0 / std::min({h[0], h[1], h[2]});
    };
    for (int i = 0; i < 4; i++) {
        const int j = (i + 1) % 4;
        double length = ::length(mesh.points[corners[j]].xyz - mesh.points[corners[i]].xyz) * 0.5 *
                        (longest_measure(sizes[i]) + longest_measure(sizes[j]));
        if (length > 0 && length <= longest_side)
            continue; // whatever its direction
        if (mesh2d_length_3d(mesh, mesh.points[corners[i]].xyz, sizes[i], mesh.points[corners[j]].xyz, sizes[j],
                             length) != status_ok)
            return false;
        if (length <= longest_side)
            continue;
        // The small sizes at one end may end there.
        mesh2d_length_end ends[2];
        mesh.polylines[0].flags = mesh2d_polyline_refine;
        if (mesh2d_vertex_end(mesh, corners[i], false, ends[0]) != status_ok ||
            mesh2d_vertex_end(mesh, corners[j], false, ends[1]) != status_ok ||
            mesh2d_integrate_length(mesh, ends[0], ends[1], mesh.polylines[0]) != status_ok ||
            !(mesh.polylines[0].samples.back().length_3d <= longest_side))
            return false;
    }
    return true;
}

double mesh2d_skew_limit(double deviation)
{
    return deviation != 0 ? std::sin(deviation) : quad_thresholds().equiangle_skew;
}

bool mesh2d_quad_is_skewed(const mesh2d &mesh, const int (&c)[4], double limit)
{
    if (!(limit < 1))
        return false;
    vec3 sides[4];
    double lengths2[4];
    for (int i = 0; i < 4; i++) {
        sides[i] = mesh.points[c[(i + 1) % 4]].xyz - mesh.points[c[i]].xyz;
        lengths2[i] = length2(sides[i]);
    }
    for (int i = 0; i < 4; i++) {
        const double product = dot(sides[i], sides[(i + 1) % 4]);
        if (product * product > limit * limit * lengths2[i] * lengths2[(i + 1) % 4])
            return true;
    }
    return false;
}

bool mesh2d_quad_check(mesh2d &mesh, int c0, int c1, int c2, int c3, const quad_thresholds &thresholds,
                       int near_boundary)
{
    if ((thresholds.flags & quad_thresholds_convex) && !mesh2d_quad_convex_uv(mesh, c0, c1, c2, c3))
        return false;
    const vec3 &p0 = mesh.points[c0].xyz, &p1 = mesh.points[c1].xyz, &p2 = mesh.points[c2].xyz,
               &p3 = mesh.points[c3].xyz;
    // Normals of the halves on both diagonals.
    const vec3 n013 = cross(p1 - p0, p3 - p0), n123 = cross(p2 - p1, p3 - p1);
    const vec3 n012 = cross(p1 - p0, p2 - p0), n023 = cross(p2 - p0, p3 - p0);
    if (thresholds.planarity_threshold > 0) {
        const double planarity = 0.5 * (std::min(cosine(n012, n023), cosine(n013, n123)) + 1);
        if (thresholds.planarity_threshold > planarity + planarity_rounding)
            return false;
    }
    if (mesh2d_quad_is_skewed(mesh, {c0, c1, c2, c3},
                              near_boundary ? thresholds.near_boundary_equiangle_skew : thresholds.equiangle_skew))
        return false;
    if (!diagonal_separates(p1, p3, p0, p2, n013) || !diagonal_separates(p0, p2, p1, p3, n012) ||
        !diagonal_separates(p1, p3, p2, p0, n123) || !diagonal_separates(p0, p2, p3, p1, n023))
        return false;
    return !(thresholds.flags & quad_thresholds_lengths) || sides_are_short(mesh, {c0, c1, c2, c3});
}

bool mesh2d_quad_check_pair(mesh2d &mesh, int t, int n, const quad_thresholds &thresholds, int near_boundary)
{
    const int edge = edge_towards(mesh.triangles[t], n);
    if (edge < 0)
        return false;
    int c[4];
    mesh2d_pair_corners(mesh, t, edge, c);
    return mesh2d_quad_check(mesh, c, thresholds, near_boundary);
}

// ---- Passes ----

// Whether the quadrangle of two triangles is the one that was last found valid.
static bool is_known_valid(const mesh2d &mesh, int t, int n)
{
    return mesh.shapes[t].valid_pair == mesh.triangles[t].pair && mesh.shapes[n].valid_pair == mesh.triangles[n].pair;
}

int mesh2d_quad_unpair_invalid(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    const bool only_changed = (thresholds.flags & quad_thresholds_changed) && !mesh.shapes.empty();
    if (!only_changed) // the thresholds may be others
        for (mesh2d_shape &shape : mesh.shapes)
            shape.valid_pair = 0;
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!triangle.pair || !in_domain(mesh, triangle) || triangle.mark != mesh2d_mark_free)
            continue;
        const int n = partner(triangle);
        if (n < t && mesh.triangles[n].mark == mesh2d_mark_free) // found valid from there
            continue;
        if (only_changed && is_known_valid(mesh, t, n))
            continue;
        if (mesh2d_quad_check_pair(mesh, t, n, thresholds, 0)) {
            if (!mesh.shapes.empty()) {
                mesh.shapes[t].valid_pair = triangle.pair;
                mesh.shapes[n].valid_pair = mesh.triangles[n].pair;
            }
            continue;
        }
        mesh2d_unpair(mesh, t);
        mesh2d_stamp_triangle(mesh, t, stamp);
        mesh2d_stamp_triangle(mesh, n, stamp);
    }
    return status_ok;
}

namespace
{

// A free triangle and the quadrangles that it would make with its neighbours. Pairing moves nothing, so what is found
// of them once holds for all sweeps.
struct pairing {
    int triangle;
    double qualities[3] = {0, 0, 0}; // 0 is not measured yet, infinity not valid
};

} // namespace

// Pairs a free triangle with the first neighbour that makes a good enough quadrangle.
static void pair_triangle(mesh2d &mesh, pairing &pairing, double limit, int stamp, const quad_thresholds &thresholds)
{
    const int t = pairing.triangle;
    for (int k = 0; k < 3; k++) {
        const int n = mesh.triangles[t].neighbours[k];
        double &quality = pairing.qualities[k];
        if (quality > limit || !is_spare(mesh, n) || mesh.triangles[t].kinds[k])
            continue;
        if (quality == 0)
            quality = mesh2d_pair_quad_quality(mesh, t, k);
        if (!(quality <= limit))
            continue;
        if (!mesh2d_quad_check_pair(mesh, t, n, thresholds, 0)) {
            quality = INFINITY;
            continue;
        }
        mesh2d_pair(mesh, t, k);
        mesh2d_stamp_triangle(mesh, t, stamp);
        mesh2d_stamp_triangle(mesh, n, stamp);
        return;
    }
}

int mesh2d_quad_pair_free_triangles(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    const auto may_pair = [&](int t) { return is_free(mesh, t) && mesh.triangles[t].mark == mesh2d_mark_free; };
    buffer<pairing> list; // pairing never frees another one
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (may_pair(t))
            TRY(list.append({t}));
    for (double limit : pairing_limits)
        for (pairing &p : list)
            if (may_pair(p.triangle))
                pair_triangle(mesh, p, limit, stamp, thresholds);
    return status_ok;
}
