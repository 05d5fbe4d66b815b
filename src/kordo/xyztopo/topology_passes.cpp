// What the sewing could not join: thin parts of faces are collapsed and the rest sewn again, on demand at growing
// tolerances, until the model has no edge with more than two faces; and faces without a surface to mesh are removed.
#include "kordo/xyztopo/topology_passes.h"

#include "foundation/geometry.h"
#include "kordo/core/face_discard.h"
#include "kordo/core/model_build.h"
#include "kordo/xyztopo/collapse.h"
#include "kordo/xyztopo/sewing.h"

// What earlier passes have dealt with is left out, unless it was opened again.
static constexpr int untouched = kordo_mark_conflict | kordo_mark_complete;

// ---- Edges that a body does not have ----

struct edge_census {
    int free = 0;         // of one face
    int non_manifold = 0; // of more than two
};

// Counts the edges that are no edges of a body, and has the next sewing look at them again.
static edge_census reopen_edges(kordo_model &model)
{
    edge_census census;
    for (int id = 1; id <= model.xyz_edges.count(); id++) {
        kordo_curve *curve = model.edge_curve_refs[id].curve;
        kordo_xyz_edge *edge = model.xyz_edges[id];
        if (!kordo_curve_has_length(curve) || !edge || edge->id != id || edge->use_count == 2)
            continue;
        census.free += edge->use_count == 1;
        census.non_manifold += edge->use_count > 2;
        edge->mark = 0;
        for (const int end : {kordo_first_end, kordo_last_end})
            kordo_curve_vertex(*curve, end).mark = 0;
    }
    return census;
}

// A face that hangs on an edge of more than two faces, and on no edge of a body worth the name.
static bool hangs_on_others(const kordo_model &model, const kordo_face &face)
{
    constexpr double negligible = 0.5; // of the sewing tolerance
    const double shortest = negligible * model.process->options.sewing_tolerance.absolute;
    bool hangs = false;
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_present(curve))
            continue;
        const int uses = kordo_curve_xyz_edge(*curve).use_count;
        if (uses == 2 && curve->xyz_length > shortest)
            return false;
        hangs |= uses > 2;
    }
    return hangs;
}

static int remove_hanging_faces(kordo_model &model)
{
    for (kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face) || kordo_face_in_periodicity(*face) || !hangs_on_others(model, *face))
            continue;
        kordo_trace(model, 10, " removing face %ld to make it manifold\n", face->face_id);
        TRY(kordo_face_discard(*face, kordo_discard_optimised));
    }
    return status_ok;
}

// ---- The passes ----

int kordo_keep_single_faces(kordo_model &model)
{
    const int removed = model.removed_duplicate_count;
    TRY(kordo_remove_duplicate_faces(model));
    const bool sewn = model.process->options.process_3d_topology && model.removed_duplicate_count > removed;
    return sewn ? kordo_close_self_periodic_faces(model) : status_ok;
}

static double sewing_tolerance(const kordo_model &model)
{
    return model.process->options.sewing_tolerance.absolute;
}

static int collapse_and_sew(kordo_model &model, bool manifold)
{
    constexpr int rounds = 5;
    for (int i = 0; i < rounds; i++) {
        int collapsed = 0;
        kordo_trace(model, 20, "Processing topology...substep 1-%ld (%e - %e) ...\n", i, sewing_tolerance(model),
                    sewing_tolerance(model) / model.diagonal);
        TRY(carry_on(kordo_collapse_thin_curves(model, manifold, collapsed)));
        if (collapsed == 0)
            break;
        reopen_edges(model);
        kordo_trace(model, 20, "Processing topology...substep 2-%ld...\n", i);
        TRY(carry_on(kordo_sew_curve_ends_by_projection(model, untouched)));
        kordo_trace(model, 20, "Processing topology...substep 3-%ld...\n", i);
        TRY(carry_on(kordo_sew_overlapping_curves(model, untouched)));
    }
    return status_ok;
}

// Lets the tolerances grow for a pass; false when the one for surfaces is at its bound.
static bool grow_tolerances(kordo_model &model)
{
    constexpr double growth = 1.21, largest = 0.005; // the latter of the model's diagonal
    const double bound = largest * model.diagonal;
    double &sewing = model.process->options.sewing_tolerance.absolute;
    double &discrete = model.process->options.sewing_tolerance_discrete.absolute;
    if (sewing * growth >= bound)
        return false;
    sewing *= growth;
    if (discrete * growth < bound)
        discrete *= growth;
    return true;
}

static int manifold_pass(kordo_model &model, int pass, const edge_census &census, int &result)
{
    constexpr int most_rounds = 100;
    kordo_trace(model, 20, "Processing topology...pass %ld substep 1 (%e - %e)...\n", pass, sewing_tolerance(model),
                sewing_tolerance(model) / model.diagonal);
    TRY(carry_on(kordo_sew_curve_ends_by_projection(model, untouched)));
    kordo_trace(model, 20, "Processing topology...pass %ld substep 2...\n", pass);
    TRY(carry_on(kordo_sew_overlapping_curves(model, untouched)));
    kordo_trace(model, 20, "Processing topology...pass %ld substep 3...\n", pass);
    TRY(carry_on(kordo_close_self_periodic_faces(model)));
    for (int i = 0; i < most_rounds; i++) {
        int collapsed = 0;
        kordo_trace(model, 20, "Processing topology...pass %ld substep 4-%ld...\n", pass, i);
        TRY(carry_on(result = kordo_collapse_thin_curves(model, true, collapsed)));
        if (collapsed == 0)
            break;
        kordo_trace(model, 20, "Processing topology...pass %ld substep 4a-%ld...\n", pass, i);
        TRY(carry_on(kordo_sew_curve_ends_by_projection(model, untouched)));
        kordo_trace(model, 20, "Processing topology...pass %ld substep 4b-%ld...\n", pass, i);
        TRY(carry_on(kordo_sew_overlapping_curves(model, untouched)));
        kordo_trace(model, 20, "Processing topology...pass %ld substep 4c-%ld...\n", pass, i);
        TRY(carry_on(result = kordo_close_self_periodic_faces(model)));
    }
    if (model.process->options.remove_duplicate_cad_faces) {
        kordo_trace(model, 20, "Processing topology...pass %ld substep 5...\n", pass);
        TRY(carry_on(kordo_keep_single_faces(model)));
    }
    if (census.non_manifold > 0) {
        kordo_trace(model, 20, "Processing topology...pass %ld substep 6...\n", pass);
        TRY(remove_hanging_faces(model));
    }
    return status_ok;
}

int kordo_process_topology(kordo_model &model, int manifold, int closed)
{
    constexpr int most_passes = 100;
    kordo_options &options = model.process->options;
    kordo_trace(model, 20, "Processing topology...substep 0-%ld (%e - %e) ...\n", 0, sewing_tolerance(model),
                sewing_tolerance(model) / model.diagonal);
    TRY(carry_on(kordo_close_self_periodic_faces(model)));
    TRY(collapse_and_sew(model, manifold));
    kordo_trace(model, 20, "Processing topology...substep 4...\n");
    int result = kordo_close_self_periodic_faces(model);
    TRY(carry_on(result));
    if (options.remove_duplicate_cad_faces) {
        kordo_trace(model, 20, "Processing topology...substep 5...\n");
        TRY(carry_on(kordo_keep_single_faces(model)));
    }
    edge_census census = reopen_edges(model);
    for (int pass = 1; pass <= most_passes && manifold; pass++) {
        if (census.non_manifold == 0 && !(closed && census.free > 0))
            break;
        if (options.debug)
            TRY(carry_on(kordo_model_analyse_topology(model)));
        if (!grow_tolerances(model))
            break;
        TRY(manifold_pass(model, pass, census, result));
        census = reopen_edges(model);
    }
    if (manifold && closed && census.free > 0)
        kordo_trace(model, 0, "The geometry is not closed : %ld CAD edges belong to one CAD face alone\n", census.free);
    return result;
}

// ---- Null faces ----

// What is left of a face's boundary.
struct face_rest {
    int count = 0;
    const kordo_curve *curves[2] = {};
};

static face_rest rest_of(const kordo_face &face)
{
    face_rest rest;
    for (const kordo_curve *curve : face.curves)
        if (kordo_curve_is_present(curve)) {
            if (rest.count < 2)
                rest.curves[rest.count] = curve;
            rest.count++;
        }
    return rest;
}

// One curve that goes straight from one place of the parameter plane to another encloses nothing.
static bool is_straight_in_uv(const kordo_curve &curve)
{
    constexpr double nearly_all = 0.99;
    const double chord = length(kordo_curve_end(curve, 1).uv - kordo_curve_end(curve, 0).uv);
    return chord > nearly_all * curve.uv_length;
}

// The area between a place and a curve, signed.
static double swept_area(const kordo_curve &curve, const vec2 &from)
{
    double area = 0;
    for (int i = curve.first_sample; i < curve.last_sample; i++)
        area += triangle_signed_area_2d(from, curve.samples[i].uv, curve.samples[i + 1].uv);
    return area;
}

// Whether two curves make a loop round some area. A closed surface that was slit open to lie in the parameter plane is
// bounded by nothing but the two banks of the slit, which are one edge.
static bool enclose_area(const kordo_curve &a, const kordo_curve &b)
{
    constexpr double negligible = 1e-3; // of the squared length
    const auto point = [](const kordo_curve &curve, int end) { return kordo_curve_uv_point(curve, end).id; };
    const bool same_way = point(a, 0) == point(b, 0) && point(a, 1) == point(b, 1);
    if (!same_way && (point(a, 0) != point(b, 1) || point(a, 1) != point(b, 0)))
        return false;
    const vec2 from = kordo_curve_end(a, 0).uv;
    const double area = swept_area(a, from) + (same_way ? -1 : 1) * swept_area(b, from);
    return std::fabs(area) > negligible * a.uv_length * b.uv_length;
}

int kordo_remove_null_faces(kordo_model &model)
{
    for (kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face))
            continue;
        if (face->flags & kordo_face_to_discard) {
            TRY(kordo_face_discard(*face, kordo_discard_undefined_curves));
            model.removed_face_collapsed_count++;
            continue;
        }
        const char *periodic = kordo_face_in_periodicity(*face) ? "periodic" : "";
        const face_rest rest = rest_of(*face);
        bool counted = true;
        if (rest.count == 0) {
            kordo_trace(model, 20, " removing null %s face %ld \n", periodic, face->face_id);
        } else if (rest.count == 1) {
            if (kordo_curve_vertex(*rest.curves[0], 0).id != kordo_curve_vertex(*rest.curves[0], 1).id)
                kordo_trace(model, 20, " Warning : lone not closed curve curve defines %s face %ld \n", periodic,
                            face->face_id);
            if (!is_straight_in_uv(*rest.curves[0]))
                continue;
            kordo_trace(model, 20, " removing null1 %s face %ld \n", periodic, face->face_id);
            counted = false;
        } else if (rest.count == 2 &&
                   kordo_curve_xyz_edge(*rest.curves[0]).id == kordo_curve_xyz_edge(*rest.curves[1]).id &&
                   !enclose_area(*rest.curves[0], *rest.curves[1])) {
            kordo_trace(model, 20, " removing null2 %s face %ld \n", periodic, face->face_id);
        } else {
            continue;
        }
        TRY(kordo_face_discard(*face, kordo_discard_optimised));
        model.removed_face_collapsed_count += counted;
    }
    return status_ok;
}
