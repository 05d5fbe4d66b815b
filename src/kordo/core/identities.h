// The identities of a model: who is the same as whom. Merges fold records into one and re-point every id that led to
// them; nothing is renumbered, so a pointer to a record or its `id` is good until the next merge only.
#pragma once

#include "kordo/core/kordo_model.h"

// Give a new identity to a curve, which the caller writes into it: the id, or 0 when memory ran out. The use of a new
// uv point is counted.
[[nodiscard]] int kordo_face_new_uv_point(kordo_curve &curve);
[[nodiscard]] int kordo_model_new_xyz_vertex(const kordo_curve &curve);
[[nodiscard]] int kordo_model_new_xyz_edge(kordo_curve &curve);

// Make two ids one, and answer how many ids lead to another record now: 0 when they were one already, or when memory
// ran out, which changes nothing.
int kordo_face_merge_uv_points(kordo_face &face, int a, int b);
int kordo_model_merge_xyz_vertices(kordo_model &model, int a, int b);
int kordo_model_merge_xyz_edges(kordo_model &model, int a, int b);

// Takes an id with one use by the curve out of its uv point, and answers the id that the others keep; 0 when it stands
// alone or memory ran out.
int kordo_face_dissociate_uv_point(kordo_curve &curve, int id);

// Whether two uv points are the two sides of one cut.
bool kordo_face_uv_points_same_split(const kordo_face &face, int a, int b);

// Groups the curves of a face that hang together by uv points, anew.
[[nodiscard]] int kordo_face_build_uv_components(kordo_face &face);

// Takes a curve out of its face; answers how often its xyz edge is still used, 0 also when it was removed before.
int kordo_curve_remove(kordo_curve &curve);

// Whether the options allow that two curves become one.
bool kordo_curves_can_identify(const kordo_curve &a, const kordo_curve &b);

// How far the inner samples of two curves lie from the other curve: whether all are within the tolerance, and then the
// largest and the mean distance, all squared. The direction is 1 when both run the same way.
bool kordo_curves_xyz_distance(const kordo_curve &a, const kordo_curve &b, double tolerance2, int direction,
                               double &max2, double &mean2);

// The same in the parameter plane, without the distances: the first sample out of tolerance tells.
bool kordo_curves_are_near_in_uv(const kordo_curve &a, const kordo_curve &b, double tolerance2, int direction);

// Takes back the ids given after `count`, for an edit that fails half-way. They may have been merged with each other,
// never with older ones, and none may have been dissociated. The references of xyz edges are cut by the caller.
template <class T> void kordo_forget_after(kordo_identities<T> &table, int count)
{
    for (; table.count() > count; table.slots.count--, table.made.slots.count--)
        table.made.take(table.made.count() - 1).reset();
}

// Start the identities anew: every curve is its own edge, and every end its own vertex and uv point. Edges come first.
[[nodiscard]] int kordo_model_number_xyz_edges(kordo_model &model);
[[nodiscard]] int kordo_model_number_xyz_vertices(kordo_model &model);
[[nodiscard]] int kordo_face_build_uv_points(kordo_face &face);
