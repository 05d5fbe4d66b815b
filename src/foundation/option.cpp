// Values of options from text and back.
#include "foundation/option.h"

#include <climits>
#include <cmath>

static constexpr int longest_word = 255;

bool option_has_alias(const char *aliases, const char *name)
{
    const std::string_view wanted = name;
    for (std::string_view rest = aliases; !rest.empty();) {
        const size_t end = std::min(rest.find(' '), rest.size());
        if (rest.substr(0, end) == wanted)
            return true;
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return false;
}

// ---- From text ----

// The whole text is the number, but for blanks and the r of a relative length: a comma isn't taken for its end.
static bool read_number(const char *text, double &value, bool *relative = nullptr)
{
    const char *rest = nullptr;
    double number = 0;
    if (!read_real(text, number, &rest))
        return false;
    const auto skip_blanks = [&] {
        while (is_space(*rest))
            rest++;
    };
    skip_blanks();
    if (relative) {
        *relative = *rest == 'r';
        rest += *relative;
        skip_blanks();
    }
    if (*rest != '\0')
        return false;
    value = number;
    return true;
}

static bool read_whole_number(const char *text, bool truncated, int &value)
{
    double number = 0;
    if (!read_number(text, number) || !(number > INT_MIN - 1.0 && number < INT_MAX + 1.0) ||
        (!truncated && number != std::trunc(number)))
        return false;
    value = static_cast<int>(number);
    return true;
}

static int find_word(std::span<const option_word> words, const char *text, int &value)
{
    for (const option_word &w : words)
        if (std::strcmp(w.word, text) == 0) {
            value = w.value;
            return status_ok;
        }
    return status_error;
}

int option_parse(option_kind kind, std::span<const option_word> words, const char *text, int &value)
{
    static constexpr option_word switches[] = {{"yes", 1}, {"1", 1}, {"true", 1}, {"no", 0}, {"0", 0}, {"false", 0}};
    switch (kind) {
    case option_kind::boolean: return find_word(switches, text, value);
    case option_kind::keyword: return find_word(words, text, value);
    case option_kind::lenient_keyword: (void)find_word(words, text, value); return status_ok;
    default: {
        int number = 0;
        if (!read_whole_number(text, kind == option_kind::truncated, number))
            return status_error;
        value = kind == option_kind::low_bit ? number & 1 : number;
        return status_ok;
    }
    }
}

int option_parse(option_kind kind, std::span<const option_word>, const char *text, double &value)
{
    if (kind == option_kind::whole) {
        int number = 0;
        if (!read_whole_number(text, false, number))
            return status_error;
        value = number;
        return status_ok;
    }
    if (!read_number(text, value))
        return status_error;
    if (kind == option_kind::ratio && !(value > 0))
        value = 1;
    return status_ok;
}

int option_parse(option_kind kind, std::span<const option_word>, const char *text, length_option &value)
{
    if (kind == option_kind::absolute_length)
        return read_number(text, value.absolute) ? status_ok : status_error;
    if (kind == option_kind::relative_length)
        return read_number(text, value.relative) ? status_ok : status_error;
    double length = 0;
    bool relative = false;
    if (!read_number(text, length, &relative))
        return status_error;
    value = relative ? length_option{-1, length} : length_option{length, -1};
    return status_ok;
}

int option_parse(option_kind, std::span<const option_word>, const char *text, text_buffer &value)
{
    while (is_space(*text))
        text++;
    size_t length = 0;
    while (text[length] && !is_space(text[length]))
        length++;
    if (length == 0)
        return status_ok;
    return length > longest_word ? status_error : value.assign({text, length});
}

// ---- To text ----

int option_print(std::span<const option_word> words, int value, char *out)
{
    if (words.empty()) {
        format_text(out, option_text_size, "%ld", value);
        return status_ok;
    }
    for (const option_word &w : words)
        if (w.value == value) {
            format_text(out, option_text_size, "%s", w.word);
            return status_ok;
        }
    return status_error;
}

// In a short form, unless that loses digits or is too long.
static void print_real(const char *form, double value, char *out)
{
    double back = 0;
    if (format_text(out, option_text_size, form, value) >= static_cast<int>(option_text_size) ||
        !read_real(out, back) || back != value)
        format_text(out, option_text_size, "%.17g", value);
}

int option_print(std::span<const option_word>, double value, char *out)
{
    print_real("%lf", value, out);
    return status_ok;
}

int option_print(std::span<const option_word> words, const length_option &value, char *out)
{
    if (value.absolute > 0 || (value.absolute == 0 && value.relative < 0)) // 0 that was set, and not left
        return option_print(words, value.absolute, out);
    print_real("%e", value.relative, out);
    std::strcat(out, "r");
    return status_ok;
}

int option_print(std::span<const option_word>, const text_buffer &value, char *out)
{
    format_text(out, option_text_size, "%s", value.c_str());
    return status_ok;
}

// ---- Tags and required entities ----

int option_set_fidelity(const char *text, int &respect, int &clear)
{
    int word = 0;
    TRY(find_word(option_fidelity_words, text, word));
    respect = word == 0;
    clear = word == 2;
    return status_ok;
}

const char *option_fidelity_text(int respect, int clear)
{
    return respect ? (clear ? "" : "respect") : clear ? "clear" : "ignore";
}
