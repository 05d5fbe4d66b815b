// The metrics near edges with boundary layers: long along the edge, as thin as the layer across it.
#pragma once

#include "foundation/memory.h"
#include "foundation/metric.h"
#include "foundation/nested_grid.h"
#include "foundation/vec.h"
#include "orvel_core.h"
#include "sizing/size_specs.h"

struct dcm;
struct veldra_params;

struct boundary_layer_curve {
    mesh2d_layer_spec layers;      // with one more than asked for, on top of them
    orvel_cad_edge *cad = nullptr; // its reference edge
};

struct boundary_layer_segment {
    vec3 ends[2];
    int curve = 0;           // index of its curve
    aniso_metric directions; // of its metrics, without their sizes
};

// The support polylines of all curves with boundary layers. Built once, before any face is meshed, and only read
// afterwards; empty when no curve has layers.
struct boundary_layer_set {
    buffer<boundary_layer_curve> curves;
    buffer<boundary_layer_segment> segments; // entry 0 unused
    owned<nested_grid> grid;
};

// Builds the set when the metrics of the run follow boundary layers, and hangs it on the run's parameters; a set that
// is there stays. Called in the set-up and again before each pass, on the run's own thread: an update may bring in the
// caller's local sizes, and workers must find the set ready.
[[nodiscard]] int size_boundary_layer_build(dcm &model);

// The metric at a point: found is 1 when it lies inside some layers, and 0 when it doesn't or there are none, which
// leaves `out` alone. The nearest of the edges whose layers hold the point gives the directions.
[[nodiscard]] int size_boundary_layer_nearest(const veldra_params &params, const vec3 &xyz, int &found,
                                              aniso_metric &out);
