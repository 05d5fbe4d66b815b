// Periodicity in a run: corresponding faces, edges and points get corresponding meshes and equal sizes.
#pragma once

#include "foundation/hash.h"
#include "foundation/metric.h"
#include "foundation/vec.h"
#include "orvel_cad.h"

struct dcm;
struct dcm_face;
struct dcm_face_mesh;
struct parameter_map;

// ---- Classes of corresponding entities ----

// Turns the pairwise periodicities of the CAD into classes. A CAD without any leaves none.
[[nodiscard]] int periodic_mesh_build_classes(dcm &model);

// Takes a face out of its class. Its edges stay in theirs.
void periodic_mesh_leave_class(const dcm_face &face);

// Gives every model point of a periodic model its periodic id, after the last pass.
[[nodiscard]] int periodic_mesh_number_points(dcm &model);

// ---- One face for a class ----

// Adds to a face that will be meshed for its class, in the first pass, the sizes and layers that are asked on the
// others. All boundaries are divided; those of the others get gathered as well.
[[nodiscard]] int periodic_mesh_gather_requests(dcm_face &face);

// The curve of the source that corresponds to one of the target, 0 when there is none.
int periodic_mesh_partner_curve(const dcm_face &target, const dcm_face &source, int curve);

// ---- Copy of a face mesh ----

// image = matrix (point - source) + target
struct periodic_transform {
    double matrix[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    vec3 source, target;
    double misfit = 0; // largest distance between the image of a point and its partner
};

// Gives a prepared face the mesh of a face of its class.
[[nodiscard]] int periodic_mesh_copy_face(dcm_face &target, dcm_face &source);

// Its first steps. point_link maps local points of the source to those of the target, both from 0.
[[nodiscard]] int periodic_mesh_link_boundary_points(const dcm_face &target, const dcm_face &source,
                                                     int_map &point_link);
// The map from the parameters of the source to those of the target that fits their boundaries. Surfaces that correspond
// mostly have the same parameters up to such a map, and then it is exact.
parameter_map periodic_mesh_fit_parameters(const dcm_face_mesh &target, const dcm_face_mesh &source,
                                           const int_map &point_link);
[[nodiscard]] int periodic_mesh_compute_transform(const dcm_face &target, const dcm_face &source,
                                                  const int_map &point_link, periodic_transform &transform);
vec3 periodic_mesh_image_of(const periodic_transform &transform, const vec3 &point);

// ---- Sizes and remesh marks, between passes ----

using size_stamp = uint32_t; // the iteration of a gradation in which the size of a point last changed

// Give corresponding points the smallest of their sizes; answer the largest relative decrease. When there are stamps,
// the points of periodic faces and edges get the stamp, and so do CAD vertices whose size changes.
[[nodiscard]] int periodic_mesh_sync_iso_sizes(dcm &model, aniso_metric *sizes, double &change);
[[nodiscard]] int periodic_mesh_sync_aniso_sizes(dcm &model, aniso_metric *metrics, size_stamp *stamps,
                                                 size_stamp stamp, double &change);

// Extends the remesh marks of faces and edges to their classes.
[[nodiscard]] int periodic_mesh_propagate_remesh_flags(dcm &model);
