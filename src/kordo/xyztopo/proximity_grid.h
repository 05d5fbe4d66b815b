// Which curves and wires pass near a point: a uniform grid over the box of the model, whose cells hold xyz edge ids. It
// is built when it is first asked, lives as long as the model, and keeps the ids of curves that were removed since.
#pragma once

#include "kordo/core/kordo_model.h"

// Builds the grid anew, with every curve and wire. Without memory there is none afterwards.
[[nodiscard]] int kordo_proximity_grid_build(kordo_model &model);

// Sees to a grid that lists all that may be sewn to a point, also with tolerances that have grown.
[[nodiscard]] int kordo_proximity_grid_need(kordo_model &model);

// The place in `grid_cells` of the cell that holds a point, the nearest one for a point outside; -1 when the grid can't
// be built.
int kordo_proximity_grid_cell_of_point(kordo_model &model, const vec3 &p);

// Registers a curve made after the grid, also in the uv grid of its face when there is one.
[[nodiscard]] int kordo_proximity_grid_insert_curve(kordo_curve &curve);

// Registers a curve also where another one is, which it is about to take in.
[[nodiscard]] int kordo_proximity_grid_extend_curve(kordo_curve &curve, const kordo_curve &other);
