// Periodicity in a run: corresponding faces, edges and points get corresponding meshes and equal sizes.
#pragma once

#include "foundation/hash.h"
#include "foundation/metric.h"
#include "foundation/vec.h"
#include "orvel_cad.h"

struct dcm;
struct dcm_face;

// ---- Classes of corresponding entities ----

// Turns the pairwise periodicities of the CAD into classes. A CAD without any leaves none.
[[nodiscard]] int periodic_mesh_build_classes(dcm &model);
[[nodiscard]] int periodic_mesh_orient_edge_pairs(dcm &model);
[[nodiscard]] int periodic_mesh_close_classes(dcm &model);

// Gives every model point of a periodic model its periodic id, after the last pass.
[[nodiscard]] int periodic_mesh_number_points(dcm &model);

// ---- Copy of a face mesh ----

// image = matrix (point - source) + target
struct periodic_transform {
    double matrix[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    vec3 source, target;
};

// Gives a prepared face the mesh of a face of its class.
[[nodiscard]] int periodic_mesh_copy_face(dcm_face &target, dcm_face &source);

// The steps of the copy. point_link maps local points of the source to those of the target, both from 0.
[[nodiscard]] int periodic_mesh_link_boundary_points(dcm_face &target, dcm_face &source, int_map &point_link);
[[nodiscard]] int periodic_mesh_compute_transform(dcm_face &target, dcm_face &source, const int_map &point_link,
                                                  periodic_transform &transform);
[[nodiscard]] int periodic_mesh_match_face_points(dcm_face &target, dcm_face &source,
                                                  const periodic_transform &transform, int_map &point_link);
[[nodiscard]] int periodic_mesh_project_points(dcm_face &target, dcm_face &source, int_map &point_link,
                                               const periodic_transform &transform);

// Finds the parameters of a point on a face from a first guess of uv and of the derivatives there.
[[nodiscard]] int periodic_mesh_invert_point(vec2 &uv, orvel_cad_face *face, const vec3 &xyz, double jacobian[3][2],
                                             double tolerance, int &evaluations);

// ---- Sizes and remesh marks, between passes ----

using size_stamp = uint32_t; // the iteration of a gradation in which the size of a point last changed

// Give corresponding points the smallest of their sizes; answer the largest relative decrease. When there are stamps,
// the points of periodic faces and edges get the stamp, and so do CAD vertices whose size changes.
[[nodiscard]] int periodic_mesh_sync_iso_sizes(dcm &model, aniso_metric *sizes, double &change);
[[nodiscard]] int periodic_mesh_sync_aniso_sizes(dcm &model, aniso_metric *metrics, size_stamp *stamps,
                                                 size_stamp stamp, double &change);

// Extends the remesh marks of faces and edges to their classes.
[[nodiscard]] int periodic_mesh_propagate_remesh_flags(dcm &model);
