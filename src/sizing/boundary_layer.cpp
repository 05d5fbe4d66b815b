// Metrics near edges with boundary layers. A grid holds the segments of those edges, each in all the cells that its
// layers reach, so that one look at the cell of a point finds every edge that may have a say there.
#include "sizing/boundary_layer.h"

#include "foundation/geometry.h"
#include "sizing/dcm_specs.h"
#include "sizing/process.h"
#include "sizing/size_edge.h"
#include "sizing/size_rules.h"

#include <algorithm>

constexpr double straight_tolerance = 1e-3; // of the first height: how far points may lie off the segment across them
constexpr int most_points_across = 100;

static void reached_box(const void *owner, int segment, vec3 &low, vec3 &high)
{
    const boundary_layer_set &set = *static_cast<const boundary_layer_set *>(owner);
    const boundary_layer_segment &s = set.segments[segment];
    const double reach = set.curves[s.curve].layers.thickness;
    for (int i = 0; i < 3; i++) {
        low[i] = std::min(s.ends[0][i], s.ends[1][i]) - reach;
        high[i] = std::max(s.ends[0][i], s.ends[1][i]) + reach;
    }
}

static int read_curves(const dcm &model, boundary_layer_set &set)
{
    for (const dcm_curve_spec &spec : model.curve_specs) {
        if (!spec.reference) // a wire
            continue;
        boundary_layer_curve curve;
        TRY(dcm_ask_layers(*model.run, *spec.reference, curve.layers));
        if (curve.layers.layer_count < 1)
            continue;
        curve.cad = spec.reference->cad;
        double height = curve.layers.first_height;
        for (int i = 0; i <= curve.layers.layer_count; i++, height *= curve.layers.growth)
            curve.layers.thickness += height;
        TRY(set.curves.append(curve));
    }
    return status_ok;
}

// The last point up to which one segment from `first` stands for the polyline. Edges may have far more points than
// their shape needs, and each segment costs time wherever its layers reach.
static int end_of_straight_part(const vec3 *points, int first, int count, double tolerance)
{
    int last = first + 1;
    const auto is_straight = [&](int end) {
        double t;
        for (int i = first + 1; i < end; i++)
            if (point_segment_dist2(points[i], points[first], points[end], t) > tolerance * tolerance)
                return false;
        return true;
    };
    while (last + 1 < count && last - first < most_points_across && is_straight(last + 1))
        last++;
    return last;
}

static int read_segments(boundary_layer_set &set)
{
    TRY(set.segments.append({}));
    for (int c = 0; c < set.curves.count; c++) {
        int32_t count = 0;
        const double *t = nullptr, *uv = nullptr, *xyz = nullptr;
        TRY(orvel_cad_edge_get_support_vertices(set.curves[c].cad, &count, &t, &uv, &xyz));
        if (count < 2 || !t || !uv || !xyz)
            return status_error;
        const vec3 *points = reinterpret_cast<const vec3 *>(xyz);
        const double tolerance = straight_tolerance * set.curves[c].layers.first_height;
        for (int i = 0, next; i + 1 < count; i = next) {
            next = end_of_straight_part(points, i, count, tolerance);
            const vec3 along = unit(points[next] - points[i]);
            boundary_layer_segment segment{{points[i], points[next]}, c, {}};
            segment.directions.weight = 1;
            metric_set_directions(segment.directions, along, size_perpendicular(along));
            if (length2(along) > 0)
                TRY(set.segments.append(segment));
        }
    }
    return status_ok;
}

int size_boundary_layer_build(dcm &model)
{
    veldra_params &params = model.run->params;
    const bool wanted = params.anisotropic() && params.physical_mode == size_mode_local &&
                        params.sizes.boundary_layer && !model.run->structured_boundary_layers;
    if (!wanted || params.boundary_layers)
        return status_ok;
    auto set = owned<boundary_layer_set>::make();
    if (!set)
        return status_no_memory;
    TRY(read_curves(model, *set));
    if (!set->curves.empty()) {
        TRY(read_segments(*set));
        set->grid = nested_grid_new(model.min, model.max, set->segments.count - 1, {set.get(), reached_box});
        if (!set->grid)
            return status_no_memory;
        for (int segment = 1; segment < set->segments.count; segment++) {
            vec3 low, high;
            reached_box(set.get(), segment, low, high);
            if (nested_grid_insert_box(*set->grid, segment, low, high) != 0)
                return status_no_memory;
        }
    }
    params.boundary_layers = std::move(set);
    return status_ok;
}

// Height of the layer at a distance from the edge, which lies within them.
static double layer_height(const mesh2d_layer_spec &layers, double distance)
{
    double height = layers.first_height, top = height;
    if (distance <= height)
        return height;
    do {
        height *= layers.growth;
        top += height;
    } while (top <= distance);
    return height;
}

// The metric at a distance from a segment, within its layers.
static aniso_metric metric_beside(const veldra_params &params, const boundary_layer_segment &s, double distance)
{
    const mesh2d_layer_spec &layers = params.boundary_layers->curves[s.curve].layers;
    aniso_metric out = s.directions;
    out.sizes[0] = static_cast<float>(layers.tangential_size > 0 ? layers.tangential_size : params.max_size);
    out.sizes[1] = out.sizes[2] = static_cast<float>(layer_height(layers, distance));
    return out;
}

int size_boundary_layer_nearest(const veldra_params &params, const vec3 &xyz, int &found, aniso_metric &out)
{
    found = 0;
    if (!params.boundary_layers || params.boundary_layers->curves.empty())
        return status_ok;
    const boundary_layer_set &set = *params.boundary_layers;
    // Calls visit(segment, its distance) for every segment whose layers hold the point.
    const auto for_each_layer = [&](auto visit) {
        nested_grid_box_iter it;
        nested_grid_box_iter_begin(it, *set.grid, xyz, xyz); // the segments are stored as far as their layers reach
        while (nested_grid_box_iter_next(it)) {
            double t = 0;
            const boundary_layer_segment &s = set.segments[it.item()];
            const double distance = std::sqrt(point_segment_dist2(xyz, s.ends[0], s.ends[1], t));
            if (distance < set.curves[s.curve].layers.thickness)
                visit(s, distance);
        }
    };
    const boundary_layer_segment *nearest = nullptr;
    double nearest_distance = INFINITY;
    for_each_layer([&](const boundary_layer_segment &segment, double distance) {
        if (distance < nearest_distance) {
            nearest = &segment;
            nearest_distance = distance;
        }
    });
    if (!nearest)
        return status_ok;
    found = 1;
    out = metric_beside(params, *nearest, nearest_distance);
    for_each_layer([&](const boundary_layer_segment &segment, double distance) {
        if (&segment != nearest)
            size_combine_metrics(params, out, metric_beside(params, segment, distance), out);
    });
    return status_ok;
}
