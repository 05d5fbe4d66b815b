// The element grid is a bucket grid, uniform unless triangles crowd. Beside it stands the box of every triangle in
// units of its cells: most candidates fall out there, without a look at the mesh. Of the cells that two boxes share, a
// walk reports an item in the lowest one alone, so that each comes once without any mark.

#include "postprocess/element_grid.h"

#include "foundation/surface_inverse.h"
#include "postprocess/surface/face_grid.h"
#include "postprocess/surface/normals.h"
#include "run/smesh_parallel.h"
#include "run/smesh_shape.h"

constexpr double box_margin = 1.2e-7;   // what a float may lose of a double, in parts of it
constexpr double box_tolerance = 1e-10; // of the diagonal of the mesh: boxes so near may touch
constexpr int least_cells = 11;
constexpr int cells_of_solid = 3;    // an element, unless the mesh lies in a plane
constexpr int cells_of_triangle = 2; // along an axis, on average
constexpr double retry_factor = 0.1;
constexpr smesh_grid_box nowhere = {{1, 1, 1}, {0, 0, 0}};

// ---- Boxes ----

static inline void widen(vec3 &min, vec3 &max, const vec3 &point)
{
    for (int axis = 0; axis < 3; axis++) {
        min[axis] = std::min(min[axis], point[axis]);
        max[axis] = std::max(max[axis], point[axis]);
    }
}

void smesh_element_bbox(const smesh &mesh, const smesh_element &element, vec3 &min, vec3 &max)
{
    min = max = mesh.vertex(element.corners[0]).xyz;
    for (int k = 1; k < element.corner_count; k++)
        widen(min, max, mesh.vertex(element.corners[k]).xyz);
}

void smesh_edge_bbox(const smesh &mesh, const smesh_edge &edge, vec3 &min, vec3 &max)
{
    min = max = mesh.vertex(edge.vertices[0]).xyz;
    widen(min, max, mesh.vertex(edge.vertices[1]).xyz);
}

static smesh_grid_box in_cells(const smesh &mesh, const vec3 &min, const vec3 &max)
{
    const smesh_grid &grid = *mesh.element_grid;
    const double tolerance = box_tolerance * mesh.diagonal;
    smesh_grid_box box;
    for (int axis = 0; axis < 3; axis++) {
        const double low = grid.place(axis, min[axis] - tolerance);
        const double high = grid.place(axis, max[axis] + tolerance);
        box.min[axis] = static_cast<float>(low - box_margin * (std::abs(low) + 1));
        box.max[axis] = static_cast<float>(high + box_margin * (std::abs(high) + 1));
    }
    return box;
}

static smesh_grid_box element_box(const smesh &mesh, const smesh_element &element)
{
    vec3 min, max;
    smesh_element_bbox(mesh, element, min, max);
    return in_cells(mesh, min, max);
}

static smesh_grid_box edge_box(const smesh &mesh, const smesh_edge &edge)
{
    vec3 min, max;
    smesh_edge_bbox(mesh, edge, min, max);
    return in_cells(mesh, min, max);
}

static bool touch(const smesh_grid_box &a, const smesh_grid_box &b)
{
    return a.min[0] <= b.max[0] && b.min[0] <= a.max[0] && a.min[1] <= b.max[1] && b.min[1] <= a.max[1] &&
           a.min[2] <= b.max[2] && b.min[2] <= a.max[2];
}

// The index of the cell that holds a coordinate; what lies outside counts for the border cells.
static int cell_index(const grid3d &cells, int axis, float x)
{
    return !(x > 0) ? 0 : x < static_cast<float>(cells.cells[axis]) ? static_cast<int>(x) : cells.cells[axis] - 1;
}

// ---- Registration ----

static bool is_registered(const grid3d &cells, int cell, int item)
{
    for (int entry = cells.heads[cell]; entry; entry = cells.next_in_cell(cell, entry))
        if (cells.item(entry) == item)
            return true;
    return false;
}

namespace
{

struct cell_range {
    int first[3], last[3];

    cell_range(const grid3d &cells, const smesh_grid_box &box)
    {
        for (int axis = 0; axis < 3; axis++) {
            first[axis] = cell_index(cells, axis, box.min[axis]);
            last[axis] = cell_index(cells, axis, box.max[axis]);
        }
    }
    template <class function> void for_each(const grid3d &cells, const function &visit) const
    {
        for (int x = first[0]; x <= last[0]; x++)
            for (int y = first[1]; y <= last[1]; y++) {
                const int row[3] = {x, y, 0}, start = cells.cell_number(row);
                for (int z = first[2]; z <= last[2]; z++)
                    visit(start + z);
            }
    }
    bool has(const grid3d &cells, int cell) const
    {
        for (int axis = 3; axis-- > 0; cell /= cells.cells[axis])
            if (const int index = cell % cells.cells[axis]; index < first[axis] || index > last[axis])
                return false;
        return true;
    }
};

} // namespace

// Registers an item in all cells of a box where it is not yet. Those of its box before have it.
static int insert(grid3d &cells, const smesh_grid_box &box, int item, const smesh_grid_box &before = nowhere)
{
    int status = status_ok;
    const cell_range known(cells, before);
    const bool is_known = before.min[0] <= before.max[0];
    cell_range(cells, box).for_each(cells, [&](int cell) {
        if (status == status_ok && !(is_known && known.has(cells, cell)) && !is_registered(cells, cell, item))
            status = grid3d_insert_cell(cells, cell, item);
    });
    return status;
}

static bool is_free_wire_edge(const smesh &mesh, const smesh_edge &edge)
{
    return is_live(edge) && edge.supports.count == 1 && mesh.support(edge, 0).kind == smesh_edge_on_wire;
}

// Gives every cell room for its entries side by side, where a walk finds them soonest: the heads, which hold how many
// there are, become the ends of these rooms.
static int lay_out_cells(smesh_grid &grid)
{
    grid3d &cells = *grid.cells;
    int64_t end = 1; // the first entry stands for none
    double squares = 0;
    for (int &head : cells.heads) {
        squares += static_cast<double>(head) * head;
        end += head;
        if (end > INT32_MAX)
            return status_no_memory;
        head = static_cast<int>(end);
    }
    grid.crowd = squares / static_cast<double>(end);
    return cells.entries.resize_for_overwrite(static_cast<int>(end));
}

// Ends the lists of all cells, which have been filled from behind.
static void close_cells(grid3d &cells)
{
    int end = cells.entries.count;
    for (int cell = cells.heads.count; cell-- > 0;) {
        int &head = cells.heads[cell];
        const int first = head;
        if (first < end)
            cells.entries[end - 1].next = 0;
        else
            head = 0;
        end = first;
    }
}

// Shows every triangle that has a box with the head of each of its cells; a cell sees them in the order of their
// numbers. Threads take slabs of the grid, which have no cell in common.
template <class function> static void visit_cells_of_triangles(const smesh &mesh, const function &visit)
{
    constexpr int a_thread = 5000; // triangles; fewer are not worth one
    const smesh_grid &grid = *mesh.element_grid;
    grid3d &cells = *grid.cells;
    const auto axis = std::max_element(cells.cells, cells.cells + 3) - cells.cells;
    const int layers = cells.cells[axis];
    const int slabs = std::clamp(std::min(mesh.threads, mesh.elements.count / a_thread), 1, layers);
    run_in_parallel(slabs, slabs, [&](int slab) {
        const int begin = static_cast<int>(int64_t{layers} * slab / slabs);
        const int end = static_cast<int>(int64_t{layers} * (slab + 1) / slabs);
        const float low = begin == 0 ? -INFINITY : static_cast<float>(begin);
        const float high = end == layers ? INFINITY : static_cast<float>(end);
        for (int i = 1; i <= mesh.elements.count; i++)
            if (const smesh_grid_box &box = grid.boxes[i];
                box.min[0] <= box.max[0] && box.max[axis] >= low && box.min[axis] < high) {
                cell_range range(cells, box);
                range.first[axis] = std::max(range.first[axis], begin);
                range.last[axis] = std::min(range.last[axis], end - 1);
                range.for_each(cells, [&](int cell) { visit(i, cells.heads[cell]); });
            }
    });
}

int smesh_grid_insert_triangles(smesh &mesh)
{
    smesh_grid &grid = *mesh.element_grid;
    grid3d &cells = *grid.cells;
    TRY(grid.boxes.reserve_exact(mesh.elements.count + 1));
    TRY(grid.boxes.resize_for_overwrite(mesh.elements.count + 1));
    grid.boxes[0] = nowhere;
    TRY(smesh_make_normals(mesh));
    smesh_in_parallel(mesh, mesh.elements.count, [&](int i) {
        smesh_element &element = mesh.elements[i];
        smesh_triangle_complete_normal(mesh, element);
        grid.boxes[i + 1] = is_live(element) ? element_box(mesh, element) : nowhere;
    });
    visit_cells_of_triangles(mesh, [](int, int &head) { head++; });
    TRY(lay_out_cells(grid));
    visit_cells_of_triangles(mesh, [&](int i, int &head) {
        head--;
        cells.entries[head] = {i, head + 1};
    });
    close_cells(cells);
    for (int i = 1; i <= mesh.edges.count; i++)
        if (is_free_wire_edge(mesh, mesh.edge(i)))
            TRY(insert(cells, edge_box(mesh, mesh.edge(i)), -i));
    grid.filled = cells.entries.count;
    return status_ok;
}

static int fill_anew(smesh &mesh)
{
    grid3d &cells = *mesh.element_grid->cells;
    cells.heads.fill(0);
    cells.entries.count = 1; // which stands for none
    return smesh_grid_insert_triangles(mesh);
}

// ---- Making a grid ----

// An axis along which the cells have no extent is measured like the longest one.
static vec3 cells_a_unit(const vec3 &cell_size)
{
    const double longest = std::max({cell_size.x, cell_size.y, cell_size.z});
    vec3 scale;
    for (int axis = 0; axis < 3; axis++) {
        const double size = cell_size[axis] > 0 ? cell_size[axis] : longest;
        scale[axis] = size > 0 ? 1 / size : 1;
    }
    return scale;
}

// So many cells that most triangles touch few of them: needles would fill any number.
static double most_cells(const smesh &mesh)
{
    double sum = 0, cells = 1;
    int count = 0;
    for (const smesh_element &element : mesh.elements) {
        vec3 min, max;
        if (!is_live(element))
            continue;
        smesh_element_bbox(mesh, element, min, max);
        sum += std::max({max.x - min.x, max.y - min.y, max.z - min.z});
        count++;
    }
    for (int axis = 0; axis < 3 && sum > 0; axis++)
        cells *= std::max(1.0, cells_of_triangle * mesh.extent[axis] * count / sum);
    return cells;
}

static owned<grid3d> make_cells(const smesh &mesh)
{
    const vec3 &extent = mesh.extent;
    const bool flat = !(std::min({extent.x, extent.y, extent.z}) > box_tolerance * mesh.diagonal);
    const double wanted =
        std::min(static_cast<double>(mesh.elements.count) * (flat ? 1 : cells_of_solid), most_cells(mesh));
    const int count = static_cast<int>(std::clamp<double>(wanted, least_cells, INT32_MAX / 2));
    owned<grid3d> cells = grid3d_new(mesh.min, mesh.max, count, 0);
    if (!cells)
        cells = grid3d_new(mesh.min, mesh.max, std::max(static_cast<int>(retry_factor * count), least_cells), 0);
    return cells;
}

// Bounds for the cells along an axis: one half of them evenly, the other so that between two lie equally many middles.
static int place_bounds(const smesh &mesh, int axis, int cells, buffer<double> &bounds)
{
    constexpr int most_samples = 100000;
    constexpr double least_width = 1e-6; // of the extent: a float tells places in a cell apart
    const int step = 1 + mesh.elements.count / most_samples, even = cells / 2;
    buffer<double> middles;
    TRY(middles.reserve(mesh.elements.count / step + 1));
    TRY(bounds.reserve_exact(cells + 1));
    for (int i = 1; i <= mesh.elements.count; i += step)
        if (is_live(mesh.element(i))) {
            vec3 min, max;
            smesh_element_bbox(mesh, mesh.element(i), min, max);
            middles.data[middles.count++] = 0.5 * (min[axis] + max[axis]);
        }
    if (middles.empty())
        return status_ok;
    std::sort(middles.begin(), middles.end());
    for (int k = 0; k <= even; k++)
        bounds.data[bounds.count++] = mesh.min[axis] + mesh.extent[axis] * k / even;
    for (int k = 1; k <= cells - even; k++)
        bounds.data[bounds.count++] = middles[static_cast<int>(int64_t{middles.count} * k / (cells - even + 1))];
    std::sort(bounds.begin(), bounds.end());
    for (int k = 1; k <= cells; k++)
        bounds[k] = std::max(bounds[k], bounds[k - 1] + least_width * mesh.extent[axis]);
    return status_ok;
}

// Where the sizes of a mesh lie far apart, a few cells of one width would hold most of its triangles, and every look at
// one of them would meet all others.
static int narrow_crowded_cells(smesh &mesh)
{
    constexpr double crowded = 200;
    smesh_grid &grid = *mesh.element_grid;
    if (grid.crowd < crowded)
        return status_ok;
    for (int axis = 0; axis < 3; axis++) {
        const int cells = grid.cells->cells[axis];
        buffer<double> &bounds = grid.bounds[axis];
        if (cells < 4 || !(mesh.extent[axis] > 0))
            continue;
        TRY(place_bounds(mesh, axis, cells, bounds));
        for (int k = 1; k < bounds.count; k++)
            grid.scale[axis] = std::max(grid.scale[axis], 1 / (bounds[k] - bounds[k - 1]));
    }
    return fill_anew(mesh);
}

int smesh_make_element_grid(smesh &mesh)
{
    if (mesh.element_grid)
        return status_ok;
    mesh.element_grid = owned<smesh_grid>::make();
    if (!mesh.element_grid)
        return status_no_memory;
    mesh.element_grid->cells = make_cells(mesh);
    if (mesh.element_grid->cells)
        mesh.element_grid->scale = cells_a_unit(mesh.element_grid->cells->cell_size);
    if (!mesh.element_grid->cells || smesh_grid_insert_triangles(mesh) != status_ok ||
        narrow_crowded_cells(mesh) != status_ok) {
        mesh.element_grid.reset();
        return status_no_memory;
    }
    return status_ok;
}

int smesh_refill_element_grid(smesh &mesh)
{
    const grid3d &cells = *mesh.element_grid->cells;
    if (cells.entries.count <= 2 * static_cast<int64_t>(mesh.element_grid->filled))
        return status_ok;
    return fill_anew(mesh);
}

int smesh_make_grid_when_wanted(smesh &mesh)
{
    constexpr unsigned wanted = smesh_option_correct_intersections | smesh_option_tiny_edge_avoid_intersections;
    if ((mesh.option_flags & wanted) != wanted || mesh.state_flags & smesh_state_quadrangles || mesh.elements.empty())
        return status_ok;
    return smesh_make_element_grid(mesh);
}

// ---- Walks ----

smesh_grid_walk::smesh_grid_walk(const smesh &mesh, const vec3 &min, const vec3 &max, int after)
    : mesh_(mesh), box_(in_cells(mesh, min, max)), after_(after)
{
    const grid3d &cells = *mesh.element_grid->cells;
    for (int axis = 0; axis < 3; axis++) {
        first_[axis] = cell_[axis] = cell_index(cells, axis, box_.min[axis]);
        last_[axis] = cell_index(cells, axis, box_.max[axis]);
    }
    entry_ = cells.heads[cells.cell_number(cell_)];
}

// Moves on to the next cell of the box, the last axis first; false at the end.
bool smesh_grid_walk::next_cell()
{
    const grid3d &cells = *mesh_.element_grid->cells;
    for (int axis = 3; axis-- > 0;) {
        if (cell_[axis] < last_[axis]) {
            cell_[axis]++;
            entry_ = cells.heads[cells.cell_number(cell_)];
            return true;
        }
        cell_[axis] = first_[axis];
    }
    return false;
}

// Whether a box touches that of the walk, and the current cell is the lowest one that both have.
bool smesh_grid_walk::is_here(const smesh_grid_box &box) const
{
    if (!touch(box, box_))
        return false;
    const grid3d &cells = *mesh_.element_grid->cells;
    for (int axis = 0; axis < 3; axis++)
        if (cell_[axis] != std::max(first_[axis], cell_index(cells, axis, box.min[axis])))
            return false;
    return true;
}

bool smesh_grid_walk::next()
{
    const smesh_grid &grid = *mesh_.element_grid;
    do {
        while (entry_) {
            const auto entry = grid.cells->entries[entry_];
            entry_ = entry.next;
            item = entry.item;
            if (item > 0) {
                if (item > after_ && is_here(grid.boxes[item]) && is_live(mesh_.element(item)))
                    return true;
            } else if (is_live(mesh_.edge(-item)) && is_here(edge_box(mesh_, mesh_.edge(-item))))
                return true;
        }
    } while (next_cell());
    item = 0;
    return false;
}

// ---- Pairs ----

void smesh_cell_pairs::enter(int cell)
{
    const grid3d &cells = *mesh_.element_grid->cells;
    at_ = other_ = cells.heads[cell];
    for (int axis = 3; axis-- > 0; cell /= cells.cells[axis]) {
        const int index = cell % cells.cells[axis];
        cell_.min[axis] = index == 0 ? -INFINITY : static_cast<float>(index);
        cell_.max[axis] = index + 1 == cells.cells[axis] ? INFINITY : static_cast<float>(index + 1);
    }
}

inline bool smesh_cell_pairs::meet(const smesh_grid_box &a, const smesh_grid_box &b) const
{
    for (int axis = 0; axis < 3; axis++) {
        const float low = std::max(a.min[axis], b.min[axis]);
        if (low > std::min(a.max[axis], b.max[axis]) || low < cell_.min[axis] || low >= cell_.max[axis])
            return false;
    }
    return true;
}

bool smesh_cell_pairs::next()
{
    const smesh_grid &grid = *mesh_.element_grid;
    const auto &entries = grid.cells->entries;
    const auto wire_meets = [&](int wire, int with) {
        return with > 0 && is_live(mesh_.edge(-wire)) && meet(edge_box(mesh_, mesh_.edge(-wire)), grid.boxes[with]);
    };
    for (; at_; at_ = other_ = entries[at_].next) {
        const int item = entries[at_].item;
        while ((other_ = entries[other_].next) != 0) {
            const int with = entries[other_].item;
            const int lower = std::min(item, with), higher = std::max(item, with);
            if (!(lower > 0 ? meet(grid.boxes[lower], grid.boxes[higher]) : wire_meets(lower, higher)))
                continue;
            triangle = lower > 0 ? lower : higher;
            other = lower > 0 ? higher : lower;
            if (is_live(mesh_.element(triangle)) && (other < 0 || is_live(mesh_.element(other))))
                return true;
        }
    }
    return false;
}

// ---- Changes ----

bool smesh_grid_is_suspect_near(const smesh &mesh, int element)
{
    const smesh_grid &grid = *mesh.element_grid;
    bool suspect = false;
    cell_range(*grid.cells, grid.boxes[element]).for_each(*grid.cells, [&](int cell) {
        suspect = suspect || grid.suspect[cell];
    });
    return suspect;
}

// Registers an item at its new place.
static int insert_changed(smesh_grid &grid, const smesh_grid_box &box, int item, const smesh_grid_box &before = nowhere)
{
    if (!grid.suspect.empty())
        cell_range(*grid.cells, box).for_each(*grid.cells, [&](int cell) { grid.suspect[cell] = 1; });
    return insert(*grid.cells, box, item, before);
}

// ---- Upkeep ----

int smesh_grid_update_element(smesh &mesh, int i)
{
    smesh_element &element = mesh.element(i);
    mesh.changes++;
    TRY(smesh_make_normals(mesh));
    smesh_triangle_update_normal(mesh, element);
    if (mesh.element_grid) {
        smesh_grid &grid = *mesh.element_grid;
        while (grid.boxes.count <= i)
            TRY(grid.boxes.append(nowhere));
        const smesh_grid_box before = grid.boxes[i];
        grid.boxes[i] = element_box(mesh, element);
        TRY(insert_changed(grid, grid.boxes[i], i, before));
    }
    const smesh_element_support &support = mesh.support(element, 0);
    return support.face && support.face->grid ? smesh_face_grid_insert(mesh, support, i) : status_ok;
}

int smesh_grid_update_edge(smesh &mesh, int i)
{
    const smesh_edge &edge = mesh.edge(i);
    mesh.changes++;
    if (!mesh.element_grid || !is_free_wire_edge(mesh, edge))
        return status_ok;
    return insert_changed(*mesh.element_grid, edge_box(mesh, edge), -i);
}

int smesh_grid_update_vertex(smesh &mesh, int vertex, bool mark)
{
    for (const int i : multimap_items(mesh.vertex_elements, vertex)) {
        const smesh_element &element = mesh.element(i);
        if (!is_live(element) || kind(element) == smesh_kind_boundary_layer || kind(element) == smesh_kind_required)
            continue;
        TRY(smesh_grid_update_element(mesh, i));
        if (mark)
            mesh.element(i).flags |= smesh_element_was_fold;
    }
    for (const int i : multimap_items(mesh.vertex_edges, vertex))
        TRY(smesh_grid_update_edge(mesh, i));
    return status_ok;
}

double smesh_vertex_ball_min_quality(const smesh &mesh, int vertex)
{
    double quality = 1;
    for (const int i : multimap_items(mesh.vertex_elements, vertex))
        if (is_live(mesh.element(i)))
            quality = std::min<double>(quality, mesh.element(i).quality);
    return quality;
}

int smesh_edge_midpoint_deviation(const smesh &mesh, const smesh_vertex_support &a, const smesh_vertex_support &b,
                                  double &distance2)
{
    distance2 = 0;
    const vec2 uv = 0.5 * (a.uv + b.uv);
    vec3 point;
    TRY(surface_point(a.face(), uv, point));
    distance2 = length2(point - 0.5 * (mesh.vertex(a.vertex).xyz + mesh.vertex(b.vertex).xyz));
    return status_ok;
}
