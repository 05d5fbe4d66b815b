// The options of a session. Some are the preprocessing's too, and what is not in the table is the preprocessing's
// alone.
#include "session/session.h"

#include <cmath>

using o = veldra_options;
using as = option_kind;

static constexpr unsigned readable = option_readable;
static constexpr unsigned shared = option_user;                // handed on to the preprocessing, whose status counts
static constexpr unsigned shared_quietly = option_user << 1;   // handed on, its status dropped
static constexpr unsigned of_preprocessing = option_user << 2; // refused when there is no preprocessing

// ---- Words ----

static constexpr int local_generation = 3; // those below it are the places of the element codes
static constexpr option_word element_generations[] = {
    {"triangle", 0}, {"quad_dominant", 1}, {"full_quad", 2}, {"local", local_generation}};
static constexpr option_word element_orders[] = {{"linear", 1}, {"quadratic", 2}};
static constexpr option_word size_modes[] = {
    {"none", size_mode_none}, {"global", size_mode_global}, {"local", size_mode_local}};
static constexpr option_word metrics[] = {{"isotropic", 0}, {"anisotropic", 1}};
static constexpr option_word gradation_algorithms[] = {{"delaunay", 1}, {"octree", 2}};
static constexpr option_word proximity_algorithms[] = {{"octree", 2}, {"tetra", 1}};
static constexpr option_word optimisation_levels[] = {{"low", 0}, {"standard", 1}};
static constexpr option_word kernels[] = {{"quarn", 1}};

// ---- Options that do more than their kind ----

// A text that is no switch stands for "no" here; the preprocessing, which gets it too, refuses it.
static int set_debug(o &options, const char *text)
{
    options.debug = 0;
    (void)option_parse(as::boolean, {}, text, options.debug);
    if (options.debug) {
        options.valid = 1;
        options.verbose = 10;
    }
    return status_ok;
}

// Once faces may differ, they may for good: the map of the caller has the last word.
static int set_element_generation(o &options, const char *text)
{
    int choice = -1;
    (void)option_parse(as::keyword, element_generations, text, choice);
    if (choice < 0)
        return status_ok;
    format_text(options.element_code, "%s", element_codes[choice == local_generation ? 0 : choice]);
    if (choice == local_generation)
        options.element_generation_local = 1;
    return status_ok;
}

static const char *element_generation_text(const o &options)
{
    if (options.element_generation_local)
        return "local";
    for (int choice = 0; choice < local_generation; choice++)
        if (std::strcmp(options.element_code, element_codes[choice]) == 0)
            return element_generations[choice].word;
    return "";
}

// A side that spans more than half a circle is short again.
template <auto... angles> static int set_angles(o &options, const char *text)
{
    double degrees;
    TRY(option_parse(as::real, {}, text, degrees));
    if (!(degrees >= 0 && degrees <= 90))
        return status_error;
    ((options.*angles = degrees), ...);
    return status_ok;
}

// The preprocessing has no more levels.
static int set_verbose(o &options, const char *text)
{
    int level;
    TRY(option_parse(as::integer, {}, text, level));
    if (level > 10)
        return status_error;
    options.verbose = level;
    return status_ok;
}

// From 1 on some sizes would come to nothing.
static int set_destructuring_coefficient(o &options, const char *text)
{
    double coefficient;
    TRY(option_parse(as::real, {}, text, coefficient));
    if (!(std::fabs(coefficient) < 1))
        return status_error;
    options.destructuring_coefficient = coefficient;
    return status_ok;
}

static int set_tags(o &options, const char *text)
{
    return option_set_fidelity(text, options.respect_tags, options.clear_tags);
}

static int set_required_entities(o &options, const char *text)
{
    return option_set_fidelity(text, options.respect_required_entities, options.clear_required_entities);
}

// How a length reads that was never set; null, for the usual text, when it was.
static const char *unless_set(const length_option &length, const standard_length &standard)
{
    return length.absolute > 0 || length.relative != 0 ? nullptr : standard.text;
}

// ---- The table ----

static constexpr option<o> table[] = {
    option_heading<o>("Elements"),
    {"element_generation", "", as::lenient_keyword, &o::element_generation_local, readable,
     "Triangles, mostly quadrangles, quadrangles alone, or what the element-generation map says for each face.",
     element_generations, set_element_generation, element_generation_text},
    {"element_order", "", as::keyword, &o::element_order, readable,
     "Straight elements, or curved ones with a node on every edge.", element_orders},
    {"generate_rectangle_triangles", "", as::boolean, &o::generate_rectangle_triangles, 0,
     "Triangles with a right angle, as halves of rectangles."},
    {"optimise_meshflow", "", as::boolean, &o::optimise_meshflow, readable,
     "Let quadrangles follow the boundary of their face. All get the size `global_physical_size`."},
    {"destructuring_coefficient", "", as::real, &o::destructuring_coefficient, 0,
     "Random variation of the sizes, which breaks regular patterns: below 1, 0 for none. Not with sizes by curvature, "
     "nor with `metric` at \"anisotropic\".",
     no_words, set_destructuring_coefficient},
    {"structured_boundary_layers", "", as::boolean, &o::structured_boundary_layers, 0,
     "Rows of quadrangles along the edges that have boundary layers, with triangles where they end. Faces of triangles "
     "get them cut in two."},

    option_heading<o>("Sizes"),
    {"physical_size_mode", "physic_size", as::keyword, &o::physical_size_mode, readable,
     "Sizes given by the program: none, one for the whole model, or the size maps, with `max_size` where they want "
     "none. Without any size mode it is global.",
     size_modes},
    {"geometric_size_mode", "geometric_size", as::keyword, &o::geometric_size_mode, readable,
     "Sizes that follow the curvature: none, one rule for the whole model, or the size maps.", size_modes},
    {"global_physical_size", "", as::length, &o::global_physical_size, readable,
     "Size of the elements, with `physical_size_mode` at \"global\".", no_words, nullptr,
     [](const o &v) { return unless_set(v.global_physical_size, standard_physical_size); }},
    {"physic_global_size", "", as::absolute_length, &o::global_physical_size, 0,
     "`global_physical_size` as a length only."},
    {"physic_global_size_relative", "", as::relative_length, &o::global_physical_size, 0,
     "`global_physical_size` relative to the model; a length set before wins."},
    {"max_size", "", as::length, &o::max_size, readable | shared, "Largest size wanted anywhere.", no_words, nullptr,
     [](const o &v) { return unless_set(v.max_size, standard_max_size); }},
    {"size_max", "", as::absolute_length, &o::max_size, 0, "`max_size` as a length only."},
    {"size_max_relative", "", as::relative_length, &o::max_size, 0,
     "`max_size` relative to the model; a length set before wins."},
    {"min_size", "", as::length, &o::min_size, readable,
     "Smallest size wanted anywhere; 0.00001r at first with `metric` at \"anisotropic\". Where elements crossed their "
     "repair may leave shorter sides.",
     no_words, nullptr,
     [](const o &v) { return unless_set(v.min_size, v.metric ? standard_min_aniso_size : standard_min_size); }},
    {"size_min", "", as::absolute_length, &o::min_size, 0, "`min_size` as a length only."},
    {"size_min_relative", "", as::relative_length, &o::min_size, 0,
     "`min_size` relative to the model; a length set before wins."},
    {"force_max_size", "", as::boolean, &o::force_max_size, 0,
     "Split what is longer than `max_size`. Quadrangles inside a face keep to it roughly."},
    {"respect_max_size", "", as::boolean, &o::force_max_size, readable | option_read_only,
     "The name under which `force_max_size` is read."},
    {"geometric_approximation_angle", "geometric_approximation", as::real, &o::geometric_approximation_angle_on_surface,
     readable,
     "Degrees by which an element may turn away from its surface or its curve, 0 to 90; 0 for any. Sets both angles "
     "below.",
     no_words, set_angles<&o::geometric_approximation_angle_on_surface, &o::geometric_approximation_angle_on_curve>},
    {"geometric_approximation_angle_on_surface", "", as::real, &o::geometric_approximation_angle_on_surface, 0,
     "Degrees by which an element may turn away from its surface, 0 to 90; 0 for any.", no_words,
     set_angles<&o::geometric_approximation_angle_on_surface>},
    {"geometric_approximation_angle_on_curve", "", as::real, &o::geometric_approximation_angle_on_curve, 0,
     "Degrees by which an edge of an element may turn away from its curve, 0 to 90; 0 for any.", no_words,
     set_angles<&o::geometric_approximation_angle_on_curve>},
    {"chordal_error", "", as::length, &o::chordal_error, readable, "Largest distance from an element to the surface.",
     no_words, nullptr, [](const o &v) { return unless_set(v.chordal_error, standard_chordal_error); }},
    {"geometric_tolerance", "", as::absolute_length, &o::chordal_error, 0, "`chordal_error` as a length only."},
    {"geometric_tolerance_relative", "", as::relative_length, &o::chordal_error, 0,
     "`chordal_error` relative to the model; a length set before wins."},
    {"force_chordal_error", "", as::boolean, &o::force_chordal_error, 0,
     "Split the triangles that exceed `chordal_error` in the end, twice at most: `geometric_size_mode` comes closer."},
    {"max_geometric_approximation", "", as::whole, &o::max_geometric_approximation, 0,
     "Kept for old programs; without effect."},
    {"force_max_geometric_approximation", "", as::integer, &o::force_max_geometric_approximation, 0,
     "Kept for old programs; without effect."},
    {"metric", "", as::keyword, &o::metric, readable, "Elements of one size or stretched along the surface.", metrics,
     nullptr, [](const o &v) { return metrics[v.metric != 0].word; }},
    {"anisotropic", "", as::integer, &o::metric, 0, "`metric` as a number: 1 for anisotropic."},
    {"anisotropic_ratio", "aspect_ratio", as::real, &o::anisotropic_ratio, readable,
     "Largest stretching of an element; 0 for any."},
    {"gradation", "", as::real, &o::gradation, readable,
     "Largest ratio of the sizes of neighbouring elements, from 1; 0 for any."},
    {"gradation_iterations", "", as::truncated, &o::gradation_iterations, 0,
     "How often the mesh is made again after its sizes were graded."},
    {"surface_gradation_prioritize_small_edges", "", as::boolean, &o::surface_gradation_prioritize_small_edges, 0,
     "Kept for old programs; without effect."},
    {"volume_gradation", "", as::real, &o::volume_gradation, readable,
     "Largest ratio of the sizes of elements that are neighbours through the volume, or across a narrow gap; below 1 "
     "for any."},
    {"volume_gradation_algorithm", "", as::lenient_keyword, &o::volume_gradation_algorithm, 0,
     "How neighbours through the volume are found.", gradation_algorithms},
    {"size_computation", "", as::integer, &o::size_computation, 0,
     "1: at the ends of a CAD edge, elements are not larger than that edge is long."},
    {"size_computation_ratio", "", as::whole, &o::size_computation_ratio, 0,
     "With `size_computation`: how many times the length of the edge they may have."},
    {"size_on_ridges", "", as::real, &o::size_on_ridges, 0, "Size on the ridges of the model; 0 for none."},
    {"refined_ridges_angle", "", as::real, &o::refined_ridges_angle, 0,
     "Degrees between two faces from which on their edge is a ridge."},
    {"ridges_refinement_ralm_scope", "", as::boolean, &o::ridges_refinement_ralm_scope, 0,
     "Only edges between two faces marked for it are ridges."},

    option_heading<o>("Proximity"),
    {"use_volume_proximity", "proximity", as::boolean, &o::use_volume_proximity, readable,
     "Smaller elements where walls face each other."},
    {"volume_proximity_layers", "prox_nb_layer", as::integer, &o::volume_proximity_layers, readable,
     "Elements that shall fit between two walls."},
    {"volume_proximity_ratio", "prox_ratio proximity_ratio", as::ratio, &o::volume_proximity_ratio, 0,
     "Factor on the sizes that the volume proximity gives."},
    {"volume_proximity_max_cost", "", as::real, &o::volume_proximity_max_cost, 0,
     "Kept for old programs; without effect."},
    {"volume_proximity_algorithm", "", as::lenient_keyword, &o::volume_proximity_algorithm, 0,
     "How facing walls are found; only octree finds any.", proximity_algorithms},
    {"use_surface_proximity", "", as::boolean, &o::use_surface_proximity, readable,
     "Smaller elements where the edges of a face come close: those with a tag, or between faces with different ones."},
    {"surface_proximity_layers", "", as::integer, &o::surface_proximity_layers, readable,
     "Elements that shall fit between two edges."},
    {"surface_proximity_ratio", "", as::ratio, &o::surface_proximity_ratio, 0,
     "Factor on the sizes that the surface proximity gives."},

    option_heading<o>("Fidelity to the CAD"),
    {"tags", "", as::keyword, &o::respect_tags, readable | shared,
     "Keep vertices where the tags of edges change, let the mesh pass over them, or also drop the tags.",
     option_fidelity_words, set_tags, [](const o &v) { return option_fidelity_text(v.respect_tags, v.clear_tags); }},
    {"respect_tags", "", as::integer, &o::respect_tags, 0,
     "`tags` as a number, 1 for \"respect\", and for the mesh alone: the CAD preprocessing heeds `tags`."},
    {"required_entities", "", as::keyword, &o::respect_required_entities, readable | shared,
     "Keep what is required, let required edges change where it helps, or also drop the marks.", option_fidelity_words,
     set_required_entities,
     [](const o &v) { return option_fidelity_text(v.respect_required_entities, v.clear_required_entities); }},
    {"respect_topology", "", as::integer, &o::respect_required_entities, 0,
     "`required_entities` as a number, 1 for \"respect\", and for the mesh alone."},
    {"respect_geometry", "", as::boolean, &o::respect_geometry, 0, "Keep vertices on the curves that they lie on."},
    {"create_tag_on_collision", "", as::boolean, &o::create_tag_on_collision, readable | shared_quietly,
     "Entities with different tags that become one get a tag for the set."},
    {"propagate_tag_on_collapse", "", as::truncated, &o::propagate_tag_on_collapse, 0,
     "Kept for old programs; without effect."},
    {"periodic_tolerance", "", as::length, &o::periodic_tolerance, readable | shared_quietly,
     "How far periodic faces and edges may lie from each other's images; 0.00001r unless given."},
    {"periodic_tolerance_relative", "", as::relative_length, &o::periodic_tolerance, shared_quietly,
     "`periodic_tolerance` relative to the model; a length set before wins."},
    {"preserve_manifoldness", "", as::boolean, &o::preserve_manifoldness, 0,
     "Split edges of the mesh at which more elements meet than the CAD has faces there."},
    {"cad_kernel", "", as::lenient_keyword, &o::quarn_kernel, shared,
     "The CAD kernel behind the model, where the mesher knows its ways.", kernels},
    {"use_tessellation_on_missing_patch", "", as::boolean, &o::use_tessellation_on_missing_patch, shared,
     "A face that cannot be meshed gets the tessellation that the CAD offers."},

    option_heading<o>("Small and bad elements"),
    {"remove_tiny_edges", "remove_nano_edges", as::boolean, &o::remove_tiny_edges, readable,
     "Collapse the edges of the mesh that are shorter than `tiny_edge_length`. Where all elements shall be quadrangles "
     "only whole rows of them go."},
    {"tiny_edge_length", "", as::length, &o::tiny_edge_length, readable,
     "Length of the edges that `remove_tiny_edges` removes."},
    {"eps_nano", "eps_nano_xyz_global", as::absolute_length, &o::tiny_edge_length, 0,
     "`tiny_edge_length` as a length only."},
    {"eps_nano_relative", "eps_nano_xyz_global_relative", as::relative_length, &o::tiny_edge_length, 0,
     "`tiny_edge_length` relative to the model; a length set before wins."},
    {"optimise_tiny_edges", "", as::boolean, &o::optimise_tiny_edges, readable,
     "Lengthen or collapse the edges shorter than `tiny_edge_optimisation_length` where that helps."},
    {"tiny_edge_optimisation_length", "", as::length, &o::tiny_edge_optimisation_length, readable,
     "Length below which `optimise_tiny_edges` looks at an edge."},
    {"tiny_edge_respect_geometry", "", as::boolean, &o::tiny_edge_respect_geometry, readable,
     "Remove no tiny edge where two triangles would become one."},
    {"tiny_edge_avoid_surface_intersections", "", as::boolean, &o::tiny_edge_avoid_surface_intersections, readable,
     "Remove tiny edges only where no elements come to cross."},
    {"force_bad_surface_element_removal", "remove_slivers", as::boolean, &o::force_bad_surface_element_removal,
     readable, "Remove flat elements even against the geometry."},
    {"bad_surface_element_aspect_ratio", "eps_sliver", as::real, &o::bad_surface_element_aspect_ratio, readable,
     "Aspect ratio from which on an element counts as flat."},
    {"split_overconstrained_surface_elements", "", as::boolean, &o::split_overconstrained_surface_elements, readable,
     "Split triangles with two or three sides on tagged curves."},
    {"split_overconstrained_surface_edges", "", as::boolean, &o::split_overconstrained_surface_edges, readable,
     "Split edges inside a face whose ends both lie on tagged curves."},
    {"overconstrained_surface_element_threshold_angle", "", as::real,
     &o::overconstrained_surface_element_threshold_angle, readable,
     "Degrees, 0 to 90: triangles with a sharper corner between their tagged sides are not split."},

    option_heading<o>("Optimisation"),
    {"optimisation", "optimization", as::boolean, &o::optimisation, readable, "Improve the elements in the end."},
    {"optimisation_level", "", as::keyword, &o::optimisation_level, 0, "How hard `optimisation` tries.",
     optimisation_levels},
    {"optimize_thin_strips", "", as::boolean, &o::optimize_thin_strips, 0,
     "Put boundary points face to face where a face is narrower than a twentieth of an element."},
    {"increase_thin_strips_optimization", "", as::boolean, &o::increase_thin_strips_optimization, 0,
     "The same up to a tenth."},
    {"quadrilateral_equiangle_skew", "", as::real, &o::quadrilateral_equiangle_skew, readable,
     "Largest distortion of a quadrangle, in degrees, 0 to 90; 0 for any. Faces that get a regular grid don't heed it: "
     "their corners may be as sharp as the face's own. Nor do boundary layers: up to 170 degrees where rows meet. "
     "Quadrangles alone exceed it where a face is narrower than they are."},
    {"quadrilateral_near_boundary_equiangle_skew", "", as::real, &o::quadrilateral_near_boundary_equiangle_skew,
     readable, "Largest distortion of the quadrangles that `avoid_triangles_near_boundary` makes, likewise."},
    {"quadrilateral_planarity_threshold_value", "", as::real, &o::quadrilateral_planarity_threshold_value, readable,
     "Degrees by which a quadrangle may depart from a plane: 0 admits only plane ones, 180 any."},
    {"avoid_triangles_near_boundary", "", as::boolean, &o::avoid_triangles_near_boundary, readable,
     "Keep triangles away from the boundary of a face that has quadrangles."},

    option_heading<o>("Curved elements"),
    {"rectify_jacobian", "correct_jacobian", as::boolean, &o::rectify_jacobian, readable,
     "Repair curved elements that fold."},
    {"jacobian_rectification_respect_geometry", "jacobian_respect_geometry", as::boolean,
     &o::jacobian_rectification_respect_geometry, readable, "Keep the nodes of repaired elements on the surface."},
    {"jacobian_rectification_split_quadrangle", "jacobian_split_quadrangle", as::boolean,
     &o::jacobian_rectification_split_quadrangle, readable,
     "Split curved quadrangles that cannot be repaired, also where all shall be quadrangles."},
    {"use_scaled_jacobian", "", as::boolean, &o::use_scaled_jacobian, readable,
     "An element folds when its scaled jacobian is below `scaled_jacobian_threshold_value`; with no, when its jacobian "
     "is below `absolute_jacobian_threshold_value`."},
    {"scaled_jacobian_threshold_value", "", as::real, &o::scaled_jacobian_threshold_value, readable,
     "Smallest scaled jacobian of a good element."},
    {"use_absolute_jacobian", "", as::boolean, &o::use_absolute_jacobian, readable,
     "Kept for old programs; without effect: `use_scaled_jacobian` decides."},
    {"absolute_jacobian_threshold_value", "", as::real, &o::absolute_jacobian_threshold_value, readable,
     "Smallest jacobian of a good element."},
    {"use_new_quadratic_nodes_computation", "", as::boolean, &o::use_new_quadratic_nodes_computation, 0,
     "Another search for the nodes of curved elements where the surface bends so much that their place is in doubt."},

    option_heading<o>("Crossing elements and difficult models"),
    {"correct_surface_intersections", "correct_self_intersection", as::boolean, &o::correct_surface_intersections,
     readable, "Repair elements that cross each other, and tell which still do; in meshes with quadrangles only tell."},
    {"surface_intersections_processing_max_cost", "intersection_processing_max_cost", as::real,
     &o::surface_intersections_processing_max_cost, readable,
     "Longest repair of crossing elements, in times of the meshing before it, which counts as a second at least."},
    {"resilient_mode", "", as::boolean, &o::resilient_mode, 0,
     "Accept vertices off the CAD where a face cannot be meshed otherwise. One whose boundary crosses itself gets "
     "elements as large as its sides."},
    {"tight_uv_mode", "", as::integer, &o::tight_uv_mode, 0,
     "For faces with very uneven parameters: 0 off, 1 to 3 other placements of points."},
    {"allow_patch_independent", "", as::boolean, &o::allow_patch_independent, readable,
     "Mesh across the edges between faces that share a tag, where these edges have none."},

    option_heading<o>("Kind of run"),
    {"max_number_of_threads", "", as::integer, &o::max_number_of_threads, readable,
     "Threads that work on a mesh at once; they mesh faces where the CAD may be evaluated on several."},
    {"updatable_meshing_mode", "", as::boolean, &o::updatable_meshing_mode, readable,
     "Keep what `orvel_veldra_update_mesh` needs to mesh again."},
    {"use_kordo", "", as::boolean, &o::use_kordo, readable | of_preprocessing, "Preprocess the CAD before meshing."},
    {"hyperpatch_processing", "", as::boolean, &o::hyperpatch_processing, 0,
     "Set by the mesher itself in the sessions that it makes for groups of faces; without effect in others."},
    {"use_deprecated_memory_management", "", as::boolean, &o::use_deprecated_memory_management, 0,
     "Free what only the meshing needs as soon as the mesh is there."},

    option_heading<o>("Diagnostics"),
    {"verbose", "verb", as::integer, &o::verbose, readable | shared,
     "How much the mesher says of its work, 0 to 10; progress from 1. What is wrong with a model it tells at 0, too.",
     no_words, set_verbose},
    {"valid", "", as::integer, &o::valid, shared, "1: send the counters that validate a run."},
    {"debug", "", as::boolean, &o::debug, readable | shared, "Write debug files; sets `valid` to 1, `verbose` to 10.",
     no_words, set_debug},
    {"debug_directory", "", as::first_word, &o::debug_directory, readable,
     "Directory of the debug files, up to the first blank and 255 characters.", no_words, nullptr,
     [](const o &v) { return v.debug_path(); }},
};

std::span<const option<veldra_options>> veldra_option_table()
{
    return table;
}

// ---- Setting and reading ----

static int set_param(orvel_veldra_session *session, const char *key, const char *value)
{
    const option<o> *row = option_to_set(veldra_option_table(), key);
    if (!row)
        return kordo_set_param(session->kordo, key, value);
    if (row->flags & of_preprocessing && !session->kordo)
        return status_error;
    const int status = option_set(*row, session->options, value);
    if (row->flags & shared_quietly)
        (void)kordo_set_param(session->kordo, row->name, value);
    const bool is_verbosity = std::strcmp(row->name, "verbose") == 0;
    if (status != status_ok || !(row->flags & shared) ||
        (is_verbosity && session->options.verbose < 0)) // which the preprocessing doesn't know
        return status;
    return kordo_set_param(session->kordo, row->name, value);
}

// A word that is none of an option's, though some options answer 0 all the same.
static bool is_passed_over(const char *key, const char *value)
{
    const option<o> *row = option_to_set(veldra_option_table(), key);
    return row && row->kind == option_kind::lenient_keyword &&
           std::none_of(row->words.begin(), row->words.end(),
                        [&](const option_word &w) { return std::strcmp(w.word, value) == 0; });
}

// Programs seldom look at the status of a setter.
int orvel_veldra_set_param(orvel_veldra_session *session, const char *key, const char *value)
{
    if (!session || !key || !value)
        return status_error;
    const int status = set_param(session, key, value);
    if (status == status_ok && !is_passed_over(key, value))
        return status;
    const option<o> *row = option_to_set(veldra_option_table(), key);
    if (!row)
        row = option_to_read(veldra_option_table(), key); // its help names the one to set
    const option<kordo_options> *other = option_to_set(kordo_option_table(), key);
    char text[1025];
    format_text(text,
                row || other ? "The option %.80s cannot be \"%.80s\": it stays as it is. %s\n"
                             : "There is no option %.80s\n",
                key, value,
                row     ? row->help
                : other ? other->help
                        : "");
    veldra_session_message_text(session, text);
    return status;
}

int orvel_veldra_get_param(orvel_veldra_session *session, const char *key, char *buffer)
{
    if (!session || !key || !buffer)
        return status_error;
    *buffer = 0;
    const option<o> *row = option_to_read(veldra_option_table(), key);
    if (!row)
        return orvel_kordo_get_param(session->kordo, key, buffer);
    char text[option_text_size];
    TRY(option_get(*row, session->options, text));
    std::strcpy(buffer, text);
    return status_ok;
}

void *orvel_veldra_calloc_generic_buffer(orvel_veldra_session *session)
{
    return session ? orvel_calloc(option_text_size, 1) : nullptr;
}

void orvel_veldra_free_generic_buffer(void *buffer)
{
    orvel_free(buffer);
}

// ---- Dump ----

static const char *const dumped[] = {
    "verbose",
    "element_generation",
    "debug_directory",
    "metric",
    "anisotropic_ratio",
    "geometric_size_mode",
    "geometric_approximation_angle",
    "chordal_error",
    "physical_size_mode",
    "global_physical_size",
    "max_size",
    "min_size",
    "respect_max_size",
    "tags",
    "required_entities",
    "force_bad_surface_element_removal",
    "bad_surface_element_aspect_ratio",
    "size_computation",
    "size_computation_ratio",
    "remove_tiny_edges",
    "optimise_tiny_edges",
    "tiny_edge_length",
    "tiny_edge_optimisation_length",
    "tiny_edge_respect_geometry",
    "tiny_edge_avoid_surface_intersections",
    "optimisation",
    "split_overconstrained_surface_elements",
    "split_overconstrained_surface_edges",
    "overconstrained_surface_element_threshold_angle",
    "create_tag_on_collision",
    "element_order",
    "rectify_jacobian",
    "jacobian_rectification_respect_geometry",
    "jacobian_rectification_split_quadrangle",
    "use_absolute_jacobian",
    "use_scaled_jacobian",
    "absolute_jacobian_threshold_value",
    "scaled_jacobian_threshold_value",
    "periodic_tolerance",
    "volume_proximity_layers",
    "use_volume_proximity",
    "use_surface_proximity",
    "surface_proximity_layers",
    "correct_surface_intersections",
    "surface_intersections_processing_max_cost",
    "max_number_of_threads",
    "gradation",
    "volume_gradation",
    "quadrilateral_equiangle_skew",
    "avoid_triangles_near_boundary",
    "quadrilateral_near_boundary_equiangle_skew",
    "allow_patch_independent",
    "updatable_meshing_mode",
    "preserve_manifoldness",
    "optimise_meshflow",
    "use_kordo",
    "closed_geometry",
    "manifold_geometry",
    "discard_input_topology",
    "process_3d_topology",
    "sewing_tolerance",
    "sewing_tolerance_discrete",
    "merge_edges",
    "discard_input_2d_topology",
    "remove_tiny_uv_edges",
    "discard_input_sliver_patches",
    "process_sliver_patches_recognition",
    "sliver_patches_tolerance",
    "eps_sliver_shape_factor",
};

// Two lines have labels of their own, which programs that read these files know.
static const char *dump_label(const char *name)
{
    return std::strcmp(name, "preserve_manifoldness") == 0     ? "unknown 1"
           : std::strcmp(name, "eps_sliver_shape_factor") == 0 ? "h_essf"
                                                               : name;
}

static void option_text(const veldra_session &session, const char *name, char *text)
{
    *text = 0;
    if (std::strcmp(name, "verbose") == 0) {
        (void)option_print({}, static_cast<double>(session.options.verbose), text);
        return;
    }
    for (const option<o> &row : table)
        if (std::strcmp(row.name, name) == 0) {
            (void)option_get(row, session.options, text);
            return;
        }
    (void)orvel_kordo_get_param(session.kordo, name, text);
}

int veldra_session_dump_options(veldra_session *session)
{
    if (!session)
        return status_error;
    veldra_session_message_text(session, "\n\n Dumping OV-Veldra options : \n\n");
    text_buffer line;
    for (const char *name : dumped) {
        char text[option_text_size];
        option_text(*session, name, text);
        line.clear();
        TRY(line.append_format("%s : %s\n", dump_label(name), text));
        veldra_session_message_text(session, line.c_str());
    }
    veldra_session_message_text(session, "\n\n Dumping OV-Veldra options ended. \n\n");
    return status_ok;
}
