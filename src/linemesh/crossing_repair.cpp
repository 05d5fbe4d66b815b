// Repairs of boundaries that cross. A chord that leaves its curve is split, so that the polyline comes closer to the
// curve; when that can't help, a point next to the crossing is removed. What a repair has settled is frozen in its
// face, or the next one would undo it.
#include "linemesh/crossing_repair.h"

#include "foundation/geometry.h"
#include "linemesh/face_grid.h"
#include "linemesh/proximity.h"

// ---- What may be changed ----

static bool is_frozen(const line_mesh_segment &segment)
{
    return segment.flags & line_segment_no_split;
}

static void freeze(const line_mesh_face &face, line_mesh_segment &segment)
{
    for (line_mesh_segment *twin = segment.first_twin; twin; twin = twin->next_twin)
        if (twin->edge->face == &face)
            twin->flags |= line_segment_no_split;
}

// The last segment of an edge, when its end is drawn to the other side of a seam, more than 50 of its lengths away: its
// chord tells nothing.
static bool is_protected_seam_end(const line_mesh_segment &segment)
{
    return !segment.next && 0.01 * line_segment_vertex(segment, 1).seam_gap > 0.5 * segment.length;
}

static double line_segment_uv_length2(const line_mesh_segment &segment)
{
    return length2(line_vertex_uv(line_segment_vertex(segment, 1)) - line_vertex_uv(line_segment_vertex(segment, 0)));
}

// ---- Splits ----

int line_mesh_halve_segment(line_mesh_segment &segment, line_mesh_segment *&created)
{
    line_mesh_process_faces_again(segment);
    TRY(line_mesh_segment_split(segment, 0.5 * segment.length, created));
    if (!created)
        return status_ok;
    TRY(line_mesh_grid_add_split_pair({segment.edge, &segment, created}));
    TRY(line_mesh_grid3d_add_segment(segment));
    return line_mesh_grid3d_add_segment(*created);
}

static int line_mesh_split_pair(line_mesh_face &face, int pair, int &changes)
{
    const line_mesh_pair whole = face.pairs[pair];
    line_mesh_segment &first = *whole.first, &second = *whole.second;
    if (whole.edge->is_degenerated())
        return status_ok;
    if (is_protected_seam_end(second)) {
        freeze(face, second);
        return status_ok;
    }
    if (line_segment_is_imposed(first) || line_segment_is_imposed(second))
        return status_ok;

    // The halves of the first segment keep the pair, those of the second one become a new pair.
    line_mesh_segment *created = nullptr;
    TRY(line_mesh_halve_segment(first, created));
    if (!created)
        return status_ok;
    for (line_mesh_segment *twin = second.first_twin; twin; twin = twin->next_twin) {
        line_mesh_face &other = *twin->edge->face;
        if (other.pairs.empty())
            continue;
        line_mesh_leave_pair(*twin);
        TRY(other.pairs.append({twin->edge, twin, twin}));
        twin->pair = other.pairs.count - 1;
    }
    TRY(line_mesh_halve_segment(second, created));
    face.split_points++;
    changes++;
    return status_ok;
}

// Whether a segment is so short on one of its faces that points any closer to each other would be one to the face
// mesher: a crossing that goes on there is one of the CAD.
static bool is_too_short_to_split(const line_mesh_segment &segment)
{
    constexpr double shortest = 1e-7; // of the extents of the face
    for (const line_mesh_segment *twin = segment.first_twin; twin; twin = twin->next_twin) {
        const double length = shortest * (twin->edge->face ? twin->edge->face->source->uv_diagonal : 0);
        if (line_segment_uv_length2(*twin) < length * length)
            return true;
    }
    return false;
}

int line_mesh_split_segment_in_half(line_mesh_face &face, int index, int &changes)
{
    line_mesh_segment &segment = *face.segments[index];
    if (segment.edge->is_degenerated())
        return status_ok;
    if (is_too_short_to_split(segment)) {
        freeze(face, segment);
        return status_ok;
    }
    if (segment.pair)
        return line_mesh_split_pair(face, segment.pair, changes);
    if (is_protected_seam_end(segment)) {
        freeze(face, segment);
        return status_ok;
    }
    if (line_segment_is_imposed(segment))
        return status_ok;
    line_mesh_segment *created = nullptr;
    TRY(line_mesh_halve_segment(segment, created));
    if (created) {
        face.split_points++;
        changes++;
    }
    return status_ok;
}

int line_mesh_even_segment_counts(line_mesher &mesher)
{
    for (line_mesh_face &face : mesher.faces) {
        if (!(face.flags & line_face_full_quads))
            continue;
        for (line_mesh_edge &edge : face.edges) {
            if (edge.point_count % 2 || edge.is_degenerated() || line_segment_is_imposed(*edge.first))
                continue;
            line_mesh_segment *created = nullptr;
            TRY(line_mesh_halve_segment(*edge.first, created));
        }
    }
    return status_ok;
}

// ---- Removal ----

// Lengthens a segment by its neighbour behind the end, which goes with the vertex between them.
static void absorb(line_mesh_segment &segment, int end)
{
    line_mesh_edge &edge = *segment.edge;
    line_mesh_segment &gone = end == 0 ? *segment.previous : *segment.next;
    line_segment_vertex(segment, end).flags |= line_vertex_removed;
    segment.vertices[end] = gone.vertices[end];
    segment.length += gone.length;
    if (end == 0) {
        segment.first_support = gone.first_support;
        segment.previous = gone.previous;
        (gone.previous ? gone.previous->next : edge.first) = &segment;
    } else {
        segment.last_support = gone.last_support;
        segment.next = gone.next;
        if (gone.next)
            gone.next->previous = &segment;
    }
    gone.next = gone.previous = nullptr;
    gone.flags |= line_segment_removed;
    segment.stamp = edge.mesher->stamp;
    edge.point_count--;
    edge.flags |= line_edge_changed;
}

int line_mesh_remove_edge_vertex(line_mesh_edge &edge, int vertex, int &changes)
{
    line_mesh_segment *kept = edge.first;
    while (kept && kept->vertices[1] != vertex)
        kept = kept->next;
    if (!kept || !kept->next)
        return status_ok;
    for (line_mesh_segment *twin = kept->first_twin; twin; twin = twin->next_twin) {
        absorb(*twin, twin->orientation == kept->orientation ? 1 : 0);
        changes++;
    }
    return status_ok;
}

// How much a segment has changed since the size field made it; shrinking counts more than growing.
static double change_cost(const line_mesh_segment &segment)
{
    const double now = line_segment_uv_length2(segment);
    return std::abs(now - segment.uv_length2) * (now > segment.uv_length2 ? 0.1 : 1.0);
}

// Whether a segment gives up its start and not its end.
static bool is_at_start(const line_mesh_segment &previous, const line_mesh_segment &next, int end)
{
    return end < 0 ? change_cost(previous) > change_cost(next) : end == 0;
}

// Makes one pair of the pair that a segment belongs to and of a neighbouring one: on a curve of full quadrangles two
// points go at once, or its edges would become odd.
static int merge_pairs(line_mesh_face &face, line_mesh_segment &segment, int &changes, int end)
{
    line_mesh_edge &edge = *segment.edge;
    const int fewest = edge.is_closed() ? 6 : 2; // a closed curve is drawn by every other point, and has an inside
    if (edge.point_count % 2 == 0 || edge.point_count - 3 < fewest) {
        freeze(face, segment);
        return status_ok;
    }
    line_mesh_segment *first = edge.first;
    while (first != &segment && first->next != &segment)
        first = first->next->next;
    const line_mesh_segment *before = first->previous, *after = first->next->next;
    if (before && (!after || is_at_start(*before, *after, end)))
        first = before->previous;

    // The four segments become one, which is cut anew in the middle.
    line_mesh_process_faces_again(segment);
    for (int i = 0; i < 3; i++) {
        for (line_mesh_segment *twin = first->next->first_twin; twin; twin = twin->next_twin)
            line_mesh_leave_pair(*twin);
        TRY(line_mesh_remove_edge_vertex(edge, first->vertices[1], changes));
    }
    for (line_mesh_segment *twin = first->first_twin; twin; twin = twin->next_twin) {
        line_mesh_leave_pair(*twin);
        line_mesh_face *on = twin->edge->face;
        if (!on || on->pairs.empty())
            continue;
        TRY(on->pairs.append({twin->edge, twin, twin}));
        twin->pair = on->pairs.count - 1;
    }
    line_mesh_segment *created = nullptr;
    TRY(line_mesh_halve_segment(*first, created));
    face.decimated_points += 2;
    freeze(face, *first);
    if (created)
        freeze(face, *created);
    return status_ok;
}

int line_mesh_coarsen_at_segment(line_mesh_face &face, int index, int &changes, int end)
{
    line_mesh_segment &segment = *face.segments[index];
    if ((segment.flags & line_segment_removed) || line_segment_is_imposed(segment))
        return status_ok;
    if (line_segment_bounds_full_quads(segment))
        return merge_pairs(face, segment, changes, end);
    line_mesh_process_faces_again(segment);
    line_mesh_segment *previous = segment.previous, *next = segment.next;
    if (!previous && !next)
        return status_ok;
    line_mesh_edge &edge = *segment.edge;
    if (edge.is_closed() && edge.point_count - 1 <= 4) {
        freeze(face, segment);
        return status_ok;
    }
    const bool at_start = previous && (!next || is_at_start(*previous, *next, end));
    int removed = 0;
    TRY(line_mesh_remove_edge_vertex(edge, segment.vertices[at_start ? 0 : 1], removed));
    if (removed == 0)
        return status_ok;
    changes += removed;
    face.decimated_points++;
    line_mesh_segment &kept = !(segment.flags & line_segment_removed) ? segment : at_start ? *previous : *next;
    freeze(face, kept);
    TRY(line_mesh_grid_add_segment_twins(kept));
    TRY(line_mesh_grid3d_add_segment(kept));
    if (edge.point_count - 1 == 2)
        freeze(face, *edge.first);
    return status_ok;
}

// ---- Crossings of two segments ----

// The end of an edge where another one begins or ends too; -1 when there is none, or both are.
static int common_end(const line_mesh_edge &edge, const line_mesh_edge &other)
{
    const auto is_common = [&](int end) {
        return edge.source->uv_extremities[end] == other.source->uv_extremities[0] ||
               edge.source->uv_extremities[end] == other.source->uv_extremities[1];
    };
    return is_common(0) == is_common(1) ? -1 : is_common(0) ? 0 : 1;
}

// Removes a point of a segment whose curve crosses that of another one. When both curves begin at one corner, what lies
// between that and the crossing is too much: elsewhere the boundary is sound.
static int coarsen_at_crossing(line_mesh_face &face, const line_mesh_segment &segment, const line_mesh_segment &other,
                               int &changes)
{
    return line_mesh_coarsen_at_segment(face, segment.index, changes, common_end(*segment.edge, *other.edge));
}

// Whether the curve behind a segment crosses the chord from p to q.
static bool curve_crosses(const line_mesh_segment &segment, const vec2 &p, const vec2 &q, double tolerance)
{
    const vec2 *support = segment.edge->source->support_uv;
    for (int i = segment.first_support; i < segment.last_support; i++)
        if (segments_intersect_2d(p, q, support[i], support[i + 1], tolerance))
            return true;
    return false;
}

static int split_unless_frozen(line_mesh_face &face, int index, int &changes)
{
    return is_frozen(*face.segments[index]) ? status_ok : line_mesh_split_segment_in_half(face, index, changes);
}

int line_mesh_repair_segment_crossing(line_mesh_face &face, int i, int j, double tolerance, line_crossing code,
                                      int wrapping, int &changes)
{
    changes = 0;
    if (code == line_crossing::wrap)
        return split_unless_frozen(face, wrapping, changes);
    if (code == line_crossing::same_ends || code == line_crossing::consecutive) {
        TRY(split_unless_frozen(face, i, changes));
        return split_unless_frozen(face, j, changes);
    }
    if (code == line_crossing::none)
        return status_ok;

    line_mesh_segment &a = *face.segments[i], &b = *face.segments[j];
    const vec2 a0 = line_vertex_uv(line_segment_vertex(a, 0)), a1 = line_vertex_uv(line_segment_vertex(a, 1));
    const vec2 b0 = line_vertex_uv(line_segment_vertex(b, 0)), b1 = line_vertex_uv(line_segment_vertex(b, 1));
    const double touch = 1e-11 * std::min(line_segment_uv_length2(a), line_segment_uv_length2(b));
    const bool b_crosses = curve_crosses(b, a0, a1, touch), a_crosses = curve_crosses(a, b0, b1, touch);
    const auto split_or_freeze = [&](line_mesh_segment &segment) {
        const int before = changes;
        if (!is_frozen(segment) && line_segment_uv_deviation2(segment) > tolerance * tolerance)
            TRY(line_mesh_split_segment_in_half(face, segment.index, changes));
        if (changes == before) // it follows its curve, or its points are imposed
            freeze(face, segment);
        return status_ok;
    };
    if (b_crosses != a_crosses) { // the chord that the other's curve crosses is at fault
        TRY(split_or_freeze(b_crosses ? a : b));
        return changes > 0 ? status_ok : coarsen_at_crossing(face, b_crosses ? b : a, b_crosses ? a : b, changes);
    }
    TRY(split_or_freeze(b));
    TRY(split_or_freeze(a));
    if (changes > 0)
        return status_ok;
    freeze(face, b);
    TRY(coarsen_at_crossing(face, a, b, changes));
    freeze(face, a);
    return coarsen_at_crossing(face, b, a, changes);
}

// ---- Crossings of two pairs ----

// Whether the chord across a pair leaves its curve.
static bool pair_deviates(const line_mesh_pair &pair, double tolerance2)
{
    double place;
    return point_segment_dist2_2d(line_vertex_uv(line_segment_vertex(*pair.first, 1)),
                                  line_vertex_uv(line_segment_vertex(*pair.first, 0)),
                                  line_vertex_uv(line_segment_vertex(*pair.second, 1)), place) > tolerance2 ||
           line_segment_uv_deviation2(*pair.first) > tolerance2 ||
           line_segment_uv_deviation2(*pair.second) > tolerance2;
}

static double pair_length2(const line_mesh_pair &pair)
{
    return length2(line_vertex_uv(line_segment_vertex(*pair.second, 1)) -
                   line_vertex_uv(line_segment_vertex(*pair.first, 0)));
}

int line_mesh_repair_pair_crossing(line_mesh_face &face, int p, int q, double tolerance, line_crossing code,
                                   int &changes)
{
    changes = 0;
    const double tolerance2 = tolerance * tolerance;
    const auto split_deviating = [&](int pair) {
        const line_mesh_pair &whole = face.pairs[pair];
        const bool merged = is_frozen(*whole.first) && is_frozen(*whole.second);
        return !merged && pair_deviates(whole, tolerance2) ? line_mesh_split_pair(face, pair, changes) : status_ok;
    };
    if (code == line_crossing::wrap)
        return split_deviating(p);
    if (code == line_crossing::same_ends || code == line_crossing::consecutive) {
        TRY(split_deviating(p));
        return split_deviating(q);
    }
    const bool p_first = pair_length2(face.pairs[p]) > pair_length2(face.pairs[q]);
    for (const int pair : {p_first ? p : q, p_first ? q : p})
        if (changes == 0)
            TRY(split_deviating(pair));
    for (const auto &[pair, other] : {int_pair{p, q}, int_pair{q, p}})
        if (changes == 0)
            TRY(coarsen_at_crossing(face, *face.pairs[pair].first, *face.pairs[other].first, changes));
    return status_ok;
}
