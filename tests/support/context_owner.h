// A context of the core library for the length of a test.
#pragma once

#include "orvel_core.h"

struct context_owner {
    orvel_context *context = orvel_context_new();

    context_owner() = default;
    context_owner(const context_owner &) = delete;
    ~context_owner() { orvel_context_delete(context); }
};
