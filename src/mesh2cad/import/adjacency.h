// Which faces share a side.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Finds the neighbours of all faces. Faces round a side that more than two of them share form a ring.
[[nodiscard]] int mesh2cad_face_adjacency(mesh2cad_context &context);

// Whether exactly two faces meet at a side.
bool mesh2cad_side_is_manifold(const mesh2cad_context &context, int face, int side);

// A side of a face. All sides on one edge form a ring, in which each leads to the next.
struct mesh2cad_side {
    int face = 0, side = 0;

    bool operator==(const mesh2cad_side &) const = default;
};

// The next side on the same edge, which has no face at a border.
inline mesh2cad_side mesh2cad_next_side(const mesh2cad_context &context, const mesh2cad_side &at)
{
    const mesh2cad_working_face &f = context.face(at.face);
    return {f.neighbours[at.side], f.neighbour_sides[at.side]};
}

// Takes a side out of its ring. The last one of a ring has no neighbour.
void mesh2cad_leave_ring(mesh2cad_context &context, const mesh2cad_side &at);

// Replaces the common side of two faces by one between the corners opposite. Both get the sense and the tag of the
// second one.
void mesh2cad_exchange_side(mesh2cad_context &context, const mesh2cad_side &first, const mesh2cad_side &second);
