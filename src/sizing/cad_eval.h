// Points, derivatives and curvatures of faces, also where a surface is singular: there they are those of a regular
// place nearby. The evaluations that the face mesher keeps in its own record are declared in surface_eval.h.
#pragma once

#include "sizing/dcm.h"
#include "sizing/surface_eval.h"

// A surface's place with its derivatives.
struct surface_derivatives {
    vec3 su, sv, suu, suv, svv;
};

// Curvatures with curvature[0] <= curvature[1], and their directions in the parameter plane, not normalised. The
// directions are only found in anisotropic runs.
struct surface_curvatures {
    surface_derivatives at;
    double curvature[2] = {0, 0};
    vec2 direction[2];
};

// The surface at uv, or at uv brought into the face's range when the surface refuses it. Outputs may be null.
[[nodiscard]] int cad_eval_face_surface(orvel_cad_face *face, const vec2 &uv, vec3 *point, vec3 *su, vec3 *sv,
                                        vec3 *suu, vec3 *suv, vec3 *svv);
[[nodiscard]] int cad_eval_face_point(orvel_cad_face *face, const vec2 &uv, vec3 &point);

// Whether the first derivatives span no tangent plane.
bool cad_eval_derivatives_degenerate(const vec3 &su, const vec3 &sv);

// Whether a derivative departs from what was measured over the whole face.
bool cad_eval_derivatives_inconsistent(const surface_derivatives &at, const dcm_surface_measures &measures);

// Whether a first derivative departs from the reference |su|^2 or |sv|^2; a reference of 0 is not tested.
bool cad_eval_derivatives_irregular(const vec3 &su, const vec3 &sv, double du2, double dv2);

// The derivatives at uv or at a regular place nearby; regular is false when there is none.
[[nodiscard]] int cad_eval_face_derivatives(const dcm_face &face, const vec2 &uv, surface_derivatives &out,
                                            bool &regular);

// Principal curvatures; those of a nearly flat surface where no derivatives are to be had.
[[nodiscard]] int cad_eval_face_curvatures(const dcm_face &face, const vec2 &uv, surface_curvatures &out);

// The same where the face mesher's record stands, which keeps the derivatives.
[[nodiscard]] int size_curvature_at_point(const dcm_face &face, mesh2d_surface_eval &at, surface_curvatures &out);
