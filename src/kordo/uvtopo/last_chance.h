// What becomes of a face whose boundary is still open after all repairs.
#pragma once

#include "kordo/core/kordo_model.h"

// Closes the boundary by joining ends that lie apart and removing what finds nothing, or else discards the face. What
// the mesh will lack is told to the caller.
[[nodiscard]] int kordo_face_attach_or_discard(kordo_face &face);
