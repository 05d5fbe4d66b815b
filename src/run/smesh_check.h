// Checks a result mesh from the inside: what every operation on it must keep. Tests call it after each, and a debug
// build may.
#pragma once

#include "run/smesh.h"

// What an operation must not make worse, or change. Measure it before, and give it to the check afterwards.
struct smesh_baseline {
    int crowded_sides = 0;   // with three elements or more
    int turned_elements = 0; // lie the other way round in the parameter plane than most of their face
    buffer<double> uv_areas; // of each face; NaN where elements have gained supports
};
[[nodiscard]] int smesh_measure(const smesh &mesh, smesh_baseline &baseline);

// Appends a line for each of the first 20 faults: records that refer to what does not exist, supports of other records,
// incidence maps, qualities, normals or an element grid that do not fit the elements, vertices farther than `tolerance`
// from where their supports say, and what got worse since `before`, which may be null.
[[nodiscard]] int smesh_check(const smesh &mesh, double tolerance, const smesh_baseline *before, text_buffer &faults);
