// Cuts edges and wires so that every segment takes the same share of the size field.
#pragma once

#include "linemesh/line_mesher.h"

// Cuts every edge and wire marked line_edge_rediscretise.
[[nodiscard]] int line_mesh_discretise_edges(line_mesher &mesher);
