// Faces that could not be meshed get the tessellation that the CAD offers for them. It does not fit its neighbours.
#include "session/session.h"

static constexpr int tessellation_message = 8050;

// Appends a mesh to the output mesh; a tag other than 0 goes to its triangles.
static int veldra_session_append_tessellation(veldra_session &session, orvel_mesh *mesh, int32_t tag)
{
    orvel_mesh *out = session.output_mesh;
    int32_t vertices = 0, triangles = 0, more_vertices = 0, more_triangles = 0;
    TRY(orvel_mesh_get_vertex_count(out, &vertices));
    TRY(orvel_mesh_get_triangle_count(out, &triangles));
    TRY(orvel_mesh_get_vertex_count(mesh, &more_vertices));
    TRY(orvel_mesh_get_triangle_count(mesh, &more_triangles));
    TRY(orvel_mesh_set_vertex_count(out, vertices + more_vertices));
    TRY(orvel_mesh_set_triangle_count(out, triangles + more_triangles));
    for (int32_t i = 1; i <= more_vertices; i++) {
        double xyz[3];
        TRY(orvel_mesh_get_vertex_coordinates(mesh, i, xyz));
        TRY(orvel_mesh_set_vertex_coordinates(out, vertices + i, xyz));
    }
    for (int32_t i = 1; i <= more_triangles; i++) {
        int32_t corners[3];
        TRY(orvel_mesh_get_triangle_vertices(mesh, i, corners));
        for (int32_t &corner : corners) {
            if (corner < 1 || corner > more_vertices)
                return status_error;
            corner += vertices;
        }
        TRY(orvel_mesh_set_triangle_vertices(out, triangles + i, corners));
        if (tag != 0)
            TRY(orvel_mesh_set_triangle_tag(out, triangles + i, tag));
    }
    return status_ok;
}

static int report_face(veldra_session &session, orvel_cad_face *face)
{
    int32_t count = 0, id = 0;
    TRY(orvel_cad_face_get_original_id_count(face, &count));
    for (int32_t i = 1; i <= count; i++) {
        TRY(orvel_cad_face_get_original_id(face, i, &id));
        veldra_session_message(
            &session, tessellation_message, &id, 1, nullptr, 0,
            "The tessellation of a CAD face will be happened to the surface mesh (non conform result)\n");
    }
    return status_ok;
}

static int tessellate_into(veldra_session &session, orvel_cad_face *face, orvel_mesh *mesh)
{
    orvel_cad_tessellator_fn tessellator = nullptr;
    void *data = nullptr;
    int32_t tag = 0;
    TRY(orvel_cad_face_get_tessellator(face, &tessellator, &data));
    if (!tessellator)
        return status_error;
    if (const int status = tessellator(0.001, 1, 0, nullptr, mesh, data); status != status_ok) {
        std::fputs("\ntessellation is sue....\n", stdout);
        return status == status_warning ? status_error : status; // a 1 would stand for a mesh with warnings
    }
    TRY(report_face(session, face));
    TRY(orvel_cad_face_get_tag(face, &tag));
    return veldra_session_append_tessellation(session, mesh, tag);
}

int veldra_session_add_missing_patch_tessellations(veldra_session *session)
{
    if (!session || !session->output_mesh || !session->run)
        return status_error;
    for (const dcm_face &face : session->run->model->faces) {
        int32_t offered = 0;
        if (face.flags & dcm_face_not_meshed)
            TRY(orvel_cad_face_has_tessellator(face.cad, &offered));
        if (!offered)
            continue;
        orvel_mesh *mesh = orvel_mesh_new_in_memory(session->context);
        if (!mesh)
            return status_no_memory;
        const int status = tessellate_into(*session, face.cad, mesh);
        orvel_mesh_delete(mesh);
        TRY(status);
    }
    return status_ok;
}
