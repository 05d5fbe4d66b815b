// Numbers through from_chars and to_chars, and a small formatter whose arguments carry their own types, so that a
// text with %ld takes a 32-bit field as well as a long one.
#include "foundation/text.h"

#include <charconv>
#include <climits>
#include <cmath>

static const char *skip_space(const char *text)
{
    while (is_space(*text))
        text++;
    return text;
}

bool read_integer(const char *text, int &value, const char **rest)
{
    if (!text)
        return false;
    text = skip_space(text);
    if (*text == '+' && text[1] >= '0' && text[1] <= '9')
        text++;
    int read = 0;
    const auto [end, error] = std::from_chars(text, text + std::strlen(text), read);
    if (error != std::errc())
        return false;
    value = read;
    if (rest)
        *rest = end;
    return true;
}

bool read_real(const char *text, double &value, const char **rest)
{
    if (!text)
        return false;
    text = skip_space(text);
    if (*text == '+' && text[1] != '-' && text[1] != '+')
        text++;
    double read = 0;
    const char *stop = text + std::strlen(text);
    const auto [end, error] = std::from_chars(text, stop, read);
    if (error != std::errc())
        return false;
    value = read;
    if (rest)
        *rest = end;
    return true;
}

namespace
{

struct writer {
    char *out;
    size_t size;
    int length = 0;

    void put(char c)
    {
        if (static_cast<size_t>(length) + 1 < size)
            out[length] = c;
        length++;
    }
    void put(const char *text, int count)
    {
        for (int i = 0; i < count; i++)
            put(text[i]);
    }
};

// What stands between a % and its letter.
struct text_field {
    bool left = false, zero = false, plus = false, space = false;
    int width = 0;
    int precision = -1;
};

void put_padded(writer &w, const text_field &f, const char *text, int count, bool number)
{
    const int padding = f.width > count ? f.width - count : 0;
    if (f.left) {
        w.put(text, count);
        for (int i = 0; i < padding; i++)
            w.put(' ');
        return;
    }
    if (number && f.zero && count > 0) {
        const int sign = text[0] == '-' || text[0] == '+' || text[0] == ' ';
        w.put(text, sign);
        for (int i = 0; i < padding; i++)
            w.put('0');
        w.put(text + sign, count - sign);
        return;
    }
    for (int i = 0; i < padding; i++)
        w.put(' ');
    w.put(text, count);
}

void put_integer(writer &w, text_field f, long long value)
{
    constexpr int most_zeros = 100;
    char digits[20], text[most_zeros + sizeof digits + 1];
    const auto magnitude =
        value < 0 ? 0 - static_cast<unsigned long long>(value) : static_cast<unsigned long long>(value);
    const int count = static_cast<int>(std::to_chars(digits, digits + sizeof digits, magnitude).ptr - digits);
    char *end = text;
    if (value < 0 || f.plus || f.space)
        *end++ = value < 0 ? '-' : f.plus ? '+' : ' ';
    for (int i = count; i < std::min(f.precision, most_zeros); i++)
        *end++ = '0';
    end = std::copy_n(digits, count, end);
    if (f.precision >= 0)
        f.zero = false;
    put_padded(w, f, text, static_cast<int>(end - text), true);
}

void put_real(writer &w, text_field f, double value, char letter)
{
    char digits[512]; // the longest real in %f has 309 digits before its point
    char *begin = digits;
    if (!std::signbit(value) && (f.plus || f.space))
        *begin++ = f.plus ? '+' : ' ';
    const int precision = f.precision < 0 ? 6 : f.precision < 150 ? f.precision : 150;
    const auto form = letter == 'f'   ? std::chars_format::fixed
                      : letter == 'e' ? std::chars_format::scientific
                                      : std::chars_format::general;
    const auto end = std::to_chars(begin, digits + sizeof digits, value, form, precision);
    if (!std::isfinite(value))
        f.zero = false;
    put_padded(w, f, digits, static_cast<int>(end.ptr - digits), true);
}

struct argument_list {
    const text_argument *next, *end;

    const text_argument *take() { return next < end ? next++ : nullptr; }
};

// Digits, or the argument that a * stands for.
int read_number(const char *&p, argument_list &arguments)
{
    if (*p == '*') {
        p++;
        const text_argument *a = arguments.take();
        return a && a->kind == text_argument::integer ? static_cast<int>(a->i) : 0;
    }
    int value = 0;
    while (*p >= '0' && *p <= '9') {
        value = value < 100000 ? 10 * value + (*p - '0') : value;
        p++;
    }
    return value;
}

text_field read_field(const char *&p, argument_list &arguments)
{
    text_field f;
    for (bool flags = true; flags;) {
        switch (*p) {
        case '-': f.left = true; break;
        case '0': f.zero = true; break;
        case '+': f.plus = true; break;
        case ' ': f.space = true; break;
        default: flags = false; continue;
        }
        p++;
    }
    f.width = read_number(p, arguments);
    if (*p == '.') {
        p++;
        f.precision = read_number(p, arguments);
    }
    while (*p == 'l' || *p == 'z' || *p == 'h')
        p++;
    return f;
}

// An argument knows its type; the letter only chooses the form.
void put_argument(writer &w, const text_field &f, char letter, const text_argument &a)
{
    if (a.kind == text_argument::text) {
        const size_t length = f.precision < 0 ? std::strlen(a.t) : strnlen(a.t, static_cast<size_t>(f.precision));
        put_padded(w, f, a.t, static_cast<int>(length), false);
    } else if (a.kind == text_argument::real) {
        put_real(w, f, a.r, letter == 'e' || letter == 'g' ? letter : 'f');
    } else if (letter == 'c') {
        const char c = static_cast<char>(a.i);
        put_padded(w, f, &c, 1, false);
    } else if (letter == 'f' || letter == 'e' || letter == 'g') {
        put_real(w, f, static_cast<double>(a.i), letter);
    } else {
        put_integer(w, f, a.i);
    }
}

} // namespace

int format_arguments(char *out, size_t size, const char *format, const text_argument *arguments, int count)
{
    writer w{out, size};
    argument_list rest{arguments, arguments + count};
    for (const char *p = format; *p; p++) {
        if (*p != '%') {
            w.put(*p);
            continue;
        }
        const char *start = p++;
        const text_field field = read_field(p, rest);
        if (*p == '%') {
            w.put('%');
        } else if (const text_argument *a = *p ? rest.take() : nullptr) {
            put_argument(w, field, *p, *a);
        } else { // nothing to write there: the text stands as it is
            w.put(start, static_cast<int>(p - start) + (*p ? 1 : 0));
            if (!*p)
                break;
        }
    }
    if (size > 0)
        out[static_cast<size_t>(w.length) < size ? static_cast<size_t>(w.length) : size - 1] = 0;
    return w.length;
}

int text_buffer::append(std::string_view text)
{
    const int old = length();
    if (text.size() > static_cast<size_t>(INT_MAX - 1 - old))
        return status_no_memory;
    const int added = static_cast<int>(text.size());
    TRY(bytes.reserve(old + added + 1));
    std::memcpy(bytes.data + old, text.data(), text.size());
    bytes.data[old + added] = 0;
    bytes.count = old + added + 1;
    return status_ok;
}

int text_buffer::assign(std::string_view text)
{
    text_buffer copy;
    TRY(copy.append(text));
    bytes.swap(copy.bytes);
    return status_ok;
}
