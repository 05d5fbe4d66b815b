// The functions that a caller gave to be called back, with their data. Whoever works for him has them all; each may be
// null.
#pragma once

#include "orvel_core.h"

using thread_callback = int (*)(void *data); // its result is ignored

struct thread_callbacks { // run by every worker as it begins and ends
    thread_callback start = nullptr;
    void *start_data = nullptr;
    thread_callback stop = nullptr;
    void *stop_data = nullptr;

    bool operator==(const thread_callbacks &) const = default;
};

struct listener {
    orvel_message_fn message = nullptr; // hears what there is to tell
    void *message_data = nullptr;
    orvel_interrupt_fn interrupt = nullptr; // answers whether to stop
    void *interrupt_data = nullptr;
    thread_callbacks on_thread; // for every worker that asks the CAD

    void set_listener(const listener &other) { *this = other; }
};
