// A curve is registered in every cell that it touches or passes within a margin. The margin covers the tolerances of
// the sewing, so that one cell is enough to find everything that can be sewn to a point in it.
#include "kordo/xyztopo/proximity_grid.h"

#include "kordo/xyztopo/curve_measure.h"

#include <algorithm>
#include <cmath>

constexpr double aimed_cell_count = 51000;
constexpr double least_flatness = 1e-4; // a thinner model counts as this part of its largest extent
constexpr double part_of_cell = 0.9;    // the longest stretch of a curve that is registered by its box

// ---- Cells ----

static int cell_index(double x, double cell_size, int count)
{
    const double i = std::floor(x / cell_size);
    return i >= count ? count - 1 : i > 0 ? static_cast<int>(i) : 0; // also for NaN
}

namespace
{

struct cell_range {
    int low[3] = {-1, -1, -1}, high[3] = {-1, -1, -1};
    bool operator==(const cell_range &) const = default;
};

} // namespace

static cell_range cells_of_box(const kordo_model &model, const vec3 &low, const vec3 &high, double margin)
{
    const int counts[3] = {model.grid_nx, model.grid_ny, model.grid_nz};
    cell_range range;
    for (int axis = 0; axis < 3; axis++) {
        const double origin = model.box.low[axis];
        range.low[axis] = cell_index(low[axis] - margin - origin, model.grid_cell_size, counts[axis]);
        range.high[axis] = cell_index(high[axis] + margin - origin, model.grid_cell_size, counts[axis]);
    }
    return range;
}

static int cell_number(const kordo_model &model, int ix, int iy, int iz)
{
    return (ix * model.grid_ny + iy) * model.grid_nz + iz;
}

// ---- Registration ----

static int register_cells(kordo_model &model, const cell_range &range, int edge_id, int_set &cells)
{
    for (int ix = range.low[0]; ix <= range.high[0]; ix++)
        for (int iy = range.low[1]; iy <= range.high[1]; iy++)
            for (int iz = range.low[2]; iz <= range.high[2]; iz++) {
                const int cell = cell_number(model, ix, iy, iz);
                TRY(hash_stored(hash_insert(cells, cell)));
                TRY(hash_stored(hash_insert(model.grid_cells[cell], edge_id)));
            }
    return status_ok;
}

// For a curve or a wire: both have samples with a place in space.
template <class polyline> static int register_polyline(kordo_model &model, polyline &line)
{
    const double longest_part = part_of_cell * model.grid_cell_size;
    cell_range last;
    for (int i = line.first_sample; i <= line.last_sample; i++) {
        const vec3 to = line.samples[i].xyz;
        const vec3 from = i > line.first_sample ? line.samples[i - 1].xyz : to;
        // More parts than cells along the diagonal tell nothing new; a bound for points far outside the box.
        const double most_parts = 2.0 * (model.grid_nx + model.grid_ny + model.grid_nz);
        const double wanted = std::ceil(length(to - from) / longest_part);
        const int parts = wanted >= 1 ? static_cast<int>(std::min(wanted, most_parts)) : 1;
        for (int k = 0; k < parts; k++) {
            const vec3 a = from + (to - from) * (static_cast<double>(k) / parts);
            const vec3 b = from + (to - from) * (static_cast<double>(k + 1) / parts);
            const vec3 low{std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)};
            const vec3 high{std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)};
            const cell_range range = cells_of_box(model, low, high, model.grid_margin);
            if (range != last)
                TRY(register_cells(model, range, line.xyz_edge_id, line.cells));
            last = range;
        }
    }
    return status_ok;
}

// ---- Build ----

static void choose_cells(kordo_model &model)
{
    const vec3 extents = model.box.extents();
    const double largest = std::max({extents.x, extents.y, extents.z});
    const double least = least_flatness * largest;
    double wide[3];
    for (int axis = 0; axis < 3; axis++) // a flat model has one unit of thickness, as long as that suits its size
        wide[axis] = std::max(extents[axis] == 0 ? std::min(1.0, largest) : extents[axis], least);
    double size = std::cbrt(wide[0] * wide[1] * wide[2] / aimed_cell_count);
    if (!(size > 0)) {
        if (!(model.diagonal > 0))
            kordo_trace(model, 100, "Warning : computing topo on a null sized xyz domain \n");
        size = model.diagonal > 0 ? model.diagonal / 10 : 1;
    }
    int *const counts[3] = {&model.grid_nx, &model.grid_ny, &model.grid_nz};
    for (int axis = 0; axis < 3; axis++)
        *counts[axis] = wide[axis] / size > 1 ? static_cast<int>(std::min(wide[axis] / size, 1e5)) : 1;
    model.grid_cell_size = size;
}

template <class polyline> static int fill_from(kordo_model &model, const owned_row<polyline> &lines)
{
    for (polyline *line : lines) {
        if (!line)
            continue;
        hash_clear(line->cells); // they name cells of an earlier grid
        TRY(register_polyline(model, *line));
    }
    return status_ok;
}

static int fill(kordo_model &model)
{
    for (kordo_face *face : model.faces)
        if (face)
            TRY(fill_from(model, face->curves));
    return fill_from(model, model.wires);
}

// Beyond the widest tolerance, so that a cell tells all that may be sewn to a point in it.
static double wanted_margin(const kordo_model &model)
{
    constexpr double widest = 0.1; // of the model: a wider one would fill the cells with everything
    const kordo_options &options = model.process->options;
    return std::min(std::max({options.eps_topo * model.diagonal, options.sewing_tolerance.absolute,
                              options.sewing_tolerance_discrete.absolute}),
                    widest * model.diagonal);
}

static void report(const kordo_model &model)
{
    double ids = 0;
    for (const int_set &cell : model.grid_cells)
        ids += cell.count();
    kordo_trace(model, 20, "  %ld cells (%ld x %ld x %ld) of size %e : %lf ids per cell, %lf cells per id\n",
                model.grid_cells.count, model.grid_nx, model.grid_ny, model.grid_nz, model.grid_cell_size,
                ids / model.grid_cells.count, ids / std::max(1, model.xyz_edges.count()));
}

int kordo_proximity_grid_build(kordo_model &model)
{
    kordo_trace(model, 20, "Creating topological proximity information...\n");
    choose_cells(model);
    model.grid_margin = wanted_margin(model);
    TRY(model.grid_cells.make(model.grid_nx * model.grid_ny * model.grid_nz));
    const int status = fill(model);
    if (status != status_ok) {
        model.grid_cells = {};
        return status;
    }
    report(model);
    return status_ok;
}

// ---- Use ----

int kordo_proximity_grid_need(kordo_model &model)
{
    if (!model.grid_cells.empty() && model.grid_margin >= wanted_margin(model))
        return status_ok;
    const int status = kordo_proximity_grid_build(model);
    if (status != status_ok)
        kordo_trace(model, 0, "Unable to compute topological proximity information\n");
    return status;
}

int kordo_proximity_grid_cell_of_point(kordo_model &model, const vec3 &p)
{
    if (model.grid_cells.empty() && kordo_proximity_grid_build(model) != status_ok)
        return -1;
    const cell_range range = cells_of_box(model, p, p, 0);
    return cell_number(model, range.low[0], range.low[1], range.low[2]);
}

int kordo_proximity_grid_insert_curve(kordo_curve &curve)
{
    kordo_face &face = *curve.face;
    kordo_model &model = *face.model;
    if (model.grid_cells.empty())
        TRY(kordo_proximity_grid_build(model));
    TRY(register_polyline(model, curve));
    if (!face.curve_uv_grid)
        return status_ok;
    const kordo_box<vec2> box = kordo_curve_uv_box(curve);
    return grid2d_insert_box(*face.curve_uv_grid, box.low, box.high, curve.xyz_edge_id);
}

int kordo_proximity_grid_extend_curve(kordo_curve &curve, const kordo_curve &other)
{
    kordo_model &model = *curve.face->model;
    if (model.grid_cells.empty())
        return status_ok;
    for (int i = 1; i <= other.cells.count(); i++) {
        const int cell = other.cells.key(i);
        TRY(hash_stored(hash_insert(curve.cells, cell)));
        TRY(hash_stored(hash_insert(model.grid_cells[cell], curve.xyz_edge_id)));
    }
    return status_ok;
}
