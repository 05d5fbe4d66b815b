// Small questions about the elements and edges of a result mesh.
#pragma once

#include "run/smesh.h"

// 1 for an equilateral triangle, 0 for a degenerate one.
double smesh_triangle_quality(const vec3 &p0, const vec3 &p1, const vec3 &p2);

// 1 for an equilateral triangle or a square, given by 3 or 4 corners.
double smesh_corners_quality(const vec3 *corners, int count);
double smesh_element_quality(const smesh &mesh, const smesh_element &element);

// Recomputes and stores the quality of a live element.
double smesh_element_update_quality(smesh &mesh, int element);

// Refreshes the normal that is kept of a triangle, or its flag when the triangle has none.
void smesh_triangle_update_normal(smesh &mesh, smesh_element &element);

// The same in two steps: the first only writes the normal, for many triangles at once on several threads.
void smesh_triangle_find_normal(smesh &mesh, const smesh_element &triangle);
void smesh_triangle_mark_normal(const smesh &mesh, smesh_element &triangle);

// The squared length of the side from a corner to the next, and the corners from which the shortest and the longest one
// go.
double smesh_side_length2(const smesh &mesh, const smesh_element &element, int side);
int smesh_shortest_side(const smesh &mesh, const smesh_element &element);
int smesh_longest_side(const smesh &mesh, const smesh_element &element);

// The size wanted at a vertex along a unit direction.
double smesh_size_along(const smesh &mesh, int vertex, const vec3 &direction);

// Whether a new side is more than twice as long as the mean of the sizes at its ends, and by this longer than the old
// one. A side that only leaves a zone of small sizes isn't long.
bool smesh_breaks_sizes(const smesh &mesh, const int (&made)[2], const int (&old)[2]);

// Whether a live edge of at least that kind joins two vertices.
bool smesh_has_edge(const smesh &mesh, int a, int b, int minimum_kind);

// The live edge on a CAD edge that joins two vertices, 0 when there is none.
int smesh_find_curve_edge(const smesh &mesh, int a, int b);

// Whether some live element has both vertices among its corners.
bool smesh_vertices_share_element(const smesh &mesh, int a, int b);
