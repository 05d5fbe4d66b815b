// What the line stage reports of its work: validation counters, and line meshes as files.
#pragma once

#include "linemesh/line_mesher.h"

// How far repairs moved the boundary from what the size field asked for, with the counters of every face.
void line_mesh_print_statistics(line_mesher &mesher);

// Sends a validation line.
void line_mesh_send_counter(line_mesher &mesher, const char *key, long value);

// Writes every face and wire as mesh files whose names begin with the prefix.
[[nodiscard]] int line_mesh_dump(line_mesher &mesher, const char *prefix);
