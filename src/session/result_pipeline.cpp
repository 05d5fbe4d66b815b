// The result pipeline: a finished run becomes one surface mesh, post-processing improves it, the export writes it into
// the mesh that the caller is lent, and the session keeps both.
#include "postprocess/postprocess.h"
#include "postprocess/surface/original_geometry.h"
#include "run/periodic_mesh.h"
#include "run/run.h"
#include "run/smesh_build.h"
#include "run/smesh_export.h"
#include "run/smesh_setup.h"
#include "session/session.h"

static constexpr int unrespected_discretisation_message = 8003;

// ---- Steps ----

static bool writes_dumps(const veldra_session &session)
{
    return session.settled.debug || session.settled.verbose == -1;
}

static int build(veldra_session &session, smesh &mesh)
{
    dcm &model = *session.run->model;
    TRY(veldra_session_configure_result(session, mesh));
    if (writes_dumps(session)) {
        text_buffer name;
        TRY(name.append_format("%s/dpk_bmpp", session.settled.debug_path()));
        TRY(pass_write_face_meshes(model, name.c_str()));
    }
    if (model.flags & dcm_periodic)
        TRY(periodic_mesh_number_points(model));
    TRY(smesh_build(model, mesh, session.settled.updatable_meshing_mode ? model_use::again : model_use::last));
    TRY(smesh_check_interrupt(mesh));
    return smesh_setup(mesh, session.input_mesh == nullptr);
}

int veldra_session_post_process(const veldra_session &session, smesh &mesh)
{
    const auto find_original =
        session.input_mesh ? mpp_map_supports_to_original_geometry : mpp_project_on_original_geometry;
    TRY(find_original(mesh));
    const int status = mpp_run(mesh);
    if (status != status_ok && status != status_warning) // a mesh with warnings is one
        return status;
    mesh.ignores_interrupt = true;
    return find_original(mesh); // what is new since
}

// Whether groups of faces were meshed as one and sewn into the mesh, which no longer follows the model.
static bool is_sewn(const smesh &mesh)
{
    return mesh.state_flags & smesh_state_regularise_boundary;
}

// For updates: the output vertex of every model point.
static int keep_output_vertices(veldra_process &run, const smesh &mesh)
{
    buffer<int> vertices;
    TRY(vertices.resize(run.model->point_count()));
    std::copy_n(mesh.output.vertex_ids.data + 1, vertices.count, vertices.data);
    run.params.output_vertices.swap(vertices);
    return status_ok;
}

static void write_output(const veldra_session &session, orvel_mesh *out)
{
    text_buffer path;
    if (path.append_format("%s/vsu_ampp.mesh", session.settled.debug_path()) == status_ok)
        orvel_mesh_write_mesh(out, path.c_str());
}

static int report_unrespected(veldra_session &session, const smesh &mesh)
{
    buffer<int> ids; // one for each piece of an edge in the mesh
    TRY(mpp_collect_unrespected_required_edges(mesh, ids));
    std::sort(ids.begin(), ids.end());
    ids.count = static_cast<int>(std::unique(ids.begin(), ids.end()) - ids.begin());
    for (const int id : ids) {
        char text[128];
        format_text(text, "Required discretization cannot be respected for an edge %ld\n", id);
        veldra_session_message(&session, unrespected_discretisation_message, &id, 1, nullptr, 0, text);
    }
    return status_ok;
}

// All that can fail between the export and the hand-over to the session.
static int finish(veldra_session &session, smesh &mesh, orvel_mesh *out)
{
    if (session.settled.updatable_meshing_mode && !is_sewn(mesh))
        TRY(keep_output_vertices(*session.run, mesh));
    if (writes_dumps(session))
        write_output(session, out);
    if (!session.settled.allow_patch_independent)
        TRY(report_unrespected(session, mesh));
    if (mesh.owns_tags) {
        TRY(orvel_mesh_set_tag_system(out, mesh.tags));
        mesh.owns_tags = false;
    }
    if (session.input_mesh) {
        int32_t dimension = 3;
        TRY(orvel_mesh_get_dimension(session.input_mesh, &dimension));
        TRY(orvel_mesh_set_dimension(out, dimension));
    }
    return status_ok;
}

int veldra_session_hand_out(veldra_session &session, owned<smesh> &mesh)
{
    orvel_mesh *out = nullptr;
    TRY(smesh_export(*mesh, &out));
    if (const int status = finish(session, *mesh, out); status != status_ok) {
        orvel_mesh_delete(out);
        return status;
    }
    veldra_session_drop_mesh(&session);
    orvel_context_detach_object(session.context, out); // the session owns it from now on
    session.output_mesh = out;
    session.surface = std::move(mesh);
    return status_ok;
}

static int generate(veldra_session &session)
{
    auto mesh = owned<smesh>::make();
    if (!mesh)
        return status_no_memory;
    TRY(build(session, *mesh));
    TRY(veldra_session_post_process(session, *mesh));
    return veldra_session_hand_out(session, mesh);
}

int smesh_generate_output(veldra_session *session)
{
    if (!session || !session->run || !session->run->model)
        return status_error;
    veldra_session_drop_mesh(session); // of an earlier call
    // A caller's function may answer 1 for its failure; here that would mean a mesh with warnings.
    const int status = generate(*session);
    return status == status_warning ? status_error : status;
}
