// The plane triangulation: insertion of scattered points and of points in a good order, all at once and one by one,
// constrained edges, location.
#include "foundation/d2d.h"

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

// Times a plane triangulation in the unit square: building it from points, forcing edges into it
// and finding the triangle at a point. Points come from a generator with a fixed seed, either as
// drawn or moved onto a grid that is walked row by row. triangulate sets the box first, then the
// vertices, and returns null if a step fails. The edge and location benchmarks build one
// triangulation before the timing starts and reuse it in every iteration.
static std::vector<vec2> scattered_points(int64_t n)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<double> at(0, 1);
    std::vector<vec2> points(static_cast<size_t>(n));
    for (vec2 &p : points)
        p = {at(random), at(random)};
    return points;
}

// Along the rows of a grid, forth and back.
static std::vector<vec2> ordered_points(int64_t n)
{
    // The side is rounded down, so 1000 gives 31 rows of 31, 961 points.
    const int side = static_cast<int>(std::sqrt(static_cast<double>(n)));
    std::vector<vec2> points = scattered_points(static_cast<int64_t>(side) * side);
    for (size_t i = 0; i < points.size(); i++) {
        const int row = static_cast<int>(i) / side, column = static_cast<int>(i) % side;
        // Odd rows run backwards, so the last point of a row and the first of the next are
        // neighbours. The shift stays below 0.8 of a cell, so each point keeps to its own. With
        // side 10, i = 13 is row 1, column 3, and lands between (0.1, 0.6) and (0.18, 0.68).
        points[i] = (vec2{1.0 * row, 1.0 * (row % 2 ? side - 1 - column : column)} + 0.8 * points[i]) / side;
    }
    return points;
}

static owned<d2d> triangulate(const std::vector<vec2> &points, bool one_by_one = false)
{
    const int n = static_cast<int>(points.size());
    owned<d2d> d = d2d_new(n, n, 2 * n, nullptr, nullptr);
    int status = d2d_set_box(*d, {0, 0}, {1, 1});
    for (int i = 0; i < n; i++) {
        // Ids 1 to 4 belong to the corners of the box, so point i becomes vertex i + 5.
        status |= d2d_set_vertex(*d, i + 5, points[static_cast<size_t>(i)], nullptr);
        if (one_by_one)
            status |= d2d_insert_vertices(*d);
    }
    // Without one_by_one this call receives all the points at once. Otherwise each was already
    // handed over in the loop.
    status |= d2d_insert_vertices(*d);
    if (status != 0)
        d.reset();
    return d;
}

static void insert_scattered(benchmark::State &state)
{
    const std::vector<vec2> points = scattered_points(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(triangulate(points));
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void insert_ordered(benchmark::State &state)
{
    const std::vector<vec2> points = ordered_points(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(triangulate(points));
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void insert_one_by_one(benchmark::State &state)
{
    const std::vector<vec2> points = scattered_points(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(triangulate(points, true));
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// Short edges between neighbours in space, most of them not Delaunay, as fast as they come and go.
static void constrain_edge(benchmark::State &state)
{
    const std::vector<vec2> points = ordered_points(state.range(0));
    const owned<d2d> d = triangulate(points);
    const int side = static_cast<int>(std::sqrt(static_cast<double>(state.range(0))));
    std::mt19937 random(2);
    for (auto _ : state) {
        // The bound leaves room for the other end, four rows on. With 961 points and side 31, a
        // runs from 5 to 810 and the other end reaches 934 at most, while the last vertex is 965.
        const int a = 5 + static_cast<int>(random() % (points.size() - 5 * static_cast<size_t>(side)));
        // Four rows on, the walk has the same direction again, so the other end lies in the same
        // column, about four cells away.
        const int_pair edge{a, a + 4 * side};
        benchmark::DoNotOptimize(pair_payload_hash_insert(d->edges, edge, {}));
        benchmark::DoNotOptimize(d2d_recover_edges(*d));
        // The constraint is lifted again, so that constrained edges do not pile up from one
        // iteration to the next.
        benchmark::DoNotOptimize(d2d_b_unconstrain_edge(*d, edge));
    }
}

static void locate(benchmark::State &state)
{
    const std::vector<vec2> points = scattered_points(state.range(0));
    const owned<d2d> d = triangulate(points);
    size_t i = 0;
    bool inside;
    for (auto _ : state) {
        // 7919 is prime and divides none of the point counts used, so each point is visited once
        // before any comes back.
        i = (i + 7919) % points.size();
        // The small shift moves the query off the vertex it starts from.
        benchmark::DoNotOptimize(tri_locate(*d, points[i] + vec2{0.001, -0.002}, inside));
    }
}

BENCHMARK(insert_scattered)->RangeMultiplier(10)->Range(1000, 1000000)->Unit(benchmark::kMillisecond);
BENCHMARK(insert_ordered)->RangeMultiplier(10)->Range(1000, 10000000)->Unit(benchmark::kMillisecond);
BENCHMARK(insert_one_by_one)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(constrain_edge)->Arg(1000)->Arg(1000000);
BENCHMARK(locate)->RangeMultiplier(100)->Range(1000, 1000000);
