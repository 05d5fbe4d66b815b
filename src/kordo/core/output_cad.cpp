// The CAD that gets meshed, built anew from the repaired model. What follows the build (sizes, periodicities, location
// queries) finds its entities by their ids: a face has its position in the model, an edge or a vertex the id that all
// merged ones share.
#include "kordo/core/output_cad.h"

#include "foundation/parallel_steps.h"
#include "kordo/core/output_build.h"
#include "kordo/periodicity/periodicity.h"

static int add_faces(output_build &build)
{
    constexpr int a_thread = 4; // fewer aren't worth one
    const kordo_model &model = build.model;
    const kordo_process &process = *model.process;
    const int count = model.faces.count();
    TRY(build.faces.resize(count));
    for (int f = 0; f < count; f++)
        if (kordo_face_is_present(model.faces[f]))
            TRY(output_add_face(build, *model.faces[f], build.faces[f]));
    const auto draw = [&](int f) {
        return build.faces[f] ? output_draw_edges(*model.faces[f], build.faces[f]) : status_ok;
    };
    TRY(try_in_parallel(std::min(process.options.max_number_of_threads, count / a_thread), count,
                        [&] { return kordo_check_interrupt(process); }, draw,
                        {})); // without a question to the caller's CAD
    for (int f = 0; f < count; f++) {
        TRY(kordo_check_interrupt_in_loop(process));
        if (build.faces[f])
            TRY(output_finish_face(build, *model.faces[f], build.faces[f]));
    }
    return status_ok;
}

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
    TRY(add_faces(build));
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
