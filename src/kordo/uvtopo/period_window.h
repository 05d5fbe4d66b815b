// The window of one period in which the curves of a periodic face are gathered.
#pragma once

#include "kordo/core/kordo_model.h"

// Of the period: what lies no farther from the border of the window may count as lying on it.
constexpr double kordo_border_slack = 5e-6;

// Finds the first step between two samples that crosses the period. `sample` starts it; the signs, 0 where there is no
// jump, tell whether a period more or less brings the next sample back.
bool kordo_curve_find_period_jump(const kordo_curve &curve, int &sample, int &u_sign, int &v_sign);

// Whether all curves run along one value of a periodic parameter, as the two banks of a seam do when their parameters
// are brought into one period: then they say nothing of the extent of the face.
bool kordo_face_is_seam_alone(const kordo_face &face);

// Chooses where the window begins: where that of an earlier face does that this one is an image of, else where the
// fewest curves are cut.
[[nodiscard]] int kordo_face_best_period_origin(kordo_face &face, vec2 &origin);

// Moves all samples into the window and makes it the working range. Curve ends that no longer meet get uv points of
// their own.
[[nodiscard]] int kordo_face_dissociate_on_period(kordo_face &face, const vec2 &origin);

// Notes where a seam of the face meets other edges: faces processed later prefer to have their seams there too.
[[nodiscard]] int kordo_model_add_seam_point(kordo_model &model, const vec3 &point);
[[nodiscard]] int kordo_face_build_seam_records(kordo_face &face);
