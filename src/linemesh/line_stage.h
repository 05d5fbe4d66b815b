// The line stage of a pass: from the size field to the discretisations of the model's edges and wires.
#pragma once

#include "linemesh/line_mesher.h"
#include "sizing/dcm.h"

// Cuts every curve that is marked to be remeshed, and has the faces meshed whose boundary changed. Reports its
// failures.
[[nodiscard]] int dcm_generate_line_mesh(dcm &model);

// The line meshes of one pass, from backmaps on the edges to repaired polylines.
[[nodiscard]] int line_mesh_generate(line_mesher &mesher);

// Makes the edges of all curves that correspond under a periodicity twins: whatever cuts one of them cuts all. Right
// after the build.
[[nodiscard]] int dcm_set_periodicities(dcm &model);

// The line meshes as discretisations, with one model point for the inner points of all edges of a curve.
[[nodiscard]] int dcm_import_lineic_mesh(dcm &model);
