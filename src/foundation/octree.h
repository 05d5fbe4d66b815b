// Which vertex, edge, triangle, quadrangle or tetrahedron of a mesh lies nearest to a point?
//
// An octree over the entities of a mesh that the caller keeps: its arrays are read in place and must stay as they are.
// A search starts from the cell of a uniform grid laid over the upper levels, so that it costs little wherever the
// point lies, and grows from there.
#pragma once

#include "foundation/memory.h"
#include "foundation/vec.h"

enum octree_kind { octree_vertex = 1, octree_edge, octree_triangle, octree_quadrangle, octree_tetrahedron };
constexpr int octree_kinds = 5;
constexpr int octree_max_threads = 256;

// The entities of one kind. A record begins with the three coordinates of a vertex, or with the numbers (int) of the
// corners of anything else.
struct octree_array {
    int count = 0;
    const void *first = nullptr;
    size_t stride = 0; // bytes from one record to the next
};

struct octree_mesh {
    octree_array vertices, edges, triangles, quadrangles, tetrahedra;
    int base = 1; // number of the first entity of every kind, 0 or 1
};

struct octree_octant {
    int children = 0;                  // the first of eight in a row, 0 in a leaf
    int items[octree_kinds + 1] = {0}; // of a leaf: those of a kind k stand from items[k - 1] to items[k]
    int patch = 0;                     // around its triangles and quadrangles; 0 for none or for too many
};

// A flat cylinder around the triangles and quadrangles of an octant. Seen from far away the boxes of many octants are
// as near as the nearest triangle, but few of these cylinders.
struct octree_patch {
    vec3 centre, axis; // a unit vector
    double radius = 0, half_height = 0;
};

// A cell of the grid: the octant in which to look for what lies in it.
struct octree_cell {
    vec3 low, high;
    int octant = 0;
};

// Holds a triangle or a quadrangle: most of them are dismissed by it. With a normal it is only a disc, the ball's cut
// with the triangle's plane.
struct octree_ball {
    float centre[3] = {0, 0, 0}; // from the low corner of the root
    float radius = 0;
    float normal[3] = {0, 0, 0}; // unit, or 0
};

// What one thread needs for its searches.
struct octree_query_state {
    uint32_t stamp = 0;           // of the current search
    buffer<uint32_t> cell_stamps; // of the last search that reached a cell
    buffer<int> queue;            // of cells
    buffer<uint32_t> face_stamps; // of the last search that met a triangle or a quadrangle
    int last_triangle = -1;       // found by a search without filter
};

struct octree {
    octree_array entities[octree_kinds + 1]; // by octree_kind
    int base = 1;
    vec3 low;             // of the root, a cube
    double cell_size = 0; // of the grid
    int cells_a_side = 1;
    buffer<octree_cell> cells;     // the last axis runs fastest
    buffer<octree_octant> octants; // the root is 0
    buffer<int> items;             // numbers of entities
    buffer<octree_ball> balls;     // around every triangle, then around every quadrangle
    buffer<octree_patch> patches;  // from 1
    records<octree_query_state> threads;
};

// Is this entity to be considered?
using octree_filter = int (*)(void *data, int number);

// May anything in this octant be accepted? Asked before its entities are.
using octree_octant_filter = int (*)(void *data, int octant);

// An octree for searches from `threads` threads, 1 to 256. Null without vertices or when memory ran out.
[[nodiscard]] owned<octree> octree_new(const octree_mesh &mesh, int threads);

// The number of the entity nearest to a point, among those that the filter accepts when there is one and, for a
// positive `max_distance`, among those that are closer. 0 when there is none; `distance` is then `max_distance`, or
// huge without it. Each of `thread`, from 0, may have one search at a time.
//
// A triangle without area is never found. A tetrahedron counts as far away as its nearest corner, unless it holds the
// point.
int octree_get_nearest(octree &tree, octree_kind kind, const vec3 &point, double &distance, double max_distance,
                       octree_filter filter, void *data, int thread, octree_octant_filter octant_filter = nullptr);

// Frees an octree and answers the number of bytes that it held beside its own record.
uint64_t octree_free(owned<octree> tree);
