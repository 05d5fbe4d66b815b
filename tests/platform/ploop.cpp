// Loops on several threads do what they do on one.
#include "ploop.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

namespace
{

// Owns the loops for one scope. Copying is forbidden because two owners would delete them twice.
struct kit {
    ploop *loops;

    explicit kit(int threads) : loops(ploop_new(threads)) {}
    kit(const kit &) = delete;
    ~kit() { ploop_delete(loops); }
};

// Slot 0 of the first list belongs to no index, since loops count from 1; threads are numbered
// from 0.
struct visits {
    std::vector<int> of_index, of_thread;
};

void count_visits(int32_t first, int32_t last, int32_t thread, void *argument)
{
    visits &v = *static_cast<visits *>(argument);
    // The range includes its last index. Ranges given to different threads must not overlap, so
    // the counters are raised without a lock; an overlap would show as a count other than 1.
    for (int32_t i = first; i <= last; i++)
        v.of_index[static_cast<size_t>(i)]++;
    v.of_thread[static_cast<size_t>(thread)] += last - first + 1;
}

int compare(const void *a, const void *b)
{
    const int p = *static_cast<const int *>(a), q = *static_cast<const int *>(b);
    // Gives -1, 0 or 1 without a subtraction of the values, which could overflow.
    return (p > q) - (p < q);
}

TEST(ploop, visits_every_index_once)
{
    for (const int threads : {1, 2, 7}) {
        const kit on(threads);
        for (const int count : {0, 1, 5, 100000}) {
            visits v{std::vector<int>(static_cast<size_t>(count) + 1), std::vector<int>(static_cast<size_t>(threads))};
            const int32_t type = ploop_type_new(on.loops, count);
            ASSERT_EQ(ploop_launch(on.loops, type, count_visits, &v), 0);
            EXPECT_EQ(std::count(v.of_index.begin() + 1, v.of_index.end(), 1), count);
            EXPECT_EQ(v.of_index[0], 0);
            ASSERT_EQ(ploop_type_delete(on.loops, type), 0);
            // The number of a deleted type has to be refused.
            EXPECT_EQ(ploop_launch(on.loops, type, count_visits, &v), -1);
        }
    }
    EXPECT_EQ(ploop_new(0), nullptr);
}

TEST(ploop, sorts)
{
    std::mt19937 random(1);
    for (const int threads : {1, 3, 8})
        for (const size_t count : {size_t{0}, size_t{1}, size_t{17}, size_t{10007}}) {
            const kit on(threads);
            std::vector<int> items(count);
            // With 1000 possible values, 10007 items are sure to contain equal ones.
            for (int &item : items)
                item = static_cast<int>(random() % 1000);
            std::vector<int> sorted = items;
            std::sort(sorted.begin(), sorted.end());
            ASSERT_EQ(ploop_sort(on.loops, items.data(), static_cast<int64_t>(count), sizeof(int), compare), 0);
            EXPECT_EQ(items, sorted);
        }
}

// On a regular grid the curve steps from each point to one beside it, which no other order with ranks does.
TEST(ploop, follows_the_hilbert_curve)
{
    constexpr int n = 16;
    // Three unused numbers stand in for point 0.
    std::vector<double> points(3); // from 1
    for (int i = 0; i < n * n * n; i++)
        points.insert(points.end(), {i % n + 0.5, i / n % n + 0.5, i / n / n + 0.5});
    const double box[6] = {0, 0, 0, n, n, n};
    std::vector<int32_t> first;
    for (const int threads : {1, 4}) {
        const kit on(threads);
        std::vector<int32_t> ranks(n * n * n + 1), at(n * n * n + 1);
        ASSERT_EQ(ploop_hilbert_renumber(on.loops, box, n * n * n, points.data(), ranks.data()), 0);
        // Turns the ranks around, from point to rank into rank to point. If two points shared a
        // rank, another rank would keep point 0 at the origin, which is at least 1.5 from every
        // grid point and fails the check below.
        for (int i = 1; i <= n * n * n; i++)
            at[static_cast<size_t>(ranks[static_cast<size_t>(i)])] = i;
        for (size_t rank = 2; rank < at.size(); rank++) {
            double step = 0;
            for (int axis = 0; axis < 3; axis++)
                step += std::abs(points[static_cast<size_t>(3 * at[rank] + axis)] -
                                 points[static_cast<size_t>(3 * at[rank - 1] + axis)]);
            // Coordinates are whole numbers plus a half, which doubles hold exactly, so the step
            // can be compared without a tolerance.
            ASSERT_EQ(step, 1) << rank;
        }
        // Keeps the ranks found with one thread, which four threads have to reproduce.
        first = first.empty() ? ranks : first;
        EXPECT_EQ(ranks, first);
    }
}

} // namespace
