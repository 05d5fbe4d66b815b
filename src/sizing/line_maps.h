// The size field on its way into the line meshes (backmaps, before them) and onto the points of the model (maps, after
// them and after the face meshes).
#pragma once

#include "sizing/dcm.h"

struct veldra_params;

// Samples the size field along every curve and wire into their specs.
[[nodiscard]] int dcm_compute_line_backmaps(dcm &model);

// The size that the entries j - 1 and j of a curve's backmap give at an abscissa between them.
aniso_metric dcm_backmap_size(const veldra_params &params, const dcm_curve_spec &spec, int j, double abscissa);

// Sizes of the points of edges and wires, of embedded points and polygonal corners.
[[nodiscard]] int dcm_compute_line_maps(dcm &model);

// Keeps the sizes that the points of all curves and wires have now, and gives them to those that are there later, by
// their places. Where the caller imposes the points they have sizes of their own.
[[nodiscard]] int dcm_keep_curve_sizes(const dcm &model, records<dcm_curve_spec> &kept);
void dcm_restore_curve_sizes(dcm &model, const records<dcm_curve_spec> &kept);

// Sizes of the points that a fresh face mesh made.
[[nodiscard]] int dcm_compute_face_maps(dcm_face &face);
