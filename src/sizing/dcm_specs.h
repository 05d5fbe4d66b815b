// The sizes that the caller asks for face by face and curve by curve, read into the model at its import.
#pragma once

#include "sizing/dcm.h"

[[nodiscard]] int dcm_read_face_specs(dcm &model);

// Also picks the edge that stands for each curve, and settles which edges run along it and which against it.
[[nodiscard]] int dcm_read_curve_specs(dcm &model);

// Asks the caller for the boundary layers of an edge. Their count is 0 or less when he wants none, and 0 when he is told
// that they can't be built.
[[nodiscard]] int dcm_ask_layers(veldra_process &run, const dcm_edge &edge, mesh2d_layer_spec &layers);
