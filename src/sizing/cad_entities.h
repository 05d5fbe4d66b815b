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

template <class visitor> [[nodiscard]] int cad_visit_faces(orvel_cad *cad, visitor visit)
{
    int32_t count = 0;
    TRY(orvel_cad_get_face_count(cad, &count));
    for (int32_t i = 1; i <= count; i++) {
        orvel_cad_face *face = nullptr;
        TRY(orvel_cad_get_face(cad, i, &face));
        TRY(visit(face));
    }
    return status_ok;
}

template <class visitor> [[nodiscard]] int cad_visit_edges(orvel_cad_face *face, visitor visit)
{
    int32_t count = 0;
    TRY(orvel_cad_face_get_edge_count(face, &count));
    for (int32_t i = 1; i <= count; i++) {
        orvel_cad_edge *edge = nullptr;
        TRY(orvel_cad_face_get_edge(face, i, &edge));
        TRY(visit(edge));
    }
    return status_ok;
}

template <class visitor> [[nodiscard]] int cad_visit_wires(orvel_cad *cad, visitor visit)
{
    int32_t count = 0;
    TRY(orvel_cad_get_wire_count(cad, &count));
    for (int32_t i = 1; i <= count; i++) {
        orvel_cad_wire *wire = nullptr;
        TRY(orvel_cad_get_wire(cad, i, &wire));
        TRY(visit(wire));
    }
    return status_ok;
}
