// Tables from keys to sets of items, against the standard map.
#include "foundation/multimap.h"
#include "support/allocation.h"

#include <map>
#include <random>
#include <set>
#include <vector>

// Checks tables that keep distinct items under keys, first in small cases worked out by hand, then
// in 100000 random steps against std::map and std::set. Insertion, search and removal answer with
// an entry number from 1, or with 0 when there is nothing to report. Entries keep their numbers
// when others go. The last test lets allocations fail and looks for what was stored before.
TEST(multimap, visits_the_items_of_a_key_chain_by_chain)
{
    const owned<multimap> map = multimap_new(5, 0, 2, 2);
    ASSERT_TRUE(map);
    for (const int item : {5, 4, 6, 5})
        EXPECT_GT(multimap_insert(*map, 7, item), 0);
    // The second 5 under key 7 made no new entry, so this one is number 4.
    EXPECT_EQ(multimap_insert(*map, 8, 5), 4);
    const auto items = [&map](int key) {
        std::vector<int> all;
        for (const int item : multimap_items(*map, key))
            all.push_back(item);
        return all;
    };
    // Both even items come before 5 although 5 went in first, so callers cannot count on the order
    // of insertion.
    EXPECT_EQ(items(7), (std::vector{4, 6, 5}));
    EXPECT_EQ(items(9), std::vector<int>());
    // Keys are numbered as they first appear: 7 has id 1 and 8 has id 2.
    EXPECT_EQ(multimap_count(*map, 1), 3);
    const int *found = nullptr;
    EXPECT_EQ(multimap_get_nth(*map, 1, 3, found), 1);
    EXPECT_EQ(*found, 5);
    EXPECT_EQ(multimap_get_nth(*map, 1, 4, found), 0);

    EXPECT_EQ(multimap_remove(*map, 7, 4), 2);
    EXPECT_EQ(map->count(), 4); // no other entry moved
    EXPECT_EQ(items(7), (std::vector{6, 5}));
    EXPECT_EQ(multimap_find(*map, 8, 5), 4);
    // Removing the last entry lowers the count to 3, while the gap left at entry 2 is still
    // counted.
    EXPECT_EQ(multimap_remove(*map, 8, 5), 4);
    EXPECT_EQ(map->count(), 3);
    EXPECT_EQ(multimap_count(*map, 2), 0);

    EXPECT_FALSE(multimap_new(0, 1, 1, 1));
    EXPECT_FALSE(multimap_new(1, 1, 0, 1));
}

TEST(multimap, pairs_as_keys_have_no_order)
{
    pair_pair_multimap ordered;
    pair_unordered_multimap unordered;
    ASSERT_EQ(multimap_init(ordered, 3, 1, 2, 2) + multimap_init(unordered, 3, 1, 2, 2), 0);
    EXPECT_EQ(pair_multimap_insert(ordered, {1, 2}, {3, 4}), 1);
    // The key {2, 1} leads to the entry of {1, 2}. The item {4, 3} is still distinct from {3, 4},
    // except with the unordered insertion below.
    EXPECT_EQ(pair_multimap_insert(ordered, {2, 1}, {3, 4}), 1);
    EXPECT_EQ(pair_multimap_insert(ordered, {2, 1}, {4, 3}), 2);
    EXPECT_EQ(pair_pair_multimap_insert_unordered(unordered, {1, 2}, {3, 4}), 1);
    EXPECT_EQ(pair_pair_multimap_insert_unordered(unordered, {2, 1}, {4, 3}), 1);

    const owned<int_pair_multimap> pairs = int_pair_multimap_new(3, 1, 3, 1);
    ASSERT_TRUE(pairs);
    EXPECT_EQ(int_pair_multimap_insert(*pairs, 1, {1, 2}), 1);
    EXPECT_EQ(int_pair_multimap_insert(*pairs, 1, {2, 1}), 2);
    EXPECT_EQ(multimap_remove(*pairs, 1, {2, 1}), 2);
    EXPECT_EQ(int_pair_multimap_find(*pairs, 1, {2, 1}), 0);
    EXPECT_EQ(int_pair_multimap_find(*pairs, 1, {1, 2}), 1);
}

TEST(multimap, agrees_with_a_standard_map)
{
    std::mt19937 random(3);
    multimap map;
    EXPECT_EQ(multimap_insert(map, 1, 1), 0); // before it is made
    EXPECT_EQ(multimap_find(map, 1, 1), 0);
    ASSERT_EQ(multimap_init(map, 101, 0, 3, 4), 0);
    std::map<int, std::set<int>> wanted;
    for (int i = 0; i < 100000; i++) {
        // Items run from -30 to 29, so zero and negative ones must work like the others.
        const int key = static_cast<int>(random() % 300), item = static_cast<int>(random() % 60) - 30;
        if (random() % 3 == 0) {
            // For a set, erase gives 1 or 0, so both sides must agree on whether the item was
            // there. Indexing also creates an empty set for a key without items, and the final
            // loop then checks that key too.
            ASSERT_EQ(multimap_remove(map, key, item) != 0, wanted[key].erase(item) != 0);
        } else {
            ASSERT_GT(multimap_insert(map, key, item), 0);
            wanted[key].insert(item);
        }
    }
    for (const auto &[key, items] : wanted) {
        // A multiset, so that an item visited twice shows up as a difference.
        std::multiset<int> met;
        for (const int item : multimap_items(map, key))
            met.insert(item);
        ASSERT_EQ(met, std::multiset<int>(items.begin(), items.end()));
        for (const int item : multimap_items(map, key)) // the visit outlives the removal
            multimap_remove(map, key, item);
        ASSERT_EQ(multimap_count(map, multimap_key_id(map, key)), 0);
    }
}

TEST(multimap, reports_exhausted_memory)
{
    every_allocation_fails_in_turn([] {
        multimap map;
        TRY(multimap_init(map, 5, 2, 2, 1));
        for (int i = 0; i < 100; i++) {
            // A failed insertion must leave the table usable: items 0 to i - 1 are still found,
            // and item i is not half present.
            if (multimap_insert(map, i % 20, i) == 0) {
                for (int k = 0; k < i; k++)
                    EXPECT_NE(multimap_find(map, k % 20, k), 0);
                EXPECT_EQ(multimap_find(map, i % 20, i), 0);
                return status_no_memory;
            }
        }
        return status_ok;
    });
}
