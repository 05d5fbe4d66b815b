// A curve may collapse when nothing imposed on it is lost and when, in the parameter plane of its face, the curves at
// its two ends still don't cross once these ends are one point.
#include "kordo/xyztopo/collapse.h"

#include "foundation/geometry.h"
#include "kordo/core/identities.h"
#include "kordo/xyztopo/curve_edits.h"

// ---- Crossings ----

// Does the uv polyline of a curve, without some segments at its ends, meet the segment ab?
static bool crosses_segment(const kordo_curve &curve, int skip_first, int skip_last, const vec2 &a, const vec2 &b)
{
    for (int i = curve.first_sample + skip_first; i < curve.last_sample - skip_last; i++)
        if (segments_intersect_2d(curve.samples[i].uv, curve.samples[i + 1].uv, a, b, 0))
            return true;
    return false;
}

// Is all of a visible from an end of b, past b itself?
static bool sees(const kordo_curve &a, const kordo_curve &b, int end)
{
    const vec2 &eye = kordo_curve_end(b, end).uv;
    for (int i = a.first_sample; i <= a.last_sample; i++)
        if (crosses_segment(b, end == kordo_first_end, end == kordo_last_end, eye, a.samples[i].uv)) {
            kordo_trace(*a.face->model, 100, "Curve %ld hides curve %ld \n", b.xyz_edge_id, a.xyz_edge_id);
            return false;
        }
    return true;
}

static int end_on_point(const kordo_curve &curve, const kordo_uv_point &point)
{
    return kordo_curve_uv_point(curve, kordo_first_end).id == point.id ? kordo_first_end : kordo_last_end;
}

// ---- Feasibility ----

// Do two curves, one at each of the points, stay apart when the points become one?
static bool stay_apart(const kordo_curve &c0, const kordo_uv_point &p0, const kordo_curve &c1, const kordo_uv_point &p1)
{
    if (&c0 == &c1) // it becomes a loop, which must not fold over itself
        return !crosses_segment(c0, 1, 1, kordo_curve_end(c0, kordo_first_end).uv,
                                kordo_curve_end(c0, kordo_last_end).uv);
    return sees(c1, c0, end_on_point(c0, p0)) && sees(c0, c1, end_on_point(c1, p1));
}

static bool neighbours_stay_apart(const kordo_curve &curve)
{
    const buffer<kordo_edge_curve_ref> &refs = curve.face->model->edge_curve_refs;
    const kordo_uv_point &p0 = kordo_curve_uv_point(curve, kordo_first_end);
    const kordo_uv_point &p1 = kordo_curve_uv_point(curve, kordo_last_end);
    if (p0.id == p1.id)
        return true;
    const auto is_neighbour = [&curve](const kordo_curve *c) { return kordo_curve_is_present(c) && c != &curve; };
    for (int e0 : p0.edge_ids) {
        if (!is_neighbour(refs[e0].curve))
            continue;
        for (int e1 : p1.edge_ids)
            if (is_neighbour(refs[e1].curve) && !stay_apart(*refs[e0].curve, p0, *refs[e1].curve, p1))
                return false;
    }
    return true;
}

bool kordo_curve_can_collapse(const kordo_curve &curve, bool uv_check)
{
    const kordo_face &face = *curve.face;
    kordo_model &model = *face.model;
    if (curve.flags & kordo_curve_required_discretization) {
        kordo_trace(model, 5, "Warning : Not collapsing a curve because of its required discretization @%ld (tc)\n",
                    face.face_id);
        model.required_discretization_conflicts++;
        return false;
    }
    const uint32_t kept = model.process->options.respect_required_entities ? kordo_curve_required : 0;
    if (curve.flags & (kordo_curve_point_curve | kept)) {
        kordo_trace(model, 5, "Warning : Not collapsing a curve because of its required status @%ld (tc)\n",
                    face.face_id);
        return false;
    }
    return !uv_check || neighbours_stay_apart(curve);
}

// A curve that goes round something: more than twice as long as the way between its ends.
static bool is_loop(const kordo_model &model, const kordo_curve &curve)
{
    constexpr double nothing = 1e-10; // in diagonals of the model
    const vec3 chord = kordo_curve_end(curve, kordo_last_end).xyz - kordo_curve_end(curve, kordo_first_end).xyz;
    return curve.xyz_length > 2 * length(chord) && curve.xyz_length >= nothing * model.diagonal;
}

static bool joins(const kordo_curve &curve, const kordo_xyz_vertex &a, const kordo_xyz_vertex &b)
{
    const int first = kordo_curve_vertex(curve, kordo_first_end).id,
              last = kordo_curve_vertex(curve, kordo_last_end).id;
    return (first == a.id && last == b.id) || (first == b.id && last == a.id);
}

int kordo_merge_vertices_collapsing_curves(kordo_model &model, int a, int b)
{
    const kordo_xyz_vertex *small = model.xyz_vertices[a], *big = model.xyz_vertices[b];
    if (!small || !big)
        return status_error;
    if (small == big)
        return status_ok;
    if (small->edge_ids.count() > big->edge_ids.count())
        std::swap(small, big);
    for (int i = 1; i <= small->edge_ids.count(); i++) {
        const int edge_id = small->edge_ids.key(i);
        kordo_curve *curve = model.edge_curve_refs[edge_id].curve;
        if (!hash_find(big->edge_ids, edge_id) || !kordo_curve_has_length(curve) || !joins(*curve, *small, *big))
            continue;
        if (is_loop(model, *curve))
            kordo_trace(model, 100, "Keeping loop %ld \n", edge_id);
        else if (kordo_curve_can_collapse(*curve, false))
            kordo_curve_collapse(*curve);
    }
    kordo_model_merge_xyz_vertices(model, a, b);
    return status_ok;
}

// ---- Whole edges ----

// Collapses all curves of the edge of a curve and makes its ends one vertex, when every one of them allows it.
static bool try_collapse_edge(const kordo_curve &curve)
{
    kordo_model &model = *curve.face->model;
    const kordo_xyz_edge &edge = kordo_curve_xyz_edge(curve);
    if (!kordo_all_curves_of_edge(model, edge,
                                  [](const kordo_curve &c) { return kordo_curve_can_collapse(c, true); })) {
        kordo_trace(model, 100, "Not collapsing edge %ld \n", curve.xyz_edge_id);
        return false;
    }
    kordo_all_curves_of_edge(model, edge, [](kordo_curve &c) {
        kordo_curve_collapse(c);
        return true;
    });
    kordo_model_merge_xyz_vertices(model, curve.xyz_vertex_ids[0], curve.xyz_vertex_ids[1]);
    return true;
}

static bool is_closed(const kordo_curve &curve)
{
    return kordo_curve_vertex(curve, kordo_first_end).id == kordo_curve_vertex(curve, kordo_last_end).id;
}

static bool is_false_closed(const kordo_curve &curve)
{
    constexpr double bend2 = 2; // squared length over squared chord: less than a half circle
    const vec3 chord = kordo_curve_end(curve, kordo_last_end).xyz - kordo_curve_end(curve, kordo_first_end).xyz;
    return is_closed(curve) && curve.xyz_length * curve.xyz_length <= bend2 * length2(chord);
}

// Whether a curve has lost its length in space, since its ends became one vertex, and may count as degenerated: no
// other face has it, and in the parameter plane its ends are still two points.
static bool is_shrunk(const kordo_curve &curve)
{
    return !(curve.flags & kordo_curve_point_curve) && kordo_curve_xyz_edge(curve).use_count == 1 &&
           is_false_closed(curve) &&
           kordo_curve_uv_point(curve, kordo_first_end).id != kordo_curve_uv_point(curve, kordo_last_end).id;
}

int kordo_collapse_false_closed_curves(kordo_model &model)
{
    int count = 0;
    for (kordo_face *face : model.faces) {
        if (!face || (face->flags & kordo_face_removed) ||
            !(model.process->options.process_3d_topology || (face->flags & kordo_face_sliver)))
            continue;
        for (kordo_curve *curve : face->curves) {
            if (!kordo_curve_has_length(curve) || (curve->flags & kordo_curve_point_curve) || !is_false_closed(*curve))
                continue;
            kordo_trace(model, 20, "False closed curve %ld @%ld \n", curve->xyz_edge_id, face->face_id);
            if (try_collapse_edge(*curve))
                count++;
            else if (is_shrunk(*curve))
                curve->flags |= kordo_curve_degenerated;
        }
    }
    if (count > 0)
        kordo_trace(model, 20, "Filtered %ld csc \n", count);
    return status_ok;
}

// ---- Degenerated ends ----

// Does the caller's CAD have two different points at the ends of a curve?
static bool has_two_input_points(const kordo_curve &curve)
{
    const int_map &points = curve.face->model->vertex_input_point_map;
    int first = 0, last = 0;
    int_map_get(points, kordo_curve_vertex(curve, kordo_first_end).id, first);
    int_map_get(points, kordo_curve_vertex(curve, kordo_last_end).id, last);
    return first != 0 && last != 0 && first != last;
}

bool kordo_curve_is_point_in_space(const kordo_curve &curve)
{
    return (curve.flags & kordo_curve_degenerated_candidate) ||
           (kordo_curve_xyz_edge(curve).use_count == 1 && kordo_curve_is_degenerated(curve));
}

int kordo_face_merge_degenerated_ends(kordo_face &face)
{
    kordo_model &model = *face.model;
    if (face.flags & kordo_face_removed)
        return status_ok;
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_has_length(curve) || !(kordo_curve_is_point_in_space(*curve) || is_shrunk(*curve)))
            continue;
        if (!is_closed(*curve)) {
            if (!model.process->options.discard_input_topology && has_two_input_points(*curve))
                continue;
            kordo_model_merge_xyz_vertices(model, curve->xyz_vertex_ids[0], curve->xyz_vertex_ids[1]);
        }
        curve->flags |= kordo_curve_degenerated;
        kordo_trace(model, 20, "Degenerated curve %ld @%ld \n", curve->xyz_edge_id, face.face_id);
    }
    return status_ok;
}
