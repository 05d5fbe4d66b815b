#include "mesh2cad/hybrid/hybrid.h"

int hybrid_cad_point_id(const mesh2cad_context &context, int vertex)
{
    const hybrid_cad_translation *hybrid = context.hybrid;
    if (!hybrid)
        return vertex;
    const int given = hybrid->point_ids[vertex - 1];
    return given ? given : id_beyond(hybrid->point_id_offset, vertex);
}

// ---- Curves ----

// What a new curve is called, and the given one that it runs along.
struct curve_name {
    int id = 0;
    int source = -1;   // index of the given curve, -1 for none
    int source_id = 0; // when the curve is only a part of it
    int first = 0, last = 0;
    int first_is_cut = 0, last_is_cut = 0; // the end is no point of the CAD
};

// A curve that runs from end to end of a given one has its id. An end inside the given one counts as a cut, also where
// the CAD has a point: the face beside it may know nothing of that.
template <class entity>
static int name_curve(const mesh2cad_context &context, int id, std::span<const int> vertices, const pair_map &segments,
                      const buffer<entity *> &given, int (*get_id)(entity *, int32_t *),
                      int (*get_extremities)(entity *, int32_t *, int32_t *), curve_name &name)
{
    const hybrid_cad_translation &hybrid = *context.hybrid;
    const int *source = hash_value(segments, {vertices[0], vertices[1]});
    name.first = hybrid_cad_point_id(context, vertices.front());
    name.last = hybrid_cad_point_id(context, vertices.back());
    name.first_is_cut = hybrid.point_ids[vertices.front() - 1] == 0;
    name.last_is_cut = hybrid.point_ids[vertices.back() - 1] == 0;
    name.id = id_beyond(hybrid.edge_id_offset, id);
    if (!source)
        return status_ok;
    int32_t source_id = 0, first = 0, last = 0;
    name.source = *source;
    TRY(get_id(given[*source], &source_id));
    TRY(get_extremities(given[*source], &first, &last));
    const auto is_inside = [&](int point) { return first != 0 && last != 0 && point != first && point != last; };
    name.first_is_cut = name.first_is_cut || is_inside(name.first);
    name.last_is_cut = name.last_is_cut || is_inside(name.last);
    (name.first_is_cut || name.last_is_cut ? name.source_id : name.id) = source_id;
    return status_ok;
}

static int name_edge(const mesh2cad_context &context, int id, std::span<const int> vertices, curve_name &name)
{
    const hybrid_cad_translation &hybrid = *context.hybrid;
    return name_curve(context, id, vertices, hybrid.edge_segments, hybrid.discrete_edges, orvel_cad_edge_get_id,
                      orvel_cad_edge_get_extremities, name);
}

int hybrid_cad_edge_id(const mesh2cad_context &context, int id, std::span<const int> vertices, int &named)
{
    curve_name name;
    name.id = id;
    if (context.hybrid)
        TRY(name_edge(context, id, vertices, name));
    named = name.id;
    return status_ok;
}

// Notes which vertices of the given mesh a curve runs through. The record is the last one of its row.
static int record_points(const hybrid_cad_translation &hybrid, owned_row<hybrid_cad_curve_record> &records, int id,
                         std::span<const int> vertices, int count, const double *parameters)
{
    auto record = owned<hybrid_cad_curve_record>::make();
    if (!record)
        return status_no_memory;
    record->id = id;
    for (int i = 0; i < std::min(count, static_cast<int>(vertices.size())); i++) {
        TRY(record->parameters.append(parameters[i]));
        TRY(record->source_vertices.append(hybrid.source_vertices[vertices[i] - 1]));
    }
    return records.append(std::move(record));
}

// Pieces that follow one another on one side of a given edge are one use of it, with one number. A piece that comes
// again is on the other side: there the mesh goes on, and the two are to be joined.
static int number_use(hybrid_cad_translation &hybrid, int source, int id, int &number)
{
    int_set &pieces = hybrid.pieces;
    const bool again = hash_find(pieces, id);
    number = source + 1 + (again ? hybrid.discrete_edges.count : 0);
    return hash_stored(hash_insert(pieces, id));
}

int hybrid_cad_name_edge(const mesh2cad_context &context, orvel_cad_edge *edge, int id, std::span<const int> vertices)
{
    if (!context.hybrid)
        return status_ok;
    hybrid_cad_translation &hybrid = *context.hybrid;
    curve_name name;
    TRY(name_edge(context, id, vertices, name));
    TRY(orvel_cad_edge_set_id(edge, name.id));
    TRY(orvel_cad_edge_set_extremities(edge, name.first, name.last));
    TRY(orvel_cad_edge_set_extremities_artificial_property(edge, name.first_is_cut, name.last_is_cut));
    if (name.source < 0)
        return status_ok;
    int32_t count = 0;
    const double *t, *uv, *xyz;
    TRY(orvel_cad_edge_get_support_vertices(edge, &count, &t, &uv, &xyz));
    TRY(record_points(hybrid, hybrid.edge_records, name.id, vertices, count, t));
    hybrid.edge_records[hybrid.edge_records.count() - 1]->edge = hybrid.discrete_edges[name.source];
    TRY(orvel_cad_edge_set_from_tesselation(edge, 1));
    TRY(orvel_cad_edge_set_uid(edge, static_cast<uint32_t>(hybrid.edge_records.count())));
    if (name.source_id == 0)
        return status_ok;
    int use = 0;
    TRY(number_use(hybrid, name.source, name.id, use));
    TRY(orvel_cad_edge_set_lsid(edge, use));
    return orvel_cad_edge_set_sid(edge, name.source_id);
}

int hybrid_cad_name_wire(const mesh2cad_context &context, orvel_cad_wire *wire, int id, std::span<const int> vertices)
{
    if (!context.hybrid)
        return status_ok;
    hybrid_cad_translation &hybrid = *context.hybrid;
    curve_name name;
    TRY(name_curve(context, id, vertices, hybrid.wire_segments, hybrid.discrete_wires, orvel_cad_wire_get_id,
                   orvel_cad_wire_get_extremities, name));
    TRY(orvel_cad_wire_set_id(wire, name.id));
    TRY(orvel_cad_wire_set_extremities(wire, name.first, name.last));
    if (name.source < 0)
        return status_ok;
    int32_t count = 0;
    const double *t, *xyz;
    TRY(orvel_cad_wire_set_extremities_artificial_property(wire, name.first_is_cut, name.last_is_cut));
    TRY(orvel_cad_wire_get_support_vertices(wire, &count, &t, &xyz));
    TRY(record_points(hybrid, hybrid.wire_records, name.id, vertices, count, t));
    hybrid.wire_records[hybrid.wire_records.count() - 1]->wire = hybrid.discrete_wires[name.source];
    TRY(orvel_cad_wire_set_from_tesselation(wire, 1));
    TRY(orvel_cad_wire_set_uid(wire, static_cast<uint32_t>(hybrid.wire_records.count())));
    return name.source_id ? orvel_cad_wire_set_sid(wire, name.source_id) : status_ok;
}

// ---- Faces ----

int hybrid_cad_name_face(const mesh2cad_context &context, orvel_cad_face *face, const mesh2cad_class &c)
{
    if (!context.hybrid)
        return status_ok;
    constexpr int most_faces = 2; // of one element
    const hybrid_cad_translation &hybrid = *context.hybrid;
    TRY(orvel_cad_face_set_id(face, id_beyond(hybrid.face_id_offset, c.cad_face)));
    TRY(orvel_cad_face_set_from_tesselation(face, 1));
    const bool imposed = c.faces.count <= most_faces && hybrid.imposed_elements[c.faces[0] - 1] != 0;
    return imposed ? orvel_cad_face_impose_discrete_geometry(face) : status_ok;
}
