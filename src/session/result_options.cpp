// What the result mesh gets of the session's options: the flags, lengths and callbacks that post-processing and the
// export read.
#include "session/session.h"

static unsigned option_flags(const veldra_options &o)
{
    const struct {
        unsigned flag;
        bool on;
    } flags[] = {
        {smesh_option_optimisation, o.optimisation != 0},
        {smesh_option_remove_slivers, o.force_bad_surface_element_removal != 0},
        {smesh_option_remove_tiny_edges, o.remove_tiny_edges != 0},
        {smesh_option_optimise_tiny_edges, o.optimise_tiny_edges != 0},
        {smesh_option_tiny_edge_respect_geometry, o.tiny_edge_respect_geometry != 0},
        {smesh_option_correct_intersections, o.correct_surface_intersections != 0},
        {smesh_option_split_overconstrained_elements, o.split_overconstrained_surface_elements != 0},
        {smesh_option_split_overconstrained_edges, o.split_overconstrained_surface_edges != 0},
        {smesh_option_tiny_edge_avoid_intersections, o.tiny_edge_avoid_surface_intersections != 0},
        {smesh_option_avoid_triangles_near_boundary, o.avoid_triangles_near_boundary != 0},
        {smesh_option_respect_required, o.respect_required_entities != 0},
        {smesh_option_clear_required, o.clear_required_entities != 0},
        {smesh_option_respect_geometry, o.respect_geometry != 0},
        {smesh_option_respect_tags, o.respect_tags != 0},
        {smesh_option_clear_tags, o.clear_tags != 0},
        {smesh_option_create_tag_on_collision, o.create_tag_on_collision != 0},
        {smesh_option_rectify_split_quadrangle, o.jacobian_rectification_split_quadrangle != 0},
        {smesh_option_rectify_respect_geometry, o.jacobian_rectification_respect_geometry != 0},
        {smesh_option_rectify_jacobian, o.rectify_jacobian != 0},
        {smesh_option_full_quadrangles, std::strcmp(o.element_code, "q1.1") == 0},
        {smesh_option_local_generation, o.element_generation_local != 0},
        {smesh_option_new_quadratic_nodes, o.use_new_quadratic_nodes_computation != 0},
        {smesh_option_patch_independent, o.allow_patch_independent != 0},
    };
    unsigned word = 0;
    for (const auto &f : flags)
        word |= f.on ? f.flag : 0;
    return word;
}

static unsigned state_flags(const veldra_options &o)
{
    return (o.valid ? smesh_state_counters : 0) | (o.debug ? smesh_state_debug : 0) |
           (o.preserve_manifoldness ? smesh_state_preserve_manifoldness : 0) |
           (o.use_scaled_jacobian ? smesh_state_scaled_jacobian : 0);
}

static double absolute_length(const length_option &length, double model_size)
{
    return length.absolute > 0 ? length.absolute : std::max(0.0, length.relative) * model_size;
}

static double inverse(double ratio)
{
    return ratio > 0 ? 1 / ratio : 0;
}

// Patch-independent meshing glues its patches first and optimises afterwards.
static void defer_optimisation(smesh &mesh)
{
    mesh.element_order = 1;
    mesh.option_flags &=
        ~(smesh_option_remove_slivers | smesh_option_remove_tiny_edges | smesh_option_optimise_tiny_edges);
    mesh.option_flags |= smesh_option_respect_required | smesh_option_respect_tags;
}

static void set_callbacks(veldra_session &session, smesh &mesh)
{
    mesh.context = session.context;
    mesh.set_listener(veldra_session_listener(session));
    if (session.face_locator_data) { // else the preprocessing gave none, or it is released
        mesh.face_tag = session.face_locator;
        mesh.face_tag_data = session.face_locator_data;
    }
}

int veldra_session_configure_result(veldra_session &session, smesh &mesh)
{
    const veldra_options &o = session.settled;
    const veldra_process &run = *session.run;
    set_callbacks(session, mesh);
    mesh.option_flags = option_flags(o);
    if (run.params.anisotropic()) // the option may have changed since
        mesh.option_flags |= smesh_option_anisotropic;
    mesh.state_flags = state_flags(o);
    mesh.generation_map = run.element_generation;
    if (!mesh.generation_map)
        mesh.option_flags &= ~smesh_option_local_generation;
    if (o.split_overconstrained_surface_elements) {
        const double angle = o.overconstrained_surface_element_threshold_angle;
        TRY(veldra_session_check_angle(session, "overconstrained_surface_element_threshold_angle", angle, 90,
                                       "Unvalid argument for overconstrained element angle\n"));
        mesh.overconstrained_angle = angle * radians;
    }
    mesh.tiny_edge_length = absolute_length(o.tiny_edge_length, run.model->size);
    mesh.tiny_edge_optimisation_length = absolute_length(o.tiny_edge_optimisation_length, run.model->size);
    if (mesh.tiny_edge_optimisation_length < mesh.tiny_edge_length)
        mesh.option_flags &= ~smesh_option_optimise_tiny_edges;
    mesh.inverse_aspect_ratio = inverse(o.bad_surface_element_aspect_ratio);
    mesh.inverse_anisotropic_ratio = inverse(o.anisotropic_ratio);
    if (o.quadrilateral_equiangle_skew > 0)
        mesh.quadrangle_skew = std::sin(o.quadrilateral_equiangle_skew * radians);
    mesh.quadrangle_planarity = std::cos(o.quadrilateral_planarity_threshold_value * radians);
    mesh.scaled_jacobian_threshold = o.scaled_jacobian_threshold_value;
    mesh.absolute_jacobian_threshold = o.absolute_jacobian_threshold_value;
    mesh.element_order = o.element_order;
    mesh.optimisation_level = o.optimisation_level;
    mesh.verbosity = o.verbose;
    mesh.threads = o.max_number_of_threads;
    mesh.cad_threads = run.params.thread_safe ? o.max_number_of_threads : 1;
    mesh.progress_start = std::floor(run.progress_end);
    mesh.progress_end = 100;
    mesh.intersection_seconds = std::max(session.run_seconds, 1.0) * o.surface_intersections_processing_max_cost;
    mesh.forced_chordal_error = o.force_chordal_error ? run.params.chordal_error : 0;
    if (o.force_max_size) // the wanted sizes stay below the largest one allowed, where there is one
        mesh.forced_max_size = run.params.forced_max_size > 0 ? run.params.forced_max_size : run.params.max_size;
    mesh.forced_max_size2 = mesh.forced_max_size * mesh.forced_max_size;
    if (o.allow_patch_independent)
        defer_optimisation(mesh);
    return status_ok;
}
