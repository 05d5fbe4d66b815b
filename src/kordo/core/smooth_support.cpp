// Repairs leave spikes in the uv polyline of a curve: a sample that makes a short, sharp excursion and comes back. They
// go, and so does a sample that repeats an end of its curve.
#include "kordo/core/curve_sampling.h"

constexpr int passes = 5;                      // a spike that goes may leave one beside it
constexpr double longest_side = 0.001;         // of the curve's uv length
constexpr double widest_tip = -0.64278760968;  // cosine of 130 degrees
constexpr double widest_base = -0.86602540378; // of 150

// Whether the uv polyline turns by more than a little at o; the cosine bounds the angle between its two sides there.
static bool is_narrower(const vec2 &a, const vec2 &b, double widest)
{
    return !(dot(a, b) < widest * length(a) * length(b));
}

static int turn(const vec2 &a, const vec2 &b)
{
    const double area = cross(a, b);
    return (area > 0) - (area < 0);
}

static bool is_spike(const kordo_curve &curve, int i)
{
    if (i < curve.first_sample + 2 || i > curve.last_sample - 2)
        return false;
    const auto uv = [&](int k) { return curve.samples[i + k].uv; };
    const vec2 a = uv(-1) - uv(0), b = uv(1) - uv(0);
    const double longest = longest_side * curve.uv_length;
    if (length(a) > longest || length(b) > longest || !is_narrower(a, b, widest_tip))
        return false;
    const vec2 before = uv(-2) - uv(-1), after = uv(2) - uv(1);
    const int sense = turn(a, b);
    return is_narrower(before, -a, widest_base) && turn(before, -a) * sense != 1 &&
           is_narrower(-b, after, widest_base) && turn(-b, after) * sense != 1;
}

// Where two CAD edges meet, a sample stays.
static bool bounds_source(const kordo_curve &curve, int i)
{
    for (const kordo_curve_source &source : curve.sources)
        if (i == source.first || i == source.last)
            return true;
    return false;
}

static int remove_sample(kordo_curve &curve, int i)
{
    kordo_trace(*curve.face->model, 100, "esps @%ld - %ld\n", curve.face->face_id, curve.xyz_edge_id);
    return kordo_curve_remove_sample(curve, i);
}

// Removes a sample beside an end when it lies on that end.
static int remove_repeated_end(kordo_curve &curve, int end, int i)
{
    if (length2(curve.samples[i].xyz - curve.samples[end].xyz) > 0 || bounds_source(curve, i))
        return status_ok;
    return remove_sample(curve, i);
}

int kordo_curve_smooth_support(kordo_curve &curve)
{
    bool changed = true;
    for (int pass = 0; pass < passes && changed; pass++) {
        changed = false;
        for (int i = curve.first_sample + 2; i < curve.last_sample - 1;) {
            if (!is_spike(curve, i) || bounds_source(curve, i)) {
                i++;
                continue;
            }
            const int first = curve.first_sample;
            TRY(remove_sample(curve, i));
            i -= first; // samples now count from 0
            changed = true;
        }
    }
    if (curve.flags & kordo_curve_degenerated || curve.last_sample - curve.first_sample < 2)
        return status_ok;
    TRY(remove_repeated_end(curve, curve.first_sample, curve.first_sample + 1));
    return curve.last_sample - curve.first_sample < 2
               ? status_ok
               : remove_repeated_end(curve, curve.last_sample, curve.last_sample - 1);
}
