// Faces that could not be meshed get the tessellation that the CAD offers for them. It does not fit its neighbours.
#include "foundation/mesh_append.h"
#include "session/session.h"

static constexpr int tessellation_message = 8050, lost_face_message = 8002;

// Sends a text for each of the caller's faces that a face stands for; it may name the id.
static int report_face(veldra_session &session, orvel_cad_face *face, int number, const char *format)
{
    int32_t count = 0, id = 0;
    TRY(orvel_cad_face_get_original_id_count(face, &count));
    for (int32_t i = 1; i <= count; i++) {
        TRY(orvel_cad_face_get_original_id(face, i, &id));
        char text[257];
        format_text(text, format, id);
        veldra_session_message(&session, number, &id, 1, nullptr, 0, text);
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
    if (tessellator(0.001, 1, 0, nullptr, mesh, data) != status_ok) // the other faces are there all the same
        return report_face(session, face, lost_face_message,
                           "The tessellation of the CAD face with id %ld fails, too: the mesh lacks the face\n");
    TRY(report_face(session, face, tessellation_message,
                    "The tessellation of a CAD face will be happened to the surface mesh (non conform result)\n"));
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
