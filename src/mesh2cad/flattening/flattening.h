// Laying a patch of the working mesh flat, triangle by triangle.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Places a face beside those that a flat class has, or begins the class with it. `placed` tells whether it found room;
// when it didn't, the class is as it was.
[[nodiscard]] int mesh2cad_face_unfold(mesh2cad_context &context, mesh2cad_class &c, int face, bool &placed);

// Distortion beyond which a triangle doesn't fit.
double mesh2cad_largest_distortion(const mesh2cad_context &context);

// Whether a face would be the third of a class at one of its sides.
bool mesh2cad_face_nonmanifold_in_class(const mesh2cad_context &context, int face, const mesh2cad_class &c);

// The state of a flat class, to which it may go back after more faces were placed.
struct mesh2cad_flat_snapshot {
    int vertices = 0, sides = 0, triangles = 0;
    double perimeter = 0;
};
mesh2cad_flat_snapshot mesh2cad_flat_snapshot_of(const mesh2cad_class &c);
[[nodiscard]] int mesh2cad_flat_rollback(mesh2cad_context &context, mesh2cad_class &c,
                                         const mesh2cad_flat_snapshot &snapshot);

// Unfolds a triangle of space to the left of its first side, which lies between q0 and q1 in the plane; false when its
// corners, or those two, coincide.
bool mesh2cad_unfold_point(const vec3 corners[3], const vec2 &q0, const vec2 &q1, vec2 &q2);

// ---- The test for overlaps ----

// Begins the triangulation with the first triangle of a patch.
[[nodiscard]] int mesh2cad_overlap_begin(mesh2cad_planar_mesh &patch, bool &fits);

// Adds the sides and the new vertex of a triangle that is to join the patch; takes them back when they run into
// something. `xyz` is the place of a new vertex.
[[nodiscard]] int mesh2cad_overlap_try(mesh2cad_planar_mesh &patch, const mesh2cad_front_candidate &candidate,
                                       const vec3 &xyz, bool &fits);

// Takes out the newest flattened vertex, and a side.
[[nodiscard]] int mesh2cad_overlap_remove_vertex(mesh2cad_planar_mesh &patch);
[[nodiscard]] int mesh2cad_overlap_remove_side(mesh2cad_planar_mesh &patch, int_pair side);
