// Cuts edges and wires so that every segment takes the same share of the size field, and runs the line stage's steps on
// the result.
#pragma once

#include "linemesh/line_mesher.h"

// The line meshes of one pass, from backmaps on the edges to repaired polylines.
[[nodiscard]] int line_mesh_generate(line_mesher &mesher);

// Cuts every edge and wire marked line_edge_rediscretise.
[[nodiscard]] int line_mesh_discretise_edges(line_mesher &mesher);
