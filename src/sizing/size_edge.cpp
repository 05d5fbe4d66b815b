// Sizes along curves. The geometric rule follows the curvature of the curve in space, the physical one the user's edge
// sizes, and ridges have a size of their own. Metrics follow the tangent: only the size along the curve is bounded by
// its geometry.
#include "sizing/size_edge.h"

#include "sizing/cad_eval.h"
#include "sizing/process.h"
#include "sizing/size_face.h"
#include "sizing/size_rules.h"

#include <algorithm>

constexpr float edge_weight = 2, wire_weight = 1; // which frame wins when metrics are combined

namespace
{

// What the rules need of a curve at one place. Those named after edges hold for wires too.
struct curve_place {
    const dcm_edge *edge;
    const dcm_wire *wire;
    double t;
    vec2 uv;  // on the edge's face
    vec3 xyz; // of a wire

    const dcm &model() const { return edge ? *edge->face->model : *wire->model; }
    const veldra_params &params() const { return model().run->params; }
    const dcm_curve_spec &spec() const { return model().curve_specs[edge ? edge->curve_index : wire->curve_index]; }
    int id() const { return edge ? edge->id : wire->id; }
    bool degenerated() const { return edge && (edge->flags & dcm_edge_degenerated); }
};

} // namespace

// ---- Tangents ----

static int polyline_tangent(const vec3 *points, const double *values, int count, double value, vec3 &tangent)
{
    int low = 0, high = count - 1;
    while (high > low + 1) {
        const int middle = (low + high) / 2;
        (values[middle] > value ? high : low) = middle;
    }
    tangent = points[high] - points[low];
    while (length(tangent) == 0) { // repeated points: widen
        if (high == count - 1 && low == 0)
            return status_error;
        high = std::min(high + 1, count - 1);
        low = std::max(low - 1, 0);
        tangent = points[high] - points[low];
    }
    tangent = tangent / length(tangent);
    return status_ok;
}

int dcm_polyline_tangent_at_param(const dcm_edge *edge, const dcm_wire *wire, double abscissa, vec3 &tangent)
{
    return edge
               ? polyline_tangent(edge->support_xyz, edge->support_length.data, edge->support_count, abscissa, tangent)
               : polyline_tangent(wire->support_xyz, wire->support_length.data, wire->support_count, abscissa, tangent);
}

int dcm_polyline_tangent_at(const dcm_edge *edge, const dcm_wire *wire, double t, vec3 &tangent)
{
    return edge ? polyline_tangent(edge->support_xyz, edge->support_t, edge->support_count, t, tangent)
                : polyline_tangent(wire->support_xyz, wire->support_t, wire->support_count, t, tangent);
}

// ---- From edge to edge ----

// The chord length up to the place of a parameter inside an edge. `search` is the support interval of the last place.
static double abscissa_at(const dcm_edge &edge, double t, int &search)
{
    const int last = edge.support_count - 1;
    int i = std::clamp(search, 0, last - 1);
    if (t < edge.support_t[i]) // the sweep starts anew
        i = 0;
    while (i < last - 1 && t > edge.support_t[i + 1])
        i++;
    search = i;
    const double step = edge.support_t[i + 1] - edge.support_t[i];
    const double fraction = step > 0 ? (t - edge.support_t[i]) / step : 0;
    return edge.support_length[i] + fraction * (edge.support_length[i + 1] - edge.support_length[i]);
}

static double parameter_at(const dcm_edge &edge, double abscissa)
{
    const double *lengths = edge.support_length.data, *end = lengths + edge.support_count - 1;
    const int j = std::max(1, static_cast<int>(std::lower_bound(lengths, end, abscissa) - lengths));
    const double gap = lengths[j] - lengths[j - 1];
    const double along = gap > 0 ? (abscissa - lengths[j - 1]) / gap : 0;
    return edge.support_t[j - 1] + along * (edge.support_t[j] - edge.support_t[j - 1]);
}

int dcm_edge_map_parameter(const dcm_edge &from, const dcm_edge &to, double t, int &search, double &mapped)
{
    const bool reversed = from.coorientation * to.coorientation < 0;
    const double first = from.support_t[0], last = from.support_t[from.support_count - 1];
    const double to_first = to.support_t[0], to_last = to.support_t[to.support_count - 1];
    if (t <= first || t >= last) {
        const bool start = t <= first;
        mapped = start != reversed ? to_first : to_last;
        return status_ok;
    }
    if ((from.length() > 0) != (to.length() > 0))
        return status_error;
    if (!(from.length() > 0)) { // a pole, where the parameters still run round it
        const double part = (t - first) / (last - first);
        mapped = to_first + (reversed ? 1 - part : part) * (to_last - to_first);
        return status_ok;
    }
    double abscissa = abscissa_at(from, t, search);
    if (reversed)
        abscissa = from.length() - abscissa;
    mapped = parameter_at(to, std::clamp(abscissa * to.length() / from.length(), 0.0, to.length()));
    return status_ok;
}

// ---- Frames ----

vec3 size_perpendicular(const vec3 &t)
{
    if (t.x == 0)
        return {1, 0, 0};
    if (t.y == 0)
        return {0, 1, 0};
    if (t.z == 0)
        return {0, 0, 1};
    return vec3{0, -t.z, t.y} / std::hypot(t.y, t.z);
}

int metric_edge_tangent_frame(const dcm_edge *edge, const dcm_wire *wire, double t, aniso_metric &out)
{
    vec3 tangent{1, 0, 0}, second{0, 1, 0};
    if (wire || (edge && !(edge->flags & dcm_edge_degenerated))) {
        TRY(dcm_polyline_tangent_at(edge, wire, t, tangent));
        second = size_perpendicular(tangent);
    }
    metric_set_directions(out, tangent, second);
    return status_ok;
}

static int tangent_metric(const curve_place &at, double along, double across, float weight, aniso_metric &out)
{
    TRY(metric_edge_tangent_frame(at.edge, at.wire, at.t, out));
    out.sizes[0] = static_cast<float>(along);
    out.sizes[1] = out.sizes[2] = static_cast<float>(across);
    out.weight = weight;
    return status_ok;
}

// ---- Geometric sizes ----

// Curvature in space of a curve with these derivatives; 0 where it stands still.
static double curve_curvature(const vec3 &first, const vec3 &second)
{
    const double speed = length(first), cubed = speed * speed * speed;
    return cubed != 0 ? length(cross(first, second)) / cubed : 0;
}

// The radius of curvature; INFINITY stands for a straight curve.
static int size_edge_curvature(const curve_place &at, double &radius)
{
    double curvature = 0;
    if (at.wire) {
        vec3 xyz, first, second;
        TRY(orvel_cad_wire_curve(at.wire->cad, at.t, xyz.data(), first.data(), second.data()));
        curvature = curve_curvature(first, second);
    } else if (!at.degenerated()) {
        surface_curvatures surface;
        vec2 uv, d, dd;
        TRY(cad_eval_face_curvatures(*at.edge->face, at.uv, surface));
        const surface_derivatives &s = surface.at;
        TRY(orvel_cad_edge_curve(at.edge->cad, at.t, uv.data(), d.data(), dd.data()));
        curvature = curve_curvature(d.x * s.su + d.y * s.sv, d.x * d.x * s.suu + 2 * d.x * d.y * s.suv +
                                                                 d.y * d.y * s.svv + dd.x * s.su + dd.y * s.sv);
    }
    curvature = std::max(curvature, at.params().fallback_curvature);
    radius = curvature > 0 ? 1 / curvature : INFINITY;
    return status_ok;
}

// The size that the geometry of a curve wants, before the run's bounds. `bounded` is false when nothing wants any.
static int geometric_size(const curve_place &at, double &h, bool &bounded)
{
    const veldra_params &params = at.params();
    const dcm_curve_spec &spec = at.spec();
    const bool chordal = at.edge && params.geometric_mode == size_mode_global && params.chordal_error != 0;
    h = params.max_size;
    bounded = params.geometric_mode == size_mode_global || spec.has_geometric;
    if (!bounded)
        return status_ok;
    const double factor =
        params.geometric_mode == size_mode_global ? params.curve_chord_factor : spec.geometric.chord_factor;
    double radius = 0;
    if (factor != 0 || chordal) {
        const int status = size_edge_curvature(at, radius);
        if (status == status_no_memory)
            return status;
        if (status != status_ok) // the CAD fails there, and wants nothing
            radius = INFINITY;
    }
    if (factor != 0)
        h = radius * factor;
    if (chordal)
        h = std::min(h, size_chordal(params, radius, params.chordal_error));
    if (params.geometric_mode == size_mode_local)
        h = h < spec.geometric.min_size ? spec.geometric.min_size : std::min(h, spec.geometric.max_size);
    return status_ok;
}

static int size_edge_geometric_metric(const curve_place &at, aniso_metric &out)
{
    const veldra_params &params = at.params();
    double h = 0;
    bool bounded = false;
    TRY(geometric_size(at, h, bounded));
    if (!bounded) {
        out = size_isotropic_metric(params.max_size, 0);
        return status_ok;
    }
    double across = params.max_size;
    if (params.geometric_mode == size_mode_local)
        across = std::min(across, at.spec().geometric.max_size);
    if (at.degenerated())
        across = h;
    else if (at.edge && at.model().run->optimise_meshflow && params.geometric_mode == size_mode_global)
        h = params.max_size;
    TRY(tangent_metric(at, h, across, at.edge ? edge_weight : wire_weight, out));
    size_clamp_metric(params, out);
    return status_ok;
}

// ---- Physical sizes ----

static double global_physical_size(const veldra_params &params)
{
    return size_clamp(params, params.physical_size >= 0 ? params.physical_size : params.max_size);
}

static int size_edge_physical_metric(const curve_place &at, aniso_metric &out)
{
    const veldra_params &params = at.params();
    if (params.physical_mode == size_mode_global) {
        out = size_isotropic_metric(global_physical_size(params), at.edge ? edge_weight : 0);
        return status_ok;
    }
    const double of_layers = at.spec().layer_size;
    if (!params.sizes.edge_aniso && of_layers == 0) {
        out = size_isotropic_metric(params.max_size, 0);
        return status_ok;
    }
    double along = -1, across = -1;
    if (params.sizes.edge_aniso && !params.has_answer(params.sizes.edge_aniso, at.id(), &along, &across))
        along = across = -1;
    if (of_layers > 0)
        along = along > 0 ? std::min(along, of_layers) : of_layers;
    TRY(tangent_metric(at, along > 0 ? along : params.max_size, across > 0 ? across : params.max_size,
                       at.edge ? edge_weight : wire_weight, out));
    size_clamp_metric(params, out);
    return status_ok;
}

// Metrics in space reach an edge through its faces. A wire has none and asks for them itself.
static int size_wire_physical_metric(const curve_place &at, aniso_metric &out)
{
    const veldra_params &params = at.params();
    TRY(size_edge_physical_metric(at, out));
    if (params.physical_mode == size_mode_global || !params.sizes.xyz_metric.call)
        return status_ok;
    map_tensor tensor;
    bool given = false;
    aniso_metric in_space, before = out;
    TRY(params.ask(params.sizes.xyz_metric, at.xyz.data(), tensor.data()));
    TRY(size_user_metric(params, tensor, wire_weight, given, in_space));
    if (given)
        size_combine_metrics(params, in_space, before, out);
    return status_ok;
}

// Both rules together. `physical_first` says whose frame wins between equal weights.
static int combined_metric(const curve_place &at, bool physical_first, aniso_metric &out)
{
    const veldra_params &params = at.params();
    const bool geometric = params.geometric_mode != size_mode_none, physical = params.physical_mode != size_mode_none;
    aniso_metric g, p;
    if (geometric)
        TRY(size_edge_geometric_metric(at, g));
    if (physical)
        TRY(at.wire ? size_wire_physical_metric(at, p) : size_edge_physical_metric(at, p));
    if (geometric && physical && physical_first)
        size_combine_metrics(params, p, g, out);
    else if (geometric && physical)
        size_combine_metrics(params, g, p, out);
    else if (geometric || physical)
        out = geometric ? g : p;
    return status_ok;
}

// ---- Edges ----

static int edge_place(const dcm_edge &edge, double t, const vec2 *uv, curve_place &at)
{
    at = {.edge = &edge, .wire = nullptr, .t = t, .uv = {}, .xyz = {}};
    if (uv)
        at.uv = *uv;
    else
        TRY(orvel_cad_edge_curve(edge.cad, t, at.uv.data(), nullptr, nullptr));
    return status_ok;
}

static bool is_unsized(const dcm_edge &edge)
{
    return (edge.flags & (dcm_edge_unsized | dcm_edge_inside_hyperpatch)) != 0;
}

int size_edge_metric(const dcm_edge &edge, double t, const vec2 *uv, aniso_metric &out)
{
    const veldra_params &params = edge.face->model->run->params;
    if (is_unsized(edge)) {
        out = size_isotropic_metric(params.max_size, 0);
        return status_ok;
    }
    curve_place at;
    TRY(edge_place(edge, t, uv, at));
    TRY(combined_metric(at, params.physical_mode != size_mode_local || !params.sizes.edge_aniso.call, out));
    if (params.size_on_ridges == 0 || !(edge.flags & dcm_edge_ridge))
        return status_ok;
    if (params.size_on_ridges < 0)
        return status_error;
    aniso_metric ridge, before = out;
    TRY(tangent_metric(at, size_clamp(params, params.size_on_ridges), size_clamp(params, params.max_size), edge_weight,
                       ridge));
    metric_clamp_ratio(params.anisotropy, ridge);
    size_combine_metrics(params, ridge, before, out);
    return status_ok;
}

int size_edge_iso(const dcm_edge &edge, double t, const vec2 *uv, float &size)
{
    const veldra_params &params = edge.face->model->run->params;
    size = static_cast<float>(params.max_size);
    if (is_unsized(edge))
        return status_ok;
    double h = params.max_size;
    if (params.geometric_mode != size_mode_none) {
        curve_place at;
        bool bounded = false;
        TRY(edge_place(edge, t, uv, at));
        TRY(geometric_size(at, h, bounded));
        if (bounded)
            h = size_clamp(params, h);
    }
    if (params.physical_mode == size_mode_global) {
        h = std::min(h, global_physical_size(params));
    } else if (params.physical_mode == size_mode_local) {
        double physical = params.max_size;
        TRY(params.lower(physical, params.sizes.edge_size, edge.id, t));
        if (const double of_layers = edge.face->model->curve_specs[edge.curve_index].layer_size; of_layers > 0)
            physical = std::min(physical, of_layers);
        h = std::min(h, size_clamp_given(params, physical));
    }
    if (params.size_on_ridges > 0 && (edge.flags & dcm_edge_ridge))
        h = std::min(h, size_clamp(params, params.size_on_ridges));
    size = static_cast<float>(h);
    return status_ok;
}

// ---- Wires ----

int size_wire_metric(const dcm_wire &wire, double t, const vec3 &xyz, aniso_metric &out)
{
    return combined_metric({.edge = nullptr, .wire = &wire, .t = t, .uv = {}, .xyz = xyz}, false, out);
}

int size_wire_iso(const dcm_wire &wire, double t, const vec3 &xyz, float &size)
{
    const curve_place at{.edge = nullptr, .wire = &wire, .t = t, .uv = {}, .xyz = xyz};
    const veldra_params &params = at.params();
    double h = params.max_size;
    if (params.geometric_mode != size_mode_none) {
        bool bounded = false;
        TRY(geometric_size(at, h, bounded));
        h = size_clamp(params, h);
    }
    if (params.physical_mode == size_mode_global) {
        h = std::min(h, global_physical_size(params));
    } else if (params.physical_mode == size_mode_local) {
        double physical = params.max_size;
        TRY(params.lower(physical, params.sizes.edge_size, wire.id, t));
        TRY(params.lower(physical, params.sizes.xyz_size, xyz.data()));
        h = std::min(h, size_clamp_given(params, physical));
    }
    size = static_cast<float>(h);
    return status_ok;
}

// ---- Curves ----

// The size of the edge's face at a place on the edge; `own` says whether the edge's own size counts.
static int edge_share(const dcm_edge &edge, const curve_point &at, bool own, aniso_metric &out)
{
    const veldra_params &params = edge.face->model->run->params;
    size_place place{*edge.face, at.uv, &at.xyz};
    if (!params.anisotropic()) {
        float along = static_cast<float>(params.max_size);
        TRY(size_place_iso(place, out.size()));
        if (own)
            TRY(size_edge_iso(edge, at.t, &at.uv, along));
        out.size() = std::min(out.size(), along);
        return status_ok;
    }
    int in_layer = 0;
    TRY(size_place_metric(place, in_layer, out));
    if (!own || in_layer)
        return status_ok;
    aniso_metric along;
    TRY(size_edge_metric(edge, at.t, &at.uv, along));
    const bool mapped =
        params.physical_mode == size_mode_local && (params.sizes.xyz_metric.call || params.sizes.face_metric.call);
    if (mapped || (edge.flags & dcm_edge_inside_hyperpatch))
        size_combine_metrics(params, out, along, out);
    else
        size_combine_metrics(params, along, out, out);
    return status_ok;
}

// What one face edge of a curve asks for: the size of its face, and if it is the reference edge its own.
static int size_curve_share(const dcm_edge &reference, const dcm_edge &edge, const buffer<curve_point> &at,
                            buffer<aniso_metric> &sizes)
{
    const bool own = &edge == &reference;
    int search = 0;
    TRY(sizes.resize(at.count));
    for (int k = 0; k < at.count; k++) {
        curve_point there = at[k];
        if (!own) {
            TRY(dcm_edge_map_parameter(reference, edge, at[k].t, search, there.t));
            TRY(orvel_cad_edge_curve(edge.cad, there.t, there.uv.data(), nullptr, nullptr));
        }
        TRY(edge_share(edge, there, own, sizes[k]));
    }
    return status_ok;
}

// Lowers `size` by the share of a face edge.
static void size_curve_join(const dcm_edge &edge, const aniso_metric &share, aniso_metric &size)
{
    const veldra_params &params = edge.face->model->run->params;
    if (!params.anisotropic())
        size.size() = std::min(size.size(), share.size());
    else if (edge.flags & dcm_edge_reference)
        size_combine_metrics(params, share, size, size);
    else
        size_combine_metrics(params, size, share, size);
}

int size_curve(const dcm &model, const dcm_curve_spec &curve, const buffer<curve_point> &at,
               buffer<aniso_metric> &sizes)
{
    TRY(sizes.resize(at.count));
    if (curve.wire) {
        for (int k = 0; k < at.count; k++)
            TRY(model.run->params.anisotropic() ? size_wire_metric(*curve.wire, at[k].t, at[k].xyz, sizes[k])
                                                : size_wire_iso(*curve.wire, at[k].t, at[k].xyz, sizes[k].size()));
        return status_ok;
    }
    buffer<aniso_metric> share;
    bool first = true;
    for (const int_pair &use : multimap_items(model.curves, curve.id)) {
        const dcm_edge &edge = dcm_edge_of(model, use);
        TRY(size_curve_share(*curve.reference, edge, at, first ? sizes : share));
        for (int k = 0; k < at.count && !first; k++)
            size_curve_join(edge, share[k], sizes[k]);
        first = false;
    }
    return status_ok;
}

// ---- Points of a discretisation ----

// Combines `other` into `metric`, whose frame wins between equal weights.
static void combine_into(const veldra_params &params, aniso_metric &metric, aniso_metric other)
{
    aniso_metric before = metric;
    size_combine_metrics(params, before, other, metric);
}

static int edge_vertex_metric(const dcm_edge &edge, int i, aniso_metric &out)
{
    const dcm &model = *edge.face->model;
    const veldra_params &params = model.run->params;
    const dcm_edge_point &point = edge.discretization.points[i];
    TRY(size_edge_metric(edge, point.t, &point.uv, out));
    for (const int_pair &use : multimap_items(model.curves, edge.id)) {
        const dcm_edge &other = dcm_edge_of(model, use);
        const int count = other.discretization.points.count;
        const int j = other.direction == edge.direction ? i : count - 1 - i;
        if (j < 0 || j >= count)
            return status_error;
        int in_layer = 0;
        aniso_metric metric;
        TRY(size_face_metric(*other.face, other.discretization.points[j].uv, &model.xyz[edge.points[i]], in_layer,
                             metric));
        combine_into(params, out, metric);
    }
    return status_ok;
}

void metric_dcm_edge_vertex(const dcm_edge &edge, int i, const aniso_metric &a, double da, const aniso_metric &b,
                            double db, aniso_metric &out)
{
    const veldra_params &params = edge.face->model->run->params;
    if (edge_vertex_metric(edge, i, out) != 0)
        return;
    combine_into(params, out, size_grow_metric(a, da * params.gradation_log));
    combine_into(params, out, size_grow_metric(b, db * params.gradation_log));
}

void metric_dcm_edge_point(const dcm_wire &wire, int i, const aniso_metric &a, const aniso_metric &b, aniso_metric &out)
{
    const veldra_params &params = wire.model->run->params;
    if (size_wire_metric(wire, wire.t[i], wire.model->xyz[wire.points[i]], out) != 0)
        return;
    combine_into(params, out, a);
    combine_into(params, out, b);
}
