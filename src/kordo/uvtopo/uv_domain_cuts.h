// Curves that leave the period window of their face and come back on the other side.
#pragma once

#include "kordo/core/kordo_model.h"

// Cuts the curves of a face, whose samples lie in its window, at every border of the window that they cross.
[[nodiscard]] int kordo_face_cut_at_window(kordo_face &face);
