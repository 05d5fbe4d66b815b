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

// Make the curves of a face in two steps. The first one takes most of the time, in the caller's functions, and changes
// nothing but the face: it may run for several at once.
[[nodiscard]] int kordo_face_sample_edge_curves(kordo_face &face);
[[nodiscard]] int kordo_face_finish_curves(kordo_face &face);

// Samples a wire.
[[nodiscard]] int kordo_wire_discretize(kordo_wire &wire);

// The box of a model whose curves can't tell it, from points of the surfaces.
[[nodiscard]] int kordo_model_box_from_surfaces(kordo_model &model);
