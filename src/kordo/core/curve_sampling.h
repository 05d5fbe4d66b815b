// Samples of a curve that follow it in space and in the parameter plane: what the whole preprocessing, and the final
// mesh, stand on.
#pragma once

#include "kordo/core/kordo_model.h"

// Whether the step between two samples of a curve is too long. `uv_sum2` is the sum of squared uv lengths that the
// step's own is measured by.
bool kordo_segment_needs_enhanced_refinement(const curve_sample &a, const curve_sample &b, double uv_sum2,
                                             const kordo_curve &curve);

// Finds a sample between two that divides the segment evenly in space: 2 for a good one, 1 for a poor one, 0 for none.
// Of the squared distances to a and b, the first makes a part between `low` and `high`, best `middle`. Hard cases count
// in the curve's midsample_adapt_count.
int kordo_curve_compute_midsample(kordo_curve &curve, const curve_sample &a, const curve_sample &b, double low,
                                  double middle, double high, curve_sample &found);

// The largest squared distance of a sample from the chord.
double kordo_curve_max_chord_deviation(const kordo_curve &curve);

// Samples the stretch of the CAD edge between two parameters. `done` is 0 when that can't be done: a new curve is then
// marked as such, one that had samples keeps them. Only a 3D curve that fails at an end for good answers its status,
// unless the caller ignores that.
[[nodiscard]] int kordo_curve_discretize(kordo_curve &curve, double tmin, double tmax, int &done);

// Samples a curve anew near the end that was moved.
[[nodiscard]] int kordo_curve_rediscretize(kordo_curve &curve, int end);

// Removes spikes of the curve in the parameter plane, and samples that repeat an end.
[[nodiscard]] int kordo_curve_smooth_support(kordo_curve &curve);
