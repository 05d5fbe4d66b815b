// The geometry that the user program gave, behind the one that was meshed.
#pragma once

#include "run/smesh.h"

// Records where every location of every vertex lies on the original geometry. No vertex moves.
[[nodiscard]] int mpp_map_supports_to_original_geometry(smesh &mesh);
