// Lists of integers, the order of equal weights in the heap sorts, and the coin toss.
#include "foundation/int_vector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

TEST(int_vector, grows_and_removes)
{
    EXPECT_FALSE(int_vector_new(0));
    const owned<int_vector> vector = int_vector_new(4);
    ASSERT_TRUE(vector);
    const int values[] = {4, 7, 9, 7, 1};
    for (int i = 0; i < 5; i++)
        EXPECT_EQ(int_vector_push(*vector, values[i]), i + 1);
    EXPECT_EQ(int_vector_remove_value(*vector, 7), 2);
    EXPECT_EQ(int_vector_remove_value(*vector, 3), 0);
    EXPECT_EQ(std::vector(vector->begin(), vector->end()), (std::vector{4, 1, 9, 7}));

    EXPECT_EQ(int_vector_resize(*vector, 100), 100);
    EXPECT_EQ(vector->count, 4);
    EXPECT_EQ((*vector)[2], 9);
    EXPECT_TRUE(std::all_of(vector->data + 50, vector->data + 100, [](int x) { return x == 0; }));
    EXPECT_EQ(int_vector_resize(*vector, 2), 2);
    EXPECT_EQ(vector->count, 2);
}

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

TEST(random_coin, falls_the_same_way_in_every_run)
{
    uint32_t state = 0;
    EXPECT_FALSE(random_coin(state, 0));
    EXPECT_TRUE(random_coin(state, 1));
    EXPECT_EQ(state, 0u);
    for (const uint32_t next : {12345u, 1406932606u, 654583775u}) {
        EXPECT_TRUE(random_coin(state, 0.7f));
        EXPECT_EQ(state, next);
    }
    int heads = 0;
    for (int i = 0; i < 100000; i++)
        heads += random_coin(state, 0.3f);
    EXPECT_NEAR(heads, 30000, 600);
}
