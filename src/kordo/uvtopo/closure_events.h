// Where open boundary curves touch two opposite sides of a face's working range. An event is one place along the pair
// of sides: what lies there on the low side and on the high one. On a periodic face the two are one place in space.
#pragma once

#include "kordo/core/kordo_model.h"

// A point of the parameter plane: the end of a curve, wherever the curve is moved to, or a corner of the working range.
struct kordo_closure_position {
    const kordo_curve *curve = nullptr;
    int end = 0;
    bool is_corner = false;
    vec2 corner;

    explicit operator bool() const { return curve || is_corner; }
    vec2 uv() const { return is_corner ? corner : kordo_curve_end(*curve, end).uv; }
};

// What an event holds of one side.
struct kordo_closure_slot {
    int point = 0; // uv point id, 0 for none
    kordo_closure_position position;
    kordo_curve *side_curve = nullptr; // lies along the side and starts here
    double side_deviation = INFINITY;  // its largest distance from the side
    bool corner = false;               // stands for a corner of the working range
    bool dropped = false;              // loses its point when the running filter ends

    bool empty() const { return point == 0 && !corner; }
};

struct kordo_closure_event {
    double weight = 0;           // the place along the sides, by which events are sorted
    kordo_closure_slot slots[2]; // low side, high side

    bool empty() const { return slots[0].empty() && slots[1].empty(); }
};

// Lists the events of the sides of u (axis 0) or of v (axis 1), in their order along the sides. Ends that face each
// other across the period share an event.
[[nodiscard]] int kordo_closure_events_build(const kordo_face &face, int axis, buffer<kordo_closure_event> &events);
