// The hash tables by name, with the operations on each by its own name. What they do is told in hash_table.h, whose
// hash_insert, hash_find ... take any of them.
#pragma once

#include "foundation/hash_table.h"

// ---- The tables by name ----

using int_set = hash_table<int>;
using int_map = hash_table<int, int>;
using id_hash = hash_table<int>;
using id_map = hash_table<int, int>;
using pair_hash = hash_table<unordered_pair>;
using ordered_pair_hash = hash_table<int_pair>;
using pair_map = hash_table<unordered_pair, int>;
using ordered_pair_map = hash_table<int_pair, int>;
using triple_hash = hash_table<unordered_triple>;
using triple_map = hash_table<unordered_triple, int>;
using quad_hash = hash_table<quad_corners>;
using quad_map = hash_table<quad_corners, int>;
using ptr_hash = hash_table<const void *>;
using ptr_map = hash_table<const void *, int64_t>;

// What an edge carries in a table of constrained edges.
struct pair_payload {
    int flags = 0;
    int data[3] = {0, 0, 0};
};
using pair_payload_hash = hash_table<unordered_pair, pair_payload>;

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
HASH_TABLE_SIZING(ordered_pair_hash)
HASH_TABLE_SIZING(pair_map)
HASH_TABLE_SIZING(ordered_pair_map)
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

template <class value> [[nodiscard]] int pair_hash_insert(hash_table<int_pair, value> &hash, int_pair key)
{
    return hash_insert(hash, key);
}

template <class value> int pair_hash_find(const hash_table<int_pair, value> &hash, int_pair key)
{
    return hash_find(hash, key);
}

template <class value>
[[nodiscard]] int pair_hash_insert_unordered(hash_table<unordered_pair, value> &hash, unordered_pair key)
{
    return hash_insert(hash, key);
}

// The maps go by unordered pairs, except where their name says otherwise.
[[nodiscard]] inline int pair_map_set(pair_map &map, unordered_pair key, int value)
{
    return hash_set(map, key, value);
}

inline int *pair_map_find(pair_map &map, unordered_pair key)
{
    return hash_value(map, key);
}

inline const int *pair_map_find(const pair_map &map, unordered_pair key)
{
    return hash_value(map, key);
}

[[nodiscard]] inline int pair_map_set_ordered(ordered_pair_map &map, int_pair key, int value)
{
    return hash_set(map, key, value);
}

inline const int *pair_map_find_ordered(const ordered_pair_map &map, int_pair key)
{
    return hash_value(map, key);
}

// A pair that is there keeps its payload.
[[nodiscard]] inline int pair_payload_hash_insert(pair_payload_hash &hash, unordered_pair key,
                                                  const pair_payload &payload)
{
    return hash_insert(hash, key, payload);
}

inline int pair_payload_hash_find(const pair_payload_hash &hash, unordered_pair key)
{
    return hash_find(hash, key);
}

inline int pair_payload_hash_remove(pair_payload_hash &hash, unordered_pair key)
{
    return hash_remove(hash, key);
}

// ---- Triples, quadrangles, handles ----

template <class value>
[[nodiscard]] int triple_hash_insert_unordered(hash_table<unordered_triple, value> &hash, unordered_triple key)
{
    return hash_insert(hash, key);
}

template <class value>
int triple_hash_find_unordered(const hash_table<unordered_triple, value> &hash, unordered_triple key)
{
    return hash_find(hash, key);
}

template <class value> [[nodiscard]] int quad_hash_insert(hash_table<quad_corners, value> &hash, quad_corners key)
{
    return hash_insert(hash, key);
}

template <class value> int quad_hash_find(const hash_table<quad_corners, value> &hash, quad_corners key)
{
    return hash_find(hash, key);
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
