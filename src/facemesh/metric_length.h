// Sizes, metrics and metric lengths on one face: an edge has the right length when its metric length is 1.
// Places are given in the normalised plane.
#pragma once

#include "facemesh/mesh2d.h"

// One end of a segment to measure.
struct mesh2d_length_end {
    vec2 uv;
    vec3 xyz;
    mesh2d_metric2d metric;
    mesh2d_size size;
};

// The isotropic size in a size entry.
inline float isotropic_size(const mesh2d_size &size)
{
    return size.metric.size();
}

// Reads what size functions answer: the ten values of a metric, or one size.
void mesh2d_take_size(const double *values, bool anisotropic, aniso_metric &metric);

// Sees to it that the mesh holds the size or metric of a point, which is asked for once.
[[nodiscard]] int mesh2d_evaluate_vertex_size(mesh2d &mesh, int vertex);
[[nodiscard]] inline int mesh2d_keep_vertex_size(mesh2d &mesh, int vertex)
{
    return mesh.points[vertex].size.flags & mesh2d_size_valid ? status_ok : mesh2d_evaluate_vertex_size(mesh, vertex);
}

// The size or metric of a point, as it is kept.
[[nodiscard]] inline int mesh2d_vertex_size(mesh2d &mesh, int vertex, mesh2d_size &size)
{
    TRY(mesh2d_keep_vertex_size(mesh, vertex));
    size = mesh2d_get_size(mesh, vertex);
    return status_ok;
}

// The metric of the normalised plane at a point, likewise.
[[nodiscard]] int mesh2d_vertex_metric2d(mesh2d &mesh, int vertex, mesh2d_metric2d &metric);

// The same at any place, not kept; metric may be null. Leaves the evaluation record there.
[[nodiscard]] int mesh2d_metric_at_uv(mesh2d &mesh, mesh2d_surface_eval &eval, const vec2 &uv, mesh2d_metric2d *metric,
                                      mesh2d_size &size);

// The surface point where the evaluation record stands.
[[nodiscard]] int mesh2d_surface_point(mesh2d_surface_eval &eval, vec3 &xyz);

// The length of a vector of the plane in a metric.
inline double mesh2d_length_in(const mesh2d_metric2d &m, const vec2 &d)
{
    const double square = m.m11 * d.x * d.x + 2.0 * m.m12 * d.x * d.y + m.m22 * d.y * d.y;
    return square > 0 ? std::sqrt(square) : 0;
}

// The factor that gives a vector the metric length 1; of a unit vector it is the size wanted along it. 0 where the
// metric says nothing.
inline double mesh2d_size_along(const mesh2d_metric2d &metric, const vec2 &direction)
{
    const double length = mesh2d_length_in(metric, direction);
    return length > 0 ? 1 / length : 0;
}

// Metric lengths from end to end, by the mean of the two ends' measures. Those in space answer -1 to a size that is not
// positive.
double mesh2d_length_2d(const vec2 &uv0, const mesh2d_metric2d &metric0, const vec2 &uv1,
                        const mesh2d_metric2d &metric1);
[[nodiscard]] int mesh2d_length_aniso(const vec3 &xyz0, const aniso_metric &metric0, const vec3 &xyz1,
                                      const aniso_metric &metric1, double &length);
[[nodiscard]] inline int mesh2d_length_iso(const vec3 &xyz0, double size0, const vec3 &xyz1, double size1,
                                           double &length)
{
    if (!(size0 > 0) || !(size1 > 0))
        return status_error;
    length = ::length(xyz1 - xyz0) * 0.5 * (1 / size0 + 1 / size1);
    return status_ok;
}

// One of the last two, as the mesh is.
[[nodiscard]] inline int mesh2d_length_3d(const mesh2d &mesh, const vec3 &xyz0, const mesh2d_size &size0,
                                          const vec3 &xyz1, const mesh2d_size &size1, double &length)
{
    if (mesh.flags & mesh2d_anisotropic)
        return mesh2d_length_aniso(xyz0, size0.metric, xyz1, size1.metric, length);
    return mesh2d_length_iso(xyz0, isotropic_size(size0), xyz1, isotropic_size(size1), length);
}

// Whether two places are so far apart in space that no way along the surface, divided once, is within a metric length.
// With equal sizes everywhere none is shorter than the straight one, else its middle may count for nothing.
inline bool mesh2d_surely_farther(const mesh2d &mesh, const mesh2d_length_end &end0, const mesh2d_length_end &end1,
                                  double length)
{
    if (mesh.flags & mesh2d_anisotropic)
        return false;
    const float size0 = isotropic_size(end0.size), size1 = isotropic_size(end1.size);
    const double share = size0 == mesh.size_everywhere && size1 == mesh.size_everywhere ? 1 : 0.5;
    const double reach = 1.00001 / share * length * static_cast<double>(std::max(size0, size1)); // lengths are rounded
    return length2(end1.xyz - end0.xyz) > reach * reach;
}

// Integrates the metric length of a straight segment of the normalised plane, lifted onto the surface, into a polyline;
// the lengths are those of its last sample. It is fine up to length 1 and coarse beyond.
[[nodiscard]] int mesh2d_integrate_length(mesh2d &mesh, const mesh2d_length_end &end0, const mesh2d_length_end &end1,
                                          mesh2d_length_polyline &polyline);

// The cosine of the angle at p between a and b; 0 when one of them lies on p.
double mesh2d_corner_measure(const vec3 &p, const vec3 &a, const vec3 &b);
