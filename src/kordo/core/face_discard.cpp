// A face leaves the model in one way only: its curves are removed, and the caller is told for each face of his that it
// stood for.
#include "kordo/core/face_discard.h"

#include "foundation/mesh_append.h"
#include "kordo/core/identities.h"

constexpr int message_undefined_face = 8002;
constexpr int message_optimised_face = 8003;
constexpr int message_tessellated_face = 8050;

static void report_same(const kordo_face &face, const kordo_face &same)
{
    int32_t id = 0;
    char format[100];
    (void)orvel_cad_face_get_original_id(same.cad_face, 1, &id);
    format_text(format, "The CAD face with id %%ld was optimized out: it lies on the one with id %ld\n", id);
    kordo_report_face(face, message_optimised_face, format);
}

static void report_reason(const kordo_face &face, int reason)
{
    switch (reason) {
    case kordo_discard_optimised:
        kordo_report_face(face, message_optimised_face, "The CAD face with id %ld was optimized out\n");
        break;
    case kordo_discard_undefined:
        kordo_report_face(face, message_undefined_face,
                          "The CAD face with id %ld was discarded because of its unrecoverable definition\n");
        break;
    case kordo_discard_undefined_curves:
        kordo_report_face(
            face, message_undefined_face,
            "The CAD face with id %ld was discarded because of its unrecoverable definition on curve(s)\n");
        break;
    case kordo_discard_sliver:
        kordo_report_face(face, message_optimised_face,
                          "The CAD face with id %ld was optimized out because it is a sliver patch \n");
        break;
    }
}

static int tessellate_into(const kordo_face &face, orvel_mesh *mesh)
{
    orvel_cad_tessellator_fn tessellator = nullptr;
    void *data = nullptr;
    int32_t tag = 0;
    TRY(orvel_cad_face_get_tessellator(face.cad_face, &tessellator, &data));
    if (!tessellator)
        return status_error;
    if (tessellator(0.001, 1, 0, nullptr, mesh, data) != status_ok) { // the other faces are there all the same
        kordo_report_face(face, message_undefined_face,
                          "The tessellation of the CAD face with id %ld fails, too: the mesh lacks the face\n");
        return status_ok;
    }
    TRY(orvel_cad_face_get_tag(face.cad_face, &tag));
    kordo_report_face(face, message_tessellated_face,
                      "The tessellation of a CAD face will be happened to the surface mesh (non conform result)\n");
    kordo_model &model = *face.model;
    if (!model.fallback_mesh)
        model.fallback_mesh = orvel_mesh_new_in_memory(model.process->context);
    return model.fallback_mesh ? mesh_append(model.fallback_mesh, mesh, &tag) : status_no_memory;
}

// Keeps the tessellation that the CAD offers for the face, if it does.
static int keep_tessellation(const kordo_face &face)
{
    int32_t offered = 0;
    TRY(orvel_cad_face_has_tessellator(face.cad_face, &offered));
    if (!offered)
        return status_ok;
    orvel_mesh *mesh = orvel_mesh_new_in_memory(face.model->process->context);
    if (!mesh)
        return status_no_memory;
    const int status = tessellate_into(face, mesh);
    orvel_mesh_delete(mesh);
    return status;
}

int kordo_face_discard(kordo_face &face, int reason, const kordo_face *same)
{
    kordo_model &model = *face.model;
    const kordo_options &options = model.process->options;
    const bool is_lost = reason == kordo_discard_undefined || reason == kordo_discard_undefined_curves;
    if (same)
        report_same(face, *same);
    else
        report_reason(face, reason);
    if (is_lost && options.use_tessellation_on_missing_patch)
        TRY(keep_tessellation(face));
    face.flags |= kordo_face_removed;
    if (is_lost)
        model.lost_count++;
    for (kordo_curve *curve : face.curves) {
        const int edge = kordo_curve_input_edge(*curve);
        if (!options.discard_input_topology && edge)
            kordo_trace(model, 100, "CAD face removed - adding lcm %ld - %ld\n", edge, curve->multiplicity);
        kordo_curve_remove(*curve);
    }
    return status_ok;
}
