// From a place on a face of the model to the same place on another one, in the caller's parameters.
#pragma once

#include "kordo/periodicity/state.h"

// A face of the caller's that lies where a face of the model does, or is its periodic image.
struct face_image {
    int id = 0;                     // the caller's
    vec2 rescale{1, 1};             // uv of `to` / uv of the caller
    kordo_box<vec2> range;          // that the caller declares; infinite without
    vec2 period;                    // of the caller's uv, 0 for none,
    vec2 middle;                    // about which his face lies: that of the model may lie periods away
    orvel_cad_face *from = nullptr; // clones; null when both faces have the same parameters, as a face has with itself
    orvel_cad_face *to = nullptr;
    bool moved = false;
    kordo_point_map map;       // of space, when moved
    vec2 origin, per_u, per_v; // about uv of `to` = origin + u per_u + v per_v
    double tolerance2 = 0;     // squared distance at which a place is found
};

// Makes the image of `from` on `to`, through a map of space when there is one.
[[nodiscard]] int face_image_make(const kordo_face &from, const kordo_face &to, const kordo_point_map *map,
                                  face_image &image);
void face_image_free(face_image &image);

// The caller's uv on the image, from uv in the model.
vec2 face_image_uv(const face_image &image, const vec2 &uv);
