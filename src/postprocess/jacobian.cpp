// A second-order element is valid when the determinant of its quadratic map is positive everywhere. A triangle in space
// has no determinant of its own: it is closed by a far apex to a tetrahedron with straight edges, whose determinant is
// a cubic polynomial. Its 20 Bernstein coefficients bound it, so that they all exceed the threshold is enough.

#include "postprocess/jacobian.h"

#include "foundation/geometry.h"

// ---- Normals ----

bool smesh_triangle_normal(const vec3 &a, const vec3 &b, const vec3 &c, vec3 &normal)
{
    triangle_unit_normal(a, b, c, normal);
    return length2(normal) > 0;
}

bool smesh_quadrangle_normal(const vec3 &a, const vec3 &b, const vec3 &c, const vec3 &d, vec3 &normal)
{
    constexpr double least_cosine = 0.5; // between the normals of any two corners
    vec3 n[4];
    triangle_unit_normal(a, b, c, n[0]);
    triangle_unit_normal(a, c, d, n[1]);
    triangle_unit_normal(a, b, d, n[2]);
    triangle_unit_normal(c, d, b, n[3]);
    for (int i = 0; i < 4; i++)
        for (int j = 0; j < i; j++)
            if (!(dot(n[i], n[j]) > least_cosine))
                return false;
    const vec3 sum = n[0] + n[1] + n[2] + n[3];
    normal = sum / length(sum);
    return true;
}

bool smesh_element_normal(const smesh &mesh, const smesh_element &element, vec3 &normal)
{
    const auto at = [&](int k) -> const vec3 & { return mesh.vertex(element.corners[k]).xyz; };
    return element.corner_count == 3 ? smesh_triangle_normal(at(0), at(1), at(2), normal)
                                     : smesh_quadrangle_normal(at(0), at(1), at(2), at(3), normal);
}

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
static void find_worst_corner(const vec3 p[3], const vec3 m[3], const vec3 to_apex[3], smesh_jacobian &found)
{
    vec3 control[3];
    for (int k = 0; k < 3; k++)
        control[k] = control_point(p[k], m[k], p[(k + 1) % 3]);
    for (int k = 0; k < 3; k++) {
        const double volume = tetra_volume(p[k], control[k], control[(k + 2) % 3], to_apex[k]);
        if (found.worst_corner < 0 || volume < found.worst_value) {
            found.worst_corner = k;
            found.worst_value = volume;
        }
    }
}

smesh_jacobian smesh_quadratic_triangle_check(const smesh &mesh, const vec3 p[3], const vec3 m[3])
{
    constexpr double apex_height = 100; // of the mean side
    smesh_jacobian found;
    vec3 normal = cross(p[1] - p[0], p[2] - p[0]);
    const double norm = length(normal);
    if (!(norm > 0)) {
        found.valid = false;
        found.worst_value = -INFINITY;
        return found;
    }
    const double side = (length(p[1] - p[0]) + length(p[2] - p[1]) + length(p[0] - p[2])) / 3;
    const vec3 apex = (p[0] + p[1] + p[2]) / 3 + (apex_height * side / norm) * normal;
    const vec3 to_apex[3] = {0.5 * (p[0] + apex), 0.5 * (p[1] + apex), 0.5 * (p[2] + apex)};
    const vec3 points[10] = {p[0], p[1], p[2], apex, m[0], m[1], m[2], to_apex[0], to_apex[1], to_apex[2]};
    const bool absolute = !(mesh.state_flags & smesh_state_scaled_jacobian);
    const double threshold = absolute ? mesh.absolute_jacobian_threshold : mesh.scaled_jacobian_threshold;
    found.valid = smesh_quadratic_jacobian(points, absolute, threshold, found.ratio);
    if (!found.valid)
        find_worst_corner(p, m, to_apex, found);
    return found;
}

smesh_jacobian smesh_quadratic_quadrangle_check(const smesh &mesh, const vec3 q[4], const vec3 m[5])
{
    // The centre is the node of both diagonals.
    static constexpr struct {
        int corners[3], nodes[3];
    } parts[4] = {{{0, 1, 2}, {0, 1, 4}}, {{3, 0, 2}, {3, 4, 2}}, {{0, 1, 3}, {0, 4, 3}}, {{2, 3, 1}, {2, 4, 1}}};
    smesh_jacobian found;
    for (const auto &part : parts) {
        const vec3 corners[3] = {q[part.corners[0]], q[part.corners[1]], q[part.corners[2]]};
        const vec3 nodes[3] = {m[part.nodes[0]], m[part.nodes[1]], m[part.nodes[2]]};
        const smesh_jacobian triangle = smesh_quadratic_triangle_check(mesh, corners, nodes);
        found.valid = found.valid && triangle.valid;
        found.ratio = triangle.ratio;
        if (!triangle.valid && triangle.worst_corner >= 0 && triangle.worst_value < found.worst_value) {
            found.worst_corner = part.corners[triangle.worst_corner];
            found.worst_value = triangle.worst_value;
        }
    }
    return found;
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
