// Collapse, trim and merge of curves. A curve that is edited away stays in the tables with its flag; only a merge makes
// a new record.
#include "kordo/xyztopo/curve_edits.h"

#include "kordo/core/identities.h"
#include "kordo/uvtopo/uv_range.h"

#include <algorithm>
#include <cmath>

// ---- Collapse ----

void kordo_curve_collapse(kordo_curve &curve)
{
    kordo_face &face = *curve.face;
    kordo_model &model = *face.model;
    kordo_trace(model, 20, "Collapsing curve %ld : %ld - %ld @%ld \n", curve.xyz_edge_id, curve.uv_point_ids[0],
                curve.uv_point_ids[1], face.face_id);
    if (curve.flags & kordo_curve_required_discretization) {
        kordo_trace(model, 0, "Warning : collapsing a curve with a required discretization @%ld \n", face.face_id);
        model.required_discretization_conflicts++;
    }
    if (curve.flags & kordo_curve_required)
        kordo_trace(model, 0, "Warning : collapsing a required curve @%ld \n", face.face_id);
    if (curve.flags & kordo_curve_degenerated)
        kordo_trace(model, 100, "Warning : collapsing a degenerated curve @%ld \n", face.face_id);
    kordo_curve_remove(curve);
    kordo_face_merge_uv_points(face, curve.uv_point_ids[1], curve.uv_point_ids[0]);
}

// ---- Trim ----

// x moved by whole periods to where it is nearest to `near`; halfway between two places it stays.
static double in_period(double x, double near, double period)
{
    const double turns = period > 0 ? std::ceil(std::abs(near - x) / period - 0.5) : 0;
    return turns > 0 ? x + std::copysign(turns * period, near - x) : x;
}

void kordo_face_take_period(const kordo_face &face, const vec2 &near, vec2 &uv)
{
    const vec2 period = kordo_face_periods(face);
    uv = {in_period(uv.x, near.x, period.x), in_period(uv.y, near.y, period.y)};
}

// Brings the end of the segment from `neighbour` onto a side of the range, `high` or low along an axis; a segment that
// doesn't run to that side stays.
static void trim_to_side(curve_sample &end, const curve_sample &neighbour, int axis, bool high, double side, bool force)
{
    constexpr double steepest = 4;
    const vec2 along = end.uv - neighbour.uv;
    if (!force && std::abs(along[1 - axis]) >= steepest * std::abs(along[axis]))
        return;
    const double t = (side - neighbour.uv[axis]) / along[axis];
    if ((high ? along[axis] > 0 : along[axis] < 0) && t >= 0 && std::isfinite(t)) {
        end = kordo_sample_between(neighbour, end, t);
        end.uv[axis] = side;
    }
}

static void trim_window(kordo_curve &curve, int end, double removed)
{
    const kordo_face &face = *curve.face;
    if (curve.shared) // its abscissas are measured from the ends of the window
        kordo_trace(
            *face.model, 10,
            "  Warning : discretized edge with id %ld (@%ld) has been trimmed || (lt0 : %lf | lt1 : %lf | extp : "
            "%ld | delta : %lf) \n",
            curve.xyz_edge_id, face.face_id, curve.lt0, curve.lt1, end, removed);
    else if (end == kordo_first_end)
        curve.lt0 += removed;
    else
        curve.lt1 -= removed;
}

// A trimmed end may have come to lie on its neighbour.
static void drop_doubled_ends(kordo_curve &curve)
{
    int &first = curve.first_sample, &last = curve.last_sample;
    if (last - first > 1 && curve.samples[first].t == curve.samples[first + 1].t)
        first++;
    if (last - first > 1 && curve.samples[last].t == curve.samples[last - 1].t)
        last--;
    for (kordo_curve_source &source : curve.sources) {
        source.first = std::clamp(source.first, first, last);
        source.last = std::clamp(source.last, first, last);
    }
}

bool kordo_curve_trim(kordo_curve &curve, int end, int side_u, int side_v, int other_id, bool force)
{
    constexpr uint8_t placed = 2; // a side class that lasts
    if (curve.last_sample <= curve.first_sample)
        return false;
    kordo_face &face = *curve.face;
    kordo_trace(*face.model, 100, "Trimming end %ld : %ld %ld \n", end, side_u, side_v);
    const bool is_last = end == kordo_last_end;
    curve_sample &moved = curve.samples[is_last ? curve.last_sample : curve.first_sample];
    const curve_sample &neighbour = curve.samples[is_last ? curve.last_sample - 1 : curve.first_sample + 1];
    kordo_uv_point &point = *face.uv_points[curve.uv_point_ids[end]];
    kordo_face_take_period(face, neighbour.uv, moved.uv);
    const int directions[2] = {side_u, side_v};
    for (int axis = 0; axis < 2; axis++) {
        if (directions[axis] == 0)
            continue;
        const bool high = is_last == (directions[axis] > 0);
        const vec2 &corner = high ? face.working_range.high : face.working_range.low;
        trim_to_side(moved, neighbour, axis, high, corner[axis], force);
        point.side_class[2 * axis + high] = placed;
    }
    if (other_id)
        for (int side = 0; side < 4; side++)
            if (point.side_class[side] == placed)
                face.uv_points[other_id]->side_class[side ^ 1] = placed;
    const double old_length = curve.xyz_length;
    kordo_curve_update_lengths(curve);
    trim_window(curve, end, std::max(0.0, old_length - curve.xyz_length));
    drop_doubled_ends(curve);
    return true;
}

// ---- Merge ----

// A curve as the merge reads it: from its free end or to it.
struct merged_side {
    kordo_curve &curve;
    int joint; // the end that it shares

    int count() const { return curve.last_sample - curve.first_sample + 1; }
    int free_end() const { return 1 - joint; }
};

// The ends at which two curves meet; false when they do not.
static bool find_joint(const kordo_curve &a, const kordo_curve &b, int &end_a, int &end_b)
{
    for (end_a = 0; end_a < 2; end_a++)
        for (end_b = 0; end_b < 2; end_b++)
            if (kordo_curve_uv_point(a, end_a).id == kordo_curve_uv_point(b, end_b).id)
                return true;
    return false;
}

static bool end_must_stay(const kordo_curve &curve, int end)
{
    return curve.flags & (kordo_curve_end_required[end] | kordo_curve_end_corner[end]);
}

static void append_samples(const merged_side &side, bool backwards, buffer<curve_sample> &samples)
{
    const curve_sample *from = side.curve.samples.data + side.curve.first_sample;
    curve_sample *to = samples.end();
    if (backwards)
        std::reverse_copy(from, from + side.count(), to);
    else
        std::copy(from, from + side.count(), to);
    samples.count += side.count();
}

// Moves the CAD edges of the sources over. What is left of no length stays behind, and is freed with its curve.
static void move_sources(const merged_side &side, bool backwards, int offset, buffer<kordo_curve_source> &sources)
{
    const kordo_curve &curve = side.curve;
    for (int i = 0; i < curve.sources.count; i++) {
        kordo_curve_source &source = side.curve.sources[backwards ? curve.sources.count - 1 - i : i];
        const int first = std::max(source.first, curve.first_sample), last = std::min(source.last, curve.last_sample);
        if (last <= first)
            continue;
        const int begin = backwards ? curve.last_sample - last : first - curve.first_sample;
        sources[sources.count++] = {source.cad_edge, offset + begin, offset + begin + last - first};
        source.cad_edge = nullptr;
    }
}

static void take_free_end(const merged_side &side, int end, kordo_curve &merged)
{
    const int from = side.free_end();
    merged.xyz_vertex_ids[end] = side.curve.xyz_vertex_ids[from];
    merged.uv_point_ids[end] = side.curve.uv_point_ids[from];
    merged.end_tags[end] = side.curve.end_tags[from];
    for (const uint32_t *flag : {kordo_curve_end_required, kordo_curve_end_corner, kordo_curve_end_artificial})
        if (side.curve.flags & flag[from])
            merged.flags |= flag[end];
}

owned<kordo_curve> kordo_curve_merge(kordo_curve &a, kordo_curve &b)
{
    int joint_a = kordo_last_end, joint_b = kordo_first_end;
    if (!find_joint(a, b, joint_a, joint_b)) {
        joint_a = kordo_last_end;
        joint_b = kordo_first_end;
    } else if (end_must_stay(a, joint_a) || end_must_stay(b, joint_b)) {
        return nullptr;
    }
    const merged_side from{a, joint_a}, to{b, joint_b};
    owned<kordo_curve> merged = kordo_curve_new(*a.face, a.cad_edge);
    buffer<kordo_curve_source> sources;
    if (!merged || merged->samples.reserve_exact(from.count() + to.count()) != status_ok ||
        sources.reserve_exact(a.sources.count + b.sources.count) != status_ok)
        return nullptr;

    // Nothing fails from here on.
    const bool a_backwards = joint_a == kordo_first_end, b_backwards = joint_b == kordo_last_end;
    append_samples(from, a_backwards, merged->samples);
    append_samples(to, b_backwards, merged->samples);
    merged->first_sample = 0;
    merged->last_sample = merged->samples.count - 1;
    move_sources(from, a_backwards, 0, sources);
    move_sources(to, b_backwards, from.count(), sources);
    for (const kordo_curve_source &source : merged->sources)
        orvel_cad_edge_delete(source.cad_edge);
    merged->sources.swap(sources);
    merged->midsample_adapt_count = a.midsample_adapt_count + b.midsample_adapt_count;
    merged->xyz_edge_id = a.xyz_edge_id;
    // Its parameters belong to two CAD edges, so that neither may be evaluated for it.
    merged->flags = (a.flags & (kordo_curve_boundary | kordo_curve_degenerated)) |
                    ((a.flags | b.flags) & kordo_curve_badly_sampled) | kordo_curve_shifted;
    take_free_end(from, kordo_first_end, *merged);
    take_free_end(to, kordo_last_end, *merged);
    kordo_curve_update_lengths(*merged);
    return merged;
}
