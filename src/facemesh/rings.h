// Elements around faces that close on themselves: see rings.cpp.
#pragma once

#include "facemesh/mesh2d.h"

// Repairs what is sound in the parameter plane alone: turns triangles the right way up, and takes one of the edges away
// wherever two element edges join the same two vertices in space.
[[nodiscard]] int mesh2d_part_double_edges(mesh2d &mesh);
