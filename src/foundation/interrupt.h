// The caller's wish to end a run.
#pragma once

#include "foundation/status.h"
#include "orvel_core.h"

#include <chrono>

// An error when the function, which may be null, answers that the caller wants the run to end.
[[nodiscard]] inline int check_interrupt(orvel_interrupt_fn ask, void *user_data)
{
    int32_t stop = 0;
    return ask && ask(&stop, user_data) == status_ok && stop ? status_error : status_ok;
}

// The same for loops of many short steps, which may call it at every one: it asks ten times a second at most.
[[nodiscard]] inline int check_interrupt_in_loop(orvel_interrupt_fn ask, void *user_data)
{
    using clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds pause{100};
    constexpr unsigned steps = 16; // between two looks at the clock, which takes longer than some steps do
    thread_local unsigned step = 0;
    thread_local clock::time_point last;
    if (++step % steps != 0)
        return status_ok;
    const clock::time_point now = clock::now();
    if (now - last < pause)
        return status_ok;
    last = now;
    return check_interrupt(ask, user_data);
}
