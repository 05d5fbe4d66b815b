// Keeps points inside a face from being cut off by the chords of its boundary.
#pragma once

#include "linemesh/line_mesher.h"

// Splits boundary segments until embedded points and free ends of interior edges lie inside the polyline.
[[nodiscard]] int line_mesh_refine_near_face_points(line_mesher &mesher);
