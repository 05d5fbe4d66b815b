// Faces that leave the model.
#pragma once

#include "kordo/core/kordo_model.h"

// Why a face is discarded.
constexpr int kordo_discard_optimised = 0;
constexpr int kordo_discard_undefined = 1;
constexpr int kordo_discard_undefined_curves = 2;
constexpr int kordo_discard_sliver = 3;

// Removes a face with its curves and keeps its tessellation, when the caller wants one. The message names the face that
// it is the same as, if any.
[[nodiscard]] int kordo_face_discard(kordo_face &face, int reason, const kordo_face *same = nullptr);

// Removes every face that is the same as another one.
[[nodiscard]] int kordo_remove_duplicate_faces(kordo_model &model);
