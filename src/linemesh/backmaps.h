// Hands the sizes that the model wants along its curves to the line mesher.
#pragma once

struct dcm;

// Marks the edges and wires that the pass cuts anew, and gives each of their curves its backmap: how many segments are
// wanted from the start up to each abscissa.
[[nodiscard]] int dcm_set_backmaps(dcm &model);
