// Triangles that say nothing of the surface: those without area, and second ones over the same corners.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Whether three corners are on one line, as far as coordinates of six digits tell: their normal says nothing.
bool mesh2cad_is_needle(const mesh2cad_context &context, const vec3 &a, const vec3 &b, const vec3 &c);

// A needle gives its corner to a face beyond its longest side, so that every face has an area and sides match; the ends
// of a side without length become one vertex. Of two faces with the same corners one stays, with the tags of both.
[[nodiscard]] int mesh2cad_dissolve_needles(mesh2cad_context &context);
