// Steps that clean the boundary of a face in its parameter plane, until every corner joins two of its curves.
#pragma once

#include "kordo/core/kordo_model.h"

// ---- Which curve ends are one point ----

// Does every end of a boundary curve meet another one? False for a face without boundary curves.
bool kordo_face_boundary_is_closed(const kordo_face &face);

// Joins the two ends of every curve that its maker declared closed.
[[nodiscard]] int kordo_face_identify_closed_curve_ends(kordo_face &face);

// Joins ends that are each other's nearest, and very near.
[[nodiscard]] int kordo_face_reject_reflex(kordo_face &face);

// Joins ends that coincide, that are near and come from one input point, or whose curves cross near both.
[[nodiscard]] int kordo_face_merge_close_points(kordo_face &face);

// ---- Curves that bound nothing ----

// Removes point curves that are one with another curve or point. A curve that passes through one gets an end there.
[[nodiscard]] int kordo_face_remove_redundant_point_curves(kordo_face &face);

// Collapses the curves that have next to no length in uv, or reports them, as the options say; gaps closed by a short
// edge between one point always collapse.
[[nodiscard]] int kordo_face_process_tiny_uv_edges(kordo_face &face);

// Folds boundary curves that coincide in uv; discards a face of which nothing is left.
[[nodiscard]] int kordo_face_remove_multiple_curves(kordo_face &face);

// The same for two boundary curves that join the same two points, also when they come from one input edge.
[[nodiscard]] int kordo_face_remove_curve_cycles(kordo_face &face);

// Folds inner curves that coincide: a slit may be given once for each of its sides.
[[nodiscard]] int kordo_face_fold_inner_curves(kordo_face &face);

// Removes tiny closed curves that stand alone in uv, while another curve ends at their place in space.
[[nodiscard]] int kordo_face_remove_isolated_degenerated(kordo_face &face);

// ---- Ends that nothing meets ----

constexpr int kordo_message_open_boundary = 8011;

// Cuts curves that cross near their loose ends along a degenerate side back to the crossing, and joins them there.
[[nodiscard]] int kordo_face_fill_degenerate_gaps(kordo_face &face);

// The last attempt on an open boundary: attaches loose ends to a curve or an end nearby, and removes what stays loose.
[[nodiscard]] int kordo_face_identify_uv_topology(kordo_face &face);
