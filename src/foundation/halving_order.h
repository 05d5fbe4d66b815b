// An order for things that stand in a row and are put into a triangulation: first some far apart, then those half way
// between them, and so on. One after the other, each would see the whole other side, only for the next to take the
// triangles away again.
#pragma once

#include "foundation/status.h"

// Calls visit(i) for every i from 0 to count - 1 in that order, until one answers a status other than 0.
template <class function> int for_each_by_halves(int count, function visit)
{
    int stride = 1;
    while (stride <= count / 2)
        stride *= 2;
    for (; stride > 0; stride /= 2)
        for (int i = stride - 1; i < count; i += 2 * stride)
            TRY(visit(i));
    return status_ok;
}
