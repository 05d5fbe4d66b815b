// The options of the mesher as markdown tables, for the README.
#pragma once

#include <string>

std::string option_tables();
