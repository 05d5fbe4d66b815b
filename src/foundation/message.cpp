// The one place where message objects are made: everything the mesher says passes through here.
#include "foundation/message.h"

#include "foundation/held_messages.h"

// ---- Messages held back ----

static thread_local held_messages *held = nullptr; // of this thread

// Holds nest: each keeps the row that was in force and its destructor puts it back, so they must
// end in reverse order on the thread that made them. A null row lets messages through until then.
message_hold::message_hold(held_messages *row) : outer(std::exchange(held, row)) {}

message_hold::~message_hold()
{
    held = outer;
}

template <class T> static int copy(const T *values, int count, buffer<T> &copied)
{
    TRY(copied.resize(count));
    std::copy_n(values, count, copied.data);
    return status_ok;
}

// Needs a row in `held`. The message is built apart and appended last, so a failure on the way
// leaves the row untouched and the caller sends the text directly.
static int hold_back(const message_target &target, int number, int code, const char *text, const message_data &data)
{
    auto message = owned<held_message>::make();
    if (!message)
        return status_no_memory;
    // The pointers in the target aren't followed: context and user data must live until the row is
    // sent.
    message->target = target;
    message->number = number;
    message->code = code;
    TRY(message->text.assign(text));
    TRY(copy(data.integers, data.integer_count, message->integers));
    TRY(copy(data.reals, data.real_count, message->reals));
    return held->append(std::move(message));
}

int message_send_in_turn(const message_target &target, int number, int code, const char *text, const message_data &data)
{
    // A debug file has all that was said before a crash.
    const bool is_held = held && !target.log && hold_back(target, number, code, text, data) == status_ok;
    // A held message answers status_ok before its callback has run; the callback's own answer is
    // dropped when the row is sent.
    return is_held ? status_ok : message_send(target, number, code, text, data);
}

void message_send_held(const held_messages &row)
{
    for (const held_message *m : row)
        (void)message_send(m->target, m->number, m->code, m->text.c_str(),
                           {m->integers.data, m->integers.count, m->reals.data, m->reals.count});
}

// ---- Sending ----

static int deliver(const message_target &target, orvel_message *message, int code, const char *text,
                   const message_data &data)
{
    TRY(orvel_message_set_integer_data(message, data.integers, data.integer_count));
    TRY(orvel_message_set_real_data(message, data.reals, data.real_count));
    // The callback's status is set aside, so the log gets its line even when the callback fails.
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
    // The early returns of TRY stay inside `deliver`, so the message is deleted whatever status
    // comes back.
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
