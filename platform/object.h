// What the objects of the core library share: how a CAD or a mesh remembers its context, shared life of CAD entities,
// and the growable array that both halves of the library use. Internal to platform/.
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

    orvel_context *living_context() const { return context ? context->context.load() : nullptr; }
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
