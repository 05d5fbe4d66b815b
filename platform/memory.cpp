// The allocation functions of the core library, with a switch that makes a chosen allocation fail.
//
// A mesh lives in a few long arrays, and much of what they cost is the first touch of every page. So a large block is a
// mapping of its own, on large pages, and when it grows its pages move instead of their contents. A header in front of
// every block tells its kind. Sanitizers watch the heap, so their builds have nothing else.
#include "orvel_core.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#ifdef __linux__
#include <sys/mman.h>
#endif

#if defined(__linux__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
constexpr bool has_mappings = true;
#else
constexpr bool has_mappings = false;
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

struct alignas(16) block_header {
    size_t size;   // of the block
    size_t mapped; // bytes of its mapping, 0 on the heap
};

constexpr size_t large_page = size_t{1} << 21;
constexpr size_t least_mapped = large_page;
constexpr size_t most_mapped = SIZE_MAX / 2;

bool is_mapped_size(size_t size)
{
    return has_mappings && size >= least_mapped && size <= most_mapped;
}

void *begin_block(void *at, size_t size, size_t mapped)
{
    if (!at)
        return nullptr;
    block_header *header = static_cast<block_header *>(at);
    *header = {size, mapped};
    return header + 1;
}

void *heap_block(size_t size, bool zeros)
{
    const size_t bytes = size + sizeof(block_header);
    return bytes < size ? nullptr : begin_block(zeros ? std::calloc(1, bytes) : std::malloc(bytes), size, 0);
}

#ifdef __linux__
size_t mapping_size(size_t size)
{
    constexpr size_t page = 4096;
    return (size + sizeof(block_header) + page - 1) / page * page;
}

// Zeros from the beginning of a large page on; null when there is no room.
char *new_mapping(size_t bytes)
{
    void *all = mmap(nullptr, bytes + large_page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (all == MAP_FAILED)
        return nullptr;
    char *first = static_cast<char *>(all);
    const size_t before = (large_page - reinterpret_cast<uintptr_t>(first) % large_page) % large_page;
    if (before)
        munmap(first, before);
    if (before < large_page)
        munmap(first + before + bytes, large_page - before);
    (void)madvise(first + before, bytes, MADV_HUGEPAGE); // small pages would do as well
    return first + before;
}

void *mapped_block(size_t size)
{
    const size_t bytes = mapping_size(size);
    return begin_block(new_mapping(bytes), size, bytes);
}

void *resize_mapping(block_header *header, size_t size)
{
    const size_t bytes = mapping_size(size);
    if (mremap(header, header->mapped, bytes, 0) != MAP_FAILED)
        return begin_block(header, size, bytes);
    char *at = new_mapping(bytes);
    if (!at)
        return nullptr;
    if (mremap(header, header->mapped, bytes, MREMAP_MAYMOVE | MREMAP_FIXED, at) == MAP_FAILED) {
        munmap(at, bytes);
        return nullptr;
    }
    return begin_block(at, size, bytes);
}

void free_mapping(block_header *header)
{
    munmap(header, header->mapped);
}
#else
void *mapped_block(size_t)
{
    return nullptr;
}
void *resize_mapping(block_header *, size_t)
{
    return nullptr;
}
void free_mapping(block_header *) {}
#endif

void *new_block(size_t size, bool zeros)
{
    return is_mapped_size(size) ? mapped_block(size) : heap_block(size, zeros);
}

void free_block(void *block)
{
    block_header *header = static_cast<block_header *>(block) - 1;
    if (header->mapped)
        free_mapping(header);
    else
        std::free(header);
}

void *resize_block(void *block, size_t size)
{
    block_header *header = static_cast<block_header *>(block) - 1;
    const bool mapped = is_mapped_size(size);
    if (mapped && header->mapped)
        return resize_mapping(header, size);
    if (!mapped && !header->mapped) {
        const size_t bytes = size + sizeof(block_header);
        return bytes < size ? nullptr : begin_block(std::realloc(header, bytes), size, 0);
    }
    void *moved = new_block(size, false);
    if (!moved)
        return nullptr;
    std::memcpy(moved, block, std::min(size, header->size));
    free_block(block);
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
    return must_fail() ? nullptr : block ? resize_block(block, size) : new_block(size, false);
}

void orvel_free(void *block)
{
    if (block)
        free_block(block);
}

int64_t orvel_memory_fail_after(int64_t count)
{
    const int64_t left = allocations_left;
    allocations_left = count < 0 ? -1 : count;
    return left;
}
