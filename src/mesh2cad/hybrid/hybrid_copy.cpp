// What a CAD has beside its meshes goes over to the new one as it is.
#include "mesh2cad/hybrid/hybrid_build.h"
#include "sizing/cad_entities.h"
#include "sizing/dcad_copy.h"

static void raise(int &offset, int id)
{
    offset = std::max(offset, id);
}

// Notes a point, and carries over its exact position when it has one.
static int copy_vertex(const hybrid_cad_copy &copy, int id)
{
    raise(copy.hybrid.point_id_offset, id);
    return cad_copy_vertex(copy.from, id, copy.to, id);
}

// ---- Faces ----

// `face` is null when the edge belongs to a face that is given by a mesh: then only its ids count.
static int copy_edge(const hybrid_cad_copy &copy, orvel_cad_edge *given, orvel_cad_face *face)
{
    int32_t id = 0, first = 0, last = 0;
    TRY(orvel_cad_edge_get_id(given, &id));
    TRY(orvel_cad_edge_get_extremities(given, &first, &last));
    raise(copy.hybrid.edge_id_offset, id);
    TRY(copy_vertex(copy, first));
    TRY(copy_vertex(copy, last));
    if (!face)
        return status_ok;
    orvel_cad_edge *edge = orvel_cad_edge_new_copy(given);
    if (!edge)
        return status_no_memory;
    if (const int status = orvel_cad_edge_attach(edge, face); status != status_ok) {
        orvel_cad_edge_delete(edge);
        return status;
    }
    return dcad_copy_edge(copy.from_dcad, given, copy.to_dcad, edge);
}

static int copy_point(const hybrid_cad_copy &copy, orvel_cad_point *given, orvel_cad_face *face)
{
    int32_t id = 0, tag = 0, corner = 0;
    vec2 uv;
    TRY(orvel_cad_point_get_id(given, &id));
    TRY(copy_vertex(copy, id));
    if (!face)
        return status_ok;
    TRY(orvel_cad_point_get_uv(given, uv.data()));
    TRY(orvel_cad_point_get_tag(given, &tag));
    TRY(orvel_cad_point_get_corner_property(given, &corner));
    orvel_cad_point *point = orvel_cad_point_new(face, id, uv.data());
    if (!point)
        return status_no_memory;
    TRY(orvel_cad_point_set_tag(point, tag));
    return orvel_cad_point_set_corner_property(point, corner);
}

static int new_face(orvel_cad *cad, orvel_cad_face *given, orvel_cad_face *&face)
{
    face = orvel_cad_face_new_copy(given);
    if (!face)
        return status_no_memory;
    const int status = orvel_cad_face_attach(face, cad);
    if (status != status_ok)
        orvel_cad_face_delete(face);
    return status;
}

static int copy_face(const hybrid_cad_copy &copy, orvel_cad_face *given)
{
    int32_t id = 0, is_mesh = 0, edges = 0, points = 0;
    orvel_cad_face *face = nullptr;
    TRY(orvel_cad_face_get_id(given, &id));
    TRY(orvel_cad_face_has_discrete_definition(given, &is_mesh));
    TRY(orvel_cad_face_get_edge_count(given, &edges));
    TRY(orvel_cad_face_get_point_count(given, &points));
    raise(copy.hybrid.face_id_offset, id);
    if (!is_mesh)
        TRY(new_face(copy.to, given, face));
    for (int32_t i = 1; i <= edges; i++) {
        orvel_cad_edge *edge = nullptr;
        TRY(orvel_cad_face_get_edge(given, i, &edge));
        TRY(copy_edge(copy, edge, face));
    }
    for (int32_t i = 1; i <= points; i++) {
        orvel_cad_point *point = nullptr;
        TRY(orvel_cad_face_get_point(given, i, &point));
        TRY(copy_point(copy, point, face));
    }
    return status_ok;
}

// ---- What belongs to no face ----

static int copy_wire(const hybrid_cad_copy &copy, orvel_cad_wire *given)
{
    int32_t id = 0, is_mesh = 0, first = 0, last = 0;
    TRY(orvel_cad_wire_get_id(given, &id));
    TRY(orvel_cad_wire_has_discrete_definition(given, &is_mesh));
    TRY(orvel_cad_wire_get_extremities(given, &first, &last));
    raise(copy.hybrid.edge_id_offset, id);
    TRY(copy_vertex(copy, first));
    TRY(copy_vertex(copy, last));
    if (is_mesh)
        return status_ok;
    orvel_cad_wire *wire = orvel_cad_wire_new_copy(given);
    if (!wire)
        return status_no_memory;
    if (const int status = orvel_cad_wire_attach(wire, copy.to); status != status_ok) {
        orvel_cad_wire_delete(wire);
        return status;
    }
    return dcad_copy_wire(copy.from_dcad, given, copy.to_dcad, wire);
}

struct corner_values {
    int (*get)(orvel_cad_polygonal_face *, int32_t *);
    int (*set)(orvel_cad_polygonal_face *, const int32_t *);
};

static int copy_polygon(const hybrid_cad_copy &copy, orvel_cad_polygonal_face *given)
{
    static constexpr corner_values rows[] = {
        {orvel_cad_polygonal_face_get_points_ids, orvel_cad_polygonal_face_set_points_ids},
        {orvel_cad_polygonal_face_get_points_tags, orvel_cad_polygonal_face_set_points_tags},
        {orvel_cad_polygonal_face_get_points_required_properties,
         orvel_cad_polygonal_face_set_points_required_properties},
        {orvel_cad_polygonal_face_get_points_corner_properties, orvel_cad_polygonal_face_set_points_corner_properties},
        {orvel_cad_polygonal_face_get_edges_ids, orvel_cad_polygonal_face_set_edges_ids},
        {orvel_cad_polygonal_face_get_edges_tags, orvel_cad_polygonal_face_set_edges_tags},
        {orvel_cad_polygonal_face_get_edges_required_properties,
         orvel_cad_polygonal_face_set_edges_required_properties},
    };
    int32_t id = 0, sides = 0, tag = 0, points[4] = {}, edges[4] = {};
    vec3 xyz[4];
    TRY(orvel_cad_polygonal_face_get_id(given, &id));
    TRY(orvel_cad_polygonal_face_get_side_count(given, &sides));
    TRY(orvel_cad_polygonal_face_get_points_coordinates(given, xyz[0].data()));
    TRY(orvel_cad_polygonal_face_get_points_ids(given, points));
    TRY(orvel_cad_polygonal_face_get_edges_ids(given, edges));
    TRY(orvel_cad_polygonal_face_get_tag(given, &tag));
    orvel_cad_polygonal_face *face = orvel_cad_polygonal_face_new(copy.to, id, sides, xyz[0].data());
    if (!face)
        return status_no_memory;
    raise(copy.hybrid.face_id_offset, id);
    for (int k = 0; k < sides; k++) {
        raise(copy.hybrid.edge_id_offset, edges[k]);
        TRY(copy_vertex(copy, points[k]));
    }
    for (const corner_values &row : rows) {
        int32_t values[4] = {};
        TRY(row.get(given, values));
        TRY(row.set(face, values));
    }
    return orvel_cad_polygonal_face_set_tag(face, tag);
}

static int copy_tag_system(const hybrid_cad_copy &copy)
{
    orvel_tag_system *given = nullptr;
    TRY(orvel_cad_get_tag_system(copy.from, &given));
    if (!given)
        return status_ok;
    orvel_tag_system *tags = orvel_tag_system_clone(given);
    return tags ? orvel_cad_set_tag_system(copy.to, tags) : status_no_memory;
}

// ---- The copy ----

int hybrid_cad_copy_geometry(const hybrid_cad_copy &copy)
{
    TRY(copy_tag_system(copy));
    TRY(cad_visit_faces(copy.from, [&](orvel_cad_face *face) { return copy_face(copy, face); }));
    TRY(cad_visit_wires(copy.from, [&](orvel_cad_wire *wire) { return copy_wire(copy, wire); }));
    return cad_visit_all(copy.from, orvel_cad_get_polygonal_face_count, orvel_cad_get_polygonal_face,
                         [&](orvel_cad_polygonal_face *face) { return copy_polygon(copy, face); });
}

// ---- Periodicity ----

// One kind of declarations.
struct declarations {
    int (*count)(orvel_cad *, int32_t *);
    int (*get)(orvel_cad *, int32_t, int32_t *, int32_t *, int32_t *, int32_t *, orvel_cad_transformation_fn *,
               void **);
    int (*add)(orvel_cad *, const int32_t *, int32_t, const int32_t *, int32_t, orvel_cad_transformation_fn, void *);
};

struct id_list {
    int32_t *ids;
    int32_t count = 0;

    explicit id_list(orvel_cad *cad) : ids(static_cast<int32_t *>(orvel_cad_calloc_generic_buffer(cad))) {}
    id_list(const id_list &) = delete;
    ~id_list() { orvel_cad_free_generic_buffer(ids); }
};

// The ids of a declaration on the new CAD. A face that was given by a mesh may have become several.
static int rename(const hybrid_cad_copy &copy, const id_list &given, bool faces, int_vector &ids)
{
    for (int i = 0; i < given.count; i++) {
        const int before = ids.count;
        const owned_row<hybrid_cad_face_record> &records = copy.hybrid.face_records;
        for (int f = 0; faces && f < records.count(); f++) {
            int32_t source = 0;
            if (records[f])
                TRY(orvel_cad_face_get_id(records[f]->source_face, &source));
            if (records[f] && source == given.ids[i])
                TRY(ids.append(id_beyond(copy.hybrid.face_id_offset, f + 1)));
        }
        if (ids.count == before)
            TRY(ids.append(given.ids[i]));
    }
    return status_ok;
}

static int copy_declarations(const hybrid_cad_copy &copy, const declarations &kind, bool faces)
{
    int32_t count = 0;
    TRY(kind.count(copy.from, &count));
    for (int32_t i = 1; i <= count; i++) {
        id_list one(copy.from), other(copy.from);
        int_vector ones, others;
        orvel_cad_transformation_fn function = nullptr;
        void *data = nullptr;
        if (!one.ids || !other.ids)
            return status_no_memory;
        TRY(kind.get(copy.from, i, one.ids, &one.count, other.ids, &other.count, &function, &data));
        TRY(rename(copy, one, faces, ones));
        TRY(rename(copy, other, faces, others));
        TRY(kind.add(copy.to, ones.data, ones.count, others.data, others.count, function, data));
    }
    return status_ok;
}

int hybrid_cad_copy_periodicities(const hybrid_cad_copy &copy)
{
    TRY(copy_declarations(copy,
                          {orvel_cad_get_face_multiple_periodicity_count, orvel_cad_get_face_multiple_periodicity,
                           orvel_cad_add_face_multiple_periodicity_with_transformation_function},
                          true));
    return copy_declarations(copy,
                             {orvel_cad_get_edge_multiple_periodicity_count, orvel_cad_get_edge_multiple_periodicity,
                              orvel_cad_add_edge_multiple_periodicity_with_transformation_function},
                             false);
}
