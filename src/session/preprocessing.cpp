// The stage between the caller's model and the mesher. It hands the input over to the preprocessing, takes the CAD that
// comes back for the rest of the compute call, and says so when that cannot be.
#include "session/session.h"

static constexpr int needs_repair_message = -2211;
static constexpr int unused_tag_sizes_message = 4200;

// ---- What the mesher can take as it is ----

static int refuse(kordo_process &process, int id, const char *text)
{
    kordo_message_emit_data(&process, needs_repair_message, &id, 1, nullptr, 0, text);
    return status_error;
}

static int check_edge(kordo_process &process, orvel_cad_edge *edge)
{
    int32_t id = 0, count = 0, first = 0, last = 0, first_uv = 0, last_uv = 0;
    const double *t, *uv, *xyz;
    TRY(orvel_cad_edge_get_id(edge, &id));
    TRY(orvel_cad_edge_get_support_vertices(edge, &count, &t, &uv, &xyz));
    if (count < 2)
        return refuse(process, id, "A CAD edge is given by a function: it must be given by its points\n");
    TRY(orvel_cad_edge_get_extremities(edge, &first, &last));
    TRY(orvel_cad_edge_get_uv_extremities(edge, &first_uv, &last_uv));
    if (first == 0 || last == 0 || first_uv == 0 || last_uv == 0)
        return refuse(process, id, "A CAD edge does not tell its extremities\n");
    return status_ok;
}

static int check_wire(kordo_process &process, orvel_cad_wire *wire)
{
    int32_t id = 0, first = 0, last = 0;
    TRY(orvel_cad_wire_get_id(wire, &id));
    TRY(orvel_cad_wire_get_extremities(wire, &first, &last));
    return first && last ? status_ok : refuse(process, id, "A CAD wire does not tell its extremities\n");
}

static int check_face(kordo_process &process, orvel_cad_face *face)
{
    int32_t id = 0, edges = 0;
    TRY(orvel_cad_face_get_id(face, &id));
    TRY(orvel_cad_face_get_edge_count(face, &edges));
    if (edges == 0)
        return refuse(process, id, "A CAD face has no edges\n");
    for (int32_t i = 1; i <= edges; i++) {
        orvel_cad_edge *edge = nullptr;
        TRY(orvel_cad_face_get_edge(face, i, &edge));
        TRY(check_edge(process, edge));
    }
    return status_ok;
}

// Answers the CAD to mesh: the input itself, when all its edges have points and ends.
static int preprocess(kordo_process &process, orvel_cad *&cad)
{
    if (process.input_mesh)
        return refuse(process, 0, "A mesh cannot be the input: a CAD is needed\n");
    if (process.hybrid_cad)
        return refuse(process, 0, "The CAD has entities that are given by meshes: they need a geometry\n");
    int32_t faces = 0, wires = 0;
    TRY(orvel_cad_get_face_count(process.cad, &faces));
    TRY(orvel_cad_get_wire_count(process.cad, &wires));
    for (int32_t i = 1; i <= faces; i++) {
        orvel_cad_face *face = nullptr;
        TRY(orvel_cad_get_face(process.cad, i, &face));
        TRY(check_face(process, face));
    }
    for (int32_t i = 1; i <= wires; i++) {
        orvel_cad_wire *wire = nullptr;
        TRY(orvel_cad_get_wire(process.cad, i, &wire));
        TRY(check_wire(process, wire));
    }
    cad = process.cad;
    return status_ok;
}

// ---- Hand-over ----

static int hand_over(veldra_session &session, kordo_process &process)
{
    session_share_callbacks(session, process.context, process);
    TRY(kordo_set_param(&process, "progress_max", "5"));
    if (session.options.geometric_size_mode == option_mode_none)
        TRY(kordo_set_param(&process, "use_legacy_curvature_approximation", "1"));

    kordo_process_drop_input(process);
    if (session.options.hyperpatch_processing) {
        process.input_mesh = session.input_mesh;
    } else if (session.used.cad) {
        process.cad = session.used.cad;
        process.dcad = session.used.dcad;
        process.hybrid_cad = session.used.discrete_definition;
    } else {
        process.input_mesh = session.input_mesh;
    }
    return process.cad || process.input_mesh ? status_ok : status_error;
}

static int print_counters(int status)
{
    const bool failed = status == status_error;
    return print_text(stdout,
                      "VALID.Kordo.status_ok.count = %d\nVALID.Kordo.status_warning.count = %d\n"
                      "VALID.Kordo.status_error.count = %d\n",
                      status == status_ok, status != status_ok && !failed, failed);
}

// ---- Sizes ----

// A map on the CAD comes before a function that was given for the same entities. Sizes on tags and on the vertices of a
// mesh act through their translation onto the CAD that is meshed.
static int take_sizemaps(veldra_session &session)
{
    for (int slot = sizemap_slot_face; slot <= sizemap_slot_boundary_layer; slot++) {
        int32_t type = 0;
        if (session.used.sizemaps[slot])
            TRY(veldra_take_sizemap(session.used.sizemaps[slot], type, session.used.sizes));
    }
    for (const int slot : {sizemap_slot_mesh_vertex, sizemap_slot_mesh_vertex_metric})
        if (session.used.sizemaps[slot]) {
            veldra_session_message_text(&session, "Sizes at mesh vertices need an input mesh\n");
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

// ---- The stage ----

int veldra_session_run_kordo(veldra_session *session)
{
    if (!session || !session->kordo)
        return status_error;
    TRY(hand_over(*session, *session->kordo));
    orvel_cad *cad = nullptr;
    const int status = preprocess(*session->kordo, cad);
    if (session->options.valid) {
        TRY(print_counters(status));
        session->force_warning = status == status_warning;
    }
    if (status != status_ok && status != status_warning)
        return status;
    int32_t faces = 0, wires = 0;
    TRY(orvel_cad_get_face_count(cad, &faces));
    TRY(orvel_cad_get_wire_count(cad, &wires));
    if (faces == 0 && wires == 0) {
        std::fputs("ERROR : no more faces or wires to mesh \n", stdout);
        return status_error;
    }
    session->used.cad = cad;
    return take_sizemaps(*session);
}
