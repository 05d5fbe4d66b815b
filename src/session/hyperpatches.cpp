// Meshing groups of faces as one, after a run: a session for each group meshes it anew, with the sizes of the first
// result, and the new meshes are sewn into one that takes its place. The groups stay with the session as long as that
// mesh, which lies on their CADs.
#include "foundation/octree.h"
#include "foundation/thread_pool.h"
#include "run/smesh_export.h"
#include "run/smesh_setup.h"
#include "session/session.h"
#include "sizing/cad_properties.h"

// ---- Sizes ----

static int parent_vertex(const hyperpatch_record &patch, int32_t vertex)
{
    return patch.vertices[vertex].parent;
}

static int hyperpatch_sizemap_iso(int32_t vertex, double *size, void *data)
{
    const hyperpatch_record &patch = *static_cast<const hyperpatch_record *>(data);
    return orvel_veldra_get_vertex_size_iso(patch.parent_session, parent_vertex(patch, vertex), size);
}

static int hyperpatch_sizemap_aniso(int32_t vertex, double *metric, void *data)
{
    const hyperpatch_record &patch = *static_cast<const hyperpatch_record *>(data);
    return orvel_veldra_get_vertex_size_aniso(patch.parent_session, parent_vertex(patch, vertex), metric);
}

static int set_sizes(hyperpatch_record &patch, bool metrics)
{
    const orvel_size_point_fn function = metrics ? hyperpatch_sizemap_aniso : hyperpatch_sizemap_iso;
    orvel_sizemap *map = orvel_sizemap_new(patch.mesh, metrics ? sizemap_mesh_vertex_metric : sizemap_mesh_vertex,
                                           reinterpret_cast<orvel_any_fn>(function), &patch);
    return map ? orvel_veldra_set_sizemap(patch.session, map) : status_no_memory;
}

// ---- The session of a patch ----

// What it meshes the patch with; null for triangles.
static const char *elements_of(const veldra_options &o, const hyperpatch_record &patch)
{
    if (!o.element_generation_local) {
        const bool triangles = std::strcmp(o.element_code, element_codes[0]) == 0;
        return triangles ? nullptr : std::strcmp(o.element_code, element_codes[2]) == 0 ? "full_quad" : "quad_dominant";
    }
    if (patch.quadrangles.empty())
        return nullptr;
    return patch.triangles.empty() ? "full_quad" : "quad_dominant";
}

static int set_up_session(veldra_session &parent, hyperpatch_record &patch)
{
    const veldra_options &o = parent.settled;
    const bool metrics = parent.surface->has_option(smesh_option_anisotropic);
    patch.session = orvel_veldra_session_new(patch.context);
    if (!patch.session)
        return status_no_memory;
    patch.session->set_listener(veldra_session_listener(parent));
    TRY(orvel_veldra_set_mesh(patch.session, patch.mesh));
    const struct {
        const char *key, *value;
    } recipe[] = {
        {"physical_size_mode", "local"},
        {"tags", "respect"},
        {"verbose", "0"},
        {"required_entities", "respect"},
        {"min_size", "0.00000001r"},
        {"max_size", "1r"},
        {"hyperpatch_processing", "1"},
        {"max_number_of_threads", "1"}, // the patches share those of the caller
        {"element_order", o.element_order == 2 ? "quadratic" : nullptr},
        {"element_generation", elements_of(o, patch)},
        {"metric", metrics ? "anisotropic" : nullptr},
    };
    for (const auto &[key, value] : recipe)
        if (value)
            TRY(orvel_veldra_set_param(patch.session, key, value));
    patch.session->options.anisotropic_ratio = o.anisotropic_ratio;
    TRY(set_sizes(patch, metrics));
    patch.origins = hyperpatch_origins(patch);
    patch.session->parent = &parent;
    patch.session->hyperpatch = &patch;
    return status_ok;
}

// ---- All sessions ----

static void tell(veldra_session &session, const char *format, int number)
{
    char text[257];
    format_text(text, format, number);
    veldra_session_message(&session, 0, &number, 1, nullptr, 0, text);
}

static int hyperpatch_mesh_sequential(veldra_session &parent, hyperpatch_context &context)
{
    for (int k = 1; k <= context.patches.count; k++) {
        tell(parent, "Generating %ld-th hyperpatch mesh\n", k);
        TRY(set_up_session(parent, context.patches[k - 1]));
        TRY(orvel_veldra_compute_mesh(context.patches[k - 1].session));
    }
    return status_ok;
}

namespace
{

struct hyperpatch_task {
    hyperpatch_record *patch;
    int number;
    int status;
};

} // namespace

static void hyperpatch_mesh_task(void *argument)
{
    hyperpatch_task &task = *static_cast<hyperpatch_task *>(argument);
    tell(*task.patch->session, "Generating %ld-th hyperpatch mesh\n", task.number);
    task.status = orvel_veldra_compute_mesh(task.patch->session);
}

static int hyperpatch_mesh_threaded(veldra_session &parent, hyperpatch_context &context)
{
    buffer<hyperpatch_task> tasks;
    TRY(tasks.reserve_exact(context.patches.count));
    for (hyperpatch_record &patch : context.patches) {
        TRY(set_up_session(parent, patch));
        TRY(tasks.append({&patch, tasks.count + 1, status_ok}));
    }
    // The patches' edges follow the caller's curves, which may allow one call at a time only.
    const int workers =
        parent.run->params.thread_safe ? std::min(parent.settled.max_number_of_threads, tasks.count) : 1;
    // The pool ends its jobs before the tasks go.
    const owned<thread_pool> pool = thread_pool_new(workers, parent.on_thread);
    if (!pool)
        return status_no_memory;
    for (hyperpatch_task &task : tasks)
        TRY(thread_pool_submit(*pool, hyperpatch_mesh_task, &task));
    for (int i = 0; i < tasks.count; i++)
        thread_pool_take(*pool);
    for (const hyperpatch_task &task : tasks)
        TRY(task.status);
    return status_ok;
}

static int mesh_patches(veldra_session &parent, hyperpatch_context &context)
{
    tell(parent, "Detected %ld distinct hyperpatch(es)\n", context.patches.count);
    if (context.patches.empty())
        return status_ok;
    return parent.settled.max_number_of_threads < 2 ? hyperpatch_mesh_sequential(parent, context)
                                                    : hyperpatch_mesh_threaded(parent, context);
}

// ---- Sewing ----

static int hyperpatch_merged_mesh_options(veldra_session &session, smesh &merged)
{
    TRY(veldra_session_configure_result(session, merged));
    merged.option_flags &= ~smesh_option_split_overconstrained_edges;
    merged.state_flags &= ~smesh_state_preserve_manifoldness; // a new curve doesn't know its other side
    merged.state_flags |= smesh_state_regularise_boundary;
    merged.optimisation_level = 0;
    return status_ok;
}

static int write_dump(const hyperpatch_context &context, smesh &merged)
{
    text_buffer path;
    TRY(path.append_format("%s/glueback.mesh", context.debug_directory));
    orvel_mesh *out = nullptr;
    const int order = std::exchange(merged.element_order, 1);
    const int status = smesh_export(merged, &out);
    merged.element_order = order;
    TRY(status);
    const int written = orvel_mesh_write_mesh(out, path.c_str());
    orvel_mesh_delete(out);
    return written;
}

static int glue_patches(hyperpatch_context &context, smesh &merged)
{
    for (int k = 1; k <= context.patches.count; k++) {
        hyperpatch_record &patch = context.patches[k - 1];
        if (context.debug_directory)
            TRY(print_text(stdout, "Sewing the %ld-th hyperpatch to the mesh\n", k));
        if (!patch.session->run)
            return status_error;
        TRY(hyperpatch_glue_back(context, patch, *patch.session->run->model, merged));
        veldra_process_delete(std::exchange(patch.session->run, nullptr));
        if (context.debug_directory)
            TRY(write_dump(context, merged));
    }
    return status_ok;
}

static void count_face_elements(smesh &mesh)
{
    for (const smesh_element &element : mesh.elements)
        if (element.supports.count > 0 && mesh.support(element, 0).face)
            mesh.support(element, 0).face->element_count++;
}

// The map of elements goes by the ids of the caller's faces: those of a patch have others.
static int set_up(smesh &merged)
{
    const unsigned by_face = merged.option_flags & smesh_option_local_generation;
    merged.option_flags &= ~by_face;
    const int status = smesh_setup(merged, true);
    merged.option_flags |= by_face;
    return status;
}

static int has_size(void *data, int vertex)
{
    const smesh &mesh = *static_cast<const smesh *>(data);
    return mesh.output.vertex_ids[vertex] && mesh.sizes[vertex - 1].size() > 0;
}

// For updates: the output vertices of the model points, which are those of the first mesh. Inside the groups that has
// none left; the nearest vertices have the sizes there.
static int renumber_output_vertices(veldra_session &session, const hyperpatch_context &context)
{
    veldra_params &params = session.run->params;
    if (params.output_vertices.empty())
        return status_ok;
    smesh &mesh = *session.surface;
    octree_mesh vertices;
    vertices.vertices = {mesh.vertices.count, mesh.vertices.data, sizeof(smesh_vertex)};
    const owned<octree> tree = octree_new(vertices, 1);
    if (!tree)
        return status_no_memory;
    TRY(params.told.resize(params.output_vertices.count));
    for (int point = 0; point < params.output_vertices.count; point++) {
        int &vertex = params.output_vertices[point];
        if (vertex == 0)
            continue;
        int merged = context.vertex_map[vertex];
        double distance = 0;
        if (!merged || !mesh.output.vertex_ids[merged])
            merged = octree_get_nearest(*tree, octree_vertex, session.run->model->xyz[point], distance, 0, has_size,
                                        &mesh, 0);
        vertex = mesh.output.vertex_ids[merged];
        if (merged)
            params.told[point] = mesh.sizes[merged - 1];
    }
    return status_ok;
}

static int hyperpatch_sew(veldra_session &session, hyperpatch_context &context)
{
    auto merged = owned<smesh>::make();
    if (!merged)
        return status_no_memory;
    TRY(hyperpatch_merged_mesh_options(session, *merged));
    TRY(hyperpatch_merged_mesh_setup(context, *merged));
    TRY(glue_patches(context, *merged));
    veldra_session_message_text(&session, "Final mesh post processing\n");
    count_face_elements(*merged);
    TRY(set_up(*merged));
    TRY(veldra_session_post_process(session, *merged));
    hyperpatch_clean_places(*merged);
    TRY(veldra_session_hand_out(session, merged));
    return renumber_output_vertices(session, context);
}

// ---- The stage ----

int hyperpatch_process(veldra_session *session)
{
    veldra_session_message_text(session, "\nPatch independent processing\n");
    auto context = owned<hyperpatch_context>::make();
    if (!context)
        return status_no_memory;
    TRY(orvel_veldra_get_mesh(session, &context->parent_mesh));
    context->session = session;
    context->parent = session->surface.get();
    context->debug_directory = session->settled.debug ? session->settled.debug_path() : nullptr;
    TRY(hyperpatch_detect(*context));
    TRY(mesh_patches(*session, *context));
    session->settled.allow_patch_independent = 0; // nothing more is left for later
    const int status = hyperpatch_sew(*session, *context);
    session->settled.allow_patch_independent = 1;
    if (status != status_ok) // a caller's function may answer 1 for its failure, but the first mesh is in pieces now
        return status == status_warning ? status_error : status;
    session->patches = std::move(context);
    return status_ok;
}
