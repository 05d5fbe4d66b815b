// Insertion and search in the hash tables and multimaps, beside the standard map.
#include "foundation/multimap.h"

#include <benchmark/benchmark.h>

#include <random>
#include <unordered_map>
#include <vector>

// Distinct keys without order, as ids that a mesh visits.
static std::vector<int> make_keys(int64_t n)
{
    std::vector<int> keys(static_cast<size_t>(n));
    // The keys are 1, 4, 7 and so on, all different and none of them zero. At the largest
    // argument, 10000000, they reach 29999998, which still fits an int.
    for (int i = 0; i < n; i++)
        keys[i] = i * 3 + 1;
    // The seed is fixed, so both kinds of table receive the same keys in the same order and their
    // times can be compared.
    std::shuffle(keys.begin(), keys.end(), std::mt19937(1));
    return keys;
}

static void report(benchmark::State &state)
{
    // An item is one unit of the argument: a key in the hash benchmarks, a vertex with its six
    // insertions and its visit in the multimap one.
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void hash_insertion(benchmark::State &state)
{
    const std::vector<int> keys = make_keys(state.range(0));
    for (auto _ : state) {
        // The table is made anew in each iteration, so allocation and release are part of the
        // time. Both insertion benchmarks ask for room for all the keys first.
        int_map map;
        if (int_map_resize(map, static_cast<int>(keys.size()), 0) != 0)
            return state.SkipWithError("memory");
        for (const int key : keys)
            benchmark::DoNotOptimize(int_map_set(map, key, key));
    }
    report(state);
}

static void standard_insertion(benchmark::State &state)
{
    const std::vector<int> keys = make_keys(state.range(0));
    for (auto _ : state) {
        std::unordered_map<int, int> map;
        map.reserve(keys.size());
        for (const int key : keys)
            benchmark::DoNotOptimize(map.emplace(key, key));
    }
    report(state);
}

static void hash_search(benchmark::State &state)
{
    std::vector<int> keys = make_keys(state.range(0));
    int_map map;
    if (int_map_resize(map, static_cast<int>(keys.size()), 0) != 0)
        return state.SkipWithError("memory");
    for (const int key : keys)
        benchmark::DoNotOptimize(int_map_set(map, key, key));
    // Searching in the order of insertion would favour a table that lays its entries out in that
    // order, so the keys are shuffled again with another seed.
    std::shuffle(keys.begin(), keys.end(), std::mt19937(2));
    int value = 0;
    for (auto _ : state) {
        // All the keys were inserted, so only successful searches are timed.
        for (const int key : keys)
            benchmark::DoNotOptimize(int_map_get(map, key, value));
    }
    report(state);
}

static void standard_search(benchmark::State &state)
{
    std::vector<int> keys = make_keys(state.range(0));
    std::unordered_map<int, int> map;
    map.reserve(keys.size());
    for (const int key : keys)
        map.emplace(key, key);
    // The same seed as in hash_search, so both searches follow the same sequence.
    std::shuffle(keys.begin(), keys.end(), std::mt19937(2));
    for (auto _ : state) {
        for (const int key : keys)
            benchmark::DoNotOptimize(map.find(key));
    }
    report(state);
}

// Six edges a vertex, as in a triangulation.
static void multimap_insertion_and_visit(benchmark::State &state)
{
    const int n = static_cast<int>(state.range(0));
    for (auto _ : state) {
        multimap map;
        if (multimap_init(map, n, n, 2, 6) != 0)
            return state.SkipWithError("memory");
        // The items of a vertex add up to 18 * vertex + 15, about 9e12 in all for a million
        // vertices, hence 64 bits.
        int64_t sum = 0;
        for (int vertex = 1; vertex <= n; vertex++) {
            // Items differ within a vertex but recur under others: vertex 1 has 3 to 8, vertex 2
            // has 6 to 11.
            for (int k = 0; k < 6; k++)
                benchmark::DoNotOptimize(multimap_insert(map, vertex, vertex * 3 + k));
        }
        // The visit starts only after the last insertion, so it walks the finished multimap.
        for (int vertex = 1; vertex <= n; vertex++) {
            for (const int item : multimap_items(map, vertex))
                sum += item;
        }
        benchmark::DoNotOptimize(sum);
    }
    report(state);
}

// The range steps through the powers of 100 and adds both ends: 1000, 10000, 1000000, 10000000.
BENCHMARK(hash_insertion)->RangeMultiplier(100)->Range(1000, 10000000);
BENCHMARK(standard_insertion)->RangeMultiplier(100)->Range(1000, 10000000);
BENCHMARK(hash_search)->RangeMultiplier(100)->Range(1000, 10000000);
BENCHMARK(standard_search)->RangeMultiplier(100)->Range(1000, 10000000);
BENCHMARK(multimap_insertion_and_visit)->RangeMultiplier(100)->Range(1000, 1000000);
