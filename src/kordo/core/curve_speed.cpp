// A curve in the parameter plane and its twin in space may run at different speeds. What the same part of their lengths
// leads to is one place then, and tells where to look on the face for a point in space.
#include "kordo/core/curve_geometry.h"

constexpr int first_steps = 64, most_steps = 4096;
constexpr double length_tolerance = 0.03;
constexpr double apart = 0.01; // of the face's size, at one parameter

static bool run_together(const curve_geometry &g, double from, double to)
{
    for (const double part : {0.13, 0.34, 0.5, 0.72, 0.87}) {
        const double t = from + part * (to - from);
        curve_sample on_face;
        vec3 in_space;
        if (curve_sample_on_face(g, t, on_face) && curve_point_in_space(g, t, in_space) &&
            length2(on_face.xyz - in_space) > square(apart * g.size))
            return false;
    }
    return true;
}

// The lengths up to each of the points, as parts of the whole; false when there are too few points to tell.
static bool measure(const buffer<vec3> &points, buffer<double> &lengths)
{
    double coarse = 0;
    lengths[0] = 0;
    for (int i = 1; i < points.count; i++) {
        lengths[i] = lengths[i - 1] + length(points[i] - points[i - 1]);
        coarse += i % 2 == 0 ? length(points[i] - points[i - 2]) : 0;
    }
    const double whole = lengths.back();
    for (double &part : lengths)
        part /= whole;
    return coarse > (1 - length_tolerance) * whole;
}

int curve_measure_speeds(const curve_geometry &g, double from, double to, curve_speeds &speeds)
{
    if (!g.curve3d || g.well_defined || run_together(g, from, to))
        return status_ok;
    buffer<vec3> on_face, in_space;
    for (int steps = first_steps; steps <= most_steps; steps *= 2) {
        for (buffer<vec3> *points : {&on_face, &in_space})
            TRY(points->resize(steps + 1));
        for (buffer<double> *lengths : {&speeds.on_face, &speeds.in_space})
            TRY(lengths->resize(steps + 1));
        TRY(speeds.uv.resize(steps + 1));
        for (int i = 0; i <= steps; i++) {
            const double t = from + (to - from) * i / steps;
            curve_sample sample;
            if (!curve_sample_on_face(g, t, sample) || !curve_point_in_space(g, t, in_space[i]))
                return status_ok;
            speeds.uv[i] = sample.uv;
            on_face[i] = sample.xyz;
        }
        const bool is_known = measure(on_face, speeds.on_face), is_known_too = measure(in_space, speeds.in_space);
        if (!is_known || !is_known_too)
            continue;
        speeds.from = from;
        speeds.step = (to - from) / steps;
        return status_ok;
    }
    return status_ok;
}

vec2 curve_speeds::uv_at(double t) const
{
    const int last = uv.count - 1;
    const double place = std::clamp((t - from) / step, 0.0, static_cast<double>(last));
    const int i = std::min(static_cast<int>(place), last - 1);
    const double part = in_space[i] + (place - i) * (in_space[i + 1] - in_space[i]);
    const int j =
        std::clamp(static_cast<int>(std::lower_bound(on_face.begin(), on_face.end(), part) - on_face.begin()), 1, last);
    const double passed = on_face[j] - on_face[j - 1];
    return uv[j - 1] + (passed > 0 ? (part - on_face[j - 1]) / passed : 0) * (uv[j] - uv[j - 1]);
}
