// From the caller's mesh to the working mesh, with the lines that no CAD face may cross.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Reads and cleans the mesh and finds its ridges. -1 for a mesh that can't be converted, after a message that says why.
[[nodiscard]] int mesh2cad_import_mesh(mesh2cad_context &context);

// Merges the ends of sides that are not longer than the resolution, unless that would tear or bend the surface. When
// that changes anything, a cleaned copy takes the place of the mesh.
[[nodiscard]] int mesh2cad_resilient_clean(mesh2cad_context &context);
