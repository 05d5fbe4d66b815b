// Assembles the face meshes, curves and wires of a finished run into one result mesh.
#pragma once

#include "run/smesh.h"

struct dcm;

// Fills an empty mesh whose context and options are set: vertices, edges and elements with their supports, tags,
// periodic ids and kinds, and the tag system.
[[nodiscard]] int smesh_assemble(dcm &model, smesh &mesh);

// Writes the meshes of all faces, wires and curves into the file NAME.mesh, for the eye.
[[nodiscard]] int pass_write_face_meshes(dcm &model, const char *name);
