// Points and vectors of the plane and of space.
#pragma once

#include <cmath>

constexpr double square(double x) { return x * x; }

struct vec2 {
    double x = 0, y = 0;

    // As the two reals in a row that the core library reads and writes.
    double *data() { return reinterpret_cast<double *>(this); }
    const double *data() const { return reinterpret_cast<const double *>(this); }
    double &operator[](int i) { return data()[i]; }
    double operator[](int i) const { return data()[i]; }
};

struct vec3 {
    double x = 0, y = 0, z = 0;

    // As the three reals in a row that the core library reads and writes.
    double *data() { return reinterpret_cast<double *>(this); }
    const double *data() const { return reinterpret_cast<const double *>(this); }
    double &operator[](int i) { return data()[i]; }
    double operator[](int i) const { return data()[i]; }
};

static_assert(sizeof(vec2) == 2 * sizeof(double) && sizeof(vec3) == 3 * sizeof(double));

constexpr vec2 operator+(const vec2 &a, const vec2 &b) { return {a.x + b.x, a.y + b.y}; }
constexpr vec2 operator-(const vec2 &a, const vec2 &b) { return {a.x - b.x, a.y - b.y}; }
constexpr vec2 operator-(const vec2 &a) { return {-a.x, -a.y}; }
constexpr vec2 operator*(double s, const vec2 &a) { return {s * a.x, s * a.y}; }
constexpr vec2 operator*(const vec2 &a, double s) { return {s * a.x, s * a.y}; }
constexpr vec2 operator/(const vec2 &a, double s) { return {a.x / s, a.y / s}; }
constexpr vec2 &operator+=(vec2 &a, const vec2 &b) { return a = a + b; }
constexpr vec2 &operator-=(vec2 &a, const vec2 &b) { return a = a - b; }
constexpr vec2 &operator*=(vec2 &a, double s) { return a = a * s; }
constexpr double dot(const vec2 &a, const vec2 &b) { return a.x * b.x + a.y * b.y; }
constexpr double cross(const vec2 &a, const vec2 &b) { return a.x * b.y - a.y * b.x; }
constexpr double length2(const vec2 &a) { return dot(a, a); }
inline double length(const vec2 &a) { return std::sqrt(dot(a, a)); }
inline vec2 unit(const vec2 &a) // a itself when it has no length
{
    const double l = length(a);
    return l > 0 ? a / l : a;
}

constexpr vec3 operator+(const vec3 &a, const vec3 &b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr vec3 operator-(const vec3 &a, const vec3 &b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr vec3 operator-(const vec3 &a) { return {-a.x, -a.y, -a.z}; }
constexpr vec3 operator*(double s, const vec3 &a) { return {s * a.x, s * a.y, s * a.z}; }
constexpr vec3 operator*(const vec3 &a, double s) { return {s * a.x, s * a.y, s * a.z}; }
constexpr vec3 operator/(const vec3 &a, double s) { return {a.x / s, a.y / s, a.z / s}; }
constexpr vec3 &operator+=(vec3 &a, const vec3 &b) { return a = a + b; }
constexpr vec3 &operator-=(vec3 &a, const vec3 &b) { return a = a - b; }
constexpr vec3 &operator*=(vec3 &a, double s) { return a = a * s; }
constexpr double dot(const vec3 &a, const vec3 &b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr vec3 cross(const vec3 &a, const vec3 &b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
constexpr double length2(const vec3 &a) { return dot(a, a); }
inline double length(const vec3 &a) { return std::sqrt(dot(a, a)); }
inline vec3 unit(const vec3 &a)
{
    const double l = length(a);
    return l > 0 ? a / l : a;
}
