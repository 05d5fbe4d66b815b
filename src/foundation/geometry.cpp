// Small geometry. The projection onto a surface is a Gauss-Newton iteration whose derivatives are kept up to date by
// Broyden's rank-one correction, so that each step costs one evaluation of the surface.
#include "foundation/geometry.h"

#include "foundation/status.h"

#include <algorithm>
#include <limits>

constexpr double infinity = std::numeric_limits<double>::infinity();

// ---- Segments ----

template <class point> static double segment_dist2(const point &p, const point &a, const point &b, double &t)
{
    const point ab = b - a;
    const double along = dot(p - a, ab);
    t = 0;
    if (along <= 0)
        return length2(a - p);
    const double ab2 = length2(ab);
    if (along < ab2 && ab2 > 0) {
        t = along / ab2;
        return length2(a + t * ab - p);
    }
    t = 1;
    return length2(b - p);
}

double point_segment_dist2(const vec3 &p, const vec3 &a, const vec3 &b, double &t)
{
    return segment_dist2(p, a, b, t);
}

double point_segment_dist2_2d(const vec2 &p, const vec2 &a, const vec2 &b, double &t)
{
    return segment_dist2(p, a, b, t);
}

// Do the ends of q lie on different sides of p0 p1, or on it?
static bool straddles(const vec2 &p0, const vec2 &p1, const vec2 &q0, const vec2 &q1, double tolerance)
{
    const double a0 = triangle_signed_area_2d(p0, p1, q0);
    const double a1 = triangle_signed_area_2d(p0, p1, q1);
    return (a0 <= tolerance && a1 >= -tolerance) || (a0 >= -tolerance && a1 <= tolerance);
}

bool segments_intersect_2d(const vec2 &p0, const vec2 &p1, const vec2 &q0, const vec2 &q1, double tolerance)
{
    if (std::min(p0.x, p1.x) - std::max(q0.x, q1.x) > tolerance ||
        std::min(q0.x, q1.x) - std::max(p0.x, p1.x) > tolerance ||
        std::min(p0.y, p1.y) - std::max(q0.y, q1.y) > tolerance ||
        std::min(q0.y, q1.y) - std::max(p0.y, p1.y) > tolerance)
        return false;
    return straddles(p0, p1, q0, q1, tolerance) && straddles(q0, q1, p0, p1, tolerance);
}

// ---- Triangles ----

double angle_cosine_3d(const vec3 &p, const vec3 &o, const vec3 &q)
{
    const vec3 u = q - o, v = p - o;
    const double norm2 = length2(u) * length2(v);
    return norm2 > 0 ? std::clamp(dot(u, v) / std::sqrt(norm2), -1.0, 1.0) : 0;
}

void triangle_unit_normal(const vec3 &a, const vec3 &b, const vec3 &c, vec3 &normal)
{
    normal = cross(c - a, b - a);
    const double norm = length(normal);
    if (norm > 0)
        normal = normal / norm;
}

double triangle_shape_quality(const vec3 &a, const vec3 &b, const vec3 &c)
{
    const double ab = length(b - a), bc = length(c - b), ca = length(a - c);
    const double area = triangle_area_3d(a, b, c);
    return area == 0 ? infinity : std::max({ab, bc, ca}) * (ab + bc + ca) * equilateral_shape / area;
}

// ---- Determinants and linear systems ----

double tetra_volume(const vec3 &p0, const vec3 &p1, const vec3 &p2, const vec3 &p3)
{
    const vec3 a = p1 - p0, b = p2 - p0, c = p3 - p0;
    return det3(a.x, b.x, c.x, a.y, b.y, c.y, a.z, b.z, c.z) * 0.16666666666666666;
}

double solve3x3(const double m[9], const vec3 &b, vec3 &x)
{
    const double determinant = det3(m[0], m[1], m[2], m[3], m[4], m[5], m[6], m[7], m[8]);
    if (determinant == 0)
        return 0;
    double rows[3][4];
    for (int i = 0; i < 3; i++) {
        std::copy_n(m + 3 * i, 3, rows[i]);
        rows[i][3] = b[i];
    }
    const auto size = [&rows](int row, int column) { return std::abs(rows[row][column]); };

    const int p = size(0, 0) > size(1, 0) && size(0, 0) > size(2, 0) ? 0 : size(1, 0) > size(2, 0) ? 1 : 2;
    int q = p == 1 ? 0 : 1; // the two rows that are left
    int r = p == 2 ? 0 : 2;
    if (rows[p][0] == 0)
        return 0;
    for (const int i : {q, r}) {
        const double factor = rows[i][0] / rows[p][0];
        for (int k = 1; k < 4; k++)
            rows[i][k] -= factor * rows[p][k];
    }
    if (!(size(q, 1) > size(r, 1)))
        std::swap(q, r);
    if (rows[q][1] == 0)
        return 0;
    const double factor = rows[r][1] / rows[q][1];
    for (int k = 2; k < 4; k++)
        rows[r][k] -= factor * rows[q][k];
    if (rows[r][2] == 0) // by rounding: as good as singular
        return 0;
    x.z = rows[r][3] / rows[r][2];
    x.y = (rows[q][3] - x.z * rows[q][2]) / rows[q][1];
    x.x = (rows[p][3] - x.z * rows[p][2] - x.y * rows[p][1]) / rows[p][0];
    return determinant;
}

bool smesh_solve_2x2_rows(const double a[6], vec2 &x, const vec3 &b, int i, int j)
{
    const double *ai = a + 2 * i, *aj = a + 2 * j;
    const double determinant = ai[0] * aj[1] - aj[0] * ai[1];
    if (determinant == 0)
        return false;
    if (ai[0] == 0) {
        x.y = b[i] / ai[1];
        x.x = (b[j] - x.y * aj[1]) / aj[0];
    } else if (aj[1] == 0) {
        x.x = b[j] / aj[0];
        x.y = (b[i] - x.x * ai[0]) / ai[1];
    } else {
        x.y = (ai[0] * b[j] - aj[0] * b[i]) / determinant;
        x.x = (b[i] - x.y * ai[1]) / ai[0];
    }
    return true;
}

bool smesh_solve_3x2_lsq(const double a[6], vec2 &x, const vec3 &b)
{
    const vec3 c0{a[0], a[2], a[4]}, c1{a[1], a[3], a[5]};
    const double c00 = dot(c0, c0), c01 = dot(c0, c1), c11 = dot(c1, c1);
    const double determinant = c00 * c11 - c01 * c01;
    if (determinant != 0 && c00 != 0) {
        const double b0 = dot(c0, b), b1 = dot(c1, b);
        x.y = (b1 * c00 - b0 * c01) / determinant;
        x.x = (b0 - x.y * c01) / c00;
        return true;
    }
    return smesh_solve_2x2_rows(a, x, b, 0, 1) || smesh_solve_2x2_rows(a, x, b, 0, 2) ||
           smesh_solve_2x2_rows(a, x, b, 1, 2);
}

// ---- Points on a surface ----

constexpr int most_steps = 50;         // of a projection
constexpr double range_margin = 0.002; // of the parametric range: so far it may swing past a border and come back
constexpr double longest_step = 10;    // of the parametric range
constexpr double nudge = 0.001;        // a step in place of one that rounding swallows
constexpr double astray = 1000;        // growth of the squared distance at which the projection gives up
constexpr int samples_a_side = 10;     // of a periodic surface

// The parametric range of a face.
struct uv_range {
    vec2 low, high;

    vec2 extent() const { return high - low; }
};

// Widened at each end by a part of its extent.
static int get_range(orvel_cad_face *face, double margin, uv_range &range)
{
    double u[2], v[2];
    TRY(orvel_cad_face_get_surface_parametric_range(face, u, v));
    const double du = margin * (u[1] - u[0]), dv = margin * (v[1] - v[0]);
    range = {{u[0] - du, v[0] - dv}, {u[1] + du, v[1] + dv}};
    return status_ok;
}

static vec2 clamp_into(const uv_range &range, const vec2 &uv)
{
    return {std::min(std::max(uv.x, range.low.x), range.high.x), std::min(std::max(uv.y, range.low.y), range.high.y)};
}

static int evaluate(orvel_cad_face *face, const vec2 &uv, vec3 &xyz)
{
    return orvel_cad_face_surface(face, uv.data(), xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr);
}

// Drops a part of absurd length from a step, and lets what would cross a border end near it.
static void limit_step(const uv_range &range, const vec2 &at, vec2 &step)
{
    const vec2 longest = longest_step * range.extent();
    for (int k = 0; k < 2; k++) {
        if (std::abs(step[k]) > longest[k])
            step[k] = 0;
        if (at[k] + step[k] < range.low[k])
            step[k] = (range.low[k] - at[k]) * 1.1;
        else if (at[k] + step[k] > range.high[k])
            step[k] = (range.high[k] - at[k]) * 0.9;
    }
}

int surface_newton_project(orvel_cad_face *face, const vec3 &p, vec2 &uv, vec3 &xyz, double tolerance2)
{
    uv_range range;
    TRY(get_range(face, range_margin, range));

    vec2 at = clamp_into(range, uv);
    vec3 s, su, sv;
    TRY(orvel_cad_face_surface(face, at.data(), s.data(), su.data(), sv.data(), nullptr, nullptr, nullptr));
    vec3 offset = s - p;
    double distance2 = length2(offset), least = distance2;
    uv = at;
    xyz = s;
    for (int iteration = 0; iteration < most_steps && distance2 > tolerance2; iteration++) {
        const double jacobian[6] = {su.x, sv.x, su.y, sv.y, su.z, sv.z};
        vec2 step;
        if (!smesh_solve_3x2_lsq(jacobian, step, -offset) || !std::isfinite(step.x) || !std::isfinite(step.y))
            break;
        if (at.x + step.x == at.x && at.y + step.y == at.y)
            step = {nudge, -nudge};
        limit_step(range, at, step);
        if (step.x == 0 && step.y == 0)
            break;

        vec2 next;
        double next_distance2 = 0;
        const auto take_step = [&] {
            next = clamp_into(range, at + step);
            const int status = evaluate(face, next, s);
            next_distance2 = length2(s - p);
            return status;
        };
        TRY(take_step());
        if (!(next_distance2 < distance2)) {
            step *= 0.1;
            TRY(take_step());
        }
        at = next;
        if (!(next_distance2 < astray * distance2))
            break;
        if (next_distance2 < least) {
            least = next_distance2;
            uv = at;
            xyz = s;
        }
        const double step2 = length2(step);
        if (step2 == 0)
            break;
        const vec3 unforeseen = (s - p - offset - step.x * su - step.y * sv) / step2;
        su += step.x * unforeseen;
        sv += step.y * unforeseen;
        offset = s - p;
        distance2 = next_distance2;
    }
    return status_ok;
}

// On a periodic surface the way to the nearest point may lead across the seam, where the projection stops. So an answer
// beside a border that isn't good enough is tried again from the other side.
static int project_across_seams(orvel_cad_face *face, const vec3 &p, vec2 &uv, vec3 &xyz, double tolerance2)
{
    TRY(surface_newton_project(face, p, uv, xyz, tolerance2));
    uv_range range;
    TRY(get_range(face, 0, range));
    vec2 opposite = uv;
    for (int k = 0; k < 2; k++) {
        const double beside = 0.01 * range.extent()[k];
        if (uv[k] < range.low[k] + beside)
            opposite[k] = range.high[k];
        else if (uv[k] > range.high[k] - beside)
            opposite[k] = range.low[k];
    }
    const vec2 first = uv;
    for (const vec2 &start : {vec2{opposite.x, first.y}, vec2{first.x, opposite.y}, opposite}) {
        if (length2(xyz - p) <= tolerance2)
            break;
        if (start.x == first.x && start.y == first.y)
            continue;
        vec2 other = start;
        vec3 other_xyz;
        TRY(surface_newton_project(face, p, other, other_xyz, tolerance2));
        if (length2(other_xyz - p) < length2(xyz - p)) {
            uv = other;
            xyz = other_xyz;
        }
    }
    return status_ok;
}

// Projects from the nearest of some points all over the surface.
static int invert_on_periodic_surface(const vec3 &p, orvel_cad_face *face, const vec2 &period, double &distance2,
                                      vec2 &uv)
{
    uv_range range;
    TRY(get_range(face, 0, range));
    const vec2 origin{std::isfinite(range.low.x) ? range.low.x : 0, std::isfinite(range.low.y) ? range.low.y : 0};
    double nearest = infinity;
    for (int i = 0; i < samples_a_side; i++) {
        for (int j = 0; j < samples_a_side; j++) {
            const vec2 sample = origin + vec2{i * period.x / (samples_a_side - 1), j * period.y / (samples_a_side - 1)};
            vec3 xyz;
            if (evaluate(face, sample, xyz) == status_ok && length2(xyz - p) < nearest) {
                nearest = length2(xyz - p);
                uv = sample;
            }
        }
    }
    if (nearest == infinity)
        return status_error;
    const double tolerance = std::max(std::min(1e-4 * period.x, 1e-4 * period.y), 1e-4);
    vec3 xyz;
    TRY(project_across_seams(face, p, uv, xyz, tolerance * tolerance));
    distance2 = length2(xyz - p);
    return status_ok;
}

int face_point_inverse(const vec3 &p, orvel_cad_face *face, const face_curves &curves, double &distance2, vec2 &uv)
{
    int32_t u_periodic = 0, v_periodic = 0;
    vec2 period;
    TRY(orvel_cad_face_get_surface_periodicity(face, &u_periodic, &v_periodic, &period.x, &period.y));
    if (u_periodic && v_periodic)
        return invert_on_periodic_surface(p, face, period, distance2, uv);

    distance2 = infinity;
    for (int i = 0; i < curves.count; i++) {
        int count = 0;
        const curve_sample *samples = curves.curve(curves.owner, i, count);
        if (count == 1 && length2(samples[0].xyz - p) < distance2) {
            distance2 = length2(samples[0].xyz - p);
            uv = samples[0].uv;
        }
        for (int k = 0; k + 1 < count; k++) {
            const curve_sample &a = samples[k], &b = samples[k + 1];
            double t = 0;
            const double d2 = point_segment_dist2(p, a.xyz, b.xyz, t);
            if (d2 < distance2) {
                distance2 = d2;
                uv = a.uv + t * (b.uv - a.uv);
            }
        }
    }
    return distance2 < infinity ? status_ok : status_error;
}
