// The evaluation record: one place of a face's surface, with what was already evaluated there. The face mesher moves it
// about its parameter plane and hands it to the size functions, so that a point is never evaluated twice.
#pragma once

#include "foundation/status.h"
#include "foundation/vec.h"
#include "orvel_cad.h"

#include <cstdint>

constexpr uint32_t surface_eval_has_point = 0x1;
constexpr uint32_t surface_eval_has_derivatives = 0x2;        // su, sv
constexpr uint32_t surface_eval_has_second_derivatives = 0x4; // suu, suv, svv
constexpr uint32_t surface_eval_in_layer = 0x10;              // the size function answered with a boundary-layer metric

struct mesh2d_surface_eval {
    vec2 uv; // in the real parameter plane
    vec3 point;
    vec3 su, sv, suu, suv, svv;
    double umin = 0, vmin = 0, umax = 0, vmax = 0; // real parameter box of the face
    double du = 0, dv = 0;                         // its extents
    orvel_cad_surface_fn surface = nullptr;
    void *surface_data = nullptr;
    double du2 = 0, dv2 = 0; // usual |su|^2 and |sv|^2 of the face; 0 leaves out the test against it
    int hint = 0;            // triangle of the face's background size mesh that holds uv, 0 when unknown
    uint32_t flags = 0;
};

// The size function of a face: at.uv is given; writes the isotropic size, or the ten values of an aniso_metric.
using mesh2d_size_fn = int (*)(mesh2d_surface_eval &at, double *size, void *data);

inline void surface_eval_move(mesh2d_surface_eval &at, const vec2 &uv)
{
    at.uv = uv;
    at.flags = 0;
    at.hint = 0;
}

// The surface point at the record's uv.
[[nodiscard]] int cad_eval_get_point(mesh2d_surface_eval &at, vec3 &point);

// Evaluates point and derivatives into the record, at the nearest place around uv where the surface is regular; found
// is 1 when there is one, or when the last place tried will do. Leaves the record's flags to the caller.
[[nodiscard]] int cad_eval_find_regular_point(mesh2d_surface_eval &at, int second_derivatives, int &found);

// The first derivatives at the record's uv, through cad_eval_find_regular_point.
[[nodiscard]] int cad_eval_get_derivatives(mesh2d_surface_eval &at, vec3 &su, vec3 &sv);
