// The caller's wish to end a run.
#pragma once

#include "foundation/status.h"
#include "orvel_core.h"

// An error when the function, which may be null, answers that the caller wants the run to end.
[[nodiscard]] inline int check_interrupt(orvel_interrupt_fn ask, void *user_data)
{
    int32_t stop = 0;
    return ask && ask(&stop, user_data) == status_ok && stop ? status_error : status_ok;
}
