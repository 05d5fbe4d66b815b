// The CAD that gets meshed, built anew from the repaired model. What follows the build (sizes, periodicities, location
// queries) finds its entities by their ids: a face has its position in the model, an edge or a vertex the id that all
// merged ones share.
#include "kordo/core/output_cad.h"

#include "kordo/core/output_build.h"
#include "kordo/periodicity/periodicity.h"

static int build_cad(output_build &build, bool with_dcad)
{
    kordo_model &model = build.model;
    TRY(build.leaders.resize(model.xyz_edges.count() + 1));
    TRY(output_tags_prepare(build.tags));
    build.cad = orvel_cad_new(model.process->context);
    if (!build.cad)
        return status_no_memory;
    build.dcad = with_dcad ? orvel_dcad_new(build.cad) : nullptr;
    if (with_dcad && !build.dcad)
        return status_no_memory;
    for (const kordo_face *face : model.faces) {
        TRY(kordo_check_interrupt_in_loop(*model.process));
        if (kordo_face_is_present(face))
            TRY(output_add_face(build, *face));
    }
    for (const kordo_wire *wire : model.wires)
        TRY(output_add_wire(build, *wire));
    TRY(kordo_copy_polygonal_faces(model, build.cad));
    if (build.tags.system) {
        TRY(orvel_cad_set_tag_system(build.cad, build.tags.system));
        build.tags.system = nullptr;
    }
    TRY(output_copy_periodicities(build));
    return model.periodicity ? kordo_periodicity_write_back(model, build.cad) : status_ok;
}

int kordo_build_output_cad(kordo_model &model, orvel_cad **cad, orvel_dcad **dcad)
{
    if (cad)
        *cad = nullptr;
    if (dcad)
        *dcad = nullptr;
    model.output_required_point_count = model.inserted_ghost_count = 0;
    output_build build(model);
    TRY(build_cad(build, dcad != nullptr));
    if (dcad)
        output_report_imposed(build);
    if (cad)
        *cad = build.cad;
    if (dcad)
        *dcad = std::exchange(build.dcad, nullptr);
    if (cad || dcad)
        build.cad = nullptr;
    return status_ok;
}
