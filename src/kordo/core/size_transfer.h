// Maps of the caller, asked by the new CAD with the ids of the old one.
#pragma once

#include "kordo/core/kordo_model.h"

// Make a map for the new CAD that asks the old map; the caller owns it.
[[nodiscard]] int kordo_sizemap_transfer(const kordo_model &model, orvel_sizemap *map, orvel_cad *new_cad,
                                         orvel_sizemap *&new_map);
[[nodiscard]] int kordo_element_generation_map_transfer(const kordo_model &model, orvel_element_generation_map *map,
                                                        orvel_cad *new_cad, orvel_element_generation_map *&new_map);
