// Messages: what a message callback reads, each a copy of what its maker gave.
#include "core.h"

// Keeps a number, two strings and two arrays for the reader of a message. Creation yields either a
// message with both strings in place or nothing; the arrays start empty, and each setter replaces
// one of them whole. The getters lend pointers into the message's own storage, so what they gave
// must not be used once that data is set again or the message is deleted.
struct orvel_message {
    int32_t number = 0;
    core_array<char> text, category;
    core_array<int32_t> integers;
    core_array<double> reals;
};

static int copy_text(core_array<char> &copy, const char *text)
{
    // A null text is stored as an empty one, so a finished message has at least the terminator in
    // both strings.
    if (!text)
        text = "";
    // The added 1 takes the terminator along: "abc" stores 4 characters.
    return copy.append(text, static_cast<int64_t>(std::strlen(text)) + 1);
}

orvel_message *orvel_message_new(orvel_context *context, int32_t number, const char *text, const char *category)
{
    orvel_message *message = context ? core_make<orvel_message>() : nullptr;
    if (!message)
        return nullptr;
    message->number = number;
    if (copy_text(message->text, text) != core_ok || copy_text(message->category, category) != core_ok) {
        core_free(message);
        return nullptr;
    }
    return message;
}

void orvel_message_delete(orvel_message *message)
{
    core_free(message);
}

template <class T> static int replace(core_array<T> &data, const T *values, int32_t count)
{
    // A null pointer is accepted with a count of 0, which empties the data.
    if (count < 0 || (!values && count > 0))
        return core_bad;
    // The new values are gathered apart and swapped in last. A failed append thus leaves the old
    // data as it was, and `values` may even point into the array being replaced.
    core_array<T> copy;
    CORE_TRY(copy.append(values, count));
    data.swap(copy);
    return core_ok;
}

int orvel_message_set_integer_data(orvel_message *message, const int32_t *values, int32_t count)
{
    return message ? replace(message->integers, values, count) : core_bad;
}

int orvel_message_set_real_data(orvel_message *message, const double *values, int32_t count)
{
    return message ? replace(message->reals, values, count) : core_bad;
}

int orvel_message_get_number(orvel_message *message, int32_t *number)
{
    return message ? core_get(number, message->number) : core_bad;
}

int orvel_message_get_text(orvel_message *message, const char **text)
{
    return message ? core_get(text, message->text.data) : core_bad;
}

int orvel_message_get_category(orvel_message *message, const char **category)
{
    return message ? core_get(category, message->category.data) : core_bad;
}

template <class T> static int lend(const core_array<T> &data, const T **values, int32_t *count)
{
    core_put(values, data.data);
    core_put(count, data.count);
    return core_ok;
}

int orvel_message_get_integer_data(orvel_message *message, const int32_t **values, int32_t *count)
{
    return message ? lend(message->integers, values, count) : core_bad;
}

int orvel_message_get_real_data(orvel_message *message, const double **values, int32_t *count)
{
    return message ? lend(message->reals, values, count) : core_bad;
}
