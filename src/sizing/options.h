// Every option of a session with its default. A run works with a copy of them.
#pragma once

#include "foundation/option.h"
#include "sizing/dcm.h"

constexpr int size_mode_none = 0; // of physical and of geometric sizes
constexpr int size_mode_global = 1;
constexpr int size_mode_local = 2;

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

// Every option with its default. A field is named after its key; the table in session/options.cpp ties the two.
struct veldra_plain_options {
    // Output and diagnostics.
    int verbose = 0;
    int valid = 0;
    int debug = 0;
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
};

struct veldra_options : veldra_plain_options {
    text_buffer debug_directory; // empty stands for "."

    const char *debug_path() const { return debug_directory.length() ? debug_directory.c_str() : "."; }
};

[[nodiscard]] inline int veldra_options_copy(const veldra_options &from, veldra_options &to)
{
    static_cast<veldra_plain_options &>(to) = from;
    return to.debug_directory.assign(from.debug_directory.c_str());
}
