// Shape measures and local operators of the optimisation stages. Every measure is an inverse quality: 1 is the ideal
// shape, larger is worse, infinity a degenerate element.
#pragma once

#include "facemesh/mesh2d.h"

// Longest edge x perimeter / area, 1 for the equilateral triangle; area is the triangle's own in space.
double mesh2d_triangle_quality(const vec3 &p0, const vec3 &p1, const vec3 &p2, double area);

inline double mesh2d_triangle_quality(const mesh2d &mesh, int a, int b, int c)
{
    const vec3 &p0 = mesh.points[a].xyz, &p1 = mesh.points[b].xyz, &p2 = mesh.points[c].xyz;
    return mesh2d_triangle_quality(p0, p1, p2, triangle_area_3d(p0, p1, p2));
}

// The same in the normalised plane, not scaled to 1.
double mesh2d_triangle_quality_2d(const vec2 &p0, const vec2 &p1, const vec2 &p2, double area);

// The unit normal by triangle_unit_normal, so against Su x Sv in a sound triangle; 0 when the triangle is flat.
int mesh2d_triangle_normal(const vec3 &p0, const vec3 &p1, const vec3 &p2, vec3 &normal);

inline int mesh2d_triangle_normal(const mesh2d &mesh, int a, int b, int c, vec3 &normal)
{
    return mesh2d_triangle_normal(mesh.points[a].xyz, mesh.points[b].xyz, mesh.points[c].xyz, normal);
}

// The squared distance in space between the middle of an edge and the surface there.
[[nodiscard]] int mesh2d_chordal_deviation2(mesh2d &mesh, int p, int q, double &deviation2);

// Quality of a quadrangle with its corners in cyclic order: the worst triangle of both diagonals, 1 for a square,
// infinity when three corners lie in line; a quick look whether it is surely within a limit; and whether it is convex
// in the normalised plane.
double mesh2d_quad_quality_3d(const mesh2d &mesh, int c0, int c1, int c2, int c3);
bool mesh2d_quad_quality_is_within(const mesh2d &mesh, int c0, int c1, int c2, int c3, double limit); // false: perhaps
int mesh2d_quad_convex_uv(const mesh2d &mesh, int c0, int c1, int c2, int c3);

// The same of the quadrangle made of a triangle and its neighbour across an edge.
double mesh2d_pair_quad_quality(const mesh2d &mesh, int t, int edge);
int mesh2d_pair_convex_uv(const mesh2d &mesh, int t, int edge);

// The corners of that quadrangle in cyclic order, the first one opposite the edge in t.
inline void mesh2d_pair_corners(const mesh2d &mesh, int t, int edge, int corners[4])
{
    const mesh2d_triangle &first = mesh.triangles[t];
    const mesh2d_triangle &second = mesh.triangles[first.neighbours[edge]];
    corners[0] = first.vertices[edge];
    corners[1] = first.vertices[next_corner(edge)];
    corners[2] = second.vertices[edge_towards(second, t)];
    corners[3] = first.vertices[previous_corner(edge)];
}

// The same, beginning with one of the corners.
inline void mesh2d_pair_corners_from(const mesh2d &mesh, int t, int edge, int first, int corners[4])
{
    int all[4], at = 0;
    mesh2d_pair_corners(mesh, t, edge, all);
    while (at < 3 && all[at] != first)
        at++;
    for (int i = 0; i < 4; i++)
        corners[i] = all[(at + i) % 4];
}

// The arrays that the optimisation stages keep beside points and triangles, all zero when made.
[[nodiscard]] int mesh2d_alloc_quality_arrays(mesh2d &mesh);
void mesh2d_free_quality_arrays(mesh2d &mesh);

// Swaps the edge between a triangle and its neighbour unless that turns a triangle over; the diagonal of a quadrangle
// too, which stays one.
[[nodiscard]] int mesh2d_swap_with_quality(mesh2d &mesh, int t, int edge, int &done);

// Merges vertex p into its neighbour q when that turns no triangle over. ball: the triangles around p, or null.
// allow_flat accepts triangles without area.
[[nodiscard]] int mesh2d_collapse_vertex(mesh2d &mesh, int p, int q, const buffer<int> *ball, int allow_flat,
                                         int &done);
