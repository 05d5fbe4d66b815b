// Where the apex over an edge of the front goes: an equilateral first guess in the metrics of the edge's ends, then
// corrected until both new edges have unit length along the surface. At the end the lengths of the plane are compared
// with those in space, which tells a parameterisation too distorted for its metric.
#include "facemesh/triangles/front.h"

#include <cmath>

constexpr double sqrt3_over_2 = 0.86602540378;
constexpr double sqrt3_over_4 = 0.4330127018922193;
constexpr double apex_limit = 1.4142135623730951; // length of the edges to an existing apex
constexpr double strict_apex_limit = 1.0;         // the same when a size is a bound and not an aim
constexpr double least_share = 1e-4;              // of the area over an edge that a good point has, for any point
constexpr double flat_share = 0.1;                // the same over an edge that stays
constexpr double halving_tolerance = 0.3;         // of the lengths to a point that cuts an inner edge in two
constexpr double same_length = 0.0001;            // between the plane and space
constexpr double lost_deviation = 3.0;            // of the two lengths, beyond which a point is worse than none

struct placement_limits {
    int iterations;
    double length_tolerance, surface_tolerance;
};
constexpr placement_limits usual_limits = {10, 0.1, 0.3};
constexpr placement_limits fine_limits = {40, 0.01, 0.03};

int mesh2d_vertex_end(mesh2d &mesh, int vertex, bool with_metric, mesh2d_length_end &end)
{
    end.uv = mesh.points[vertex].uv;
    end.xyz = mesh.points[vertex].xyz;
    if (with_metric)
        TRY(mesh2d_vertex_metric2d(mesh, vertex, end.metric));
    return mesh2d_vertex_size(mesh, vertex, end.size);
}

// Whether a point lies over an edge in the plane and behind it in space, where the edge cuts off a bend of the surface.
static bool is_behind(mesh2d &mesh, const mesh2d_front_point &point, const vec3 &foot, const vec3 &edge)
{
    constexpr double widest_bend = 0.15; // height of an arc over its chord, from which no mesh is that coarse
    const vec3 up = point.xyz - foot;
    if (length2(up) > widest_bend * widest_bend * length2(edge))
        return false;
    if (const vec2 uv = to_real(mesh, point.uv); mesh.eval.uv.x != uv.x || mesh.eval.uv.y != uv.y)
        surface_eval_move(mesh.eval, uv);
    vec3 su, sv;
    return mesh.eval.surface && cad_eval_get_derivatives(mesh.eval, su, sv) == status_ok &&
           dot(cross(edge, up), cross(su, sv)) < 0;
}

int mesh2d_height_over_edge(mesh2d &mesh, const mesh2d_front_point &point, int a, int b, double &height)
{
    height = INFINITY;
    const vec3 &start = mesh.points[a].xyz, d = mesh.points[b].xyz - start;
    const double part = dot(point.xyz - start, d) / length2(d);
    if (!(part > 0 && part < 1))
        return status_ok;
    if (is_behind(mesh, point, start + part * d, d)) {
        height = 0;
        return status_ok;
    }
    mesh2d_size size; // of the edge there: that of the point may be much larger, past a boundary layer
    TRY(mesh2d_vertex_size(mesh, part < 0.5 ? a : b, size));
    TRY(mesh2d_length_3d(mesh, point.xyz, point.size, start + part * d, size, height));
    const int *middle = mesh.midpoints.heads.empty() ? nullptr : hash_value(mesh.midpoints, {a, b});
    if (!middle || *middle < 0)
        return status_ok;
    double distance; // the edge will be bent there
    TRY(mesh2d_length_3d(mesh, point.xyz, point.size, mesh.points[*middle].xyz, size, distance));
    height = std::min(height, distance);
    return status_ok;
}

// ---- Places at a length ----

vec2 mesh2d_polyline_place(const mesh2d_length_polyline &polyline, float mesh2d_length_sample::*length, double wanted,
                           const vec2 &start, const vec2 &end)
{
    const buffer<mesh2d_length_sample> &samples = polyline.samples;
    const double total = samples.back().*length;
    if (total == wanted)
        return end;
    if (total < wanted)
        return start + (end - start) * (total > 0 ? wanted / total : wanted);
    int k = 1;
    while (k < samples.count - 1 && !(samples[k].*length > wanted))
        k++;
    const double before = samples[k - 1].*length, after = samples[k].*length;
    return samples[k - 1].uv + (samples[k].uv - samples[k - 1].uv) * ((wanted - before) / (after - before));
}

void mesh2d_polyline_unit_point(const mesh2d_length_polyline &polyline, const vec2 &start, const vec2 &end, vec2 &uv)
{
    uv = mesh2d_polyline_place(polyline, &mesh2d_length_sample::length_2d, 1, start, end);
}

void mesh2d_polyline_unit_point_3d(const mesh2d_length_polyline &polyline, const vec2 &start, const vec2 &end, vec2 &uv)
{
    uv = mesh2d_polyline_place(polyline, &mesh2d_length_sample::length_3d, 1, start, end);
}

// ---- First guesses ----

static double determinant(const mesh2d_metric2d &m)
{
    return m.m11 * m.m22 - m.m12 * m.m12;
}

// Along the normal of the edge, by the mean size there, or by twice that.
static void mesh2d_frontal_apex_isotropic(const vec2 &a, const mesh2d_metric2d &metric_a, const vec2 &b,
                                          const mesh2d_metric2d &metric_b, vec2 &apex, int doubled)
{
    const vec2 d = b - a;
    const double edge = length(d);
    const vec2 normal = edge > 0 ? vec2{-d.y / edge, d.x / edge} : vec2{};
    const double height =
        (mesh2d_size_along(metric_a, normal) + mesh2d_size_along(metric_b, normal)) * (doubled ? 1 : 0.5);
    apex = 0.5 * (a + b) + sqrt3_over_2 * height * normal;
}

void mesh2d_frontal_apex(const vec2 &a, const mesh2d_metric2d &metric_a, const vec2 &b, const mesh2d_metric2d &metric_b,
                         vec2 &apex)
{
    const double det_a = determinant(metric_a), det_b = determinant(metric_b);
    if (!(det_a > 0) || !(det_b > 0)) {
        mesh2d_frontal_apex_isotropic(a, metric_a, b, metric_b, apex, 0);
        return;
    }
    const double fa = 1 / std::sqrt(det_a), fb = 1 / std::sqrt(det_b);
    const double s11 = fa * metric_a.m11 + fb * metric_b.m11;
    const double s12 = fa * metric_a.m12 + fb * metric_b.m12;
    const double s22 = fa * metric_a.m22 + fb * metric_b.m22;
    const vec2 d = b - a;
    apex = a + 0.5 * d + sqrt3_over_4 * vec2{-s12 * d.x - s22 * d.y, s11 * d.x + s12 * d.y};
}

// Over the middle of the edge by twice the height of a triangle with sides of length 1. In a slanted metric that is not
// along the normal of the plane.
static vec2 high_over_edge(const mesh2d_length_end ends[2])
{
    const mesh2d_length_end &a = ends[0], &b = ends[1];
    vec2 apex;
    const double edge = mesh2d_length_2d(a.uv, a.metric, b.uv, b.metric);
    if (!(determinant(a.metric) > 0) || !(determinant(b.metric) > 0) || !(edge > 0)) {
        mesh2d_frontal_apex_isotropic(a.uv, a.metric, b.uv, b.metric, apex, 1);
        return apex;
    }
    mesh2d_frontal_apex(a.uv, a.metric, b.uv, b.metric, apex);
    const vec2 middle = 0.5 * (a.uv + b.uv);
    return middle + 2 / edge * (apex - middle);
}

// ---- Existing apex ----

// Whether the inner triangle's third vertex can serve as the apex.
static bool mesh2d_frontal_existing_apex(mesh2d &mesh, const mesh2d_front_candidate &candidate,
                                         const mesh2d_length_end ends[2], int &vertex)
{
    const double limit = mesh.max_size != 0 || mesh.respect_chordal_error != 0 ? strict_apex_limit : apex_limit;
    vertex = 0;
    for (int v : mesh.triangles[candidate.inner_triangle].vertices)
        if (v != candidate.a && v != candidate.b)
            vertex = v;
    // A metric may say nothing of lengths across the surface, and then only the plane tells an edge through a thin body
    // from a short one.
    const bool anisotropic = mesh.flags & mesh2d_anisotropic;
    mesh2d_length_end apex;
    if (!vertex || mesh2d_vertex_end(mesh, vertex, anisotropic, apex) != status_ok)
        return false;

    constexpr double far = 2; // straight lengths over the limit from which no way along the surface is short enough
    for (int i = 0; i < 2; i++) {
        double straight;
        if (mesh2d_length_3d(mesh, ends[i].xyz, ends[i].size, apex.xyz, apex.size, straight) != status_ok ||
            straight > far * limit || mesh2d_surely_farther(mesh, ends[i], apex, limit))
            return false;
    }

    mesh2d_length_polyline &polyline = mesh.polylines[0];
    const uint8_t flags = polyline.flags;
    if (!anisotropic)
        polyline.flags &= static_cast<uint8_t>(~mesh2d_polyline_length_2d);
    const auto near = [&](const mesh2d_length_end &end) {
        return mesh2d_integrate_length(mesh, end, apex, polyline) == status_ok &&
               polyline.samples.back().length_3d < limit;
    };
    const bool serves = near(ends[0]) && near(ends[1]);
    polyline.flags = flags;
    return serves;
}

// ---- Placement ----

// Moves the point of a candidate and measures the edges to it. Both polylines hold them afterwards.
static int move_and_measure(mesh2d &mesh, const mesh2d_length_end ends[2], mesh2d_front_point &point, const vec2 &uv)
{
    point.uv = uv;
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, uv, &point.metric, point.size));
    TRY(mesh2d_surface_point(mesh.eval, point.xyz));
    const mesh2d_length_end end = mesh2d_front_point_end(point);
    TRY(mesh2d_integrate_length(mesh, ends[0], end, mesh.polylines[0]));
    return mesh2d_integrate_length(mesh, ends[1], end, mesh.polylines[1]);
}

// How far the longer-off of the two last lengths is from 1.
static double deviation(const mesh2d &mesh, float mesh2d_length_sample::*length)
{
    return std::max(std::fabs(mesh.polylines[0].samples.back().*length - 1),
                    std::fabs(mesh.polylines[1].samples.back().*length - 1));
}

static double deviation_2d(const mesh2d &mesh)
{
    return deviation(mesh, &mesh2d_length_sample::length_2d);
}

static double deviation_3d(const mesh2d &mesh)
{
    return deviation(mesh, &mesh2d_length_sample::length_3d);
}

// Whether the plane measures both edges as space does.
static bool lengths_agree(const mesh2d &mesh)
{
    for (const mesh2d_length_polyline &polyline : mesh.polylines) {
        const mesh2d_length_sample &last = polyline.samples.back();
        if (!(std::fabs(last.length_2d - last.length_3d) < same_length))
            return false;
    }
    return true;
}

// Whether any test of the last edge measured would find it short. They divide it once at most.
static bool is_near(const mesh2d_length_polyline &polyline)
{
    constexpr float near_length = 1.19F;
    return polyline.samples.count <= 3 && polyline.samples.back().length_3d < near_length;
}

static double area_over_edge(const mesh2d &mesh, const mesh2d_front_candidate &candidate)
{
    return signed_area(mesh.points[candidate.a].uv, mesh.points[candidate.b].uv, candidate.points[0].uv);
}

// Over an edge longer than two sizes the unit lengths meet on the edge. That does for an edge that can be swapped later
// when its halves have the right length: points from above would make edges of two sizes again and again. The surface
// may bulge over a long edge, so that the height in space is not enough: area is that of a point well over the edge.
static int is_too_flat(mesh2d &mesh, const mesh2d_front_candidate &candidate, double area, double deviation, bool &flat)
{
    const mesh2d_triangle &inner = mesh.triangles[candidate.inner_triangle];
    const int edge = third_corner(corner_of(inner, candidate.a), corner_of(inner, candidate.b));
    const int outer = candidate.outer_triangle;
    const bool stays = inner.kinds[edge] || (outer && mesh.triangles[outer].mark == mesh2d_mark_layer);
    double height;
    TRY(mesh2d_height_over_edge(mesh, candidate.points[0], candidate.a, candidate.b, height));
    const double left = area_over_edge(mesh, candidate);
    flat = left < least_share * area ||
           ((stays || deviation > halving_tolerance) && (height < mesh2d_least_height || left < flat_share * area));
    return status_ok;
}

// A point that ended flat on the edge is tried once more from twice the height. serves is 0 when that is no better.
static int retry_from_above(mesh2d &mesh, const mesh2d_length_end ends[2], mesh2d_front_point &point, bool &serves)
{
    const vec2 &a = ends[0].uv, &b = ends[1].uv;
    const double area = signed_area(a, b, point.uv);
    serves = true;
    const vec2 uv = high_over_edge(ends);
    if (!mesh2d_point_in_box(mesh, uv))
        return status_ok;
    mesh2d_front_point higher = point;
    higher.uv = uv;
    if (mesh2d_metric_at_uv(mesh, mesh.eval, uv, &higher.metric, higher.size) != status_ok ||
        mesh2d_surface_point(mesh.eval, higher.xyz) != status_ok)
        return status_ok;
    point = higher;
    const mesh2d_length_end end = mesh2d_front_point_end(point);
    TRY(mesh2d_integrate_length(mesh, ends[0], end, mesh.polylines[0]));
    TRY(mesh2d_integrate_length(mesh, ends[1], end, mesh.polylines[1]));
    serves = signed_area(a, b, uv) > area;
    return status_ok;
}

// Hands the point over to the placement by lengths in space and decides between the two places.
static int place_tightly(mesh2d &mesh, const mesh2d_length_end ends[2], mesh2d_front_candidate &candidate,
                         int &accepted)
{
    mesh2d_front_point &point = candidate.points[0];
    point.flags |= mesh2d_front_tight;
    const mesh2d_front_point kept = point;
    const auto off = [](double length_a, double length_b) { return std::fabs(length_a + length_b - 2); };
    const double before = off(mesh.polylines[0].samples.back().length_3d, mesh.polylines[1].samples.back().length_3d);
    const double area = area_over_edge(mesh, candidate);
    TRY(mesh2d_integrate_length(mesh, ends[0], ends[1], mesh.polylines[0]));
    // From end to end by way of a point is no shorter than the edge.
    const double unavoidable = std::max(mesh.polylines[0].samples.back().length_3d - 2.0, 0.0);

    int placed = 0;
    double length_a = 0, length_b = 0;
    TRY(mesh2d_frontal_tight_point(mesh, candidate, placed, length_a, length_b));
    bool better = placed && off(length_a, length_b) < before;
    if (better) {
        bool flat;
        TRY(is_too_flat(mesh, candidate, area, 0, flat)); // halves are better than nothing
        better = !flat;
    }
    if (!better && before - unavoidable <= lost_deviation) {
        point = kept;
        placed = 1;
    }
    accepted = placed;
    return status_ok;
}

// At a pole the metric is stretched without bounds and throws the guess out of the plane: the other end then serves for
// both. False when the guess stays outside.
static bool first_guess(const mesh2d &mesh, const mesh2d_length_end ends[2], vec2 &uv)
{
    const mesh2d_metric2d &a = ends[0].metric, &b = ends[1].metric;
    mesh2d_frontal_apex(ends[0].uv, a, ends[1].uv, b, uv);
    if (mesh2d_point_in_box(mesh, uv))
        return true;
    const mesh2d_metric2d &finer = determinant(a) > determinant(b) ? a : b;
    mesh2d_frontal_apex(ends[0].uv, finer, ends[1].uv, finer, uv);
    return mesh2d_point_in_box(mesh, uv);
}

static int place_apex(mesh2d &mesh, mesh2d_front_candidate &candidate, int &accepted)
{
    const placement_limits &limits = mesh.optimisation_level ? fine_limits : usual_limits;
    mesh2d_front_point &point = candidate.points[0];
    mesh2d_length_end ends[2];
    TRY(mesh2d_vertex_end(mesh, candidate.a, true, ends[0]));
    TRY(mesh2d_vertex_end(mesh, candidate.b, true, ends[1]));
    if (int apex; mesh2d_frontal_existing_apex(mesh, candidate, ends, apex)) {
        candidate.flags |= mesh2d_candidate_existing_apex;
        point.vertex = apex;
        accepted = 1;
        return status_ok;
    }

    vec2 uv;
    if (!first_guess(mesh, ends, uv))
        return status_ok;
    for (mesh2d_length_polyline &polyline : mesh.polylines)
        polyline.flags |= mesh2d_polyline_length_2d;
    TRY(move_and_measure(mesh, ends, point, uv));
    const double first_area = area_over_edge(mesh, candidate);
    int iteration = 1;
    while (iteration < limits.iterations && !(deviation_2d(mesh) <= limits.length_tolerance)) {
        vec2 from_a, from_b;
        mesh2d_polyline_unit_point(mesh.polylines[0], ends[0].uv, point.uv, from_a);
        mesh2d_polyline_unit_point(mesh.polylines[1], ends[1].uv, point.uv, from_b);
        uv = 0.5 * (from_a + from_b);
        if (!mesh2d_point_in_box(mesh, uv))
            return status_ok;
        TRY(move_and_measure(mesh, ends, point, uv));
        iteration++;
    }
    bool flat;
    TRY(is_too_flat(mesh, candidate, first_area, deviation_2d(mesh), flat));
    if (flat) {
        bool serves;
        TRY(retry_from_above(mesh, ends, point, serves));
        if (!serves)
            return status_ok;
    }

    const bool right = deviation_3d(mesh) <= limits.surface_tolerance;
    if (!lengths_agree(mesh) && !right) {
        if (mesh.tight_uv_mode)
            return place_tightly(mesh, ends, candidate, accepted);
        mesh.flags |= mesh2d_tight_suspected;
    }
    if (is_near(mesh.polylines[0]) && is_near(mesh.polylines[1]))
        point.flags |= mesh2d_front_near;
    accepted = 1;
    return status_ok;
}

int mesh2d_frontal_ideal_point(mesh2d &mesh, mesh2d_front_candidate &candidate, int &accepted)
{
    candidate.points[0].flags &= ~(mesh2d_front_tight | mesh2d_front_near);
    candidate.flags &= ~mesh2d_candidate_existing_apex;
    int placed = 0;
    if (place_apex(mesh, candidate, placed) != status_ok)
        mesh.flags |= mesh2d_surface_failed;
    else if (placed)
        accepted = 1;
    return status_ok;
}
