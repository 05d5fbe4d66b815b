// Sampling the curves of a CAD: time a curve, and how often the CAD is asked for a point, which is what counts when a
// real CAD kernel answers. `calls` and `samples` are those of one curve.
#include "support/sampled_curve.h"

#include <benchmark/benchmark.h>

constexpr double turn = 2 * M_PI;

static bool plane(const vec2 &uv, vec3 &p)
{
    p = {uv.x, uv.y, 0};
    return true;
}

static bool cylinder(const vec2 &uv, vec3 &p)
{
    p = {std::cos(uv.x), std::sin(uv.x), uv.y};
    return true;
}

static bool line(double t, vec2 &uv)
{
    uv = {t, 1};
    return true;
}

static bool circle(double t, vec2 &uv)
{
    uv = {std::cos(t), std::sin(t)};
    return true;
}

// A cubic B-spline with uniform knots through the middle of a wavy strip.
static bool spline(double t, vec2 &uv)
{
    constexpr vec2 poles[] = {{0, 0},     {0.5, 1}, {1.5, 1.2}, {2, 0.1}, {3, -0.4},
                              {3.2, 0.8}, {4.5, 1}, {5, 0.3},   {6, 0}};
    constexpr int spans = std::size(poles) - 3;
    const double at = t / turn * spans;
    const int i = std::min(static_cast<int>(at), spans - 1);
    const double s = at - i, r = 1 - s;
    uv = (r * r * r * poles[i] + (3 * s * s * s - 6 * s * s + 4) * poles[i + 1] +
          (3 * r * r * r - 6 * r * r + 4) * poles[i + 2] + s * s * s * poles[i + 3]) /
         6;
    return true;
}

static void sample(benchmark::State &state, bool (*surface)(const vec2 &, vec3 &), bool (*uv_curve)(double, vec2 &),
                   bool with_curve3d)
{
    curve_definition d{.surface = surface, .uv_curve = uv_curve, .tmax = turn};
    if (surface == cylinder)
        d.period = {turn, 0};
    if (with_curve3d)
        d.curve3d = [=](double t, vec3 &p) {
            vec2 uv;
            return uv_curve(t, uv) && surface(uv, p);
        };
    sampled_curve s(d);
    for (auto _ : state)
        s.sample();
    state.counters["calls"] = benchmark::Counter(s.definition.calls, benchmark::Counter::kAvgIterations);
    state.counters["samples"] = s.count();
}

BENCHMARK_CAPTURE(sample, line, plane, line, false);
BENCHMARK_CAPTURE(sample, line_3d, plane, line, true);
BENCHMARK_CAPTURE(sample, circle, plane, circle, false);
BENCHMARK_CAPTURE(sample, circle_3d, plane, circle, true);
BENCHMARK_CAPTURE(sample, spline, plane, spline, false);
BENCHMARK_CAPTURE(sample, spline_3d, plane, spline, true);
BENCHMARK_CAPTURE(sample, circle_on_cylinder, cylinder, line, false);
BENCHMARK_CAPTURE(sample, circle_on_cylinder_3d, cylinder, line, true);
BENCHMARK_CAPTURE(sample, spline_on_cylinder, cylinder, spline, false);
BENCHMARK_CAPTURE(sample, spline_on_cylinder_3d, cylinder, spline, true);
