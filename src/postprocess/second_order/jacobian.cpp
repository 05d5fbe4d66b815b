// A second-order element is valid when the determinant of its quadratic map is positive everywhere. A triangle in space
// has no determinant of its own: it is closed by a far apex to a tetrahedron with straight edges, whose determinant is
// a cubic polynomial. Its 20 Bernstein coefficients bound it, so that they all exceed the threshold is enough.

#include "postprocess/second_order/jacobian.h"

#include "foundation/geometry.h"

// ---- Quadratic tetrahedra ----

namespace
{

// Where the node of the edge from corner i to corner j stands among the ten points.
constexpr int node_of[4][4] = {{0, 4, 6, 7}, {4, 1, 5, 8}, {6, 5, 2, 9}, {7, 8, 9, 3}};

// The determinant of the map at barycentric coordinates.
double determinant(const vec3 points[10], const double l[4], bool absolute)
{
    vec3 gradients[4];
    for (int i = 0; i < 4; i++) {
        gradients[i] = (4 * l[i] - 1) * points[i];
        for (int j = 0; j < 4; j++)
            if (j != i)
                gradients[i] += 4 * l[j] * points[node_of[i][j]];
    }
    const vec3 d[3] = {gradients[1] - gradients[0], gradients[2] - gradients[0], gradients[3] - gradients[0]};
    const double volume = dot(d[0], cross(d[1], d[2]));
    const double norm = absolute ? 1 : std::sqrt(length2(d[0]) * length2(d[1]) * length2(d[2]));
    return norm > 0 ? volume / norm : 0;
}

// The determinant at the points of the tetrahedron's cubic lattice, and the Bernstein coefficients that give it there.
struct cubic {
    double corners[4];
    double edges[4][4]; // on the edge from i to j, a third of it away from i
    double faces[4];    // amid the face opposite to i

    double edge_coefficient(int i, int j) const
    {
        return (2 * corners[j] - 5 * corners[i] + 18 * edges[i][j] - 9 * edges[j][i]) / 6;
    }

    double face_coefficient(int opposite) const
    {
        double corner_sum = 0, edge_sum = 0;
        for (int i = 0; i < 4; i++) {
            if (i == opposite)
                continue;
            corner_sum += corners[i];
            for (int j = 0; j < 4; j++)
                if (j != i && j != opposite)
                    edge_sum += edges[i][j];
        }
        return 4.5 * (2 * corner_sum / 27 + faces[opposite] - edge_sum / 6);
    }
};

cubic sample(const vec3 points[10], bool absolute)
{
    constexpr double third = 1.0 / 3;
    cubic at;
    for (int i = 0; i < 4; i++) {
        double l[4] = {0, 0, 0, 0};
        l[i] = 1;
        at.corners[i] = determinant(points, l, absolute);
        for (int j = 0; j < 4; j++) {
            if (j == i)
                continue;
            l[i] = 2 * third;
            l[j] = third;
            at.edges[i][j] = determinant(points, l, absolute);
            l[j] = 0;
        }
        const double amid[4] = {i == 0 ? 0 : third, i == 1 ? 0 : third, i == 2 ? 0 : third, i == 3 ? 0 : third};
        at.faces[i] = determinant(points, amid, absolute);
    }
    return at;
}

} // namespace

bool smesh_quadratic_jacobian(const vec3 points[10], bool absolute, double threshold, double &ratio)
{
    const cubic at = sample(points, absolute);
    double least = INFINITY, most = -INFINITY;
    const auto passes = [&](double coefficient) {
        least = std::min(least, coefficient);
        most = std::max(most, coefficient);
        return coefficient > threshold;
    };
    ratio = 0;
    for (int i = 0; i < 4; i++) {
        if (!passes(at.corners[i]) || !passes(at.face_coefficient(i)))
            return false;
        for (int j = 0; j < 4; j++)
            if (j != i && !passes(at.edge_coefficient(i, j)))
                return false;
    }
    ratio = most / least;
    return true;
}

// ---- Elements ----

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

smesh_jacobian smesh_quadratic_triangle_check(const smesh &mesh, const vec3 p[3], const vec3 m[3])
{
    const vec3 up = way_to_apex(p, 3, cross(p[1] - p[0], p[2] - p[0])), apex = (p[0] + p[1] + p[2]) / 3 + up;
    if (length2(up) == 0)
        return without_area();
    smesh_jacobian found;
    const vec3 points[10] = {
        p[0], p[1], p[2], apex, m[0], m[1], m[2], 0.5 * (p[0] + apex), 0.5 * (p[1] + apex), 0.5 * (p[2] + apex)};
    const bool absolute = !(mesh.state_flags & smesh_state_scaled_jacobian);
    const double threshold = absolute ? mesh.absolute_jacobian_threshold : mesh.scaled_jacobian_threshold;
    found.valid = smesh_quadratic_jacobian(points, absolute, threshold, found.ratio);
    if (!found.valid)
        find_worst_corner(p, m, 3, apex, found);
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
