// Faces, edges, wires and vertices made by the CAD preprocessing know what they came from: each support of the result
// mesh keeps that entity and the parameters there, for the location queries and for the tags of the original faces.

#include "postprocess/original_geometry.h"

#include "sizing/cad_properties.h"

static int map_support(smesh_vertex_support &support)
{
    const auto keep = [&support](void *original, const vec2 &uv) {
        support.original = original;
        support.original_uv = uv;
        return status_ok;
    };
    vec2 uv;
    double range[2];
    switch (support.kind) {
    case smesh_support_edge: {
        int32_t is_free = 0;
        TRY(orvel_cad_edge_query_property(support.edge(), cad_edge_free, &is_free));
        if (is_free || support.flags & smesh_support_on_original)
            return status_ok;
        orvel_cad_edge *edge = nullptr;
        TRY(orvel_cad_edge_get_original_geometry(support.edge(), support.uv.x, &edge, &uv.x, &range[0], &range[1]));
        return keep(edge, uv);
    }
    case smesh_support_face: {
        orvel_cad_face *face = nullptr;
        TRY(orvel_cad_face_get_original_geometry(support.face(), support.uv.data(), &face, uv.data()));
        return keep(face, uv);
    }
    case smesh_support_wire: {
        orvel_cad_wire *wire = nullptr;
        TRY(orvel_cad_wire_get_original_geometry(support.wire(), support.uv.x, &wire, &uv.x, &range[0], &range[1]));
        return keep(wire, uv);
    }
    case smesh_support_vertex: {
        orvel_cad_vertex *vertex = nullptr;
        TRY(orvel_cad_vertex_get_original_geometry(support.cad_vertex(), &vertex));
        return keep(vertex, uv);
    }
    default: return status_ok;
    }
}

int mpp_map_supports_to_original_geometry(smesh &mesh)
{
    for (const smesh_vertex &vertex : mesh.vertices)
        for (int k = 0; is_live(vertex) && !(vertex.flags & smesh_vertex_on_original) && k < vertex.supports.count; k++)
            TRY(map_support(mesh.support(vertex, k)));
    return status_ok;
}

int mpp_project_on_original_geometry(smesh &mesh)
{
    return mpp_map_supports_to_original_geometry(mesh);
}
