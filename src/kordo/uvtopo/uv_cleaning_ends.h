// Curve ends of a face, what lies near them in its parameter plane, and how two of them become one.
//
// Parameters have no unit, so every limit on them, here and in the steps that clean a boundary, is a part of something
// of the face: of `uv_extents` where u and v are compared one by one, of `uv_diagonal` where a length is, and of a
// period at the border of the working range. kordo_face_rescale_parametrization, in the middle of the path, changes all
// three: a limit is taken anew in each step.
#pragma once

#include "kordo/core/kordo_model.h"

#include <algorithm>

struct curve_end {
    kordo_curve *curve = nullptr;
    int end = 0;

    bool operator==(const curve_end &) const = default;
    kordo_uv_point &point() const { return kordo_curve_uv_point(*curve, end); }
    kordo_xyz_vertex &vertex() const { return kordo_curve_vertex(*curve, end); }
    const vec2 &uv() const { return kordo_curve_end(*curve, end).uv; }
    const vec3 &xyz() const { return kordo_curve_end(*curve, end).xyz; }
};

// Make two ends of a face one, in its parameter plane alone or in space as well.
[[nodiscard]] int join_in_uv(const curve_end &a, const curve_end &b);
[[nodiscard]] int join(const curve_end &a, const curve_end &b);

// Whether a curve comes back near its start. That no other end lies nearer doesn't tell: so it is with a short edge
// whose neighbours lie a period away.
inline bool is_loop(const kordo_curve &curve)
{
    const vec2 apart = kordo_curve_end(curve, kordo_last_end).uv - kordo_curve_end(curve, kordo_first_end).uv;
    return 4 * length2(apart) < square(curve.uv_length);
}

// Whether the ends that the CAD calls one lie together in the parameter plane, too, and not on opposite sides of the
// curve's box, as those of a rim do, a period apart.
bool has_closed_ends(const kordo_curve &curve);

// What lies on the surface of a face between two samples, at a fraction of the way in its parameter plane.
curve_sample sample_between(const kordo_face &face, const curve_sample &a, const curve_sample &b, double t);

// A place on a curve: a fraction of the segment that begins with a sample.
struct curve_place {
    int segment = 0;
    double t = 0;
};

// The place on a curve nearest to a point of the parameter plane, and its squared distance; infinite for a point curve.
double project_on_curve(const kordo_curve &curve, const vec2 &uv, curve_place &nearest);

// Is a difference below a limit in u and in v?
inline bool within(const vec2 &difference, const vec2 &limit)
{
    return std::fabs(difference.x) < limit.x && std::fabs(difference.y) < limit.y;
}

// Is a side of the uv box a single point in space?
inline bool has_degenerate_side(const kordo_face &face)
{
    return std::any_of(std::begin(face.box_side), std::end(face.box_side), [](int side) { return side != 0; });
}

// ---- Searches ----

// Makes the grid of a face's curves as they lie now: their xyz edge ids.
[[nodiscard]] int kordo_face_build_curve_uv_grid(kordo_face &face);

// A face of fewer curves shows all of them to every search; in others the grid gives those that come within reach.
constexpr int kordo_few_curves = 10;

struct uv_search {
    kordo_face &face;
    vec2 reach;                  // in u and in v
    buffer<kordo_curve *> found; // by the last query: curves not removed, in the order of the face
    buffer<int> seen;            // query that met a curve last, by its slot
    int query = 0;

    uv_search(kordo_face &of, const vec2 &within) : face(of), reach(within) {}
    uv_search(const uv_search &) = delete;
    ~uv_search() { face.curve_uv_grid.reset(); }

    bool in_grid() const { return face.curve_uv_grid.get() != nullptr; }
};

// Takes in the curves as they lie now; call it again after curves have moved.
[[nodiscard]] int uv_search_start(uv_search &search);

// Takes in a curve that was made since.
[[nodiscard]] int uv_search_add(uv_search &search, const kordo_curve &curve);

// Fills `found` for a point.
[[nodiscard]] int uv_search_around(uv_search &search, const vec2 &uv);
