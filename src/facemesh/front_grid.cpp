// The vertices near a place: a uniform grid over the normalised plane that the frontal generation asks before it makes
// a point. In the plane a box around the unit ball of the metric bounds the search; where the parameterisation is too
// distorted for that, cells are searched outwards and distances are those in space.
#include "facemesh/front.h"

#include <algorithm>
#include <cmath>

constexpr int largest_side = 11111;  // cells along one direction
constexpr int first_cells = 1 << 20; // at most, before any is divided
constexpr int items_per_point = 9;   // room at the start
constexpr int crowd = 6;             // vertices a cell, on the whole
constexpr uint32_t all_sides = 0xf;
constexpr int block_bits = 4; // cells along the side of a block
constexpr int block_side = 1 << block_bits;
constexpr int many_cells = 4 * block_side * block_side; // in the box of a query

// ---- Cells ----

static int cell_index(double place, double origin, double size, int cells)
{
    const double i = (place - origin) / size;
    return i > 0 ? static_cast<int>(std::min<double>(i, cells - 1)) : 0;
}

static int cell_i(const mesh2d_point_grid &grid, double u)
{
    return cell_index(u, grid.origin.x, grid.cell_width, grid.nx);
}

static int cell_j(const mesh2d_point_grid &grid, double v)
{
    return cell_index(v, grid.origin.y, grid.cell_height, grid.ny);
}

static int block_count(int cells)
{
    return (cells + block_side - 1) >> block_bits;
}

static int block_index(const mesh2d_point_grid &grid, int i, int j)
{
    return (i >> block_bits) * block_count(grid.ny) + (j >> block_bits);
}

// Empty cells and blocks.
static int make_cells(int nx, int ny, buffer<int> &heads, buffer<mesh2d_point_block> &blocks)
{
    TRY(heads.resize(nx * ny));
    TRY(blocks.resize(block_count(nx) * block_count(ny)));
    blocks.fill({});
    return status_ok;
}

static int mesh2d_point_grid_new(mesh2d_point_grid &grid, const vec2 &min, const vec2 &max, double cell_size,
                                 int capacity, const mesh2d &owner)
{
    if (!(cell_size > 0))
        return status_error;
    const auto cells = [&](double extent) {
        return static_cast<int>(std::clamp<double>(std::floor(extent / cell_size), 2, largest_side));
    };
    mesh2d_point_grid made;
    made.owner = &owner;
    // A boundary that is far finer than the sizes inside asks for more cells than there will be vertices.
    const double wanted = static_cast<double>(cells(max.x - min.x)) * cells(max.y - min.y);
    cell_size *= std::sqrt(std::max(1.0, wanted / first_cells));
    made.nx = cells(max.x - min.x);
    made.ny = cells(max.y - min.y);
    made.cell_width = (max.x - min.x) / made.nx;
    made.cell_height = (max.y - min.y) / made.ny;
    made.origin = min;
    TRY(make_cells(made.nx, made.ny, made.heads, made.blocks));
    TRY(made.next.reserve_exact(std::max(capacity, 2) + 1));
    TRY(made.values.reserve_exact(std::max(capacity, 2) + 1));
    TRY(made.next.append(0)); // item 0 ends a list
    TRY(made.values.append(0));
    grid = std::move(made);
    return status_ok;
}

static double largest_size(const mesh2d &mesh, const mesh2d_size &size)
{
    const float *h = size.metric.sizes;
    return mesh.flags & mesh2d_anisotropic ? std::max({h[0], h[1], h[2]}) : isotropic_size(size);
}

static void link_item(mesh2d_point_grid &grid, const vec2 &uv, int item)
{
    const int i = cell_i(grid, uv.x), j = cell_j(grid, uv.y);
    int &head = grid.heads[i * grid.ny + j];
    grid.next[item] = head;
    head = item;
    const mesh2d &mesh = *grid.owner;
    const int vertex = grid.values[item];
    mesh2d_point_block &block = grid.blocks[block_index(grid, i, j)];
    block.extent.add(mesh.points[vertex].xyz);
    const bool known = mesh.sizes[vertex].flags & mesh2d_size_valid;
    block.size = std::max(block.size, known ? largest_size(mesh, mesh.sizes[vertex]) : INFINITY);
}

// Cells are as wide as a boundary edge. Where the sizes inside are much smaller they fill up, and are cut in four.
static int divide_cells(mesh2d_point_grid &grid)
{
    buffer<int> heads;
    buffer<mesh2d_point_block> blocks;
    TRY(make_cells(2 * grid.nx, 2 * grid.ny, heads, blocks));
    grid.heads = std::move(heads);
    grid.blocks = std::move(blocks);
    grid.nx *= 2, grid.ny *= 2;
    grid.cell_width *= 0.5, grid.cell_height *= 0.5;
    int count = 1;
    for (int item = 1; item < grid.values.count; item++) {
        const int vertex = grid.values[item];
        if (!vertex)
            continue;
        grid.values[count] = vertex;
        link_item(grid, grid.owner->points[vertex].uv, count++);
    }
    grid.values.count = grid.next.count = count;
    return status_ok;
}

int mesh2d_point_grid_insert(mesh2d_point_grid &grid, const vec2 &uv, int vertex)
{
    if (grid.values.count / crowd > grid.heads.count && std::max(grid.nx, grid.ny) <= largest_side / 2)
        TRY(divide_cells(grid));
    TRY(grid.next.reserve(grid.next.count + 1));
    TRY(grid.values.append(vertex));
    (void)grid.next.append(0);
    link_item(grid, uv, grid.values.count - 1);
    return status_ok;
}

// The vertex is looked for where it stands now: take it out before it moves.
void mesh2d_point_grid_remove(mesh2d_point_grid &grid, int vertex)
{
    const vec2 &uv = grid.owner->points[vertex].uv;
    int *link = &grid.heads[cell_i(grid, uv.x) * grid.ny + cell_j(grid, uv.y)];
    while (*link && grid.values[*link] != vertex)
        link = &grid.next[*link];
    if (*link) {
        grid.values[*link] = 0;
        *link = grid.next[*link];
    }
}

// Whether every vertex of a block is further than a metric length from a place whose largest size is given.
static bool out_of_reach(const mesh2d_point_block &block, const vec3 &xyz, double size, double length)
{
    const double least = (1 / size + 1 / block.size) / 2.0001; // metric length by length; the sizes are rounded
    return block.extent.distance2(xyz) * least * least > length * length;
}

// ---- Box query ----

// A query goes through the cells of a box in growing rings around its centre.
struct mesh2d_point_grid_query {
    const mesh2d_point_grid *grid = nullptr;
    int min_i = 0, max_i = 0, min_j = 0, max_j = 0;
    int centre_i = 0, centre_j = 0;
    int ring = 0, side = 0, place = 0; // of the next cell
    uint32_t active_sides = 0;
    int item = 0; // the next one, 0 when the cell has no more
};

static void mesh2d_point_grid_query_begin(mesh2d_point_grid_query &query, const mesh2d_point_grid &grid,
                                          const vec2 &centre, const vec2 &min, const vec2 &max)
{
    query.grid = &grid;
    query.min_i = cell_i(grid, min.x), query.max_i = cell_i(grid, max.x);
    query.min_j = cell_j(grid, min.y), query.max_j = cell_j(grid, max.y);
    query.centre_i = cell_i(grid, centre.x), query.centre_j = cell_j(grid, centre.y);
    query.ring = 0;
    query.side = query.place = 0;
    query.active_sides = all_sides;
    query.item = grid.heads[query.centre_i * grid.ny + query.centre_j];
}

// Moves to the next cell of the box: the columns left and right of the centre, then the rows below and above between
// them. A side outside the box is dropped for good.
static int next_cell(mesh2d_point_grid_query &q)
{
    const mesh2d_point_grid &grid = *q.grid;
    while (true) {
        if (q.ring == 0 || q.side == 4) {
            if (!q.active_sides)
                return -1;
            q.ring++;
            q.side = 0;
            q.place = 0;
        }
        const bool column = q.side < 2;
        const int at = (column ? q.centre_i : q.centre_j) + (q.side % 2 ? q.ring : -q.ring);
        const int low = column ? std::max(q.centre_j - q.ring, q.min_j) : std::max(q.centre_i - q.ring + 1, q.min_i);
        const int high = column ? std::min(q.centre_j + q.ring, q.max_j) : std::min(q.centre_i + q.ring - 1, q.max_i);
        if (at < (column ? q.min_i : q.min_j) || at > (column ? q.max_i : q.max_j))
            q.active_sides &= ~(1u << q.side);
        if ((q.active_sides >> q.side & 1) && low + q.place <= high) {
            const int along = low + q.place++;
            return column ? at * grid.ny + along : along * grid.ny + at;
        }
        q.side++;
        q.place = 0;
    }
}

// The next item of the cells that the box meets, 0 when there are no more.
static int mesh2d_point_grid_query_next(mesh2d_point_grid_query &query)
{
    while (!query.item) {
        const int cell = next_cell(query);
        if (cell < 0)
            return 0;
        query.item = query.grid->heads[cell];
    }
    const int item = query.item;
    query.item = query.grid->next[item];
    return item;
}

// ---- Frontal grid ----

int mesh2d_frontal_build_point_grid(mesh2d_frontal_context &context)
{
    const mesh2d &mesh = *context.mesh;
    const int edges = mesh.edges.count();
    double total = 0;
    for (int e = 1; e <= edges; e++)
        total += length(mesh.points[mesh.edges[e].vertices[1]].uv - mesh.points[mesh.edges[e].vertices[0]].uv);
    if (edges == 0 || !(total > 0))
        return status_error;
    const int capacity =
        static_cast<int>(std::min<int64_t>(items_per_point * int64_t{mesh.point_count}, INT32_MAX / 2));
    TRY(mesh2d_point_grid_new(context.point_grid, mesh.box_min, mesh.box_max, total / edges, capacity, mesh));
    context.cell_grid.grid = &context.point_grid;
    constexpr int kept_out = mesh2d_point_box | mesh2d_point_removed | mesh2d_point_set_aside;
    for (int p = 1; p <= mesh.point_count; p++) {
        const mesh2d_point &point = mesh.points[p];
        if ((point.flags & mesh2d_point_inserted) && !(point.flags & kept_out))
            TRY(mesh2d_point_grid_insert(context.point_grid, point.uv, p));
    }
    return status_ok;
}

// The place of a cell in the walk of a query: ring by ring, side by side, and along the side.
static uint64_t walk_order(const mesh2d_point_grid_query &q, int i, int j)
{
    const int di = i - q.centre_i, dj = j - q.centre_j, ring = std::max(std::abs(di), std::abs(dj));
    const bool column = std::abs(di) == ring;
    const int side = column ? di > 0 : 2 + (dj > 0), place = ring + (column ? dj : di);
    return static_cast<uint64_t>(ring) << 32 | static_cast<uint64_t>(side) << 30 | static_cast<uint64_t>(place);
}

// The metric length from a place to a vertex; infinite when there is none.
static int length_to(mesh2d &mesh, const vec3 &xyz, const mesh2d_size &size, int vertex, double &distance)
{
    if (!(mesh.metrics[vertex].flags & mesh2d_size_valid)) {
        mesh2d_metric2d metric; // kept with the vertex, and its size as well
        TRY(mesh2d_vertex_metric2d(mesh, vertex, metric));
    }
    if (mesh2d_length_3d(mesh, xyz, size, mesh.points[vertex].xyz, mesh.sizes[vertex], distance) != status_ok)
        distance = INFINITY;
    return status_ok;
}

// What the walk through the box of a query finds, for boxes of very many cells, as beside a boundary that is much finer
// than the sizes inside: blocks without a vertex in reach are left out.
static int too_close_by_blocks(mesh2d &mesh, const mesh2d_point_grid_query &q, const vec3 &xyz, const mesh2d_size &size,
                               int &vertex)
{
    const mesh2d_point_grid &grid = *q.grid;
    const double reach2 = mesh2d_reach2(mesh, size, mesh.too_close_distance), largest = largest_size(mesh, size);
    const bool first_serves = is_triangle_mode(mesh);
    double nearest = INFINITY;
    uint64_t first = UINT64_MAX;
    const auto search_cell = [&](int i, int j) {
        const uint64_t order = walk_order(q, i, j);
        if (first_serves && order >= first)
            return status_ok;
        for (int item = grid.heads[i * grid.ny + j]; item; item = grid.next[item]) {
            const int v = grid.values[item];
            if (length2(xyz - mesh.points[v].xyz) > reach2)
                continue;
            double distance;
            TRY(length_to(mesh, xyz, size, v, distance));
            if (distance > mesh.too_close_distance)
                continue;
            if (first_serves || distance < nearest || (distance == nearest && order < first)) {
                vertex = v;
                nearest = distance;
                first = order;
            }
            if (first_serves)
                break;
        }
        return status_ok;
    };
    for (int i0 = q.min_i; i0 <= q.max_i; i0 = (i0 | (block_side - 1)) + 1)
        for (int j0 = q.min_j; j0 <= q.max_j; j0 = (j0 | (block_side - 1)) + 1) {
            if (out_of_reach(grid.blocks[block_index(grid, i0, j0)], xyz, largest, mesh.too_close_distance))
                continue;
            for (int i = i0; i <= std::min(q.max_i, i0 | (block_side - 1)); i++)
                for (int j = j0; j <= std::min(q.max_j, j0 | (block_side - 1)); j++)
                    TRY(search_cell(i, j));
        }
    return status_ok;
}

int mesh2d_frontal_too_close(mesh2d_frontal_context &context, const vec2 &uv, const vec3 &xyz,
                             const mesh2d_metric2d &metric, const mesh2d_size &size, int &vertex)
{
    vertex = 0;
    mesh2d &mesh = *context.mesh;
    const mesh2d_point_grid &grid = context.point_grid;
    const double determinant = metric.m11 * metric.m22 - metric.m12 * metric.m12;
    const auto extent = [&](double m, double cell) {
        const double square = determinant != 0 ? m / determinant : 0;
        return std::max(0.5 * cell, square > 0 ? std::sqrt(square) : 0);
    };
    const vec2 half = {extent(metric.m22, grid.cell_width), extent(metric.m11, grid.cell_height)};
    mesh2d_point_grid_query query;
    mesh2d_point_grid_query_begin(query, grid, uv, uv - half, uv + half);
    if ((query.max_i - query.min_i + 1) * (query.max_j - query.min_j + 1) > many_cells)
        return too_close_by_blocks(mesh, query, xyz, size, vertex);

    const bool first_serves = is_triangle_mode(mesh);
    double nearest = INFINITY;
    while (const int item = mesh2d_point_grid_query_next(query)) {
        const int v = grid.values[item];
        double distance;
        TRY(length_to(mesh, xyz, size, v, distance));
        if (distance <= mesh.too_close_distance && distance < nearest) {
            vertex = v;
            nearest = distance;
            if (first_serves)
                return status_ok;
        }
    }
    return status_ok;
}

// ---- Cell search ----

void mesh2d_cell_grid_query_begin(mesh2d_cell_grid &grid, const vec2 &uv, const vec3 &xyz, const mesh2d_size &size,
                                  double too_close_distance)
{
    grid.cell_i = cell_i(*grid.grid, uv.x);
    grid.cell_j = cell_j(*grid.grid, uv.y);
    grid.uv = uv;
    grid.xyz = xyz;
    grid.size = size;
    grid.too_close_distance = too_close_distance;
    grid.ring = 0;
    grid.active_sides = all_sides;
}

double mesh2d_reach2(const mesh2d &mesh, const mesh2d_size &size, double length)
{
    const double reach = 2.0001 * length * largest_size(mesh, size); // the sizes are rounded
    return reach * reach;
}

static int close_vertex_in_cell(const mesh2d_cell_grid &search, mesh2d &mesh, double reach2, int i, int j)
{
    const mesh2d_point_grid &grid = *search.grid;
    for (int item = grid.heads[i * grid.ny + j]; item; item = grid.next[item]) {
        const int v = grid.values[item];
        if (length2(search.xyz - mesh.points[v].xyz) > reach2)
            continue;
        mesh2d_size size;
        if (mesh2d_vertex_size(mesh, v, size) != status_ok)
            continue;
        double distance;
        if (mesh2d_length_3d(mesh, search.xyz, search.size, mesh.points[v].xyz, size, distance) != status_ok)
            return 0;
        if (distance <= search.too_close_distance)
            return v;
    }
    return 0;
}

// Goes through a row of cells, along v when it is a column of the grid. Blocks that lie too far away cost nothing.
static int close_vertex_in_row(const mesh2d_cell_grid &search, mesh2d &mesh, double reach2, bool column, int at,
                               int low, int high)
{
    const mesh2d_point_grid &grid = *search.grid;
    while (low <= high) {
        const int last = std::min(high, low | (block_side - 1));
        const int block = column ? block_index(grid, at, low) : block_index(grid, low, at);
        if (out_of_reach(grid.blocks[block], search.xyz, largest_size(mesh, search.size), search.too_close_distance))
            low = last + 1;
        for (; low <= last; low++)
            if (const int v = close_vertex_in_cell(search, mesh, reach2, column ? at : low, column ? low : at))
                return v;
    }
    return 0;
}

int mesh2d_cell_grid_search(mesh2d_cell_grid &search, mesh2d &mesh)
{
    const int nx = search.grid->nx, ny = search.grid->ny;
    const double reach2 = mesh2d_reach2(mesh, search.size, search.too_close_distance);
    if (const int v = close_vertex_in_cell(search, mesh, reach2, search.cell_i, search.cell_j))
        return v;
    while (search.active_sides) {
        const int r = ++search.ring;
        // The rows below and above, then the columns between them.
        for (int side = 0; side < 4; side++) {
            const bool column = side >= 2;
            const int at = (column ? search.cell_i : search.cell_j) + (side % 2 ? r : -r);
            if (at < 0 || at >= (column ? nx : ny)) {
                search.active_sides &= ~(1u << side);
                continue;
            }
            const int low = std::max(column ? search.cell_j - r + 1 : search.cell_i - r, 0);
            const int high = std::min(column ? search.cell_j + r - 1 : search.cell_i + r, (column ? ny : nx) - 1);
            if (const int v = close_vertex_in_row(search, mesh, reach2, column, at, low, high))
                return v;
        }
    }
    return 0;
}

static bool has_tight_vertex(const mesh2d &mesh, const mesh2d_triangle &t)
{
    return (mesh.points[t.vertices[0]].flags | mesh.points[t.vertices[1]].flags | mesh.points[t.vertices[2]].flags) &
           mesh2d_point_tight;
}

bool mesh2d_frontal_needs_cell_search(mesh2d &mesh, const mesh2d_front_candidate &candidate, int point,
                                      buffer<int> &triangles)
{
    if (candidate.points[point].flags & mesh2d_front_tight)
        return true;
    int last;
    triangles.clear();
    if (mesh2d_locate_point(mesh, candidate.points[point].uv, candidate.inner_triangle, triangles, last) != status_ok)
        return true;
    if (triangles.empty())
        return false;
    const mesh2d_triangle &t = mesh.triangles[triangles[0]];
    if (!in_domain(mesh, t))
        return false;
    bool tight = has_tight_vertex(mesh, t);
    for (int n : t.neighbours)
        tight = tight || (n && in_domain(mesh, mesh.triangles[n]) && has_tight_vertex(mesh, mesh.triangles[n]));
    return tight;
}
