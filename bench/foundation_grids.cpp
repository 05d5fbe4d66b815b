// Bucket grids: registration, box queries, nearest items. One item a cell, a cell of one unit.
#include "foundation/grid.h"

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

// Holds random points in a cube and a grid of small boxes, one for each point, for three
// benchmarks: filling the grid, asking for the items near a box and finding the nearest item. The
// cube's side is the cube root of the number of points, so the density stays the same at every
// size. An item is the index of its point, which lets the distance callback find the coordinates.
struct scattered_points {
    std::vector<vec3> points;
    double side;
    owned<grid3d> grid;

    explicit scattered_points(int64_t n) : side(std::cbrt(static_cast<double>(n)))
    {
        std::mt19937 random(1);
        std::uniform_real_distribution<double> at(0, side);
        for (int64_t i = 0; i < n; i++)
            points.push_back({at(random), at(random), at(random)});
        fill();
    }

    void fill()
    {
        const int n = static_cast<int>(points.size());
        // The assignment releases the previous grid, so box_insertion times that as well.
        grid = grid3d_new({0, 0, 0}, {side, side, side}, n, n);
        for (int i = 0; i < n; i++)
            benchmark::DoNotOptimize(grid3d_insert_box(*grid, points[i], points[i] + vec3{0.3, 0.3, 0.3}, i));
    }
};

static void box_insertion(benchmark::State &state)
{
    scattered_points scattered(state.range(0));
    for (auto _ : state)
        scattered.fill();
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void box_query(benchmark::State &state)
{
    const scattered_points scattered(state.range(0));
    size_t i = 0;
    int64_t met = 0;
    for (auto _ : state) {
        const vec3 &low = scattered.points[i = (i + 7919) % scattered.points.size()];
        grid3d_box_iter it;
        grid3d_box_iter_begin(it, *scattered.grid, low, low + vec3{0.5, 0.5, 0.5});
        while (grid3d_box_iter_next(it))
            met += it.item();
    }
    benchmark::DoNotOptimize(met);
}

static void nearest_query(benchmark::State &state)
{
    // Not const, because the address of the points goes to the search as a plain void pointer.
    scattered_points scattered(state.range(0));
    const grid3d_distance distance_to = [](const vec3 &p, int item, double &distance, void *data) {
        distance = length((*static_cast<std::vector<vec3> *>(data))[item] - p);
        return 0;
    };
    size_t i = 0;
    int found = 0, item = 0;
    double distance = 0;
    for (auto _ : state) {
        // The shift keeps the answer from being a point at distance zero. The point it starts from
        // is about 0.57 away, so the nearest is no farther.
        const vec3 p = scattered.points[i = (i + 7919) % scattered.points.size()] + vec3{0.4, 0.1, -0.4};
        benchmark::DoNotOptimize(
            grid3d_find_nearest(*scattered.grid, p, -1, found, item, distance, distance_to, &scattered.points));
    }
}

BENCHMARK(box_insertion)->RangeMultiplier(100)->Range(1000, 10000000);
BENCHMARK(box_query)->RangeMultiplier(100)->Range(1000, 10000000);
BENCHMARK(nearest_query)->RangeMultiplier(100)->Range(1000, 10000000);
