// Apexes on distorted parameterisations, where the metric of the plane says little about lengths: the point is moved by
// lengths in space alone, and as a last resort looked for among the nodes of a fine sampling grid.
#include "facemesh/front.h"

#include <algorithm>
#include <cmath>

// Places the apex of a new triangle so that its edges from both base vertices have length 1 in
// space. It starts from the apex that the metrics suggest, then corrects it step by step,
// measuring both edges into the first two polylines of the mesh after each move. In mode 2 a point
// that doesn't settle gives way to a node of a sampling grid, which is made on first need, stays
// with the mesh and evaluates nodes only when a search visits them.
constexpr int iteration_limit = 20;
constexpr double length_tolerance = 0.03;
constexpr double interval = 0.0005;             // of the sampling grid, over the shorter side of the box
// The full grid of a square box, 2000 intervals and so 2001 nodes each way, just fits.
constexpr int largest_node_count = 2001 * 2001; // evaluated on one face
// Caps the count before the cast to int, which a long thin box could otherwise overflow.
constexpr int largest_interval_count = 1 << 30;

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
        // A box of 1.0003 by 1 has cells of 0.0005 and floor(2000.6) = 2000 intervals across,
        // stretched here to 0.00050015 so that the last node lies on the border.
        grid->cell_width = extent.x / grid->nx;
        grid->cell_height = extent.y / grid->ny;
    }
    TRY(grid->nodes.append({})); // node 0 stands for "none"
    TRY(grid->keys.append(0));
    TRY(grid->slots.resize(1024));
    // Handed over only when complete, so a failure on the way leaves the mesh without a grid and
    // the next call tries again.
    mesh.sampling_grid = std::move(grid);
    return status_ok;
}

// Linear probing: gives the slot that holds the key, or the first empty one for the caller to
// fill. The loop is sure to end because find_node keeps at least half of the slots empty.
static int &slot_of(mesh2d_uv_sampling_grid &grid, int64_t key)
{
    const uint32_t mask = static_cast<uint32_t>(grid.slots.count) - 1; // a power of two
    uint32_t at = static_cast<uint32_t>(static_cast<uint64_t>(key) * 0x9e3779b97f4a7c15u >> 32) & mask;
    while (grid.slots[static_cast<int>(at)] && grid.keys[grid.slots[static_cast<int>(at)]] != key)
        at = (at + 1) & mask;
    return grid.slots[static_cast<int>(at)];
}

// The node at (i, j), made when it is visited first; 0 when the face has had its share of nodes.
static int find_node(mesh2d &mesh, int i, int j, int &node)
{
    mesh2d_uv_sampling_grid &grid = *mesh.sampling_grid;
    const int64_t key = static_cast<int64_t>(i) << 32 | j;
    node = slot_of(grid, key);
    if (node || grid.nodes.count > largest_node_count)
        return status_ok;
    // With 1024 slots this happens at a count of 512. The nodes are entered anew because the mask
    // changes with the size; node 0 is left out, since 0 marks an empty slot.
    if (2 * grid.nodes.count >= grid.slots.count) {
        buffer<int> larger;
        TRY(larger.resize(2 * grid.slots.count));
        grid.slots = std::move(larger);
        for (int n = 1; n < grid.nodes.count; n++)
            slot_of(grid, grid.keys[n]) = n;
    }
    // Room for the key comes first: once the node is appended, adding its key can't fail, and both
    // arrays stay in step.
    TRY(grid.keys.reserve(grid.keys.count + 1));
    mesh2d_uv_sampling_node made;
    made.uv = mesh.box_min + vec2{i * grid.cell_width, j * grid.cell_height};
    TRY(grid.nodes.append(made));
    (void)grid.keys.append(key);
    node = grid.nodes.count - 1;
    slot_of(grid, key) = node;
    return status_ok;
}

static int evaluate_node(mesh2d &mesh, mesh2d_uv_sampling_node &node)
{
    if (node.flags & mesh2d_node_evaluated)
        return status_ok;
    // Set before the work, so a failure isn't tried again. A second call then returns status_ok,
    // and only mesh2d_node_failed tells that the values are no good.
    node.flags |= mesh2d_node_evaluated;
    if (mesh2d_metric_at_uv(mesh, mesh.eval, node.uv, nullptr, node.size) != status_ok)
        node.flags |= mesh2d_node_failed;
    const int status = mesh2d_surface_point(mesh.eval, node.xyz);
    if (status != status_ok)
        node.flags |= mesh2d_node_failed;
    return status;
}

// Whether a node lies at unit distance from both ends; the distances are those found.
static bool is_at_unit_distance(const mesh2d &mesh, const mesh2d_length_end ends[2],
                                const mesh2d_uv_sampling_node &node, double distances[2])
{
    for (int k = 0; k < 2; k++)
        if (mesh2d_length_3d(mesh, ends[k].xyz, ends[k].size, node.xyz, node.size, distances[k]) != status_ok ||
            !(std::fabs(distances[k] - 1) <= length_tolerance))
            return false;
    return true;
}

// Looks around a place in growing squares of nodes for one at unit distance from both ends; found is 0 without.
static int search_nodes(mesh2d &mesh, const mesh2d_length_end ends[2], const vec2 &start, int &found,
                        double distances[2])
{
    found = 0;
    const mesh2d_uv_sampling_grid &grid = *mesh.sampling_grid;
    if (grid.nx == 0 || grid.ny == 0)
        return status_ok;
    const vec2 d = start - mesh.box_min;
    const int i0 = static_cast<int>(std::clamp<double>(d.x / grid.cell_width, 0, grid.nx));
    const int j0 = static_cast<int>(std::clamp<double>(d.y / grid.cell_height, 0, grid.ny));
    bool exhausted = false;
    const auto test = [&](int i, int j) {
        int node;
        TRY(find_node(mesh, i, j, node));
        exhausted = node == 0;
        if (exhausted)
            return status_ok;
        mesh2d_uv_sampling_node &candidate = mesh.sampling_grid->nodes[node];
        (void)evaluate_node(mesh, candidate); // one that fails is left out
        if (!(candidate.flags & mesh2d_node_failed) && is_at_unit_distance(mesh, ends, candidate, distances))
            found = node;
        return status_ok;
    };
    TRY(test(i0, j0));
    bool inside = true;
    // The search takes the first node that fits, not the best one, and ends when a whole square
    // lies outside the grid.
    for (int r = 1; inside && !found && !exhausted; r++) {
        inside = false;
        for (int side = 0; side < 4; side++) { // rows below and above, columns left and right between them
            const bool row = side < 2;
            const int at = (row ? j0 : i0) + (side % 2 ? r : -r);
            if (at < 0 || at > (row ? grid.ny : grid.nx))
                continue;
            // Rows take the corners and columns leave them out, so no node is tested twice: r = 1
            // gives 3 + 3 + 1 + 1 = 8 nodes, r = 2 gives 5 + 5 + 3 + 3 = 16.
            const int low = std::max(row ? i0 - r : j0 - r + 1, 0);
            const int high = std::min(row ? i0 + r : j0 + r - 1, row ? grid.nx : grid.ny);
            inside = inside || low <= high;
            for (int along = low; along <= high; along++) {
                TRY(test(row ? along : at, row ? at : along));
                if (found || exhausted)
                    return status_ok;
            }
        }
    }
    return status_ok;
}

// ---- Placement ----

static int move_and_measure(mesh2d &mesh, const mesh2d_length_end ends[2], mesh2d_front_point &point, const vec2 &uv)
{
    point.uv = uv;
    // The metric comes first, since it brings the evaluator to uv, where mesh2d_surface_point then
    // reads.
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
    // At most 19 moves, each after a test of the lengths. The polylines must be measured before
    // the first, as the test reads their last samples.
    for (int iteration = 1; iteration < iteration_limit; iteration++) {
        if (has_unit_lengths(mesh))
            return status_ok;
        vec2 from_a, from_b;
        mesh2d_polyline_unit_point_3d(mesh.polylines[0], ends[0].uv, point.uv, from_a);
        mesh2d_polyline_unit_point_3d(mesh.polylines[1], ends[1].uv, point.uv, from_b);
        // Each polyline proposes the place at unit length from its own end; (0.4, 0.6) and (0.6,
        // 0.8) give (0.5, 0.7). Leaving the box ends the loop with the point at its last measured
        // place.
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
    // accepted isn't written on this way out, nor when the grid yields nothing, so the caller must
    // have set it to 0.
    if (!mesh2d_point_in_box(mesh, uv))
        return status_ok;
    TRY(move_and_measure(mesh, ends, point, uv));

    bool converged;
    for (mesh2d_length_polyline &polyline : mesh.polylines)
        polyline.flags &= static_cast<uint8_t>(~mesh2d_polyline_refine);
    // The status is held back until the refine flags are on again; returning at once would leave
    // them off for later measurements.
    const int status = correct_point(mesh, ends, point, converged);
    for (mesh2d_length_polyline &polyline : mesh.polylines)
        polyline.flags |= mesh2d_polyline_refine;
    TRY(status);
    length_a = mesh.polylines[0].samples.back().length_3d;
    length_b = mesh.polylines[1].samples.back().length_3d;

    const int mode = static_cast<int>((mesh.flags & mesh2d_tight_mode_mask) >> mesh2d_tight_mode_shift);
    // In other modes a point that didn't converge is accepted with the lengths it has reached.
    if (mode == 2 && !converged) {
        TRY(make_sampling_grid(mesh));
        int found;
        double distances[2];
        TRY(search_nodes(mesh, ends, point.uv, found, distances));
        if (!found)
            return status_ok;
        const mesh2d_uv_sampling_node &node = mesh.sampling_grid->nodes[found];
        point.uv = node.uv;
        point.xyz = node.xyz;
        point.size = node.size;
        length_a = distances[0];
        length_b = distances[1];
    }
    accepted = 1;
    return status_ok;
}
