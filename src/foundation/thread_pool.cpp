// Two queues, each under its own lock: jobs that wait and jobs that are done.
#include "foundation/thread_pool.h"

static void thread_list_append(thread_pool_queue &queue, thread_pool_job *job)
{
    job->next = nullptr;
    (queue.last ? queue.last->next : queue.first) = job;
    queue.last = job;
}

static owned<thread_pool_job> take_first(thread_pool_queue &queue)
{
    thread_pool_job *job = queue.first;
    queue.first = job->next;
    if (!queue.first)
        queue.last = nullptr;
    return owned<thread_pool_job>(job);
}

thread_pool_queue::~thread_pool_queue()
{
    while (first)
        take_first(*this).reset();
}

// The record of a job travels from queue to queue, so a worker allocates nothing and can't fail.
static void thread_pool_worker(thread_pool *pool)
{
    const thread_callbacks &callbacks = pool->callbacks;
    if (callbacks.start)
        callbacks.start(callbacks.start_data);
    for (;;) {
        std::unique_lock jobs(pool->job_lock);
        pool->job_available.wait(jobs, [pool] { return pool->jobs.first || pool->stopping; });
        if (!pool->jobs.first)
            break;
        owned<thread_pool_job> job = take_first(pool->jobs);
        jobs.unlock();

        job->function(job->argument);

        const std::lock_guard done(pool->done_lock);
        thread_list_append(pool->done, job.release());
        pool->job_done.notify_one();
    }
    if (callbacks.stop)
        callbacks.stop(callbacks.stop_data);
}

owned<thread_pool> thread_pool_new(int n, const thread_callbacks &callbacks)
{
    owned<thread_pool> pool = n > 0 ? owned<thread_pool>::make() : nullptr;
    if (!pool || pool->threads.make(n) != status_ok)
        return nullptr;
    pool->callbacks = callbacks;
    for (std::thread &thread : pool->threads) {
        try {
            thread = std::thread(thread_pool_worker, pool.get());
        } catch (...) {
            return nullptr; // the destructor ends those that run
        }
    }
    return pool;
}

owned<thread_pool> thread_pool_new_plain(int n)
{
    return thread_pool_new(n, {});
}

thread_pool::~thread_pool()
{
    {
        const std::lock_guard lock(job_lock);
        stopping = true;
    }
    job_available.notify_all();
    for (std::thread &thread : threads) {
        if (thread.joinable())
            thread.join();
    }
}

int thread_pool_submit(thread_pool &pool, thread_job function, void *argument)
{
    owned<thread_pool_job> job = owned<thread_pool_job>::make(function, argument);
    if (!job)
        return status_no_memory;
    {
        const std::lock_guard lock(pool.job_lock);
        thread_list_append(pool.jobs, job.release());
    }
    pool.job_available.notify_one();
    return status_ok;
}

void *thread_pool_take(thread_pool &pool)
{
    std::unique_lock lock(pool.done_lock);
    pool.job_done.wait(lock, [&pool] { return pool.done.first != nullptr; });
    return take_first(pool.done)->argument;
}
