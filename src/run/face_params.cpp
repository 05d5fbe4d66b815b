// Sets a patch mesher up for one face: callbacks, the box of its parameter plane, the options of the run as its
// settings, and the boundary, of the whole face or of the part of it that a gradation changed.

#include "run/surface_mesher.h"

#include "facemesh/patch_mesher.h"
#include "foundation/text.h"
#include "sizing/cad_properties.h"
#include "sizing/process.h"
#include "sizing/size_background.h"
#include "sizing/size_callbacks.h"

// With a previous mesh the points may lie where that mesh does, else where the surface is defined.
static int set_box(dcm_face &face, patch_mesher &mesher)
{
    if (face.background) {
        vec2 min, max;
        TRY(size_background_locator_build(*face.background, min, max));
        mesher.umin = min.x;
        mesher.vmin = min.y;
        mesher.umax = max.x;
        mesher.vmax = max.y;
        mesher.discrete = 1;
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
    constexpr double most_changed = 0.6; // share of the points
    const veldra_process &run = *face.model->run;
    if (run.pass <= 2 || !(face.flags & dcm_face_traced) || (face.flags & dcm_face_both_sides) || !face.background ||
        face.layer_count() > 0 || face.changed_points < 1 || face.wants_quads())
        return false;
    for (const dcm_edge &edge : face.edges)
        if (edge.flags & dcm_edge_degenerated)
            return false; // around a pole the new elements must fit together beyond the plane of the parameters
    const int previous = face.background->mesh->vertex_count - mesh2d_box_corners;
    return previous != 0 && static_cast<double>(face.changed_points) / previous < most_changed;
}

static void set_element_settings(const dcm_face &face, patch_mesher &mesher)
{
    const veldra_process &run = *face.model->run;
    const veldra_params &params = run.params;
    if (face.wants_full_quads()) {
        format_text(mesher.element_generation, "full_quad");
    } else if (face.wants_quads()) {
        format_text(mesher.element_generation, "quad_dominant");
        mesher.quadrilateral_equiangle_skew = run.quadrilateral_equiangle_skew * radians;
        if (run.avoid_triangles_near_boundary) {
            mesher.avoid_triangles_near_boundary = 1;
            mesher.quadrilateral_near_boundary_equiangle_skew =
                run.quadrilateral_near_boundary_equiangle_skew * radians;
        }
    }
    if (face.wants_quads())
        mesher.quadrilateral_planarity_threshold_value = run.quadrilateral_planarity_threshold_value * radians;
    mesher.optimise = run.optimisation;
    mesher.tight_uv_mode = std::min(run.tight_uv_mode, 2);
    if (run.generate_rectangle_triangles) { // halves of quadrangles
        format_text(mesher.element_generation, "quad_dominant");
        mesher.generate_rectangle_triangles = 1;
        mesher.quadrilateral_equiangle_skew = run.quadrilateral_equiangle_skew * radians;
        mesher.quadrilateral_planarity_threshold_value = run.quadrilateral_planarity_threshold_value * radians;
    }
    mesher.has_periodicity = (face.flags & dcm_face_seam) != 0;
    mesher.du2 = face.measures.du2;
    mesher.dv2 = face.measures.dv2;
    mesher.optimisation_level = run.optimisation_level;
    constexpr double any_ratio = 1e30;
    if (params.anisotropic())
        mesher.anisotropic_ratio = params.anisotropy > 0 ? 1 / params.anisotropy : any_ratio;
}

int surface_mesher_set_face_params(dcm_face &face, patch_mesher &mesher)
{
    veldra_process &run = *face.model->run;
    const veldra_params &params = run.params;
    mesher.set_listener(run);
    TRY(orvel_cad_face_get_surf(face.cad, &mesher.surface, &mesher.surface_data));
    TRY(set_box(face, mesher));
    if (params.anisotropic())
        mesher.flags |= patch_anisotropic;
    mesher.size = params.anisotropic() ? size_aniso_at_point : size_iso_at_point;
    mesher.size_data = &face;
    mesher.respect_chordal_error = params.force_chordal_error;
    mesher.max_size = face.model->forced_max_size;
    mesher.resilient_mode = run.resilient_mode;
    if (run.optimise_meshflow && face.background) {
        TRY(size_meshflow_field_propagate(*face.background));
        mesher.meshflow = 1;
    }

    const bool partial = is_partial(face);
    face.flags = partial ? face.flags | dcm_face_partial : face.flags & ~dcm_face_partial;
    const int status =
        partial ? surface_mesher_export_boundary_alt(face, mesher) : surface_mesher_export_boundary(face, mesher);
    if (status != status_ok) {
        veldra_message_format(run, "Problem while exporting the boundary mesh of face with id %ld\n",
                              cad_known_id(face.cad));
        return status;
    }

    set_element_settings(face, mesher); // these and the sizes depend on what the boundary allows
    mesher.size_everywhere = params.anisotropic() ? 0 : size_iso_everywhere(face);
    if (face.wants_full_quads() || (face.flags & dcm_face_some_triangles))
        mesher.flags |= patch_count_folded;
    if (face.layer_count() > 0) {
        mesher.layer_spec_count = face.layer_count();
        mesher.layer_specs = face.layers.data;
    }
    return status_ok;
}
