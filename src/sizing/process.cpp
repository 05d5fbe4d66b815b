// How a run speaks to the caller: one message object a text, through the run's callback, mirrored in the debug file.
#include "sizing/process.h"

#include <chrono>

static int send(veldra_process &run, orvel_message *message, int code, const char *text)
{
    const std::lock_guard guard(run.message_lock);
    const int status = run.message ? run.message(message, run.message_data) : status_ok;
    if (run.debug && run.debug_file) {
        (void)print_text(run.debug_file, "veldradbg : %ld - %s", code, text);
        std::fflush(run.debug_file);
    }
    return status;
}

int veldra_message_emit(veldra_process &run, int number, const char *text)
{
    orvel_message *message = orvel_message_new(run.context, number, text, "Veldra");
    if (!message)
        return status_error;
    const int status = send(run, message, number, text);
    orvel_message_delete(message);
    return status;
}

int veldra_message_emit_data(veldra_process &run, int code, const int *integers, int integer_count, const double *reals,
                             int real_count, const char *text)
{
    orvel_message *message = orvel_message_new(run.context, code + message_base, text, "Veldra");
    if (!message)
        return status_error;
    int status = orvel_message_set_integer_data(message, integers, integer_count);
    if (status == 0)
        status = orvel_message_set_real_data(message, reals, real_count);
    if (status == 0)
        status = send(run, message, code, text);
    orvel_message_delete(message);
    return status;
}

double veldra_clock_seconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}
