// The order in which the repairs of one face's parameter plane run, several of them more than once, since each leaves
// work for the others. A face of a periodic surface is first brought into one window of the period and its curves are
// cut at the border of the window; its loops are closed along the borders later.
//
// Few steps say whether they succeeded: a face is judged by its boundary alone, closed or not.
#include "kordo/uvtopo/uv_domain.h"

#include "kordo/core/face_discard.h"
#include "kordo/core/identities.h"
#include "kordo/core/model_check.h"
#include "kordo/uvtopo/closure.h"
#include "kordo/uvtopo/period_window.h"
#include "kordo/uvtopo/sides.h"
#include "kordo/uvtopo/uv_cleaning.h"
#include "kordo/uvtopo/uv_cleaning_ends.h"
#include "kordo/uvtopo/uv_corrections.h"
#include "kordo/uvtopo/uv_domain_cuts.h"
#include "kordo/uvtopo/uv_range.h"
#include "kordo/xyztopo/curve_measure.h"

#include <algorithm>

constexpr int error_text = -1;                                    // code of a message
constexpr double longer_than_period = 1 + 2 * kordo_border_slack; // in periods

// Only exhausted memory ends the work on a face; all else shows in its boundary.
static int after_step(const kordo_face &face, const char *step, int status)
{
    if (status == status_no_memory)
        return status;
    kordo_expect_sound(face, step);
    return status_ok;
}

#define STEP(call) TRY(after_step(face, #call, call))

static bool is_removed(const kordo_face &face)
{
    return face.flags & kordo_face_removed;
}

static void judge(kordo_face &face)
{
    face.flags &= ~kordo_face_uv_ok;
    if (kordo_face_boundary_is_closed(face))
        face.flags |= kordo_face_uv_ok;
}

// ---- What comes before the window ----

static int import_topology(kordo_face &face)
{
    const int status = kordo_face_import_2d_topology(face);
    if (status != status_ok) {
        char text[513];
        format_text(text, " unable to import 2d topology@%ld\n", face.face_id);
        kordo_message_emit(face.model->process, error_text, text);
    }
    return status;
}

// Both ends of a point curve are one point, in uv and in space.
static int close_point_curves(kordo_face &face)
{
    for (kordo_curve *curve : face.curves) {
        if (kordo_curve_is_present(curve) && (curve->flags & kordo_curve_point_curve))
            TRY(join({curve, kordo_first_end}, {curve, kordo_last_end}));
    }
    return status_ok;
}

static bool runs_round(const kordo_curve &curve, const vec2 &period)
{
    const vec2 way = kordo_curve_end(curve, kordo_last_end).uv - kordo_curve_end(curve, kordo_first_end).uv;
    return (period.x > 0 && std::abs(way.x) > 0.5 * period.x) || (period.y > 0 && std::abs(way.y) > 0.5 * period.y);
}

// An edge that the CAD calls a point, though it runs round the surface, has no place in space. Some programs fill gaps
// in the parameter plane with such edges, a whole period long; the closure does without them.
static void remove_false_points(kordo_face &face)
{
    const vec2 period = kordo_face_periods(face);
    const double tolerance = face.model->process->options.sewing_tolerance.absolute;
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_edge(curve) || !(curve->flags & kordo_curve_degenerated_candidate) ||
            curve->xyz_length <= tolerance || !runs_round(*curve, period))
            continue;
        kordo_trace(*face.model, 20, " removing a degenerated curve of length %e @%ld\n", curve->xyz_length,
                    face.face_id);
        for (const int id : curve->uv_point_ids)
            kordo_face_dissociate_uv_point(*curve, id);
        kordo_curve_remove(*curve);
    }
}

static int prepare(kordo_face &face)
{
    remove_false_points(face);
    STEP(kordo_face_fit_surface_range(face));
    STEP(kordo_face_fix_uv_peaks(face));
    STEP(kordo_face_fix_hidden_periodicity_ends(face));
    STEP(kordo_face_identify_closed_curve_ends(face));
    STEP(kordo_face_rescale_parametrization(face));
    STEP(kordo_face_fix_degenerate_sides(face));
    kordo_face_set_orientation_flag(face);
    STEP(kordo_face_classify_sides(face, 0, nullptr, nullptr));
    STEP(close_point_curves(face));
    return status_ok;
}

// ---- The window of a periodic face ----

static bool has_period_jump(const kordo_face &face)
{
    return std::any_of(face.curves.begin(), face.curves.end(), [](const kordo_curve *curve) {
        int sample, u_sign, v_sign;
        return kordo_curve_is_present(curve) && kordo_curve_find_period_jump(*curve, sample, u_sign, v_sign);
    });
}

// Loops in different copies of the period make a box that is longer than it.
static bool lies_in_one_period(kordo_face &face, const vec2 &period)
{
    kordo_face_update_uv_box(face);
    const vec2 extents = face.uv_box.extents();
    return (period.x == 0 || extents.x <= longer_than_period * period.x) &&
           (period.y == 0 || extents.y <= longer_than_period * period.y);
}

static int report_window(const kordo_face &face, int status, const char *failure, const vec2 &period)
{
    if (status == status_ok)
        return status;
    char text[513];
    format_text(text, "%s@%ld : (%ld,%ld) (%e, %e) \n", failure, face.face_id, period.x > 0, period.y > 0, period.x,
                period.y);
    kordo_message_emit(face.model->process, error_text, text);
    return status;
}

static int choose_window(kordo_face &face)
{
    const vec2 period = kordo_face_periods(face);
    if (period.x == 0 && period.y == 0) {
        STEP(kordo_face_fix_hidden_periodicity_inside(face));
        return status_ok;
    }
    if (!has_period_jump(face) && lies_in_one_period(face, period) && !kordo_face_is_seam_alone(face)) {
        STEP(kordo_face_reject_reflex(face));
        STEP(kordo_face_merge_close_points(face));
        STEP(kordo_face_process_tiny_uv_edges(face));
        STEP(kordo_face_remove_redundant_point_curves(face));
        if (kordo_face_boundary_is_closed(face) || kordo_face_is_open_at_poles_only(face)) {
            const int to_the_left = kordo_face_orientation(face);
            if (to_the_left != 0)
                return carry_on(to_the_left);
        }
    }
    vec2 origin;
    TRY(report_window(face, kordo_face_best_period_origin(face, origin), " unable to find best period origin", period));
    TRY(report_window(face, kordo_face_dissociate_on_period(face, origin), " unable to adjust face on selected period",
                      period));
    return kordo_face_cut_at_window(face);
}

// ---- What comes after ----

static int clean(kordo_face &face)
{
    if (!is_removed(face))
        STEP(kordo_face_rescale_parametrization(face));
    STEP(kordo_face_reject_reflex(face));
    STEP(kordo_face_merge_close_points(face));
    STEP(kordo_face_remove_redundant_point_curves(face));
    STEP(kordo_face_process_tiny_uv_edges(face));
    STEP(kordo_face_build_uv_components(face));
    if (has_degenerate_side(face))
        STEP(kordo_face_fill_degenerate_gaps(face));
    STEP(kordo_face_remove_curve_cycles(face));
    STEP(kordo_face_fold_inner_curves(face));
    return status_ok;
}

// Closes loops that stop at the border of the period or at a degenerate side.
static int close_along_sides(kordo_face &face)
{
    const vec2 period = kordo_face_periods(face);
    if (period.x == 0 && period.y == 0 && !has_degenerate_side(face))
        return status_ok;
    int close_u = 0, close_v = 0;
    STEP(kordo_face_size_from_surface(face));
    STEP(kordo_face_classify_sides(face, 0, &close_u, &close_v));
    if (!close_u && !close_v)
        return status_ok;
    STEP(kordo_face_trim_surface_range(face));
    STEP(kordo_face_classify_sides(face, 1, &close_u, &close_v));
    STEP(kordo_face_close_uv_domain(face, close_u, close_v));
    STEP(kordo_face_cleanup_closure(face));
    STEP(kordo_face_merge_close_points(face));
    STEP(kordo_face_process_tiny_uv_edges(face));
    return status_ok;
}

static int finish_boundary(kordo_face &face)
{
    STEP(kordo_face_remove_curve_cycles(face));
    if (!is_removed(face) && !kordo_face_boundary_is_closed(face))
        STEP(kordo_face_remove_multiple_curves(face));
    if (is_removed(face))
        return status_ok;
    STEP(kordo_face_merge_close_points(face));
    STEP(kordo_face_remove_redundant_point_curves(face));
    judge(face);
    face.uv_components = {};
    STEP(kordo_face_fix_uv_uturns(face));
    return status_ok;
}

constexpr int most_told = 4; // loose ends of a face

struct loose_end {
    const kordo_curve *curve;
    int edge; // the caller's id
    vec3 at;
};

static int find_loose_ends(const kordo_face &face, buffer<loose_end> &ends)
{
    for (const kordo_curve *curve : face.curves)
        for (const int end : {kordo_first_end, kordo_last_end}) {
            int32_t id = 0;
            if (!kordo_curve_is_edge(curve) || !curve->cad_edge ||
                kordo_face_count_oriented_at_point(face, curve->uv_point_ids[end]) != 1)
                continue;
            TRY(orvel_cad_edge_get_id(curve->cad_edge, &id));
            TRY(ends.append({curve, id, kordo_curve_end(*curve, end).xyz}));
        }
    return status_ok;
}

// Tells where a boundary is open.
static void report_loose_ends(const kordo_face &face, const buffer<loose_end> &ends)
{
    int32_t id = 0;
    if (orvel_cad_face_get_original_id(face.cad_face, 1, &id) != status_ok)
        return;
    for (int i = 0; i < std::min(ends.count, most_told); i++) {
        const auto &[curve, edge, at] = ends[i];
        const int ids[2] = {id, edge};
        char text[513];
        format_text(text,
                    "The boundary of the CAD face with id %ld is open: no other edge meets the CAD edge with id %ld at "
                    "(%g, %g, %g)\n",
                    id, edge, at.x, at.y, at.z);
        kordo_message_emit_data(face.model->process, kordo_message_open_boundary, ids, 2, at.data(), 3, text);
    }
}

// Tells of the edges that were taken out of a boundary since they met nothing: lines that bound nothing, or the rest of
// a hole. Hairs, and edges of which a piece is left, are no loss.
static void report_left_out(const kordo_face &face, const buffer<loose_end> &ends)
{
    kordo_model &model = *face.model;
    int32_t id = 0;
    const kordo_curve *last = nullptr;
    if (orvel_cad_face_get_original_id(face.cad_face, 1, &id) != status_ok)
        return;
    for (int i = 0, told = 0; i < ends.count && told < most_told; i++) {
        const auto &[curve, edge, at] = ends[i];
        if (curve == std::exchange(last, curve) || kordo_curve_is_present(curve) ||
            curve->xyz_length <= model.process->options.sewing_tolerance.absolute ||
            std::any_of(face.curves.begin(), face.curves.end(), [key = curve->edge_key](const kordo_curve *other) {
                return kordo_curve_is_present(other) && other->edge_key == key;
            }))
            continue;
        const int ids[2] = {id, edge};
        char text[513];
        format_text(text,
                    "The CAD edge with id %ld on the CAD face with id %ld meets no other edge: the mesh lacks it\n",
                    edge, id);
        kordo_message_emit_data(model.process, kordo_message_open_boundary, ids, 2, at.data(), 3, text);
        model.lost_count++;
        told++;
    }
}

// Whether the boundary that is left lies well inside the box that it had: only holes remain.
static bool has_lost_outline(const kordo_face &face, const kordo_box<vec2> &box)
{
    constexpr double margin = 0.001; // of the box
    const vec2 least = margin * box.extents();
    const kordo_box<vec2> left = kordo_face_boundary_box(face);
    const vec2 low = left.low - box.low, high = box.high - left.high;
    return low.x > least.x && low.y > least.y && high.x > least.x && high.y > least.y;
}

// ---- Loops with a gap ----

static double boundary_length(const kordo_face &face)
{
    double length = 0;
    for (const kordo_curve *curve : face.curves)
        length += kordo_curve_is_boundary(curve) ? curve->xyz_length : 0;
    return length;
}

// The other curve that ends where one does, and `end` there.
static const kordo_curve *next_curve(const kordo_face &face, const kordo_curve &curve, int &end)
{
    const int point = kordo_curve_uv_point(curve, end).id;
    for (const kordo_curve *other : face.curves)
        for (const int k : {kordo_first_end, kordo_last_end})
            if (other != &curve && kordo_curve_is_edge(other) && kordo_curve_uv_point(*other, k).id == point) {
                end = k;
                return other;
            }
    return nullptr;
}

// The length of the shortest chain of edges that nearly closes: an outline or a hole, but for a gap.
static double shortest_open_loop(const kordo_face &face)
{
    constexpr double widest_gap = 0.6; // of the chain
    const auto degree = [&](const kordo_curve &curve, int end) {
        return kordo_face_count_oriented_at_point(face, curve.uv_point_ids[end]);
    };
    double shortest = INFINITY;
    for (const kordo_curve *curve : face.curves)
        for (const int first : {kordo_first_end, kordo_last_end}) {
            if (!kordo_curve_is_edge(curve) || degree(*curve, first) != 1)
                continue;
            const kordo_curve *last = curve;
            int end = 1 - first;
            double length = curve->xyz_length;
            for (int k = 0; k < face.curves.count() && degree(*last, end) == 2; k++) {
                const kordo_curve *next = next_curve(face, *last, end);
                if (!next)
                    break;
                last = next;
                end = 1 - end;
                length += last->xyz_length;
            }
            const double gap = ::length(kordo_curve_end(*last, end).xyz - kordo_curve_end(*curve, first).xyz);
            if (degree(*last, end) == 1 && gap < widest_gap * length)
                shortest = std::min(shortest, length);
        }
    return shortest;
}

// The last chance of an open face: it joins ends that lie apart, and removes the curves that find nothing. That is for
// hairs, and may not undo a whole loop.
static int attach_or_discard(kordo_face &face)
{
    kordo_model &model = *face.model;
    kordo_trace(model, 20, "last chance corr@%ld\n", face.face_id);
    buffer<loose_end> loose_ends;
    TRY(find_loose_ends(face, loose_ends));
    kordo_face_update_uv_box(face);
    const kordo_box<vec2> box = kordo_face_boundary_box(face);
    const double least_length = boundary_length(face) - 0.5 * shortest_open_loop(face);
    kordo_face_set_orientation_flag(face);
    STEP(kordo_face_identify_uv_topology(face));
    judge(face);
    STEP(kordo_face_remove_redundant_point_curves(face));
    if (has_lost_outline(face, box) || boundary_length(face) < least_length)
        face.flags &= ~kordo_face_uv_ok;
    if (face.flags & kordo_face_uv_ok) {
        model.suspect_face_definition_count++;
        report_left_out(face, loose_ends);
        return status_ok;
    }
    if (kordo_face_in_periodicity(face))
        return status_ok;
    kordo_trace(model, 10, " removing face %ld \n", face.face_id);
    model.removed_undefined_count++;
    TRY(kordo_face_discard(face, kordo_discard_undefined));
    report_loose_ends(face, loose_ends);
    return status_ok;
}

// ---- Seam points ----

// Notes where a seam of the face meets other edges: faces processed later prefer to have their seams there too.
static int kordo_face_build_seam_records(kordo_face &face)
{
    kordo_model &model = *face.model;
    if (model.process->options.discard_input_topology)
        return status_ok;
    if (model.seam_point_map.chain_count() == 0) {
        const int faces = std::max(model.faces.count(), 1);
        TRY(multimap_init(model.seam_point_map, faces, faces, 2, 2));
    }
    for (const kordo_curve *seam : face.curves) {
        if (!kordo_curve_is_present(seam) || !(seam->flags & kordo_curve_seam))
            continue;
        for (int end : {kordo_first_end, kordo_last_end}) {
            for (int edge : kordo_curve_uv_point(*seam, end).edge_ids) {
                const kordo_curve *curve = model.edge_curve_refs[edge].curve;
                int input_edge = 0;
                if (!kordo_curve_is_present(curve) || (curve->flags & kordo_curve_seam) ||
                    !int_map_get(model.edge_key_map, curve->edge_key, input_edge) || input_edge == 0)
                    continue;
                const vec3 &at = kordo_curve_end(*seam, end).xyz;
                TRY(model.seam_points.append(at));
                TRY(hash_stored(multimap_insert(model.seam_point_map, input_edge, model.seam_points.count)));
                kordo_trace(model, 100, "Seam c3d !! : (%lf, %lf, %lf) -> %ld\n", at.x, at.y, at.z, input_edge);
            }
        }
    }
    return status_ok;
}

// ---- The whole path ----

int kordo_face_process_uv_domain(kordo_face &face)
{
    face.flags &= ~kordo_face_uv_ok;
    if (!face.model->process->options.discard_input_2d_topology) {
        TRY(import_topology(face));
        int32_t from_mesh = 0;
        if (orvel_cad_face_get_from_tesselation(face.cad_face, &from_mesh) == 0 && from_mesh)
            return status_ok;
    }
    TRY(prepare(face));
    TRY(choose_window(face));
    TRY(clean(face));
    TRY(close_along_sides(face));
    TRY(finish_boundary(face));
    if (!is_removed(face) && face.flags & kordo_face_to_discard) {
        face.model->removed_undefined_count++;
        TRY(kordo_face_discard(face, kordo_discard_undefined_curves));
    }
    if (!(face.flags & (kordo_face_removed | kordo_face_uv_ok)))
        TRY(attach_or_discard(face));
    if (!is_removed(face)) {
        STEP(kordo_face_collapse_null_curves(face));
        STEP(kordo_face_remove_isolated_degenerated(face));
    }
    return kordo_face_build_seam_records(face);
}

// ---- Inner points ----

int kordo_remove_bad_internal_points(kordo_model &model)
{
    for (kordo_face *face : model.faces) {
        if (!face || is_removed(*face))
            continue;
        kordo_box<vec2> box;
        for (const kordo_curve *curve : face->curves) {
            if (!kordo_curve_is_edge(curve))
                continue;
            for (int i = curve->first_sample; i <= curve->last_sample; i++)
                box.add(curve->samples[i].uv);
        }
        for (kordo_curve *curve : face->curves) {
            if (!kordo_curve_is_present(curve) || !(curve->flags & kordo_curve_point_curve))
                continue;
            const vec2 &uv = kordo_curve_end(*curve, kordo_first_end).uv;
            if (uv.x >= box.low.x && uv.x <= box.high.x && uv.y >= box.low.y && uv.y <= box.high.y)
                continue;
            kordo_trace(model, 100, "removing a bad internal point@%ld\n", face->face_id);
            kordo_curve_remove(*curve);
        }
    }
    return status_ok;
}
