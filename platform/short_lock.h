// A lock that is held for a few steps only. Who finds it taken looks again for a while: to sleep and be woken takes far
// longer than such a wait.
#pragma once

#include <mutex>
#include <pthread.h>
#include <thread>

struct short_lock : std::mutex {
    void lock()
    {
        constexpr int most_looks = 50;
        for (int i = 0; i < most_looks; i++) {
            if (try_lock())
                return;
            std::this_thread::yield();
        }
        std::mutex::lock();
    }
};

// A program may fork while one of its threads holds a lock: the child must find it free, as it finds the heap's.
// `for_each` calls what it gets with every lock.
template <auto for_each> int free_at_fork()
{
    const auto unlock = [] { for_each([](short_lock &lock) { lock.unlock(); }); };
    return pthread_atfork([] { for_each([](short_lock &lock) { lock.lock(); }); }, unlock, unlock);
}
