// A message callback that keeps what it is told.
#pragma once

#include "orvel_core.h"

#include <string>
#include <vector>

using message_texts = std::vector<std::string>;

inline int keep_text(orvel_message *message, void *texts)
{
    const char *text = nullptr;
    (void)orvel_message_get_text(message, &text);
    static_cast<message_texts *>(texts)->emplace_back(text);
    return 0;
}
