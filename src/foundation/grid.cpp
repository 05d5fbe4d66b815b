// Both grids are one template over their points. There are about as many cells as items, as near to squares or cubes as
// the box allows.
#include "foundation/grid.h"

#include "foundation/status.h"

#include <algorithm>
#include <limits>

constexpr double cells_an_item = 1.3;   // at most, before the counts are rounded
constexpr double shrinking = 0.75;      // of the counts, until that holds
constexpr double flattest_cell = 0.001; // width of the only row of cells, in parts of their length

// 1 for what isn't a number too: boxes without extent divide 0 by 0.
static double at_least_1(double x)
{
    return x > 1 ? x : 1;
}

// ---- What both grids share ----

// Shrinks the counts until the cells are about as many as the items, and makes the cells.
template <class point> static int make_cells(bucket_grid<point> &grid, double *counts, int n)
{
    const auto product = [counts] {
        double all = 1;
        for (int axis = 0; axis < bucket_grid<point>::dimension; axis++)
            all *= counts[axis];
        return all;
    };
    while (product() > cells_an_item * n) {
        for (int axis = 0; axis < grid.dimension; axis++)
            counts[axis] = std::min<double>(n, at_least_1(shrinking * counts[axis]));
    }
    double all = 1;
    for (int axis = 0; axis < grid.dimension; axis++) {
        grid.cells[axis] = static_cast<int>(counts[axis]);
        all *= grid.cells[axis];
    }
    return all > INT32_MAX ? status_no_memory : grid.heads.resize(static_cast<int>(all));
}

template <class point> static int reserve(bucket_grid<point> &grid, int capacity)
{
    if (capacity <= 0) {
        grid.heads.fill(0);
        grid.entries.release();
        return status_ok;
    }
    if (capacity == INT32_MAX)
        return status_no_memory;
    TRY(grid.entries.reserve(capacity + 1));
    return grid.entries.empty() ? grid.entries.resize(1) : status_ok;
}

template <class point> static int insert_cell(bucket_grid<point> &grid, int cell, int item)
{
    if (grid.entries.empty())
        TRY(grid.entries.resize(1));
    TRY(grid.entries.append({item, grid.heads[cell]}));
    grid.heads[cell] = grid.entries.count - 1;
    return status_ok;
}

template <class point>
static void begin(grid_box_iter<point> &it, const bucket_grid<point> &grid, const point &low, const point &high)
{
    it.grid = &grid;
    it.entry = 0;
    for (int axis = 0; axis < grid.dimension; axis++) {
        it.first[axis] = it.cell[axis] = grid.index(axis, low[axis]);
        it.last[axis] = grid.index(axis, high[axis]);
    }
}

// Moves on to the next cell of the range, the last axis first; false at the end.
template <class point> static bool next_cell(grid_box_iter<point> &it)
{
    for (int axis = it.dimension; axis-- > 0;) {
        if (it.cell[axis] < it.last[axis]) {
            it.cell[axis]++;
            return true;
        }
        it.cell[axis] = it.first[axis];
    }
    return false;
}

template <class point> static int next(grid_box_iter<point> &it)
{
    it.entry = it.grid->next_in_cell(it.grid->cell_number(it.cell), it.entry);
    while (it.entry == 0) {
        if (!next_cell(it))
            return 0;
        it.entry = it.grid->heads[it.grid->cell_number(it.cell)];
    }
    return it.entry;
}

template <class point> static int insert_box(bucket_grid<point> &grid, const point &low, const point &high, int item)
{
    grid_box_iter<point> it;
    begin(it, grid, low, high);
    for (int axis = 0; axis < grid.dimension; axis++) {
        if (it.first[axis] > it.last[axis])
            return status_ok;
    }
    do {
        TRY(insert_cell(grid, grid.cell_number(it.cell), item));
    } while (next_cell(it));
    return status_ok;
}

// ---- In the plane ----

owned<grid2d> grid2d_new(const vec2 &low, const vec2 &high, int n, int capacity, double value)
{
    owned<grid2d> grid = n > 0 ? owned<grid2d>::make() : nullptr;
    if (!grid)
        return grid;
    grid->origin = low;
    grid->value = value;
    const vec2 extent = high - low;
    const double size = std::sqrt(std::abs(extent.x * extent.y / n));
    double counts[2] = {at_least_1(extent.x / size), at_least_1(extent.y / size)};
    if (make_cells(*grid, counts, n) != status_ok || reserve(*grid, std::max(capacity, 2)) != status_ok)
        return nullptr;
    vec2 &cell = grid->cell_size;
    cell = {extent.x / grid->cells[0], extent.y / grid->cells[1]};
    if (grid->cells[0] == 1)
        cell.x = std::max(cell.x, flattest_cell * cell.y);
    if (grid->cells[1] == 1)
        cell.y = std::max(cell.y, flattest_cell * cell.x);
    return grid;
}

int grid2d_reserve(grid2d &grid, int capacity)
{
    return reserve(grid, capacity);
}

int grid2d_insert_box(grid2d &grid, const vec2 &low, const vec2 &high, int item)
{
    return insert_box(grid, low, high, item);
}

void grid2d_box_iter_begin(grid2d_box_iter &it, const grid2d &grid, const vec2 &low, const vec2 &high)
{
    begin(it, grid, low, high);
}

int grid2d_box_iter_next(grid2d_box_iter &it)
{
    return next(it);
}

// ---- Along a segment ----

void grid2d_segment_iter_begin(grid2d_segment_iter &it, const grid2d &grid, const vec2 &start, const vec2 &end)
{
    it = {};
    it.grid = &grid;
    it.start = it.at = start;
    it.end = end;
    it.length2 = length2(end - start);
    for (int axis = 0; axis < 2; axis++)
        it.cell[axis] = grid.index(axis, start[axis]);
    const double u = 0.8 * grid.cell_size.x, v = 0.8 * grid.cell_size.y;
    const double longest = std::min(u, v) > 0 ? std::min(u, v) : u > 0 ? u : v > 0 ? v : 1;
    const double ratio = std::sqrt(it.length2) / longest;
    it.step = (end - start) / (ratio < 1 ? 2 : std::floor(ratio) + 1);
}

// Makes the cell of a point the current one, if it isn't yet.
static bool enter_cell(grid2d_segment_iter &it, const vec2 &point)
{
    const int i = it.grid->index(0, point.x), j = it.grid->index(1, point.y);
    if (i == it.previous[0] && j == it.previous[1])
        return false;
    it.cell[0] = i;
    it.cell[1] = j;
    it.entry = 0;
    return true;
}

int grid2d_segment_iter_next(grid2d_segment_iter &it)
{
    if (it.steps == 0) {
        it.steps = 1;
        return 1;
    }
    std::copy_n(it.cell, 2, it.previous);
    for (int sub_step = 0; sub_step < 3; sub_step++) {
        it.at += it.step;
        it.steps++;
        if (length2(it.at - it.start) >= it.length2)
            return enter_cell(it, it.end);
        if (enter_cell(it, it.at))
            return 1;
    }
    return 0;
}

// ---- In space ----

// For a flat box: cells of one unit, or smaller ones where that would leave too few.
static double flat_cell_size(const vec3 &extent, int n)
{
    double measure = 1;
    int axes = 0;
    for (int axis = 0; axis < 3; axis++) {
        if (extent[axis] > 0) {
            measure *= extent[axis];
            axes++;
        }
    }
    return axes > 0 ? std::min(1.0, std::pow(measure / n, 1.0 / axes)) : 1;
}

owned<grid3d> grid3d_new(const vec3 &low, const vec3 &high, int n, int capacity)
{
    owned<grid3d> grid = n > 0 ? owned<grid3d>::make() : nullptr;
    if (!grid)
        return grid;
    grid->origin = low;
    const vec3 extent = high - low;
    double size = std::cbrt(std::abs(extent.x * extent.y * extent.z / n));
    if (!(size > 0))
        size = flat_cell_size(extent, n);
    double counts[3];
    for (int axis = 0; axis < 3; axis++)
        counts[axis] = at_least_1(extent[axis] / size);
    if (make_cells(*grid, counts, n) != status_ok || reserve(*grid, std::max(capacity, 2)) != status_ok)
        return nullptr;
    for (int axis = 0; axis < 3; axis++)
        grid->cell_size[axis] = extent[axis] / grid->cells[axis];
    return grid;
}

int grid3d_reserve(grid3d &grid, int capacity)
{
    return reserve(grid, capacity);
}

int grid3d_insert_box(grid3d &grid, const vec3 &low, const vec3 &high, int item)
{
    return insert_box(grid, low, high, item);
}

int grid3d_insert_cell(grid3d &grid, int cell, int item)
{
    return insert_cell(grid, cell, item);
}

void grid3d_box_iter_begin(grid3d_box_iter &it, const grid3d &grid, const vec3 &low, const vec3 &high)
{
    begin(it, grid, low, high);
}

int grid3d_box_iter_next(grid3d_box_iter &it)
{
    return next(it);
}

// ---- Nearest item ----

struct nearest_search {
    const grid3d &grid;
    const vec3 &point;
    grid3d_distance item_distance;
    void *data;
    double bound;
    int item = -1;

    int test_cell(int cell)
    {
        for (int e = grid.heads[cell]; e; e = grid.entries[e].next) {
            double d = 0;
            if (item_distance(point, grid.item(e), d, data) != 0)
                return status_error;
            if (d < bound) {
                bound = d;
                item = grid.item(e);
            }
        }
        return status_ok;
    }

    // Distance along an axis from the point to the cells with index i. What lies outside the grid is in its border
    // cells, so these have no outer side.
    double gap(int axis, int i) const
    {
        const double low = grid.origin[axis] + i * grid.cell_size[axis];
        if (i > 0 && point[axis] < low)
            return low - point[axis];
        const double high = low + grid.cell_size[axis];
        return i + 1 < grid.cells[axis] && point[axis] > high ? point[axis] - high : 0;
    }

    // Tests the cells of a box of indices, as far as they lie in the grid and within the bound.
    int test_cells(const int *first, const int *last, bool &any)
    {
        int low[3], high[3];
        for (int axis = 0; axis < 3; axis++) {
            low[axis] = std::max(first[axis], 0);
            high[axis] = std::min(last[axis], grid.cells[axis] - 1);
        }
        int cell[3];
        for (cell[0] = low[0]; cell[0] <= high[0]; cell[0]++) {
            const double x = gap(0, cell[0]);
            for (cell[1] = low[1]; cell[1] <= high[1]; cell[1]++) {
                const double y = gap(1, cell[1]);
                for (cell[2] = low[2]; cell[2] <= high[2]; cell[2]++) {
                    const double z = gap(2, cell[2]);
                    if (x * x + y * y + z * z <= bound * bound) {
                        any = true;
                        TRY(test_cell(grid.cell_number(cell)));
                    }
                }
            }
        }
        return status_ok;
    }
};

int grid3d_find_nearest(const grid3d &grid, const vec3 &point, double max_distance, int &found, int &item,
                        double &distance, grid3d_distance item_distance, void *data)
{
    const double bound = max_distance < 0 ? std::numeric_limits<double>::infinity() : max_distance;
    nearest_search search{grid, point, item_distance, data, bound};
    found = 0;
    int centre[3];
    for (int axis = 0; axis < 3; axis++)
        centre[axis] = grid.index(axis, point[axis]);
    TRY(search.test_cell(grid.cell_number(centre)));

    // Shells of cells around the first one. The two sides of an axis leave out what those of the axes before it
    // covered.
    bool any = true;
    for (int r = 1; any; r++) {
        any = false;
        for (int axis = 0; axis < 3; axis++) {
            for (const int side : {centre[axis] - r, centre[axis] + r}) {
                if (side < 0 || side >= grid.cells[axis])
                    continue;
                int first[3], last[3];
                for (int k = 0; k < 3; k++) {
                    const int reach = k < axis ? r - 1 : r;
                    first[k] = k == axis ? side : centre[k] - reach;
                    last[k] = k == axis ? side : centre[k] + reach;
                }
                TRY(search.test_cells(first, last, any));
            }
        }
    }
    found = search.bound < bound;
    item = search.item;
    distance = search.bound;
    return status_ok;
}
