// Checks what holds between line meshes after every operation: chains, twins, groups and pairs fit together.
#pragma once

#include "linemesh/line_mesher.h"

#include <functional>
#include <string>

// Empty when everything fits; else a line for every fault.
std::string check_line_meshes(const line_mesher &mesher);

// Gives every curve and wire a size field, `size` at a share of 0 to 1 of its length, and marks all to be cut.
void set_backmaps(line_mesher &mesher, const std::function<double(const line_mesh_edge &, double)> &size);
void set_backmaps(line_mesher &mesher, double size);

int segment_count(const line_mesh_edge &edge); // along its chain
