// Sews the ends of curves and wires to the lines nearby, the nearest first. The end is projected onto the line. Where
// the foot lies beside an end of the line, the two ends become one vertex; else the line is cut there, with all curves
// that share its edge. In turn the line nearest to the foot must be one that ends here: so nothing is sewn across a gap
// that something else fills.
#include "kordo/xyztopo/sewing.h"

#include "foundation/heap_sort.h"
#include "kordo/core/identities.h"
#include "kordo/xyztopo/collapse.h"
#include "kordo/xyztopo/curve_edits.h"
#include "kordo/xyztopo/proximity_grid.h"

#include <algorithm>
#include <cmath>

constexpr double beside_end = 0.3; // of its length: no place farther in counts as one beside the end of a line

// ---- Lines: curves and wires alike ----

using line = kordo_edge_curve_ref;

static bool is_same(const line &a, const line &b)
{
    return a.curve == b.curve && a.wire == b.wire;
}

static const int *vertex_ids(const line &l)
{
    return l.curve ? l.curve->xyz_vertex_ids : l.wire->xyz_vertex_ids;
}

static double length_of(const line &l)
{
    return l.curve ? l.curve->xyz_length : l.wire->xyz_length;
}

using place = kordo_place;

static place nearest_place(const line &l, const vec3 &p, double within2)
{
    return l.curve ? kordo_nearest_place(*l.curve, p, within2) : kordo_nearest_place(*l.wire, p, within2);
}

// Lengths along a line from a place on it to its two ends.
static void lengths_to_ends(const line &l, const place &at, double (&lengths)[2])
{
    const auto measure = [&](const auto &polyline, auto between) {
        lengths[kordo_first_end] = between(polyline, polyline.first_sample, 0, at.segment, at.t);
        lengths[kordo_last_end] = between(polyline, at.segment, at.t, polyline.last_sample, 0);
    };
    if (l.curve)
        measure(*l.curve, kordo_curve_xyz_polyline_length);
    else
        measure(*l.wire, kordo_wire_xyz_polyline_length);
}

// ---- A pass ----

struct sewing_candidate {
    double weight = 0; // squared distance
    line target;
    place at;
};

struct sewing_pass {
    kordo_model &model;
    int mask = 1;
    double scale = 1;
    bool in_sliver = false;
    buffer<sewing_candidate> candidates = {};
    int_set split_edges = {}; // shared edges that were cut for the present end
    int_vector orientations = {};

    const kordo_options &options() const { return model.process->options; }

    // Within which a line is reached, in this pass.
    double tolerance(const line &l) const
    {
        int32_t discrete = 0;
        if (l.curve)
            return kordo_sewing_tolerance(*l.curve, *l.curve);
        (void)orvel_cad_wire_get_from_tesselation(l.wire->cad_wire, &discrete);
        return (discrete ? options().sewing_tolerance_discrete : options().sewing_tolerance).absolute;
    }
    double tolerance2(const line &l) const { return tolerance(l) * tolerance(l); }
};

// The end that is being sewn.
struct sewn_end {
    line of;
    int end = kordo_first_end;
    vec3 p;
    bool far = false;  // the line nearest to a foot ends here, but the foot lies beside another part of it
    bool left = false; // some target is left to the pass with the full tolerance

    int vertex_id() const { return vertex_ids(of)[end]; }
};

static kordo_xyz_vertex &vertex_of(const sewing_pass &pass, const sewn_end &end)
{
    return *pass.model.xyz_vertices[end.vertex_id()]; // read again after every merge
}

static bool is_at(const sewing_pass &pass, const line &l, int end, const kordo_xyz_vertex &vertex)
{
    return pass.model.xyz_vertices[vertex_ids(l)[end]]->id == vertex.id;
}

enum class verdict { next, stop };

static int start(sewing_pass &pass)
{
    constexpr int buckets = 11;
    TRY(kordo_proximity_grid_need(pass.model));
    return hash_resize(pass.split_edges, buckets, buckets);
}

// The xyz edge ids registered near a point.
static const int_set &ids_near(const sewing_pass &pass, const vec3 &p)
{
    return pass.model.grid_cells[kordo_proximity_grid_cell_of_point(pass.model, p)];
}

// The lines within reach of the end that `accepts` lets pass, the nearest first.
template <class filter> static int gather(sewing_pass &pass, const sewn_end &end, filter accepts)
{
    const int_set &ids = ids_near(pass, end.p);
    pass.candidates.clear();
    hash_clear(pass.split_edges);
    for (int i = 1; i <= ids.count(); i++) {
        const line target = pass.model.edge_curve_refs[ids.key(i)];
        if ((!target.curve && !target.wire) || is_same(target, end.of) || !accepts(target))
            continue;
        const place at = nearest_place(target, end.p, pass.tolerance2(target));
        if (at.distance2 < INFINITY)
            TRY(pass.candidates.append({at.distance2, target, at}));
    }
    heap_sort_by_weight(pass.candidates.count, pass.candidates.data);
    return status_ok;
}

static bool can_be_sewn(const sewing_pass &pass, const kordo_curve *curve)
{
    return kordo_curve_has_length(curve) &&
           !((curve->flags & kordo_curve_required) && pass.options().respect_required_entities);
}

// ---- From the foot back to the end ----

// Whether the foot of the projection belongs to the end: the line nearest to it, the end's own or another one that
// `accepts` lets pass, has an end at the same vertex, and the foot lies beside that end.
template <class filter> static bool leads_back(const sewing_pass &pass, const place &at, sewn_end &end, filter accepts)
{
    const int_set &ids = ids_near(pass, at.xyz);
    line back = end.of;
    place seen = nearest_place(back, at.xyz, pass.tolerance2(back));
    for (int i = 1; i <= ids.count(); i++) {
        const line other = pass.model.edge_curve_refs[ids.key(i)];
        if ((!other.curve && !other.wire) || is_same(other, end.of) || !accepts(other))
            continue;
        const place place_on_other = nearest_place(other, at.xyz, pass.tolerance2(other));
        if (place_on_other.distance2 < seen.distance2) {
            back = other;
            seen = place_on_other;
        }
    }
    if (seen.distance2 == INFINITY) {
        kordo_trace(pass.model, 70, "no invp %ld %e\n", back.curve ? back.curve->face->face_id : 0, seen.distance2);
        return false;
    }
    const kordo_xyz_vertex &vertex = vertex_of(pass, end);
    const double reach = std::min(beside_end * length_of(back), pass.tolerance(back) / pass.scale);
    const int first = back.curve ? back.curve->first_sample : back.wire->first_sample;
    const int last = back.curve ? back.curve->last_sample : back.wire->last_sample;
    const bool on_half[2] = {seen.segment == first && seen.t < 0.5, seen.segment == last - 1 && seen.t > 0.5};
    double lengths[2];
    lengths_to_ends(back, seen, lengths);
    bool near = false;
    for (int e : {kordo_first_end, kordo_last_end}) {
        if (!is_at(pass, back, e, vertex))
            continue;
        if (on_half[e] || lengths[e] < reach)
            near = true;
        else
            end.far = true;
    }
    return near;
}

// ---- Snap ----

enum class snapped { joined, left, inside };

// Joins the end to an end of the target when the foot lies beside that; else the target may be cut at the foot.
static int snap(sewing_pass &pass, sewn_end &end, const sewing_candidate &candidate, snapped &result)
{
    double lengths[2];
    lengths_to_ends(candidate.target, candidate.at, lengths);
    const int nearer = lengths[kordo_last_end] < lengths[kordo_first_end] ? kordo_last_end : kordo_first_end;
    const double reach = pass.tolerance(candidate.target);
    if (lengths[nearer] <= std::min(reach, beside_end * length_of(candidate.target))) {
        result = snapped::joined;
        return kordo_merge_vertices_collapsing_curves(pass.model, end.vertex_id(),
                                                      vertex_ids(candidate.target)[nearer]);
    }
    // Cut now, the target would end in a piece that is shorter than the full tolerance.
    const bool later = pass.scale < 1 && lengths[nearer] <= reach / pass.scale;
    end.left = end.left || later;
    result = later ? snapped::left : snapped::inside;
    return status_ok;
}

// ---- Cut ----

// How every curve of the edge runs beside the first one. In a sliver they must also have the same ends.
static int orient_curves(sewing_pass &pass, const kordo_xyz_edge &edge)
{
    const kordo_curve *first = nullptr;
    int status = status_ok;
    pass.orientations.clear();
    kordo_all_curves_of_edge(pass.model, edge, [&](const kordo_curve &curve) {
        const int orientation = first ? kordo_curve_compare_orientation(curve, *first) : 1;
        first = first ? first : &curve;
        status = pass.orientations.append(orientation);
        for (int end = 0; end < 2 && pass.in_sliver; end++)
            if (kordo_curve_vertex(curve, end).id != kordo_curve_vertex(*first, orientation > 0 ? end : 1 - end).id)
                status = status_error;
        return status == status_ok;
    });
    return status;
}

// Cuts every curve of the target's edge at the foot of the end on it. The new pieces lie on one side of the cut and
// become one edge; the old curves keep the other side and their edge.
static int cut_edge(sewing_pass &pass, const sewn_end &end, const kordo_xyz_edge &edge, int &pieces)
{
    kordo_model &model = pass.model;
    TRY(orient_curves(pass, edge));
    const kordo_curve *first_piece = nullptr;
    int status = status_ok, i = 0;
    pieces = 0;
    kordo_all_curves_of_edge(model, edge, [&](kordo_curve &curve) {
        const int orientation = pass.orientations[i++];
        if (!kordo_curve_has_length(&curve))
            return true;
        const place at = kordo_nearest_place(curve, end.p, INFINITY);
        kordo_curve *piece = nullptr;
        status = kordo_curve_split(curve, at.segment, end.vertex_id(), at.t, false, orientation <= 0, piece);
        if (status != status_ok)
            return false;
        if (!piece) {
            kordo_trace(model, 20, "Unable to cut curve %ld @%ld \n", curve.xyz_edge_id, curve.face->face_id);
            status = pass.in_sliver ? status_error : status_ok;
            return !pass.in_sliver;
        }
        pieces++;
        if (!first_piece)
            first_piece = piece;
        else if (pass.in_sliver && !kordo_curves_join_same_vertices(*piece, *first_piece))
            status = status_error;
        else if (kordo_model_merge_xyz_edges(model, first_piece->xyz_edge_id, piece->xyz_edge_id) == 0)
            status = status_no_memory;
        return status == status_ok;
    });
    return status;
}

// Cuts the target at the foot; an edge with several curves once for each end.
static int project(sewing_pass &pass, const sewn_end &end, const kordo_curve &target, int &pieces)
{
    const kordo_xyz_edge &edge = kordo_curve_xyz_edge(target);
    pieces = 0;
    if (!kordo_edge_faces(pass.model, edge, end.p))
        return status_ok;
    if (edge.use_count != 1) {
        if (hash_find(pass.split_edges, edge.id))
            return status_ok;
        TRY(hash_stored(hash_insert(pass.split_edges, edge.id)));
    }
    return cut_edge(pass, end, edge, pieces);
}

// Does the target refuse to be cut?
static bool must_stay_whole(const sewing_pass &pass, const kordo_curve &target)
{
    if (target.flags & kordo_curve_seam)
        return true;
    if (!(target.flags & (kordo_curve_required | kordo_curve_point_curve)))
        return false;
    const bool respected = pass.options().respect_required_entities;
    kordo_trace(pass.model, 20, "%s projection on a required entity @%ld (%ld) \n", respected ? " Rejecting" : "",
                target.face->face_id, (target.flags & kordo_curve_required_discretization) != 0);
    return respected;
}

// ---- Marks ----

static bool is_treated(const sewing_pass &pass, const kordo_xyz_vertex &vertex)
{
    return (vertex.mark & kordo_mark_again) || !(vertex.mark & (kordo_mark_done | pass.mask));
}

// A vertex that was too far from a foot is tried again in this pass. Later passes leave it alone, unless a target was
// left to them.
static void mark_end(const sewing_pass &pass, const sewn_end &end)
{
    vertex_of(pass, end).mark = (end.far ? kordo_mark_again : kordo_mark_done) |
                                (end.far && !end.left ? kordo_mark_conflict : kordo_mark_complete);
}

static void finish_marks(kordo_model &model)
{
    for (int id = 1; id <= model.xyz_vertices.count(); id++)
        if (kordo_xyz_vertex *vertex = model.xyz_vertices[id])
            vertex->mark &= ~(kordo_mark_done | kordo_mark_again);
}

// ---- Ends of curves ----

// The vertex of the nearest curve end of a face within the full tolerance of the end that is sewn, or 0. Corners whose
// edges miss each other are common, and an edge that passes such a corner, at a distance of `passing`, is easily nearer
// than the corner itself. Where it is much nearer, the end lies on it.
static int vertex_of_face_near(const sewing_pass &pass, const sewn_end &end, const kordo_face &face, double passing)
{
    constexpr double much = 100;
    const int_set &ids = ids_near(pass, end.p);
    double nearest = much * passing;
    int vertex_id = 0;
    for (int i = 1; i <= ids.count(); i++) {
        const kordo_curve *curve = pass.model.edge_curve_refs[ids.key(i)].curve;
        if (!can_be_sewn(pass, curve) || curve->face != &face || !(curve->flags & kordo_curve_boundary))
            continue;
        const double reach = kordo_sewing_tolerance(*curve, *curve) / pass.scale;
        for (const int e : {kordo_first_end, kordo_last_end}) {
            const double distance = length(kordo_curve_end(*curve, e).xyz - end.p);
            if (distance <= reach && distance < nearest) {
                nearest = distance;
                vertex_id = curve->xyz_vertex_ids[e];
            }
        }
    }
    return vertex_id;
}

// Whether curves lead from the end to both ends of a target with whose edge it has no face in common. Then they run
// along it, however short they are.
static bool spans_target(const sewing_pass &pass, const sewn_end &end, const kordo_curve &target)
{
    const kordo_xyz_vertex &vertex = vertex_of(pass, end);
    const int_set &faces = kordo_curve_xyz_edge(target).face_ids;
    for (int i = 1; i <= faces.count(); i++)
        if (hash_find(vertex.face_ids, faces.key(i)))
            return false;
    const auto is_reached = [&](int target_end) {
        for (int i = 1; i <= vertex.edge_ids.count(); i++) {
            const line curve = pass.model.edge_curve_refs[vertex.edge_ids.key(i)];
            for (const int e : {kordo_first_end, kordo_last_end})
                if (kordo_curve_has_length(curve.curve) && is_at(pass, curve, e, vertex) &&
                    is_at(pass, curve, 1 - e, kordo_curve_vertex(target, target_end)))
                    return true;
        }
        return false;
    };
    return is_reached(kordo_first_end) && is_reached(kordo_last_end);
}

static int try_curve(sewing_pass &pass, sewn_end &end, const sewing_candidate &candidate, double shortest,
                     verdict &result)
{
    // Of the shorter length: nothing is sewn to an edge that has two faces, unless the end lies on it, as it does where
    // parts touch. An end with a target left to the full tolerance waits for that one.
    constexpr double on_shared_edge = 0.1;
    const kordo_curve &target = *candidate.target.curve;
    const int_set &faces_at_end = vertex_of(pass, end).face_ids;
    result = verdict::next;
    if (!kordo_curve_has_length(&target) || hash_find(faces_at_end, target.face->face_id))
        return status_ok;
    result = verdict::stop;
    const double closest = on_shared_edge * std::min(shortest, target.xyz_length);
    const bool is_full = kordo_curve_xyz_edge(target).use_count >= 2;
    if (is_full && (end.left || (candidate.weight > closest * closest && !spans_target(pass, end, target))))
        return status_ok;
    const auto belongs_to_end = [&](const line &other) {
        return kordo_curve_has_length(other.curve) && (other.curve->flags & kordo_curve_boundary) &&
               other.curve->face != target.face && hash_find(faces_at_end, other.curve->face->face_id);
    };
    if (!leads_back(pass, candidate.at, end, belongs_to_end))
        return status_ok;
    snapped fate = snapped::inside;
    TRY(snap(pass, end, candidate, fate));
    if (fate == snapped::inside && must_stay_whole(pass, target))
        return status_ok;
    result = verdict::next;
    if (fate != snapped::inside)
        return status_ok;
    if (const int corner = vertex_of_face_near(pass, end, *target.face, std::sqrt(candidate.weight))) {
        end.left = end.left || pass.scale < 1;
        return pass.scale < 1 ? status_ok : kordo_merge_vertices_collapsing_curves(pass.model, end.vertex_id(), corner);
    }
    int pieces = 0;
    return project(pass, end, target, pieces);
}

static int sew_curve_end(sewing_pass &pass, kordo_curve &curve, int which)
{
    sewn_end end{{&curve, nullptr}, which, kordo_curve_end(curve, which).xyz};
    if (!is_treated(pass, vertex_of(pass, end)))
        return status_ok;
    TRY(gather(pass, end, [&pass](const line &target) { return can_be_sewn(pass, target.curve); }));
    if (pass.candidates.empty())
        return status_ok;
    const double shortest = kordo_shortest_curve_at(pass.model, vertex_of(pass, end));
    verdict result = verdict::next;
    for (int i = 0; i < pass.candidates.count && result == verdict::next; i++)
        TRY(try_curve(pass, end, pass.candidates[i], shortest, result));
    mark_end(pass, end);
    return status_ok;
}

int kordo_sew_curve_ends_by_projection(kordo_model &model, int mask, double scale)
{
    sewing_pass pass{model, mask, scale};
    if (std::isinf(pass.options().sewing_tolerance.absolute))
        return status_ok;
    TRY(start(pass));
    for (kordo_face *face : model.faces) {
        TRY(kordo_check_interrupt_in_loop(*model.process));
        for (int i = 0; face && i < face->curves.count(); i++) // cuts append to the curves
            for (int end = 0; end < 2; end++)
                if (can_be_sewn(pass, face->curves[i]))
                    TRY(sew_curve_end(pass, *face->curves[i], end));
    }
    finish_marks(model);
    return status_ok;
}

// ---- Ends in a sliver face ----

static int sew_sliver_end(sewing_pass &pass, kordo_curve &curve, int which)
{
    sewn_end end{{&curve, nullptr}, which, kordo_curve_end(curve, which).xyz};
    TRY(gather(pass, end, [&](const line &target) {
        return can_be_sewn(pass, target.curve) && target.curve->face == curve.face &&
               !(target.curve->flags & (kordo_curve_seam | kordo_curve_point_curve)) &&
               !is_at(pass, target, kordo_first_end, vertex_of(pass, end)) &&
               !is_at(pass, target, kordo_last_end, vertex_of(pass, end));
    }));
    for (const sewing_candidate &candidate : pass.candidates) {
        if (!kordo_curve_has_length(candidate.target.curve)) // an earlier one may have taken it away
            continue;
        snapped fate = snapped::inside;
        int pieces = 0;
        TRY(snap(pass, end, candidate, fate));
        if (fate == snapped::inside)
            TRY(project(pass, end, *candidate.target.curve, pieces));
        if (pieces > 0)
            break;
    }
    return status_ok;
}

int kordo_sew_sliver_ends_by_projection(kordo_model &model)
{
    if (model.process->working_mode != kordo_mode_sliver)
        return status_error;
    sewing_pass pass{model};
    pass.in_sliver = true;
    if (std::isinf(pass.options().sliver_patches_tolerance.absolute))
        return status_ok;
    TRY(start(pass));
    for (kordo_face *face : model.faces) {
        if (!face || (face->flags & kordo_face_removed) || !(face->flags & kordo_face_sliver))
            continue;
        for (int i = 0; i < face->curves.count(); i++) // cuts append to the curves
            for (int end = 0; end < 2; end++)
                if (can_be_sewn(pass, face->curves[i]))
                    TRY(sew_sliver_end(pass, *face->curves[i], end));
    }
    return status_ok;
}

// ---- Ends of wires ----

static bool meets_edge(const kordo_curve &curve, int edge_id)
{
    return hash_find(kordo_curve_vertex(curve, kordo_first_end).edge_ids, edge_id) ||
           hash_find(kordo_curve_vertex(curve, kordo_last_end).edge_ids, edge_id);
}

static int try_curve_for_wire(sewing_pass &pass, sewn_end &end, const sewing_candidate &candidate, verdict &result)
{
    const kordo_curve &target = *candidate.target.curve;
    result = verdict::next;
    if (!kordo_curve_has_length(&target) || hash_find(vertex_of(pass, end).face_ids, target.face->face_id))
        return status_ok;
    result = verdict::stop;
    const auto is_apart = [&target](const line &other) {
        return other.wire || (kordo_curve_has_length(other.curve) && !meets_edge(*other.curve, target.xyz_edge_id));
    };
    if (!leads_back(pass, candidate.at, end, is_apart))
        return status_ok;
    snapped fate = snapped::inside;
    TRY(snap(pass, end, candidate, fate));
    if (fate == snapped::inside && must_stay_whole(pass, target))
        return status_ok;
    int pieces = 0;
    if (fate == snapped::inside)
        TRY(project(pass, end, target, pieces));
    if (fate == snapped::joined || pieces > 0)
        end.of.wire->flags |= kordo_wire_end_sewn[end.end];
    result = pieces > 0 ? verdict::stop : verdict::next;
    return status_ok;
}

// Wires are never cut, and any number of them may meet in one place: what lies nearest to the foot doesn't matter.
static int try_wire(sewing_pass &pass, sewn_end &end, const sewing_candidate &candidate, verdict &result)
{
    snapped fate = snapped::inside;
    result = verdict::next;
    return snap(pass, end, candidate, fate);
}

using try_target = int (*)(sewing_pass &pass, sewn_end &end, const sewing_candidate &candidate, verdict &result);

static int sew_wire_end(sewing_pass &pass, kordo_wire &wire, int which, bool to_wires)
{
    const int sample = which == kordo_first_end ? wire.first_sample : wire.last_sample;
    sewn_end end{{nullptr, &wire}, which, wire.samples[sample].xyz};
    if (!is_treated(pass, vertex_of(pass, end)))
        return status_ok;
    TRY(gather(pass, end, [&](const line &target) {
        return to_wires ? target.wire != nullptr : can_be_sewn(pass, target.curve);
    }));
    if (pass.candidates.empty())
        return status_ok;
    const try_target try_one = to_wires ? try_wire : try_curve_for_wire;
    verdict result = verdict::next;
    for (int i = 0; i < pass.candidates.count && result == verdict::next; i++)
        TRY(try_one(pass, end, pass.candidates[i], result));
    mark_end(pass, end);
    return status_ok;
}

// A wire that comes back to where it starts is a ring.
static void close_wire(const sewing_pass &pass, kordo_wire &wire)
{
    const double gap = length(wire.samples[wire.last_sample].xyz - wire.samples[wire.first_sample].xyz);
    if (gap <= std::min(pass.tolerance({nullptr, &wire}), beside_end * wire.xyz_length))
        kordo_model_merge_xyz_vertices(pass.model, wire.xyz_vertex_ids[0], wire.xyz_vertex_ids[1]);
}

static int sew_wire_ends(kordo_model &model, int mask, double scale, bool to_wires)
{
    sewing_pass pass{model, mask, scale};
    if (std::isinf(pass.options().sewing_tolerance.absolute))
        return status_ok;
    TRY(start(pass));
    for (kordo_wire *wire : model.wires)
        if (wire && to_wires)
            close_wire(pass, *wire);
    for (kordo_wire *wire : model.wires)
        for (int end = 0; wire && end < 2; end++)
            if (to_wires || !(wire->flags & kordo_wire_end_sewn[end]))
                TRY(sew_wire_end(pass, *wire, end, to_wires));
    finish_marks(model);
    return status_ok;
}

int kordo_sew_wire_ends_by_projection(kordo_model &model, int mask, double scale)
{
    return sew_wire_ends(model, mask, scale, false);
}

int kordo_sew_wire_ends_by_proximity(kordo_model &model, int mask, double scale)
{
    return sew_wire_ends(model, mask, scale, true);
}
