// Work on many records of a result mesh that threads can share.
#pragma once

#include "foundation/thread_pool.h"
#include "run/smesh.h"

// Calls visit(i) for every i from 0 below `count`, in any order and on the threads of the mesh. A visit may change
// record i alone, and looks at nothing that others change.
template <class function> void smesh_in_parallel(const smesh &mesh, int count, const function &visit)
{
    constexpr int at_once = 500, a_thread = 3000; // fewer are not worth a thread
    run_in_parallel(std::min(mesh.threads, count / a_thread), (count + at_once - 1) / at_once, [&](int part) {
        const int begin = part * at_once, end = std::min(count, begin + at_once);
        for (int i = begin; i < end; i++)
            visit(i);
    });
}
