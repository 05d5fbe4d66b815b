// The allocation functions of the core library, with a switch that makes a chosen allocation fail.
#include "orvel_core.h"

#include <cstdlib>

// Successful allocations still allowed on this thread before one fails; negative: none fails.
static thread_local int64_t allocations_left = -1;

static bool must_fail()
{
    if (allocations_left < 0)
        return false;
    return allocations_left-- == 0;
}

void *orvel_malloc(size_t size)
{
    return must_fail() ? nullptr : std::malloc(size ? size : 1);
}

void *orvel_calloc(size_t count, size_t size)
{
    return must_fail() ? nullptr : count && size ? std::calloc(count, size) : std::calloc(1, 1);
}

void *orvel_realloc(void *block, size_t size)
{
    return must_fail() ? nullptr : std::realloc(block, size ? size : 1);
}

void orvel_free(void *block)
{
    std::free(block);
}

int64_t orvel_memory_fail_after(int64_t count)
{
    const int64_t left = allocations_left;
    allocations_left = count < 0 ? -1 : count;
    return left;
}
