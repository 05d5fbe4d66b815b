// From the boundary of a face to a regular grid over it: looks whether the loop allows one, and whether its cells would
// come anywhere near the sizes wanted, before it is made.
#include "facemesh/grids/structured_face.h"

#include "facemesh/metric_length.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// The metric length between two places of the normalised plane; 0 where the surface or the sizes fail.
static double metric_length(mesh2d &mesh, const vec2 &a, const vec2 &b)
{
    mesh2d_size size;
    vec3 ends[2];
    double length = 0;
    for (int e = 0; e < 2; e++)
        if (mesh2d_metric_at_uv(mesh, mesh.eval, e ? b : a, nullptr, size) != status_ok ||
            mesh2d_surface_point(mesh.eval, ends[e]) != status_ok)
            return 0;
    return mesh2d_length_3d(mesh, ends[0], size, ends[1], size, length) == status_ok ? length : 0;
}

// Whether the cells in the middle of the grid to come are anywhere near the size and the shape wanted there. A grid far
// from it would be refused in the end, but a fine boundary around coarse sizes could fill the memory before; and where
// the sizes are stretched askew to the face, cells may have sides as long as wanted and hardly any area. middles are
// the vertices in the middle of the four sides, cells the numbers of cells from side 0 to side 2 and from side 1 to
// side 3.
static bool is_worth_making(mesh2d &mesh, const structured_quad_patch &patch, const int (&middles)[4],
                            const int (&cells)[2])
{
    constexpr double shortest = 0.02, longest = 10, least_sine = 0.35; // by the metric
    const auto at = [&](int side) { return to_normalised(mesh, patch.vertices[middles[side]].uv); };
    const vec2 centre = 0.25 * (at(0) + at(1) + at(2) + at(3));
    const vec2 a = (at(2) - at(0)) / cells[0], b = (at(3) - at(1)) / cells[1];
    mesh2d_size size;
    mesh2d_metric2d m;
    if (mesh2d_metric_at_uv(mesh, mesh.eval, centre, &m, size) != status_ok)
        return false;
    const auto [least, most] = std::minmax({mesh2d_length_in(m, a), mesh2d_length_in(m, b)});
    const double area = std::sqrt(m.m11 * m.m22 - m.m12 * m.m12) * std::fabs(cross(a, b));
    return least >= shortest && most <= longest && area >= least_sine * least * most;
}

// Whether no segment of a side is much shorter than wanted.
static bool is_coarse(mesh2d &mesh, const structured_quad_patch &patch, const buffer<int> &side)
{
    constexpr double least = 0.2; // of the length wanted
    const double wanted = patch.quad_dominant ? 1 : 0.5;
    const auto at = [&](int i) { return to_normalised(mesh, patch.vertices[side[i]].uv); };
    for (int i = 1; i < side.count; i++)
        if (!(metric_length(mesh, at(i - 1), at(i)) >= least * wanted))
            return false;
    return true;
}

// Whether the grid is but a few rows between two coarse sides. Whatever the sizes want, these may be as low as the
// other two sides cut them: a pipe or a rounding needs them to show its shape, and has no room for other elements.
static bool is_strip(mesh2d &mesh, const structured_quad_patch &patch)
{
    constexpr int most_rows = 8; // which show a full circle
    for (int end = 0; end < 2 && !(patch.flags & structured_trapezoid); end++)
        if (patch.sides[end].count - 1 <= most_rows && is_coarse(mesh, patch, patch.sides[1 - end]) &&
            is_coarse(mesh, patch, patch.sides[3 - end]))
            return true;
    return false;
}

static int make_four_sided_grid(mesh2d &mesh, structured_quad_patch &patch)
{
    const auto &sides = patch.sides;
    const auto middle = [&](int side) { return sides[side][sides[side].count / 2]; };
    const int cells[2] = {std::max(sides[1].count, sides[3].count) - 1, std::max(sides[0].count, sides[2].count) - 1};
    if (is_strip(mesh, patch))
        patch.flags |= structured_strip;
    else if (!is_worth_making(mesh, patch, {middle(0), middle(1), middle(2), middle(3)}, cells))
        return status_ok;
    return patch.flags & structured_trapezoid ? structured_quad_patch_mesh_two(patch)
                                              : structured_quad_patch_mesh(patch);
}

static int make_polygon_grid(mesh2d &mesh, structured_quad_patch &patch)
{
    constexpr double first_factor = 0.7; // of cell sizes
    int columns = 0, rows = 0, rings = 0;
    double thickness = 0, factor = first_factor;
    TRY(structured_quad_patch_balance_sides(patch, columns, rows, rings, thickness, factor));
    // The sides of the block face parts of the loop with as many edges.
    const int corners[4] = {1, 1 + columns, 1 + columns + rows, 1 + 2 * columns + rows};
    const auto middle = [&](int side) { return patch.loop[corners[side] + (side % 2 == 0 ? columns : rows) / 2]; };
    const int cells[2] = {rows + 2 * rings, columns + 2 * rings};
    if (!is_worth_making(mesh, patch, {middle(0), middle(1), middle(2), middle(3)}, cells))
        return status_ok;
    TRY(structured_quad_patch_mesh_balanced(patch, columns, rows, rings, thickness, factor));
    return structured_quad_patch_write_balanced(patch, columns, rows, rings);
}

// Where the two parameters lead in the middle of the face. Where a pipe ends at another one, the bends of its end are
// sharper than its corners if an angle counts like a length.
static void find_directions(mesh2d &mesh, vec3 (&directions)[2])
{
    vec3 su, sv;
    if (!mesh.eval.surface)
        return;
    surface_eval_move(mesh.eval, to_real(mesh, {0.5, 0.5}));
    if (cad_eval_get_derivatives(mesh.eval, su, sv) != status_ok || !(length2(cross(su, sv)) > 0))
        return;
    directions[0] = su;
    directions[1] = sv;
}

int patch_mesher_structured_attempt(const patch_mesher &mesher, structured_quad_patch &patch)
{
    const patch_mesher_boundary &boundary = *mesher.boundary;
    patch.context = mesher.context;
    patch.quad_dominant = std::strcmp(mesher.element_generation, "quad_dominant") == 0;
    find_directions(*mesher.mesh, patch.directions);
    TRY(patch.vertices.resize(boundary.vertex_count + 1));
    TRY(patch.edges.resize(boundary.edge_count + 1));
    for (int i = 1; i <= boundary.vertex_count; i++)
        patch.vertices[i].uv = boundary.vertices[i].uv;
    for (int i = 1; i <= boundary.edge_count; i++)
        std::copy(boundary.edges[i].vertices, boundary.edges[i].vertices + 2, patch.edges[i].vertices);

    TRY(structured_quad_patch_check_loop(patch));
    if (!(patch.flags & structured_usable))
        return status_ok;
    return patch.flags & structured_polygon ? make_polygon_grid(*mesher.mesh, patch)
                                            : make_four_sided_grid(*mesher.mesh, patch);
}
