// What the pass that corrects intersections shares with its repairs. A repair makes one small change and leaves it to
// the next cycle to look at the neighbourhood again: whatever it touches carries the current pass stamp.
#pragma once

#include "run/smesh.h"

// Whether the user asks to stop.
bool mpp_is_interrupted(const smesh &mesh);

// Both lie on faces that the CAD calls flat, away from its curves: such a pair is reported but not repaired.
bool mpp_intersection_pair_is_exempt(const smesh &mesh, int e, int f);

// Finds everything that crosses and lists it in the mesh. Exempt pairs count when one of the two has changed since
// `last_stamp`. An interrupt leaves the lists as they are.
[[nodiscard]] int mpp_list_intersections(smesh &mesh, int last_stamp, bool &interrupted);
