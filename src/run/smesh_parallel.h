// Work on many records of a result mesh that threads can share.
#pragma once

#include "foundation/thread_pool.h"
#include "run/smesh.h"

// Calls visit(i) for every i from 0 below `count`, in any order and on the threads of the mesh. A visit may change
// record i alone, looks at nothing that others change, and asks the CAD only where that is said.
template <class function>
void smesh_in_parallel(const smesh &mesh, int count, const function &visit, bool asks_cad = false)
{
    constexpr int at_once = 500, a_thread = 3000; // fewer are not worth a thread
    const auto visit_part = [&](int part) {
        const int begin = part * at_once, end = std::min(count, begin + at_once);
        for (int i = begin; i < end; i++)
            visit(i);
    };
    run_in_parallel(std::min(asks_cad ? mesh.cad_threads : mesh.threads, count / a_thread),
                    (count + at_once - 1) / at_once, visit_part, asks_cad ? mesh.on_thread : thread_callbacks{});
}
