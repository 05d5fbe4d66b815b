// Triangles that are turned over in space: see unfold.cpp.
#pragma once

#include "facemesh/mesh2d.h"

// Swaps an edge of every free triangle that lies on its back over a neighbour, where the parameter plane allows it.
[[nodiscard]] int mesh2d_unfold_triangles(mesh2d &mesh);
