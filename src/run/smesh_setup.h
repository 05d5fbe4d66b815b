// Completes an assembled result mesh for post-processing, and answers small questions about it.
#pragma once

#include "run/smesh.h"

// Gives the face records and the whole their boxes and tolerances, and puts vertices exactly on their CAD vertex or
// curve when the run meshed a CAD.
[[nodiscard]] int smesh_setup(smesh &mesh, bool cad_input);

// Builds whatever post-processing needs and is missing: incidence maps, elements per edge, periodic maps, bounding box.
// The qualities and normals of elements are found anew.
[[nodiscard]] int smesh_prepare(smesh &mesh);

// Each builds its structure from scratch.
[[nodiscard]] int smesh_build_incidence_maps(smesh &mesh);
[[nodiscard]] int smesh_build_periodic_maps(smesh &mesh);
void smesh_compute_bbox(smesh &mesh);

// The sides that three live elements or more share.
[[nodiscard]] int smesh_find_crowded_sides(const smesh &mesh, buffer<int_pair> &sides);

// 1 for an equilateral triangle, 0 for a degenerate one.
double smesh_triangle_quality(const vec3 &p0, const vec3 &p1, const vec3 &p2);

// 1 for an equilateral triangle or a square, given by 3 or 4 corners.
double smesh_corners_quality(const vec3 *corners, int count);
double smesh_element_quality(const smesh &mesh, const smesh_element &element);

// Recomputes and stores the quality of a live element.
double smesh_element_update_quality(smesh &mesh, int element);

// Refreshes the normal that is kept of a triangle, or its flag when the triangle has none.
void smesh_triangle_update_normal(smesh &mesh, smesh_element &element);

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

// Gives the current pass stamp to every element around an end of an edge.
[[nodiscard]] int smesh_stamp_elements_near_edges(smesh &mesh);

// Passes begin to count anew, and nothing has changed since.
void smesh_reset_stamps(smesh &mesh);
