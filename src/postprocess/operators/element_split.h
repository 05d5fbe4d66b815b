// Cuts an element into triangles around a new vertex inside it.
#pragma once

#include "run/smesh.h"

// At a point of its face. Nothing is `split` when uv lies outside the element or too near to a side. The vertex is the
// last of the mesh; the element keeps its first side, and the others go to the last elements in their order.
[[nodiscard]] int smesh_split_element_at_point(smesh &mesh, int element, const vec2 &uv, const vec3 &xyz, bool &split);

// At the point of its face nearest to the mean of its corners.
[[nodiscard]] int mpp_split_element_at_centroid(smesh &mesh, int element, bool &split);
