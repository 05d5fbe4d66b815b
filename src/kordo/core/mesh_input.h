// A surface mesh as the input of the preprocessing.
#pragma once

#include "kordo/core/kordo_process.h"

// Makes a CAD of the input mesh, which the process owns and works on from then on. The conversion stays with the
// process, whatever comes of it.
[[nodiscard]] int kordo_make_cad_from_mesh(kordo_process &process);
