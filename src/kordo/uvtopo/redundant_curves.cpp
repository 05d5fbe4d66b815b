// Removes curves that say nothing new about the boundary of a face: points on other curves, curves of no length, curves
// that are drawn several times, and specks. Of two curves that coincide one is kept. It stays a boundary curve where
// the boundary would be open without it, and becomes an inner curve where both were the two banks of a slit.
#include "kordo/core/face_discard.h"
#include "kordo/core/identities.h"
#include "kordo/uvtopo/curves_at_point.h"
#include "kordo/uvtopo/uv_cleaning.h"
#include "kordo/uvtopo/uv_cleaning_ends.h"
#include "kordo/xyztopo/collapse.h"
#include "kordo/xyztopo/curve_edits.h"

#include <algorithm>
#include <limits>

constexpr double tiny_uv_length = 1e-5;   // in parts of the diagonal of the uv box
constexpr double longest_gap = 0.01;      // likewise
constexpr double coincident_uv = 1e-6;    // likewise
constexpr double coincident_point = 1e-8; // likewise
constexpr double far_in_uv = 0.01;        // likewise
constexpr double speck_length = 1e-4;     // in parts of the face's size
constexpr double same_place = 1e-5;       // likewise
constexpr int message_tiny_removed = 8041;
constexpr int message_tiny_kept = 8042;

static int count_present(const kordo_face &face)
{
    return static_cast<int>(std::count_if(face.curves.begin(), face.curves.end(), kordo_curve_is_present));
}

// ---- Point curves ----

static bool is_met_by_another(const kordo_curve &curve, int end)
{
    for (const kordo_curve *other : kordo_curves_at_point(*curve.face, curve.uv_point_ids[end])) {
        if (other != &curve && kordo_curve_is_present(other))
            return true;
    }
    return false;
}

static bool is_point(const kordo_curve *curve)
{
    return kordo_curve_is_present(curve) && curve->flags & kordo_curve_point_curve;
}

// Whether another point is the same, or a curve passes through it, whatever their ids say. A curve gets an end there
// that stays when edges are joined.
static int join_another(uv_search &search, const kordo_curve &point, bool &joined)
{
    const vec2 &uv = kordo_curve_end(point, kordo_first_end).uv;
    const double near2 = square(coincident_point * search.face.uv_diagonal);
    joined = false;
    TRY(uv_search_around(search, uv));
    for (kordo_curve *other : search.found) {
        curve_place place;
        bool ends_here = false;
        if (other == &point)
            continue;
        for (const int end : {kordo_first_end, kordo_last_end})
            if (length2(kordo_curve_end(*other, end).uv - uv) <= near2) {
                other->flags |= kordo_curve_end_required[end];
                ends_here = true;
            }
        if (!ends_here && !(project_on_curve(*other, uv, place) <= near2))
            continue;
        joined = true;
        if (ends_here || other->flags & kordo_curve_required_discretization)
            continue;
        kordo_curve *rest = nullptr;
        TRY(kordo_curve_split(*other, place.segment, 0, place.t, false, false, rest));
        if (!rest)
            continue;
        other->flags |= kordo_curve_end_required[kordo_last_end];
        rest->flags |= kordo_curve_end_required[kordo_first_end];
        TRY(uv_search_add(search, *rest));
    }
    return status_ok;
}

int kordo_face_remove_redundant_point_curves(kordo_face &face)
{
    if (std::none_of(face.curves.begin(), face.curves.end(), is_point))
        return status_ok;
    const double reach = coincident_point * face.uv_diagonal;
    uv_search search(face, {reach, reach});
    TRY(uv_search_start(search));
    for (int i = 0; i < face.curves.count(); i++) { // the rests of cut curves follow
        kordo_curve *curve = face.curves[i];
        if (!is_point(curve))
            continue;
        bool joined = false;
        TRY(join_another(search, *curve, joined));
        if (joined || is_met_by_another(*curve, kordo_first_end) || is_met_by_another(*curve, kordo_last_end)) {
            kordo_trace(*face.model, 50, "face @ %ld : point %ld lies on a curve\n", face.face_id, curve->xyz_edge_id);
            kordo_curve_remove(*curve);
        }
    }
    return status_ok;
}

// ---- Tiny curves ----

// Whether a curve is a short straight edge whose ends have become one point: readers of CAD files close gaps between
// others by such. The halves of a small hole are bent in space, and so are the rims of a pipe. An edge of some length
// whose corners the caller mixes up is no gap.
static bool is_closed_gap(const kordo_curve &curve)
{
    constexpr double straight = 1.01; // length over the way between the ends
    const curve_sample &first = kordo_curve_end(curve, kordo_first_end), &last = kordo_curve_end(curve, kordo_last_end);
    return kordo_curve_uv_point(curve, kordo_first_end).id == kordo_curve_uv_point(curve, kordo_last_end).id &&
           curve.xyz_length <= straight * length(last.xyz - first.xyz) &&
           (length2(last.uv - first.uv) < square(longest_gap * curve.face->uv_diagonal) ||
            kordo_curve_is_degenerated(curve));
}

int kordo_face_process_tiny_uv_edges(kordo_face &face)
{
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_edge(curve))
            continue;
        const bool is_gap = is_closed_gap(*curve);
        if (is_gap || curve->uv_length < tiny_uv_length * face.uv_diagonal)
            curve->flags |= kordo_curve_tiny_uv;
        if (!(curve->flags & kordo_curve_tiny_uv) || !kordo_curve_can_collapse(*curve, false))
            continue;
        const bool as_given = curve->edge_key == curve->xyz_edge_id && !(curve->flags & kordo_curve_split_piece);
        if (as_given && !is_gap && !face.model->process->options.remove_tiny_uv_edges) {
            if (!(curve->flags & kordo_curve_told_tiny))
                kordo_report_face(face, message_tiny_kept,
                                  "A tiny CAD edge on face with id %ld was left in the CAD as a results of the "
                                  "specified options\n");
            curve->flags |= kordo_curve_told_tiny;
            continue;
        }
        kordo_model_merge_xyz_vertices(*face.model, curve->xyz_vertex_ids[0], curve->xyz_vertex_ids[1]);
        kordo_curve_collapse(*curve);
        kordo_report_face(face, message_tiny_removed, "A tiny CAD edge on face with id %ld has been removed\n");
    }
    return status_ok;
}

// ---- Curves drawn several times ----

static bool has_inner_sample(const kordo_curve &curve)
{
    return curve.last_sample - curve.first_sample > 1;
}

static bool ends_coincide(const kordo_curve &a, const kordo_curve &b, double tolerance2)
{
    const vec2 a0 = kordo_curve_end(a, kordo_first_end).uv, a1 = kordo_curve_end(a, kordo_last_end).uv;
    const vec2 b0 = kordo_curve_end(b, kordo_first_end).uv, b1 = kordo_curve_end(b, kordo_last_end).uv;
    return std::max(length2(a0 - b0), length2(a1 - b1)) <= tolerance2 ||
           std::max(length2(a0 - b1), length2(a1 - b0)) <= tolerance2;
}

// Do two curves run along each other in uv? The distance of two curves looks at inner samples only, so the ends speak
// for a curve that has none.
static bool coincide(const kordo_curve &a, const kordo_curve &b)
{
    const double tolerance2 = square(coincident_uv * a.face->uv_diagonal);
    return kordo_curves_are_near_in_uv(a, b, tolerance2, kordo_curve_compare_orientation(a, b)) &&
           ((has_inner_sample(a) && has_inner_sample(b)) || ends_coincide(a, b, tolerance2));
}

static int priority(const kordo_curve &curve)
{
    return curve.flags & kordo_curve_required_discretization ? 2 : curve.flags & kordo_curve_required ? 1 : 0;
}

// Is the boundary open at an end of the curve when two curves there are taken away?
static bool is_odd(const kordo_curve &curve, int end)
{
    return kordo_face_count_oriented_at_point(*curve.face, curve.uv_point_ids[end]) % 2 != 0;
}

// Makes one curve of two that coincide.
static void fold(kordo_curve &a, kordo_curve &b)
{
    kordo_model &model = *a.face->model;
    if (priority(a) == 2 && priority(b) == 2 && a.shared && b.shared)
        model.folded_required_point_count += std::min(a.shared->abscissas.count, b.shared->abscissas.count);
    const bool keep_a = priority(a) != priority(b) ? priority(a) > priority(b) : a.edge_key <= b.edge_key;
    kordo_curve &kept = keep_a ? a : b, &other = keep_a ? b : a;
    const uint32_t required = (a.flags | b.flags) & kordo_curve_required;
    const bool bounds = a.flags & kordo_curve_boundary && is_odd(kept, kordo_first_end) && is_odd(kept, kordo_last_end);
    kept.multiplicity += other.multiplicity;
    kept.flags =
        (kept.flags & ~(kordo_curve_required | kordo_curve_boundary)) | required | (bounds ? kordo_curve_boundary : 0);
    kordo_curve_remove(other);
}

// Handles two curves that coincide, `count` being the number of curves of the face: two that are all there is, and so
// enclose nothing, both go.
static void resolve_duplicate(kordo_curve &a, kordo_curve &b, bool may_vanish, int &count)
{
    kordo_trace(*a.face->model, 50, "face @ %ld : curves %ld and %ld coincide\n", a.face->face_id, a.xyz_edge_id,
                b.xyz_edge_id);
    if (count < 3 && may_vanish) {
        kordo_trace(*a.face->model, 70, "  removing last curves \n");
        kordo_curve_remove(a);
        kordo_curve_remove(b);
        count -= 2;
        return;
    }
    kordo_trace(*a.face->model, 70, "  removing one, setting the other internal \n");
    fold(a, b);
    count--;
}

static bool is_inner(const kordo_curve *curve)
{
    return kordo_curve_is_edge(curve) && !kordo_curve_is_boundary(curve);
}

// Folds the curves of one kind that coincide; `count` is that of all curves of the face.
static int fold_coinciding(kordo_face &face, bool (*is_of_kind)(const kordo_curve *), bool may_vanish, int &count)
{
    if (std::none_of(face.curves.begin(), face.curves.end(), is_of_kind))
        return status_ok;
    const double reach = far_in_uv * face.uv_diagonal;
    uv_search search(face, {reach, reach});
    TRY(uv_search_start(search));
    for (kordo_curve *a : face.curves) {
        if (!is_of_kind(a))
            continue;
        TRY(uv_search_around(search, kordo_curve_end(*a, kordo_first_end).uv));
        for (kordo_curve *b : search.found) {
            if (!is_of_kind(a))
                break;
            if (b != a && is_of_kind(b) && coincide(*a, *b))
                resolve_duplicate(*a, *b, may_vanish, count);
        }
    }
    return status_ok;
}

int kordo_face_remove_multiple_curves(kordo_face &face)
{
    int count = count_present(face);
    TRY(fold_coinciding(face, kordo_curve_is_boundary, true, count));
    return count == 0 ? kordo_face_discard(face, kordo_discard_optimised) : status_ok;
}

int kordo_face_fold_inner_curves(kordo_face &face)
{
    int count = count_present(face);
    return fold_coinciding(face, is_inner, false, count);
}

// ---- Curves that join the same two points ----

static bool come_from_one_edge(const kordo_curve &a, const kordo_curve &b)
{
    const int edge = kordo_curve_input_edge(a);
    return !a.face->model->process->options.discard_input_topology && a.edge_key != b.edge_key && edge != 0 &&
           edge == kordo_curve_input_edge(b);
}

// Is an edge drawn twice? The two halves of a circle come from one edge as well, but enclose a face.
static bool is_edge_drawn_twice(const kordo_curve &a, const kordo_curve &b)
{
    constexpr double closeness = 0.1; // of the length
    double largest, mean2;
    return come_from_one_edge(a, b) &&
           kordo_curves_xyz_distance(a, b, std::numeric_limits<double>::infinity(),
                                     kordo_curve_compare_orientation(a, b), largest, mean2) &&
           mean2 <= square(closeness * a.xyz_length);
}

// Does a curve run from one side of the face to the opposite one?
static bool spans_face(const kordo_curve &curve)
{
    const uint8_t *side = curve.side_class;
    return (side[kordo_umin] && side[kordo_umax]) || (side[kordo_vmin] && side[kordo_vmax]);
}

static bool is_periodic_like(const kordo_face &face)
{
    int32_t periodic = 0;
    orvel_cad_face_has_surface_periodicity(face.cad_face, &periodic);
    return periodic || has_degenerate_side(face);
}

// The point at the other end of a boundary curve that leaves `point`; null for any other curve and for a closed one.
static const kordo_uv_point *far_point(const kordo_curve *curve, const kordo_uv_point &point)
{
    if (!kordo_curve_is_boundary(curve))
        return nullptr;
    const kordo_uv_point &first = kordo_curve_uv_point(*curve, kordo_first_end);
    const kordo_uv_point &last = kordo_curve_uv_point(*curve, kordo_last_end);
    return first.id == last.id ? nullptr : first.id == point.id ? &last : &first;
}

// Folds `a`, which leaves `point`, with the curves that lead from its other end back there.
static void fold_cycles_of(kordo_curve *a, const kordo_uv_point &point, bool periodic_like, int &count)
{
    const kordo_uv_point *other = far_point(a, point);
    if (!other)
        return;
    for (kordo_curve *b : kordo_curves_at_point(*a->face, other->id)) {
        const kordo_uv_point *back = b == a ? nullptr : far_point(b, *other);
        if (back && back->id == point.id && (coincide(*a, *b) || is_edge_drawn_twice(*a, *b)))
            resolve_duplicate(*a, *b, !periodic_like || spans_face(*a), count);
        if (!kordo_curve_is_boundary(a))
            return;
    }
}

int kordo_face_remove_curve_cycles(kordo_face &face)
{
    int count = count_present(face);
    if (count == 0)
        return status_ok;
    const bool periodic_like = is_periodic_like(face);
    for (int id = 1; id <= face.uv_points.count(); id++) {
        const kordo_uv_point *point = face.uv_points[id];
        if (!point || point->id != id || kordo_face_count_oriented_at_point(face, id) < 2)
            continue;
        for (kordo_curve *curve : kordo_curves_at_point(face, id))
            fold_cycles_of(curve, *point, periodic_like, count);
    }
    return !periodic_like && count == 0 ? kordo_face_discard(face, kordo_discard_optimised) : status_ok;
}

// ---- Specks ----

// A tiny closed curve that no other boundary curve meets.
static bool is_speck(const kordo_curve *curve)
{
    return kordo_curve_is_edge(curve) && !(curve->flags & kordo_curve_degenerated) &&
           curve->xyz_length <= speck_length * curve->face->size &&
           kordo_curve_uv_point(*curve, kordo_first_end).id == kordo_curve_uv_point(*curve, kordo_last_end).id &&
           kordo_face_count_oriented_at_point(*curve->face, curve->uv_point_ids[0]) == 2;
}

// Does the end of another curve that is nearest in space lie at the same place, but far away in uv?
static bool is_elsewhere_in_uv(const kordo_curve &speck)
{
    const curve_sample &at = kordo_curve_end(speck, kordo_first_end);
    double xyz2 = std::numeric_limits<double>::infinity(), uv2 = 0;
    for (const kordo_curve *curve : speck.face->curves) {
        if (curve == &speck || !kordo_curve_is_present(curve))
            continue;
        for (int end : {kordo_first_end, kordo_last_end}) {
            const curve_sample &other = kordo_curve_end(*curve, end);
            const double d2 = length2(other.xyz - at.xyz);
            if (d2 < xyz2) {
                xyz2 = d2;
                uv2 = length2(other.uv - at.uv);
            }
        }
    }
    return xyz2 <= square(same_place * speck.face->size) && uv2 >= square(far_in_uv * speck.face->uv_diagonal);
}

int kordo_face_remove_isolated_degenerated(kordo_face &face)
{
    for (kordo_curve *curve : face.curves) {
        if (is_speck(curve) && is_elsewhere_in_uv(*curve)) {
            kordo_trace(*face.model, 70, "face @ %ld : removing the isolated curve %ld\n", face.face_id,
                        curve->xyz_edge_id);
            kordo_curve_remove(*curve);
        }
    }
    return status_ok;
}
