// Turning around vertices, swapping edges, taking vertices and constraints away.
#include "foundation/d2d_kernel.h"

constexpr int removal_attempts = 150;
constexpr double removal_tolerance = 1e-4; // least area after a swap

int d2d_b_vertex_ball(const d2d &d, int v, int_vector &ball)
{
    ball.clear();
    const int start = v > 0 && v < d.vertices.count ? d.vertices[v].triangle : 0;
    const auto turn = [&d, v](int t, int (*edge)(int)) {
        return d.triangles[t].neighbours[edge(d2d_corner_of(d.triangles[t], v))];
    };
    int t = start;
    while (t) {
        TRY(ball.append(t));
        t = turn(t, d2d_next);
        if (t == start)
            return status_ok;
    }
    if (!start)
        return status_ok;
    // At the rim of the box the turn begins with the other triangle there.
    int first = start;
    while (const int before = turn(first, d2d_previous))
        first = before;
    ball.clear();
    for (t = first; t; t = turn(t, d2d_next))
        TRY(ball.append(t));
    return status_ok;
}

int d2d_append_side(const d2d &d, int t, int edge, buffer<d2d_side> &sides)
{
    const d2d_triangle &triangle = d.triangles[t];
    const int n = triangle.neighbours[edge];
    return sides.append({triangle.vertices[d2d_next(edge)], triangle.vertices[d2d_previous(edge)], n,
                         n ? d2d_edge_towards(d.triangles[n], t) : 0, triangle.marks[edge]});
}

// ---- Swaps ----

bool d2d_swap_edge(d2d &d, int t, int corner, double tolerance)
{
    d2d_triangle &near = d.triangles[t];
    const int n = near.neighbours[corner];
    if (near.marks[corner] != d2d_mark_free || !n)
        return false;
    d2d_triangle &far = d.triangles[n];
    const int far_corner = d2d_edge_towards(far, t);
    if (far_corner < 0)
        return false;
    const int b_corner = d2d_next(corner), c_corner = d2d_previous(corner);
    const int c_in_far = d2d_next(far_corner), b_in_far = d2d_previous(far_corner);
    const int a = near.vertices[corner], b = near.vertices[b_corner], c = near.vertices[c_corner];
    const int e = far.vertices[far_corner];
    const double smaller = std::min(d2d_area(d, a, e, c), d2d_area(d, a, b, e));
    if (smaller < tolerance && smaller < std::min(d2d_area(d, a, b, c), d2d_area(d, b, e, c)))
        return false;

    const bool exterior = near.exterior;
    const int beyond_ec = far.neighbours[b_in_far], beyond_ab = near.neighbours[c_corner];
    const d2d_triangle with_c{{a, e, c},
                              {beyond_ec, near.neighbours[b_corner], n},
                              {far.marks[b_in_far], near.marks[b_corner], d2d_mark_free},
                              exterior,
                              near.stamp};
    const d2d_triangle with_b{{a, b, e},
                              {far.neighbours[c_in_far], t, beyond_ab},
                              {far.marks[c_in_far], d2d_mark_free, near.marks[c_corner]},
                              exterior,
                              far.stamp};
    if (beyond_ec)
        d.triangles[beyond_ec].neighbours[d2d_edge_towards(d.triangles[beyond_ec], n)] = t;
    if (beyond_ab)
        d.triangles[beyond_ab].neighbours[d2d_edge_towards(d.triangles[beyond_ab], t)] = n;
    near = with_c;
    far = with_b;
    d.circles[t].radius2 = d.circles[n].radius2 = -1;
    d.vertices[a].triangle = d.vertices[c].triangle = d.vertices[e].triangle = t;
    d.vertices[b].triangle = n;
    return true;
}

// ---- Constraints ----

void d2d_mark_edge(d2d &d, int t, int edge, uint8_t mark)
{
    d2d_triangle &triangle = d.triangles[t];
    triangle.marks[edge] = mark;
    if (const int n = triangle.neighbours[edge])
        d.triangles[n].marks[d2d_edge_towards(d.triangles[n], t)] = mark;
}

static void drop_table_edge(d2d &d, int_pair edge)
{
    const int id = hash_find(d.edges, edge);
    if (!id)
        return;
    const bool all_processed = d.processed_edges == d.edges.count();
    hash_remove(d.edges, edge);
    if (id <= d.processed_edges) // the last entry has taken its place
        d.processed_edges = all_processed ? d.processed_edges - 1 : id - 1;
}

// Marks the edge from v to a neighbour; false when they aren't joined.
static bool mark_spoke(d2d &d, const int_vector &ball, int v, int neighbour, uint8_t mark)
{
    bool joined = false;
    for (const int t : ball) {
        const int at_v = d2d_corner_of(d.triangles[t], v), at_w = d2d_corner_of(d.triangles[t], neighbour);
        if (at_w >= 0 && at_w != at_v) {
            d2d_mark_edge(d, t, 3 - at_v - at_w, mark);
            joined = true;
        }
    }
    return joined;
}

int d2d_b_unconstrain_edge(d2d &d, int_pair edge)
{
    int_vector ball;
    TRY(d2d_b_vertex_ball(d, edge.a, ball));
    drop_table_edge(d, edge);
    mark_spoke(d, ball, edge.a, edge.b, d2d_mark_free);
    return status_ok;
}

// ---- Vertices ----

static void delete_triangle(d2d &d, int t)
{
    d.triangles[t] = {};
    d.triangles[t].neighbours[0] = d.free_triangle;
    d.free_triangle = t;
}

// Moves v onto its neighbour w, unless a triangle would turn over or become flat.
static bool d2d_collapse_vertex(d2d &d, int v, int w, const int_vector &ball)
{
    for (const int t : ball) {
        const d2d_triangle &triangle = d.triangles[t];
        const int k = d2d_corner_of(triangle, v);
        if (d2d_corner_of(triangle, w) < 0 &&
            !(d2d_area(d, w, triangle.vertices[d2d_next(k)], triangle.vertices[d2d_previous(k)]) > 0))
            return false;
    }
    for (const int t : ball) {
        d2d_triangle &triangle = d.triangles[t];
        const int at_v = d2d_corner_of(triangle, v), at_w = d2d_corner_of(triangle, w);
        if (at_w < 0) {
            triangle.vertices[at_v] = w;
            d.circles[t].radius2 = -1;
            d.vertices[w].triangle = t;
            continue;
        }
        // The two other edges of a triangle between v and w become one.
        const int outer = triangle.neighbours[at_v], inner = triangle.neighbours[at_w];
        const uint8_t mark = triangle.marks[at_v];
        if (outer)
            d.triangles[outer].neighbours[d2d_edge_towards(d.triangles[outer], t)] = inner;
        if (inner) {
            const int edge = d2d_edge_towards(d.triangles[inner], t);
            d.triangles[inner].neighbours[edge] = outer;
            d.triangles[inner].marks[edge] = mark;
        }
        d.vertices[triangle.vertices[3 - at_v - at_w]].triangle = outer ? outer : inner;
        delete_triangle(d, t);
    }
    int &cell = d.cells[d2d_grid_cell(d, d.vertices[v].uv)];
    if (cell == v)
        cell = w;
    d.vertices[v].triangle = 0;
    return true;
}

static bool collapse_onto_any(d2d &d, int v, const int_vector &ball)
{
    // Turning around, each neighbour is the next corner of one triangle.
    for (const int t : ball) {
        const d2d_triangle &triangle = d.triangles[t];
        if (d2d_collapse_vertex(d, v, triangle.vertices[d2d_next(d2d_corner_of(triangle, v))], ball))
            return true;
    }
    return false;
}

// Swaps edges that end at v, so that it has fewer neighbours.
static bool swap_around(d2d &d, int v, const int_vector &ball)
{
    bool swapped = false;
    for (int i = 0; i < ball.count; i++) {
        const int t = ball[i], next = i + 1 < ball.count ? ball[i + 1] : swapped ? 0 : ball[0];
        const int edge = d2d_next(d2d_corner_of(d.triangles[t], v));
        if (next && d.triangles[t].neighbours[edge] == next && d2d_swap_edge(d, t, edge, removal_tolerance)) {
            swapped = true;
            i++;
        }
    }
    return swapped;
}

// The last vertex gives its number back. So no constraint may wait for it, or the next vertex with that number would
// inherit it.
static void drop_vertex(d2d &d, int v)
{
    for (int id = d.edges.count(); id > d.processed_edges; id--)
        if (d.edges.key(id).a == v || d.edges.key(id).b == v)
            hash_remove(d.edges, d.edges.key(id));
    d.vertices[v].flags |= d2d_vertex_removed;
    d.processed_vertices = std::min(d.processed_vertices, v - 1);
    if (v == d.vertex_count())
        d.vertices.count--;
}

// A constrained edge of a vertex, which is free while the vertex is being removed.
struct d2d_tie {
    int neighbour;
    uint8_t mark;
};

static int untie(d2d &d, int v, buffer<d2d_tie> &ties)
{
    int_vector ball;
    TRY(d2d_b_vertex_ball(d, v, ball));
    TRY(ties.reserve(ball.count));
    for (const int t : ball) {
        const int at_v = d2d_corner_of(d.triangles[t], v), edge = d2d_next(at_v);
        if (const uint8_t mark = d.triangles[t].marks[edge]; mark != d2d_mark_free)
            TRY(ties.append({d.triangles[t].vertices[d2d_previous(at_v)], mark}));
        d2d_mark_edge(d, t, edge, d2d_mark_free);
    }
    return status_ok;
}

// Constrains the edges of a vertex that has to stay. Those that were swapped away wait to be recovered.
static int tie_again(d2d &d, int v, const buffer<d2d_tie> &ties)
{
    int_vector ball;
    TRY(d2d_b_vertex_ball(d, v, ball));
    for (const d2d_tie &tie : ties) {
        const bool joined = mark_spoke(d, ball, v, tie.neighbour, tie.mark);
        if (const int id = joined ? 0 : hash_find(d.edges, {v, tie.neighbour})) {
            d.edges.value(id).flags &= ~d2d_edge_recovered;
            d.processed_edges = std::min(d.processed_edges, id - 1);
        }
    }
    return status_ok;
}

int d2d_b_remove_vertex(d2d &d, int v, bool &removed)
{
    if (v < 1 || v > d.vertex_count())
        return status_error;
    if (d.vertices[v].flags & d2d_vertex_corner)
        return status_ok;
    bool done = !d.vertices[v].triangle;
    if (!done) {
        buffer<d2d_tie> ties;
        int_vector ball;
        TRY(untie(d, v, ties));
        for (int attempt = 0; attempt < removal_attempts && !done; attempt++) {
            TRY(d2d_b_vertex_ball(d, v, ball));
            done = collapse_onto_any(d, v, ball);
            if (!done && !swap_around(d, v, ball))
                break;
        }
        if (!done)
            return tie_again(d, v, ties);
        for (const d2d_tie &tie : ties)
            drop_table_edge(d, {v, tie.neighbour});
    }
    removed = true;
    drop_vertex(d, v);
    return status_ok;
}
