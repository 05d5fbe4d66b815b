// Elements around faces that close on themselves: see double_edges.cpp.
#pragma once

#include "facemesh/mesh2d.h"

// Takes one of the edges away wherever two element edges, sound in the parameter plane, join the same two vertices in
// space.
[[nodiscard]] int mesh2d_part_double_edges(mesh2d &mesh);
