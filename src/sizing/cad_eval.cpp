// Surface differential geometry that stands singular places: poles, collapsed sides and badly parametrised corners.
// When the derivatives at a place are not to be trusted, those of the first good place around it are taken, found by
// steps in eight directions of the parameter plane.
#include "sizing/cad_eval.h"

#include "sizing/cad_properties.h"
#include "sizing/process.h"

#include <algorithm>

constexpr int search_steps = 10;
constexpr double face_search_step = 0.001; // of the parameter box
constexpr double point_search_step = 0.01; // the same for the face mesher's record
constexpr vec2 search_directions[8] = {{1, 0}, {-1, 0}, {0, 1}, {0, -1}, {-1, -1}, {-1, 1}, {1, -1}, {1, 1}};

static double *out(vec3 *v)
{
    return v ? v->data() : nullptr;
}

int cad_eval_face_surface(orvel_cad_face *face, const vec2 &uv, vec3 *point, vec3 *su, vec3 *sv, vec3 *suu, vec3 *suv,
                          vec3 *svv)
{
    if (orvel_cad_face_surface(face, uv.data(), out(point), out(su), out(sv), out(suu), out(suv), out(svv)) == 0)
        return status_ok;
    vec2 inside = uv;
    (void)orvel_cad_face_check_point_parametric_range(face, inside.data(), 0);
    return orvel_cad_face_surface(face, inside.data(), out(point), out(su), out(sv), out(suu), out(suv), out(svv));
}

int cad_eval_face_point(orvel_cad_face *face, const vec2 &uv, vec3 &point)
{
    return cad_eval_face_surface(face, uv, &point, nullptr, nullptr, nullptr, nullptr, nullptr);
}

bool cad_eval_derivatives_degenerate(const vec3 &su, const vec3 &sv)
{
    const double a = dot(su, su), b = dot(su, sv), c = dot(sv, sv);
    const double null = 1e-20 * std::max({a, std::abs(b), c});
    if (!(null > 0) || a < null || c < null) // a NaN is no tangent plane either
        return true;
    const double gram = std::abs(a > std::abs(b) ? c - b * b / a : b - a * c / b);
    return !(gram >= null) || !(length2(cross(su, sv)) > 0);
}

// Whether a squared length lies beyond 700 times or below 0.07 times the usual length.
static bool departs(double squared, double usual)
{
    return usual != 0 && (squared > 490000 * usual || squared < 0.0049 * usual);
}

bool cad_eval_derivatives_irregular(const vec3 &su, const vec3 &sv, double du2, double dv2)
{
    return departs(dot(su, su), du2) || departs(dot(sv, sv), dv2);
}

// Whether a second derivative lies far from the mean over the face, given how much it varies there; short ones are
// good, and so is what rounding makes of long ones.
static bool second_departs(const vec3 &second, double mean, double spread)
{
    const double squared = dot(second, second), off = std::abs(squared - mean);
    return mean != 0 && squared > 0.01 && off > 0.1 * std::max(mean, 1.0) && off > 10 * spread;
}

bool cad_eval_derivatives_inconsistent(const surface_derivatives &at, const dcm_surface_measures &measures)
{
    return cad_eval_derivatives_irregular(at.su, at.sv, measures.du2, measures.dv2) ||
           second_departs(at.suu, measures.duu2, measures.duu2_spread) ||
           second_departs(at.suv, measures.duv2, measures.duv2_spread) ||
           second_departs(at.svv, measures.dvv2, measures.dvv2_spread);
}

static int evaluate(const dcm_face &face, const vec2 &uv, surface_derivatives &at)
{
    return cad_eval_face_surface(face.cad, uv, nullptr, &at.su, &at.sv, &at.suu, &at.suv, &at.svv);
}

// Walks away from uv in eight directions at once, until `accept` says that a place is good. A direction ends where it
// leaves the parameter box. `accept` answers 1 to stop, 0 to go on or a failure.
template <class function>
static int search_around(const vec2 &uv, const vec2 &step, const vec2 &min, const vec2 &max, function &&accept)
{
    bool closed[8] = {false};
    for (int k = 1; k <= search_steps; k++) {
        for (int d = 0; d < 8; d++) {
            if (closed[d])
                continue;
            const vec2 at{uv.x + k * search_directions[d].x * step.x, uv.y + k * search_directions[d].y * step.y};
            if (at.x < min.x || at.x > max.x || at.y < min.y || at.y > max.y) {
                closed[d] = true;
                continue;
            }
            TRY(accept(at));
        }
    }
    return status_ok;
}

int cad_eval_face_derivatives(const dcm_face &face, const vec2 &uv, surface_derivatives &at, bool &regular)
{
    const auto good = [&] {
        return !cad_eval_derivatives_degenerate(at.su, at.sv) && !cad_eval_derivatives_inconsistent(at, face.measures);
    };
    regular = true;
    if (evaluate(face, uv, at) == 0) {
        if (good())
            return status_ok;
    } else {
        veldra_message_emit(*face.model->run, 0, "Warning error in evaluation of the CAD - 1\n");
        at = {};
    }
    const auto accept = [&](const vec2 &nearby) {
        surface_derivatives there;
        if (evaluate(face, nearby, there) != 0) {
            veldra_message_emit(*face.model->run, 0, "Warning error in evaluation of the CAD\n");
            return 0;
        }
        at = there;
        return good() ? 1 : 0;
    };
    search_around(uv, face_search_step * face.uv_extent, face.uv_min, face.uv_max, accept);
    regular = !cad_eval_derivatives_degenerate(at.su, at.sv);
    return regular ? status_ok : evaluate(face, uv, at);
}

// Fills curvature and, when wanted, direction from the derivatives.
static void find_principal_curvatures(surface_curvatures &out, bool directions)
{
    const surface_derivatives &at = out.at;
    constexpr double tiny = 1e-8; // stands for a length or determinant of 0
    const double e = dot(at.su, at.su), f = dot(at.su, at.sv), g = dot(at.sv, at.sv);
    const vec3 normal = cross(at.su, at.sv); // its length comes in below
    const double area = length(normal), per_length = 1 / (area > 0 ? area : tiny);
    const double l = per_length * dot(normal, at.suu), m = per_length * dot(normal, at.suv),
                 n = per_length * dot(normal, at.svv);
    const double gram = e * g - f * f, per_det = 1 / (gram != 0 ? gram : tiny);
    const double gauss = (l * n - m * m) * per_det;
    const double minus_sum = (2 * f * m - n * e - l * g) * per_det;
    const double root = std::sqrt(std::max(minus_sum * minus_sum - 4 * gauss, 0.0));
    out.curvature[0] = (-minus_sum - root) / 2;
    out.curvature[1] = (root - minus_sum) / 2;
    if (!directions)
        return;

    // The eigenvector of the shape operator, from the row with the larger entries.
    const double s11 = (g * l - f * m) * per_det - out.curvature[0], s12 = (g * m - f * n) * per_det;
    const double s21 = (e * m - f * l) * per_det, s22 = (e * n - f * m) * per_det - out.curvature[0];
    const bool first = std::max(std::abs(s11), std::abs(s12)) > std::max(std::abs(s21), std::abs(s22));
    const double p = first ? s11 : s21, q = first ? s12 : s22;
    vec2 &d = out.direction[0];
    if (p == 0 && q == 0)
        d = {1, 0};
    else if (std::abs(p) > std::abs(q))
        d = {-q / p, 1};
    else
        d = {1, -p / q};
    out.direction[1] = {-(f * d.x + g * d.y), e * d.x + f * d.y};
}

int cad_eval_face_curvatures(const dcm_face &face, const vec2 &uv, surface_curvatures &out)
{
    veldra_process &run = *face.model->run;
    bool regular = false;
    if (const int status = cad_eval_face_derivatives(face, uv, out.at, regular); status != 0) {
        veldra_message_emit(run, 0, "ZERO || Did not find to compute regular derivatives around the point\n");
        return status;
    }
    if (regular) {
        find_principal_curvatures(out, run.params.anisotropic());
        return status_ok;
    }
    veldra_message_emit(run, 0, "Did not succeed in computing kappa and derivatives...\n");
    out.curvature[0] = out.curvature[1] = run.params.fallback_curvature;
    out.direction[0] = {1, 0};
    out.direction[1] = {0, 1};
    return status_ok;
}

// A surface that answers no numbers has failed.
static int check_point(const vec3 &point)
{
    return std::isfinite(point.x + point.y + point.z) ? status_ok : status_error;
}

int cad_eval_get_point(mesh2d_surface_eval &at, vec3 &point)
{
    if (!(at.flags & surface_eval_has_point)) {
        TRY(at.surface(at.uv.data(), at.point.data(), nullptr, nullptr, nullptr, nullptr, nullptr, at.surface_data));
        TRY(check_point(at.point));
        at.flags |= surface_eval_has_point;
    }
    point = at.point;
    return status_ok;
}

static int evaluate(mesh2d_surface_eval &at, const vec2 &uv, bool second, vec3 &point)
{
    TRY(at.surface(uv.data(), point.data(), at.su.data(), at.sv.data(), second ? at.suu.data() : nullptr,
                   second ? at.suv.data() : nullptr, second ? at.svv.data() : nullptr, at.surface_data));
    return check_point(point);
}

int cad_eval_find_regular_point(mesh2d_surface_eval &at, int second_derivatives, int &found)
{
    const bool second = second_derivatives != 0;
    const auto good = [&] {
        return !cad_eval_derivatives_degenerate(at.su, at.sv) &&
               !cad_eval_derivatives_irregular(at.su, at.sv, at.du2, at.dv2);
    };
    // The record keeps the point of its own uv, or none where the surface refuses it.
    vec3 point;
    if (evaluate(at, at.uv, second, point) == 0) {
        at.point = point;
        at.flags |= surface_eval_has_point;
    } else {
        at.su = at.sv = {};
    }
    found = good();
    if (found)
        return status_ok;
    const auto accept = [&](const vec2 &nearby) {
        if (const int status = evaluate(at, nearby, second, point); status != 0)
            return status == 1 ? status_error : status;
        return good() ? 1 : 0;
    };
    const vec2 step{point_search_step * at.du, point_search_step * at.dv};
    const int status = search_around(at.uv, step, {at.umin, at.vmin}, {at.umax, at.vmax}, accept);
    if (status != 0 && status != 1)
        return status;
    found = !cad_eval_derivatives_degenerate(at.su, at.sv);
    return found ? status_ok : evaluate(at, at.uv, second, point);
}

int cad_eval_get_derivatives(mesh2d_surface_eval &at, vec3 &su, vec3 &sv)
{
    if (!(at.flags & surface_eval_has_derivatives)) {
        int found = 0;
        TRY(cad_eval_find_regular_point(at, 0, found));
        at.flags |= surface_eval_has_derivatives;
    }
    su = at.su;
    sv = at.sv;
    return status_ok;
}

int size_curvature_at_point(const dcm_face &face, mesh2d_surface_eval &at, surface_curvatures &out)
{
    veldra_process &run = *face.model->run;
    if (!(at.flags & surface_eval_has_second_derivatives)) {
        int found = 0;
        if (const int status = cad_eval_find_regular_point(at, 1, found); status != 0) {
            veldra_message_format(run, "The surface of the CAD face with id %ld has no curvature near u = %g and v = %g\n",
                                  cad_known_id(face.cad), at.uv.x, at.uv.y);
            return status;
        }
        at.flags |= surface_eval_has_derivatives | surface_eval_has_second_derivatives;
    }
    out.at = {at.su, at.sv, at.suu, at.suv, at.svv};
    find_principal_curvatures(out, run.params.anisotropic());
    return status_ok;
}
