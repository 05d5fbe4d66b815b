// Triangles without area.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Each gives its corner to the face beyond its longest side, so that every face has an area and sides match. One with a
// side of no length is dissolved: the ends of that side become one vertex.
[[nodiscard]] int mesh2cad_dissolve_needles(mesh2cad_context &context);
