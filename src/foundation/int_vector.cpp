// What lists of integers do beyond a buffer.
#include "foundation/int_vector.h"

owned<int_vector> int_vector_new(int capacity)
{
    owned<int_vector> made = capacity > 0 ? owned<int_vector>::make() : nullptr;
    if (made && made->reserve_exact(capacity) != status_ok)
        made.reset();
    return made;
}

int int_vector_resize(int_vector &vector, int n)
{
    if (n < 0)
        return vector.capacity;
    int_vector resized;
    if (resized.reserve_exact(n) != status_ok || resized.resize(n) != status_ok)
        return vector.capacity;
    const int kept = std::min(n, vector.capacity);
    if (kept > 0)
        std::memcpy(resized.data, vector.data, sizeof(int) * static_cast<size_t>(kept));
    resized.count = std::min(n, vector.count);
    vector.swap(resized);
    return n;
}

int int_vector_remove_value(int_vector &vector, int value)
{
    for (int i = 0; i < vector.count; i++) {
        if (vector[i] == value) {
            vector[i] = vector.back();
            vector.count--;
            return i + 1;
        }
    }
    return 0;
}
