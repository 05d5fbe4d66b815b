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
    double sum = 0;
    for (int k = 0; k < dims; k++)
        sum += (b[k] - a[k]) * (b[k] - a[k]);
    return std::sqrt(sum);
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

// Lists both ends and the points between them that are not the one before again.
static int distinct_points(int32_t count, const double *xyz, double length, core_array<int32_t> &points)
{
    CORE_TRY(points.reserve(count));
    points.count = 1;
    points[0] = 0;
    const auto is_repeated = [&](int32_t i) {
        return distance(3, xyz + 3 * int64_t{points[points.count - 1]}, xyz + 3 * int64_t{i}) <= same_point * length;
    };
    for (int32_t i = 1; i + 1 < count; i++)
        if (!is_repeated(i))
            points[points.count++] = i;
    while (points.count > 1 && is_repeated(count - 1))
        points.count--;
    points[points.count++] = count - 1;
    return core_ok;
}

// The points that the derivatives stand on: of two that are joined with a tolerance only one, and both ends.
static int choose_points(int32_t count, const double *xyz, double length, core_array<int32_t> &chosen)
{
    core_array<int32_t> points;
    CORE_TRY(distinct_points(count, xyz, length, points));
    CORE_TRY(chosen.reserve(points.count));
    const int32_t last = points.count - 1;
    const auto interval = [&](int32_t i) {
        return i < 0 || i >= last ? INFINITY
                                  : distance(3, xyz + 3 * int64_t{points[i]}, xyz + 3 * int64_t{points[i + 1]});
    };
    const auto is_joint = [&](int32_t i) {
        return interval(i) < joint_ratio * interval(i - 1) && interval(i) < joint_ratio * interval(i + 1);
    };
    for (int32_t i = 0; i <= last; i++) {
        const bool is_end = i == 0 || i == last;
        if (is_end || !(is_joint(i - 1) || (i + 1 == last && is_joint(i))))
            chosen[chosen.count++] = points[i];
    }
    return core_ok;
}

template <int dims> static void follow_chords(int32_t count, const double *t, core_array<cad_span<dims>> &spans)
{
    for (int32_t i = 0; i + 1 < count; i++)
        for (int k = 0; k < dims && t[i + 1] > t[i]; k++)
            spans[i].first[k] = spans[i].chord[k];
}

// Sets the derivatives of the spans between two chosen points a and b, from the second derivatives by length there.
template <int dims> static void bend_spans(core_array<cad_span<dims>> &spans, int32_t a, int32_t b, const double *t,
                                           double length, const double *slope, const double *bend_a,
                                           const double *bend_b)
{
    const double step = t[b] - t[a];
    if (!(step > 0))
        return;
    const double rate = length / step;
    for (int32_t i = a; i < b; i++) {
        const double part = (t[i] - t[a]) / step;
        for (int k = 0; k < dims; k++) {
            const double bend = (bend_a[k] + bend_b[k]) / 2 * rate * rate;
            spans[i].first[k] = slope[k] * rate + (part - 0.5) * step * bend;
            spans[i].first_slope[k] = bend;
            spans[i].second[k] = (bend_a[k] + part * (bend_b[k] - bend_a[k])) * rate * rate;
            spans[i].second_slope[k] = (bend_b[k] - bend_a[k]) * rate * rate / step;
        }
    }
}

template <int dims> static int smooth(int32_t count, const double *t, const double *values, const double *xyz,
                                      double length, core_array<cad_span<dims>> &spans)
{
    core_array<int32_t> chosen;
    CORE_TRY(choose_points(count, xyz, length, chosen));

    struct piece {
        double length, slope[dims], chord[3], bend[dims]; // bend: at the first point
    };
    const int32_t pieces = chosen.count - 1;
    core_array<piece> list;
    CORE_TRY(list.resize(pieces + 1));
    for (int32_t j = 0; j < pieces; j++) {
        const int64_t a = chosen[j], b = chosen[j + 1];
        piece &p = list[j];
        p.length = distance(3, xyz + 3 * a, xyz + 3 * b);
        for (int k = 0; k < 3; k++)
            p.chord[k] = xyz[3 * b + k] - xyz[3 * a + k];
        for (int k = 0; k < dims && p.length > 0; k++)
            p.slope[k] = (values[dims * b + k] - values[dims * a + k]) / p.length;
        if (j == 0)
            continue;
        const piece &q = list[j - 1];
        const double turn = q.chord[0] * p.chord[0] + q.chord[1] * p.chord[1] + q.chord[2] * p.chord[2];
        if (turn < corner_cosine * q.length * p.length)
            continue;
        for (int k = 0; k < dims; k++)
            p.bend[k] = 2 * (p.slope[k] - q.slope[k]) / (q.length + p.length);
    }
    if (pieces > 1) {
        std::copy_n(list[1].bend, dims, list[0].bend);
        std::copy_n(list[pieces - 1].bend, dims, list[pieces].bend);
    }
    for (int32_t j = 0; j < pieces; j++)
        bend_spans(spans, chosen[j], chosen[j + 1], t, list[j].length, list[j].slope, list[j].bend, list[j + 1].bend);
    return core_ok;
}

// Tells for equal steps of t which span to begin at.
template <int dims> static int index_spans(cad_polyline<dims> &curve)
{
    const core_array<cad_span<dims>> &spans = curve.spans;
    const double start = spans[0].t;
    curve.cells_per_t = spans.count / (curve.last_t - start);
    if (spans.count < small_curve || !std::isfinite(curve.cells_per_t))
        return core_ok;
    core_array<int32_t> &cells = curve.cells;
    CORE_TRY(cells.resize(int64_t{spans.count} + 2));
    int32_t span = 0;
    for (int32_t cell = 0; cell < cells.count; cell++) {
        while (span + 1 < spans.count && (spans[span + 1].t - start) * curve.cells_per_t < cell)
            span++;
        cells[cell] = span;
    }
    cells[cells.count - 1] = spans.count - 1;
    return core_ok;
}

template <int dims>
int cad_polyline<dims>::build(int32_t count, const double *t, const double *values, const double *xyz)
{
    CORE_TRY(spans.resize(count - 1));
    double length = 0, size = 0;
    for (int64_t i = 0; i < count; i++) {
        for (int k = 0; k < 3; k++)
            size = std::max(size, std::fabs(xyz[3 * i + k]));
        if (i + 1 == count)
            break;
        length += distance(3, xyz + 3 * i, xyz + 3 * (i + 1));
        cad_span<dims> &span = spans[i];
        span.t = t[i];
        for (int k = 0; k < dims; k++) {
            span.at[k] = values[dims * i + k];
            if (t[i + 1] > t[i])
                span.chord[k] = (values[dims * (i + 1) + k] - span.at[k]) / (t[i + 1] - t[i]);
        }
    }
    last_t = t[count - 1];
    std::copy_n(values + dims * int64_t{count - 1}, dims, last);
    if (count > 2 && length > no_length * size && std::isfinite(length))
        CORE_TRY(smooth(count, t, values, xyz, length, spans));
    else
        follow_chords(count, t, spans);
    return index_spans(*this);
}

template struct cad_polyline<2>;
template struct cad_polyline<3>;
