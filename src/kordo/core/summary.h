// What a model looks like, for the caller and for developers.
#pragma once

#include "kordo/core/kordo_model.h"

// Sends the counts of the model.
void kordo_print_summary(const kordo_model &model);

// Writes the discrete CAD to the debug directory.
[[nodiscard]] int kordo_dump_dcad(const kordo_model &model);

// Writes the curves to mesh files whose names begin with `base`.
[[nodiscard]] int kordo_dump_meshes(const kordo_model &model, const char *base);

// Send a line with a key, for programs, when the caller wants them.
void kordo_print_value(const kordo_model &model, const char *key, int value);
void kordo_print_value(const kordo_model &model, const char *key, double value);
