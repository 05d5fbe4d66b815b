// Re-pairing: free triangles beside a quadrangle become quadrangles with its halves. No point comes or goes; the
// diagonal of the quadrangle between them turns where the new ones need it.
#include "facemesh/quadrangles/quad_optimise.h"

#include "foundation/geometry.h"

#include <algorithm>
#include <cmath>

constexpr double quad_weight = 2; // of the quadrangle against the triangle of a pentagon

static int turn_diagonal(mesh2d &mesh, int t, int &done)
{
    return mesh2d_swap_with_quality(mesh, t, partner_edge(mesh.triangles[t]), done);
}

static double shape_quality(const mesh2d &mesh, int p, int q, int r)
{
    return triangle_shape_quality(mesh.points[p].xyz, mesh.points[q].xyz, mesh.points[r].xyz);
}

// ---- Opposite sides ----

// The free triangle beside the half b of a quadrangle, and its edge towards it, when t beside the half a is the only
// other one.
static bool find_opposite(const mesh2d &mesh, int t, int a, int b, int &s, int &edge)
{
    int found = 0;
    for (int half : {a, b})
        for (int n : mesh.triangles[half].neighbours)
            if (is_free(mesh, n)) {
                found++;
                if (half == b)
                    s = n;
                else if (n != t)
                    return false;
            }
    if (found != 2 || !s || s == t || mesh.triangles[s].mark == mesh2d_mark_layer)
        return false;
    edge = edge_towards(mesh.triangles[s], b);
    if (mesh.triangles[s].kinds[edge])
        return false;
    const int *v = mesh.triangles[t].vertices;
    return std::none_of(v, v + 3, [&](int p) { return corner_of(mesh.triangles[s], p) >= 0; });
}

// Tries the quadrangle beyond edge e of a free triangle; done is 1 when both free triangles are gone, refused when the
// diagonal would not turn.
static int merge_opposite(mesh2d &mesh, int t, int e, int stamp, const quad_thresholds &thresholds, int &done,
                          bool &refused)
{
    done = 0;
    refused = false;
    const int a = mesh.triangles[t].neighbours[e], b = partner(mesh.triangles[a]);
    int s = 0, f = 0;
    if (!b || !may_dissolve(mesh, a) || mesh.triangles[t].kinds[e] || !find_opposite(mesh, t, a, b, s, f))
        return status_ok;
    // The quadrangle is p, w, r, q; x and y lie beyond its sides p-q and w-r.
    const int *v = mesh.triangles[t].vertices, *u = mesh.triangles[s].vertices;
    const int x = v[e], p = v[next_corner(e)], q = v[previous_corner(e)];
    const int y = u[f], r = u[next_corner(f)], w = u[previous_corner(f)];
    int far;
    if (mesh2d_quad_check(mesh, {x, p, w, q}, thresholds) && mesh2d_quad_check(mesh, {w, y, r, q}, thresholds))
        far = w;
    else if (mesh2d_quad_check(mesh, {x, p, r, q}, thresholds) && mesh2d_quad_check(mesh, {p, w, y, r}, thresholds))
        far = r;
    else
        return status_ok;
    done = 1;
    if (mesh.triangles[a].vertices[edge_towards(mesh.triangles[a], t)] != far) {
        TRY(turn_diagonal(mesh, a, done));
        refused = !done;
        if (!done)
            return status_ok;
    }
    mesh2d_pair(mesh, t, e);
    mesh2d_pair(mesh, s, f);
    for (int changed : {t, s, partner(mesh.triangles[t]), partner(mesh.triangles[s])})
        mesh2d_stamp_triangle(mesh, changed, stamp);
    return status_ok;
}

int mesh2d_quad_merge_opposite(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    for (int t = 1; t <= mesh.triangle_count; t++) {
        if (!is_spare(mesh, t))
            continue;
        int done = 0;
        bool refused = false;
        for (int e = 0; e < 3 && !done && !refused; e++)
            TRY(merge_opposite(mesh, t, e, stamp, thresholds, done, refused));
    }
    return status_ok;
}

// ---- Consecutive sides ----

// A triangle beyond a side of a quadrangle, with its edge there.
struct quad_neighbour {
    int triangle, edge;
};

// Whether a neighbour of a quadrangle and the corner `far` behind their common side can make a quadrangle.
static bool fits(mesh2d &mesh, const quad_neighbour &n, int far, const quad_thresholds &thresholds)
{
    const mesh2d_triangle &t = mesh.triangles[n.triangle];
    return !t.kinds[n.edge] &&
           mesh2d_quad_check(
               mesh, {far, t.vertices[previous_corner(n.edge)], t.vertices[n.edge], t.vertices[next_corner(n.edge)]},
               thresholds);
}

// Tries the quadrangle that the triangle a belongs to with every two of its consecutive sides.
static int merge_adjacent(mesh2d &mesh, int a, int stamp, const quad_thresholds &thresholds)
{
    const int k = partner_edge(mesh.triangles[a]), b = partner(mesh.triangles[a]);
    const int l = edge_towards(mesh.triangles[b], a);
    int corners[4];
    mesh2d_pair_corners(mesh, a, k, corners);
    // Side i ends at corner i, and the far corner of side i is corner i + 2.
    quad_neighbour sides[4];
    const int halves[4] = {a, a, b, b},
              edges[4] = {next_corner(k), previous_corner(k), next_corner(l), previous_corner(l)};
    for (int i = 0; i < 4; i++) {
        const int n = mesh.triangles[halves[i]].neighbours[edges[i]];
        const bool usable = is_spare(mesh, n);
        sides[i] = {usable ? n : 0, usable ? edge_towards(mesh.triangles[n], halves[i]) : 0};
    }
    for (int i = 0; i < 4; i++) {
        const quad_neighbour &first = sides[i], &second = sides[(i + 1) % 4];
        const int far = corners[(i + 2) % 4]; // the new diagonal runs from here to the corner between the sides
        if (!first.triangle || !second.triangle || first.triangle == second.triangle ||
            !fits(mesh, first, far, thresholds) || !fits(mesh, second, far, thresholds))
            continue;
        if (i % 2 == 0) {
            int done;
            TRY(turn_diagonal(mesh, a, done));
            if (!done)
                continue;
        }
        mesh2d_pair(mesh, first.triangle, first.edge);
        mesh2d_pair(mesh, second.triangle, second.edge);
        for (int changed : {a, b, first.triangle, second.triangle})
            mesh2d_stamp_triangle(mesh, changed, stamp);
        return status_ok;
    }
    return status_ok;
}

int mesh2d_quad_merge_adjacent(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    for (int t = 1; t <= mesh.triangle_count; t++) {
        if (!is_free(mesh, t))
            continue;
        for (int n : mesh.triangles[t].neighbours)
            if (partner(mesh.triangles[n]) && may_dissolve(mesh, n))
                TRY(merge_adjacent(mesh, n, stamp, thresholds));
    }
    return status_ok;
}

// ---- Pentagons ----

// A way to cut a pentagon into a quadrangle and a triangle.
struct pentagon_split {
    int quad[4], triangle[3];
    int apex; // of the quadrangle's half beside the free triangle
    bool turns_edge;
};

// Whether the triangles that an edge a-b makes with a corner on either side are folded onto each other in space.
static bool is_folded(const mesh2d &mesh, int a, int b, int left, int right)
{
    const vec3 &p = mesh.points[a].xyz, d = mesh.points[b].xyz - p;
    return dot(cross(d, mesh.points[left].xyz - p), cross(mesh.points[right].xyz - p, d)) < 0;
}

// Cuts the free triangle t and the quadrangle beyond its edge e in the best way; done is 1 when that is a new one.
static int resplit_pentagon(mesh2d &mesh, int t, int e, int stamp, const quad_thresholds &thresholds, int &done)
{
    done = 0;
    const int a = mesh.triangles[t].neighbours[e], b = partner(mesh.triangles[a]);
    if (!b || mesh.triangles[t].kinds[e] || !may_dissolve(mesh, a))
        return status_ok;
    int corners[4];
    mesh2d_pair_corners(mesh, a, partner_edge(mesh.triangles[a]), corners);
    const int *v = mesh.triangles[t].vertices;
    const int t0 = v[e], t1 = v[next_corner(e)], t2 = v[previous_corner(e)];
    const auto i = std::find(corners, corners + 4, t1) - corners;
    const int x = corners[(i + 1) % 4], y = corners[(i + 2) % 4];
    if (x == t0 || y == t0) // the triangle touches both halves
        return status_ok;

    const double triangle_now = shape_quality(mesh, t0, t1, t2);
    const double quad_now = mesh2d_quad_quality_3d(mesh, corners[0], corners[1], corners[2], corners[3]);
    const pentagon_split splits[4] = {{{t2, t0, x, y}, {t0, t1, x}, x, true},
                                      {{t0, t1, x, y}, {t0, t2, y}, y, true},
                                      {{t2, t0, t1, x}, {x, y, t2}, x, false},
                                      {{t2, t0, t1, y}, {t1, x, y}, y, false}};
    const pentagon_split *best = nullptr;
    double best_gain = -INFINITY;
    for (const pentagon_split &s : splits) {
        const double triangle_gain = triangle_now - shape_quality(mesh, s.triangle[0], s.triangle[1], s.triangle[2]);
        const double quad_gain = quad_now - mesh2d_quad_quality_3d(mesh, s.quad[0], s.quad[1], s.quad[2], s.quad[3]);
        if (!(triangle_gain + quad_weight * quad_gain >= 0) || !(triangle_gain + quad_gain > best_gain) ||
            !mesh2d_quad_check(mesh, s.quad, thresholds) ||
            (s.turns_edge && !mesh2d_quad_fold_test(mesh, t0, t1, s.apex, t2) && is_folded(mesh, t0, s.apex, t1, t2)))
            continue;
        best = &s;
        best_gain = triangle_gain + quad_gain;
    }
    if (!best)
        return status_ok;

    if (mesh.triangles[a].vertices[edge_towards(mesh.triangles[a], t)] != best->apex) {
        TRY(turn_diagonal(mesh, a, done));
        if (!done)
            return status_ok;
    }
    const int owner = mesh.triangles[t].neighbours[e], other = owner == a ? b : a;
    if (!best->turns_edge) {
        mesh2d_pair(mesh, t, e);
    } else {
        TRY(mesh2d_swap_with_quality(mesh, t, e, done));
        if (!done)
            return status_ok;
        mesh2d_triangle &rest = mesh.triangles[other];
        for (int k = 0; k < 3; k++)
            if (rest.neighbours[k] == t || rest.neighbours[k] == owner) {
                mesh2d_pair(mesh, other, k);
                break;
            }
    }
    done = 1;
    for (int changed : {t, a, b})
        mesh2d_stamp_triangle(mesh, changed, stamp);
    return status_ok;
}

int mesh2d_quad_resplit_pentagon(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    for (int t = 1; t <= mesh.triangle_count; t++) {
        if (!is_spare(mesh, t))
            continue;
        int done = 0;
        for (int e = 0; e < 3 && !done; e++)
            TRY(resplit_pentagon(mesh, t, e, stamp, thresholds, done));
    }
    return status_ok;
}
