// The grid in which a face finds the segments around a place of its parameter plane.
#pragma once

#include "linemesh/line_mesher.h"

[[nodiscard]] int line_mesh_face_build_grid(line_mesh_face &face);
[[nodiscard]] int line_mesh_face_build_pairs(line_mesh_face &face); // the grid must be there

// Enter a changed segment, or the two halves of one and the pair that they are in, with their twins into the grids of
// their faces. Old entries stay.
[[nodiscard]] int line_mesh_grid_add_segment_twins(line_mesh_segment &segment);
[[nodiscard]] int line_mesh_grid_add_split_pair(const line_mesh_pair &pair);
