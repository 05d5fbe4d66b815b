// Removal of points whose free triangles and quadrangles no re-pairing can bring in order: the point moves onto a
// neighbour, two triangles vanish, and what is left makes quadrangles.
#include "facemesh/quadrangles/quad_optimise.h"

#include <algorithm>
#include <utility>

constexpr int largest_ball = 7; // around the ends of an edge that is collapsed

// Makes a quadrangle of two free triangles that share an edge.
static void pair_triangles(mesh2d &mesh, int t, int n)
{
    if (const int edge = edge_towards(mesh.triangles[t], n); edge >= 0 && !mesh.triangles[t].kinds[edge])
        mesh2d_pair(mesh, t, edge);
}

// The vertices that follow a vertex in a triangle.
struct far_side {
    int first, second;
};

static far_side side_opposite(const mesh2d_triangle &t, int vertex)
{
    const int k = corner_of(t, vertex);
    return {t.vertices[next_corner(k)], t.vertices[previous_corner(k)]};
}

// The ball of a small vertex, sorted into its free triangles and the halves of its one quadrangle.
struct small_ball {
    int free[4], free_count = 0;
    int paired[2] = {0, 0}, paired_count = 0;
};

// False when there are more, or the quadrangle must stay.
static bool sort_ball(const mesh2d &mesh, const buffer<int> &ball, small_ball &sorted)
{
    for (int t : ball) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!in_domain(mesh, triangle) || triangle.mark == mesh2d_mark_layer)
            continue;
        if (!triangle.pair) {
            if (sorted.free_count == 4)
                return false;
            sorted.free[sorted.free_count++] = t;
        } else {
            if (sorted.paired_count == 2 || triangle.mark != mesh2d_mark_free)
                return false;
            sorted.paired[sorted.paired_count++] = t;
        }
    }
    return sorted.paired_count < 2 || partner(mesh.triangles[sorted.paired[0]]) == sorted.paired[1];
}

// Runs an operator on the corners of every free triangle, in their order, until it settles the triangle.
template <class operator_fn> static int visit_free_corners(mesh2d &mesh, operator_fn apply)
{
    for (int t = 1; t <= mesh.triangle_count; t++) {
        if (!is_spare(mesh, t))
            continue;
        bool settled = false;
        for (int k = 0; k < 3 && !settled; k++)
            TRY(apply(mesh.triangles[t].vertices[k], settled));
    }
    return status_ok;
}

// ---- Among free triangles ----

static int remove_free_vertex(mesh2d &mesh, int v, const buffer<int> &ball, int stamp,
                              const quad_thresholds &thresholds)
{
    const far_side first = side_opposite(mesh.triangles[ball[0]], v);
    int done = 0;
    if (ball.count == 3) {
        for (int onto : {first.first, first.second})
            if (!done)
                TRY(mesh2d_collapse_vertex(mesh, v, onto, &ball, 0, done));
    } else {
        const far_side third = side_opposite(mesh.triangles[ball[2]], v);
        const int corners[4] = {first.first, first.second, third.first, third.second};
        if (!mesh2d_quad_check(mesh, corners, thresholds))
            return status_ok;
        for (int onto : corners)
            if (!done)
                TRY(mesh2d_collapse_vertex(mesh, v, onto, &ball, 0, done));
    }
    if (!done)
        return status_ok;
    int left[2] = {0, 0}, count = 0;
    for (int t : ball)
        if (is_live(mesh.triangles[t]) && count < 2)
            left[count++] = t;
    if (count == 2)
        pair_triangles(mesh, left[0], left[1]);
    for (int i = 0; i < count; i++)
        mesh2d_stamp_triangle(mesh, left[i], stamp);
    return status_ok;
}

int mesh2d_quad_remove_free_vertex(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    buffer<int> ball;
    return visit_free_corners(mesh, [&](int v, bool &settled) {
        TRY(mesh2d_vertex_ball(mesh, v, ball, 4));
        settled = (ball.count == 3 || ball.count == 4) &&
                  std::all_of(ball.begin(), ball.end(), [&](int t) { return is_spare(mesh, t); });
        return settled ? remove_free_vertex(mesh, v, ball, stamp, thresholds) : status_ok;
    });
}

// ---- Between free triangles and a quadrangle ----

// The quadrangle takes the place of the two free triangles.
static int collapse_pair_vertex(mesh2d &mesh, int v, buffer<int> &ball, int stamp, const quad_thresholds &thresholds,
                                bool &done)
{
    small_ball sorted;
    TRY(mesh2d_vertex_ball(mesh, v, ball, 4));
    if (ball.count < 3 || ball.count > 4 || !sort_ball(mesh, ball, sorted) || sorted.free_count != 2 ||
        !sorted.paired_count)
        return status_ok;
    const mesh2d_triangle &first = mesh.triangles[sorted.free[0]];
    const int shared = edge_towards(first, sorted.free[1]);
    if (shared < 0 || first.vertices[shared] == v)
        return status_ok;
    const int onto = first.vertices[third_corner(shared, corner_of(first, v))];
    const int q = sorted.paired[0], r = partner(mesh.triangles[q]);
    int corners[4], collapsed;
    mesh2d_pair_corners(mesh, q, partner_edge(mesh.triangles[q]), corners);
    std::replace(corners, corners + 4, v, onto);
    if (mesh.triangles[r].mark != mesh2d_mark_free || !mesh2d_quad_check(mesh, corners, thresholds))
        return status_ok;
    TRY(mesh2d_collapse_vertex(mesh, v, onto, &ball, 0, collapsed));
    if (!collapsed)
        return status_ok;
    mesh2d_stamp_triangle(mesh, q, stamp);
    mesh2d_stamp_triangle(mesh, r, stamp);
    done = true;
    return status_ok;
}

int mesh2d_quad_collapse_pair_vertex(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    buffer<int> ball;
    return visit_free_corners(
        mesh, [&](int v, bool &done) { return collapse_pair_vertex(mesh, v, ball, stamp, thresholds, done); });
}

// The corners that three consecutive free triangles leave around a vertex when they lose it; false when they aren't
// consecutive.
static bool find_fan_corners(const mesh2d &mesh, int v, const int *fan, int (&corners)[4])
{
    const auto touch = [&](int i, int j) { return edge_towards(mesh.triangles[fan[i]], fan[j]) >= 0; };
    int middle = 0;
    while (middle < 3 && !(touch(middle, (middle + 1) % 3) && touch(middle, (middle + 2) % 3)))
        middle++;
    if (middle == 3)
        return false;
    const far_side before = side_opposite(mesh.triangles[fan[middle == 0 ? 1 : 0]], v);
    const far_side after = side_opposite(mesh.triangles[fan[middle == 2 ? 1 : 2]], v);
    const int found[4] = {before.first, before.second, after.first, after.second};
    std::copy(found, found + 4, corners);
    return true;
}

// The three free triangles make a quadrangle and leave half of the old one free.
static int collapse_fan_vertex(mesh2d &mesh, int v, buffer<int> &ball, int stamp, const quad_thresholds &thresholds,
                               bool &done)
{
    small_ball sorted;
    int corners[4];
    TRY(mesh2d_vertex_ball(mesh, v, ball, 5));
    if (ball.count < 4 || ball.count > 5 || !sort_ball(mesh, ball, sorted) || sorted.free_count != 3 ||
        !sorted.paired_count || !find_fan_corners(mesh, v, sorted.free, corners))
        return status_ok;
    const int q = sorted.paired[0], r = partner(mesh.triangles[q]);
    const int *onto = std::find_if(corners, corners + 4, [&](int p) { return corner_of(mesh.triangles[q], p) >= 0; });
    if (onto == corners + 4 || mesh.triangles[r].mark != mesh2d_mark_free ||
        !mesh2d_quad_check(mesh, corners, thresholds))
        return status_ok;
    int collapsed;
    TRY(mesh2d_collapse_vertex(mesh, v, *onto, &ball, 0, collapsed));
    if (!collapsed)
        return status_ok;
    int left[2] = {0, 0}, count = 0;
    for (int i = 0; i < 3; i++)
        if (is_live(mesh.triangles[sorted.free[i]]) && count < 2)
            left[count++] = sorted.free[i];
    for (int t : {q, r}) // the collapse may have joined one of them with a free triangle
        if (is_live(mesh.triangles[t]))
            mesh2d_unpair(mesh, t);
    if (count == 2)
        pair_triangles(mesh, left[0], left[1]);
    for (int t : {q, r, left[0], left[1]})
        if (is_live(mesh.triangles[t]))
            mesh2d_stamp_triangle(mesh, t, stamp);
    done = true;
    return status_ok;
}

int mesh2d_quad_collapse_fan_vertex(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    buffer<int> ball;
    return visit_free_corners(
        mesh, [&](int v, bool &done) { return collapse_fan_vertex(mesh, v, ball, stamp, thresholds, done); });
}

// ---- Quadrangles between corners of valence 3 ----

// A quadrangle by its halves.
struct quad_halves {
    int first, second;

    bool has(int t) const { return t == first || t == second; }
};

static bool quads_touch(const mesh2d &mesh, const quad_halves &q, const quad_halves &other)
{
    for (int t : {q.first, q.second})
        for (int n : mesh.triangles[t].neighbours)
            if (other.has(n))
                return true;
    return false;
}

// Finds the two opposite corners of the quadrangle of t at which three quadrangles meet, and the quadrangles at its
// sides.
static bool find_diagonal(const mesh2d &mesh, int t, const int corners[4], int &x, int &y, quad_halves (&sides)[4])
{
    const int b = partner(mesh.triangles[t]), k = partner_edge(mesh.triangles[t]),
              l = edge_towards(mesh.triangles[b], t);
    const int beside[4] = {
        mesh.triangles[t].neighbours[next_corner(k)], mesh.triangles[t].neighbours[previous_corner(k)],
        mesh.triangles[b].neighbours[next_corner(l)], mesh.triangles[b].neighbours[previous_corner(l)]};
    for (int i = 0; i < 4; i++) {
        sides[i] = {beside[i], partner(mesh.triangles[beside[i]])};
        if (!sides[i].second)
            return false;
    }
    // Side i ends at corner i: sides 0 and 1 meet at corner 0.
    for (int half : {sides[0].first, sides[0].second})
        for (int n : mesh.triangles[half].neighbours) {
            if (sides[1].has(n)) {
                x = corners[0], y = corners[2];
                return quads_touch(mesh, sides[2], sides[3]);
            }
            if (sides[3].has(n)) {
                x = corners[3], y = corners[1];
                return quads_touch(mesh, sides[2], sides[1]);
            }
        }
    return false;
}

// Both corners meet in the middle of the diagonal between them. When they can't, x returns to its place: in the middle
// it would flatten the quadrangle.
static int collapse_diagonal(mesh2d &mesh, int t, int x, int y, buffer<int> &ball, int &done)
{
    done = 0;
    for (int corner : {y, x}) {
        TRY(mesh2d_vertex_ball(mesh, corner, ball));
        if (std::any_of(ball.begin(), ball.end(), [&](int n) { return is_pinned(mesh, n); }))
            return status_ok;
    }
    const vertex_place before = mesh2d_vertex_place(mesh, x);
    const vec2 middle = 0.5 * (before.uv + mesh.points[y].uv);
    int ok;
    TRY(mesh2d_check_vertex_move(mesh, x, middle, ball, ok));
    if (!ok)
        return status_ok;
    bool placed;
    TRY(mesh2d_try_to_place_vertex(mesh, x, middle, placed));
    if (!placed)
        return status_ok;
    TRY(mesh2d_collapse_vertex(mesh, y, x, nullptr, 0, done));
    if (!done) {
        int turned;
        TRY(mesh2d_swap_with_quality(mesh, t, partner_edge(mesh.triangles[t]), turned));
        if (turned)
            TRY(mesh2d_collapse_vertex(mesh, y, x, nullptr, 0, done));
    }
    if (!done)
        mesh2d_put_vertex(mesh, x, before);
    for (int n : ball)
        mesh2d_triangle_changed(mesh, n);
    return status_ok;
}

int mesh2d_quad_collapse_diagonal(mesh2d &mesh, int stamp, const quad_thresholds &)
{
    buffer<int> ball;
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!triangle.pair || !in_domain(mesh, triangle) || is_pinned(mesh, t))
            continue;
        int corners[4], x, y, done;
        quad_halves sides[4];
        mesh2d_pair_corners(mesh, t, partner_edge(triangle), corners);
        if ((mesh.layers && std::any_of(corners, corners + 4, [&](int p) { return mesh.points[p].layer; })) ||
            !find_diagonal(mesh, t, corners, x, y, sides) || x <= mesh.base_point_count || y <= mesh.base_point_count)
            continue;
        TRY(collapse_diagonal(mesh, t, x, y, ball, done));
        if (!done)
            continue;
        for (const quad_halves &side : sides)
            for (int n : {side.first, side.second})
                mesh2d_stamp_triangle(mesh, n, stamp);
        return status_ok;
    }
    return status_ok;
}

// ---- Edges between two free triangles ----

// A vertex with one free triangle among three quadrangles.
struct lone_triangle {
    int triangle = 0;
    quad_halves opposite{}; // the quadrangle that doesn't touch it, its first half in the vertex's ball first
    quad_element elements[largest_ball];
};

// Fills it in; answers false when the vertex is another.
static int find_lone_triangle(const mesh2d &mesh, int vertex, buffer<int> &ball, lone_triangle &found, bool &is_one)
{
    is_one = false;
    TRY(mesh2d_vertex_ball(mesh, vertex, ball, largest_ball));
    if (ball.count < 4 || ball.count > largest_ball ||
        std::any_of(ball.begin(), ball.end(),
                    [&](int t) { return !in_domain(mesh, mesh.triangles[t]) || is_pinned(mesh, t); }) ||
        mesh2d_elements_around(mesh, ball, found.elements) != 4)
        return status_ok;
    int free_count = 0, at = 0;
    for (int i = 0; i < 4; i++)
        if (!found.elements[i].other) {
            free_count++;
            at = i;
        }
    is_one = free_count == 1;
    found.triangle = found.elements[at].triangle;
    const quad_element &opposite = found.elements[(at + 2) % 4];
    found.opposite = {opposite.triangle, opposite.other};
    return status_ok;
}

// The half of a quadrangle that a triangle touches, 0 when there is none or their edge is constrained.
static int touching_half(const mesh2d &mesh, int t, const quad_halves &quad)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    for (int k = 0; k < 3; k++)
        if (quad.has(triangle.neighbours[k]))
            return triangle.kinds[k] ? 0 : triangle.neighbours[k];
    return 0;
}

// Finds the half of a quadrangle that a free triangle can take, turning the diagonal when it's the half that has to
// vanish with the edge to a vertex.
static int free_half(mesh2d &mesh, int t, const quad_halves &quad, int vertex, int &half)
{
    half = touching_half(mesh, t, quad);
    if (!half || corner_of(mesh.triangles[half], vertex) < 0)
        return status_ok;
    int done;
    TRY(mesh2d_swap_with_quality(mesh, half, partner_edge(mesh.triangles[half]), done));
    half = done ? touching_half(mesh, t, quad) : 0;
    return status_ok;
}

// Merges v into w when each has a lone triangle, and these lie beside different ones of the quadrangles at their edge.
static int collapse_edge(mesh2d &mesh, int v, int w, const lone_triangle &at_v, buffer<int> &ball, int stamp,
                         bool &done)
{
    if (mesh.points[w].layer)
        return status_ok;
    lone_triangle at_w;
    bool is_one;
    TRY(find_lone_triangle(mesh, w, ball, at_w, is_one));
    if (!is_one || at_v.opposite.has(at_w.opposite.first))
        return status_ok;

    // Each triangle completes the quadrangle beside it, which lies opposite the other one.
    const quad_halves quad_v = at_w.opposite, quad_w = at_v.opposite;
    int half_v, half_w;
    TRY(free_half(mesh, at_v.triangle, quad_v, w, half_v));
    if (!half_v)
        return status_ok;
    TRY(free_half(mesh, at_w.triangle, quad_w, v, half_w));
    if (!half_w)
        return status_ok;
    pair_triangles(mesh, at_v.triangle, half_v);
    pair_triangles(mesh, at_w.triangle, half_w);
    int collapsed;
    TRY(mesh2d_collapse_vertex(mesh, v, w, nullptr, 0, collapsed));
    if (!collapsed) { // the new quadrangles are made for the mesh without the edge
        pair_triangles(mesh, quad_v.first, quad_v.second);
        pair_triangles(mesh, quad_w.first, quad_w.second);
        return status_ok;
    }
    for (const lone_triangle *end : {&at_v, &std::as_const(at_w)})
        for (int i = 0; i < 4; i++)
            for (int t : {end->elements[i].triangle, end->elements[i].other})
                if (is_live(mesh.triangles[t]))
                    mesh2d_stamp_triangle(mesh, t, stamp);
    done = true;
    return status_ok;
}

// Tries both sides of the quadrangle opposite the lone triangle of a vertex: the pattern has a mirror image.
static int collapse_triangle_edge(mesh2d &mesh, int v, buffer<int> &ball, int stamp, bool &done)
{
    if (v <= mesh.base_point_count || mesh.points[v].layer)
        return status_ok;
    lone_triangle at_v;
    bool is_one;
    TRY(find_lone_triangle(mesh, v, ball, at_v, is_one));
    if (!is_one)
        return status_ok;
    int corners[4];
    const int opposite = at_v.opposite.first;
    mesh2d_pair_corners_from(mesh, opposite, partner_edge(mesh.triangles[opposite]), v, corners);
    for (int w : {corners[1], corners[3]})
        if (!done)
            TRY(collapse_edge(mesh, v, w, at_v, ball, stamp, done));
    return status_ok;
}

int mesh2d_quad_collapse_triangle_edge(mesh2d &mesh, int stamp, const quad_thresholds &)
{
    buffer<int> ball;
    return visit_free_corners(mesh,
                              [&](int v, bool &done) { return collapse_triangle_edge(mesh, v, ball, stamp, done); });
}
