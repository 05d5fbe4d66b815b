// Lets every allocation of an operation fail in turn.
#pragma once

#include "orvel_core.h"

#include <gtest/gtest.h>

// Calls `operation`, a function that starts from nothing and answers a status, with its first allocation failing, then
// its second and so on until one run meets no failure. Every run must answer -5 or succeed (0, or 1 with warnings).
template <class function> void every_allocation_fails_in_turn(function &&operation, int64_t limit = 1000000)
{
    for (int64_t n = 0; n < limit; n++) {
        orvel_memory_fail_after(n);
        const int status = operation();
        const bool fired = orvel_memory_fail_after(-1) == -1;
        ASSERT_TRUE(status == -5 || status == 0 || status == 1) << "status " << status << ", allocation " << n;
        if (!fired) {
            ASSERT_NE(status, -5);
            return;
        }
    }
    FAIL() << "no run without a failure";
}
