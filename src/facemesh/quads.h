// Quadrangles as pairs of triangles: their validity, and the passes that make and dissolve them; quality.h measures
// their quality and convexity. Corners come in cyclic order. A stamp is the current value of the optimisation counter,
// 0 for none: what an operation changes carries it afterwards.
#pragma once

#include "facemesh/quality.h"

constexpr uint32_t quad_thresholds_convex = 0x1;  // test convexity in the parameter plane
constexpr uint32_t quad_thresholds_lengths = 0x2; // test the metric lengths of opposite sides

// What a quadrangle must satisfy; the default rejects nothing on angles or planarity.
struct quad_thresholds {
    double equiangle_skew = 1.1;               // largest absolute cosine of a corner angle
    double near_boundary_equiangle_skew = 1.1; // the same near the boundary
    double planarity_threshold = 0;            // smallest planarity, 0 to 1
    uint32_t flags = 0;                        // quad_thresholds_
};

// Stamps a triangle and its vertices as changed now, and forgets the triangle's quality.
void mesh2d_stamp_triangle(mesh2d &mesh, int t, int stamp);

// Whether a quadrangle, or that of a triangle and its neighbour across an edge, is not folded.
bool mesh2d_quad_fold_test(const mesh2d &mesh, int c0, int c1, int c2, int c3);
bool mesh2d_pair_fold_test(const mesh2d &mesh, int t, int edge);

// Whether a quadrangle, or that of two neighbouring triangles, satisfies the thresholds.
bool mesh2d_quad_check(mesh2d &mesh, int c0, int c1, int c2, int c3, const quad_thresholds &thresholds,
                       int near_boundary);
bool mesh2d_quad_check_pair(mesh2d &mesh, int t, int n, const quad_thresholds &thresholds, int near_boundary);

// Dissolves the quadrangles that don't, and pairs free triangles where they do.
[[nodiscard]] int mesh2d_quad_unpair_invalid(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);
[[nodiscard]] int mesh2d_quad_pair_free_triangles(mesh2d &mesh, int stamp, const quad_thresholds &thresholds);
