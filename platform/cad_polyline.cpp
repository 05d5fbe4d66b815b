// Curves given by points: straight between them, with first and second derivatives that follow the bend of the
// polyline. The mesher takes the curvature of boundaries from these, where a bare polyline would have none.
#include "cad.h"

#include <cmath>

constexpr int32_t small_curve = 8;    // with fewer spans, the one at t is found without a table
constexpr double same_point = 1e-9;   // of the curve's length: points closer than this are one
constexpr double joint_ratio = 0.01;  // an interval shorter than this part of both its neighbours is a joint
constexpr double corner_cosine = 0.5; // the curve does not bend but break at sharper turns
constexpr double no_length = 1e-12;   // of the coordinates: the rounding of a curve that is one point

static double distance(int dims, const double *a, const double *b)
{
    const double x = b[0] - a[0], y = b[1] - a[1], z = dims > 2 ? b[2] - a[2] : 0;
    return std::sqrt(x * x + y * y + z * z);
}

void cad_cumulative_length(int dims, int32_t count, const double *points, double *t)
{
    t[0] = 0;
    for (int64_t i = 1; i < count; i++)
        t[i] = t[i - 1] + distance(dims, points + dims * (i - 1), points + dims * i);
}

int32_t cad_interval(int32_t count, const double *t, double at, int32_t near)
{
    int32_t i = near;
    at = std::min(at, t[count - 1]);
    while (i > 0 && !(t[i] < at))
        i--;
    while (i + 2 < count && !(t[i] < t[i + 1]))
        i++;
    return i;
}

// Lists both ends and the points between them that are not the one before again. steps[i] is how far the i-th of them
// lies from the one before, infinite for the first one and after the last one.
static int distinct_points(int32_t count, const double *xyz, double length, core_array<int32_t> &points,
                           core_array<double> &steps)
{
    CORE_TRY(points.reserve(count));
    CORE_TRY(steps.reserve(int64_t{count} + 1));
    points.count = 1;
    points[0] = 0;
    steps[0] = INFINITY;
    const double repeated = same_point * length;
    const auto step_to = [&](int32_t i) {
        return distance(3, xyz + 3 * int64_t{points[points.count - 1]}, xyz + 3 * int64_t{i});
    };
    for (int32_t i = 1; i + 1 < count; i++)
        if (const double step = step_to(i); step > repeated) {
            steps[points.count] = step;
            points[points.count++] = i;
        }
    while (points.count > 1 && step_to(count - 1) <= repeated)
        points.count--;
    steps[points.count] = step_to(count - 1);
    points[points.count++] = count - 1;
    steps[points.count] = INFINITY;
    return core_ok;
}

// The points that the derivatives stand on: of two that are joined with a tolerance only one, and both ends.
static int choose_points(int32_t count, const double *xyz, double length, core_array<int32_t> &chosen)
{
    core_array<int32_t> points;
    core_array<double> steps;
    CORE_TRY(distinct_points(count, xyz, length, points, steps));
    CORE_TRY(chosen.reserve(points.count));
    const int32_t last = points.count - 1;
    const auto ends_joint = [&](int32_t i) {
        return steps[i] < joint_ratio * steps[i - 1] && steps[i] < joint_ratio * steps[i + 1];
    };
    for (int32_t i = 0; i <= last; i++) {
        const bool is_end = i == 0 || i == last;
        if (is_end || !(ends_joint(i) || (i + 1 == last && ends_joint(last))))
            chosen[chosen.count++] = points[i];
    }
    return core_ok;
}

// Sets the second derivatives by length at the chosen points; both ends bend like the points beside them.
template <int dims> static int find_bends(cad_polyline<dims> &curve, const core_array<int32_t> &chosen)
{
    const int32_t last = chosen.count - 1;
    CORE_TRY(curve.bends.resize(dims * (int64_t{last} + 1)));
    double length_before = 0, slope_before[dims] = {}, chord_before[3] = {};
    for (int32_t j = 0; j < last; j++) {
        const int64_t a = chosen[j], b = chosen[j + 1];
        const double *from = curve.xyz + 3 * a, *to = curve.xyz + 3 * b;
        const double chord[3] = {to[0] - from[0], to[1] - from[1], to[2] - from[2]}, length = distance(3, from, to);
        const double turn = chord_before[0] * chord[0] + chord_before[1] * chord[1] + chord_before[2] * chord[2];
        double slope[dims] = {};
        for (int k = 0; k < dims && length > 0; k++)
            slope[k] = (curve.at[dims * b + k] - curve.at[dims * a + k]) / length;
        const bool breaks = turn < corner_cosine * length_before * length;
        for (int k = 0; k < dims && j > 0 && !breaks; k++)
            curve.bends[dims * int64_t{j} + k] = 2 * (slope[k] - slope_before[k]) / (length_before + length);
        length_before = length;
        std::copy_n(slope, dims, slope_before);
        std::copy_n(chord, 3, chord_before);
    }
    if (last > 1) {
        std::copy_n(&curve.bends[dims], dims, &curve.bends[0]);
        std::copy_n(&curve.bends[dims * (int64_t{last} - 1)], dims, &curve.bends[dims * int64_t{last}]);
    }
    return core_ok;
}

// Tells for equal steps of t which span to begin at.
template <int dims> static int index_spans(cad_polyline<dims> &curve)
{
    const int32_t spans = curve.count - 1;
    const double *t = curve.t;
    curve.cells_per_t = spans / (t[spans] - t[0]);
    if (spans < small_curve || !std::isfinite(curve.cells_per_t))
        return core_ok;
    core_array<int32_t> &cells = curve.cells;
    CORE_TRY(cells.reserve(int64_t{spans} + 2));
    cells.count = spans + 2;
    int32_t span = 0;
    for (int32_t cell = 0; cell < cells.count; cell++) {
        while (span + 1 < spans && (t[span + 1] - t[0]) * curve.cells_per_t < cell)
            span++;
        cells[cell] = span;
    }
    cells[cells.count - 1] = spans - 1;
    return core_ok;
}

template <int dims>
int cad_polyline<dims>::build(int32_t point_count, const double *parameters, const double *points,
                              const double *in_space)
{
    count = point_count;
    t = parameters;
    at = points;
    xyz = in_space;
    const double size = std::max({std::fabs(xyz[0]), std::fabs(xyz[1]), std::fabs(xyz[2])});
    double length = 0;
    for (int64_t i = 0; i + 1 < count; i++)
        length += distance(3, xyz + 3 * i, xyz + 3 * (i + 1));
    if (count > 2 && length > no_length * size && std::isfinite(length)) {
        core_array<int32_t> kept;
        CORE_TRY(choose_points(count, xyz, length, kept));
        CORE_TRY(find_bends(*this, kept));
        if (kept.count < count)
            chosen.swap(kept);
    }
    return index_spans(*this);
}

// ---- Evaluation ----

template <int dims>
void cad_polyline<dims>::evaluate(double place, double *value, double *first, double *second) const
{
    place = place > t[0] ? std::min(place, t[count - 1]) : t[0];
    int64_t a = find(place), b = a + 1;
    const double span = t[b] - t[a];
    for (int k = 0; value && k < dims; k++) {
        const double from = at[dims * a + k], to = at[dims * b + k];
        value[k] = place >= t[count - 1] ? at[dims * (int64_t{count} - 1) + k]
                   : span > 0            ? from + (place - t[a]) * ((to - from) / span)
                                         : from;
    }
    if (!first && !second)
        return;

    int64_t piece = a; // between two chosen points
    if (chosen.count > 0) {
        piece = std::upper_bound(chosen.begin(), chosen.end() - 1, static_cast<int32_t>(a)) - chosen.begin() - 1;
        a = chosen[piece];
        b = chosen[piece + 1];
    }
    const double step = t[b] - t[a];
    const bool bent = bends.count > 0 && step > 0;
    const double rate = bent ? distance(3, xyz + 3 * a, xyz + 3 * b) / step : 0; // length by parameter
    const double part = step > 0 ? (place - t[a]) / step : 0;
    for (int k = 0; k < dims; k++) {
        const double bend_a = bent ? bends[dims * piece + k] * rate * rate : 0;
        const double bend_b = bent ? bends[dims * (piece + 1) + k] * rate * rate : 0;
        const double slope = step > 0 ? (at[dims * b + k] - at[dims * a + k]) / step : 0;
        if (first)
            first[k] = slope + (part - 0.5) * step * (bend_a + bend_b) / 2;
        if (second)
            second[k] = bend_a + part * (bend_b - bend_a);
    }
}

template struct cad_polyline<2>;
template struct cad_polyline<3>;
