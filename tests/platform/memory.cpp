// Blocks of all sizes: large ones are kept another way than small ones.
#include "orvel_core.h"

#include <gtest/gtest.h>

#include <cstdint>

TEST(memory, keeps_its_contents_as_it_grows_and_shrinks)
{
    constexpr size_t mega = 1 << 20, sizes[] = {8, 1000, mega, 3 * mega, 20 * mega, 50 * mega, 5 * mega, 100, 7 * mega};
    unsigned char *block = nullptr;
    for (size_t size : sizes) {
        const size_t kept = block ? 8 : 0;
        block = static_cast<unsigned char *>(orvel_realloc(block, size));
        ASSERT_TRUE(block);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u);
        for (size_t i = 0; i < kept; i++)
            ASSERT_EQ(block[i], i + 1) << size;
        for (size_t i = 0; i < 8; i++)
            block[i] = static_cast<unsigned char>(i + 1);
        block[size - 1] = size == 8 ? 8 : 1;
    }
    orvel_free(block);
    for (size_t size : sizes) {
        auto *zeros = static_cast<unsigned char *>(orvel_calloc(size, 1));
        ASSERT_TRUE(zeros);
        EXPECT_EQ(zeros[0] + zeros[size / 2] + zeros[size - 1], 0);
        orvel_free(zeros);
    }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they end the program there
TEST(memory, is_refused_beyond_all_bounds)
{
    void *block = orvel_malloc(4);
    for (size_t size : {SIZE_MAX, SIZE_MAX / 2, SIZE_MAX / 4}) {
        EXPECT_EQ(orvel_malloc(size), nullptr);
        EXPECT_EQ(orvel_realloc(block, size), nullptr);
        EXPECT_EQ(orvel_calloc(size, 8), nullptr);
    }
    orvel_free(block);
}
#endif
