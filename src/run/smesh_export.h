// Writes the live part of the result mesh into a mesh of the core library, renumbered without gaps.
#pragma once

#include "run/smesh.h"

// Makes the output mesh, which the caller then owns, and the output numbering. On failure there is none.
[[nodiscard]] int smesh_export(smesh &mesh, orvel_mesh **out);

// The second-order node on the side that joins two vertices, 0 when there is none.
int smesh_find_edge_mid_node(const smesh &mesh, int a, int b);
