// Swaps the side between two quadrangles: the hexagon of both is split along another diagonal.
#pragma once

#include "facemesh/quadrangles/quads.h"

// Area in the normalised plane that a sound triangle has at least.
constexpr double mesh2d_sound_area = 1e-6;

// How much of it a triangle lacks. At a pole, which is many places of the plane, it has a front or lacks all.
double mesh2d_lacking_area(const mesh2d &mesh, int a, int b, int c);

// The same of the halves of a quadrangle on both sides of the diagonal from its first corner (0) or its second (1).
double mesh2d_lacking_area(const mesh2d &mesh, const int *corners, int first);

// Makes a corner an end of the diagonal of a quadrangle, where that can be.
[[nodiscard]] int mesh2d_draw_diagonal_to(mesh2d &mesh, int t, int corner, bool &done);

// Two quadrangles beside each other, by the corners around both. Their common side runs from the first to the fourth;
// from the second or the third to the one opposite it would cut them anew.
struct quad_neighbours {
    int halves[4]; // of the first one, then of the other
    int ring[6];
};

// The quadrangles on both sides of an edge; false when there aren't two that may change.
bool mesh2d_find_quad_neighbours(const mesh2d &mesh, int t, int k, quad_neighbours &quads);

// The quadrangles on both sides of a side from a corner of the ring to the opposite one.
void mesh2d_cut_ring(const quad_neighbours &quads, int from, int (&first)[4], int (&second)[4]);

// Lets the common side run from another corner of the ring.
[[nodiscard]] int mesh2d_turn_common_side(mesh2d &mesh, const quad_neighbours &quads, int from, bool &turned);
