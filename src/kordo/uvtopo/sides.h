// How the curves of a face run, and how they lie to the sides of its working range.
//
// A side of an axis k, 0 for u and 1 for v, has the index 2 k for its low end and 2 k + 1 for its high end.
#pragma once

#include "kordo/core/kordo_model.h"

// Side classes; 0 is none.
constexpr int kordo_side_touched = 1;
constexpr int kordo_side_along = 2; // a curve lies along the side
constexpr int kordo_side_fixed = 2; // a curve end was put there on purpose, and stays

// Notes whether the edges of the face tell on which side it lies.
void kordo_face_set_orientation_flag(kordo_face &face);

// 1 for a domain to the left of its curves, 0 for one to the right.
[[nodiscard]] int kordo_face_orientation(kordo_face &face);

// Sets the side classes of curves and ends; with `mode` 1 those of ends that need no closing are taken back. `close_u`
// and `close_v`, which may be null, tell whether segments are wanted along the sides of u and of v.
[[nodiscard]] int kordo_face_classify_sides(kordo_face &face, int mode, int *close_u, int *close_v);

// The curves behind the ends that meet at a uv point; a curve with both ends there comes twice. Removed ones count:
//     for (kordo_curve *curve : kordo_curves_at_point(face, id)) ...
struct kordo_curves_at_point {
    const kordo_edge_curve_ref *refs;
    const int *edge = nullptr, *last = nullptr;

    kordo_curves_at_point(const kordo_face &face, int id) : refs(face.model->edge_curve_refs.begin())
    {
        if (id <= 0 || !face.uv_points[id])
            return;
        edge = face.uv_points[id]->edge_ids.begin();
        last = face.uv_points[id]->edge_ids.end();
        skip_wires();
    }
    kordo_curves_at_point begin() const { return *this; }
    std::default_sentinel_t end() const { return {}; }
    bool operator==(std::default_sentinel_t) const { return edge == last; }
    kordo_curve *operator*() const { return refs[*edge].curve; }
    kordo_curves_at_point &operator++()
    {
        edge++;
        skip_wires();
        return *this;
    }
    void skip_wires() // and ids that are gone
    {
        while (edge != last && !refs[*edge].curve)
            edge++;
    }
};

// Whether a curve bounds its face: present, no point curve, not inside.
inline bool kordo_curve_is_boundary(const kordo_curve *curve)
{
    return kordo_curve_is_edge(curve) && curve->flags & kordo_curve_boundary;
}

// The box in the parameter plane of the curves that bound a face.
kordo_box<vec2> kordo_face_boundary_box(const kordo_face &face);

// Whether the boundary is closed but for the curves along degenerate sides that were taken out of it.
bool kordo_face_is_open_at_poles_only(const kordo_face &face);

// The degenerate side that a face reaches whose boundary runs round the surface an odd number of times: the only one,
// or the one that its curves lead to; -1 for none. For faces whose edges don't tell their direction.
int kordo_face_surrounded_pole(const kordo_face &face);

// The number of boundary curves that end at a uv point, 1 for a loose end; and of the curves that were removed there.
int kordo_face_count_oriented_at_point(const kordo_face &face, int id);
int kordo_face_remove_curves_at_point(kordo_face &face, int id);

// A curve with an end at a uv point, and which end; null when there is none. Its uv there, or null.
const kordo_curve *kordo_face_curve_end_at_point(const kordo_face &face, int id, int &end);
const vec2 *kordo_curve_end_index_at_point(const kordo_face &face, int id);

// Whether a CAD point lies at a uv point.
bool kordo_face_uv_point_has_point_curve(const kordo_face &face, int id);

// The boundary curve at a uv point that turns furthest away from a direction: 1 when it arrives there in the loops of
// the face, -1 when it leaves, 0 when there is none.
int kordo_face_extreme_curve_at_point(const kordo_face &face, int id, const vec2 &direction, int &edge_id);

// The same with a wanted sign, which decides between curves of one direction: 2 when the curve agrees, 0 when it does
// not, 1 when there is none.
int kordo_face_extreme_oriented_curve_at_point(const kordo_face &face, int id, const vec2 &direction, double sign,
                                               int &edge_id);

// The largest distance of a sample from a value of u, or of v.
double kordo_curve_max_u_distance(const kordo_curve &curve, double value);
double kordo_curve_max_v_distance(const kordo_curve &curve, double value);

// Moves a curve in the parameter plane.
void kordo_curve_translate_uv(kordo_curve &curve, const vec2 &move);
