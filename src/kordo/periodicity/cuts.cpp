/*
 * Cuts an edge at a point and repeats the cut on the edges that are tied to it through periodicity
 * classes, so that images stay images. The cuts are first collected by carrying the point through
 * the class maps, then all are checked, and only then are curves changed. Afterwards the new
 * pieces get classes of their own, built from the old ones. The state also remembers which pieces
 * stem from one edge, so that a later question about that edge can be led to the piece nearest to
 * a point.
 */
#include "kordo/periodicity/cuts.h"

#include "kordo/core/identities.h"
#include "kordo/periodicity/classes.h"
#include "kordo/periodicity/recovery.h"
#include "kordo/periodicity/transformations.h"
#include "kordo/xyztopo/curve_edits.h"

// ---- Pieces of earlier cuts ----

static int origin_of(const kordo_periodicity_state &state, int edge_id)
{
    int origin = edge_id;
    int_map_get(state.split_origin_map, edge_id, origin);
    return origin;
}

// Looks through all pieces of the same origin, whichever of them is asked for. An edge that was
// not cut has no entries and is answered itself; a piece without a curve stays at an infinite
// distance and is not chosen.
int kordo_periodic_piece(const kordo_model &model, int edge_id, const vec3 &p)
{
    const kordo_periodicity_state &state = *model.periodicity;
    int nearest = edge_id;
    double least2 = INFINITY;
    for (const int piece : multimap_items(state.split_pieces_map, origin_of(state, edge_id))) {
        const kordo_curve *curve = kordo_periodic_curve(model, piece);
        const double distance2 = curve ? kordo_nearest_place(*curve, p).distance2 : INFINITY;
        if (distance2 < least2) {
            least2 = distance2;
            nearest = piece;
        }
    }
    return nearest;
}

// Pieces of pieces go under the first edge. When 7 is cut into 7 and 12, and 12 later into 12 and
// 15, all three are listed under 7.
static int enter_piece(kordo_periodicity_state &state, int edge_id, int piece)
{
    const int origin = origin_of(state, edge_id);
    for (const int id : {edge_id, piece}) {
        TRY(hash_stored(hash_set(state.split_origin_map, id, origin)));
        TRY(hash_stored(multimap_insert(state.split_pieces_map, origin, id)));
    }
    return status_ok;
}

// ---- One cut ----

namespace
{

struct edge_cut {
    int edge = 0;
    vec3 at;
    vec3 beside; // a point of the stretch that becomes the new piece
};

} // namespace

// Changes nothing, so it can be asked for a whole list before the first cut.
static bool can_cut(const kordo_model &model, const edge_cut &cut)
{
    const kordo_curve *curve = kordo_periodic_curve(model, cut.edge);
    if (curve && kordo_edge_faces(model, *model.xyz_edges[cut.edge], cut.at) &&
        kordo_curve_can_split_at(*curve, kordo_nearest_place(*curve, cut.at)))
        return true;
    kordo_trace(model, 5, "Can't split curve %ld\n", cut.edge);
    return false;
}

// The segment counts first: segment 2 at 0.9 lies before segment 3 at 0.1.
static bool is_before(const kordo_place &a, const kordo_place &b)
{
    return a.segment < b.segment || (a.segment == b.segment && a.t < b.t);
}

// Cuts all curves of an edge. Their new pieces get one vertex and one edge, whose id is answered.
static int cut_edge(kordo_model &model, const edge_cut &cut, int &piece_edge)
{
    int status = status_ok, vertex = 0, edge = 0;
    kordo_all_curves_of_edge(model, *model.xyz_edges[cut.edge], [&](kordo_curve &curve) {
        if (!kordo_curve_has_length(&curve))
            return true;
        const kordo_place at = kordo_nearest_place(curve, cut.at);
        // This is asked for each curve anew, since curves of one edge may run in opposite
        // directions and the new piece has to be the same stretch on all of them.
        const bool first_to_new = is_before(kordo_nearest_place(curve, cut.beside), at);
        kordo_curve *piece = nullptr;
        status = kordo_curve_split(curve, at.segment, vertex, at.t, false, first_to_new, piece);
        if (status != status_ok)
            return false;
        if (!piece) {
            kordo_trace(model, 20, "Error, could not split curve : Failure in edges armonising process\n");
            return true;
        }
        if (edge != 0 && kordo_model_merge_xyz_edges(model, edge, piece->xyz_edge_id) == 0)
            status = status_no_memory;
        // The vertex at the cut is the last end of a new piece that takes the start of the curve,
        // else its first end. It is handed on to the split of the next curve.
        vertex = piece->xyz_vertex_ids[first_to_new ? kordo_last_end : kordo_first_end];
        edge = piece->xyz_edge_id;
        return status == status_ok;
    });
    piece_edge = edge ? model.xyz_edges[edge]->id : 0;
    // An edge of which no curve gave a piece is a failure, even if no call reported one.
    return status == status_ok && edge == 0 ? status_error : status;
}

// ---- All that belong together ----

// The same cut on the other edges of a class.
static int follow_class(const kordo_model &model, int class_id, const edge_cut &from, int_set &reached,
                        buffer<edge_cut> &cuts)
{
    for (const int edge : multimap_items(model.periodicity->edges_of_class, class_id)) {
        edge_cut cut{edge, {}, {}};
        kordo_point_map map;
        // An edge that several classes lead to is cut only once.
        if (hash_find(reached, edge))
            continue;
        TRY(hash_stored(hash_insert(reached, edge)));
        TRY(kordo_edge_class_map(model, class_id, from.edge, edge, map));
        TRY(kordo_point_map_apply(map, from.at, cut.at));
        TRY(kordo_point_map_apply(map, from.beside, cut.beside));
        TRY(cuts.append(cut));
    }
    return status_ok;
}

// The list is also the queue: edges found through one class are searched for further classes. If 3
// shares a class with 8, and 8 another one with 11, a cut of 3 reaches 11 as well, and both
// classes are noted for their pieces.
static int collect_cuts(const kordo_model &model, buffer<edge_cut> &cuts, int_set &classes)
{
    constexpr int expected = 16;
    int_set reached;
    TRY(hash_resize(reached, expected, expected));
    TRY(hash_resize(classes, expected, expected));
    TRY(hash_stored(hash_insert(reached, cuts[0].edge)));
    for (int i = 0; i < cuts.count; i++) {
        const edge_cut from = cuts[i]; // the list grows
        for (const int class_id : multimap_items(model.periodicity->classes_of_edge, from.edge)) {
            if (hash_find(classes, class_id))
                continue;
            TRY(hash_stored(hash_insert(classes, class_id)));
            TRY(follow_class(model, class_id, from, reached, cuts));
        }
    }
    return status_ok;
}

// A point between the start of a curve and a place.
static vec3 point_before(const kordo_curve &curve, const kordo_place &at)
{
    // With samples at 0, 4 and 6 on a line and the place at 6, half is 3 and falls into the first
    // segment, at 3/4 of it. `passed` never exceeds half, so a step that goes beyond it is longer
    // than 0 and can be divided by.
    const double half = kordo_curve_xyz_polyline_length(curve, curve.first_sample, 0, at.segment, at.t) / 2;
    double passed = 0;
    for (int k = curve.first_sample; k < at.segment; k++) {
        const vec3 &a = curve.samples[k].xyz, &b = curve.samples[k + 1].xyz;
        const double step = length(b - a);
        if (passed + step > half)
            return a + (half - passed) / step * (b - a);
        passed += step;
    }
    const vec3 &a = curve.samples[at.segment].xyz;
    const double rest = length(at.xyz - a);
    return rest > 0 ? a + (half - passed) / rest * (at.xyz - a) : a;
}

int kordo_cut_periodic_edges(kordo_model &model, int edge_id, const vec3 &p, buffer<int> &cut_edges, bool &done)
{
    kordo_periodicity_state &state = *model.periodicity;
    // The edge must have a curve here. It is read only before the cuts, which change it.
    const kordo_curve &curve = *kordo_periodic_curve(model, edge_id);
    buffer<edge_cut> cuts;
    int_set classes;
    int_map pieces;
    done = false;
    TRY(cuts.append({edge_id, p, point_before(curve, kordo_nearest_place(curve, p))}));
    TRY(collect_cuts(model, cuts, classes));
    // One edge that cannot be cut stops them all, with `done` false and the model unchanged.
    for (const edge_cut &cut : cuts)
        if (!can_cut(model, cut))
            return status_ok;
    TRY(hash_resize(pieces, cuts.count, cuts.count));
    for (const edge_cut &cut : cuts) {
        int piece = 0;
        TRY(cut_edges.append(cut.edge));
        TRY(cut_edge(model, cut, piece));
        TRY(enter_piece(state, cut.edge, piece));
        TRY(hash_stored(hash_set(pieces, cut.edge, piece)));
        state.split_count++;
    }
    // Comes after all cuts, because every member of a class needs its piece by now. The old
    // classes go on with the stretches that kept their ids. Keys count from 1.
    for (int i = 1; i <= classes.count(); i++)
        TRY(kordo_edge_class_add_recovered_pairs(model, classes.key(i), pieces));
    done = true;
    return status_ok;
}
