// What several layers do with the entities of a CAD.
#pragma once

#include "foundation/status.h"
#include "foundation/vec.h"
#include "orvel_cad.h"

// Gives a CAD the exact place of a point of another one, if that has it, under an id of its own.
[[nodiscard]] inline int cad_copy_vertex(orvel_cad *from, int id, orvel_cad *to, int new_id)
{
    orvel_cad_vertex *given = nullptr;
    TRY(orvel_cad_get_vertex(from, id, &given));
    if (!given)
        return status_ok;
    vec3 xyz;
    uint32_t uid = 0;
    TRY(orvel_cad_vertex_get_coordinates(given, xyz.data()));
    TRY(orvel_cad_vertex_get_uid(given, &uid));
    orvel_cad_vertex *made = orvel_cad_vertex_new(to, new_id, xyz.data());
    return made ? orvel_cad_vertex_set_uid(made, uid) : status_no_memory;
}

// Visits: `visit` answers a status; the first that is not 0 ends the walk and is its result.

// Entities of one kind of a CAD, or of a face.
template <class owner, class entity, class visitor> [[nodiscard]] int
cad_visit_all(owner *of, int (*count)(owner *, int32_t *), int (*get)(owner *, int32_t, entity **), visitor visit)
{
    int32_t n = 0;
    TRY(count(of, &n));
    for (int32_t i = 1; i <= n; i++) {
        entity *at = nullptr;
        TRY(get(of, i, &at));
        TRY(visit(at));
    }
    return status_ok;
}

template <class visitor> [[nodiscard]] int cad_visit_faces(orvel_cad *cad, visitor visit)
{
    return cad_visit_all(cad, orvel_cad_get_face_count, orvel_cad_get_face, visit);
}

template <class visitor> [[nodiscard]] int cad_visit_edges(orvel_cad_face *face, visitor visit)
{
    return cad_visit_all(face, orvel_cad_face_get_edge_count, orvel_cad_face_get_edge, visit);
}

template <class visitor> [[nodiscard]] int cad_visit_wires(orvel_cad *cad, visitor visit)
{
    return cad_visit_all(cad, orvel_cad_get_wire_count, orvel_cad_get_wire, visit);
}
