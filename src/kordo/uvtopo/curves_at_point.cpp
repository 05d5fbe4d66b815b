#include "kordo/uvtopo/curves_at_point.h"

#include "kordo/core/identities.h"

#include <algorithm>

constexpr double cosine_precision = 0.001; // within which two curves run the same way

int kordo_curve_orientation(const kordo_curve &curve)
{
    int32_t orientation = 0;
    if (!curve.cad_edge || orvel_cad_edge_get_orientation(curve.cad_edge, &orientation) != status_ok)
        return 0;
    return orientation;
}

int kordo_face_count_oriented_at_point(const kordo_face &face, int id)
{
    int count = 0;
    for (const kordo_curve *curve : kordo_curves_at_point(face, id))
        count += kordo_curve_is_boundary(curve);
    return count;
}

int kordo_face_remove_curves_at_point(kordo_face &face, int id)
{
    int count = 0;
    for (kordo_curve *curve : kordo_curves_at_point(face, id))
        if (kordo_curve_is_present(curve)) {
            kordo_curve_remove(*curve);
            count++;
        }
    return count;
}

const kordo_curve *kordo_face_curve_end_at_point(const kordo_face &face, int id, int &end)
{
    const kordo_curve *found = nullptr;
    for (const kordo_curve *curve : kordo_curves_at_point(face, id)) {
        found = curve;
        if (kordo_curve_is_present(curve))
            break;
    }
    if (found)
        end = kordo_curve_uv_point(*found, kordo_first_end).id == face.uv_points[id]->id ? kordo_first_end
                                                                                         : kordo_last_end;
    return found;
}

const vec2 *kordo_curve_end_index_at_point(const kordo_face &face, int id)
{
    int end = 0;
    const kordo_curve *curve = kordo_face_curve_end_at_point(face, id, end);
    return curve ? &kordo_curve_end(*curve, end).uv : nullptr;
}

bool kordo_face_uv_point_has_point_curve(const kordo_face &face, int id)
{
    for (const kordo_curve *curve : kordo_curves_at_point(face, id))
        if (kordo_curve_is_present(curve) && curve->flags & kordo_curve_point_curve)
            return true;
    return false;
}

// The sign of the curve whose chord makes the smallest cosine with a direction. Within the tolerance the first one
// stays, unless the later one has the wanted sign.
static int extreme_curve(const kordo_face &face, int id, const vec2 &direction, double tolerance, double wanted,
                         int &edge_id)
{
    edge_id = 0;
    int sign = 0;
    double smallest = INFINITY;
    for (const kordo_curve *curve : kordo_curves_at_point(face, id)) {
        if (!kordo_curve_is_boundary(curve))
            continue;
        const bool at_first = kordo_curve_uv_point(*curve, kordo_first_end).id == face.uv_points[id]->id;
        const vec2 chord = kordo_curve_end(*curve, at_first).uv - kordo_curve_end(*curve, !at_first).uv;
        const double lengths = length(direction) * length(chord);
        if (!(lengths > 0)) {
            kordo_trace(*face.model, 100, " Warning : computing iemax on a null uv sized curve \n");
            continue;
        }
        const double cosine = dot(chord, direction) / lengths;
        const int travel = at_first == (kordo_curve_orientation(*curve) != -1) ? -1 : 1;
        if (cosine < smallest - tolerance || (std::abs(cosine - smallest) < tolerance && travel * wanted >= 0)) {
            smallest = cosine;
            sign = travel;
            edge_id = curve->xyz_edge_id;
        }
    }
    return sign;
}

int kordo_face_extreme_curve_at_point(const kordo_face &face, int id, const vec2 &direction, int &edge_id)
{
    return extreme_curve(face, id, direction, 0, 0, edge_id);
}

int kordo_face_extreme_oriented_curve_at_point(const kordo_face &face, int id, const vec2 &direction, double sign,
                                               int &edge_id)
{
    const int found = extreme_curve(face, id, direction, cosine_precision, sign, edge_id);
    return found == 0 ? 1 : found * sign >= 0 ? 2 : 0;
}
