// Writes numbers and words to a file through a large buffer, whatever the locale. Internal to platform/.
#pragma once

#include "object.h"

#include <charconv>
#include <cstdio>

struct text_file {
    static constexpr int32_t size = 1 << 20;
    static constexpr int32_t longest = 256; // of one item

    core_array<char> buffer;
    std::FILE *file = nullptr;
    bool failed = false;

    text_file() = default;
    text_file(const text_file &) = delete;
    text_file &operator=(const text_file &) = delete;
    ~text_file()
    {
        if (file)
            std::fclose(file);
    }

    // Overwrites an existing file.
    [[nodiscard]] int open(const char *name)
    {
        CORE_TRY(buffer.reserve(size));
        file = std::fopen(name, "wb");
        if (!file)
            return core_bad;
        std::setvbuf(file, nullptr, _IONBF, 0);
        return core_ok;
    }

    void word(const char *text)
    {
        const size_t length = std::strlen(text);
        std::memcpy(room(), text, length);
        buffer.count += static_cast<int32_t>(length);
    }

    // A number and the character after it.
    void number(int32_t value, char after)
    {
        char *begin = room();
        char *end = std::to_chars(begin, begin + longest, value).ptr;
        *end++ = after;
        buffer.count += static_cast<int32_t>(end - begin);
    }
    void number(double value, char after)
    {
        char *begin = room();
        char *end = std::to_chars(begin, begin + longest, value, std::chars_format::general, 17).ptr;
        *end++ = after;
        buffer.count += static_cast<int32_t>(end - begin);
    }

    // The head of a section.
    void section(const char *keyword, int32_t count)
    {
        word(keyword);
        word("\n");
        number(count, '\n');
    }

    // 0 when everything is in the file.
    [[nodiscard]] int close()
    {
        flush();
        failed |= std::fclose(std::exchange(file, nullptr)) != 0;
        return failed ? core_bad : core_ok;
    }

  private:
    char *room()
    {
        if (buffer.count > size - longest - 1)
            flush();
        return buffer.end();
    }
    void flush()
    {
        const size_t length = static_cast<size_t>(buffer.count);
        failed |= std::fwrite(buffer.data, 1, length, file) != length;
        buffer.count = 0;
    }
};
