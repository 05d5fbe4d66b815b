// Checks a model from the inside: what every operation on it must keep. Tests call it after each, and debug builds do
// while a face is closed and after every phase.
#pragma once

#include "kordo/core/kordo_model.h"

// Appends a line for each of the first 20 faults: ids that lead nowhere, uses that are miscounted, samples or sources
// out of range, ends that are one though they lie apart, curves of one edge that run between different vertices.
[[nodiscard]] int kordo_model_check(const kordo_model &model, text_buffer &faults);

// Stops a debug build when a step left the face, or a phase the model, unsound; does nothing in others.
#ifdef NDEBUG
inline void kordo_expect_sound(const kordo_face &, const char *) {}
inline void kordo_expect_sound(const kordo_model &, const char *) {}
#else
void kordo_expect_sound(const kordo_face &face, const char *step);
void kordo_expect_sound(const kordo_model &model, const char *phase);
#endif
