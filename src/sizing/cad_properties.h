// Names for the bare numbers of the core library: properties of its objects, types of size maps, answers of maps.
#pragma once

#include "foundation/status.h"
#include "orvel_core.h"

// Properties of an edge.
constexpr int cad_edge_internal = 0x1;     // inside its face, which it does not bound
constexpr int cad_edge_required = 0x2;     // so are its mesh edges
constexpr int cad_edge_required_too = 0x4; // the same
constexpr int cad_edge_preferred = 0x8;    // leads the discretisation of its curve
constexpr int cad_edge_closed = 0x10;      // its ends are one point
constexpr int cad_edge_free = 0x20;        // may disappear: neither sizes nor the original geometry hold it
constexpr int cad_edge_ridge = 0x40;

// Properties of a face.
constexpr int cad_face_flat = 0x1;        // within the tolerance: told to whoever gets the CAD
constexpr int cad_face_sliver = 0x2;      // declared by the caller
constexpr int cad_face_ridge_scope = 0x4; // may have ridges when their scope is restricted

// Properties of an imposed discretisation. "Inside": its first or last point is not the end of the edge or wire.
constexpr int dcad_required = 0x1;
constexpr int dcad_first_is_inside = 0x2;
constexpr int dcad_last_is_inside = 0x4;

// Types of size maps, by what they give sizes for.
constexpr int sizemap_point = 1;
constexpr int sizemap_edge = 2;
constexpr int sizemap_face = 3;
constexpr int sizemap_mesh_vertex = 4;
constexpr int sizemap_face_geometric = 5;
constexpr int sizemap_edge_geometric = 6;
constexpr int sizemap_space = 7;
constexpr int sizemap_mesh_vertex_metric = 8;
constexpr int sizemap_space_metric = 9;
constexpr int sizemap_edge_count = 10; // number of points
constexpr int sizemap_edge_aniso = 11; // along and across
constexpr int sizemap_point_geometric = 12;
constexpr int sizemap_face_tag = 13;
constexpr int sizemap_face_tag_geometric = 14;
constexpr int sizemap_boundary_layer = 15;
constexpr int sizemap_edge_tag = 16;
constexpr int sizemap_edge_tag_geometric = 17;
constexpr int sizemap_face_metric = 18;

// The id by which the caller knows a face, an edge or a wire, for messages: the preprocessing gives its own. 0 for what
// it drew.
inline int cad_known_id(orvel_cad_face *face)
{
    int32_t id = 0;
    return orvel_cad_face_get_original_id(face, 1, &id) == status_ok ? id : 0;
}

inline int cad_known_id(orvel_cad_edge *edge)
{
    int32_t id = 0;
    return orvel_cad_edge_get_original_id(edge, 1, &id) == status_ok ? id : 0;
}

inline int cad_known_id(orvel_cad_wire *wire)
{
    int32_t id = 0;
    return orvel_cad_wire_get_original_id(wire, 1, &id) == status_ok ? id : 0;
}

// Whether the caller's map gives a face quadrangles only.
[[nodiscard]] inline int cad_wants_full_quads(orvel_element_generation_map *map, int face_id, bool &wanted)
{
    constexpr int32_t quadrangles_only = 2;
    orvel_element_generation_fn function = nullptr;
    void *data = nullptr;
    int32_t elements = 0;
    TRY(orvel_element_generation_map_get_function(map, &function));
    TRY(orvel_element_generation_map_get_user_data(map, &data));
    TRY(function(face_id, &elements, data));
    wanted = elements == quadrangles_only;
    return status_ok;
}
