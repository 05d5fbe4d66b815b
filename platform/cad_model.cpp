// The CAD itself: what it lists, its vertices and its polygonal faces.
#include "cad.h"

// Creates and frees the CAD object and keeps its settings, vertices and polygonal faces. The cad
// owns each vertex and polygonal face made here: the constructors enter them in its arrays, and
// cad_free_cad frees them together with its faces, wires and tag system. Vertices are looked up by
// id through a map, so an id stands for one vertex, while polygonal faces are simply listed in the
// order they were made. The values kept for the corners and sides of a polygonal face go through
// set_values and get_values, which reach the field by a member pointer. A null object gives
// core_bad from the functions that return a status.
orvel_cad *orvel_cad_new(orvel_context *context)
{
    if (!context)
        return nullptr;
    orvel_cad *cad = core_make<orvel_cad>();
    if (!cad)
        return nullptr;
    cad->head.context = context_handle_of(context);
    // The node points back to its record and names its kind, so code that is handed only the node,
    // like cad_give_up, can tell what it belongs to.
    cad->node.kind = node_cad;
    cad->node.record = cad;
    return cad;
}

void orvel_cad_delete(orvel_cad *cad)
{
    // A null cad is ignored. The cad is not freed on the spot but given up through its node.
    if (cad)
        cad_give_up(cad->node);
}

void cad_free_cad(orvel_cad *cad)
{
    for (orvel_cad_face *face : cad->faces)
        cad_free_face(face);
    for (orvel_cad_wire *wire : cad->wires)
        cad_free_wire(wire);
    // These faces and wires hang on the node's left chain and not in the arrays above. Each is
    // unlinked before it is freed, because its link could not be read from freed memory
    // afterwards. The record is a plain pointer, so the kind decides which type it is cast to.
    while (cad_node *node = cad->node.left) {
        cad->node.left = node->next_left;
        if (node->kind == node_face)
            cad_free_face(static_cast<orvel_cad_face *>(node->record));
        else
            cad_free_wire(static_cast<orvel_cad_wire *>(node->record));
    }
    for (orvel_cad_polygonal_face *face : cad->polygonal_faces)
        core_free(face);
    for (orvel_cad_vertex *vertex : cad->vertices)
        core_free(vertex);
    // The cad owns its tag system. Both this call and the release of the context read fields of
    // the cad, so they come before the cad itself is freed.
    orvel_tag_system_delete(cad->tags);
    context_handle_release(cad->head.context);
    core_free(cad);
}

int orvel_cad_set_thread_safety(orvel_cad *cad, int32_t safe)
{
    return cad ? cad_set(cad->thread_safe, safe) : core_bad;
}

int orvel_cad_get_thread_safety(orvel_cad *cad, int32_t *safe)
{
    return cad ? core_get(safe, cad->thread_safe) : core_bad;
}

int orvel_cad_set_tag_system(orvel_cad *cad, orvel_tag_system *tags)
{
    if (!cad)
        return core_bad;
    // The cad takes ownership of the new tag system and deletes the one it held. Setting the same
    // one again must change nothing, as it would otherwise be deleted while the cad still points
    // to it.
    if (cad->tags != tags)
        orvel_tag_system_delete(std::exchange(cad->tags, tags));
    return core_ok;
}

int orvel_cad_get_tag_system(orvel_cad *cad, orvel_tag_system **tags)
{
    // The tag system handed out still belongs to the cad, so the caller must not delete it.
    return cad ? core_get(tags, cad->tags) : core_bad;
}

int orvel_cad_get_face_count(orvel_cad *cad, int32_t *count)
{
    return cad ? core_get(count, cad->faces.count) : core_bad;
}

int orvel_cad_get_face(orvel_cad *cad, int32_t index, orvel_cad_face **face)
{
    return cad ? cad_get_entry(cad->faces, index, face) : core_bad;
}

int orvel_cad_get_wire_count(orvel_cad *cad, int32_t *count)
{
    return cad ? core_get(count, cad->wires.count) : core_bad;
}

int orvel_cad_get_wire(orvel_cad *cad, int32_t index, orvel_cad_wire **wire)
{
    return cad ? cad_get_entry(cad->wires, index, wire) : core_bad;
}

int orvel_cad_get_polygonal_face_count(orvel_cad *cad, int32_t *count)
{
    return cad ? core_get(count, cad->polygonal_faces.count) : core_bad;
}

int orvel_cad_get_polygonal_face(orvel_cad *cad, int32_t index, orvel_cad_polygonal_face **face)
{
    return cad ? cad_get_entry(cad->polygonal_faces, index, face) : core_bad;
}

int orvel_cad_has_discrete_definition(orvel_cad *cad, int32_t *flag)
{
    if (!cad || !flag)
        return core_bad;
    // One face or wire with a mesh is enough for 1. A cad that has neither faces nor wires gives
    // 0.
    const auto is_discrete = [](const auto *entity) { return entity->is.mesh != nullptr; };
    *flag = std::any_of(cad->faces.begin(), cad->faces.end(), is_discrete) ||
            std::any_of(cad->wires.begin(), cad->wires.end(), is_discrete);
    return core_ok;
}

// ---- Vertices ----

orvel_cad_vertex *orvel_cad_vertex_new(orvel_cad *cad, int32_t id, const double xyz[3])
{
    if (!cad || !xyz || !cad_are_numbers(xyz, 3))
        return nullptr;
    orvel_cad_vertex *vertex = nullptr;
    // The map holds the place of a vertex counted from 1, so that 0 can mean an unknown id. The
    // third vertex is stored as 3 and read from vertices[2]. A known id makes no second vertex:
    // the old one gets the new coordinates, keeps its uid and is returned again.
    if (const int32_t known = cad->vertex_of_id.find(core_key(id))) {
        vertex = cad->vertices[known - 1];
    } else {
        // Room in the map and in the array is made before the vertex exists. After core_make has
        // succeeded no step can fail, so a vertex is never in one of them and missing from the
        // other.
        if (cad->vertex_of_id.reserve(1) != core_ok || cad->vertices.reserve(cad->vertices.count + 1) != core_ok)
            return nullptr;
        vertex = core_make<orvel_cad_vertex>();
        if (!vertex)
            return nullptr;
        vertex->id = id;
        cad->vertices.data[cad->vertices.count++] = vertex;
        // The count was raised on the line before, so it is already the place counted from 1.
        cad->vertex_of_id.insert(core_key(id), cad->vertices.count);
    }
    std::copy_n(xyz, 3, vertex->xyz);
    return vertex;
}

int orvel_cad_get_vertex(orvel_cad *cad, int32_t id, orvel_cad_vertex **vertex)
{
    if (!cad || !vertex)
        return core_bad;
    // An unknown id is no error: the result is core_ok with a null vertex, so callers must check
    // the pointer as well as the status.
    const int32_t known = cad->vertex_of_id.find(core_key(id));
    *vertex = known ? cad->vertices[known - 1] : nullptr;
    return core_ok;
}

int orvel_cad_vertex_get_coordinates(orvel_cad_vertex *vertex, double xyz[3])
{
    if (!vertex || !xyz)
        return core_bad;
    std::copy_n(vertex->xyz, 3, xyz);
    return core_ok;
}

int orvel_cad_vertex_set_uid(orvel_cad_vertex *vertex, uint32_t uid)
{
    return vertex ? cad_set(vertex->uid, uid) : core_bad;
}

int orvel_cad_vertex_get_uid(orvel_cad_vertex *vertex, uint32_t *uid)
{
    return vertex ? core_get(uid, vertex->uid) : core_bad;
}

int orvel_cad_vertex_get_original_geometry(orvel_cad_vertex *vertex, orvel_cad_vertex **original)
{
    // A vertex is its own original.
    return vertex ? core_get(original, vertex) : core_bad;
}

// ---- Polygonal faces ----

orvel_cad_polygonal_face *orvel_cad_polygonal_face_new(orvel_cad *cad, int32_t id, int32_t side_count,
                                                       const double *xyz)
{
    // The arrays in a face have four entries for each property, hence at most 4 sides. A triangle
    // reads 9 coordinates from xyz and a quadrilateral 12. The id is not compared with those of
    // other faces, so two faces may share one.
    if (!cad || !xyz || side_count < 3 || side_count > 4 || !cad_are_numbers(xyz, 3 * side_count))
        return nullptr;
    orvel_cad_polygonal_face *face = core_make<orvel_cad_polygonal_face>();
    if (!face)
        return nullptr;
    face->id = id;
    face->side_count = side_count;
    std::copy_n(xyz, 3 * side_count, face->xyz);
    // The cad owns the face only once it is listed. If the list cannot grow, the face must be
    // freed here, since nothing else points to it.
    if (cad->polygonal_faces.append(face) == core_ok)
        return face;
    core_free(face);
    return nullptr;
}

int orvel_cad_polygonal_face_get_id(orvel_cad_polygonal_face *face, int32_t *id)
{
    return face ? core_get(id, face->id) : core_bad;
}

int orvel_cad_polygonal_face_get_side_count(orvel_cad_polygonal_face *face, int32_t *count)
{
    return face ? core_get(count, face->side_count) : core_bad;
}

int orvel_cad_polygonal_face_get_points_coordinates(orvel_cad_polygonal_face *face, double *xyz)
{
    if (!face || !xyz)
        return core_bad;
    // The caller's array needs room for 9 or 12 values, depending on the side count.
    std::copy_n(face->xyz, 3 * face->side_count, xyz);
    return core_ok;
}

int orvel_cad_polygonal_face_set_tag(orvel_cad_polygonal_face *face, int32_t tag)
{
    return face ? cad_set(face->tag, tag) : core_bad;
}

int orvel_cad_polygonal_face_get_tag(orvel_cad_polygonal_face *face, int32_t *tag)
{
    return face ? core_get(tag, face->tag) : core_bad;
}

// One value a corner or side.
static int set_values(orvel_cad_polygonal_face *face, int32_t (orvel_cad_polygonal_face::*field)[4],
                      const int32_t *values, int32_t mask = -1)
{
    if (!face || !values)
        return core_bad;
    // The default mask of -1 has every bit set and keeps values as they are. A mask of 1 keeps the
    // lowest bit, so 3 is stored as 1 and 2 as 0. For a triangle the fourth entry is neither read
    // from values nor changed.
    for (int32_t i = 0; i < face->side_count; i++)
        (face->*field)[i] = values[i] & mask;
    return core_ok;
}

static int get_values(const orvel_cad_polygonal_face *face, int32_t (orvel_cad_polygonal_face::*field)[4],
                      int32_t *values)
{
    if (!face || !values)
        return core_bad;
    // Only as many values as the face has sides are written, so three are enough room for a
    // triangle.
    std::copy_n(face->*field, face->side_count, values);
    return core_ok;
}

int orvel_cad_polygonal_face_set_points_ids(orvel_cad_polygonal_face *face, const int32_t *values)
{
    return set_values(face, &orvel_cad_polygonal_face::point_ids, values);
}

int orvel_cad_polygonal_face_get_points_ids(orvel_cad_polygonal_face *face, int32_t *values)
{
    return get_values(face, &orvel_cad_polygonal_face::point_ids, values);
}

int orvel_cad_polygonal_face_set_points_tags(orvel_cad_polygonal_face *face, const int32_t *values)
{
    return set_values(face, &orvel_cad_polygonal_face::point_tags, values);
}

int orvel_cad_polygonal_face_get_points_tags(orvel_cad_polygonal_face *face, int32_t *values)
{
    return get_values(face, &orvel_cad_polygonal_face::point_tags, values);
}

int orvel_cad_polygonal_face_set_points_required_properties(orvel_cad_polygonal_face *face, const int32_t *values)
{
    // The mask of 1 turns the values into flags of 0 or 1, which is also what the getter gives
    // back.
    return set_values(face, &orvel_cad_polygonal_face::point_required, values, 1);
}

int orvel_cad_polygonal_face_get_points_required_properties(orvel_cad_polygonal_face *face, int32_t *values)
{
    return get_values(face, &orvel_cad_polygonal_face::point_required, values);
}

int orvel_cad_polygonal_face_set_points_corner_properties(orvel_cad_polygonal_face *face, const int32_t *values)
{
    return set_values(face, &orvel_cad_polygonal_face::point_corner, values, 1);
}

int orvel_cad_polygonal_face_get_points_corner_properties(orvel_cad_polygonal_face *face, int32_t *values)
{
    return get_values(face, &orvel_cad_polygonal_face::point_corner, values);
}

int orvel_cad_polygonal_face_set_edges_ids(orvel_cad_polygonal_face *face, const int32_t *values)
{
    return set_values(face, &orvel_cad_polygonal_face::edge_ids, values);
}

int orvel_cad_polygonal_face_get_edges_ids(orvel_cad_polygonal_face *face, int32_t *values)
{
    return get_values(face, &orvel_cad_polygonal_face::edge_ids, values);
}

int orvel_cad_polygonal_face_set_edges_tags(orvel_cad_polygonal_face *face, const int32_t *values)
{
    return set_values(face, &orvel_cad_polygonal_face::edge_tags, values);
}

int orvel_cad_polygonal_face_get_edges_tags(orvel_cad_polygonal_face *face, int32_t *values)
{
    return get_values(face, &orvel_cad_polygonal_face::edge_tags, values);
}

int orvel_cad_polygonal_face_set_edges_required_properties(orvel_cad_polygonal_face *face, const int32_t *values)
{
    return set_values(face, &orvel_cad_polygonal_face::edge_required, values, 1);
}

int orvel_cad_polygonal_face_get_edges_required_properties(orvel_cad_polygonal_face *face, int32_t *values)
{
    return get_values(face, &orvel_cad_polygonal_face::edge_required, values);
}
