// Texts and numbers on their way to the caller's message callback, with a copy in a debug file.
#pragma once

#include "orvel_core.h"

#include <cstdio>

constexpr int message_base = 3000000;

// The number under which a code reaches the caller: the base plus its last six digits, with the sign of the code; 0 for
// a text that has none.
constexpr int message_number(int code)
{
    return code == 0 ? 0 : (code < 0 ? -message_base : message_base) + code % 1000000;
}

// Where messages go. The callback and the debug file may be null.
struct message_target {
    orvel_context *context = nullptr;
    orvel_message_fn callback = nullptr;
    void *user_data = nullptr;
    std::FILE *log = nullptr;
    const char *log_name = ""; // opens every line of the debug file
};

struct message_data {
    const int *integers = nullptr;
    int integer_count = 0;
    const double *reals = nullptr;
    int real_count = 0;
};

// Sends a text under `number`; the debug file gets the code. Answers the callback's status, -1 when the message cannot
// be made, the core library's status when it does not take the data.
int message_send(const message_target &target, int number, int code, const char *text, const message_data &data = {});

// A message callback that ignores what it is given.
int veldra_message_silent_callback(orvel_message *message, void *user_data);

// Opens a debug file in a directory, over an existing one; null when that cannot be done.
std::FILE *message_log_open(const char *directory, const char *file_name);
