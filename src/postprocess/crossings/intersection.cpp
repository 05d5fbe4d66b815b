// Tests by the signs of distances to planes, after "Faster triangle-triangle intersection tests" by O. Devillers and
// P. Guigue. Tolerances are parts of the size of the pair, so that the unit of a model does not matter.

#include "postprocess/crossings/intersection.h"
#include "postprocess/surface/normals.h"

#include "foundation/geometry.h"

constexpr double distance_tolerance = 1e-10; // of the diagonal of the pair's box: on a plane
constexpr double coplanar_tolerance = 1e-6;  // all three so near: in the plane
constexpr double side_tolerance = 1e-5;      // of the first one, for segments
constexpr double mesh_tolerance = 1e-10;     // of the mesh's diagonal: boxes so near are tested
constexpr double flat_cosine = 0.9999999999; // between neighbours that may lie on each other
constexpr double fold_overshoot = 0.1;       // of a side, which stays clear of the shared corner
constexpr double entering_cosine = 0.001;    // an edge that rises more from a triangle does not enter it
constexpr double entering_start = 0.3;       // of the edge, likewise clear of the corner
constexpr double clear_part = 1e-3;          // of the longest side: neighbours so far apart meet by no tolerance

// ---- Pairs and their size ----

namespace
{

struct box {
    vec3 min, max;
};

template <int n> box box_of(const vec3 (&p)[n])
{
    box b{p[0], p[0]};
    for (int k = 1; k < n; k++)
        for (int axis = 0; axis < 3; axis++) {
            b.min[axis] = std::min(b.min[axis], p[k][axis]);
            b.max[axis] = std::max(b.max[axis], p[k][axis]);
        }
    return b;
}

bool are_apart(const box &a, const box &b, double tolerance)
{
    for (int axis = 0; axis < 3; axis++)
        if (a.min[axis] - tolerance > b.max[axis] || b.min[axis] - tolerance > a.max[axis])
            return true;
    return false;
}

double common_diagonal(const box &a, const box &b)
{
    vec3 extent;
    for (int axis = 0; axis < 3; axis++)
        extent[axis] = std::max(a.max[axis], b.max[axis]) - std::min(a.min[axis], b.min[axis]);
    return length(extent);
}

// ---- In one plane ----

// Coordinates in a plane, from a point of it.
struct plane_frame {
    vec3 origin, u, v;

    plane_frame(const vec3 &point, const vec3 &normal) : origin(point)
    {
        const vec3 across{-normal.y, normal.x, 0};
        const double norm = length(across);
        if (norm > 0) {
            u = across / norm;
            v = cross(u, normal);
        } else if (normal.z != 0) {
            u = {1, 0, 0};
            v = {0, 1, 0};
        }
    }

    bool is_valid() const { return length2(u) > 0; }
    vec2 operator()(const vec3 &p) const { return {dot(p - origin, u), dot(p - origin, v)}; }
};

// Whether the borders of two triangles cross or touch.
bool coplanar_triangles_intersect(const vec3 (&a)[3], const vec3 (&b)[3], const vec3 &normal, double tolerance)
{
    const plane_frame in_plane(a[0], normal);
    if (!in_plane.is_valid())
        return false;
    vec2 p[3], q[3];
    for (int k = 0; k < 3; k++) {
        p[k] = in_plane(a[k]);
        q[k] = in_plane(b[k]);
    }
    for (int i = 0; i < 3; i++)
        for (int j = 0; j < 3; j++)
            if (segments_intersect_2d(p[i], p[(i + 1) % 3], q[j], q[(j + 1) % 3], tolerance))
                return true;
    return false;
}

bool is_strictly_inside(const vec2 &p, const vec2 (&triangle)[3])
{
    const double a = orient2d(triangle[0], triangle[1], p), b = orient2d(triangle[1], triangle[2], p),
                 c = orient2d(triangle[2], triangle[0], p);
    return (a > 0 && b > 0 && c > 0) || (a < 0 && b < 0 && c < 0);
}

// ---- Two triangles ----

// A triangle as the planes see it: the sides of its corners to the plane of the other one.
struct sided_triangle {
    vec3 p[3];
    int sides[3] = {0, 0, 0}; // -1, 0 or 1
    bool coplanar = true;

    void measure(const vec3 &point, const vec3 &normal, double size)
    {
        for (int k = 0; k < 3; k++) {
            const double distance = dot(p[k] - point, normal);
            sides[k] = distance < -distance_tolerance * size ? -1 : distance > distance_tolerance * size ? 1 : 0;
            coplanar = coplanar && std::abs(distance) < coplanar_tolerance * size;
        }
    }

    bool is_on_one_side() const { return sides[0] == sides[1] && sides[1] == sides[2]; }

    // Turns the corner that is alone on its side to the front, or the one above when all three sides differ.
    void turn_apex_to_front()
    {
        int apex = 0;
        if (sides[0] == sides[1])
            apex = 2;
        else if (sides[0] == sides[2])
            apex = 1;
        else if (sides[1] != sides[2])
            apex = sides[0] == 1 ? 0 : sides[1] == 1 ? 1 : 2;
        std::rotate(p, p + apex, p + 3);
        std::rotate(sides, sides + apex, sides + 3);
    }

    bool has_apex_below() const { return sides[0] == -1 || (sides[0] == 0 && sides[1] == 1); }
};

// Whether the plane through a side of `a`, upright on it, has `b` on its outer side.
bool is_separated_by_side(const vec3 (&a)[3], const vec3 (&b)[3], const vec3 &normal)
{
    for (int k = 0; k < 3; k++) {
        const vec3 &x = a[k], &y = a[(k + 1) % 3], &z = a[(k + 2) % 3];
        vec3 n;
        triangle_unit_normal(x, y, 0.5 * (x + y) + normal, n);
        const double inside = dot(z - x, n);
        if (inside * dot(b[0] - x, n) < 0 && inside * dot(b[1] - x, n) < 0 && inside * dot(b[2] - x, n) < 0)
            return true;
    }
    return false;
}

bool are_triangles_apart(const vec3 (&a)[3], const vec3 (&b)[3], double tolerance, double &size)
{
    const box box_a = box_of(a), box_b = box_of(b);
    if (are_apart(box_a, box_b, tolerance))
        return true;
    size = common_diagonal(box_a, box_b);
    return false;
}

vec3 normal_of(const vec3 (&p)[3], const vec3 *known)
{
    vec3 normal;
    if (known)
        return *known;
    triangle_unit_normal(p[0], p[1], p[2], normal);
    return normal;
}

} // namespace

bool triangles_intersect_3d(const vec3 (&a)[3], const vec3 (&b)[3], const vec3 *normal_a, const vec3 *normal_b,
                            double tolerance)
{
    double size = 0;
    if (are_triangles_apart(a, b, tolerance, size))
        return false;
    sided_triangle first{{a[0], a[1], a[2]}}, second{{b[0], b[1], b[2]}};
    const vec3 nb = normal_of(b, normal_b);
    first.measure(b[0], nb, size);
    if (first.coplanar)
        return coplanar_triangles_intersect(a, b, normal_of(a, normal_a), distance_tolerance * size);
    if (first.is_on_one_side())
        return false;
    const vec3 na = normal_of(a, normal_a);
    second.measure(a[0], na, size);
    if (second.coplanar)
        return coplanar_triangles_intersect(b, a, nb, distance_tolerance * size);
    if (second.is_on_one_side())
        return false;

    first.turn_apex_to_front();
    second.turn_apex_to_front();
    const bool swap_first = second.has_apex_below(), swap_second = first.has_apex_below();
    if (swap_first)
        std::swap(first.p[1], first.p[2]);
    if (swap_second)
        std::swap(second.p[1], second.p[2]);
    const vec3 *p = first.p, *q = second.p;
    vec3 n;
    triangle_unit_normal(p[0], p[1], q[0], n);
    if (dot(q[1] - p[0], n) > distance_tolerance * size)
        return false;
    triangle_unit_normal(p[0], p[2], q[2], n);
    if (dot(q[0] - p[0], n) > distance_tolerance * size)
        return false;
    return !(normal_a && normal_b && (is_separated_by_side(a, b, na) || is_separated_by_side(b, a, nb)));
}

// ---- A triangle and a segment ----

bool coplanar_segment_intersects_3d(const vec3 (&triangle)[3], const vec3 (&segment)[2], const vec3 &normal)
{
    const plane_frame in_plane(triangle[0], normal);
    if (!in_plane.is_valid())
        return false;
    const vec2 p[3] = {{0, 0}, in_plane(triangle[1]), in_plane(triangle[2])};
    const vec2 q[2] = {in_plane(segment[0]), in_plane(segment[1])};
    if (is_strictly_inside(q[0], p) || is_strictly_inside(q[1], p))
        return true;
    const double tolerance = distance_tolerance * common_diagonal(box_of(triangle), box_of(segment));
    for (int i = 0; i < 3; i++)
        if (segments_intersect_2d(p[i], p[(i + 1) % 3], q[0], q[1], tolerance))
            return true;
    return false;
}

// Whether the line through a segment passes beside the triangle, as seen from its corner x.
static bool passes_beside(const vec3 &x, const vec3 &y, const vec3 &z, const vec3 (&segment)[2], double tolerance)
{
    vec3 n;
    triangle_unit_normal(x, segment[0], segment[1], n);
    const double to_y = dot(y - x, n), to_z = dot(z - x, n);
    return std::abs(to_y) > tolerance && std::abs(to_z) > tolerance && to_y * to_z > 0;
}

int triangle_segment_intersect_3d(const vec3 (&triangle)[3], const vec3 (&segment)[2], const vec3 *known_normal,
                                  double tolerance, bool lenient)
{
    const box triangle_box = box_of(triangle), segment_box = box_of(segment);
    if (are_apart(triangle_box, segment_box, tolerance))
        return smesh_apart;
    const double size = common_diagonal(triangle_box, segment_box);
    const vec3 normal = normal_of(triangle, known_normal);
    const double p = dot(segment[0] - triangle[0], normal), q = dot(segment[1] - triangle[0], normal);
    if (std::abs(p) < coplanar_tolerance * size && std::abs(q) < coplanar_tolerance * size)
        return coplanar_segment_intersects_3d(triangle, segment, normal) ? smesh_overlapping : smesh_apart;
    const double near = side_tolerance * distance_tolerance * size;
    if (p * q > 0 && (!lenient || (std::abs(p) > near && std::abs(q) > near)))
        return smesh_apart;
    for (int k = 0; k < 3; k++)
        if (passes_beside(triangle[k], triangle[(k + 1) % 3], triangle[(k + 2) % 3], segment, near))
            return smesh_apart;
    return smesh_crossing;
}

// ---- On a mesh ----

namespace
{

struct mesh_triangle {
    vec3 p[3];
    const vec3 *normal; // null when the cached one is not valid

    mesh_triangle(const smesh &mesh, const smesh_element &element, const vec3 &cached)
        : p{mesh.vertex(element.corners[0]).xyz, mesh.vertex(element.corners[1]).xyz,
            mesh.vertex(element.corners[2]).xyz},
          normal(element.flags & smesh_element_normal_valid ? &cached : nullptr)
    {
    }
};

// Nearly all neighbours in a mesh turn away from each other, and that is soon seen.

// Whether a plane through the corner that two triangles share lies clearly between the rest of them.
bool open_apart(const smesh &mesh, const smesh_element &a, int corner_a, const smesh_element &b, int corner_b)
{
    const vec3 &corner = mesh.vertex(a.corners[corner_a]).xyz;
    const auto side_to = [&](const smesh_element &t, int k) { return mesh.vertex(t.corners[k]).xyz - corner; };
    const vec3 sides[4] = {side_to(a, a.next(corner_a)), side_to(a, a.previous(corner_a)), side_to(b, b.next(corner_b)),
                           side_to(b, b.previous(corner_b))};
    const vec3 across = sides[0] + sides[1] - sides[2] - sides[3];
    const double nearest = std::min(std::min(dot(sides[0], across), dot(sides[1], across)),
                                    -std::max(dot(sides[2], across), dot(sides[3], across)));
    const double longest2 =
        std::max(std::max(length2(sides[0]), length2(sides[1])), std::max(length2(sides[2]), length2(sides[3])));
    return nearest > 0 && nearest * nearest > clear_part * clear_part * longest2 * length2(across);
}

// Whether a plane across the way from one triangle to another lies clearly between them.
bool lie_apart(const mesh_triangle &a, const mesh_triangle &b)
{
    const vec3 &from = a.p[0], &to = b.p[0];
    const vec3 sides[4] = {a.p[1] - from, a.p[2] - from, b.p[1] - to, b.p[2] - to};
    const vec3 way = 3 * (to - from) + sides[2] + sides[3] - sides[0] - sides[1];
    const double nearest = dot(to - from, way) + std::min({0.0, dot(sides[2], way), dot(sides[3], way)}) -
                           std::max({0.0, dot(sides[0], way), dot(sides[1], way)});
    const double longest2 =
        std::max(std::max(length2(sides[0]), length2(sides[1])), std::max(length2(sides[2]), length2(sides[3])));
    return nearest > 0 && nearest * nearest > clear_part * clear_part * longest2 * length2(way);
}

// Whether two triangles in one plane lie clearly on different sides of the side that they share.
bool lie_beside(const mesh_triangle &a, int free_a, const mesh_triangle &b, int free_b)
{
    const vec3 &start = a.p[(free_a + 1) % 3];
    const vec3 side = a.p[(free_a + 2) % 3] - start, u = a.p[free_a] - start, v = b.p[free_b] - start;
    const double longest2 = std::max(length2(side), std::max(length2(u), length2(v)));
    return dot(u, v) * length2(side) - dot(u, side) * dot(v, side) < -clear_part * longest2 * length2(side);
}

// Whether the sides of `a` that leave its free corner run into its neighbour in the same plane.
bool lies_on(const mesh_triangle &a, int free_corner, const mesh_triangle &b)
{
    const vec3 &from = a.p[free_corner];
    for (int k = 1; k < 3; k++) {
        const vec3 &shared = a.p[(free_corner + k) % 3];
        const vec3 segment[2] = {from, shared + fold_overshoot * (from - shared)};
        if (length2(from - shared) > 0 && coplanar_segment_intersects_3d(b.p, segment, *b.normal))
            return true;
    }
    return false;
}

} // namespace

static int test_shared_corner(const mesh_triangle &a, int corner_a, const mesh_triangle &b, int corner_b,
                              double tolerance)
{
    const vec3 opposite_b[2] = {b.p[(corner_b + 1) % 3], b.p[(corner_b + 2) % 3]};
    if (triangle_segment_intersect_3d(a.p, opposite_b, a.normal, tolerance, false))
        return smesh_crossing;
    const vec3 opposite_a[2] = {a.p[(corner_a + 1) % 3], a.p[(corner_a + 2) % 3]};
    return triangle_segment_intersect_3d(b.p, opposite_a, b.normal, tolerance, false);
}

static int test_joined_triangles(const smesh &mesh, const smesh_element &a, const vec3 &normal_a,
                                 const smesh_element &b, const vec3 &normal_b, smesh_shared_corners *shared)
{
    smesh_shared_corners common;
    int last_a = 0, last_b = 0;     // places of the last shared corner
    int places_a = 0, places_b = 0; // sums of the places of all of them
    for (int i = 0; i < 3; i++)
        for (int j = 0; j < 3; j++)
            if (a.corners[i] == b.corners[j]) {
                common.vertices[common.count++] = a.corners[i];
                last_a = i;
                last_b = j;
                places_a += i;
                places_b += j;
                break;
            }
    if (shared)
        *shared = common;
    if (common.count == 3 || (common.count == 1 && open_apart(mesh, a, last_a, b, last_b)))
        return smesh_apart;
    const double tolerance = mesh_tolerance * mesh.diagonal;
    if (common.count == 2) {
        if (!(a.flags & b.flags & smesh_element_normal_valid) || std::abs(dot(normal_a, normal_b)) < flat_cosine ||
            face_of(mesh, a) == face_of(mesh, b))
            return smesh_apart;
        const mesh_triangle first(mesh, a, normal_a), second(mesh, b, normal_b);
        if (lie_beside(first, 3 - places_a, second, 3 - places_b))
            return smesh_apart;
        return lies_on(second, 3 - places_b, first) || lies_on(first, 3 - places_a, second) ? smesh_folded
                                                                                            : smesh_apart;
    }
    const mesh_triangle first(mesh, a, normal_a), second(mesh, b, normal_b);
    if (common.count == 1)
        return test_shared_corner(first, last_a, second, last_b, tolerance);
    return !lie_apart(first, second) &&
                   triangles_intersect_3d(first.p, second.p, first.normal, second.normal, tolerance)
               ? smesh_crossing
               : smesh_apart;
}

// Triangles that aren't joined, as files often have them, touch at vertices of their own as if they shared these. Only
// with all three at the same places do they lie on each other.
static int test_triangles(const smesh &mesh, const smesh_element &a, const vec3 &normal_a, const smesh_element &b,
                          const vec3 &normal_b, smesh_shared_corners *shared)
{
    const int found = test_joined_triangles(mesh, a, normal_a, b, normal_b, shared);
    if (found == smesh_apart)
        return found;
    smesh_element joined = a;
    int common = 0;
    for (int i = 0; i < 3; i++)
        for (int j = 0; j < 3; j++)
            if (length2(mesh.vertex(a.corners[i]).xyz - mesh.vertex(b.corners[j]).xyz) == 0) {
                joined.corners[i] = b.corners[j];
                common++;
                break;
            }
    return common == 3 ? found : test_joined_triangles(mesh, joined, normal_a, b, normal_b, nullptr);
}

int smesh_triangles_intersect(const smesh &mesh, const smesh_element &a, const smesh_element &b,
                              smesh_shared_corners *shared)
{
    return test_triangles(mesh, a, mesh.normal(a), b, mesh.normal(b), shared);
}

int smesh_triangles_intersect(const smesh &mesh, const smesh_trial &a, const smesh_element &b)
{
    return test_triangles(mesh, a, a.normal, b, mesh.normal(b), nullptr);
}

int smesh_triangles_intersect(const smesh &mesh, const smesh_trial &a, const smesh_trial &b)
{
    return test_triangles(mesh, a, a.normal, b, b.normal, nullptr);
}

// An edge from a corner of the triangle to `far`: does it run along the triangle into it?
static bool enters(const mesh_triangle &triangle, const vec3 &normal, const vec3 &corner, const vec3 &far,
                   double tolerance)
{
    if (tetra_volume(triangle.p[0], triangle.p[1], triangle.p[2], far) > 0)
        return false;
    const double norm = length(far - corner);
    if (!(norm > 0) || dot(far - corner, normal) >= entering_cosine * norm)
        return false;
    const vec3 segment[2] = {corner + entering_start * (far - corner), far};
    return triangle_segment_intersect_3d(triangle.p, segment, triangle.normal, tolerance, false) != smesh_apart;
}

static int test_edge(const smesh &mesh, const smesh_element &element, const vec3 &normal, const smesh_edge &edge)
{
    const bool shares[2] = {corner_of(element, edge.vertices[0]) >= 0, corner_of(element, edge.vertices[1]) >= 0};
    if (shares[0] && shares[1])
        return smesh_edge_is_side;
    const mesh_triangle triangle(mesh, element, normal);
    const vec3 ends[2] = {mesh.vertex(edge.vertices[0]).xyz, mesh.vertex(edge.vertices[1]).xyz};
    const double tolerance = mesh_tolerance * mesh.diagonal;
    if (!shares[0] && !shares[1])
        return triangle_segment_intersect_3d(triangle.p, ends, triangle.normal, tolerance, true);
    return enters(triangle, normal, ends[shares[0] ? 0 : 1], ends[shares[0] ? 1 : 0], tolerance) ? smesh_edge_enters
                                                                                                 : smesh_apart;
}

int smesh_triangle_edge_intersect(const smesh &mesh, const smesh_element &element, const smesh_edge &edge)
{
    return test_edge(mesh, element, mesh.normal(element), edge);
}

int smesh_triangle_edge_intersect(const smesh &mesh, const smesh_trial &trial, const smesh_edge &edge)
{
    return test_edge(mesh, trial, trial.normal, edge);
}

int smesh_triangle_element_edge_intersect(const smesh &mesh, const smesh_element &a, const smesh_element &b, int corner)
{
    const int from = b.corners[corner], to = b.corners[b.next(corner)];
    if (corner_of(a, from) >= 0 || corner_of(a, to) >= 0)
        return smesh_apart;
    const mesh_triangle triangle(mesh, a, mesh.normal(a));
    const vec3 side[2] = {mesh.vertex(from).xyz, mesh.vertex(to).xyz};
    return triangle_segment_intersect_3d(triangle.p, side, triangle.normal, mesh_tolerance * mesh.diagonal, true);
}

smesh_trial smesh_trial_triangle(const smesh &mesh, const smesh_element &element, int a, int b, int c)
{
    smesh_trial trial{element, {}};
    trial.corners[0] = a;
    trial.corners[1] = b;
    trial.corners[2] = c;
    trial.corners[3] = 0;
    trial.corner_count = 3;
    trial.flags &= ~smesh_element_normal_valid;
    if (smesh_triangle_normal(mesh.vertex(a).xyz, mesh.vertex(b).xyz, mesh.vertex(c).xyz, trial.normal))
        trial.flags |= smesh_element_normal_valid;
    return trial;
}
