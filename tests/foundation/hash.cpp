// Hash tables against the standard containers.
#include "foundation/hash.h"
#include "support/allocation.h"

#include <algorithm>
#include <array>
#include <map>
#include <random>
#include <set>

// Every key lies in the chain of its bucket, once; a few keys may do without buckets.
template <class table> static void check_chains(const table &t)
{
    int reached = 0;
    for (int b = 0; b < t.heads.count; b++) {
        // Ids start at 1 and 0 ends a chain. The bound on reached stops the walk if a chain runs
        // in a circle.
        for (int id = t.heads[b]; id && reached <= t.count(); id = t.entries[id].next, reached++)
            ASSERT_EQ(t.bucket(t.key(id)), b);
    }
    ASSERT_EQ(reached, t.heads.empty() ? 0 : t.count());
}

TEST(hash, remainder_is_that_of_a_division)
{
    std::mt19937 random(1);
    // The divisors include 1, a power of two and the largest int. The values sit just around n and
    // at the ends of the 32-bit range, where a quotient that is off by one would show.
    for (const uint32_t n : {1u, 2u, 3u, 7u, 64u, 99991u, 1u << 30, 0x7FFFFFFFu}) {
        const hash_divisor divisor(static_cast<int>(n));
        for (const uint32_t x : {0u, 1u, n - 1, n, n + 1, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu})
            ASSERT_EQ(static_cast<uint32_t>(divisor.remainder(x)), x % n) << x << " by " << n;
        for (int i = 0; i < 100000; i++) {
            const uint32_t x = random();
            ASSERT_EQ(static_cast<uint32_t>(divisor.remainder(x)), x % n) << x << " by " << n;
        }
    }
}

TEST(hash, numbers_keys_in_the_order_of_insertion)
{
    id_hash hash;
    EXPECT_EQ(id_hash_find(hash, 5), 0); // no buckets yet
    ASSERT_EQ(id_hash_resize(hash, 4, 0), 0);
    // The second 5 gets its old id 1 back, so -5 becomes number 3 and not 4.
    const int keys[] = {5, 9, 5, -5}, ids[] = {1, 2, 1, 3};
    for (int i = 0; i < 4; i++)
        EXPECT_EQ(id_hash_insert(hash, keys[i]), ids[i]);
    // Both keys share a bucket, so the searches for them must compare the keys themselves.
    EXPECT_EQ(hash.bucket(5), hash.bucket(-5));
    EXPECT_EQ(id_hash_find(hash, -5), 3);
    EXPECT_EQ(id_hash_find(hash, 6), 0);
    // New buckets mean that the chains are built again, but the ids stay: 9 is still number 2.
    ASSERT_EQ(id_hash_resize(hash, 31, 100), 0); // with keys in it
    EXPECT_EQ(id_hash_find(hash, 9), 2);
    check_chains(hash);
    // int_set_new refuses a table of 0 buckets, while the resize functions accept 0.
    EXPECT_FALSE(int_set_new(0, 10));
}

TEST(hash, knows_when_two_keys_are_one)
{
    ordered_pair_hash ordered;
    pair_hash unordered;
    ASSERT_EQ(hash_resize(ordered, 5, 5) + hash_resize(unordered, 5, 5), 0);
    EXPECT_EQ(pair_hash_insert(ordered, {1, 2}), 1);
    EXPECT_EQ(pair_hash_insert(ordered, {2, 1}), 2);
    EXPECT_EQ(pair_hash_insert_unordered(unordered, {1, 2}), 1);
    EXPECT_EQ(pair_hash_insert_unordered(unordered, {2, 1}), 1);

    // All orders of a triangle are one key; of the 24 orders of a quadrangle, the 8 that run around it.
    triple_hash triangles;
    ASSERT_EQ(triple_hash_resize(triangles, 5, 5), 0);
    // Two triples have equal members, at the low end and at the high end, to try the sorting of
    // ties.
    for (const auto &t : {std::array{7, 8, 9}, std::array{7, 7, 9}, std::array{7, 9, 9}}) {
        std::array<int, 3> p = t;
        const int id = triple_hash_insert_unordered(triangles, {p[0], p[1], p[2]});
        // next_permutation reaches all orders only when it starts from the sorted one.
        std::sort(p.begin(), p.end());
        do
            EXPECT_EQ(triple_hash_find_unordered(triangles, {p[0], p[1], p[2]}), id);
        while (std::next_permutation(p.begin(), p.end()));
    }
    EXPECT_EQ(triangles.count(), 3);
    quad_hash quads;
    ASSERT_EQ(quad_hash_resize(quads, 5, 5), 0);
    EXPECT_EQ(quad_hash_insert(quads, {1, 2, 3, 4}), 1);
    std::array<int, 4> q{1, 2, 3, 4};
    int same = 0;
    do {
        // The sum is even only if 1 and 3, or 2 and 4, face each other: 1, 2, 3, 4 gives 4, but 1,
        // 3, 2, 4 gives 3. Four starting points in two directions make the 8.
        const bool around = (q[0] + q[2]) % 2 == 0; // 1 opposite to 3
        EXPECT_EQ(quad_hash_find(quads, {q[0], q[1], q[2], q[3]}), around ? 1 : 0);
        same += around;
    } while (std::next_permutation(q.begin(), q.end()));
    EXPECT_EQ(same, 8);

    ptr_map handles;
    ASSERT_EQ(ptr_map_resize(handles, 5, 5), 0);
    // The addresses are only compared as keys and never read through.
    const auto handle = [](uint64_t address) { return reinterpret_cast<const void *>(address); };
    EXPECT_EQ(ptr_map_set(handles, handle(0x100001000), 11), 1);
    EXPECT_EQ(ptr_map_set(handles, handle(0x200001000), 12), 2); // the same low half
    EXPECT_EQ(*ptr_map_find(handles, handle(0x100001000)), 11);
    EXPECT_EQ(ptr_map_find(handles, nullptr), nullptr);
}

TEST(hash, agrees_with_a_standard_map)
{
    std::mt19937 random(2);
    for (const unsigned keys : {60000, 12, 6}) { // 6 need no buckets
        int_map map;
        // The large set of keys starts with fewer buckets than keys, so its chains grow long. The
        // small sets start with no buckets.
        ASSERT_EQ(int_map_resize(map, keys > 12 ? 20011 : 0, 0), 0);
        std::map<int, int> wanted;
        for (int i = 0; i < 100000; i++) {
            // Subtracting 30000 makes negative keys part of the test.
            const int key = static_cast<int>(random() % keys) - 30000;
            int value = -1;
            ASSERT_EQ(int_map_get(map, key, value) != 0, wanted.contains(key));
            if (random() % 3 == 0) {
                // Both sides answer 1 if the key was there and 0 if not.
                ASSERT_EQ(hash_remove(map, key), static_cast<int>(wanted.erase(key)));
            } else {
                ASSERT_GT(int_map_set(map, key, i), 0);
                wanted[key] = i;
            }
        }
        ASSERT_EQ(map.count(), static_cast<int>(wanted.size()));
        // Ids must run from 1 to count without a gap, even after many removals.
        for (int id = 1; id <= map.count(); id++)
            ASSERT_EQ(map.value(id), wanted.at(map.key(id)));
        check_chains(map);
    }

    pair_payload_hash edges;
    ASSERT_EQ(pair_payload_hash_resize(edges, 997, 0), 0);
    std::set<std::pair<int, int>> wanted_edges;
    // With 90 numbers there are only 4095 unordered pairs, so 100000 steps insert known pairs and
    // remove present ones often.
    for (int i = 0; i < 100000; i++) {
        const int a = static_cast<int>(random() % 90), b = static_cast<int>(random() % 90);
        if (random() % 2) {
            // minmax puts the smaller number first, so the set treats (a, b) and (b, a) as one
            // key, as the table does.
            ASSERT_EQ(pair_payload_hash_remove(edges, {a, b}), static_cast<int>(wanted_edges.erase(std::minmax(a, b))));
        } else {
            // The sum is the same for both orders of a pair, so the payload can later be checked
            // against whichever order the table kept.
            ASSERT_GT(pair_payload_hash_insert(edges, {a, b}, {a + b, {}}), 0);
            wanted_edges.insert(std::minmax(a, b));
        }
    }
    ASSERT_EQ(edges.count(), static_cast<int>(wanted_edges.size()));
    for (int id = 1; id <= edges.count(); id++)
        ASSERT_EQ(edges.value(id).flags, edges.key(id).a + edges.key(id).b);
    check_chains(edges);
}

TEST(hash, removal_gives_the_free_id_to_the_last_key)
{
    int_set set;
    ASSERT_EQ(int_set_resize(set, 2, 0), 0);
    for (const int key : {10, 20, 30, 40})
        ASSERT_GT(int_set_insert(set, key), 0);
    // Key 20 had id 2. The last key, 40, moves from id 4 into the gap, while 10 and 30 keep
    // theirs. An id remembered from before a removal may therefore be out of date.
    EXPECT_EQ(int_set_remove(set, 20), 1);
    EXPECT_EQ(int_set_remove(set, 20), 0);
    EXPECT_EQ(int_set_find(set, 40), 2);
    EXPECT_EQ(int_set_find(set, 10), 1);
    EXPECT_EQ(int_set_find(set, 30), 3);
    // Clearing starts the numbering again, so 30 now gets id 1.
    int_set_clear(set);
    EXPECT_EQ(int_set_find(set, 10), 0);
    EXPECT_EQ(int_set_insert(set, 30), 1);
}

TEST(hash, counts_keys)
{
    const owned<int_map> map = int_map_new(3, 1);
    ASSERT_TRUE(map);
    // The first two calls both answer 1; from the second on, the answer is the count before that
    // call.
    const int answers[] = {1, 1, 2, 3};
    for (const int answer : answers)
        EXPECT_EQ(int_map_increment(*map, 8), answer);
    int value = -7;
    EXPECT_EQ(int_map_get(*map, 9, value), 0);
    // A missing key leaves the caller's value alone, so a default can be set beforehand.
    EXPECT_EQ(value, -7);
}

TEST(hash, gets_buckets_for_all_its_keys)
{
    int_map map; // nobody chose a number of buckets
    // Nothing is removed, so the ids follow the insertions: key 0 gets id 1.
    for (int key = 0; key < 10000; key++)
        ASSERT_EQ(int_map_set(map, 3 * key, key), key + 1);
    // At least one bucket for each key keeps the average chain at one entry or less.
    EXPECT_GE(map.heads.count, map.count());
    check_chains(map);
}

TEST(hash, takes_keys_for_which_there_is_room_without_memory)
{
    for (const int buckets : {3, 0}) {
        int_set set;
        ASSERT_EQ(int_set_resize(set, buckets, 100), 0);
        // From here on any allocation fails, until -1 lifts this again. The loop only counts
        // successes, since leaving the test early would keep the failures switched on for later
        // tests.
        orvel_memory_fail_after(0);
        int inserted = 0;
        for (int key = 0; key < 100; key++)
            inserted += int_set_insert(set, key) > 0;
        orvel_memory_fail_after(-1);
        EXPECT_EQ(inserted, 100);
        check_chains(set);
    }
}

TEST(hash, keeps_its_keys_when_memory_runs_out)
{
    every_allocation_fails_in_turn([] {
        pair_map map;
        // Room for only 2 keys makes the table grow during the loop, so allocations also fail
        // while it holds keys.
        TRY(pair_map_resize(map, 7, 2));
        for (int i = 0; i < 50; i++) {
            const int known = map.count();
            // An id of 0 means that the insertion failed. The count must then be unchanged and all
            // earlier pairs must still be found, here with their members swapped.
            if (pair_map_set(map, {i, i + 1}, i) == 0) {
                EXPECT_EQ(map.count(), known);
                for (int k = 0; k < known; k++)
                    EXPECT_EQ(*pair_map_find(map, {k + 1, k}), k);
                check_chains(map);
                return status_no_memory;
            }
        }
        return status_ok;
    });
}
