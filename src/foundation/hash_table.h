// Chained hash tables that number their keys 1, 2, 3 ... in the order of their first insertion; 0 stands for "none".
//
// One template serves all of them: a table has a key type and, when it is a map, a value that every key carries. It
// stands by value in other records, or comes on the heap from `..._new`. A few keys need no buckets, which are added
// when there are more keys than buckets; `..._resize` saves the time for that where the number of keys is known before.
//
// An insertion answers the key's id, new or old, and 0 when memory ran out, which it can't where room was made before:
//     TRY(hash_stored(hash_insert(set, key)));
// Keys are read back in the order of their ids: for (int id = 1; id <= set.count(); id++) ... set.key(id) ...
#pragma once

#include "foundation/memory.h"

// ---- Keys ----
// Which keys are one is part of their type: the same members in the same order, in any order, or around.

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

struct unordered_pair : int_pair {
    constexpr unordered_pair() = default;
    constexpr unordered_pair(int p, int q) : int_pair{p, q} {}
    constexpr unordered_pair(const int_pair &p) : int_pair(p) {}
    constexpr bool operator==(const unordered_pair &o) const
    {
        return (a == o.a && b == o.b) || (a == o.b && b == o.a);
    }
};

struct unordered_triple : int_triple {
    constexpr unordered_triple() = default;
    constexpr unordered_triple(int p, int q, int r) : int_triple{p, q, r} {}
    constexpr bool operator==(const unordered_triple &o) const
    {
        const unordered_pair rest{b, c};
        return (a == o.a && rest == unordered_pair{o.b, o.c}) || (a == o.b && rest == unordered_pair{o.a, o.c}) ||
               (a == o.c && rest == unordered_pair{o.a, o.b});
    }
};

// The corners of a quadrangle, from any of them and in either sense.
struct quad_corners : int_quad {
    constexpr quad_corners() = default;
    constexpr quad_corners(int p, int q, int r, int s) : int_quad{p, q, r, s} {}
    constexpr bool operator==(const quad_corners &o) const
    {
        const unordered_pair ac{a, c}, bd{b, d}, o_ac{o.a, o.c}, o_bd{o.b, o.d};
        return (ac == o_ac && bd == o_bd) || (ac == o_bd && bd == o_ac);
    }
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
    buffer<int> heads;
    TRY(heads.reserve_exact(buckets));
    TRY(heads.resize(buckets));
    table.heads.swap(heads);
    table.buckets = hash_divisor(buckets);
    for (int id = table.count(); id > 0; id--) { // from behind, so that the oldest key comes first
        int &head = table.heads[table.bucket(table.key(id))];
        table.entries[id].next = head;
        head = id;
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
template <class key, class value> int hash_find(const hash_table<key, value> &table, const std::type_identity_t<key> &k)
{
    if (table.heads.empty()) {
        int id = table.count();
        while (id && !(table.entries[id].key == k))
            id--;
        return id;
    }
    int id = table.heads[table.bucket(k)];
    while (id && !(table.entries[id].key == k))
        id = table.entries[id].next;
    return id;
}

// Does hash_insert for a table without buckets, which gets them when there are more than a few keys.
template <class key, class value>
[[nodiscard]] int hash_insert_among_few(hash_table<key, value> &table, const key &k, const value &v)
{
    constexpr int few = 7;
    if (const int known = hash_find(table, k))
        return known;
    if ((table.entries.empty() && table.entries.resize(1) != status_ok) || table.entries.append({k, 0, v}) != status_ok)
        return 0;
    const int id = table.count();
    if (id > few)
        (void)hash_resize(table, 2 * id + 1, 0); // without memory for that the search stays one after the other
    return id;
}

// The id of a key, which is inserted with the value when absent; a key that is there keeps its value.
template <class key, class value> [[nodiscard]] int hash_insert(hash_table<key, value> &table,
                                                                const std::type_identity_t<key> &k,
                                                                const std::type_identity_t<value> &v = {})
{
    if (table.heads.empty())
        return hash_insert_among_few(table, k, v);
    int &head = table.heads[table.bucket(k)];
    int last = 0;
    for (int id = head; id; id = table.entries[id].next) {
        if (table.entries[id].key == k)
            return id;
        last = id;
    }
    const int id = table.entries.count;
    if (table.entries.append({k, 0, v}) != status_ok)
        return 0;
    (last ? table.entries[last].next : head) = id;
    if (id > table.heads.count)
        (void)hash_resize(table, 2 * id + 1, 0); // without memory for that the keys crowd in the buckets there are
    return id;
}

// The id of a key, inserted when absent, after giving it the value.
template <class key, class value> [[nodiscard]] int
hash_set(hash_table<key, value> &table, const std::type_identity_t<key> &k, const std::type_identity_t<value> &v)
{
    const int id = hash_insert(table, k, v);
    if (id)
        table.value(id) = v;
    return id;
}

// The place of a key's value, or null; good until the next insertion.
template <class key, class value> value *hash_value(hash_table<key, value> &table, const std::type_identity_t<key> &k)
{
    const int id = hash_find(table, k);
    return id ? &table.value(id) : nullptr;
}

template <class key, class value>
const value *hash_value(const hash_table<key, value> &table, const std::type_identity_t<key> &k)
{
    const int id = hash_find(table, k);
    return id ? &table.value(id) : nullptr;
}

// Removes a key: 1, or 0 when it is absent. The last entry takes the id that becomes free; all others keep theirs.
template <class key, class value> int hash_remove(hash_table<key, value> &table, const std::type_identity_t<key> &k)
{
    const int id = hash_find(table, k);
    if (!id)
        return 0;
    // The link that leads to an entry.
    const auto link_to = [&table](int entry) -> int & {
        int *link = &table.heads[table.bucket(table.key(entry))];
        while (*link != entry)
            link = &table.entries[*link].next;
        return *link;
    };
    const int last = table.count();
    const bool linked = !table.heads.empty();
    if (linked)
        link_to(id) = table.entries[id].next;
    if (id != last) {
        if (linked)
            link_to(last) = id;
        table.entries[id] = table.entries[last];
    }
    table.entries.count--;
    return 1;
}
