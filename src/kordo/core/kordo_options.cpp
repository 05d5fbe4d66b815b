// The options of the preprocessing.
#include "kordo/core/kordo_process.h"

using o = kordo_options;
using as = option_kind;

static constexpr unsigned readable = option_readable;

static constexpr option_word kernels[] = {{"quarn", 1}};
static constexpr option_word deformations[] = {
    {"low", kordo_deformation_low}, {"medium", kordo_deformation_medium}, {"high", kordo_deformation_high}};

constexpr int least_message_level = 3; // tells what is wrong with a model

// The levels of the phases behind the eleven levels of the option; a text that is no number stands for 3.
static int set_verbose(o &options, const char *text)
{
    static constexpr int levels[] = {0, 5, 5, 10, 20, 30, 40, 50, 70, 90, 100};
    int level = 3;
    (void)read_integer(text, level);
    if (level < 0 || level >= static_cast<int>(std::size(levels)))
        return status_error;
    options.verbose_level = levels[level];
    options.message_level = std::max(levels[level], least_message_level);
    return status_ok;
}

static int set_tags(o &options, const char *text)
{
    TRY(option_set_fidelity(text, options.respect_tags, options.clear_tags));
    if (!options.clear_tags)
        options.ignore_tags = !options.respect_tags;
    return status_ok;
}

static int set_required_entities(o &options, const char *text)
{
    return option_set_fidelity(text, options.respect_required_entities, options.clear_required_entities);
}

static int set_create_tag(o &options, const char *text)
{
    const int status = option_parse(as::boolean, {}, text, options.create_tag_on_collision);
    options.propagate_tag_on_collapse = options.create_tag_on_collision;
    return status;
}

// What the session has under the same name stays with it: from a program `eps_nano_relative`, `tiny_edge_length`,
// `propagate_tag_on_collapse` and `max_number_of_threads` never come here.
static constexpr option<o> table[] = {
    option_heading<o>("CAD preprocessing"),
    {"closed_geometry", "", as::boolean, &o::closed_geometry, readable,
     "With `manifold_geometry`: go on until no edge belongs to one face alone."},
    {"manifold_geometry", "", as::boolean, &o::manifold_geometry, readable,
     "With `process_3d_topology`: sew with growing tolerances, up to 0.005r, until no edge belongs to more than two "
     "faces, and remove faces that hang on such edges."},
    {"discard_input_topology", "", as::boolean, &o::discard_input_topology, readable,
     "Forget which faces of the CAD share edges: `process_3d_topology` finds it out anew."},
    {"discard_input_2d_topology", "", as::boolean, &o::discard_input_2d_topology, readable,
     "Forget how the edges of a face follow each other and find it out anew."},
    {"process_topology", "", as::low_bit, &o::process_topology, 0,
     "Repair the CAD at all; without it the CAD is meshed as it is."},
    {"process_2d_topology", "", as::boolean, &o::process_2d_topology, readable,
     "Repair the boundary of every face in its parameter plane. Without it `discard_input_2d_topology` must be off "
     "too, and the ends of edges need their ids there."},
    {"process_3d_topology", "", as::boolean, &o::process_3d_topology, readable,
     "Sew faces along edges that lie close, unless they are required."},
    {"fix_topology", "", as::low_bit, &o::fix_topology, 0,
     "After the sewing, collapse thin parts of faces and sew again."},
    {"eps_sewing", "eps_xyz_global_absolute", as::absolute_length, &o::sewing_tolerance, 0,
     "`sewing_tolerance` as a length only."},
    {"sewing_tolerance", "eps_sewing_relative eps_xyz_global", as::length, &o::sewing_tolerance, readable,
     "Edges closer than this are sewn. A share of the model needs the `r`, also as `eps_sewing_relative`."},
    {"sewing_tolerance_discrete", "", as::length, &o::sewing_tolerance_discrete, readable,
     "Edges closer than this are sewn where faces of a CAD are given as meshes."},
    {"merge_edges", "", as::boolean, &o::merge_edges, readable, "Join edges that continue each other smoothly."},
    {"remove_tiny_uv_edges", "", as::boolean, &o::remove_tiny_uv_edges, readable,
     "Remove edges that are tiny in the parameter plane of their face."},
    {"eps_nano_relative", "eps_nano_xyz_global", as::relative_length, &o::eps_nano, 0,
     "`eps_nano` relative to the model; a length set before wins."},
    {"eps_nano", "eps_nano_xyz_global_absolute", as::absolute_length, &o::eps_nano, 0,
     "Imposed points nearer to the end of an edge stand on it."},
    {"tiny_edge_length", "", as::length, &o::eps_nano, 0, "`eps_nano` in either form."},
    {"remove_duplicate_cad_faces", "", as::boolean, &o::remove_duplicate_cad_faces, readable,
     "Of faces that lie on each other between the same edges keep one."},
    {"discard_input_sliver_patches", "", as::boolean, &o::discard_input_sliver_patches, readable,
     "Leave alone the faces that the CAD marks as slivers."},
    {"process_sliver_patches_recognition", "", as::boolean, &o::process_sliver_patches_recognition, readable,
     "Look for faces that are mere slivers and remove them."},
    {"sliver_patches_tolerance", "", as::length, &o::sliver_patches_tolerance, readable, "Largest width of a sliver."},
    {"eps_sliver_shape_factor", "", as::real, &o::eps_sliver_shape_factor, readable,
     "Largest width of a sliver in relation to its length."},
    {"periodic_tolerance", "", as::length, &o::periodic_tolerance, readable,
     "How far periodic faces and edges may lie from each other's images; 0.00001r unless given."},
    {"periodic_tolerance_relative", "", as::relative_length, &o::periodic_tolerance, 0,
     "`periodic_tolerance` relative to the model; a length set before wins."},
    {"periodic_split_tolerance", "", as::length, &o::periodic_split_tolerance, 0,
     "An edge is split where a corner of its periodic image lies farther than this from its own; 0.0001r unless "
     "given."},
    {"periodic_split_tolerance_relative", "", as::relative_length, &o::periodic_split_tolerance, 0,
     "`periodic_split_tolerance` relative to the model."},
    {"tags", "", as::keyword, &o::respect_tags, readable, "What happens to the tags of the CAD.", option_fidelity_words,
     set_tags, [](const o &v) { return option_fidelity_text(v.respect_tags, v.clear_tags); }},
    {"required_entities", "", as::keyword, &o::respect_required_entities, readable,
     "What happens to the required entities of the CAD.", option_fidelity_words, set_required_entities,
     [](const o &v) { return option_fidelity_text(v.respect_required_entities, v.clear_required_entities); }},
    {"create_tag_on_collision", "", as::boolean, &o::create_tag_on_collision, readable,
     "Entities with different tags that become one get a tag for the set.", no_words, set_create_tag},
    {"propagate_tag_on_collapse", "", as::low_bit, &o::propagate_tag_on_collapse, 0,
     "What remains of a removed entity keeps its tag."},
    {"ridge_angle", "", as::real, &o::ridge_angle, readable,
     "Degrees between two triangles of an input mesh from which on their edge is a ridge."},
    {"compute_ridges", "", as::boolean, &o::compute_ridges, readable, "Look for ridges in an input mesh."},
    {"deformation_control_level", "", as::keyword, &o::deformation_control_level, 0,
     "How strictly faces made from an input mesh are kept from being stretched; high makes more and smaller ones.",
     deformations},
    {"use_legacy_curvature_approximation", "", as::low_bit, &o::use_legacy_curvature_approximation, 0,
     "The older estimate of the curvature of an input mesh."},
    {"input_mesh_resolution_length", "", as::real, &o::input_mesh_resolution_length, 0,
     "Square of the length below which the details of an input mesh are noise; 0 for none."},
    {"max_size", "", as::length, &o::max_size, 0, "Largest element, for faces made from a mesh."},
    {"cad_kernel", "", as::lenient_keyword, &o::quarn_kernel, 0,
     "The CAD kernel behind the model, where the preprocessing knows its ways.", kernels},
    {"use_tessellation_on_missing_patch", "", as::boolean, &o::use_tessellation_on_missing_patch, 0,
     "Keep the tessellation of a face that cannot be meshed."},
    {"ignore_3d_curve_issue", "", as::boolean, &o::ignore_3d_curve_issue, 0,
     "Go on when the function of an edge in space fails."},
    {"relax_precision", "", as::low_bit, &o::relax_precision, 0, "Sample curves more coarsely."},
    {"enhance_precision", "", as::boolean, &o::enhance_precision, 0, "Sample curves more finely."},
    {"eps_topo", "", as::real, &o::eps_topo, 0, "Margin of the search for close edges."},
    {"eps_uv_local", "", as::real, &o::eps_uv_local, 0, "Kept for old programs; without effect."},
    {"eps_xyz_local", "", as::real, &o::eps_xyz_local, 0, "Kept for old programs; without effect."},
    {"max_number_of_threads", "", as::integer, &o::max_number_of_threads, readable, "Threads of the preprocessing."},
    {"progress_max", "", as::integer, &o::progress_max, 0,
     "Set by the mesher itself: the share of the preprocessing in the progress."},
    {"verbose", "", as::integer, &o::verbose_level, 0, "How much the preprocessing says, 0 to 10.", no_words,
     set_verbose},
    {"valid", "", as::integer, &o::valid, 0, "Send the counters that validate a run."},
    {"debug", "", as::boolean, &o::debug, readable, "Write debug files."},
    {"debug_directory", "", as::first_word, &o::debug_directory, 0, "Directory of the debug files.", no_words, nullptr,
     [](const o &v) { return v.debug_path(); }},
};

std::span<const option<kordo_options>> kordo_option_table()
{
    return table;
}

int kordo_set_param(kordo_process *process, const char *key, const char *value)
{
    if (!process || !key || !value)
        return status_error;
    const option<o> *row = option_to_set(kordo_option_table(), key);
    return row ? option_set(*row, process->options, value) : status_error;
}

int orvel_kordo_get_param(orvel_kordo_process *process, const char *key, char *buffer)
{
    if (!process || !key || !buffer)
        return status_error;
    const option<o> *row = option_to_read(kordo_option_table(), key);
    char text[option_text_size];
    if (!row || option_get(*row, process->options, text) != status_ok)
        return status_error;
    std::strcpy(buffer, text);
    return status_ok;
}
