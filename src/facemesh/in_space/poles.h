// Poles of the surface: see poles.cpp.
#pragma once

#include "facemesh/triangles/delaunay.h"

// Makes a pole of a side between two boundary points, when both are the same vertex.
[[nodiscard]] int mesh2d_add_pole(mesh2d &mesh, int a, int b);

// Where a point stands in the plane for another one: a pole is on all of its side, nearest right across.
vec2 mesh2d_seen_from(const mesh2d &mesh, int point, const vec2 &place);

// Turns the triangles at poles the right way up in space, where swaps can do it.
[[nodiscard]] int mesh2d_unfold_poles(mesh2d &mesh);
