// Small geometry. Linear systems are solved by elimination; one that is singular, also by rounding, leaves its result
// alone.
#include "foundation/geometry.h"

#include <algorithm>

// ---- Segments ----

// Do the ends of q lie on different sides of p0 p1, or on it?
static bool straddles(const vec2 &p0, const vec2 &p1, const vec2 &q0, const vec2 &q1, double tolerance)
{
    const double a0 = triangle_signed_area_2d(p0, p1, q0);
    const double a1 = triangle_signed_area_2d(p0, p1, q1);
    // Each half takes one order of the two signs, and an area within the tolerance counts for both
    // sides. With tolerance 0.1, areas 0.05 and 3 pass, while 2 and 3 fail.
    return (a0 <= tolerance && a1 >= -tolerance) || (a0 >= -tolerance && a1 <= tolerance);
}

bool segments_intersect_2d(const vec2 &p0, const vec2 &p1, const vec2 &q0, const vec2 &q1, double tolerance)
{
    // Needed for segments on one line: all their areas are 0, so both side tests pass even when
    // the segments lie far apart. Only a gap between the boxes tells them apart.
    if (std::min(p0.x, p1.x) - std::max(q0.x, q1.x) > tolerance ||
        std::min(q0.x, q1.x) - std::max(p0.x, p1.x) > tolerance ||
        std::min(p0.y, p1.y) - std::max(q0.y, q1.y) > tolerance ||
        std::min(q0.y, q1.y) - std::max(p0.y, p1.y) > tolerance)
        return false;
    return straddles(p0, p1, q0, q1, tolerance) && straddles(q0, q1, p0, p1, tolerance);
}

// ---- Triangles ----

void triangle_unit_normal(const vec3 &a, const vec3 &b, const vec3 &c, vec3 &normal)
{
    normal = cross(c - a, b - a);
    const double norm = length(normal);
    // Dividing by a zero length would turn the normal into NaN.
    if (norm > 0)
        normal = normal / norm;
}

double triangle_shape_quality(const vec3 &a, const vec3 &b, const vec3 &c)
{
    const double ab = length(b - a), bc = length(c - b), ca = length(a - c);
    const double area = triangle_area_3d(a, b, c);
    // Sides 3, 4 and 5 give 5 * 12 / 6 = 10, times the constant about 1.44.
    return area == 0 ? INFINITY : std::max({ab, bc, ca}) * (ab + bc + ca) * equilateral_shape / area;
}

// ---- Determinants and linear systems ----

double tetra_volume(const vec3 &p0, const vec3 &p1, const vec3 &p2, const vec3 &p3)
{
    const vec3 a = p1 - p0, b = p2 - p0, c = p3 - p0;
    return det3(a.x, b.x, c.x, a.y, b.y, c.y, a.z, b.z, c.z) * 0.16666666666666666;
}

double solve3x3(const double m[9], const vec3 &b, vec3 &x)
{
    const double determinant = det3(m[0], m[1], m[2], m[3], m[4], m[5], m[6], m[7], m[8]);
    if (determinant == 0)
        return 0;
    // Works on a copy with b as fourth column, so m stays intact and x may be the same object as
    // b.
    double rows[3][4];
    for (int i = 0; i < 3; i++) {
        std::copy_n(m + 3 * i, 3, rows[i]);
        rows[i][3] = b[i];
    }
    const auto size = [&rows](int row, int column) { return std::abs(rows[row][column]); };

    // The largest entry of the column becomes the pivot, which keeps the factors within 1 in size.
    // A first column of 2, -4, 1 gives p = 1, q = 0, r = 2 and the factors -0.5 and -0.25.
    const int p = size(0, 0) > size(1, 0) && size(0, 0) > size(2, 0) ? 0 : size(1, 0) > size(2, 0) ? 1 : 2;
    int q = p == 1 ? 0 : 1; // the two rows that are left
    int r = p == 2 ? 0 : 2;
    if (rows[p][0] == 0)
        return 0;
    for (const int i : {q, r}) {
        const double factor = rows[i][0] / rows[p][0];
        // Column 0 of these rows isn't read again, so it keeps its old values.
        for (int k = 1; k < 4; k++)
            rows[i][k] -= factor * rows[p][k];
    }
    if (!(size(q, 1) > size(r, 1)))
        std::swap(q, r);
    if (rows[q][1] == 0)
        return 0;
    const double factor = rows[r][1] / rows[q][1];
    for (int k = 2; k < 4; k++)
        rows[r][k] -= factor * rows[q][k];
    if (rows[r][2] == 0) // by rounding: as good as singular
        return 0;
    // Only rows were exchanged, so the columns still belong to x, y and z in that order.
    x.z = rows[r][3] / rows[r][2];
    x.y = (rows[q][3] - x.z * rows[q][2]) / rows[q][1];
    x.x = (rows[p][3] - x.z * rows[p][2] - x.y * rows[p][1]) / rows[p][0];
    return determinant;
}

bool smesh_solve_2x2_rows(const double a[6], vec2 &x, const vec3 &b, int i, int j)
{
    const double *ai = a + 2 * i, *aj = a + 2 * j;
    const double determinant = ai[0] * aj[1] - aj[0] * ai[1];
    if (determinant == 0)
        return false;
    // The determinant is then -aj[0] * ai[1], so neither divisor is 0. The same holds in the next
    // branch.
    if (ai[0] == 0) {
        x.y = b[i] / ai[1];
        x.x = (b[j] - x.y * aj[1]) / aj[0];
    } else if (aj[1] == 0) {
        x.x = b[j] / aj[0];
        x.y = (b[i] - x.x * ai[0]) / ai[1];
    } else {
        x.y = (ai[0] * b[j] - aj[0] * b[i]) / determinant;
        x.x = (b[i] - x.y * ai[1]) / ai[0];
    }
    return true;
}
