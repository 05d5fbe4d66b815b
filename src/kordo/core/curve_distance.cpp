// How far two curves are apart, and whether they may become one.
//
// The samples of one curve are measured against the segments of the other one in step, from end to end: a nearest
// segment anywhere could be on the wrong side of a narrow loop, and would take time with the square of the samples.
#include "kordo/core/identities.h"
#include "kordo/core/polyline_distance.h"

static constexpr double hook = 2; // its length over the distance that it seems to make

struct distances {
    double max2 = 0, sum2 = 0;
    int count = 0;
};

constexpr auto in_space = [](const curve_sample &s) { return s.xyz; };
constexpr auto in_parameters = [](const curve_sample &s) { return vec3{s.uv.x, s.uv.y, 0}; };

// Measures the inner samples of a against b, up to the first one beyond the tolerance.
template <class position> static void measure(const kordo_curve &a, const kordo_curve &b, int direction,
                                              double tolerance2, position of, distances &found)
{
    const int n = a.last_sample - a.first_sample;
    const auto sample = [&](int i) { return of(a.samples[direction == 1 ? a.first_sample + i : a.last_sample - i]); };
    int at = b.first_sample;
    for (int i = 1; i < n && found.max2 <= tolerance2; i++) {
        const vec3 p = sample(i);
        const double step2 = length2(p - sample(i - 1));
        const auto sample_of_b = [&](int k) { return of(b.samples[std::min(k, b.last_sample)]); };
        const int last = std::max(b.last_sample, b.first_sample + 1);
        const double near_enough2 = std::min(tolerance2, 0.01 * step2);
        double d2 = polyline_advance(sample_of_b, last, at, p, step2, near_enough2);
        if (d2 > step2) // perhaps b has a hook there, which is longer than a step
            d2 = polyline_advance(sample_of_b, last, at, p, hook * hook * d2, near_enough2);
        found.max2 = std::max(found.max2, d2);
        found.sum2 += d2;
        found.count++;
    }
}

// Whether two curves have the same samples, as the faces along one edge often give them.
static bool are_alike(const kordo_curve &a, const kordo_curve &b, int direction)
{
    const int n = a.last_sample - a.first_sample;
    bool alike = n == b.last_sample - b.first_sample;
    for (int i = 0; i <= n && alike; i++) {
        const vec3 &p = a.samples[a.first_sample + i].xyz;
        const vec3 &q = b.samples[direction == 1 ? b.first_sample + i : b.last_sample - i].xyz;
        alike = p.x == q.x && p.y == q.y && p.z == q.z;
    }
    return alike;
}

bool kordo_curves_xyz_distance(const kordo_curve &a, const kordo_curve &b, double tolerance2, int direction,
                               double &max2, double &mean2)
{
    max2 = mean2 = 0;
    if (are_alike(a, b, direction))
        return true;
    distances found;
    measure(a, b, direction, tolerance2, in_space, found);
    measure(b, a, direction, tolerance2, in_space, found);
    max2 = found.max2;
    mean2 = found.sum2 / std::max(found.count, 1);
    return max2 <= tolerance2;
}

bool kordo_curves_are_near_in_uv(const kordo_curve &a, const kordo_curve &b, double tolerance2, int direction)
{
    distances found;
    measure(a, b, direction, tolerance2, in_parameters, found);
    measure(b, a, direction, tolerance2, in_parameters, found);
    return found.max2 <= tolerance2;
}

bool kordo_curves_can_identify(const kordo_curve &a, const kordo_curve &b)
{
    const kordo_model &model = *a.face->model;
    const kordo_options &options = model.process->options;
    if (options.respect_required_entities && ((a.flags | b.flags) & kordo_curve_required))
        return false;
    if (!(a.flags & b.flags & kordo_curve_required_discretization))
        return true;
    const int id_a = kordo_curve_input_edge(a), id_b = kordo_curve_input_edge(b);
    if (!id_a || !id_b || id_a == id_b)
        return true;
    kordo_trace(
        model, 5,
        options.discard_input_topology
            ? " Warning : identification of two discretized edges with different original ids between %ld and %ld \n"
            : " Rejecting identification of two discretized edges with different original ids between %ld and %ld \n",
        a.face->face_id, b.face->face_id);
    return options.discard_input_topology;
}
