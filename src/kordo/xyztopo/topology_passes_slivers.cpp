// Faces that are mere slivers: long strips without a width, which the caller declares or the shape gives away. Their
// two long sides are sewn to each other, and what is folded onto itself then is no face any more.
#include "kordo/xyztopo/topology_passes.h"

#include "foundation/geometry.h"
#include "kordo/core/face_discard.h"
#include "kordo/core/face_geometry.h"
#include "kordo/core/model_build.h"
#include "kordo/xyztopo/sewing.h"
#include "sizing/cad_properties.h"

#include <numbers>

// ---- Recognition ----

struct boundary_length {
    int curves = 0;
    double length = 0;
};

static boundary_length boundary_of(const kordo_face &face)
{
    boundary_length boundary;
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_has_length(curve) || !(curve->flags & kordo_curve_boundary) ||
            curve->flags & (kordo_curve_point_curve | kordo_curve_seam))
            continue;
        boundary.curves++;
        for (int i = curve->first_sample; i < curve->last_sample; i++)
            boundary.length += length(curve->samples[i + 1].xyz - curve->samples[i].xyz);
    }
    return boundary;
}

static double area_of(const d2d &triangulation)
{
    double area = 0;
    const auto corner = [&](const d2d_triangle &t, int k) -> const vec3 & {
        return triangulation.vertices[t.vertices[k]].xyz;
    };
    for (int i = 1; i <= triangulation.triangle_count(); i++) {
        const d2d_triangle &t = triangulation.triangles[i];
        if (t.vertices[0] && !t.exterior)
            area += triangle_area_3d(corner(t, 0), corner(t, 1), corner(t, 2));
    }
    return area;
}

// The same from the surface's own stretch. On a surface that closes, the corners of a triangle may lie on one line in
// space although it covers much of the face.
static double area_on_surface(const kordo_face &face, const d2d &triangulation)
{
    constexpr double near = 2.0 / 3, far = 1.0 / 6; // of the corners, where the stretch is looked at
    double area = 0;
    for (int i = 1; i <= triangulation.triangle_count(); i++) {
        const d2d_triangle &t = triangulation.triangles[i];
        if (!t.vertices[0] || t.exterior)
            continue;
        vec2 corners[3];
        for (int k = 0; k < 3; k++)
            for (int axis = 0; axis < 2; axis++)
                corners[k][axis] = (triangulation.vertices[t.vertices[k]].uv[axis] - triangulation.offset[axis]) /
                                   triangulation.scale[axis];
        const double share = std::abs(triangle_signed_area_2d(corners[0], corners[1], corners[2])) / 3;
        for (int k = 0; k < 3; k++) {
            const vec2 uv = near * corners[k] + far * (corners[(k + 1) % 3] + corners[(k + 2) % 3]);
            vec3 xyz, du, dv;
            if (orvel_cad_face_surface(face.cad_face, uv.data(), xyz.data(), du.data(), dv.data(), nullptr, nullptr,
                                       nullptr) == status_ok)
                area += share * length(cross(du, dv));
        }
    }
    return area;
}

// The area is compared with that of a disc of the same perimeter: 1 for a disc, about pi w / l for a strip.
static int is_sliver_patch(kordo_face &face, double threshold, bool &sliver)
{
    sliver = false;
    if (!(threshold > 0))
        return status_error;
    const boundary_length boundary = boundary_of(face);
    if (boundary.curves < 2 || boundary.length == 0)
        return status_ok;
    owned<d2d> &triangulation = face.surface_analysis.triangulation;
    const bool borrowed = static_cast<bool>(triangulation);
    if (!borrowed)
        TRY(kordo_face_triangulate_uv(face));
    if (!triangulation)
        return status_error;
    if (triangulation->rejected_vertices.count || triangulation->rejected_edges.count) {
        kordo_trace(*face.model, 100, "fid %i del nvc %i nec %i \n", face.face_id,
                    triangulation->rejected_vertices.count, triangulation->rejected_edges.count);
        sliver = true; // its sides are too close to be told apart
    } else {
        // No area at all is left when the short sides were collapsed before.
        const double least = threshold * boundary.length * boundary.length / (4 * std::numbers::pi);
        sliver = area_of(*triangulation) < least && area_on_surface(face, *triangulation) < least;
    }
    if (!borrowed)
        triangulation.reset();
    return status_ok;
}

static int recognise(kordo_face &face, const kordo_options &options, bool &sliver)
{
    sliver = false;
    if (!options.discard_input_sliver_patches) {
        int32_t declared = 0;
        (void)orvel_cad_face_query_property(face.cad_face, cad_face_sliver, &declared);
        sliver = declared != 0;
        if (sliver)
            kordo_trace(*face.model, 100, "CAD face with id %i is declared as a sliver patch \n", face.face_id);
    }
    if (sliver || !options.process_sliver_patches_recognition)
        return status_ok;
    TRY(is_sliver_patch(face, options.eps_sliver_shape_factor, sliver));
    if (sliver)
        kordo_trace(*face.model, 100, "CAD face with id %i is detected as a sliver patch \n", face.face_id);
    return status_ok;
}

int kordo_recognise_sliver_patches(kordo_model &model, int &count)
{
    const kordo_options &options = model.process->options;
    if (options.discard_input_sliver_patches && !options.process_sliver_patches_recognition)
        return status_error;
    model.process->working_mode = kordo_mode_sliver_recognition;
    count = 0;
    for (kordo_face *face : model.faces) {
        bool sliver = false;
        if (!kordo_face_is_present(face))
            continue;
        TRY(recognise(*face, options, sliver));
        if (sliver)
            face->flags |= kordo_face_sliver;
        count += sliver;
    }
    return status_ok;
}

// ---- Removal ----

// Whether every edge of the face occurs twice in it.
static int is_folded(const kordo_model &model, const kordo_face &face, id_map &uses, bool &folded)
{
    folded = false;
    hash_clear(uses);
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_has_length(curve) || curve->flags & (kordo_curve_seam | kordo_curve_point_curve))
            continue;
        const kordo_xyz_edge *edge = model.xyz_edges[curve->xyz_edge_id];
        if (!edge || edge->id == 0)
            return status_error;
        const int entry = hash_insert(uses, edge->id, 0);
        TRY(hash_stored(entry));
        uses.value(entry)++;
    }
    for (int i = 1; i <= uses.count(); i++)
        if (uses.value(i) < 2)
            return status_ok;
    folded = true;
    return status_ok;
}

static int discard_collapsed_slivers(kordo_model &model)
{
    constexpr int buckets = 31;
    id_map uses;
    TRY(id_map_resize(uses, buckets, buckets));
    for (kordo_face *face : model.faces) {
        bool folded = false;
        if (!kordo_face_is_present(face) || !(face->flags & kordo_face_sliver))
            continue;
        TRY(is_folded(model, *face, uses, folded));
        if (folded)
            TRY(kordo_face_discard(*face, kordo_discard_sliver));
    }
    return status_ok;
}

// Earlier passes found the two sides in conflict, since one face has both.
static void reopen_slivers(const kordo_model &model)
{
    for (const kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face) || !(face->flags & kordo_face_sliver))
            continue;
        for (const kordo_curve *curve : face->curves) {
            if (!kordo_curve_has_length(curve))
                continue;
            kordo_curve_xyz_edge(*curve).mark = 0;
            for (const int end : {kordo_first_end, kordo_last_end})
                kordo_curve_vertex(*curve, end).mark = 0;
        }
    }
}

static int sew_slivers(kordo_model &model)
{
    TRY(kordo_sew_sliver_ends_by_projection(model));
    return kordo_sew_overlapping_curves(model, kordo_mark_conflict);
}

int kordo_remove_sliver_faces(kordo_model &model)
{
    // In this order the nearest ends find each other first.
    static constexpr double stages[] = {0.01, 0.1};
    kordo_options &options = model.process->options;
    double &tolerance = options.sliver_patches_tolerance.absolute;
    const double wanted = tolerance;
    model.process->working_mode = kordo_mode_sliver;
    reopen_slivers(model);
    for (const double stage : stages) {
        tolerance = stage * wanted;
        kordo_trace(model, 30, "Current sliver patches tolerance : %e\n", tolerance);
        TRY(kordo_model_analyse_topology(model));
        for (kordo_face *face : model.faces)
            if (kordo_face_is_present(face) && face->flags & kordo_face_sliver)
                TRY(kordo_detect_degenerated_curves(*face));
        TRY(sew_slivers(model));
    }
    tolerance = wanted;
    kordo_trace(model, 20, "Current sliver patches tolerance : %e\n", tolerance);
    TRY(kordo_model_analyse_topology(model));
    TRY(sew_slivers(model));
    return discard_collapsed_slivers(model);
}
