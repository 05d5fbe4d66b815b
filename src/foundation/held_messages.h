// What threads say while they share work, kept until it is done: the caller hears it in the order of the work.
#pragma once

#include "foundation/memory.h"
#include "foundation/message.h"
#include "foundation/text.h"

struct held_message {
    message_target target;
    int number = 0, code = 0;
    text_buffer text;
    buffer<int> integers;
    buffer<double> reals;
};

using held_messages = owned_row<held_message>;

// While a record of these lives, what its thread sends by message_send_in_turn goes to a row; with none, and where
// memory is short, it is sent at once.
struct message_hold {
    held_messages *outer;

    explicit message_hold(held_messages *row);
    message_hold(const message_hold &) = delete;
    ~message_hold();
};

int message_send_in_turn(const message_target &target, int number, int code, const char *text,
                         const message_data &data = {});

void message_send_held(const held_messages &row);
