// A slab is a few pages with places of one size side by side. Each thread takes from the slabs of its room, so it
// seldom meets another one there; any thread may give a place back. One empty slab of each size is kept for the next
// block.
//
// With small blocks on the heap instead, a compute call takes 1.3 times as long for 900 small faces on one thread, and
// 1.5 times on eight; for a few large faces it is the same.
#include "slabs.h"
#include "pages.h"
#include "short_lock.h"

#ifdef __linux__
#include <algorithm>
#include <atomic>
#include <bit>
#include <mutex>
#include <new>
#include <utility>

namespace
{

constexpr size_t slab_bytes = size_t{1} << 15;
constexpr int least_shift = 4, sizes = 32; // 16 bytes apart at first, then four to each doubling
constexpr int room_count = 16;

struct free_place {
    free_place *next;
};

struct room {
    short_lock lock;
    slab *open[sizes]; // with free places
};

room rooms[room_count];
std::atomic<unsigned> threads = 0;
thread_local room &own_room = rooms[threads++ % room_count];

[[maybe_unused]] const int at_fork = free_at_fork<[](auto act) {
    for (room &r : rooms)
        act(r.lock);
}>();

} // namespace

struct alignas(64) slab {
    room *home;
    slab **list; // of the room, in which it stands while it has free places
    slab *next, *previous;
    free_place *free; // given back
    char *fresh;      // from here on no place was ever taken
    size_t place;     // bytes
    int used;

    char *end() { return reinterpret_cast<char *>(this) + slab_bytes; }
    bool is_full() { return !free && fresh + place > end(); }
};

static void open_slab(slab &s)
{
    s.previous = nullptr;
    s.next = std::exchange(*s.list, &s);
    if (s.next)
        s.next->previous = &s;
}

static void close_slab(slab &s)
{
    (s.previous ? s.previous->next : *s.list) = s.next;
    if (s.next)
        s.next->previous = s.previous;
}

static void *take_place(slab &s)
{
    void *place = s.free;
    if (place)
        s.free = s.free->next;
    else
        place = std::exchange(s.fresh, s.fresh + s.place);
    s.used++;
    if (s.is_full())
        close_slab(s);
    return place;
}

void *slab_take(size_t bytes, slab *&home)
{
    const int shift = std::max(least_shift, static_cast<int>(std::bit_width(bytes - 1)) - 3);
    const size_t steps = (bytes - 1) >> shift;
    room &r = own_room;
    slab *&first = r.open[4 * static_cast<size_t>(shift - least_shift) + steps];
    std::unique_lock guard(r.lock);
    if (!first) {
        guard.unlock(); // never held while the pages are asked
        char *at = pages_take(slab_bytes);
        if (!at)
            return nullptr;
        guard.lock();
        open_slab(*new (at) slab{&r, &first, nullptr, nullptr, nullptr, at + sizeof(slab), (steps + 1) << shift, 0});
    }
    home = first;
    return take_place(*first);
}

void slab_give_back(slab &s, void *place)
{
    {
        const std::lock_guard guard(s.home->lock);
        if (s.is_full())
            open_slab(s);
        s.free = new (place) free_place{s.free};
        if (--s.used > 0 || (pages_are_kept() && !s.next && !s.previous))
            return;
        close_slab(s);
    }
    pages_give_back(reinterpret_cast<char *>(&s), slab_bytes);
}

static slab *remove_empty(room &r, slab *&first)
{
    const std::lock_guard guard(r.lock);
    slab *s = first;
    while (s && s->used > 0)
        s = s->next;
    if (s)
        close_slab(*s);
    return s;
}

void slabs_trim()
{
    for (room &r : rooms)
        for (slab *&first : r.open)
            while (slab *s = remove_empty(r, first))
                pages_give_back(reinterpret_cast<char *>(s), slab_bytes);
}
#else
void *slab_take(size_t, slab *&)
{
    return nullptr;
}
void slab_give_back(slab &, void *) {}
void slabs_trim() {}
#endif
