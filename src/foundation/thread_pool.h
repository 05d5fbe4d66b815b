// A fixed number of worker threads that run independent jobs. The thread that submits the jobs takes the finished ones
// back, one by one, and does with each what must not run in parallel.
//
//     for (job &j : jobs) TRY(thread_pool_submit(*pool, run_job, &j));
//     for (int i = 0; i < jobs.count; i++) import(*static_cast<job *>(thread_pool_take(*pool)));
#pragma once

#include "foundation/listener.h"
#include "foundation/memory.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

using thread_job = void (*)(void *argument);

struct thread_pool_job {
    thread_job function = nullptr;
    void *argument = nullptr; // always the submitter's
    thread_pool_job *next = nullptr;
};

// Jobs in the order in which they came; owns them.
struct thread_pool_queue {
    thread_pool_job *first = nullptr, *last = nullptr;

    thread_pool_queue() = default;
    thread_pool_queue(const thread_pool_queue &) = delete;
    thread_pool_queue &operator=(const thread_pool_queue &) = delete;
    ~thread_pool_queue();
};

struct thread_pool {
    records<std::thread> threads;

    std::mutex job_lock; // guards the jobs and the stop flag
    std::condition_variable job_available;
    thread_pool_queue jobs;
    bool stopping = false; // workers end once there are no more jobs

    std::mutex done_lock; // guards the finished jobs
    std::condition_variable job_done;
    thread_pool_queue done;

    thread_callbacks callbacks;

    ~thread_pool(); // runs the jobs still queued, then ends the workers
};

// A pool of n running workers; null when one of them could not be started. Deleted by its owner.
[[nodiscard]] owned<thread_pool> thread_pool_new(int n, const thread_callbacks &callbacks);
[[nodiscard]] owned<thread_pool> thread_pool_new_plain(int n); // without callbacks

// Queues a job; -5 when memory ran out, and then it is not queued.
[[nodiscard]] int thread_pool_submit(thread_pool &pool, thread_job function, void *argument);

// Waits for a finished job and answers its argument. To be called once for every job submitted.
void *thread_pool_take(thread_pool &pool);

// Calls work(i) for every i below `count`, in any order and on so many threads, the calling one among them. For work
// that cannot fail; so nor can this: threads that cannot be had leave theirs to the others. Work that asks the caller's
// CAD needs his callbacks.
template <class function>
void run_in_parallel(int threads, int count, const function &work, const thread_callbacks &callbacks = {})
{
    std::atomic<int> next = 0;
    const auto take_part = [&] {
        for (int i; (i = next++) < count;)
            work(i);
    };
    using participant = decltype(take_part);
    const int helpers = std::min(threads, count) - 1;
    owned<thread_pool> pool = helpers > 0 ? thread_pool_new(helpers, callbacks) : nullptr;
    int submitted = 0;
    while (pool && submitted < helpers &&
           thread_pool_submit(
               *pool, [](void *part) { (*static_cast<participant *>(part))(); },
               const_cast<void *>(static_cast<const void *>(&take_part))) == status_ok)
        submitted++;
    take_part();
    for (int i = 0; i < submitted; i++)
        thread_pool_take(*pool);
}
