// Metric algebra, with a closed-form eigen-decomposition: the roots of the characteristic polynomial, then cross
// products of the rows of M - root I. Everything is relative to the largest entry of the matrix, so that microns and
// kilometres are alike. Roots that single precision can't tell apart would give arbitrary eigenvectors; they are
// treated as a pair, in the plane orthogonal to the third vector.
#include "foundation/metric.h"

#include "foundation/geometry.h"
#include "foundation/status.h"

#include <algorithm>
#include <cstdio>

constexpr double near_roots = 1e-5;       // of a matrix with largest entry 1: these make a pair
constexpr double single_precision = 3e-7; // noise of such a matrix
constexpr double double_precision = 1e-15;
constexpr double root_residual = 1e-10; // of the polynomial at an accepted root
constexpr double exact_root_residual = 1e-15;

void metric_set_directions(aniso_metric &m, const vec3 &direction1, const vec3 &direction2)
{
    for (int i = 0; i < 3; i++) {
        m.direction1[i] = static_cast<float>(direction1[i]);
        m.direction2[i] = static_cast<float>(direction2[i]);
    }
}

static void copy_directions(const aniso_metric &from, aniso_metric &to)
{
    std::copy_n(from.direction1, 3, to.direction1);
    std::copy_n(from.direction2, 3, to.direction2);
}

struct metric_axes {
    vec3 axis[3];
};

static metric_axes axes_of(const aniso_metric &m)
{
    const vec3 e1 = metric_direction1(m), e2 = metric_direction2(m);
    return {{e1, e2, cross(e1, e2)}};
}

static vec3 unit(const vec3 &v)
{
    const double norm = length(v);
    return norm > 0 ? v / norm : v;
}

// ---- Limits ----

void metric_clamp_ratio(double ratio, aniso_metric &m)
{
    if (ratio == 0)
        return;
    const double limit = std::min({m.sizes[0], m.sizes[1], m.sizes[2]}) * (1 / ratio);
    for (float &size : m.sizes) {
        if (size > limit)
            size = static_cast<float>(limit);
    }
}

void metric_clamp_sizes(double min_size, double max_size, double ratio, aniso_metric &m)
{
    for (float &size : m.sizes) {
        if (size < min_size)
            size = static_cast<float>(min_size);
        else if (size > max_size)
            size = static_cast<float>(max_size);
    }
    metric_clamp_ratio(ratio, m);
}

// ---- Tensors ----

int metric_to_tensor(const aniso_metric &m, float tensor[6])
{
    double sum[6] = {0, 0, 0, 0, 0, 0};
    const metric_axes axes = axes_of(m);
    for (int i = 0; i < 3; i++) {
        if (m.sizes[i] == 0)
            return status_error;
        const vec3 &e = axes.axis[i];
        const vec3 scaled = e / (m.sizes[i] * m.sizes[i]);
        sum[0] += scaled.x * e.x;
        sum[1] += scaled.x * e.y;
        sum[2] += scaled.x * e.z;
        sum[3] += scaled.y * e.y;
        sum[4] += scaled.y * e.z;
        sum[5] += scaled.z * e.z;
    }
    std::transform(sum, sum + 6, tensor, [](double x) { return static_cast<float>(x); });
    return status_ok;
}

int metric_from_tensor(const float tensor[6], aniso_metric &m)
{
    const double matrix[6] = {tensor[0], tensor[1], tensor[3], tensor[2], tensor[4], tensor[5]};
    double values[3];
    vec3 vectors[3];
    if (metric_eigen_sym3(matrix, values, vectors) == 0)
        return status_error;
    metric_set_directions(m, vectors[0], vectors[1]);
    for (int i = 0; i < 3; i++) {
        if (!(values[i] > 0))
            return status_error;
        m.sizes[i] = static_cast<float>(std::sqrt(1 / values[i]));
    }
    return status_ok;
}

// ---- Sizes and combinations ----

static double malformed()
{
    std::fputs("Warning, wrong anisotropic definition\n", stdout);
    return 0;
}

static double size_along(const aniso_metric &m, const metric_axes &axes, const vec3 &direction)
{
    if (metric_is_isotropic(m))
        return m.sizes[0];
    double sum = 0;
    for (int i = 0; i < 3; i++) {
        if (m.sizes[i] == 0)
            return malformed();
        const double x = dot(direction, axes.axis[i]) / m.sizes[i];
        sum += x * x;
    }
    return sum > 0 ? 1 / std::sqrt(sum) : malformed();
}

double metric_size_along(const aniso_metric &m, const vec3 &direction)
{
    return size_along(m, axes_of(m), direction);
}

// The sizes of b along the axes of a.
struct sizes3 {
    double size[3];
};

static sizes3 sizes_along_axes(const aniso_metric &a, const aniso_metric &b)
{
    const metric_axes axes_a = axes_of(a), axes_b = axes_of(b);
    sizes3 result;
    for (int i = 0; i < 3; i++)
        result.size[i] = size_along(b, axes_b, axes_a.axis[i]);
    return result;
}

int metric_intersect_in_frame(const aniso_metric &a, const aniso_metric &b, aniso_metric &out)
{
    const sizes3 other = sizes_along_axes(a, b);
    out = a;
    for (int i = 0; i < 3; i++)
        out.sizes[i] = std::min(out.sizes[i], static_cast<float>(other.size[i]));
    return status_ok;
}

int metric_union_in_frame(double ratio, const aniso_metric &a, const aniso_metric &b, aniso_metric &out)
{
    const sizes3 other = sizes_along_axes(a, b);
    copy_directions(a, out);
    for (int i = 0; i < 3; i++)
        out.sizes[i] = std::max(a.sizes[i], static_cast<float>(other.size[i]));
    metric_clamp_ratio(ratio, out);
    return status_ok;
}

int metric_combine(double ratio, aniso_metric &a, aniso_metric &b, aniso_metric &out)
{
    const bool b_leads = b.weight > a.weight;
    if (metric_is_isotropic(a) && (b_leads || !metric_is_isotropic(b)))
        copy_directions(b, a);
    else if (metric_is_isotropic(b))
        copy_directions(a, b);
    TRY(metric_intersect_in_frame(b_leads ? b : a, b_leads ? a : b, out));
    metric_clamp_ratio(ratio, out);
    return status_ok;
}

bool metric_frames_misaligned(const aniso_metric &a, const aniso_metric &b, double tolerance)
{
    const metric_axes axes_a = axes_of(a), axes_b = axes_of(b);
    for (int i = 0; i < 2; i++) {
        for (const vec3 &f : axes_b.axis) {
            const double cosine = std::abs(dot(axes_a.axis[i], f));
            if (cosine > tolerance && cosine < 1 - tolerance)
                return true;
        }
    }
    return false;
}

int metric_frame_average(const aniso_metric &a, const aniso_metric &b, aniso_metric &out)
{
    const metric_axes axes_a = axes_of(a);
    metric_axes axes_b = axes_of(b);
    axes_b.axis[2] = unit(axes_b.axis[2]);
    vec3 directions[2];
    int taken = -1;
    for (int i = 0; i < 2; i++) {
        const vec3 &e = axes_a.axis[i];
        int nearest = -1;
        for (int k = 0; k < 3; k++) {
            if (k != taken &&
                (nearest < 0 || std::abs(dot(e, axes_b.axis[k])) > std::abs(dot(e, axes_b.axis[nearest]))))
                nearest = k;
        }
        taken = nearest;
        const vec3 &f = axes_b.axis[nearest];
        directions[i] = unit(dot(e, f) > 0 ? e + f : e - f);
    }
    // Two averages of orthogonal pairs needn't be orthogonal.
    directions[1] = unit(directions[1] - dot(directions[0], directions[1]) * directions[0]);
    metric_set_directions(out, directions[0], directions[1]);
    std::copy_n(a.sizes, 3, out.sizes);
    return status_ok;
}

// ---- Eigenvalues ----

struct symmetric3 {
    double xx, xy, xz, yy, yz, zz;

    vec3 operator*(const vec3 &v) const
    {
        return {xx * v.x + xy * v.y + xz * v.z, xy * v.x + yy * v.y + yz * v.z, xz * v.x + yz * v.y + zz * v.z};
    }
};

// The unit vector orthogonal to the rows of m - root I, from the two rows that determine it best.
static vec3 eigenvector(const symmetric3 &m, double root)
{
    const vec3 r0{m.xx - root, m.xy, m.xz}, r1{m.xy, m.yy - root, m.yz}, r2{m.xz, m.yz, m.zz - root};
    const vec3 c02 = cross(r0, r2), c01 = cross(r0, r1), c12 = cross(r1, r2);
    const double n02 = length2(c02), n01 = length2(c01), n12 = length2(c12);
    return unit(n02 > n01 && n02 > n12 ? c02 : n01 >= n02 && n01 > n12 ? c01 : c12);
}

// The vectors of two equal or nearly equal roots, given the simple one, and their values.
static void eigen_pair(const symmetric3 &m, double simple_root, double values[3], vec3 vectors[3])
{
    vectors[2] = eigenvector(m, simple_root);
    const vec3 r0{m.xx - simple_root, m.xy, m.xz}, r1{m.xy, m.yy - simple_root, m.yz};
    vec3 p = unit(length2(r0) > length2(r1) ? r0 : r1);
    vec3 q = unit(cross(vectors[2], p));
    // What is left between them, when it is more than noise, goes by one rotation in their plane.
    const double coupling = dot(p, m * q), difference = dot(p, m * p) - dot(q, m * q);
    if (std::abs(coupling) > single_precision) {
        const double angle = 0.5 * std::atan2(2 * coupling, difference);
        const vec3 turned = std::cos(angle) * p + std::sin(angle) * q;
        q = std::cos(angle) * q - std::sin(angle) * p;
        p = turned;
    }
    vectors[0] = p;
    vectors[1] = q;
    values[0] = dot(p, m * p);
    values[1] = dot(q, m * q);
    values[2] = simple_root;
}

int metric_eigen_sym3(const double matrix[6], double values[3], vec3 vectors[3])
{
    vectors[0] = {1, 0, 0};
    vectors[1] = {0, 1, 0};
    vectors[2] = {0, 0, 1};
    values[0] = matrix[0];
    values[1] = matrix[3];
    values[2] = matrix[5];
    double scale = 0;
    for (int i = 0; i < 6; i++) {
        if (!std::isfinite(matrix[i]))
            return 0;
        scale = std::max(scale, std::abs(matrix[i]));
    }
    if (scale == 0)
        return 1;
    const symmetric3 m{matrix[0] / scale, matrix[1] / scale, matrix[2] / scale,
                       matrix[3] / scale, matrix[4] / scale, matrix[5] / scale};
    if (std::max({std::abs(m.xy), std::abs(m.xz), std::abs(m.yz)}) < double_precision)
        return 1; // diagonal

    const double determinant = det3(m.xx, m.xy, m.xz, m.xy, m.yy, m.yz, m.xz, m.yz, m.zz);
    const double c[3] = {-determinant,
                         m.xx * m.yy + m.yy * m.zz + m.zz * m.xx - m.xy * m.xy - m.xz * m.xz - m.yz * m.yz,
                         -(m.xx + m.yy + m.zz)};
    double roots[3];
    int code = cubic_real_roots(c, roots);
    if (code == 0)
        return 0;
    double simple_root = roots[2];
    if (code == 1) { // the middle root, the largest, the smallest
        const bool near_largest = roots[1] - roots[0] < near_roots, near_smallest = roots[0] - roots[2] < near_roots;
        code = roots[1] - roots[2] < near_roots ? 3 : near_largest || near_smallest ? 2 : 1;
        simple_root = near_largest ? roots[2] : roots[1];
    }
    if (code == 3) {
        std::fill_n(values, 3, (m.xx + m.yy + m.zz) / 3);
    } else if (code == 2) {
        eigen_pair(m, simple_root, values, vectors);
    } else {
        for (int i = 0; i < 3; i++) {
            values[i] = roots[i];
            vectors[i] = eigenvector(m, roots[i]);
        }
        vectors[1] = unit(vectors[1] - dot(vectors[0], vectors[1]) * vectors[0]);
    }
    for (int i = 0; i < 3; i++)
        values[i] *= scale;
    return code;
}

int cubic_real_roots(const double c[3], double roots[3])
{
    const double c0 = c[0], c1 = c[1], c2 = c[2];
    const auto p = [=](double x) { return ((x + c2) * x + c1) * x + c0; };
    const auto is_root = [&p](double x) { return std::abs(p(x)) <= root_residual; };

    // The derivative has the roots (-c2 +- sqrt(c2^2 - 3 c1)) / 3.
    const double discriminant = 4 * c2 * c2 - 12 * c1;
    const double tolerance = 1e-10 * (4 * c2 * c2);
    if (!(discriminant > tolerance)) {
        std::fill_n(roots, 3, -c2 / 3);
        return std::abs(discriminant) <= tolerance && is_root(roots[0]) ? 3 : 0;
    }
    for (const double sign : {1.0, -1.0}) {
        const double critical = (sign * std::sqrt(discriminant) - 2 * c2) / 6;
        if (std::abs(p(critical)) < exact_root_residual) {
            roots[0] = roots[1] = critical;
            roots[2] = -c2 - 2 * critical;
            return is_root(roots[2]) ? 2 : 0;
        }
    }

    // From the point of inflection Newton's iteration leads to the middle root.
    double x = -c2 / 3;
    for (int step = 0; step < 50; step++) {
        const double previous = x;
        x -= p(x) / ((3 * x + 2 * c2) * x + c1);
        if (std::abs(p(x)) < exact_root_residual || std::abs((x - previous) / x) < 1e-10)
            break;
    }
    if (!is_root(x))
        return 0;
    const double b = x + c2;
    const double rest = b * b - 4 * (x * b + c1);
    if (!(rest > 0))
        return 0;
    roots[0] = x;
    roots[1] = (std::sqrt(rest) - b) / 2;
    roots[2] = (-b - std::sqrt(rest)) / 2;
    return is_root(roots[1]) && is_root(roots[2]) ? 1 : 0;
}
