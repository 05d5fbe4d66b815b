// A constrained Delaunay triangulation of points of a parameter plane, edited point by point and asked for the
// triangles that hold a point. Points that can't be inserted and edges that can't be had are reported, never forced.
//
// Usual order of calls: d2d_new, d2d_set_box, d2d_set_vertex for every point (from vertex 5: the corners of the box are
// 1 to 4), pair_payload_hash_insert into `edges` for every edge to be kept, d2d_insert_vertices, d2d_recover_edges,
// d2d_remove_exterior, d2d_compact_triangles. Then tri_locate answers whether a point lies in the domain. More vertices
// and edges may be added and taken away at any time: insertion and recovery look at the new ones only.
//
// All geometry is done in a square working box, 10000 units wide, into which the caller's uv are mapped; what is
// flatter than 1,000 : 1 is stretched. Vertices and triangles count from 1, and entry 0 of their arrays stands for
// "none". Corners and edges of a triangle count from 0: edge k lies opposite corner k, and triangles run
// counter-clockwise. None of them is flat.
#pragma once

#include "foundation/hash.h"
#include "foundation/int_vector.h"
#include "foundation/vec.h"
#include "orvel_cad.h"

constexpr uint32_t d2d_vertex_defined = 0x1;
constexpr uint32_t d2d_vertex_corner = 0x2;   // of the box
constexpr uint32_t d2d_vertex_inserted = 0x4; // in the triangulation
constexpr uint32_t d2d_vertex_wanted = 0x8;   // there
constexpr uint32_t d2d_vertex_removed = 0x10; // not wanted any more

struct d2d_vertex {
    vec2 uv; // in the working box
    vec3 xyz;
    int triangle = 0; // one around it
    uint32_t flags = 0;
};

// Marks of the edges of triangles.
constexpr uint8_t d2d_mark_free = 0;
constexpr uint8_t d2d_mark_boundary = 1; // inside and outside change places across it
constexpr uint8_t d2d_mark_soft = 2;     // kept, but no boundary

struct d2d_triangle {
    int vertices[3] = {0, 0, 0};   // the first is 0 in a deleted triangle
    int neighbours[3] = {0, 0, 0}; // across each edge, 0 when there is none
    uint8_t marks[3] = {0, 0, 0};  // of each edge, d2d_mark_
    bool exterior = false;         // outside the domain, by d2d_remove_exterior
    int stamp = 0;                 // of the last visit
};
static_assert(sizeof(d2d_triangle) == 32); // what a walk reads, in half a cache line

struct d2d_circle {
    vec2 centre;
    double radius2 = 0; // -1 when not computed
};

// Flags of the entries of the edge table.
constexpr int d2d_edge_recovered = 0x1; // is an edge of the triangulation
constexpr int d2d_edge_soft = 0x2;      // to be kept, but no boundary of the domain

struct d2d_rejected_vertex {
    int vertex = 0;
    int nearest = 0; // in the triangulation
};

struct d2d_rejected_edge {
    int vertices[2] = {0, 0};
    int obstacle[2] = {0, 0}; // the ends of a constrained edge, or a vertex and 0, or 0 and 0 when none was found
};

// One side of a hole that is filled with triangles anew.
struct d2d_side {
    int from = 0, to = 0;    // vertices
    int outer = 0, back = 0; // the triangle beyond, and its edge
    uint8_t mark = 0;
};

struct d2d {
    buffer<d2d_vertex> vertices;
    buffer<d2d_triangle> triangles;
    buffer<d2d_circle> circles; // by triangle
    pair_payload_hash edges;    // to be kept: unordered pairs of vertices
    int processed_vertices = 0; // these need no further insertion,
    int processed_edges = 0;    // and these no recovery
    int free_triangle = 0;      // the first deleted one, linked by their first neighbours

    vec2 scale{1, 1}, offset; // working = scale uv + offset on each axis
    vec2 low, high;           // the caller's box in the working box
    orvel_cad_surface_fn xyz = nullptr;
    void *xyz_data = nullptr;

    buffer<int> cells; // of a grid over the caller's box: one vertex of each, from which searches start
    int cells_a_side = 0;

    buffer<d2d_rejected_vertex> rejected_vertices; // by the last d2d_insert_vertices
    buffer<d2d_rejected_edge> rejected_edges;      // by the last d2d_recover_edges

    int stamp = 0;

    // Scratch, kept for its memory.
    int_vector holding, cavity, queue;
    buffer<d2d_side> sides;

    int vertex_count() const { return vertices.count > 0 ? vertices.count - 1 : 0; }
    int triangle_count() const { return triangles.count > 0 ? triangles.count - 1 : 0; } // with the deleted ones
};

// With room for n vertices beside the corners of the box, and a table for m edges, whose number of buckets stays. The
// callback, when there is one, gives the xyz of the vertices that are set without. Null when memory ran out.
[[nodiscard]] owned<d2d> d2d_new(int n, int m, int triangle_capacity, orvel_cad_surface_fn xyz, void *xyz_data);

// Room for vertices and triangles in all; -1 keeps either as it is.
[[nodiscard]] int d2d_reserve(d2d &d, int vertex_capacity, int triangle_capacity);

// Starts anew over the caller's uv box, with the four corners of the working box and two triangles. Points may lie
// somewhat outside the box.
[[nodiscard]] int d2d_set_box(d2d &d, const vec2 &low, const vec2 &high);

// Declares vertices up to a number; those that are never set take no part.
[[nodiscard]] int d2d_set_vertex_count(d2d &d, int count);

// Sets a vertex that is not in the triangulation, by the caller's uv. Answers the status of the callback when that
// fails.
[[nodiscard]] int d2d_set_vertex(d2d &d, int id, const vec2 &uv, const vec3 *xyz);

// Inserts the vertices set since the last complete run. Those that can't be inserted, because they lie on another
// vertex or on a constrained edge, are listed in `rejected_vertices`; they are tried again in the next run unless
// removed.
[[nodiscard]] int d2d_insert_vertices(d2d &d);

// Makes edges of the triangulation of those added to the table since the last complete run; the others are listed in
// `rejected_edges`, each with what stands in its way, and tried again in the next run.
[[nodiscard]] int d2d_recover_edges(d2d &d);

// Marks as exterior what lies outside the domain that the boundary edges enclose. Holes are exterior.
[[nodiscard]] int d2d_remove_exterior(d2d &d);

// Closes the gaps of deleted triangles; triangles change their numbers.
[[nodiscard]] int d2d_compact_triangles(d2d &d);

// Does a point, in the caller's uv, lie in a triangle that is not exterior?
[[nodiscard]] int tri_locate(d2d &d, const vec2 &uv, bool &inside);

// Writes the triangulation as two mesh files, one in the caller's uv and one in space.
[[nodiscard]] int tri_debug_write(const d2d &d, const char *uv_file, const char *xyz_file);

// Prints the numbers of negative and of very small triangles when there are any; -1 when neighbours don't match.
int d2d_report_small_triangles(const d2d &d);

// ---- Editing ----

// The triangles around a vertex, in counter-clockwise order.
[[nodiscard]] int d2d_b_vertex_ball(const d2d &d, int v, int_vector &ball);

// Takes an edge out of the table; it may be swapped from now on.
[[nodiscard]] int d2d_b_unconstrain_edge(d2d &d, int_pair edge);

// Takes a vertex out of the triangulation, and the constrained edges that end there out of the table. `removed` is
// written, as true, only when that succeeds. The last vertex gives its number back.
[[nodiscard]] int d2d_b_remove_vertex(d2d &d, int v, bool &removed);
