// The size field that the previous pass left on a face, looked up in the face's previous mesh. Its triangles count from
// 1, as its vertices do; the corners of the enclosing box are vertices without a size.
#pragma once

#include "sizing/dcm.h"

struct veldra_params;

// Makes the face's current mesh its background mesh; the face holds no mesh afterwards.
[[nodiscard]] int size_background_mesh_build(dcm_face &face);

// Builds the point locator once, and gives the uv box of the mesh.
[[nodiscard]] int size_background_locator_build(size_background_mesh &mesh, vec2 &uv_min, vec2 &uv_max);

// The triangle that holds uv, 0 when there is none. The search starts from `hint` when it is not 0; `visited` counts
// the triangles that it went through.
void size_background_locate(const size_background_mesh &mesh, const vec2 &uv, int hint, int &triangle, int &visited);

// The size in a triangle: linear, or the smallest that the gradation allows from its vertices.
float size_background_interp_iso(const size_background_mesh &mesh, const veldra_params &params, const vec2 &uv,
                                 int triangle);
float size_background_interp_iso_graded(const size_background_mesh &mesh, const veldra_params &params, const vec3 &xyz,
                                        int triangle);

// The metric in a triangle: the point's own, bounded by what the gradation allows from the vertices, or the mean of
// theirs. Where no vertex has a size `out` stays.
void size_background_interp_metric(const size_background_mesh &mesh, const veldra_params &params, const vec3 &xyz,
                                   int triangle, const aniso_metric &own, aniso_metric &out);
void size_background_interp_metric_update(const size_background_mesh &mesh, const vec2 &uv, int triangle,
                                          aniso_metric &out);

// The metric of the nearest vertex of a triangle.
void size_background_interp_meshflow(const size_background_mesh &mesh, const vec3 &xyz, int triangle,
                                     aniso_metric &out);

// Describes the boundary of the region to remesh in the face's background mesh. For traced faces whose new boundary is
// gathered.
[[nodiscard]] int size_background_mesh_boundary(dcm_face &face);

// Spreads the directions that the metrics have along the boundary over the whole mesh.
[[nodiscard]] int size_meshflow_field_propagate(size_background_mesh &mesh);
