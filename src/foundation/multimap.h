// Tables from a key to a set of items. The keys are numbered from 1 in the order of their first insertion; the items of
// a key lie in a few chains of its own, so that a key with many items is still searched quickly.
//
// A multimap stands by value in other records, made ready by `multimap_init`, or comes on the heap from `..._new`. The
// items of a key are visited chain by chain, and in the order of insertion within a chain:
//     for (int edge : multimap_items(vertex_edges, vertex)) ...
// The visit may remove the item at which it stands.
#pragma once

#include "foundation/hash.h"

#include <iterator>

template <class key_type, class item_type> struct multimap_table {
    struct entry {
        item_type item;
        int next; // of the same chain
    };

    hash_table<key_type> keys;
    buffer<int> heads;     // of the chains of key 1, then of key 2 ...
    buffer<entry> entries; // entry 0 stands for "none"
    hash_divisor chains;   // of a key

    int chain_count() const { return static_cast<int>(chains.n); }
    int count() const { return entries.count > 0 ? entries.count - 1 : 0; }
    const item_type &item(int id) const { return entries[id].item; }
    int row_count() const { return chains.n ? heads.count / chain_count() : 0; } // keys that have their chains
    int chain(int key_id, const item_type &i) const
    {
        return (key_id - 1) * chain_count() + chains.remainder(hash_code(i));
    }
};

using multimap = multimap_table<int, int>;
using int_pair_multimap = multimap_table<int, int_pair>;
using int_triple_multimap = multimap_table<int, int_triple>;
using pair_int_multimap = multimap_table<unordered_pair, int>;
using pair_pair_multimap = multimap_table<unordered_pair, int_pair>;
using pair_unordered_multimap = multimap_table<unordered_pair, unordered_pair>;

// ---- Sizing ----

// Makes room for keys and for items; 0 leaves either as it is.
template <class key, class item>
[[nodiscard]] int multimap_resize(multimap_table<key, item> &map, int key_capacity, int entry_capacity)
{
    if (key_capacity > 0) {
        TRY(hash_reserve(map.keys, key_capacity));
        const int64_t heads = static_cast<int64_t>(key_capacity) * map.chain_count();
        if (heads > INT32_MAX)
            return status_no_memory;
        TRY(map.heads.reserve(static_cast<int>(heads)));
    }
    if (entry_capacity > 0 && entry_capacity < INT32_MAX)
        TRY(map.entries.reserve(entry_capacity + 1));
    return status_ok;
}

// Makes an empty multimap of `chains` chains a key, with room for `key_capacity` keys of `items_per_key` items.
template <class key, class item> [[nodiscard]] int multimap_init(multimap_table<key, item> &map, int key_buckets,
                                                                 int key_capacity, int chains, int items_per_key)
{
    if (key_buckets < 1 || chains < 1)
        return status_error;
    multimap_table<key, item> made;
    made.chains = hash_divisor(chains);
    TRY(hash_resize(made.keys, key_buckets, key_capacity));
    TRY(made.entries.resize(1));
    const int64_t items = static_cast<int64_t>(key_capacity) * items_per_key;
    if (items >= INT32_MAX)
        return status_no_memory;
    TRY(multimap_resize(made, key_capacity, static_cast<int>(items)));
    map = std::move(made);
    return status_ok;
}

// Takes out all keys with their items; the memory stays.
template <class key, class item> void multimap_clear(multimap_table<key, item> &map)
{
    hash_clear(map.keys);
    map.heads.clear();
    map.entries.count = map.entries.count > 0 ? 1 : 0;
}

// On the heap; null without buckets or chains, or when memory ran out.
template <class table>
[[nodiscard]] owned<table> multimap_make(int key_buckets, int key_capacity, int chains, int items_per_key)
{
    owned<table> made = owned<table>::make();
    if (made && multimap_init(*made, key_buckets, key_capacity, chains, items_per_key) != status_ok)
        made.reset();
    return made;
}

[[nodiscard]] inline owned<multimap> multimap_new(int key_buckets, int key_capacity, int chains, int items_per_key)
{
    return multimap_make<multimap>(key_buckets, key_capacity, chains, items_per_key);
}

[[nodiscard]] inline owned<int_pair_multimap> int_pair_multimap_new(int key_buckets, int key_capacity, int chains,
                                                                    int items_per_key)
{
    return multimap_make<int_pair_multimap>(key_buckets, key_capacity, chains, items_per_key);
}

[[nodiscard]] inline owned<int_triple_multimap> int_triple_multimap_new(int key_buckets, int key_capacity)
{
    constexpr int items_per_key = 20; // and a chain for each
    return multimap_make<int_triple_multimap>(key_buckets, key_capacity, items_per_key, items_per_key);
}

[[nodiscard]] inline owned<pair_int_multimap> pair_int_multimap_new(int key_buckets, int key_capacity)
{
    return multimap_make<pair_int_multimap>(key_buckets, key_capacity, 2, 2);
}

// ---- Insertion, search, removal ----

// The entry of (key, item), new or old; 0 when memory ran out. All multimaps take it.
template <class key, class item> [[nodiscard]] int
multimap_insert(multimap_table<key, item> &map, const std::type_identity_t<key> &k, const std::type_identity_t<item> &i)
{
    if (map.chain_count() == 0)
        return 0;
    const int key_id = hash_insert(map.keys, k);
    if (!key_id)
        return 0;
    const int64_t heads = static_cast<int64_t>(map.keys.count()) * map.chain_count();
    if (heads > map.heads.count && (heads > INT32_MAX || map.heads.resize(static_cast<int>(heads)) != status_ok))
        return 0;
    int &head = map.heads[map.chain(key_id, i)];
    int last = 0;
    for (int e = head; e; e = map.entries[e].next) {
        if (map.entries[e].item == i)
            return e;
        last = e;
    }
    const int e = map.entries.count;
    if (map.entries.append({i, 0}) != status_ok)
        return 0;
    (last ? map.entries[last].next : head) = e;
    return e;
}

// The id of a key, or 0.
template <class key, class item>
int multimap_key_id(const multimap_table<key, item> &map, const std::type_identity_t<key> &k)
{
    const int id = hash_find(map.keys, k);
    return id <= map.row_count() ? id : 0;
}

// The entry of (key, item), or 0.
template <class key, class item> int multimap_find(const multimap_table<key, item> &map,
                                                   const std::type_identity_t<key> &k,
                                                   const std::type_identity_t<item> &i)
{
    const int key_id = multimap_key_id(map, k);
    int e = key_id ? map.heads[map.chain(key_id, i)] : 0;
    while (e && !(map.entries[e].item == i))
        e = map.entries[e].next;
    return e;
}

// Takes an item from a key and answers the entry that it had, or 0. No other entry changes its number.
template <class key, class item> int multimap_remove(multimap_table<key, item> &map, const std::type_identity_t<key> &k,
                                                     const std::type_identity_t<item> &i)
{
    const int e = multimap_find(map, k, i);
    if (!e)
        return 0;
    int *link = &map.heads[map.chain(multimap_key_id(map, k), i)];
    while (*link != e)
        link = &map.entries[*link].next;
    *link = map.entries[e].next;
    if (e == map.count())
        map.entries.count--;
    return e;
}

// ---- Visits ----

template <class table> struct multimap_visit {
    const table *map;
    int chain, last_chain; // current, and one past the last
    int entry;

    multimap_visit begin() const { return *this; }
    std::default_sentinel_t end() const { return {}; }
    bool operator==(std::default_sentinel_t) const { return entry == 0; }
    const auto &operator*() const { return map->entries.data[entry].item; }
    multimap_visit &operator++()
    {
        entry = map->entries.data[entry].next;
        skip_empty_chains();
        return *this;
    }
    void skip_empty_chains()
    {
        while (entry == 0 && ++chain < last_chain)
            entry = map->heads[chain];
    }
};

// The items of the key with an id.
template <class key, class item>
multimap_visit<multimap_table<key, item>> multimap_items_of_id(const multimap_table<key, item> &map, int key_id)
{
    const int k = map.chain_count();
    const bool known = key_id > 0 && key_id <= map.row_count();
    multimap_visit<multimap_table<key, item>> visit{&map, known ? (key_id - 1) * k - 1 : -1, known ? key_id * k : 0, 0};
    visit.skip_empty_chains();
    return visit;
}

// The items of a key, none when it is unknown.
template <class key, class item> multimap_visit<multimap_table<key, item>>
multimap_items(const multimap_table<key, item> &map, const std::type_identity_t<key> &k)
{
    return multimap_items_of_id(map, multimap_key_id(map, k));
}

// The number of items of the key with an id.
template <class key, class item> int multimap_count(const multimap_table<key, item> &map, int key_id)
{
    int count = 0;
    for (auto visit = multimap_items_of_id(map, key_id); visit.entry; ++visit)
        count++;
    return count;
}

// The entry of the n-th item, from 1, of the key with an id; 0 when it has fewer. `found` is good until the next
// insertion. To see all items, visit them instead.
template <class key, class item>
int multimap_get_nth(const multimap_table<key, item> &map, int key_id, int n, const item *&found)
{
    auto visit = multimap_items_of_id(map, key_id);
    while (visit.entry && n-- > 1)
        ++visit;
    if (visit.entry)
        found = &*visit;
    return visit.entry;
}

// ---- The same by the names of the tables ----

[[nodiscard]] inline int int_pair_multimap_resize(int_pair_multimap &map, int key_capacity, int entry_capacity)
{
    return multimap_resize(map, key_capacity, entry_capacity);
}

[[nodiscard]] inline int int_pair_multimap_insert(int_pair_multimap &map, int key, int_pair item)
{
    return multimap_insert(map, key, item);
}

inline int int_pair_multimap_find(const int_pair_multimap &map, int key, int_pair item)
{
    return multimap_find(map, key, item);
}

inline int int_pair_multimap_get_nth(const int_pair_multimap &map, int key_id, int n, const int_pair *&found)
{
    return multimap_get_nth(map, key_id, n, found);
}

[[nodiscard]] inline int int_triple_multimap_insert(int_triple_multimap &map, int key, int_triple item)
{
    return multimap_insert(map, key, item);
}

[[nodiscard]] inline int pair_int_multimap_resize(pair_int_multimap &map, int key_capacity, int entry_capacity)
{
    return multimap_resize(map, key_capacity, entry_capacity);
}

[[nodiscard]] inline int pair_pair_multimap_resize(pair_pair_multimap &map, int key_capacity, int entry_capacity)
{
    return multimap_resize(map, key_capacity, entry_capacity);
}

// For pairs as keys, with items of either kind; an item that is a pair keeps its order.
template <class item> [[nodiscard]] int pair_multimap_insert(multimap_table<unordered_pair, item> &map,
                                                             unordered_pair key, const std::type_identity_t<item> &i)
{
    return multimap_insert(map, key, i);
}

[[nodiscard]] inline int pair_pair_multimap_insert_unordered(pair_unordered_multimap &map, unordered_pair key,
                                                             unordered_pair item)
{
    return multimap_insert(map, key, item);
}
