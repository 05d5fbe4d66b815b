// A curve becomes samples: first its two ends, where the uv curve, the surface and the 3D curve must agree, then what
// lies between. Many CADs are inconsistent just at the end of an edge. So an end is sought with wider and wider
// tolerances: at its place, by projection of the 3D curve, and at last a little inside the edge.
#include "foundation/geometry.h"
#include "kordo/core/curve_geometry.h"
#include "kordo/core/curve_sampling.h"
#include "kordo/xyztopo/curve_measure.h"

constexpr int hard_cases_of_bad_curve = 3;  // middle samples that could not be placed
constexpr double smallest_walk_step = 1e-4; // of the parameter range, as are the next two
constexpr double scan_step = 0.05;
constexpr int scan_count = 20;

// ---- The ends ----

namespace
{

// A point of the curve by each of its definitions.
struct end_probe {
    curve_sample sample; // with the point in space when there is one
    double gap2 = INFINITY;
    bool on_face = false, in_space = false;
};

// The search for one end.
struct end_search {
    const curve_geometry &g;
    double t_end, t_range; // the range runs from this end into the edge: negative at the last end
    const char *name;

    end_probe scan[scan_count + 1] = {}; // points along the edge, from the end on
    int scanned = 0;
    int space_status = 0; // of the last evaluation of the 3D curve

    double inside(double part) const { return t_end + part * t_range; }
};

struct end_level {
    double tolerance; // of the model's diagonal
    double walk;      // how far it goes into the edge
    const char *announcement;
};

} // namespace

static end_probe probe(end_search &s, double t)
{
    end_probe p;
    p.on_face = curve_sample_on_face(s.g, t, p.sample);
    if (!s.g.curve3d) {
        p.gap2 = p.on_face ? 0 : INFINITY;
        return p;
    }
    vec3 xyz;
    p.in_space = curve_point_in_space(s.g, t, xyz, &s.space_status);
    if (p.in_space) {
        if (p.on_face)
            p.gap2 = length2(p.sample.xyz - xyz);
        p.sample.xyz = xyz;
    }
    return p;
}

static const end_probe &scan_point(end_search &s, int k)
{
    for (; s.scanned <= k; s.scanned++)
        s.scan[s.scanned] = probe(s, s.inside(scan_step * s.scanned));
    return s.scan[k];
}

// A uv in the middle of a face, as good as can be told.
static vec2 face_uv_center(const kordo_face &face)
{
    double range[2][2] = {{-INFINITY, INFINITY}, {-INFINITY, INFINITY}};
    int32_t periodic[2] = {0, 0};
    vec2 period, center;
    if (orvel_cad_face_get_surface_parametric_range(face.cad_face, range[0], range[1]) != status_ok ||
        orvel_cad_face_get_surface_periodicity(face.cad_face, &periodic[0], &periodic[1], &period.x, &period.y) !=
            status_ok)
        return center;
    for (int k = 0; k < 2; k++) {
        const double of_box = 0.5 * (face.uv_box.low[k] + face.uv_box.high[k]);
        const double of_range = 0.5 * (range[k][0] + range[k][1]);
        center[k] = std::isfinite(of_box) ? of_box : std::isfinite(of_range) ? of_range : 0.5 * period[k];
    }
    return center;
}

// Where a projection may start: the first point along the edge that agrees, else the first one that is on the face.
static vec2 find_start(end_search &s, double tolerance2)
{
    for (int k = 1; k <= scan_count; k++)
        if (scan_point(s, k).gap2 <= tolerance2)
            return s.scan[k].sample.uv;
    for (int k = 1; k <= scan_count; k++)
        if (s.scan[k].on_face)
            return s.scan[k].sample.uv;
    return face_uv_center(*s.g.face);
}

// Puts a point of the 3D curve onto the face.
static bool project_from(const end_search &s, const vec2 &start, const end_probe &p, double tolerance2, int most_steps,
                         curve_sample &end)
{
    if (!p.in_space)
        return false;
    surface_projection how;
    how.near[0] = &start;
    how.max_steps = most_steps;
    how.near_enough2 = square(last_resort * s.g.diagonal);
    vec2 uv = start;
    vec3 foot;
    if (surface_newton_project(s.g.face->cad_face, p.sample.xyz, uv, foot, tolerance2, &how) != status_ok ||
        !(how.residual <= tolerance2))
        return false;
    end = {p.sample.t, uv, p.sample.xyz};
    return true;
}

static bool find_end_within(end_search &s, double tolerance2, double walk, curve_sample &end)
{
    const kordo_face &face = *s.g.face;
    const end_probe &at_end = scan_point(s, 0);
    if (at_end.gap2 <= tolerance2) {
        end = at_end.sample;
        return true;
    }
    kordo_trace(*face.model, 20, "Curve discretization attemp failed at %s extremity : %e \n", s.name, tolerance2);
    vec2 start;
    if (s.g.curve3d) {
        start = find_start(s, tolerance2);
        if (project_from(s, start, at_end, tolerance2, 171, end))
            return true;
    }
    double part = 0;
    for (int k = 1; part < walk; k++) {
        part = std::min(1.0, part + k * smallest_walk_step);
        const end_probe p = probe(s, s.inside(part));
        if (p.gap2 <= tolerance2)
            end = p.sample;
        else if (!project_from(s, start, p, tolerance2, 21, end))
            continue;
        kordo_trace(*face.model, 20, "Curve discretization recoverd at %s extremity @%ld (%ld : %e %e %e) \n", s.name,
                    face.face_id, k, std::min(s.t_end, s.inside(1)), end.t, std::max(s.t_end, s.inside(1)));
        const double lost2 = length2(end.xyz - at_end.sample.xyz);
        if (at_end.gap2 <= std::min(lost2, square(last_resort * s.g.diagonal)))
            end = at_end.sample; // better a gap than an edge that ends farther off
        return true;
    }
    return false;
}

static bool find_end(end_search &s, curve_sample &end)
{
    const kordo_face &face = *s.g.face;
    const end_level levels[] = {{1e-4 * std::min(1.0, s.g.size / s.g.diagonal), 0.001, nullptr},
                                {1e-4, 0.01, "relaxed precision"},
                                {relaxed_gap, 0.25, "very relaxed precision"},
                                {last_resort, 0, "no precision"}}; // an edge may be divided where it is worst
    for (const end_level &level : levels) {
        if (level.announcement)
            kordo_trace(*face.model, 0, "Retrying with %s at %s extremity @%ld\n", level.announcement, s.name,
                        face.face_id);
        const double tolerance = level.tolerance * s.g.diagonal;
        if (find_end_within(s, tolerance * tolerance, level.walk, end))
            return true;
    }
    kordo_trace(*face.model, 0, "Curve discretization definitely failed at %s extremity @%ld\n", s.name, face.face_id);
    return false;
}

// ---- Whole curves ----

// Gives a curve its samples.
static int take_samples(kordo_curve &curve, const buffer<curve_sample> &samples)
{
    buffer<curve_sample> exact;
    TRY(exact.copy_from(samples));
    curve.samples.swap(exact);
    curve.first_sample = 0;
    curve.last_sample = samples.count - 1;
    if (!curve.sources.empty()) {
        curve.sources[0].first = 0;
        curve.sources[0].last = curve.last_sample;
    }
    kordo_curve_update_lengths(curve);
    curve.chord_deviation = kordo_curve_max_chord_deviation(curve);
    curve.flags &= ~kordo_curve_not_discretized;
    if (curve.midsample_adapt_count >= hard_cases_of_bad_curve)
        curve.flags |= kordo_curve_badly_sampled;
    return status_ok;
}

// Samples the stretch between two samples; `done` is 0, and the curve as it was, when a part of it is missing.
static int sample_between(const curve_geometry &g, kordo_curve &curve, const curve_sample &first,
                          const curve_sample &last, int &done)
{
    const uint32_t flags = curve.flags;
    const double deviation = curve.discretization_deviation;
    const int hard_cases = curve.midsample_adapt_count;
    curve.flags &= ~kordo_curve_refinement_incomplete;
    curve.discretization_deviation = 0;
    curve.midsample_adapt_count = 0;
    buffer<curve_sample> samples;
    bool whole = false;
    int status = curve_refine(g, curve, first, last, samples, whole);
    if (status == status_ok && whole)
        status = take_samples(curve, samples);
    done = status == status_ok && whole;
    if (!done) {
        curve.flags = flags;
        curve.discretization_deviation = deviation;
        curve.midsample_adapt_count = hard_cases;
    }
    return status;
}

// A curve without samples reads as one at the origin; whoever looks at samples skips it by its flag.
static int mark_failed(kordo_curve &curve)
{
    if (!curve.samples.empty())
        return status_ok;
    curve.flags |= kordo_curve_not_discretized;
    return curve.samples.resize(1);
}

static int32_t edge_id(const kordo_curve &curve)
{
    int32_t id = 0;
    (void)orvel_cad_edge_get_id(curve.cad_edge, &id);
    return id;
}

static void report_off_face(const kordo_curve &curve)
{
    const kordo_model &model = *curve.face->model;
    const double distance = std::sqrt(curve.face_deviation);
    int32_t face = 0;
    if (distance > relaxed_gap * model.diagonal && orvel_cad_face_get_id(curve.face->cad_face, &face) == status_ok)
        kordo_trace(model, 0,
                    "The function in space of the CAD edge with id %ld runs up to %g beside the CAD face with id %ld\n",
                    edge_id(curve), distance, face);
}

int kordo_curve_discretize(kordo_curve &curve, double tmin, double tmax, int &done)
{
    done = 0;
    if (!curve.cad_edge)
        return status_error;
    curve_geometry g = curve_read_geometry(curve);
    curve_speeds speeds;
    curve_sample ends[2];
    end_search searches[2] = {{g, tmin, tmax - tmin, "tmin"}, {g, tmax, tmin - tmax, "tmax"}};
    for (int end = 0; end < 2; end++) {
        if (find_end(searches[end], ends[end]))
            continue;
        TRY(mark_failed(curve));
        const bool ignored = g.face->model->process->options.ignore_3d_curve_issue;
        if (ignored || searches[end].space_status == status_ok)
            return status_ok;
        kordo_trace(*g.face->model, 0,
                    "The function in space of the CAD edge with id %ld fails at an end: this ends the run, unless "
                    "ignore_3d_curve_issue gives up the face instead\n",
                    edge_id(curve));
        return searches[end].space_status;
    }
    TRY(curve_measure_speeds(g, ends[0].t, ends[1].t, speeds));
    if (speeds.step > 0)
        g.speeds = &speeds;
    TRY(sample_between(g, curve, ends[0], ends[1], done));
    if (done) {
        report_off_face(curve);
        return status_ok;
    }
    kordo_trace(*g.face->model, 0, "Curve discretization definitely failed inside the edge %ld @%ld\n", edge_id(curve),
                g.face->face_id);
    return mark_failed(curve);
}

// ---- Curves whose end moved ----

namespace
{

// Writes samples one after the other and drops those that became superfluous.
struct end_writer {
    buffer<curve_sample> &samples;
    vec3 first, last; // ends of the curve
    double end_zone2, xyz_tolerance2, uv_tolerance2;
    int appended = 0;
    double xyz_dropped2 = 0, uv_dropped2 = 0;

    int write(const curve_sample &p)
    {
        if (appended >= 2 && is_superfluous(p)) {
            samples.back() = p;
            return status_ok;
        }
        appended++;
        xyz_dropped2 = uv_dropped2 = 0;
        return samples.append(p);
    }

    bool is_superfluous(const curve_sample &next)
    {
        const curve_sample &sample = samples.back(), &before = samples[samples.count - 2];
        if (length2(next.xyz - first) <= end_zone2 || length2(sample.xyz - last) <= end_zone2)
            return false;
        double place = 0;
        uv_dropped2 += point_segment_dist2_2d(sample.uv, before.uv, next.uv, place);
        xyz_dropped2 += sample_offset2(sample, before, next, place);
        return xyz_dropped2 <= xyz_tolerance2 && uv_dropped2 <= uv_tolerance2;
    }
};

} // namespace

// A sample between two others. A curve that was moved in the parameter plane no longer fits its edge.
static bool find_between(const curve_geometry &g, kordo_curve &curve, const curve_sample &a, const curve_sample &b,
                         curve_sample &m)
{
    if (!(curve.flags & kordo_curve_shifted)) {
        double gap2 = 0;
        return curve_find_midsample(g, curve, a, b, 0.3, 0.5, 0.7, m, gap2) != midsample_none;
    }
    m = {0.5 * (a.t + b.t), 0.5 * (a.uv + b.uv), 0.5 * (a.xyz + b.xyz)};
    return a.t != b.t;
}

// Writes the samples from the last one written, which it follows, to `to`.
static int refine_gap(const curve_geometry &g, kordo_curve &curve, const curve_sample &to, end_writer &writer)
{
    const double uv_sum2 = 0.25 * curve.uv_length * curve.uv_length;
    buffer<curve_sample> pending;
    TRY(pending.reserve(20));
    TRY(pending.append(to));
    bool divisible = true;
    while (!pending.empty()) {
        const curve_sample anchor = writer.samples.back(), next = pending.back();
        if (divisible && kordo_segment_needs_refinement(g, anchor, next, uv_sum2)) {
            curve_sample m;
            divisible = find_between(g, curve, anchor, next, m);
            if (divisible)
                TRY(pending.append(m));
            continue;
        }
        TRY(writer.write(next));
        pending.count--;
        divisible = true;
    }
    return status_ok;
}

int kordo_curve_rediscretize(kordo_curve &curve, int end)
{
    const curve_geometry g = curve_read_geometry(curve);
    const double end_zone2 = square(1e-3 * std::max(g.size, g.diagonal));
    const int first = curve.first_sample, last = curve.last_sample;
    const int step = end == kordo_first_end ? 1 : -1, moved = end == kordo_first_end ? first : last;
    const int other = end == kordo_first_end ? last : first;
    if (moved == other)
        return status_ok;
    int k = moved + step;
    while (k != other && length2(curve.samples[k].xyz - curve.samples[moved].xyz) < end_zone2)
        k += step;
    if (std::abs(k - moved) >= 4)
        return status_ok;
    const curve_sample first_end = curve.samples[first], last_end = curve.samples[last];
    if (k == other && !(curve.flags & kordo_curve_shifted)) {
        int done = 0; // the curve keeps its samples when it can't be sampled anew
        return sample_between(g, curve, first_end, last_end, done);
    }

    buffer<curve_sample> samples;
    TRY(samples.reserve(last - first + 10));
    end_writer writer = {samples,
                         first_end.xyz,
                         last_end.xyz,
                         end_zone2,
                         square(1e-5 * std::min(g.size, g.diagonal)),
                         square(1e-5 * curve.face->uv_diagonal)};
    const int kept_from = end == kordo_first_end ? k + 1 : first, kept_to = end == kordo_first_end ? last : k;
    const auto keep_rest = [&] {
        for (int i = kept_from; i <= kept_to; i++)
            TRY(samples.append(curve.samples[i]));
        return status_ok;
    };
    if (end == kordo_first_end) {
        TRY(samples.append(first_end));
        TRY(refine_gap(g, curve, curve.samples[k], writer));
        TRY(keep_rest());
    } else {
        TRY(keep_rest());
        TRY(refine_gap(g, curve, last_end, writer));
    }
    return take_samples(curve, samples);
}
