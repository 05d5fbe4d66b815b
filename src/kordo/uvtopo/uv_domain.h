// The path of one face through all repairs of its parameter plane.
#pragma once

#include "kordo/core/kordo_model.h"

// Repairs a face until its boundary is closed in the parameter plane; a face that stays open is discarded, unless it is
// periodic to another one. Answers 0 whatever became of the face.
[[nodiscard]] int kordo_face_process_uv_domain(kordo_face &face);

// Removes the inner points of faces that lie outside the face, once all faces are through.
[[nodiscard]] int kordo_remove_bad_internal_points(kordo_model &model);
