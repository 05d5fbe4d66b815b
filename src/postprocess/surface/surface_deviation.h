// How far a point, such as the middle of an element, lies from a face.
#pragma once

#include "foundation/vec.h"
#include "orvel_cad.h"

struct smesh_surface_point {
    vec2 uv;
    vec3 xyz;
    double distance2 = INFINITY; // squared, from the target
};

// Moves `nearest`, which has the uv to start from, to the point of the surface nearest to the target; ends early within
// a squared distance. The corners of the element in the parameter plane tell how wide to search. Answers the status of
// the first evaluation.
[[nodiscard]] int smesh_surface_deviation(orvel_cad_face *face, const vec2 (&corners)[3], const vec3 &target,
                                          double tolerance2, smesh_surface_point &nearest);
