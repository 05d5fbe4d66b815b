// The surfaces and curves of the models, with their exact derivatives, distances and normals.
#include "support/models.h"

#include <cmath>

static constexpr double pi = 3.141592653589793;

// Answers position, first and second derivatives at uv; an output that is null is left out. Where
// the surface is declared missing it fails with -7 and writes nothing.
int evaluate_model_surface(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                           double dvv[3], void *data)
{
    const model_surface &s = *static_cast<const model_surface *>(data);
    if (s.is_missing && s.is_missing({uv[0], uv[1]}))
        return -7;
    // Exchanged parameters swap du with dv and duu with dvv, while duv stays, which also turns the
    // normal round. The copy has its flag cleared, or the call would never end.
    if (s.exchanged) {
        model_surface straight = s;
        straight.exchanged = false;
        const double vu[2] = {uv[1], uv[0]};
        return evaluate_model_surface(vu, xyz, dv, du, dvv, duv, duu, &straight);
    }
    const double u = uv[0], v = uv[1], cu = std::cos(u), su = std::sin(u);
    // `along` is the derivative of `out` by u, and that of `along` is -out. The surfaces of
    // revolution below get their u derivatives from this.
    const vec3 out = cu * s.x + su * s.y, along = cu * s.y - su * s.x; // radial and tangential unit directions
    const auto set = [](double *to, const vec3 &value) {
        if (to)
            to[0] = value.x, to[1] = value.y, to[2] = value.z;
    };
    switch (s.kind) {
    case model_surface::plane:
        set(xyz, s.o + u * s.x + v * s.y);
        set(du, s.x), set(dv, s.y), set(duu, {}), set(duv, {}), set(dvv, {});
        break;
    case model_surface::cylinder:
        set(xyz, s.o + s.r * out + v * s.z);
        set(du, s.r * along), set(dv, s.z), set(duu, -s.r * out), set(duv, {}), set(dvv, {});
        break;
    case model_surface::cone: {
        // The radius shrinks from r at v = 0 to nothing at v = height, where du vanishes. With r =
        // 1 and height = 2, v = 1 gives radius 0.5 and slope -0.5.
        const double radius = s.r * (1 - v / s.height), slope = -s.r / s.height;
        set(xyz, s.o + radius * out + v * s.z);
        set(du, radius * along), set(dv, slope * out + s.z);
        set(duu, -radius * out), set(duv, slope * along), set(dvv, {});
        break;
    }
    case model_surface::sphere: {
        const double cv = std::cos(v), sv = std::sin(v);
        set(xyz, s.o + s.r * (cv * out + sv * s.z));
        set(du, s.r * cv * along), set(dv, s.r * (cv * s.z - sv * out));
        set(duu, -s.r * cv * out), set(duv, -s.r * sv * along), set(dvv, -s.r * (cv * out + sv * s.z));
        break;
    }
    case model_surface::torus: {
        // v turns round the tube: with R = 3 and r = 1 the radius is 4 at v = 0 and 2 at v = pi.
        const double cv = std::cos(v), sv = std::sin(v), radius = s.R + s.r * cv;
        set(xyz, s.o + radius * out + s.r * sv * s.z);
        set(du, radius * along), set(dv, s.r * (cv * s.z - sv * out));
        set(duu, -radius * out), set(duv, -s.r * sv * along), set(dvv, -s.r * (cv * out + sv * s.z));
        break;
    }
    case model_surface::wave: {
        // `uneven` changes the speed of the parameters but not the shape: 0 and 1 stay where they
        // are, and with 0.7 the middle u = 0.5 moves to p = 0.675. Below 1 in size it keeps p and
        // q increasing.
        const double p = u + s.uneven * u * (1 - u), q = v + s.uneven * v * (1 - v);
        const double pu = 1 + s.uneven * (1 - 2 * u), qv = 1 + s.uneven * (1 - 2 * v), bend = -2 * s.uneven;
        // Derivatives by p and q; the chain rule below takes them to u and v. The height is a sum
        // of a term in p and one in q, so the mixed derivative is zero.
        const vec3 sp = s.x - 2 * pi * s.r * std::sin(2 * pi * p) * s.z, sq = s.y + pi * s.r * std::cos(pi * q) * s.z;
        const vec3 spp = -4 * pi * pi * s.r * std::cos(2 * pi * p) * s.z, sqq = -pi * pi * s.r * std::sin(pi * q) * s.z;
        set(xyz, s.o + p * s.x + q * s.y + s.r * (std::cos(2 * pi * p) + std::sin(pi * q)) * s.z);
        set(du, pu * sp), set(dv, qv * sq);
        set(duu, pu * pu * spp + bend * sp), set(duv, {}), set(dvv, qv * qv * sqq + bend * sq);
        break;
    }
    }
    return 0;
}

// Measures to the unbounded surface, not to the trimmed face. The round kinds need x and y of unit
// length, whereas z may be stretched and is divided by its length.
double model_surface::distance(const vec3 &point) const
{
    const vec3 d = point - o;
    const double h = dot(d, z) / length(z), radial = std::hypot(dot(d, x), dot(d, y));
    switch (kind) {
    case plane: return std::abs(dot(d, cross(x, y)) / length(cross(x, y)));
    case cylinder: return std::abs(radial - r);
    case cone: {
        const double top = height * length(z);
        // The radial gap is taken at right angles to the slope. For r = 1 and top = 2, a point at
        // radial 1 and h = 1 has a gap of 0.5 and a distance of 0.5 / 1.118 = 0.447.
        return std::abs(radial - r * (1 - h / top)) / std::hypot(1, r / top);
    }
    case sphere: return std::abs(length(d) - r);
    case torus: return std::abs(std::hypot(radial - R, h) - r);
    case wave: {
        const double p = dot(d, x) / dot(x, x), q = dot(d, y) / dot(y, y);
        return std::abs(h - r * (std::cos(2 * pi * p) + std::sin(pi * q))); // or less
    }
    }
    return 0;
}

// The result is not of unit length. On a cone or torus the point must lie off the axis, as the
// radial length is a divisor.
vec3 model_surface::normal(const vec3 &point) const
{
    const vec3 d = point - o, radial = dot(d, x) * x + dot(d, y) * y;
    switch (kind) {
    case plane: return cross(x, y);
    case cylinder: return radial;
    case cone: return radial / length(radial) + r / (height * dot(z, z)) * z;
    case sphere: return d;
    // What is subtracted is the nearest point of the circle in the middle of the tube.
    case torus: return d - R / length(radial) * radial;
    case wave: {
        const double p = dot(d, x) / dot(x, x), q = dot(d, y) / dot(y, y);
        return cross(x - 2 * pi * r * std::sin(2 * pi * p) * z, y + pi * r * std::cos(pi * q) * z);
    }
    }
    return {};
}

// With radius 0 this is the segment from a to b. Otherwise a is the centre and b holds the first
// and last angle, so b = {0, 2 pi} and t = 0.25 give a quarter turn.
vec2 model_curve::at(double t) const
{
    if (radius == 0)
        return a + t * (b - a);
    const double angle = b.x + t * (b.y - b.x);
    return a + radius * vec2{std::cos(angle), std::sin(angle)};
}
