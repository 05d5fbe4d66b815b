// The tools of all repairs: they collapse, trim, merge and split a curve with everything that hangs on it, in its
// parameter plane and in space. Ends are 0, at the first valid sample, and 1.
#pragma once

#include "kordo/xyztopo/curve_measure.h"

// Moves uv by whole periods of the face's surface to where it is nearest to another point.
void kordo_face_take_period(const kordo_face &face, const vec2 &near, vec2 &uv);

// Removes a curve and joins its two uv points. Whether that may be done, and the xyz vertices, are the caller's.
void kordo_curve_collapse(kordo_curve &curve);

// Moves an end of a curve onto the side of the working range that it runs across: `side_u` and `side_v` give the
// direction, -1, 0 or 1, in which the curve runs there. The end's uv point then lies on that side, and `other_id`, when
// not 0, on the opposite one. Unless forced, only an end segment that faces the side is trimmed. False for a curve with
// fewer than two valid samples.
bool kordo_curve_trim(kordo_curve &curve, int end, int side_u, int side_v, int other_id, bool force);

// One curve in place of two of the same face that share a uv point, from the free end of a to that of b. Null when that
// point has to stay or memory runs out: nothing has changed then. Else the CAD edges are the new curve's, and the
// caller puts it in the place of a and b, which are good for nothing any more.
[[nodiscard]] owned<kordo_curve> kordo_curve_merge(kordo_curve &a, kordo_curve &b);

// Parts the window of imposed points that two pieces of a curve had as one anew, in proportion to their lengths.
void kordo_curve_share_window(kordo_curve &first, kordo_curve &second);

// Cuts a curve at the part t of segment (k, k + 1). The new piece, the first part or the second, is a curve of the face
// with its identities and grid cells; the parts meet in one xyz vertex, which is `vertex_id` unless that is 0. A seam
// split is the cut of a period jump: both parts keep the segment, for the caller to trim and then to share the window,
// and their uv points stay apart. `piece` is null when the place is an end of the curve, and when memory ran out:
// nothing has changed then.
[[nodiscard]] int kordo_curve_split(kordo_curve &curve, int k, int vertex_id, double t, bool seam, bool first_to_new,
                                    kordo_curve *&piece);
