// Texts and numbers, the same whatever the locale of the host program.
#pragma once

#include "foundation/memory.h"

#include <cstdio>
#include <string_view>
#include <type_traits>

// White space as the C locale has it.
constexpr bool is_space(char c)
{
    return c == ' ' || (c >= '\t' && c <= '\r');
}

// Reads the number at the start of a text, after white space, as the C conversions do; false when there is none.
// `rest`, when wanted, receives what follows the number.
bool read_integer(const char *text, int &value, const char **rest = nullptr);
bool read_real(const char *text, double &value, const char **rest = nullptr);

// One argument of a formatted text: an integer of any width, a real or a text.
struct text_argument {
    enum kind_t { integer, real, text } kind;
    long long i = 0;
    double r = 0;
    const char *t = nullptr;

    template <class number>
    requires std::is_integral_v<number> || std::is_enum_v<number> text_argument(number value)
        : kind(integer), i(static_cast<long long>(value))
    {
    }
    text_argument(double value) : kind(real), r(value) {}
    text_argument(const char *value) : kind(text), t(value ? value : "") {}
};

// Writes `format` with its arguments into `out`, at most `size` bytes with the closing zero, and returns the length
// that the whole text has. It knows %d %i %u %c %s %f %e %g and %%, with flags, width, precision (also `*`) and length
// letters, which have no effect: an argument carries its own type.
int format_arguments(char *out, size_t size, const char *format, const text_argument *arguments, int count);

template <class... values> int format_text(char *out, size_t size, const char *format, const values &...v)
{
    const text_argument arguments[sizeof...(v) + 1] = {text_argument(v)..., text_argument(0)};
    return format_arguments(out, size, format, arguments, static_cast<int>(sizeof...(v)));
}

template <size_t size, class... values> int format_text(char (&out)[size], const char *format, const values &...v)
{
    return format_text(out, size, format, v...);
}

// A text that grows, always closed by a zero. For paths, option values and lines of any length.
struct text_buffer {
    buffer<char> bytes; // with the closing zero, or empty

    const char *c_str() const { return bytes.count ? bytes.data : ""; }
    int length() const { return bytes.count ? bytes.count - 1 : 0; }
    void clear() { bytes.clear(); }

    [[nodiscard]] int append(std::string_view text);
    [[nodiscard]] int assign(std::string_view text); // `text` may be part of this buffer

    template <class... values> [[nodiscard]] int append_format(const char *format, const values &...v)
    {
        const int added = format_text(nullptr, 0, format, v...);
        const int old = length();
        TRY(bytes.reserve(old + added + 1));
        format_text(bytes.data + old, static_cast<size_t>(added) + 1, format, v...);
        bytes.count = old + added + 1;
        return status_ok;
    }
};

// Writes a formatted text to a file or to the standard output; -5 when memory runs out.
template <class... values> int print_text(std::FILE *file, const char *format, const values &...v)
{
    text_buffer line;
    TRY(line.append_format(format, v...));
    std::fwrite(line.c_str(), 1, static_cast<size_t>(line.length()), file);
    return status_ok;
}
