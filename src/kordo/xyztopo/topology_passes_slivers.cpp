// Faces that are mere slivers: long strips without a width, which the caller declares or the shape gives away. Their
// two long sides are sewn to each other, and what is folded onto itself then is no face any more.
#include "kordo/xyztopo/topology_passes.h"

#include "foundation/geometry.h"
#include "kordo/core/face_discard.h"
#include "kordo/core/face_geometry.h"
#include "kordo/core/model_build.h"
#include "kordo/xyztopo/curve_measure.h"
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

// ---- Sides of walls ----

// Whether a place of the parameter plane lies in the domain of a face.
static bool is_inside(const kordo_face &face, const vec2 &uv)
{
    bool inside = false;
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_present(curve) || !(curve->flags & kordo_curve_boundary))
            continue;
        for (int k = curve->first_sample; k < curve->last_sample; k++) {
            const vec2 &a = curve->samples[k].uv, &b = curve->samples[k + 1].uv;
            if ((a.y > uv.y) != (b.y > uv.y) && uv.x < a.x + (uv.y - a.y) / (b.y - a.y) * (b.x - a.x))
                inside = !inside;
        }
    }
    return inside;
}

// The direction in space that leads from a curve into its face, beside the point p; zero when it can't be told.
static vec3 way_into_face(const kordo_curve &curve, const vec3 &p)
{
    constexpr double beside = 1e-3; // of a segment
    const kordo_place at = kordo_nearest_place(curve, p);
    if (curve.first_sample == curve.last_sample)
        return {};
    const curve_sample &a = curve.samples[at.segment], &b = curve.samples[at.segment + 1];
    const vec2 uv = 0.5 * (a.uv + b.uv), along = b.uv - a.uv;
    const vec2 left{-along.y, along.x}, inwards = is_inside(*curve.face, uv + beside * left) ? left : -1.0 * left;
    vec3 xyz, du, dv;
    if (orvel_cad_face_surface(curve.face->cad_face, uv.data(), xyz.data(), du.data(), dv.data(), nullptr, nullptr,
                               nullptr) != status_ok)
        return {};
    const vec3 edge = along.x * du + along.y * dv, way = inwards.x * du + inwards.y * dv;
    const vec3 across = way - dot(way, edge) / length2(edge) * edge;
    return length(across) > 0 ? across / length(across) : vec3{};
}

// The curve of another face on the same edge, or null.
static const kordo_curve *neighbour_at(const kordo_curve &curve)
{
    const kordo_curve *found = nullptr;
    kordo_all_curves_of_edge(*curve.face->model, kordo_curve_xyz_edge(curve), [&](const kordo_curve &other) {
        found = other.face != curve.face ? &other : nullptr;
        return !found;
    });
    return found;
}

// The narrow side of a thin wall: the two faces beside it run on the same way, and would lie on each other without it.
static bool is_side_of_wall(const kordo_face &face)
{
    constexpr double parallel = 0.99; // cosine
    const kordo_curve *sides[2] = {};
    for (const kordo_curve *curve : face.curves)
        if (kordo_curve_has_length(curve) && (!sides[0] || curve->xyz_length > sides[0]->xyz_length))
            sides[0] = curve;
    if (!sides[0] || sides[0]->first_sample == sides[0]->last_sample)
        return false;
    const curve_sample *middle = sides[0]->samples.data + (sides[0]->first_sample + sides[0]->last_sample - 1) / 2;
    const vec3 p = 0.5 * (middle[0].xyz + middle[1].xyz);
    double nearest2 = INFINITY;
    for (const kordo_curve *curve : face.curves) {
        if (curve == sides[0] || !kordo_curve_has_length(curve))
            continue;
        const double distance2 = kordo_nearest_place(*curve, p).distance2;
        if (distance2 < nearest2) {
            nearest2 = distance2;
            sides[1] = curve;
        }
    }
    const kordo_curve *a = neighbour_at(*sides[0]), *b = sides[1] ? neighbour_at(*sides[1]) : nullptr;
    return a && b && dot(way_into_face(*a, p), way_into_face(*b, p)) > parallel;
}

static int recognise(kordo_face &face, const kordo_options &options, bool &sliver)
{
    sliver = false;
    if (!options.discard_input_sliver_patches) {
        int32_t declared = 0;
        (void)orvel_cad_face_query_property(face.cad_face, cad_face_sliver, &declared);
        sliver = declared != 0 && !is_side_of_wall(face);
        if (sliver)
            kordo_trace(*face.model, 100, "CAD face with id %i is declared as a sliver patch \n", face.face_id);
    }
    if (sliver || !options.process_sliver_patches_recognition)
        return status_ok;
    TRY(is_sliver_patch(face, options.eps_sliver_shape_factor, sliver));
    sliver = sliver && !is_side_of_wall(face);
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
    TRY(hash_resize(uses, buckets, buckets));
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
