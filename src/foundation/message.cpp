// The one place where message objects are made: everything the mesher says passes through here.
#include "foundation/message.h"

#include "foundation/text.h"

static int deliver(const message_target &target, orvel_message *message, int code, const char *text,
                   const message_data &data)
{
    TRY(orvel_message_set_integer_data(message, data.integers, data.integer_count));
    TRY(orvel_message_set_real_data(message, data.reals, data.real_count));
    const int status = target.callback ? target.callback(message, target.user_data) : status_ok;
    if (target.log) {
        (void)print_text(target.log, "%s : %ld - %s", target.log_name, code, text);
        std::fflush(target.log);
    }
    return status;
}

int message_send(const message_target &target, int number, int code, const char *text, const message_data &data)
{
    orvel_message *message = orvel_message_new(target.context, number, text, "Veldra");
    if (!message)
        return status_error;
    const int status = deliver(target, message, code, text, data);
    orvel_message_delete(message);
    return status;
}

int veldra_message_silent_callback(orvel_message *message, void *)
{
    return message ? status_ok : status_error;
}

std::FILE *message_log_open(const char *directory, const char *file_name)
{
    text_buffer path;
    return path.append_format("%s/%s", directory, file_name) == status_ok ? std::fopen(path.c_str(), "w") : nullptr;
}
