// Regular grids of quadrangles for faces that allow them.
#pragma once

#include "facemesh/grids/structured_grid.h"
#include "facemesh/patch_mesher.h"

// Makes a grid over the face of a mesher whose domain is built, or none; patch.mesh is the caller's to delete.
[[nodiscard]] int patch_mesher_structured_attempt(const patch_mesher &mesher, structured_quad_patch &patch);
