// Decides which curve ends of a face are one point of its boundary. No sample moves: joining two ends merges their uv
// points and, where the ends meet in space too, their vertices. Ends that the caller's own points tell apart stay
// apart.
#include "kordo/uvtopo/uv_cleaning.h"

#include "foundation/geometry.h"
#include "kordo/uvtopo/curves_at_point.h"
#include "kordo/uvtopo/uv_cleaning_ends.h"

#include <limits>

// Distances in parts of the diagonal of the uv box, or of its extents.
constexpr double reflex_distance = 0.005;
constexpr double coincident = 1e-8;
constexpr double almost_coincident = 1e-5;
constexpr double close_by = 0.01;
constexpr double no_length = 1e-7;

constexpr int all_levels = 100; // of traces

bool kordo_face_boundary_is_closed(const kordo_face &face)
{
    bool closed = true, any = false;
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_boundary(curve))
            continue;
        any = true;
        for (int end : {kordo_first_end, kordo_last_end}) {
            const int degree = kordo_face_count_oriented_at_point(face, curve->uv_point_ids[end]);
            if (degree != 2)
                kordo_trace(*face.model, all_levels, "face @ %ld curve %ld (%ld %ld) : %ld curves at point %ld\n",
                            face.face_id, curve->xyz_edge_id, curve->uv_point_ids[0], curve->uv_point_ids[1], degree,
                            curve->uv_point_ids[end]);
            closed = closed && degree >= 2;
        }
    }
    return any && closed;
}

int kordo_face_identify_closed_curve_ends(kordo_face &face)
{
    for (kordo_curve *curve : face.curves) {
        if (kordo_curve_is_present(curve) && has_closed_ends(*curve))
            TRY(join_in_uv({curve, kordo_first_end}, {curve, kordo_last_end}));
    }
    return status_ok;
}

// ---- The caller's points ----

// The caller's point at an end; 0 when he says nothing of it.
static int input_point(const curve_end &at)
{
    const kordo_model &model = *at.curve->face->model;
    int point = 0;
    if (!model.process->options.discard_input_topology)
        int_map_get(model.vertex_input_point_map, at.vertex().id, point);
    return point;
}

// Whether the caller's points let two ends be one.
static bool are_compatible(const curve_end &a, const curve_end &b)
{
    const int p = input_point(a), q = input_point(b);
    return p == 0 || q == 0 || p == q;
}

// ---- Ends that are each other's nearest ----

// The end nearest to `from` among the curves found, and its squared distance.
static curve_end nearest_end(const uv_search &search, const curve_end &from, double &distance2)
{
    curve_end nearest;
    distance2 = std::numeric_limits<double>::infinity();
    for (kordo_curve *curve : search.found) {
        for (int end : {kordo_first_end, kordo_last_end}) {
            const curve_end other{curve, end};
            const double d2 = length2(other.uv() - from.uv());
            if (other != from && d2 < distance2) {
                distance2 = d2;
                nearest = other;
            }
        }
    }
    return nearest;
}

// Nearly every end touches its neighbour: only for the others it looks farther.
static int find_nearest_end(uv_search &search, const curve_end &from, curve_end &nearest, double &distance2)
{
    for (const double reach : {almost_coincident, close_by}) {
        search.reach.x = search.reach.y = reach * search.face.uv_diagonal;
        TRY(uv_search_around(search, from.uv()));
        nearest = nearest_end(search, from, distance2);
        if (distance2 <= square(search.reach.x))
            break;
    }
    return status_ok;
}

// Whether an end is one point with a or with b already: it does not come between them.
static bool is_one_of(const curve_end &end, const curve_end &a, const curve_end &b)
{
    const int id = end.point().id;
    return id == a.point().id || id == b.point().id;
}

// Whether another end lies nearer to b than a does.
static bool has_nearer_end(const uv_search &search, const curve_end &b, const curve_end &a)
{
    const double distance2 = length2(a.uv() - b.uv());
    for (kordo_curve *curve : search.found)
        for (const int end : {kordo_first_end, kordo_last_end})
            if (const curve_end other{curve, end}; !is_one_of(other, a, b) && length2(other.uv() - b.uv()) < distance2)
                return true;
    return false;
}

// Joins an end to its nearest one, when that has no nearer one itself.
static int join_to_nearest(uv_search &search, const curve_end &a)
{
    kordo_face &face = search.face;
    double distance2;
    curve_end b;
    TRY(find_nearest_end(search, a, b, distance2));
    if (!b.curve || !(distance2 < square(reflex_distance * face.uv_diagonal)) || b.point().split_mark != 0 ||
        !within(a.uv() - b.uv(), close_by * face.uv_extents))
        return status_ok;
    TRY(uv_search_around(search, b.uv()));
    const int own_other_end = kordo_curve_uv_point(*a.curve, 1 - a.end).id; // where b may have been joined already
    const char *refusal = has_nearer_end(search, b, a)                          ? "a nearer end"
                          : b.point().id == own_other_end && !is_loop(*a.curve) ? "the ends of an edge"
                          : search.in_grid() && b.curve == a.curve && !(a.curve->flags & kordo_curve_boundary)
                              ? "an inner curve"
                          : !are_compatible(a, b) ? "input points"
                                                  : nullptr;
    if (refusal) {
        kordo_trace(*face.model, 20, "face @ %ld : curves %ld and %ld stay apart : %s\n", face.face_id,
                    a.curve->xyz_edge_id, b.curve->xyz_edge_id, refusal);
        return status_ok;
    }
    TRY(join(b, a));
    a.point().reflex_mark = 1;
    return status_ok;
}

int kordo_face_reject_reflex(kordo_face &face)
{
    for (kordo_curve *curve : face.curves) {
        if (curve)
            kordo_curve_uv_point(*curve, kordo_first_end).reflex_mark =
                kordo_curve_uv_point(*curve, kordo_last_end).reflex_mark = 0;
    }
    uv_search search(face, {});
    TRY(uv_search_start(search));
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_present(curve))
            continue;
        for (int end : {kordo_first_end, kordo_last_end}) {
            const kordo_uv_point &point = kordo_curve_uv_point(*curve, end);
            if (point.split_mark == 0 && point.reflex_mark == 0)
                TRY(join_to_nearest(search, {curve, end}));
        }
    }
    return status_ok;
}

// ---- Close ends ----

// A curve as it leaves one of its ends.
struct departure {
    const kordo_curve *curve;
    int first, step; // sample at the end, direction of the walk
    int last;        // sample at the other end

    const vec2 &uv(int sample) const { return curve->samples[sample].uv; }
};

// How a curve leaves `from`; false when it ends at `to` or has no segment.
static bool leaves(const kordo_curve *curve, const kordo_uv_point &from, const kordo_uv_point &to, departure &way)
{
    if (!kordo_curve_is_present(curve) || curve->first_sample == curve->last_sample)
        return false;
    const bool forwards = kordo_curve_uv_point(*curve, kordo_first_end).id == from.id;
    way = forwards ? departure{curve, curve->first_sample, 1, curve->last_sample}
                   : departure{curve, curve->last_sample, -1, curve->first_sample};
    return kordo_curve_uv_point(*curve, forwards ? kordo_last_end : kordo_first_end).id != to.id;
}

// Do two curves cross within a distance of the ends at which they start?
static bool cross_near_start(const departure &a, const departure &b, double tolerance, double distance2)
{
    for (int s = a.first; s != a.last && length2(a.uv(s) - a.uv(a.first)) <= distance2; s += a.step) {
        for (int t = b.first; t != b.last && length2(b.uv(t) - b.uv(b.first)) <= distance2; t += b.step) {
            if (segments_intersect_2d(a.uv(s), a.uv(s + a.step), b.uv(t), b.uv(t + b.step), tolerance))
                return true;
        }
    }
    return false;
}

// Whether a curve comes to where another one starts, though their ends are not joined yet.
static bool arrives(const departure &a, const departure &b)
{
    constexpr double near = 0.1; // of the way between their starts
    const vec2 &start = b.uv(b.first);
    return length2(a.uv(a.last) - start) <= square(near) * length2(a.uv(a.first) - start);
}

// Do two curves that leave the points a and b cross near both? Curves that merely meet at a third corner do not count,
// else the corners of every small notch would become one point; nor does one that leads from a to b.
static bool kordo_face_close_points_pair_test(const kordo_face &face, const kordo_uv_point &a, const kordo_uv_point &b,
                                              double tolerance, double distance2)
{
    for (const kordo_curve *curve_a : kordo_curves_at_point(face, a.id)) {
        departure from_a;
        if (!leaves(curve_a, a, b, from_a))
            continue;
        for (const kordo_curve *curve_b : kordo_curves_at_point(face, b.id)) {
            departure from_b;
            if (leaves(curve_b, b, a, from_b) && length2(from_a.uv(from_a.last) - from_b.uv(from_b.last)) > distance2 &&
                !arrives(from_a, from_b) && !arrives(from_b, from_a) &&
                cross_near_start(from_a, from_b, tolerance, distance2))
                return true;
        }
    }
    return false;
}

// Is no other end nearby nearer in space to a or to b than these are to each other? The same place across a seam is not
// nearby.
static bool are_neighbours_in_space(const uv_search &search, const curve_end &a, const curve_end &b)
{
    const double distance2 = length2(a.xyz() - b.xyz());
    for (kordo_curve *curve : search.found) {
        for (int end : {kordo_first_end, kordo_last_end}) {
            const curve_end other{curve, end};
            if (!is_one_of(other, a, b) && within(other.uv() - a.uv(), search.reach) &&
                (length2(other.xyz() - a.xyz()) < distance2 || length2(other.xyz() - b.xyz()) < distance2))
                return false;
        }
    }
    return true;
}

// Does the caller's own topology of the parameter plane tell two points apart?
static bool input_keeps_apart(const uv_search &search, const kordo_uv_point &a, const kordo_uv_point &b)
{
    const kordo_options &options = search.face.model->process->options;
    if (options.discard_input_2d_topology || options.discard_input_topology ||
        (search.in_grid() && options.remove_tiny_uv_edges))
        return false;
    int p = 0, q = 0;
    int_map_get(search.face.uv_point_id_map, a.id, p);
    int_map_get(search.face.uv_point_id_map, b.id, q);
    return p != 0 && q != 0 && p != q;
}

static int join_close_ends(const kordo_face &face, const curve_end &a, const curve_end &b)
{
    kordo_trace(*face.model, 20, "face @ %ld : joining ends of curves %ld and %ld at %e (%ld %ld)\n", face.face_id,
                a.curve->xyz_edge_id, b.curve->xyz_edge_id, length(a.uv() - b.uv()), a.point().use_count,
                b.point().use_count);
    TRY(join(a, b));
    if (a.curve == b.curve && no_length * face.uv_diagonal > a.curve->uv_length)
        a.curve->flags |= kordo_curve_tiny_uv;
    return status_ok;
}

// Joins the ends close by each other that the caller gives one point.
static int join_by_input_points(const uv_search &search)
{
    struct known_end {
        int input_point, order;
        curve_end end;
    };
    const kordo_face &face = search.face;
    buffer<known_end> ends;
    for (kordo_curve *curve : face.curves)
        for (int end = 0; end < 2 && kordo_curve_is_present(curve); end++)
            if (const int point = input_point({curve, end}))
                TRY(ends.append({point, ends.count, {curve, end}}));
    std::sort(ends.begin(), ends.end(), [](const known_end &a, const known_end &b) {
        return std::pair(a.input_point, a.order) < std::pair(b.input_point, b.order);
    });
    buffer<curve_end> places; // of one input point
    for (int i = 0; i < ends.count; i++) {
        const curve_end &a = ends[i].end;
        if (i > 0 && ends[i].input_point != ends[i - 1].input_point)
            places.clear();
        bool is_new = true;
        for (const curve_end &b : places) {
            if (a.point().id != b.point().id && within(a.uv() - b.uv(), close_by * face.uv_extents) &&
                !input_keeps_apart(search, a.point(), b.point()))
                TRY(join_close_ends(face, a, b));
            is_new = is_new && a.point().id != b.point().id;
        }
        if (is_new)
            TRY(places.append(a));
    }
    return status_ok;
}

// Finds the curves that touch or cross those at an end close by it.
static int search_along_curves(uv_search &search, const curve_end &a)
{
    const kordo_face &face = search.face;
    const double widest = close_by * face.uv_diagonal, margin = almost_coincident * face.uv_diagonal;
    vec2 reach{0, 0};
    for (const kordo_curve *curve : kordo_curves_at_point(face, a.point().id))
        if (kordo_curve_is_present(curve))
            for (int i = curve->first_sample; i <= curve->last_sample && within(reach, {widest, widest}); i++) {
                const vec2 way = curve->samples[i].uv - a.uv();
                reach = {std::max(reach.x, std::fabs(way.x)), std::max(reach.y, std::fabs(way.y))};
            }
    search.reach = within(reach, {widest, widest}) ? reach + vec2{margin, margin} : vec2{widest, widest};
    return uv_search_around(search, a.uv());
}

static bool are_one_point(const uv_search &search, const curve_end &a, const curve_end &b)
{
    const kordo_face &face = search.face;
    const kordo_uv_point &p = a.point(), &q = b.point();
    const double distance2 = length2(a.uv() - b.uv()), close2 = square(close_by * face.uv_diagonal);
    if (!(distance2 < close2))
        return false;
    if (!are_compatible(a, b) || input_keeps_apart(search, p, q))
        return false;
    if (distance2 < square(coincident * face.uv_diagonal))
        return true;
    if (distance2 < square(almost_coincident * face.uv_diagonal) && (p.use_count == 1 || q.use_count == 1) &&
        are_neighbours_in_space(search, a, b))
        return true;
    return kordo_face_close_points_pair_test(face, p, q, square(coincident * face.uv_diagonal), close2);
}

int kordo_face_merge_close_points(kordo_face &face)
{
    uv_search search(face, {});
    TRY(uv_search_start(search));
    TRY(join_by_input_points(search));
    for (kordo_curve *curve : face.curves)
        for (int end = 0; end < 2 && kordo_curve_is_present(curve); end++) {
            const curve_end a{curve, end};
            TRY(search_along_curves(search, a));
            for (kordo_curve *other : search.found)
                for (const curve_end b : {curve_end{other, kordo_first_end}, curve_end{other, kordo_last_end}})
                    if (a.point().id != b.point().id && are_one_point(search, a, b))
                        TRY(join_close_ends(face, a, b));
        }
    return status_ok;
}
