// Lists of integers.
#include "foundation/int_vector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

// Pins the return values and contents of an integer list while it grows, loses values and is
// resized, and checks that debug builds refuse an index beyond the count.
TEST(int_vector, grows_and_removes)
{
    EXPECT_FALSE(int_vector_new(0));
    const owned<int_vector> vector = int_vector_new(4);
    ASSERT_TRUE(vector);
    const int values[] = {4, 7, 9, 7, 1};
    for (int i = 0; i < 5; i++)
        EXPECT_EQ(int_vector_push(*vector, values[i]), i + 1);
    // The first 7 is at position 2, counted from 1, and the last value moves into its place, so
    // the order changes. A value that is absent gives 0.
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

TEST(int_vector, debug_builds_stop_beyond_the_count)
{
    int_vector values;
    ASSERT_EQ(values.resize(2), 0);
    // Index 1 lies within the two places asked for but not within the count, so it is the count
    // that must stop it.
    values.count = 1;
    EXPECT_DEBUG_DEATH((void)values[1], "count");
}
