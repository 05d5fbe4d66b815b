// Per-face and per-curve specifications. A callback that refuses an entity leaves it with the defaults.
#include "sizing/dcm_specs.h"

#include "sizing/cad_properties.h"
#include "sizing/process.h"

#include <algorithm>
#include <numbers>

template <class size_function>
static geometric_size_spec read_geometric_spec(const veldra_params &params, const size_function &function, int id)
{
    double angle = 0, chordal_error = 0, min = 0, max = 0;
    geometric_size_spec spec;
    if (!params.has_answer(function, id, &angle, &chordal_error, &min, &max))
        return spec;
    if (max > 0)
        spec.max_size = max;
    if (min > 0)
        spec.min_size = std::min(min, spec.max_size);
    if (chordal_error > 0)
        spec.chordal_error = chordal_error;
    if (angle > 0) {
        spec.angle = angle;
        spec.chord_factor = 2 * std::sin(angle * std::numbers::pi / 180);
        spec.one_minus_cos = 1 - std::cos(angle * std::numbers::pi / 180);
    }
    return spec;
}

// ---- Faces ----

int dcm_ask_layers(veldra_process &run, const dcm_edge &edge, mesh2d_layer_spec &layers)
{
    layers.edge_id = edge.id;
    TRY(run.params.ask(run.params.sizes.boundary_layer, edge.id, &layers.layer_count, &layers.tangential_size,
                       &layers.first_height, &layers.growth));
    if (layers.layer_count < 1 || (layers.first_height > 0 && (layers.layer_count == 1 || layers.growth >= 1)))
        return status_ok;
    layers.layer_count = 0;
    veldra_message_format(run, "Wrong boundary layers specifications on edge with id %ld \n", cad_known_id(edge.cad));
    return status_ok;
}

static int read_layers(dcm_face &face)
{
    int_set known; // edges that have their layers
    TRY(hash_resize(known, face.edges.count, 0));
    for (const dcm_edge &edge : face.edges) {
        mesh2d_layer_spec layer;
        TRY(dcm_ask_layers(*face.model->run, edge, layer));
        if (layer.layer_count < 1 || (edge.flags & dcm_edge_degenerated) || hash_find(known, edge.id))
            continue;
        TRY(hash_stored(hash_insert(known, edge.id)));
        double height = layer.first_height;
        for (int i = 0; i < layer.layer_count; i++, height *= layer.growth)
            layer.thickness += height;
        if (face.layers.empty())
            TRY(face.layers.append({})); // they count from 1
        TRY(face.layers.append(layer));
    }
    return status_ok;
}

int dcm_read_face_specs(dcm &model)
{
    const veldra_process &run = *model.run;
    const veldra_params &params = run.params;
    TRY(model.face_specs.reserve_exact(model.faces.count));
    for (const dcm_face &face : model.faces) {
        dcm_face_spec spec;
        spec.id = face.id;
        spec.has_geometric = params.geometric_mode == size_mode_local && params.sizes.face_geometric.call;
        if (spec.has_geometric)
            spec.geometric = read_geometric_spec(params, params.sizes.face_geometric, face.id);
        TRY(model.face_specs.append(spec));
    }
    if (params.physical_mode == size_mode_local && params.sizes.boundary_layer.call && run.structured_boundary_layers)
        for (dcm_face &face : model.faces)
            TRY(read_layers(face));
    return status_ok;
}

// ---- Curves ----

static void read_curve_spec(const veldra_params &params, int id, dcm_curve_spec &spec)
{
    spec.id = id;
    spec.has_geometric = params.geometric_mode == size_mode_local && params.sizes.edge_geometric.call;
    if (spec.has_geometric)
        spec.geometric = read_geometric_spec(params, params.sizes.edge_geometric, id);
    spec.has_aniso = params.anisotropic() && params.sizes.edge_aniso.call;
    if (spec.has_aniso) {
        double along = 0, across = 0;
        if (params.has_answer(params.sizes.edge_aniso, id, &along, &across))
            spec.aniso = {std::max(0.0, along), std::max(0.0, across)}; // also for what is no number
    }
}

// Sizes along a curve that its boundary layers want.
static void read_layer_size(const dcm_edge &edge, dcm_curve_spec &spec)
{
    for (const mesh2d_layer_spec &layer : edge.face->layers)
        if (layer.edge_id == edge.id && layer.tangential_size > 0)
            spec.layer_size = layer.tangential_size;
}

// Unit direction in which a polyline leaves its first point, or its last one; false when it has no length.
static bool leaving_direction(const dcm_edge &edge, bool from_end, vec3 &direction)
{
    const int last = edge.support_count - 1;
    const vec3 &end = edge.support_xyz[from_end ? last : 0];
    for (int i = 1; i <= last; i++) {
        direction = edge.support_xyz[from_end ? last - i : i] - end;
        if (const double l = length(direction); l > 0) {
            direction = direction / l;
            return true;
        }
    }
    return false;
}

// Whether another edge of a curve runs the same way as the reference edge.
static bool runs_along(const dcm_edge &reference, const vec3 &start, const vec3 &end, const dcm_edge &other)
{
    if (reference.vertex_ids[0] != reference.vertex_ids[1])
        return other.vertex_ids[0] == reference.vertex_ids[0];
    vec3 direction;
    return !leaving_direction(other, false, direction) || dot(direction, start) > dot(direction, end);
}

// Gives every edge of a curve a coorientation that its geometry bears out. The CAD may have told none.
static void dcm_correct_coorientation(dcm &model, int curve, dcm_edge &reference)
{
    vec3 start, end;
    if (reference.coorientation == 0)
        reference.coorientation = 1;
    if ((reference.flags & dcm_edge_degenerated) || !leaving_direction(reference, false, start) ||
        !leaving_direction(reference, true, end)) { // a point has no direction
        for (const int_pair &use : multimap_items_of_id(model.curves, curve))
            if (dcm_edge &edge = dcm_edge_of(model, use); edge.coorientation == 0)
                edge.coorientation = 1;
        return;
    }
    for (const int_pair &use : multimap_items_of_id(model.curves, curve)) {
        dcm_edge &edge = dcm_edge_of(model, use);
        if (&edge == &reference)
            continue;
        const int wanted = runs_along(reference, start, end, edge) ? reference.coorientation : -reference.coorientation;
        if (edge.coorientation == -wanted)
            veldra_message_format(*model.run, "Correcting coorientation on edge with id %ld \n",
                                  cad_known_id(edge.cad));
        edge.coorientation = wanted;
    }
}

// What speaks for an edge to lead the discretisation of its curve: above all points that are imposed on it, then the
// caller's preference.
static int edge_claim(orvel_cad_edge *edge, bool imposed, int &claim)
{
    int32_t preferred = 0;
    TRY(orvel_cad_edge_query_property(edge, cad_edge_preferred, &preferred));
    claim = (imposed ? 2 : 0) + (preferred ? 1 : 0);
    return status_ok;
}

int dcm_read_curve_specs(dcm &model)
{
    const veldra_params &params = model.run->params;
    const int curve_count = model.curve_count();
    TRY(model.curve_specs.make(curve_count + model.wires.count));
    for (int curve = 1; curve <= curve_count; curve++) {
        dcm_curve_spec &spec = model.curve_specs[curve - 1];
        read_curve_spec(params, model.curves.keys.key(curve), spec);
        // The edge with the best claim stands for the curve, the last one of equals.
        int best = 0;
        for (const int_pair &use : multimap_items_of_id(model.curves, curve)) {
            dcm_edge &edge = dcm_edge_of(model, use);
            int claim = 0;
            TRY(edge_claim(edge.cad, edge.flags & dcm_edge_imposed, claim));
            if (claim >= best) {
                best = claim;
                spec.reference = &edge;
            }
            edge.curve_index = curve - 1;
            read_layer_size(edge, spec);
        }
        spec.reference->flags |= dcm_edge_reference;
        dcm_correct_coorientation(model, curve, *spec.reference);
    }
    for (int i = 0; i < model.wires.count; i++) {
        dcm_wire &wire = model.wires[i];
        wire.curve_index = curve_count + i;
        read_curve_spec(params, wire.id, model.curve_specs[wire.curve_index]);
        model.curve_specs[wire.curve_index].wire = &wire;
    }
    return status_ok;
}
