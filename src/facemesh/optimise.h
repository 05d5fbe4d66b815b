// Triangle optimisation: quality swaps and metric-driven smoothing, revisiting only what changed. The counter is the
// optimisation counter that the change stamps of points and triangles compare with; 0 stands for no counter.
#pragma once

#include "facemesh/delaunay.h"

// The whole optimisation of a triangle mesh.
[[nodiscard]] int mesh2d_optimise_triangles(mesh2d &mesh);

// Swaps the edge between a triangle and its neighbour when shape, size and surface gain by it.
[[nodiscard]] int mesh2d_quality_swap(mesh2d &mesh, int t, int edge, const mesh2d_swap_criteria &criteria,
                                      int &swapped);

// Repeats that over the triangles that changed since the start stamp, at most pass_limit times; swaps counts them.
[[nodiscard]] int mesh2d_quality_swap_loop(mesh2d &mesh, const mesh2d_swap_criteria &criteria, int &counter, int start,
                                           int pass_limit, int &swaps);

// Moves free vertices towards unit metric length from their neighbours; factor is the length wanted of quadrangle
// sides.
[[nodiscard]] int mesh2d_smooth_vertices(mesh2d &mesh, int &counter, int start, int iteration_limit, double factor,
                                         int &moved);

// Collapses free vertices opposite boundary edges of kind 3.
[[nodiscard]] int mesh2d_collapse_kind3_apexes(mesh2d &mesh);
