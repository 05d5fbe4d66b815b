// The order of the heap sorts, also among equal weights.
#include "foundation/heap_sort.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

// Feeds weights to both sorts through one lambda and reads the outcome as a list of ids. Short
// hand-made lists pin the exact permutation, ties included; lists of 0 to 199 random weights are
// then checked only for being in order.
TEST(heap_sort, orders_equal_weights_always_alike)
{
    const auto sorted_ids = [](std::vector<double> weights, bool ascending) {
        std::vector<weighted_id> records;
        for (const double weight : weights)
            records.push_back({static_cast<int>(records.size()) + 1, weight});
        const int n = static_cast<int>(records.size());
        ascending ? heap_sort_by_weight(n, records.data()) : surface_mesher_sort_jobs(n, records.data());
        std::vector<int> ids;
        for (const weighted_id &record : records)
            ids.push_back(record.id);
        return ids;
    };
    // Ids count from 1, so 2, 1, 3 means that the second weight comes first. Equal weights need
    // not keep their input order, as 3, 1, 2, 4 below shows, but the permutation must stay this
    // one.
    EXPECT_EQ(sorted_ids({2, 1, 2}, true), (std::vector{2, 1, 3}));
    EXPECT_EQ(sorted_ids({2, 1, 2}, false), (std::vector{1, 3, 2}));
    EXPECT_EQ(sorted_ids({5, 5, 5, 5}, true), (std::vector{3, 1, 2, 4}));
    EXPECT_EQ(sorted_ids({5, 5, 5, 5}, false), (std::vector{2, 3, 4, 1}));
    EXPECT_EQ(sorted_ids({5}, true), std::vector{1});

    std::mt19937 random(4);
    for (int n = 0; n < 200; n++) {
        std::vector<double> weights;
        for (int i = 0; i < n; i++)
            weights.push_back(random() % 50);
        for (const bool ascending : {true, false}) {
            const std::vector<int> ids = sorted_ids(weights, ascending);
            for (int i = 1; i < n; i++) {
                const double a = weights[ids[i - 1] - 1], b = weights[ids[i] - 1];
                ASSERT_TRUE(ascending ? a <= b : a >= b);
            }
        }
    }
}
