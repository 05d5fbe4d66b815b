// A lock that is held for a few steps only. Who finds it taken looks again for a while: to sleep and be woken takes far
// longer than such a wait.
#pragma once

#include <mutex>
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
