#include "mesh2cad/hybrid/hybrid_build.h"

#include "mesh2cad/cad/build.h"
#include "mesh2cad/cad/face_locator.h"
#include "mesh2cad/classes/classify.h"
#include "mesh2cad/import/import.h"
#include "sizing/cad_entities.h"

hybrid_cad::~hybrid_cad()
{
    orvel_dcad_delete(dcad);
    orvel_cad_delete(cad);
}

// ---- The way back from new faces ----

static int new_record(const mesh2cad_context &context, const mesh2cad_class &c, int_vector &numbers,
                      owned<hybrid_cad_face_record> &record)
{
    const hybrid_cad_translation &hybrid = *context.hybrid;
    int_vector faces;
    record = owned<hybrid_cad_face_record>::make();
    if (!record)
        return status_no_memory;
    TRY(mesh2cad_class_mesh(context, c, numbers, record->mesh, faces));
    for (const int f : faces)
        TRY(record->source_elements.append(hybrid.source_elements[f - 1]));
    record->source_face = hybrid.source_faces[faces[0] - 1];
    return status_ok;
}

static int make_face_records(const mesh2cad_context &context)
{
    buffer<hybrid_cad_face_record *> &slots = context.hybrid->face_records.slots;
    int_vector numbers;
    TRY(slots.resize(context.classes.count()));
    TRY(numbers.resize(context.vertices.count));
    for (const mesh2cad_class *c : context.classes) {
        owned<hybrid_cad_face_record> record;
        if (c->cad_face == 0 || c->type == mesh2cad_class_unfitted)
            continue;
        TRY(new_record(context, *c, numbers, record));
        slots[c->cad_face - 1] = record.release();
    }
    return status_ok;
}

// A new face has the subdomains of the caller's and looks the same way. Messages speak of that one.
static int describe_original_face(orvel_cad_face *face, orvel_cad_face *given)
{
    int32_t id = 0, front = 0, back = 0, orientation = 1, turned = 1;
    TRY(orvel_cad_face_get_sd_info(given, &front, &back));
    TRY(orvel_cad_face_set_sd_info(face, front, back));
    TRY(orvel_cad_face_get_orientation(given, &turned));
    TRY(orvel_cad_face_get_orientation(face, &orientation));
    TRY(orvel_cad_face_set_orientation(face, turned * orientation));
    TRY(orvel_cad_face_get_id(given, &id));
    TRY(orvel_cad_face_reset_original_id(face));
    return orvel_cad_face_add_original_id(face, id);
}

static int describe_original_faces(orvel_cad *cad, const hybrid_cad_translation &hybrid)
{
    return cad_visit_faces(cad, [&](orvel_cad_face *face) {
        int32_t id = 0;
        TRY(orvel_cad_face_get_id(face, &id));
        const int made = id_beyond(id, -hybrid.face_id_offset); // an exact face has an id of the caller, which is lower
        if (made < 1 || made > hybrid.face_records.count() || !hybrid.face_records[made - 1])
            return status_ok;
        return describe_original_face(face, hybrid.face_records[made - 1]->source_face);
    });
}

// ---- The build ----

static int convert(mesh2cad_context &context, hybrid_cad &made)
{
    hybrid_cad_translation &hybrid = *made.translation;
    if (context.settings.debug)
        (void)orvel_mesh_write_mesh(context.mesh, "dinput_for_hybrid_cad.mesh");
    TRY(mesh2cad_import_mesh(context));
    TRY(mesh2cad_classify(context));
    TRY(mesh2cad_fill_cad(context, made.cad, made.dcad));
    TRY(make_face_records(context));
    TRY(describe_original_faces(made.cad, hybrid));
    // Only the build needed them.
    hybrid.source_faces.release();
    hybrid.source_elements.release();
    hybrid.point_ids.release();
    hybrid.edge_segments = {};
    return status_ok;
}

int hybrid_cad_build(orvel_cad *cad, orvel_dcad *dcad, const mesh2cad_settings &settings, hybrid_cad &made)
{
    made.translation = owned<hybrid_cad_translation>::make();
    made.conversion = mesh2cad_new(nullptr, settings);
    made.cad = orvel_cad_new(settings.context);
    made.dcad = made.cad ? orvel_dcad_new(made.cad) : nullptr;
    if (!made.translation || !made.conversion || !made.dcad)
        return status_no_memory;
    mesh2cad_context &context = *made.conversion;
    context.hybrid = made.translation.get();
    context.settings.respect_tags = true; // they keep the given faces apart
    context.settings.clear_tags = false;

    const hybrid_cad_copy copy{*made.translation, cad, dcad, made.cad, made.dcad};
    TRY(orvel_cad_set_thread_safety(made.cad, 0));
    TRY(hybrid_cad_copy_geometry(copy));
    TRY(hybrid_cad_gather_discrete(context, cad));
    if (context.mesh)
        TRY(convert(context, made));
    return hybrid_cad_copy_periodicities(copy);
}
