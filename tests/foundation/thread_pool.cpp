// Jobs on worker threads: each runs once, also when the pool ends early.
#include "foundation/parallel_steps.h"

#include <gtest/gtest.h>

#include <atomic>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

static int count_up(void *data)
{
    ++*static_cast<std::atomic<int> *>(data);
    return 0;
}

static void add_one(void *number)
{
    ++*static_cast<int *>(number);
}

TEST(thread_pool, runs_every_job_once)
{
    std::atomic<int> started = 0, stopped = 0;
    std::vector<int> jobs(10000, 0);
    {
        const owned<thread_pool> pool = thread_pool_new(8, {count_up, &started, count_up, &stopped});
        ASSERT_TRUE(pool);
        for (int &job : jobs)
            ASSERT_EQ(thread_pool_submit(*pool, add_one, &job), 0);
        for (size_t i = 0; i < jobs.size(); i++)
            *static_cast<int *>(thread_pool_take(*pool)) += 10;
        EXPECT_EQ(stopped, 0);
    }
    EXPECT_EQ(jobs, std::vector<int>(10000, 11));
    EXPECT_EQ(started, 8);
    EXPECT_EQ(stopped, 8);
}

TEST(thread_pool, ends_after_the_jobs_still_queued)
{
    std::atomic<int> done = 0;
    for (const int workers : {1, 3}) {
        done = 0;
        owned<thread_pool> pool = thread_pool_new_plain(workers);
        ASSERT_TRUE(pool);
        for (int i = 0; i < 200; i++)
            ASSERT_EQ(thread_pool_submit(
                          *pool, [](void *data) { count_up(data); }, &done),
                      0);
        pool.reset();
        EXPECT_EQ(done, 200);
    }
    thread_pool_new_plain(4).reset(); // with nothing to do
}

TEST(thread_pool, one_worker_keeps_the_order)
{
    const owned<thread_pool> pool = thread_pool_new_plain(1);
    ASSERT_TRUE(pool);
    int jobs[50];
    for (int &job : jobs)
        ASSERT_EQ(thread_pool_submit(
                      *pool, [](void *) {}, &job),
                  0);
    for (int &job : jobs)
        ASSERT_EQ(thread_pool_take(*pool), &job);
}

TEST(thread_pool, reports_exhausted_memory)
{
    orvel_memory_fail_after(0);
    EXPECT_FALSE(thread_pool_new_plain(2));
    orvel_memory_fail_after(1);
    EXPECT_FALSE(thread_pool_new_plain(2));
    orvel_memory_fail_after(-1);
    const owned<thread_pool> pool = thread_pool_new_plain(2);
    ASSERT_TRUE(pool);
    int job = 0;
    orvel_memory_fail_after(0);
    EXPECT_EQ(thread_pool_submit(
                  *pool, [](void *) {}, &job),
              -5);
    orvel_memory_fail_after(-1);
    ASSERT_EQ(thread_pool_submit(
                  *pool, [](void *) {}, &job),
              0);
    EXPECT_EQ(thread_pool_take(*pool), &job);
}

// Counts to `count` in steps that threads share, each with one inside.
static int count_together(int count, const thread_callbacks &callbacks)
{
    std::atomic<int> done = 0;
    for (int i = 0; i < count / 100; i++)
        run_in_parallel(
            4, 10, [&](int) { run_in_parallel(2, 10, [&](int) { ++done; }); }, callbacks);
    return done;
}

TEST(kept_workers, serve_all_steps_and_end_with_their_record)
{
    std::atomic<int> started = 0, stopped = 0;
    const thread_callbacks callbacks = {count_up, &started, count_up, &stopped};
    {
        const kept_workers workers;
        EXPECT_EQ(count_together(1000, callbacks), 1000);
        EXPECT_EQ(stopped, 0);
        {
            const step_workers more(callbacks);
            ASSERT_TRUE(more.pool);
            ASSERT_EQ(thread_pool_grow(*more.pool, 5), 0);
        }
    }
    EXPECT_EQ(started, 5);
    EXPECT_EQ(stopped, 5);
    EXPECT_EQ(count_together(100, callbacks), 100); // as before, with workers for each step
    EXPECT_EQ(started, 8);
    EXPECT_EQ(stopped, 8);
}

TEST(kept_workers, are_started_anew_in_a_forked_child)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer lets no such child start threads";
#endif
    pid_t child = 0;
    int done = 0;
    {
        const kept_workers workers;
        EXPECT_EQ(count_together(100, {}), 100);
        child = fork();
        ASSERT_GE(child, 0);
        if (child == 0)
            alarm(60); // rather than wait for ever
        done = count_together(100, {});
    }
    if (child == 0)
        _exit(done == 100 ? 0 : 1);
    EXPECT_EQ(done, 100);
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
}

// The only worker is busy until the other jobs are gone.
TEST(kept_workers, end_a_step_without_the_jobs_that_nobody_began)
{
    const kept_workers workers;
    struct {
        thread_pool *pool;
        std::atomic<bool> begun = false, all_queued = false;
    } busy;
    const auto stay_busy = [](void *data) {
        auto &[pool, begun, all_queued] = *static_cast<decltype(busy) *>(data);
        begun = true;
        for (bool is_left = true; is_left; std::this_thread::yield()) {
            const std::lock_guard lock(pool->job_lock);
            is_left = !all_queued || pool->jobs.first;
        }
    };
    std::atomic<int> done = 0;
    {
        const step_workers one({});
        ASSERT_TRUE(one.pool);
        busy.pool = one.pool;
        ASSERT_EQ(thread_pool_grow(*one.pool, 1), 0);
        ASSERT_EQ(thread_pool_submit(*one.pool, stay_busy, &busy), 0);
        for (int i = 0; i < 100; i++)
            ASSERT_EQ(thread_pool_submit(
                          *one.pool, [](void *data) { count_up(data); }, &done),
                      0);
        busy.all_queued = true;
        while (!busy.begun)
            std::this_thread::yield();
    }
    EXPECT_EQ(done, 0);
    EXPECT_EQ(count_together(100, {}), 100); // the next step takes none of them back
}

// Whichever comes to its end first.
TEST(steps_that_can_fail, answer_the_first_failure)
{
    std::atomic<bool> other_failed = false;
    const auto step = [&](int i) {
        while (i == 1 && !other_failed)
            std::this_thread::yield();
        other_failed = other_failed || i == 2;
        return i;
    };
    const auto go_on = [] { return 0; };
    EXPECT_EQ(try_in_parallel(2, 3, go_on, step, {}), 1);
    EXPECT_EQ(try_in_parallel(2, 1, go_on, step, {}), 0);
}
