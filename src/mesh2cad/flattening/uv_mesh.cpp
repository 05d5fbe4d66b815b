// Finding the triangle that holds a point of a parameter plane.
#include "foundation/geometry.h"
#include "mesh2cad/flattening/discrete_face.h"

constexpr double cells_a_triangle = 51;
constexpr double wanted_cells = 1000000; // at most
constexpr double most_cells = 1500000;
constexpr double rounding = 1e-9; // of a cell: what lies that near to its border counts for both sides

static void corners_of(const mesh2cad_uv_mesh &mesh, int t, vec2 uv[3])
{
    const int_triple &triangle = mesh.triangle(t);
    uv[0] = mesh.vertex(triangle.a).uv;
    uv[1] = mesh.vertex(triangle.b).uv;
    uv[2] = mesh.vertex(triangle.c).uv;
}

// ---- The grid ----

// The number of cells of a given size along an extent. Without extent there is one; cells without size, since the other
// extent is zero, are replaced by as many as there should be in all.
static double cells_along(double extent, double size, double wanted)
{
    if (!(extent > 0))
        return 1;
    return size > 0 ? std::clamp(std::trunc(extent / size), 1.0, 1e18) : wanted;
}

static int size_grid(mesh2cad_uv_mesh &mesh)
{
    vec2 low{INFINITY, INFINITY}, high{-INFINITY, -INFINITY};
    for (const mesh2cad_discrete_vertex &vertex : mesh.vertices) {
        for (int axis = 0; axis < 2; axis++) {
            low[axis] = std::min(low[axis], vertex.uv[axis]);
            high[axis] = std::max(high[axis], vertex.uv[axis]);
        }
    }
    const vec2 extent = high - low;
    const double wanted = std::min(cells_a_triangle * std::max(mesh.triangles.count, 4), wanted_cells);
    const double size = std::sqrt(extent.x * extent.y / wanted);
    double counts[2] = {cells_along(extent.x, size, wanted), cells_along(extent.y, size, wanted)};
    while (counts[0] * counts[1] > most_cells)
        for (double &count : counts)
            count = std::max(std::trunc(count / 4), 1.0);

    grid2d grid;
    grid.origin = low;
    for (int axis = 0; axis < 2; axis++) {
        grid.cells[axis] = static_cast<int>(counts[axis]);
        grid.cell_size[axis] = extent[axis] / counts[axis];
    }
    TRY(grid.heads.reserve_exact(grid.cells[0] * grid.cells[1]));
    TRY(grid.heads.resize(grid.cells[0] * grid.cells[1]));
    TRY(grid2d_reserve(grid, std::max(mesh.triangles.count, 1)));
    mesh.grid = std::move(grid);
    return status_ok;
}

// The values of v that a triangle takes between two values of u.
static void v_range(const vec2 uv[3], double u_low, double u_high, double &low, double &high)
{
    low = INFINITY;
    high = -INFINITY;
    for (int k = 0; k < 3; k++) {
        vec2 a = uv[k], b = uv[(k + 1) % 3];
        if (a.x > b.x)
            std::swap(a, b);
        if (b.x < u_low || a.x > u_high)
            continue;
        const double width = b.x - a.x;
        const double from = width > 0 ? std::max((u_low - a.x) / width, 0.0) : 0;
        const double to = width > 0 ? std::min((u_high - a.x) / width, 1.0) : 1;
        for (const double along : {from, to}) {
            const double v = a.y + along * (b.y - a.y);
            low = std::min(low, v);
            high = std::max(high, v);
        }
    }
}

// Registers a triangle in the cells that it meets, column by column: a thin slanted one would else fill its whole box.
static int insert_triangle(mesh2cad_uv_mesh &mesh, int t)
{
    grid2d &grid = mesh.grid;
    vec2 uv[3];
    corners_of(mesh, t, uv);
    const auto [left, right] = std::minmax({uv[0].x, uv[1].x, uv[2].x});
    const vec2 margin = rounding * grid.cell_size;
    const int last = grid.index(0, right + margin.x);
    for (int column = grid.index(0, left - margin.x); column <= last; column++) {
        const double start = grid.origin.x + column * grid.cell_size.x;
        double low, high;
        v_range(uv, start - margin.x, start + grid.cell_size.x + margin.x, low, high);
        const double middle = start + 0.5 * grid.cell_size.x;
        if (low <= high)
            TRY(grid2d_insert_box(grid, {middle, low - margin.y}, {middle, high + margin.y}, t));
    }
    return status_ok;
}

int mesh2cad_uv_mesh_build_grid(mesh2cad_uv_mesh &mesh)
{
    mesh.grid = {};
    if (mesh.vertices.empty())
        return status_ok;
    TRY(size_grid(mesh));
    for (int t = 1; t <= mesh.triangles.count; t++)
        TRY(insert_triangle(mesh, t));
    return status_ok;
}

int mesh2cad_uv_mesh::copy_from(const mesh2cad_uv_mesh &other)
{
    const grid2d &from = other.grid;
    std::copy_n(from.cells, 2, grid.cells);
    grid.cell_size = from.cell_size;
    grid.origin = from.origin;
    TRY(grid.heads.copy_from(from.heads));
    TRY(grid.entries.copy_from(from.entries));
    TRY(triangles.copy_from(other.triangles));
    return vertices.copy_from(other.vertices);
}

// ---- Location ----

// Whether a triangle, of either orientation, holds a point, its border included; one without area holds none.
static bool holds(const vec2 uv[3], const vec2 &p)
{
    const double area = orient2d(uv[0], uv[1], uv[2]), sign = area > 0 ? 1 : -1;
    return area != 0 && sign * orient2d(p, uv[1], uv[2]) >= 0 && sign * orient2d(uv[0], p, uv[2]) >= 0 &&
           sign * orient2d(uv[0], uv[1], p) >= 0;
}

static double distance2(const vec2 uv[3], const vec2 &p)
{
    double where;
    return std::min({point_segment_dist2_2d(p, uv[0], uv[1], where), point_segment_dist2_2d(p, uv[1], uv[2], where),
                     point_segment_dist2_2d(p, uv[2], uv[0], where)});
}

// The triangle of a cell that holds a point, else the nearest one; 0 in an empty cell.
static int locate_in_cell(const mesh2cad_uv_mesh &mesh, int cell, const vec2 &p)
{
    int nearest = 0;
    double least = INFINITY;
    for (int id = mesh.grid.next_in_cell(cell, 0); id; id = mesh.grid.next_in_cell(cell, id)) {
        const int t = mesh.grid.item(id);
        vec2 uv[3];
        corners_of(mesh, t, uv);
        if (holds(uv, p))
            return t;
        const double distance = distance2(uv, p);
        if (!nearest || distance < least) {
            nearest = t;
            least = distance;
        }
    }
    return nearest;
}

int mesh2cad_uv_mesh_locate(const mesh2cad_uv_mesh &mesh, const vec2 &uv)
{
    const grid2d &grid = mesh.grid;
    if (grid.heads.empty() || mesh.triangles.empty())
        return 0;
    const int ci = grid.index(0, uv.x), cj = grid.index(1, uv.y), columns = grid.cells[0], rows = grid.cells[1];
    for (int ring = 0; ring <= std::max(columns, rows); ring++) {
        for (int i = std::max(ci - ring, 0); i <= std::min(ci + ring, columns - 1); i++) {
            const int step = ring == 0 || std::abs(i - ci) == ring ? 1 : 2 * ring; // only the rim is new
            for (int j = cj - ring; j <= cj + ring; j += step)
                if (const int t = j >= 0 && j < rows ? locate_in_cell(mesh, i * rows + j, uv) : 0)
                    return t;
        }
    }
    return 0;
}
