// What the README copies is what the sources say.
#include "support/option_table.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

// The test runs in the project's folder.
static std::string content(const char *file)
{
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
}

TEST(readme, has_the_options_of_the_mesher)
{
    EXPECT_NE(content("README.md").find(option_tables()), std::string::npos)
        << "run option_table and put what it prints into the README";
}

TEST(readme, has_the_first_program)
{
    const std::string program = content("examples/plate.c");
    ASSERT_NE(program, "");
    EXPECT_NE(content("README.md").find("```c\n" + program + "```"), std::string::npos);
}
