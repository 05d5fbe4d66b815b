// Rows of curves that are one edge.
#pragma once

#include "kordo/core/kordo_model.h"

// Makes one curve of several where nothing else meets them.
[[nodiscard]] int kordo_merge_edge_chains(kordo_model &model);

// The same for degenerated curves.
[[nodiscard]] int kordo_merge_degenerated_curves(kordo_model &model);
