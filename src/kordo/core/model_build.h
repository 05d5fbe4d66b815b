// From the caller's CAD to a model in which everything is sampled and nothing is identified yet.
#pragma once

#include "kordo/core/kordo_model.h"

// Fills a model that has its process and CAD.
[[nodiscard]] int kordo_model_build(kordo_model &model);

// Gives faces, curves and ends their ids, and discards the faces that can't be sampled.
[[nodiscard]] int kordo_initialise_topology(kordo_model &model);

// Sets `counts` anew.
[[nodiscard]] int kordo_model_analyse_topology(kordo_model &model);

// Gives a face that is open without them the periods of its surface, once its boxes are known.
[[nodiscard]] int kordo_face_find_periods(kordo_face &face);

// Samples an edge of a face, by its number from 1: most of the build's time, in the caller's functions. It changes
// nothing but the new curve, so it may run for several at once.
[[nodiscard]] int kordo_edge_make_curve(kordo_face &face, int number, owned<kordo_curve> &made);

// Reads what else the CAD tells of a face that has the curves of its edges, and adds those of its points.
[[nodiscard]] int kordo_face_finish_curves(kordo_face &face);

// Samples a wire.
[[nodiscard]] int kordo_wire_discretize(kordo_wire &wire);

// The box of a model whose curves can't tell it, from points of the surfaces.
[[nodiscard]] int kordo_model_box_from_surfaces(kordo_model &model);
