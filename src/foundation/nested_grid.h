// A bucket grid of boxes in space whose crowded cells are replaced by child grids, down to three levels below the root.
// It stays small and quick where the boxes differ widely in size and crowd in places: a box that would lie in very many
// cells of a grid stands in a list of that grid instead.
#pragma once

#include "foundation/memory.h"
#include "foundation/vec.h"

constexpr int nested_grid_max_depth = 3;                // of the sub-grids; the root has depth 0
constexpr int nested_grid_root_cells = 125000;          // about so many
constexpr int nested_grid_child_cells = 64;             // at most
constexpr int nested_grid_root_places = 4000000;        // of all items together in the cells of the root, about
constexpr int nested_grid_child_places = 8;             // of one item in the cells of another grid
constexpr int nested_grid_split_threshold = 11;         // a cell with more items is worth a split
constexpr uint32_t nested_grid_max_record = 0x3FFFFFFF; // a cell's head above it refers to a child grid

struct nested_grid_cell {
    int count = 0; // items
    int first = 0; // link
};

struct nested_grid_link {
    int item = 0;
    int next = 0; // link of the same cell, 0 at the end
};

struct nested_grid_subgrid {
    vec3 origin;
    vec3 inverse_size;             // of a cell
    uint32_t cells[3] = {0, 0, 0}; // along each axis
    uint32_t split_countdown = 0;  // splits are refused until it is 0
    int first_head = 0;            // place of its cells in nested_grid::heads
    uint32_t cell_count = 0;
    int most_places = nested_grid_child_places; // of one item in its cells
    int wide_items = 0;                         // link to those that would have more
};

// Where a split reads the boxes of the items that it moves: the same as were given when they were inserted.
struct nested_grid_items {
    const void *owner = nullptr;
    void (*box)(const void *owner, int item, vec3 &low, vec3 &high) = nullptr;
};

struct nested_grid {
    buffer<nested_grid_subgrid> subgrids; // the root is 0
    buffer<uint32_t> heads;               // of all cells: 0 empty, a cell record, or a child grid
    buffer<nested_grid_cell> records;     // from 1
    buffer<nested_grid_link> links;       // from 1
    nested_grid_items items;

    int item(int link) const { return links[link].item; }
};

// A grid over a box for about n items; null when memory ran out.
[[nodiscard]] owned<nested_grid> nested_grid_new(const vec3 &low, const vec3 &high, int n,
                                                 const nested_grid_items &items);

// -1, not -5, when memory ran out: callers turn it into -5.
[[nodiscard]] int nested_grid_insert_box(nested_grid &grid, int item, const vec3 &low, const vec3 &high);

// A visit of the items registered in the cells that a box meets, and of the wide ones of their grids; an item comes
// once for every such cell.
struct nested_grid_frame {
    int subgrid = 0;
    uint32_t first[3] = {0, 0, 0}, last[3] = {0, 0, 0}; // cells
    uint32_t cell[3] = {0, 0, 0};                       // current one
    int link = 0;                                       // current one, 0 before the first of a list
    bool started = false;                               // on the wide items
    bool in_cells = false;                              // past them
};

struct nested_grid_box_iter {
    const nested_grid *grid = nullptr;
    vec3 low, high;
    int depth = 0; // frames in use
    nested_grid_frame frames[nested_grid_max_depth + 1];

    int item() const { return grid->item(frames[depth - 1].link); }
};

void nested_grid_box_iter_begin(nested_grid_box_iter &it, const nested_grid &grid, const vec3 &low, const vec3 &high);
int nested_grid_box_iter_next(nested_grid_box_iter &it); // the next link, 0 at the end
