// Boundaries that stop at a side of the working range are closed with straight segments along that side. On a periodic
// surface the segments of two opposite sides are one edge in space, the seam; along a pole they are single points.
//
// Both pairs of sides are walked the same way, from event to event: a side is closed between two events when the curve
// ends at the first one are odd in number. Where the face reaches a corner of the range, an event of its own stands for
// the corner. All of it is written over an axis, 0 for the sides of u and 1 for those of v.
#include "kordo/uvtopo/closure.h"

#include "kordo/core/curve_sampling.h"
#include "kordo/core/identities.h"
#include "kordo/uvtopo/closure_events.h"
#include "kordo/uvtopo/curves_at_point.h"
#include "kordo/uvtopo/sides.h"
#include "kordo/uvtopo/uv_range.h"
#include "kordo/xyztopo/collapse.h"
#include "kordo/xyztopo/curve_edits.h"
#include "kordo/xyztopo/proximity_grid.h"

#include <algorithm>

constexpr double shortest_segment = 1e-8; // of the uv diagonal
constexpr double corner_distance = 0.01;  // of the working range, from which a boundary is away from a side
constexpr int surface_steps = 4;          // a side, in which the surface is measured
constexpr double null_length = 1e-10;     // of the model

// What a query at a corner answers, and what follows for the corner.
constexpr int corner_none = 0;
constexpr int corner_open = 1;   // a side without a curve says nothing against it
constexpr int corner_free = 2;   // no curve near it: it belongs to the face if all four do
constexpr int corner_inside = 3; // the boundary says so

struct closure {
    kordo_face &face;
    vec2 period;
    int close[2];                               // the sides of u, of v
    buffer<kordo_closure_event> events[2] = {}; // along them
    int corners[2][2] = {};                     // by end of u and end of v
    bool excluded[4] = {};                      // sides that get no segment
    bool stopped = false;

    double bound(int axis, int high) const
    {
        return high ? face.working_range.high[axis] : face.working_range.low[axis];
    }
};

// ---- Segments ----

// All identities of a new curve, or none.
static int give_identities(kordo_curve &curve)
{
    kordo_face &face = *curve.face;
    kordo_model &model = *face.model;
    const int edges = model.xyz_edges.count(), vertices = model.xyz_vertices.count(), points = face.uv_points.count();
    curve.xyz_edge_id = kordo_model_new_xyz_edge(curve);
    bool complete = curve.xyz_edge_id != 0;
    for (int end = 0; end < 2 && complete; end++) {
        curve.xyz_vertex_ids[end] = kordo_model_new_xyz_vertex(curve);
        curve.uv_point_ids[end] = kordo_face_new_uv_point(curve);
        complete = curve.xyz_vertex_ids[end] != 0 && curve.uv_point_ids[end] != 0;
    }
    if (complete)
        return status_ok;
    kordo_forget_after(face.uv_points, points);
    kordo_forget_after(model.xyz_vertices, vertices);
    kordo_forget_after(model.xyz_edges, edges);
    model.edge_curve_refs.count = std::min(model.edge_curve_refs.count, edges + 1);
    return status_no_memory;
}

static bool is_too_short(const kordo_face &face, const vec2 &a, const vec2 &b)
{
    return !std::isinf(face.uv_diagonal) && length(b - a) < shortest_segment * face.uv_diagonal;
}

int kordo_face_insert_segment(kordo_face &face, const vec2 &a, const vec2 &b, kordo_curve *&segment)
{
    kordo_model &model = *face.model;
    segment = nullptr;
    kordo_trace(model, 70, "INSERTING (%e, %e) -> (%e, %e) seg\n", a.x, a.y, b.x, b.y);
    if (is_too_short(face, a, b)) {
        kordo_trace(model, 70, "REJECTED\n");
        return status_ok;
    }
    orvel_cad_edge *edge = orvel_cad_edge_new_segment(nullptr, nullptr, a.data(), b.data());
    owned<kordo_curve> made = edge ? kordo_curve_new(face, edge) : nullptr;
    orvel_cad_edge_delete(edge);
    if (!made)
        return status_no_memory;
    int done = 0;
    const int status = kordo_curve_discretize(*made, 0, 1, done);
    if (status != status_ok || !done)
        return carry_on(status);
    TRY(face.curves.reserve(face.curves.count() + 1));
    TRY(give_identities(*made));
    kordo_curve &curve = *made;
    curve.index_in_face = face.curves.count();
    TRY(face.curves.append(std::move(made))); // there is room
    if (!model.grid_cells.empty())
        TRY(kordo_proximity_grid_insert_curve(curve));
    segment = &curve;
    return status_ok;
}

// ---- Corners of a face whose edges tell their direction ----

// What the outermost curve on a side says about the corner beyond it: `corner_none` when the face lies on its other
// side, `corner_open` without a curve.
static int ask_at_corner(const closure &c, int axis, int slot, int high)
{
    const buffer<kordo_closure_event> &events = c.events[axis];
    vec2 direction;
    direction[1 - axis] = high ? -1 : 1;
    const double sign = (high == slot) == (axis == 0) ? 1 : -1;
    int edge_id = 0;
    for (int i = 0; i < events.count; i++) {
        const int point = events[high ? events.count - 1 - i : i].slots[slot].point;
        if (point && kordo_face_count_oriented_at_point(c.face, point)) // a line inside says nothing
            return kordo_face_extreme_oriented_curve_at_point(c.face, point, direction, sign, edge_id);
    }
    return corner_open;
}

static void decide_corners(closure &c)
{
    int answers[2][2][2]; // by axis, side of the pair, end of the side
    for (int axis = 0; axis < 2; axis++)
        for (int slot = 0; slot < 2; slot++)
            for (int high = 0; high < 2; high++)
                answers[axis][slot][high] = ask_at_corner(c, axis, slot, high);
    const auto none = [&](int axis, int high) { return !answers[axis][0][high] && !answers[axis][1][high]; };

    int count[4] = {0, 0, 0, 0}; // of corners by code
    for (int u = 0; u < 2; u++)
        for (int v = 0; v < 2; v++) {
            const int a = answers[0][u][v], b = answers[1][v][u];
            c.corners[u][v] = !a || !b                               ? corner_none
                              : a == corner_open && b == corner_open ? corner_free
                                                                     : corner_inside;
            count[c.corners[u][v]]++;
        }
    const bool corners_stand =
        c.face.flags & kordo_face_reversed || count[corner_inside] > 0 || count[corner_free] == 4;
    if (!corners_stand || count[corner_none] == 4) {
        std::fill_n(&c.corners[0][0], 4, corner_none);
        const bool u_bounded = none(0, 0) && none(0, 1), v_bounded = none(1, 0) && none(1, 1);
        if (u_bounded || v_bounded) {
            c.close[0] = u_bounded;
            c.close[1] = v_bounded;
        }
    }
    for (int side = 0; side < 4; side++)
        c.excluded[side] = c.period[side / 2] == 0 && none(1 - side / 2, side % 2);
}

// ---- Corners of any other face ----

static bool is_side_joined(const closure &c, int side)
{
    const uint32_t hidden = side / 2 == 0 ? kordo_face_hidden_u_periodicity : kordo_face_hidden_v_periodicity;
    return c.period[side / 2] > 0 || c.face.range_side[side] || c.face.flags & hidden;
}

// A face reaches the pole that its boundary runs round, else every side that its boundary stays away from. Without any
// boundary it is the whole surface; with one, it must end by edges of its own at sides that are neither a seam nor a
// point.
static void guess_corners(closure &c)
{
    const kordo_box<vec2> box = kordo_face_boundary_box(c.face);
    for (int side = 0; side < 4; side++)
        c.excluded[side] = !box.empty() && !is_side_joined(c, side);
    if (!c.close[0] || !c.close[1])
        return;
    const int pole = box.empty() ? -1 : kordo_face_surrounded_pole(c.face);
    for (int side = 0; side < 4; side++) {
        const int axis = side / 2, high = side % 2;
        const double margin = corner_distance * std::abs(c.bound(axis, 1) - c.bound(axis, 0));
        const double away = high ? c.bound(axis, 1) - box.high[axis] : box.low[axis] - c.bound(axis, 0);
        if (pole >= 0 ? side != pole : c.excluded[side] || !(away > margin))
            continue;
        for (int end = 0; end < 2; end++)
            if (!c.excluded[2 * (1 - axis) + end])
                (axis == 0 ? c.corners[high][end] : c.corners[end][high]) = corner_inside;
    }
}

// ---- Corner events ----

// The place of a corner in the list of an axis: which of the two sides, and which end of it.
struct corner_place {
    int slot, high;
};

static corner_place place_of(int axis, int u, int v)
{
    return axis == 0 ? corner_place{u, v} : corner_place{v, u};
}

static kordo_closure_event *end_event(buffer<kordo_closure_event> &events, int high)
{
    return events.empty() ? nullptr : high ? &events.back() : &events[0];
}

static int insert_event(buffer<kordo_closure_event> &events, int high)
{
    TRY(events.append({}));
    if (!high)
        std::rotate(events.begin(), events.end() - 1, events.end());
    return status_ok;
}

// Whether the corner can share the last event with what lies there, on its own side or on the opposite one.
static bool shares_event(const closure &c, int axis, const corner_place &place, const kordo_closure_event *event,
                         bool opposite_inserted)
{
    const auto at_end = [&](const kordo_closure_slot &slot) {
        return slot.point && c.face.uv_points[slot.point]->side_class[2 * (1 - axis) + place.high];
    };
    return event && (opposite_inserted || at_end(event->slots[0]) || at_end(event->slots[1]));
}

static int insert_corner(closure &c, int u, int v)
{
    kordo_closure_event *at[2];
    bool marked = true; // by points of the CAD, on both sides: the corner is there already
    for (int axis = 0; axis < 2; axis++) {
        const corner_place place = place_of(axis, u, v);
        at[axis] = end_event(c.events[axis], place.high);
        marked = marked && at[axis] && at[axis]->slots[place.slot].point &&
                 kordo_face_uv_point_has_point_curve(c.face, at[axis]->slots[place.slot].point);
    }
    if (marked) {
        kordo_trace(*c.face.model, 100, "Cancelling corner insertion on (%s,%s)\n", u ? "umax" : "umin",
                    v ? "vmax" : "vmin");
        c.corners[u][v] = corner_none;
    }
    for (int axis = 0; axis < 2; axis++) {
        const corner_place place = place_of(axis, u, v);
        // The corner at the other side of the pair comes first for the high side.
        const bool opposite = place.slot == 1 && (axis == 0 ? c.corners[0][v] : c.corners[u][0]);
        if (!marked && !shares_event(c, axis, place, at[axis], opposite))
            TRY(insert_event(c.events[axis], place.high));
        kordo_closure_slot &slot = end_event(c.events[axis], place.high)->slots[place.slot];
        slot.corner = true;
        slot.position = {nullptr, 0, true, {c.bound(0, u), c.bound(1, v)}};
    }
    return status_ok;
}

static int insert_corners(closure &c)
{
    for (int v = 0; v < 2; v++)
        for (int u = 0; u < 2; u++)
            if (c.corners[u][v])
                TRY(insert_corner(c, u, v));
    return status_ok;
}

// ---- Closing a pair of sides ----

static int ends_at(const closure &c, const kordo_closure_slot &slot)
{
    return slot.point ? kordo_face_count_oriented_at_point(c.face, slot.point) : 0;
}

static bool is_at(const closure &c, const kordo_curve &curve, int end, const kordo_closure_slot &slot)
{
    return slot.point && kordo_curve_uv_point(curve, end).id == c.face.uv_points[slot.point]->id;
}

// Joins a curve end to what an event has on a side.
static void join_end(closure &c, kordo_closure_slot &slot, const kordo_curve &curve, int end)
{
    if (slot.point) {
        kordo_face_merge_uv_points(c.face, slot.point, curve.uv_point_ids[end]);
        return;
    }
    slot.point = curve.uv_point_ids[end];
    slot.position = {&curve, end, false, {}};
}

// Takes the end of a curve that goes to the other side out of an event.
static void part_end(closure &c, kordo_closure_slot &slot, kordo_curve &curve, int end)
{
    int left = 0;
    if (kordo_curve_uv_point(curve, end).use_count >= 2)
        left = kordo_face_dissociate_uv_point(curve, curve.uv_point_ids[end]);
    slot.point = left;
    slot.position = {};
    if (left)
        slot.position.curve = kordo_face_curve_end_at_point(c.face, left, slot.position.end);
}

// A curve along the seam may lie on the wrong side of it: then it goes over to the other one.
static void switch_side_curve(closure &c, int axis, int i, int j, int side)
{
    kordo_closure_event &from = c.events[axis][i], &to = c.events[axis][j];
    kordo_curve *curve = from.slots[side].side_curve;
    if (!curve || ends_at(c, from.slots[side]) % 2 == 0)
        return;
    if (from.slots[1 - side].side_curve) {
        kordo_trace(*c.face.model, 100, "warning : collision when switching curve !\n");
        c.stopped = true;
        return;
    }
    const int start = is_at(c, *curve, kordo_first_end, from.slots[side]) ? kordo_first_end : kordo_last_end;
    const bool ends_there = is_at(c, *curve, 1 - start, to.slots[side]);
    vec2 move;
    move[axis] = side == 0 ? c.period[axis] : -c.period[axis];
    kordo_curve_translate_uv(*curve, move);
    part_end(c, from.slots[side], *curve, start);
    if (ends_there)
        part_end(c, to.slots[side], *curve, 1 - start);
    from.slots[side].side_curve = nullptr;
    from.slots[1 - side].side_curve = curve;
    join_end(c, from.slots[1 - side], *curve, start);
    if (ends_there)
        join_end(c, to.slots[1 - side], *curve, 1 - start);
}

// Where an event lies on a side; taken from the opposite side when it has nothing there.
static vec2 place_on_side(const closure &c, int axis, const kordo_closure_event &event, int side)
{
    if (event.slots[side].position)
        return event.slots[side].position.uv();
    vec2 uv = event.slots[1 - side].position.uv();
    if (c.period[axis] > 0)
        uv[axis] += side == 0 ? -c.period[axis] : c.period[axis];
    else
        uv[axis] = c.bound(axis, side);
    return uv;
}

// What closes a side between two events, by its ids in space.
struct closing_edge {
    int edge = 0, start = 0, end = 0;
};

static closing_edge closing_edge_of(const kordo_curve &curve, int start)
{
    return {curve.xyz_edge_id, curve.xyz_vertex_ids[start], curve.xyz_vertex_ids[1 - start]};
}

// Hands the point of an event on to the next one.
static void carry_point(closure &c, kordo_closure_slot &from, kordo_closure_slot &to)
{
    if (to.point) {
        kordo_face_merge_uv_points(c.face, to.point, from.point);
        return;
    }
    to.point = from.point;
    to.position = from.position;
}

// Closes one side from event i to event j. `next` is set when both lie at one point of a degenerate side: they are
// joined then, and j + 1 is to be tried.
static int close_side(closure &c, int axis, int i, int j, int side, closing_edge &edge, bool &next)
{
    kordo_face &face = c.face;
    kordo_closure_event &from = c.events[axis][i], &to = c.events[axis][j];
    kordo_closure_slot &slot = from.slots[side];
    const bool odd = ends_at(c, slot) % 2;
    if (c.period[axis] > 0 && odd && slot.side_curve) {
        kordo_trace(*face.model, 100, "ouch need to reswitch dea%c %ld\n", "uv"[axis], i);
        c.stopped = true;
        return status_ok;
    }
    if (!odd && !slot.corner)
        return status_ok;
    if (slot.side_curve) {
        edge = closing_edge_of(*slot.side_curve, is_at(c, *slot.side_curve, kordo_first_end, slot) ? 0 : 1);
        return status_ok;
    }
    kordo_curve *segment = nullptr;
    const vec2 start = place_on_side(c, axis, from, side), end = place_on_side(c, axis, to, side);
    TRY(kordo_face_insert_segment(face, start, end, segment));
    if (segment) {
        segment->flags |= kordo_curve_boundary | kordo_curve_seam;
        if (c.period[axis] > 0)
            segment->flags &= ~kordo_curve_degenerated;
        else if (face.range_side[2 * axis + side])
            segment->flags |= kordo_curve_degenerated_candidate;
        join_end(c, slot, *segment, kordo_first_end);
        join_end(c, to.slots[side], *segment, kordo_last_end);
        edge = closing_edge_of(*segment, kordo_first_end);
        return status_ok;
    }
    if (!face.box_side[2 * axis + side]) {
        if (!is_too_short(face, start, end)) // what is left may still be closed, round another part of the surface
            face.flags |= kordo_face_to_discard;
        return status_ok;
    }
    if (!slot.point) {
        c.stopped = true;
        return status_ok;
    }
    carry_point(c, slot, to.slots[side]);
    if (side == 0 && face.box_side[2 * axis + 1] && from.slots[1].point)
        carry_point(c, from.slots[1], to.slots[1]);
    next = true;
    return status_ok;
}

// Closes both sides from event i on; answers in `i` the event to go on from.
static int close_step(closure &c, int axis, bool synchronous, int &i)
{
    const buffer<kordo_closure_event> &events = c.events[axis];
    closing_edge edges[2];
    int j = i + 1;
    for (bool next = true; next; j += next) {
        if (j >= events.count || events[j].empty()) {
            i++;
            return status_ok;
        }
        next = false;
        edges[0] = edges[1] = {};
        for (int side = 0; side < 2 && !c.stopped; side++)
            if (!c.excluded[2 * axis + side] && c.period[axis] > 0)
                switch_side_curve(c, axis, i, j, side);
        for (int side = 0; side < 2 && !c.stopped && !next; side++)
            if (!c.excluded[2 * axis + side])
                TRY(close_side(c, axis, i, j, side, edges[side], next));
    }
    i = j;
    if (!synchronous || !edges[0].edge || !edges[1].edge)
        return status_ok;
    kordo_model &model = *c.face.model; // the two sides of a seam are one in space
    kordo_model_merge_xyz_vertices(model, edges[0].start, edges[1].start);
    kordo_model_merge_xyz_vertices(model, edges[0].end, edges[1].end);
    kordo_model_merge_xyz_edges(model, edges[0].edge, edges[1].edge);
    return status_ok;
}

template <class condition>
static bool find_stretch(const buffer<kordo_closure_event> &events, condition holds, int &start, int &end)
{
    start = 0;
    end = events.count - 1;
    while (start < events.count && !holds(events[start]))
        start++;
    while (end > start && !holds(events[end]))
        end--;
    return start < events.count;
}

static int close_sides(closure &c, int axis)
{
    const buffer<kordo_closure_event> &events = c.events[axis];
    int start = 0, end = 0;
    const bool synchronous =
        c.period[axis] > 0 && find_stretch(
                                  events,
                                  [](const kordo_closure_event &event) {
                                      const kordo_closure_slot &low = event.slots[0], &high = event.slots[1];
                                      return (low.point && high.point) || (low.corner && high.corner);
                                  },
                                  start, end);
    if (c.period[axis] > 0 && !synchronous)
        kordo_trace(*c.face.model, 70, "no sync start/end found in %c for non oriented face: %ld\n", "uv"[axis],
                    events.count);
    if (!synchronous && !find_stretch(
                            events, [](const kordo_closure_event &event) { return !event.empty(); }, start, end)) {
        kordo_trace(*c.face.model, 70, "no async start/end found in %c for non oriented face: %ld\n", "uv"[axis],
                    events.count);
        return status_ok;
    }
    for (int i = start; i < end && !c.stopped;)
        TRY(close_step(c, axis, synchronous, i));
    return status_ok;
}

// ---- The face ----

// Makes one uv point of a corner from the events of both pairs of sides. Where one pair has none there, the segments
// that lead to the corner go.
static void join_corner(closure &c, int u, int v)
{
    kordo_closure_slot *slots[2];
    for (int axis = 0; axis < 2; axis++) {
        const corner_place place = place_of(axis, u, v);
        slots[axis] = &end_event(c.events[axis], place.high)->slots[place.slot];
    }
    if (slots[0]->point && slots[1]->point) {
        kordo_face_merge_uv_points(c.face, slots[0]->point, slots[1]->point);
        return;
    }
    kordo_trace(*c.face.model, 100, "war%ld%ld\n", u, v);
    for (const kordo_closure_slot *slot : slots)
        if (slot->point && slot->corner)
            kordo_face_remove_curves_at_point(c.face, slot->point);
}

// The boxes of a face that reaches all around its surface.
static void kordo_face_update_surface_box(kordo_face &face)
{
    face.uv_box.add(face.working_range.low);
    face.uv_box.add(face.working_range.high);
    face.uv_extents = face.uv_box.extents();
    face.uv_diagonal = length(face.uv_extents);
    face.xyz_box.clear();
    int evaluated = 0;
    for (int i = 0; i <= surface_steps; i++)
        for (int k = 0; k <= surface_steps; k++) {
            const vec2 step = vec2{i * face.uv_extents.x, k * face.uv_extents.y} / surface_steps;
            const vec2 uv = {std::min(face.uv_box.low.x + step.x, face.uv_box.high.x),
                             std::min(face.uv_box.low.y + step.y, face.uv_box.high.y)};
            vec3 xyz;
            if (surface_point(face.cad_face, uv, xyz) != status_ok)
                continue;
            face.xyz_box.add(xyz);
            evaluated++;
        }
    face.size = length(face.xyz_box.extents());
    kordo_trace(*face.model, 100, "  Updated surface min/max@%ld : %ld %ld \n", face.face_id, evaluated,
                (surface_steps + 1) * (surface_steps + 1));
}

int kordo_face_close_uv_domain(kordo_face &face, int close_u, int close_v)
{
    closure c{face, kordo_face_periods(face), {close_u, close_v}};
    const bool oriented = face.flags & kordo_face_oriented;
    kordo_trace(*face.model, 50, "closing %ld(%ld) : %ld %ld \n", face.face_id, oriented, close_u, close_v);
    for (int axis = 0; axis < 2; axis++)
        if (c.close[axis])
            TRY(kordo_closure_events_build(face, axis, c.events[axis]));
    if (!oriented)
        guess_corners(c);
    else if (c.close[0] && c.close[1])
        decide_corners(c);
    if (c.close[0] && c.close[1]) {
        TRY(insert_corners(c));
        if (c.corners[0][0] && c.corners[1][0] && c.corners[0][1] && c.corners[1][1])
            kordo_face_update_surface_box(face);
    }
    for (int axis = 0; axis < 2; axis++)
        if (c.close[axis] && !c.stopped)
            TRY(close_sides(c, axis));
    if (c.close[0] && c.close[1] && !c.stopped)
        for (int v = 0; v < 2; v++)
            for (int u = 0; u < 2; u++)
                if (c.corners[u][v])
                    join_corner(c, u, v);
    kordo_face_update_uv_box(face);
    kordo_face_update_xyz_box(face);
    return status_ok;
}

int kordo_face_cleanup_closure(kordo_face &face)
{
    const double null_length2 = null_length * face.model->diagonal * (null_length * face.model->diagonal);
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_has_length(curve) || !kordo_curve_is_edge(curve) ||
            std::none_of(curve->side_class, curve->side_class + 4, [](int c) { return c == kordo_side_along; }) ||
            kordo_curve_uv_point(*curve, kordo_first_end).id != kordo_curve_uv_point(*curve, kordo_last_end).id)
            continue;
        const double length2_along = curve->xyz_length * curve->xyz_length;
        const double chord2 =
            length2(kordo_curve_end(*curve, kordo_last_end).xyz - kordo_curve_end(*curve, kordo_first_end).xyz);
        if (length2_along > 4 * chord2 && length2_along >= null_length2 && length2_along > 0)
            continue; // a real loop
        kordo_trace(*face.model, 10, "cleaning closure@%ld : %e %e \n", face.face_id, length2_along, chord2);
        if (kordo_curve_can_collapse(*curve, false))
            kordo_curve_collapse(*curve);
    }
    return status_ok;
}
