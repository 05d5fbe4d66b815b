// The stage between the caller's model and the mesher. It has the preprocessing repair the model, and takes what comes
// of it for the rest of the compute call: a new CAD, given points on it, and the caller's sizes at the same places of
// it. A model that is meshed as it is must be complete instead, and is refused with the reason when it is not.
#include "foundation/text.h"
#include "kordo/core/driver.h"
#include "kordo/core/output_cad.h"
#include "kordo/core/size_transfer.h"
#include "mesh2cad/cad/face_locator.h"
#include "mesh2cad/cad/sizemaps.h"
#include "mesh2cad/hybrid/hybrid.h"
#include "session/session.h"
#include "sizing/cad_entities.h"
#include "sizing/cad_properties.h"

static constexpr int needs_repair_message = -2211;
static constexpr int unused_tag_sizes_message = 4200;

static int refuse(veldra_session &session, const char *text)
{
    veldra_session_message(&session, needs_repair_message, nullptr, 0, nullptr, 0, text);
    return status_error;
}

// The text names the entity by its id.
static int refuse(veldra_session &session, int id, const char *format)
{
    char text[257];
    format_text(text, format, id);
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
        return refuse(session, id, "The CAD edge with id %ld is given by a function: it must be given by its points\n");
    TRY(orvel_cad_edge_get_extremities(edge, &first, &last));
    TRY(orvel_cad_edge_get_uv_extremities(edge, &first_uv, &last_uv));
    if (first == 0 || last == 0)
        return refuse(session, id, "The CAD edge with id %ld does not tell its extremities\n");
    if (first_uv == 0 || last_uv == 0)
        return refuse(session, id, "The CAD edge with id %ld does not tell its uv extremities\n");
    return status_ok;
}

static int check_wire(veldra_session &session, orvel_cad_wire *wire)
{
    int32_t id = 0, count = 0, first = 0, last = 0;
    TRY(orvel_cad_wire_get_id(wire, &id));
    if (orvel_cad_wire_get_support_vertices(wire, &count, nullptr, nullptr) != status_ok)
        return refuse(session, id, "The function of the CAD wire with id %ld fails\n");
    TRY(orvel_cad_wire_get_extremities(wire, &first, &last));
    return first && last ? status_ok : refuse(session, id, "The CAD wire with id %ld does not tell its extremities\n");
}

static int check_polygonal_faces(veldra_session &session, orvel_cad *cad)
{
    int32_t count = 0;
    TRY(orvel_cad_get_polygonal_face_count(cad, &count));
    for (int32_t i = 1; i <= count; i++) {
        orvel_cad_polygonal_face *face = nullptr;
        int32_t id = 0, sides = 0, points[4] = {0};
        TRY(orvel_cad_get_polygonal_face(cad, i, &face));
        TRY(orvel_cad_polygonal_face_get_id(face, &id));
        TRY(orvel_cad_polygonal_face_get_side_count(face, &sides));
        TRY(orvel_cad_polygonal_face_get_points_ids(face, points));
        for (int k = 0; k < sides; k++)
            if (points[k] == 0 || std::count(points, points + sides, points[k]) > 1)
                return refuse(session, id, "The polygonal face with id %ld needs an id for each of its corners\n");
    }
    return status_ok;
}

static int check_face(veldra_session &session, orvel_cad_face *face)
{
    int32_t id = 0, edges = 0;
    TRY(orvel_cad_face_get_id(face, &id));
    TRY(orvel_cad_face_get_edge_count(face, &edges));
    if (edges == 0)
        return refuse(session, id, "The CAD face with id %ld has no edges\n");
    return cad_visit_edges(face, [&](orvel_cad_edge *edge) { return check_edge(session, edge); });
}

// Groups of faces or edges that are images of each other are taken apart by the preprocessing alone.
static int check_periodicities(veldra_session &session, orvel_cad *cad)
{
    int32_t faces = 0, edges = 0;
    TRY(orvel_cad_get_face_multiple_periodicity_count(cad, &faces));
    TRY(orvel_cad_get_edge_multiple_periodicity_count(cad, &edges));
    if (faces + edges > 0)
        veldra_session_message_text(&session, "Warning : the periodicities between groups of faces or edges count only "
                                              "with the options use_kordo and process_topology on\n");
    return status_ok;
}

static int check_cad(veldra_session &session, orvel_cad *cad)
{
    TRY(check_periodicities(session, cad));
    TRY(cad_visit_faces(cad, [&](orvel_cad_face *face) { return check_face(session, face); }));
    TRY(check_polygonal_faces(session, cad));
    return cad_visit_wires(cad, [&](orvel_cad_wire *wire) { return check_wire(session, wire); });
}

static int check_kind(veldra_session &session)
{
    if (session.used.discrete_definition)
        return refuse(session, "The CAD has entities that are given by meshes: they need a geometry\n");
    return status_ok;
}

// ---- Sizes on the caller's own CAD ----

// Sizes on tags and on the vertices of a mesh act as sizes of the faces and edges that have them.
static int place_sizemaps(veldra_session &session, const mesh2cad_context *conversion, orvel_cad *cad)
{
    struct placement {
        int from, to; // slots
    };
    static constexpr placement placements[] = {
        {sizemap_slot_mesh_vertex, sizemap_slot_face}, {sizemap_slot_mesh_vertex_metric, sizemap_slot_face_metric},
        {sizemap_slot_tag, sizemap_slot_face_tag},     {sizemap_slot_tag_geometric, sizemap_slot_face_geometric},
        {sizemap_slot_edge_tag, sizemap_slot_edge},    {sizemap_slot_edge_tag_geometric, sizemap_slot_edge_geometric},
    };
    for (const auto &[from, to] : placements) {
        orvel_sizemap *given = session.used.sizemaps[from];
        if (!given)
            continue;
        if (from >= sizemap_slot_tag && !session.settled.respect_tags) {
            veldra_session_message(&session, unused_tag_sizes_message, nullptr, 0, nullptr, 0,
                                   "Warning : local sizes and tags will not be taken into account.\n");
            continue;
        }
        if (from < sizemap_slot_tag && !conversion) {
            veldra_session_message_text(&session, "Sizes at mesh vertices need an input mesh\n");
            return status_error;
        }
        TRY(mesh2cad_translate_sizemap(conversion, given, cad, session.built.maps[from]));
        session.used.sizemaps[to] = session.built.maps[from];
    }
    return status_ok;
}

// A map on the CAD comes before a function that was given for the same entities.
static int take_sizemaps(veldra_session &session)
{
    size_functions &sizes = session.used.sizes;
    for (int slot = sizemap_slot_face; slot <= sizemap_slot_boundary_layer; slot++) {
        const auto of_faces = sizes.face_size;
        int32_t type = 0;
        if (session.used.sizemaps[slot])
            TRY(veldra_take_sizemap(session.used.sizemaps[slot], type, sizes));
        if (slot == sizemap_slot_face_tag && session.used.sizemaps[slot])
            sizes.tag_size = std::exchange(sizes.face_size, of_faces); // of the same type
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

static int wrap_functions(veldra_session &session, orvel_sizemap *made[3])
{
    const size_functions &sizes = session.used.sizes;
    TRY(wrap_function(session, sizemap_slot_face, sizemap_face, sizes.face_size, made[0]));
    TRY(wrap_function(session, sizemap_slot_edge, sizemap_edge, sizes.edge_size, made[1]));
    return wrap_function(session, sizemap_slot_point, sizemap_point, sizes.point_size, made[2]);
}

// Translates every map of the caller's, and his functions like maps.
template <class function> static int translate_maps(veldra_session &session, function &&translate)
{
    orvel_sizemap *made[3] = {}; // a translation keeps their function, not the map
    int status = wrap_functions(session, made);
    for (int slot = sizemap_slot_face; slot <= sizemap_slot_boundary_layer && status == status_ok; slot++)
        status = translate(session, slot);
    for (orvel_sizemap *map : made)
        orvel_sizemap_delete(map);
    return status;
}

static int translate_sizes(veldra_session &session)
{
    TRY(translate_maps(session, translate_sizemap));
    TRY(take_sizemaps(session));
    orvel_element_generation_map *&elements = session.used.element_generation;
    if (!elements)
        return status_ok;
    TRY(kordo_element_generation_map_transfer(*session.kordo->model, elements, session.used.cad,
                                              session.built.element_generation));
    elements = session.built.element_generation;
    return elements ? status_ok : status_no_memory;
}

// ---- Sizes on a CAD with meshes ----

static int rename_sizemap(veldra_session &session, int slot)
{
    orvel_sizemap *&map = session.used.sizemaps[slot], *&renamed = session.built.renamed_maps[slot];
    if (!map)
        return status_ok;
    TRY(tessellation_translate_sizemap(*session.kordo->translation, map, session.kordo->cad, renamed));
    map = renamed;
    return status_ok;
}

// They speak of the caller's ids, and from now on of those of the CAD made from his.
static int rename_sizes(veldra_session &session)
{
    if (!session.kordo->translation)
        return status_ok;
    TRY(translate_maps(session, rename_sizemap));
    orvel_element_generation_map *&elements = session.used.element_generation;
    if (!elements)
        return status_ok;
    TRY(tessellation_translate_element_generation_map(*session.kordo->translation, elements, session.kordo->cad,
                                                      session.built.renamed_generation));
    elements = session.built.renamed_generation;
    return status_ok;
}

// ---- The new CAD ----

static bool has_size(const veldra_session &session, int point)
{
    const size_functions &sizes = session.used.sizes;
    double physical = 0, geometric = 0, ignored = 0;
    if (session.settled.physical_size_mode == size_mode_local && sizes.point_size &&
        sizes.point_size.call(point, &physical, sizes.point_size.data) != status_ok)
        physical = 0;
    if (session.settled.geometric_size_mode == size_mode_local && sizes.point_geometric &&
        sizes.point_geometric.call(point, &ignored, &geometric, sizes.point_geometric.data) != status_ok)
        geometric = 0;
    const auto is_size = [](double size) { return size > 0 && std::isfinite(size); };
    return is_size(physical) || is_size(geometric);
}

static bool has_count(const veldra_session &session, int edge)
{
    const auto &[call, data] = session.used.sizes.edge_count;
    int32_t count = 0;
    return (session.settled.physical_size_mode == size_mode_local ||
            session.settled.geometric_size_mode == size_mode_local) &&
           call && call(edge, &count, data) == status_ok && count > 0;
}

// What the caller gives a size of its own, or a number of points, is still there when smooth edges are joined.
static int hold_sized_entities(const veldra_session &session, kordo_process &process)
{
    int32_t faces = 0;
    if (!process.cad)
        return status_ok;
    TRY(orvel_cad_get_face_count(process.cad, &faces));
    const int buckets = 4 * faces + 11;
    TRY(hash_resize(process.sized_points, buckets, 0));
    TRY(hash_resize(process.counted_edges, buckets, 0));
    return cad_visit_faces(process.cad, [&](orvel_cad_face *face) {
        return cad_visit_edges(face, [&](orvel_cad_edge *edge) {
            int32_t id = 0, points[2] = {0, 0};
            TRY(orvel_cad_edge_get_id(edge, &id));
            TRY(orvel_cad_edge_get_extremities(edge, &points[0], &points[1]));
            if (id != 0 && has_count(session, id))
                TRY(hash_stored(hash_insert(process.counted_edges, id)));
            for (const int32_t point : points)
                if (point != 0 && has_size(session, point))
                    TRY(hash_stored(hash_insert(process.sized_points, point)));
            return status_ok;
        });
    });
}

static int hand_over(veldra_session &session, kordo_process &process)
{
    process.set_listener(veldra_session_listener(session));
    process.options.max_number_of_threads = session.settled.max_number_of_threads;
    TRY(kordo_set_param(&process, "progress_max", "5"));
    kordo_process_drop_input(process);
    process.cad = session.used.cad;
    process.dcad = session.used.dcad;
    process.hybrid_cad = session.used.discrete_definition;
    process.input_mesh = process.cad ? nullptr : session.input_mesh;
    process.parent = session.hyperpatch ? &session.hyperpatch->origins : nullptr;
    return hold_sized_entities(session, process);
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
        veldra_session_message_text(&session, "ERROR : no more faces or wires to mesh \n");
        return status_error;
    }
    session.used.cad = built.cad;
    session.used.dcad = built.dcad;
    return status_ok;
}

// ---- The stage ----

// The model is repaired, or else must need no repair. Meshes become a CAD first.
static int prepare(veldra_session &session, kordo_process &process)
{
    TRY(hand_over(session, process));
    if (!process.options.process_topology && !process.input_mesh && !process.hybrid_cad)
        return check_cad(session, session.used.cad);
    int &legacy = process.options.use_legacy_curvature_approximation;
    const int wanted = legacy;
    if (session.settled.geometric_size_mode == size_mode_none) // no size follows the curvature in this run
        legacy = 1;
    const int status = kordo_process_cad(process);
    legacy = wanted;
    return status;
}

// The CAD made from meshes, as it is. It goes over to the session, since the preprocessing may be gone before the run
// ends.
static void take_cad_of_meshes(veldra_session &session, kordo_process &process)
{
    session.used.cad = session.built.cad = process.cad;
    session.used.dcad = session.built.dcad = process.dcad;
    process.owns_cad = 0;
}

// What leads from the new CAD back to the caller's mesh or CAD.
static void take_translators(veldra_session &session, kordo_process &process)
{
    session.face_locator = mesh2cad_face_locator_eval;
    session.face_locator_release = mesh2cad_face_locator_delete;
    session.face_locator_data = std::exchange(process.input_tags, nullptr);
    session.translate_face = hybrid_cad_face_translate;
    session.translate_edge = hybrid_cad_edge_translate;
    session.translate_wire = hybrid_cad_wire_translate;
    session.translators_release = hybrid_cad_translation_delete;
    session.translators_data = std::exchange(process.translation, nullptr);
}

static int preprocess(veldra_session &session)
{
    kordo_process &process = *session.kordo;
    const int status = prepare(session, process);
    if (session.settled.valid)
        TRY(print_counters(status));
    session.force_warning = status == status_warning; // the mesh lacks a face or a periodicity
    if (status != status_ok && status != status_warning)
        return status;
    session.second_order_input = process.input_mesh_quadratic;
    TRY(rename_sizes(session));
    take_translators(session, process);
    TRY(place_sizemaps(session, process.input_mesh ? process.conversion : nullptr, process.cad));
    if (!process.options.process_topology) {
        if (process.hybrid_cad) // the rest of it is the caller's
            TRY(check_cad(session, process.cad));
        if (process.owns_cad)
            take_cad_of_meshes(session, process);
        return take_sizemaps(session);
    }
    TRY(build_cad(session, process));
    if (process.model->lost_count > 0) // a fixed element goes at the last moment
        session.force_warning = 1;
    TRY(translate_sizes(session));
    session.built.fallback_mesh = std::exchange(process.model->fallback_mesh, nullptr);
    owned<kordo_model>(std::exchange(process.model, nullptr)).reset(); // the mesher shall have its memory
    return status_ok;
}

int veldra_session_run_kordo(veldra_session *session)
{
    if (!session || !session->kordo)
        return status_error;
    const int status = preprocess(*session);
    if (session->settled.use_deprecated_memory_management)
        kordo_process_drop_input(*session->kordo);           // with the model; the options are for the next run
    return status == status_warning ? status_error : status; // a function of the caller's may answer 1 for its failure
}

int veldra_session_take_cad(veldra_session *session)
{
    if (!session->used.cad)
        return refuse(*session, "A mesh cannot be the input without the preprocessing: a CAD is needed\n");
    TRY(check_kind(*session));
    TRY(check_cad(*session, session->used.cad));
    TRY(place_sizemaps(*session, nullptr, session->used.cad));
    return take_sizemaps(*session);
}
