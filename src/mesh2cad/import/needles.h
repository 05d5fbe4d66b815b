// Triangles without area, which say nothing of the surface.
#pragma once

#include "mesh2cad/mesh2cad.h"

// A needle gives its corner to a face beyond its longest side, so that every face has an area and sides match; the ends
// of a side without length become one vertex. Of faces given twice one stays.
[[nodiscard]] int mesh2cad_dissolve_needles(mesh2cad_context &context);
