// The face mesher's answer to the line stage, which does not know it: can two boundary segments stand in one mesh?
#pragma once

#include "linemesh/line_mesher.h"

[[nodiscard]] int line_mesh_segments_separable(line_mesher &mesher, const line_mesh_trial &trial, bool &separable);
