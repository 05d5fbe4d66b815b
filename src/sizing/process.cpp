// How a run speaks to the caller: one message object a text, through the run's callback, mirrored in the debug file.
#include "sizing/process.h"

#include "foundation/held_messages.h"

#include <ctime>

// Both emitters end here; the run's lock is held until the send returns, so texts from several
// workers go out one at a time.
static int send(veldra_process &run, int number, int code, const char *text, const message_data &data)
{
    const std::lock_guard guard(run.message_lock);
    const message_target target = {run.context, run.message, run.message_data, run.debug ? run.debug_file : nullptr,
                                   "veldradbg"};
    return message_send_in_turn(target, number, code, text, data);
}

int veldra_message_emit(veldra_process &run, int number, const char *text)
{
    return send(run, number, number, text, {});
}

int veldra_message_emit_data(veldra_process &run, int code, const int *integers, int integer_count, const double *reals,
                             int real_count, const char *text)
{
    // Only the number is shifted by message_base; the code itself goes along unshifted.
    return send(run, code + message_base, code, text, {integers, integer_count, reals, real_count});
}

double veldra_work_seconds()
{
    // Zeroed because the call's status is dropped: a failure then reads as 0 seconds. Readings
    // compare only within one thread.
    timespec now{};
    (void)clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + 1e-9 * static_cast<double>(now.tv_nsec);
}
