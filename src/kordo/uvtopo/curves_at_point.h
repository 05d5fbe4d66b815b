// The curves of a face that meet at a uv point.
#pragma once

#include "kordo/core/kordo_model.h"

#include <iterator>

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

// The direction of a curve in the loops of its face against its CAD edge: 1, -1, or 0 when the CAD does not tell.
int kordo_curve_orientation(const kordo_curve &curve);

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
