// Distances between polylines that run side by side, point by point, and between them and the curves that they stand
// for.
#pragma once

#include "foundation/geometry.h"

#include <algorithm>

// The squared distance of a point from a polyline, of which segment `at` and those after it count, up to the point
// `last`; `at` moves on to the nearest. A segment farther away than the one before ends the search when the point is
// near enough already. If not, the line may turn and come back beside itself, and the search goes on for twice the step
// from the point measured before.
template <class position>
double polyline_advance(position point_of, int last, int &at, const vec3 &p, double step2, double near_enough2)
{
    const double reach = 2 * std::sqrt(step2);
    double least = INFINITY, passed = 0;
    for (int k = at; k < last; k++) {
        const vec3 a = point_of(k), b = point_of(k + 1);
        double t = 0;
        const double d2 = point_segment_dist2(p, a, b, t);
        if (d2 <= least) {
            least = d2;
            at = k;
            passed = 0;
            continue;
        }
        passed += length(b - a);
        if (least <= near_enough2 || passed > reach)
            break;
    }
    return least;
}

// The height of the arc over the segment after point `k`, at the place nearest to `p`, from how much a polyline between
// two of its points turns there.
template <class position> double polyline_arc_height(position point_of, int first, int last, int k, const vec3 &p)
{
    double t = 0;
    (void)point_segment_dist2(p, point_of(k), point_of(k + 1), t);
    const auto turn_at = [&](int i) {
        if (i <= first || i >= last)
            return 0.0;
        const vec3 before = point_of(i) - point_of(i - 1), after = point_of(i + 1) - point_of(i);
        return std::atan2(length(cross(before, after)), dot(before, after));
    };
    const double highest = length(point_of(k + 1) - point_of(k)) * std::max(turn_at(k), turn_at(k + 1)) / 8;
    return 4 * t * (1 - t) * highest;
}
