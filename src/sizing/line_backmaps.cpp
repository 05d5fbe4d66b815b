// The size field sampled along every curve before the curves are cut into segments. The first pass asks the size rules
// at the points of each curve's support polyline, and between them where the sizes don't change linearly; then it lets
// the sizes of neighbouring places, and of curves that meet at a vertex, bound one another. Later passes take the sizes
// that a gradation or an update left at the points of the curve.
#include "sizing/line_maps.h"

#include "sizing/process.h"
#include "sizing/size_edge.h"
#include "sizing/size_face.h"
#include "sizing/size_rules.h"
#include "sizing/size_threads.h"
#include "sizing/size_update.h"

#include <algorithm>

constexpr int least_probes = 64;           // along a curve, where sizes may change
constexpr int most_probes = 4096;          // in search of narrow zones
constexpr double narrowest_zone = 0.125;   // of an element: zones of the caller's sizes are found from there on
constexpr double straight = 0.05;          // relative departure from a line that sizes are free to have
constexpr double finest = 0.25;            // of an element: sizes are followed no closer
constexpr int most_halvings = 20;          // of the way between two support points
constexpr int smoothing_rounds = 3;        // over all curves
constexpr double smoothed_vertices = 0.01; // relative change of vertex sizes that ends them
constexpr int smoothing_sweeps = 3;        // along one curve
constexpr double smoothed_curve = 0.001;   // relative change of sizes that ends them
constexpr double free_growth = 0.7;        // from a vertex with a size of its own into its curves, without a gradation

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
        double h = params.max_size, unused = -1;
        if (ask_geometric)
            TRY(params.lower(h, geometric, id, &unused));
        if (ask_physical)
            TRY(params.lower(h, physical, id));
        bound_vertex(model, point, plain_size(params, size_clamp_given(params, h)));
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
            if (model.run->sizes_come_from_points()) {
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

namespace
{

struct size_sample {
    curve_point place;
    double abscissa = 0;
    aniso_metric size;
    bool kept = false;
    bool open = false; // the stretch before it is to be looked into
};

} // namespace

// The size along a way; across all directions where it leads nowhere, as at a pole.
static double size_towards(const veldra_params &params, const size_sample &sample, const vec3 &way)
{
    const aniso_metric &size = sample.size;
    if (!params.anisotropic())
        return static_cast<double>(size.size());
    if (length2(way) == 0)
        return static_cast<double>(std::min({size.sizes[0], size.sizes[1], size.sizes[2]}));
    return metric_size_along(size, unit(way));
}

// Whether a zone of other sizes may hide between two places. probe is the length of the curve over least_probes.
static bool may_hide_zone(const veldra_params &params, const size_sample &a, const size_sample &b, double probe)
{
    const double distance = b.abscissa - a.abscissa;
    const vec3 way = b.place.xyz - a.place.xyz;
    if (distance > probe || params.physical_mode != size_mode_local)
        return distance > probe;
    const double size = std::min(size_towards(params, a, way), size_towards(params, b, way));
    return distance > std::max(narrowest_zone * size, probe * least_probes / most_probes);
}

// Whether the size in the middle of two places departs from the line between theirs.
static bool departs(const veldra_params &params, const size_sample &a, const size_sample &middle, const size_sample &b)
{
    const vec3 way = b.place.xyz - a.place.xyz;
    const double on_line = 0.5 * (size_towards(params, a, way) + size_towards(params, b, way));
    const double size = size_towards(params, middle, way);
    return std::abs(size - on_line) > straight * std::min(size, on_line);
}

// Asks for the sizes at places along a curve, in the order of their abscissae: the rules, or in an update what the
// points of the curve had and the function in space.
static int ask_sizes(const dcm &model, const dcm_curve_spec &spec, buffer<size_sample> &samples)
{
    const veldra_params &params = model.run->params;
    if (model.run->sizes_come_from_points()) {
        int j = 1;
        for (size_sample &sample : samples) {
            while (j < spec.backmap_abscissae.count - 1 && spec.backmap_abscissae[j] < sample.abscissa)
                j++;
            sample.size = dcm_backmap_size(params, spec, j, sample.abscissa);
            TRY(size_take_update(params, sample.place.xyz, model.run->flags & run_graded, sample.size));
        }
        return status_ok;
    }
    buffer<curve_point> places;
    buffer<aniso_metric> sizes;
    TRY(places.reserve_exact(samples.count));
    for (const size_sample &sample : samples)
        TRY(places.append(sample.place));
    TRY(size_curve(model, spec, places, sizes));
    for (int k = 0; k < samples.count; k++)
        samples[k].size = sizes[k];
    return status_ok;
}

static size_sample between(const size_sample &a, const size_sample &b)
{
    size_sample middle;
    middle.place = {0.5 * (a.place.t + b.place.t), 0.5 * (a.place.uv + b.place.uv), 0.5 * (a.place.xyz + b.place.xyz)};
    middle.abscissa = 0.5 * (a.abscissa + b.abscissa);
    return middle;
}

// Puts a sample into the middle of every open stretch. Where its size departs from the line, both halves stay open
// while they are longer than the elements there.
static int halve_stretches(const dcm &model, const dcm_curve_spec &spec, double probe, buffer<size_sample> &samples,
                           bool &any)
{
    const veldra_params &params = model.run->params;
    buffer<size_sample> middles;
    for (int k = 1; k < samples.count; k++)
        if (samples[k].open)
            TRY(middles.append(between(samples[k - 1], samples[k])));
    any = !middles.empty();
    if (!any)
        return status_ok;
    TRY(ask_sizes(model, spec, middles));

    buffer<size_sample> halved;
    TRY(halved.reserve_exact(samples.count + middles.count));
    TRY(halved.append(samples[0]));
    for (int k = 1, next = 0; k < samples.count; k++) {
        size_sample &a = halved.back(), &b = samples[k];
        if (b.open) {
            size_sample &middle = middles[next++];
            middle.kept = departs(params, a, middle, b);
            a.kept = a.kept || middle.kept;
            b.kept = b.kept || middle.kept;
            const double half = b.abscissa - middle.abscissa;
            const vec3 way = b.place.xyz - a.place.xyz;
            const auto is_long = [&](const size_sample &end) {
                return half > finest * std::min(size_towards(params, middle, way), size_towards(params, end, way));
            };
            middle.open = may_hide_zone(params, a, middle, probe) || (middle.kept && is_long(a));
            b.open = may_hide_zone(params, middle, b, probe) || (middle.kept && is_long(b));
            TRY(halved.append(middle));
        }
        TRY(halved.append(b));
    }
    samples.swap(halved);
    return status_ok;
}

// Support points that lie close together already follow the curve, and with it what its curvature asks for.
static int support_samples(const dcm &model, const dcm_curve_spec &spec, double probe, buffer<size_sample> &samples)
{
    const dcm_edge *edge = spec.reference;
    const buffer<double> &abscissae = edge ? edge->support_length : spec.wire->support_length;
    const double *t = edge ? edge->support_t : spec.wire->support_t;
    const vec3 *xyz = edge ? edge->support_xyz : spec.wire->support_xyz;
    TRY(samples.reserve_exact(abscissae.count));
    for (int k = 0; k < abscissae.count; k++) {
        const curve_point place{t[k], edge ? edge->support_uv[k] : vec2{}, xyz[k]};
        TRY(samples.append({place, abscissae[k], {}, true}));
    }
    TRY(ask_sizes(model, spec, samples));
    for (int k = 1; k < samples.count; k++)
        samples[k].open = may_hide_zone(model.run->params, samples[k - 1], samples[k], probe);
    return status_ok;
}

static int sample_curve(const dcm &model, dcm_curve_spec &spec)
{
    const veldra_params &params = model.run->params;
    const bool is_pole = spec.reference && spec.reference->flags & dcm_edge_degenerated; // its length is rounding
    const bool varies =
        !is_pole && (params.geometric_mode != size_mode_none || params.physical_mode == size_mode_local);
    const double probe = (spec.reference ? spec.reference->length() : spec.wire->length()) / least_probes;
    buffer<size_sample> samples;
    TRY(support_samples(model, spec, probe, samples));
    bool any = varies;
    for (int i = 0; i < most_halvings && any; i++)
        TRY(halve_stretches(model, spec, probe, samples, any));
    spec.backmap_sizes.clear();
    spec.backmap_abscissae.clear();
    for (const size_sample &sample : samples)
        if (sample.kept) {
            TRY(spec.backmap_sizes.append(sample.size));
            TRY(spec.backmap_abscissae.append(sample.abscissa));
        }
    return status_ok;
}

static void bound_ends(dcm &model, const dcm_curve_spec &spec)
{
    bound_vertex(model, ends_of(spec)[0], spec.backmap_sizes[0]);
    bound_vertex(model, ends_of(spec)[1], spec.backmap_sizes.back());
}

static int sample_curves(dcm &model)
{
    TRY(size_curves_in_parallel(*model.run, model.curve_specs.count,
                                [&](int i) { return sample_curve(model, model.curve_specs[i]); }));
    for (const dcm_curve_spec &spec : model.curve_specs)
        bound_ends(model, spec);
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

// The sizes of an update may be too large to show the shape of the faces around a curve.
static void keep_shapes(dcm &model, dcm_curve_spec &spec)
{
    if (spec.wire || model.run->params.anisotropic())
        return;
    for (aniso_metric &size : spec.backmap_sizes) {
        const float wanted = size.size();
        for (const int_pair &use : multimap_items(model.curves, spec.id))
            size.size() = std::min(size.size(), size_lower_to_show_shape(model.faces[use.a], wanted));
    }
    bound_ends(model, spec);
}

static int update_curve(dcm &model, dcm_curve_spec &spec)
{
    const veldra_process &run = *model.run;
    if (!(spec.wire ? spec.wire->flags & dcm_wire_remesh : spec.reference->flags & dcm_edge_remesh))
        return status_ok;
    TRY(spec.wire ? recall_sizes(model, spec, spec.wire->points, spec.wire->abscissae)
                  : recall_sizes(model, spec, spec.reference->points, spec.reference->discretization.abscissae));
    if (!(run.flags & run_update))
        return status_ok;
    if (run.params.sizes.xyz_size || run.params.sizes.xyz_metric || run.params.boundary_layers) { // for any place
        TRY(sample_curve(model, spec));
        bound_ends(model, spec);
    }
    keep_shapes(model, spec);
    return status_ok;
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

// Lets the size of an end bound those beside it, up to where the curve has a smaller one. Support points may lie so
// close to the end that no element would see its size.
static void spread_end_size(const veldra_params &params, dcm_curve_spec &spec, int end)
{
    const int n = spec.backmap_sizes.count;
    double change = INFINITY;
    for (int i = 1; i < n && change > 0; i++) {
        const int k = end == 0 ? i : n - i;
        change = params.anisotropic() ? dcm_smooth_backmap_step(params, spec, k, free_growth)
                                      : smooth_sizes(spec, k, free_growth);
    }
}

// Vertices whose size fell below that of their curves have one of their own.
static void spread_vertex_sizes(dcm &model, const buffer<aniso_metric> &of_curves)
{
    for (dcm_curve_spec &spec : model.curve_specs)
        for (int end = 0; end < 2; end++) {
            const int point = ends_of(spec)[end];
            double change = 0;
            compare_sizes(of_curves[point], model.vertex_points[point].size, change);
            if (change > 0)
                spread_end_size(model.run->params, spec, end);
        }
}

static void smooth_curves(dcm &model)
{
    const veldra_params &params = model.run->params;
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
    if (run.pass > 1 && !run.sizes_come_from_points())
        return status_ok; // the rules want what they wanted in the first pass
    TRY(size_boundary_layer_build(model));
    if (!run.sizes_come_from_points())
        TRY(sample_curves(model));
    for (int i = 0; run.sizes_come_from_points() && i < model.curve_specs.count; i++) {
        TRY(veldra_check_interrupt(run));
        TRY(update_curve(model, model.curve_specs[i]));
    }
    TRY(dcm_point_sizes_from_faces(model));
    if (run.sizes_come_from_points())
        return status_ok;
    buffer<aniso_metric> of_curves;
    TRY(of_curves.reserve_exact(model.vertex_points.count));
    for (const auto &vertex : model.vertex_points)
        TRY(of_curves.append(vertex.size));
    if (run.size_computation & 1)
        dcm_vertex_sizes_bound_by_curves(model);
    TRY(dcm_vertex_sizes_from_callbacks(model));
    dcm_backmap_pin_vertex_sizes(model);
    if (run.params.graded())
        smooth_curves(model);
    else
        spread_vertex_sizes(model, of_curves);
    return status_ok;
}
