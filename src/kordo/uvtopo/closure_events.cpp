// The events are collected one side at a time, from the side classes of curve ends. Filters then take out what would
// lead the closure astray: ends at one place, curves that cross the side rather than follow it, and ends that a curve
// along the side covers. At last the ends on the two sides that belong together are joined.
#include "kordo/uvtopo/closure_events.h"

#include "foundation/geometry.h"
#include "foundation/heap_sort.h"
#include "kordo/core/identities.h"
#include "kordo/uvtopo/sides.h"
#include "kordo/uvtopo/uv_range.h"
#include "sizing/cad_properties.h"

#include <algorithm>

constexpr double steepest = 3;          // a curve along a side goes at least so much further along than across
constexpr double pair_distance = 0.05;  // of the curves' extent, within which ends on both sides belong together
constexpr double smallest_pair = 0.001; // of the working range, the same

// One side at work.
struct side_events {
    const kordo_face &face;
    buffer<kordo_closure_event> &events;
    int_map places; // uv point id -> event
    int axis, slot;
    bool changed = false; // by a filter

    int side() const { return 2 * axis + slot; }
    // A value that grows towards the inside of the face.
    double depth(const vec2 &uv) const { return slot == 0 ? uv[axis] : -uv[axis]; }
    kordo_closure_slot &at(int event) { return events[event].slots[slot]; }
    int next(int event) const // that has a point here, or the count
    {
        for (event++; event < events.count && !events[event].slots[slot].point;)
            event++;
        return event;
    }
    int place_of(int point) const // or -1
    {
        int event = -1;
        int_map_get(places, point, event);
        return event;
    }
    int end_place(const kordo_curve &curve, int end) const { return place_of(kordo_curve_uv_point(curve, end).id); }
};

// Whether the CAD calls the edge an inner one, which bounds nothing. Where it runs along a side its ends make no
// events; where it only ends there, the side is cut. Seams that the CAD draws twice have become inner curves without
// being called so: their ends tell where the boundary comes to the side.
static bool lies_inside(const kordo_curve &curve)
{
    int32_t inside = 0;
    return curve.cad_edge && orvel_cad_edge_query_property(curve.cad_edge, cad_edge_internal, &inside) == status_ok &&
           inside;
}

static int collect_points(side_events &s)
{
    hash_clear(s.places);
    for (const kordo_curve *curve : s.face.curves) {
        if (!kordo_curve_is_present(curve) || (curve->side_class[s.side()] == kordo_side_along && lies_inside(*curve)))
            continue;
        for (int end = 0; end < 2; end++) {
            const kordo_uv_point &point = kordo_curve_uv_point(*curve, end);
            if (!point.side_class[s.side()] || s.place_of(point.id) >= 0)
                continue;
            TRY(hash_stored(hash_set(s.places, point.id, s.events.count)));
            kordo_closure_event event;
            event.weight = kordo_curve_end(*curve, end).uv[1 - s.axis];
            event.slots[s.slot].point = point.id;
            event.slots[s.slot].position = {curve, end, false, {}};
            TRY(s.events.append(event));
        }
    }
    return status_ok;
}

// Each point keeps the curve that stays closest to the side.
static void attach_side_curves(side_events &s)
{
    const double bound = s.slot == 0 ? s.face.working_range.low[s.axis] : s.face.working_range.high[s.axis];
    for (kordo_curve *curve : s.face.curves) {
        if (!kordo_curve_is_present(curve) || curve->side_class[s.side()] != kordo_side_along)
            continue;
        const int first = s.end_place(*curve, kordo_first_end), last = s.end_place(*curve, kordo_last_end);
        if (first < 0 || last < 0 || first == last)
            continue;
        const double along = kordo_curve_end(*curve, kordo_last_end).uv[1 - s.axis] -
                             kordo_curve_end(*curve, kordo_first_end).uv[1 - s.axis];
        kordo_closure_slot &start = s.at(along <= 0 ? last : first);
        const double deviation =
            s.axis == 0 ? kordo_curve_max_u_distance(*curve, bound) : kordo_curve_max_v_distance(*curve, bound);
        if (deviation < start.side_deviation) {
            start.side_curve = curve;
            start.side_deviation = deviation;
        }
    }
}

static int number_points(side_events &s)
{
    hash_clear(s.places);
    for (int i = 0; i < s.events.count; i++)
        if (s.at(i).point)
            TRY(hash_stored(hash_set(s.places, s.at(i).point, i)));
    return status_ok;
}

static void drop_side_curve(kordo_closure_slot &slot)
{
    slot.side_curve = nullptr;
    slot.side_deviation = INFINITY;
}

// Of two points at exactly one place along the side, the inner one goes.
static void drop_double_points(side_events &s)
{
    int i = s.next(-1);
    for (int j = s.next(i); j < s.events.count; j = s.next(i)) {
        if (s.events[i].weight != s.events[j].weight) {
            i = j;
            continue;
        }
        const bool first_stays = s.depth(s.at(i).position.uv()) <= s.depth(s.at(j).position.uv());
        s.at(first_stays ? j : i).point = 0;
        s.changed = true;
        i = first_stays ? i : j;
    }
}

// A curve that is too steep to run along the side only crosses it: its inner end makes no event.
static void drop_crossing_curves(side_events &s)
{
    for (int i = 0; i < s.events.count - 1; i++) {
        kordo_closure_slot &slot = s.at(i);
        if (!slot.point || !slot.side_curve)
            continue;
        const kordo_curve &curve = *slot.side_curve;
        const vec2 &first = kordo_curve_end(curve, kordo_first_end).uv,
                   &last = kordo_curve_end(curve, kordo_last_end).uv;
        const vec2 way = last - first;
        if (std::abs(way[1 - s.axis]) >= steepest * std::abs(way[s.axis]))
            continue;
        drop_side_curve(slot);
        s.changed = true;
        const int inner = s.end_place(curve, s.depth(first) <= s.depth(last) ? kordo_last_end : kordo_first_end);
        if (inner >= 0)
            s.at(inner).point = 0;
    }
}

// Points on the inside of a curve along the side make no events, since the curve bounds the face there. With a point
// between it and the side, the curve itself doesn't count as one along the side.
static void drop_covered_points(side_events &s)
{
    const bool at_once = s.side() == kordo_umax; // the dropped point hides nothing from the curves that follow
    const double outside = s.axis == s.slot ? 1 : -1;
    for (int i = 0; i < s.events.count - 1; i++) {
        kordo_closure_slot &slot = s.at(i);
        if (!slot.point || !slot.side_curve)
            continue;
        const bool at_first = kordo_curve_uv_point(*slot.side_curve, kordo_first_end).id == slot.point;
        const int last = s.end_place(*slot.side_curve, at_first ? kordo_last_end : kordo_first_end);
        if (last < 0 || !s.at(last).point || s.events[last].weight < s.events[i].weight) {
            kordo_trace(*s.face.model, 100, "ouch !sd%c %s\n", "uv"[s.axis], s.slot == 0 ? "min" : "max");
            continue;
        }
        for (int k = i + 1; k < last; k++) {
            if (!s.at(k).point)
                continue;
            const double area =
                outside * triangle_signed_area_2d(slot.position.uv(), s.at(last).position.uv(), s.at(k).position.uv());
            if (area > 0) {
                slot.side_curve = nullptr;
                s.changed = true;
            } else if (area < 0) {
                s.at(k).dropped = true;
                s.at(k).point = at_once ? 0 : s.at(k).point;
                s.changed = true;
            } else {
                kordo_trace(*s.face.model, 100, "  %cpoint/curve overlap detected on %s!\n", "uv"[s.axis],
                            s.slot == 0 ? "min" : "max");
            }
        }
    }
    for (kordo_closure_event &event : s.events)
        if (kordo_closure_slot &slot = event.slots[s.slot]; slot.dropped) {
            slot.point = 0;
            slot.dropped = false;
        }
}

static void compact(buffer<kordo_closure_event> &events)
{
    events.count = static_cast<int>(
        std::remove_if(events.begin(), events.end(), [](const kordo_closure_event &event) { return event.empty(); }) -
        events.begin());
}

// Takes out what the filters left empty.
static int settle(side_events &s)
{
    TRY(number_points(s));
    for (int i = 0; i < s.events.count; i++)
        if (kordo_closure_slot &slot = s.at(i);
            slot.point && slot.side_curve &&
            (s.end_place(*slot.side_curve, kordo_first_end) < 0 || s.end_place(*slot.side_curve, kordo_last_end) < 0))
            drop_side_curve(slot);
    compact(s.events);
    return status_ok;
}

// ---- Both sides ----

static int next_event(const buffer<kordo_closure_event> &events, int i)
{
    for (i++; i < events.count && events[i].empty();)
        i++;
    return i;
}

static void move_slot(kordo_closure_event &from, kordo_closure_event &to, int slot)
{
    to.slots[slot] = from.slots[slot];
    from.slots[slot].point = 0;
}

// Neighbours that were parted where a curve was cut at the period are one place, whatever the distance.
static void join_cuts(const kordo_face &face, buffer<kordo_closure_event> &events)
{
    for (int i = 0; i < events.count - 1; i++)
        for (int slot = 0; slot < 2; slot++)
            if (const int a = events[i].slots[slot].point, b = events[i + 1].slots[1 - slot].point;
                a && b && kordo_face_uv_points_same_split(face, a, b)) {
                move_slot(events[i + 1], events[i], 1 - slot);
                i++;
                break;
            }
}

// Lone ends that follow each other on opposite sides are one place when they are near, and no other is nearer.
static void join_near_ends(buffer<kordo_closure_event> &events, double distance)
{
    for (int i = 0; i < events.count - 1;) {
        const int slot = events[i].slots[0].point ? 0 : 1;
        const int j = next_event(events, i);
        const bool alone = events[i].slots[slot].point && !events[i].slots[1 - slot].point;
        if (!alone || j == events.count || events[j].slots[slot].point || !events[j].slots[1 - slot].point) {
            i++;
            continue;
        }
        const int k = next_event(events, j);
        const double here = std::abs(events[i].weight - events[j].weight);
        const double there = k < events.count ? std::abs(events[j].weight - events[k].weight) : INFINITY;
        if (here <= there && here < distance) {
            move_slot(events[j], events[i], 1 - slot);
            i = j + 1;
        } else {
            i = j;
        }
    }
}

int kordo_closure_events_build(const kordo_face &face, int axis, buffer<kordo_closure_event> &events)
{
    events.clear();
    side_events s{face, events, {}, axis, 0};
    const int ends = 2 * std::max(face.curves.count(), 1);
    TRY(hash_resize(s.places, ends, ends));
    for (s.slot = 0; s.slot < 2; s.slot++) {
        s.changed = false;
        TRY(collect_points(s));
        attach_side_curves(s);
        heap_sort_by_weight(events.count, events.begin());
        TRY(number_points(s));
        drop_double_points(s);
        drop_crossing_curves(s);
        drop_covered_points(s);
        if (s.changed)
            TRY(settle(s));
    }
    join_cuts(face, events);
    const double along = face.working_range.high[1 - axis] - face.working_range.low[1 - axis];
    const bool closes_on_itself = kordo_face_periods(face)[axis] > 0;
    join_near_ends(events, std::max(smallest_pair * along,
                                    closes_on_itself ? pair_distance * face.uv_box.extents()[1 - axis] : 0));
    compact(events);
    return status_ok;
}
