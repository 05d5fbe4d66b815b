// Removes tiny sides where the mesh shall have quadrangles only.
#pragma once

#include "postprocess/operators/edge_collapse.h"

// Whether the side between two vertices belongs to a quadrangle that must not become a triangle.
bool mpp_is_held_by_quadrangle(const smesh &mesh, int a, int b);

// Collapses the strips whose sides are all shorter than a length, given squared.
[[nodiscard]] int mpp_remove_tiny_strips(smesh &mesh, double longest2, const smesh_collapse_options &options);
