// What single stages of the face mesher keep in the working mesh: measured lengths, the rows of boundary layers, the
// sampling grid of tight parameterisations, the list of result elements.
#pragma once

#include "facemesh/mesh2d_size.h"
#include "foundation/memory.h"
#include "foundation/vec.h"
#include "sizing/surface_eval.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

// ---- Lengths ----

struct mesh2d_length_sample {
    vec2 uv;             // normalised
    float length_2d = 0; // from the first sample, in the metrics of the normalised plane
    float length_3d = 0; // from the first sample, on the surface
};

constexpr uint8_t mesh2d_polyline_refine = 0x1;    // pieces may be split
constexpr uint8_t mesh2d_polyline_length_2d = 0x2; // accumulates length_2d too

// The lifted polyline left by the last integration of a metric length.
struct mesh2d_length_polyline {
    buffer<mesh2d_length_sample> samples;
    mesh2d_surface_eval *eval = nullptr; // borrowed, evaluates the midpoints
    uint8_t flags = mesh2d_polyline_refine | mesh2d_polyline_length_2d;
};

// ---- Output ----

// Where a result element lies.
constexpr uint32_t patch_region_inside = 0;
constexpr uint32_t patch_region_outside = 1;
constexpr uint32_t patch_region_layer = 2;  // in a boundary layer
constexpr uint32_t patch_region_second = 3; // a triangle of the second region

struct mesh2d_quad_entry {
    int count = 0; // 3 or 4
    int vertices[4] = {0, 0, 0, 0};
    uint32_t kind = 0; // patch_region_
};

struct mesh2d_quad_list {
    buffer<mesh2d_quad_entry> entries; // from 0
    int triangle_count = 0;
    int quadrangle_count = 0;
};

// ---- Structured boundary layers ----

constexpr uint32_t mesh2d_row_frozen = 0x1;    // stopped growing
constexpr uint32_t mesh2d_row_no_layers = 0x2; // lost them

// One angular sector of a layer vertex, with the points of its layers. Counter-clockwise around the vertex it begins at
// its first edge and ends at the second; at the free end of an edge one of them is missing, and the sector begins or
// ends at the point straight ahead.
struct mesh2d_layer_row {
    int vertex = 0;
    int specification = 0;          // that governs it
    int edges[2] = {0, 0};          // boundary edges, 0 where it is missing
    int neighbours[2] = {0, 0};     // their far ends
    int neighbour_rows[2] = {0, 0}; // rows there that have layers along the same side of the edge
    int layer_count = 0;
    int first_point = 0;          // place of the innermost layer point in mesh2d_layer_rows::points
    int first_triangle = 0;       // place of the sector's first triangle in mesh2d_layer_rows::triangles
    int span = 0;                 // triangles in the sector, counter-clockwise
    double half_angle_cosine = 0; // of half the sector's angle
    uint32_t flags = 0;           // mesh2d_row_
};

struct mesh2d_layer_rows {
    buffer<mesh2d_layer_row> rows; // from 1
    buffer<int> points;            // layer points of all rows
    buffer<int> triangles;         // of all sectors
};

// ---- Sampling grid of the tight parameterisations ----

// The box around some points of space; empty at first.
struct mesh2d_extent {
    vec3 low = {INFINITY, INFINITY, INFINITY}, high = {-INFINITY, -INFINITY, -INFINITY};

    void add(const vec3 &p)
    {
        for (int k = 0; k < 3; k++) {
            low[k] = std::min(low[k], p[k]);
            high[k] = std::max(high[k], p[k]);
        }
    }
    double distance2(const vec3 &p) const // squared
    {
        double sum = 0;
        for (int k = 0; k < 3; k++) {
            const double d = p[k] - std::min(std::max(p[k], low[k]), high[k]);
            sum += d * d;
        }
        return sum;
    }
};

constexpr uint32_t mesh2d_node_failed = 0x1;
constexpr uint32_t mesh2d_node_evaluated = 0x2;

struct mesh2d_uv_sampling_node {
    vec2 uv; // normalised
    vec3 xyz;
    mesh2d_size size;
    uint32_t flags = 0; // mesh2d_node_
};

// A square of nodes, made when a search first enters it.
struct mesh2d_uv_sampling_tile {
    int64_t key = 0; // of its place in the grid
    mesh2d_uv_sampling_node middle;
    double radius = 0;   // metric length from there to the farthest corner
    int first_node = -1; // -1 until a search comes near
};

struct mesh2d_uv_sampling_grid {
    int nx = 0, ny = 0; // intervals along u and v
    double cell_width = 0, cell_height = 0;
    buffer<mesh2d_uv_sampling_tile> tiles; // from 1
    buffer<mesh2d_uv_sampling_node> nodes; // tile by tile
    buffer<int> slots;                     // open hash of the tiles' keys: a tile or 0
};
