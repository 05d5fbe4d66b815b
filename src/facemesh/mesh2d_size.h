// The size wanted at a point of the working mesh, in space and in the normalised plane.
#pragma once

#include "foundation/metric.h"

#include <cstdint>

// The metric of the normalised plane at a point. In double precision: where a size is 10,000 times another, single
// precision loses what they have between them.
struct mesh2d_metric2d {
    double m11 = 0, m12 = 0, m22 = 0;
    uint32_t flags = 0; // mesh2d_size_
};

constexpr uint32_t mesh2d_size_valid = 0x1;
constexpr uint32_t mesh2d_size_in_layer = 0x2; // the size function called it a boundary-layer metric

// The size at a point: a metric in an anisotropic mesh, else its size() alone.
struct mesh2d_size {
    aniso_metric metric;
    uint32_t flags = 0; // mesh2d_size_
};

// What the mesh keeps of it for every point, beside the metrics of an anisotropic mesh.
struct mesh2d_kept_size {
    float size = 0;     // the isotropic one
    uint32_t flags = 0; // mesh2d_size_, 0 while the size isn't known
};
