// Lists of integers.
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
