// The topology that the caller gave: edges of faces with one id are one edge, ends with one point id are one vertex.
// The repairs in the parameter planes have cut curves that the neighbours know whole; here every cut is made on all
// uses of an edge, and then the uses that join the same vertices become one edge of the model.
#include "kordo/xyztopo/input_topology.h"

#include "foundation/heap_sort.h"
#include "foundation/multimap.h"
#include "kordo/core/identities.h"
#include "kordo/xyztopo/collapse.h"
#include "kordo/xyztopo/curve_edits.h"

// How near is the same? Every limit is a part of a length, and stands there for the models named beside it.
constexpr double close_ends = 0.3;    // of the shorter curve: an edge too short to be told from one point by tolerance
constexpr double equal_gap = 0.3;     // of the gap in an outline that runs around a blunt tip: two uses agree on it
constexpr double at_an_end = 1e-7;    // of the face, in its parameters, or the model: what lies so close is one place
constexpr double off_its_curve = 0.1; // of the curve or the segment cut: a chord lies beside the arc of its neighbour
constexpr double twisted = 1e-5;      // of the face: pieces between two cuts that nearly fall on one place
constexpr double one_edge = 0.1;      // of the length: both halves of a circle join the same vertices
constexpr double one_edge_sewn = 0.2; // likewise within the tolerance: the halves of a circle lie 0.27 apart
constexpr double one_edge_of_mesh = 0.3; // likewise: a mesh may have a single chord for an arc
constexpr double one_edge_beside = 1.1;  // of the gap at the ends, within the tolerance: short pieces lie no nearer
constexpr double too_short = 0.3;        // of the same gap

// ---- The curves of every input edge ----

// A use of an input edge is known by its key, which the pieces of its curve share.
struct input_edges {
    multimap curves; // input edge -> xyz edge ids of its curves
};

static int collect_input_edges(const kordo_model &model, input_edges &input)
{
    constexpr int chains = 2;
    const int expected = std::max(model.initial_xyz_edge_count, 11);
    TRY(multimap_init(input.curves, expected / 3 + 1, expected, chains, 2));
    for (const kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face))
            continue;
        for (const kordo_curve *curve : face->curves) {
            const int edge = kordo_curve_is_present(curve) ? kordo_curve_input_edge(*curve) : 0;
            if (edge)
                TRY(hash_stored(multimap_insert(input.curves, edge, curve->xyz_edge_id)));
        }
    }
    return status_ok;
}

// Calls `visit` with every curve of an input edge that is still there, until it answers another status than 0.
template <class function>
static int visit_curves(const kordo_model &model, const input_edges &input, int edge, const function &visit)
{
    for (const int id : multimap_items(input.curves, edge)) {
        kordo_curve *curve = model.edge_curve_refs[id].curve;
        if (kordo_curve_is_present(curve))
            TRY(visit(*curve));
    }
    return status_ok;
}

static bool ends_at(const kordo_curve &curve, int vertex)
{
    return kordo_curve_vertex(curve, 0).id == vertex || kordo_curve_vertex(curve, 1).id == vertex;
}

// ---- Points ----

// Ends with one point id become one vertex, wherever they lie.
static int identify_points(kordo_model &model)
{
    int_map vertex_of_point;
    TRY(hash_resize(vertex_of_point, model.xyz_vertices.count() + 1, model.xyz_vertices.count()));
    for (int v = 1; v <= model.xyz_vertices.count(); v++) {
        int point = 0, known = 0;
        if (!int_map_get(model.vertex_input_point_map, v, point) || !point)
            continue;
        if (!int_map_get(vertex_of_point, point, known)) {
            TRY(hash_stored(hash_set(vertex_of_point, point, v)));
            continue;
        }
        const int a = model.xyz_vertices[v]->id, b = model.xyz_vertices[known]->id;
        if (a == b)
            continue;
        kordo_trace(model, 70, "Identifying points %ld(%ld) and %ld(%ld) oid %ld to conform to original topology \n", v,
                    a, known, b, point);
        kordo_model_merge_xyz_vertices(model, v, known);
    }
    return status_ok;
}

struct input_end {
    const kordo_curve *curve;
    int end;
    double weight;           // its x
    double reach = INFINITY; // within which other ends are the same point
};

static int vertex_of(const input_end &end)
{
    return kordo_curve_vertex(*end.curve, end.end).id;
}

static const vec3 &place_of(const input_end &end)
{
    return kordo_curve_end(*end.curve, end.end).xyz;
}

// The two places where a use of an edge ends, whatever pieces it was cut into.
struct use_ends {
    int key = 0;
    int count = 0;
    vec3 places[2];
};

static int find_use_ends(const buffer<input_end> &ends, buffer<use_ends> &uses)
{
    uses.clear();
    for (const input_end &end : ends) {
        const int key = end.curve->edge_key;
        if (std::any_of(ends.begin(), ends.end(), [&](const input_end &other) {
                return other.curve != end.curve && other.curve->edge_key == key && vertex_of(other) == vertex_of(end);
            }))
            continue; // between two pieces
        use_ends *use = std::find_if(uses.begin(), uses.end(), [key](const use_ends &u) { return u.key == key; });
        if (use == uses.end()) {
            TRY(uses.append({key, 0, {}}));
            use = &uses.back();
        }
        if (use->count < 2)
            use->places[use->count] = place_of(end);
        use->count++;
    }
    return status_ok;
}

// The distance between the ends of an edge when two of its uses have them at the same two places: an edge that runs
// around a blunt tip is open, however close its ends. Otherwise infinite.
static int find_gap(const kordo_model &model, const buffer<input_end> &ends, double &gap)
{
    const double no_gap = at_an_end * model.diagonal;
    buffer<use_ends> uses;
    gap = INFINITY;
    TRY(find_use_ends(ends, uses));
    for (const use_ends &a : uses)
        for (const use_ends &b : uses) {
            const vec3 &p = a.places[0], &q = a.places[1], &r = b.places[0], &s = b.places[1];
            const double mismatch2 =
                std::min(std::max(length2(p - r), length2(q - s)), std::max(length2(p - s), length2(q - r)));
            const double chord2 = length2(q - p);
            if (a.key != b.key && a.count == 2 && b.count == 2 && chord2 > no_gap * no_gap &&
                mismatch2 < equal_gap * equal_gap * chord2)
                gap = std::min(gap, std::sqrt(chord2));
        }
    return status_ok;
}

// The ends of the uses of an input edge that lie together become one vertex, whatever ids they have: those of edges are
// enough to connect faces. They must lie closer than the curves there are short, lest one vanish, or a gap.
static int identify_close_ends(kordo_model &model, const input_edges &input)
{
    buffer<input_end> ends;
    const double tolerance = model.process->options.sewing_tolerance.absolute;
    const auto add_ends = [&](const kordo_curve &curve) {
        TRY(ends.append({&curve, kordo_first_end, kordo_curve_end(curve, kordo_first_end).xyz.x}));
        return ends.append({&curve, kordo_last_end, kordo_curve_end(curve, kordo_last_end).xyz.x});
    };
    for (int key = 1; key <= input.curves.keys.count(); key++) {
        TRY(kordo_check_interrupt_in_loop(*model.process));
        ends.clear();
        TRY(visit_curves(model, input, input.curves.keys.key(key), add_ends));
        double gap = 0;
        TRY(find_gap(model, ends, gap));
        for (input_end &end : ends)
            for (const input_end &other : ends)
                if (vertex_of(end) == vertex_of(other))
                    end.reach = std::min({end.reach, tolerance, close_ends * std::min(other.curve->xyz_length, gap)});
        heap_sort_by_weight(ends.count, ends.data);
        for (int i = 0; i < ends.count; i++)
            for (int j = i + 1; j < ends.count && ends[j].weight - ends[i].weight <= ends[i].reach; j++)
                if (ends[i].curve->edge_key != ends[j].curve->edge_key &&
                    length(place_of(ends[i]) - place_of(ends[j])) <= std::min(ends[i].reach, ends[j].reach))
                    kordo_model_merge_xyz_vertices(model, ends[i].curve->xyz_vertex_ids[ends[i].end],
                                                   ends[j].curve->xyz_vertex_ids[ends[j].end]);
    }
    return status_ok;
}

// ---- Cuts on all uses ----

struct use_place {
    kordo_curve *curve = nullptr;
    int sample = 0; // first of the segment
    double t = 0;
    double distance2 = INFINITY;
};

// Moves `place` to the nearest point of a curve when that is nearer.
static void find_nearer(kordo_curve &curve, const vec3 &p, use_place &place)
{
    const kordo_place nearest = kordo_nearest_place(curve, p);
    if (nearest.distance2 < place.distance2)
        place = {&curve, nearest.segment, nearest.t, nearest.distance2};
}

static double segment_length(const kordo_curve &curve, int k)
{
    return length(curve.samples[k + 1].xyz - curve.samples[k].xyz);
}

// Ends the run: what the edge's ids join would be open there.
static int report_missing_point(const kordo_model &model, int edge, const kordo_curve &curve, const use_place &place)
{
    const vec3 &at = curve.samples[place.sample].xyz;
    int32_t face = 0;
    TRY(orvel_cad_face_get_id(curve.face->cad_face, &face));
    kordo_trace(
        model, 0,
        "The CAD edge with id %ld on the CAD face with id %ld can't get the point near (%g, %g, %g) that it has on "
        "another face\n",
        edge, face, at.x, at.y, at.z);
    return status_error;
}

// Cuts a curve at a vertex that it lacks. One that ends there or lies elsewhere is left alone.
static int make_vertex(kordo_model &model, input_edges &input, int edge, int vertex, const use_place &place,
                       bool created)
{
    kordo_curve &curve = *place.curve;
    const double end_reach = at_an_end * curve.face->uv_diagonal;
    const int first = curve.first_sample, last = curve.last_sample;
    if (first == last || kordo_curve_uv_polyline_length(curve, first, 0, place.sample, place.t) < end_reach ||
        kordo_curve_uv_polyline_length(curve, place.sample, place.t, last - 1, 1) < end_reach)
        return status_ok;
    const double reach = std::max(model.process->options.sewing_tolerance.absolute,
                                  off_its_curve * (created ? curve.xyz_length : segment_length(curve, place.sample)));
    if (place.distance2 > reach * reach)
        return status_ok;
    if (kordo_curve_xyz_edge(curve).aliases.count != 1) // the other curves of the edge would stay whole
        return report_missing_point(model, edge, curve, place);
    kordo_trace(model, 20, "  cutting curve %ld at vertex %ld, %e away\n", curve.xyz_edge_id, vertex,
                std::sqrt(place.distance2));
    kordo_curve *piece = nullptr;
    TRY(kordo_curve_split(curve, place.sample, vertex, place.t, false, false, piece));
    if (!piece)
        return report_missing_point(model, edge, curve, place);
    return hash_stored(multimap_insert(input.curves, edge, piece->xyz_edge_id));
}

// The nearest place of every use of an edge that has no end at the vertex yet, by the key of the use.
struct other_use {
    bool has_vertex = false;
    use_place place;
};
using other_uses = hash_table<int, other_use>;

static int make_on_other_uses(kordo_model &model, input_edges &input, const kordo_curve &cut, int end, bool created,
                              other_uses &uses)
{
    const int edge = kordo_curve_input_edge(cut), vertex = kordo_curve_vertex(cut, end).id;
    const vec3 p = kordo_curve_end(cut, end).xyz;
    const auto look_at = [&](kordo_curve &curve) {
        if (curve.edge_key == cut.edge_key)
            return status_ok;
        const int id = hash_insert(uses, curve.edge_key);
        TRY(hash_stored(id));
        other_use &use = uses.value(id);
        use.has_vertex |= ends_at(curve, vertex);
        if (!use.has_vertex)
            find_nearer(curve, p, use.place);
        return status_ok;
    };
    hash_clear(uses);
    TRY(visit_curves(model, input, edge, look_at));
    for (int id = 1; id <= uses.count(); id++) {
        const other_use &use = uses.value(id);
        if (!use.has_vertex && use.place.curve) // none is near a point beyond all numbers
            TRY(make_vertex(model, input, edge, vertex, use.place, created));
    }
    return status_ok;
}

// The ends that the other uses may lack: those made by the preprocessing (a cut, or the place where a closed curve
// begins), and those of edges that the caller gave in parts.
static int project_created_points(kordo_model &model, input_edges &input)
{
    other_uses uses;
    for (int id = 1; id <= model.xyz_edges.count(); id++) { // also of pieces cut off here: they have the old ends
        const kordo_curve *curve = model.edge_curve_refs[id].curve;
        if (!kordo_curve_is_present(curve) || !kordo_face_is_present(curve->face) || !kordo_curve_input_edge(*curve))
            continue;
        for (const int end : {kordo_first_end, kordo_last_end}) {
            const int_vector &ids = kordo_curve_vertex(*curve, end).aliases;
            const bool created = *std::min_element(ids.begin(), ids.end()) > model.initial_xyz_vertex_count;
            TRY(make_on_other_uses(model, input, *curve, end, created, uses));
        }
    }
    return status_ok;
}

// ---- Uses into edges ----

// How far two curves between the same vertices lie apart, on the average; infinite when one lies elsewhere.
static double mean_distance(const kordo_curve &a, const kordo_curve &b)
{
    double largest = 0, mean = 0;
    kordo_curves_xyz_distance(a, b, INFINITY, kordo_curve_compare_orientation(a, b), largest, mean);
    return mean;
}

struct partner {
    int key = 0;
    kordo_curve *curve = nullptr;
    double distance2 = INFINITY; // mean
};

// In every other use of the edge the nearest curve between the same vertices. `taken` tells of curves to pass over.
template <class function> static int find_partners(const kordo_model &model, const input_edges &input, int edge,
                                                   const kordo_curve &curve, const function &taken,
                                                   buffer<partner> &partners)
{
    partners.clear();
    return visit_curves(model, input, edge, [&](kordo_curve &other) {
        if (other.edge_key == curve.edge_key || taken(other) || !kordo_curves_join_same_vertices(curve, other))
            return status_ok;
        const double distance2 = mean_distance(curve, other);
        for (partner &p : partners)
            if (p.key == other.edge_key) {
                if (distance2 < p.distance2)
                    p = {p.key, &other, distance2};
                return status_ok;
            }
        return partners.append({other.edge_key, &other, distance2});
    });
}

// Two tiny pieces of one edge may have got their vertices the wrong way round; they then shrink to a point.
static int collapse_twisted(kordo_model &model, kordo_curve &piece, const kordo_curve &other)
{
    const vec3 p = kordo_curve_end(piece, 0).xyz, q = kordo_curve_end(piece, 1).xyz;
    const vec3 r = kordo_curve_end(other, 0).xyz, s = kordo_curve_end(other, 1).xyz;
    const double same = length2(r - p) + length2(s - q), crossed = length2(r - q) + length2(s - p);
    const bool runs_along = kordo_curve_vertex(piece, 0).id == kordo_curve_vertex(other, 0).id;
    if ((runs_along ? same <= crossed : crossed <= same) || !kordo_curve_can_collapse(piece, false))
        return status_ok;
    kordo_model_merge_xyz_vertices(model, piece.xyz_vertex_ids[0], piece.xyz_vertex_ids[1]);
    kordo_curve_collapse(piece);
    return status_ok;
}

struct short_piece {
    kordo_curve *curve;
    double weight; // its length
};

static int collapse_short_pieces(kordo_model &model, const input_edges &input)
{
    buffer<short_piece> pieces;
    buffer<partner> partners;
    const auto none = [](const kordo_curve &) { return false; };
    for (const kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face))
            continue;
        for (kordo_curve *curve : face->curves)
            if (kordo_curve_is_present(curve) && curve->flags & kordo_curve_split_piece &&
                kordo_curve_input_edge(*curve) && curve->xyz_length <= twisted * face->size)
                TRY(pieces.append({curve, curve->xyz_length}));
    }
    heap_sort_by_weight(pieces.count, pieces.data);
    for (const short_piece &piece : pieces) {
        TRY(find_partners(model, input, kordo_curve_input_edge(*piece.curve), *piece.curve, none, partners));
        for (const partner &p : partners)
            if (kordo_curve_is_present(piece.curve) && kordo_curve_is_present(p.curve))
                TRY(collapse_twisted(model, *piece.curve, *p.curve));
    }
    return status_ok;
}

// How far two uses of an edge may lie apart, in parts of their length.
static double closeness(const kordo_curve &a, const kordo_curve &b)
{
    return kordo_curve_is_discrete(a) != kordo_curve_is_discrete(b) ? one_edge_of_mesh : one_edge;
}

// How far two curves lie apart at the vertices that both join.
static double gap_at_ends(const kordo_curve &a, const kordo_curve &b)
{
    const int first = kordo_curve_compare_orientation(a, b) == 1 ? 0 : 1; // of b, where a begins
    return std::max(length(kordo_curve_end(a, 0).xyz - kordo_curve_end(b, first).xyz),
                    length(kordo_curve_end(a, 1).xyz - kordo_curve_end(b, 1 - first).xyz));
}

// How far two uses may lie apart within the tolerance: as far as their ends do, and hardly farther, as the other half
// of a small circle does. What is much shorter than the gap, or closed by it, would fold the faces: it becomes a point.
static double sewn_reach(const kordo_curve &a, const kordo_curve &b)
{
    const double beside = one_edge_sewn * a.xyz_length, gap = gap_at_ends(a, b);
    const bool is_closed = kordo_curve_vertex(a, 0).id == kordo_curve_vertex(a, 1).id;
    const bool has_two_ends = length(kordo_curve_end(a, 0).xyz - kordo_curve_end(a, 1).xyz) > beside;
    if (a.xyz_length < too_short * gap || (is_closed && has_two_ends))
        return beside;
    return std::max(beside, std::min(one_edge_beside * gap, std::hypot(beside, gap)));
}

// The uses that join the same vertices and lie close become one edge. Of a circle cut in two, the other half joins them
// too, but lies elsewhere. Between the cuts of two faces a piece may be hardly longer than the faces lie apart.
static int identify_edges(kordo_model &model, const input_edges &input)
{
    buffer<char> taken;
    buffer<partner> partners;
    TRY(taken.resize(model.xyz_edges.count() + 1));
    const auto is_taken = [&](const kordo_curve &curve) { return taken[curve.xyz_edge_id] != 0; };
    for (const kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face))
            continue;
        for (kordo_curve *curve : face->curves) {
            const int edge = kordo_curve_is_present(curve) ? kordo_curve_input_edge(*curve) : 0;
            if (!edge || is_taken(*curve))
                continue;
            taken[curve->xyz_edge_id] = 1;
            TRY(kordo_check_interrupt_in_loop(*model.process));
            TRY(find_partners(model, input, edge, *curve, is_taken, partners));
            for (const partner &p : partners) {
                const double tolerance = p.curve->face == face ? 0 : model.process->options.sewing_tolerance.absolute;
                const double reach = std::max(closeness(*curve, *p.curve) * curve->xyz_length,
                                              std::min(sewn_reach(*curve, *p.curve), tolerance));
                if (p.distance2 > reach * reach)
                    continue;
                taken[p.curve->xyz_edge_id] = 1;
                const int a = kordo_curve_xyz_edge(*curve).id, b = kordo_curve_xyz_edge(*p.curve).id;
                if (a == b)
                    continue;
                kordo_trace(
                    model, 40, "Identifying edges %ld(%ld/%ld) and %ld(%ld/%ld) to conform original topology (%e) \n",
                    curve->xyz_edge_id, a, face->face_id, p.curve->xyz_edge_id, b, p.curve->face->face_id, p.distance2);
                kordo_model_merge_xyz_edges(model, curve->xyz_edge_id, p.curve->xyz_edge_id);
            }
        }
    }
    return status_ok;
}

// Whether a curve closes a gap in the boundary of its face, and belongs to no other face yet.
static bool closes_a_gap(const kordo_curve *curve)
{
    return kordo_curve_is_present(curve) && !kordo_curve_input_edge(*curve) && kordo_curve_has_length(curve) &&
           !(curve->flags & (kordo_curve_seam | kordo_curve_point_curve)) &&
           kordo_curve_xyz_edge(*curve).use_count == 1;
}

// Two neighbours may lack the same edge. What closes their boundaries in its place is one edge again.
static int identify_closed_gaps(kordo_model &model)
{
    for (const kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face))
            continue;
        for (kordo_curve *curve : face->curves) {
            if (!closes_a_gap(curve))
                continue;
            const int_set &around = kordo_curve_vertex(*curve, kordo_first_end).edge_ids;
            for (int i = 1; i <= around.count(); i++) {
                kordo_curve *other = model.edge_curve_refs[around.key(i)].curve;
                if (!closes_a_gap(other) || other->face == face || !kordo_curves_join_same_vertices(*curve, *other))
                    continue;
                const double reach = closeness(*curve, *other) * curve->xyz_length;
                if (mean_distance(*curve, *other) <= reach * reach) {
                    kordo_model_merge_xyz_edges(model, curve->xyz_edge_id, other->xyz_edge_id);
                    break;
                }
            }
        }
    }
    return status_ok;
}

int kordo_import_input_topology(kordo_model &model)
{
    input_edges input;
    model.imported_xyz_vertex_count = model.xyz_vertices.count();
    TRY(collect_input_edges(model, input));
    TRY(identify_points(model));
    TRY(identify_close_ends(model, input));
    TRY(project_created_points(model, input));
    TRY(collapse_short_pieces(model, input));
    TRY(identify_edges(model, input));
    return identify_closed_gaps(model);
}
