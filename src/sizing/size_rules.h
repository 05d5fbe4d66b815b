// The lengths of a run made absolute, and the rules that all sizes share.
#pragma once

#include "foundation/metric.h"

struct dcm;
struct veldra_params;
struct veldra_process;

// Turns every relative length of the run's parameters into an absolute one and derives what the size rules need of the
// angles. -1 when the model has no extent.
[[nodiscard]] int size_resolve_params(veldra_process &run);

// -1 when the sizes of the run ask for more elements than a mesh can have.
[[nodiscard]] int size_check_element_count(dcm &model);

// Length of the chord that stays within `tolerance` of a circle of the given radius.
double size_chordal(const veldra_params &params, double radius, double tolerance);

// Number of unit steps along a segment of length 1 whose size goes linearly from h0 to h1.
double size_log_ratio(float h0, float h1);

// Brings a size, or those of a metric, between the smallest and the largest allowed in the run.
double size_clamp(const veldra_params &params, double size);
void size_clamp_metric(const veldra_params &params, aniso_metric &metric);

// The same for a size that the caller's functions gave; notes when it was too small.
double size_clamp_given(const veldra_params &params, double size);

// Both metrics at once; a's directions win between equal weights.
void size_combine_metrics(const veldra_params &params, aniso_metric a, aniso_metric b, aniso_metric &out);

// The metric with `by` added to its three sizes.
aniso_metric size_grow_metric(const aniso_metric &metric, double by);

// The same size in all directions.
aniso_metric size_isotropic_metric(double size, float weight);

// The metric of the tensor that a size function answered: `given` is false for six zeros, which ask for nothing.
[[nodiscard]] int size_user_metric(const veldra_params &params, const map_tensor &tensor, float weight, bool &given,
                                   aniso_metric &out);
