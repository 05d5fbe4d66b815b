// The size or metric wanted at a point of a face: what its curvature asks for, and what the user does.
#pragma once

#include "sizing/dcm.h"
#include "sizing/surface_eval.h"

// The geometric size; nothing is written when the run has no geometric sizes.
[[nodiscard]] int size_face_geometric_iso(const dcm_face &face, const vec2 &uv, float &size);

// The user's size; nothing is written when the run has no physical sizes. xyz is evaluated when it is null.
[[nodiscard]] int size_face_physical_iso(const dcm_face &face, const vec2 &uv, const vec3 *xyz, float &size);

// The metric of both rules. in_layer is 1 when it is that of a boundary layer alone, which no other metric may change.
[[nodiscard]] int size_face_metric(const dcm_face &face, const vec2 &uv, const vec3 *xyz, int &in_layer,
                                   aniso_metric &out);

// A place on a face for which several sizes are asked: its point is evaluated once.
struct size_place {
    const dcm_face &face;
    vec2 uv;
    const vec3 *xyz = nullptr;         // when it is known
    mesh2d_surface_eval *at = nullptr; // the face mesher's record of this place, which keeps all evaluations
    vec3 point = {};                   // what xyz points to once it was evaluated here
};

// The smaller one of the geometric and the physical size, at most the largest size of the run and such that the
// elements show the shape of the face. A failure of the second one leaves the first.
[[nodiscard]] int size_place_iso(size_place &place, float &size);

// Lowers the size that a gradation left at the points around such a place to the one that the caller gives for the
// place itself: a zone of small sizes may end between those points.
[[nodiscard]] int size_place_lower_to_given(size_place &place, float &size);

// The largest size with which quadrangles show the shape of a face that closes around something and bends both ways, as
// balls and bent pipes do; infinity for all other faces.
float size_to_show_shape(const dcm_face &face);

// Lowers a size to that one, but to no less than a quarter of itself: quadrangles can't be split later. On faces of
// quadrangles alone it stays, since their sides are halved.
float size_lower_to_show_shape(const dcm_face &face, float size);

// The geometric size and the metric at such a place, as above.
[[nodiscard]] int size_geometric_iso_at_point(size_place &place, float &size);
[[nodiscard]] int size_place_metric(size_place &place, int &in_layer, aniso_metric &out);

// Puts what the function in space wants at such a place, and at its images on periodic faces, in front of the size that
// an update found at the points around it.
[[nodiscard]] int size_place_update(size_place &place, aniso_metric &size);
