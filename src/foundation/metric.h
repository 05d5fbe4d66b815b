// Anisotropic sizes: at a point, three orthogonal directions with the size wanted along each.
//
// Sizes and results are stored in single precision and computed with in double precision. The directions of a metric
// with three equal sizes carry no meaning. A limit on the ratio between the sizes is given as the ratio of the smallest
// to the largest that is allowed, 0 for no limit.
#pragma once

#include "foundation/vec.h"

// Ten values in a row, as the size functions exchange them. Where a run works with isotropic sizes, the same record
// holds the one size: read and write it with `size()`.
struct aniso_metric {
    float direction1[3] = {0, 0, 0}; // unit vectors; the third direction is their cross product
    float direction2[3] = {0, 0, 0};
    float sizes[3] = {0, 0, 0}; // along the three directions
    float weight = 0;           // of two metrics that are combined, the one with the larger weight gives the directions

    float &size() { return sizes[0]; }
    float size() const { return sizes[0]; }
    float *data() { return direction1; }
    const float *data() const { return direction1; }
};
static_assert(sizeof(aniso_metric) == 10 * sizeof(float));

inline vec3 metric_direction1(const aniso_metric &m)
{
    return {m.direction1[0], m.direction1[1], m.direction1[2]};
}

inline vec3 metric_direction2(const aniso_metric &m)
{
    return {m.direction2[0], m.direction2[1], m.direction2[2]};
}

void metric_set_directions(aniso_metric &m, const vec3 &direction1, const vec3 &direction2);

// Are the three sizes equal?
inline bool metric_is_isotropic(const aniso_metric &m)
{
    return m.sizes[0] == m.sizes[1] && m.sizes[1] == m.sizes[2];
}

// ---- Limits ----

// Cuts the sizes that exceed the smallest one over the ratio.
void metric_clamp_ratio(double ratio, aniso_metric &m);

// Brings every size between the smallest and the largest allowed, then clamps the ratio.
void metric_clamp_sizes(double min_size, double max_size, double ratio, aniso_metric &m);

// ---- Tensors ----
// The matrix with the eigenvalues 1 / size^2. Its upper half is written in two orders, and a type stands for each. Both
// are in double precision: beside a size of 1/10,000 one of 1 is the eighth digit.

// Row by row.
struct symmetric3 {
    double xx = 0, xy = 0, xz = 0, yy = 0, yz = 0, zz = 0;

    vec3 operator*(const vec3 &v) const
    {
        return {xx * v.x + xy * v.y + xz * v.z, xy * v.x + yy * v.y + yz * v.z, xz * v.x + yz * v.y + zz * v.z};
    }
};

// Column by column: six values in a row, as size maps and size functions exchange them.
struct map_tensor {
    double xx = 0, xy = 0, yy = 0, xz = 0, yz = 0, zz = 0;

    map_tensor() = default;
    explicit map_tensor(const symmetric3 &m) : xx(m.xx), xy(m.xy), yy(m.yy), xz(m.xz), yz(m.yz), zz(m.zz) {}
    symmetric3 by_rows() const { return {xx, xy, xz, yy, yz, zz}; }
    double *data() { return &xx; }
};
static_assert(sizeof(map_tensor) == 6 * sizeof(double));

// -1 for a metric with a zero size.
[[nodiscard]] int metric_to_tensor(const aniso_metric &m, symmetric3 &tensor);

// Leaves the weight as it is. -1 for a matrix that isn't positive.
[[nodiscard]] int metric_from_tensor(const map_tensor &tensor, aniso_metric &m);

// ---- Sizes and combinations ----

// The size along a unit direction; 0, with a warning on the standard output, for a malformed metric.
double metric_size_along(const aniso_metric &m, const vec3 &direction);

// The directions and the weight of a; along each of them, the smaller of the two sizes. `out` may be a or b, here and
// below.
int metric_intersect_in_frame(const aniso_metric &a, const aniso_metric &b, aniso_metric &out);

// The same with the larger of the two sizes, and the ratio clamped. Leaves the weight of `out` as it is.
int metric_union_in_frame(double ratio, const aniso_metric &a, const aniso_metric &b, aniso_metric &out);

// Both constraints at once: the smaller sizes along the directions of the metric with the larger weight, of a when the
// weights are equal; then the ratio is clamped. An isotropic operand takes on the directions of the other, in the
// caller's record: pass a copy of what must not change. Of two isotropic ones the leading metric keeps its directions.
// The order of the operands matters.
int metric_combine(double ratio, aniso_metric &a, aniso_metric &b, aniso_metric &out);

// Do the axes of the two metrics differ, apart from their order and sense, by more than the tolerance on the cosines?
bool metric_frames_misaligned(const aniso_metric &a, const aniso_metric &b, double tolerance);

// The directions of a, each averaged with the nearest axis of b; the sizes of a. Leaves the weight of `out` as it is.
int metric_frame_average(const aniso_metric &a, const aniso_metric &b, aniso_metric &out);

// ---- Eigenvalues ----

// Eigenvalues and unit eigenvectors of a symmetric matrix. Returns 1 for three distinct eigenvalues and for a diagonal
// matrix, 2 for a double one, which comes first, 3 for a triple one, 0 on failure.
int metric_eigen_sym3(const symmetric3 &matrix, double values[3], vec3 vectors[3]);

// Real roots of x^3 + c[2] x^2 + c[1] x + c[0]. Returns 1 for three distinct roots, 2 for a double root, which comes
// first, 3 for a triple one, 0 when there aren't three or they weren't found.
int cubic_real_roots(const double c[3], double roots[3]);
