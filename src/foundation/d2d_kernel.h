// What the files of the plane triangulation share: locating points, turning around vertices, swapping edges.
#pragma once

#include "foundation/d2d.h"

constexpr double d2d_box_side = 10000;

constexpr int d2d_next(int k)
{
    return k == 2 ? 0 : k + 1;
}

constexpr int d2d_previous(int k)
{
    return k == 0 ? 2 : k - 1;
}

// The corner of a triangle at which a vertex stands, or -1.
inline int d2d_corner_of(const d2d_triangle &t, int v)
{
    return t.vertices[0] == v ? 0 : t.vertices[1] == v ? 1 : t.vertices[2] == v ? 2 : -1;
}

// The edge of a triangle across which a neighbour lies, or -1.
inline int d2d_edge_towards(const d2d_triangle &t, int neighbour)
{
    return t.neighbours[0] == neighbour ? 0 : t.neighbours[1] == neighbour ? 1 : t.neighbours[2] == neighbour ? 2 : -1;
}

// The area of a triangle in the working box, positive when counter-clockwise; 0 for a needle, whose sign means nothing.
double tri_signed_area_guarded(const vec2 &a, const vec2 &b, const vec2 &c);

inline double d2d_area(const d2d &d, int a, int b, int c)
{
    return tri_signed_area_guarded(d.vertices[a].uv, d.vertices[b].uv, d.vertices[c].uv);
}

// A stamp for a new visit, which "no triangle" bears from the start.
int tri_next_visit_tag(d2d &d);

// Walks straight towards a point of the working box, from triangle `start`, to `last`; puts that on the list when it
// holds the point strictly.
[[nodiscard]] int tri_locate_walk(d2d &d, const vec2 &p, int start, int_vector &holding, int &last);

// Walks until it finds the triangle that holds the point, or the two beside the edge on which it lies, or, for a point
// on a vertex, one of those around it.
[[nodiscard]] int tri_locate_robust(d2d &d, const vec2 &p, int start, int_vector &holding);

// Both, from the vertex grid: the triangles that hold a point of the working box.
[[nodiscard]] int d2d_locate(d2d &d, const vec2 &p, int_vector &holding);

// The vertex of the triangulation nearest to a point, the first of several; 0 when there is none.
[[nodiscard]] int d2d_nearest_vertex(d2d &d, const vec2 &p, int &nearest);

// The vertex grid: made anew when the number of vertices has changed much; all vertices of the triangulation enter it.
[[nodiscard]] int d2d_rebuild_grid(d2d &d);
int d2d_grid_cell(const d2d &d, const vec2 &p);

// Gives every vertex a triangle around it again.
void d2d_update_vertex_triangles(d2d &d);

// Marks an edge on both of its sides.
void d2d_mark_edge(d2d &d, int t, int edge, uint8_t mark);

// Adds an edge of a triangle to the sides of a hole that the triangle leaves behind.
[[nodiscard]] int d2d_append_side(const d2d &d, int t, int edge, buffer<d2d_side> &sides);

// Swaps the edge opposite a corner, unless it is constrained or the two triangles would get worse and smaller than the
// tolerance. The triangle keeps the vertex of that corner.
bool d2d_swap_edge(d2d &d, int t, int corner, double tolerance);
