// The shape of the triangles of a mesh, and from when on a thin one says nothing of the surface.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Shape qualities, 1 for an equilateral triangle, from which on a face
constexpr double mesh2cad_quality_seed = 300;   // begins no plane
constexpr double mesh2cad_quality_sliver = 1e3; // may leave the plane that it is counted to
constexpr double mesh2cad_quality_needle = 1e6; // is a needle

double mesh2cad_face_quality(const mesh2cad_context &context, const mesh2cad_working_face &f);
double mesh2cad_face_area(const mesh2cad_context &context, const mesh2cad_working_face &f);
vec3 mesh2cad_face_normal(const mesh2cad_context &context, const mesh2cad_working_face &f); // of length 1

int mesh2cad_longest_side(const mesh2cad_context &context, const mesh2cad_working_face &f);
double mesh2cad_side_length2(const mesh2cad_context &context, const mesh2cad_working_face &f, int k); // squared

// Squared, above the longest side.
double mesh2cad_height2(const vec3 &a, const vec3 &b, const vec3 &c);

// Whether the corners of a face are on one line, as far as coordinates of six digits tell: its normal says nothing. Its
// height alone tells nothing: the edge of a thin plate is made of low triangles.
bool mesh2cad_is_needle(const mesh2cad_context &context, const mesh2cad_working_face &f);

// Whether corner k of a face is almost 180 degrees wide, so that it may look another way than all around it.
bool mesh2cad_is_cap(const mesh2cad_context &context, const mesh2cad_working_face &f, int k);
