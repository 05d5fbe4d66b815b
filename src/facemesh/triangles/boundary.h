// The boundary mesh, a constrained triangulation of the box: every boundary point is in it, every boundary
// edge is one of its edges, and inside is told from outside.
#pragma once

#include "facemesh/triangles/delaunay.h"

constexpr uint32_t mesh2d_walk_random = 0x1;    // when stuck, swap edges further along the way at random
constexpr uint32_t mesh2d_walk_protected = 0x2; // keep the protected edge
constexpr uint32_t mesh2d_walk_kind = 0x4;      // write the kind on the recovered edge
constexpr uint32_t mesh2d_walk_exchange = 0x8;  // boundary vertices in the wrong order may exchange places

// A request to recover one edge.
struct mesh2d_edge_walk {
    int edge[2] = {0, 0};
    int protected_edge[2] = {0, 0};
    int exchanged = 0;     // set to 1 when two boundary vertices exchanged places
    float probability = 0; // of a swap on the random walk, 0 for always
    uint8_t kind = 0;
    uint32_t flags = 0; // mesh2d_walk_
};

// Inserts every boundary point; the location grid is gone afterwards.
[[nodiscard]] int mesh2d_insert_boundary_points(mesh2d &mesh);

// Makes every boundary edge an edge of the triangulation. With retry, a mesh in resilient mode may end with retry 1 and
// the bare box: two boundary vertices exchanged places, so insert the points and recover again.
[[nodiscard]] int mesh2d_recover_boundary_edges(mesh2d &mesh, int *retry);

// Recovers one edge by swapping what crosses it; found is 1 when it is there at the end.
[[nodiscard]] int mesh2d_recover_edge(mesh2d &mesh, mesh2d_edge_walk &walk, const mesh2d_swap_criteria &criteria,
                                      int &found);

// Recovers two edges, each without losing the other and without touching triangles of a colour; missing is the number
// of those that could not be had.
[[nodiscard]] int mesh2d_force_edge(mesh2d &mesh, const int edge1[2], const int edge2[2], int colour, int &missing);

// Sets the region of every triangle from the kinds of the edges between; -1 when the boundary doesn't close.
[[nodiscard]] int mesh2d_classify_domain(mesh2d &mesh);
