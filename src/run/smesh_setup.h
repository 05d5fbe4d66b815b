// Completes an assembled result mesh for post-processing.
#pragma once

#include "run/smesh.h"

// Gives the face records and the whole their boxes and tolerances, and puts vertices exactly on their CAD vertex or
// curve when the run meshed a CAD.
[[nodiscard]] int smesh_setup(smesh &mesh, bool cad_input);

// Builds whatever post-processing needs and is missing: incidence maps, elements per edge, periodic maps, bounding box.
// The qualities and normals of elements are found anew.
[[nodiscard]] int smesh_prepare(smesh &mesh);

// Each builds its structure from scratch.
[[nodiscard]] int smesh_build_incidence_maps(smesh &mesh);
[[nodiscard]] int smesh_build_periodic_maps(smesh &mesh);
void smesh_compute_bbox(smesh &mesh);

// The sides that three live elements or more share.
[[nodiscard]] int smesh_find_crowded_sides(const smesh &mesh, buffer<int_pair> &sides);

// Gives the current pass stamp to every element around an end of an edge.
[[nodiscard]] int smesh_stamp_elements_near_edges(smesh &mesh);

// Passes begin to count anew, and nothing has changed since.
void smesh_reset_stamps(smesh &mesh);
