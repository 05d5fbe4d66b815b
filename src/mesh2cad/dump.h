// Mesh files for a developer to look at, in debug mode.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Writes the classes of a type, with the feature edges tagged 1 and the cut edges tagged 10. -5 when memory runs out; a
// file that can't be written is no error.
[[nodiscard]] int mesh2cad_class_dump(const mesh2cad_context &context, int type, const char *file_name);

// Writes a flattened patch twice: "BASE.uv.mesh" in its parameter plane and "BASE.xyz.mesh" in space.
[[nodiscard]] int mesh2cad_flat_dump(const mesh2cad_context &context, const mesh2cad_uv_mesh &patch, const char *base);

// The same for a flat class that has just been made: "dump-UID_uv.mesh" and "dump-UID_xyz.mesh".
[[nodiscard]] int mesh2cad_flat_debug_dump(const mesh2cad_context &context, const mesh2cad_class &c);
