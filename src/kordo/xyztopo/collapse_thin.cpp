// A gap between two free curves is often spanned by a short curve, which keeps the sewing from seeing that they are one
// edge. Such curves collapse, the shortest first. Then two free curves that leave one vertex side by side get one end.
#include "kordo/xyztopo/collapse.h"

#include "foundation/heap_sort.h"
#include "kordo/core/identities.h"
#include "kordo/xyztopo/curve_edits.h"

#include <algorithm>
#include <cmath>

// ---- Free curves ----

static bool is_boundary_edge(const kordo_curve *curve)
{
    return kordo_curve_has_length(curve) && (curve->flags & kordo_curve_boundary) &&
           !(curve->flags & kordo_curve_point_curve);
}

static bool is_free_boundary(const kordo_curve *curve)
{
    return is_boundary_edge(curve) && kordo_curve_is_free(curve);
}

// Squared distance within which two curves are one.
static double tolerance2_of(const kordo_curve &a, const kordo_curve &b)
{
    const double tolerance = kordo_sewing_tolerance(a, b);
    return tolerance * tolerance;
}

// The free curve at a place in the list of a vertex's edges, from 1; null for another one.
static const kordo_curve *free_curve(const kordo_model &model, const kordo_xyz_vertex &vertex, int place)
{
    const kordo_curve *curve = model.edge_curve_refs[vertex.edge_ids.key(place)].curve;
    return is_free_boundary(curve) ? curve : nullptr;
}

// The same for any curve whose edge has an odd number of uses: an edge of three faces lacks a fourth one.
static const kordo_curve *open_curve(const kordo_model &model, const kordo_xyz_vertex &vertex, int place)
{
    const kordo_curve *curve = model.edge_curve_refs[vertex.edge_ids.key(place)].curve;
    return is_boundary_edge(curve) && kordo_curve_xyz_edge(*curve).use_count % 2 == 1 ? curve : nullptr;
}

static int count_free_neighbours(const kordo_curve &curve, int end)
{
    const kordo_xyz_vertex &vertex = kordo_curve_vertex(curve, end);
    int count = 0;
    for (int i = 1; i <= vertex.edge_ids.count(); i++) {
        const kordo_curve *neighbour = free_curve(*curve.face->model, vertex, i);
        count += neighbour && neighbour != &curve;
    }
    return count;
}

static int end_at(const kordo_curve &curve, const kordo_xyz_vertex &vertex)
{
    return kordo_curve_vertex(curve, kordo_first_end).id == vertex.id ? kordo_first_end : kordo_last_end;
}

// Do two curves that leave one place, or two close ones, by the given ends lie on each other?
static bool run_together(const kordo_curve &a, int end_a, const kordo_curve &b, int end_b)
{
    double largest = 0, mean = 0;
    return kordo_curves_xyz_distance(a, b, tolerance2_of(a, b), end_a == end_b ? 1 : -1, largest, mean);
}

static void forget_marks_of_edges(kordo_model &model, const kordo_xyz_vertex &vertex)
{
    for (int i = 1; i <= vertex.edge_ids.count(); i++)
        if (const kordo_curve *curve = model.edge_curve_refs[vertex.edge_ids.key(i)].curve)
            kordo_curve_xyz_edge(*curve).mark = 0;
}

// ---- Short curves between two close ones ----

// The number of free curves at every vertex.
static int count_free_curves(const kordo_model &model, buffer<int> &free_curves)
{
    TRY(free_curves.resize(model.xyz_vertices.count() + 1));
    for (int id = 1; id <= model.xyz_edges.count(); id++) {
        const kordo_curve *curve = model.edge_curve_refs[id].curve;
        if (!is_free_boundary(curve))
            continue;
        for (int end = 0; end < 2; end++)
            free_curves[kordo_curve_vertex(*curve, end).id]++;
    }
    return status_ok;
}

// By their squared length.
static int gather_candidates(const kordo_model &model, buffer<weighted_id> &candidates)
{
    buffer<int> free_curves;
    TRY(count_free_curves(model, free_curves));
    for (int id = 1; id <= model.xyz_edges.count(); id++) {
        const kordo_curve *curve = model.edge_curve_refs[id].curve;
        if (!is_boundary_edge(curve))
            continue;
        const bool shared = kordo_curve_xyz_edge(*curve).use_count > 1;
        if (shared && free_curves[kordo_curve_vertex(*curve, kordo_first_end).id] == 0 &&
            free_curves[kordo_curve_vertex(*curve, kordo_last_end).id] == 0)
            continue;
        TRY(candidates.append({id, curve->xyz_length * curve->xyz_length}));
    }
    heap_sort_by_weight(candidates.count, candidates.data);
    return status_ok;
}

// Is there an open curve at a vertex that lies on a free one, or does a row of short curves lead to one?
static bool leads_to_partner(const kordo_curve &a, int end_a, const kordo_curve &from, const kordo_xyz_vertex &vertex,
                             double reach, int most_in_row = 3)
{
    for (int i = 1; i <= vertex.edge_ids.count(); i++) {
        const kordo_curve *b = open_curve(*a.face->model, vertex, i);
        if (!b || b == &from || b == &a)
            continue;
        const int end_b = end_at(*b, vertex);
        if (run_together(a, end_a, *b, end_b))
            return true;
        if (most_in_row > 1 && b->xyz_length <= reach &&
            leads_to_partner(a, end_a, *b, kordo_curve_vertex(*b, 1 - end_b), reach - b->xyz_length, most_in_row - 1))
            return true;
    }
    return false;
}

// Is there a free curve at one end of a short one, and an open one at the other, that lie on each other? Several short
// ones in a row may lie between them.
static bool spans_close_curves(const kordo_curve &curve)
{
    const kordo_model &model = *curve.face->model;
    const double reach = std::sqrt(tolerance2_of(curve, curve)) - curve.xyz_length;
    for (const int end : {kordo_first_end, kordo_last_end}) {
        const kordo_xyz_vertex &near = kordo_curve_vertex(curve, end), &far = kordo_curve_vertex(curve, 1 - end);
        for (int i = 1; i <= near.edge_ids.count(); i++) {
            const kordo_curve *a = free_curve(model, near, i);
            if (a && a != &curve && leads_to_partner(*a, end_at(*a, near), curve, far, reach))
                return true;
        }
    }
    return false;
}

static bool may_collapse_thin(kordo_curve &curve, bool non_manifold)
{
    kordo_model &model = *curve.face->model;
    const int uses = kordo_curve_xyz_edge(curve).use_count;
    if (uses == 2 && count_free_neighbours(curve, kordo_first_end) == 0 &&
        count_free_neighbours(curve, kordo_last_end) == 0)
        return false;
    if (curve.flags & kordo_curve_required_discretization) {
        kordo_trace(model, 5, "Warning : Not collapsing a curve because of its required discretization @%ld (ts)\n",
                    curve.face->face_id);
        model.required_discretization_conflicts++;
        return false;
    }
    return ((non_manifold && uses >= 3) || spans_close_curves(curve)) && kordo_curve_can_collapse(curve, false);
}

static int collapse_thin_curve(kordo_curve &curve)
{
    kordo_model &model = *curve.face->model;
    TRY(kordo_merge_vertices_collapsing_curves(model, curve.xyz_vertex_ids[0], curve.xyz_vertex_ids[1]));
    kordo_xyz_vertex &vertex = kordo_curve_vertex(curve, kordo_first_end);
    vertex.mark = 0; // not touched again before the next sewing
    if (kordo_curve_is_present(&curve))
        kordo_curve_collapse(curve);
    forget_marks_of_edges(model, vertex);
    return status_ok;
}

static int collapse_short_curves(kordo_model &model, const buffer<weighted_id> &candidates, bool non_manifold,
                                 int &count)
{
    const kordo_options &options = model.process->options;
    const double longest = std::max(options.sewing_tolerance.absolute, options.sewing_tolerance_discrete.absolute);
    for (const weighted_id &candidate : candidates) {
        if (candidate.weight > longest * longest)
            break;
        kordo_curve *curve = model.edge_curve_refs[candidate.id].curve;
        if (!is_boundary_edge(curve) || kordo_curve_vertex(*curve, kordo_first_end).mark == 0 ||
            kordo_curve_vertex(*curve, kordo_last_end).mark == 0 || candidate.weight > tolerance2_of(*curve, *curve) ||
            !may_collapse_thin(*curve, non_manifold))
            continue;
        TRY(collapse_thin_curve(*curve));
        count++;
    }
    return status_ok;
}

// ---- Two close curves that leave one vertex ----

static bool share_a_face(const kordo_xyz_vertex &a, const kordo_xyz_vertex &b)
{
    for (int i = 1; i <= a.face_ids.count(); i++)
        if (hash_find(b.face_ids, a.face_ids.key(i)))
            return true;
    return false;
}

// Do two curves leave in one direction, about as long as each other?
static bool are_alike(const kordo_curve &a, int near_a, const kordo_curve &b, int near_b)
{
    constexpr double least_cosine = 0.785398163, longest = 2;
    const vec3 u = kordo_curve_end(a, 1 - near_a).xyz - kordo_curve_end(a, near_a).xyz;
    const vec3 w = kordo_curve_end(b, 1 - near_b).xyz - kordo_curve_end(b, near_b).xyz;
    const double lengths = length(u) * length(w), cosine = lengths > 0 ? dot(u, w) / lengths : 0;
    const auto [shorter, longer] = std::minmax(a.xyz_length, b.xyz_length);
    const bool alike = cosine >= least_cosine && longer <= longest * shorter;
    kordo_trace(*a.face->model, 10, "  Correcting stolg artifact @%ld : %ld : %lf | (%lf, %lf)\n", a.face->face_id,
                alike, cosine, shorter, longer);
    return alike;
}

static bool can_zip(const kordo_curve &a, const kordo_curve &b, const kordo_xyz_vertex &vertex)
{
    const int near_a = end_at(a, vertex), near_b = end_at(b, vertex);
    const vec3 gap = kordo_curve_end(b, 1 - near_b).xyz - kordo_curve_end(a, 1 - near_a).xyz;
    return length2(gap) <= tolerance2_of(a, b) &&
           !share_a_face(kordo_curve_vertex(a, 1 - near_a), kordo_curve_vertex(b, 1 - near_b)) &&
           run_together(a, near_a, b, near_b) && are_alike(a, near_a, b, near_b);
}

// Joins the far ends of the first pair that allows it.
static void zip_at_vertex(kordo_model &model, const kordo_xyz_vertex &vertex)
{
    const int_set &ids = vertex.edge_ids;
    for (int i = 1; i <= ids.count(); i++) {
        const kordo_curve *a = model.edge_curve_refs[ids.key(i)].curve;
        if (!is_free_boundary(a))
            continue;
        for (int j = i + 1; j <= ids.count(); j++) {
            const kordo_curve *b = model.edge_curve_refs[ids.key(j)].curve;
            if (!is_free_boundary(b) || !can_zip(*a, *b, vertex))
                continue;
            kordo_model_merge_xyz_vertices(model, a->xyz_vertex_ids[1 - end_at(*a, vertex)],
                                           b->xyz_vertex_ids[1 - end_at(*b, vertex)]);
            forget_marks_of_edges(model, vertex);
            return;
        }
    }
}

int kordo_collapse_thin_curves(kordo_model &model, bool non_manifold, int &count)
{
    count = 0;
    buffer<weighted_id> candidates;
    TRY(gather_candidates(model, candidates));
    if (candidates.empty())
        return status_ok;
    TRY(collapse_short_curves(model, candidates, non_manifold, count));
    for (int id = 1; id <= model.xyz_vertices.count(); id++) {
        const kordo_xyz_vertex *vertex = model.xyz_vertices[id];
        if (vertex && vertex->id == id)
            zip_at_vertex(model, *vertex);
    }
    return status_ok;
}
