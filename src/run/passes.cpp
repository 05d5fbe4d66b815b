// The loops over the passes of a run and of an update: lines, faces, sizes, then the same again where a gradation
// changed the sizes.

#include "run/run.h"

#include "foundation/text.h"
#include "linemesh/line_stage.h"
#include "run/periodic_mesh.h"
#include "run/segment_trial.h"
#include "sizing/line_maps.h"
#include "sizing/process.h"

void pass_report_progress(veldra_process &run, double percent)
{
    const char *format = run.flags & run_update ? "Mesh updating progress : %.2lf%%\n" : "Progress : %.2lf%%\n";
    char text[257];
    format_text(text, format, percent);
    veldra_message_emit_data(run, message_progress, nullptr, 0, &percent, 1, text);
}

int pass_thread_count(const dcm &model)
{
    return model.run && model.flags & dcm_threaded ? model.run->max_number_of_threads : 1;
}

static void set_progress_total(veldra_process &run)
{
    const double passes = run.params.graded() ? std::max(0, run.gradation_iterations) + 1.0 : 1;
    run.progress_total = run.model->faces.count * passes;
}

static int grade(veldra_process &run)
{
    const int status = run.grade_sizes ? run.grade_sizes(*run.model, true) : status_ok;
    run.flags |= run_graded;
    return veldra_checked(run, status, "Failure in gradation of the mesh\n");
}

static int dump_hyperpatches(veldra_process &run)
{
    const bool wanted = run.allow_patch_independent && (run.model->flags & dcm_hyperpatches) && run.debug;
    return wanted ? pass_write_hyperpatch_mesh(*run.model, "hyperpatches") : status_ok;
}

// ---- A run ----

static int make_line_mesher(veldra_process &run)
{
    const dcm &model = *run.model;
    if (!model.cad && !model.dcad)
        return status_no_memory;
    owned<line_mesher> made = owned<line_mesher>::make();
    if (!made)
        return status_no_memory;
    line_mesher &lines = *made;
    lines.model = &model;
    lines.context = run.context;
    lines.set_listener(run);
    lines.element_code = run.element_code;
    lines.element_generation = run.element_generation;
    lines.verbose = run.verbose;
    lines.debug = run.debug;
    lines.debug_directory = run.debug_path();
    lines.valid = run.valid & 1;
    lines.optimise_thin_strips = run.optimize_thin_strips;
    lines.optimise_thin_strips_more = run.increase_thin_strips_optimization;
    lines.evaluate_surface = run.flags & run_second_order;
    lines.separable = line_mesh_segments_separable;
    lines.flags = run.correct_surface_intersections ? line_mesher_correct_intersections : 0;
    owned<line_mesher>(run.lines).reset();
    run.lines = made.release();
    return status_ok;
}

static int run_pass(dcm &model)
{
    veldra_process &run = *model.run;
    model.flags &= ~dcm_surface_done;
    TRY(veldra_checked(run, dcm_generate_line_mesh(model), "Failure in the lineic mesh generation\n"));
    TRY(veldra_checked(run, surface_mesher_run(model), "Failure in the surface mesh generation\n"));
    model.flags |= dcm_surface_done;
    TRY(veldra_checked(run, dcm_compute_line_maps(model), "Failure in computing line maps (%ld)\n"));
    pass_clear_flags(model);
    return veldra_checked(run, pass_renumber_points(model), "Failure when renumbering the mesh\n");
}

// Meshes the neighbours of faces that could not be meshed once more, without regard to those.
static int pass_remesh_missing_patches(dcm &model)
{
    pass_clear_flags(model);
    pass_mark_around_missing_faces(model);
    dcm_mark_faces_of_flagged_edges(model);
    if (model.flags & dcm_periodic)
        TRY(periodic_mesh_propagate_remesh_flags(model));
    model.size_changed.clear();
    TRY(model.size_changed.resize(model.point_count()));

    model.flags &= ~dcm_surface_done;
    TRY(dcm_generate_line_mesh(model));
    TRY(surface_mesher_run(model));
    model.flags |= dcm_surface_done;
    TRY(dcm_compute_line_maps(model));
    return pass_renumber_points(model);
}

int pass_loop_run(veldra_process &run)
{
    if (!run.model)
        return status_error;
    dcm &model = *run.model;
    TRY(make_line_mesher(run));
    set_progress_total(run);
    model.forced_max_size = run.params.forced_max_size;
    if (run.verbose)
        pass_report_progress(run, run.progress_start);

    for (;;) {
        TRY(run_pass(model));
        if (!run.params.graded() || run.pass > run.gradation_iterations)
            break;
        TRY(grade(run));
        run.pass++;
    }
    run.pass = std::max(run.pass, 2); // whatever comes later changes these meshes

    TRY(dump_hyperpatches(run));
    if ((model.flags & dcm_missing_patch) && !run.params.graded()) {
        run.flags &= ~run_sequential_progress;
        TRY(veldra_checked(run, pass_remesh_missing_patches(model), "Failure in remeshing around missing patch\n"));
        run.flags |= run_sequential_progress;
    }
    return model.flags & dcm_incomplete ? status_warning : status_ok;
}

// ---- An update ----

static int update(veldra_process &run)
{
    dcm &model = *run.model;
    run.flags = (run.flags | run_update) & ~run_graded;
    if (run.lines) // the caller may have replaced his functions since
        run.lines->set_listener(run);
    bool changed = false;
    records<dcm_curve_spec> on_curves;
    TRY(pass_begin_update(model, changed, on_curves));
    if (run.verbose)
        pass_report_progress(run, 0);
    run.progress_start = 0;
    run.progress_done = 0;
    run.progress_span = run.progress_end;
    set_progress_total(run);

    for (int k = 0; changed; k++) {
        model.flags &= ~dcm_surface_done;
        TRY(veldra_checked(run, dcm_generate_line_mesh(model), "Failure in the lineic mesh generation\n"));
        TRY(veldra_checked(run, surface_mesher_run(model), "Failure in the surface mesh generation\n"));
        TRY(veldra_checked(run, pass_renumber_points(model), "Failure when renumbering the mesh\n"));
        // As in a run, each gradation begins anew: what the one before found beside walls depends on its mesh.
        dcm_restore_curve_sizes(model, on_curves);
        TRY(pass_update_point_sizes(model, false));
        pass_clear_flags(model);
        if (!run.params.graded() || k >= run.gradation_iterations)
            break;
        TRY(grade(run));
    }
    TRY(dump_hyperpatches(run));
    return model.flags & dcm_incomplete ? status_warning : status_ok;
}

int pass_loop_update(veldra_process &run)
{
    if (!run.model)
        return status_error;
    const int status = update(run);
    for (dcm_face &face : run.model->faces)
        face.given.reset();
    return status;
}
