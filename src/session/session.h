// The session: what a user program talks to. It holds the inputs, every option, the callbacks, the current run and the
// results, and owns whatever a compute call leaves behind.
#pragma once

#include "foundation/option.h"
#include "kordo/core/kordo_process.h"
#include "orvel_veldra.h"
#include "run/smesh.h"
#include "sizing/process.h"

// ---- Options ----

// What a run takes for a length that was never set, relative to the model, and how the option then reads.
struct standard_length {
    double relative;
    const char *text;
};
constexpr standard_length standard_physical_size = {0.01, "1e-2r"};
constexpr standard_length standard_max_size = {0.2, "0.2r"};
constexpr standard_length standard_min_size = {1e-3, "1e-3r"};
constexpr standard_length standard_min_aniso_size = {1e-5, "1e-5r"};
constexpr standard_length standard_chordal_error = {1, "1r"};

constexpr double radians = 3.14159265359 / 180; // of a degree, in which options give angles

// Every option with its default. A field is named after its key; the table in options.cpp ties the two.
struct veldra_options {
    // Output and diagnostics.
    int verbose = 0;
    int valid = 0;
    int debug = 0;
    text_buffer debug_directory; // empty stands for "."
    int max_number_of_threads = 4;
    int tight_uv_mode = 0;

    // Elements.
    char element_code[element_code_size] = "p1";
    int element_generation_local = 0; // the element-generation map decides face by face
    int element_order = 1;
    int generate_rectangle_triangles = 0;
    int optimise_meshflow = 0;
    double destructuring_coefficient = 0;

    // Sizes.
    int physical_size_mode = size_mode_none;
    int geometric_size_mode = size_mode_none;
    length_option global_physical_size;
    length_option max_size;
    length_option min_size;
    int force_max_size = 0;
    length_option chordal_error;
    int force_chordal_error = 0;
    double geometric_approximation_angle_on_surface = 8; // degrees
    double geometric_approximation_angle_on_curve = 8;
    double max_geometric_approximation = 0;
    int force_max_geometric_approximation = 0;
    int metric = 0; // 0 isotropic, 1 anisotropic
    double anisotropic_ratio = 0;
    double gradation = 0;
    double volume_gradation = -1;
    int volume_gradation_algorithm = 1; // 1 "delaunay", 2 "octree"
    int gradation_iterations = 2;
    int surface_gradation_prioritize_small_edges = 0;
    int size_computation = 0;
    double size_computation_ratio = 1;
    double size_on_ridges = 0;
    double refined_ridges_angle = 45; // degrees
    int ridges_refinement_ralm_scope = 0;

    // Proximity.
    int use_volume_proximity = 0;
    int volume_proximity_layers = 1;
    double volume_proximity_ratio = 1;
    double volume_proximity_max_cost = 1500;
    int volume_proximity_algorithm = 2; // 1 "tetra", 2 "octree"
    int use_surface_proximity = 0;
    int surface_proximity_layers = 1;
    double surface_proximity_ratio = 1;

    // Fidelity to the CAD, tags, small features.
    int respect_tags = 1;
    int clear_tags = 0;
    int respect_required_entities = 1;
    int clear_required_entities = 0;
    int respect_geometry = 1;
    int propagate_tag_on_collapse = 1;
    int create_tag_on_collision = 1;
    length_option periodic_tolerance;
    int force_bad_surface_element_removal = 0;
    double bad_surface_element_aspect_ratio = 1000;
    int remove_tiny_edges = 0;
    length_option tiny_edge_length = {0, 1e-8};
    int optimise_tiny_edges = 0;
    length_option tiny_edge_optimisation_length = {0, 1e-6};
    int tiny_edge_respect_geometry = 0;
    int tiny_edge_avoid_surface_intersections = 1;
    int quarn_kernel = 0; // from the key "cad_kernel"
    int use_tessellation_on_missing_patch = 0;

    // Optimisation and quadrangles.
    int optimisation = 1;
    int optimisation_level = 1; // 0 "low", 1 "standard"
    int split_overconstrained_surface_elements = 0;
    int split_overconstrained_surface_edges = 0;
    double overconstrained_surface_element_threshold_angle = 30; // degrees, so the next ones
    double quadrilateral_equiangle_skew = 60;
    int avoid_triangles_near_boundary = 0;
    double quadrilateral_near_boundary_equiangle_skew = 85;
    double quadrilateral_planarity_threshold_value = 72;
    int structured_boundary_layers = 0;
    int optimize_thin_strips = 1;
    int increase_thin_strips_optimization = 0;
    int preserve_manifoldness = 0;

    // Quadratic elements.
    int rectify_jacobian = 1;
    int jacobian_rectification_respect_geometry = 1;
    int jacobian_rectification_split_quadrangle = 1;
    int use_absolute_jacobian = 0;
    int use_scaled_jacobian = 1;
    double absolute_jacobian_threshold_value = 0;
    double scaled_jacobian_threshold_value = 0.001;
    int use_new_quadratic_nodes_computation = 0;

    // Intersections, resilience, patches, the kind of run.
    int correct_surface_intersections = 1;
    double surface_intersections_processing_max_cost = 15;
    int resilient_mode = 0;
    int allow_patch_independent = 0;
    int hyperpatch_processing = 0;
    int updatable_meshing_mode = 0;
    int use_deprecated_memory_management = 0;
    int use_kordo = 1;

    const char *debug_path() const { return debug_directory.length() ? debug_directory.c_str() : "."; }
};

std::span<const option<veldra_options>> veldra_option_table();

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

// What the updatable mode waits for.
constexpr int update_none = 0;     // it is off
constexpr int update_possible = 1; // new sizes, or the update that takes them
constexpr int update_done = 2;     // new sizes, which replace those of the last update

struct veldra_session {
    orvel_context *context = nullptr;

    session_inputs given;             // by the caller; every compute call starts from them
    session_inputs used;              // by the run: the same, or what the preprocessing made of them
    orvel_mesh *input_mesh = nullptr; // the caller's
    int second_order_input = 0;
    built_inputs built;

    veldra_options options;

    orvel_message_fn message = nullptr;
    void *message_data = nullptr;
    orvel_interrupt_fn interrupt = nullptr;
    void *interrupt_data = nullptr;
    run_thread_fn start_thread = nullptr;
    void *start_thread_data = nullptr;
    run_thread_fn stop_thread = nullptr;
    void *stop_thread_data = nullptr;
    int banner = 0;
    std::FILE *debug_file = nullptr;

    // The run and its results, owned.
    veldra_process *run = nullptr;
    owned<smesh> surface; // the result, read by the location and size queries
    orvel_mesh *output_mesh = nullptr;
    int output_vertex_count = 0;
    int output_triangle_count = 0;
    bool mesh_is_lent = false;
    buffer<orvel_sizemap *> result_sizemaps; // all that were handed out
    double run_seconds = 0;                  // of the last run, to the end of its pass loop
    int force_warning = 0;                   // the compute and update calls answer 1
    int update_state = update_none;
    int sizemap_updated = 0; // since the last update of the mesh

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

// Gives a record the callbacks of the session, or where it has none those of a context.
template <class record> void session_share_callbacks(const veldra_session &session, orvel_context *context, record &to)
{
    to.message = session.message;
    to.message_data = session.message_data;
    if (!to.message)
        orvel_context_get_message_callback(context, &to.message, &to.message_data);
    to.interrupt = session.interrupt;
    to.interrupt_data = session.interrupt_data;
    if (!to.interrupt)
        orvel_context_get_interrupt_callback(context, &to.interrupt, &to.interrupt_data);
}

// ---- Messages (messages.cpp) ----

// Opens the debug file in the debug directory, over an existing one. -1 when that cannot be done.
[[nodiscard]] int veldra_session_open_debug_file(veldra_session *session);

// Sends a text with data, numbered 3000000 + code mod 1000000 with the sign of the code.
int veldra_session_message(veldra_session *session, int code, const int *integers, int integer_count,
                           const double *reals, int real_count, const char *text);

// Sends a text with number 0.
int veldra_session_message_text(veldra_session *session, const char *text);

// ---- Options (options.cpp) ----

// Sends every option as a text; at the start of a compute call in debug mode.
[[nodiscard]] int veldra_session_dump_options(veldra_session *session);

// ---- Sizes (sizemaps.cpp) ----

// Answers the type of a map and puts its function among the others; sizes on tags and on mesh vertices have none there.
[[nodiscard]] int veldra_take_sizemap(orvel_sizemap *map, int32_t &type, size_functions &sizes);

// ---- Run (run_setup.cpp, compute.cpp) ----

// Fills the session's run from its options.
[[nodiscard]] int veldra_process_init(veldra_session *session);

// Runs the set-up, the passes and the result pipeline.
[[nodiscard]] int veldra_session_run(veldra_session *session);

// Puts the preprocessed CAD, discrete CAD and maps in the place of the caller's.
[[nodiscard]] int veldra_session_run_kordo(veldra_session *session);

// Takes the caller's as they are, or refuses them when they need the preprocessing.
[[nodiscard]] int veldra_session_take_cad(veldra_session *session);

// ---- Result (output.cpp) ----

// Makes the result surface mesh of a finished run and exports it into the output mesh.
[[nodiscard]] int smesh_generate_output(veldra_session *session);

// Appends to the output mesh what the CAD offers for faces that could not be meshed (tessellation.cpp).
[[nodiscard]] int veldra_session_add_missing_patch_tessellations(veldra_session *session);
