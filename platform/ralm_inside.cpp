// Which tetrahedra lie inside a surface whose triangles need not be among their sides. One inner point of each
// tetrahedron stands for it. Whoever goes from inner point to inner point crosses a closed surface on the way in,
// wherever the tetrahedra stand, so nothing can leak; the fewest crossings from the outside tell how deep one is.
#include "ralm.h"

#include <cmath>

constexpr int deepest = 2;        // crossings beyond that make no difference
constexpr double cells_each = 20; // for a triangle
constexpr int most_cells_aside = 400;
constexpr double cell_slack = 1e-6; // of a cell, against rounding

namespace
{

struct cell_range {
    int32_t first[3], last[3];
};

// The triangles of the surface in cells that have the proportions of its box.
struct surface_grid {
    const core_array<ralm_point> &points;
    const core_array<mesh_numbers<3>> &triangles;
    double low[3] = {0, 0, 0}, cell[3] = {1, 1, 1};
    int32_t n = 1;             // cells along each axis
    core_array<int32_t> start; // of the items of every cell, and the end of the last one
    core_array<int32_t> items;
    core_array<int32_t> stamps; // of each triangle: the last segment that met it
    int32_t stamp = 0;
};

} // namespace

static double coordinate(const ralm_point &p, int axis)
{
    return axis == 0 ? p.x : axis == 1 ? p.y : p.z;
}

static int32_t cell_along(const surface_grid &grid, double x)
{
    return static_cast<int32_t>(std::clamp(std::floor(x), 0.0, grid.n - 1.0));
}

// Calls visit(cell) for the cells in the box of a triangle that its plane passes.
template <class function>
static void visit_triangle(const surface_grid &grid, const mesh_numbers<3> &t, function &&visit)
{
    double v[3][3], normal[3]; // in cells
    cell_range range;
    for (int axis = 0; axis < 3; axis++) {
        for (int k = 0; k < 3; k++)
            v[k][axis] = (coordinate(grid.points[t[static_cast<size_t>(k)]], axis) - grid.low[axis]) / grid.cell[axis];
        range.first[axis] = cell_along(grid, std::min({v[0][axis], v[1][axis], v[2][axis]}) - cell_slack);
        range.last[axis] = cell_along(grid, std::max({v[0][axis], v[1][axis], v[2][axis]}) + cell_slack);
    }
    for (int i = 0; i < 3; i++) {
        const int j = (i + 1) % 3, k = (i + 2) % 3;
        normal[i] = (v[1][j] - v[0][j]) * (v[2][k] - v[0][k]) - (v[1][k] - v[0][k]) * (v[2][j] - v[0][j]);
    }
    const double reach = (0.5 + cell_slack) * (std::abs(normal[0]) + std::abs(normal[1]) + std::abs(normal[2]));
    for (int32_t x = range.first[0]; x <= range.last[0]; x++)
        for (int32_t y = range.first[1]; y <= range.last[1]; y++)
            for (int32_t z = range.first[2]; z <= range.last[2]; z++) {
                const double distance =
                    normal[0] * (x + 0.5 - v[0][0]) + normal[1] * (y + 0.5 - v[0][1]) + normal[2] * (z + 0.5 - v[0][2]);
                if (std::abs(distance) <= reach)
                    visit((x * grid.n + y) * grid.n + z);
            }
}

static int build_grid(surface_grid &grid)
{
    const int32_t count = grid.triangles.count;
    grid.n = std::clamp(static_cast<int32_t>(std::cbrt(cells_each * count)), 1, most_cells_aside);
    for (int axis = 0; axis < 3; axis++) {
        double low = INFINITY, high = -INFINITY;
        for (const mesh_numbers<3> &t : grid.triangles)
            for (const int32_t v : t) {
                low = std::min(low, coordinate(grid.points[v], axis));
                high = std::max(high, coordinate(grid.points[v], axis));
            }
        grid.low[axis] = low;
        grid.cell[axis] = std::max(high - low, 1.0) / grid.n;
    }
    CORE_TRY(grid.stamps.resize(count));
    CORE_TRY(grid.start.resize(int64_t{grid.n} * grid.n * grid.n + 1));
    int64_t total = 0;
    for (const mesh_numbers<3> &t : grid.triangles)
        visit_triangle(grid, t, [&](int32_t cell) {
            grid.start[cell]++;
            total++;
        });
    CORE_TRY(grid.items.resize(total));
    int32_t end = 0;
    for (int32_t &start : grid.start)
        start = end += start;
    for (int32_t i = 0; i < count; i++) // from the ends, which become the starts
        visit_triangle(grid, grid.triangles[i], [&](int32_t cell) { grid.items[--grid.start[cell]] = i; });
    return core_ok;
}

// ---- Crossings ----

// A triangle that is touched on its border counts, so that nothing slips through between two of them.
static bool crosses(const surface_grid &grid, const mesh_numbers<3> &t, const ralm_point &p, const ralm_point &q)
{
    const ralm_point &a = grid.points[t[0]], &b = grid.points[t[1]], &c = grid.points[t[2]];
    const auto apart = [](double a0, double b0, double c0, double p0, double q0) {
        return std::max({a0, b0, c0}) < std::min(p0, q0) || std::min({a0, b0, c0}) > std::max(p0, q0);
    };
    if (apart(a.x, b.x, c.x, p.x, q.x) || apart(a.y, b.y, c.y, p.y, q.y) || apart(a.z, b.z, c.z, p.z, q.z))
        return false;
    const int from = ralm_orientation(a, b, c, p), to = ralm_orientation(a, b, c, q);
    if (from == to)
        return false;
    const int ab = ralm_orientation(p, q, a, b), bc = ralm_orientation(p, q, b, c), ca = ralm_orientation(p, q, c, a);
    return std::min({ab, bc, ca}) >= 0 || std::max({ab, bc, ca}) <= 0;
}

static int crossings_in_cell(surface_grid &grid, int32_t cell, const ralm_point &p, const ralm_point &q)
{
    int count = 0;
    for (int32_t i = grid.start[cell]; i < grid.start[cell + 1]; i++) {
        const int32_t triangle = grid.items[i];
        if (grid.stamps[triangle] == grid.stamp)
            continue;
        grid.stamps[triangle] = grid.stamp;
        count += crosses(grid, grid.triangles[triangle], p, q);
    }
    return count;
}

// How many triangles lie between two points. Goes through the cells in slabs across the longest way.
static int count_crossings(surface_grid &grid, const ralm_point &p, const ralm_point &q)
{
    double from[3], way[3];
    int along = 0;
    for (int axis = 0; axis < 3; axis++) {
        from[axis] = (coordinate(p, axis) - grid.low[axis]) / grid.cell[axis];
        way[axis] = (coordinate(q, axis) - coordinate(p, axis)) / grid.cell[axis];
        if (std::abs(way[axis]) > std::abs(way[along]))
            along = axis;
        if (std::max(from[axis], from[axis] + way[axis]) < -cell_slack ||
            std::min(from[axis], from[axis] + way[axis]) > grid.n + cell_slack)
            return 0;
    }
    grid.stamp++;
    int count = 0;
    const double low = std::min(from[along], from[along] + way[along]) - cell_slack;
    const double high = std::max(from[along], from[along] + way[along]) + cell_slack;
    for (int32_t slab = cell_along(grid, low); slab <= cell_along(grid, high) && count < deepest; slab++) {
        const auto time = [&](double x) {
            return way[along] == 0 ? 0 : std::clamp((x - from[along]) / way[along], 0.0, 1.0);
        };
        const double enter = time(slab - cell_slack), leave = time(slab + 1 + cell_slack);
        cell_range range;
        bool outside = false;
        for (int axis = 0; axis < 3; axis++) {
            const double a = from[axis] + enter * way[axis], b = from[axis] + leave * way[axis];
            outside = outside || std::max(a, b) < -cell_slack || std::min(a, b) > grid.n + cell_slack;
            range.first[axis] = cell_along(grid, std::min(a, b) - cell_slack);
            range.last[axis] = cell_along(grid, std::max(a, b) + cell_slack);
        }
        if (outside)
            continue;
        range.first[along] = range.last[along] = slab;
        for (int32_t x = range.first[0]; x <= range.last[0]; x++)
            for (int32_t y = range.first[1]; y <= range.last[1]; y++)
                for (int32_t z = range.first[2]; z <= range.last[2]; z++)
                    count += crossings_in_cell(grid, (x * grid.n + y) * grid.n + z, p, q);
    }
    return std::min(count, deepest);
}

// ---- Depths ----

// A point inside a tetrahedron, or inside its face opposite a corner. The weights keep it off the planes and edges of
// regular meshes.
static ralm_point inner_point(const core_array<ralm_point> &points, const ralm_tetrahedron &t, int opposite = -1)
{
    constexpr double weights[4] = {0.23, 0.24, 0.26, 0.27};
    const double share = opposite < 0 ? 1 : 1 - weights[opposite];
    ralm_point sum;
    for (int k = 0; k < 4; k++) {
        const ralm_point &p = points[t.v[k]];
        const double w = k == opposite ? 0 : weights[k] / share;
        sum = {sum.x + w * p.x, sum.y + w * p.y, sum.z + w * p.z};
    }
    return {std::nearbyint(sum.x), std::nearbyint(sum.y), std::nearbyint(sum.z)};
}

// The crossings on the way to a neighbour. The straight way may leave both tetrahedra and cross what lies beside them;
// the one through their common face does not.
static int crossings_to_neighbour(surface_grid &grid, const ralm_tetrahedron &at, int k, const ralm_point &from,
                                  const ralm_point &to)
{
    const int straight = count_crossings(grid, from, to);
    if (straight == 0)
        return 0;
    const ralm_point between = inner_point(grid.points, at, k);
    return std::min(straight, count_crossings(grid, from, between) + count_crossings(grid, between, to));
}

int ralm_find_depths(const core_array<ralm_point> &points, const core_array<mesh_numbers<3>> &surface,
                     const core_array<ralm_tetrahedron> &tetrahedra, ralm_interrupt &interrupt,
                     core_array<int8_t> &depths)
{
    surface_grid grid{points, surface, {}, {}, 1, {}, {}, {}};
    CORE_TRY(build_grid(grid));
    core_array<int32_t> front, deeper; // reached without a crossing, and with one
    CORE_TRY(depths.resize(tetrahedra.count));
    for (int32_t i = 0; i < tetrahedra.count; i++) {
        const int32_t *v = tetrahedra[i].v;
        depths[i] = deepest;
        if (v[0] >= 0 && *std::min_element(v, v + 4) < ralm_corners) {
            depths[i] = 0;
            CORE_TRY(front.append(i));
        }
    }
    for (int8_t depth = 0; depth < deepest; depth++) {
        while (front.count > 0) {
            CORE_TRY(interrupt.poll());
            const ralm_tetrahedron &at = tetrahedra[front[--front.count]];
            const ralm_point from = inner_point(points, at);
            for (int k = 0; k < 4; k++) {
                const int32_t next = at.next[k];
                if (next < 0 || depths[next] < deepest)
                    continue;
                const int crossed = crossings_to_neighbour(grid, at, k, from, inner_point(points, tetrahedra[next]));
                if (crossed == 0) {
                    depths[next] = depth;
                    CORE_TRY(front.append(next));
                } else if (crossed == 1) {
                    CORE_TRY(deeper.append(next));
                }
            }
        }
        for (const int32_t next : deeper)
            if (depth + 1 < deepest && depths[next] == deepest) {
                depths[next] = static_cast<int8_t>(depth + 1);
                CORE_TRY(front.append(next));
            }
        deeper.count = 0;
    }
    return core_ok;
}
