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
        if (least <= near_enough2)
            break;
        passed += length(b - a);
        if (passed > 2 * std::sqrt(step2))
            break;
    }
    return least;
}
