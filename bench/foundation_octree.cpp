// Nearest triangles and vertices of a wavy surface, from points near it and far away.
#include "foundation/hash.h"
#include "foundation/octree.h"

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

// Times the building of an octree over a wavy triangulated surface, and the search in it for the
// nearest triangle or vertex. The surface is a square grid of points raised by a product of waves,
// each cell cut into two triangles. The tree is made from the counts, addresses and strides of the
// surface's arrays. The searches use points prepared beforehand, so drawing random numbers is not
// timed.
struct wavy_surface {
    std::vector<vec3> points;
    std::vector<int_triple> triangles;

    explicit wavy_surface(int64_t triangle_count)
    {
        // Each of the n * n cells gives two triangles: 10000 leads to n = 70, which makes 9800
        // triangles and 5041 points.
        const int n = static_cast<int>(std::sqrt(static_cast<double>(triangle_count) / 2));
        for (int i = 0; i <= n; i++)
            for (int j = 0; j <= n; j++) {
                const double x = static_cast<double>(i) / n, y = static_cast<double>(j) / n;
                points.push_back({x, y, 0.1 * std::sin(9 * x) * std::cos(7 * y)});
            }
        for (int i = 0; i < n; i++)
            for (int j = 0; j < n; j++) {
                // A row has n + 1 points, so p + n + 1 is the point across in the next row. Both
                // triangles share the diagonal from p to p + n + 2: for n = 2 the cell (1, 0)
                // gives 3 6 7 and 3 7 4.
                const int p = i * (n + 1) + j;
                triangles.push_back({p, p + n + 1, p + n + 2});
                triangles.push_back({p, p + n + 2, p + 1});
            }
    }

    owned<octree> tree() const
    {
        return octree_new({{static_cast<int>(points.size()), points.data(), sizeof(vec3)},
                           {},
                           {static_cast<int>(triangles.size()), triangles.data(), sizeof(int_triple)},
                           {},
                           {},
                           0},
                          1);
    }
};

static void octree_building(benchmark::State &state)
{
    const wavy_surface surface(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(surface.tree());
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// From points spread up to `reach` thousandths above and below the surface, which is one unit wide.
template <octree_kind kind> static void nearest(benchmark::State &state)
{
    // Declared before the tree, so it is destroyed after it.
    const wavy_surface surface(state.range(0));
    const owned<octree> tree = surface.tree();
    std::mt19937 random(3);
    std::uniform_real_distribution<double> height(-0.001, 0.001);
    std::vector<vec3> points(100000);
    // A reach of 10 gives heights up to 0.01 from the surface; 200 gives up to 0.2, twice the
    // height of the waves.
    for (vec3 &p : points)
        p = surface.points[random() % surface.points.size()] +
            vec3{0, 0, height(random) * static_cast<double>(state.range(1))};
    size_t i = 0;
    double distance;
    for (auto _ : state) {
        i = i + 1 == points.size() ? 0 : i + 1;
        benchmark::DoNotOptimize(octree_get_nearest(*tree, kind, points[i], distance, 0, nullptr, nullptr, 0));
    }
    state.SetItemsProcessed(state.iterations());
}

BENCHMARK(octree_building)->RangeMultiplier(10)->Range(10000, 1000000)->Unit(benchmark::kMillisecond);
// The product of the two lists makes six runs for each kind.
BENCHMARK(nearest<octree_triangle>)
    ->ArgNames({"triangles", "reach"})
    ->ArgsProduct({{10000, 100000, 1000000}, {10, 200}});
BENCHMARK(nearest<octree_vertex>)->ArgNames({"triangles", "reach"})->ArgsProduct({{10000, 100000, 1000000}, {10, 200}});
