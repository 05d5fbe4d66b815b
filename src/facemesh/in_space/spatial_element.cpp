// How sound elements are in space, told from the places and the surface's normals at their corners.
#include "facemesh/in_space/spatial_element.h"

#include "facemesh/metric_length.h"
#include "facemesh/quality.h"

#include <algorithm>

constexpr double upright = 0.1; // cosine to the surface's normal under which a triangle counts as folded
// The ratio is 2.5 when one side is twice the other: 2 / 1 + 1 / 2.
constexpr double uneven = 2.5;  // a / b + b / a of the sides of a corner, beyond which their lengths count less

// ---- Places ----

int spatial_corners(const mesh2d &mesh, int t, int (&corners)[4])
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    // A triangle with a pair stands for half a quadrangle, so the corners of both halves come back
    // as one element, and either half gives the same four points or so many of them in the order
    // of the pair.
    if (triangle.pair) {
        mesh2d_pair_corners(mesh, t, partner_edge(triangle), corners);
        return 4;
    }
    std::copy(triangle.vertices, triangle.vertices + 3, corners);
    return 3;
}

// Reads three corners only, so a quadrangle must not be judged by it. Reference 0 means none: two
// corners that both have 0 are still different vertices.
bool spatial_is_nothing(const mesh2d &mesh, const int *corners)
{
    const int a = mesh.points[corners[0]].reference, b = mesh.points[corners[1]].reference,
              c = mesh.points[corners[2]].reference;
    return (a && (a == b || a == c)) || (b && b == c);
}

// Moves the mesh's shared evaluator to the place. Where the derivatives vanish or are parallel the
// normal is zero and the answer is still true; only a failed evaluation gives false.
bool spatial_look_at(mesh2d &mesh, const vec2 &uv, vec3 &xyz, vec3 &normal)
{
    vec3 su, sv;
    surface_eval_move(mesh.eval, to_real(mesh, uv));
    if (cad_eval_get_derivatives(mesh.eval, su, sv) != status_ok)
        return false;
    xyz = mesh.eval.point;
    normal = cross(su, sv);
    const double size = length(normal);
    normal = size > 0 ? normal / size : vec3{};
    return true;
}

bool spatial_place_corners(mesh2d &mesh, buffer<spatial_normal> &normals, spatial_element &element)
{
    for (int k = 0; k < element.count; k++) {
        const mesh2d_point &point = mesh.points[element.corners[k]];
        spatial_normal &known = normals[element.corners[k]];
        // A normal is kept by point number and found again once the point has moved in the plane.
        // A zero normal never counts as known, so such a place is evaluated each time.
        if (vec3 xyz; !(length2(known.normal) > 0) || length2(point.uv - known.uv) > 0) {
            if (!spatial_look_at(mesh, point.uv, xyz, known.normal))
                return false;
            known.uv = point.uv;
        }
        element.places[k] = point.xyz;
        element.normals[k] = known.normal;
    }
    element.is_nothing = element.count == 3 && spatial_is_nothing(mesh, element.corners);
    return spatial_find_measure(mesh, element.corners, element.count, element.measure);
}

bool spatial_make(mesh2d &mesh, buffer<spatial_normal> &normals, int t, spatial_element &element)
{
    element.count = spatial_corners(mesh, t, element.corners);
    return spatial_place_corners(mesh, normals, element);
}

// ---- Measures ----

double spatial_measure::stretched_area2(const vec3 &product) const
{
    // For the metric diag(4, 1, 1) and the product (0, 0, 1) of two unit sides along x and y, the
    // last cofactor is 4 * 1 - 0 = 4: the area doubles, as does the side along x.
    const symmetric3 &m = metric; // its cofactors turn cross products as it turns vectors
    const symmetric3 cofactors = {m.yy * m.zz - m.yz * m.yz, m.xz * m.yz - m.xy * m.zz, m.xy * m.yz - m.xz * m.yy,
                                  m.xx * m.zz - m.xz * m.xz, m.xy * m.xz - m.xx * m.yz, m.xx * m.yy - m.xy * m.xy};
    return dot(product, cofactors * product);
}

bool spatial_find_measure(mesh2d &mesh, const int *corners, int count, spatial_measure &measure)
{
    measure = {};
    if (!(mesh.flags & mesh2d_anisotropic))
        return true;
    symmetric3 &sum = measure.metric;
    for (int k = 0; k < count; k++) {
        mesh2d_size size;
        symmetric3 m;
        if (mesh2d_vertex_size(mesh, corners[k], size) != status_ok || metric_to_tensor(size.metric, m) != status_ok)
            return false;
        measure.is_stretched |= !metric_is_isotropic(size.metric);
        // The sum isn't divided by the count: a common factor cancels in the sines and in the
        // shapes.
        sum = {sum.xx + m.xx, sum.xy + m.xy, sum.xz + m.xz, sum.yy + m.yy, sum.yz + m.yz, sum.zz + m.zz};
    }
    return true;
}

// Calls visit(area, a2, b2) with the signed area of every corner, as seen from above, and the squared lengths of its
// two sides, while it answers true.
template <class visitor>
static void visit_corners(const spatial_element &element, const spatial_measure &measure, visitor visit)
{
    vec3 up;
    for (int k = 0; k < element.count; k++)
        up += element.normals[k];
    // Dividing by this size projects a corner's area onto the plane across the summed normals and,
    // where the metric stretches, scales it by the stretch of areas in that plane. Normals that
    // cancel out give 0, and then no corner is visited.
    const double size = measure.is_stretched ? length2(up) / std::sqrt(measure.area2(up)) : length(up);
    bool goes_on = size > 0 && !element.is_nothing;
    for (int k = 0, before = element.count - 1; k < element.count && goes_on; before = k++) {
        const vec3 &at = element.places[k];
        const vec3 next = element.places[k + 1 < element.count ? k + 1 : 0] - at;
        const vec3 previous = element.places[before] - at;
        goes_on = visit(0.5 * dot(cross(next, previous), up) / size, measure.length2(next), measure.length2(previous));
    }
}

// The lowest sine of a corner, negative where it is turned over. Once a value is at or under the
// limit the search stops, so the result then proves only that the limit isn't exceeded.
double spatial_worst_sine(const spatial_element &element, double limit)
{
    if (element.count == 3 && !element.is_nothing) {
        const vec3 *p = element.places, up = unit(element.normals[0] + element.normals[1] + element.normals[2]);
        const double facing = dot(unit(cross(p[1] - p[0], p[2] - p[0])), up);
        // Folded triangles rank by how far they are turned: a cosine of 0.05 gives -0.95, and one
        // fully turned over gives -2, below what a sine can reach.
        if (facing < upright && length2(up) > 0)
            return facing - 1;
    }
    double worst = 1;
    visit_corners(element, element.measure, [&](double area, double a2, double b2) {
        worst = std::min(worst, a2 * b2 > 0 ? 2 * area / std::sqrt(a2 * b2) : 0);
        return worst > limit;
    });
    return worst;
}

double spatial_worst_sine(const buffer<spatial_element> &elements, double limit)
{
    double worst = 1;
    for (int i = 0; i < elements.count && worst > limit; i++)
        worst = std::min(worst, spatial_worst_sine(elements[i], limit));
    return worst;
}

// Sums what each corner's area lacks to the least one, in plain space whatever the metric. With a
// least area of 2, a corner of 1.5 adds 0.5, or 0.25 squared, and one turned over with -1 adds 3,
// or 9.
double spatial_lacking_area(const buffer<spatial_element> &elements, double least, bool squared)
{
    double sum = 0;
    for (const spatial_element &element : elements)
        visit_corners(element, {}, [&](double area, double, double) {
            const double lack = std::max(0.0, least - area);
            sum += squared ? lack * lack : lack;
            return true;
        });
    return sum;
}

double spatial_covered_area(const buffer<spatial_element> &elements)
{
    double area = 0;
    for (const spatial_element &e : elements) {
        vec3 up;
        for (int k = 0; k < e.count; k++)
            up += e.normals[k];
        // A fan from the first corner: 0, 1, 2 and, in a quadrangle, 0, 2, 3. The parts are
        // signed, so what is turned over is subtracted.
        for (int k = 1; k + 1 < e.count && length2(up) > 0; k++)
            area += dot(cross(e.places[k] - e.places[0], e.places[k + 1] - e.places[0]), up) / (2 * length(up));
    }
    return area;
}

double spatial_distortion(const buffer<spatial_element> &elements, double limit)
{
    double sum = 0;
    for (int i = 0; i < elements.count && sum < limit; i++)
        visit_corners(elements[i], elements[i].measure, [&](double area, double a2, double b2) {
            // A right angle between equal sides has the least shape: (1 + 1) / 0.5 = 4, so it adds
            // 64.
            const double squares = a2 + b2, shape = squares / area;
            const double sides = uneven * uneven * a2 * b2, even = squares * squares;
            // Sides of 1 and 3 give 56.25 / 100, so their corner counts a little over half; at 1
            // and 2 both terms are 25 and the weight is still 1.
            const double weight = sides < even ? sides / even : 1;
            // A corner without positive area makes the sum infinite, which ends the search and
            // loses against every finite sum.
            sum += area > 0 ? weight * shape * shape * shape : INFINITY;
            return sum < limit;
        });
    return sum;
}
