// Two queues, each under its own lock: jobs that wait and jobs that are done.
#include "foundation/thread_pool.h"

#include <unistd.h>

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

static bool take_place(thread_pool &pool)
{
    int open = pool.open_places;
    while (open > 0 && !pool.open_places.compare_exchange_weak(open, open - 1)) {
    }
    return open > 0;
}

static void take_part_in_step(thread_pool &pool)
{
    pool.step(pool.step_argument);
    if (--pool.places == 0)
        pool.places.notify_one();
}

// The record of a job travels from queue to queue, so a worker allocates nothing and can't fail.
static void run_jobs(thread_pool &pool)
{
    for (;;) {
        std::unique_lock jobs(pool.job_lock);
        if (!pool.jobs.first)
            return;
        owned<thread_pool_job> job = take_first(pool.jobs);
        jobs.unlock();

        job->function(job->argument);

        const std::lock_guard done(pool.done_lock);
        thread_list_append(pool.done, job.release());
        pool.job_done.notify_one();
    }
}

static void thread_pool_worker(thread_pool *pool)
{
    const thread_callbacks &callbacks = pool->callbacks;
    if (callbacks.start)
        callbacks.start(callbacks.start_data);
    for (bool is_last = false; !is_last;) {
        const unsigned seen = pool->news;
        is_last = pool->stopping; // after the last job was submitted
        if (take_place(*pool))
            take_part_in_step(*pool);
        run_jobs(*pool);
        if (!is_last)
            pool->news.wait(seen);
    }
    if (callbacks.stop)
        callbacks.stop(callbacks.stop_data);
}

int thread_pool_grow(thread_pool &pool, int n)
{
    while (pool.threads.count() < n) {
        owned<std::thread> thread = owned<std::thread>::make();
        if (!thread || pool.threads.reserve(n) != status_ok)
            return status_no_memory;
        try {
            *thread = std::thread(thread_pool_worker, &pool);
        } catch (...) {
            return status_no_memory;
        }
        TRY(pool.threads.append(std::move(thread)));
    }
    return status_ok;
}

static owned<thread_pool> new_empty_pool(const thread_callbacks &callbacks)
{
    owned<thread_pool> pool = owned<thread_pool>::make();
    if (pool)
        pool->callbacks = callbacks;
    return pool;
}

owned<thread_pool> thread_pool_new(int n, const thread_callbacks &callbacks)
{
    owned<thread_pool> pool = n > 0 ? new_empty_pool(callbacks) : nullptr;
    return pool && thread_pool_grow(*pool, n) == status_ok ? std::move(pool) : nullptr; // which ends those that run
}

owned<thread_pool> thread_pool_new_plain(int n)
{
    return thread_pool_new(n, {});
}

thread_pool::~thread_pool()
{
    stopping = true;
    news++;
    news.notify_all();
    for (std::thread *thread : threads)
        thread->join();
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
    pool.submitted++;
    pool.news++;
    pool.news.notify_one();
    return status_ok;
}

void *thread_pool_take(thread_pool &pool)
{
    std::unique_lock lock(pool.done_lock);
    pool.job_done.wait(lock, [&pool] { return pool.done.first != nullptr; });
    pool.submitted--;
    return take_first(pool.done)->argument;
}

void thread_pool_begin_step(thread_pool &pool, int workers, thread_job step, void *argument)
{
    pool.step = step;
    pool.step_argument = argument;
    pool.places = workers;
    pool.open_places = workers;
    pool.news++;
    if (workers >= pool.threads.count())
        pool.news.notify_all();
    else
        for (int i = 0; i < workers; i++)
            pool.news.notify_one();
    (void)thread_pool_grow(pool, workers); // the others do without those that cannot be had
}

void thread_pool_end_step(thread_pool &pool)
{
    pool.places -= pool.open_places.exchange(0);
    for (int left; (left = pool.places) > 0;)
        pool.places.wait(left);
}

// ---- Workers that are kept ----

static thread_local kept_workers *kept = nullptr; // by this thread

kept_workers::kept_workers() : process(getpid()), outer(std::exchange(kept, this)) {}

// Lets go of threads that stayed behind in the process from which this one was forked.
static void forget_lost_workers(kept_workers &workers)
{
    if (const int process = getpid(); std::exchange(workers.process, process) != process)
        for (owned<thread_pool> &pool : workers.pools)
            (void)pool.release();
}

kept_workers::~kept_workers()
{
    forget_lost_workers(*this);
    kept = outer;
}

step_workers::step_workers(const thread_callbacks &callbacks)
{
    if (kept)
        forget_lost_workers(*kept);
    for (int i = 0; kept && i < 2 && !pool; i++) {
        owned<thread_pool> &candidate = kept->pools[i];
        if (kept->in_use[i] || (candidate && candidate->callbacks != callbacks))
            continue; // a step within another one has its own
        if (!candidate)
            candidate = new_empty_pool(callbacks);
        if (!candidate)
            return;
        pool = candidate.get();
        in_use_ = &kept->in_use[i];
        *in_use_ = true;
    }
    if (!pool) {
        own_ = new_empty_pool(callbacks);
        pool = own_.get();
    }
}

step_workers::~step_workers()
{
    if (!pool)
        return;
    thread_pool_end_step(*pool);
    {
        const std::lock_guard lock(pool->job_lock);
        for (; pool->jobs.first; pool->submitted--)
            take_first(pool->jobs).reset();
    }
    while (pool->submitted > 0)
        thread_pool_take(*pool);
    if (in_use_)
        *in_use_ = false;
}
