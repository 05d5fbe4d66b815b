// The geometry that the user program gave, behind the one that was meshed.
#pragma once

#include "run/smesh.h"

// Records where every location of every vertex lies on the original geometry. No vertex moves.
[[nodiscard]] int mpp_map_supports_to_original_geometry(smesh &mesh);

// Moves the vertices of a CAD made from another one onto the original geometry, as far as the elements allow it, and
// records where they lie there.
[[nodiscard]] int mpp_project_on_original_geometry(smesh &mesh);
