// Exact signs of determinants. A floating-point value with a bound on its error decides nearly always; where it does
// not, the same determinant of whole numbers is computed in 128 and 256 bits.
#include "ralm.h"

#include <cmath>

using wide = __int128;
using unsigned_wide = unsigned __int128;

constexpr double orientation_error = 8e-16, sphere_error = 1.8e-15; // relative to the sum of absolute terms

template <class T> struct difference {
    using whole = std::conditional_t<std::is_same_v<T, double>, double, int64_t>; // quicker than straight to 128 bits
    T x, y, z;
    difference(const ralm_point &a, const ralm_point &b)
        : x(static_cast<whole>(a.x - b.x)), y(static_cast<whole>(a.y - b.y)), z(static_cast<whole>(a.z - b.z))
    {
    }
};

template <class T> static T determinant(const difference<T> &a, const difference<T> &b, const difference<T> &c)
{
    return a.x * (b.y * c.z - b.z * c.y) + a.y * (b.z * c.x - b.x * c.z) + a.z * (b.x * c.y - b.y * c.x);
}

// The same sum with all terms positive.
static double permanent(const difference<double> &a, const difference<double> &b, const difference<double> &c)
{
    const auto both = [](double p, double q, double r, double s) { return std::abs(p * q) + std::abs(r * s); };
    return std::abs(a.x) * both(b.y, c.z, b.z, c.y) + std::abs(a.y) * both(b.z, c.x, b.x, c.z) +
           std::abs(a.z) * both(b.x, c.y, b.y, c.x);
}

template <class T> static int sign(T value)
{
    return value > 0 ? 1 : value < 0 ? -1 : 0;
}

int ralm_orientation(const ralm_point &a, const ralm_point &b, const ralm_point &c, const ralm_point &d)
{
    const difference<double> u(b, a), v(c, a), w(d, a);
    const double value = determinant(u, v, w);
    if (std::abs(value) > orientation_error * permanent(u, v, w))
        return sign(value);
    return sign(determinant(difference<wide>(b, a), difference<wide>(c, a), difference<wide>(d, a)));
}

// ---- In sphere ----

// A sum of products in 256 bits, as two's complement.
struct exact_sum {
    unsigned_wide high = 0, low = 0;

    void add(wide p, unsigned_wide q) // q is positive
    {
        const bool negative = p < 0;
        const unsigned_wide size = negative ? -static_cast<unsigned_wide>(p) : static_cast<unsigned_wide>(p);
        const auto half = [](unsigned_wide x) { return static_cast<unsigned_wide>(static_cast<uint64_t>(x)); };
        const unsigned_wide p0 = half(size), p1 = size >> 64, q0 = half(q), q1 = q >> 64;
        const unsigned_wide bottom = p0 * q0, left = p1 * q0, right = p0 * q1;
        const unsigned_wide middle = (bottom >> 64) + half(left) + half(right);
        unsigned_wide l = half(bottom) | middle << 64;
        unsigned_wide h = p1 * q1 + (left >> 64) + (right >> 64) + (middle >> 64);
        if (negative) {
            l = -l;
            h = ~h + (l == 0);
        }
        low += l;
        high += h + (low < l);
    }
    int sign() const { return high >> 127 ? -1 : (high | low) != 0; }
};

static int exact_in_sphere(const difference<wide> d[4])
{
    exact_sum sum;
    for (int k = 0; k < 4; k++) {
        const difference<wide> &p = d[k];
        const wide minor = determinant(d[(k + 1) % 4], d[(k + 2) % 4], d[(k + 3) % 4]);
        sum.add(k % 2 ? -minor : minor, static_cast<unsigned_wide>(p.x * p.x + p.y * p.y + p.z * p.z));
    }
    return sum.sign();
}

int ralm_in_sphere(const ralm_point &a, const ralm_point &b, const ralm_point &c, const ralm_point &d,
                   const ralm_point &e)
{
    const difference<double> p[4] = {{a, e}, {b, e}, {c, e}, {d, e}};
    double value = 0, size = 0;
    for (int k = 0; k < 4; k++) {
        const double lift = p[k].x * p[k].x + p[k].y * p[k].y + p[k].z * p[k].z;
        const auto &q = p[(k + 1) % 4], &r = p[(k + 2) % 4], &s = p[(k + 3) % 4];
        value += (k % 2 ? -lift : lift) * determinant(q, r, s);
        size += lift * permanent(q, r, s);
    }
    if (std::abs(value) > sphere_error * size)
        return sign(value);
    const difference<wide> exact[4] = {{a, e}, {b, e}, {c, e}, {d, e}};
    return exact_in_sphere(exact);
}
