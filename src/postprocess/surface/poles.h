// Poles: a whole side of a face's parameter plane that is one point in space. The vertex there has supports at the ends
// of that side alone, and an element names either of them; what lies between must be asked for.
#pragma once

#include "run/smesh.h"

// The parameters of the two ends of a side as the straight way joins them: an end at a pole lies opposite to the other.
void smesh_get_side_uv(const smesh &mesh, const int supports[2], vec2 (&uv)[2]);

// Likewise of three corners.
void smesh_get_triangle_uv(const smesh &mesh, const int supports[3], vec2 (&uv)[3]);

// Names the end of the pole for a triangle there that makes it lie in the parameter plane as its `sense` is. Other
// triangles stay as they are.
void smesh_choose_pole_ends(const smesh &mesh, int (&supports)[3], double sense);
