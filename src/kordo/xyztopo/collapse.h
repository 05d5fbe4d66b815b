// What may collapse, and the repairs that collapse curves which are too short to be edges.
#pragma once

#include "kordo/core/kordo_model.h"

// May a curve become a point? With the uv check its neighbours must also not cross each other afterwards.
bool kordo_curve_can_collapse(const kordo_curve &curve, bool uv_check);

// Makes two xyz vertices one. The curves between them collapse, real loops excepted.
[[nodiscard]] int kordo_merge_vertices_collapsing_curves(kordo_model &model, int a, int b);

// Is a curve a point in space? One that was declared so is, whoever shares its edge.
bool kordo_curve_is_point_in_space(const kordo_curve &curve);

// Collapses short free curves between two close free curves, and zips two close free curves that leave one vertex. Only
// vertices that a sewing has touched since are looked at. `non_manifold` also takes the short curves with three faces
// and more.
[[nodiscard]] int kordo_collapse_thin_curves(kordo_model &model, bool non_manifold, int &count);

// Curves that run nearly straight between two ends sewn into one vertex.
[[nodiscard]] int kordo_collapse_false_closed_curves(kordo_model &model);

// Gives the curves of a face that are points in space one vertex, unless the caller's CAD has two points there.
[[nodiscard]] int kordo_face_merge_degenerated_ends(kordo_face &face);
