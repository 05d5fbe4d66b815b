// Keeps the boundaries of different faces apart in space: segments that touch and leave their curve are split.
#pragma once

#include "linemesh/line_mesher.h"

[[nodiscard]] int line_mesh_fix_3d_proximity(line_mesher &mesher);

// Enters a changed segment into the 3D grid, when there is one.
[[nodiscard]] int line_mesh_grid3d_add_segment(line_mesh_segment &segment);

bool line_segments_intersect_3d(const line_mesh_segment &a, const line_mesh_segment &b);
