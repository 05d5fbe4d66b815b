/*
 * Renders two option tables as markdown, with a new table at each heading row and one line for
 * each other row that has a name left to show. option_tables prints the first table whole, then
 * passes it to the second print as the names already taken, so those names are not listed again.
 * The defaults are not written down anywhere here: they are read back as text from a freshly
 * constructed record.
 */
#include "support/option_table.h"

#include "session/session.h"

#include <iterator>
#include <sstream>

static std::string join(std::span<const option_word> words)
{
    std::string list;
    for (const option_word &w : words)
        list += (list.empty() ? "" : ", ") + std::string(w.word);
    return list;
}

template <class record> static std::string accepted(const option<record> &row)
{
    // A row with words lists them, whatever its kind.
    if (!row.words.empty())
        return join(row.words);
    switch (row.kind) {
    case option_kind::boolean: return "yes, no";
    case option_kind::length: return "length";
    case option_kind::relative_length: return "number";
    case option_kind::first_word: return "text";
    case option_kind::real:
    case option_kind::ratio:
    case option_kind::absolute_length: return "number";
    default: return "integer";
    }
}

template <class record> static std::string default_value(const option<record> &row)
{
    if (row.kind == option_kind::absolute_length || row.kind == option_kind::relative_length)
        return ""; // stands with the length that it is a part of
    char text[option_text_size] = "";
    (void)option_get(row, record(), text);
    if (row.kind == option_kind::boolean)
        return *text == '1' ? "yes" : "no";
    char *unit = nullptr;
    const double number = std::strtod(text, &unit);
    if (unit == text)
        return text;
    // A bare 0 has no text after it and is still shown.
    if (number == 0 && *unit)
        return ""; // a length that is not set
    // The stream prints six significant digits, so 0.10000000000000001 comes out as 0.1; what
    // follows the number is kept.
    std::ostringstream shortest;
    shortest << number << unit;
    return shortest.str();
}

// Rows whose names are all in `taken` are left out.
template <class record, class other>
static void print(std::ostream &out, std::span<const option<record>> table, std::span<const option<other>> taken)
{
    for (const option<record> &row : table) {
        if (row.kind == option_kind::heading) {
            out << "\n**" << row.help << "**\n\n| option | value | default | meaning |\n|---|---|---|---|\n";
            continue;
        }
        std::istringstream names(row.name + std::string(" ") + row.aliases);
        std::string shown;
        // A row with a taken name and a free alias is still printed, under the alias alone.
        for (std::string name; names >> name;)
            if (!option_to_set(taken, name.c_str()))
                shown += (shown.empty() ? "`" : ", `") + name + "`";
        if (!shown.empty())
            out << "| " << shown << " | " << accepted(row) << " | " << default_value(row) << " | " << row.help
                << " |\n";
    }
}

std::string option_tables()
{
    std::ostringstream out;
    print(out, veldra_option_table(), std::span<const option<veldra_options>>());
    print(out, kordo_option_table(), veldra_option_table());
    // Drops the line break that a heading prints before its title. On an empty text substr would
    // throw.
    return out.str().substr(1);
}
