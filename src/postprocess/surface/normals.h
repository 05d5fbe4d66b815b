// Unit normals of elements. Those of triangles are kept with the mesh, since every pass asks for them.
#pragma once

#include "run/smesh.h"

// The unit normal of a triangle by triangle_unit_normal; false when it has no area.
bool smesh_triangle_normal(const vec3 &a, const vec3 &b, const vec3 &c, vec3 &normal);

// The mean unit normal of a quadrangle; false, and nothing written, when its corners are too far from one plane.
bool smesh_quadrangle_normal(const vec3 &a, const vec3 &b, const vec3 &c, const vec3 &d, vec3 &normal);

// The unit normal of an element by its corners; false when it has none.
bool smesh_element_normal(const smesh &mesh, const smesh_element &element, vec3 &normal);

// Finds the normal that is kept of a triangle when it is missing. Elements need room for their normals.
void smesh_triangle_complete_normal(smesh &mesh, smesh_element &element);
