// Assembles the face meshes, curves and wires of a finished run into one result mesh.
#pragma once

#include "run/smesh.h"

struct dcm;

// A model that nobody meshes again gives up its points and face meshes while they go into the result: both together
// would be the most memory that a run takes.
enum class model_use { again, last };

// Fills an empty mesh whose context and options are set: vertices, edges and elements with their supports, tags,
// periodic ids and kinds, and the tag system.
[[nodiscard]] int smesh_build(dcm &model, smesh &mesh, model_use use = model_use::again);

// Which corners of a triangle or quadrangle stay when some of them are the same vertex: 3 or 4, or 0 when no area is
// left.
int smesh_proper_corners(const int vertices[4], int kind, int kept[4]);
