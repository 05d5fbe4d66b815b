// Meshes of quadrangles only: the face is meshed on every other boundary point, then each element is cut in quadrangles
// through the middles of its sides, which on the boundary are the points left out.
#pragma once

#include "facemesh/mesh2d.h"

// Takes every other boundary point out of the boundary; -1 when a curve has an odd number of edges.
[[nodiscard]] int mesh2d_fullquad_prepare_boundary(mesh2d &mesh);

// Changes the coarse mesh until every element at the boundary holds the points that will cut its sides.
[[nodiscard]] int mesh2d_fullquad_prepare_split(mesh2d &mesh);

// Cuts every element of the finished coarse mesh.
[[nodiscard]] int mesh2d_fullquad_split(mesh2d &mesh);
