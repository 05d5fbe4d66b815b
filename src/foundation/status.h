// What operations answer: 0 for success, 1 for done with warnings, negative for a failure.
#pragma once

constexpr int status_ok = 0;
constexpr int status_warning = 1;
constexpr int status_error = -1;     // a bad argument, a missing object, a wrong state
constexpr int status_no_memory = -5; // exhausted memory

// Runs an operation and returns its status to the caller when it is not 0: also when it is 1, and then the caller's
// other steps are left out. A function of the user that answers 1 looks like a warning, too: make a failure of it where
// it is called.
#define TRY(call)                                             \
    do {                                                      \
        if (const int try_status_ = (call); try_status_ != 0) \
            return try_status_;                               \
    } while (0)

// What is left of a step's status where the run goes on without what the step could not do: exhausted memory.
[[nodiscard]] constexpr int carry_on(int status)
{
    return status == status_no_memory ? status : status_ok;
}
