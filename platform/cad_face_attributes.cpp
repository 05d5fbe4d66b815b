// What a face is known by and how it is to be meshed, its edges, and the points embedded in it.
#include "cad.h"

int orvel_cad_face_set_id(orvel_cad_face *face, int32_t id)
{
    return face ? cad_set(face->is.id, id) : core_bad;
}

int orvel_cad_face_get_id(orvel_cad_face *face, int32_t *id)
{
    return face ? core_get(id, face->is.id) : core_bad;
}

int orvel_cad_face_set_uid(orvel_cad_face *face, uint32_t uid)
{
    return face ? cad_set(face->is.uid, uid) : core_bad;
}

int orvel_cad_face_get_uid(orvel_cad_face *face, uint32_t *uid)
{
    return face ? core_get(uid, face->is.uid) : core_bad;
}

int orvel_cad_face_set_tag(orvel_cad_face *face, int32_t tag)
{
    return face ? cad_set(face->is.tag, tag) : core_bad;
}

int orvel_cad_face_get_tag(orvel_cad_face *face, int32_t *tag)
{
    return face ? core_get(tag, face->is.tag) : core_bad;
}

int orvel_cad_face_set_from_tesselation(orvel_cad_face *face, int32_t flag)
{
    return face ? cad_set(face->is.from_tessellation, flag) : core_bad;
}

int orvel_cad_face_get_from_tesselation(orvel_cad_face *face, int32_t *flag)
{
    return face ? core_get(flag, face->is.from_tessellation) : core_bad;
}

int orvel_cad_face_reset_original_id(orvel_cad_face *face)
{
    if (!face)
        return core_bad;
    face->original_ids.count = 0;
    return core_ok;
}

int orvel_cad_face_add_original_id(orvel_cad_face *face, int32_t id)
{
    return face ? face->original_ids.append(id) : core_bad;
}

int orvel_cad_face_get_original_id_count(orvel_cad_face *face, int32_t *count)
{
    return face ? core_get(count, face->original_ids.count) : core_bad;
}

int orvel_cad_face_get_original_id(orvel_cad_face *face, int32_t index, int32_t *id)
{
    return face ? cad_get_entry(face->original_ids, index, id) : core_bad;
}

int orvel_cad_face_set_orientation(orvel_cad_face *face, int32_t orientation)
{
    return face && (orientation == 1 || orientation == -1) ? cad_set(face->is.orientation, orientation) : core_bad;
}

int orvel_cad_face_get_orientation(orvel_cad_face *face, int32_t *orientation)
{
    return face ? core_get(orientation, face->is.orientation) : core_bad;
}

int orvel_cad_face_set_property(orvel_cad_face *face, int32_t property)
{
    return face && is_single_bit(property) ? cad_set(face->is.properties, face->is.properties | property) : core_bad;
}

int orvel_cad_face_query_property(orvel_cad_face *face, int32_t property, int32_t *present)
{
    return face && is_single_bit(property) ? core_get(present, (face->is.properties & property) != 0) : core_bad;
}

int orvel_cad_face_set_sd_info(orvel_cad_face *face, int32_t front, int32_t back)
{
    if (!face)
        return core_bad;
    face->is.front = front;
    face->is.back = back;
    return core_ok;
}

int orvel_cad_face_get_sd_info(orvel_cad_face *face, int32_t *front, int32_t *back)
{
    if (!face)
        return core_bad;
    core_put(front, face->is.front);
    core_put(back, face->is.back);
    return core_ok;
}

int orvel_cad_face_impose_discrete_geometry(orvel_cad_face *face)
{
    return face ? cad_set(face->is.imposed, true) : core_bad;
}

int orvel_cad_face_geometry_is_imposed(orvel_cad_face *face, int32_t *flag)
{
    return face ? core_get(flag, face->is.imposed) : core_bad;
}

int orvel_cad_face_set_tessellator(orvel_cad_face *face, orvel_cad_tessellator_fn fn, void *data)
{
    if (!face)
        return core_bad;
    face->is.tessellator = fn;
    face->is.tessellator_data = fn ? data : nullptr;
    return core_ok;
}

int orvel_cad_face_has_tessellator(orvel_cad_face *face, int32_t *flag)
{
    return face ? core_get(flag, face->is.tessellator != nullptr) : core_bad;
}

int orvel_cad_face_get_tessellator(orvel_cad_face *face, orvel_cad_tessellator_fn *fn, void **data)
{
    if (!face || !face->is.tessellator)
        return core_bad;
    core_put(fn, face->is.tessellator);
    core_put(data, face->is.tessellator_data);
    return core_ok;
}

int orvel_cad_face_set_discrete_definition(orvel_cad_face *face, orvel_mesh *uv_mesh, orvel_mesh *mesh)
{
    if (!face || !mesh)
        return core_bad;
    face->is.uv_mesh = uv_mesh;
    face->is.mesh = mesh;
    return core_ok;
}

int orvel_cad_face_has_discrete_definition(orvel_cad_face *face, int32_t *flag)
{
    return face ? core_get(flag, face->is.mesh != nullptr) : core_bad;
}

int orvel_cad_face_get_discrete_definition(orvel_cad_face *face, orvel_mesh **uv_mesh, orvel_mesh **mesh)
{
    if (!face || !face->is.mesh)
        return core_bad;
    core_put(uv_mesh, face->is.uv_mesh);
    core_put(mesh, face->is.mesh);
    return core_ok;
}

// ---- Edges and points ----

int orvel_cad_face_get_edge_count(orvel_cad_face *face, int32_t *count)
{
    return face ? core_get(count, face->edges.count) : core_bad;
}

int orvel_cad_face_get_edge(orvel_cad_face *face, int32_t index, orvel_cad_edge **edge)
{
    return face ? cad_get_entry(face->edges, index, edge) : core_bad;
}

int orvel_cad_face_get_point_count(orvel_cad_face *face, int32_t *count)
{
    return face ? core_get(count, face->points.count) : core_bad;
}

int orvel_cad_face_get_point(orvel_cad_face *face, int32_t index, orvel_cad_point **point)
{
    return face ? cad_get_entry(face->points, index, point) : core_bad;
}

orvel_cad_point *orvel_cad_point_new(orvel_cad_face *face, int32_t id, const double uv[2])
{
    if (!face || !uv || !cad_are_numbers(uv, 2))
        return nullptr;
    orvel_cad_point *point = core_make<orvel_cad_point>();
    if (!point)
        return nullptr;
    point->is.id = id;
    point->uv[0] = uv[0];
    point->uv[1] = uv[1];
    if (face->points.append(point) == core_ok)
        return point;
    core_free(point);
    return nullptr;
}

int orvel_cad_point_get_uv(orvel_cad_point *point, double uv[2])
{
    if (!point || !uv)
        return core_bad;
    uv[0] = point->uv[0];
    uv[1] = point->uv[1];
    return core_ok;
}

int orvel_cad_point_get_id(orvel_cad_point *point, int32_t *id)
{
    return point ? core_get(id, point->is.id) : core_bad;
}

int orvel_cad_point_set_tag(orvel_cad_point *point, int32_t tag)
{
    return point ? cad_set(point->is.tag, tag) : core_bad;
}

int orvel_cad_point_get_tag(orvel_cad_point *point, int32_t *tag)
{
    return point ? core_get(tag, point->is.tag) : core_bad;
}

int orvel_cad_point_set_corner_property(orvel_cad_point *point, int32_t flag)
{
    return point ? cad_set(point->is.corner, flag) : core_bad;
}

int orvel_cad_point_get_corner_property(orvel_cad_point *point, int32_t *flag)
{
    return point ? core_get(flag, point->is.corner) : core_bad;
}

int orvel_cad_point_set_discrete_definition(orvel_cad_point *point, int32_t vertex)
{
    return point ? cad_set(point->is.vertex, vertex) : core_bad;
}

int orvel_cad_point_get_discrete_definition(orvel_cad_point *point, int32_t *vertex)
{
    return point ? core_get(vertex, point->is.vertex) : core_bad;
}
