// Distances, areas, orientations and small linear systems.
#pragma once

#include "foundation/vec.h"

#include <algorithm>

// ---- Segments ----

// Squared distance from p to the segment ab; t, from 0 to 1, is where the nearest point lies on it.
template <class point> inline double segment_dist2(const point &p, const point &a, const point &b, double &t)
{
    const point ab = b - a;
    const double along = dot(p - a, ab);
    t = 0;
    if (along <= 0)
        return length2(a - p);
    const double ab2 = length2(ab);
    if (along < ab2 && ab2 > 0) {
        t = along / ab2;
        return length2(a + t * ab - p);
    }
    t = 1;
    return length2(b - p);
}

inline double point_segment_dist2(const vec3 &p, const vec3 &a, const vec3 &b, double &t)
{
    return segment_dist2(p, a, b, t);
}

inline double point_segment_dist2_2d(const vec2 &p, const vec2 &a, const vec2 &b, double &t)
{
    return segment_dist2(p, a, b, t);
}

// Do the segments p0 p1 and q0 q1 cross or touch? The tolerance is a length for their boxes and an area for their
// sides.
bool segments_intersect_2d(const vec2 &p0, const vec2 &p1, const vec2 &q0, const vec2 &q1, double tolerance);

// ---- Triangles ----

// Twice the signed area of abc, positive when counter-clockwise.
constexpr double orient2d(const vec2 &a, const vec2 &b, const vec2 &c)
{
    return cross(b - a, c - a);
}

constexpr double triangle_signed_area_2d(const vec2 &a, const vec2 &b, const vec2 &c)
{
    return 0.5 * orient2d(a, b, c);
}

inline double triangle_area_3d(const vec3 &a, const vec3 &b, const vec3 &c)
{
    return 0.5 * length(cross(b - a, c - a));
}

// Cosine of the angle at o between oq and op; 0 when one of them has no length.
inline double angle_cosine_3d(const vec3 &p, const vec3 &o, const vec3 &q)
{
    const vec3 u = q - o, v = p - o;
    const double norm2 = length2(u) * length2(v);
    return norm2 > 0 ? std::clamp(dot(u, v) / std::sqrt(norm2), -1.0, 1.0) : 0;
}

// The direction (c - a) x (b - a), which is opposite to the usual one, as a unit vector; as computed, without length 1,
// for a triangle without area. All normals that are compared with each other come from here.
void triangle_unit_normal(const vec3 &a, const vec3 &b, const vec3 &c, vec3 &normal);

// Brings the longest side times the perimeter over the area to 1 for an equilateral triangle: sqrt(3) / 12.
constexpr double equilateral_shape = 0.14433756729740646;

// That measure of a triangle; larger is worse, infinite without area.
double triangle_shape_quality(const vec3 &a, const vec3 &b, const vec3 &c);

// ---- Determinants and linear systems ----

// Of the matrix with these rows.
constexpr double det3(double a00, double a01, double a02, double a10, double a11, double a12, double a20, double a21,
                      double a22)
{
    return a00 * (a11 * a22 - a12 * a21) - a01 * (a10 * a22 - a12 * a20) + a02 * (a10 * a21 - a11 * a20);
}

// Signed volume, positive when p3 lies where (p1 - p0) x (p2 - p0) points.
double tetra_volume(const vec3 &p0, const vec3 &p1, const vec3 &p2, const vec3 &p3);

// Solves m x = b, m by rows. Returns the determinant; 0 for a singular matrix, and then x is not written.
double solve3x3(const double m[9], const vec3 &b, vec3 &x);

// Three equations for two unknowns: a holds the rows (du, dv) of x, y and z.
// From the equations i and j alone; false when they are singular, and then x is not written.
bool smesh_solve_2x2_rows(const double a[6], vec2 &x, const vec3 &b, int i, int j);
// By least squares, or from two regular equations; false when there are none.
inline bool smesh_solve_3x2_lsq(const double a[6], vec2 &x, const vec3 &b)
{
    const vec3 c0{a[0], a[2], a[4]}, c1{a[1], a[3], a[5]};
    const double c00 = dot(c0, c0), c01 = dot(c0, c1), c11 = dot(c1, c1);
    const double determinant = c00 * c11 - c01 * c01;
    if (determinant != 0 && c00 != 0) {
        const double b0 = dot(c0, b), b1 = dot(c1, b);
        x.y = (b1 * c00 - b0 * c01) / determinant;
        x.x = (b0 - x.y * c01) / c00;
        return true;
    }
    return smesh_solve_2x2_rows(a, x, b, 0, 1) || smesh_solve_2x2_rows(a, x, b, 0, 2) ||
           smesh_solve_2x2_rows(a, x, b, 1, 2);
}
