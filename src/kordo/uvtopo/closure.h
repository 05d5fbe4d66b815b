// Curves along the sides of the working range that close an open boundary.
#pragma once

#include "kordo/core/kordo_model.h"

// Closes the domain along the sides of u, of v, or of both.
[[nodiscard]] int kordo_face_close_uv_domain(kordo_face &face, int close_u, int close_v);

// Takes out closing curves that bound nothing.
[[nodiscard]] int kordo_face_cleanup_closure(kordo_face &face);

// Puts the straight segment from a to b into the face, a curve with ends of its own that does not bound the face yet;
// null for one that is too short or can't be sampled.
[[nodiscard]] int kordo_face_insert_segment(kordo_face &face, const vec2 &a, const vec2 &b, kordo_curve *&segment);
