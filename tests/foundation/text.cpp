// Texts and numbers, as the C library writes them and whatever the locale.
#include "foundation/text.h"

#include <gtest/gtest.h>

#include <clocale>

TEST(text, formats_like_the_c_library)
{
    const struct {
        std::string format;
        text_argument value;
        std::string wanted;
    } cases[] = {
        {"VALID.%ld\n", -7, "VALID.-7\n"},
        {"%lf", 1.5, "1.500000"},
        {"%e", 2.25, "2.250000e+00"},
        {"%.17g", 0.1, "0.10000000000000001"},
        {"%5.2f|", 3.14159, " 3.14|"},
        {"%-5d|", 5, "5    |"},
        {"%05d", -5, "-0005"},
        {"%5.2d|", -5, "  -05|"},
        {"%ld", INT64_MIN, "-9223372036854775808"},
        {"%s %%", "100", "100 %"},
        {"%.2s", "abcd", "ab"},
        {"%ld", 1LL << 40, "1099511627776"},
        {"%g", 1e-7, "1e-07"},
        {"%d %d", 1, "1 %d"},
    };
    for (const auto &c : cases) {
        char out[64];
        EXPECT_EQ(format_arguments(out, sizeof out, c.format.c_str(), &c.value, 1), static_cast<int>(c.wanted.size()));
        EXPECT_EQ(out, c.wanted);
    }
    char small[5];
    EXPECT_EQ(format_text(small, "%s", "abcdefgh"), 8);
    EXPECT_STREQ(small, "abcd");
}

TEST(text, reads_numbers_whatever_the_locale)
{
    std::setlocale(LC_ALL, "de_DE.UTF-8");
    double real = 0;
    int integer = 0;
    const char *rest = nullptr;
    EXPECT_TRUE(read_real(" +1.5e3r", real, &rest));
    EXPECT_EQ(real, 1500);
    EXPECT_STREQ(rest, "r");
    EXPECT_TRUE(read_integer("\t-12.7", integer));
    EXPECT_EQ(integer, -12);
    EXPECT_FALSE(read_real("abc", real));
    EXPECT_FALSE(read_integer("99999999999", integer));
    EXPECT_EQ(integer, -12);
}
