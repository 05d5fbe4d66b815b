// The mesh of one face, as the passes keep it.
#pragma once

#include "foundation/hash.h"
#include "foundation/metric.h"

constexpr int dcm_region_support = 0; // outside the face, kept because the whole is convex
constexpr int dcm_region_inside = 1;
constexpr int dcm_region_layer = 2; // an element of a boundary layer

struct dcm_element {
    int kind = 0;          // 3 triangle, 4 quadrangle
    int vertices[4] = {0}; // local numbers from 1, the fourth 0 in a triangle
    int region = 0;        // dcm_region_
};

// Where a boundary vertex of a face mesh comes from.
struct dcm_vertex_trace {
    int edge = 0;         // number of the face edge, from 1
    int position = 0;     // along that edge, from 1
    int uv_extremity = 0; // id of the end of the edge that it is, else 0
};

// The current mesh of a face. Its vertices are the boundary points gathered from the edges, then the embedded points,
// then those that the face mesher made.
//
// A vertex has a number at each station of its way out:
//   vertex of the face mesher   from 1: the local number + 4, since the corners of its box come first
//   local number                from 1: corners of elements, uv_of(local)
//   model point                 from 0: dcm_face::point_of(local), and the arrays of the dcm
//   vertex of the result        from 1: the model point + 1
//   vertex handed out           from 1: smesh_output::vertices, without the deleted ones
struct dcm_face_mesh {
    int vertex_count = 0;
    int boundary_point_count = 0;
    int embedded_point_count = 0;
    buffer<vec2> uv;                // of every vertex, then, once meshed, of the four corners of the enclosing box
    buffer<dcm_vertex_trace> trace; // of every boundary vertex, in traced faces only
    pair_map segment_edge;          // the face edge (from 1) of every boundary segment, in traced faces only
    buffer<aniso_metric> wanted;    // sizes at the boundary and embedded vertices, while the surface stage runs
    buffer<dcm_element> elements;   // those of the face first, then those of region 0
    int face_element_count = 0;     // elements that are not of region 0

    vec2 &uv_of(int local) { return uv[local - 1]; }
    const vec2 &uv_of(int local) const { return uv[local - 1]; }
};
