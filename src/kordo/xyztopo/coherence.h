// What is joined in a parameter plane and what is joined in space.
#pragma once

#include "kordo/core/kordo_model.h"

// Joins in space what is joined in a parameter plane.
[[nodiscard]] int kordo_report_uv_topology_to_xyz(kordo_model &model);

// Checks uv points against vertices, and reports what disagrees.
[[nodiscard]] int kordo_verify_topology_coherence(kordo_model &model);
