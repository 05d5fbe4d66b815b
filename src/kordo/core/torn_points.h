// Points of the caller's CAD that stand for two places.
#pragma once

#include "kordo/core/kordo_model.h"

// Finds them, in the order of their ids, and takes the edges between their places for what they are: sides with a
// length, no `kordo_curve_degenerated_candidate`. The edges have their ids.
[[nodiscard]] int kordo_find_torn_points(kordo_model &model);

// The caller's point at an end that he gave this id: 0 at the second place of a torn one.
int kordo_point_at(const kordo_model &model, int point, const vec3 &end);
