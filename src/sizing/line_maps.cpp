// The size field brought onto the points of the current meshes: the points of curves and wires before their faces are
// meshed, where the face mesher takes the boundary sizes from, and the points that face meshes made afterwards, for the
// gradation.
#include "sizing/line_maps.h"

#include "sizing/cad_properties.h"
#include "sizing/process.h"
#include "sizing/size_edge.h"
#include "sizing/size_face.h"
#include "sizing/size_rules.h"
#include "sizing/size_threads.h"
#include "sizing/size_update.h"

#include <algorithm>

namespace
{

// Where the sizes along a curve come from.
enum class line_source {
    none,    // they stay
    rules,   // the size field as the user and the geometry define it
    backmap, // the points that the curve had before
};

} // namespace

// A gradation that is to go on after the faces begins anew with what the rules want.
static line_source source_of(const dcm &model)
{
    const bool at_points = model.run->sizes_come_from_points();
    if (model.flags & dcm_surface_done)
        return at_points ? line_source::rules : line_source::none;
    return at_points ? line_source::backmap : line_source::rules;
}

// ---- From the backmap ----

// Calls between(k, j, x) for every inner point k of a curve, at the abscissa x between backmap points j - 1 and j, and
// gives the ends their sizes.
template <class function> static void visit_backmap(dcm &model, const dcm_curve_spec &spec, const buffer<int> &points,
                                                    const buffer<double> &abscissae, function &&between)
{
    const buffer<double> &at = spec.backmap_abscissae;
    model.sizes[points[0]] = spec.backmap_sizes[0];
    model.sizes[points.back()] = spec.backmap_sizes.back();
    int j = 1;
    for (int k = 1; k < points.count - 1; k++) {
        const double x = abscissae[k];
        while (j < at.count - 1 && at[j] < x)
            j++;
        between(k, j, x);
    }
}

aniso_metric dcm_backmap_size(const veldra_params &params, const dcm_curve_spec &spec, int j, double x)
{
    const double start = spec.backmap_abscissae[j - 1], gap = spec.backmap_abscissae[j] - start;
    const double part = gap > 0 ? std::clamp((x - start) / gap, 0.0, 1.0) : 0;
    const aniso_metric *const ends[2] = {&spec.backmap_sizes[j - 1], &spec.backmap_sizes[j]};
    if (params.anisotropic()) {
        const double weights[2] = {1 - part, part};
        return size_mean_metric(ends, weights, 2);
    }
    const double a = static_cast<double>(ends[0]->size()), b = static_cast<double>(ends[1]->size());
    aniso_metric size;
    size.size() = static_cast<float>(a + (b - a) * part);
    return size;
}

// Whether the sizes between two entries of a backmap are bounded by what a gradation allows from both, and not their
// mean.
static bool is_bounded(const veldra_process &run)
{
    return run.params.anisotropic() && !(run.flags & run_update);
}

static void edge_sizes_from_backmap(dcm &model, const dcm_edge &edge)
{
    const dcm_curve_spec &spec = model.curve_specs[edge.curve_index];
    visit_backmap(model, spec, edge.points, edge.discretization.abscissae, [&](int k, int j, double x) {
        aniso_metric &size = model.sizes[edge.points[k]];
        if (is_bounded(*model.run))
            metric_dcm_edge_vertex(edge, k, spec.backmap_sizes[j - 1], x - spec.backmap_abscissae[j - 1],
                                   spec.backmap_sizes[j], spec.backmap_abscissae[j] - x, size);
        else
            size = dcm_backmap_size(model.run->params, spec, j, x);
    });
}

static void wire_sizes_from_backmap(dcm &model, const dcm_wire &wire)
{
    const dcm_curve_spec &spec = model.curve_specs[wire.curve_index];
    visit_backmap(model, spec, wire.points, wire.abscissae, [&](int k, int j, double x) {
        aniso_metric &size = model.sizes[wire.points[k]];
        if (is_bounded(*model.run))
            metric_dcm_edge_point(wire, k, spec.backmap_sizes[j - 1], spec.backmap_sizes[j], size);
        else
            size = dcm_backmap_size(model.run->params, spec, j, x);
    });
}

// ---- From the size rules ----

// Without a gradation to carry them on, the sizes of its vertices still reach into a curve that was cut by them. The
// rules don't know of that.
static void lower_to_backmap(dcm &model, const dcm_curve_spec &spec, const buffer<int> &points,
                             const buffer<double> &abscissae)
{
    visit_backmap(model, spec, points, abscissae, [&](int k, int j, double x) {
        float &size = model.sizes[points[k]].size();
        size = std::min(size, dcm_backmap_size(model.run->params, spec, j, x).size());
    });
}

// The points that lie between the ends of a curve.
static int inner_sizes_from_rules(dcm &model, const dcm_curve_spec &spec, const buffer<int> &points,
                                  const buffer<curve_point> &inner)
{
    buffer<aniso_metric> sizes;
    TRY(size_curve(model, spec, inner, sizes));
    for (int k = 0; k < sizes.count; k++)
        model.sizes[points[k + 1]] = sizes[k];
    return status_ok;
}

// Its ends, which have the sizes of their vertices.
static void finish_sizes_from_rules(dcm &model, const dcm_curve_spec &spec, const buffer<int> &points,
                                    const buffer<double> &abscissae)
{
    const int *ends = spec.reference ? spec.reference->vertex_points : spec.wire->vertex_points;
    model.sizes[points[0]] = model.vertex_points[ends[0]].size;
    model.sizes[points.back()] = model.vertex_points[ends[1]].size;
    if (!model.run->params.graded() && !model.run->params.anisotropic())
        lower_to_backmap(model, spec, points, abscissae);
}

static int edge_sizes_from_rules(dcm &model, const dcm_edge &edge)
{
    buffer<curve_point> inner;
    TRY(inner.reserve_exact(edge.points.count));
    for (int k = 1; k < edge.points.count - 1; k++) {
        const dcm_edge_point &point = edge.discretization.points[k];
        TRY(inner.append({point.t, point.uv, model.xyz[edge.points[k]]}));
    }
    return inner_sizes_from_rules(model, model.curve_specs[edge.curve_index], edge.points, inner);
}

static int wire_sizes_from_rules(dcm &model, const dcm_wire &wire)
{
    const dcm_curve_spec &spec = model.curve_specs[wire.curve_index];
    buffer<curve_point> inner;
    for (int k = 1; k < wire.points.count - 1; k++)
        TRY(inner.append({wire.t[k], {}, model.xyz[wire.points[k]]}));
    TRY(inner_sizes_from_rules(model, spec, wire.points, inner));
    finish_sizes_from_rules(model, spec, wire.points, wire.abscissae);
    return status_ok;
}

static int dcm_compute_wire_line_maps(dcm &model, const dcm_wire &wire)
{
    const line_source source = source_of(model);
    if (source == line_source::none || !(wire.flags & dcm_wire_remesh))
        return status_ok;
    if (source == line_source::rules)
        return wire_sizes_from_rules(model, wire);
    wire_sizes_from_backmap(model, wire);
    return status_ok;
}

// ---- From imposed points ----

// Lowers the size of an imposed point, which has the one wanted there, to the length of the segments around it. Where
// these are far longer than wanted, the face beside them keeps its even sizes.
static void lower_to_imposed(dcm &model, int point, const aniso_metric &imposed)
{
    aniso_metric &size = model.sizes[point];
    model.point_flags[point] |= dcm_point_imposed_size;
    if (model.run->params.anisotropic())
        size_combine_metrics(model.run->params, imposed, size, size);
    else
        size.size() = std::min(size.size(), imposed.size());
}

// The sizes at imposed points are the lengths of the segments around them. Calls set(k, size) for every point.
// `first_apart` says that the first segment does not belong to the imposed ones, `last_apart` the same of the last one:
// the end then takes the length of the next segment, when there is one.
template <class function> static int imposed_sizes(const veldra_params &params, const buffer<double> &abscissae,
                                                   bool first_apart, bool last_apart, function &&set)
{
    const int n = abscissae.count;
    const auto segment = [&](int k) { return size_clamp(params, abscissae[k + 1] - abscissae[k]); };
    const double first = segment(first_apart && n > (last_apart ? 3 : 2) ? 1 : 0);
    const double last = n == 2 ? first : segment(last_apart && n > (first_apart ? 3 : 2) ? n - 3 : n - 2);
    TRY(set(0, first));
    for (int k = 1; k < n - 1; k++)
        TRY(set(k, std::max(k == 1 ? first : segment(k - 1), segment(k))));
    return set(n - 1, last);
}

static int dcm_edge_line_maps_from_dcad(dcm &model, const dcm_edge &edge)
{
    const veldra_params &params = model.run->params;
    int32_t first_apart = 0, last_apart = 0;
    if (model.dcad) {
        orvel_dcad_edge_discretization *imposed = nullptr;
        TRY(orvel_dcad_query_edge_discretization(model.dcad, edge.cad, &imposed));
        if (imposed) {
            TRY(orvel_dcad_edge_discretization_query_property(imposed, dcad_first_is_inside, &first_apart));
            TRY(orvel_dcad_edge_discretization_query_property(imposed, dcad_last_is_inside, &last_apart));
        }
    }
    return imposed_sizes(params, edge.discretization.abscissae, first_apart, last_apart, [&](int k, double h) {
        aniso_metric size;
        if (params.anisotropic()) {
            size = size_isotropic_metric(h, 1);
            TRY(metric_edge_tangent_frame(&edge, nullptr, edge.discretization.points[k].t, size));
        } else {
            size.size() = static_cast<float>(h);
        }
        lower_to_imposed(model, edge.points[k], size);
        return status_ok;
    });
}

static int dcm_compute_discrete_wire_line_maps(dcm &model, const dcm_wire &wire)
{
    const veldra_params &params = model.run->params;
    return imposed_sizes(params, wire.abscissae, false, false, [&](int k, double h) {
        aniso_metric size;
        if (params.anisotropic())
            size = size_isotropic_metric(h, 0);
        else
            size.size() = static_cast<float>(h);
        lower_to_imposed(model, wire.points[k], size);
        return status_ok;
    });
}

// ---- All lines ----

static bool is_imposed(const dcm_edge &edge)
{
    return edge.flags & (dcm_edge_imposed | dcm_edge_required_count);
}

static bool is_imposed(const dcm_wire &wire)
{
    return wire.flags & (dcm_wire_imposed | dcm_wire_required_count);
}

// The sizes wanted at the points of all edges. Each has its inner points to itself, but shares its ends.
static int dcm_edge_line_maps_from_cad(dcm &model)
{
    const line_source source = source_of(model);
    buffer<const dcm_edge *> edges;
    for (const dcm_curve_spec &spec : model.curve_specs)
        if (source != line_source::none && spec.reference && (spec.reference->flags & dcm_edge_remesh))
            TRY(edges.append(spec.reference));
    if (source == line_source::rules)
        TRY(size_curves_in_parallel(*model.run, edges.count,
                                    [&](int i) { return edge_sizes_from_rules(model, *edges[i]); }));
    for (const dcm_edge *edge : edges)
        if (source == line_source::backmap)
            edge_sizes_from_backmap(model, *edge);
        else
            finish_sizes_from_rules(model, model.curve_specs[edge->curve_index], edge->points,
                                    edge->discretization.abscissae);
    return status_ok;
}

// Imposed ones come last: their sizes hold at the vertices that they share.
static int dcm_compute_edge_line_maps(dcm &model)
{
    TRY(dcm_edge_line_maps_from_cad(model));
    for (const dcm_curve_spec &spec : model.curve_specs)
        if (spec.reference && (model.flags & dcm_imposed) && is_imposed(*spec.reference))
            TRY(dcm_edge_line_maps_from_dcad(model, *spec.reference));
    return status_ok;
}

int dcm_compute_line_maps(dcm &model)
{
    TRY(dcm_compute_edge_line_maps(model));
    for (const dcm_wire &wire : model.wires)
        TRY(dcm_compute_wire_line_maps(model, wire));
    for (const dcm_wire &wire : model.wires)
        if ((model.flags & dcm_imposed) && is_imposed(wire))
            TRY(dcm_compute_discrete_wire_line_maps(model, wire));
    for (const dcm_face &face : model.faces)
        for (const dcm_face_point &point : face.embedded_points)
            model.sizes[point.point] = model.vertex_points[point.point].size;
    for (const dcm_polygonal_face &face : model.polygonal_faces)
        for (int k = 0; k < face.side_count; k++)
            model.sizes[face.points[k]] = model.vertex_points[face.points[k]].size;
    return status_ok;
}

// ---- Over the passes of an update ----

template <class line>
static int keep_sizes(const dcm &model, const line &on, const buffer<double> &abscissae, dcm_curve_spec &kept)
{
    if (is_imposed(on))
        return status_ok;
    for (const int point : on.points)
        TRY(kept.backmap_sizes.append(model.sizes[point]));
    return kept.backmap_abscissae.copy_from(abscissae);
}

int dcm_keep_curve_sizes(const dcm &model, records<dcm_curve_spec> &kept)
{
    TRY(kept.make(model.curve_specs.count));
    for (int i = 0; i < kept.count; i++) {
        const dcm_curve_spec &spec = model.curve_specs[i];
        TRY(spec.wire ? keep_sizes(model, *spec.wire, spec.wire->abscissae, kept[i])
                      : keep_sizes(model, *spec.reference, spec.reference->discretization.abscissae, kept[i]));
    }
    return status_ok;
}

void dcm_restore_curve_sizes(dcm &model, const records<dcm_curve_spec> &kept)
{
    for (int i = 0; i < kept.count; i++) {
        const dcm_curve_spec &spec = model.curve_specs[i];
        const buffer<int> &points = spec.wire ? spec.wire->points : spec.reference->points;
        if (!kept[i].backmap_sizes.empty())
            visit_backmap(model, kept[i], points,
                          spec.wire ? spec.wire->abscissae : spec.reference->discretization.abscissae,
                          [&](int k, int j, double x) {
                              model.sizes[points[k]] = dcm_backmap_size(model.run->params, kept[i], j, x);
                          });
    }
}

// ---- Faces ----

// The size at a vertex of a face mesh whose coordinates are known.
static int vertex_size(const dcm_face &face, int vertex)
{
    dcm &model = *face.model;
    const int point = face.points[vertex - 1];
    size_place place{face, face.mesh->uv[vertex - 1], &model.xyz[point]};
    int in_layer = 0;
    return model.run->params.anisotropic() ? size_place_metric(place, in_layer, model.sizes[point])
                                           : size_place_iso(place, model.sizes[point].size());
}

static int first_new_vertex(const dcm_face_mesh &mesh)
{
    return mesh.boundary_point_count + mesh.embedded_point_count + 1;
}

int dcm_compute_face_maps(dcm_face &face)
{
    for (int v = first_new_vertex(*face.mesh); v <= face.mesh->vertex_count; v++)
        TRY(vertex_size(face, v));
    return status_ok;
}
