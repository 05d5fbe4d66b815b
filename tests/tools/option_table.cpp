// Prints the tables of options for the README.
#include "support/option_table.h"

#include <cstdio>

int main()
{
    std::fputs(option_tables().c_str(), stdout);
}
