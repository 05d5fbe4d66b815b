// The session: what a user program talks to. It holds the inputs, every option, the callbacks, the current run and the
// results, and owns whatever a compute call leaves behind.
#pragma once

#include "kordo/core/kordo_process.h"
#include "orvel_veldra.h"
#include "patchindep/hyperpatch.h"
#include "run/smesh.h"
#include "sizing/process.h"

#include <atomic>

// ---- Inputs ----

// The size maps of a session, one slot a kind.
constexpr int sizemap_slot_count = 17;

constexpr int sizemap_slot_face = 0;
constexpr int sizemap_slot_face_tag = 1; // translated from sizes on face tags
constexpr int sizemap_slot_face_metric = 2;
constexpr int sizemap_slot_edge = 3;
constexpr int sizemap_slot_point = 4;
constexpr int sizemap_slot_face_geometric = 5;
constexpr int sizemap_slot_edge_geometric = 6;
constexpr int sizemap_slot_point_geometric = 7;
constexpr int sizemap_slot_edge_count = 8;
constexpr int sizemap_slot_edge_aniso = 9;
constexpr int sizemap_slot_boundary_layer = 10;
constexpr int sizemap_slot_mesh_vertex = 11;
constexpr int sizemap_slot_mesh_vertex_metric = 12;
constexpr int sizemap_slot_tag = 13;
constexpr int sizemap_slot_tag_geometric = 14;
constexpr int sizemap_slot_edge_tag = 15;
constexpr int sizemap_slot_edge_tag_geometric = 16;

// The model and the sizes wanted on it; all borrowed.
struct session_inputs {
    orvel_cad *cad = nullptr;
    orvel_dcad *dcad = nullptr;
    int discrete_definition = 0; // the CAD has one
    size_functions sizes;
    orvel_sizemap *sizemaps[sizemap_slot_count] = {};
    orvel_element_generation_map *element_generation = nullptr;
};

// What the preprocessing stage built and the session took over: the session frees it, and nothing else of its inputs.
struct built_inputs {
    orvel_cad *cad = nullptr;
    orvel_dcad *dcad = nullptr;
    orvel_sizemap *maps[sizemap_slot_count] = {};
    orvel_element_generation_map *element_generation = nullptr;
    // The caller's, as they speak of a CAD without meshes; what stands above was made of them.
    orvel_sizemap *renamed_maps[sizemap_slot_count] = {};
    orvel_element_generation_map *renamed_generation = nullptr;
    orvel_mesh *fallback_mesh = nullptr; // tessellations of faces that the preprocessing gave up
};

// ---- From the preprocessing ----

// The tag of the input mesh's triangle under a place on a face that was made from that mesh.
using face_locator_fn = int (*)(int face_id, const double uv[2], int *tag, void *data);

// From an entity of a rebuilt CAD and a place on it to the caller's entity: rewrites the uid, and names the points of
// the caller's discretisation (or the triangle of its tessellation) around the place.
using face_translator_fn = int (*)(orvel_cad_face *face, const double uv[2], uint32_t *uid, int *first, int *second,
                                   void *data);
using edge_translator_fn = int (*)(orvel_cad_edge *edge, double t, uint32_t *uid, int *first, int *second, void *data);
using wire_translator_fn = int (*)(orvel_cad_wire *wire, double t, uint32_t *uid, int *first, int *second, void *data);
using release_fn = void (*)(void *data);

// ---- The session ----

struct veldra_session : listener {
    orvel_context *context = nullptr;

    session_inputs given;             // by the caller; every compute call starts from them
    session_inputs used;              // by the run: the same, or what the preprocessing made of them
    orvel_mesh *input_mesh = nullptr; // the caller's
    int second_order_input = 0;
    built_inputs built;

    // In a session that meshes a group of faces as one patch: whose result it improves, and the record of the patch.
    veldra_session *parent = nullptr;
    hyperpatch_record *hyperpatch = nullptr;

    veldra_options options; // as the caller set them
    veldra_options settled; // those of the last compute call, made to fit one another

    std::atomic<bool> stopped = false;     // by the caller, until the next call begins
    bool is_running = false;               // a compute or update call, of which callbacks may call back
    std::atomic<bool> has_refused = false; // such a call back, which is told once a run
    int banner = 0;
    std::FILE *debug_file = nullptr;

    // The run and its results, owned.
    veldra_process *run = nullptr;
    owned<smesh> surface;              // the result, read by the location and size queries
    owned<hyperpatch_context> patches; // on whose CADs a part of it lies, when groups of faces were meshed as one
    orvel_mesh *output_mesh = nullptr;
    bool mesh_is_lent = false;
    buffer<orvel_sizemap *> result_sizemaps; // all that were handed out
    double run_seconds = 0;                  // of the last run, to the end of its pass loop
    int force_warning = 0;                   // the compute and update calls answer 1
    buffer<int> torn_edges;                  // as the caller knows them: they lie apart on their faces
    int sizemap_updated = 0;                 // since the last update of the mesh
    int32_t updated_vertices = 0;            // of the mesh that maps for the next update speak of

    // The CAD preprocessing, on a context of its own without a banner.
    orvel_context *sub_context = nullptr;
    kordo_process *kordo = nullptr;

    // Taken over from it, released with their functions.
    face_locator_fn face_locator = nullptr;
    release_fn face_locator_release = nullptr;
    void *face_locator_data = nullptr;
    face_translator_fn translate_face = nullptr;
    edge_translator_fn translate_edge = nullptr;
    wire_translator_fn translate_wire = nullptr;
    release_fn translators_release = nullptr;
    void *translators_data = nullptr;
};

// ---- Life (session.cpp) ----

// Frees the result mesh with what the queries read.
void veldra_session_drop_mesh(veldra_session *session);

// Frees everything that a compute call leaves in the session: the mesh, the run, what the preprocessing built.
void veldra_session_drop_run(veldra_session *session);

// Frees a run with everything it owns; null is accepted.
void veldra_process_delete(veldra_process *run);
void veldra_process_drop_lines(veldra_process &run); // the line meshes alone

// Whether a compute or update call is under way, which a message tells once: what a callback asks for must wait.
[[nodiscard]] bool veldra_session_is_busy(veldra_session &session);

// Asks the caller whether to stop, until he says so. The user data is the session. Any thread may ask.
int veldra_session_ask_to_stop(int32_t *stop, void *session);

// The caller's functions as they are now, for all that works for the session.
listener veldra_session_listener(veldra_session &session);

// ---- Messages (messages.cpp) ----

// Opens the debug file in the debug directory, over an existing one. -1 when that cannot be done.
[[nodiscard]] int veldra_session_open_debug_file(veldra_session *session);

// Sends a text with data under message_number(code).
int veldra_session_message(veldra_session *session, int code, const int *integers, int integer_count,
                           const double *reals, int real_count, const char *text);

// Sends a text with number 0.
int veldra_session_message_text(veldra_session *session, const char *text);

// ---- Options (options.cpp) ----

std::span<const option<veldra_options>> veldra_option_table();

// Sends every option as a text; at the start of a compute call in debug mode.
[[nodiscard]] int veldra_session_dump_options(veldra_session *session);

// ---- Sizes (sizemaps.cpp) ----

// Answers the type of a map and puts its function among the others; sizes on tags and on mesh vertices have none there.
[[nodiscard]] int veldra_take_sizemap(orvel_sizemap *map, int32_t &type, size_functions &sizes);

// ---- Run (run_setup.cpp, compute.cpp) ----

// Fills the session's run from its options.
[[nodiscard]] int veldra_process_init(veldra_session *session);

// Refuses an option that is no angle from 0 up to the one given.
[[nodiscard]] int veldra_session_check_angle(veldra_session &session, const char *option, double degrees, int most,
                                             const char *refusal);

// Runs the set-up, the passes and the result pipeline.
[[nodiscard]] int veldra_session_run(veldra_session *session);

// Tells of mistakes in the caller's CAD (cad_check.cpp).
[[nodiscard]] int veldra_session_check_cad(veldra_session &session);

// Puts the preprocessed CAD, discrete CAD and maps in the place of the caller's.
[[nodiscard]] int veldra_session_run_kordo(veldra_session *session);

// Takes the caller's as they are, or refuses them when they need the preprocessing.
[[nodiscard]] int veldra_session_take_cad(veldra_session *session);

// ---- Result (result_pipeline.cpp, result_options.cpp) ----

// Gives a new result mesh the options and callbacks of the session.
[[nodiscard]] int veldra_session_configure_result(veldra_session &session, smesh &mesh);

// Makes the result surface mesh of a finished run and exports it into the output mesh. The run's model is used up by
// that, except for updates.
[[nodiscard]] int smesh_generate_output(veldra_session *session);

// The last steps of a result mesh: it is improved, then it is exported and takes the place of the last one.
[[nodiscard]] int veldra_session_post_process(const veldra_session &session, smesh &mesh);
[[nodiscard]] int veldra_session_hand_out(veldra_session &session, owned<smesh> &mesh);

// Meshes groups of faces anew as one patch each, and sews them into the result (hyperpatches.cpp).
[[nodiscard]] int hyperpatch_process(veldra_session *session);

// Appends to the output mesh what the CAD offers for faces that could not be meshed (tessellation.cpp).
[[nodiscard]] int veldra_session_add_missing_patch_tessellations(veldra_session *session);
