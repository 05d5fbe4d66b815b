// The curves of a periodic face may lie in any copy of the parameter plane. They are gathered in one window. It begins
// where it cuts nothing, since all curves that come by end there; else where it cuts them least: a histogram over the
// period tells how much of the curves runs through each part. The image of an earlier face is cut where that one is.
#include "kordo/uvtopo/period_window.h"

#include "kordo/core/identities.h"
#include "kordo/periodicity/classes.h"
#include "kordo/periodicity/transformations.h"
#include "kordo/uvtopo/uv_range.h"
#include "kordo/xyztopo/curve_measure.h"
#include "sizing/cad_eval.h"

#include <algorithm>

// ---- Jumps ----

// 1 or -1 when a period more or less brings b nearer to a, else 0.
static int jump_sign(double a, double b, double period)
{
    if (period == 0)
        return 0;
    const double step = std::abs(b - a);
    return std::abs(b + period - a) < step ? 1 : std::abs(b - period - a) < step ? -1 : 0;
}

bool kordo_curve_find_period_jump(const kordo_curve &curve, int &sample, int &u_sign, int &v_sign)
{
    sample = u_sign = v_sign = 0;
    const vec2 period = kordo_face_periods(*curve.face);
    for (int i = curve.first_sample; i < curve.last_sample; i++) {
        const vec2 &a = curve.samples[i].uv, &b = curve.samples[i + 1].uv;
        u_sign = jump_sign(a.x, b.x, period.x);
        v_sign = jump_sign(a.y, b.y, period.y);
        if (u_sign || v_sign) {
            sample = i;
            return true;
        }
    }
    return false;
}

// Whether all curves run along one value of an axis, and not as mere lines inside the face. On an almost flat surface a
// whole face may take as little of the period; only its width in space tells.
static bool is_seam_alone(const kordo_face &face, int axis)
{
    constexpr double no_width = 1e-3; // of the face's size
    const kordo_box<vec2> &box = face.uv_box;
    vec2 low = 0.5 * (box.low + box.high), high = low;
    vec3 a, b;
    low[axis] = box.low[axis];
    high[axis] = box.high[axis];
    return std::any_of(face.curves.begin(), face.curves.end(), kordo_curve_is_boundary) &&
           high[axis] - low[axis] < kordo_border_slack * kordo_face_periods(face)[axis] &&
           cad_eval_face_point(face.cad_face, low, a) == 0 && cad_eval_face_point(face.cad_face, high, b) == 0 &&
           length(b - a) < no_width * face.size;
}

bool kordo_face_is_seam_alone(const kordo_face &face)
{
    return is_seam_alone(face, 0) || is_seam_alone(face, 1);
}

// ---- Coverage of the period ----

constexpr int bin_count = 500;
constexpr int smoothing_reach = 99;
constexpr double smoothing_slope = 70.0 / bin_count;
constexpr double weight_beyond_gap = 1e-6;

constexpr double flat_extent = 0.05; // of the face, below which a curve runs across the period
constexpr double flat_weight = 1000;
constexpr double end_weight = 1000;
constexpr double pole_weight = 1e5;  // where a curve passes a pole closely: a seam between them would be lost
constexpr double seam_weight = 2000; // where a neighbour has its seam, and
constexpr double near_seam_weight = 660;
constexpr int near_seam = 164; // bins on either side

constexpr double beside_pole = 0.01;   // of the range
constexpr double equal_coverage = 0.1; // relative; the steps of the samples must not choose between places as good

struct coverage {
    double weight[bin_count] = {};
    double start = 0;
    double width = 0; // of a bin

    double position(double x) const { return std::floor((x - start) / width); }
    static int bin(double position)
    {
        const double turns = std::floor(position / bin_count);
        return std::clamp(static_cast<int>(position - turns * bin_count), 0, bin_count - 1);
    }
    // Between two values less than a period apart, and `margin` bins further.
    void add(double a, double b, double w, int margin = 0)
    {
        const double low = position(std::min(a, b)), high = position(std::max(a, b));
        if (!std::isfinite(low) || !(high - low < bin_count))
            return;
        for (int i = -margin, n = static_cast<int>(high - low) + margin; i <= n; i++)
            weight[bin(low + i)] += w;
    }
    // Takes off what weighs on all places alike: it would hide what sets them apart.
    void drop_common()
    {
        const double common = *std::min_element(weight, weight + bin_count);
        for (double &w : weight)
            w -= common;
    }
    double least_covered() const;
};

// The middle, in bins, of the longest stretch of the period within a limit. Where curves leave two parts of it free,
// the face is more likely to fill the shorter one.
static double middle_of_longest(const double *weight, double limit)
{
    int best = 0, longest = 0;
    for (int i = 0; i < bin_count; i++) {
        if (!(weight[i] <= limit) || (i > 0 && weight[i - 1] <= limit))
            continue;
        int length = 1;
        while (length < bin_count && weight[(i + length) % bin_count] <= limit)
            length++;
        if (length > longest) {
            longest = length;
            best = i;
        }
    }
    return best + 0.5 * longest;
}

// Every bin spreads its weight to its neighbours, so that the window begins far from what it could cut; hardly beyond a
// gap.
double coverage::least_covered() const
{
    double smoothed[bin_count], share[smoothing_reach + 1];
    std::copy_n(weight, bin_count, smoothed);
    for (int k = 1; k <= smoothing_reach; k++)
        share[k] = std::exp(-(smoothing_slope * k) * (smoothing_slope * k));
    for (int i = 0; i < bin_count; i++) {
        if (!(weight[i] > 0))
            continue;
        for (int way = -1; way <= 1; way += 2) {
            double left = weight[i];
            for (int k = 1; k <= smoothing_reach; k++) {
                const int at = (i + way * k + bin_count) % bin_count;
                if (!(weight[at] > 0))
                    left = weight[i] * weight_beyond_gap;
                smoothed[at] += left * share[k];
            }
        }
    }
    return middle_of_longest(smoothed, *std::min_element(smoothed, smoothed + bin_count) * (1 + equal_coverage));
}

// Where a neighbour ends its own window, another seam would cut a short piece off the curve between them. Neighbours
// are told by their place: before the sewing, edges need not know each other.
static void add_seam_point(const kordo_curve &curve, int axis, const vec3 &point, coverage &period)
{
    const double tolerance = kordo_sewing_tolerance(curve, curve);
    const kordo_place at = kordo_nearest_place(curve, point, tolerance * tolerance);
    if (!std::isfinite(at.distance2) || at.segment == curve.last_sample)
        return;
    const double a = curve.samples[at.segment].uv[axis], b = curve.samples[at.segment + 1].uv[axis];
    period.add(a, b, near_seam_weight, near_seam);
    period.add(a, b, seam_weight - near_seam_weight);
}

static void add_seam_points(const kordo_face &face, int axis, coverage &period)
{
    const kordo_model &model = *face.model;
    const vec3 around = model.process->options.sewing_tolerance.absolute * vec3{1, 1, 1};
    const vec3 low = face.xyz_box.low - around, high = face.xyz_box.high + around;
    grid3d_box_iter it;
    if (!model.seam_grid)
        return;
    grid3d_box_iter_begin(it, *model.seam_grid, low, high);
    while (grid3d_box_iter_next(it)) {
        const vec3 &point = model.seam_points[it.item()];
        bool near = true;
        for (int k = 0; k < 3; k++)
            near &= point[k] >= low[k] && point[k] <= high[k];
        for (int i = 0; near && i < face.curves.count(); i++)
            if (kordo_curve_is_present(face.curves[i]))
                add_seam_point(*face.curves[i], axis, point, period);
    }
}

static bool passes_pole(const kordo_face &face, int axis, const vec2 &uv)
{
    const int along = 1 - axis;
    const double low = face.working_range.low[along], high = face.working_range.high[along];
    const double near = beside_pole * (high - low);
    return (face.range_side[2 * along] && uv[along] - low < near) ||
           (face.range_side[2 * along + 1] && high - uv[along] < near);
}

static void add_curve(const kordo_curve &curve, int axis, const vec2 &periods, coverage &period)
{
    double low = INFINITY, high = -INFINITY;
    for (int i = curve.first_sample; i <= curve.last_sample; i++) {
        low = std::min(low, curve.samples[i].uv[axis]);
        high = std::max(high, curve.samples[i].uv[axis]);
    }
    const bool flat = high - low < flat_extent * curve.face->uv_box.extents()[axis];
    for (int i = curve.first_sample; i == curve.first_sample || i < curve.last_sample; i++) { // a point has one sample
        const vec2 &a = curve.samples[i].uv, &b = curve.samples[std::min(i + 1, curve.last_sample)].uv;
        if (jump_sign(a.x, b.x, periods.x) || jump_sign(a.y, b.y, periods.y))
            continue;
        const bool at_end = i == curve.first_sample || i == curve.last_sample - 1;
        const bool at_pole = passes_pole(*curve.face, axis, a) || passes_pole(*curve.face, axis, b);
        period.add(a[axis], b[axis], at_pole ? pole_weight : (flat ? flat_weight : 1) * (at_end ? end_weight : 1));
    }
}

// ---- Where curves end ----

// What a curve covers of an axis, however its samples jump.
struct stretch {
    double low, high;
};

static stretch stretch_of(const kordo_curve &curve, int axis, double period)
{
    double x = kordo_curve_end(curve, kordo_first_end).uv[axis];
    stretch covered = {x, x};
    for (int i = curve.first_sample; i < curve.last_sample; i++) {
        x += std::remainder(curve.samples[i + 1].uv[axis] - curve.samples[i].uv[axis], period);
        covered = {std::min(covered.low, x), std::max(covered.high, x)};
    }
    return covered;
}

// Whether a seam at x cuts nothing: the boundary changes there from one curve to the next, and all else is far.
static bool cuts_nothing(const kordo_face &face, int axis, double period, double x)
{
    constexpr double beside = 0.01; // of the period
    const double slack = kordo_border_slack * period;
    int stops = 0, starts = 0;
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_present(curve))
            continue;
        const auto [low, high] = stretch_of(*curve, axis, period);
        const bool stops_here = std::fabs(std::remainder(high - x, period)) <= slack;
        const bool starts_here = std::fabs(std::remainder(low - x, period)) <= slack;
        const bool is_passage =
            kordo_curve_is_boundary(curve) && high - low > beside * period && (stops_here || starts_here);
        const double way = x - low - period * std::floor((x - low) / period); // from its low end on
        if (!is_passage && (way < high - low + beside * period || way > (1 - beside) * period))
            return false;
        stops += stops_here;
        starts += starts_here;
    }
    return stops == starts;
}

// Looks for such a place at the ends of the longest curve. The seam needs no vertices of its own there.
static bool find_common_end(const kordo_face &face, int axis, double period, double &place)
{
    stretch longest = {place, place};
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_boundary(curve))
            continue;
        const stretch s = stretch_of(*curve, axis, period);
        if (s.high - s.low > longest.high - longest.low)
            longest = s;
    }
    for (const double x : {longest.low, longest.high})
        if (cuts_nothing(face, axis, period, x)) {
            place = x;
            return true;
        }
    return false;
}

static void least_covered_origin(const kordo_face &face, const vec2 &periods, vec2 &origin)
{
    for (int k = 0; k < 2; k++) {
        origin[k] = face.uv_box.empty() ? face.working_range.low[k] : face.uv_box.low[k];
        if (periods[k] == 0 || is_seam_alone(face, k) || find_common_end(face, k, periods[k], origin[k]))
            continue;
        coverage period;
        period.start = origin[k];
        period.width = periods[k] / bin_count;
        add_seam_points(face, k, period);
        period.drop_common();
        for (const kordo_curve *curve : face.curves)
            if (curve)
                add_curve(*curve, k, periods, period);
        origin[k] += period.least_covered() * period.width;
    }
}

// ---- Images of other faces ----

static vec2 middle_of(const kordo_box<vec2> &box)
{
    return 0.5 * (box.low + box.high);
}

// The parameters of a point, searched for all over the surface; false when it lies elsewhere.
static bool find_on_face(const kordo_face &face, const vec2 &periods, const vec3 &p, vec2 &uv)
{
    constexpr int steps = 10;
    const double tolerance = std::min(0.01 * face.size, face.model->process->options.periodic_tolerance.absolute);
    double nearest = INFINITY;
    vec2 start;
    vec3 xyz;
    for (int i = 0; i < steps; i++)
        for (int j = 0; j < steps; j++) {
            vec2 at = {(i + 0.5) / steps, (j + 0.5) / steps};
            for (int k = 0; k < 2; k++)
                at[k] = face.uv_box.low[k] + at[k] * (periods[k] > 0 ? periods[k] : face.uv_box.extents()[k]);
            if (surface_point(face.cad_face, at, xyz) == status_ok && length2(xyz - p) < nearest) {
                nearest = length2(xyz - p);
                start = at;
            }
        }
    surface_projection how;
    how.near[0] = &start;
    uv = start;
    return surface_newton_project(face.cad_face, p, uv, xyz, 1e-20 * face.size * face.size, &how) == status_ok &&
           how.residual <= tolerance * tolerance;
}

// Whether a line inside the face runs along x: a seam can't take its place.
static bool has_line_at(const kordo_face &face, int axis, double period, double x)
{
    constexpr double beside = 0.001; // of the period
    return std::any_of(face.curves.begin(), face.curves.end(), [&](const kordo_curve *curve) {
        if (!kordo_curve_is_edge(curve) || kordo_curve_is_boundary(curve))
            return false;
        const auto [low, high] = stretch_of(*curve, axis, period);
        return high - low <= beside * period && std::fabs(std::remainder(low - x, period)) <= beside * period;
    });
}

// A face that is declared the image of an earlier one begins its window where that one does, wherever its own curves
// begin. In a declaration of whole groups each face has several partners: the one whose image lies nearest is meant.
static int take_origin_of_partner(const kordo_face &face, const vec2 &periods, vec2 &origin)
{
    const kordo_model &model = *face.model;
    int face_class = 0;
    double nearest = INFINITY;
    if (!int_map_get(model.periodicity->face_class_of_face, face.face_id, face_class))
        return status_ok;
    for (const int member : multimap_items(model.periodicity->faces_of_class, face_class)) {
        const kordo_face *partner = model.faces[member - 1];
        kordo_point_map map;
        vec3 begin, begin_image, middle_image;
        vec2 uv;
        if (member >= face.face_id || !partner || !kordo_face_in_periodicity(*partner) ||
            kordo_face_class_map(model, member, face.face_id, map) != status_ok ||
            surface_point(partner->cad_face, middle_of(partner->uv_box) - 0.5 * kordo_face_periods(*partner), begin) !=
                status_ok)
            continue;
        TRY(kordo_point_map_apply(map, begin, begin_image));
        TRY(kordo_point_map_apply(map, 0.5 * (partner->xyz_box.low + partner->xyz_box.high), middle_image));
        const double distance = length(middle_image - 0.5 * (face.xyz_box.low + face.xyz_box.high));
        const double farthest = std::max(face.size, partner->size); // what lies beyond is the image of another one
        if (!(distance < std::min(nearest, farthest)) || !find_on_face(face, periods, begin_image, uv))
            continue;
        nearest = distance;
        for (int k = 0; k < 2; k++)
            if (periods[k] > 0 && !has_line_at(face, k, periods[k], uv[k]))
                origin[k] = uv[k];
    }
    return status_ok;
}

int kordo_face_best_period_origin(kordo_face &face, vec2 &origin)
{
    const vec2 periods = kordo_face_periods(face);
    if (periods.x == 0 && periods.y == 0)
        return status_error;
    least_covered_origin(face, periods, origin);
    return kordo_face_in_periodicity(face) ? take_origin_of_partner(face, periods, origin) : status_ok;
}

// ---- Gathering ----

// The whole periods that bring a value into [origin, origin + period].
static double periods_into_window(double x, double origin, double period)
{
    const double slack = kordo_border_slack * period, low = origin - slack, high = origin + period + slack;
    double k = x < low ? std::ceil((low - x) / period) : x > high ? std::floor((high - x) / period) : 0;
    if (x + k * period < low)
        k++;
    else if (x + k * period > high)
        k--;
    return k;
}

// A curve end and the periods by which it was moved.
struct moved_end {
    int point = 0;
    double periods[2] = {0, 0};
};

// Whether a seam is the bank at the high end of the period: the face lies to the left of its curves. When they don't
// tell their direction, it stays where it is.
static bool is_high_bank(const kordo_curve &seam, int axis, bool is_high)
{
    const int along = 1 - axis;
    int32_t orientation = 0;
    if (!(seam.face->flags & kordo_face_oriented) || !seam.cad_edge ||
        orvel_cad_edge_get_orientation(seam.cad_edge, &orientation) != status_ok)
        return is_high;
    const double way =
        kordo_curve_end(seam, kordo_last_end).uv[along] - kordo_curve_end(seam, kordo_first_end).uv[along];
    return (orientation * way > 0) == (axis == 0);
}

static void shift_into_window(kordo_curve &curve, int axis, double origin, double period, moved_end ends[2])
{
    for (int i = curve.first_sample; i <= curve.last_sample; i++)
        if (!std::isfinite(curve.samples[i].uv[axis])) {
            char text[513];
            format_text(text, " period inconsistency on %c @%ld : %ld %e \n", "uv"[axis], curve.face->face_id, 1,
                        period);
            kordo_message_emit(curve.face->model->process, -1, text);
            return;
        }
    // Samples on the border go to the side where their neighbours are; a seam has none, and lies on it exactly.
    const auto is_on_border = [&](int i) {
        return std::fabs(std::remainder(curve.samples[i].uv[axis] - origin, period)) <= kordo_border_slack * period;
    };
    int inside = curve.first_sample;
    while (inside < curve.last_sample && is_on_border(inside))
        inside++;
    const bool is_seam = is_on_border(inside);
    double neighbour = curve.samples[inside].uv[axis];
    neighbour += periods_into_window(neighbour, origin, period) * period;
    if (is_seam)
        neighbour = is_high_bank(curve, axis, neighbour - origin > 0.5 * period) ? origin + period : origin;
    for (int i = curve.first_sample; i <= curve.last_sample; i++) {
        double &x = curve.samples[i].uv[axis];
        const double k =
            is_on_border(i) ? std::round((neighbour - x) / period) : periods_into_window(x, origin, period);
        x = is_seam ? neighbour : std::clamp(x + k * period, origin, origin + period);
        neighbour = x;
        if (i == curve.first_sample)
            ends[kordo_first_end].periods[axis] = k;
        if (i == curve.last_sample)
            ends[kordo_last_end].periods[axis] = k;
    }
}

int kordo_face_dissociate_on_period(kordo_face &face, const vec2 &origin)
{
    const vec2 periods = kordo_face_periods(face);
    const int count = face.curves.count();
    buffer<moved_end> ends; // of curve i at 2 i and 2 i + 1
    int_map first_end;      // uv point id -> place of the first end there
    TRY(ends.resize(2 * count));
    TRY(hash_resize(first_end, std::max(count, 2), 2 * count));
    for (int i = 0; i < count; i++) {
        kordo_curve *curve = face.curves[i];
        if (!curve)
            continue;
        curve->flags |= kordo_curve_shifted;
        if (!kordo_curve_is_present(curve))
            continue;
        for (int k = 0; k < 2; k++)
            if (periods[k] > 0) {
                shift_into_window(*curve, k, origin[k], periods[k], &ends[2 * i]);
                face.working_range.low[k] = origin[k];
                face.working_range.high[k] = origin[k] + periods[k];
            }
        kordo_curve_update_lengths(*curve);
        for (int end = 0; end < 2; end++) { // all points are read before one is parted, which changes their ids
            ends[2 * i + end].point = kordo_curve_uv_point(*curve, end).id;
            TRY(hash_stored(hash_insert(first_end, ends[2 * i + end].point, 2 * i + end)));
        }
    }
    for (int i = 0; i < ends.count; i++) {
        const moved_end &end = ends[i];
        if (end.point == 0)
            continue;
        const moved_end &first = ends[*hash_value(first_end, end.point)];
        if (end.periods[0] == first.periods[0] && end.periods[1] == first.periods[1])
            continue;
        kordo_curve &curve = *face.curves[i / 2];
        const bool stays = kordo_curve_uv_point(curve, i % 2).flags & kordo_uv_point_sticky;
        kordo_trace(*face.model, 70, stays ? "  dissociation aborted (dspl) @%ld\n" : "  dissociation @%ld\n",
                    face.face_id);
        if (!stays)
            kordo_face_dissociate_uv_point(curve, curve.uv_point_ids[i % 2]);
    }
    kordo_face_update_uv_box(face);
    return status_ok;
}

// ---- Seams of earlier faces ----

int kordo_model_add_seam_point(kordo_model &model, const vec3 &point)
{
    const int expected = model.faces.count();
    if (!model.seam_grid && !(model.seam_grid = grid3d_new(model.box.low, model.box.high, expected, expected)))
        return status_no_memory;
    TRY(model.seam_points.append(point));
    return grid3d_insert_box(*model.seam_grid, point, point, model.seam_points.count - 1);
}

int kordo_face_build_seam_records(kordo_face &face)
{
    kordo_model &model = *face.model;
    for (const kordo_curve *seam : face.curves) {
        if (!kordo_curve_is_present(seam) || !(seam->flags & kordo_curve_seam))
            continue;
        for (int end : {kordo_first_end, kordo_last_end}) {
            const int_vector &edges = kordo_curve_uv_point(*seam, end).edge_ids;
            if (std::any_of(edges.begin(), edges.end(), [&](int edge) {
                    const kordo_curve *curve = model.edge_curve_refs[edge].curve;
                    return kordo_curve_is_present(curve) && !(curve->flags & kordo_curve_seam);
                }))
                TRY(kordo_model_add_seam_point(model, kordo_curve_end(*seam, end).xyz));
        }
    }
    return status_ok;
}
