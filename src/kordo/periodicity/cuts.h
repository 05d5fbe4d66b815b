// Cuts that keep periodic edges alike.
#pragma once

#include "kordo/core/kordo_model.h"

// The piece of an edge that is nearest to a point, among those into which it was cut for a periodicity.
int kordo_periodic_piece(const kordo_model &model, int edge_id, const vec3 &p);

// Cuts an edge at a point, and every edge that classes tie to it at the point's image; the pieces are in classes like
// the whole edges. `cut_edges` receives the ids of all that were to be cut. When one of them can't be, none is, and
// `done` is false.
[[nodiscard]] int kordo_cut_periodic_edges(kordo_model &model, int edge_id, const vec3 &p, buffer<int> &cut_edges,
                                           bool &done);
