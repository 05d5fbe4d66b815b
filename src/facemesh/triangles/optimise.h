// Triangle optimisation: quality swaps and metric-driven smoothing, revisiting only what changed. The counter is the
// optimisation counter that the change stamps of points and triangles compare with; 0 stands for no counter.
#pragma once

#include "facemesh/triangles/delaunay.h"

// The whole optimisation of a triangle mesh. What it knows of the triangles' shapes stays for the stages after it.
[[nodiscard]] int mesh2d_optimise_triangles(mesh2d &mesh);

// What a swap by quality must satisfy.
mesh2d_swap_criteria mesh2d_quality_criteria(const mesh2d &mesh);

// Swaps edges of the triangles that changed since the start stamp where shape, size and surface gain by it, in at most
// pass_limit passes; swaps counts them.
[[nodiscard]] int mesh2d_quality_swap_loop(mesh2d &mesh, const mesh2d_swap_criteria &criteria, int &counter, int start,
                                           int pass_limit, int &swaps);

// Moves free vertices towards unit metric length from their neighbours: those with a side longer than the ratio bound
// or shorter than its inverse. factor is the length wanted of quadrangle sides.
[[nodiscard]] int mesh2d_smooth_vertices(mesh2d &mesh, int &counter, int start, int iteration_limit, double ratio_bound,
                                         double factor, int &moved);

// Collapses the free vertices that only a fan of three triangles joins to a degenerate boundary edge.
[[nodiscard]] int mesh2d_collapse_kind3_apexes(mesh2d &mesh);
