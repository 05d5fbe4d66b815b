// Maps of space that take one side of a periodicity onto the other. The caller's are functions: what is needed besides,
// the way back and one map after another, is an affine map, which is found from the images of the origin and of the
// three unit points.
#pragma once

#include "kordo/periodicity/state.h"

// The image of a point; what the caller's function answers instead of 0 is a failure.
[[nodiscard]] int kordo_point_map_apply(const kordo_point_map &map, const vec3 &p, vec3 &image);

// The way back. -1 for a map that fails, and for one that changes lengths by more than 15 %.
[[nodiscard]] int kordo_transformation_inverse_from_function(const kordo_model &model, const kordo_point_map &map,
                                                             kordo_point_map &inverse);

// The first map, then the second one.
[[nodiscard]] int kordo_transformation_compose(const kordo_point_map &first, const kordo_point_map &second,
                                               kordo_point_map &both);

// Whether two maps turn space the same way: no unit vector's images are farther apart than the root of the bound.
// Shifts are not compared.
[[nodiscard]] int kordo_transformation_compare(const kordo_point_map &a, const kordo_point_map &b, double bound,
                                               bool &same);
