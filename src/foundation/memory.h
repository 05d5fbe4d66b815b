// Heap memory of the mesher. Everything comes from orvel_malloc and its kin, and every early return is clean by
// construction: a buffer frees its entries, an owned record frees itself with everything it owns.
#pragma once

#include "foundation/status.h"
#include "orvel_core.h"

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

// A growable array of plain values, indexed from 0. What can fail answers a status and then leaves the array as it was.
// Debug builds stop at an index beyond the count; what uses the room there on purpose goes through `data`.
template <class T> struct buffer {
    static_assert(std::is_trivially_copyable_v<T>, "a buffer moves its entries as bytes");

    T *data = nullptr;
    int count = 0;
    int capacity = 0;

    buffer() = default;
    buffer(const buffer &) = delete;
    buffer &operator=(const buffer &) = delete;
    buffer(buffer &&other) noexcept { swap(other); }
    buffer &operator=(buffer &&other) noexcept
    {
        buffer(std::move(other)).swap(*this);
        return *this;
    }
    ~buffer() { orvel_free(data); }

    T &operator[](int i) { return assert(i >= 0 && i < count), data[i]; }
    const T &operator[](int i) const { return assert(i >= 0 && i < count), data[i]; }
    T *begin() { return data; }
    T *end() { return data + count; }
    const T *begin() const { return data; }
    const T *end() const { return data + count; }
    T &back() { return data[count - 1]; }
    const T &back() const { return data[count - 1]; }
    bool empty() const { return count == 0; }

    void swap(buffer &other) noexcept
    {
        std::swap(data, other.data);
        std::swap(count, other.count);
        std::swap(capacity, other.capacity);
    }

    // Makes room for exactly `wanted` entries in all, when there is less.
    [[nodiscard]] int reserve_exact(int wanted)
    {
        if (wanted <= capacity)
            return status_ok;
        void *block = orvel_realloc(data, sizeof(T) * static_cast<size_t>(wanted));
        if (!block)
            return status_no_memory;
        data = static_cast<T *>(block);
        capacity = wanted;
        return status_ok;
    }

    // Makes room for `wanted` entries in all; repeated growth costs constant time an entry.
    [[nodiscard]] int reserve(int wanted)
    {
        if (wanted <= capacity)
            return status_ok;
        const int64_t grown = std::min<int64_t>(INT32_MAX, capacity + static_cast<int64_t>(capacity) / 2 + 8);
        return reserve_exact(std::max(wanted, static_cast<int>(grown)));
    }

    [[nodiscard]] int append(const T &value)
    {
        if (count == capacity) {
            const T kept = value; // it may lie in the array that moves
            if (count == INT32_MAX)
                return status_no_memory;
            TRY(reserve(count + 1));
            data[count++] = kept;
            return status_ok;
        }
        data[count++] = value;
        return status_ok;
    }

    // Sets the count; entries that were not there before are zero.
    [[nodiscard]] int resize(int wanted)
    {
        TRY(reserve(wanted));
        if (wanted > count)
            std::memset(static_cast<void *>(data + count), 0, sizeof(T) * static_cast<size_t>(wanted - count));
        count = wanted;
        return status_ok;
    }

    // Sets the count; the caller writes whatever was not there before.
    [[nodiscard]] int resize_for_overwrite(int wanted)
    {
        TRY(reserve(wanted));
        count = wanted;
        return status_ok;
    }

    [[nodiscard]] int copy_from(const buffer &other)
    {
        TRY(reserve_exact(other.count));
        if (other.count > 0)
            std::memcpy(static_cast<void *>(data), other.data, sizeof(T) * static_cast<size_t>(other.count));
        count = other.count;
        return status_ok;
    }

    void fill(const T &value) { std::fill(begin(), end(), value); }
    void clear() { count = 0; }
    void release() { buffer().swap(*this); } // gives the memory back
};

// One record on the heap, freed with everything it owns. Null when there is none or memory ran out.
template <class T> struct owned {
    owned() = default;
    owned(std::nullptr_t) {}
    explicit owned(T *record) : record_(record) {} // takes a record made by make() and released
    owned(const owned &) = delete;
    owned &operator=(const owned &) = delete;
    owned(owned &&other) noexcept : record_(other.release()) {}
    owned &operator=(owned &&other) noexcept
    {
        reset(other.release());
        return *this;
    }
    ~owned() { reset(); }

    template <class... arguments> [[nodiscard]] static owned make(arguments &&...values)
    {
        void *block = orvel_malloc(sizeof(T));
        return owned(block ? new (block) T{std::forward<arguments>(values)...} : nullptr);
    }

    T *get() const { return record_; }
    T &operator*() const { return *record_; }
    T *operator->() const { return record_; }
    explicit operator bool() const { return record_ != nullptr; }

    [[nodiscard]] T *release() { return std::exchange(record_, nullptr); }
    void reset(T *record = nullptr)
    {
        T *old = std::exchange(record_, record);
        if (old) {
            old->~T();
            orvel_free(old);
        }
    }

  private:
    T *record_ = nullptr;
};

// A row of records that own things, made all at once: their places never change. Freed with everything they own.
template <class T> struct records {
    T *data = nullptr;
    int count = 0;

    records() = default;
    records(const records &) = delete;
    records &operator=(const records &) = delete;
    records(records &&other) noexcept { swap(other); }
    records &operator=(records &&other) noexcept
    {
        records(std::move(other)).swap(*this);
        return *this;
    }
    ~records()
    {
        for (int i = count; i-- > 0;)
            data[i].~T();
        orvel_free(data);
    }

    T &operator[](int i) { return assert(i >= 0 && i < count), data[i]; }
    const T &operator[](int i) const { return assert(i >= 0 && i < count), data[i]; }
    T *begin() { return data; }
    T *end() { return data + count; }
    const T *begin() const { return data; }
    const T *end() const { return data + count; }
    bool empty() const { return count == 0; }

    void swap(records &other) noexcept
    {
        std::swap(data, other.data);
        std::swap(count, other.count);
    }

    // Replaces the row by `wanted` new records.
    [[nodiscard]] int make(int wanted)
    {
        records made;
        if (wanted > 0) {
            void *block = orvel_malloc(sizeof(T) * static_cast<size_t>(wanted));
            if (!block)
                return status_no_memory;
            made.data = static_cast<T *>(block);
            for (; made.count < wanted; made.count++)
                new (made.data + made.count) T{};
        }
        swap(made);
        return status_ok;
    }
};

// A row of records on the heap, each freed with everything it owns. A record keeps its place in memory for life, so
// pointers to it are good until it is taken out. A slot may be empty. Reserve before anything is changed.
template <class T> struct owned_row {
    buffer<T *> slots;

    owned_row() = default;
    owned_row(owned_row &&) noexcept = default;
    owned_row &operator=(owned_row &&other) noexcept
    {
        owned_row(std::move(other)).slots.swap(slots);
        return *this;
    }
    ~owned_row()
    {
        for (int i = slots.count; i-- > 0;)
            owned<T>(slots[i]).reset();
    }

    int count() const { return slots.count; }
    bool empty() const { return slots.empty(); }
    T *operator[](int i) const { return slots[i]; }
    T *const *begin() const { return slots.begin(); }
    T *const *end() const { return slots.end(); }

    [[nodiscard]] int reserve(int wanted) { return slots.reserve(wanted); }

    // The record stays with the caller when this fails.
    [[nodiscard]] int append(owned<T> &&record)
    {
        TRY(slots.reserve(slots.count + 1));
        slots.data[slots.count++] = record.release();
        return status_ok;
    }

    // Takes a record out; its slot stays, empty.
    [[nodiscard]] owned<T> take(int i) { return owned<T>(std::exchange(slots[i], nullptr)); }
};
