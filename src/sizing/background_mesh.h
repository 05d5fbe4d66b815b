// The size field that the previous pass left on a face, on the mesh that it made there, and the part of that mesh which
// the next pass makes anew.
#pragma once

#include "sizing/face_mesh.h"

constexpr int background_edge_property = 1;   // the CAD edge carries property 1
constexpr int background_edge_border = 2;     // border of the region to remesh
constexpr int background_edge_segment = 4;    // segment of a CAD edge
constexpr int background_edge_degenerate = 8; // segment of a degenerated edge

struct size_background_edge {
    int previous[2] = {0}; // vertices of the previous mesh, 0 for a segment of a CAD edge
    int vertices[2] = {0}; // boundary vertices
    int edge_id = 0;       // CAD edge, 0 for a region border
    int face_edge = 0;     // index of the face edge + 1, 0 for a region border
    int flags = 0;         // background_edge_
};

constexpr int background_vertex_embedded = 1;

struct size_background_vertex {
    int number = 0;   // its own, from 1
    int current = 0;  // vertex of the current mesh, or 0
    int previous = 0; // vertex of the previous mesh, or 0
    int flags = 0;    // background_vertex_
};

// The boundary of the region that a pass remeshes inside the previous mesh of a face. Tables of previous or current
// vertices are indexed by vertex number, entry 0 unused.
struct size_background_boundary {
    buffer<int> changed;  // per previous vertex: its size changed in the gradation
    buffer<int> selected; // per previous element: 1 inside the region to remesh
    buffer<size_background_edge> edges;
    buffer<size_background_vertex> vertices;
    buffer<int> previous_of_current;
    buffer<int> current_of_previous;
    buffer<int> boundary_of_previous;
};

constexpr int background_located = 1; // the locator is built

// The previous mesh of a face with the size field at its vertices, all triangles once it is built.
struct size_background_mesh {
    owned<dcm_face_mesh> mesh; // taken over from the face
    int unsplit_count = 0;     // elements before the quadrangles were split; the triangles made by that follow
    buffer<aniso_metric> sizes;
    buffer<vec3> xyz;
    vec2 uv_min, uv_max;
    buffer<int> cells;           // of a grid over the uv box, column by column: a triangle near the middle of each
    int cell_count = 0;          // along each side of the box
    vec2 cells_per_unit;         // of u and v
    double slack = 0;            // twice the area by which a place may lie outside a triangle that holds it
    buffer<int> neighbours;      // three per triangle, across the edge opposite each corner
    buffer<int> vertex_triangle; // a triangle around each vertex, of the face when there is one
    size_background_boundary boundary;
    unsigned flags = 0; // background_
};
