// The order in which the repairs of one face's parameter plane run, several of them more than once, since each leaves
// work for the others. A face of a periodic surface is first brought into one window of the period and its curves are
// cut at the border of the window; its loops are closed along the borders later.
//
// Most faces need no window and close without new curves: they get to the end without the others, on any thread.
//
// Few steps say whether they succeeded: a face is judged by its boundary alone, closed or not.
#include "kordo/uvtopo/uv_domain.h"

#include "kordo/core/face_discard.h"
#include "kordo/core/identities.h"
#include "kordo/core/model_check.h"
#include "kordo/uvtopo/closure.h"
#include "kordo/uvtopo/last_chance.h"
#include "kordo/uvtopo/period_window.h"
#include "kordo/uvtopo/sides.h"
#include "kordo/uvtopo/uv_cleaning.h"
#include "kordo/uvtopo/uv_cleaning_ends.h"
#include "kordo/uvtopo/uv_corrections.h"
#include "kordo/uvtopo/uv_domain_cuts.h"
#include "kordo/uvtopo/uv_range.h"
#include "kordo/xyztopo/curve_measure.h"

#include <algorithm>
#include <span>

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

static int prepare(kordo_face &face, kordo_uv_path &)
{
    face.flags &= ~kordo_face_uv_ok;
    if (!face.model->process->options.discard_input_2d_topology)
        TRY(import_topology(face));
    remove_false_points(face);
    STEP(kordo_face_fit_surface_range(face));
    STEP(kordo_face_fix_uv_peaks(face));
    STEP(kordo_face_fix_hidden_periodicity_ends(face));
    STEP(kordo_face_identify_closed_curve_ends(face));
    STEP(kordo_face_rescale_parametrization(face));
    STEP(kordo_face_find_degenerate_sides(face));
    return status_ok;
}

static bool has_point_curves(const kordo_face &face)
{
    return std::any_of(face.curves.begin(), face.curves.end(),
                       [](const kordo_curve *curve) { return curve->flags & kordo_curve_point_curve; });
}

// Curves are cut where they run along a degenerate side, and at points of the CAD.
static bool may_need_cuts(const kordo_face &face, const kordo_uv_path &)
{
    return has_degenerate_side(face) || has_point_curves(face);
}

static int classify(kordo_face &face)
{
    STEP(kordo_face_cut_at_degenerate_sides(face));
    kordo_face_set_orientation_flag(face);
    STEP(kordo_face_classify_sides(face, false, nullptr, nullptr));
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

// A boundary that closes within one period can stay where it is.
static int settle(kordo_face &face, kordo_uv_path &path)
{
    TRY(classify(face));
    const vec2 period = kordo_face_periods(face);
    if (period.x == 0 && period.y == 0) {
        STEP(kordo_face_fix_hidden_periodicity_inside(face));
        return status_ok;
    }
    path.needs_window = true;
    if (has_period_jump(face) || !lies_in_one_period(face, period) || kordo_face_is_seam_alone(face))
        return status_ok;
    STEP(kordo_face_reject_reflex(face));
    STEP(kordo_face_merge_close_points(face));
    STEP(kordo_face_process_tiny_uv_edges(face));
    STEP(kordo_face_remove_redundant_point_curves(face));
    const int to_the_left = kordo_face_boundary_is_closed(face) ? kordo_face_orientation(face) : 0;
    path.needs_window = to_the_left == 0 && !kordo_face_lies_between_poles(face);
    return carry_on(to_the_left);
}

static bool needs_window(const kordo_face &, const kordo_uv_path &path)
{
    return path.needs_window;
}

static int choose_window(kordo_face &face, kordo_uv_path &path)
{
    if (!path.needs_window)
        return status_ok;
    const vec2 period = kordo_face_periods(face);
    vec2 origin;
    TRY(report_window(face, kordo_face_best_period_origin(face, origin), " unable to find best period origin", period));
    TRY(report_window(face, kordo_face_dissociate_on_period(face, origin), " unable to adjust face on selected period",
                      period));
    return kordo_face_cut_at_window(face);
}

// ---- What comes after ----

// The sides along which loops stop, at the border of the period or at a degenerate side.
static int find_sides_to_close(kordo_face &face, kordo_uv_path &path)
{
    const vec2 period = kordo_face_periods(face);
    if (period.x == 0 && period.y == 0 && !has_degenerate_side(face))
        return status_ok;
    STEP(kordo_face_size_from_surface(face));
    STEP(kordo_face_classify_sides(face, false, &path.close[0], &path.close[1]));
    return status_ok;
}

static int clean(kordo_face &face, kordo_uv_path &path)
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
    return find_sides_to_close(face, path);
}

static bool needs_closing(const kordo_face &, const kordo_uv_path &path)
{
    return path.close[0] || path.close[1];
}

static int close_along_sides(kordo_face &face, kordo_uv_path &path)
{
    if (!needs_closing(face, path))
        return status_ok;
    auto &[close_u, close_v] = path.close;
    STEP(kordo_face_trim_surface_range(face));
    STEP(kordo_face_classify_sides(face, true, &close_u, &close_v));
    STEP(kordo_face_close_uv_domain(face, close_u, close_v));
    STEP(kordo_face_cleanup_closure(face));
    STEP(kordo_face_merge_close_points(face));
    STEP(kordo_face_process_tiny_uv_edges(face));
    return status_ok;
}

static int finish_boundary(kordo_face &face, kordo_uv_path &)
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

// ---- What stays open ----

static bool is_open(const kordo_face &face, const kordo_uv_path &)
{
    return !is_removed(face) && (face.flags & kordo_face_to_discard || !(face.flags & kordo_face_uv_ok));
}

static int rescue_or_discard(kordo_face &face, kordo_uv_path &path)
{
    if (!is_open(face, path))
        return status_ok;
    if (!(face.flags & kordo_face_to_discard))
        return kordo_face_attach_or_discard(face);
    face.model->removed_undefined_count++;
    return kordo_face_discard(face, kordo_discard_undefined_curves);
}

static int tidy(kordo_face &face, kordo_uv_path &)
{
    if (is_removed(face))
        return status_ok;
    STEP(kordo_face_collapse_null_curves(face));
    STEP(kordo_face_remove_isolated_degenerated(face));
    return status_ok;
}

// ---- The whole path ----

// The steps, and when one may make new ids or look at what became of earlier faces.
constexpr struct {
    int (*take)(kordo_face &, kordo_uv_path &);
    bool (*reaches_out)(const kordo_face &, const kordo_uv_path &) = nullptr;
} steps[] = {
    {prepare},
    {settle, may_need_cuts},
    {choose_window, needs_window},
    {clean},
    {close_along_sides, needs_closing},
    {finish_boundary},
    {rescue_or_discard, is_open},
    {tidy},
};

int kordo_face_begin_uv_domain(kordo_face &face, kordo_uv_path &path)
{
    const message_hold hold(&path.said);
    for (const auto &[take, reaches_out] : steps) {
        if (reaches_out && reaches_out(face, path))
            return status_ok;
        TRY(take(face, path));
        path.steps++;
    }
    return status_ok;
}

int kordo_face_process_uv_domain(kordo_face &face, kordo_uv_path begun)
{
    message_send_held(begun.said);
    for (const auto &step : std::span(steps).subspan(begun.steps))
        TRY(step.take(face, begun));
    return kordo_face_build_seam_records(face);
}

// ---- Inner points ----

int kordo_remove_bad_internal_points(kordo_model &model)
{
    for (kordo_face *face : model.faces) {
        if (is_removed(*face) || !has_point_curves(*face))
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
