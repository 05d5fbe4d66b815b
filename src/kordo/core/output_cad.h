// From the repaired model to the CAD that is meshed.
#pragma once

#include "kordo/core/kordo_model.h"

// Makes the new CAD and discrete CAD, which the caller owns; either may be null, when it isn't wanted.
[[nodiscard]] int kordo_build_output_cad(kordo_model &model, orvel_cad **cad, orvel_dcad **dcad);

// The curve of an xyz edge whose CAD edge leads the discretisation; null when there is none.
kordo_curve *kordo_leading_curve(const kordo_model &model, int edge_id);
