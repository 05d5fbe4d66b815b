// The last look at the elements of a face in space.
#pragma once

#include "facemesh/mesh2d.h"

// Turns edges and moves free vertices where elements lie folded over, or quadrangles have a corner whose sine is under
// the least one, until these are sound. Elements that nothing helps stay as they are. changed tells whether any didn't.
constexpr double mesh2d_least_quad_sine = 0.17; // 170 degrees
[[nodiscard]] int mesh2d_untangle(mesh2d &mesh, double least_quad_sine = mesh2d_least_quad_sine,
                                  bool *changed = nullptr);

// How many elements still lie folded over.
[[nodiscard]] int mesh2d_count_folded(mesh2d &mesh, int &count);

// Moves the free vertices of quadrangles with a corner over 130 degrees until these are as square as they get:
// smoothing towards equal lengths makes such corners where a face is narrow. Angles are those that the metric sees.
[[nodiscard]] int mesh2d_open_blunt_corners(mesh2d &mesh);
