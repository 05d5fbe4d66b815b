// The texts that a session sends when it starts and when it ends.
#pragma once

#include "foundation/text.h"

#include <ctime>

struct veldra_banner {
    const char *product = "";
    const char *version = ""; // with the family's name and the date of the release
    const char *build = "";   // when and where the library was compiled
    const char *module = "";  // the library below
    int mode = 2;             // below 1 both texts are empty
};

// The banner of this library.
veldra_banner veldra_banner_new(int mode);

// `now` is the local time; null when the clock fails.
[[nodiscard]] int veldra_banner_start_text(const veldra_banner &banner, const std::tm *now, text_buffer &text);
[[nodiscard]] int veldra_banner_end_text(const veldra_banner &banner, text_buffer &text);

// The operating system with its release and word size.
[[nodiscard]] int veldra_banner_host_system(text_buffer &text);
