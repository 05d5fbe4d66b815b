// Pages are mapped by the large page, which the system hands out at a fraction of the price of 512 small ones. Blocks
// of some megabytes begin with one: so they grow, and are put together from spares, by moving large pages to another
// address instead of copying what they hold. Smaller blocks lie side by side.
//
// With the system's allocation alone a compute call takes longer, on one thread and on eight: a plate with 100 holes
// and 76,000 triangles 2.2 and 2.0 times, 40 cylinders with 1,100,000 triangles 1.7 and 1.7 times, a drilled box with
// 400,000 triangles 1.4 and 2.6 times.
#include "pages.h"
#include "short_lock.h"

#ifdef __linux__
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <sys/mman.h>
#include <unistd.h>
#include <utility>

namespace
{

struct page_range {
    char *begin, *end;
    size_t size() const { return static_cast<size_t>(end - begin); }
};

const size_t small_page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
constexpr size_t large_page = size_t{1} << 21;
constexpr size_t shared_mapping = 4 * large_page; // for blocks of up to half of it
constexpr int most_spares = 1 << 14;

std::atomic<int> keepers = 0;
std::atomic<size_t> asked = 0;  // of the heap, since there are keepers
short_lock lock;                // of the spares
page_range spares[most_spares]; // by address; no two touch
int spare_count = 0;

[[maybe_unused]] const int at_fork = free_at_fork<[](auto act) { act(lock); }>();

size_t round_up(size_t bytes, size_t page)
{
    return (bytes + page - 1) / page * page;
}

char *next_large_page(char *at)
{
    return at + (large_page - reinterpret_cast<uintptr_t>(at) % large_page) % large_page;
}

// ---- Mappings ----

void unmap(const page_range &range)
{
    if (range.size() > 0)
        munmap(range.begin, range.size());
}

// From the beginning of a large page on.
char *map(size_t bytes)
{
    void *all = mmap(nullptr, bytes + large_page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (all == MAP_FAILED)
        return nullptr;
    char *first = static_cast<char *>(all), *at = next_large_page(first);
    unmap({first, at});
    unmap({at + bytes, first + bytes + large_page});
    (void)madvise(at, bytes, MADV_HUGEPAGE); // small pages would do as well
    return at;
}

// Puts a large page, with what it holds, in the place of another one. False when there are too many mappings.
bool move_large_page(char *from, char *to)
{
    return mremap(from, large_page, large_page, MREMAP_MAYMOVE | MREMAP_FIXED, to) != MAP_FAILED;
}

// ---- Spares ----

void add_spare(page_range range)
{
    if (range.size() == 0)
        return;
    page_range *end = spares + spare_count;
    page_range *next = std::partition_point(spares, end, [&](const page_range &s) { return s.begin < range.end; });
    page_range *first = next > spares && next[-1].end == range.begin ? next - 1 : next; // of those that it joins
    page_range *last = next < end && next->begin == range.end ? next + 1 : next;
    if (first < next)
        range.begin = first->begin;
    if (next < last)
        range.end = next->end;
    if (first == last && spare_count == most_spares) {
        unmap(range);
        return;
    }
    if (first == last)
        std::copy_backward(last, end, end + 1);
    else
        std::copy(last, end, first + 1);
    spare_count += 1 - static_cast<int>(last - first);
    *first = range;
}

page_range remove_spare(page_range *spare)
{
    const page_range range = *spare;
    std::copy(spare + 1, spares + spare_count, spare);
    spare_count--;
    return range;
}

bool drop_spares()
{
    std::for_each(spares, spares + spare_count, unmap);
    return std::exchange(spare_count, 0) > 0;
}

// Large pages that nobody uses go back to the system. The others stay whole, as their pieces would be slow to reach:
// what is free of them are spares until the rest is.
void drop_large_pages()
{
    for (int i = spare_count; i-- > 0;) {
        const page_range spare = spares[i];
        char *begin = next_large_page(spare.begin);
        char *end = next_large_page(spare.end + 1) - large_page;
        if (begin >= end)
            continue;
        unmap({begin, end});
        remove_spare(spares + i);
        add_spare({spare.begin, begin});
        add_spare({end, spare.end});
    }
}

void give_back(const page_range &range)
{
    add_spare(range);
    if (keepers == 0)
        drop_large_pages();
}

// From the highest spare with room: the system maps downwards, so the newest mappings come free as a whole. On request
// from the beginning of a large page on.
char *take_spare(size_t bytes, bool aligned)
{
    for (page_range *s = spares + spare_count; s-- > spares;) {
        char *at = aligned ? next_large_page(s->begin) : s->begin;
        if (at + bytes > s->end)
            continue;
        const page_range range = remove_spare(s);
        add_spare({range.begin, at});
        add_spare({at + bytes, range.end});
        return at;
    }
    return nullptr;
}

// ---- Blocks ----

// The beginning of a new mapping. The pages after the first bytes are spares, as far as there are any.
char *take_mapping(size_t bytes, size_t first, size_t mapped)
{
    char *at = map(mapped);
    if (!at && drop_spares())
        at = map(mapped);
    if (!at)
        return nullptr;
    for (char *to = at + first; to < at + bytes; to += large_page) {
        char *spare = take_spare(large_page, true);
        if (!spare)
            break;
        if (!move_large_page(spare, to)) {
            unmap({spare, spare + large_page});
            break;
        }
    }
    give_back({at + bytes, at + mapped});
    return at;
}

char *take(size_t bytes)
{
    if (char *at = take_spare(bytes, false))
        return at;
    const bool shares = keepers > 0 && bytes <= shared_mapping / 2;
    return take_mapping(bytes, 0, shares ? shared_mapping : round_up(bytes, large_page));
}

// Takes the spare behind a block.
bool grow_in_place(const page_range &block, size_t wanted)
{
    page_range *end = spares + spare_count;
    page_range *next = std::find_if(spares, end, [&](const page_range &s) { return s.begin == block.end; });
    if (next == end || next->end < block.begin + wanted)
        return false;
    add_spare({block.begin + wanted, remove_spare(next).end});
    return true;
}

} // namespace

void pages_begin_keeping()
{
    if (keepers++ == 0)
        asked = 0;
}

void pages_end_keeping()
{
    const std::lock_guard guard(lock);
    if (--keepers == 0)
        drop_large_pages();
}

bool pages_are_kept()
{
    return keepers > 0;
}

// Small runs are better off on the heap, whose pages an earlier one has touched. A block that the heap would map for
// itself has none of those.
bool pages_suit(size_t bytes)
{
    constexpr size_t small_run = large_page / 4, mapped_by_heap = large_page / 16;
    return bytes >= large_page ||
           (keepers > 0 && (bytes >= mapped_by_heap || asked > small_run || (asked += bytes) > small_run));
}

bool pages_drop_spares()
{
    const std::lock_guard guard(lock);
    return drop_spares();
}

char *pages_take(size_t bytes)
{
    const std::lock_guard guard(lock);
    return take(round_up(bytes, small_page));
}

void pages_give_back(char *at, size_t bytes)
{
    const std::lock_guard guard(lock);
    give_back({at, at + round_up(bytes, small_page)});
}

char *pages_resize(char *at, size_t bytes, size_t wanted)
{
    bytes = round_up(bytes, small_page);
    wanted = round_up(wanted, small_page);
    const bool moves = next_large_page(at) == at;
    const size_t large = moves ? bytes / large_page * large_page : 0; // the rest is copied
    char *place;
    {
        const std::lock_guard guard(lock);
        if (wanted <= bytes) {
            give_back({at + wanted, at + bytes});
            return at;
        }
        if (grow_in_place({at, at + bytes}, wanted))
            return at;
        place = bytes >= large_page ? take_mapping(wanted, large, round_up(wanted, large_page)) : take(wanted);
    }
    if (!place)
        return nullptr;
    size_t moved = 0;
    while (moved < large && move_large_page(at + moved, place + moved))
        moved += large_page;
    std::memcpy(place + moved, at + moved, bytes - moved);
    pages_give_back(at + moved, bytes - moved);
    return place;
}
#else
void pages_begin_keeping() {}
void pages_end_keeping() {}
bool pages_are_kept()
{
    return false;
}
bool pages_suit(size_t)
{
    return false;
}
char *pages_take(size_t)
{
    return nullptr;
}
void pages_give_back(char *, size_t) {}
char *pages_resize(char *, size_t, size_t)
{
    return nullptr;
}
bool pages_drop_spares()
{
    return false;
}
#endif
