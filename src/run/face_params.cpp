// Sets a patch mesher up for one face: callbacks, the box of its parameter plane, the options of the run as text
// parameters, and the boundary, of the whole face or of the part of it that a gradation changed.

#include "run/surface_mesher.h"

#include "facemesh/patch_mesher.h"
#include "foundation/text.h"
#include "sizing/cad_properties.h"
#include "sizing/process.h"
#include "sizing/size_background.h"
#include "sizing/size_callbacks.h"

namespace
{

// Sets text parameters until one is refused.
struct parameter_setter {
    patch_mesher &mesher;
    int status = status_ok;

    template <class value> void set(const char *key, const char *format, const value &v)
    {
        char text[64];
        format_text(text, format, v);
        if (status == status_ok)
            status = patch_mesher_set_param(&mesher, key, text);
    }
    void set(const char *key, const char *text) { set(key, "%s", text); }
};

} // namespace

// With a previous mesh the points may lie where that mesh does, else where the surface is defined.
static int set_box(dcm_face &face, patch_mesher &mesher, parameter_setter &parameters)
{
    if (face.background) {
        vec2 min, max;
        TRY(size_background_locator_build(*face.background, min, max));
        mesher.umin = min.x;
        mesher.vmin = min.y;
        mesher.umax = max.x;
        mesher.vmax = max.y;
        parameters.set("discrete", "1");
        return status_ok;
    }
    double u[2], v[2];
    TRY(orvel_cad_face_get_surface_parametric_range(face.cad, u, v));
    mesher.umin = u[0];
    mesher.umax = u[1];
    mesher.vmin = v[0];
    mesher.vmax = v[1];
    return status_ok;
}

// Only a part of a triangle face is remeshed when the gradation changed few of its points.
static bool is_partial(const dcm_face &face)
{
    constexpr int box_corners = 4;
    constexpr double most_changed = 0.6; // share of the points
    const veldra_process &run = *face.model->run;
    if (run.pass <= 2 || !(face.flags & dcm_face_traced) || (face.flags & dcm_face_both_sides) || !face.background ||
        face.layer_count() > 0 || face.changed_points < 1 || face.wants_quads())
        return false;
    for (const dcm_edge &edge : face.edges)
        if (edge.flags & dcm_edge_degenerated)
            return false; // around a pole the new elements must fit together beyond the plane of the parameters
    const int previous = face.background->mesh->vertex_count - box_corners;
    return previous != 0 && static_cast<double>(face.changed_points) / previous < most_changed;
}

static void set_element_parameters(const dcm_face &face, parameter_setter &parameters)
{
    const veldra_process &run = *face.model->run;
    const veldra_params &params = run.params;
    if (face.wants_full_quads()) {
        parameters.set("element_generation", "full_quad");
    } else if (face.wants_quads()) {
        parameters.set("element_generation", "quad_dominant");
        parameters.set("quadrilateral_equiangle_skew", "%e", params.quadrilateral_equiangle_skew);
        if (params.avoid_triangles_near_boundary) {
            parameters.set("avoid_triangles_near_boundary", "1");
            parameters.set("quadrilateral_near_boundary_equiangle_skew", "%e",
                           params.quadrilateral_near_boundary_equiangle_skew);
        }
    }
    if (face.wants_quads())
        parameters.set("quadrilateral_planarity_threshold_value", "%e", params.quadrilateral_planarity_threshold_value);
    if (!(run.flags & run_optimise))
        parameters.set("optimise", "0");
    if (const int mode = run.tight_uv_mode())
        parameters.set("tight_uv_mode", mode == 1 ? "1" : "2");
    if (run.flags & run_rectangle_triangles) { // halves of quadrangles
        parameters.set("element_generation", "quad_dominant");
        parameters.set("generate_rectangle_triangles", "1");
        parameters.set("quadrilateral_equiangle_skew", "%e", params.quadrilateral_equiangle_skew);
        parameters.set("quadrilateral_planarity_threshold_value", "%e", params.quadrilateral_planarity_threshold_value);
    }
    if (face.flags & dcm_face_seam)
        parameters.set("has_periodicity", "1");
    parameters.set("du2", "%e", face.measures.du2);
    parameters.set("dv2", "%e", face.measures.dv2);
    parameters.set("optimisation_level", "%ld", run.optimisation_level);
    constexpr double any_ratio = 1e30;
    if (params.anisotropic())
        parameters.set("anisotropic_ratio", "%e", params.anisotropy > 0 ? 1 / params.anisotropy : any_ratio);
}

int surface_mesher_set_face_params(dcm_face &face, patch_mesher &mesher)
{
    veldra_process &run = *face.model->run;
    const veldra_params &params = run.params;
    if (run.message) {
        mesher.message = run.message;
        mesher.message_data = run.message_data;
    }
    if (run.interrupt) {
        mesher.interrupt = run.interrupt;
        mesher.interrupt_data = run.interrupt_data;
    }
    TRY(orvel_cad_face_get_surf(face.cad, &mesher.surface, &mesher.surface_data));
    parameter_setter parameters{mesher};
    TRY(set_box(face, mesher, parameters));
    if (params.anisotropic())
        mesher.flags |= patch_anisotropic;
    mesher.size = params.anisotropic() ? size_aniso_at_point : size_iso_at_point;
    mesher.size_data = &face;
    mesher.size_everywhere = params.anisotropic() ? 0 : size_iso_everywhere(face);
    parameters.set("respect_chordal_error", "%ld", params.force_chordal_error);
    parameters.set("max_size", "%.17g", face.model->forced_max_size);
    if (run.flags & run_resilient)
        parameters.set("resilient_mode", "1");
    if (run.meshflow && face.background) {
        TRY(size_meshflow_field_propagate(*face.background));
        parameters.set("meshflow", "1");
    }
    TRY(parameters.status);

    const bool partial = is_partial(face);
    face.flags = partial ? face.flags | dcm_face_partial : face.flags & ~dcm_face_partial;
    const int status =
        partial ? surface_mesher_export_boundary_alt(face, mesher) : surface_mesher_export_boundary(face, mesher);
    if (status != status_ok) {
        veldra_message_format(run, "Problem while exporting the boundary mesh of face with id %ld\n",
                              cad_known_id(face.cad));
        return status;
    }

    set_element_parameters(face, parameters);
    if (face.wants_full_quads() || (face.flags & dcm_face_some_triangles))
        mesher.flags |= patch_count_folded;
    if (face.layer_count() > 0) {
        mesher.layer_count = face.layer_count();
        mesher.layer_specs = face.layers.data;
    }
    return parameters.status;
}
