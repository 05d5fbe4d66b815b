// The sizes of an update. The points of the last meshes have them, be they new ones or those from before, and between
// the points they change evenly; a function in space is asked at the very place.
#pragma once

#include "foundation/metric.h"

struct veldra_params;

// What the caller's function in space wants at a place, as a size or a metric; `given` is false where it wants nothing.
[[nodiscard]] int size_in_space(const veldra_params &params, const vec3 &xyz, bool &given, aniso_metric &size);

// Puts what the function in space wants at a place in front of the size that the points around it give. Where vertices
// got new sizes too, or a gradation `lowered` the points', the smaller one counts. Boundary layers keep their own.
[[nodiscard]] int size_take_update(const veldra_params &params, const vec3 &xyz, bool lowered, aniso_metric &size);

// The mean of metrics, whose weights add up to 1: their sizes along the axes of the weightiest one that is stretched.
aniso_metric size_mean_metric(const aniso_metric *const metrics[], const double weights[], int count);
