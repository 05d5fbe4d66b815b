// How the curves of a face run, and how they lie to the sides of its working range.
//
// A side of an axis k, 0 for u and 1 for v, has the index 2 k for its low end and 2 k + 1 for its high end.
#pragma once

#include "kordo/core/kordo_model.h"

// Side classes; 0 is none.
constexpr int kordo_side_touched = 1;
constexpr int kordo_side_along = 2; // a curve lies along the side
constexpr int kordo_side_fixed = 2; // a curve end was put there on purpose, and stays

// Notes whether the edges of the face tell on which side it lies.
void kordo_face_set_orientation_flag(kordo_face &face);

// 1 for a domain to the left of its curves, 0 for one to the right.
[[nodiscard]] int kordo_face_orientation(kordo_face &face);

// Sets the side classes of curves and ends; with `loose_only` those of ends that need no closing are taken back.
// `close_u` and `close_v`, which may be null, tell whether segments are wanted along the sides of u and of v: 0 for
// none. 2 means what 1 does, and says in a trace that one axis is closed for the other's sake.
[[nodiscard]] int kordo_face_classify_sides(kordo_face &face, bool loose_only, int *close_u, int *close_v);

// The box in the parameter plane of the curves that bound a face.
kordo_box<vec2> kordo_face_boundary_box(const kordo_face &face);

// Whether a face lies to the left of a boundary that is closed but for the curves along degenerate sides, which were
// taken out of it. Where its edges don't tell their direction it may lie on either side.
bool kordo_face_lies_between_poles(const kordo_face &face);

// The degenerate side that a face reaches whose boundary runs round the surface an odd number of times: the only one,
// or the one that its curves lead to; -1 for none. For faces whose edges don't tell their direction.
int kordo_face_surrounded_pole(const kordo_face &face);

// The largest distance of a sample from a value of u, or of v.
double kordo_curve_max_u_distance(const kordo_curve &curve, double value);
double kordo_curve_max_v_distance(const kordo_curve &curve, double value);

// Moves a curve in the parameter plane.
void kordo_curve_translate_uv(kordo_curve &curve, const vec2 &move);
