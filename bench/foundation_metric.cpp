// The metric algebra that runs at every point of an anisotropic mesh.
#include "foundation/metric.h"

#include <benchmark/benchmark.h>

// Times three operations on metrics that have two directions turned in the plane by an angle and
// three sizes: combining two of them, the size along a direction, and the way back from a tensor.
// The inputs are fixed and made before the loops.
static aniso_metric make_metric(double angle, float h1, float h2, float h3)
{
    aniso_metric m;
    metric_set_directions(m, {std::cos(angle), std::sin(angle), 0}, {-std::sin(angle), std::cos(angle), 0});
    m.sizes[0] = h1;
    m.sizes[1] = h2;
    m.sizes[2] = h3;
    return m;
}

static void combine(benchmark::State &state)
{
    aniso_metric a = make_metric(0.3, 1, 2, 4), b = make_metric(1.1, 3, 1, 2), out;
    for (auto _ : state) {
        // Makes the compiler take the input as changed, so that it cannot work out the result once
        // before the loop.
        benchmark::DoNotOptimize(a);
        metric_combine(0.01, a, b, out);
        benchmark::DoNotOptimize(out);
    }
}

static void size_along(benchmark::State &state)
{
    aniso_metric m = make_metric(0.3, 1, 2, 4);
    for (auto _ : state) {
        benchmark::DoNotOptimize(m);
        // The direction has unit length: 0.36 + 0.64 = 1.
        benchmark::DoNotOptimize(metric_size_along(m, {0.6, 0, 0.8}));
    }
}

static void from_tensor(benchmark::State &state)
{
    symmetric3 by_rows;
    aniso_metric m = make_metric(0.3, 1, 2, 4);
    if (metric_to_tensor(m, by_rows) != 0)
        return state.SkipWithError("tensor");
    map_tensor tensor(by_rows);
    for (auto _ : state) {
        benchmark::DoNotOptimize(tensor);
        benchmark::DoNotOptimize(metric_from_tensor(tensor, m));
    }
}

BENCHMARK(combine);
BENCHMARK(size_along);
BENCHMARK(from_tensor);
