// Faces: whether the derivatives of a surface and its periods are those of its points, and whether all edges bound one
// piece of it.
#include "foundation/surface_inverse.h"
#include "session/cad_check.h"

#include <algorithm>

// ---- Derivatives ----

namespace
{

// A derivative as the surface function gives it, and as its points have it.
struct derivative {
    vec3 given, found;
    double speed; // length of the first derivative

    // Below a part of the speed it counts as none.
    bool is_wrong(double least) const
    {
        constexpr double most = 0.3; // of the length
        const double size = std::max(length(given), length(found));
        return size > least * speed && length(given - found) > most * size;
    }
};

struct uv_box {
    vec2 low{INFINITY, INFINITY}, high{-INFINITY, -INFINITY};

    vec2 at(const vec2 &part) const { return {low.x + part.x * (high.x - low.x), low.y + part.y * (high.y - low.y)}; }
};

} // namespace

// Looks at a derivative along u or v: the first one against the points to either side, the second one against the first
// ones there.
static bool compare_derivative(orvel_cad_face *face, const vec2 &uv, int axis, int order, double step, derivative &d)
{
    vec3 found[3];
    for (const int side : {-1, 1, 0}) {
        vec2 at = uv;
        at[axis] += side * step;
        vec3 s[6]; // the point, Su, Sv, Suu, Suv, Svv
        if (orvel_cad_face_surface(face, at.data(), s[0].data(), s[1].data(), s[2].data(), s[3].data(), s[4].data(),
                                   s[5].data()) != status_ok)
            return false;
        const vec3 along[3] = {s[0], s[1 + axis], s[3 + 2 * axis]};
        found[side + 1] = along[side == 0 ? order : order - 1];
        d.speed = length(along[1]);
    }
    d.given = found[1];
    d.found = (found[2] - found[0]) / (2 * step);
    return std::isfinite(length2(d.found));
}

// Inside the face: one place may be a crease or a pole.
static constexpr vec2 inner_places[] = {{0.5, 0.5}, {0.31, 0.42}, {0.66, 0.27}, {0.37, 0.71}, {0.74, 0.63}};

// A derivative is wrong when it is so at all of these places.
static bool check_derivative(cad_check &check, const edge_use &of_face, const uv_box &box, int axis, int order)
{
    constexpr double part = 1e-4;   // of the face, to either side
    constexpr double closer = 1e-3; // of that: parameters may lean so much that the face is narrower
    constexpr double bend = 0.1;    // in radians across the face, up to which it is flat
    const vec2 extents = box.high - box.low;
    const double widest = std::max(extents.x, extents.y), least = order == 1 ? 0 : bend / extents[axis];
    const double step =
        part * (extents[axis] > part * part * widest ? extents[axis] : widest); // one edge may run along u or v
    int wrong = 0;
    vec2 uv;
    derivative d;
    for (const vec2 &place : inner_places) {
        derivative here, near;
        if (!compare_derivative(of_face.face, box.at(place), axis, order, step, here))
            continue;
        if (!here.is_wrong(least) ||
            (compare_derivative(of_face.face, box.at(place), axis, order, closer * step, near) &&
             !near.is_wrong(least)))
            return true;
        wrong++;
        d = here;
        uv = box.at(place);
    }
    if (wrong <= 2)
        return true;
    const char *const names[2][2] = {{"u", "v"}, {"uu", "vv"}};
    check.tell(of_surfaces, {of_face.face_id},
               "The surface function of the CAD face with id %ld gives a wrong %sderivative: at u = %g, v = %g S%s is "
               "(%g, %g, %g), but its %s have (%g, %g, %g)\n",
               of_face.face_id, order == 1 ? "" : "second ", uv.x, uv.y, names[order - 1][axis], d.given.x, d.given.y,
               d.given.z, order == 1 ? "points" : "first ones", d.found.x, d.found.y, d.found.z);
    return false;
}

// Only sizes by curvature ask for the second derivatives.
static void check_derivatives(cad_check &check, const edge_use &of_face, const uv_box &box)
{
    const bool by_curvature = check.session.settled.geometric_size_mode != size_mode_none;
    for (const int axis : {0, 1})
        if (check_derivative(check, of_face, box, axis, 1) && by_curvature)
            (void)check_derivative(check, of_face, box, axis, 2);
}

// ---- Failures ----

// Beside the face a surface may fail.
static int check_function(cad_check &check, const edge_use &of_face, const uv_box &box)
{
    for (const vec2 &place : inner_places) {
        const vec2 uv = box.at(place);
        vec3 xyz;
        int32_t inside = 0;
        const int answer = surface_point(of_face.face, uv, xyz); // -1 also for what is no number
        if (answer == status_ok)
            continue;
        if (orvel_cad_face_check_uv(of_face.face, uv.data(), 0, &inside) != status_ok || !inside)
            continue; // or an edge fails, which is told when the face is lost
        check.tell(of_functions, {of_face.face_id},
                   "The surface function of the CAD face with id %ld answers %ld%s at u = %g and v = %g, inside the "
                   "face\n",
                   of_face.face_id, answer, answer == status_error ? ", or no numbers," : "", uv.x, uv.y);
        return status_ok;
    }
    return status_ok;
}

// ---- Periods ----

static int check_periods(cad_check &check, const edge_use &of_face)
{
    int32_t periodic[2] = {0, 0};
    double periods[2] = {0, 0};
    TRY(orvel_cad_face_get_surface_periodicity(of_face.face, &periodic[0], &periodic[1], &periods[0], &periods[1]));
    for (int axis = 0; axis < 2; axis++) {
        vec2 uv = of_face.uv[0];
        vec3 again;
        uv[axis] += periods[axis];
        if (!periodic[axis] || surface_point(of_face.face, uv, again) != status_ok)
            continue;
        const double distance = length(again - of_face.at[0]);
        if (distance > apart_in_model * check.size)
            check.tell(
                of_surfaces, {of_face.face_id},
                "The surface of the CAD face with id %ld does not have the period %g in %s: its points at %s = %g "
                "and %g lie %g apart\n",
                of_face.face_id, periods[axis], axis == 0 ? "u" : "v", axis == 0 ? "u" : "v", of_face.uv[0][axis],
                uv[axis], distance);
    }
    return status_ok;
}

// ---- Outlines ----

namespace
{

// What an edge covers of u or of v.
struct edge_interval {
    const edge_use *use;
    double low, high;
};

} // namespace

static int list_intervals(const edge_use *first, const edge_use *last, int axis, buffer<edge_interval> &intervals)
{
    TRY(intervals.reserve_exact(static_cast<int>(last - first)));
    for (const edge_use *use = first; use != last; use++) {
        if (use->is_inner)
            continue;
        edge_interval interval{use, INFINITY, -INFINITY};
        for (const vec2 &uv : use->uv) {
            interval.low = std::min(interval.low, uv[axis]);
            interval.high = std::max(interval.high, uv[axis]);
        }
        TRY(intervals.append(interval));
    }
    return status_ok;
}

// An arc may reach farther than its few known places.
static void look_closer(edge_interval &interval, int axis)
{
    constexpr int steps = 64;
    for (int k = 1; k < steps; k++) {
        vec2 uv;
        vec3 xyz;
        if (!cad_look_at(*interval.use, static_cast<double>(k) / steps, uv, xyz))
            continue;
        interval.low = std::min(interval.low, uv[axis]);
        interval.high = std::max(interval.high, uv[axis]);
    }
}

// The first interval that lies beyond all before it by more than `least`; the end when there is none.
static const edge_interval *find_gap(buffer<edge_interval> &intervals, double least)
{
    std::sort(intervals.begin(), intervals.end(),
              [](const edge_interval &a, const edge_interval &b) { return a.low < b.low; });
    double reached = INFINITY;
    for (const edge_interval &i : intervals) {
        if (i.low - reached > least)
            return &i;
        reached = reached == INFINITY ? i.high : std::max(reached, i.high);
    }
    return intervals.end();
}

// Whether two ends of edges meet, both in the parameter plane and in space: either may be far longer than wide.
static bool meet(const edge_use &a, int end_a, const edge_use &b, int end_b)
{
    constexpr double gap = 0.01; // of an edge's length
    const int i = end_a * (look_count - 1), j = end_b * (look_count - 1);
    return length(a.uv[i] - b.uv[j]) <= gap * a.uv_length &&
           length(a.at[i] - b.at[j]) <= gap * std::max(a.length, b.length);
}

// Whether each end of the edges meets another one: they form loops.
static bool are_closed(const edge_interval *first, const edge_interval *last)
{
    for (const edge_interval *a = first; a != last; a++)
        for (const int end : {0, 1}) {
            const bool meets = std::any_of(first, last, [&](const edge_interval &b) {
                return (b.use != a->use && meet(*a->use, end, *b.use, end)) || meet(*a->use, end, *b.use, 1 - end);
            });
            if (!meets)
                return false;
        }
    return true;
}

// The boundary of a face is one outline with holes inside, unless the surface comes round again. Loops beside each
// other would make two faces.
static int check_outline(cad_check &check, const edge_use *first, const edge_use *last, const uv_box &box)
{
    constexpr double margin = 0.01; // of the face
    int32_t periodic = 0;
    TRY(orvel_cad_face_has_surface_periodicity(first->face, &periodic));
    for (int axis = 0; axis < 2 && !periodic; axis++) {
        const double least = margin * (box.high[axis] - box.low[axis]);
        buffer<edge_interval> intervals;
        TRY(list_intervals(first, last, axis, intervals));
        if (find_gap(intervals, least) == intervals.end())
            continue;
        for (edge_interval &interval : intervals)
            look_closer(interval, axis);
        const edge_interval *beyond = find_gap(intervals, least);
        if (beyond == intervals.end() || !are_closed(intervals.begin(), beyond) || !are_closed(beyond, intervals.end()))
            continue;
        const edge_use &a = *intervals[0].use, &b = *beyond->use;
        check.tell(
            of_outlines, {a.face_id, a.id, b.id},
            "The CAD edges with ids %ld and %ld belong to separate loops of the CAD face with id %ld, neither of "
            "them inside the other: a hole must lie inside, another part be another face\n",
            a.id, b.id, a.face_id);
        return status_ok;
    }
    return status_ok;
}

// Edges inside a face count only where the face is in the parameter plane. When the surface comes round again, the
// preprocessing moves them there.
static int check_inner_edges(cad_check &check, const edge_use *first, const edge_use *last)
{
    constexpr double margin = 0.01; // of the edge
    if (std::none_of(first, last, [](const edge_use &use) { return use.is_inner; }))
        return status_ok;
    buffer<edge_interval> outline;
    TRY(list_intervals(first, last, 0, outline));
    if (!are_closed(outline.begin(), outline.end()))
        return status_ok;
    int32_t periodic[2];
    vec2 period{0, 0};
    if (check.is_repaired)
        TRY(orvel_cad_face_get_surface_periodicity(first->face, &periodic[0], &periodic[1], &period.x, &period.y));
    for (const edge_use *use = first; use != last; use++) {
        int32_t inside = !use->is_inner;
        for (int k = 1; k < look_count - 1; k++)
            for (int turn = 0; turn < 25 && !inside; turn++) { // up to two back and two on, along u and v
                const vec2 uv = use->uv[k] + vec2{(turn % 5 - 2) * period.x, (turn / 5 - 2) * period.y};
                if (orvel_cad_face_check_uv(use->face, uv.data(), margin * use->uv_length, &inside) != status_ok)
                    return status_ok; // an edge of the outline fails
            }
        if (!inside)
            check.tell(
                of_outlines, {use->id, use->face_id},
                "The CAD edge with id %ld lies outside the boundary of the CAD face with id %ld, which it is said to "
                "lie inside\n",
                use->id, use->face_id);
    }
    return status_ok;
}

// ---- The whole ----

int cad_check_faces(cad_check &check)
{
    for (const edge_use *first = check.uses.begin(), *last = first; first != check.uses.end(); first = last) {
        uv_box box;
        bool is_known = true;
        for (; last != check.uses.end() && last->face == first->face; last++) {
            is_known &= last->is_known;
            for (const vec2 &uv : last->uv)
                for (int i = 0; i < 2; i++) {
                    box.low[i] = std::min(box.low[i], uv[i]);
                    box.high[i] = std::max(box.high[i], uv[i]);
                }
        }
        if (!is_known)
            continue; // told already
        TRY(check_function(check, *first, box));
        check_derivatives(check, *first, box);
        TRY(check_periods(check, *first));
        TRY(check_outline(check, first, last, box));
        TRY(check_inner_edges(check, first, last));
    }
    return status_ok;
}
