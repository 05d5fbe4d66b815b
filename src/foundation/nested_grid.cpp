// A cell holds a record with a list of items, until it is crowded: then a child grid takes its place, when that
// separates the items. Where they all overlap a split would only copy them, and is not tried again for a while.
#include "foundation/nested_grid.h"

#include "foundation/status.h"

#include <cmath>

constexpr uint32_t child_reference = 0x7FFFFFFF; // less the index of the child
constexpr double crowded_ratio = 0.5; // a split is given up when an item would lie in so many of the child's cells
constexpr uint32_t least_countdown = 71;

static bool is_child(uint32_t head)
{
    return head > nested_grid_max_record;
}

static int child_of(uint32_t head)
{
    return static_cast<int>(child_reference - head);
}

// ---- Cells ----

namespace
{

struct cell_range {
    uint32_t first[3], last[3];

    double count() const
    {
        double all = 1;
        for (int axis = 0; axis < 3; axis++)
            all *= last[axis] - first[axis] + 1.0;
        return all;
    }
};

} // namespace

static void nested_grid_cell_of_point(const nested_grid_subgrid &subgrid, const vec3 &point, uint32_t *cell)
{
    for (int axis = 0; axis < 3; axis++) {
        const double i = (point[axis] - subgrid.origin[axis]) * subgrid.inverse_size[axis];
        cell[axis] = !(i > 0) ? 0 : i < subgrid.cells[axis] ? static_cast<uint32_t>(i) : subgrid.cells[axis] - 1;
    }
}

static cell_range range_of(const nested_grid_subgrid &subgrid, const vec3 &low, const vec3 &high)
{
    cell_range range;
    nested_grid_cell_of_point(subgrid, low, range.first);
    nested_grid_cell_of_point(subgrid, high, range.last);
    for (int axis = 0; axis < 3; axis++)
        if (range.first[axis] > range.last[axis])
            std::swap(range.first[axis], range.last[axis]);
    return range;
}

static int head_place(const nested_grid_subgrid &subgrid, const uint32_t *cell)
{
    return subgrid.first_head + static_cast<int>((cell[0] * subgrid.cells[1] + cell[1]) * subgrid.cells[2] + cell[2]);
}

// Moves on to the next cell of a range, the last axis first; false at the end.
static bool next_cell(const uint32_t *first, const uint32_t *last, uint32_t *cell)
{
    for (int axis = 3; axis-- > 0;) {
        if (cell[axis] < last[axis]) {
            cell[axis]++;
            return true;
        }
        cell[axis] = first[axis];
    }
    return false;
}

// ---- Sub-grids ----

// Cuts a box into at most `target` cells, near cubes, where the box has an extent.
static void nested_grid_subgrid_init(nested_grid_subgrid &subgrid, const vec3 &low, const vec3 &high, int target)
{
    const vec3 extent = high - low;
    const double least = 0.001 * std::max({extent.x, extent.y, extent.z});
    double volume = 1;
    int axes = 0;
    for (int axis = 0; axis < 3; axis++) {
        if (extent[axis] > least) {
            volume *= extent[axis];
            axes++;
        }
    }
    const double size = axes > 0 ? std::pow(volume / target, 1.0 / axes) : 1;
    const double inverse = size > 0 ? 1 / size : 1;

    double counts[3], all;
    for (int less = 0;; less++) {
        all = 1;
        for (int axis = 0; axis < 3; axis++) {
            const double count = std::ceil(extent[axis] * inverse);
            counts[axis] = count > less ? count - less : 1;
            all *= counts[axis];
        }
        if (all <= target)
            break;
    }

    subgrid.origin = low;
    subgrid.cell_count = static_cast<uint32_t>(all);
    for (int axis = 0; axis < 3; axis++) {
        subgrid.cells[axis] = static_cast<uint32_t>(counts[axis]);
        subgrid.inverse_size[axis] = extent[axis] > 0 ? counts[axis] / extent[axis] : 1;
    }
}

static int nested_grid_add_subgrid(nested_grid &grid, const vec3 &low, const vec3 &high, int target)
{
    nested_grid_subgrid made;
    nested_grid_subgrid_init(made, low, high, target);
    made.first_head = grid.heads.count;
    TRY(grid.subgrids.reserve(grid.subgrids.count + 1));
    TRY(grid.heads.resize(grid.heads.count + static_cast<int>(made.cell_count)));
    return grid.subgrids.append(made);
}

static bool is_wide(const nested_grid_subgrid &subgrid, const cell_range &range)
{
    return range.count() > subgrid.most_places;
}

static void remove_last_subgrid(nested_grid &grid)
{
    grid.heads.count = grid.subgrids.back().first_head;
    grid.subgrids.count--;
}

owned<nested_grid> nested_grid_new(const vec3 &low, const vec3 &high, int n, const nested_grid_items &items)
{
    owned<nested_grid> grid = owned<nested_grid>::make();
    if (!grid)
        return grid;
    grid->items = items;
    n = std::clamp(n, 0, INT32_MAX - 1);
    if (grid->records.reserve(n / nested_grid_split_threshold + 1) != status_ok ||
        grid->records.resize(1) != status_ok || grid->links.reserve(n + 1) != status_ok ||
        grid->links.resize(1) != status_ok ||
        nested_grid_add_subgrid(*grid, low, high, nested_grid_root_cells) != status_ok)
        return nullptr;
    grid->subgrids[0].most_places = std::max(nested_grid_root_places / std::max(n, 1), nested_grid_child_places);
    return grid;
}

// ---- Splits ----

static cell_range item_range(const nested_grid &grid, const nested_grid_subgrid &subgrid, int item)
{
    vec3 low, high;
    grid.items.box(grid.items.owner, item, low, high);
    return range_of(subgrid, low, high);
}

// Deals the items of a crowded cell out to the cells of its child grid. The record and the links that become free serve
// there first; there is room for the others.
static void move_items(nested_grid &grid, int record, nested_grid_subgrid &child)
{
    int spare_record = record;
    int link = grid.records[record].first;
    grid.records[record] = {};
    while (link) {
        const auto [item, following] = grid.links[link];
        const cell_range range = item_range(grid, child, item);
        int spare_link = link;
        if (is_wide(child, range)) {
            grid.links[link].next = child.wide_items;
            child.wide_items = link;
            link = following;
            continue;
        }
        uint32_t at[3] = {range.first[0], range.first[1], range.first[2]};
        do {
            uint32_t &head = grid.heads[head_place(child, at)];
            if (head == 0) {
                if (spare_record == 0) {
                    spare_record = grid.records.count++;
                    grid.records[spare_record] = {};
                }
                head = static_cast<uint32_t>(std::exchange(spare_record, 0));
            }
            if (spare_link == 0)
                spare_link = grid.links.count++;
            nested_grid_cell &target = grid.records[static_cast<int>(head)];
            grid.links[spare_link] = {item, target.first};
            target.first = std::exchange(spare_link, 0);
            target.count++;
        } while (next_cell(range.first, range.last, at));
        link = following;
    }
}

// Replaces a crowded cell by a child grid when that separates its items. Without memory the cell stays as it is.
static void nested_grid_split_cell(nested_grid &grid, int parent_index, const uint32_t *cell)
{
    nested_grid_subgrid &parent = grid.subgrids[parent_index];
    if (parent.split_countdown > 0) {
        parent.split_countdown--;
        return;
    }
    vec3 low, high;
    for (int axis = 0; axis < 3; axis++) {
        low[axis] = parent.origin[axis] + cell[axis] / parent.inverse_size[axis];
        high[axis] = low[axis] + 1 / parent.inverse_size[axis];
    }
    const int place = head_place(parent, cell);
    if (nested_grid_add_subgrid(grid, low, high, nested_grid_child_cells) != status_ok)
        return;

    const int record = static_cast<int>(grid.heads[place]);
    const nested_grid_cell crowded = grid.records[record];
    nested_grid_subgrid &child = grid.subgrids.back();
    double placements = 0, seen = 0; // a wide item is seen from every cell
    for (int link = crowded.first; link; link = grid.links[link].next) {
        const cell_range range = item_range(grid, child, grid.links[link].item);
        placements += is_wide(child, range) ? 1 : range.count();
        seen += is_wide(child, range) ? child.cell_count : range.count();
    }
    if (seen / child.cell_count >= crowded_ratio * crowded.count) {
        remove_last_subgrid(grid);
        grid.subgrids[parent_index].split_countdown = std::max(static_cast<uint32_t>(crowded.count), least_countdown);
        return;
    }
    // Room for the whole move, so that it can't stop half way.
    if (grid.links.reserve(grid.links.count + static_cast<int>(placements)) != status_ok ||
        grid.records.reserve(grid.records.count + static_cast<int>(child.cell_count)) != status_ok) {
        remove_last_subgrid(grid);
        return;
    }
    move_items(grid, record, child);
    grid.heads[place] = child_reference - static_cast<uint32_t>(grid.subgrids.count - 1);
}

// ---- Insertion ----

static int insert(nested_grid &grid, int index, int item, const vec3 &low, const vec3 &high, int depth)
{
    const cell_range range = range_of(grid.subgrids[index], low, high);
    if (is_wide(grid.subgrids[index], range)) {
        const int link = grid.links.count;
        if (grid.links.append({item, grid.subgrids[index].wide_items}) != status_ok)
            return status_error;
        grid.subgrids[index].wide_items = link;
        return status_ok;
    }
    uint32_t cell[3] = {range.first[0], range.first[1], range.first[2]};
    do {
        uint32_t &head = grid.heads[head_place(grid.subgrids[index], cell)];
        if (is_child(head)) {
            TRY(insert(grid, child_of(head), item, low, high, depth + 1));
            continue;
        }
        if (grid.links.reserve(grid.links.count + 1) != status_ok)
            return status_error;
        if (head == 0) {
            if (grid.records.append({}) != status_ok)
                return status_error;
            head = static_cast<uint32_t>(grid.records.count - 1);
        }
        nested_grid_cell &record = grid.records[static_cast<int>(head)];
        const int link = grid.links.count++;
        grid.links[link] = {item, record.first};
        record.first = link;
        record.count++;
        if (depth < nested_grid_max_depth && record.count > nested_grid_split_threshold)
            nested_grid_split_cell(grid, index, cell);
    } while (next_cell(range.first, range.last, cell));
    return status_ok;
}

int nested_grid_insert_box(nested_grid &grid, int item, const vec3 &low, const vec3 &high)
{
    return insert(grid, 0, item, low, high, 0);
}

// ---- Visits ----

static void push_frame(nested_grid_box_iter &it, int subgrid)
{
    const cell_range range = range_of(it.grid->subgrids[subgrid], it.low, it.high);
    nested_grid_frame &frame = it.frames[it.depth++];
    frame = {};
    frame.subgrid = subgrid;
    for (int axis = 0; axis < 3; axis++) {
        frame.first[axis] = frame.cell[axis] = range.first[axis];
        frame.last[axis] = range.last[axis];
    }
}

void nested_grid_box_iter_begin(nested_grid_box_iter &it, const nested_grid &grid, const vec3 &low, const vec3 &high)
{
    it.grid = &grid;
    it.low = low;
    it.high = high;
    it.depth = 0;
    push_frame(it, 0);
}

int nested_grid_box_iter_next(nested_grid_box_iter &it)
{
    const nested_grid &grid = *it.grid;
    while (it.depth > 0) {
        nested_grid_frame &frame = it.frames[it.depth - 1];
        const nested_grid_subgrid &subgrid = grid.subgrids[frame.subgrid];
        if (frame.link != 0 && (frame.link = grid.links[frame.link].next) != 0)
            return frame.link;
        if (!frame.started) {
            frame.started = true;
            frame.link = subgrid.wide_items;
            if (frame.link != 0)
                return frame.link;
        }
        if (frame.in_cells && !next_cell(frame.first, frame.last, frame.cell)) {
            it.depth--; // its parent moves past the cell that led here
            continue;
        }
        frame.in_cells = true;
        const uint32_t head = grid.heads[head_place(subgrid, frame.cell)];
        if (is_child(head))
            push_frame(it, child_of(head));
        else if (head != 0)
            return frame.link = grid.records[static_cast<int>(head)].first;
    }
    return 0;
}
