// Fills a curve between its two end samples by halving, until the steps are short and what lies between them is
// straight. A sample that its neighbours make superfluous is dropped again while the next one is written, so a curve
// ends with many samples where it bends and few where it doesn't.
#include "foundation/geometry.h"
#include "kordo/core/curve_geometry.h"

constexpr int first_capacity = 35;
constexpr int halvings_without_test = 4;
constexpr int most_dropped = 7;              // samples in a row
constexpr double sharp_turn = -0.85717;      // cosine at a sample, about 149 degrees
constexpr double nearly_straight = -0.99619; // likewise, about 175 degrees
constexpr double off_middle = 0.382;         // where a straight segment is looked at once more: waves are not straight
constexpr int last_off_middle = 8;           // depth
constexpr int always_off_middle = 5;         // depth up to which a straight parent is no reason not to look
constexpr double widest_gap = 0.04;          // of the face's size: a longer step at the end of all halving is a jump
constexpr double end_of_halving = 1e-7;      // of the parameter range
constexpr int most_depth = 100;              // for functions that make no curve, as is the next one
constexpr int most_samples = 200000;

namespace
{

enum precision_mode { precision_relaxed, precision_usual, precision_enhanced };

enum shape_of_parent {
    parent_straight, // its middle lay on its chord in the parameter plane
    parent_ordinary,
    parent_turning // sharply
};

struct refinement {
    const curve_geometry &g;
    kordo_curve &curve;
    buffer<curve_sample> &samples;
    const curve_sample &first, &last;

    precision_mode precision = precision_usual;
    bool periodic = false;
    vec2 short_step{};        // of u and v, below which a straight step may be halved in the parameter plane
    vec2 even_tolerance{};    // within which it is where its parameter says
    double uv_tolerance2 = 0; // within which samples are superfluous
    double xyz_tolerance2 = 0;
    double end_zone2 = 0;   // distance from the ends within which they are not
    double uv_sum2 = 0;     // of the steps as they stand
    bool on_surface = true; // the 3D curve has nowhere left it so far
    bool whole = true;

    int dropped = 0; // since the last sample that was appended, with what that costs
    double uv_dropped2 = 0, xyz_dropped2 = 0;
};

struct segment {
    const curve_sample &a, &b;
    int depth;
    shape_of_parent parent;
    bool parent_bends;
    bool parent_even; // in the parameter plane it ran at the speed of its parameter
    bool is_last;     // ends where the curve ends
};

} // namespace

// ---- When to halve ----

// A curve gets shorter with its parameter range, a jump stays as long as it is.
static inline bool is_gap(const refinement &r, const segment &s)
{
    return length2(s.b.xyz - s.a.xyz) > square(widest_gap * r.g.size);
}

static bool must_halve(const refinement &r, const segment &s)
{
    static constexpr step_limits relaxed_step = {1e-4, 1.0 / 16, 0.04, 0.04, 0.001};
    static constexpr step_limits finest_step = {1e-6, 1.0 / 64, 0.004, 0.004, 0.0004};
    const auto is_long = [&](const step_limits &limits) {
        return kordo_segment_needs_refinement(r.g, s.a, s.b, r.uv_sum2, limits);
    };

    if (s.depth < halvings_without_test)
        return true;
    const double part = std::abs(s.b.t - s.a.t) / r.g.t_range;
    const bool goes_on = s.depth < most_depth && r.samples.count < most_samples && part > end_of_halving;
    if (goes_on && is_gap(r, s))
        return true;
    // Halves are even in space: only as often as the parameter was halved, too, they count.
    const auto is_deeper = [&](int depth) { return s.depth > depth && (!goes_on || -std::ilogb(part) > depth); };
    if (r.precision == precision_enhanced)
        return !is_deeper(27) && is_long(finest_step);
    if (r.precision == precision_relaxed)
        return !is_deeper(11) && is_long(relaxed_step);
    const bool turning = s.parent == parent_turning;
    const int usual_depth = turning ? 21 : 14, extra_depth = turning ? 25 : 17;
    if (is_deeper(s.parent_bends ? extra_depth : usual_depth) || !is_long(turning ? enhanced_step : usual_step))
        return false;
    if (is_deeper(usual_depth))
        kordo_trace(*r.g.face->model, 100, "  extra discretisation of type %s performed (%ld) !\n", turning ? "A" : "B",
                    s.depth);
    return true;
}

// ---- The middle of a segment ----

// On a periodic surface the middle of a short straight segment is that of the parameters.
static bool may_halve_parameters(const refinement &r, const segment &s)
{
    const vec2 uv = s.b.uv - s.a.uv;
    return r.periodic && s.depth > halvings_without_test && s.parent == parent_straight && s.parent_even &&
           r.on_surface && r.uv_sum2 != 0 && std::abs(uv.x) < r.short_step.x && std::abs(uv.y) < r.short_step.y;
}

static bool halve_parameters(const refinement &r, const segment &s, curve_sample &m)
{
    if (s.a.t == s.b.t)
        return false;
    m = {0.5 * (s.a.t + s.b.t), 0.5 * (s.a.uv + s.b.uv), {}};
    if (surface_point(r.g.face->cad_face, m.uv, m.xyz) != status_ok)
        return false;
    if (angle_cosine_3d(s.a.xyz, m.xyz, s.b.xyz) <= nearly_straight)
        return true;
    kordo_trace(*r.g.face->model, 30, "  filtering lb peak @%ld !\n", r.g.face->face_id);
    return false;
}

static int find_middle(refinement &r, const segment &s, curve_sample &m)
{
    const bool by_parameters = may_halve_parameters(r, s);
    if (by_parameters && halve_parameters(r, s, m))
        return midsample_good;
    double gap2 = 0;
    const int found = curve_find_midsample(r.g, r.curve, s.a, s.b, 0.3, 0.5, 0.7, m, gap2);
    const double precise = 1e-5 * std::min(r.g.size, r.g.diagonal);
    if (found != midsample_none && gap2 > precise * precise)
        r.on_surface = false;
    if (found != midsample_none)
        r.curve.face_deviation = std::max(r.curve.face_deviation, gap2);
    const kordo_model &model = *r.g.face->model;
    if (by_parameters)
        kordo_trace(model, 100,
                    found ? "  recovering from lfnp failure (%ld) !\n"
                          : "  unable to recover from lfnp failure (%ld) !\n",
                    s.depth);
    else if (found != midsample_good && s.depth <= 6)
        kordo_trace(model, 100,
                    found ? "  recovering from fnp failure (%ld) !\n"
                          : "  unable to recover from fnp failure (%ld) !\n",
                    s.depth);
    return found;
}

static bool is_on_chord(const refinement &r, const segment &s, const curve_sample &m, double &place)
{
    const double off_chord2 = point_segment_dist2_2d(m.uv, s.a.uv, s.b.uv, place);
    return off_chord2 < r.uv_tolerance2 && off_chord2 < 1e-4 * r.uv_sum2;
}

static bool turns_in_parameters(const segment &s, const curve_sample &m)
{
    const vec2 to_a = s.a.uv - m.uv, to_b = s.b.uv - m.uv;
    const double lengths = length(to_a) * length(to_b);
    return !(lengths > 0) || dot(to_a, to_b) > sharp_turn * lengths;
}

// Whether a segment whose middle lies on its chord does so elsewhere too.
static bool is_straight_off_middle(const refinement &r, const segment &s)
{
    if (s.depth > last_off_middle)
        return true;
    curve_sample p;
    const double t = s.a.t + off_middle * (s.b.t - s.a.t);
    if (!(r.g.curve3d ? curve_point_in_space(r.g, t, p.xyz) : curve_sample_on_face(r.g, t, p)))
        return false;
    return length2(p.xyz - s.a.xyz - off_middle * (s.b.xyz - s.a.xyz)) < r.xyz_tolerance2;
}

// Whether a segment runs in the parameter plane at the speed of its parameter.
static bool is_even(const refinement &r, const segment &s, const curve_sample &m)
{
    const auto lies_at = [&](double part, const vec2 &uv) {
        const vec2 off = uv - s.a.uv - part * (s.b.uv - s.a.uv);
        return std::abs(off.x) < r.even_tolerance.x && std::abs(off.y) < r.even_tolerance.y;
    };
    if (!r.periodic || !lies_at((m.t - s.a.t) / (s.b.t - s.a.t), m.uv))
        return false;
    if (s.depth > last_off_middle || (s.parent_even && s.depth > always_off_middle))
        return true;
    vec2 uv;
    const double t = s.a.t + off_middle * (s.b.t - s.a.t);
    return orvel_cad_edge_curve(r.g.edge, t, uv.data(), nullptr, nullptr) == status_ok && lies_at(off_middle, uv);
}

// ---- Writing ----

// Whether the sample written last can go when `next` is written.
static bool is_superfluous(refinement &r, const curve_sample &next, bool next_is_last)
{
    const int n = r.samples.count;
    if (n < 2 || r.dropped >= most_dropped)
        return false;
    const curve_sample &sample = r.samples[n - 1], &before = r.samples[n - 2];
    double place = 0;
    r.uv_dropped2 += point_segment_dist2_2d(sample.uv, before.uv, next.uv, place);
    if (!(r.uv_dropped2 < r.uv_tolerance2))
        return false;
    r.xyz_dropped2 += sample_offset2(sample, before, next, place);
    return r.xyz_dropped2 < r.xyz_tolerance2 && (n > 3 || length2(r.first.xyz - sample.xyz) > r.end_zone2) &&
           (!next_is_last || length2(r.last.xyz - sample.xyz) > r.end_zone2);
}

// Writes the first sample of a segment that stays as it is.
static int write(refinement &r, const segment &s)
{
    const int n = r.samples.count;
    if (n > 0 && !(length2(r.samples[n - 1].uv - s.a.uv) > 0))
        return status_ok;
    if (is_superfluous(r, s.a, s.is_last)) {
        r.samples[n - 1] = s.a;
        r.dropped++;
        r.curve.discretization_deviation = std::max(r.curve.discretization_deviation, r.xyz_dropped2);
        return status_ok;
    }
    r.dropped = 0;
    r.uv_dropped2 = r.xyz_dropped2 = 0;
    return r.samples.append(s.a);
}

// Leaves a segment as it is, though nothing shows that it is straight.
static int give_up(refinement &r, const segment &s)
{
    if (s.depth == 0 || is_gap(r, s))
        r.whole = false;
    return write(r, s);
}

// ---- Refinement ----

static int refine(refinement &r, const segment &s)
{
    if (!must_halve(r, s)) {
        r.curve.flags |= kordo_curve_refinement_incomplete;
        return give_up(r, s);
    }
    curve_sample m;
    const int found = find_middle(r, s, m);
    if (found == midsample_none) {
        r.curve.midsample_adapt_count++;
        return give_up(r, s);
    }
    r.uv_sum2 += length2(m.uv - s.a.uv) + length2(s.b.uv - m.uv) - length2(s.b.uv - s.a.uv);

    double place = 0; // of the middle on the chord
    const bool on_chord = found == midsample_good && s.depth >= halvings_without_test && is_on_chord(r, s, m, place);
    const bool straight = on_chord && s.depth > halvings_without_test && length2(s.a.xyz - r.first.xyz) > r.end_zone2 &&
                          length2(s.b.xyz - r.last.xyz) > r.end_zone2 &&
                          sample_offset2(m, s.a, s.b, place) < r.xyz_tolerance2;
    if (straight && is_straight_off_middle(r, s))
        return write(r, s);

    const bool turns = angle_cosine_3d(s.a.xyz, m.xyz, s.b.xyz) > sharp_turn;
    shape_of_parent shape = parent_ordinary;
    if (on_chord && !straight)
        shape = parent_straight;
    else if (!on_chord && (turns || turns_in_parameters(s, m)))
        shape = parent_turning;
    const bool even = shape == parent_straight && is_even(r, s, m);
    const bool bends = turns && length2(s.b.xyz - s.a.xyz) > r.end_zone2;
    TRY(refine(r, {s.a, m, s.depth + 1, shape, bends, even, false}));
    return r.whole ? refine(r, {m, s.b, s.depth + 1, shape, bends, even, s.is_last}) : status_ok;
}

// The extents of the curve in the parameter plane, from nine points. The face's own say little about it: other curves
// may lie whole periods away.
static vec2 curve_uv_extents(const curve_geometry &g, const curve_sample &first, const curve_sample &last)
{
    constexpr int steps = 8;
    kordo_box<vec2> box;
    box.add(first.uv);
    box.add(last.uv);
    for (int k = 1; k < steps; k++) {
        vec2 uv;
        const double t = first.t + (last.t - first.t) * k / steps;
        if (orvel_cad_edge_curve(g.edge, t, uv.data(), nullptr, nullptr) != status_ok)
            return g.face->uv_extents;
        box.add(uv);
    }
    return box.extents();
}

int curve_refine(const curve_geometry &g, kordo_curve &curve, const curve_sample &first, const curve_sample &last,
                 buffer<curve_sample> &samples, bool &whole)
{
    const kordo_options &options = g.face->model->process->options;
    const bool relax = !options.enhance_precision && options.relax_precision;
    refinement r{g, curve, samples, first, last};
    r.precision = options.enhance_precision ? precision_enhanced : relax ? precision_relaxed : precision_usual;
    int32_t u_periodic = 0, v_periodic = 0;
    vec2 period;
    TRY(orvel_cad_face_get_surface_periodicity(g.face->cad_face, &u_periodic, &v_periodic, &period.x, &period.y));
    r.periodic = u_periodic || v_periodic;
    r.short_step =
        0.1 * vec2{u_periodic ? period.x : g.face->uv_extents.x, v_periodic ? period.y : g.face->uv_extents.y};
    const vec2 extents = curve_uv_extents(g, first, last);
    const double least = 1e-5 * length(extents);
    r.even_tolerance = 1e-5 * vec2{std::max(extents.x, least), std::max(extents.y, least)};
    r.uv_tolerance2 = square(1e-5 * std::min(g.face->uv_diagonal, length(extents)));
    r.xyz_tolerance2 = square(std::min(5e-6 * g.size, (options.relax_precision ? 1e-4 : 1e-6) * g.diagonal));
    r.end_zone2 = square((options.relax_precision ? 5e-4 : 1e-3) * std::max(g.size, g.diagonal));
    r.uv_sum2 = length2(last.uv - first.uv);
    TRY(samples.reserve(first_capacity));
    TRY(refine(r, {first, last, 0, parent_straight, false, false, true}));
    whole = r.whole;
    if (samples.count > 2 && samples.back().t == last.t) {
        samples.back() = last;
        return status_ok;
    }
    return samples.append(last);
}
