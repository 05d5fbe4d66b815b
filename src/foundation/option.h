// Options that a user program sets and reads as text. One table ties every name to a field of a record and to a line of
// help: the setter, the reader and the documentation come from it and cannot disagree.
#pragma once

#include "foundation/text.h"

#include <span>
#include <variant>

// A length given as such or relative to the model size. 0 is unset; setting one form gives the other the value -1.
struct length_option {
    double absolute = 0;
    double relative = 0;
};

enum class option_kind {
    heading, // no option: its help is the title of those that follow
    // stored as an integer
    boolean,         // yes, 1, true; no, 0, false
    integer,         //
    low_bit,         // an integer, of which the lowest bit counts
    truncated,       // a real, stored without its fraction
    keyword,         // one of the words of the table
    lenient_keyword, // likewise; another word changes nothing and is no error
    // stored as a real
    real,  //
    whole, // an integer
    ratio, // a real; 1 in place of what is not positive
    // stored as a length; the last two set one of its forms and leave the other alone
    length,
    absolute_length,
    relative_length,
    // stored as a text
    first_word, // up to the first white space, at most 255 characters; without a word nothing changes
};

struct option_word {
    const char *word;
    int value;
};

inline constexpr std::span<const option_word> no_words;

constexpr unsigned option_readable = 0x1;  // under its name; not under its aliases
constexpr unsigned option_read_only = 0x2; // another option sets the field
constexpr unsigned option_user = 0x100;    // the first flag that is the table's own

template <class record> struct option {
    const char *name;
    const char *aliases; // older names that set it, with blanks between them
    option_kind kind;
    std::variant<int record::*, double record::*, length_option record::*, text_buffer record::*> field;
    unsigned flags;
    const char *help;
    std::span<const option_word> words = {};
    int (*set)(record &values, const char *text) = nullptr; // in place of what the kind does
    const char *(*text)(const record &values) = nullptr;    // likewise; null leaves it to the kind, "" is no answer
};

template <class record> constexpr option<record> option_heading(const char *title)
{
    return {"", "", option_kind::heading, static_cast<int record::*>(nullptr), 0, title};
}

// Long enough for every text that option_print writes.
constexpr size_t option_text_size = 256;

// Read a value from a text by its kind. -1, and nothing changed, when the text is none.
int option_parse(option_kind kind, std::span<const option_word> words, const char *text, int &value);
int option_parse(option_kind kind, std::span<const option_word> words, const char *text, double &value);
int option_parse(option_kind kind, std::span<const option_word> words, const char *text, length_option &value);
int option_parse(option_kind kind, std::span<const option_word> words, const char *text, text_buffer &value);

// Write a value as text into `out`, of option_text_size bytes. -1 for a number that stands for no word.
int option_print(std::span<const option_word> words, int value, char *out);
int option_print(std::span<const option_word> words, double value, char *out);
int option_print(std::span<const option_word> words, const length_option &value, char *out);
int option_print(std::span<const option_word> words, const text_buffer &value, char *out);

bool option_has_alias(const char *aliases, const char *name);

// The option that a name sets, or reads; null when there is none.
template <class record> const option<record> *option_to_set(std::span<const option<record>> table, const char *name)
{
    for (const option<record> &row : table)
        if (row.kind != option_kind::heading && !(row.flags & option_read_only) &&
            (std::strcmp(row.name, name) == 0 || option_has_alias(row.aliases, name)))
            return &row;
    return nullptr;
}

template <class record> const option<record> *option_to_read(std::span<const option<record>> table, const char *name)
{
    for (const option<record> &row : table)
        if (row.flags & option_readable && std::strcmp(row.name, name) == 0)
            return &row;
    return nullptr;
}

template <class record> int option_set(const option<record> &row, record &values, const char *text)
{
    if (row.set)
        return row.set(values, text);
    return std::visit([&](auto field) { return option_parse(row.kind, row.words, text, values.*field); }, row.field);
}

// The value as text, in `out` of option_text_size bytes.
template <class record> int option_get(const option<record> &row, const record &values, char *out)
{
    if (const char *text = row.text ? row.text(values) : nullptr) {
        format_text(out, option_text_size, "%s", text);
        return *text ? status_ok : status_error;
    }
    return std::visit([&](auto field) { return option_print(row.words, values.*field, out); }, row.field);
}

// What happens to tags or to required entities, "respect", "ignore" or "clear", kept as two switches.
inline constexpr option_word option_fidelity_words[] = {{"respect", 0}, {"ignore", 1}, {"clear", 2}};
int option_set_fidelity(const char *text, int &respect, int &clear);
const char *option_fidelity_text(int respect, int clear);
