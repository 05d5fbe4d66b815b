// The passes over the topology in space.
#pragma once

#include "kordo/core/kordo_model.h"

// Sews and cleans the model until nothing changes, for a manifold or closed one when that is wanted.
[[nodiscard]] int kordo_process_topology(kordo_model &model, int manifold, int closed);

// Keeps one of the faces that lie on each other. Along a seam they had an edge for each side, which one face alone
// closes.
[[nodiscard]] int kordo_keep_single_faces(kordo_model &model);

// Marks faces that are long and far too thin; `count` tells how many.
[[nodiscard]] int kordo_recognise_sliver_patches(kordo_model &model, int &count);

// Removes faces without area, and sliver faces.
[[nodiscard]] int kordo_remove_null_faces(kordo_model &model);
[[nodiscard]] int kordo_remove_sliver_faces(kordo_model &model);
