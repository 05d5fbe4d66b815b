// Meshes as the input of the preprocessing: one in place of a CAD, or some of its faces and curves.
#pragma once

#include "kordo/core/kordo_process.h"

// Makes a CAD of the input mesh, which the process owns and works on from then on. The conversion stays with the
// process, whatever comes of it.
[[nodiscard]] int kordo_make_cad_from_mesh(kordo_process &process);

// Makes a CAD without meshes of the caller's, in whose place the process owns and works on it from then on.
[[nodiscard]] int kordo_make_cad_from_hybrid(kordo_process &process);
