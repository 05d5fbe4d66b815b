// Structured quadrangle grids, the first attempt at a face whose boundary has four sides with matching counts or is a
// regular polygon. Vertices and edges count from 1.
#pragma once

#include "foundation/memory.h"
#include "foundation/vec.h"
#include "orvel_core.h"

constexpr uint32_t structured_vertex_corner = 0x1;

struct structured_grid_vertex {
    vec2 uv; // in the face's parameter plane
    int neighbour_count = 0;
    int neighbours[2] = {0, 0}; // along the loop
    double cosine = 0;          // of the angle between them in space
    uint32_t flags = 0;         // structured_vertex_
};

struct structured_grid_edge {
    int vertices[2] = {0, 0};
};

constexpr uint32_t structured_usable = 0x1;    // the loop fits one of the grids
constexpr uint32_t structured_trapezoid = 0x2; // one pair of sides differs by an even number
constexpr uint32_t structured_polygon = 0x4;   // a regular polygon: a block with rings around it
constexpr uint32_t structured_strip = 0x8;     // few rows, which may be lower than the sizes want them

// One attempt at one loop.
struct structured_quad_patch {
    orvel_context *context = nullptr;
    buffer<structured_grid_vertex> vertices;     // the boundary's, then those of the grid; entry 0 unused
    buffer<structured_grid_edge> edges;          // entry 0 unused
    int quad_dominant = 0;                       // the face may keep triangles
    vec3 directions[2] = {{1, 0, 0}, {0, 1, 0}}; // of the two parameters in space
    uint32_t flags = 0;                          // structured_
    orvel_mesh *mesh = nullptr;                  // the grid, once made; the caller's to take or to delete

    buffer<int> loop;     // vertices along the loop, entry 0 unused
    buffer<int> sides[4]; // vertices in loop order with both corners, from 0

    // The trapezoid grid.
    int side_order[4] = {0, 0, 0, 0};       // long, right, short and left side
    int row_count = 0;                      // of the long part
    buffer<double> long_steps, short_steps; // lengths of the segments of those sides, as parts of the whole
};

// Checks the loop, finds its corners and sides and chooses the grid; not an error when none fits: the usable flag is
// then clear.
[[nodiscard]] int structured_quad_patch_check_loop(structured_quad_patch &patch);

// Makes the grid of four sides with equal counts face to face, or the trapezoid grid.
[[nodiscard]] int structured_quad_patch_mesh(structured_quad_patch &patch);
[[nodiscard]] int structured_quad_patch_mesh_two(structured_quad_patch &patch);

// The grid of a regular polygon in three steps, to be called one after the other: its layout, its points and its
// quadrangles. A block of columns x rows cells stands in the middle, with rings around it that have the given thickness
// along the diagonals. The factor is that of the block's cells to the polygon's sides: the largest allowed goes in, the
// one chosen comes out.
[[nodiscard]] int structured_quad_patch_balance_sides(structured_quad_patch &patch, int &columns, int &rows, int &rings,
                                                      double &thickness, double &factor);
[[nodiscard]] int structured_quad_patch_mesh_balanced(structured_quad_patch &patch, int columns, int rows, int rings,
                                                      double thickness, double factor);
[[nodiscard]] int structured_quad_patch_write_balanced(structured_quad_patch &patch, int columns, int rows, int rings);

// Where the lines p0-p1 and q0-q1 meet; -1 when they are parallel.
[[nodiscard]] int line_intersection_2d(const vec2 &p0, const vec2 &p1, const vec2 &q0, const vec2 &q1, vec2 &point);
