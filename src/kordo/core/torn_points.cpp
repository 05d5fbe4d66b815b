// Fillets along a chain of edges meet in their cross-sections, and CAD systems may call such a side a point: it has one
// vertex at both ends and is marked as degenerated, whatever its length. Meshed like that, the elements around it would
// reach from its one end to the other.
#include "kordo/core/torn_points.h"

#include <algorithm>

// Notes the ends of a side that is marked as a point, when they lie apart.
static int note_side(const kordo_curve &curve, buffer<kordo_torn_point> &sides)
{
    const kordo_model &model = *curve.face->model;
    if (!(curve.flags & kordo_curve_degenerated_candidate) || curve.samples.empty())
        return status_ok;
    const vec3 &first = kordo_curve_end(curve, kordo_first_end).xyz, &last = kordo_curve_end(curve, kordo_last_end).xyz;
    const double reach = model.process->options.sewing_tolerance.absolute;
    const int edge = kordo_curve_input_edge(curve);
    if (!(length2(last - first) > reach * reach) || !edge)
        return status_ok;
    int32_t points[2] = {0, 0};
    TRY(orvel_cad_edge_get_extremities(curve.cad_edge, &points[0], &points[1]));
    return points[0] == points[1] ? sides.append({edge, points[0], {first, last}}) : status_ok;
}

int kordo_find_torn_points(kordo_model &model)
{
    buffer<kordo_torn_point> &torn = model.torn_points;
    torn.clear();
    buffer<kordo_torn_point> sides;
    for (const kordo_face *face : model.faces)
        for (const kordo_curve *curve : face->curves)
            TRY(note_side(*curve, sides));
    // Two faces must share the side: what a single one has for itself may end in a point that is drawn too blunt.
    std::sort(sides.begin(), sides.end(), [](const auto &a, const auto &b) { return a.edge < b.edge; });
    for (int i = 1; i < sides.count; i++)
        if (sides[i].edge == sides[i - 1].edge && (torn.empty() || torn.back().edge != sides[i].edge))
            TRY(torn.append(sides[i]));
    if (torn.empty())
        return status_ok;

    for (const kordo_face *face : model.faces)
        for (kordo_curve *curve : face->curves)
            if (std::binary_search(torn.begin(), torn.end(), kordo_torn_point{kordo_curve_input_edge(*curve), 0, {}},
                                   [](const auto &a, const auto &b) { return a.edge < b.edge; }))
                curve->flags &= ~kordo_curve_degenerated_candidate;
    std::sort(torn.begin(), torn.end(), [](const auto &a, const auto &b) { return a.point < b.point; });
    return status_ok;
}

int kordo_point_at(const kordo_model &model, int point, const vec3 &end)
{
    const buffer<kordo_torn_point> &torn = model.torn_points;
    const auto *t =
        std::lower_bound(torn.begin(), torn.end(), point, [](const auto &a, int id) { return a.point < id; });
    for (; t != torn.end() && t->point == point; t++)
        if (length2(end - t->places[1]) < length2(end - t->places[0]))
            return 0;
    return point;
}
