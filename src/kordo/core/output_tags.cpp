// Repairs merge faces, edges and vertices of the caller's CAD, so one entity of the output may stand for several tags.
// They are gathered by output id here. The order in which a multimap visits them, even tags before odd ones, decides
// which tag stays when no composite tags are wanted.
#include "kordo/core/output_tags.h"

#include "kordo/core/output_build.h"
#include "sizing/cad_entities.h"

constexpr int tag_chains = 2; // of an entity: even tags, then odd ones

// ---- The tag system ----

static int choose_system(output_tags &tags)
{
    const kordo_model &model = tags.model;
    const kordo_options &options = model.process->options;
    tags.composite = options.create_tag_on_collision || options.propagate_tag_on_collapse;
    orvel_tag_system *given = nullptr;
    TRY(orvel_cad_get_tag_system(model.cad, &given));
    if (given)
        tags.system = orvel_tag_system_clone(given);
    else if (tags.composite)
        tags.system =
            orvel_tag_system_new(model.faces.count() + model.xyz_vertices.count() / 4 + model.xyz_edges.count() / 2);
    tags.declares = tags.composite && !given;
    return tags.system || !(given || tags.composite) ? status_ok : status_no_memory;
}

// ---- The caller's CAD ----

static int declare(output_tags &tags, int tag)
{
    return tags.declares && tag != 0 ? orvel_tag_system_add_base_tag(tags.system, tag) : status_ok;
}

// The first tag that a point is met with stays.
static int add_point(output_tags &tags, int point, int tag)
{
    if (tag == 0)
        return status_ok;
    TRY(declare(tags, tag));
    return hash_stored(hash_insert(tags.point_tags, point, tag));
}

static int scan_face(output_tags &tags, orvel_cad_face *face)
{
    int32_t tag = 0, edges = 0, points = 0;
    TRY(orvel_cad_face_get_tag(face, &tag));
    TRY(declare(tags, tag));
    TRY(orvel_cad_face_get_edge_count(face, &edges));
    for (int i = 1; i <= edges; i++) {
        orvel_cad_edge *edge = nullptr;
        int32_t end_tags[2], ends[2];
        TRY(orvel_cad_face_get_edge(face, i, &edge));
        TRY(orvel_cad_edge_get_tag(edge, &tag));
        TRY(declare(tags, tag));
        TRY(orvel_cad_edge_get_extremities_tag(edge, &end_tags[0], &end_tags[1]));
        TRY(orvel_cad_edge_get_extremities(edge, &ends[0], &ends[1]));
        for (int end = 0; end < 2; end++)
            TRY(add_point(tags, ends[end], end_tags[end]));
    }
    TRY(orvel_cad_face_get_point_count(face, &points));
    for (int i = 1; i <= points; i++) {
        orvel_cad_point *point = nullptr;
        int32_t id = 0;
        TRY(orvel_cad_face_get_point(face, i, &point));
        TRY(orvel_cad_point_get_id(point, &id));
        TRY(orvel_cad_point_get_tag(point, &tag));
        TRY(add_point(tags, id, tag));
    }
    return status_ok;
}

static int scan_wire(output_tags &tags, orvel_cad_wire *wire)
{
    int32_t tag = 0, end_tags[2], ends[2];
    TRY(orvel_cad_wire_get_tag(wire, &tag));
    TRY(declare(tags, tag));
    TRY(orvel_cad_wire_get_extremities_tag(wire, &end_tags[0], &end_tags[1]));
    TRY(orvel_cad_wire_get_extremities(wire, &ends[0], &ends[1]));
    for (int end = 0; end < 2; end++)
        TRY(add_point(tags, ends[end], end_tags[end]));
    return status_ok;
}

static int scan_cad(output_tags &tags)
{
    orvel_cad *cad = tags.model.cad;
    TRY(cad_visit_faces(cad, [&](orvel_cad_face *face) { return scan_face(tags, face); }));
    return cad_visit_wires(cad, [&](orvel_cad_wire *wire) { return scan_wire(tags, wire); });
}

// ---- The model ----

static int gather(output_tag_collection &of, int id, int tag)
{
    return tag != 0 ? hash_stored(multimap_insert(of.gathered, id, tag)) : status_ok;
}

static int gather_face(output_tags &tags, const kordo_face &face)
{
    int32_t tag = 0;
    TRY(orvel_cad_face_get_tag(face.cad_face, &tag));
    TRY(gather(tags.faces, face.face_id, tag));
    kordo_trace(tags.model, 100, "face id tag mapping : %ld : %ld \n", face.face_id, tag);
    for (const int merged : face.original_ids) {
        TRY(orvel_cad_face_get_tag(tags.model.faces[merged - 1]->cad_face, &tag));
        TRY(gather(tags.faces, face.face_id, tag));
        kordo_trace(tags.model, 100, "face2 id tag mapping : %ld : %ld \n", face.face_id, tag);
    }
    return status_ok;
}

static int gather_edge(output_tags &tags, const kordo_curve &curve)
{
    const int id = output_edge_id(tags.model, curve.xyz_edge_id);
    for (int i = 0; i < curve.sources.count; i++) {
        int32_t tag = 0;
        if (orvel_cad_edge_get_tag(curve.sources[i].cad_edge, &tag) != status_ok || tag == 0)
            continue;
        TRY(gather(tags.edges, id, tag));
        kordo_trace(tags.model, 100, "edge id tag mapping : %ld <- %ld : %ld (%ld / %ld) \n", id, curve.xyz_edge_id,
                    tag, i, curve.sources.count);
    }
    return status_ok;
}

static int gather_vertex(output_tags &tags, int vertex)
{
    int point = 0, tag = 0;
    if (!int_map_get(tags.model.vertex_input_point_map, vertex, point) || !int_map_get(tags.point_tags, point, tag))
        return status_ok;
    const int id = output_vertex_id(tags.model, vertex);
    TRY(gather(tags.vertices, id, tag));
    kordo_trace(tags.model, 100, "point id tag mapping : %ld <- %ld : %ld %ld \n", id, vertex, point, tag);
    return status_ok;
}

// An end may have a tag and no point id: the preprocessing finds out which ends are one point.
static int gather_unnamed_end(output_tags &tags, const kordo_curve &curve, int end)
{
    int32_t end_tags[2];
    double start = 0, stop = 0;
    if (!curve.end_tags[end] || curve.sources.empty() ||
        hash_find(tags.model.vertex_input_point_map, curve.xyz_vertex_ids[end]))
        return status_ok;
    orvel_cad_edge *edge = (end == kordo_first_end ? curve.sources[0] : curve.sources.back()).cad_edge;
    TRY(orvel_cad_edge_get_extremities_tag(edge, &end_tags[0], &end_tags[1]));
    TRY(orvel_cad_edge_get_range(edge, &start, &stop));
    const double t = kordo_curve_end(curve, end).t;
    return gather(tags.vertices, output_vertex_id(tags.model, curve.xyz_vertex_ids[end]),
                  end_tags[std::abs(t - start) <= std::abs(t - stop) ? 0 : 1]);
}

static int gather_ends(output_tags &tags, const kordo_curve &curve)
{
    for (int end = 0; end < 2; end++) {
        TRY(gather_vertex(tags, curve.xyz_vertex_ids[end]));
        TRY(gather_unnamed_end(tags, curve, end));
    }
    return status_ok;
}

static int gather_live_face(output_tags &tags, const kordo_face &face)
{
    TRY(gather_face(tags, face));
    for (const kordo_curve *curve : face.curves) {
        if (kordo_curve_is_edge(curve))
            TRY(gather_edge(tags, *curve));
        if (curve && (kordo_curve_is_present(curve) || (curve->flags & kordo_curve_point_curve)))
            TRY(gather_ends(tags, *curve));
    }
    return status_ok;
}

// Curves that were removed for running along another one, with or without their face, left their edge to it.
static int gather_removed_curves(output_tags &tags, const kordo_face &face)
{
    for (const kordo_curve *curve : face.curves)
        if (curve && !kordo_curve_is_present(curve))
            TRY(gather_edge(tags, *curve));
    return status_ok;
}

static int gather_model(output_tags &tags)
{
    for (const kordo_face *face : tags.model.faces)
        if (kordo_face_is_present(face))
            TRY(gather_live_face(tags, *face));
    for (const kordo_face *face : tags.model.faces)
        TRY(gather_removed_curves(tags, *face));
    for (const kordo_wire *wire : tags.model.wires)
        for (const int vertex : wire->xyz_vertex_ids)
            TRY(gather_vertex(tags, vertex));
    return status_ok;
}

static int make_room(output_tag_collection &of, int ids)
{
    const int n = std::max(ids, 2);
    TRY(multimap_init(of.gathered, n, n, tag_chains, 1));
    return hash_resize(of.known, n, 0);
}

int output_tags_prepare(output_tags &tags)
{
    const kordo_model &model = tags.model;
    const int ends = std::max(model.xyz_vertices.count(), 2);
    TRY(hash_resize(tags.point_tags, ends, 0));
    TRY(make_room(tags.faces, model.faces.count()));
    TRY(make_room(tags.edges, model.xyz_edges.count()));
    TRY(make_room(tags.vertices, model.xyz_vertices.count()));
    TRY(choose_system(tags));
    TRY(scan_cad(tags));
    return gather_model(tags);
}

int output_tag(output_tags &tags, output_tag_collection &of, int id, int &tag)
{
    tag = 0;
    if (tags.model.process->options.clear_tags || int_map_get(of.known, id, tag))
        return status_ok;
    tags.list.clear();
    for (const int gathered : multimap_items(of.gathered, id))
        TRY(tags.list.append(gathered));
    if (tags.composite)
        TRY(orvel_tag_system_get_composite_tag(tags.system, tags.list.data, tags.list.count, &tag));
    else if (!tags.list.empty())
        tag = tags.list[0];
    return hash_stored(hash_set(of.known, id, tag));
}
