// A second-order element is valid when the determinant of its quadratic map is positive everywhere. An element in space
// has none of its own: the way to an apex far above it is its third direction.

#include "postprocess/second_order/jacobian.h"

#include "foundation/geometry.h"

// Where the curved edge from a to b with a node in its middle leaves for: its Bezier control point.
static vec3 control_point(const vec3 &a, const vec3 &node, const vec3 &b)
{
    return 0.5 * (4 * node - a - b);
}

// Finds the corner at which the curved sides and the way to the apex span the smallest volume.
static void find_worst_corner(const vec3 *p, const vec3 *m, int count, const vec3 &apex, smesh_jacobian &found)
{
    for (int k = 0; k < count; k++) {
        const int next = (k + 1) % count, previous = (k + count - 1) % count;
        const double volume = tetra_volume(p[k], control_point(p[k], m[k], p[next]),
                                           control_point(p[previous], m[previous], p[k]), 0.5 * (p[k] + apex));
        if (found.worst_corner < 0 || volume < found.worst_value) {
            found.worst_corner = k;
            found.worst_value = volume;
        }
    }
}

// The way from the centre of an element to an apex far above it; 0 for an element without area.
static vec3 way_to_apex(const vec3 *p, int count, const vec3 &normal)
{
    constexpr double apex_height = 100; // of the mean side
    double side = 0;
    for (int k = 0; k < count; k++)
        side += length(p[(k + 1) % count] - p[k]) / count;
    const double norm = length(normal);
    return norm > 0 ? (apex_height * side / norm) * normal : vec3{};
}

static smesh_jacobian without_area()
{
    smesh_jacobian found;
    found.valid = false;
    found.worst_value = -INFINITY;
    return found;
}

// The determinant of a triangle is a quadratic polynomial, and bounded by its Bernstein coefficients: that they all
// exceed the threshold is enough.
smesh_jacobian smesh_quadratic_triangle_check(const smesh &mesh, const vec3 p[3], const vec3 m[3])
{
    const vec3 up = way_to_apex(p, 3, cross(p[1] - p[0], p[2] - p[0]));
    if (length2(up) == 0)
        return without_area();
    const vec3 sides[3] = {control_point(p[0], m[0], p[1]), control_point(p[1], m[1], p[2]),
                           control_point(p[2], m[2], p[0])};
    const vec3 du[3] = {2 * (sides[0] - p[0]), 2 * (p[1] - sides[0]), 2 * (sides[1] - sides[2])}, // at the corners
        dv[3] = {2 * (sides[2] - p[0]), 2 * (sides[1] - sides[0]), 2 * (p[2] - sides[2])};
    const bool scaled = mesh.state_flags & smesh_state_scaled_jacobian;
    double least = INFINITY, most = -INFINITY;
    for (int i = 0; i < 3; i++)
        for (int j = i; j < 3; j++) {
            const double area = dot(cross(du[i], dv[j]) + cross(du[j], dv[i]), up);
            const double whole =
                scaled ? (length(du[i]) * length(dv[j]) + length(du[j]) * length(dv[i])) * length(up) : 2;
            const double coefficient = whole > 0 ? area / whole : 0;
            least = std::min(least, coefficient);
            most = std::max(most, coefficient);
        }
    smesh_jacobian found;
    found.valid = least > (scaled ? mesh.scaled_jacobian_threshold : mesh.absolute_jacobian_threshold);
    if (found.valid)
        found.ratio = most / least;
    else
        find_worst_corner(p, m, 3, (p[0] + p[1] + p[2]) / 3 + up, found);
    return found;
}

// The weights of three points on a quadratic curve, at 0, 1/2 and 1, and how these change.
struct quadratic_weights {
    double value[3], slope[3];

    explicit quadratic_weights(double t)
        : value{(1 - t) * (1 - 2 * t), 4 * t * (1 - t), t * (2 * t - 1)}, slope{4 * t - 3, 4 - 8 * t, 4 * t - 1}
    {
    }
};

namespace
{

// The determinant of the biquadratic map of a quadrangle. Its coefficients would bound it too loosely: samples tell
// more.
struct quadrangle_determinant {
    vec3 rows[3][3];
    vec3 up;
    double least = INFINITY, most = -INFINITY; // of the samples

    quadrangle_determinant(const vec3 q[4], const vec3 m[5])
        : rows{{q[0], m[0], q[1]}, {m[3], m[4], m[1]}, {q[3], m[2], q[2]}},
          up(way_to_apex(q, 4, cross(q[2] - q[0], q[3] - q[1])))
    {
    }
    void sample(double u, double v, bool absolute)
    {
        const quadratic_weights along(u), across(v);
        vec3 du, dv;
        for (int i = 0; i < 3; i++)
            for (int j = 0; j < 3; j++) {
                du += across.value[i] * along.slope[j] * rows[i][j];
                dv += across.slope[i] * along.value[j] * rows[i][j];
            }
        const double norm = absolute ? 1 : std::sqrt(length2(du) * length2(dv) * length2(up));
        const double value = norm > 0 ? dot(cross(du, dv), up) / norm : 0;
        least = std::min(least, value);
        most = std::max(most, value);
    }
};

} // namespace

smesh_jacobian smesh_quadratic_quadrangle_check(const smesh &mesh, const vec3 q[4], const vec3 m[5])
{
    constexpr int steps = 8;
    const bool absolute = !(mesh.state_flags & smesh_state_scaled_jacobian);
    const double threshold = absolute ? mesh.absolute_jacobian_threshold : mesh.scaled_jacobian_threshold;
    quadrangle_determinant at(q, m);
    if (length2(at.up) == 0)
        return without_area();
    for (int i = 0; i <= steps; i++)
        for (int j = 0; j <= steps; j++)
            at.sample(static_cast<double>(i) / steps, static_cast<double>(j) / steps, absolute);
    smesh_jacobian found;
    found.valid = at.least > threshold;
    if (found.valid) {
        found.ratio = at.most / at.least;
        return found;
    }
    find_worst_corner(q, m, 4, (q[0] + q[1] + q[2] + q[3]) / 4 + at.up, found);
    found.worst_value = at.least; // the centre counts, too
    return found;
}

bool smesh_quadrangle_folds_beyond(const smesh &mesh, const smesh_element_points &points, int side)
{
    const bool absolute = !(mesh.state_flags & smesh_state_scaled_jacobian);
    quadrangle_determinant at(points.corners, points.nodes);
    for (const double along : {0.0, 1.0})
        for (const double away : {0.5, 1.0}) {
            const double across = side == 1 || side == 2 ? 1 - away : away;
            at.sample(side % 2 ? across : along, side % 2 ? along : across, absolute);
        }
    return !(at.least > (absolute ? mesh.absolute_jacobian_threshold : mesh.scaled_jacobian_threshold));
}

bool smesh_quadratic_quadrangle_inverts(const vec3 q[4], const vec3 m[5])
{
    quadrangle_determinant at(q, m);
    for (const double u : {0.5 - std::sqrt(0.15), 0.5, 0.5 + std::sqrt(0.15)}) // the points of Gauss
        for (const double v : {0.5 - std::sqrt(0.15), 0.5, 0.5 + std::sqrt(0.15)})
            at.sample(u, v, true);
    return !(at.least > 0);
}

smesh_jacobian smesh_jacobian_of(const smesh &mesh, const smesh_element_points &points)
{
    return points.corner_count == 3 ? smesh_quadratic_triangle_check(mesh, points.corners, points.nodes)
                                    : smesh_quadratic_quadrangle_check(mesh, points.corners, points.nodes);
}

smesh_element_points smesh_get_element_points(const smesh &mesh, const smesh_element &element, const smesh_nodes &nodes)
{
    smesh_element_points points;
    points.corner_count = element.corner_count;
    for (int k = 0; k < element.corner_count; k++)
        points.corners[k] = mesh.vertex(element.corners[k]).xyz;
    for (int k = 0; k < (element.corner_count == 3 ? 3 : 5); k++)
        if (nodes[k])
            points.nodes[k] = mesh.vertex(nodes[k]).xyz;
    return points;
}

smesh_element_points smesh_get_element_points(const smesh &mesh, const smesh_element &element)
{
    return smesh_get_element_points(mesh, element, mesh.nodes(element));
}

bool smesh_element_jacobian_invalid(const smesh &mesh, int element, smesh_jacobian *found)
{
    const smesh_jacobian jacobian = smesh_jacobian_of(mesh, smesh_get_element_points(mesh, mesh.element(element)));
    if (found)
        *found = jacobian;
    return !jacobian.valid;
}
