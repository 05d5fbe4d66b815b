// Which faces share a side, and the mending of what stands in the way of it.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Finds the neighbours of all faces. Faces round a side that more than two of them share form a ring.
[[nodiscard]] int mesh2cad_face_adjacency(mesh2cad_context &context);

// Whether exactly two faces meet at a side.
bool mesh2cad_side_is_manifold(const mesh2cad_context &context, int face, int side);

// Triangles without area, whose corners are on one line, join sides that were divided differently. Each gives its
// corner to the face beyond its longest side, so that every face has an area and sides match. The neighbours are found
// anew.
[[nodiscard]] int mesh2cad_dissolve_needles(mesh2cad_context &context);
