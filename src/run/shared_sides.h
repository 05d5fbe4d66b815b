// Keeps the meshes of different faces from having a side in common that is no segment of a curve.
#pragma once

#include "sizing/dcm.h"

// After all faces have been meshed. Sides that can't be parted without turning an element over stay.
[[nodiscard]] int surface_mesher_part_shared_sides(dcm &model);
