// What operations answer: 0 for success, 1 for done with warnings, negative for a failure.
#pragma once

constexpr int status_ok = 0;
constexpr int status_warning = 1;
constexpr int status_error = -1;     // a bad argument, a missing object, a wrong state
constexpr int status_no_memory = -5; // exhausted memory

// Runs an operation and returns its status to the caller when it is not 0.
#define TRY(call)                                                                                                      \
    do {                                                                                                               \
        if (const int try_status_ = (call); try_status_ != 0)                                                          \
            return try_status_;                                                                                        \
    } while (0)
