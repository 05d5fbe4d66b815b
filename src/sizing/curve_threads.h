// The sizes of many curves at once.
#pragma once

#include "foundation/parallel_steps.h"
#include "sizing/process.h"

// Calls step(i) for `count` curves, on several threads where the CAD allows it and no sizes are asked of the caller.
// The status is that of the first one that fails, as those before it are always visited.
template <class function> int size_curves_in_parallel(const veldra_process &run, int count, const function &step)
{
    constexpr int a_thread = 20; // fewer are not worth one
    const bool on_threads = run.params.thread_safe && run.params.physical_mode != size_mode_local;
    return try_in_parallel(
        on_threads ? std::min(run.max_number_of_threads, count / a_thread) : 1, count,
        [&] { return veldra_check_interrupt(run); }, step, run.on_thread);
}
