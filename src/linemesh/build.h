// Line meshes at the start of a pass: every edge that the pass cuts anew is one segment from end to end.
#pragma once

#include "linemesh/line_mesher.h"

// Fills the line mesher from the model, in the first pass.
[[nodiscard]] int line_mesh_build(line_mesher &mesher);

// In later passes: resets the edges marked line_edge_rediscretise, drops removed segments and packs the vertices.
[[nodiscard]] int line_mesh_recompute(line_mesher &mesher);

// Stretches the abscissae of all edges of a curve to the same length. Every edge still has one segment.
void line_mesh_equalise_abscissae(line_mesher &mesher);

// Numbers the groups of twins anew.
[[nodiscard]] int line_mesh_build_segment_table(line_mesher &mesher);
