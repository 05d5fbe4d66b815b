// The tosses of the coin and their share of heads.
#include "foundation/random_coin.h"

#include <gtest/gtest.h>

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
