// The preprocessing from end to end: every phase in its order, on the model of the caller's CAD. What a phase does, and
// whether it has something to do, is its own affair; here stands when it runs, and which failure ends the run.
#include "kordo/core/driver.h"

#include "kordo/core/curve_sampling.h"
#include "kordo/core/face_discard.h"
#include "kordo/core/face_geometry.h"
#include "kordo/core/face_threads.h"
#include "kordo/core/mesh_input.h"
#include "kordo/core/model_build.h"
#include "kordo/core/model_check.h"
#include "kordo/core/parted_edges.h"
#include "kordo/core/summary.h"
#include "kordo/periodicity/periodicity.h"
#include "kordo/uvtopo/uv_cleaning.h"
#include "kordo/uvtopo/uv_corrections.h"
#include "kordo/uvtopo/uv_domain.h"
#include "kordo/xyztopo/coherence.h"
#include "kordo/xyztopo/collapse.h"
#include "kordo/xyztopo/edge_chains.h"
#include "kordo/xyztopo/input_topology.h"
#include "kordo/xyztopo/sewing.h"
#include "kordo/xyztopo/topology_passes.h"
#include "sizing/process.h"

#include <sys/stat.h>

// ---- What the run tells ----

constexpr int title_level = 20;

static void send_title(kordo_process &process, const char *text, int level = title_level)
{
    if (process.options.message_level >= level)
        kordo_message_emit(&process, 0, text);
}

static void send_title(const kordo_model &model, const char *text, int level = title_level)
{
    send_title(*model.process, text, level);
}

// Progress in parts of `progress_max`, which the preprocessing counts for in a whole run.
static void send_progress(kordo_process &process, double done)
{
    constexpr int level = 5; // verbose 1
    const int whole = process.options.progress_max;
    if (whole == 0 || process.options.verbose_level < level)
        return;
    const double value = std::floor(done * whole);
    const double percentage = std::floor(100 * value / whole);
    char text[513];
    if (done == 0)
        format_text(text, "Progress : 0%% (CAD preprocessing progress : 0%%)\n");
    else
        format_text(text, "Progress : %.2lf%% (CAD preprocessing progress : %.2lf%%)\n", value, percentage);
    kordo_message_emit_data(&process, message_progress, nullptr, 0, &value, 1, text);
}

// Writes the model as meshes, in debug mode. Nothing but these files depends on it.
static void dump(kordo_model &model, const char *name, const char *title)
{
    constexpr int level = 10;
    const kordo_options &options = model.process->options;
    if (!options.debug)
        return;
    const char *folder = options.debug_path();
    const bool here = std::strcmp(folder, ".") == 0; // the files are many: they get a folder of their own
    if (here)
        mkdir("./t", 0777);
    text_buffer path, text;
    if (path.append_format(here ? "%s/t/%s" : "%s/%s", folder, name) != status_ok ||
        text.append_format(title, path.c_str()) != status_ok)
        return;
    send_title(model, text.c_str(), level);
    (void)kordo_dump_meshes(model, path.c_str());
}

// ---- How phases run ----

// A phase of the whole model under its title.
static int run(kordo_model &model, const char *title, int (*phase)(kordo_model &), int level = title_level)
{
    TRY(kordo_check_interrupt(*model.process));
    send_title(model, title, level);
    TRY(phase(model));
    kordo_expect_sound(model, title);
    return status_ok;
}

static int analyse(kordo_model &model, int level = title_level)
{
    return run(model, "Analysing topology...\n", kordo_model_analyse_topology, level);
}

static int analyse_in_debug(kordo_model &model)
{
    return model.process->options.debug ? carry_on(analyse(model)) : status_ok;
}

// A step on every face that is still there, until one fails.
template <class function> static int for_every_face(kordo_model &model, const function &step)
{
    for (kordo_face *face : model.faces) {
        TRY(kordo_check_interrupt(*model.process));
        if (kordo_face_is_present(face))
            TRY(step(*face));
    }
    return status_ok;
}

// The same on all threads, with a quick step that changes its face alone.
template <class function> static int for_every_face_at_once(const kordo_model &model, const function &step)
{
    constexpr int a_thread = 20; // faces; fewer are not worth one
    return kordo_visit_faces(model, a_thread,
                             [&](kordo_face &face) { return kordo_face_is_present(&face) ? step(face) : status_ok; });
}

// ---- Model and tolerances ----

static void drop_model(kordo_process &process)
{
    owned<kordo_model>(std::exchange(process.model, nullptr)).reset();
}

static int build_model(kordo_process &process)
{
    drop_model(process);
    process.model = owned<kordo_model>::make().release();
    if (!process.model)
        return status_no_memory;
    kordo_model &model = *process.model;
    model.process = &process;
    model.cad = process.cad;
    model.dcad = process.dcad;
    send_progress(process, 0);
    const int status = kordo_model_build(model);
    if (status != status_ok)
        drop_model(process);
    return status;
}

// Lengths that were not given follow from the size of the model, and stay for the next run.
static int resolve_tolerances(kordo_model &model)
{
    kordo_options &o = model.process->options;
    const double size = model.diagonal;
    if (!(size > 0)) {
        kordo_message_emit(model.process, status_error, "The model has no extent\n");
        return status_error;
    }
    const auto resolve = [size](length_option &length, double otherwise) {
        if (length.absolute <= 0)
            length.absolute = length.relative > 0 ? length.relative * size : otherwise;
    };
    resolve(o.eps_nano, 1e-5 * size);
    resolve(o.sewing_tolerance, 5e-4 * size);
    resolve(o.sewing_tolerance_discrete, 0.002 * size);
    resolve(o.periodic_tolerance, 1e-5 * size);
    resolve(o.periodic_split_tolerance, 10 * o.eps_nano.absolute);
    resolve(o.sliver_patches_tolerance, 5e-4 * size);
    return status_ok;
}

// ---- Periodicity ----

// What the caller declared periodic, when he did.
static int read_periodicity(kordo_model &model)
{
    int32_t faces = 0, edges = 0;
    TRY(orvel_cad_get_face_multiple_periodicity_count(model.cad, &faces));
    TRY(orvel_cad_get_edge_multiple_periodicity_count(model.cad, &edges));
    if (faces == 0 && edges == 0)
        return status_ok;
    model.periodicity = owned<kordo_periodicity_state>::make();
    if (!model.periodicity)
        return status_no_memory;
    model.periodicity->face_periodicity_count = faces;
    model.periodicity->edge_periodicity_count = edges;
    TRY(run(model, "Getting input periodicity", kordo_read_input_periodicity));
    return kordo_build_periodicity_classes(model);
}

// By the id of a periodic edge of the caller's, the edges that it became.
static int map_periodic_edges(kordo_model &model)
{
    kordo_periodicity_state &state = *model.periodicity;
    const int expected = std::max(state.periodic_edge_ids.count(), 1);
    TRY(multimap_init(state.edge_replacement_map, expected, expected, 1, 1));
    return for_every_face(model, [&](const kordo_face &face) {
        for (const kordo_curve *curve : face.curves) {
            int32_t id = 0;
            if (!curve || !curve->edge_key || !curve->cad_edge)
                continue;
            TRY(orvel_cad_edge_get_id(curve->cad_edge, &id));
            if (hash_find(state.periodic_edge_ids, id))
                TRY(hash_stored(multimap_insert(state.edge_replacement_map, id, curve->xyz_edge_id)));
        }
        return status_ok;
    });
}

// Cuts and joins edges until periodic faces and edges have the same ones.
static int enforce_periodicity(kordo_model &model)
{
    if (!model.periodicity)
        return status_ok;
    kordo_periodicity_state &state = *model.periodicity;
    state.recovery_mode = 1;
    kordo_periodicity_maps_delete(model);
    TRY(kordo_periodicity_maps_new(model, state.recovery_mode));
    const bool has_edges = state.edge_specs.count() > 0, has_faces = state.face_specs.count() > 0;
    if ((has_edges || has_faces) && state.edge_periodicity_count > 0)
        TRY(map_periodic_edges(model));
    if (has_edges)
        TRY(kordo_enforce_edge_periodicities(model));
    if (has_faces)
        TRY(kordo_enforce_face_periodicities(model));
    kordo_periodicity_report(model);
    dump(model, "per", "Writing post periodicity processing CAD to %s\n");
    return status_ok;
}

// ---- Phases over the faces ----

static int import_2d_topology(kordo_face &face)
{
    const int status = kordo_face_import_2d_topology(face);
    if (status == status_ok) {
        if (kordo_face_boundary_is_closed(face))
            face.flags |= kordo_face_uv_ok;
        return status_ok;
    }
    char text[128];
    format_text(text, " unable to import 2d topology @%ld\n", face.face_id);
    kordo_message_emit(face.model->process, -1, text);
    return carry_on(status);
}

// Faces that were made from a mesh have closed boundaries, and surfaces that close nowhere.
static bool is_made_from_mesh(const kordo_face &face)
{
    int32_t flag = 0;
    return face.model->process->input_mesh ||
           (orvel_cad_face_get_from_tesselation(face.cad_face, &flag) == status_ok && flag);
}

// A face without edges is there only when its surface closes by itself.
static int report_unbounded(const kordo_face &face)
{
    orvel_cad_face *given = nullptr; // that of the model may be a copy with other parameters and no edges
    int32_t edges = 0, id = 0;
    char text[128];
    TRY(orvel_cad_get_face(face.model->cad, face.face_id, &given));
    TRY(orvel_cad_face_get_edge_count(given, &edges));
    if (kordo_face_is_present(&face) || edges > 0)
        return status_ok;
    face.model->lost_count++;
    if (orvel_cad_face_get_original_id(face.cad_face, 1, &id) != status_ok)
        return status_ok;
    format_text(text,
                "The CAD face with id %ld has no edges, and its surface does not close by its periods and range\n", id);
    kordo_message_emit(face.model->process, 0, text);
    return status_ok;
}

static bool has_boundary_to_repair(const kordo_face &face)
{
    return face.model->process->options.process_2d_topology && !is_made_from_mesh(face);
}

// Every face gets a boundary that is closed in its parameter plane, or the one that the caller gave.
static int process_uv_domain(kordo_face &face, kordo_uv_path &begun)
{
    if (!has_boundary_to_repair(face))
        return is_made_from_mesh(face) || !face.model->process->options.discard_input_2d_topology
                   ? import_2d_topology(face)
                   : status_ok;
    const int status = kordo_face_process_uv_domain(face, std::move(begun));
    face.curve_uv_grid.reset();
    TRY(carry_on(status));
    return report_unbounded(face);
}

// An edge of the face that does not tell its corners of the parameter plane; unchanged when there is none.
static int find_edge_without_corners(kordo_face &face, int &id)
{
    for (kordo_curve *curve : face.curves) {
        int32_t first = 0, last = 0;
        if (id || is_made_from_mesh(face) || (curve->flags & kordo_curve_point_curve))
            continue;
        TRY(orvel_cad_edge_get_uv_extremities(curve->cad_edge, &first, &last));
        if (first == 0 || last == 0)
            TRY(orvel_cad_edge_get_id(curve->cad_edge, &id));
    }
    return status_ok;
}

// Boundaries that are not repaired are known by the caller's ids alone.
static int report_unknown_boundaries(kordo_model &model)
{
    int id = 0;
    char text[256] = "process_2d_topology is off: discard_input_2d_topology must be off, too\n";
    if (!model.process->options.discard_input_2d_topology) {
        TRY(for_every_face(model, [&](kordo_face &face) { return find_edge_without_corners(face, id); }));
        if (id == 0)
            return status_ok;
        format_text(text,
                    "process_2d_topology is off: the ends of the CAD edge with id %ld need their ids as corners of the "
                    "parameter plane (orvel_cad_edge_set_uv_extremities)\n",
                    id);
    }
    kordo_message_emit(model.process, 0, text);
    return status_ok;
}

// The first steps change nothing but their face and run on all threads. The others follow face by face, also for faces
// that the first steps have removed: their messages come in the order of the faces.
static int process_uv_domains(kordo_model &model)
{
    if (!model.process->options.process_2d_topology)
        TRY(report_unknown_boundaries(model));
    records<kordo_uv_path> begun; // by face
    TRY(begun.make(model.faces.count()));
    TRY(for_every_face_at_once(model, [&](kordo_face &face) {
        return has_boundary_to_repair(face) ? kordo_face_begin_uv_domain(face, begun[face.face_id - 1]) : status_ok;
    }));
    for (int f = 0; f < model.faces.count(); f++) {
        TRY(kordo_check_interrupt(*model.process));
        if (kordo_face_is_present(model.faces[f]) || begun[f].steps > 0)
            TRY(process_uv_domain(*model.faces[f], begun[f]));
    }
    return status_ok;
}

// Few faces have edges that touch, and these are found first, on all threads.
static int process_geometry(kordo_model &model)
{
    buffer<bool> touching; // by face
    TRY(touching.resize(model.faces.count() + 1));
    TRY(for_every_face_at_once(model, [&](kordo_face &face) {
        return is_made_from_mesh(face) ? status_ok : kordo_face_has_contacts(face, touching[face.face_id]);
    }));
    return for_every_face(model, [&](kordo_face &face) {
        if (face.curves.count() == 0 && !is_made_from_mesh(face))
            return kordo_face_discard(face, kordo_discard_optimised);
        return touching[face.face_id] ? kordo_face_process_geometry(face) : status_ok;
    });
}

static int smooth_supports(kordo_model &model)
{
    return for_every_face_at_once(model, [](kordo_face &face) {
        for (kordo_curve *curve : face.curves)
            if (kordo_curve_is_edge(curve))
                TRY(kordo_curve_smooth_support(*curve));
        return status_ok;
    });
}

static int analyse_surfaces(kordo_model &model)
{
    return for_every_face_at_once(model, kordo_face_analyse_plane);
}

// ---- Topology in space ----

static int import_topology(kordo_model &model)
{
    if (model.process->options.discard_input_topology)
        return status_ok;
    TRY(run(model, "Importing input topology...\n", kordo_import_input_topology));
    dump(model, "c", "Writing post XYZ-topology import CAD to %s\n");
    TRY(analyse_in_debug(model));
    TRY(run(model, "Ajusting import topology...\n", kordo_adjust_input_topology));
    dump(model, "cc", "Writing post XYZ-topology import CAD to %s\n");
    return analyse_in_debug(model);
}

static int sew_faces(kordo_model &model)
{
    const kordo_options &options = model.process->options;
    TRY(kordo_sew_xyz_topology(model));
    TRY(analyse_in_debug(model));
    dump(model, "d", "Writing post XYZ0-processing CAD to %s\n");
    if (options.fix_topology) {
        TRY(carry_on(analyse(model)));
        send_title(model, "Processing topology...\n");
        TRY(kordo_process_topology(model, options.manifold_geometry, options.closed_geometry));
        TRY(analyse_in_debug(model));
    } else {
        TRY(run(model, "Processing XYZ topology - step 3...\n", kordo_close_self_periodic_faces));
    }
    if (model.wires.count() == 0)
        return status_ok;
    TRY(kordo_sew_wires_by_proximity(model));
    return kordo_sew_wires_by_projection(model);
}

static int process_3d_topology(kordo_model &model)
{
    return model.process->options.process_3d_topology ? sew_faces(model)
                                                      : for_every_face(model, kordo_face_merge_degenerated_ends);
}

static bool looks_for_slivers(const kordo_options &options)
{
    return !options.discard_input_sliver_patches || options.process_sliver_patches_recognition;
}

// ---- Cleaning ----

static int collapse_null_curves(kordo_model &model)
{
    TRY(for_every_face(model, [](kordo_face &face) {
        kordo_face_collapse_null_curves(face);
        return status_ok;
    }));
    return carry_on(kordo_remove_null_faces(model));
}

static int clean(kordo_model &model)
{
    const kordo_options &options = model.process->options;
    if (options.remove_duplicate_cad_faces)
        TRY(run(model, "Processing XYZ topology - step 4...\n", kordo_keep_single_faces));
    TRY(analyse_in_debug(model));
    TRY(run(model, "Cleaning faces - step 1...\n", collapse_null_curves));
    TRY(analyse_in_debug(model));
    dump(model, "e", "Writing post XYZ-processing CAD to %s\n");
    TRY(run(model, "Cleaning faces - step 2...\n", kordo_report_uv_topology_to_xyz));
    if (options.process_3d_topology || looks_for_slivers(options))
        TRY(run(model, "Cleaning faces - step 3...\n", kordo_collapse_false_closed_curves));
    if (options.debug)
        TRY(carry_on(run(model, "Verifying topology coherence...\n", kordo_verify_topology_coherence)));
    if (options.merge_edges) {
        TRY(run(model, "Optimizing CAD edges...\n", kordo_merge_edge_chains));
        dump(model, "f", "Writing optimised CAD to %s\n");
        TRY(kordo_sew_overlapping_curves(model, 0)); // pieces that became one edge may lie on another one now
    }
    TRY(run(model, "Ensuring strong CAD coherency...\n", kordo_merge_degenerated_curves));
    if (options.remove_duplicate_cad_faces)
        TRY(carry_on(run(model, "Removing duplicate faces...\n", kordo_keep_single_faces)));
    return carry_on(kordo_remove_null_faces(model));
}

// What is left where a sliver was taken out is cleaned once more.
static int clean_without_slivers(kordo_model &model)
{
    int slivers = 0;
    if (looks_for_slivers(model.process->options))
        TRY(kordo_recognise_sliver_patches(model, slivers));
    TRY(clean(model));
    if (slivers == 0)
        return status_ok;
    TRY(kordo_remove_sliver_faces(model));
    return clean(model);
}

// ---- The run ----

static int repair(kordo_model &model)
{
    kordo_process &process = *model.process;
    if (process.options.debug)
        (void)kordo_dump_dcad(model);
    dump(model, "a", "Writing input CAD to %s\n");
    TRY(run(model, "Initialising...\n", kordo_initialise_topology));
    TRY(analyse(model));
    TRY(read_periodicity(model));

    TRY(run(model, "Processing UV domain topology...\n", process_uv_domains));
    dump(model, "b", "Writing post UV-processing CAD to %s\n");
    TRY(run(model, "Removing bad internal points...\n", kordo_remove_bad_internal_points));
    if (!process.input_mesh)
        TRY(run(model, "Processing UV/XYZ geometry...\n", process_geometry));
    dump(model, "bb", "Writing post UV-geom processing CAD to %s\n");
    TRY(run(model, "Reporting UV topology to XYZ...\n", kordo_report_uv_topology_to_xyz));
    TRY(run(model, "Smoothing cad edge support...\n", smooth_supports));
    dump(model, "bbb", "Writing post UV-geom processing CAD to %s\n");
    TRY(run(model, "Analysing surfaces...\n", analyse_surfaces));
    send_progress(process, 0.8);

    TRY(analyse(model));
    TRY(import_topology(model));
    TRY(process_3d_topology(model));
    if (!process.options.discard_input_topology)
        TRY(kordo_report_parted_edges(model));
    TRY(clean_without_slivers(model));
    process.working_mode = kordo_mode_normal; // periodic edges are compared with the usual tolerances
    send_progress(process, 1);
    TRY(analyse(model, 10));
    kordo_print_summary(model);

    return enforce_periodicity(model);
}

// The phases scale the tolerances and tell each other how they work; the next run starts as this one did.
static int repair_and_restore(kordo_model &model)
{
    kordo_process &process = *model.process;
    kordo_options &o = process.options;
    const double sewing = o.sewing_tolerance.absolute, discrete = o.sewing_tolerance_discrete.absolute;
    const double slivers = o.sliver_patches_tolerance.absolute;
    const int status = repair(model);
    process.working_mode = kordo_mode_normal;
    o.sewing_tolerance.absolute = sewing;
    o.sewing_tolerance_discrete.absolute = discrete;
    o.sliver_patches_tolerance.absolute = slivers;
    return status;
}

static int make_model(kordo_process &process)
{
    TRY(build_model(process));
    send_progress(process, 0.6);
    TRY(resolve_tolerances(*process.model));
    return repair_and_restore(*process.model);
}

int kordo_process_cad(kordo_process &process)
{
    process.status = status_error;
    if (!process.cad && !process.input_mesh)
        return status_error;
    if (process.options.debug)
        process.options.verbose_level = process.options.message_level = 100;
    if (!process.cad) {
        send_title(process, "Creating CAD from mesh...\n");
        TRY(kordo_make_cad_from_mesh(process));
    } else if (process.hybrid_cad) {
        send_title(process, "Creating CAD from hybrid CAD definition...\n", 0);
        TRY(kordo_make_cad_from_hybrid(process));
    }
    if (!process.options.process_topology) {
        process.status = status_ok;
        return status_ok;
    }
    if (const int status = make_model(process); status != status_ok)
        return status == status_warning ? status_error : status; // some callback may have answered 1
    const kordo_model &model = *process.model;
    process.status = status_ok;
    const bool warnings = model.lost_count || (model.periodicity && model.periodicity->failed_spec_count);
    return warnings ? status_warning : status_ok;
}
