// The range of parameters in which a face is closed. It begins as what the surface declares, widened to the curves.
// Surfaces may close on themselves without saying so: curves then jump across the whole face between two samples that
// are one point in space, and such jumps are taken off their ends.
#include "kordo/uvtopo/uv_range.h"

#include "kordo/uvtopo/curves_at_point.h"
#include "kordo/uvtopo/sides.h"
#include "kordo/xyztopo/curve_measure.h"

#include <algorithm>

constexpr double jump_extent = 0.95;      // of the face, beyond which a step is a jump
constexpr double jump_length_ends = 1e-3; // of the face's size, within which the samples are one point
constexpr double jump_length_inside = 1e-4;
constexpr double apex_precision = 1e-6; // of the speed along the period
constexpr double apex_overlap = 0.05;   // of the curves' extent that may lie beyond an apex
constexpr double side_precision = 1e-3; // of the working range, within which a boundary reaches its side
constexpr int size_samples = 4;         // a side

static const char axis_name[2] = {'u', 'v'};

// ---- What the surface tells ----

static int speed_along(const kordo_face &face, const vec2 &uv, int axis, vec3 &speed)
{
    vec3 xyz, d[2];
    TRY(orvel_cad_face_surface(face.cad_face, uv.data(), xyz.data(), d[0].data(), d[1].data(), nullptr, nullptr,
                               nullptr));
    speed = d[axis];
    return status_ok;
}

// Where a surface with a period along `axis` narrows to a point: the speed along the period then falls linearly with
// the other parameter. Answers whether there is such a place.
static bool find_apex(const kordo_face &face, int axis, double period, double &apex)
{
    const int across = 1 - axis;
    if (face.uv_box.empty())
        return false;
    const vec2 middle = 0.5 * (face.uv_box.low + face.uv_box.high);
    vec3 xyz, d[2], mixed;
    if (orvel_cad_face_surface(face.cad_face, middle.data(), xyz.data(), d[0].data(), d[1].data(), nullptr,
                               mixed.data(), nullptr) != status_ok)
        return false;
    const vec3 &speed = d[axis];
    if (!(length2(mixed) > 0) || !(length2(speed) > 0))
        return false;
    const double way = -dot(speed, mixed) / length2(mixed);
    const auto is_at = [&](double part, double turn) { // the speed is what a cone has there
        vec2 uv = middle;
        uv[across] += part * way;
        uv[axis] += turn * period;
        vec3 there;
        return speed_along(face, uv, axis, there) == status_ok &&
               std::abs(length(there) - (1 - part) * length(speed)) <= apex_precision * length(speed);
    };
    apex = middle[across] + way;
    return std::isfinite(apex) && is_at(0.5, 0) && is_at(1, 0) && is_at(1, 0.25);
}

vec2 kordo_face_periods(const kordo_face &face)
{
    vec2 period; // 0 where there is none
    (void)orvel_cad_face_get_surface_periodicity(face.cad_face, nullptr, nullptr, &period.x, &period.y);
    return period;
}

int kordo_face_surface_parameters(const kordo_face &face, kordo_surface_parameters &surface)
{
    double u[2], v[2];
    surface.period = kordo_face_periods(face);
    TRY(orvel_cad_face_get_surface_parametric_range(face.cad_face, u, v));
    surface.range.low = {u[0], v[0]};
    surface.range.high = {u[1], v[1]};
    for (int k = 0; k < 2; k++) {
        const double period = surface.period[k];
        if (period == 0)
            continue;
        double &low = surface.range.low[k], &high = surface.range.high[k];
        if (!std::isfinite(low))
            low = std::isfinite(high) ? high - period : 0;
        if (!std::isfinite(high))
            high = low + period;
    }
    if ((surface.period.x > 0) == (surface.period.y > 0))
        return status_ok;
    const int axis = surface.period.x > 0 ? 0 : 1, across = 1 - axis;
    double apex = 0;
    if (!find_apex(face, axis, surface.period[axis], apex))
        return status_ok;
    const double overlap = apex_overlap * face.uv_box.extents()[across];
    double &low = surface.range.low[across], &high = surface.range.high[across];
    if (apex <= face.uv_box.low[across] + overlap)
        low = std::max(low, apex);
    else if (apex >= face.uv_box.high[across] - overlap)
        high = std::min(high, apex);
    return status_ok;
}

// ---- The working range ----

static void trace_correction(const kordo_face &face, int axis, const char *end, double from, double to)
{
    if (from != to)
        kordo_trace(*face.model, 100, " Warning : correcting surface range @%ld %c%s %e -> %e\n", face.face_id,
                    axis_name[axis], end, from, to);
}

int kordo_face_fit_surface_range(kordo_face &face)
{
    kordo_surface_parameters surface;
    TRY(kordo_face_surface_parameters(face, surface));
    for (int k = 0; k < 2; k++) {
        const double box_low = face.uv_box.low[k], box_high = face.uv_box.high[k];
        double &low = face.working_range.low[k], &high = face.working_range.high[k];
        low = box_low;
        high = box_high;
        if (!(surface.range.high[k] - surface.range.low[k] > 0))
            continue;
        if (std::isfinite(surface.range.low[k])) {
            low = std::min(box_low, surface.range.low[k]);
            trace_correction(face, k, "min", surface.range.low[k], low);
        }
        if (std::isfinite(surface.range.high[k])) {
            high = std::max(box_high, surface.range.high[k]);
            trace_correction(face, k, "max", surface.range.high[k], high);
        }
        const double period = surface.period[k];
        if (period > 0 && high - low > period) { // one period, where the curves are
            low = std::max(low, box_high - period);
            high = low + period;
        }
    }
    return status_ok;
}

// ---- Hidden periodicity ----

static void follow_first_source(kordo_curve &curve)
{
    if (curve.sources.empty())
        return;
    curve.sources[0].first = curve.first_sample;
    curve.sources[0].last = curve.last_sample;
}

static void drop_end_sample(kordo_curve &curve, int end)
{
    if (end == kordo_first_end)
        curve.first_sample++;
    else
        curve.last_sample--;
    follow_first_source(curve);
    kordo_curve_update_lengths(curve);
}

static bool is_jump(const kordo_face &face, int axis, const curve_sample &a, const curve_sample &b, double length)
{
    const double extent = face.uv_extents[axis];
    return extent > 0 && std::abs(a.uv[axis] - b.uv[axis]) > jump_extent * extent &&
           length2(a.xyz - b.xyz) <= length * length;
}

// Puts a curve end on the side that its neighbour is nearer to.
static void class_jump_end(kordo_face &face, kordo_uv_point &point, int axis, double value)
{
    face.flags |= axis == 0 ? kordo_face_hidden_u_periodicity : kordo_face_hidden_v_periodicity;
    const bool low = std::abs(value - face.uv_box.low[axis]) <= std::abs(value - face.uv_box.high[axis]);
    point.side_class[2 * axis + (low ? 0 : 1)] = kordo_side_fixed;
    kordo_trace(*face.model, 20, "hidden %cperiodicity on extremity @%ld\n", axis_name[axis], face.face_id);
}

int kordo_face_fix_hidden_periodicity_ends(kordo_face &face)
{
    const vec2 period = kordo_face_periods(face);
    if ((period.x > 0) == (period.y > 0))
        return status_ok;
    const int axis = period.x > 0 ? 1 : 0;
    for (kordo_curve *curve : face.curves)
        for (int end = 0; end < 2; end++) {
            if (!kordo_curve_is_present(curve) || curve->last_sample - curve->first_sample < 2)
                continue;
            const curve_sample &last = kordo_curve_end(*curve, end);
            curve_sample &next =
                curve->samples[end == kordo_first_end ? curve->first_sample + 1 : curve->last_sample - 1];
            if (!is_jump(face, axis, last, next, jump_length_ends * face.size))
                continue;
            class_jump_end(face, kordo_curve_uv_point(*curve, end), axis, next.uv[axis]);
            next.xyz = last.xyz;
            drop_end_sample(*curve, end);
        }
    return status_ok;
}

int kordo_face_fix_hidden_periodicity_inside(kordo_face &face)
{
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_present(curve) || curve->last_sample - curve->first_sample < 2)
            continue; // the edge of a pole, given by its two ends, is all jump
        for (int j = curve->first_sample; j < curve->last_sample; j++) {
            const curve_sample &a = curve->samples[j], &b = curve->samples[j + 1];
            const double length = jump_length_inside * face.size;
            if (!is_jump(face, 0, a, b, length) && !is_jump(face, 1, a, b, length))
                continue;
            if (j == curve->first_sample)
                drop_end_sample(*curve, kordo_first_end);
            else if (j == curve->last_sample - 1)
                drop_end_sample(*curve, kordo_last_end);
            else
                kordo_trace(*face.model, 20, " unhandled hhidden periodicity artifact @%ld\n", face.face_id);
        }
    }
    return status_ok;
}

// ---- Faces without edges ----

int kordo_face_size_from_surface(kordo_face &face)
{
    for (const kordo_curve *curve : face.curves)
        if (kordo_curve_is_edge(curve))
            return status_ok;
    kordo_surface_parameters surface;
    TRY(kordo_face_surface_parameters(face, surface));
    vec2 extent = surface.range.high - surface.range.low;
    for (int k = 0; k < 2; k++)
        if (extent[k] == 0 && surface.period[k] > 0) {
            surface.range.low[k] = 0;
            extent[k] = surface.period[k];
        }
    if (!std::isfinite(extent.x) || !std::isfinite(extent.y) || extent.x == 0 || extent.y == 0)
        return status_ok;
    kordo_box<vec3> box;
    int status = status_ok;
    for (int i = 0; i < size_samples; i++)
        for (int j = 0; j < size_samples; j++) {
            const vec2 uv = surface.range.low + vec2{i * extent.x, j * extent.y} / size_samples;
            vec3 xyz;
            status = surface_point(face.cad_face, uv, xyz);
            if (status == status_ok)
                box.add(xyz);
        }
    face.uv_diagonal = length(extent);
    face.size = length(box.extents());
    return status;
}

// ---- Trimming ----

// The uv points with a place on a side that lie lowest and highest along it; 0 when there is none.
struct side_ends {
    int id[4][2] = {};
    double value[4][2];
};

static void find_side_ends(const kordo_face &face, side_ends &ends)
{
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_present(curve))
            continue;
        for (int end = 0; end < 2; end++) {
            const kordo_uv_point &point = kordo_curve_uv_point(*curve, end);
            for (int side = 0; side < 4; side++) {
                if (!point.side_class[side])
                    continue;
                const double along = kordo_curve_end(*curve, end).uv[1 - side / 2];
                for (int high = 0; high < 2; high++)
                    if (!ends.id[side][high] ||
                        (high ? along > ends.value[side][high] : along < ends.value[side][high])) {
                        ends.id[side][high] = point.id;
                        ends.value[side][high] = along;
                    }
            }
        }
    }
}

int kordo_face_trim_surface_range(kordo_face &face)
{
    if (!(face.flags & kordo_face_oriented))
        return status_ok;
    const vec2 period = kordo_face_periods(face);
    if ((period.x > 0) == (period.y > 0))
        return status_ok;
    const int axis = period.x > 0 ? 1 : 0; // the one to trim
    side_ends ends;
    find_side_ends(face, ends);
    // The face ends at the lowest curve when this runs with the face on its inner side, from one side of the period to
    // the other.
    for (int high = 0; high < 2; high++) {
        double &bound = high ? face.working_range.high[axis] : face.working_range.low[axis];
        const double box = high ? face.uv_box.high[axis] : face.uv_box.low[axis];
        if (bound == box)
            continue;
        vec2 direction;
        direction[axis] = high ? -1 : 1;
        int sign[2], edge_id;
        for (int k = 0; k < 2; k++) {
            const int id = ends.id[2 * (1 - axis) + k][high];
            sign[k] = id ? kordo_face_extreme_curve_at_point(face, id, direction, edge_id) : 0;
        }
        const int leaves = (axis == 0) == (high == 0) ? 1 : 0; // the side at which the curve that ends the face starts
        if (sign[leaves] < 0 && sign[1 - leaves] > 0) {
            kordo_trace(*face.model, 100, " trimming surface range @%ld %c %e -> %e\n", face.face_id, axis_name[axis],
                        bound, box);
            if (std::abs(bound - box) > side_precision * face.working_range.extents()[axis])
                face.range_side[2 * axis + high] = 0; // a pole is out of reach now
            bound = box;
        }
    }
    return status_ok;
}
