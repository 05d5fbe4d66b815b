// Metric algebra, with a closed-form eigen-decomposition: of the matrix without its mean, one root of the characteristic
// polynomial always lies far from the two others. It is found to the last digits, and its vector with it; the two others
// come of one rotation in the plane that is left. So small eigenvalues beside large ones keep their digits.
#include "foundation/metric.h"

#include "foundation/geometry.h"
#include "foundation/status.h"

#include <algorithm>
#include <cstdio>

constexpr double noise = 1e-14;         // of a matrix with largest entry 1 in double precision
constexpr double root_residual = 1e-10; // of the polynomial at an accepted root
// Ends Newton's iteration and marks a double root; off-diagonal entries below it, relative to the
// largest entry of the matrix, also count as zero.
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

// Orthogonal unit directions give a right-handed orthonormal frame; the zero directions of a fresh
// metric give three zero axes.
static metric_axes axes_of(const aniso_metric &m)
{
    const vec3 e1 = metric_direction1(m), e2 = metric_direction2(m);
    return {{e1, e2, cross(e1, e2)}};
}

// ---- Limits ----

void metric_clamp_ratio(double ratio, aniso_metric &m)
{
    if (ratio == 0)
        return;
    // With a ratio of 0.1 the sizes 0.5, 2 and 8 have the limit 5 and become 0.5, 2 and 5.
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
    // The ratio comes last: applied first, a tiny size that is about to be raised to min_size
    // would pull the others down further than needed.
    metric_clamp_ratio(ratio, m);
}

// ---- Tensors ----

int metric_to_tensor(const aniso_metric &m, symmetric3 &tensor)
{
    // Summed in a local, so that a zero size leaves the caller's tensor as it was.
    symmetric3 sum;
    const metric_axes axes = axes_of(m);
    for (int i = 0; i < 3; i++) {
        if (m.sizes[i] == 0)
            return status_error;
        const vec3 &e = axes.axis[i];
        const double size = static_cast<double>(m.sizes[i]);
        // Each axis e adds the product of e with itself over size^2: a size of 0.5 along x alone
        // puts 4 into xx.
        const vec3 scaled = e / (size * size);
        sum.xx += scaled.x * e.x;
        sum.xy += scaled.x * e.y;
        sum.xz += scaled.x * e.z;
        sum.yy += scaled.y * e.y;
        sum.yz += scaled.y * e.z;
        sum.zz += scaled.z * e.z;
    }
    tensor = sum;
    return status_ok;
}

int metric_from_tensor(const map_tensor &tensor, aniso_metric &m)
{
    double values[3];
    vec3 vectors[3];
    if (metric_eigen_sym3(tensor.by_rows(), values, vectors) == 0)
        return status_error;
    // The third vector needn't be stored: it is the cross product of the first two up to its sign,
    // which no size depends on. After an error the metric may already be partly overwritten.
    metric_set_directions(m, vectors[0], vectors[1]);
    for (int i = 0; i < 3; i++) {
        // Written so that a NaN fails too. An eigenvalue of 4 becomes the size 0.5.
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
    // Directions mean nothing here and may be zero, which the sum below would report as malformed.
    if (metric_is_isotropic(m))
        return m.sizes[0];
    double sum = 0;
    for (int i = 0; i < 3; i++) {
        if (m.sizes[i] == 0)
            return malformed();
        // The size is the distance from the centre to the ellipsoid with the sizes as half-axes.
        // For sizes 1 and 2 along x and y, the direction (0.6, 0.8, 0) gives 0.36 + 0.16 = 0.52,
        // so a size of about 1.39.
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
    // Must come before `out` is written, since `out` may be b.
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
    // Strictly greater, so that a leads when the weights are equal.
    const bool b_leads = b.weight > a.weight;
    if (metric_is_isotropic(a) && (b_leads || !metric_is_isotropic(b)))
        copy_directions(b, a);
    else if (metric_is_isotropic(b))
        copy_directions(a, b);
    // By now the leading metric has usable directions, its own or those taken over above; as first
    // argument it also passes its weight to `out`.
    TRY(metric_intersect_in_frame(b_leads ? b : a, b_leads ? a : b, out));
    metric_clamp_ratio(ratio, out);
    return status_ok;
}

bool metric_frames_misaligned(const aniso_metric &a, const aniso_metric &b, double tolerance)
{
    const metric_axes axes_a = axes_of(a), axes_b = axes_of(b);
    // Two axes settle the third. In frames that agree up to order and sense every cosine is near 0
    // or 1: a quarter turn about an axis counts as aligned, an eighth gives 0.707 and doesn't.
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
    // The cross product of directions that aren't quite orthogonal is shorter than 1 and would be
    // at a disadvantage in the search for the nearest axis.
    axes_b.axis[2] = unit(axes_b.axis[2]);
    vec3 directions[2];
    int taken = -1;
    for (int i = 0; i < 2; i++) {
        const vec3 &e = axes_a.axis[i];
        int nearest = -1;
        for (int k = 0; k < 3; k++) {
            // An axis of b serves once; otherwise both directions of a could be drawn towards the
            // same one.
            if (k != taken &&
                (nearest < 0 || std::abs(dot(e, axes_b.axis[k])) > std::abs(dot(e, axes_b.axis[nearest]))))
                nearest = k;
        }
        taken = nearest;
        const vec3 &f = axes_b.axis[nearest];
        // An axis has no sense, so f is turned to the side of e first: for e = (1, 0, 0) and f =
        // (-0.8, 0.6, 0) the average follows (1.8, -0.6, 0), not (0.2, 0.6, 0).
        directions[i] = unit(dot(e, f) > 0 ? e + f : e - f);
    }
    // Two averages of orthogonal pairs needn't be orthogonal.
    directions[1] = unit(directions[1] - dot(directions[0], directions[1]) * directions[0]);
    metric_set_directions(out, directions[0], directions[1]);
    std::copy_n(a.sizes, 3, out.sizes);
    return status_ok;
}

// ---- Eigenvalues ----

// The unit vector orthogonal to the rows of m - root I, from the two rows that determine it best.
static vec3 eigenvector(const symmetric3 &m, double root)
{
    const vec3 r0{m.xx - root, m.xy, m.xz}, r1{m.xy, m.yy - root, m.yz}, r2{m.xz, m.yz, m.zz - root};
    // For a simple root the rows span a plane, and the cross product of two of them is its normal.
    // The longest product is taken because nearly parallel rows lose their digits in it.
    const vec3 c02 = cross(r0, r2), c01 = cross(r0, r1), c12 = cross(r1, r2);
    const double n02 = length2(c02), n01 = length2(c01), n12 = length2(c12);
    return unit(n02 > n01 && n02 > n12 ? c02 : n01 >= n02 && n01 > n12 ? c01 : c12);
}

// The other two vectors, given the one whose eigenvalue lies apart, with the larger eigenvalue first.
static void eigen_pair(const symmetric3 &m, const vec3 &apart, vec3 &p, vec3 &q)
{
    // Picks a coordinate axis well away from `apart`, so that the cross product has a length of at
    // least 0.6 and can be normalised.
    const vec3 axis = std::abs(apart.x) < 0.6 ? vec3{1, 0, 0} : vec3{0, 1, 0};
    const vec3 a = unit(cross(apart, axis)), b = cross(apart, a);
    const double coupling = dot(a, m * b), difference = dot(a, m * a) - dot(b, m * b);
    // This angle makes the 2 x 2 block in the plane of a and b diagonal, and atan2 puts the larger
    // value on p: with 1 along a, 3 along b and no coupling it is a quarter turn, and p is b. When
    // both terms are noise, any pair will do.
    const double angle =
        std::max(std::abs(coupling), std::abs(difference)) > noise ? 0.5 * std::atan2(2 * coupling, difference) : 0;
    p = std::cos(angle) * a + std::sin(angle) * b;
    q = cross(apart, p);
}

int metric_eigen_sym3(const symmetric3 &matrix, double values[3], vec3 vectors[3])
{
    // These defaults are the answer for zero and diagonal matrices, whose values therefore stay in
    // the order of the axes, unsorted.
    vectors[0] = {1, 0, 0};
    vectors[1] = {0, 1, 0};
    vectors[2] = {0, 0, 1};
    values[0] = matrix.xx;
    values[1] = matrix.yy;
    values[2] = matrix.zz;
    double scale = 0;
    for (const double x : {matrix.xx, matrix.xy, matrix.xz, matrix.yy, matrix.yz, matrix.zz}) {
        if (!std::isfinite(x))
            return 0;
        scale = std::max(scale, std::abs(x));
    }
    if (scale == 0)
        return 1;
    // Division by the largest entry makes the fixed thresholds below relative and keeps the
    // squares from overflowing.
    const symmetric3 m{matrix.xx / scale, matrix.xy / scale, matrix.xz / scale,
                       matrix.yy / scale, matrix.yz / scale, matrix.zz / scale};
    if (std::max({std::abs(m.xy), std::abs(m.xz), std::abs(m.yz)}) < exact_root_residual)
        return 1; // diagonal

    // Without its mean and brought to the norm sqrt(6), the matrix has the polynomial x^3 - 3 x - determinant.
    const double mean = (m.xx + m.yy + m.zz) / 3;
    const double x = m.xx - mean, y = m.yy - mean, z = m.zz - mean;
    const double norm = std::sqrt((x * x + y * y + z * z + 2 * (m.xy * m.xy + m.xz * m.xz + m.yz * m.yz)) / 6);
    if (norm < noise) {
        std::fill_n(values, 3, mean * scale);
        return 3;
    }
    const symmetric3 b{x / norm, m.xy / norm, m.xz / norm, y / norm, m.yz / norm, z / norm};
    const double determinant = det3(b.xx, b.xy, b.xz, b.xy, b.yy, b.yz, b.xz, b.yz, b.zz);
    // Three real roots need a determinant between -2 and 2; rounding may carry it just outside,
    // and the cubic would then fail.
    const double c[3] = {-std::clamp(determinant, -2.0, 2.0), -3, 0};
    double roots[3];
    if (cubic_real_roots(c, roots) == 0)
        return 0;
    // The roots add up to 0, so the one largest in magnitude lies at least sqrt(3) from the
    // others. With all six entries 1 the roots are -1, -1 and 2; 2 stands apart, and the results
    // are 0, 0 and 3.
    const double apart = *std::max_element(roots, roots + 3, [](double p, double q) { return std::abs(p) < std::abs(q); });
    vec3 high, low;
    const vec3 single = eigenvector(b, apart);
    eigen_pair(m, single, high, low);
    // Values come from the vectors and m, not from the roots: an error in a vector enters only by
    // its square.
    const auto value = [&m](const vec3 &v) { return dot(v, m * v); };
    const bool twofold = value(high) - value(low) < noise;
    // A double value comes first; of three, the middle one, the largest, the smallest.
    const vec3 order[3] = {twofold || apart > 0 ? high : low, twofold ? low : apart > 0 ? single : high,
                           twofold || apart < 0 ? single : low};
    for (int i = 0; i < 3; i++) {
        vectors[i] = order[i];
        values[i] = value(order[i]) * scale;
    }
    return twofold ? 2 : 1;
}

int cubic_real_roots(const double c[3], double roots[3])
{
    const double c0 = c[0], c1 = c[1], c2 = c[2];
    const auto p = [=](double x) { return ((x + c2) * x + c1) * x + c0; };
    const auto is_root = [&p](double x) { return std::abs(p(x)) <= root_residual; };

    // The derivative has the roots (-c2 +- sqrt(c2^2 - 3 c1)) / 3.
    const double discriminant = 4 * c2 * c2 - 12 * c1;
    const double tolerance = 1e-10 * (4 * c2 * c2);
    // Without two separate critical points only a triple root at -c2 / 3 is possible, as 1 for x^3
    // - 3 x^2 + 3 x - 1.
    if (!(discriminant > tolerance)) {
        std::fill_n(roots, 3, -c2 / 3);
        return std::abs(discriminant) <= tolerance && is_root(roots[0]) ? 3 : 0;
    }
    for (const double sign : {1.0, -1.0}) {
        const double critical = (sign * std::sqrt(discriminant) - 2 * c2) / 6;
        // A critical point that is also a root is a double root, and the sum -c2 of all roots
        // yields the third: x^3 - 3 x - 2 has -1 twice, then 2.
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
        // The slope at the starting point is -discriminant / 12, which isn't zero here.
        x -= p(x) / ((3 * x + 2 * c2) * x + c1);
        // The residual is tested first, so a root at exactly 0 ends the loop before the division
        // by x.
        if (std::abs(p(x)) < exact_root_residual || std::abs((x - previous) / x) < 1e-10)
            break;
    }
    if (!is_root(x))
        return 0;
    // Dividing the cubic by its root x leaves t^2 + b t + (x b + c1), and `rest` is the
    // discriminant of that. For x^3 - 3 x the middle root is 0, `rest` is 12 and the others are
    // +-1.73.
    const double b = x + c2;
    const double rest = b * b - 4 * (x * b + c1);
    if (!(rest > 0))
        return 0;
    roots[0] = x;
    roots[1] = (std::sqrt(rest) - b) / 2;
    roots[2] = (-b - std::sqrt(rest)) / 2;
    return is_root(roots[1]) && is_root(roots[2]) ? 1 : 0;
}
