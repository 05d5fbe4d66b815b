// Lists of integers, heap sorts of weighted records, and a coin toss that falls the same way in every run.
#pragma once

#include "foundation/memory.h"

// The functions of the buffer answer a status; those below answer counts and positions.
using int_vector = buffer<int>;

// On the heap; null for a capacity below 1 or when memory ran out.
[[nodiscard]] owned<int_vector> int_vector_new(int capacity);

// Sets the capacity to n, with zeros in the new places, and returns n; the old capacity when memory ran out. The count
// stays, as far as n allows.
int int_vector_resize(int_vector &vector, int n);

// Appends a value and returns the new count, 0 when memory ran out.
[[nodiscard]] inline int int_vector_push(int_vector &vector, int value)
{
    return vector.append(value) == status_ok ? vector.count : 0;
}

// Removes the first occurrence of a value: the last entry takes its place, whose position from 1 is returned; 0 when
// the value is absent.
int int_vector_remove_value(int_vector &vector, int value);

// ---- Sorting ----

// What the sorts order by default. Any record with a member `weight` will do; records are moved whole.
struct weighted_id {
    int id = 0;
    double weight = 0;
};

// A heap sort that sinks the hole to a leaf before it lifts the value. Which of two equal records comes first follows
// from the rules: `right_child(left, right)` chooses the path down, `lifts(value, parent)` the steps up.
template <class record, class descent, class ascent>
void heap_sort(int n, record *records, descent right_child, ascent lifts)
{
    const auto r = [records](int position) -> record & { return records[position - 1]; };
    const auto sift = [&](int top, int size, const record value) {
        int hole = top, child = 2 * top;
        while (child < size) {
            if (right_child(r(child), r(child + 1)))
                child++;
            r(hole) = r(child);
            hole = child;
            child *= 2;
        }
        if (child == size) {
            r(hole) = r(size);
            hole = size;
        }
        for (int parent = hole / 2; parent >= top && lifts(value, r(parent)); parent /= 2) {
            r(hole) = r(parent);
            hole = parent;
        }
        r(hole) = value;
    };
    for (int top = n / 2; top >= 1; top--)
        sift(top, n, r(top));
    for (int size = n - 1; size >= 1; size--) {
        const record value = r(size + 1);
        r(size + 1) = r(1);
        sift(1, size, value);
    }
}

// Into ascending order of the weight.
template <class record> void heap_sort_by_weight(int n, record *records)
{
    heap_sort(
        n, records, [](const record &left, const record &right) { return right.weight > left.weight; },
        [](const record &value, const record &parent) { return value.weight > parent.weight; });
}

// Into descending order of the weight: the faces to mesh, the costly ones first.
template <class record> void surface_mesher_sort_jobs(int n, record *records)
{
    heap_sort(
        n, records, [](const record &left, const record &right) { return left.weight >= right.weight; },
        [](const record &value, const record &parent) { return parent.weight >= value.weight; });
}

// True with probability p. The state, 0 at first, belongs to the caller and moves on only when 0 < p < 1.
bool random_coin(uint32_t &state, float p);
