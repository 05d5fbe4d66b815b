// From the working mesh to classes with their borders, one for each CAD face.
#pragma once

#include "mesh2cad/mesh2cad.h"

[[nodiscard]] int mesh2cad_classify(mesh2cad_context &context);

// Its passes. The regions between ridges that lie in one plane:
[[nodiscard]] int mesh2cad_plane_classes(mesh2cad_context &context);
// The lines of edges that bound no face:
[[nodiscard]] int mesh2cad_ridge_lines(mesh2cad_context &context);
// The chains that bound each class:
[[nodiscard]] int mesh2cad_analyse_boundaries(mesh2cad_context &context);
// And in between, a report on the triangles that a flattening turned over:
[[nodiscard]] int mesh2cad_correct_negative_elements(const mesh2cad_context &context, const mesh2cad_class &c);
