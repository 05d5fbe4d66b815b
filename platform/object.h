// What both halves of the core library use, the CADs and all other objects: status and outputs of the exported
// functions, a growable array and a hash table, and how an object remembers its context. Internal to platform/.
#pragma once

#include "orvel_core.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <new>
#include <type_traits>
#include <utility>

constexpr int core_ok = 0;
constexpr int core_bad = -1;       // bad argument, missing object or wrong state
constexpr int core_no_memory = -5; // exhausted memory

// Returns a non-zero status to the caller.
#define CORE_TRY(call)                       \
    do {                                     \
        if (const int core_status_ = (call)) \
            return core_status_;             \
    } while (0)

// One record on the heap; null when memory is out.
template <class T, class... arguments> [[nodiscard]] T *core_make(arguments &&...values)
{
    void *block = orvel_malloc(sizeof(T));
    return block ? new (block) T{std::forward<arguments>(values)...} : nullptr;
}

template <class T> void core_free(T *record)
{
    if (record) {
        record->~T();
        orvel_free(record);
    }
}

// A growable array of plain values, indexed from 0. What can fail answers a status and then leaves the array as it was.
template <class T> struct core_array {
    static_assert(std::is_trivially_copyable_v<T>, "an array moves its entries as bytes");

    T *data = nullptr;
    int32_t count = 0;
    int32_t capacity = 0;

    core_array() = default;
    core_array(const core_array &) = delete;
    core_array &operator=(const core_array &) = delete;
    core_array(core_array &&other) noexcept { swap(other); }
    core_array &operator=(core_array &&other) noexcept
    {
        core_array(std::move(other)).swap(*this);
        return *this;
    }
    ~core_array() { orvel_free(data); }

    T &operator[](int64_t i) { return data[i]; }
    const T &operator[](int64_t i) const { return data[i]; }
    T *begin() { return data; }
    T *end() { return data + count; }
    const T *begin() const { return data; }
    const T *end() const { return data + count; }

    void swap(core_array &other) noexcept
    {
        std::swap(data, other.data);
        std::swap(count, other.count);
        std::swap(capacity, other.capacity);
    }

    // Makes room for `wanted` entries in all; repeated growth costs constant time an entry.
    [[nodiscard]] int reserve(int64_t wanted)
    {
        if (wanted <= capacity)
            return core_ok;
        if (wanted > INT32_MAX)
            return core_no_memory;
        const int64_t grown = std::min<int64_t>(INT32_MAX, capacity + static_cast<int64_t>(capacity) / 2);
        const int64_t room = std::max(wanted, grown);
        void *block = orvel_realloc(data, sizeof(T) * static_cast<size_t>(room));
        if (!block)
            return core_no_memory;
        data = static_cast<T *>(block);
        capacity = static_cast<int32_t>(room);
        return core_ok;
    }

    [[nodiscard]] int append(const T &value)
    {
        const T kept = value; // it may lie in the array that moves
        if (count == capacity)
            CORE_TRY(reserve(std::max<int64_t>(4, static_cast<int64_t>(count) + 1)));
        data[count++] = kept;
        return core_ok;
    }

    // Appends `n` values that lie outside the array.
    [[nodiscard]] int append(const T *values, int64_t n)
    {
        CORE_TRY(reserve(count + n));
        if (n > 0)
            std::memcpy(static_cast<void *>(data + count), values, sizeof(T) * static_cast<size_t>(n));
        count += static_cast<int32_t>(n);
        return core_ok;
    }

    // Sets the count; entries that were not there before are zero.
    [[nodiscard]] int resize(int64_t wanted)
    {
        CORE_TRY(reserve(wanted));
        if (wanted > count)
            std::memset(static_cast<void *>(data + count), 0, sizeof(T) * static_cast<size_t>(wanted - count));
        count = static_cast<int32_t>(wanted);
        return core_ok;
    }

    // Gives back the room beyond the entries.
    void fit()
    {
        if (count == 0) {
            core_array().swap(*this);
        } else if (count < capacity) {
            if (void *block = orvel_realloc(data, sizeof(T) * static_cast<size_t>(count))) {
                data = static_cast<T *>(block);
                capacity = count;
            }
        }
    }

    void remove(int32_t i)
    {
        std::memmove(static_cast<void *>(data + i), data + i + 1, sizeof(T) * static_cast<size_t>(count - i - 1));
        count--;
    }
};

// ---- Hash table ----

// The key of an id, which may be 0 or negative.
constexpr uint64_t core_key(int32_t id)
{
    return uint64_t{static_cast<uint32_t>(id)} + 1;
}

// From a non-zero number or pointer to a plain value; T{} stands for "absent".
template <class T> struct core_table {
    struct entry {
        uint64_t key; // 0 in a free entry
        T value;
    };
    core_array<entry> entries; // a power of two of them, at most half in use
    int32_t used = 0;

    static uint64_t key_of(const void *pointer) { return reinterpret_cast<uintptr_t>(pointer); }

    T find(uint64_t key) const { return used > 0 ? entries[place(key)].value : T{}; }
    T find(const void *pointer) const { return find(key_of(pointer)); }

    // Makes room for `more` new keys.
    [[nodiscard]] int reserve(int32_t more)
    {
        const int64_t wanted = 2 * (static_cast<int64_t>(used) + more);
        if (wanted <= entries.count)
            return core_ok;
        int64_t room = 8;
        while (room < wanted)
            room *= 2;
        core_table grown;
        CORE_TRY(grown.entries.resize(room));
        for (const entry &e : entries)
            if (e.key != 0)
                grown.insert(e.key, e.value);
        entries.swap(grown.entries);
        return core_ok;
    }

    // An absent key for which there is room.
    void insert(uint64_t key, T value)
    {
        entries[place(key)] = {key, value};
        used++;
    }
    void insert(const void *pointer, T value) { insert(key_of(pointer), value); }

    void remove(const void *pointer)
    {
        const int64_t mask = entries.count - 1;
        int64_t hole = used > 0 ? place(key_of(pointer)) : -1;
        if (hole < 0 || entries[hole].key == 0)
            return;
        for (int64_t i = (hole + 1) & mask; entries[i].key != 0; i = (i + 1) & mask) {
            // An entry moves into the hole unless its home lies between the two.
            if (((i - home(entries[i].key)) & mask) >= ((i - hole) & mask)) {
                entries[hole] = entries[i];
                hole = i;
            }
        }
        entries[hole] = {};
        used--;
    }

  private:
    int64_t home(uint64_t key) const
    {
        return static_cast<int64_t>(key * 0x9e3779b97f4a7c15u >> 32) & (entries.count - 1);
    }
    int64_t place(uint64_t key) const
    {
        int64_t i = home(key);
        while (entries[i].key != 0 && entries[i].key != key)
            i = (i + 1) & (entries.count - 1);
        return i;
    }
};

// ---- Outputs ----

// Writes an output that may be null.
template <class T, class V> void core_put(T *out, const V &value)
{
    if (out)
        *out = static_cast<T>(value);
}

// Writes the only output of a getter.
template <class T, class V> int core_get(T *out, const V &value)
{
    if (!out)
        return core_bad;
    *out = static_cast<T>(value);
    return core_ok;
}

// ---- The context of an object ----

// Outlives its context for as long as somebody remembers it. core_context.cpp makes one with every context.
struct context_handle {
    std::mutex lock; // of the objects of the context; here, since objects may outlive it
    std::atomic<int32_t> uses{1};
    std::atomic<orvel_context *> context{nullptr}; // null once the context is gone
};

// The handle of a context with one more use, for the caller to release; null for a null context. (core_context.cpp)
context_handle *context_handle_of(orvel_context *context);

inline context_handle *context_handle_keep(context_handle *handle)
{
    if (handle)
        handle->uses.fetch_add(1, std::memory_order_relaxed);
    return handle;
}

inline void context_handle_release(context_handle *handle)
{
    if (handle && handle->uses.fetch_sub(1, std::memory_order_acq_rel) == 1)
        core_free(handle);
}

// ---- The head of the records behind orvel_cad and orvel_mesh ----

enum object_kind : int32_t {
    object_cad = 0x4f434144,
    object_mesh = 0x4f4d5348,
};

// The first member of both records: what takes "a CAD or a mesh" reads it to tell them apart.
struct object_head {
    object_kind kind;
    context_handle *context; // null when made without a context; released with the object
};

// ---- What the discrete CAD needs of CAD entities (cad_life.cpp) ----

// The entity that a clone, copy or affine copy was made from; null for any other.
orvel_cad_edge *cad_edge_source(const orvel_cad_edge *edge);
orvel_cad_wire *cad_wire_source(const orvel_cad_wire *wire);

// A share in the ownership of an entity: it stays valid, with its face and CAD, until every share is released.
void cad_edge_keep(orvel_cad_edge *edge);
void cad_edge_release(orvel_cad_edge *edge);
void cad_wire_keep(orvel_cad_wire *wire);
void cad_wire_release(orvel_cad_wire *wire);
