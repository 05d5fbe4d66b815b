// The stage between the caller's model and the mesher. It has the preprocessing repair the model, and takes what comes
// of it for the rest of the compute call: a new CAD, given points on it, and the caller's sizes at the same places of
// it. A model that is meshed as it is must be complete instead, and is refused with the reason when it is not.
#include "kordo/core/driver.h"
#include "kordo/core/output_cad.h"
#include "kordo/core/size_transfer.h"
#include "session/session.h"
#include "sizing/cad_properties.h"

static constexpr int needs_repair_message = -2211;
static constexpr int unused_tag_sizes_message = 4200;

static int refuse(veldra_session &session, int id, const char *text)
{
    veldra_session_message(&session, needs_repair_message, &id, 1, nullptr, 0, text);
    return status_error;
}

// ---- What the mesher can take as it is ----

static int check_edge(veldra_session &session, orvel_cad_edge *edge)
{
    int32_t id = 0, count = 0, first = 0, last = 0, first_uv = 0, last_uv = 0;
    const double *t, *uv, *xyz;
    TRY(orvel_cad_edge_get_id(edge, &id));
    TRY(orvel_cad_edge_get_support_vertices(edge, &count, &t, &uv, &xyz));
    if (count < 2)
        return refuse(session, id, "A CAD edge is given by a function: it must be given by its points\n");
    TRY(orvel_cad_edge_get_extremities(edge, &first, &last));
    TRY(orvel_cad_edge_get_uv_extremities(edge, &first_uv, &last_uv));
    if (first == 0 || last == 0 || first_uv == 0 || last_uv == 0)
        return refuse(session, id, "A CAD edge does not tell its extremities\n");
    return status_ok;
}

static int check_wire(veldra_session &session, orvel_cad_wire *wire)
{
    int32_t id = 0, first = 0, last = 0;
    TRY(orvel_cad_wire_get_id(wire, &id));
    TRY(orvel_cad_wire_get_extremities(wire, &first, &last));
    return first && last ? status_ok : refuse(session, id, "A CAD wire does not tell its extremities\n");
}

static int check_face(veldra_session &session, orvel_cad_face *face)
{
    int32_t id = 0, edges = 0;
    TRY(orvel_cad_face_get_id(face, &id));
    TRY(orvel_cad_face_get_edge_count(face, &edges));
    if (edges == 0)
        return refuse(session, id, "A CAD face has no edges\n");
    for (int32_t i = 1; i <= edges; i++) {
        orvel_cad_edge *edge = nullptr;
        TRY(orvel_cad_face_get_edge(face, i, &edge));
        TRY(check_edge(session, edge));
    }
    return status_ok;
}

static int check_cad(veldra_session &session, orvel_cad *cad)
{
    int32_t faces = 0, wires = 0;
    TRY(orvel_cad_get_face_count(cad, &faces));
    TRY(orvel_cad_get_wire_count(cad, &wires));
    for (int32_t i = 1; i <= faces; i++) {
        orvel_cad_face *face = nullptr;
        TRY(orvel_cad_get_face(cad, i, &face));
        TRY(check_face(session, face));
    }
    for (int32_t i = 1; i <= wires; i++) {
        orvel_cad_wire *wire = nullptr;
        TRY(orvel_cad_get_wire(cad, i, &wire));
        TRY(check_wire(session, wire));
    }
    return status_ok;
}

static int check_kind(veldra_session &session)
{
    if (session.used.discrete_definition)
        return refuse(session, 0, "The CAD has entities that are given by meshes: they need a geometry\n");
    return status_ok;
}

// ---- Sizes on the caller's own CAD ----

// Sizes on tags and on the vertices of a mesh act through their translation onto the CAD that is meshed.
static int check_sizemaps(veldra_session &session)
{
    for (const int slot : {sizemap_slot_mesh_vertex, sizemap_slot_mesh_vertex_metric})
        if (session.used.sizemaps[slot]) {
            veldra_session_message_text(&session, session.input_mesh ? "Sizes at mesh vertices are not available yet\n"
                                                                     : "Sizes at mesh vertices need an input mesh\n");
            return status_error;
        }
    for (int slot = sizemap_slot_tag; slot < sizemap_slot_count; slot++) {
        if (!session.used.sizemaps[slot])
            continue;
        if (session.options.respect_tags) {
            veldra_session_message_text(&session, "Sizes on tags are not available: give them on faces and edges\n");
            return status_error;
        }
        veldra_session_message(&session, unused_tag_sizes_message, nullptr, 0, nullptr, 0,
                               "Warning : local sizes and tags will not be taken into account.\n");
    }
    return status_ok;
}

// A map on the CAD comes before a function that was given for the same entities.
static int take_sizemaps(veldra_session &session)
{
    for (int slot = sizemap_slot_face; slot <= sizemap_slot_boundary_layer; slot++) {
        int32_t type = 0;
        if (session.used.sizemaps[slot])
            TRY(veldra_take_sizemap(session.used.sizemaps[slot], type, session.used.sizes));
    }
    return status_ok;
}

// ---- Sizes on the new CAD ----

// The caller's sizes in one slot speak of his entities; their translation speaks of the new ones.
static int translate_sizemap(veldra_session &session, int slot)
{
    orvel_sizemap *&map = session.used.sizemaps[slot];
    if (!map)
        return status_ok;
    TRY(kordo_sizemap_transfer(*session.kordo->model, map, session.used.cad, session.built.maps[slot]));
    map = session.built.maps[slot];
    return map ? status_ok : status_no_memory;
}

// A function that came without a map becomes one, unless there is a map for the same entities.
template <class function> static int wrap_function(veldra_session &session, int slot, int type,
                                                   const size_function<function> &sizes, orvel_sizemap *&made)
{
    if (!sizes || session.used.sizemaps[slot])
        return status_ok;
    made = orvel_sizemap_new(session.kordo->cad, type, reinterpret_cast<orvel_any_fn>(sizes.call), sizes.data);
    session.used.sizemaps[slot] = made;
    return made ? status_ok : status_no_memory;
}

static int wrap_and_translate(veldra_session &session, orvel_sizemap *made[3])
{
    const size_functions &sizes = session.used.sizes;
    TRY(wrap_function(session, sizemap_slot_face, sizemap_face, sizes.face_size, made[0]));
    TRY(wrap_function(session, sizemap_slot_edge, sizemap_edge, sizes.edge_size, made[1]));
    TRY(wrap_function(session, sizemap_slot_point, sizemap_point, sizes.point_size, made[2]));
    for (int slot = sizemap_slot_face; slot <= sizemap_slot_boundary_layer; slot++)
        TRY(translate_sizemap(session, slot));
    return take_sizemaps(session);
}

static int translate_sizes(veldra_session &session)
{
    orvel_sizemap *made[3] = {}; // a translation keeps their function, not the map
    const int status = wrap_and_translate(session, made);
    for (orvel_sizemap *map : made)
        orvel_sizemap_delete(map);
    TRY(status);
    orvel_element_generation_map *&elements = session.used.element_generation;
    if (!elements)
        return status_ok;
    TRY(kordo_element_generation_map_transfer(*session.kordo->model, elements, session.used.cad,
                                              session.built.element_generation));
    elements = session.built.element_generation;
    return elements ? status_ok : status_no_memory;
}

// ---- The new CAD ----

static int hand_over(veldra_session &session, kordo_process &process)
{
    session_share_callbacks(session, process.context, process);
    TRY(kordo_set_param(&process, "progress_max", "5"));
    if (session.options.geometric_size_mode == size_mode_none)
        TRY(kordo_set_param(&process, "use_legacy_curvature_approximation", "1"));
    kordo_process_drop_input(process);
    process.cad = session.used.cad;
    process.dcad = session.used.dcad;
    process.input_mesh = process.cad ? nullptr : session.input_mesh;
    return status_ok;
}

static int print_counters(int status)
{
    const bool failed = status == status_error;
    return print_text(stdout,
                      "VALID.Kordo.status_ok.count = %d\nVALID.Kordo.status_warning.count = %d\n"
                      "VALID.Kordo.status_error.count = %d\n",
                      status == status_ok, status != status_ok && !failed, failed);
}

// Points given on the caller's edges, or required edges of his mesh, come along on a discrete CAD.
static int build_cad(veldra_session &session, kordo_process &process)
{
    built_inputs &built = session.built;
    if (process.dcad) {
        TRY(kordo_build_output_cad(*process.model, nullptr, &built.dcad));
        TRY(orvel_dcad_get_cad(built.dcad, &built.cad));
    } else {
        TRY(kordo_build_output_cad(*process.model, &built.cad, nullptr));
    }
    int32_t safe = 0, faces = 0, wires = 0;
    TRY(orvel_cad_get_thread_safety(process.cad, &safe));
    if (safe)
        TRY(orvel_cad_set_thread_safety(built.cad, 1));
    TRY(orvel_cad_get_face_count(built.cad, &faces));
    TRY(orvel_cad_get_wire_count(built.cad, &wires));
    if (faces == 0 && wires == 0) {
        std::fputs("ERROR : no more faces or wires to mesh \n", stdout);
        return status_error;
    }
    session.used.cad = built.cad;
    session.used.dcad = built.dcad;
    return status_ok;
}

// ---- The stage ----

// The model is repaired, or else must need no repair. A mesh becomes a CAD first.
static int prepare(veldra_session &session, kordo_process &process)
{
    TRY(check_kind(session));
    TRY(hand_over(session, process));
    return process.options.process_topology || process.input_mesh ? kordo_process_cad(process)
                                                                  : check_cad(session, session.used.cad);
}

// The CAD made from a mesh, as it is. It goes over to the session, since the preprocessing may be gone before the run
// ends.
static void take_cad_of_mesh(veldra_session &session, kordo_process &process)
{
    session.used.cad = session.built.cad = process.cad;
    session.used.dcad = session.built.dcad = process.dcad;
    process.owns_cad = 0;
}

static int preprocess(veldra_session &session)
{
    kordo_process &process = *session.kordo;
    const int status = prepare(session, process);
    if (session.options.valid) {
        TRY(print_counters(status));
        session.force_warning = status == status_warning;
    }
    if (status != status_ok && status != status_warning)
        return status;
    session.second_order_input = process.input_mesh_quadratic;
    TRY(check_sizemaps(session));
    if (!process.options.process_topology) {
        if (process.input_mesh)
            take_cad_of_mesh(session, process);
        return take_sizemaps(session);
    }
    TRY(build_cad(session, process));
    TRY(translate_sizes(session));
    session.built.fallback_mesh = std::exchange(process.model->fallback_mesh, nullptr);
    return status_ok;
}

int veldra_session_run_kordo(veldra_session *session)
{
    if (!session || !session->kordo)
        return status_error;
    const int status = preprocess(*session);
    if (session->options.use_deprecated_memory_management)
        kordo_process_drop_input(*session->kordo);           // with the model; the options are for the next run
    return status == status_warning ? status_error : status; // a function of the caller's may answer 1 for its failure
}

int veldra_session_take_cad(veldra_session *session)
{
    if (!session->used.cad)
        return refuse(*session, 0, "A mesh cannot be the input without the preprocessing: a CAD is needed\n");
    TRY(check_kind(*session));
    TRY(check_cad(*session, session->used.cad));
    TRY(check_sizemaps(*session));
    return take_sizemaps(*session);
}
