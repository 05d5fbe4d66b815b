// Checks a model from the inside: what every operation on it must keep. Tests call it after each, and debug builds do
// while a face is closed.
#pragma once

#include "kordo/core/kordo_model.h"

// Appends a line for each of the first 20 faults: ids that lead nowhere, uses that are miscounted, samples or sources
// out of range, ends that are one though they lie apart.
[[nodiscard]] int kordo_model_check(const kordo_model &model, text_buffer &faults);

// Stops a debug build when a step left the face unsound; does nothing in others.
#ifdef NDEBUG
inline void kordo_expect_sound(const kordo_face &, const char *) {}
#else
void kordo_expect_sound(const kordo_face &face, const char *step);
#endif
