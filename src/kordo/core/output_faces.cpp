// Faces, wires and points of the output CAD: copies of the caller's, with the ids that the repaired model gives them.
// A copy keeps its source, so that location queries still find the caller's own entity and its uid.
#include "kordo/core/output_build.h"
#include "sizing/cad_entities.h"
#include "sizing/cad_properties.h"

constexpr double flat_deviation = 0.1; // of the sewing tolerance

// ---- Vertices and points ----

int output_copy_vertex(output_build &build, int vertex_id)
{
    const kordo_model &model = build.model;
    int point = 0;
    if (model.process->options.discard_input_topology || !int_map_get(model.vertex_input_point_map, vertex_id, point))
        return status_ok;
    return cad_copy_vertex(model.cad, point, build.cad, vertex_id);
}

static int add_point(output_build &build, orvel_cad_face *face, const kordo_curve &curve)
{
    const int id = output_vertex_id(build.model, curve.xyz_vertex_ids[kordo_first_end]);
    int32_t corner = 0;
    int tag = 0;
    orvel_cad_point *point = orvel_cad_point_new(face, id, kordo_curve_end(curve, kordo_first_end).uv.data());
    if (!point)
        return status_no_memory;
    if (curve.cad_point)
        TRY(orvel_cad_point_get_corner_property(curve.cad_point, &corner));
    TRY(orvel_cad_point_set_corner_property(point, corner));
    TRY(output_copy_vertex(build, id));
    TRY(output_tag(build.tags, build.tags.vertices, id, tag));
    return orvel_cad_point_set_tag(point, tag);
}

// ---- Faces ----

// A copy that the output CAD owns from the start.
static int copy_face(output_build &build, orvel_cad_face *given, orvel_cad_face *&face)
{
    face = orvel_cad_face_new_copy(given);
    if (!face)
        return status_no_memory;
    const int status = orvel_cad_face_attach(face, build.cad);
    if (status != status_ok)
        orvel_cad_face_delete(face);
    return status;
}

static int copy_face_identity(const kordo_face &from, orvel_cad_face *face)
{
    orvel_cad_face *given = from.cad_face;
    int32_t count = 0, front = 0, back = 0;
    TRY(orvel_cad_face_set_id(face, from.face_id));
    TRY(orvel_cad_face_reset_original_id(face));
    TRY(orvel_cad_face_get_original_id_count(given, &count));
    for (int i = 1; i <= count; i++) {
        int32_t id = 0;
        TRY(orvel_cad_face_get_original_id(given, i, &id));
        TRY(orvel_cad_face_add_original_id(face, id));
    }
    TRY(orvel_cad_face_get_sd_info(given, &front, &back));
    return orvel_cad_face_set_sd_info(face, front, back);
}

static int copy_face_geometry(const kordo_face &from, orvel_cad_face *face)
{
    int32_t imposed = 0;
    TRY(orvel_cad_face_geometry_is_imposed(from.cad_face, &imposed));
    if (imposed)
        TRY(orvel_cad_face_impose_discrete_geometry(face));
    const double deviation = from.surface_analysis.deviation;
    if (deviation >= 0 && deviation < flat_deviation * from.model->process->options.sewing_tolerance.absolute)
        TRY(orvel_cad_face_set_property(face, cad_face_flat));
    // The boundary is closed in the parameter plane from now on: periods would only lead points out of it.
    TRY(orvel_cad_face_set_surface_parametric_range(face, nullptr, nullptr));
    return orvel_cad_face_set_surface_periodicity(face, 0, 0, 0, 0);
}

int output_add_face(output_build &build, const kordo_face &from, orvel_cad_face *&face)
{
    TRY(copy_face(build, from.cad_face, face));
    TRY(copy_face_identity(from, face));
    return copy_face_geometry(from, face);
}

int output_finish_face(output_build &build, const kordo_face &from, orvel_cad_face *face)
{
    int tag = 0, edges = 0;
    TRY(output_tag(build.tags, build.tags.faces, from.face_id, tag));
    TRY(orvel_cad_face_set_tag(face, tag));
    for (const kordo_curve *curve : from.curves) {
        if (!curve || (curve->flags & kordo_curve_removed))
            continue;
        if (curve->flags & kordo_curve_point_curve) {
            TRY(add_point(build, face, *curve));
        } else if (output_has_edge(curve)) {
            orvel_cad_edge *edge = nullptr;
            TRY(orvel_cad_face_get_edge(face, ++edges, &edge));
            TRY(output_finish_edge(build, edge, *curve));
        }
    }
    return status_ok;
}

// ---- Wires ----

static int copy_wire(output_build &build, orvel_cad_wire *given, orvel_cad_wire *&wire)
{
    wire = orvel_cad_wire_new_copy(given);
    if (!wire)
        return status_no_memory;
    const int status = orvel_cad_wire_attach(wire, build.cad);
    if (status != status_ok)
        orvel_cad_wire_delete(wire);
    return status;
}

int output_add_wire(output_build &build, const kordo_wire &from)
{
    orvel_cad_wire *given = from.cad_wire, *wire = nullptr;
    int32_t count = 0, tag = 0;
    TRY(copy_wire(build, given, wire));
    TRY(orvel_cad_wire_set_id(wire, output_edge_id(build.model, from.xyz_edge_id)));
    TRY(orvel_cad_wire_reset_original_id(wire));
    TRY(orvel_cad_wire_get_original_id_count(given, &count));
    for (int i = 1; i <= count; i++) {
        int32_t id = 0;
        TRY(orvel_cad_wire_get_original_id(given, i, &id));
        TRY(orvel_cad_wire_add_original_id(wire, id));
    }
    if (!build.model.process->options.clear_tags)
        TRY(orvel_cad_wire_get_tag(given, &tag));
    TRY(orvel_cad_wire_set_tag(wire, tag));

    int ends[2], end_tags[2];
    for (int end = 0; end < 2; end++) {
        ends[end] = output_vertex_id(build.model, from.xyz_vertex_ids[end]);
        TRY(output_copy_vertex(build, ends[end]));
        TRY(output_tag(build.tags, build.tags.vertices, ends[end], end_tags[end]));
    }
    TRY(orvel_cad_wire_set_extremities(wire, ends[0], ends[1]));
    TRY(orvel_cad_wire_set_extremities_tag(wire, end_tags[0], end_tags[1]));
    return output_impose_wire(build, wire, from);
}
