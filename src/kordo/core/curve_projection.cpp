// New points of a curve. A CAD gives a curve twice, as a function in the parameter plane of a face and as one in space,
// and the two need not agree. The point in space counts, since all faces along the curve share it: it is projected onto
// the surface, or the uv curve is taken where it leads to the same point. Where neither agrees well, the better one is
// taken within wider and wider bounds.
#include "foundation/geometry.h"
#include "kordo/core/curve_geometry.h"
#include "kordo/core/curve_sampling.h"

// Distances at which the definitions of a curve count as one point.
constexpr double precise = 1e-5;        // of the face's size or the model's diagonal
constexpr double largest_rest = 0.1;    // of the step in the parameter plane: a last correction, without an evaluation
constexpr double part_of_step = 0.3;    // and never more than this part of the step that is divided
constexpr double without_length = 1e-9; // of the model's diagonal: steps that are nothing but rounding

constexpr int attempts = 11;        // to place a sample well between two others
constexpr int patient_attempt = 7;  // from which on projections get more steps
constexpr int poor_attempts = 3;    // that end with nothing better than a last resort
constexpr double divergence = 1.71; // growth of the imbalance at which the search ends

static bool is_finite(const vec2 &p)
{
    return std::isfinite(p.x) && std::isfinite(p.y);
}

static bool is_finite(const vec3 &p)
{
    return std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z);
}

// ---- Points of a curve ----

curve_geometry curve_read_geometry(const kordo_curve &curve)
{
    curve_geometry g;
    g.face = curve.face;
    (void)surface_get_reach(curve.face->cad_face, g.reach); // without one it is endless
    g.edge = curve.cad_edge;
    g.size = curve.face->size;
    g.diagonal = curve.face->model->diagonal;
    double tmin = 0, tmax = 0;
    if (orvel_cad_edge_get_range(g.edge, &tmin, &tmax) == status_ok)
        g.t_range = tmax - tmin;
    int32_t well_defined = 0;
    if (orvel_cad_edge_get_wdef(g.edge, &well_defined) == status_ok)
        g.well_defined = well_defined;
    if (orvel_cad_edge_get_curve3d(g.edge, &g.curve3d, &g.curve3d_data) != status_ok)
        g.curve3d = nullptr;
    return g;
}

bool curve_sample_on_face(const curve_geometry &g, double t, curve_sample &sample)
{
    sample.t = t;
    return orvel_cad_edge_curve(g.edge, t, sample.uv.data(), nullptr, nullptr) == status_ok && is_finite(sample.uv) &&
           surface_point(g.face->cad_face, sample.uv, sample.xyz) == status_ok && is_finite(sample.xyz);
}

bool curve_point_in_space(const curve_geometry &g, double t, vec3 &p, int *status)
{
    const int answer = g.curve3d(t, p.data(), g.curve3d_data);
    if (status)
        *status = answer;
    return answer == status_ok && is_finite(p);
}

// ---- Steps ----

bool kordo_segment_needs_enhanced_refinement(const curve_sample &a, const curve_sample &b, double uv_sum2,
                                             const kordo_curve &curve)
{
    return kordo_segment_needs_refinement(curve_read_geometry(curve), a, b, uv_sum2, enhanced_step);
}

// ---- Samples between two others ----

namespace
{

struct candidate {
    curve_sample sample;
    double gap2 = INFINITY; // between its place on the face and its place in space
};

// The search for a sample between a and b.
struct midsample_search {
    const curve_geometry &g;
    const curve_sample &a, &b;
    double precise2, projected2, relaxed2, last_resort2;
};

} // namespace

// Moves `c` to the foot of p, the curve's point, on the face. `settled` tells that there is none nearer.
static inline bool project(const midsample_search &s, const vec3 &p, int most_steps, bool persist, candidate &c,
                           bool &settled)
{
    surface_projection how;
    how.reach = &s.g.reach;
    how.near[0] = &s.a.uv;
    how.near[1] = &s.b.uv;
    how.max_steps = most_steps;
    how.stop_without_gain = !persist;
    how.near_enough2 = s.last_resort2;
    vec3 foot;
    if (surface_newton_project(s.g.face->cad_face, p, c.sample.uv, foot, s.projected2, &how) != status_ok)
        return false;
    c.gap2 = how.residual;
    settled = how.settled;
    if (length2(how.rest) < square(largest_rest) * length2(s.b.uv - s.a.uv)) // more says nothing: a pole is near
        c.sample.uv += how.rest;
    return true;
}

// Tells that the definitions of the curve lie further apart than they should.
static void report_relaxation(const midsample_search &s, bool on_face, bool projected, double face_gap2,
                              double projection_gap2)
{
    const kordo_face &face = *s.g.face;
    const double usual = 1e-4 * s.g.diagonal, usual2 = usual * usual;
    if (!on_face) {
        kordo_trace(*face.model, 20,
                    " locally relaxing rprecision @%ld to work around discretization failure : %e : %e -> %e %e\n",
                    face.face_id, projection_gap2, s.precise2, usual2, s.relaxed2);
        return;
    }
    const char *which = !projected ? "precision" : projection_gap2 > face_gap2 ? "krprecision" : "rkprecision";
    kordo_trace(*face.model, 20,
                " locally relaxing %s @%ld to work around discretization failure : %e %e : %e -> %e %e\n", which,
                face.face_id, face_gap2, projected ? projection_gap2 : -1, s.precise2, usual2, s.relaxed2);
}

// Where the foot of the 3D curve's point is sought: between the two samples when these lie close.
static vec2 likely_uv(const midsample_search &s, double t)
{
    const curve_speeds *speeds = s.g.speeds;
    if (speeds && s.b.t - s.a.t > 2 * speeds->step)
        return speeds->uv_at(t);
    const double part = s.b.t - s.a.t > 0 ? (t - s.a.t) / (s.b.t - s.a.t) : 0;
    return s.a.uv + part * (s.b.uv - s.a.uv);
}

// The sample at t; false when the definitions disagree too much. `c` then holds the best that there is.
static inline bool find_at(const midsample_search &s, double t, int attempt, candidate &c)
{
    candidate on_face;
    on_face.sample.t = t;
    if (!s.g.curve3d) {
        if (curve_sample_on_face(s.g, t, on_face.sample))
            on_face.gap2 = 0;
        c = on_face;
        return c.gap2 == 0;
    }
    vec3 p;
    if (!curve_point_in_space(s.g, t, p))
        return false;
    const auto follow_uv_curve = [&] {
        if (curve_sample_on_face(s.g, t, on_face.sample))
            on_face.gap2 = length2(on_face.sample.xyz - p);
        on_face.sample.xyz = p;
        c = on_face;
        return c.gap2 <= s.precise2;
    };
    if (s.g.well_defined && follow_uv_curve())
        return true;
    candidate foot = {{t, likely_uv(s, t), p}, INFINITY};
    bool settled = false, projected = project(s, p, 2, false, foot, settled);
    if (foot.gap2 <= s.projected2) {
        c = foot;
        return true;
    }
    if (!s.g.well_defined && follow_uv_curve())
        return true;
    if (on_face.gap2 < 0.99 * foot.gap2) {
        foot.sample.uv = on_face.sample.uv; // the better start
        settled = false;
    }
    if (!settled)
        projected = project(s, p, attempt < patient_attempt ? 21 : 71, true, foot, settled);
    if (foot.gap2 <= s.projected2) {
        kordo_trace(*s.g.face->model, 20, " lcrp @%ld \n", s.g.face->face_id);
        c = foot;
        return true;
    }
    c = foot.gap2 > on_face.gap2 ? on_face : foot;
    if (!(c.gap2 < s.relaxed2))
        return false;
    report_relaxation(s, on_face.gap2 < INFINITY, projected, on_face.gap2, foot.gap2);
    return true;
}

// Tells where a sample was put, or at the end, with `attempt` -1, that none lies well. `sum2` is the sum of its squared
// distances from a and b.
static void report_placement(const midsample_search &s, const curve_sample &m, int attempt, double low, double high,
                             double sum2)
{
    const kordo_model &model = *s.g.face->model;
    const curve_sample &a = s.a, &b = s.b;
    const double to_a2 = length2(m.xyz - a.xyz), to_b2 = length2(b.xyz - m.xyz);
    if (attempt >= 0)
        kordo_trace(model, 100,
                    " mpoint it %ld : (%e | %e, %e | %e, %e, %e) -> (%e | %e, %e | %e, %e, %e) : (%e | %e, %e | %e, "
                    "%e, %e) |  %e %e - %e %e \n",
                    attempt, a.t, a.uv.x, a.uv.y, a.xyz.x, a.xyz.y, a.xyz.z, b.t, b.uv.x, b.uv.y, b.xyz.x, b.xyz.y,
                    b.xyz.z, m.t, m.uv.x, m.uv.y, m.xyz.x, m.xyz.y, m.xyz.z, to_a2, to_b2, low * sum2, high * sum2);
    else
        kordo_trace(model, 100,
                    " no mpoint found : (%e, %e, %e, %e, %e) -> (%e, %e, %e, %e, %e) : (%e, %e, %e, %e, %e) |  %e %e - "
                    "%e %e \n",
                    a.uv.x, a.uv.y, a.xyz.x, a.xyz.y, a.xyz.z, b.uv.x, b.uv.y, b.xyz.x, b.xyz.y, b.xyz.z, m.uv.x,
                    m.uv.y, m.xyz.x, m.xyz.y, m.xyz.z, to_a2, to_b2, low * sum2, high * sum2);
}

// The first sample that can be had between t_low and t_high, which it moves up on the way. Where the curve lies off its
// face all around, that is the one in the middle.
static bool find_first(const midsample_search &s, kordo_curve &curve, double &t_low, double t_high, int &attempt,
                       candidate &c)
{
    candidate poor;
    for (int poor_count = 0; attempt < attempts; attempt++) {
        if (find_at(s, 0.5 * (t_low + t_high), attempt, c))
            return true;
        kordo_trace(*s.g.face->model, 20, "Curve discretization failure (%ld %ld)\n", attempt, 0);
        if (c.gap2 < s.last_resort2 && poor_count++ == 0)
            poor = c;
        if (poor_count == poor_attempts)
            break;
        t_low += 0.1 * (t_high - t_low);
    }
    curve.midsample_adapt_count++;
    c = poor;
    return poor.gap2 < INFINITY;
}

int curve_find_midsample(const curve_geometry &g, kordo_curve &curve, const curve_sample &a, const curve_sample &b,
                         double low, double middle, double high, curve_sample &found, double &gap2)
{
    found = a;
    if (a.t == b.t)
        return midsample_none;
    const double precise2 = square(precise * std::min(g.size, g.diagonal));
    const double projected2 = std::min(precise2, square(part_of_step) * length2(b.xyz - a.xyz));
    const midsample_search s = {
        g, a, b, precise2, projected2, square(relaxed_gap * g.diagonal), square(last_resort * g.diagonal)};

    double t_low = a.t, t_high = b.t, sum2 = 0;
    int attempt = 0;
    candidate c;
    if (!find_first(s, curve, t_low, t_high, attempt, c)) {
        report_placement(s, found, -1, low, high, sum2);
        return midsample_none;
    }
    double uv_before = INFINITY, xyz_before = INFINITY;
    while (true) {
        found = c.sample;
        gap2 = c.gap2;
        const double to_a2 = length2(found.xyz - a.xyz);
        sum2 = to_a2 + length2(b.xyz - found.xyz);
        if (sum2 < square(without_length * g.diagonal))
            return midsample_good; // at a pole, where only rounding tells the points apart
        const bool well_placed = to_a2 >= low * sum2 && to_a2 <= high * sum2;
        if (well_placed && xyz_before == INFINITY) // the first one: nothing diverges yet
            return midsample_good;
        const double uv_to_a2 = length2(found.uv - a.uv), uv_to_b2 = length2(b.uv - found.uv);
        const double uv_imbalance = std::abs(uv_to_a2 - middle * (uv_to_a2 + uv_to_b2));
        const double xyz_imbalance = std::abs(to_a2 - middle * sum2);
        if (uv_imbalance > divergence * uv_before && xyz_imbalance > divergence * xyz_before) {
            kordo_trace(*g.face->model, 100, "ada %ld :  %e %e | %e %e | %e\n", attempt, uv_imbalance, uv_before,
                        xyz_imbalance, xyz_before, middle);
            break;
        }
        uv_before = uv_imbalance;
        xyz_before = xyz_imbalance;
        if (well_placed)
            return midsample_good;
        (to_a2 < low * sum2 ? t_low : t_high) = found.t;
        report_placement(s, found, attempt, low, high, sum2);
        if (++attempt >= attempts) {
            report_placement(s, found, -1, low, high, sum2);
            break;
        }
        if (!find_at(s, 0.5 * (t_low + t_high), attempt, c)) {
            kordo_trace(*g.face->model, 20, "Curve discretization failure (%ld %ld)\n", attempt, 0);
            return midsample_poor;
        }
    }
    curve.midsample_adapt_count++;
    return midsample_poor;
}

int kordo_curve_compute_midsample(kordo_curve &curve, const curve_sample &a, const curve_sample &b, double low,
                                  double middle, double high, curve_sample &found)
{
    double gap2 = 0;
    return curve_find_midsample(curve_read_geometry(curve), curve, a, b, low, middle, high, found, gap2);
}

double kordo_curve_max_chord_deviation(const kordo_curve &curve)
{
    if (curve.samples.empty())
        return 0;
    const vec3 &a = kordo_curve_end(curve, kordo_first_end).xyz, &b = kordo_curve_end(curve, kordo_last_end).xyz;
    double largest = 0, t = 0;
    for (int k = curve.first_sample; k <= curve.last_sample; k++)
        largest = std::max(largest, point_segment_dist2(curve.samples[k].xyz, a, b, t));
    return largest;
}
