// Small passes over the curves of one face. A sample is bad when the curve leaves a straight line there and turns back
// while the surface hardly moves (a peak), or when the curve turns back on itself within a short step (a u-turn); it is
// dropped, and its neighbours are looked at again. Curves that have no length in space, along a pole for example, can
// only be judged in uv.
#include "kordo/uvtopo/uv_corrections.h"

#include "foundation/geometry.h"
#include "kordo/core/identities.h"
#include "kordo/uvtopo/curves_at_point.h"
#include "kordo/uvtopo/uv_cleaning_ends.h"
#include "kordo/uvtopo/uv_range.h"
#include "kordo/xyztopo/curve_edits.h"
#include "sizing/cad_eval.h"

#include <algorithm>

// ---- The caller's topology of the parameter plane ----

constexpr double a_period_apart = 0.9; // in periods

// Do two uv points lie a period apart? Then they are the two sides of a seam, which one point of the caller stands for.
static bool are_across_seam(const kordo_face &face, int a, int b)
{
    const vec2 period = kordo_face_periods(face);
    const vec2 *p = kordo_curve_end_index_at_point(face, a), *q = kordo_curve_end_index_at_point(face, b);
    if (!p || !q)
        return false;
    const vec2 apart = *p - *q;
    return (period.x > 0 && std::fabs(apart.x) > a_period_apart * period.x) ||
           (period.y > 0 && std::fabs(apart.y) > a_period_apart * period.y);
}

int kordo_face_import_2d_topology(kordo_face &face)
{
    const int size = 2 * std::max(face.curves.count(), 1);
    int_map point_of_input;
    TRY(hash_resize(point_of_input, size, size));
    for (int i = 1; i <= face.uv_points.count(); i++) {
        int input = 0, known = 0;
        const int point = face.uv_points[i]->id;
        if (!int_map_get(face.uv_point_id_map, point, input) || input == 0)
            continue;
        if (!int_map_get(point_of_input, input, known)) {
            TRY(hash_stored(hash_set(point_of_input, input, point)));
            continue;
        }
        if (face.uv_points[known]->id == point || are_across_seam(face, known, point))
            continue;
        kordo_trace(*face.model, 70, "Identifying uv points %ld and %ld to conform to original 2D topology \n", point,
                    known);
        if (kordo_face_merge_uv_points(face, point, known) == 0)
            return status_no_memory;
    }
    for (kordo_curve *curve : face.curves) {
        if (kordo_curve_is_present(curve) && (curve->flags & kordo_curve_point_curve || has_closed_ends(*curve)))
            TRY(join_in_uv({curve, kordo_first_end}, {curve, kordo_last_end}));
    }
    return status_ok;
}

// ---- Dropping samples ----

static bool lead_to_different_input_points(const kordo_curve &curve)
{
    const kordo_model &model = *curve.face->model;
    const int first = kordo_curve_vertex(curve, kordo_first_end).id,
              last = kordo_curve_vertex(curve, kordo_last_end).id;
    int p = 0, q = 0;
    int_map_get(model.vertex_input_point_map, first, p);
    int_map_get(model.vertex_input_point_map, last, q);
    return first != last && !model.process->options.discard_input_topology && p != 0 && q != 0 && p != q;
}

// Is the curve, by all signs, meant to have no length in space?
static bool is_degenerate_in_space(const kordo_curve &curve)
{
    const int uses = kordo_curve_xyz_edge(curve).use_count;
    if (curve.face->model->process->options.process_3d_topology)
        return !(curve.flags & kordo_curve_point_curve) && uses < 2 && kordo_curve_is_degenerated(curve) &&
               kordo_curve_uv_point(curve, kordo_first_end).id != kordo_curve_uv_point(curve, kordo_last_end).id;
    return uses == 1 && ((curve.flags & kordo_curve_degenerated_candidate) || kordo_curve_is_degenerated(curve)) &&
           !lead_to_different_input_points(curve);
}

static void forget_sample(kordo_curve &curve, int sample)
{
    for (kordo_curve_source &source : curve.sources) {
        source.first -= source.first > sample;
        source.last -= source.last >= sample;
    }
}

// Drops the inner samples of a curve for which `is_bad(previous, sample, next)` holds. After a drop the sample before
// it has a new neighbour and is asked about again. Answers how many went; the curve then no longer fits its edge.
template <class test> static int drop_samples(kordo_curve &curve, test is_bad)
{
    curve_sample *samples = curve.samples.data;
    const int first = curve.first_sample, last = curve.last_sample;
    int kept = first; // the last one kept so far
    for (int next = first + 1; next <= last; next++) {
        while (kept > first && is_bad(samples[kept - 1], samples[kept], samples[next]))
            forget_sample(curve, kept--);
        samples[++kept] = samples[next];
    }
    const int dropped = last - kept;
    if (dropped > 0) {
        curve.last_sample = kept;
        curve.flags |= kordo_curve_shifted;
        kordo_curve_update_lengths(curve);
    }
    return dropped;
}

// ---- Peaks ----

constexpr double off_line = 1e-4;           // of 1 - |cos|, in parts of the diagonal of the uv box
constexpr double surface_stays = 1e-5;      // in parts of the face's size
constexpr int fewest_samples = 30;          // of a curve that is examined, exclusive
constexpr double samples_an_aligned = 1.05; // at most

// How far the direction from a to p is from that of d, as 1 - |cos|.
static double misalignment(const vec2 &a, const vec2 &p, const vec2 &d)
{
    return std::fabs(std::fabs(dot(p - a, d)) / (length(p - a) * length(d)) - 1);
}

// The copy of a point that lies nearest to another one.
static vec2 nearest_copy(vec2 uv, const vec2 &near, const vec2 &period)
{
    for (int axis : {0, 1}) {
        if (period[axis] > 0)
            uv[axis] += period[axis] * std::round((near[axis] - uv[axis]) / period[axis]);
    }
    return uv;
}

// Is nearly every sample on the line between two points?
static bool is_nearly_straight(const kordo_curve &curve, const vec2 &a, const vec2 &b, double tolerance)
{
    const int count = curve.last_sample - curve.first_sample + 1;
    if (count <= fewest_samples || length2(b - a) == 0)
        return false;
    int aligned = 0;
    for (int i = curve.first_sample + 1; i < curve.last_sample; i++)
        aligned += misalignment(a, curve.samples[i].uv, b - a) < tolerance;
    return aligned > 0 && count <= samples_an_aligned * aligned;
}

// Does the surface lie as near to the chord of a sample's neighbours as the sample itself does?
static bool surface_ignores(const kordo_face &face, const curve_sample &before, const curve_sample &sample,
                            const curve_sample &after)
{
    const vec2 middle = 0.5 * (before.uv + after.uv);
    vec3 xyz;
    if (cad_eval_face_point(face.cad_face, middle, xyz) != 0)
        return false;
    double t;
    const double on_surface = point_segment_dist2(xyz, before.xyz, after.xyz, t);
    const double on_curve = point_segment_dist2(sample.xyz, before.xyz, after.xyz, t);
    return std::fabs(on_curve - on_surface) < square(surface_stays * face.size);
}

static int drop_peaks(kordo_curve &curve, const vec2 &period)
{
    if (curve.last_sample - curve.first_sample < 2)
        return 0;
    const kordo_face &face = *curve.face;
    const double tolerance = off_line * face.uv_diagonal;
    vec2 &first = curve.samples[curve.first_sample].uv;
    const vec2 kept_first = first, kept_last = curve.samples[curve.last_sample].uv;
    const vec2 a = nearest_copy(first, curve.samples[curve.first_sample + 1].uv, period);
    const vec2 b = nearest_copy(kept_last, curve.samples[curve.last_sample - 1].uv, period);
    if (!is_nearly_straight(curve, a, b, tolerance))
        return 0;
    // The ends take part in the period of their neighbours, and go back to theirs afterwards.
    first = a;
    curve.samples[curve.last_sample].uv = b;
    const int dropped =
        drop_samples(curve, [&](const curve_sample &before, const curve_sample &sample, const curve_sample &after) {
            if (length2(sample.uv - a) == 0 || misalignment(a, sample.uv, b - a) <= tolerance ||
                dot(sample.uv - before.uv, after.uv - sample.uv) > 0 || !surface_ignores(face, before, sample, after))
                return false;
            kordo_trace(*face.model, 0, "upeak @ %ld : curve %ld at (%e, %e)\n", face.face_id, curve.xyz_edge_id,
                        sample.uv.x, sample.uv.y);
            return true;
        });
    first = kept_first;
    curve.samples[curve.last_sample].uv = kept_last;
    if (dropped > 0)
        kordo_curve_update_lengths(curve);
    return dropped;
}

int kordo_face_fix_uv_peaks(kordo_face &face)
{
    const vec2 period = kordo_face_periods(face);
    int changed = 0;
    for (kordo_curve *curve : face.curves) {
        if (kordo_curve_is_edge(curve) && !is_degenerate_in_space(*curve))
            changed += drop_peaks(*curve, period) > 0;
    }
    if (changed > 0)
        kordo_face_collapse_null_curves(face);
    return changed;
}

// ---- U-turns ----

constexpr double sharp_turn = 0.09; // of 1 - cos^2: sharper than about 162.5 degrees
constexpr double short_step = 0.01; // in parts of the face's size, or of the diagonal of its uv box

// Does a way that steps by a and then by b turn back on itself? A sharp corner between long steps is meant.
template <class vector> static bool turns_back(const vector &a, const vector &b, double size)
{
    const double cosine = dot(a, b), a2 = length2(a), b2 = length2(b);
    return cosine < 0 && std::fabs(cosine * cosine / (a2 * b2) - 1) < sharp_turn &&
           std::min(a2, b2) < square(short_step * size);
}

int kordo_face_fix_uv_uturns(kordo_face &face)
{
    int changed = 0;
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_present(curve))
            continue;
        const bool in_uv = is_degenerate_in_space(*curve);
        const int dropped = drop_samples(
            *curve, [&](const curve_sample &before, const curve_sample &sample, const curve_sample &after) {
                return in_uv ? turns_back(sample.uv - before.uv, after.uv - sample.uv, face.uv_diagonal)
                             : turns_back(sample.xyz - before.xyz, after.xyz - sample.xyz, face.size);
            });
        if (dropped == 0)
            continue;
        kordo_trace(*face.model, 20, "uturn @ %ld : curve %ld loses %ld samples\n", face.face_id, curve->xyz_edge_id,
                    dropped);
        changed++;
    }
    if (changed > 0)
        kordo_face_collapse_null_curves(face);
    return changed;
}

// ---- Curves without length ----

constexpr double null_length = 1e-8; // in parts of the diagonal of the uv box
constexpr double null_length_of_required = 1e-9;

int kordo_face_collapse_null_curves(kordo_face &face)
{
    int collapsed = 0;
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_edge(curve))
            continue;
        const bool required = curve->flags & (kordo_curve_required | kordo_curve_required_discretization);
        const double shortest = (required ? null_length_of_required : null_length) * face.uv_diagonal;
        if (curve->uv_length > 0 && curve->uv_length > shortest && curve->last_sample > curve->first_sample)
            continue;
        kordo_trace(*face.model, 70, "clpsen\n");
        kordo_curve_collapse(*curve);
        collapsed++;
    }
    return collapsed;
}
