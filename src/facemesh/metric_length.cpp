// The size metric on one face. A size in space becomes a 2x2 metric of the parameter plane through the surface's first
// derivatives; segments are measured from the metrics at their ends, or piece by piece along the surface.
#include "facemesh/metric_length.h"

#include "foundation/geometry.h"

#include <cmath>

constexpr double huge_metric = 1e30; // where the surface has no derivatives: no edge may cross the place
constexpr double shortest_interval = 1.0 / (1 << 11); // pieces this short are never split, whatever the settings
constexpr double closed_length = 1e-3; // below this the ends are one place in space, but for the errors of the CAD

// ---- Evaluation ----

void mesh2d_take_size(const double *values, bool anisotropic, aniso_metric &metric)
{
    if (anisotropic)
        std::transform(values, values + 10, metric.data(), [](double x) { return static_cast<float>(x); });
    else
        metric.size() = static_cast<float>(values[0]);
}

// Asks the size function where the record stands.
static int evaluate_size(const mesh2d &mesh, mesh2d_surface_eval &eval, mesh2d_size &size)
{
    if (mesh.size_everywhere != 0) {
        size.metric.size() = mesh.size_everywhere;
        size.flags = mesh2d_size_valid;
        return status_ok;
    }
    double values[10] = {};
    if (!mesh.size)
        return status_error;
    TRY(mesh.size(eval, values, mesh.size_data));
    mesh2d_take_size(values, mesh.flags & mesh2d_anisotropic, size.metric);
    size.flags = mesh2d_size_valid;
    return status_ok;
}

// Whether the record has derivatives, which are evaluated on the first question.
static bool has_derivatives(mesh2d_surface_eval &eval)
{
    if (eval.flags & surface_eval_has_derivatives)
        return true;
    int found = 0;
    if (!eval.surface || cad_eval_find_regular_point(eval, 0, found) != status_ok)
        return false;
    eval.flags |= surface_eval_has_derivatives;
    return true;
}

// The metric that a size induces in the real parameter plane where the evaluation record stands.
static int mesh2d_induced_metric(const mesh2d &mesh, mesh2d_surface_eval &eval, const mesh2d_size &size,
                                 mesh2d_metric2d &metric)
{
    const bool regular = has_derivatives(eval);
    const vec3 &su = eval.su, &sv = eval.sv;
    if (!(mesh.flags & mesh2d_anisotropic)) {
        const double h = static_cast<double>(isotropic_size(size)), h2 = h * h;
        metric.m11 = (regular ? dot(su, su) : 1) / h2;
        metric.m12 = regular ? dot(su, sv) / h2 : 0;
        metric.m22 = (regular ? dot(sv, sv) : 1) / h2;
        return status_ok;
    }
    if (!regular) {
        metric.m11 = metric.m22 = huge_metric;
        metric.m12 = 0;
        return status_ok;
    }
    symmetric3 m;
    TRY(metric_to_tensor(size.metric, m));
    const vec3 mu = m * su, mv = m * sv;
    metric.m11 = dot(su, mu);
    metric.m12 = dot(su, mv);
    metric.m22 = dot(sv, mv);
    return status_ok;
}

// The same in the normalised plane.
static int induced_metric(const mesh2d &mesh, mesh2d_surface_eval &eval, const mesh2d_size &size,
                          mesh2d_metric2d &metric)
{
    TRY(mesh2d_induced_metric(mesh, eval, size, metric));
    metric.m11 *= mesh.metric_scale;
    metric.m12 *= mesh.metric_scale;
    metric.m22 *= mesh.metric_scale;
    metric.flags = mesh2d_size_valid;
    return status_ok;
}

int mesh2d_evaluate_vertex_size(mesh2d &mesh, int vertex)
{
    surface_eval_move(mesh.eval, to_real(mesh, mesh.points[vertex].uv));
    mesh2d_size size;
    TRY(evaluate_size(mesh, mesh.eval, size));
    mesh2d_set_size(mesh, vertex, size);
    return status_ok;
}

int mesh2d_vertex_metric2d(mesh2d &mesh, int vertex, mesh2d_metric2d &metric)
{
    mesh2d_metric2d &kept = mesh.metrics[vertex];
    if (!(kept.flags & mesh2d_size_valid)) {
        surface_eval_move(mesh.eval, to_real(mesh, mesh.points[vertex].uv));
        mesh2d_size size = mesh2d_get_size(mesh, vertex);
        if (!(size.flags & mesh2d_size_valid)) {
            TRY(evaluate_size(mesh, mesh.eval, size));
            mesh2d_set_size(mesh, vertex, size);
        }
        TRY(induced_metric(mesh, mesh.eval, size, kept));
    }
    metric = kept;
    return status_ok;
}

int mesh2d_metric_at_uv(mesh2d &mesh, mesh2d_surface_eval &eval, const vec2 &uv, mesh2d_metric2d *metric,
                        mesh2d_size &size)
{
    surface_eval_move(eval, to_real(mesh, uv));
    TRY(evaluate_size(mesh, eval, size));
    return metric ? induced_metric(mesh, eval, size, *metric) : status_ok;
}

int mesh2d_surface_point(mesh2d_surface_eval &eval, vec3 &xyz)
{
    return eval.surface ? cad_eval_get_point(eval, xyz) : status_error;
}

// ---- Lengths from end to end ----

double mesh2d_length_2d(const vec2 &uv0, const mesh2d_metric2d &metric0, const vec2 &uv1,
                        const mesh2d_metric2d &metric1)
{
    const vec2 d = uv1 - uv0;
    return 0.5 * (mesh2d_length_in(metric0, d) + mesh2d_length_in(metric1, d));
}

int mesh2d_length_aniso(const vec3 &xyz0, const aniso_metric &metric0, const vec3 &xyz1, const aniso_metric &metric1,
                        double &length)
{
    const vec3 d = xyz1 - xyz0;
    const double distance = ::length(d);
    if (distance == 0) {
        length = 0;
        return status_ok;
    }
    const vec3 direction = d / distance;
    const float h0 = static_cast<float>(metric_size_along(metric0, direction));
    const float h1 = static_cast<float>(metric_size_along(metric1, direction));
    if (!(h0 > 0) || !(h1 > 0))
        return status_error;
    length = distance * 0.5 * (1.0 / h0 + 1.0 / h1);
    return status_ok;
}

double mesh2d_corner_measure(const vec3 &p, const vec3 &a, const vec3 &b)
{
    return angle_cosine_3d(a, p, b);
}

// ---- Integration ----

static int append_piece(mesh2d_length_polyline &polyline, const vec2 &uv, double length_2d, double length_3d)
{
    const mesh2d_length_sample &last = polyline.samples.back();
    return polyline.samples.append(
        {uv, static_cast<float>(last.length_2d + length_2d), static_cast<float>(last.length_3d + length_3d)});
}

// The piece of the segment over the interval [t0, t1] of its parameter; the hints are the places of its ends in the
// size function's background mesh.
static int integrate_piece(mesh2d &mesh, mesh2d_length_polyline &polyline, double t0, int hint0,
                           const mesh2d_length_end &end0, double t1, int hint1, const mesh2d_length_end &end1)
{
    double length_3d, length_2d = 0;
    TRY(mesh2d_length_3d(mesh, end0.xyz, end0.size, end1.xyz, end1.size, length_3d));
    if (std::isnan(length_3d))
        return status_error;

    const bool by_plane = polyline.flags & mesh2d_polyline_length_2d; // else nobody needs the surface's derivatives
    const bool divisible = (polyline.flags & mesh2d_polyline_refine) && t1 - t0 >= mesh.minimum_step &&
                           t1 - t0 > shortest_interval && !(hint0 == hint1 && hint0 != 0);
    const bool closed = length_3d < closed_length && t0 == 0 && t1 == 1; // its length shows only once it is split
    bool divided = divisible && (closed || length_3d >= mesh.integration_threshold);
    if (by_plane && !divided) {
        length_2d = mesh2d_length_2d(end0.uv, end0.metric, end1.uv, end1.metric);
        divided = divisible && length_2d >= mesh.integration_threshold;
    }
    if (!divided)
        return append_piece(polyline, end1.uv, length_2d, length_3d);

    if (!polyline.eval)
        return status_error;
    mesh2d_surface_eval &eval = *polyline.eval;
    const double t = 0.5 * (t0 + t1);
    mesh2d_length_end middle;
    middle.uv = 0.5 * (end0.uv + end1.uv);
    TRY(mesh2d_metric_at_uv(mesh, eval, middle.uv, by_plane ? &middle.metric : nullptr, middle.size));
    const int hint = eval.hint;
    TRY(mesh2d_surface_point(eval, middle.xyz));

    TRY(integrate_piece(mesh, polyline, t0, hint0, end0, t, hint, middle));
    if (polyline.samples.count >= 3 && polyline.samples.back().length_3d > 1)
        polyline.flags &= static_cast<uint8_t>(~mesh2d_polyline_refine); // the callers look no further than length 1
    return integrate_piece(mesh, polyline, t, hint, middle, t1, hint1, end1);
}

int mesh2d_integrate_length(mesh2d &mesh, const mesh2d_length_end &end0, const mesh2d_length_end &end1,
                            mesh2d_length_polyline &polyline)
{
    polyline.samples.clear();
    TRY(polyline.samples.append({end0.uv, 0, 0}));
    const uint8_t flags = polyline.flags;
    const int status = integrate_piece(mesh, polyline, 0, 0, end0, 1, 0, end1);
    polyline.flags = flags;
    return status;
}
