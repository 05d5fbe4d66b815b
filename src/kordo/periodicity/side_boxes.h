// Where the two sides of a periodicity lie, and the shift that takes one onto the other.
#pragma once

#include "kordo/periodicity/state.h"

// Give a specification the boxes of its sides and, unless null, the shift between them. -1 when a face is not in the
// CAD, and when one box is not the other one shifted.
[[nodiscard]] int kordo_face_spec_translation(const kordo_model &model, kordo_periodicity_spec &spec, vec3 *shift);
[[nodiscard]] int kordo_edge_spec_translation(const kordo_model &model, kordo_periodicity_spec &spec, vec3 *shift);
