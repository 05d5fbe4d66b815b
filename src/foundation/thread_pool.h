// A fixed number of worker threads that run independent jobs. The thread that submits the jobs takes the finished ones
// back, one by one, and does with each what must not run in parallel.
//
//     for (job &j : jobs) TRY(thread_pool_submit(*pool, run_job, &j));
//     for (int i = 0; i < jobs.count; i++) import(*static_cast<job *>(thread_pool_take(*pool)));
//
// Or it calls them to one step that all share, which costs one wake-up.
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
    owned_row<std::thread> threads;
    int submitted = 0; // jobs that were not taken back yet

    std::atomic<unsigned> news = 0;     // grows with each call to work: idle workers wait for that
    std::atomic<bool> stopping = false; // workers end once there are no more jobs

    std::mutex job_lock; // guards the jobs
    thread_pool_queue jobs;

    std::mutex done_lock; // guards the finished jobs
    std::condition_variable job_done;
    thread_pool_queue done;

    thread_job step = nullptr; // what the workers share
    void *step_argument = nullptr;
    std::atomic<int> open_places = 0; // workers that may still join it
    std::atomic<int> places = 0;      // these and those that are at it

    thread_callbacks callbacks;

    ~thread_pool(); // runs the jobs still queued, then ends the workers
};

// A pool of n running workers; null when one of them could not be started. Deleted by its owner.
[[nodiscard]] owned<thread_pool> thread_pool_new(int n, const thread_callbacks &callbacks);
[[nodiscard]] owned<thread_pool> thread_pool_new_plain(int n); // without callbacks

// Starts workers until there are n.
[[nodiscard]] int thread_pool_grow(thread_pool &pool, int n);

// Queues a job; -5 when memory ran out, and then it is not queued.
[[nodiscard]] int thread_pool_submit(thread_pool &pool, thread_job function, void *argument);

// Waits for a finished job and answers its argument. To be called once for every job submitted.
void *thread_pool_take(thread_pool &pool);

// Calls so many workers to one step, each with the same argument. Those that are started for it join as they come. It
// has to end before the next one begins.
void thread_pool_begin_step(thread_pool &pool, int workers, thread_job step, void *argument);

// Waits for those that joined the step; nobody does from now on.
void thread_pool_end_step(thread_pool &pool);

// Starting threads costs as much as many a step that they share. While a record of these lives, the thread that made it
// keeps the workers of its steps for the next ones; they end with it.
struct kept_workers {
    owned<thread_pool> pools[2]; // with the caller's callbacks, and without
    bool in_use[2] = {false, false};
    int process = 0; // a forked child has none of them
    kept_workers *outer;

    kept_workers();
    kept_workers(const kept_workers &) = delete;
    ~kept_workers();
};

// The workers for one step of the calling thread: those that it keeps, or else new ones, which are none at first. In
// the end the jobs that nobody began are dropped, and the others waited for.
struct step_workers {
    thread_pool *pool = nullptr; // null when memory is out

    explicit step_workers(const thread_callbacks &callbacks);
    step_workers(const step_workers &) = delete;
    ~step_workers();

  private:
    owned<thread_pool> own_;
    bool *in_use_ = nullptr;
};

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
    const int helpers = std::min(threads, count) - 1;
    if (helpers <= 0) {
        take_part();
        return;
    }
    const step_workers workers(callbacks);
    if (workers.pool)
        thread_pool_begin_step(
            *workers.pool, helpers, [](void *part) { (*static_cast<decltype(take_part) *>(part))(); },
            const_cast<void *>(static_cast<const void *>(&take_part)));
    take_part();
}
