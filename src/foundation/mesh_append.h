// Puts meshes together.
#pragma once

#include "orvel_core.h"

// Appends the vertices and triangles of a mesh to another one, each triangle with the tag, or with its own when that is
// null. -1 when a triangle names a vertex that the mesh lacks.
[[nodiscard]] int mesh_append(orvel_mesh *to, orvel_mesh *from, const int32_t *tag);
