// A face that closes on itself, a cylinder cut open for example, has two free stretches of boundary at one place in
// space. Ends that lie together are one vertex when the way between them over the surface leads round it. Neighbours
// along the seam may be divided elsewhere: they are cut here, too, and then the curves around are sewn once more.
#include "kordo/xyztopo/sewing.h"

#include "kordo/core/identities.h"
#include "kordo/xyztopo/curve_edits.h"
#include "kordo/xyztopo/proximity_grid.h"

#include <algorithm>
#include <cmath>

// Does the straight way in the parameter plane lead round the surface? False when it can't be followed.
static bool leads_round(const kordo_face &face, const curve_sample &from, const curve_sample &to)
{
    constexpr int steps = 4;
    constexpr double detour = 2;
    double way = 0;
    vec3 last = from.xyz;
    for (int k = 1; k < steps; k++) {
        const vec2 uv = from.uv + (to.uv - from.uv) * (static_cast<double>(k) / steps);
        vec3 p;
        if (surface_point(face.cad_face, uv, p) != status_ok)
            return false;
        way += length(p - last);
        last = p;
    }
    return way + length(to.xyz - last) >= detour * length(to.xyz - from.xyz);
}

// Joins an end of a free curve to the ends of its face's curves that lie at the same place. The other side of a seam
// isn't free where a neighbour has taken it.
static void join_ends(const kordo_curve &curve, int end)
{
    constexpr double closest = 0.3; // of the shortest curve around: ends farther apart than that are no gap
    const kordo_face &face = *curve.face;
    kordo_model &model = *face.model;
    const curve_sample &from = kordo_curve_end(curve, end);
    const double tolerance = model.process->options.sewing_tolerance.absolute;
    const int_set &ids = model.grid_cells[kordo_proximity_grid_cell_of_point(model, from.xyz)];
    for (int i = 1; i <= ids.count(); i++) {
        const kordo_curve *other = model.edge_curve_refs[ids.key(i)].curve;
        if (!kordo_curve_has_length(other) || other->face != &face)
            continue;
        for (int other_end = 0; other_end < 2; other_end++) {
            const kordo_xyz_vertex &a = kordo_curve_vertex(curve, end), &b = kordo_curve_vertex(*other, other_end);
            const curve_sample &to = kordo_curve_end(*other, other_end);
            const double gap = length(to.xyz - from.xyz);
            if (a.id == b.id || gap > tolerance || gap > closest * kordo_shortest_curve_at(model, a) ||
                gap > closest * kordo_shortest_curve_at(model, b) || !leads_round(face, from, to))
                continue;
            kordo_model_merge_xyz_vertices(model, curve.xyz_vertex_ids[end], other->xyz_vertex_ids[other_end]);
            kordo_trace(model, 100, "p-periodic face (%ld)\n", face.face_id);
        }
    }
}

// Whether a curve lies on another one all along.
static bool lies_on(const kordo_curve &curve, const kordo_curve &other, double within)
{
    for (int i = curve.first_sample; i <= curve.last_sample; i++)
        if (kordo_nearest_place(other, curve.samples[i].xyz, within * within).distance2 == INFINITY)
            return false;
    return true;
}

// Cuts free curves where an end of another one lies on their inside: the two sides of a seam need not be divided alike.
// Nor need a neighbour be, which has a corner of its own there: the sewing then took that for the place to join.
static int cut_opposite(const kordo_curve &curve, int end)
{
    constexpr double closest = 0.3; // of the shortest curve at the end
    constexpr uint32_t whole =
        kordo_curve_seam | kordo_curve_required | kordo_curve_required_discretization | kordo_curve_point_curve;
    const kordo_face &face = *curve.face;
    kordo_model &model = *face.model;
    const curve_sample from = kordo_curve_end(curve, end);
    const double reach = std::min(model.process->options.sewing_tolerance.absolute,
                                  closest * kordo_shortest_curve_at(model, kordo_curve_vertex(curve, end)));
    const int_set &ids = model.grid_cells[kordo_proximity_grid_cell_of_point(model, from.xyz)];
    for (int i = 1; i <= ids.count(); i++) {
        kordo_curve *other = model.edge_curve_refs[ids.key(i)].curve;
        if (other == &curve || !kordo_curve_is_free(other) || (other->flags & whole) || other->sources.count > 1)
            continue;
        const kordo_place at = kordo_nearest_place(*other, from.xyz, reach * reach);
        if (at.distance2 == INFINITY || length(kordo_curve_end(*other, 0).xyz - from.xyz) <= reach ||
            length(kordo_curve_end(*other, 1).xyz - from.xyz) <= reach)
            continue;
        const curve_sample to = kordo_sample_between(other->samples[at.segment], other->samples[at.segment + 1], at.t);
        if (!(other->face == &face ? leads_round(face, from, to) : lies_on(curve, *other, reach)))
            continue;
        kordo_curve *piece = nullptr;
        TRY(kordo_curve_split(*other, at.segment, curve.xyz_vertex_ids[end], at.t, false, false, piece));
    }
    return status_ok;
}

// Whether a curve of the same face that starts or ends where `curve` does lies on the other side of the seam.
static bool is_opposite(const kordo_curve &curve, int end, const kordo_curve &other)
{
    if (other.face != curve.face || !kordo_curve_has_length(&other))
        return false;
    const int id = kordo_curve_vertex(curve, end).id;
    const int other_end = kordo_curve_vertex(other, kordo_first_end).id == id ? kordo_first_end : kordo_last_end;
    return leads_round(*curve.face, kordo_curve_end(curve, end), kordo_curve_end(other, other_end));
}

// Makes one edge of a free curve and another one at the same vertex that lies on it. Where parts touch, the sewing may
// have given the other side of the seam to the neighbour.
static void join_edges(const kordo_curve &curve, int end)
{
    kordo_model &model = *curve.face->model;
    const double tolerance = model.process->options.sewing_tolerance.absolute;
    const int_set &ids = kordo_curve_vertex(curve, end).edge_ids;
    for (int i = 1; i <= ids.count() && kordo_curve_is_free(&curve); i++) {
        const kordo_curve *other = model.edge_curve_refs[ids.key(i)].curve;
        double largest = 0, mean = 0;
        if (other == &curve || !other || !(kordo_curve_is_free(other) || is_opposite(curve, end, *other)) ||
            !kordo_curves_join_same_vertices(curve, *other) ||
            !kordo_curves_xyz_distance(curve, *other, tolerance * tolerance,
                                       kordo_curve_compare_orientation(curve, *other), largest, mean) ||
            !kordo_curves_can_identify(curve, *other))
            continue;
        kordo_model_merge_xyz_edges(model, curve.xyz_edge_id, other->xyz_edge_id);
        kordo_trace(model, 100, "c-periodic face (%ld)\n", curve.face->face_id);
    }
}

int kordo_close_self_periodic_faces(kordo_model &model)
{
    TRY(kordo_proximity_grid_need(model));
    for (kordo_face *face : model.faces) {
        if (!face)
            continue;
        if (std::none_of(face->curves.begin(), face->curves.end(), kordo_curve_is_free))
            continue;
        for (int i = 0; i < face->curves.count(); i++) // cuts append to the curves
            for (int end = 0; end < 2 && kordo_curve_has_length(face->curves[i]); end++) {
                if (kordo_curve_is_free(face->curves[i]))
                    join_ends(*face->curves[i], end);
                TRY(cut_opposite(*face->curves[i], end));
                if (kordo_curve_is_free(face->curves[i]))
                    join_edges(*face->curves[i], end);
            }
    }
    // Ends of two seams may have kept apart what lies around them, edges of several faces, too.
    TRY(kordo_sew_curve_ends_by_projection(model, 0));
    return kordo_sew_overlapping_curves(model, 0);
}
