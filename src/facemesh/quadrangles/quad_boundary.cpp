// Free triangles at the boundary give way to quadrangles: one is paired, or pushed inwards through a neighbouring
// quadrangle, by another cut of the two or by a new point in between.
#include "facemesh/quadrangles/quad_optimise.h"

#include <algorithm>

constexpr int sweep_limit = 20;
constexpr double inner_places[] = {0.7, 0.8, 0.9}; // along the quadrangle's diagonal, towards the triangle
constexpr double side_place = 0.34;                // along its side, from the triangle

// A free triangle (v, far, near) beside a quadrangle (v, near, opposite, beyond), both in the same sense.
struct push {
    int triangle, edge; // and its edge towards the quadrangle
    int v, far, near, opposite, beyond;
    int halves[2];
    bool clockwise;
};

struct push_context {
    mesh2d &mesh;
    int stamp;
    const quad_thresholds &thresholds;
    mesh2d_insert_workspace workspace{};
    buffer<int> ball{};
};

// The push of a free triangle across one of its edges at v; false when no quadrangle that may change lies there.
static bool find_push(const mesh2d &mesh, int t, int v, int edge, push &p)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int q = triangle.neighbours[edge], r = partner(mesh.triangles[q]);
    if (!r || is_pinned(mesh, q) || is_pinned(mesh, r) || triangle.kinds[edge])
        return false;
    int corners[4];
    mesh2d_pair_corners_from(mesh, q, partner_edge(mesh.triangles[q]), v, corners);
    p.triangle = t;
    p.edge = edge;
    p.v = v;
    p.far = triangle.vertices[edge];
    p.near = triangle.vertices[third_corner(edge, corner_of(triangle, v))];
    p.opposite = corners[2];
    p.clockwise = corners[1] != p.near;
    p.beyond = p.clockwise ? corners[1] : corners[3];
    p.halves[0] = q;
    p.halves[1] = r;
    return true;
}

// Checks a quadrangle that is given in the sense of the push. In a clockwise one the first corner stays the first, so
// that both diagonals have the parts they have in its mirror image.
static bool check(push_context &context, const push &p, int a, int b, int c, int d)
{
    return p.clockwise ? mesh2d_quad_check(context.mesh, a, d, c, b, context.thresholds, 1)
                       : mesh2d_quad_check(context.mesh, a, b, c, d, context.thresholds, 1);
}

static void pair_near_boundary(push_context &context, int t, int edge)
{
    mesh2d &mesh = context.mesh;
    mesh2d_pair(mesh, t, edge);
    for (int half : {t, partner(mesh.triangles[t])}) {
        mesh.triangles[half].mark = mesh2d_mark_near_boundary;
        mesh2d_stamp_triangle(mesh, half, context.stamp);
    }
}

// Pairs the two triangles that make up the quadrangle of these corners, one of them at the point.
static int make_quad(push_context &context, int point, const int (&corners)[4])
{
    mesh2d &mesh = context.mesh;
    const auto belongs = [&](int t) {
        const int *v = mesh.triangles[t].vertices;
        return is_free(mesh, t) &&
               std::all_of(v, v + 3, [&](int p) { return std::find(corners, corners + 4, p) != corners + 4; });
    };
    TRY(mesh2d_vertex_ball(mesh, point, context.ball));
    for (int t : context.ball)
        for (int k = 0; k < 3 && belongs(t); k++) {
            const int n = mesh.triangles[t].neighbours[k];
            if (!belongs(n) || mesh.triangles[t].kinds[k])
                continue;
            pair_near_boundary(context, t, k);
            return status_ok;
        }
    return status_ok;
}

// Inserts the last point into a region, whose quadrangles dissolve; when it's refused the point is withdrawn.
static int insert_point(push_context &context, int point, const int *region, int count, int &ok)
{
    mesh2d &mesh = context.mesh;
    ok = 0;
    const int status = mesh2d_insert_in_region(mesh, context.workspace, point, region, count, ok);
    if (status != status_ok || !ok) {
        mesh.point_count--;
        return status;
    }
    for (int i = 0; i < count; i++) {
        mesh2d_unpair(mesh, region[i]);
        mesh.triangles[region[i]].mark = mesh2d_mark_free;
        mesh2d_stamp_triangle(mesh, region[i], context.stamp);
    }
    TRY(mesh2d_vertex_ball(mesh, point, context.ball));
    for (int t : context.ball)
        mesh2d_stamp_triangle(mesh, t, context.stamp);
    return status_ok;
}

// ---- A triangle with one boundary point ----

// Places a point on the quadrangle's diagonal so that the triangle and what it leaves of the quadrangle make two
// quadrangles, and answers the sum of their qualities; point is 0 when there is no such place.
static int place_inner(push_context &context, const push &p, int &point, double &quality)
{
    mesh2d &mesh = context.mesh;
    TRY(mesh2d_add_point(mesh, {}, {}, point));
    const vec2 from = mesh.points[p.beyond].uv, to = mesh.points[p.near].uv;
    int status = status_ok;
    for (double place : inner_places) {
        bool placed;
        status = mesh2d_try_to_place_vertex(mesh, point, from + place * (to - from), placed);
        if (status != status_ok)
            break;
        if (placed && check(context, p, p.v, p.far, p.near, point) &&
            check(context, p, p.beyond, p.v, point, p.opposite)) {
            quality = mesh2d_quad_quality_3d(mesh, p.v, p.far, p.near, point) +
                      mesh2d_quad_quality_3d(mesh, p.v, point, p.opposite, p.beyond);
            return status_ok;
        }
    }
    mesh.point_count--;
    point = 0;
    return status;
}

static bool mesh2d_quad_try_push_inner(push_context &context, const push &p, double &quality)
{
    int point;
    if (place_inner(context, p, point, quality) != status_ok || !point)
        return false;
    context.mesh.point_count--;
    return true;
}

static int mesh2d_quad_push_inner(push_context &context, const push &p, int &changed)
{
    int point;
    double quality;
    TRY(place_inner(context, p, point, quality));
    if (!point)
        return status_ok;
    TRY(insert_point(context, point, p.halves, 2, changed));
    if (!changed)
        return status_ok;
    TRY(make_quad(context, point, {p.v, p.far, p.near, point}));
    return make_quad(context, point, {p.v, point, p.opposite, p.beyond});
}

// ---- A triangle along a boundary edge ----

// Whether the triangle can take the half of the quadrangle at the boundary and leave it the other one.
static bool can_take_half(push_context &context, const push &p)
{
    const mesh2d &mesh = context.mesh;
    int boundary_points = 0;
    for (int corner : {p.v, p.near, p.opposite, p.beyond})
        boundary_points += corner <= mesh.base_point_count;
    return boundary_points == 1 && check(context, p, p.v, p.far, p.near, p.opposite);
}

// The quadrangle, and the element across its side from v to `beyond`, which a point on that side cuts. 0 when that one
// must stay.
static int side_region(const mesh2d &mesh, const push &p, int (&region)[4])
{
    for (int half : p.halves) {
        const mesh2d_triangle &t = mesh.triangles[half];
        const int at_v = corner_of(t, p.v), at_beyond = corner_of(t, p.beyond);
        if (at_v < 0 || at_beyond < 0)
            continue;
        const int side = third_corner(at_v, at_beyond), n = t.neighbours[side];
        if (n == p.halves[0] || n == p.halves[1]) // the diagonal
            continue;
        const int other = partner(mesh.triangles[n]);
        if (t.kinds[side] || n == p.triangle || !in_domain(mesh, mesh.triangles[n]) || is_pinned(mesh, n) ||
            is_pinned(mesh, other))
            return 0;
        region[0] = half;
        region[1] = half == p.halves[0] ? p.halves[1] : p.halves[0];
        region[2] = n;
        region[3] = other;
        return other ? 4 : 3;
    }
    return 0;
}

// Places a point on that side so that both quadrangles are good; point is 0 when they aren't.
static int place_on_side(push_context &context, const push &p, int &point)
{
    mesh2d &mesh = context.mesh;
    TRY(mesh2d_add_point(mesh, {}, {}, point));
    const vec2 from = mesh.points[p.v].uv, to = mesh.points[p.beyond].uv;
    bool placed;
    const int status = mesh2d_try_to_place_vertex(mesh, point, from + side_place * (to - from), placed);
    if (placed && check(context, p, p.far, p.near, point, p.v) &&
        check(context, p, point, p.near, p.opposite, p.beyond))
        return status_ok;
    mesh.point_count--;
    point = 0;
    return status;
}

static bool mesh2d_quad_try_push_side(push_context &context, const push &p)
{
    if (can_take_half(context, p))
        return true;
    int point, region[4];
    if (!side_region(context.mesh, p, region) || place_on_side(context, p, point) != status_ok || !point)
        return false;
    context.mesh.point_count--;
    return true;
}

static int take_half(push_context &context, const push &p, int &changed)
{
    mesh2d &mesh = context.mesh;
    changed = 1;
    const int q = p.halves[0];
    if (corner_of(mesh.triangles[q], p.opposite) < 0)
        TRY(mesh2d_swap_with_quality(mesh, q, partner_edge(mesh.triangles[q]), changed));
    if (!changed)
        return status_ok;
    mesh2d_pair(mesh, p.triangle, p.edge);
    for (int t : {p.triangle, p.halves[0], p.halves[1]}) {
        mesh.triangles[t].mark = mesh.triangles[t].pair ? mesh2d_mark_near_boundary : mesh2d_mark_free;
        mesh2d_stamp_triangle(mesh, t, context.stamp);
    }
    return status_ok;
}

static int mesh2d_quad_push_side(push_context &context, const push &p, int &changed)
{
    mesh2d &mesh = context.mesh;
    if (can_take_half(context, p)) {
        TRY(take_half(context, p, changed));
        if (changed)
            return status_ok;
    }
    int point, region[4];
    const int count = side_region(mesh, p, region);
    if (!count)
        return status_ok;
    TRY(place_on_side(context, p, point));
    if (!point)
        return status_ok;
    TRY(insert_point(context, point, region, count, changed));
    if (!changed)
        return status_ok;
    const int n = mesh.triangles[p.triangle].neighbours[p.edge];
    if (corner_of(mesh.triangles[n], point) < 0) {
        int turned;
        TRY(mesh2d_swap_with_quality(mesh, n, corner_of(mesh.triangles[n], p.near), turned));
    }
    TRY(make_quad(context, point, {p.v, p.far, p.near, point}));
    return make_quad(context, point, {point, p.near, p.opposite, p.beyond});
}

// ---- Driver ----

static bool pair_directly(push_context &context, int t)
{
    mesh2d &mesh = context.mesh;
    for (int k = 0; k < 3; k++) {
        const int n = mesh.triangles[t].neighbours[k];
        if (mesh.triangles[t].kinds[k] || !is_free(mesh, n) || mesh.triangles[n].mark != mesh2d_mark_free ||
            !mesh2d_quad_check_pair(mesh, t, n, context.thresholds, 1))
            continue;
        pair_near_boundary(context, t, k);
        return true;
    }
    return false;
}

// Pushes a triangle with one boundary point across the edge at that point that gives the better quadrangles.
static int treat_corner(push_context &context, int t, int corner, int &changed)
{
    const mesh2d &mesh = context.mesh;
    const int v = mesh.triangles[t].vertices[corner];
    push first, second;
    double quality = 0, other_quality = 0;
    const bool by_first =
        find_push(mesh, t, v, next_corner(corner), first) && mesh2d_quad_try_push_inner(context, first, quality);
    const bool by_second = find_push(mesh, t, v, previous_corner(corner), second) &&
                           mesh2d_quad_try_push_inner(context, second, other_quality);
    if (by_first && (!by_second || quality < other_quality))
        return mesh2d_quad_push_inner(context, first, changed);
    return by_second ? mesh2d_quad_push_inner(context, second, changed) : status_ok;
}

// Pushes a triangle along a boundary edge across the first of its other edges that allows it.
static int treat_side(push_context &context, int t, int boundary_edge, int &changed)
{
    const mesh2d &mesh = context.mesh;
    const int v = mesh.triangles[t].vertices[boundary_edge];
    push side;
    for (int edge : {next_corner(boundary_edge), previous_corner(boundary_edge)})
        if (find_push(mesh, t, v, edge, side) && mesh2d_quad_try_push_side(context, side))
            return mesh2d_quad_push_side(context, side, changed);
    return status_ok;
}

static int treat_triangle(push_context &context, int t, int &changed)
{
    const mesh2d &mesh = context.mesh;
    const mesh2d_triangle triangle = mesh.triangles[t];
    const auto is_boundary = [&](int k) { return triangle.vertices[k] <= mesh.base_point_count; };
    const int count = is_boundary(0) + is_boundary(1) + is_boundary(2);
    changed = 0;
    if (count == 1)
        return treat_corner(context, t, is_boundary(0) ? 0 : is_boundary(1) ? 1 : 2, changed);
    if (count != 2 || pair_directly(context, t))
        return status_ok;
    const int k = triangle.kinds[0] ? 0 : triangle.kinds[1] ? 1 : triangle.kinds[2] ? 2 : -1;
    return k < 0 ? status_ok : treat_side(context, t, k, changed);
}

int mesh2d_quad_run_boundary_operators(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    push_context context = {mesh, stamp, thresholds};
    int status = mesh2d_insert_workspace_init(context.workspace);
    bool any = true;
    for (int sweep = 0; sweep < sweep_limit && any && status == status_ok; sweep++) {
        any = false;
        for (int t = 1; t <= mesh.triangle_count && status == status_ok; t++) {
            if (!is_spare(mesh, t))
                continue;
            int changed;
            status = treat_triangle(context, t, changed);
            any |= changed != 0;
        }
    }
    mesh.colours.release();
    return status;
}
