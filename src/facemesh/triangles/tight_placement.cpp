// Apexes on distorted parameterisations, where the metric of the plane says little about lengths: the point is moved by
// lengths in space alone, and as a last resort looked for among the nodes of a fine sampling grid.
#include "facemesh/triangles/front.h"

#include <algorithm>
#include <cmath>

constexpr int iteration_limit = 20;
constexpr double length_tolerance = 0.03;
constexpr double interval = 0.0005; // of the sampling grid, over the shorter side of the box
constexpr int largest_interval_count = 1 << 30;
constexpr int tile_side = 16;
constexpr int largest_tile_count = 126 * 126; // on one face: all of a square box

// ---- Sampling grid ----

static int make_sampling_grid(mesh2d &mesh)
{
    if (mesh.sampling_grid)
        return status_ok;
    owned<mesh2d_uv_sampling_grid> grid = owned<mesh2d_uv_sampling_grid>::make();
    if (!grid)
        return status_no_memory;
    const vec2 extent = mesh.box_max - mesh.box_min;
    const double cell = interval * std::min(extent.x, extent.y);
    if (cell > 0) { // a flat box has no nodes
        grid->nx = static_cast<int>(std::min<double>(std::floor(extent.x / cell), largest_interval_count));
        grid->ny = static_cast<int>(std::min<double>(std::floor(extent.y / cell), largest_interval_count));
        grid->cell_width = extent.x / grid->nx;
        grid->cell_height = extent.y / grid->ny;
    }
    TRY(grid->tiles.resize(1)); // tile 0 stands for "none"
    TRY(grid->slots.resize(256));
    mesh.sampling_grid = std::move(grid);
    return status_ok;
}

static int &slot_of(mesh2d_uv_sampling_grid &grid, int64_t key)
{
    const uint32_t mask = static_cast<uint32_t>(grid.slots.count) - 1; // a power of two
    uint32_t at = static_cast<uint32_t>(static_cast<uint64_t>(key) * 0x9e3779b97f4a7c15u >> 32) & mask;
    while (grid.slots[static_cast<int>(at)] && grid.tiles[grid.slots[static_cast<int>(at)]].key != key)
        at = (at + 1) & mask;
    return grid.slots[static_cast<int>(at)];
}

// Finds a node's place in space and its size when it is visited first.
static int mesh2d_uv_sampling_node_eval(mesh2d &mesh, int i, int j, mesh2d_uv_sampling_node &node)
{
    if (node.flags & mesh2d_node_evaluated)
        return status_ok;
    const mesh2d_uv_sampling_grid &grid = *mesh.sampling_grid;
    node.flags |= mesh2d_node_evaluated | mesh2d_node_failed;
    node.uv = mesh.box_min + vec2{i * grid.cell_width, j * grid.cell_height};
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, node.uv, nullptr, node.size));
    TRY(mesh2d_surface_point(mesh.eval, node.xyz));
    node.flags &= ~mesh2d_node_failed;
    return status_ok;
}

// Finds the middle and the radius of a tile. What can't be evaluated is left out.
static void measure_tile(mesh2d &mesh, int ti, int tj, mesh2d_uv_sampling_tile &tile)
{
    const mesh2d_uv_sampling_grid &grid = *mesh.sampling_grid;
    const int low[2] = {ti * tile_side, tj * tile_side};
    const int high[2] = {std::min(low[0] + tile_side, grid.nx), std::min(low[1] + tile_side, grid.ny)};
    if (mesh2d_uv_sampling_node_eval(mesh, (low[0] + high[0]) / 2, (low[1] + high[1]) / 2, tile.middle) != status_ok)
        return;
    for (const int i : {low[0], high[0]})
        for (const int j : {low[1], high[1]}) {
            mesh2d_uv_sampling_node corner;
            double distance;
            if (mesh2d_uv_sampling_node_eval(mesh, i, j, corner) == status_ok &&
                mesh2d_length_3d(mesh, tile.middle.xyz, tile.middle.size, corner.xyz, corner.size, distance) ==
                    status_ok)
                tile.radius = std::max(tile.radius, distance);
        }
}

// The tile at a place of its grid, made when it is entered first; 0 when the face has had its share.
static int find_tile(mesh2d &mesh, int ti, int tj, int &tile)
{
    mesh2d_uv_sampling_grid &grid = *mesh.sampling_grid;
    const int64_t key = static_cast<int64_t>(ti) << 32 | tj;
    tile = slot_of(grid, key);
    if (tile || grid.tiles.count > largest_tile_count)
        return status_ok;
    if (2 * grid.tiles.count >= grid.slots.count) {
        buffer<int> larger;
        TRY(larger.resize(2 * grid.slots.count));
        grid.slots = std::move(larger);
        for (int t = 1; t < grid.tiles.count; t++)
            slot_of(grid, grid.tiles[t].key) = t;
    }
    mesh2d_uv_sampling_tile made;
    made.key = key;
    measure_tile(mesh, ti, tj, made);
    TRY(grid.tiles.append(made));
    tile = grid.tiles.count - 1;
    slot_of(grid, key) = tile;
    return status_ok;
}

// ---- Search ----

namespace
{

struct node_search {
    mesh2d &mesh;
    const mesh2d_length_end *ends; // of the edge
    int found = -1;                // the node at unit distance from both
    double distances[2] = {0, 0};
    bool exhausted = false; // there is no room for the nodes still to visit
};

} // namespace

// Whether a node lies at unit distance from both ends; the distances are those found.
static bool is_at_unit_distance(node_search &s, const mesh2d_uv_sampling_node &node, double tolerance)
{
    for (int k = 0; k < 2; k++)
        if ((node.flags & mesh2d_node_failed) ||
            mesh2d_length_3d(s.mesh, s.ends[k].xyz, s.ends[k].size, node.xyz, node.size, s.distances[k]) != status_ok ||
            !(std::fabs(s.distances[k] - 1) <= tolerance))
            return false;
    return true;
}

// Tests the nodes of a tile, unless its middle tells that none can serve.
static int search_tile(node_search &s, int ti, int tj)
{
    mesh2d_uv_sampling_grid &grid = *s.mesh.sampling_grid;
    int t;
    TRY(find_tile(s.mesh, ti, tj, t));
    s.exhausted = t == 0;
    constexpr double room = 2; // surface and sizes may vary between the corners
    if (s.exhausted || !is_at_unit_distance(s, grid.tiles[t].middle, length_tolerance + room * grid.tiles[t].radius))
        return status_ok;
    if (grid.tiles[t].first_node < 0) {
        TRY(grid.nodes.resize(grid.nodes.count + tile_side * tile_side));
        grid.tiles[t].first_node = grid.nodes.count - tile_side * tile_side;
    }
    int n = grid.tiles[t].first_node;
    for (int i = ti * tile_side; i < (ti + 1) * tile_side; i++)
        for (int j = tj * tile_side; j < (tj + 1) * tile_side; j++, n++) {
            if (i > grid.nx || j > grid.ny)
                continue;
            (void)mesh2d_uv_sampling_node_eval(s.mesh, i, j, grid.nodes[n]); // one that fails is left out
            if (is_at_unit_distance(s, grid.nodes[n], length_tolerance)) {
                s.found = n;
                return status_ok;
            }
        }
    return status_ok;
}

// Looks around a place in growing squares of tiles for a node at unit distance from both ends.
static int mesh2d_uv_sampling_search(node_search &s, const vec2 &start)
{
    const mesh2d_uv_sampling_grid &grid = *s.mesh.sampling_grid;
    if (grid.nx == 0 || grid.ny == 0)
        return status_ok;
    const vec2 d = start - s.mesh.box_min;
    const int i0 = static_cast<int>(std::clamp<double>(d.x / grid.cell_width, 0, grid.nx)) / tile_side;
    const int j0 = static_cast<int>(std::clamp<double>(d.y / grid.cell_height, 0, grid.ny)) / tile_side;
    bool inside = true;
    for (int r = 0; inside; r++) {
        inside = false;
        for (int i = i0 - r; i <= i0 + r; i++)
            for (int j = j0 - r; j <= j0 + r; j += r == 0 || std::abs(i - i0) == r ? 1 : 2 * r) {
                if (i < 0 || j < 0 || i > grid.nx / tile_side || j > grid.ny / tile_side)
                    continue;
                inside = true;
                TRY(search_tile(s, i, j));
                if (s.found >= 0 || s.exhausted)
                    return status_ok;
            }
    }
    return status_ok;
}

// ---- Placement ----

static int move_and_measure(mesh2d &mesh, const mesh2d_length_end ends[2], mesh2d_front_point &point, const vec2 &uv)
{
    point.uv = uv;
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, uv, nullptr, point.size));
    TRY(mesh2d_surface_point(mesh.eval, point.xyz));
    const mesh2d_length_end end = mesh2d_front_point_end(point);
    TRY(mesh2d_integrate_length(mesh, ends[0], end, mesh.polylines[0]));
    return mesh2d_integrate_length(mesh, ends[1], end, mesh.polylines[1]);
}

static bool has_unit_lengths(const mesh2d &mesh)
{
    return std::fabs(mesh.polylines[0].samples.back().length_3d - 1) <= length_tolerance &&
           std::fabs(mesh.polylines[1].samples.back().length_3d - 1) <= length_tolerance;
}

// Corrects the point until both lengths are right, measuring each edge from its two ends only.
static int correct_point(mesh2d &mesh, const mesh2d_length_end ends[2], mesh2d_front_point &point, bool &converged)
{
    converged = true;
    for (int iteration = 1; iteration < iteration_limit; iteration++) {
        if (has_unit_lengths(mesh))
            return status_ok;
        vec2 from_a, from_b;
        mesh2d_polyline_unit_point_3d(mesh.polylines[0], ends[0].uv, point.uv, from_a);
        mesh2d_polyline_unit_point_3d(mesh.polylines[1], ends[1].uv, point.uv, from_b);
        const vec2 uv = 0.5 * (from_a + from_b);
        if (!mesh2d_point_in_box(mesh, uv))
            break;
        TRY(move_and_measure(mesh, ends, point, uv));
    }
    converged = false;
    return status_ok;
}

int mesh2d_frontal_tight_point(mesh2d &mesh, mesh2d_front_candidate &candidate, int &accepted, double &length_a,
                               double &length_b)
{
    for (mesh2d_length_polyline &polyline : mesh.polylines)
        polyline.flags &= static_cast<uint8_t>(~mesh2d_polyline_length_2d);
    candidate.flags &= ~mesh2d_candidate_existing_apex;
    mesh2d_front_point &point = candidate.points[0];
    mesh2d_length_end ends[2];
    TRY(mesh2d_vertex_end(mesh, candidate.a, true, ends[0]));
    TRY(mesh2d_vertex_end(mesh, candidate.b, true, ends[1]));
    vec2 uv;
    mesh2d_frontal_apex(ends[0].uv, ends[0].metric, ends[1].uv, ends[1].metric, uv);
    if (!mesh2d_point_in_box(mesh, uv))
        return status_ok;
    TRY(move_and_measure(mesh, ends, point, uv));

    bool converged;
    for (mesh2d_length_polyline &polyline : mesh.polylines)
        polyline.flags &= static_cast<uint8_t>(~mesh2d_polyline_refine);
    const int status = correct_point(mesh, ends, point, converged);
    for (mesh2d_length_polyline &polyline : mesh.polylines)
        polyline.flags |= mesh2d_polyline_refine;
    TRY(status);
    length_a = mesh.polylines[0].samples.back().length_3d;
    length_b = mesh.polylines[1].samples.back().length_3d;

    if (mesh.tight_uv_mode == 2 && !converged) {
        double edge; // no place is near both ends of a long one, and the search would visit the whole face
        TRY(mesh2d_length_3d(mesh, ends[0].xyz, ends[0].size, ends[1].xyz, ends[1].size, edge));
        if (edge > 2 * (1 + length_tolerance))
            return status_ok;
        TRY(make_sampling_grid(mesh));
        node_search search = {mesh, ends};
        TRY(mesh2d_uv_sampling_search(search, point.uv));
        if (search.found < 0)
            return status_ok;
        const mesh2d_uv_sampling_node &node = mesh.sampling_grid->nodes[search.found];
        point.uv = node.uv;
        point.xyz = node.xyz;
        point.size = node.size;
        length_a = search.distances[0];
        length_b = search.distances[1];
    }
    accepted = 1;
    return status_ok;
}
