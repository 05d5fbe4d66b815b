// Triangles that are turned over in space: see unfold.cpp.
#pragma once

#include "facemesh/mesh2d.h"

// Swaps an edge of every free triangle that shows its back, where both new triangles show their front.
[[nodiscard]] int mesh2d_unfold_triangles(mesh2d &mesh);
