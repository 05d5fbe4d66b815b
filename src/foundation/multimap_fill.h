// Fills a multimap at once, which takes a fraction of the time of as many insertions.
#pragma once

#include "foundation/multimap.h"
#include "foundation/thread_pool.h"

// Makes a multimap of `chains` chains a key with the items that for_each_item(visit) names by calls of visit(key,
// item): keys from 1 to `key_count`, no item twice for one of them. It is asked twice. The items are visited as if they
// had been inserted in that order, but those of a key lie side by side in memory.
template <class function>
[[nodiscard]] int multimap_fill(multimap &map, int key_count, int chains, int threads, const function &for_each_item)
{
    buffer<int> first; // entry of every key
    TRY(first.resize(key_count + 2));
    for_each_item([&](int key, int) { first[key]++; });
    int64_t end = 1; // entry 0 stands for "none"
    int keys = 0;
    for (int &of_key : first) {
        keys += of_key > 0;
        end += of_key;
        if (end > INT32_MAX)
            return status_no_memory;
        of_key = static_cast<int>(end); // filling goes backwards from there
    }
    TRY(multimap_init(map, std::max(key_count, 1), keys, chains, 0));
    const int64_t room = std::min<int64_t>(INT32_MAX, end + end / 16); // a few insertions must not make it grow by half
    TRY(map.entries.reserve_exact(static_cast<int>(room)));
    TRY(map.entries.resize_for_overwrite(static_cast<int>(end)));
    TRY(map.heads.resize(keys * chains));
    for_each_item([&](int key, int item) { map.entries[--first[key]] = {item, 0}; });
    for (int key = 1; key <= key_count; key++)
        if (first[key] < first[key + 1])
            TRY(hash_stored(hash_insert(map.keys, key)));

    constexpr int at_once = 1 << 12;
    run_in_parallel(threads, (keys + at_once - 1) / at_once, [&](int part) {
        for (int id = part * at_once + 1; id <= std::min(keys, (part + 1) * at_once); id++) {
            const int key = map.keys.key(id);
            for (int e = first[key]; e < first[key + 1]; e++) { // the last item comes first
                int &head = map.heads[map.chain(id, map.entries[e].item)];
                map.entries[e].next = head;
                head = e;
            }
        }
    });
    return status_ok;
}
