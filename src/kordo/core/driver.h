// The whole preprocessing.
#pragma once

#include "kordo/core/kordo_model.h"

// Repairs the CAD of a process into its model: 1 with warnings.
[[nodiscard]] int kordo_process_cad(kordo_process &process);
