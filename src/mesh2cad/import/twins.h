// Faces that the input gives twice.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Of two faces with the same corners one stays, with the tags and the subdomains of both. `changed` tells whether any
// went.
[[nodiscard]] int mesh2cad_drop_twins(mesh2cad_context &context, bool &changed);
