// Gives the two sides of a thin strip points that face each other.
#pragma once

#include "linemesh/line_mesher.h"

// Once per pass. Afterwards every curve has exactly one edge marked line_edge_import.
[[nodiscard]] int line_mesh_optimise_thin_strips(line_mesher &mesher);
