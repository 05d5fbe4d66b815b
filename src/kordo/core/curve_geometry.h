// One curve as the caller defines it, by its functions in the parameter plane and in space: points of it, where the
// steps between them are too long, and its refinement into samples.
#pragma once

#include "kordo/core/kordo_model.h"

// Where the uv curve is when it has come as far as the 3D curve, in equal steps of t.
struct curve_speeds {
    buffer<double> on_face, in_space; // lengths, as parts of the whole
    buffer<vec2> uv;
    double from = 0, step = 0; // no step: the two run together, or can't be compared

    vec2 uv_at(double t) const;
};

// What the points of a curve are computed from and measured by, read once for all of them.
struct curve_geometry {
    const kordo_face *face = nullptr;
    surface_reach reach; // of the face
    orvel_cad_edge *edge = nullptr;
    orvel_cad_curve3d_fn curve3d = nullptr; // null when the edge has none
    void *curve3d_data = nullptr;
    bool well_defined = false;     // uv curve and 3D curve agree parameter by parameter
    double t_range = INFINITY;     // of the edge; infinite when unknown, and then no step is too long
    double size = 0, diagonal = 0; // of the face and of the model
    const curve_speeds *speeds = nullptr;
};

curve_geometry curve_read_geometry(const kordo_curve &curve);

// Compares the two functions of a curve between two parameters.
[[nodiscard]] int curve_measure_speeds(const curve_geometry &g, double from, double to, curve_speeds &speeds);

// The sample at t by the uv curve and the surface; false when one of them fails or its answer is not finite.
bool curve_sample_on_face(const curve_geometry &g, double t, curve_sample &sample);

// The point of the 3D curve; false when it fails, with its status when wanted, or its answer is not finite.
bool curve_point_in_space(const curve_geometry &g, double t, vec3 &p, int *status = nullptr);

// A step between two samples is too long when it covers the part `t` of the edge's range and exceeds another limit.
struct step_limits {
    double t;
    double uv_sum;   // its squared uv length, of a sum of such lengths
    double extent;   // its u or v, of the face's extent in that direction
    double size;     // its length in space, of the face's size
    double diagonal; // likewise, of the model's diagonal
};
constexpr step_limits usual_step = {1e-6, 1.0 / 64, 0.04, 0.04, 0.0004};
constexpr step_limits enhanced_step = {1e-6, 1.0 / 64, 0.01, 0.01, 1e-5};

inline bool kordo_segment_needs_refinement(const curve_geometry &g, const curve_sample &a, const curve_sample &b,
                                           double uv_sum2, const step_limits &limits = usual_step)
{
    if (!(std::abs(a.t - b.t) >= limits.t * g.t_range))
        return false;
    const vec2 extents = g.face->uv_extents, uv = b.uv - a.uv;
    const double length2_in_space = length2(b.xyz - a.xyz);
    const auto longer_than = [&](double limit) { return length2_in_space > limit * limit; };
    return length2(uv) > limits.uv_sum * uv_sum2 || std::abs(uv.x) > limits.extent * extents.x ||
           std::abs(uv.y) > limits.extent * extents.y || longer_than(limits.size * g.size) ||
           longer_than(limits.diagonal * g.diagonal);
}

// Of the model's diagonal: how far apart the definitions of a curve may be when no better place is found.
constexpr double relaxed_gap = 0.002;
constexpr double last_resort = 0.03; // before the curve is given up

constexpr int midsample_none = 0;
constexpr int midsample_poor = 1; // found, but not well between the two
constexpr int midsample_good = 2;

// As kordo_curve_compute_midsample; `gap2` receives how far apart the curve's definitions are there, squared.
int curve_find_midsample(const curve_geometry &g, kordo_curve &curve, const curve_sample &a, const curve_sample &b,
                         double low, double middle, double high, curve_sample &found, double &gap2);

// Squared distance of m from its place on the segment ab in space: `place`, the one that its uv has on that segment in
// the parameter plane, or the one that its parameter has, whichever is farther.
inline double sample_offset2(const curve_sample &m, const curve_sample &a, const curve_sample &b, double place)
{
    const vec3 chord = b.xyz - a.xyz, along = m.xyz - a.xyz;
    double largest = 0;
    if (a.t != b.t)
        largest = length2(along - (m.t - a.t) / (b.t - a.t) * chord);
    return length2(b.uv - a.uv) > 0 ? std::max(largest, length2(along - place * chord)) : largest;
}

// Appends samples from `first` to `last`, both included. `whole` is false when a stretch of the curve is missing.
[[nodiscard]] int curve_refine(const curve_geometry &g, kordo_curve &curve, const curve_sample &first,
                               const curve_sample &last, buffer<curve_sample> &samples, bool &whole);
