// The threads of a kit wait for loops. A loop hands out its indices in pieces, a new one to whoever has finished his:
// so the threads end together, however long single indices take.
#include "ploop.h"

#include "object.h"

#include <array>
#include <atomic>
#include <cmath>
#include <condition_variable>
#include <cstdlib>
#include <memory>
#include <system_error>
#include <thread>

// With several pieces for each thread, a thread that draws slow indices takes fewer pieces while
// the others go on.
constexpr int32_t pieces_each = 16; // for a thread
// Stands in the place of a count; real counts are never negative, because ploop_type_new refuses
// those.
constexpr int32_t deleted_type = -1;

struct ploop {
    int32_t thread_count = 1;
    core_array<int32_t> types; // how many indices each has

    // The current loop.
    ploop_range_fn procedure = nullptr;
    void *argument = nullptr;
    int32_t count = 0, piece = 1;
    // 64 bits, because each thread adds a piece once more after the end: with one thread and
    // 2147483647 indices it reaches 2147483648.
    std::atomic<int64_t> next{1}; // the first index that nobody has

    // Guards the fields of the loop, `loops`, `busy` and `stopping`. Threads read the loop's
    // fields without it in work_off, which works because run_loop changes them only while no
    // worker is busy.
    std::mutex lock;
    std::condition_variable start, end;
    int64_t loops = 0; // begun so far
    int32_t busy = 0;  // workers that have not finished the current one
    bool stopping = false;
    std::unique_ptr<std::thread[]> workers; // thread 0 is the caller's
};

// ---- Threads ----

static void work_off(ploop &kit, int32_t thread)
{
    for (;;) {
        // The atomic addition gives each range to one thread only, without the lock.
        const int64_t first = kit.next.fetch_add(kit.piece);
        if (first > kit.count)
            return;
        const int64_t last = std::min<int64_t>(first + kit.piece - 1, kit.count);
        kit.procedure(static_cast<int32_t>(first), static_cast<int32_t>(last), thread, kit.argument);
    }
}

static void run_worker(ploop *kit, int32_t thread)
{
    std::unique_lock<std::mutex> hold(kit->lock);
    // `done` counts the loops this worker has finished. Comparing it with `loops` lets a worker
    // that starts late still join a loop announced before it first waited, and keeps it from
    // entering the same loop twice.
    for (int64_t done = 0;; done++) {
        kit->start.wait(hold, [&] { return kit->stopping || kit->loops > done; });
        if (kit->stopping)
            return;
        hold.unlock();
        work_off(*kit, thread);
        hold.lock();
        // Counted under the lock, so the caller cannot miss the signal between its test of `busy`
        // and falling asleep.
        if (--kit->busy == 0)
            kit->end.notify_one();
    }
}

// On failure some threads may already be waiting on the kit, so the caller has to end them with
// ploop_delete. Slots that were not reached hold empty threads.
static bool start_workers(ploop &kit)
{
    try {
        kit.workers.reset(new std::thread[static_cast<size_t>(kit.thread_count)]);
        for (int32_t i = 1; i < kit.thread_count; i++)
            kit.workers[static_cast<size_t>(i)] = std::thread(run_worker, &kit, i);
    } catch (const std::bad_alloc &) {
        return false;
    } catch (const std::system_error &) {
        return false;
    }
    return true;
}

ploop *ploop_new(int32_t thread_count)
{
    ploop *kit = thread_count >= 1 ? core_make<ploop>() : nullptr;
    if (!kit)
        return nullptr;
    kit->thread_count = thread_count;
    if (thread_count > 1 && !start_workers(*kit)) {
        ploop_delete(kit);
        return nullptr;
    }
    return kit;
}

void ploop_delete(ploop *kit)
{
    if (!kit)
        return;
    {
        const std::lock_guard<std::mutex> hold(kit->lock);
        // Set under the lock, so that a worker about to wait either sees it or gets the wake-up.
        kit->stopping = true;
    }
    kit->start.notify_all();
    // The array is null for one thread or when its allocation failed; threads that never started
    // are not joinable. All joins come before the kit is freed, since the workers use its lock
    // until they return.
    for (int32_t i = 1; kit->workers && i < kit->thread_count; i++)
        if (std::thread &worker = kit->workers[static_cast<size_t>(i)]; worker.joinable())
            worker.join();
    core_free(kit);
}

// ---- Loops ----

int32_t ploop_type_new(ploop *kit, int32_t count)
{
    // The number is the length of the list after appending, so it counts from 1 and its entry lies
    // at number - 1.
    return kit && count >= 0 && kit->types.append(count) == core_ok ? kit->types.count : 0;
}

int ploop_type_delete(ploop *kit, int32_t type)
{
    if (!kit || type < 1 || type > kit->types.count || kit->types[type - 1] == deleted_type)
        return core_bad;
    // The entry stays in the list, so the other numbers keep their meaning and this one is not
    // handed out again.
    kit->types[type - 1] = deleted_type;
    return core_ok;
}

// Announces a loop, works on it as thread 0 and waits for the workers. The argument may therefore
// live on the caller's stack, as it does in ploop_sort.
static void run_loop(ploop &kit, int32_t count, ploop_range_fn procedure, void *argument)
{
    if (count == 0)
        return;
    {
        const std::lock_guard<std::mutex> hold(kit.lock);
        kit.procedure = procedure;
        kit.argument = argument;
        kit.count = count;
        // For 1000 indices and 4 threads a piece is 1000 / 4 / 16 = 15. Short loops would get 0,
        // with which `next` would never advance, hence at least 1.
        kit.piece = kit.thread_count == 1 ? count : std::max(1, count / kit.thread_count / pieces_each);
        kit.next = 1;
        kit.busy = kit.thread_count - 1;
        kit.loops++;
    }
    kit.start.notify_all();
    work_off(kit, 0);
    std::unique_lock<std::mutex> hold(kit.lock);
    // Running out of indices is not enough: a worker may still be in its last piece, or may not
    // have woken yet and would then read the fields of the next loop.
    kit.end.wait(hold, [&] { return kit.busy == 0; });
}

int ploop_launch(ploop *kit, int32_t type, ploop_range_fn procedure, void *argument)
{
    if (!kit || !procedure || type < 1 || type > kit->types.count || kit->types[type - 1] == deleted_type)
        return core_bad;
    run_loop(*kit, kit->types[type - 1], procedure, argument);
    return core_ok;
}

// ---- Sorting ----

// Blocks of equal length, one for each thread, are sorted at once; then neighbours are merged until one is left.
struct ploop_sorting {
    // The sorted blocks lie in `from` and are merged into `to`; the two change places after each
    // round.
    char *from = nullptr, *to = nullptr;
    int64_t count = 0, block = 0; // items, and items of a sorted block
    size_t size = 0;              // of an item
    ploop_compare_fn compare = nullptr;
};

static void sort_blocks(int32_t first, int32_t last, int32_t, void *argument)
{
    const ploop_sorting &s = *static_cast<ploop_sorting *>(argument);
    for (int64_t b = first; b <= last; b++) {
        const int64_t start = (b - 1) * s.block, end = std::min(s.count, b * s.block);
        // Rounding up the block length can leave the last blocks empty: 17 items on 8 threads make
        // blocks of 3, and block 7 would start at 18.
        if (start < end)
            std::qsort(s.from + static_cast<size_t>(start) * s.size, static_cast<size_t>(end - start), s.size,
                       s.compare);
    }
}

static void merge_blocks(int32_t first, int32_t last, int32_t, void *argument)
{
    const ploop_sorting &s = *static_cast<ploop_sorting *>(argument);
    for (int64_t pair = first; pair <= last; pair++) {
        const int64_t start = 2 * (pair - 1) * s.block;
        // Cut off at the end of the items, so a block without a neighbour gets an empty second
        // half and is just copied.
        const auto place = [&](int64_t item) { return s.from + static_cast<size_t>(std::min(s.count, item)) * s.size; };
        const char *a = place(start), *b = place(start + s.block);
        const char *const a_end = b, *const b_end = place(start + 2 * s.block);
        for (char *out = s.to + (a - s.from); a < a_end || b < b_end; out += s.size) {
            // Refers to the pointer itself, so the one that was taken moves on. The tests for the
            // ends come before the comparison, which must not read past a block; on a tie the left
            // block goes first.
            const char *&smaller = b == b_end || (a < a_end && s.compare(a, b) <= 0) ? a : b;
            std::memcpy(out, smaller, s.size);
            smaller += s.size;
        }
    }
}

int ploop_sort(ploop *kit, void *items, int64_t count, size_t item_size, ploop_compare_fn compare)
{
    if (!kit || !compare || count < 0 || item_size == 0 || (count > 0 && !items))
        return core_bad;
    // With fewer than two items for each thread, one qsort does it all.
    if (kit->thread_count == 1 || count < 2 * kit->thread_count) {
        if (count > 1)
            std::qsort(items, static_cast<size_t>(count), item_size, compare);
        return core_ok;
    }
    const std::unique_ptr<char, void (*)(void *)> spare(
        static_cast<char *>(orvel_malloc(static_cast<size_t>(count) * item_size)), orvel_free);
    if (!spare)
        return core_no_memory;
    char *const given = static_cast<char *>(items);
    const int64_t block = (count + kit->thread_count - 1) / kit->thread_count;
    ploop_sorting s{given, spare.get(), count, block, item_size, compare};
    run_loop(*kit, kit->thread_count, sort_blocks, &s);
    // 10 items on 4 threads start with blocks of 3: two pairs are merged, then one with blocks of
    // 6, and 12 ends the loop.
    for (; s.block < count; s.block *= 2, std::swap(s.from, s.to))
        run_loop(*kit, static_cast<int32_t>((count + 2 * s.block - 1) / (2 * s.block)), merge_blocks, &s);
    // After an odd number of rounds the result lies in the spare buffer.
    if (s.from != given)
        std::memcpy(given, s.from, static_cast<size_t>(count) * item_size);
    return core_ok;
}

// ---- The Hilbert curve ----

constexpr int hilbert_bits = 21; // for an axis

struct hilbert_point {
    uint64_t place; // along the curve
    int32_t number;
};

struct hilbert_points {
    const double *box, *coordinates;
    hilbert_point *points; // from 0
};

// The place along the curve of a cell of the grid with 2^21 cells along each axis (Skilling 2004, "Programming the
// Hilbert curve").
static uint64_t hilbert_place(std::array<uint32_t, 3> x)
{
    constexpr uint32_t top = 1u << (hilbert_bits - 1);
    for (uint32_t q = top; q > 1; q >>= 1)
        for (uint32_t &axis : x) {
            // A set bit inverts the lower bits of x[0]; a clear one exchanges them with those of
            // this axis, through their difference.
            const uint32_t turned = (x[0] ^ axis) & (q - 1);
            if (axis & q) {
                x[0] ^= q - 1;
            } else {
                x[0] ^= turned;
                axis ^= turned;
            }
        }
    x[1] ^= x[0];
    x[2] ^= x[1];
    uint32_t flips = 0;
    for (uint32_t q = top; q > 1; q >>= 1)
        flips ^= x[2] & q ? q - 1 : 0;
    uint64_t place = 0;
    // Takes one bit of each axis in turn, highest first, which makes 63 bits.
    for (int bit = hilbert_bits - 1; bit >= 0; bit--)
        for (const uint32_t axis : x)
            place = place << 1 | ((axis ^ flips) >> bit & 1);
    return place;
}

static void place_points(int32_t first, int32_t last, int32_t, void *argument)
{
    constexpr double cells = 1 << hilbert_bits;
    const hilbert_points &all = *static_cast<hilbert_points *>(argument);
    for (int32_t i = first; i <= last; i++) {
        std::array<uint32_t, 3> cell;
        for (size_t axis = 0; axis < 3; axis++) {
            const double low = all.box[axis], extent = all.box[axis + 3] - low;
            // A box without extent along an axis puts all points into cell 0 there, instead of
            // dividing by zero.
            const double x = extent > 0 ? (all.coordinates[3 * static_cast<size_t>(i) + axis] - low) / extent : 0;
            // The middle of the box gives cell 1048576; its upper border would give 2097152 and is
            // lowered to 2097151, the last cell.
            cell[axis] = x > 0 ? static_cast<uint32_t>(std::min(x * cells, cells - 1)) : 0; // no number is 0 too
        }
        all.points[i - 1] = {hilbert_place(cell), i};
    }
}

static int compare_places(const void *a, const void *b)
{
    const hilbert_point &p = *static_cast<const hilbert_point *>(a), &q = *static_cast<const hilbert_point *>(b);
    // Points in the same cell are ordered by number, so no two compare equal and the order cannot
    // depend on how the items were split into blocks. Numbers start from 1, so the difference
    // cannot overflow.
    return p.place != q.place ? (p.place < q.place ? -1 : 1) : p.number - q.number;
}

int ploop_hilbert_renumber(ploop *kit, const double box[6], int32_t count, const double *coordinates,
                           int32_t *new_number)
{
    if (!kit || !box || count < 0 || (count > 0 && (!coordinates || !new_number)))
        return core_bad;
    core_array<hilbert_point> points;
    CORE_TRY(points.resize(count));
    hilbert_points all{box, coordinates, points.data};
    run_loop(*kit, count, place_points, &all);
    CORE_TRY(ploop_sort(kit, points.data, count, sizeof(hilbert_point), compare_places));
    // Turns the order around: when point 7 is third along the curve, new_number[7] becomes 3.
    for (int32_t rank = 1; rank <= count; rank++)
        new_number[points[rank - 1].number] = rank;
    return core_ok;
}
