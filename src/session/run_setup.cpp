// From the options of a session to its run: it gets a copy of them, and its sizes with the defaults filled in. Lengths
// stay relative here where the caller gave them so.
#include "session/session.h"

#include "gradation/gradation.h"

#include <cmath>

static constexpr double longest_share_of_size = 0.8; // a wanted size is exceeded by some edges, the forced one by none
static constexpr double standard_periodic_tolerance = 1e-5; // relative to the model
static constexpr double no_gradation = 1e30;                // from this ratio on
static constexpr double usual_gradation = 20;               // of the surface when only the volume has one
static constexpr double proximity_gradation = 1.3;          // when sizes follow the proximity and nothing grades them
static constexpr double meshflow_gradation = 2, meshflow_angle = 40; // degrees

// ---- Sizes ----

// A length that the caller left alone keeps its default. One set to the absolute value 0 is 0.
static void take_length(const length_option &given, double standard, double &absolute, double &relative)
{
    const bool is_absolute = given.absolute > 0;
    absolute = is_absolute ? given.absolute : -1;
    relative = is_absolute || given.relative == 0 ? standard : std::max(0.0, given.relative);
}

static void set_max_size(const veldra_options &o, veldra_params &params)
{
    params.max_size_relative = standard_max_size.relative;
    const double share = o.force_max_size ? longest_share_of_size : 1;
    if (o.max_size.absolute > 0) {
        params.max_size = share * o.max_size.absolute;
        params.forced_max_size = o.force_max_size ? o.max_size.absolute : 0;
    } else if (o.max_size.relative > 0) {
        params.max_size_relative = share * o.max_size.relative;
        params.forced_max_size_relative = o.force_max_size ? o.max_size.relative : 0;
    }
}

static void set_sizes(const veldra_session &session, veldra_params &params)
{
    const veldra_options &o = session.settled;
    params.physical_mode = o.physical_size_mode;
    params.geometric_mode = o.geometric_size_mode;
    if (o.metric)
        params.flags |= params_anisotropic;
    take_length(o.min_size, (o.metric ? standard_min_aniso_size : standard_min_size).relative, params.min_size,
                params.min_size_relative);
    set_max_size(o, params);
    take_length(o.global_physical_size, standard_physical_size.relative, params.physical_size,
                params.physical_size_relative);
    take_length(o.chordal_error, standard_chordal_error.relative, params.chordal_error, params.chordal_error_relative);
    take_length(o.periodic_tolerance, standard_periodic_tolerance, params.periodic_tolerance,
                params.periodic_tolerance_relative);
    if (!(params.periodic_tolerance_relative > 0))
        params.periodic_tolerance_relative = standard_periodic_tolerance;
    const double ratio = o.anisotropic_ratio;
    params.anisotropy = ratio > 1 ? 1 / ratio : std::max(0.0, ratio);
    params.surface_angle = o.geometric_approximation_angle_on_surface;
    params.curve_angle = o.geometric_approximation_angle_on_curve;
    params.force_chordal_error = o.force_chordal_error;
    params.size_on_ridges = std::max(0.0, o.size_on_ridges);
    params.sizes = session.used.sizes;
}

// ---- Gradation and proximity ----

static void set_gradation(double gradation, veldra_params &params)
{
    params.gradation = gradation;
    params.gradation_log = std::log(gradation);
}

static void set_gradations(const veldra_options &o, veldra_params &params)
{
    if (o.gradation >= 1 && o.gradation < no_gradation)
        set_gradation(o.gradation, params);
    if (o.volume_gradation >= 1 && o.volume_gradation < no_gradation) {
        params.volume_gradation = o.volume_gradation;
        params.volume_gradation_log = std::log(o.volume_gradation);
    }
    if (params.gradation == 0 && (o.use_volume_proximity || o.use_surface_proximity))
        set_gradation(proximity_gradation, params);
    else if (params.gradation == 0 && params.volume_gradation != 0) // the sizes still have to spread along the surface
        set_gradation(usual_gradation, params);
}

// Quadrangles that follow the boundary of their face need metrics, equal sizes and one graded pass.
static void set_meshflow(veldra_session &session, veldra_params &params)
{
    veldra_options &o = session.settled;
    if (o.optimise_meshflow && o.element_code[0] == 'p') {
        veldra_session_message_text(&session,
                                    "Ignoring meshflow optimisation because of non compatible element type\n");
        o.optimise_meshflow = 0;
    }
    if (!o.optimise_meshflow)
        return;
    if (o.physical_size_mode == size_mode_local || o.geometric_size_mode != size_mode_none)
        veldra_session_message_text(&session, "Warning : with optimise_meshflow all elements get the size "
                                              "global_physical_size: those given by functions and size maps and "
                                              "those by curvature do not count\n");
    o.metric = 1;
    params.flags |= params_anisotropic;
    params.surface_angle = params.curve_angle = meshflow_angle;
    set_gradation(meshflow_gradation, params);
    params.geometric_mode = size_mode_global;
    params.physical_mode = size_mode_none;
    o.gradation_iterations = 1;
    take_length(o.global_physical_size, standard_physical_size.relative, params.max_size, params.max_size_relative);
}

// ---- Quadrangles ----

int veldra_session_check_angle(veldra_session &session, const char *option, double degrees, int most,
                               const char *refusal)
{
    if (degrees >= 0 && degrees <= most)
        return status_ok;
    char text[128];
    format_text(text, "The option %s takes 0 to %ld degrees\n", option, most);
    veldra_session_message_text(&session, refusal);
    veldra_session_message_text(&session, text);
    return status_error;
}

static int check_quadrangle_angles(veldra_session &session)
{
    const char *skew = "Unvalid argument for quadrilateral equiangle skew\n";
    const char *planarity = "Unvalid argument for quadrilateral planarity threshold value \n";
    const veldra_options &o = session.settled;
    TRY(veldra_session_check_angle(session, "quadrilateral_equiangle_skew", o.quadrilateral_equiangle_skew, 90, skew));
    TRY(veldra_session_check_angle(session, "quadrilateral_near_boundary_equiangle_skew",
                                   o.quadrilateral_near_boundary_equiangle_skew, 90, skew));
    return veldra_session_check_angle(session, "quadrilateral_planarity_threshold_value",
                                      o.quadrilateral_planarity_threshold_value, 180, planarity);
}

// ---- The run ----

int veldra_process_init(veldra_session *session)
{
    if (!session || !session->run)
        return status_error;
    const veldra_options &o = session->settled;
    veldra_process &run = *session->run;
    veldra_params &params = run.params;
    run.context = session->context;
    run.set_listener(veldra_session_listener(*session));
    set_sizes(*session, params);
    set_gradations(o, params);
    set_meshflow(*session, params);
    TRY(veldra_options_copy(o, run));
    TRY(orvel_cad_get_thread_safety(session->used.cad, &params.thread_safe));

    run.flags = run_sequential_progress | (session->second_order_input ? run_second_order : 0);
    run.debug_file = session->debug_file;
    run.progress_start = o.use_kordo ? 6 : 0;
    run.progress_end = o.correct_surface_intersections ? 80 : 95;
    run.progress_span = run.progress_end - run.progress_start;
    run.grade_sizes = gradation_compute_sizes;
    if (params.geometric_mode != size_mode_none || params.anisotropic())
        run.destructuring_coefficient = 0;
    if (o.element_generation_local) {
        run.element_generation = session->used.element_generation;
        format_text(run.element_code, "local");
    }
    return check_quadrangle_angles(*session);
}
