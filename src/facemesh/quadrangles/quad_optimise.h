// Optimisation of quadrangle-dominant meshes: local operators that remove leftover triangles and badly connected
// vertices, and the drivers that repeat them. Every operator is one sweep over the mesh; stamps are those of quads.h.
#pragma once

#include "facemesh/quadrangles/quads.h"

// ---- Drivers ----

// The whole optimisation of a frontal mesh. Fails only where full quadrangles can't be prepared for their cut: else
// what fails leaves the mesh as good as it got.
[[nodiscard]] int mesh2d_optimise_quads(mesh2d &mesh);

// Dissolves the quadrangles that ended concave or with a corner near a half turn, and those beside such a triangle, and
// pairs anew what can be.
[[nodiscard]] int mesh2d_quad_dissolve_flat(mesh2d &mesh);

// The last touches on a finished mesh; an imported one that they refuse gets mesh2d_rejected.
[[nodiscard]] int mesh2d_quad_postprocess(mesh2d &mesh);

// Locks the quadrangles whose corners all have the size of a boundary layer.
[[nodiscard]] int mesh2d_quad_lock_fixed(mesh2d &mesh);

// Makes quadrangles of the free triangles along the boundary.
[[nodiscard]] int mesh2d_quad_run_boundary_operators(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);

// ---- Re-pairing ----

// Two free triangles on opposite sides of a quadrangle, on consecutive ones, and one beside a quadrangle.
[[nodiscard]] int mesh2d_quad_merge_opposite(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);
[[nodiscard]] int mesh2d_quad_merge_adjacent(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);
[[nodiscard]] int mesh2d_quad_resplit_pentagon(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);

// ---- Vertex removal ----

// A vertex among free triangles only; one with two of them and a quadrangle; one with three and a quadrangle.
[[nodiscard]] int mesh2d_quad_remove_free_vertex(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);
[[nodiscard]] int mesh2d_quad_collapse_pair_vertex(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);
[[nodiscard]] int mesh2d_quad_collapse_fan_vertex(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);

// A quadrangle between two opposite corners of valence 3 (at most one a call), and an edge between two vertices that
// carry one free triangle each.
[[nodiscard]] int mesh2d_quad_collapse_diagonal(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);
[[nodiscard]] int mesh2d_quad_collapse_triangle_edge(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);

// ---- Vertex split ----

// A vertex between two opposite free triangles and four quadrangles. Compacts the mesh first.
[[nodiscard]] int mesh2d_quad_split_vertex(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);
