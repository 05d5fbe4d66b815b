// One step for many faces or curves of a run.
#pragma once

#include "foundation/parallel_steps.h"
#include "sizing/process.h"

// Calls step(i) for every i below `count`, on several threads if these are allowed. The status is that of the first one
// that fails, as those before it are always visited.
template <class function>
int size_in_parallel(const veldra_process &run, bool on_threads, int count, const function &step)
{
    constexpr int a_thread = 20; // fewer are not worth one
    return try_in_parallel(
        on_threads ? std::min(run.max_number_of_threads, count / a_thread) : 1, count,
        [&] { return veldra_check_interrupt(run); }, step, run.on_thread);
}

// The same for the sizes of curves: where the CAD allows it, and no sizes are asked of the caller.
template <class function> int size_curves_in_parallel(const veldra_process &run, int count, const function &step)
{
    const veldra_params &params = run.params;
    return size_in_parallel(run, params.thread_safe && params.physical_mode != size_mode_local, count, step);
}
