// Blocks of all sizes: large ones are kept another way than small ones.
#include "orvel_core.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdint>
#include <fstream>
#include <random>
#include <thread>

#ifdef __linux__
#include <sys/wait.h>
#include <unistd.h>
#endif

namespace
{

// A block that knows what it holds: its number at the beginning of every page and at the end.
struct numbered_block {
    unsigned char *data = nullptr;
    size_t size = 0;
    unsigned char number = 0;

    template <class visit> void each_place(size_t end, visit f)
    {
        // One byte in each 4096 is enough to notice a lost page and keeps large blocks quick to
        // check. The last byte is visited just when the range reaches the end of the block.
        for (size_t i = 0; i < end; i += 4096)
            f(data[i]);
        if (end == size)
            f(data[end - 1]);
    }
    bool holds(size_t end)
    {
        bool same = true;
        each_place(end, [&](unsigned char byte) { same = same && byte == number; });
        return same;
    }
    void fill()
    {
        each_place(size, [&](unsigned char &byte) { byte = number; });
    }
};

// The second number in the file counts the pages in memory. Where it cannot be read, both
// measurements are 0 and the comparison in the thread test holds by itself.
size_t resident_pages() // 0 when the system does not tell
{
    size_t all = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> all >> resident;
    return resident;
}

using some_blocks = numbered_block[24];

// Makes, resizes and frees blocks of all sizes; false when one loses its contents, or zeros are none.
bool work_on_blocks(unsigned seed, int steps, some_blocks &blocks)
{
    std::mt19937 random(seed);
    bool sound = true;
    for (int step = 0; step < steps && sound; step++) {
        numbered_block &block = blocks[random() % 24];
        // Sizes run from 1 byte to 2000 * 8192, about 16 million.
        const size_t size = (1 + random() % 2000) << random() % 14;
        sound = !block.data || block.holds(block.size);
        if (block.data && random() % 2) {
            orvel_free(block.data);
            block.data = nullptr;
        } else if (!block.data && random() % 4 == 0) {
            // The number 0 makes the check for contents a check for zeros.
            block = {static_cast<unsigned char *>(orvel_calloc(size, 1)), size, 0};
            sound = sound && block.data && block.holds(size);
        } else {
            const size_t kept = block.data ? std::min(size, block.size) : 0;
            block.data = static_cast<unsigned char *>(orvel_realloc(block.data, size));
            block.size = size;
            // When the block shrinks or keeps its size, its new last byte may not have been marked
            // before, so the range stops one short of the end and that byte is left out. After
            // growth, the marks up to the old size are checked.
            sound = sound && block.data && block.holds(kept == size ? kept - 1 : kept);
        }
        if (!block.data)
            continue;
        // A new number each time lets old contents that come back be told from the present ones.
        block.number = static_cast<unsigned char>(random());
        block.fill();
    }
    return sound;
}

bool free_blocks(some_blocks &blocks)
{
    bool sound = true;
    // After the first damaged block the rest are no longer checked, but each one is still freed
    // and reset.
    for (numbered_block &block : blocks) {
        sound = sound && (!block.data || block.holds(block.size));
        orvel_free(block.data);
        block = {};
    }
    return sound;
}

} // namespace

TEST(memory, keeps_its_contents_as_it_grows_and_shrinks)
{
    constexpr size_t mega = 1 << 20, sizes[] = {8, 1000, mega, 3 * mega, 20 * mega, 50 * mega, 5 * mega, 100, 7 * mega};
    unsigned char *block = nullptr;
    for (size_t size : sizes) {
        // From the second size on, the first 8 bytes hold 1 to 8 from the pass before; the
        // smallest size is 8, so they survive each change.
        const size_t kept = block ? 8 : 0;
        block = static_cast<unsigned char *>(orvel_realloc(block, size));
        ASSERT_TRUE(block);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u);
        for (size_t i = 0; i < kept; i++)
            ASSERT_EQ(block[i], i + 1) << size;
        for (size_t i = 0; i < 8; i++)
            block[i] = static_cast<unsigned char>(i + 1);
        // Writes to the far end of the block. With 8 bytes the last one is also the eighth mark
        // and has to stay 8.
        block[size - 1] = size == 8 ? 8 : 1;
    }
    orvel_free(block);
    // Blocks of these sizes were just used and freed, so memory that is handed out again has to be
    // cleared first.
    for (size_t size : sizes) {
        auto *zeros = static_cast<unsigned char *>(orvel_calloc(size, 1));
        ASSERT_TRUE(zeros);
        EXPECT_EQ(zeros[0] + zeros[size / 2] + zeros[size - 1], 0);
        orvel_free(zeros);
    }
}

TEST(memory, keeps_the_contents_of_all_blocks_while_threads_reuse_it)
{
    [[maybe_unused]] const size_t before = resident_pages();
    std::thread threads[3];
    some_blocks blocks[3];
    // Each thread writes its own element, and the main thread reads it after the join, so no lock
    // is needed.
    bool sound[3];
    for (int i = 0; i < 3; i++)
        threads[i] = std::thread([&, i] {
            sound[i] = true;
            for (unsigned run = 0; run < 3 && sound[i]; run++) {
                orvel_memory_begin_reuse();
                sound[i] = work_on_blocks(10 * run + static_cast<unsigned>(i), 2000, blocks[i]);
                orvel_memory_end_reuse();
                // These steps run after reuse has ended, on blocks made during it, which therefore
                // have to stay valid.
                sound[i] = sound[i] && work_on_blocks(run, 50, blocks[i]);
            }
        });
    for (int i = 0; i < 3; i++) {
        threads[i].join();
        EXPECT_TRUE(sound[i] && free_blocks(blocks[i])); // what another thread made
    }
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    EXPECT_LT(resident_pages(), before + 2000); // of some 20,000
#endif
}

#if defined(__linux__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(memory, serves_a_child_that_was_forked_while_another_thread_uses_it)
{
    std::atomic<bool> ended = false;
    std::atomic<void *> small = nullptr;
    orvel_memory_begin_reuse();
    std::thread other([&] {
        for (int i = 0; i < 5; i++) // from then on small blocks come from the same pages
            orvel_free(orvel_malloc(1 << 20));
        // Set after the large blocks are done with; the main thread waits for it, so the forks
        // start when this thread is about to enter its loop or already there.
        small = orvel_malloc(50);
        while (!ended) {
            orvel_free(orvel_realloc(orvel_calloc(1, 3 << 20), 6 << 20));
            for (int i = 0; i < 300000; i++)
                orvel_free(orvel_malloc(50));
        }
    });
    while (!small)
        std::this_thread::yield();
    int status = 0;
    for (int i = 0; i < 50 && status == 0; i++) {
        // The child has the calling thread alone. A lock that the other thread held at this moment
        // would have nobody to release it there.
        const pid_t child = fork();
        if (child == 0) {
            // A child that hangs is ended by the signal, which gives a status other than 0 and
            // stops the loop.
            alarm(5);
            orvel_free(orvel_malloc(3 << 20));
            // The child frees its own copy of the block; the parent's stays valid until it is
            // freed below.
            orvel_free(small);
            _exit(0);
        }
        if (waitpid(child, &status, 0) != child)
            status = -1;
    }
    ended = true;
    other.join();
    orvel_free(small);
    orvel_memory_end_reuse();
    EXPECT_EQ(status, 0);
}
#endif

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they end the program there
TEST(memory, is_refused_beyond_all_bounds)
{
    void *block = orvel_malloc(4);
    // Eight times any of these sizes does not fit in size_t, so the zeroed allocation has to
    // notice that the product overflows.
    for (size_t size : {SIZE_MAX, SIZE_MAX / 2, SIZE_MAX / 4}) {
        EXPECT_EQ(orvel_malloc(size), nullptr);
        // A refused resize has to leave the old block alone, since it is passed in again and freed
        // at the end.
        EXPECT_EQ(orvel_realloc(block, size), nullptr);
        EXPECT_EQ(orvel_calloc(size, 8), nullptr);
    }
    orvel_free(block);
}
#endif
