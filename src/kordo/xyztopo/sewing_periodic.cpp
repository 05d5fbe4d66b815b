// A face that closes on itself, a cylinder cut open for example, has two free stretches of boundary at one place in
// space. Ends that lie together are one vertex when the way between them over the surface leads round it.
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
        if (orvel_cad_face_surface(face.cad_face, uv.data(), p.data(), nullptr, nullptr, nullptr, nullptr, nullptr) !=
            status_ok)
            return false;
        way += length(p - last);
        last = p;
    }
    return way + length(to.xyz - last) >= detour * length(to.xyz - from.xyz);
}

// Joins an end of a free curve to the ends of free curves of its face that lie at the same place.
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
        if (!kordo_curve_is_free(other) || other->face != &face)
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

// Makes one edge of a free curve and another one at the same vertex that lies on it.
static void join_edges(const kordo_curve &curve, int end)
{
    kordo_model &model = *curve.face->model;
    const double tolerance = model.process->options.sewing_tolerance.absolute;
    const int_set &ids = kordo_curve_vertex(curve, end).edge_ids;
    for (int i = 1; i <= ids.count() && kordo_curve_is_free(&curve); i++) {
        const kordo_curve *other = model.edge_curve_refs[ids.key(i)].curve;
        double largest = 0, mean = 0;
        if (other == &curve || !kordo_curve_is_free(other) || !kordo_curves_join_same_vertices(curve, *other) ||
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
        for (const kordo_curve *curve : face->curves)
            for (int end = 0; end < 2 && kordo_curve_is_free(curve); end++) {
                join_ends(*curve, end);
                join_edges(*curve, end);
            }
    }
    return status_ok;
}
