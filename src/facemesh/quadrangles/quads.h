// Quadrangles as pairs of triangles: their validity, and the passes that make and dissolve them; quality.h measures
// their quality and convexity. Corners come in cyclic order. A stamp is the current value of the optimisation counter,
// 0 for none: what an operation changes carries it afterwards.
#pragma once

#include "facemesh/quality.h"
#include "facemesh/triangles/delaunay.h"

constexpr uint32_t quad_thresholds_convex = 0x1;  // test convexity in the parameter plane
constexpr uint32_t quad_thresholds_lengths = 0x2; // test the metric lengths of the sides
constexpr uint32_t quad_thresholds_changed = 0x4; // only look at what has changed since it was found valid

// What a quadrangle must satisfy; the default rejects nothing on angles or planarity.
struct quad_thresholds {
    double equiangle_skew = 1.1;               // largest absolute cosine of a corner angle
    double near_boundary_equiangle_skew = 1.1; // the same near the boundary
    double planarity_threshold = 0;            // smallest planarity, 0 to 1
    uint32_t flags = 0;                        // quad_thresholds_
};

// What the options ask of quadrangles.
quad_thresholds mesh2d_asked_thresholds(const mesh2d &mesh);

// ---- Triangles and elements ----

// What the quadrangle stages may do to a triangle, by its mark.
struct mark_rights {
    bool join;     // a quadrangle, when it is free
    bool dissolve; // the quadrangle that it is half of
    bool change;   // it, with its vertices and edges
};
constexpr mark_rights rights_of_marks[4] = {
    {true, true, true},    // mesh2d_mark_free
    {true, false, false},  // mesh2d_mark_locked
    {true, false, true},   // mesh2d_mark_near_boundary
    {false, false, false}, // mesh2d_mark_layer
};

inline const mark_rights &rights(const mesh2d &mesh, int t)
{
    return rights_of_marks[mesh.triangles[t].mark];
}

// A triangle of the domain that belongs to no quadrangle.
inline bool is_free(const mesh2d &mesh, int t)
{
    return in_domain(mesh, mesh.triangles[t]) && !mesh.triangles[t].pair;
}

// A free triangle that may join a quadrangle.
inline bool is_spare(const mesh2d &mesh, int t)
{
    return is_free(mesh, t) && rights(mesh, t).join;
}

// Whether a triangle must stay what it is.
inline bool is_pinned(const mesh2d &mesh, int t)
{
    return !rights(mesh, t).change;
}

// Whether the quadrangle of a paired triangle may be dissolved.
inline bool may_dissolve(const mesh2d &mesh, int t)
{
    return rights(mesh, t).dissolve && rights(mesh, partner(mesh.triangles[t])).dissolve;
}

// A free triangle or a quadrangle around a vertex: its first triangle in the vertex's ball, and the other half or 0.
struct quad_element {
    int triangle = 0, other = 0;
};

// The elements around a vertex in the order of its ball; answers how many there are. There is room for one a triangle.
int mesh2d_elements_around(const mesh2d &mesh, const buffer<int> &ball, quad_element *elements);

// Stamps a triangle and its vertices as changed now, and forgets the triangle's quality.
void mesh2d_stamp_triangle(mesh2d &mesh, int t, int stamp);

// Moves a vertex in the plane and on the surface, with its size and metric; after a failure it is where it was. The
// caller has checked its ball.
[[nodiscard]] int mesh2d_place_vertex(mesh2d &mesh, int vertex, const vec2 &uv);

// The same where the mesh can do without the move: a place at which the CAD or the size function gives no answer is no
// failure, and only `placed` tells of it.
[[nodiscard]] int mesh2d_try_to_place_vertex(mesh2d &mesh, int vertex, const vec2 &uv, bool &placed);

// Where a vertex stands, to put it back there.
struct vertex_place {
    vec2 uv;
    vec3 xyz;
    mesh2d_metric2d metric;
    mesh2d_size size;
};

inline vertex_place mesh2d_vertex_place(const mesh2d &mesh, int vertex)
{
    return {mesh.points[vertex].uv, mesh.points[vertex].xyz, mesh.metrics[vertex], mesh2d_get_size(mesh, vertex)};
}

inline void mesh2d_put_vertex(mesh2d &mesh, int vertex, const vertex_place &place)
{
    mesh.points[vertex].uv = place.uv;
    mesh.points[vertex].xyz = place.xyz;
    mesh.metrics[vertex] = place.metric;
    mesh2d_set_size(mesh, vertex, place.size);
}

// Inserts a point, the last one, into the region that a few triangles make; those that it changes become free. When ok
// is 0 nothing has changed. Gives the triangles colours, which the caller releases.
[[nodiscard]] int mesh2d_insert_in_region(mesh2d &mesh, mesh2d_insert_workspace &workspace, int point,
                                          const int *region, int count, int &ok);

// ---- Quadrangles ----

// Whether a quadrangle, or that of a triangle and its neighbour across an edge, is not folded.
bool mesh2d_quad_fold_test(const mesh2d &mesh, int c0, int c1, int c2, int c3);
bool mesh2d_pair_fold_test(const mesh2d &mesh, int t, int edge);

// The largest absolute cosine of a corner angle that may deviate that much from a right angle; 0 is no limit. Whether
// a quadrangle exceeds one.
double mesh2d_skew_limit(double deviation);
bool mesh2d_quad_is_skewed(const mesh2d &mesh, const int (&c)[4], double limit);

// Whether a quadrangle, or that of two neighbouring triangles, satisfies the thresholds.
bool mesh2d_quad_check(mesh2d &mesh, int c0, int c1, int c2, int c3, const quad_thresholds &thresholds,
                       int near_boundary);
inline bool mesh2d_quad_check(mesh2d &mesh, const int (&c)[4], const quad_thresholds &thresholds, int near_boundary = 0)
{
    return mesh2d_quad_check(mesh, c[0], c[1], c[2], c[3], thresholds, near_boundary);
}
bool mesh2d_quad_check_pair(mesh2d &mesh, int t, int n, const quad_thresholds &thresholds, int near_boundary);

// Dissolves the quadrangles that don't, and pairs free triangles where they do.
[[nodiscard]] int mesh2d_quad_unpair_invalid(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);
[[nodiscard]] int mesh2d_quad_pair_free_triangles(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);
