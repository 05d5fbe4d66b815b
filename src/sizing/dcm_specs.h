// The sizes that the caller asks for face by face and curve by curve, read into the model at its import.
#pragma once

#include "sizing/dcm.h"

[[nodiscard]] int dcm_read_face_specs(dcm &model);

// Also picks the edge that stands for each curve, and settles which edges run along it and which against it.
[[nodiscard]] int dcm_read_curve_specs(dcm &model);
