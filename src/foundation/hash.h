// Chained hash tables that number their keys 1, 2, 3 ... in the order of their first insertion; 0 stands for "none".
//
// One template serves all of them: a table has a key type and, when it is a map, a value that every key carries. It
// stands by value in other records, where `..._resize` gives it its buckets before the first insertion, or comes on the
// heap from `..._new`. The number of buckets never follows the number of keys: choose it from the keys to expect.
//
// An insertion answers the key's id, new or old, and 0 when memory ran out or the table has no buckets:
//     TRY(hash_stored(int_set_insert(set, key)));
// Keys are read back in the order of their ids: for (int id = 1; id <= set.count(); id++) ... set.key(id) ...
#pragma once

#include "foundation/memory.h"

struct int_pair {
    int a = 0, b = 0;
    bool operator==(const int_pair &) const = default;
};

struct int_triple {
    int a = 0, b = 0, c = 0;
    bool operator==(const int_triple &) const = default;
};

struct int_quad {
    int a = 0, b = 0, c = 0, d = 0;
    bool operator==(const int_quad &) const = default;
};

// The status of an insertion that answered `id`.
constexpr int hash_stored(int id)
{
    return id > 0 ? status_ok : status_no_memory;
}

// ---- Buckets ----

constexpr uint32_t hash_absolute(uint32_t sum)
{
    return sum >> 31 ? 0u - sum : sum;
}

constexpr uint32_t hash_code(int k)
{
    return hash_absolute(static_cast<uint32_t>(k));
}

constexpr uint32_t hash_code(const int_pair &k)
{
    return hash_absolute(static_cast<uint32_t>(k.a) + static_cast<uint32_t>(k.b));
}

constexpr uint32_t hash_code(const int_triple &k)
{
    return hash_absolute(static_cast<uint32_t>(k.a) + static_cast<uint32_t>(k.b) + static_cast<uint32_t>(k.c));
}

constexpr uint32_t hash_code(const int_quad &k)
{
    return hash_absolute(static_cast<uint32_t>(k.a) + static_cast<uint32_t>(k.b) + static_cast<uint32_t>(k.c) +
                         static_cast<uint32_t>(k.d));
}

inline uint32_t hash_code(const void *k)
{
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(k)) >> 3;
}

// The remainder by a fixed number, without a division.
struct hash_divisor {
    uint32_t n = 0;
    uint64_t reciprocal = 0; // 2^32 / n, rounded down

    hash_divisor() = default;
    explicit hash_divisor(int count)
        : n(static_cast<uint32_t>(count)), reciprocal(count > 0 ? (uint64_t(1) << 32) / n : 0)
    {
    }

    // The quotient comes out exact or one too small.
    int remainder(uint32_t code) const
    {
        const uint32_t rest = code - static_cast<uint32_t>((code * reciprocal) >> 32) * n;
        return static_cast<int>(rest >= n ? rest - n : rest);
    }
};

// ---- When two keys are the same ----

struct same_key { // as they stand
    template <class key> constexpr bool operator()(const key &p, const key &q) const { return p == q; }
};

struct same_members { // in any order
    constexpr bool operator()(const int_pair &p, const int_pair &q) const
    {
        return (p.a == q.a && p.b == q.b) || (p.a == q.b && p.b == q.a);
    }
    constexpr bool operator()(const int_triple &p, const int_triple &q) const
    {
        return (p.a == q.a && (*this)(int_pair{p.b, p.c}, int_pair{q.b, q.c})) ||
               (p.a == q.b && (*this)(int_pair{p.b, p.c}, int_pair{q.a, q.c})) ||
               (p.a == q.c && (*this)(int_pair{p.b, p.c}, int_pair{q.a, q.b}));
    }
};

struct same_cycle { // the corners of one quadrangle, from any of them and in either sense
    constexpr bool operator()(const int_quad &p, const int_quad &q) const
    {
        const int_pair ac{p.a, p.c}, bd{p.b, p.d}, q_ac{q.a, q.c}, q_bd{q.b, q.d};
        constexpr same_members same;
        return (same(ac, q_ac) && same(bd, q_bd)) || (same(ac, q_bd) && same(bd, q_ac));
    }
};

// ---- The table ----

struct hash_no_value {
};

template <class key_type, class value_type = hash_no_value> struct hash_table {
    struct entry {
        key_type key;
        int next; // of the same bucket, in the order of insertion
        [[no_unique_address]] value_type value;
    };

    buffer<entry> entries; // entry 0 stands for "none"
    buffer<int> heads;     // of every bucket
    hash_divisor buckets;

    int count() const { return entries.count > 0 ? entries.count - 1 : 0; }
    const key_type &key(int id) const { return entries[id].key; }
    value_type &value(int id) { return entries[id].value; }
    const value_type &value(int id) const { return entries[id].value; }
    int bucket(const key_type &k) const { return buckets.remainder(hash_code(k)); }
};

// Makes room for `capacity` keys in all.
template <class key, class value> [[nodiscard]] int hash_reserve(hash_table<key, value> &table, int capacity)
{
    if (capacity <= table.count())
        return status_ok;
    if (capacity == INT32_MAX)
        return status_no_memory;
    return table.entries.reserve(capacity + 1);
}

// Gives the table `buckets` buckets, or keeps those it has when that is 0, and room for `capacity` keys. Keys that it
// holds keep their ids.
template <class key, class value>
[[nodiscard]] int hash_resize(hash_table<key, value> &table, int buckets, int capacity)
{
    if (buckets < 0)
        return status_error;
    if (table.entries.empty())
        TRY(table.entries.resize(1));
    TRY(hash_reserve(table, capacity));
    if (buckets == 0)
        return status_ok;
    buffer<int> heads, last;
    TRY(heads.reserve_exact(buckets));
    TRY(heads.resize(buckets));
    if (table.count() > 0)
        TRY(last.resize(buckets));
    table.heads.swap(heads);
    table.buckets = hash_divisor(buckets);
    for (int id = 1; id <= table.count(); id++) {
        const int b = table.bucket(table.key(id));
        (last[b] ? table.entries[last[b]].next : table.heads[b]) = id;
        last[b] = id;
        table.entries[id].next = 0;
    }
    return status_ok;
}

// Takes all keys out; buckets and memory stay.
template <class key, class value> void hash_clear(hash_table<key, value> &table)
{
    table.heads.fill(0);
    table.entries.count = table.entries.count > 0 ? 1 : 0;
}

// A table on the heap; null without buckets or when memory ran out.
template <class table> [[nodiscard]] owned<table> hash_new(int buckets, int capacity)
{
    owned<table> made = buckets > 0 ? owned<table>::make() : nullptr;
    if (made && hash_resize(*made, buckets, capacity) != status_ok)
        made.reset();
    return made;
}

// The id of a key, or 0.
template <class same = same_key, class key, class value>
int hash_find(const hash_table<key, value> &table, const std::type_identity_t<key> &k)
{
    if (table.heads.empty())
        return 0;
    int id = table.heads[table.bucket(k)];
    while (id && !same()(table.entries[id].key, k))
        id = table.entries[id].next;
    return id;
}

// The id of a key, which is inserted with the value when absent; a key that is there keeps its value.
template <class same = same_key, class key, class value>
[[nodiscard]] int hash_insert(hash_table<key, value> &table, const std::type_identity_t<key> &k,
                              const std::type_identity_t<value> &v = {})
{
    if (table.heads.empty())
        return 0;
    int &head = table.heads[table.bucket(k)];
    int last = 0;
    for (int id = head; id; id = table.entries[id].next) {
        if (same()(table.entries[id].key, k))
            return id;
        last = id;
    }
    const int id = table.entries.count;
    if (table.entries.append({k, 0, v}) != status_ok)
        return 0;
    (last ? table.entries[last].next : head) = id;
    return id;
}

// The id of a key, inserted when absent, after giving it the value.
template <class same = same_key, class key, class value> [[nodiscard]] int
hash_set(hash_table<key, value> &table, const std::type_identity_t<key> &k, const std::type_identity_t<value> &v)
{
    const int id = hash_insert<same>(table, k, v);
    if (id)
        table.value(id) = v;
    return id;
}

// The place of a key's value, or null; good until the next insertion.
template <class same = same_key, class key, class value>
value *hash_value(hash_table<key, value> &table, const std::type_identity_t<key> &k)
{
    const int id = hash_find<same>(table, k);
    return id ? &table.value(id) : nullptr;
}

template <class same = same_key, class key, class value>
const value *hash_value(const hash_table<key, value> &table, const std::type_identity_t<key> &k)
{
    const int id = hash_find<same>(table, k);
    return id ? &table.value(id) : nullptr;
}

// Removes a key: 1, or 0 when it is absent. The last entry takes the id that becomes free; all others keep theirs.
template <class same = same_key, class key, class value>
int hash_remove(hash_table<key, value> &table, const std::type_identity_t<key> &k)
{
    const int id = hash_find<same>(table, k);
    if (!id)
        return 0;
    // The link that leads to an entry.
    const auto link_to = [&table](int entry) -> int & {
        int *link = &table.heads[table.bucket(table.key(entry))];
        while (*link != entry)
            link = &table.entries[*link].next;
        return *link;
    };
    link_to(id) = table.entries[id].next;
    const int last = table.count();
    if (id != last) {
        link_to(last) = id;
        table.entries[id] = table.entries[last];
    }
    table.entries.count--;
    return 1;
}

// ---- The tables by name ----

using int_set = hash_table<int>;
using int_map = hash_table<int, int>;
using id_hash = hash_table<int>;
using id_map = hash_table<int, int>;
using pair_hash = hash_table<int_pair>;
using pair_map = hash_table<int_pair, int>;
using triple_hash = hash_table<int_triple>;
using triple_map = hash_table<int_triple, int>;
using quad_hash = hash_table<int_quad>;
using quad_map = hash_table<int_quad, int>;
using ptr_hash = hash_table<const void *>;
using ptr_map = hash_table<const void *, int64_t>;

// What an edge carries in a table of constrained edges.
struct pair_payload {
    int flags = 0;
    int data[3] = {0, 0, 0};
};
using pair_payload_hash = hash_table<int_pair, pair_payload>;

// name_new(buckets, capacity): on the heap. name_resize(table, buckets, capacity): gives a table that stands by value
// its buckets (0 keeps them) and room; 0 or -5. name_reserve(table, capacity): room only; 0 or -5.
#define HASH_TABLE_SIZING(name)                                                    \
    [[nodiscard]] inline owned<name> name##_new(int buckets, int capacity)         \
    {                                                                              \
        return hash_new<name>(buckets, capacity);                                  \
    }                                                                              \
    [[nodiscard]] inline int name##_resize(name &table, int buckets, int capacity) \
    {                                                                              \
        return hash_resize(table, buckets, capacity);                              \
    }                                                                              \
    [[nodiscard]] inline int name##_reserve(name &table, int capacity)             \
    {                                                                              \
        return hash_reserve(table, capacity);                                      \
    }

HASH_TABLE_SIZING(int_set)
HASH_TABLE_SIZING(int_map)
HASH_TABLE_SIZING(id_hash)
HASH_TABLE_SIZING(id_map)
HASH_TABLE_SIZING(pair_hash)
HASH_TABLE_SIZING(pair_map)
HASH_TABLE_SIZING(triple_hash)
HASH_TABLE_SIZING(triple_map)
HASH_TABLE_SIZING(quad_hash)
HASH_TABLE_SIZING(quad_map)
HASH_TABLE_SIZING(ptr_hash)
HASH_TABLE_SIZING(ptr_map)
HASH_TABLE_SIZING(pair_payload_hash)
#undef HASH_TABLE_SIZING

// ---- Integer keys ----

inline int int_set_find(const int_set &set, int key)
{
    return hash_find(set, key);
}

[[nodiscard]] inline int int_set_insert(int_set &set, int key)
{
    return hash_insert(set, key);
}

inline int int_set_remove(int_set &set, int key)
{
    return hash_remove(set, key);
}

inline void int_set_clear(int_set &set)
{
    hash_clear(set);
}

inline int id_hash_find(const id_hash &hash, int key)
{
    return hash_find(hash, key);
}

[[nodiscard]] inline int id_hash_insert(id_hash &hash, int key)
{
    return hash_insert(hash, key);
}

// The id of a key with its value, or 0, which leaves `value` as it is.
inline int int_map_get(const int_map &map, int key, int &value)
{
    const int id = hash_find(map, key);
    if (id)
        value = map.value(id);
    return id;
}

// The id of the key, which has the value from now on; 0 when memory ran out.
[[nodiscard]] inline int int_map_set(int_map &map, int key, int value)
{
    return hash_set(map, key, value);
}

// Counts a key: 1 when it is new, afterwards the count that it had before this call; 0 when memory ran out.
[[nodiscard]] inline int int_map_increment(int_map &map, int key)
{
    const int known = map.count();
    const int id = hash_insert(map, key, 1);
    return id == 0 ? 0 : id > known ? 1 : map.value(id)++;
}

[[nodiscard]] inline int id_map_set(id_map &map, int key, int value)
{
    return hash_set(map, key, value);
}

inline int *id_map_find(id_map &map, int key)
{
    return hash_value(map, key);
}

inline const int *id_map_find(const id_map &map, int key)
{
    return hash_value(map, key);
}

// ---- Pairs ----
// In a pair_hash or a map with such keys; (a, b) and (b, a) are two keys, and one for the unordered forms. A table is
// used in one way or in the other.

template <class value> [[nodiscard]] int pair_hash_insert(hash_table<int_pair, value> &hash, int_pair key)
{
    return hash_insert(hash, key);
}

template <class value> [[nodiscard]] int pair_hash_insert_unordered(hash_table<int_pair, value> &hash, int_pair key)
{
    return hash_insert<same_members>(hash, key);
}

template <class value> int pair_hash_find(const hash_table<int_pair, value> &hash, int_pair key)
{
    return hash_find(hash, key);
}

// The maps go by unordered pairs, except where their name says otherwise.
[[nodiscard]] inline int pair_map_set(pair_map &map, int_pair key, int value)
{
    return hash_set<same_members>(map, key, value);
}

inline int *pair_map_find(pair_map &map, int_pair key)
{
    return hash_value<same_members>(map, key);
}

inline const int *pair_map_find(const pair_map &map, int_pair key)
{
    return hash_value<same_members>(map, key);
}

[[nodiscard]] inline int pair_map_set_ordered(pair_map &map, int_pair key, int value)
{
    return hash_set(map, key, value);
}

inline const int *pair_map_find_ordered(const pair_map &map, int_pair key)
{
    return hash_value(map, key);
}

// Unordered pairs with their payload. A pair that is there keeps its payload.
[[nodiscard]] inline int pair_payload_hash_insert(pair_payload_hash &hash, int_pair key, const pair_payload &payload)
{
    return hash_insert<same_members>(hash, key, payload);
}

inline int pair_payload_hash_find(const pair_payload_hash &hash, int_pair key)
{
    return hash_find<same_members>(hash, key);
}

inline int pair_payload_hash_remove(pair_payload_hash &hash, int_pair key)
{
    return hash_remove<same_members>(hash, key);
}

// ---- Triples, quadrangles, handles ----

template <class value> [[nodiscard]] int triple_hash_insert(hash_table<int_triple, value> &hash, int_triple key)
{
    return hash_insert(hash, key);
}

template <class value>
[[nodiscard]] int triple_hash_insert_unordered(hash_table<int_triple, value> &hash, int_triple key)
{
    return hash_insert<same_members>(hash, key);
}

template <class value> int triple_hash_find_unordered(const hash_table<int_triple, value> &hash, int_triple key)
{
    return hash_find<same_members>(hash, key);
}

// A quadrangle is the same from each of its corners and in either sense.
template <class value> [[nodiscard]] int quad_hash_insert(hash_table<int_quad, value> &hash, int_quad key)
{
    return hash_insert<same_cycle>(hash, key);
}

template <class value> int quad_hash_find(const hash_table<int_quad, value> &hash, int_quad key)
{
    return hash_find<same_cycle>(hash, key);
}

template <class value> [[nodiscard]] int ptr_hash_insert(hash_table<const void *, value> &hash, const void *key)
{
    return hash_insert(hash, key);
}

[[nodiscard]] inline int ptr_map_set(ptr_map &map, const void *key, int64_t value)
{
    return hash_set(map, key, value);
}

inline int64_t *ptr_map_find(ptr_map &map, const void *key)
{
    return hash_value(map, key);
}

inline const int64_t *ptr_map_find(const ptr_map &map, const void *key)
{
    return hash_value(map, key);
}
