// Planes of classes, and classes of one element.
#pragma once

#include "mesh2cad/mesh2cad.h"

// The plane with a normal, of any length but 0, through a point.
mesh2cad_plane mesh2cad_plane_through(const vec3 &normal, const vec3 &point);

// The plane of three points, with the normal (c - a) x (b - a); -1 when they lie on one line.
[[nodiscard]] int mesh2cad_fit_plane(const vec3 &a, const vec3 &b, const vec3 &c, mesh2cad_plane &plane);

// 1 when a face runs counter-clockwise in the parameters of a plane, else -1.
int mesh2cad_turn_in_plane(const mesh2cad_context &context, const mesh2cad_working_face &face,
                           const mesh2cad_plane &plane);

// Makes a face a member of a class, the first one its owner.
[[nodiscard]] int mesh2cad_class_take(mesh2cad_context &context, mesh2cad_class &c, int face);

// A class of one face: plane, or unfitted when the face has no plane. Null when memory runs out.
[[nodiscard]] mesh2cad_class *mesh2cad_class_new(mesh2cad_context &context, int face);

// A class for each required element of the input.
[[nodiscard]] int mesh2cad_required_classes(mesh2cad_context &context);
