// The compute and update calls: from the inputs and options of a session to its mesh. What a call makes stays with the
// session until the next one; a call that fails leaves nothing of it.
#include "foundation/held_messages.h"
#include "foundation/thread_pool.h"
#include "run/periodic_mesh.h"
#include "run/run.h"
#include "session/session.h"
#include "sizing/cad_properties.h"
#include "sizing/size_edge.h"
#include "sizing/size_rules.h"

#include <optional>

static constexpr int no_memory_message = -3000;
static constexpr int most_threads = 1024;

// What goes wrong in a run is also told on the standard output. A function of the caller's may answer 1 for its
// failure; here that would mean a mesh with warnings.
static int required(int status, const char *text)
{
    if (status != status_ok)
        std::fputs(text, stdout);
    return status == status_warning ? status_error : status;
}

// 1 when the mesh lacks a face or a periodicity. A step that was told to stop may have ended as one that just could not
// be done.
static int checked_passes(const veldra_session &session, int status, const char *text)
{
    if (session.stopped)
        return required(status_error, text);
    if (status == status_warning && session.run->model->flags & dcm_incomplete)
        return status_warning;
    return required(status, text);
}

// ---- Results ----

static int generate_output(veldra_session &session)
{
    if (session.settled.allow_patch_independent && !(session.run->model->flags & dcm_hyperpatches)) {
        veldra_session_message_text(&session, "allow_patch_independent changes nothing: no faces that share a tag have "
                                              "an edge without one between them\n");
        session.settled.allow_patch_independent = 0;
    }
    const bool is_sewn_later = session.settled.hyperpatch_processing && session.hyperpatch;
    return is_sewn_later ? status_ok : smesh_generate_output(&session);
}

// Groups of faces are meshed as one after everything else.
static int mesh_patches(veldra_session &session)
{
    if (!session.settled.allow_patch_independent)
        return status_ok;
    const int status = hyperpatch_process(&session);
    if (status != status_ok)
        std::fputs("Unable to perform the patch independent meshing process\n", stdout);
    return status;
}

static int add_tessellations(veldra_session &session)
{
    return required(veldra_session_add_missing_patch_tessellations(&session),
                    "Unable to happen resilience tessellations\n");
}

static void report_end(veldra_session &session)
{
    const double done = 100;
    if (session.settled.verbose)
        veldra_session_message(&session, message_progress, nullptr, 0, &done, 1, "Progress : 100%\n");
}

// Whether the mesh is open along an edge that is said to join faces, but lies elsewhere on each.
static bool is_open_at_joint(const veldra_session &session)
{
    const smesh &mesh = *session.surface;
    const buffer<int> &joints = session.torn_edges;
    const auto is_torn = [&](const smesh_edge &edge) {
        if (!is_live(edge) || edge.supports.count == 0 ||
            smesh_count_elements_on_side(mesh, edge.vertices[0], edge.vertices[1]) != 1)
            return false;
        const smesh_edge_support &support = mesh.support(edge, 0);
        return support.kind == smesh_edge_on_curve &&
               std::find(joints.begin(), joints.end(), cad_known_id(support.cad_edge())) != joints.end();
    };
    return !joints.empty() && std::any_of(mesh.edges.begin(), mesh.edges.end(), is_torn);
}

// From the meshes of the run to what the caller gets.
static int make_results(veldra_session &session)
{
    TRY(generate_output(session));
    TRY(mesh_patches(session));
    if (session.surface && is_open_at_joint(session))
        session.force_warning = 1;
    if (session.settled.use_tessellation_on_missing_patch)
        TRY(add_tessellations(session));
    report_end(session);
    return status_ok;
}

// A status that is none of ours comes from a callback: a size that cannot be had, for one, ends the run.
static void report_callback(veldra_session &session, int status)
{
    char text[128];
    if (status == status_ok || status == status_warning || status == status_error || status == status_no_memory)
        return;
    format_text(text, "A callback failed with status %ld, which ended the run\n", status);
    veldra_session_message_text(&session, text);
}

// The end of every compute and update call. A failure wins over warnings.
static int finish(veldra_session &session, int status)
{
    report_callback(session, status);
    if (status == status_no_memory)
        veldra_session_message(&session, no_memory_message, nullptr, 0, nullptr, 0, "Not enough memory\n");
    if (status != status_ok && status != status_warning) {
        veldra_session_drop_run(&session);
        session.used = {};
        return status;
    }
    return session.force_warning ? status_warning : status;
}

// ---- Run ----

namespace
{

// A compute or update call under way. The face meshers free what the result is then built from.
struct session_work {
    veldra_session &session;
    message_hold aloud{nullptr}; // also within a callback of another session
    std::optional<kept_workers> workers{std::in_place};

    explicit session_work(veldra_session &s) : session(s)
    {
        session.is_running = true;
        session.has_refused = false;
        orvel_memory_begin_reuse();
    }
    session_work(const session_work &) = delete;
    ~session_work()
    {
        workers.reset(); // the caller hears of each that ends
        orvel_memory_end_reuse();
        session.is_running = false;
    }
};

} // namespace

static int new_run(veldra_session &session)
{
    auto run = owned<veldra_process>::make();
    auto model = owned<dcm>::make();
    if (!run || !model)
        return status_no_memory;
    model->run = run.get();
    model->cad = session.used.cad;
    model->dcad = session.used.dcad;
    run->context = session.context;
    run->model = std::move(model);
    veldra_process_delete(std::exchange(session.run, run.release()));
    return status_ok;
}

static int import_model(veldra_process &run)
{
    dcm &model = *run.model;
    TRY(dcm_import_cad(model));
    TRY(periodic_mesh_build_classes(model));
    TRY(size_resolve_params(run));
    TRY(size_check_element_count(model));
    if (run.allow_patch_independent)
        TRY(dcm_detect_hyperpatches(model));
    if (run.params.size_on_ridges != 0)
        TRY(pass_mark_ridge_edges(model));
    return status_ok;
}

// Tells of sizes that the passes did not get, or not use as they were given.
static void report_sizes(veldra_session &session)
{
    if (!session.run)
        return;
    const veldra_params &params = session.run->params;
    char text[257];
    if (params.has_raised_sizes.exchange(false)) {
        format_text(text, "Warning : some of the sizes given are smaller than min_size, %g, which took their place\n",
                    params.min_size);
        veldra_session_message_text(&session, text);
    }
    if (params.has_wrong_metric.exchange(false))
        veldra_session_message_text(&session, "Some metrics cannot be had: one needs a size in each direction\n");
    if (const int answer = params.size_refusal.exchange(status_ok); answer != status_ok) {
        format_text(text, "Some sizes cannot be had: a size function answered %ld\n", answer);
        veldra_session_message_text(&session, text);
    }
    if (params.has_missing_sizes.exchange(false))
        veldra_session_message_text(&session, "Warning : a size function failed or gave no number, and nothing is "
                                              "wanted there\n");
}

// 1 when a face stays unmeshed.
static int run_passes(veldra_session &session)
{
    const double start = veldra_work_seconds();
    TRY(required(new_run(session), "Unable to allocate the veldra process\n"));
    if (!session.used.cad && !session.used.dcad)
        return required(status_error, "Unable to set the cad or dcad\n");
    TRY(required(veldra_process_init(&session), "Unable to initialize the veldra_process structure\n"));
    TRY(required(import_model(*session.run), "Unable to initialize the veldra process\n"));
    const int status = pass_loop_run(*session.run);
    session.run_seconds = veldra_work_seconds() - start;
    return checked_passes(session, status, "Unable to generate the mesh\n");
}

int veldra_session_run(veldra_session *session)
{
    const veldra_options &o = session->settled;
    const int passes = run_passes(*session);
    report_sizes(*session);
    if (passes != status_ok && passes != status_warning)
        return passes;
    if (!o.updatable_meshing_mode)
        veldra_process_drop_lines(*session->run); // only an update goes on with them
    TRY(make_results(*session));
    // The memory of the run is wanted back as soon as its results are there.
    if (o.use_deprecated_memory_management && !o.updatable_meshing_mode)
        veldra_process_delete(std::exchange(session->run, nullptr));
    return passes;
}

// ---- Compute ----

static int open_debug_output(veldra_session &session)
{
    if (veldra_session_open_debug_file(&session) != status_ok) {
        text_buffer text;
        TRY(text.append_format("The debug_directory %s is missing, or takes no files\n", session.settled.debug_path()));
        veldra_session_message_text(&session, text.c_str());
        return required(status_error, "ERROR : wrong debug directory\n");
    }
    if (session.input_mesh) {
        text_buffer path;
        TRY(path.append_format("%s/input_discrete_cad.mesh", session.settled.debug_path()));
        (void)orvel_mesh_write_mesh(session.input_mesh, path.c_str()); // the run does not need it
    }
    TRY(veldra_session_dump_options(&session));
    session.settled.verbose = 10;
    return status_ok;
}

// Meshing groups of faces as one needs their tags, and a CAD.
static void reconcile_patches(veldra_session &session)
{
    veldra_options &o = session.settled;
    if (!o.allow_patch_independent)
        return;
    if (!o.respect_tags)
        veldra_session_message_text(&session, "\n\n Incompatible options : tag need to be respect to perform patch "
                                              "independent - generate patch dependent mesh \n\n");
    if (!o.respect_tags || session.input_mesh)
        o.allow_patch_independent = 0;
}

// Tells that plain sizes have no say among metrics, nor metrics among plain sizes.
static void check_sizes_of_metric(veldra_session &session, bool anisotropic, const size_functions &s)
{
    const bool plain = s.face_size || s.tag_size || s.edge_size || s.point_size || s.xyz_size || s.vertex_size;
    const bool metrics = s.face_metric || s.edge_aniso || s.xyz_metric || s.vertex_metric;
    if (!anisotropic && metrics)
        veldra_session_message_text(&session, "Warning : metrics count only with the option metric at "
                                              "\"anisotropic\"\n");
    if (anisotropic && plain)
        veldra_session_message_text(&session, "Warning : sizes without a direction do not count with the option metric "
                                              "at \"anisotropic\": give metrics\n");
    if (!anisotropic && s.boundary_layer && !session.settled.structured_boundary_layers)
        veldra_session_message_text(&session, "Warning : boundary layers count only with the option metric at "
                                              "\"anisotropic\" or with structured_boundary_layers\n");
}

// Tells of sizes that count for nothing, since their option is at another word.
static void check_unused_sizes(veldra_session &session, const size_functions &s)
{
    const veldra_options &o = session.settled;
    const bool physical = s.face_size || s.tag_size || s.edge_size || s.point_size || s.xyz_size || s.face_metric ||
                          s.edge_aniso || s.xyz_metric || s.boundary_layer ||
                          (s.edge_count && o.geometric_size_mode != size_mode_local); // either option will do for it
    if (physical && o.physical_size_mode != size_mode_local)
        veldra_session_message_text(&session,
                                    "Warning : the sizes given by functions and size maps count only with the "
                                    "option physical_size_mode at \"local\"\n");
    if ((s.face_geometric || s.edge_geometric || s.point_geometric) && o.geometric_size_mode != size_mode_local)
        veldra_session_message_text(&session, "Warning : the geometric sizes given by size maps count only with the "
                                              "option geometric_size_mode at \"local\"\n");
    if ((o.global_physical_size.absolute > 0 || o.global_physical_size.relative > 0) && !o.optimise_meshflow &&
        o.physical_size_mode == size_mode_none && o.geometric_size_mode != size_mode_none)
        veldra_session_message_text(&session, "Warning : global_physical_size counts only with the option "
                                              "physical_size_mode at \"global\"\n");
    if (o.gradation != 0 && !(o.gradation >= 1))
        veldra_session_message_text(&session, "Warning : gradation counts only from 1 on\n");
}

static void reconcile_sizes(veldra_session &session)
{
    veldra_options &o = session.settled;
    check_unused_sizes(session, session.used.sizes);
    if (o.physical_size_mode == size_mode_none && o.geometric_size_mode == size_mode_none) {
        o.physical_size_mode = size_mode_global;
        o.metric = o.metric && o.updatable_meshing_mode; // an update may bring metrics
    }
    if (o.physical_size_mode == size_mode_local)
        check_sizes_of_metric(session, o.metric, session.used.sizes);
}

static int compute(veldra_session &session)
{
    veldra_options &o = session.settled;
    if (session.kordo)
        TRY(kordo_set_param(session.kordo, "debug_directory", o.debug_path()));
    if (o.debug)
        TRY(open_debug_output(session));
    if (!session.used.cad && !session.input_mesh) {
        veldra_session_message_text(&session, "There is nothing to mesh: the session needs a CAD or a mesh\n");
        return status_error;
    }
    reconcile_patches(session);
    if (session.used.cad && !session.hyperpatch)
        TRY(veldra_session_check_cad(session));
    TRY(o.use_kordo ? veldra_session_run_kordo(&session) : veldra_session_take_cad(&session));
    reconcile_sizes(session);
    return veldra_session_run(&session);
}

int orvel_veldra_compute_mesh(orvel_veldra_session *session)
{
    if (!session || veldra_session_is_busy(*session))
        return status_error;
    const session_work work(*session);
    veldra_session_drop_run(session);
    session->used = session->given;
    session->second_order_input = 0;
    session->force_warning = 0;
    session->torn_edges.clear();
    session->stopped = false;
    session->sizemap_updated = 0;
    const int status = veldra_options_copy(session->options, session->settled);
    session->settled.max_number_of_threads = std::clamp(session->settled.max_number_of_threads, 1, most_threads);
    return finish(*session, status == status_ok ? compute(*session) : status);
}

// ---- Update ----

// What counts beside new sizes. The maps of one update act together; what older ones and those of the compute call gave
// is at the points of the mesh.
static size_functions lasting_sizes(const size_functions &given)
{
    size_functions lasting;
    lasting.boundary_layer = given.boundary_layer;
    return lasting;
}

// False for a type of map that no update takes.
static bool take_updated_sizes(int type, orvel_any_fn call, void *data, size_functions &sizes)
{
    switch (type) {
    case sizemap_mesh_vertex: sizes.vertex_size.take(call, data); return true;
    case sizemap_mesh_vertex_metric: sizes.vertex_metric.take(call, data); return true;
    case sizemap_space: sizes.xyz_size.take(call, data); return true;
    case sizemap_space_metric: sizes.xyz_metric.take(call, data); return true;
    default: return false;
    }
}

// Whether a map stores sizes, as its own user data, for more or fewer vertices than the mesh has.
static bool is_of_another_mesh(const orvel_sizemap *map, int type, orvel_any_fn call, void *data, int32_t vertices)
{
    double size[6];
    const auto has = [&](int32_t vertex) {
        return reinterpret_cast<orvel_size_point_fn>(call)(vertex, size, data) == status_ok;
    };
    return (type == sizemap_mesh_vertex || type == sizemap_mesh_vertex_metric) && data == map &&
           (!has(vertices) || has(vertices + 1));
}

int orvel_veldra_update_sizemap(orvel_veldra_session *session, orvel_sizemap *map)
{
    if (!session || !map || veldra_session_is_busy(*session))
        return status_error;
    if (!session->options.updatable_meshing_mode) {
        veldra_session_message_text(session, "Cannot update sizemap - updatable meshing mode required\n");
        return status_error;
    }
    if (!session->run || !session->settled.updatable_meshing_mode) {
        veldra_session_message_text(session, "Cannot update sizemap - no mesh was made in updatable meshing mode\n");
        return status_error;
    }

    // The map is checked before anything changes: a refused one leaves the mesh as it is.
    int32_t type = 0;
    orvel_any_fn call = nullptr;
    void *data = nullptr;
    TRY(orvel_sizemap_get_type(map, &type));
    TRY(orvel_sizemap_get_user_data(map, &data));
    TRY(orvel_sizemap_get_function(map, &call));
    veldra_params &params = session->run->params;
    size_functions sizes = session->sizemap_updated ? params.sizes : lasting_sizes(params.sizes), given;
    if (!take_updated_sizes(type, call, data, sizes)) {
        veldra_session_message_text(session, "Invalid sizemap type for updatable surface meshing\n");
        return status_error;
    }
    if (session->output_mesh)
        TRY(orvel_mesh_get_vertex_count(session->output_mesh, &session->updated_vertices));
    if (is_of_another_mesh(map, type, call, data, session->updated_vertices)) {
        veldra_session_message_text(session, "The size map belongs to another mesh than the one to update\n");
        return status_error;
    }
    (void)take_updated_sizes(type, call, data, given);
    check_sizes_of_metric(*session, params.anisotropic(), given);

    veldra_session_drop_mesh(session);
    params.sizes = sizes;
    params.physical_mode = size_mode_local;
    params.geometric_mode = size_mode_none;
    session->sizemap_updated = 1;
    return status_ok;
}

static int update(veldra_session &session)
{
    if (!session.sizemap_updated) {
        veldra_session_message_text(&session, "Warning: No sizemaps have been updated\n");
        session.run->params.sizes = lasting_sizes(session.run->params.sizes);
    }
    session.sizemap_updated = 0;
    session.run->set_listener(veldra_session_listener(session)); // may have changed since the last call
    const int passes = checked_passes(session, pass_loop_update(*session.run), "Unable to update the mesh\n");
    report_sizes(session);
    if (passes != status_ok && passes != status_warning)
        return passes;
    TRY(make_results(session));
    return passes;
}

int orvel_veldra_update_mesh(orvel_veldra_session *session, int32_t)
{
    if (!session || veldra_session_is_busy(*session) || !session->options.updatable_meshing_mode || !session->run ||
        !session->settled.updatable_meshing_mode)
        return status_error;
    const session_work work(*session);
    session->stopped = false;
    return finish(*session, update(*session));
}
