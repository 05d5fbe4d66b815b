// What the CAD itself says about shared edges and points.
#pragma once

#include "kordo/core/kordo_model.h"

// Joins what the CAD joins.
[[nodiscard]] int kordo_import_input_topology(kordo_model &model);

// Collapses in all faces the short edges that one of them has lost, and small loops that the import has made.
[[nodiscard]] int kordo_adjust_input_topology(kordo_model &model);
