// Shape measures and local operators of the optimisation stages.
#include "facemesh/quality.h"

#include "facemesh/metric_length.h"
#include "facemesh/triangles/delaunay.h"

#include <algorithm>
#include <cmath>

// Rates triangles and quadrangles by longest edge times perimeter over area, and changes the mesh
// locally by swapping an edge or merging one vertex into another. The pair functions fetch the
// four corners around an edge and hand them to the quadrangle measures. Both operators first test
// the triangles that would result and alter them only when these pass. A refusal is status_ok with
// done 0, so callers must look at done as well as the status.
constexpr double equilateral = 0.14433756729740646; // sqrt(3) / 12
// Legs of 1 give 1.4142 x 3.4142 x 0.14434 / 0.5 = 1.3938, whose inverse this is; it brings a
// square to 1.
constexpr double half_square = 0.7174389352143008;  // 1 / quality of half a square
constexpr double flat_area = 1e-8;                  // in the normalised plane

// ---- Measures ----

double mesh2d_triangle_quality(const vec3 &p0, const vec3 &p1, const vec3 &p2, double area)
{
    if (area == 0)
        return INFINITY;
    const double l0 = length(p1 - p0), l1 = length(p2 - p1), l2 = length(p0 - p2);
    return std::max({l0, l1, l2}) * (l0 + l1 + l2) * equilateral / area;
}

double mesh2d_triangle_quality_2d(const vec2 &p0, const vec2 &p1, const vec2 &p2, double area)
{
    if (area == 0)
        return INFINITY;
    const double l0 = length(p1 - p0), l1 = length(p2 - p1), l2 = length(p0 - p2);
    // An equilateral triangle rates 12 / sqrt(3), about 6.93, here, so limits for the measure in
    // space don't apply.
    return std::max({l0, l1, l2}) * (l0 + l1 + l2) / area;
}

int mesh2d_triangle_normal(const vec3 &p0, const vec3 &p1, const vec3 &p2, vec3 &normal)
{
    triangle_unit_normal(p0, p1, p2, normal);
    return length2(normal) > 0;
}

int mesh2d_chordal_deviation2(mesh2d &mesh, int p, int q, double &deviation2)
{
    vec3 middle;
    // The evaluator must be moved first, since mesh2d_surface_point takes no parameters. On a unit
    // circle run through by angle, ends 90 degrees apart give 1 - 0.7071 = 0.2929, squared 0.0858.
    surface_eval_move(mesh.eval, to_real(mesh, 0.5 * (mesh.points[p].uv + mesh.points[q].uv)));
    TRY(mesh2d_surface_point(mesh.eval, middle));
    deviation2 = length2(middle - 0.5 * (mesh.points[p].xyz + mesh.points[q].xyz));
    return status_ok;
}

bool mesh2d_quad_quality_is_within(const mesh2d &mesh, int c0, int c1, int c2, int c3, double limit)
{
    // With the longest of all distances for each of them there are no roots.
    const vec3 &p0 = mesh.points[c0].xyz;
    const vec3 d1 = mesh.points[c1].xyz - p0, d2 = mesh.points[c2].xyz - p0, d3 = mesh.points[c3].xyz - p0;
    const vec3 d12 = d2 - d1, d13 = d3 - d1;
    const double longest2 =
        std::max({length2(d1), length2(d2), length2(d3), length2(d12), length2(d13), length2(d3 - d2)});
    const double area2 =
        std::min({length2(cross(d1, d2)), length2(cross(d2, d3)), length2(cross(d1, d3)), length2(cross(d12, d13))});
    // Longest times perimeter is at most three times the longest distance squared, so this errs on
    // the high side. A unit square has longest2 2 and area2 1, hence 1.243 instead of 1: a limit
    // of 1.1 gives false though the square would pass.
    const double most = half_square * 2 * equilateral * 3 * longest2;
    return most * most <= limit * limit * area2;
}

double mesh2d_quad_quality_3d(const mesh2d &mesh, int c0, int c1, int c2, int c3)
{
    // The worst triangle_shape_quality, from the six distances and with one root for all areas: the smoothing asks
    // often.
    const vec3 &p0 = mesh.points[c0].xyz;
    const vec3 d1 = mesh.points[c1].xyz - p0, d2 = mesh.points[c2].xyz - p0, d3 = mesh.points[c3].xyz - p0;
    const vec3 d12 = d2 - d1, d13 = d3 - d1;
    const double l01 = length(d1), l02 = length(d2), l03 = length(d3), l12 = length(d12), l13 = length(d13),
                 l23 = length(d3 - d2);
    double worst = 0; // squared
    const auto add = [&](double a, double b, double c, const vec3 &twice_area) {
        // The cross product is twice the area long, which the factor 2 in the return makes up for.
        // A zero area sets worst to infinity, and nothing later lowers it.
        const double longest = std::max({a, b, c}) * (a + b + c), area2 = length2(twice_area);
        worst = std::max(worst, area2 > 0 ? longest * longest / area2 : INFINITY);
    };
    add(l01, l12, l02, cross(d1, d2));
    add(l02, l23, l03, cross(d2, d3));
    add(l01, l13, l03, cross(d1, d3));
    add(l12, l23, l13, cross(d12, d13));
    return half_square * 2 * equilateral * std::sqrt(worst);
}

int mesh2d_quad_convex_uv(const mesh2d &mesh, int c0, int c1, int c2, int c3)
{
    // The halves on both sides of the diagonal c1-c3, and those of the other diagonal.
    const double a1 = signed_area(mesh, c0, c1, c3), a2 = signed_area(mesh, c1, c2, c3);
    const double b1 = signed_area(mesh, c0, c2, c3), b2 = signed_area(mesh, c0, c1, c2);
    // A dent at c0 or c2 turns a1 or a2 negative, but one at c1 or c3 shows only in b1 or b2.
    // Corners (0, 0), (0.5, 0.1), (1, 0), (0.5, 1) have b2 below 0 and both a's above, so they are
    // refused here.
    if ((b1 < flat_area || b2 < flat_area) && std::min(a1, a2) > std::min(b1, b2))
        return 0;
    return a1 >= 0 && a2 >= 0;
}

double mesh2d_pair_quad_quality(const mesh2d &mesh, int t, int edge)
{
    int c[4];
    mesh2d_pair_corners(mesh, t, edge, c);
    return mesh2d_quad_quality_3d(mesh, c[0], c[1], c[2], c[3]);
}

int mesh2d_pair_convex_uv(const mesh2d &mesh, int t, int edge)
{
    int c[4];
    mesh2d_pair_corners(mesh, t, edge, c);
    return mesh2d_quad_convex_uv(mesh, c[0], c[1], c[2], c[3]);
}

// ---- Work arrays ----

int mesh2d_alloc_quality_arrays(mesh2d &mesh)
{
    // Arrays that exist keep their size and values; to start from zero or fit a grown mesh, free
    // them first.
    if (mesh.shapes.empty())
        TRY(mesh.shapes.resize(mesh.triangles.count));
    if (mesh.point_changed.empty())
        TRY(mesh.point_changed.resize(mesh.points.count));
    return status_ok;
}

void mesh2d_free_quality_arrays(mesh2d &mesh)
{
    mesh.shapes.release();
    mesh.point_changed.release();
}

// ---- Operators ----

int mesh2d_swap_with_quality(mesh2d &mesh, int t, int edge, int &done)
{
    done = 0;
    const int n = mesh.triangles[t].neighbours[edge];
    if (!n)
        return status_ok;
    const bool paired = partner(mesh.triangles[t]) == n;
    // An edge of nonzero kind stays, unless it is the diagonal of a quadrangle.
    if (!paired && mesh.triangles[t].kinds[edge])
        return status_ok;
    int corners[4];
    mesh2d_pair_corners(mesh, t, edge, corners);
    const int a = corners[0], b = corners[1], d = corners[2], c = corners[3];
    // The flip turns a-b-c and b-d-c into a-d-c and a-b-d. A nearly flat result is refused only
    // when the present pair has a larger worst area, so a pair that is flat already may still
    // improve.
    const double after = std::min(signed_area(mesh, a, d, c), signed_area(mesh, a, b, d));
    if ((after < flat_area && std::min(signed_area(mesh, a, b, c), signed_area(mesh, b, d, c)) > after) ||
        is_turned_over(mesh, a, d, c) || is_turned_over(mesh, a, b, d))
        return status_ok;

    TRY(mesh2d_flip_edge(mesh, t, edge));
    done = 1;
    if (paired)
        mesh2d_pair(mesh, t, 2);
    if (mesh.shapes.empty())
        return status_ok;
    for (int changed : {t, n}) {
        const int *v = mesh.triangles[changed].vertices;
        mesh.shapes[changed].quality = mesh2d_triangle_quality(mesh, v[0], v[1], v[2]);
    }
    return status_ok;
}

// Joins the two sides of a vanishing triangle that has the edge p-q: the neighbour across q-x and the one across p-x.
static void close_triangle(mesh2d &mesh, int vanishing, int p, int q)
{
    mesh2d_triangle &triangle = mesh.triangles[vanishing];
    // neighbours[k] lies opposite corner k. All four values are read before join rewires the links
    // that edge_towards searches.
    const int far = triangle.neighbours[corner_of(triangle, p)];  // keeps its vertices
    const int near = triangle.neighbours[corner_of(triangle, q)]; // has p, which becomes q
    const int far_edge = far ? edge_towards(mesh.triangles[far], vanishing) : -1;
    const int near_edge = near ? edge_towards(mesh.triangles[near], vanishing) : -1;
    const auto join = [&](int t, int edge, int other) {
        if (edge < 0)
            return;
        mesh2d_triangle &side = mesh.triangles[t];
        side.neighbours[edge] = other;
        if (partner_edge(side) == edge && (!other || (mesh.layers && side.mark == mesh2d_mark_layer)))
            side.pair = 0;
        for (int v : side.vertices)
            mesh.points[v].triangle = t;
    };
    join(far, far_edge, near);
    join(near, near_edge, far);
    if (far_edge >= 0 && near_edge >= 0) {
        mesh2d_triangle &kept = mesh.triangles[far], &moved = mesh.triangles[near];
        moved.kinds[near_edge] = kept.kinds[far_edge];
        // A quadrangle that lost a half takes the triangle beyond, unless that one belongs to another or lies beyond a
        // boundary.
        const auto pass_on = [&](mesh2d_triangle &left, mesh2d_triangle &beyond, int edge) {
            // pair holds the edge number plus 1, with 0 for none: edge 2 is stored as 3.
            if (beyond.pair || moved.kinds[near_edge])
                left.pair = 0;
            else
                beyond.pair = (edge + 1) & 3;
        };
        const bool far_pairs = partner_edge(kept) == far_edge, near_pairs = partner_edge(moved) == near_edge;
        if (far_pairs && !near_pairs)
            pass_on(kept, moved, near_edge);
        if (near_pairs && !far_pairs)
            pass_on(moved, kept, far_edge);
    }
    triangle.vertices[0] = 0;
}

int mesh2d_collapse_vertex(mesh2d &mesh, int p, int q, const buffer<int> *ball, int allow_flat, int &done)
{
    done = 0;
    if (p <= mesh.base_point_count)
        return status_ok;
    buffer<int> own;
    if (!ball) {
        TRY(mesh2d_vertex_ball(mesh, p, own));
        ball = &own;
    }
    int vanishing[2] = {0, 0}, count = 0;
    for (int t : *ball) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (corner_of(triangle, q) >= 0) {
            if (count < 2)
                vanishing[count] = t;
            // Counting goes past the two that are kept, so that an edge p-q with one triangle or
            // with three is refused below.
            count++;
            continue;
        }
        const int k = corner_of(triangle, p);
        if (k < 0)
            return status_error;
        const int b = triangle.vertices[next_corner(k)], c = triangle.vertices[previous_corner(k)];
        const double product = signed_area(mesh, q, b, c) * signed_area(mesh, p, b, c);
        // The sign of the area must survive the move from p to q: 0.2 before and 0.1 after give
        // 0.02, which passes, while 0.2 and -0.1 give -0.02. A product of 0 passes with allow_flat
        // alone.
        if ((allow_flat ? product < 0 : !(product > 0)) || is_turned_over(mesh, q, b, c))
            return status_ok;
    }
    if (count != 2)
        return status_ok;

    // No triangle has been altered up to here. Both are closed while p still stands in the ball,
    // because close_triangle finds its way by the corners of p and q.
    close_triangle(mesh, vanishing[0], p, q);
    close_triangle(mesh, vanishing[1], p, q);
    mesh.points[p].flags |= mesh2d_point_removed;
    // Must follow close_triangle, whose join may just have given p a triangle again.
    mesh.points[p].triangle = 0;
    for (int t : *ball) {
        mesh2d_triangle &triangle = mesh.triangles[t];
        if (!is_live(triangle))
            continue;
        triangle.vertices[corner_of(triangle, p)] = q;
        mesh.points[q].triangle = t;
        mesh2d_triangle_changed(mesh, t);
    }
    done = 1;
    return status_ok;
}
