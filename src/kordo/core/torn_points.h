// Points of the caller's CAD that stand for two places.
#pragma once

#include "kordo/core/kordo_model.h"

struct kordo_torn_point {
    int edge = 0; // of the caller's CAD, from one place to the other
    int point = 0;
    vec3 places[2]; // the second one is to be a point of its own
};

// Finds them, in the order of their ids, and takes the edges between their places for what they are: sides with a
// length. The edges have their ids.
[[nodiscard]] int kordo_find_torn_points(kordo_model &model, buffer<kordo_torn_point> &torn);

// The caller's point at an end that he gave this id: 0 at the second place of a torn one.
int kordo_point_at(const buffer<kordo_torn_point> &torn, int point, const vec3 &end);
