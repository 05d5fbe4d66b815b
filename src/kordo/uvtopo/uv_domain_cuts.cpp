// Cuts curves at the borders of a period window. A curve that crosses a border jumps by a period between two samples.
// There it becomes two curves, and both are led on to the border, one on either side. Where the jump is only due to an
// end that lies on the border, the end changes sides.
#include "kordo/uvtopo/uv_domain_cuts.h"

#include "kordo/core/curve_geometry.h"
#include "kordo/core/curve_sampling.h"
#include "kordo/core/identities.h"
#include "kordo/uvtopo/period_window.h"
#include "kordo/uvtopo/uv_cleaning_ends.h"
#include "kordo/uvtopo/uv_range.h"
#include "kordo/xyztopo/curve_edits.h"

#include <algorithm>

constexpr int most_looks = 8;     // at one curve; its pieces are curves of their own
constexpr int most_halvings = 50; // on the way to a border

struct period_jump {
    int sample = 0;             // the last one before it
    int u_sign = 0, v_sign = 0; // of the periods that bring the next sample back beside this one
};

static int insert_sample(kordo_curve &curve, int place, const curve_sample &sample)
{
    TRY(curve.samples.append(sample));
    std::rotate(curve.samples.begin() + place, curve.samples.end() - 1, curve.samples.end());
    curve.last_sample++;
    for (kordo_curve_source &source : curve.sources) {
        source.first += source.first >= place && source.first > curve.first_sample;
        source.last += source.last >= place;
    }
    return status_ok;
}

// What a jump on the segment at an end of a curve means for that end.
enum class end_at_jump {
    on_border, // the end lies on the border
    inside,    // the curve now has a sample between the end and the border
    at_corner, // the same, but the end lies on the border of the other direction: there are two jumps now
};

// Puts a sample halfway between an end and the border, so that the part up to the border is not lost. An end that lies
// on the border itself gets none.
static int keep_part_at_end(kordo_curve &curve, int end, period_jump &jump, const vec2 &period, end_at_jump &found)
{
    const kordo_face &face = *curve.face;
    const bool at_first = end == kordo_first_end;
    const curve_sample &from = kordo_curve_end(curve, end);
    curve_sample to = curve.samples[at_first ? curve.first_sample + 1 : curve.last_sample - 1];
    const int along = at_first ? 1 : -1;
    const vec2 move = {along * jump.u_sign * period.x, along * jump.v_sign * period.y};
    to.uv += move;
    double border = 1; // where the way from the end meets it first
    vec2 back;         // the periods by which the end is ahead of the new sample
    found = end_at_jump::on_border;
    for (int axis : {0, 1}) {
        if (move[axis] == 0)
            continue;
        const double bound = move[axis] > 0 ? face.working_range.high[axis] : face.working_range.low[axis];
        if (std::fabs(bound - from.uv[axis]) <= kordo_border_slack * period[axis]) {
            back[axis] = move[axis];
            continue;
        }
        border = std::min(border, (bound - from.uv[axis]) / (to.uv[axis] - from.uv[axis]));
        found = end_at_jump::inside;
    }
    if (found == end_at_jump::on_border)
        return status_ok;
    if (back.x != 0 || back.y != 0)
        found = end_at_jump::at_corner;
    curve_sample sample = sample_between(face, from, to, 0.5 * border);
    sample.uv -= back;
    jump.sample += at_first;
    return insert_sample(curve, at_first ? curve.first_sample + 1 : curve.last_sample, sample);
}

// Finds where the edge itself crosses the border, since the chord between two samples leaves the surface. False when
// the edge does not say.
static bool find_crossing(const kordo_curve &curve, const period_jump &jump, const vec2 &period, curve_sample &crossing)
{
    if (!curve.cad_edge || (jump.u_sign != 0) == (jump.v_sign != 0))
        return false;
    const curve_geometry geometry = curve_read_geometry(curve);
    const int axis = jump.u_sign != 0 ? 0 : 1, sign = jump.u_sign + jump.v_sign;
    const double border = sign > 0 ? curve.face->working_range.high[axis] : curve.face->working_range.low[axis];
    const curve_sample &from = curve.samples[jump.sample], &to = curve.samples[jump.sample + 1];
    const double step = length(to.uv + vec2{jump.u_sign * period.x, jump.v_sign * period.y} - from.uv);
    double before = from.t, after = to.t;
    for (int i = 0; i < most_halvings && before != after; i++) {
        const double t = 0.5 * (before + after);
        if (!curve_sample_on_face(geometry, t, crossing))
            return false;
        kordo_face_take_period(*curve.face, from.uv, crossing.uv);
        if (!(length(crossing.uv - from.uv) <= 2 * step))
            return false; // the samples have left the edge
        (sign * (crossing.uv[axis] - border) < 0 ? before : after) = t;
    }
    if (!(std::fabs(crossing.uv[axis] - border) <= kordo_border_slack * period[axis]))
        return false;
    crossing.uv[axis] = border;
    return crossing.t != from.t && crossing.t != to.t;
}

static int cut_in_two(kordo_curve &curve, period_jump jump, const vec2 &period)
{
    if (curve_sample crossing; find_crossing(curve, jump, period, crossing))
        TRY(insert_sample(curve, ++jump.sample, crossing));
    kordo_curve *piece = nullptr;
    TRY(kordo_curve_split(curve, jump.sample, 0, 0, true, false, piece));
    if (!piece)
        return status_ok;
    kordo_curve_trim(curve, kordo_last_end, jump.u_sign, jump.v_sign, 0, true);
    kordo_curve_trim(*piece, kordo_first_end, jump.u_sign, jump.v_sign, 0, true);
    kordo_curve_share_window(curve, *piece);
    // Without new samples near the cut the old ones have to do.
    const bool no_memory = kordo_curve_rediscretize(curve, kordo_last_end) == status_no_memory ||
                           kordo_curve_rediscretize(*piece, kordo_first_end) == status_no_memory;
    return no_memory ? status_no_memory : status_ok;
}

// Leads an end on the border to the other side, where its curve goes on; false when the curve is too short for that.
static bool change_side(kordo_curve &curve, int end, const period_jump &jump)
{
    kordo_face &face = *curve.face;
    const int left = kordo_face_dissociate_uv_point(curve, curve.uv_point_ids[end]);
    const bool trimmed = kordo_curve_trim(curve, end, jump.u_sign, jump.v_sign, left, true);
    if (left != 0)
        kordo_curve_uv_point(curve, end).split_mark = face.uv_points[left]->split_mark = ++face.split_mark_counter;
    return trimmed;
}

static int cut_at_jump(kordo_curve &curve, period_jump jump, const vec2 &period)
{
    end_at_jump first = end_at_jump::inside, last = end_at_jump::inside;
    if (jump.sample == curve.first_sample)
        TRY(keep_part_at_end(curve, kordo_first_end, jump, period, first));
    if (first != end_at_jump::at_corner && jump.sample == curve.last_sample - 1)
        TRY(keep_part_at_end(curve, kordo_last_end, jump, period, last));
    if (first == end_at_jump::at_corner || last == end_at_jump::at_corner)
        return status_ok;
    const bool first_on_border = first == end_at_jump::on_border, last_on_border = last == end_at_jump::on_border;
    if (!first_on_border && !last_on_border)
        return cut_in_two(curve, jump, period);
    if (first_on_border != last_on_border &&
        change_side(curve, first_on_border ? kordo_first_end : kordo_last_end, jump))
        return status_ok;
    // Nothing but a step across the border.
    kordo_model_merge_xyz_vertices(*curve.face->model, curve.xyz_vertex_ids[0], curve.xyz_vertex_ids[1]);
    kordo_curve_collapse(curve);
    return status_ok;
}

int kordo_face_cut_at_window(kordo_face &face)
{
    const vec2 period = kordo_face_periods(face);
    for (int i = 0; i < face.curves.count(); i++) { // the pieces come after the others
        kordo_curve *curve = face.curves[i];
        if (!kordo_curve_is_present(curve))
            continue;
        curve->flags |= kordo_curve_shifted;
        period_jump jump;
        for (int look = 0; look < most_looks && kordo_curve_is_present(curve) &&
                           kordo_curve_find_period_jump(*curve, jump.sample, jump.u_sign, jump.v_sign);
             look++)
            TRY(cut_at_jump(*curve, jump, period));
    }
    return status_ok;
}
