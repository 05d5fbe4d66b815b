// The CAD preprocessing of a session: its options, the input it is given, and how it speaks to the caller. A session
// makes one on a context of its own and keeps it; one thread uses it at a time.
#pragma once

#include "foundation/hash.h"
#include "foundation/message.h"
#include "foundation/option.h"
#include "foundation/thread_pool.h"
#include "orvel_veldra.h"

// ---- Options ----

constexpr int kordo_deformation_low = 0;
constexpr int kordo_deformation_medium = 1;
constexpr int kordo_deformation_high = 2;

// Every option with its default; a field is named after its key. A run turns the absolute tolerances that are not
// positive into working values and keeps them here.
struct kordo_options {
    // Diagnostics.
    int debug = 0;
    text_buffer debug_directory; // empty stands for "."
    int valid = 0;
    int verbose_level = 1;  // of the phases, 0 to 100
    int message_level = 3;  // of the step titles
    int progress_max = 100; // what a whole run counts for in the progress messages; 0 sends none
    int max_number_of_threads = 0;

    // What is repaired.
    int closed_geometry = 0;
    int manifold_geometry = 0;
    int discard_input_topology = 0;
    int discard_input_2d_topology = 1;
    int process_topology = 1;
    int process_2d_topology = 1;
    int process_3d_topology = 0;
    int fix_topology = 1;
    int remove_tiny_uv_edges = 1;
    int remove_duplicate_cad_faces = 1;
    int merge_edges = 1;
    int discard_input_sliver_patches = 0;
    int process_sliver_patches_recognition = 0;
    int ignore_3d_curve_issue = 0;
    int relax_precision = 0;
    int enhance_precision = 0;
    int quarn_kernel = 0; // from the key "cad_kernel"
    int use_tessellation_on_missing_patch = 0;

    // Tolerances.
    length_option sewing_tolerance = {0, 5e-4};
    length_option sewing_tolerance_discrete = {0, 0.002};
    length_option eps_nano = {0, 1e-5};
    length_option periodic_tolerance;
    length_option periodic_split_tolerance;
    length_option sliver_patches_tolerance = {0, 5e-4};
    double eps_sliver_shape_factor = 0.001;
    double eps_topo = 0.001;
    double eps_uv_local = 0.01;
    double eps_xyz_local = 0.001;

    // Tags and required entities.
    int respect_tags = 1;
    int ignore_tags = 0; // stays on when tags are cleared later
    int clear_tags = 0;
    int respect_required_entities = 1;
    int clear_required_entities = 0;
    int create_tag_on_collision = 1;
    int propagate_tag_on_collapse = 1;

    // A CAD made from a mesh.
    double ridge_angle = 45; // degrees
    int compute_ridges = 1;
    int deformation_control_level = kordo_deformation_low;
    int use_legacy_curvature_approximation = 0;
    double input_mesh_resolution_length = 0;
    length_option max_size = {-1, 0.2};

    const char *debug_path() const { return debug_directory.length() ? debug_directory.c_str() : "."; }
};

std::span<const option<kordo_options>> kordo_option_table();

// ---- The process ----

struct kordo_model;
struct mesh2cad_context;
struct mesh2cad_parent;
struct mesh2cad_face_locator_table;
struct hybrid_cad_translation;

// What the passes are after.
constexpr int kordo_mode_normal = 0;
constexpr int kordo_mode_sliver_recognition = 1;
constexpr int kordo_mode_sliver = 2; // sliver faces are being removed

struct kordo_process : listener {
    orvel_context *context = nullptr;
    int banner = 0;
    std::FILE *debug_file = nullptr;

    kordo_options options;

    // The input of a run, borrowed: a CAD, with a discrete CAD when there is one, or a mesh.
    orvel_cad *cad = nullptr;
    orvel_dcad *dcad = nullptr;
    int hybrid_cad = 0; // the CAD has faces or curves that are given as meshes
    orvel_mesh *input_mesh = nullptr;
    const mesh2cad_parent *parent = nullptr; // of the mesh, when it was cut out of a result
    int_set sized_points;                    // ids in the CAD: the caller gives them a size,
    int_set counted_edges;                   // or a number of points, so they stay when edges are joined

    // What a mesh, or a CAD with meshes, was made into a CAD with. All owned.
    mesh2cad_context *conversion = nullptr;
    mesh2cad_face_locator_table *input_tags = nullptr; // of the mesh, when the CAD doesn't keep them apart
    hybrid_cad_translation *translation = nullptr;     // back to the caller's CAD
    int input_mesh_quadratic = 0;

    kordo_model *model = nullptr; // of the last run, owned
    int status = 0;               // of the last run, -1 while it lasts
    int working_mode = kordo_mode_normal;

    int owns_cad = 0; // `cad` and `dcad` were built for the run, from a mesh or a CAD with meshes
};

// A process with the callbacks and the banner mode of its context, which deletes it unless that was done before; null
// when memory runs out.
[[nodiscard]] kordo_process *kordo_process_new(orvel_context *context);

// Frees a process and what it built; null is accepted. Take it off its context first.
void kordo_process_delete(kordo_process *process);

// Forgets the input of the last run, and frees what that run built in its place.
void kordo_process_drop_input(kordo_process &process);

// Sets an option; -1 for an unknown key or a value that it refuses.
int kordo_set_param(kordo_process *process, const char *key, const char *value);

// -1 when the caller wants the run to end.
[[nodiscard]] int kordo_check_interrupt(const kordo_process &process);
[[nodiscard]] int kordo_check_interrupt_in_loop(const kordo_process &process); // of short steps

// Send a text under its code as it is, or with data under the number of the code. They answer the callback's status.
int kordo_message_emit(kordo_process *process, int code, const char *text);
int kordo_message_emit_data(kordo_process *process, int code, const int *integers, int integer_count,
                            const double *reals, int real_count, const char *text);
