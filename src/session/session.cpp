// Life of a session: making it, its callbacks and inputs, lending the mesh, and who frees what. The session owns its
// run, its results and the preprocessing with everything that it built; inputs stay the caller's.
#include "session/session.h"

#include "linemesh/line_mesher.h"
#include "session/banner.h"

static constexpr int empty_mesh_message = -2210;

// ---- Freeing ----

void veldra_process_drop_lines(veldra_process &run)
{
    owned<line_mesher>(std::exchange(run.lines, nullptr)).reset();
}

void veldra_process_delete(veldra_process *run)
{
    if (!run)
        return;
    veldra_process_drop_lines(*run);
    owned<veldra_process>(run).reset();
}

void veldra_session_drop_mesh(veldra_session *session)
{
    session->surface.reset();
    session->patches.reset();
    orvel_mesh_delete(std::exchange(session->output_mesh, nullptr));
}

static void drop_built(built_inputs &built)
{
    for (orvel_sizemap *map : built.maps)
        orvel_sizemap_delete(map);
    for (orvel_sizemap *map : built.renamed_maps)
        orvel_sizemap_delete(map);
    orvel_element_generation_map_delete(built.element_generation);
    orvel_element_generation_map_delete(built.renamed_generation);
    orvel_mesh_delete(built.fallback_mesh);
    orvel_dcad_delete(built.dcad);
    orvel_cad_delete(built.cad);
    built = {};
}

static void release(release_fn function, void *&data)
{
    if (function && data)
        function(data);
    data = nullptr;
}

void veldra_session_drop_run(veldra_session *session)
{
    veldra_session_drop_mesh(session);
    veldra_process_delete(std::exchange(session->run, nullptr));
    drop_built(session->built);
    release(session->face_locator_release, session->face_locator_data);
    release(session->translators_release, session->translators_data);
}

static void free_session(void *object)
{
    const owned<veldra_session> session(static_cast<veldra_session *>(object));
    for (orvel_sizemap *map : session->result_sizemaps)
        orvel_sizemap_delete(map);
    veldra_session_drop_run(session.get());
    if (session->kordo) {
        orvel_context_delete_attached_object(session->sub_context, session->kordo);
        kordo_process_delete(session->kordo);
    }
    orvel_context_delete(session->sub_context);
    if (session->debug_file)
        std::fclose(session->debug_file);
}

static void destroy(void *object)
{
    orvel_memory_begin_reuse(); // so its memory goes back to the system at once, and not page by page
    free_session(object);
    orvel_memory_end_reuse();
}

// ---- Start and end ----

// A text that cannot be made for want of memory is left out.
static void send_start_banner(veldra_session *session)
{
    const std::time_t seconds = std::time(nullptr);
    std::tm now;
    const bool known = seconds != -1 && localtime_r(&seconds, &now);
    text_buffer text;
    const int status = veldra_banner_start_text(veldra_banner_new(session->banner), known ? &now : nullptr, text);
    if (status == status_ok && text.length())
        veldra_session_message_text(session, text.c_str());
}

static void send_end_banner(veldra_session *session)
{
    text_buffer text;
    if (veldra_banner_end_text(veldra_banner_new(session->banner), text) == status_ok && text.length())
        veldra_session_message_text(session, text.c_str());
}

static bool set_up(veldra_session *session)
{
    orvel_context *context = session->context;
    orvel_context_get_message_callback(context, &session->message, &session->message_data);
    orvel_context_get_interrupt_callback(context, &session->interrupt, &session->interrupt_data);
    orvel_context_get_banner(context, &session->banner);
    session->sub_context = orvel_context_new_sub_context(context);
    if (!session->sub_context)
        return false;
    orvel_context_set_banner(session->sub_context, 0);
    session->kordo = kordo_process_new(session->sub_context);
    return session->kordo && orvel_context_attach_object(context, session, destroy) == status_ok;
}

orvel_veldra_session *orvel_veldra_session_new(orvel_context *context)
{
    if (!context)
        return nullptr;
    veldra_session *session = owned<veldra_session>::make().release();
    if (!session)
        return nullptr;
    session->context = context;
    if (!set_up(session)) {
        destroy(session);
        return nullptr;
    }
    send_start_banner(session);
    return session;
}

bool veldra_session_is_busy(veldra_session &session)
{
    if (session.is_running && !session.has_refused.exchange(true)) // the one who hears it may call again
        (void)veldra_session_message_text(
            &session, "The session is meshing: no callback can compute, update or delete it meanwhile\n");
    return session.is_running;
}

void orvel_veldra_session_delete(orvel_veldra_session *session)
{
    if (!session || veldra_session_is_busy(*session)) // the context deletes it in the end
        return;
    orvel_context_delete_attached_object(session->context, session);
    send_end_banner(session);
    destroy(session);
}

int orvel_veldra_session_set_banner(orvel_veldra_session *session, int32_t mode)
{
    if (!session)
        return status_error;
    session->banner = mode;
    return status_ok;
}

// ---- Callbacks ----

int orvel_veldra_set_message_callback(orvel_veldra_session *session, orvel_message_fn function, void *user_data)
{
    if (!session)
        return status_error;
    if (!function)
        return orvel_context_get_message_callback(session->context, &session->message, &session->message_data);
    session->message = function;
    session->message_data = user_data;
    return status_ok;
}

int orvel_veldra_set_interrupt_callback(orvel_veldra_session *session, orvel_interrupt_fn function, void *user_data)
{
    if (!session)
        return status_error;
    if (!function)
        return orvel_context_get_interrupt_callback(session->context, &session->interrupt, &session->interrupt_data);
    session->interrupt = function;
    session->interrupt_data = user_data;
    return status_ok;
}

int veldra_session_ask_to_stop(int32_t *stop, void *data)
{
    veldra_session &session = *static_cast<veldra_session *>(data);
    orvel_interrupt_fn interrupt = session.interrupt;
    void *interrupt_data = session.interrupt_data;
    if (!interrupt)
        orvel_context_get_interrupt_callback(session.context, &interrupt, &interrupt_data);
    *stop = 0;
    if (!session.stopped && interrupt && interrupt(stop, interrupt_data) == status_ok && *stop)
        session.stopped = true;
    *stop = session.stopped;
    return status_ok;
}

listener veldra_session_listener(veldra_session &session)
{
    listener shared = session;
    if (!shared.message)
        orvel_context_get_message_callback(session.context, &shared.message, &shared.message_data);
    shared.interrupt = veldra_session_ask_to_stop;
    shared.interrupt_data = &session;
    return shared;
}

int orvel_veldra_set_start_thread_callback(orvel_veldra_session *session, orvel_veldra_thread_fn function,
                                           void *user_data)
{
    if (!session)
        return status_error;
    session->on_thread.start = function;
    session->on_thread.start_data = user_data;
    return status_ok;
}

int orvel_veldra_set_stop_thread_callback(orvel_veldra_session *session, orvel_veldra_thread_fn function,
                                          void *user_data)
{
    if (!session)
        return status_error;
    session->on_thread.stop = function;
    session->on_thread.stop_data = user_data;
    return status_ok;
}

// ---- Inputs ----

int orvel_veldra_set_cad(orvel_veldra_session *session, orvel_cad *cad)
{
    if (!session || !cad || session->given.cad)
        return status_error;
    int32_t discrete = 0;
    TRY(orvel_cad_has_discrete_definition(cad, &discrete));
    session->given.cad = cad;
    session->given.discrete_definition = discrete != 0;
    return status_ok;
}

int orvel_veldra_set_dcad(orvel_veldra_session *session, orvel_dcad *dcad)
{
    if (!session || !dcad || session->given.cad)
        return status_error;
    orvel_cad *cad = nullptr;
    TRY(orvel_dcad_get_cad(dcad, &cad));
    TRY(orvel_veldra_set_cad(session, cad));
    session->given.dcad = dcad;
    return status_ok;
}

int orvel_veldra_set_mesh(orvel_veldra_session *session, orvel_mesh *mesh)
{
    if (!session || !mesh || session->input_mesh)
        return status_error;
    int32_t edges = 0, triangles = 0, quadrangles = 0;
    TRY(orvel_mesh_get_edge_count(mesh, &edges));
    TRY(orvel_mesh_get_triangle_count(mesh, &triangles));
    TRY(orvel_mesh_get_quadrangle_count(mesh, &quadrangles));
    if (edges == 0 && triangles == 0 && quadrangles == 0) {
        veldra_session_message(session, empty_mesh_message, nullptr, 0, nullptr, 0,
                               "Invalid input mesh : empty mesh (no edges or surface elements)\n");
        return status_error;
    }
    session->input_mesh = mesh;
    return status_ok;
}

int orvel_veldra_data_set_cad(orvel_veldra_session *session, orvel_cad *cad)
{
    return orvel_veldra_set_cad(session, cad);
}

int orvel_veldra_data_set_dcad(orvel_veldra_session *session, orvel_dcad *dcad)
{
    return orvel_veldra_set_dcad(session, dcad);
}

// ---- The mesh ----

int orvel_veldra_get_mesh(orvel_veldra_session *session, orvel_mesh **mesh)
{
    if (!mesh)
        return status_error;
    *mesh = nullptr;
    if (!session || !session->output_mesh)
        return status_error;
    *mesh = session->output_mesh;
    session->mesh_is_lent = true;
    return status_ok;
}

int orvel_veldra_data_get_mesh(orvel_veldra_session *session, orvel_mesh **mesh)
{
    return orvel_veldra_get_mesh(session, mesh);
}

int orvel_veldra_regain_mesh(orvel_veldra_session *session)
{
    if (!session || !session->mesh_is_lent)
        return status_error;
    session->mesh_is_lent = false;
    return status_ok;
}
