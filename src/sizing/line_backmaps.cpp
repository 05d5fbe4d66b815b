// The size field sampled along every curve before the curves are cut into segments. The first pass asks the size rules
// at the points of each curve's support polyline and lets the sizes of neighbouring places, and of curves that meet at
// a vertex, bound one another. Later passes take the sizes that the gradation left at the points of the curve.
#include "sizing/line_maps.h"

#include "sizing/process.h"
#include "sizing/size_edge.h"
#include "sizing/size_face.h"
#include "sizing/size_rules.h"

#include <algorithm>

constexpr int least_samples = 16;          // intervals along a curve
constexpr int smoothing_rounds = 3;        // over all curves
constexpr double smoothed_vertices = 0.01; // relative change of vertex sizes that ends them
constexpr int smoothing_sweeps = 3;        // along one curve
constexpr double smoothed_curve = 0.001;   // relative change of sizes that ends them

// ---- Sizes of CAD vertices ----

static bool is_unset(const veldra_params &params, const aniso_metric &size)
{
    return (params.anisotropic() ? size.sizes[1] : size.size()) == 0;
}

static aniso_metric plain_size(const veldra_params &params, double size)
{
    if (params.anisotropic())
        return size_isotropic_metric(size, 0);
    aniso_metric record;
    record.size() = static_cast<float>(size);
    return record;
}

// Lowers the size of a vertex, or gives it one.
static void bound_vertex(dcm &model, int point, const aniso_metric &bound)
{
    const veldra_params &params = model.run->params;
    aniso_metric &size = model.vertex_points[point].size;
    if (is_unset(params, size))
        size = bound;
    else if (params.anisotropic())
        size_combine_metrics(params, bound, size, size);
    else
        size.size() = std::min(size.size(), bound.size());
}

static const int *ends_of(const dcm_curve_spec &spec)
{
    return spec.reference ? spec.reference->vertex_points : spec.wire->vertex_points;
}

// The sizes that the caller gives for single vertices.
static int dcm_vertex_sizes_from_callbacks(dcm &model)
{
    const veldra_params &params = model.run->params;
    const auto &geometric = params.sizes.point_geometric;
    const auto &physical = params.sizes.point_size;
    const bool ask_geometric = params.geometric_mode == size_mode_local && geometric;
    const bool ask_physical = params.physical_mode == size_mode_local && physical && !params.anisotropic();
    for (int point = 0; point < model.vertex_points.count; point++) {
        const int id = model.vertex_points[point].id;
        double h = params.max_size;
        int status = status_ok;
        if (ask_geometric) {
            double unused = -1, wanted = -1;
            status = geometric.call(id, &unused, &wanted, geometric.data);
            if (status == 0 && wanted > 0)
                h = wanted;
        }
        if (ask_physical) {
            double wanted = -1;
            status = physical.call(id, &wanted, physical.data);
            if (status == 0 && wanted > 0)
                h = std::min(h, wanted);
        }
        TRY(status);
        bound_vertex(model, point, plain_size(params, size_clamp(params, h)));
    }
    return status_ok;
}

// The ends of all curves take the sizes of their vertices.
static void dcm_backmap_pin_vertex_sizes(dcm &model)
{
    for (dcm_curve_spec &spec : model.curve_specs) {
        if (spec.backmap_sizes.empty())
            continue;
        spec.backmap_sizes[0] = model.vertex_points[ends_of(spec)[0]].size;
        spec.backmap_sizes.back() = model.vertex_points[ends_of(spec)[1]].size;
    }
}

// The points that lie on no curve: those embedded in faces, which later passes take as the one before left them, and
// the corners of fixed elements, whose sides are as long as they are.
static int dcm_point_sizes_from_faces(dcm &model)
{
    const veldra_params &params = model.run->params;
    for (const dcm_face &face : model.faces)
        for (const dcm_face_point &point : face.embedded_points) {
            if (model.run->pass > 1) {
                model.vertex_points[point.point].size = model.sizes[point.point];
                continue;
            }
            size_place place{face, point.uv};
            aniso_metric size;
            int in_layer = 0;
            TRY(params.anisotropic() ? size_place_metric(place, in_layer, size) : size_place_iso(place, size.size()));
            bound_vertex(model, point.point, size);
        }
    for (const dcm_polygonal_face &face : model.polygonal_faces) {
        const int n = face.side_count;
        const auto side = [&](int k) {
            return length(model.xyz[face.points[(k + 1) % n]] - model.xyz[face.points[k]]);
        };
        for (int k = 0; k < n; k++)
            bound_vertex(model, face.points[k], plain_size(params, std::min(side(k), side((k + n - 1) % n))));
    }
    return status_ok;
}

// No vertex is coarser than the curves that end there are long; those without length don't count.
static void dcm_vertex_sizes_bound_by_curves(dcm &model)
{
    const veldra_process &run = *model.run;
    for (const dcm_curve_spec &spec : model.curve_specs) {
        const double length = spec.reference ? spec.reference->length() : spec.wire->length();
        if (!(length > 0) || (spec.reference && (spec.reference->flags & dcm_edge_degenerated)))
            continue;
        const double h = std::max(length * run.size_computation_ratio, run.params.min_size);
        for (int end = 0; end < 2; end++)
            bound_vertex(model, ends_of(spec)[end], plain_size(run.params, h));
    }
}

// ---- Sampling ----

// The places where a curve is sampled: its support points, and more between them where they lie far apart, since the
// sizes may change along a straight line.
struct curve_samples {
    buffer<curve_point> places;
    buffer<double> abscissae;
};

static int place_samples(const veldra_params &params, const double *t, const vec2 *uv, const vec3 *xyz,
                         const buffer<double> &abscissae, curve_samples &samples)
{
    const bool varies = params.geometric_mode != size_mode_none || params.physical_mode == size_mode_local;
    const double spacing = abscissae.back() / least_samples;
    for (int k = 0; k < abscissae.count; k++) {
        const double gap = k > 0 ? abscissae[k] - abscissae[k - 1] : 0;
        // A little less, so that rounding adds no place.
        const int pieces = varies && gap > spacing ? static_cast<int>(std::ceil(gap / spacing * (1 - 1e-9))) : 1;
        for (int i = 1; i < pieces; i++) {
            const double part = static_cast<double>(i) / pieces;
            const auto between = [&](const auto *values) { return values[k - 1] + (values[k] - values[k - 1]) * part; };
            TRY(samples.places.append({between(t), uv ? between(uv) : vec2{}, between(xyz)}));
            TRY(samples.abscissae.append(abscissae[k - 1] + gap * part));
        }
        TRY(samples.places.append({t[k], uv ? uv[k] : vec2{}, xyz[k]}));
        TRY(samples.abscissae.append(abscissae[k]));
    }
    return status_ok;
}

static int sample_curve(dcm &model, dcm_curve_spec &spec)
{
    const dcm_edge &reference = *spec.reference;
    curve_samples samples;
    TRY(place_samples(model.run->params, reference.support_t, reference.support_uv, reference.support_xyz,
                      reference.support_length, samples));
    const int n = samples.places.count;
    buffer<aniso_metric> share;
    TRY(share.reserve_exact(n));
    bool first = true;
    for (const int_pair &use : multimap_items(model.curves, spec.id)) {
        const dcm_edge &edge = dcm_edge_of(model, use);
        TRY(size_curve_share(reference, edge, samples.places, share));
        if (first)
            TRY(spec.backmap_sizes.copy_from(share));
        for (int k = 0; k < n && !first; k++)
            size_curve_join(edge, share[k], spec.backmap_sizes[k]);
        bound_vertex(model, reference.vertex_points[0], share[0]);
        bound_vertex(model, reference.vertex_points[1], share[n - 1]);
        first = false;
    }
    spec.backmap_abscissae.swap(samples.abscissae);
    return status_ok;
}

static int sample_wire(dcm &model, dcm_curve_spec &spec)
{
    const dcm_wire &wire = *spec.wire;
    const veldra_params &params = model.run->params;
    curve_samples samples;
    TRY(place_samples(params, wire.support_t, nullptr, wire.support_xyz, wire.support_length, samples));
    TRY(spec.backmap_sizes.resize(samples.places.count));
    for (int k = 0; k < samples.places.count; k++) {
        const curve_point &at = samples.places[k];
        aniso_metric &size = spec.backmap_sizes[k];
        TRY(params.anisotropic() ? size_wire_metric(wire, at.t, at.xyz, size)
                                 : size_wire_iso(wire, at.t, at.xyz, size.size()));
    }
    bound_vertex(model, wire.vertex_points[0], spec.backmap_sizes[0]);
    bound_vertex(model, wire.vertex_points[1], spec.backmap_sizes.back());
    spec.backmap_abscissae.swap(samples.abscissae);
    return status_ok;
}

// Takes the sizes from the points that the previous pass gave the curve.
static int recall_sizes(dcm &model, dcm_curve_spec &spec, const buffer<int> &points, const buffer<double> &abscissae)
{
    TRY(spec.backmap_sizes.resize(points.count));
    for (int k = 0; k < points.count; k++)
        spec.backmap_sizes[k] = model.sizes[points[k]];
    model.vertex_points[ends_of(spec)[0]].size = spec.backmap_sizes[0];
    model.vertex_points[ends_of(spec)[1]].size = spec.backmap_sizes.back();
    return spec.backmap_abscissae.copy_from(abscissae);
}

static int dcm_curve_compute_backmap(dcm &model, dcm_curve_spec &spec)
{
    const dcm_edge &edge = *spec.reference;
    if (model.run->pass == 1)
        return sample_curve(model, spec);
    return edge.flags & dcm_edge_remesh ? recall_sizes(model, spec, edge.points, edge.discretization.abscissae)
                                        : status_ok;
}

static int dcm_wire_compute_backmap(dcm &model, dcm_curve_spec &spec)
{
    const dcm_wire &wire = *spec.wire;
    if (model.run->pass == 1)
        return sample_wire(model, spec);
    return wire.flags & dcm_wire_remesh ? recall_sizes(model, spec, wire.points, wire.abscissae) : status_ok;
}

// ---- Smoothing ----

// Raises `change` to the largest relative difference between the sizes of two metrics.
static void compare_sizes(const aniso_metric &before, const aniso_metric &after, double &change)
{
    for (int i = 0; i < 3; i++)
        if (before.sizes[i] > 0)
            change = std::max(change, std::abs(static_cast<double>(after.sizes[i] - before.sizes[i])) /
                                          static_cast<double>(before.sizes[i]));
}

// Lets two neighbouring metrics bound each other. Answers the largest relative change.
static double dcm_smooth_backmap_step(const veldra_params &params, dcm_curve_spec &spec, int k, double rate)
{
    const double growth = rate * (spec.backmap_abscissae[k] - spec.backmap_abscissae[k - 1]);
    aniso_metric &a = spec.backmap_sizes[k - 1], &b = spec.backmap_sizes[k];
    const aniso_metric before_a = a, before_b = b;
    size_combine_metrics(params, before_a, size_grow_metric(before_b, growth), a);
    size_combine_metrics(params, before_b, size_grow_metric(before_a, growth), b);
    double change = 0;
    compare_sizes(before_a, a, change);
    compare_sizes(before_b, b, change);
    return change;
}

// The same for two isotropic sizes: the larger one comes down.
static double smooth_sizes(dcm_curve_spec &spec, int k, double rate)
{
    const double gap = spec.backmap_abscissae[k] - spec.backmap_abscissae[k - 1];
    float &a = spec.backmap_sizes[k - 1].size(), &b = spec.backmap_sizes[k].size();
    float &larger = a > b ? a : b;
    const double high = static_cast<double>(larger), low = static_cast<double>(std::min(a, b));
    if (low == 0 || gap == 0 || high <= low + rate * gap)
        return 0;
    larger = static_cast<float>(low + rate * gap);
    return (high - static_cast<double>(larger)) / high;
}

// Lowers a vertex to the size at the end of a curve. Answers the relative change.
static double lower_vertex(dcm &model, int point, const aniso_metric &end)
{
    const veldra_params &params = model.run->params;
    aniso_metric &size = model.vertex_points[point].size;
    double change = 0;
    if (params.anisotropic()) {
        compare_sizes(size, end, change);
        if (change != 0)
            size_combine_metrics(params, size, end, size);
        return change;
    }
    if (size.size() > 0)
        change = std::abs(static_cast<double>(end.size() - size.size())) / static_cast<double>(size.size());
    size.size() = std::min(size.size(), end.size());
    return change;
}

// Lets the sizes along a curve grow no faster than `rate`. Answers the relative change at its ends.
static double dcm_smooth_backmap_sizes(dcm &model, dcm_curve_spec &spec, double rate)
{
    const veldra_params &params = model.run->params;
    const int n = spec.backmap_sizes.count;
    if (n < 2)
        return 0;
    double change = INFINITY;
    for (int sweep = 0; sweep < smoothing_sweeps && change > smoothed_curve; sweep++) {
        change = 0;
        for (int i = 1; i < n; i++) {
            const int k = sweep % 2 ? n - i : i; // there and back, so that small sizes reach both ends
            change = std::max(change, params.anisotropic() ? dcm_smooth_backmap_step(params, spec, k, rate)
                                                           : smooth_sizes(spec, k, rate));
        }
    }
    return std::max(lower_vertex(model, ends_of(spec)[0], spec.backmap_sizes[0]),
                    lower_vertex(model, ends_of(spec)[1], spec.backmap_sizes[n - 1]));
}

static void smooth_curves(dcm &model)
{
    const veldra_params &params = model.run->params;
    if (params.gradation == 0 && params.volume_gradation == 0)
        return;
    double change = INFINITY;
    for (int round = 0; round < smoothing_rounds && change > smoothed_vertices; round++) {
        change = 0;
        for (dcm_curve_spec &spec : model.curve_specs)
            change = std::max(change, dcm_smooth_backmap_sizes(model, spec, params.gradation_log));
        dcm_backmap_pin_vertex_sizes(model);
    }
}

// ---- All of them ----

int dcm_compute_line_backmaps(dcm &model)
{
    const veldra_process &run = *model.run;
    TRY(size_boundary_layer_build(model));
    for (dcm_curve_spec &spec : model.curve_specs)
        TRY(spec.reference ? dcm_curve_compute_backmap(model, spec) : dcm_wire_compute_backmap(model, spec));
    TRY(dcm_point_sizes_from_faces(model));
    if (run.pass > 1)
        return status_ok;
    if (run.flags & run_size_computation)
        dcm_vertex_sizes_bound_by_curves(model);
    TRY(dcm_vertex_sizes_from_callbacks(model));
    dcm_backmap_pin_vertex_sizes(model);
    TRY(model.first_vertex_points.copy_from(model.vertex_points));
    smooth_curves(model);
    return status_ok;
}
