// The projection onto a surface is a Gauss-Newton iteration whose derivatives are kept up to date by Broyden's rank-one
// correction, so that each step costs one evaluation of the surface.
#include "foundation/surface_inverse.h"

#include "foundation/geometry.h"
#include "foundation/status.h"

#include <algorithm>

constexpr double range_margin = 0.002; // of the parametric range: so far it may swing past a border and come back
constexpr double longest_step = 10;    // of the parametric range
constexpr double nudge = 0.001;        // a step in place of one that rounding swallows
constexpr double astray = 1000;        // growth of the squared distance at which a search without limits gives up
constexpr double little_gain = 1e-4;   // of the squared distance: a step isn't worth its evaluation
constexpr int samples_a_side = 10;     // of a periodic surface

// A part of a parameter plane.
struct uv_range {
    vec2 low, high;

    vec2 extent() const { return high - low; }
    bool holds(const vec2 &uv) const { return uv.x >= low.x && uv.x <= high.x && uv.y >= low.y && uv.y <= high.y; }
};

// The parametric range of a face, widened at each end by a part of its extent.
static int get_range(orvel_cad_face *face, double margin, uv_range &range)
{
    double u[2], v[2];
    TRY(orvel_cad_face_get_surface_parametric_range(face, u, v));
    const double du = margin * (u[1] - u[0]), dv = margin * (v[1] - v[0]);
    range = {{u[0] - du, v[0] - dv}, {u[1] + du, v[1] + dv}};
    return status_ok;
}

int surface_get_reach(orvel_cad_face *face, surface_reach &reach)
{
    uv_range range;
    int32_t u_periodic = 0, v_periodic = 0;
    TRY(get_range(face, range_margin, range));
    TRY(orvel_cad_face_get_surface_periodicity(face, &u_periodic, &v_periodic, &reach.period.x, &reach.period.y));
    reach.low = range.low - reach.period;
    reach.high = range.high + reach.period;
    return status_ok;
}

// Where a projection may search.
static int get_search_range(orvel_cad_face *face, const surface_projection &how, uv_range &range, vec2 &period)
{
    if (how.window) {
        range = {how.window[0], how.window[1]};
        return status_ok;
    }
    surface_reach own;
    if (!how.reach)
        TRY(surface_get_reach(face, own));
    const surface_reach &reach = how.reach ? *how.reach : own;
    range = {reach.low, reach.high};
    period = reach.period;
    for (const vec2 *uv : how.near)
        for (int k = 0; uv && k < 2; k++) {
            if ((*uv)[k] < range.low[k])
                range.low[k] = (*uv)[k] - period[k];
            if ((*uv)[k] > range.high[k])
                range.high[k] = (*uv)[k] + period[k];
        }
    return status_ok;
}

static vec2 clamp_into(const uv_range &range, const vec2 &uv)
{
    return {std::min(std::max(uv.x, range.low.x), range.high.x), std::min(std::max(uv.y, range.low.y), range.high.y)};
}

// Drops a part of absurd length from a step, and lets what would cross a border end near it. No step goes farther than
// a period: a surface without a range may be slow to come back from there.
static void limit_step(const uv_range &range, const vec2 &period, const vec2 &at, vec2 &step)
{
    const vec2 longest = longest_step * range.extent();
    for (int k = 0; k < 2; k++) {
        if (period[k] > 0)
            step[k] = std::clamp(step[k], -period[k], period[k]);
        if (std::abs(step[k]) > longest[k])
            step[k] = 0;
        if (at[k] + step[k] < range.low[k])
            step[k] = (range.low[k] - at[k]) * 1.1;
        else if (at[k] + step[k] > range.high[k])
            step[k] = (range.high[k] - at[k]) * 0.9;
    }
}

int surface_newton_project(orvel_cad_face *face, const vec3 &p, vec2 &uv, vec3 &xyz, double tolerance2,
                           surface_projection *how)
{
    static constexpr surface_projection usual;
    const surface_projection &limits = how ? *how : usual;
    uv_range range;
    vec2 period;
    if (how) {
        TRY(get_search_range(face, *how, range, period));
        if (!range.holds(uv)) {
            how->residual = INFINITY;
            how->gain = 0;
            return status_ok;
        }
    } else {
        TRY(get_range(face, range_margin, range));
    }

    vec2 at = how ? uv : clamp_into(range, uv);
    vec3 s, su, sv;
    TRY(orvel_cad_face_surface(face, at.data(), s.data(), su.data(), sv.data(), nullptr, nullptr, nullptr));
    vec3 offset = s - p;
    double distance2 = length2(offset);
    const double at_start = distance2;
    struct {
        vec2 uv;
        vec3 xyz;
        double distance2;
    } best = {at, s, distance2};
    bool settled = false;
    for (int step_count = 0; step_count < limits.max_steps && distance2 > tolerance2; step_count++) {
        const double jacobian[6] = {su.x, sv.x, su.y, sv.y, su.z, sv.z};
        vec2 step;
        if (!smesh_solve_3x2_lsq(jacobian, step, -offset) || !std::isfinite(step.x) || !std::isfinite(step.y))
            break;
        if (distance2 <= limits.near_enough2 && length2(step.x * su + step.y * sv) < little_gain * distance2) {
            settled = true;
            break;
        }
        if (at.x + step.x == at.x && at.y + step.y == at.y)
            step = {nudge, -nudge};
        limit_step(range, period, at, step);
        if (step.x == 0 && step.y == 0)
            break;

        vec2 next;
        double next_distance2 = 0;
        const auto take_step = [&] {
            next = clamp_into(range, at + step);
            const int status = surface_point(face, next, s);
            next_distance2 = length2(s - p);
            return status;
        };
        TRY(take_step());
        if (!(next_distance2 < distance2)) {
            step *= 0.1;
            TRY(take_step());
        }
        at = next;
        if (how ? how->stop_without_gain && !(next_distance2 < distance2) : !(next_distance2 < astray * distance2))
            break;
        if (next_distance2 < best.distance2)
            best = {at, s, next_distance2};
        const double step2 = length2(step);
        if (step2 == 0)
            break;
        const vec3 unforeseen = (s - p - offset - step.x * su - step.y * sv) / step2;
        su += step.x * unforeseen;
        sv += step.y * unforeseen;
        offset = s - p;
        distance2 = next_distance2;
    }
    for (int k = 0; k < 2; k++) // beside a pole a step may go round the surface: of all copies the one near the start
        if (period[k] > 0)
            best.uv[k] += period[k] * std::round((uv[k] - best.uv[k]) / period[k]);
    uv = best.uv;
    xyz = best.xyz;
    if (how) {
        const double jacobian[6] = {su.x, sv.x, su.y, sv.y, su.z, sv.z};
        how->rest = {};
        if (distance2 <= tolerance2 &&
            (!smesh_solve_3x2_lsq(jacobian, how->rest, -offset) || !std::isfinite(length2(how->rest))))
            how->rest = {};
        how->residual = std::isfinite(best.distance2) ? best.distance2 : INFINITY;
        how->gain = at_start - best.distance2;
        how->settled = settled;
    }
    return status_ok;
}

// On a periodic surface the way to the nearest point may lead across the seam, where the projection stops, or end on
// the far side of a thin tube. So an answer that isn't good enough is tried again from the other side of a border that
// it lies beside, and from half a period further.
static int project_on_periodic_surface(orvel_cad_face *face, const vec3 &p, const vec2 &period, vec2 &uv, vec3 &xyz,
                                       double tolerance2)
{
    TRY(surface_newton_project(face, p, uv, xyz, tolerance2));
    uv_range range;
    TRY(get_range(face, 0, range));
    vec2 opposite = uv;
    for (int k = 0; k < 2; k++) {
        const double beside = 0.01 * range.extent()[k];
        if (uv[k] < range.low[k] + beside)
            opposite[k] = range.high[k];
        else if (uv[k] > range.high[k] - beside)
            opposite[k] = range.low[k];
    }
    const vec2 first = uv;
    vec2 across;
    for (int k = 0; k < 2; k++)
        across[k] = uv[k] + (uv[k] + 0.5 * period[k] < range.high[k] ? 0.5 : -0.5) * period[k];
    for (const vec2 &start : {vec2{opposite.x, first.y}, vec2{first.x, opposite.y}, opposite, vec2{across.x, first.y},
                              vec2{first.x, across.y}, across}) {
        if (length2(xyz - p) <= tolerance2)
            break;
        if (start.x == first.x && start.y == first.y)
            continue;
        vec2 other = start;
        vec3 other_xyz;
        TRY(surface_newton_project(face, p, other, other_xyz, tolerance2));
        if (length2(other_xyz - p) < length2(xyz - p)) {
            uv = other;
            xyz = other_xyz;
        }
    }
    return status_ok;
}

// Projects from the nearest of some points all over the surface.
static int invert_on_periodic_surface(const vec3 &p, orvel_cad_face *face, const vec2 &period, double &distance2,
                                      vec2 &uv)
{
    uv_range range;
    TRY(get_range(face, 0, range));
    const vec2 origin{std::isfinite(range.low.x) ? range.low.x : 0, std::isfinite(range.low.y) ? range.low.y : 0};
    double nearest = INFINITY;
    for (int i = 0; i < samples_a_side; i++) {
        for (int j = 0; j < samples_a_side; j++) {
            const vec2 sample = origin + vec2{i * period.x / (samples_a_side - 1), j * period.y / (samples_a_side - 1)};
            vec3 xyz;
            if (surface_point(face, sample, xyz) == status_ok && length2(xyz - p) < nearest) {
                nearest = length2(xyz - p);
                uv = sample;
            }
        }
    }
    if (nearest == INFINITY)
        return status_error;
    const double tolerance = std::max(std::min(1e-4 * period.x, 1e-4 * period.y), 1e-4);
    vec3 xyz;
    TRY(project_on_periodic_surface(face, p, period, uv, xyz, tolerance * tolerance));
    distance2 = length2(xyz - p);
    return status_ok;
}

int face_point_inverse(const vec3 &p, orvel_cad_face *face, const face_curves &curves, double &distance2, vec2 &uv)
{
    int32_t u_periodic = 0, v_periodic = 0;
    vec2 period;
    TRY(orvel_cad_face_get_surface_periodicity(face, &u_periodic, &v_periodic, &period.x, &period.y));
    if (u_periodic && v_periodic)
        return invert_on_periodic_surface(p, face, period, distance2, uv);

    distance2 = INFINITY;
    for (int i = 0; i < curves.count; i++) {
        int count = 0;
        const curve_sample *samples = curves.curve(curves.owner, i, count);
        if (count == 1 && length2(samples[0].xyz - p) < distance2) {
            distance2 = length2(samples[0].xyz - p);
            uv = samples[0].uv;
        }
        for (int k = 0; k + 1 < count; k++) {
            const curve_sample &a = samples[k], &b = samples[k + 1];
            double t = 0;
            const double d2 = point_segment_dist2(p, a.xyz, b.xyz, t);
            if (d2 < distance2) {
                distance2 = d2;
                uv = a.uv + t * (b.uv - a.uv);
            }
        }
    }
    return distance2 < INFINITY ? status_ok : status_error;
}
