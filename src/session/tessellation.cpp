// Faces that could not be meshed get the tessellation that the CAD offers for them. It does not fit its neighbours.
#include "foundation/mesh_append.h"
#include "session/session.h"

static constexpr int tessellation_message = 8050;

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
    return mesh_append(session.output_mesh, mesh, &tag);
}

int veldra_session_add_missing_patch_tessellations(veldra_session *session)
{
    if (!session || !session->output_mesh || !session->run)
        return status_error;
    if (session->built.fallback_mesh)
        TRY(mesh_append(session->output_mesh, session->built.fallback_mesh, nullptr));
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
