// The allocation functions of the core library, with a switch that makes a chosen allocation fail.
//
// A mesh lives in a few long arrays. They have pages of their own, which move as an array grows, and a run keeps them
// for its next arrays and for small blocks, which share them. A header in front of every block tells its kind.
// Sanitizers watch the heap, so their builds have nothing else.
#include "orvel_core.h"
#include "pages.h"
#include "slabs.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#if defined(__linux__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
constexpr bool has_pages = true;
#else
constexpr bool has_pages = false;
#endif

// Successful allocations still allowed on this thread before one fails; negative: none fails.
static thread_local int64_t allocations_left = -1;

static bool must_fail()
{
    if (allocations_left < 0)
        return false;
    return allocations_left-- == 0;
}

namespace
{

constexpr size_t cache_line = 64;

struct alignas(16) block_header {
    size_t size; // of the block
    slab *home;  // of a small block on pages, none on the heap

    size_t pages() const { return size + cache_line; }                        // bytes on pages of its own
    char *begin() { return reinterpret_cast<char *>(this + 1) - cache_line; } // there
};

slab *const own_pages = reinterpret_cast<slab *>(cache_line); // the home of larger blocks

bool belongs_on_pages(size_t size)
{
    return has_pages && size <= SIZE_MAX / 2 && pages_suit(size);
}

void *begin_block(void *at, size_t size, slab *home)
{
    if (!at)
        return nullptr;
    block_header *header = static_cast<block_header *>(at);
    *header = {size, home};
    return header + 1;
}

// At the beginning of a cache line, so that records of half a line or a whole one lie in one.
void *begin_on_pages(char *at, size_t size)
{
    return at ? begin_block(at + cache_line - sizeof(block_header), size, own_pages) : nullptr;
}

void *new_on_pages(size_t size)
{
    const size_t bytes = size + sizeof(block_header);
    if (bytes > slab_most_bytes)
        return begin_on_pages(pages_take(size + cache_line), size);
    slab *home = nullptr;
    void *at = slab_take(bytes, home);
    return begin_block(at, size, home);
}

void *new_block(size_t size, bool zeros)
{
    const size_t bytes = size + sizeof(block_header);
    if (bytes < size)
        return nullptr;
    if (belongs_on_pages(size)) {
        void *block = new_on_pages(size);
        return block && zeros ? std::memset(block, 0, size) : block;
    }
    const auto allocate = [&] { return zeros ? std::calloc(1, bytes) : std::malloc(bytes); };
    void *at = allocate();
    return begin_block(at || !pages_drop_spares() ? at : allocate(), size, nullptr);
}

void free_block(block_header *header)
{
    if (!header->home)
        std::free(header);
    else if (header->home == own_pages)
        pages_give_back(header->begin(), header->pages());
    else
        slab_give_back(*header->home, header);
}

void *resize_block(block_header *header, size_t size)
{
    const size_t bytes = size + sizeof(block_header);
    const bool on_pages = belongs_on_pages(size);
    if (on_pages && header->home == own_pages && bytes > slab_most_bytes)
        return begin_on_pages(pages_resize(header->begin(), header->pages(), size + cache_line), size);
    if (!on_pages && !header->home)
        if (void *at = bytes < size ? nullptr : std::realloc(header, bytes))
            return begin_block(at, size, nullptr);
    void *moved = new_block(size, false);
    if (!moved)
        return nullptr;
    std::memcpy(moved, header + 1, std::min(size, header->size));
    free_block(header);
    return moved;
}

} // namespace

void *orvel_malloc(size_t size)
{
    return must_fail() ? nullptr : new_block(size, false);
}

void *orvel_calloc(size_t count, size_t size)
{
    return must_fail() || (size && count > SIZE_MAX / size) ? nullptr : new_block(count * size, true);
}

void *orvel_realloc(void *block, size_t size)
{
    if (must_fail())
        return nullptr;
    return block ? resize_block(static_cast<block_header *>(block) - 1, size) : new_block(size, false);
}

void orvel_free(void *block)
{
    if (block)
        free_block(static_cast<block_header *>(block) - 1);
}

void orvel_memory_begin_reuse(void)
{
    pages_begin_keeping();
}

void orvel_memory_end_reuse(void)
{
    slabs_trim();
    pages_end_keeping();
}

int64_t orvel_memory_fail_after(int64_t count)
{
    const int64_t left = allocations_left;
    allocations_left = count < 0 ? -1 : count;
    return left;
}
