// From a point in space back to its parameters on a face.
#pragma once

#include "foundation/vec.h"
#include "orvel_cad.h"

// Moves uv, the start, to the point of the face's surface nearest to p, and writes that point; ends early within
// `tolerance2`, a squared distance. The start is brought into the parametric range. Returns the status of the surface's
// evaluation.
[[nodiscard]] int surface_newton_project(orvel_cad_face *face, const vec3 &p, vec2 &uv, vec3 &xyz, double tolerance2);

// A point of a curve that lies on a face.
struct curve_sample {
    double t = 0; // parameter on the curve
    vec2 uv;
    vec3 xyz;
};

// The sampled curves of a face, wherever its owner keeps them: `curve(owner, i, count)`, i from 0, answers the samples
// of a curve in a row and their number, which is 0 for a curve that is not to be considered.
struct face_curves {
    const void *owner = nullptr;
    int count = 0;
    const curve_sample *(*curve)(const void *owner, int i, int &count) = nullptr;
};

// The uv on a face nearest to p and the squared distance: on the surface when it is periodic in u and in v, else on the
// face's curves. Answers -1 when there is no usable curve or the surface can be evaluated nowhere.
[[nodiscard]] int face_point_inverse(const vec3 &p, orvel_cad_face *face, const face_curves &curves, double &distance2,
                                     vec2 &uv);
