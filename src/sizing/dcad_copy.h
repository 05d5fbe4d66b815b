// What the caller imposes on an edge or a wire, carried over to a copy of it.
#pragma once

#include "orvel_core.h"

// `from` may be null, and nothing need be imposed: then nothing is done.
[[nodiscard]] int dcad_copy_edge(orvel_dcad *from, orvel_cad_edge *edge, orvel_dcad *to, orvel_cad_edge *copy);
[[nodiscard]] int dcad_copy_wire(orvel_dcad *from, orvel_cad_wire *wire, orvel_dcad *to, orvel_cad_wire *copy);
