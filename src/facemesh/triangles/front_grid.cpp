// The vertices near a place, which the frontal generation asks for before it makes a point. They stand in a tree over
// the normalised plane, so that it doesn't matter how much the sizes vary. In the plane a box around the unit ball of
// the metric bounds the search; where the parameterisation is too distorted for that, only distances in space do.
//
// Of several vertices that serve, the first one counts on a walk through the cells of a uniform grid, in growing
// squares around the place.
#include "facemesh/triangles/front.h"

#include <algorithm>
#include <cmath>

constexpr int largest_side = 11111; // cells along one direction
constexpr int items_per_point = 9;  // room at the start
constexpr int leaf_items = 5;       // more than that divide a leaf
constexpr int place_bits = 30;      // of a place along one side of the tree, which is that deep at most

// ---- Cells ----

static int cell_index(double place, double origin, double size, int cells)
{
    const double i = (place - origin) / size;
    return i > 0 ? static_cast<int>(std::min<double>(i, cells - 1)) : 0;
}

struct grid_cell {
    int i = 0, j = 0;
};

static grid_cell cell_at(const mesh2d_point_grid &grid, const vec2 &uv)
{
    return {cell_index(uv.x, grid.origin.x, grid.cell_width, grid.nx),
            cell_index(uv.y, grid.origin.y, grid.cell_height, grid.ny)};
}

// The place of a cell on the walk around a centre: ring by ring; in each the sides across the first direction, then
// those across the second one between them.
static uint64_t walk_order(int first, int second)
{
    const int ring = std::max(std::abs(first), std::abs(second));
    const bool across_first = std::abs(first) == ring;
    const int side = across_first ? first > 0 : 2 + (second > 0), place = ring + (across_first ? second : first);
    return static_cast<uint64_t>(ring) << 32 | static_cast<uint64_t>(side) << 30 | static_cast<uint64_t>(place);
}

// ---- Tree ----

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
    made.nx = cells(max.x - min.x);
    made.ny = cells(max.y - min.y);
    made.cell_width = (max.x - min.x) / made.nx;
    made.cell_height = (max.y - min.y) / made.ny;
    made.origin = min;
    made.tree_scale = {(1 << place_bits) / (max.x - min.x), (1 << place_bits) / (max.y - min.y)};
    TRY(made.nodes.append({}));
    TRY(made.next.reserve_exact(std::max(capacity, 2) + 1));
    TRY(made.values.reserve_exact(std::max(capacity, 2) + 1));
    TRY(made.next.append(0)); // item 0 ends a list
    TRY(made.values.append(0));
    grid = std::move(made);
    return status_ok;
}

// A place of the plane in units of the deepest nodes.
struct tree_place {
    uint32_t x = 0, y = 0;

    int child(int bit) const { return static_cast<int>((x >> bit & 1) << 1 | (y >> bit & 1)); }
};

static tree_place place_at(const mesh2d_point_grid &grid, const vec2 &uv)
{
    const double last = (1 << place_bits) - 1;
    const auto within = [last](double place) { return static_cast<uint32_t>(std::min(std::max(0.0, place), last)); };
    return {within((uv.x - grid.origin.x) * grid.tree_scale.x), within((uv.y - grid.origin.y) * grid.tree_scale.y)};
}

static double largest_size(const mesh2d &mesh, const mesh2d_size &size)
{
    const float *h = size.metric.sizes;
    return mesh.flags & mesh2d_anisotropic ? std::max({h[0], h[1], h[2]}) : isotropic_size(size);
}

// The squared distance in space beyond which a place is further than a metric length from one of the given size,
// whatever its own size.
static double reach2_of(const mesh2d &mesh, const mesh2d_size &size, double length)
{
    const double reach = 2.0001 * length * largest_size(mesh, size); // the sizes are rounded
    return reach * reach;
}

// The inverse of the largest size at a vertex; a vertex without one is near everywhere.
static double vertex_measure(const mesh2d &mesh, int vertex)
{
    return mesh.points[vertex].size.flags & mesh2d_size_valid ? 1 / largest_size(mesh, mesh2d_get_size(mesh, vertex))
                                                              : 0;
}

// What a node knows of its vertices must hold for one more.
static void widen(mesh2d_point_node &node, const vec3 &xyz, double measure)
{
    node.extent.add(xyz);
    node.measure = std::min(node.measure, measure);
}

static void link_item(mesh2d_point_grid &grid, mesh2d_point_node &leaf, int item)
{
    grid.next[item] = leaf.first;
    leaf.first = item;
    leaf.count++;
}

// Hands the items of a leaf to four new ones; there is room.
static void divide_leaf(mesh2d_point_grid &grid, int leaf, int bit)
{
    const mesh2d &mesh = *grid.owner;
    const int children = grid.nodes.count;
    for (int k = 0; k < 4; k++)
        (void)grid.nodes.append({});
    mesh2d_point_node &node = grid.nodes[leaf];
    for (int item = node.first, next; item; item = next) {
        next = grid.next[item];
        const int vertex = grid.values[item];
        mesh2d_point_node &child = grid.nodes[children + place_at(grid, mesh.points[vertex].uv).child(bit)];
        widen(child, mesh.points[vertex].xyz, vertex_measure(mesh, vertex));
        link_item(grid, child, item);
    }
    node.first = children;
    node.count = -1;
}

int mesh2d_point_grid_insert(mesh2d_point_grid &grid, const vec2 &uv, int vertex)
{
    TRY(grid.nodes.reserve(grid.nodes.count + 4));
    TRY(grid.next.reserve(grid.next.count + 1));
    TRY(grid.values.append(vertex));
    (void)grid.next.append(0);
    const tree_place place = place_at(grid, uv);
    const vec3 xyz = grid.owner->points[vertex].xyz;
    const double measure = vertex_measure(*grid.owner, vertex);
    int n = 0, bit = place_bits - 1;
    for (; grid.nodes[n].is_divided(); bit--) {
        widen(grid.nodes[n], xyz, measure);
        n = grid.nodes[n].first + place.child(bit);
    }
    widen(grid.nodes[n], xyz, measure);
    link_item(grid, grid.nodes[n], grid.values.count - 1);
    if (grid.nodes[n].count > leaf_items && bit >= 0)
        divide_leaf(grid, n, bit);
    return status_ok;
}

// The vertex is looked for where it stands now: take it out before it moves.
void mesh2d_point_grid_remove(mesh2d_point_grid &grid, int vertex)
{
    const tree_place place = place_at(grid, grid.owner->points[vertex].uv);
    int n = 0;
    for (int bit = place_bits - 1; grid.nodes[n].is_divided(); bit--)
        n = grid.nodes[n].first + place.child(bit);
    int *link = &grid.nodes[n].first;
    while (*link && grid.values[*link] != vertex)
        link = &grid.next[*link];
    if (*link) {
        *link = grid.next[*link];
        grid.nodes[n].count--;
    }
}

// ---- Search ----

// A place with the least metric length by length there, and the metric length up to which vertices are near.
struct near_place {
    vec3 xyz;
    double measure = 0, length = 0;
};

// Whether every vertex of a node is further away.
static bool out_of_reach(const mesh2d_point_node &node, const near_place &place)
{
    const double measure = place.measure + node.measure, length = 2.0001 * place.length; // the sizes are rounded
    return node.extent.distance2(place.xyz) * measure * measure > length * length;
}

// Calls visit(item) for all vertices of a box in the plane that may be near a place, and for some others.
template <class visit_fn> [[nodiscard]] static int visit_near(const mesh2d_point_grid &grid, const tree_place &low,
                                                              const tree_place &high, const near_place &place,
                                                              visit_fn visit)
{
    struct branch {
        int node, bit; // bit of its children
        uint32_t x, y;
    };
    branch open[3 * place_bits + 1];
    int count = 1, n = 0, bit = place_bits - 1; // of the smallest node that holds the box
    for (; grid.nodes[n].is_divided() && low.child(bit) == high.child(bit); bit--)
        n = grid.nodes[n].first + low.child(bit);
    const uint32_t above = UINT32_MAX << (bit + 1);
    open[0] = {n, bit, low.x & above, low.y & above};
    while (count > 0) {
        const branch at = open[--count];
        const mesh2d_point_node &node = grid.nodes[at.node];
        for (int item = node.is_divided() ? 0 : node.first; item; item = grid.next[item])
            TRY(visit(item));
        if (!node.is_divided())
            continue;
        const uint32_t x = at.x + (1u << at.bit), y = at.y + (1u << at.bit); // between the children
        for (int k = 0; k < 4; k++) {
            const bool right = k & 2, upper = k & 1;
            if ((right ? high.x >= x : low.x < x) && (upper ? high.y >= y : low.y < y) &&
                !out_of_reach(grid.nodes[node.first + k], place))
                open[count++] = {node.first + k, at.bit - 1, right ? x : at.x, upper ? y : at.y};
        }
    }
    return status_ok;
}

int mesh2d_frontal_build_point_grid(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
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
        if (!(point.flags & mesh2d_point_inserted) || (point.flags & kept_out))
            continue;
        if (mesh2d_keep_vertex_size(mesh, p) == status_no_memory) // a vertex without a size is near everywhere
            return status_no_memory;
        TRY(mesh2d_point_grid_insert(context.point_grid, point.uv, p));
    }
    return status_ok;
}

// The metric length from a place to a vertex; infinite when there is none.
static int length_to(mesh2d &mesh, const vec3 &xyz, const mesh2d_size &size, int vertex, double &distance)
{
    if (!(mesh.metrics[vertex].flags & mesh2d_size_valid)) {
        mesh2d_metric2d metric; // kept with the vertex, and its size as well
        TRY(mesh2d_vertex_metric2d(mesh, vertex, metric));
    }
    if (mesh2d_length_3d(mesh, xyz, size, mesh.points[vertex].xyz, mesh2d_get_size(mesh, vertex), distance) !=
        status_ok)
        distance = INFINITY;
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
    const auto in_box = [&](const grid_cell &cell) {
        const grid_cell low = cell_at(grid, uv - half), high = cell_at(grid, uv + half);
        return cell.i >= low.i && cell.i <= high.i && cell.j >= low.j && cell.j <= high.j;
    };
    const vec2 cell_size = {grid.cell_width, grid.cell_height}; // for the vertices in cells that the box only touches

    const double reach2 = reach2_of(mesh, size, mesh.too_close_distance);
    const near_place place = {xyz, 1 / largest_size(mesh, size), mesh.too_close_distance};
    const bool first_serves = is_triangle_mode(mesh);
    double nearest = INFINITY;
    uint64_t first = UINT64_MAX;
    int found = 0;
    return visit_near(
        grid, place_at(grid, uv - half - cell_size), place_at(grid, uv + half + cell_size), place, [&](int item) {
            const int v = grid.values[item];
            double distance;
            if (length2(xyz - mesh.points[v].xyz) > reach2)
                return status_ok;
            TRY(length_to(mesh, xyz, size, v, distance));
            if (distance > mesh.too_close_distance || (!first_serves && distance > nearest))
                return status_ok;
            const grid_cell cell = cell_at(grid, mesh.points[v].uv), centre = cell_at(grid, uv);
            if (!in_box(cell))
                return status_ok;
            const uint64_t order = walk_order(cell.i - centre.i, cell.j - centre.j);
            if ((!first_serves && distance < nearest) || order < first || (order == first && item > found)) {
                vertex = v;
                found = item;
                nearest = distance;
                first = order;
            }
            return status_ok;
        });
}

// ---- Cell search ----

void mesh2d_cell_grid_query_begin(mesh2d_cell_grid &grid, const vec2 &uv, const vec3 &xyz, const mesh2d_size &size,
                                  double too_close_distance)
{
    grid.uv = uv;
    grid.xyz = xyz;
    grid.size = size;
    grid.too_close_distance = too_close_distance;
}

int mesh2d_cell_grid_search(mesh2d_cell_grid &search, mesh2d &mesh)
{
    const mesh2d_point_grid &grid = *search.grid;
    const double reach2 = reach2_of(mesh, search.size, search.too_close_distance);
    const near_place place = {search.xyz, 1 / largest_size(mesh, search.size), search.too_close_distance};
    const grid_cell centre = cell_at(grid, search.uv);
    uint64_t first = UINT64_MAX;
    int found = 0;
    (void)visit_near(grid, {}, {UINT32_MAX, UINT32_MAX}, place, [&](int item) {
        const int v = grid.values[item];
        mesh2d_size size;
        double distance;
        if (length2(search.xyz - mesh.points[v].xyz) > reach2 || mesh2d_vertex_size(mesh, v, size) != status_ok ||
            mesh2d_length_3d(mesh, search.xyz, search.size, mesh.points[v].xyz, size, distance) != status_ok ||
            distance > search.too_close_distance)
            return status_ok;
        const grid_cell cell = cell_at(grid, mesh.points[v].uv);
        const uint64_t order = walk_order(cell.j - centre.j, cell.i - centre.i);
        if (order < first || (order == first && item > found)) {
            found = item;
            first = order;
        }
        return status_ok;
    });
    return found ? grid.values[found] : 0;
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
