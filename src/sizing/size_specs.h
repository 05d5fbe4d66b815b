// The sizes that the caller gives for single faces and curves, read once before the first pass.
#pragma once

#include "foundation/memory.h"
#include "foundation/metric.h"

struct dcm_edge;
struct dcm_wire;

// Geometric sizes asked for one face or curve.
struct geometric_size_spec {
    double chordal_error = 0; // 0 is none
    double angle = 0;         // degrees, 0 is no angle rule
    double chord_factor = 2;  // 2 sin(angle)
    double one_minus_cos = 1; // 1 - cos(angle)
    double min_size = 0;
    double max_size = INFINITY;
};

struct dcm_face_spec {
    int id = 0; // of the face
    bool has_geometric = false;
    geometric_size_spec geometric;
};

// Sizes along and across a curve, 0 is none.
struct aniso_edge_spec {
    double along = 0, across = 0;
};

// One per curve in the order of the curve table, then one per wire.
struct dcm_curve_spec {
    int id = 0;                    // of the curve or wire
    dcm_edge *reference = nullptr; // the face edge that stands for the curve; none for a wire
    dcm_wire *wire = nullptr;      // none for a curve
    bool has_geometric = false;
    geometric_size_spec geometric;
    bool has_aniso = false;
    aniso_edge_spec aniso;
    double layer_size = 0;              // along the curve, from rows of boundary layers; 0 is none
    buffer<aniso_metric> backmap_sizes; // the size field sampled along the curve
    buffer<double> backmap_abscissae;   // from 0 at the start of the curve
};

// One structured boundary layer, that of one edge of a face.
struct mesh2d_layer_spec {
    int edge_id = 0;
    int layer_count = 0; // at least 1
    double tangential_size = 0;
    double first_height = 0;
    double growth = 0;
    double thickness = 0; // of all layers together
};
