// Which faces share a side.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Finds the neighbours of all faces. Faces round a side that more than two of them share form a ring.
[[nodiscard]] int mesh2cad_face_adjacency(mesh2cad_context &context);

// Whether exactly two faces meet at a side.
bool mesh2cad_side_is_manifold(const mesh2cad_context &context, int face, int side);
