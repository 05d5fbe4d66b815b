// Improves the result mesh of all faces across their borders, which no face could do alone.
#pragma once

#include "run/smesh.h"

// Runs all passes that the options of a mesh ask for, after its set-up. Answers 0, 1 when done with warnings, or the
// status of what failed.
[[nodiscard]] int mpp_run(smesh &mesh);

// The caller's ids of the curves whose imposed discretisation has a foreign point left, one for each edge there.
[[nodiscard]] int mpp_collect_unrespected_required_edges(const smesh &mesh, buffer<int> &ids);
