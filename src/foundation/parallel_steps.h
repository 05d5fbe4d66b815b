// Steps that threads share and that can fail.
#pragma once

#include "foundation/held_messages.h"
#include "foundation/thread_pool.h"

// Calls step(i) for every i below `count`, as run_in_parallel does. The status is that of the first one that fails:
// none before it is left out. What the steps have to say is heard in their order, up to that one. The calling thread
// alone asks check(), before each of its own, whether to go on.
template <class question, class function> [[nodiscard]] int
try_in_parallel(int threads, int count, const question &check, const function &step, const thread_callbacks &callbacks)
{
    const std::thread::id caller = std::this_thread::get_id();
    buffer<int> statuses;
    records<held_messages> said;     // of one thread's steps all is heard at once
    std::atomic<int> failed = count; // the first one so far
    TRY(statuses.resize(count));
    if (threads > 1)
        TRY(said.make(count));
    const auto take = [&](int i) {
        if (said.empty())
            return step(i);
        const message_hold hold(&said[i]);
        return step(i);
    };
    const auto attempt = [&](int i) {
        int first = failed;
        if (i > first)
            return;
        if (std::this_thread::get_id() == caller)
            statuses[i] = check();
        if (statuses[i] == status_ok)
            statuses[i] = take(i);
        while (statuses[i] != status_ok && i < first && !failed.compare_exchange_weak(first, i)) {
        }
    };
    run_in_parallel(threads, count, attempt, callbacks);
    for (int i = 0; i < said.count && i <= failed; i++)
        message_send_held(said[i]);
    return failed < count ? statuses[failed] : status_ok;
}
