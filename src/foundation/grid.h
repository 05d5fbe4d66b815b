// Uniform bucket grids over a box of the plane or of space. An item, a number that means something to the owner, is
// registered in every cell that its box touches; queries enumerate the candidates of some cells, and the owner tests
// them. What lies outside the grid counts for its border cells.
//
// An item comes once for every cell in which it is met. Within a cell the newest comes first.
#pragma once

#include "foundation/memory.h"
#include "foundation/vec.h"

template <class point> struct bucket_grid {
    static constexpr int dimension = sizeof(point) / sizeof(double);

    struct entry { // one item in one cell
        int item;
        int next; // registered before it in the same cell
    };

    int cells[dimension] = {}; // along each axis
    point cell_size;
    point origin;
    buffer<int> heads;     // the newest entry of every cell; the last axis runs fastest
    buffer<entry> entries; // entry 0 stands for "none"
    double value = 0;      // kept for the owner, a tolerance for example

    int item(int id) const { return entries[id].item; }

    // The next entry of a cell after `id`, its first when that is 0; 0 at the end.
    int next_in_cell(int cell, int id) const { return id ? entries[id].next : heads[cell]; }

    // The index along an axis of the cell that holds a coordinate.
    int index(int axis, double x) const
    {
        const double i = (x - origin[axis]) / cell_size[axis];
        // A cell without size gives infinities and NaN: the first cell it is.
        return !(i > 0) || !(cell_size[axis] > 0) ? 0 : i < cells[axis] ? static_cast<int>(i) : cells[axis] - 1;
    }

    int cell_number(const int *indices) const
    {
        int number = indices[0];
        for (int axis = 1; axis < dimension; axis++)
            number = number * cells[axis] + indices[axis];
        return number;
    }
};

using grid2d = bucket_grid<vec2>;
using grid3d = bucket_grid<vec3>;

// A visit of the entries in a range of cells. Use it as
//     grid3d_box_iter it;
//     grid3d_box_iter_begin(it, grid, low, high);
//     while (grid3d_box_iter_next(it)) ... it.item() ...
template <class point> struct grid_box_iter {
    static constexpr int dimension = bucket_grid<point>::dimension;

    const bucket_grid<point> *grid = nullptr;
    int first[dimension] = {}, last[dimension] = {}; // cells
    int cell[dimension] = {};                        // current one
    int entry = 0;                                   // 0 before the first of the current cell

    int item() const { return grid->item(entry); }
};

using grid2d_box_iter = grid_box_iter<vec2>;
using grid3d_box_iter = grid_box_iter<vec3>;

// ---- In the plane ----

// A grid for about n items over a box; room for `capacity` entries, which grows. Null for n < 1 or when memory ran out.
[[nodiscard]] owned<grid2d> grid2d_new(const vec2 &low, const vec2 &high, int n, int capacity, double value);
[[nodiscard]] int grid2d_reserve(grid2d &grid, int capacity);
[[nodiscard]] int grid2d_insert_box(grid2d &grid, const vec2 &low, const vec2 &high, int item);

void grid2d_box_iter_begin(grid2d_box_iter &it, const grid2d &grid, const vec2 &low, const vec2 &high);
int grid2d_box_iter_next(grid2d_box_iter &it); // the next entry, 0 at the end

// A walk through the cells along a segment.
struct grid2d_segment_iter {
    const grid2d *grid = nullptr;
    vec2 start, end;
    double length2 = 0;
    vec2 at, step;
    int steps = 0;
    int previous[2] = {0, 0};
    int cell[2] = {0, 0}; // current one
    int entry = 0;        // in the current cell

    int cell_number() const { return grid->cell_number(cell); }
    int item() const { return grid->item(entry); }
};

// The walk gives the cell of the start first and that of the end last. It steps by less than a cell, so a cell that the
// segment only clips near a corner may be missed. Along the long side of elongated cells it ends early: after three
// steps in one cell.
void grid2d_segment_iter_begin(grid2d_segment_iter &it, const grid2d &grid, const vec2 &start, const vec2 &end);
int grid2d_segment_iter_next(grid2d_segment_iter &it); // 1 with a new current cell, 0 at the end

// The next entry of the current cell, 0 at its end.
inline int grid2d_segment_iter_next_entry(grid2d_segment_iter &it)
{
    return it.entry = it.grid->next_in_cell(it.cell_number(), it.entry);
}

// ---- In space ----

[[nodiscard]] owned<grid3d> grid3d_new(const vec3 &low, const vec3 &high, int n, int capacity);
[[nodiscard]] int grid3d_reserve(grid3d &grid, int capacity);
[[nodiscard]] int grid3d_insert_box(grid3d &grid, const vec3 &low, const vec3 &high, int item);
[[nodiscard]] int grid3d_insert_cell(grid3d &grid, int cell, int item);

void grid3d_box_iter_begin(grid3d_box_iter &it, const grid3d &grid, const vec3 &low, const vec3 &high);
int grid3d_box_iter_next(grid3d_box_iter &it); // the next entry, 0 at the end

// Writes the distance from a point to an item; a non-zero result stops the search.
using grid3d_distance = int (*)(const vec3 &point, int item, double &distance, void *data);

// The item nearest to a point among those closer than `max_distance`, which is no limit when negative or infinite. When
// there is none, `found` is 0, the item -1 and the distance the limit. Answers -1 when the distance function fails.
[[nodiscard]] int grid3d_find_nearest(const grid3d &grid, const vec3 &point, double max_distance, int &found, int &item,
                                      double &distance, grid3d_distance item_distance, void *data);
