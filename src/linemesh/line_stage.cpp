// The line stage of a pass, step by step, and what the first pass adds to the line meshes: periodicities, point counts
// that the caller requires, polygonal sides.
#include "linemesh/line_stage.h"

#include "linemesh/build.h"
#include "linemesh/discretise.h"
#include "sizing/line_maps.h"
#include "sizing/process.h"
#include "sizing/size_edge.h"
#include "sizing/size_rules.h"

// The directions of edges along their curves are those that the model found: the CAD may tell wrong ones.
static void take_directions(const dcm &model)
{
    for (int f = 0; f < model.faces.count; f++)
        for (int e = 0; e < model.faces[f].edges.count; e++)
            model.run->lines->faces[f].edges[e].first->orientation = model.faces[f].edges[e].coorientation;
}

// ---- Periodicities ----

// Whether two curves of a periodicity class run the same way (1) or not (-1); 0 when nobody knows.
static int relative_orientation(const periodic_mesh_classes &classes, int a, int b)
{
    if (a == b)
        return 1;
    const int *orientation = pair_map_find_ordered(classes.edge_pair_orientation, {a, b});
    if (!orientation)
        orientation = pair_map_find_ordered(classes.edge_pair_orientation, {b, a});
    return orientation ? *orientation : 0;
}

int dcm_set_periodicities(dcm &model)
{
    if (!(model.flags & dcm_periodic))
        return status_ok;
    line_mesher &mesher = *model.run->lines;
    const periodic_mesh_classes &classes = *model.periodicity;
    buffer<line_mesh_segment *> twins;
    for (int c = 1; c <= classes.edge_classes.keys.count(); c++) {
        int first = 0;
        twins.clear();
        for (const int curve : multimap_items_of_id(classes.edge_classes, c)) {
            first = first ? first : curve;
            const int orientation = relative_orientation(classes, first, curve);
            const int_pair *item = nullptr;
            if (!orientation || !multimap_get_nth(mesher.curves, multimap_key_id(mesher.curves, curve), 1, item))
                return status_error;
            for (line_mesh_segment *twin = mesher.faces[item->a].edges[item->b].first->first_twin; twin;
                 twin = twin->next_twin)
                TRY(twins.append(twin));
            for (const int_pair &at : multimap_items(mesher.curves, curve))
                mesher.faces[at.a].edges[at.b].first->orientation =
                    orientation * model.faces[at.a].edges[at.b].coorientation;
        }
        line_mesh_link_twins(twins.data, twins.count);
    }
    return line_mesh_build_segment_table(mesher);
}

// ---- Required point counts ----

static void require_points(dcm &model, int face, int edge, int count)
{
    model.run->lines->faces[face].edges[edge].required_points = count;
    model.faces[face].edges[edge].flags |= dcm_edge_required_count;
    model.flags |= dcm_imposed;
}

// Asks the caller. One that refuses a curve leaves it as it is, one that refuses a wire ends the run.
static int dcm_set_edge_required_points(dcm &model)
{
    const auto &required = model.run->params.sizes.edge_count;
    for (int curve = 1; curve <= model.curves.keys.count(); curve++) {
        int32_t count = -1;
        if (required.call(model.curves.keys.key(curve), &count, required.data) != 0 || count < 1)
            continue;
        for (const int_pair &item : multimap_items_of_id(model.curves, curve))
            require_points(model, item.a, item.b, count);
    }
    for (int i = 0; i < model.wires.count; i++) {
        int32_t count = -1;
        TRY(required.call(model.wires[i].id, &count, required.data));
        if (count < 1)
            continue;
        model.run->lines->wires[i].required_points = count;
        model.wires[i].flags |= dcm_wire_required_count;
        model.flags |= dcm_imposed;
    }
    return status_ok;
}

// The sides of polygonal faces are single segments, also where other faces end on them.
static void require_polygonal_sides(dcm &model)
{
    if (model.polygonal_faces.empty())
        return;
    for (int f = 0; f < model.faces.count; f++)
        for (int e = 0; e < model.faces[f].edges.count; e++)
            if (int_set_find(model.polygonal_edges, model.faces[f].edges[e].id))
                require_points(model, f, e, 2);
    model.polygonal_edges = {};
}

// ---- Backmaps ----

// The size wanted along a curve at a point of its backmap.
static int size_along(const dcm &model, const dcm_curve_spec &spec, int k, float &size)
{
    const aniso_metric &metric = spec.backmap_sizes[k];
    if (!model.run->params.anisotropic()) {
        size = metric.size();
        return status_ok;
    }
    if (spec.reference && (spec.reference->flags & dcm_edge_degenerated)) {
        size = static_cast<float>(model.run->params.max_size);
        return status_ok;
    }
    vec3 tangent;
    TRY(dcm_polyline_tangent_at_param(spec.reference, spec.wire, spec.backmap_abscissae[k], tangent));
    size = static_cast<float>(metric_size_along(metric, tangent));
    return status_ok;
}

// Adds the stretch up to the abscissa `to`, whose sizes go linearly from h0 to h1. The count grows with the logarithm
// of the size, and points are placed linearly between entries: where the size changes much, entries of equal count
// between.
static int add_stretch(line_mesh_edge &edge, double to, float h0, float h1)
{
    constexpr double largest_step = 0.2; // of the logarithm
    const double from = edge.backmap_abscissae.back(), before = edge.backmap_counts.back();
    const double count = size_log_ratio(h0, h1) * (to - from);
    const double low = static_cast<double>(h0), high = static_cast<double>(h1), change = std::log(high / low);
    const int steps = std::abs(change) < 20 ? 1 + static_cast<int>(std::abs(change) / largest_step) : 1;
    for (int i = 1; i < steps; i++) {
        const double part = static_cast<double>(i) / steps;
        TRY(edge.backmap_abscissae.append(from + (to - from) * std::expm1(part * change) / std::expm1(change)));
        TRY(edge.backmap_counts.append(before + count * part));
    }
    TRY(edge.backmap_abscissae.append(to));
    return edge.backmap_counts.append(before + count);
}

namespace
{

// The sizes wanted along a curve, which change linearly between their places.
struct curve_profile {
    buffer<double> abscissae;
    buffer<float> sizes;

    int add(double abscissa, float size)
    {
        TRY(abscissae.append(abscissa));
        return sizes.append(size);
    }
};

} // namespace

static int read_profile(const dcm &model, const dcm_curve_spec &spec, curve_profile &profile)
{
    for (int k = 0; k < spec.backmap_abscissae.count; k++) {
        float size = 0;
        TRY(size_along(model, spec, k, size));
        TRY(profile.add(spec.backmap_abscissae[k], size));
    }
    return status_ok;
}

// Lowers a profile to that of a corresponding curve, which may run the other way and be a little longer.
static int lower_profile(curve_profile &profile, const curve_profile &other, bool reversed)
{
    const double length = profile.abscissae.back();
    const double share = other.abscissae.back() > 0 ? length / other.abscissae.back() : 0;
    const int n = profile.abscissae.count, m = other.abscissae.count;
    curve_profile lower;
    int i = 0, j = 0; // next places of both
    const auto place = [&](int k) {
        return reversed ? length - other.abscissae[m - 1 - k] * share : other.abscissae[k] * share;
    };
    const auto size = [&](int k) { return other.sizes[reversed ? m - 1 - k : k]; };
    const auto between = [](double x, double x0, double x1, float h0, float h1) {
        return x1 > x0 ? h0 + (h1 - h0) * static_cast<float>((x - x0) / (x1 - x0)) : h1;
    };
    while (i < n || j < m) {
        const double x = i == n ? place(j) : j == m ? profile.abscissae[i] : std::min(profile.abscissae[i], place(j));
        const int a = std::clamp(i, 1, n - 1), b = std::clamp(j, 1, m - 1);
        const float own =
            between(x, profile.abscissae[a - 1], profile.abscissae[a], profile.sizes[a - 1], profile.sizes[a]);
        TRY(lower.add(x, std::min(own, between(x, place(b - 1), place(b), size(b - 1), size(b)))));
        const double passed = x + 1e-9 * length;
        while (i < n && !(profile.abscissae[i] > passed))
            i++;
        while (j < m && !(place(j) > passed))
            j++;
    }
    lower.abscissae.back() = length;
    profile.abscissae.swap(lower.abscissae);
    profile.sizes.swap(lower.sizes);
    return status_ok;
}

// Sums up how many segments a profile wants from the start of its curve on.
static int set_backmap(const curve_profile &profile, line_mesh_edge &edge)
{
    edge.backmap_abscissae.clear();
    edge.backmap_counts.clear();
    if (profile.sizes.empty())
        return status_ok;
    TRY(edge.backmap_abscissae.append(0));
    TRY(edge.backmap_counts.append(0));
    for (int k = 1; k < profile.sizes.count; k++)
        TRY(add_stretch(edge, profile.abscissae[k], profile.sizes[k - 1], profile.sizes[k]));
    return status_ok;
}

static int set_backmap(const dcm &model, const dcm_curve_spec &spec, line_mesh_edge &edge)
{
    curve_profile profile;
    TRY(read_profile(model, spec, profile));
    return set_backmap(profile, edge);
}

// Corresponding curves get the same points: wherever one of them wants smaller segments, all have them. One edge of the
// class keeps a backmap, that of the smallest sizes.
static int join_periodic_backmaps(dcm &model)
{
    if (!(model.flags & dcm_periodic))
        return status_ok;
    const periodic_mesh_classes &classes = *model.periodicity;
    for (int c = 1; c <= classes.edge_classes.keys.count(); c++) {
        line_mesh_edge *leader = nullptr;
        curve_profile profile;
        for (const int curve : multimap_items_of_id(classes.edge_classes, c)) {
            for (const int_pair &use : multimap_items(model.curves, curve)) {
                constexpr unsigned wanted = dcm_edge_reference | dcm_edge_remesh;
                const dcm_edge &edge = dcm_edge_of(model, use);
                line_mesh_edge &line = model.run->lines->faces[use.a].edges[use.b];
                if ((edge.flags & (wanted | dcm_edge_degenerated)) != wanted || line.backmap_counts.count < 2 ||
                    (line.first->flags & line_segment_fixed))
                    continue;
                curve_profile own;
                TRY(read_profile(model, model.curve_specs[edge.curve_index], own));
                if (leader) {
                    TRY(lower_profile(profile, own, line.first->orientation != leader->first->orientation));
                    line.backmap_abscissae.clear();
                    line.backmap_counts.clear();
                } else {
                    leader = &line;
                    profile.abscissae.swap(own.abscissae);
                    profile.sizes.swap(own.sizes);
                }
            }
        }
        if (leader)
            TRY(set_backmap(profile, *leader));
    }
    return status_ok;
}

static int dcm_set_backmaps(dcm &model)
{
    line_mesher &mesher = *model.run->lines;
    const auto mark = [](line_mesh_edge &edge, bool remesh) {
        edge.flags = remesh ? edge.flags | line_edge_rediscretise : edge.flags & ~line_edge_rediscretise;
    };
    for (int f = 0; f < model.faces.count; f++) {
        for (int e = 0; e < model.faces[f].edges.count; e++) {
            const dcm_edge &edge = model.faces[f].edges[e];
            line_mesh_edge &line = mesher.faces[f].edges[e];
            mark(line, edge.flags & dcm_edge_remesh);
            if ((edge.flags & dcm_edge_remesh) && (edge.flags & dcm_edge_reference))
                TRY(set_backmap(model, model.curve_specs[edge.curve_index], line));
        }
    }
    for (int i = 0; i < model.wires.count; i++) {
        const dcm_wire &wire = model.wires[i];
        mark(mesher.wires[i], wire.flags & dcm_wire_remesh);
        if (wire.flags & dcm_wire_remesh)
            TRY(set_backmap(model, model.curve_specs[wire.curve_index], mesher.wires[i]));
    }
    return join_periodic_backmaps(model);
}

// ---- The stage ----

// Reports a step that failed, and hands its status on.
static int report(dcm &model, int status, const char *format)
{
    if (status != status_ok)
        veldra_message_format(*model.run, format, model.run->pass);
    return status;
}

static int prepare_first_pass(dcm &model)
{
    veldra_process &run = *model.run;
    TRY(report(model, line_mesh_build(*run.lines), "Failure in computing line meshes (%ld)\n"));
    take_directions(model);
    TRY(report(model, dcm_set_periodicities(model), "Failure in setting the dcm periodicities (%ld)\n"));
    const bool local = run.params.geometric_mode == size_mode_local || run.params.physical_mode == size_mode_local;
    if (local && run.params.sizes.edge_count)
        TRY(report(model, dcm_set_edge_required_points(model),
                   "Failure in setting the edge required number of point (%ld)\n"));
    require_polygonal_sides(model);
    return status_ok;
}

int dcm_generate_line_mesh(dcm &model)
{
    veldra_process &run = *model.run;
    line_mesher &mesher = *run.lines;
    TRY(report(model, dcm_compute_line_backmaps(model), "Failure in computing line backmaps (%ld)\n"));
    if (run.pass == 1)
        TRY(prepare_first_pass(model));
    TRY(report(model, dcm_set_backmaps(model), "Failure in setting dcm backmaps\n"));
    if (run.pass > 1)
        TRY(report(model, line_mesh_recompute(mesher), "Failure in computing line meshes (%ld)\n"));
    mesher.respect_chordal_error = run.params.force_chordal_error;
    mesher.forced_max_size = model.forced_max_size;
    TRY(report(model, line_mesh_generate(mesher), "Failure in generating the lineic mesh\n"));
    TRY(report(model, dcm_import_lineic_mesh(model), "Failure in importing the lineic mesh\n"));
    mesher.mark_faces(model);

    // The gradation follows the boundary points of triangle faces from one pass to the next.
    if (run.params.gradation != 0 || run.params.volume_gradation != 0) {
        for (dcm_face &face : model.faces) {
            const std::string_view code = face.element_code;
            face.flags &= ~dcm_face_traced;
            if (code != "q1.0" && code != "q1.1")
                face.flags |= dcm_face_traced;
        }
    }
    return report(model, dcm_compute_line_maps(model), "Failure in computing line maps (%ld)\n");
}
