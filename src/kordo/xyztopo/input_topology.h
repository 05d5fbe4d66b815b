// What the CAD itself says about shared edges and points.
#pragma once

#include "kordo/core/kordo_model.h"

// Joins what the CAD joins.
[[nodiscard]] int kordo_import_input_topology(kordo_model &model);

// Parts what was joined against the geometry.
[[nodiscard]] int kordo_adjust_input_topology(kordo_model &model);

// Joins in space what is joined in a parameter plane.
[[nodiscard]] int kordo_report_uv_topology_to_xyz(kordo_model &model);

// Checks uv points against vertices, and reports what disagrees.
[[nodiscard]] int kordo_verify_topology_coherence(kordo_model &model);

// Makes one curve of several where nothing else meets them.
[[nodiscard]] int kordo_merge_edge_chains(kordo_model &model);

// The same for degenerated curves.
[[nodiscard]] int kordo_merge_degenerated_curves(kordo_model &model);
