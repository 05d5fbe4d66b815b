// The constrained edges of the triangulation, recovered by swapping what crosses them: the turn around both ends finds
// the crossed edge nearest to the end, and where the shape around it allows no swap, a bounded random walk along the
// edge swaps others first.
#include "facemesh/triangles/boundary.h"

#include "foundation/random_coin.h"

#include <algorithm>
#include <cmath>

constexpr int most_walks = 23;           // for one edge, from either end
constexpr int longest_walk = 11;         // in edges crossed
constexpr float walk_probability = 0.5f; // of a swap on a walk under the smallest tolerances

// ---- Crossings ----

// Whether the segments p-q and r-s cross or touch.
static bool mesh2d_segments_cross(const mesh2d &mesh, int p, int q, int r, int s)
{
    return segments_intersect_2d(mesh.points[p].uv, mesh.points[q].uv, mesh.points[r].uv, mesh.points[s].uv, 0);
}

static bool same_edge(const int edge[2], int a, int b)
{
    return (edge[0] == a && edge[1] == b) || (edge[0] == b && edge[1] == a);
}

// ---- Exchange of boundary vertices ----

// The diagonal of the boundary's box in space.
static double boundary_diagonal(const mesh2d &mesh)
{
    mesh2d_extent extent;
    for (int id = 1; id <= mesh.edges.count(); id++)
        for (const int v : mesh.edges[id].vertices)
            extent.add(mesh.points[v].xyz);
    return length(extent.high - extent.low);
}

// The boundary vertices to exchange so that two crossing boundary edges part: the ends of the shortest edge between
// them, when that is short enough. done is 1 when there are such.
static int mesh2d_pick_swap_edge(mesh2d &mesh, const int segment[2], const int crossed[2], int &done, int &first,
                                 int &second)
{
    done = 0;
    const auto holds = [](const int pair[2], int p) { return pair[0] == p || pair[1] == p; };
    if (holds(crossed, segment[0]) || holds(crossed, segment[1]))
        return status_error;
    const auto distance = [&](int p, int q) { return length(mesh.points[p].xyz - mesh.points[q].xyz); };
    double shortest = INFINITY;
    for (int id = 1; id <= mesh.edges.count(); id++) {
        const int *v = mesh.edges[id].vertices;
        const bool joins =
            (holds(segment, v[0]) && holds(crossed, v[1])) || (holds(crossed, v[0]) && holds(segment, v[1]));
        if (!joins || !(mesh.points[v[0]].flags & mesh.points[v[1]].flags & mesh2d_point_movable) ||
            hash_find(mesh.exchanged_edges, id) || !(distance(v[0], v[1]) < shortest))
            continue;
        shortest = distance(v[0], v[1]);
        first = holds(segment, v[0]) ? v[0] : v[1];
        second = first == v[0] ? v[1] : v[0];
    }
    constexpr double longest_exchange = 0.1; // over the boundary's diagonal
    if (!(shortest <= longest_exchange * boundary_diagonal(mesh)))
        return status_ok;
    done = 1;
    if (!(distance(crossed[0], crossed[1]) > distance(segment[0], segment[1])))
        std::swap(first, second);
    return status_ok;
}

// Exchanges the places of two boundary vertices and resets the triangulation to the box; signal becomes 1.
static int mesh2d_exchange_boundary_vertices(mesh2d &mesh, int first, int second, int &signal)
{
    if (first < 1 || first > mesh.point_count || second < 1 || second > mesh.point_count)
        return status_error;
    if (const int id = mesh2d_find_boundary_edge(mesh.edges, first, second); id)
        TRY(hash_stored(hash_insert(mesh.exchanged_edges, id)));
    for (int id = 1; id <= mesh.edges.count(); id++)
        mesh.edges[id].flags &= ~mesh2d_edge_recovered;
    for (int p = mesh2d_box_corners + 1; p <= mesh.point_count; p++) {
        if (mesh.points[p].flags & mesh2d_point_removed)
            continue;
        mesh.points[p].flags &= static_cast<uint16_t>(~mesh2d_point_inserted);
        mesh.points[p].triangle = 0;
    }
    std::swap(mesh.points[first].uv, mesh.points[second].uv);
    for (int p : {first, second})
        mesh.metrics[p].flags = 0; // it belongs to the place
    mesh2d_reset_box(mesh);
    mesh2d_free_location_grid(mesh);
    TRY(mesh2d_build_location_grid(mesh));
    signal = 1;
    return status_ok;
}

// ---- One edge ----

struct recovery {
    mesh2d &mesh;
    mesh2d_edge_walk &walk;
    const mesh2d_swap_criteria &criteria;
    int walks = 0; // random ones
};

static int try_swap(recovery &r, int t, int edge, int &swapped)
{
    swapped = 0;
    const int *v = r.mesh.triangles[t].vertices;
    if ((r.walk.flags & mesh2d_walk_protected) &&
        same_edge(r.walk.protected_edge, v[next_corner(edge)], v[previous_corner(edge)]))
        return status_ok;
    return mesh2d_swap_edge(r.mesh, t, edge, r.criteria, swapped);
}

// From a triangle at the end a, across its edge towards b, swaps the first crossed edge beyond that allows it. ended is
// 1 when the recovery can't go on.
static int random_walk(recovery &r, int a, int b, int t, int edge, int &swapped, int &ended)
{
    swapped = 0;
    ended = ++r.walks > most_walks;
    for (int step = 0; step < longest_walk && !ended; step++) {
        const int n = r.mesh.triangles[t].neighbours[edge];
        if (!n) {
            ended = 1;
            break;
        }
        const mesh2d_triangle &next = r.mesh.triangles[n];
        const int back = edge_towards(next, t);
        if (back < 0)
            return status_error;
        int crossed = -1;
        for (int k = 0; k < 3 && crossed < 0; k++) {
            const int p = next.vertices[next_corner(k)], q = next.vertices[previous_corner(k)];
            if (k != back && p != b && q != b && mesh2d_segments_cross(r.mesh, a, b, p, q))
                crossed = k;
        }
        if (crossed < 0)
            return status_ok; // nothing is left between here and b
        if (r.walk.probability == 0 || random_coin(r.mesh.seed, r.walk.probability)) {
            TRY(try_swap(r, n, crossed, swapped));
            if (swapped)
                return status_ok;
        }
        t = n;
        edge = crossed;
    }
    return status_ok;
}

// Writes the walk's kind on both sides of an edge of a triangle.
static void write_kind(recovery &r, int t, int edge)
{
    mesh2d_triangle &triangle = r.mesh.triangles[t];
    triangle.kinds[edge] = r.walk.kind;
    if (const int n = triangle.neighbours[edge]; n)
        if (const int back = edge_towards(r.mesh.triangles[n], t); back >= 0)
            r.mesh.triangles[n].kinds[back] = r.walk.kind;
}

// Turns around a, swapping what the segment a-b crosses there. ended is 1 when the other end has no chance either.
static int turn_around(recovery &r, int a, int b, int &found, int &ended)
{
    mesh2d &mesh = r.mesh;
    const int segment[2] = {a, b};
    int stamp = mesh2d_next_visit_stamp(mesh);
    int t = mesh.points[a].triangle;
    ended = !t;
    // A swap takes a crossing away, so that there are fewer than triangles; flat ones could swap for ever.
    int64_t turns_left = 100 + 10 * static_cast<int64_t>(mesh.triangle_count);
    while (!ended) {
        mesh2d_triangle &triangle = mesh.triangles[t];
        triangle.stamp = stamp;
        const int i = corner_of(triangle, a);
        if (i < 0 || turns_left-- == 0)
            return i < 0 ? status_error : status_ok;
        const int c = triangle.vertices[next_corner(i)], d = triangle.vertices[previous_corner(i)];
        if (c == b || d == b) {
            found = ended = 1;
            if (r.walk.flags & mesh2d_walk_kind)
                write_kind(r, t, c == b ? previous_corner(i) : next_corner(i));
            return status_ok;
        }
        if (c == d)
            return status_error;
        if (mesh2d_segments_cross(mesh, a, b, c, d)) {
            if (triangle.kinds[i]) {
                ended = !(r.walk.flags & mesh2d_walk_exchange);
                if (ended)
                    return status_ok;
                const int crossed[2] = {c, d};
                int done = 0, first = 0, second = 0;
                TRY(mesh2d_pick_swap_edge(mesh, segment, crossed, done, first, second));
                if (done) {
                    ended = 1;
                    return mesh2d_exchange_boundary_vertices(mesh, first, second, r.walk.exchanged);
                }
            } else {
                int swapped = 0;
                TRY(try_swap(r, t, i, swapped));
                if (!swapped && (r.walk.flags & mesh2d_walk_random))
                    TRY(random_walk(r, a, b, t, i, swapped, ended));
                if (ended)
                    return status_ok;
                if (swapped) {
                    // A walk through vertices on the segment comes round to triangles at a, and may take them away.
                    if (corner_of(triangle, a) < 0)
                        t = mesh.points[a].triangle;
                    stamp = mesh2d_next_visit_stamp(mesh);
                    continue;
                }
            }
        }
        int next = triangle.neighbours[next_corner(i)];
        if (next && mesh.triangles[next].stamp == stamp)
            next = triangle.neighbours[previous_corner(i)];
        if (!next)
            ended = 1;
        else if (mesh.triangles[next].stamp == stamp)
            return status_ok;
        t = next;
    }
    return status_ok;
}

int mesh2d_recover_edge(mesh2d &mesh, mesh2d_edge_walk &walk, const mesh2d_swap_criteria &criteria, int &found)
{
    found = 0;
    recovery r = {mesh, walk, criteria};
    int ended = 0;
    TRY(turn_around(r, walk.edge[0], walk.edge[1], found, ended));
    return ended ? status_ok : turn_around(r, walk.edge[1], walk.edge[0], found, ended);
}

// ---- All boundary edges ----

constexpr double boundary_area_tolerance = 1e-6;

static int recover_boundary_edge(mesh2d &mesh, mesh2d_edge_walk &walk, const mesh2d_swap_criteria &criteria, int id,
                                 int &found)
{
    mesh2d_boundary_edge &edge = mesh.edges[id];
    std::copy(edge.vertices, edge.vertices + 2, walk.edge);
    walk.kind = static_cast<uint8_t>(edge.kind);
    TRY(mesh2d_recover_edge(mesh, walk, criteria, found));
    if (found)
        edge.flags |= mesh2d_edge_recovered;
    return status_ok;
}

// Recovers the failures again under a tolerance that shrinks, until no more are found.
static int refine_failures(mesh2d &mesh, mesh2d_edge_walk walk, buffer<int> &failures)
{
    constexpr double last_tolerance = 1e-12, random_tolerance = 1e-7;
    constexpr int most_vain_rounds = 5; // one after the other
    mesh2d_swap_criteria criteria;
    walk.flags &= ~mesh2d_walk_exchange;
    double tolerance = boundary_area_tolerance;
    for (int vain_rounds = 0; failures.count > 0 && vain_rounds < most_vain_rounds;) {
        tolerance *= 0.1;
        if (tolerance < last_tolerance)
            break;
        if (tolerance < random_tolerance)
            walk.probability = walk_probability;
        criteria.area_tolerance = tolerance;
        const int before = failures.count;
        for (int i = 0; i < failures.count;) {
            int found = 0;
            TRY(recover_boundary_edge(mesh, walk, criteria, failures[i], found));
            if (!found) {
                i++;
                continue;
            }
            failures[i] = failures.back();
            failures.count--;
        }
        vain_rounds = failures.count == before ? vain_rounds + 1 : 0;
    }
    return status_ok;
}

// Tries every boundary edge that isn't there yet and lists those that can't be had. Ends early when two boundary
// vertices have exchanged their places.
static int recover_missing_edges(mesh2d &mesh, mesh2d_edge_walk &walk, buffer<int> &failures)
{
    mesh2d_swap_criteria criteria;
    criteria.area_tolerance = boundary_area_tolerance;
    failures.clear();
    for (int id = 1; id <= mesh.edges.count() && !walk.exchanged; id++) {
        const mesh2d_boundary_edge &edge = mesh.edges[id];
        if ((edge.flags & mesh2d_edge_recovered) ||
            ((mesh.points[edge.vertices[0]].flags | mesh.points[edge.vertices[1]].flags) & mesh2d_point_removed))
            continue;
        int found = 0;
        TRY(recover_boundary_edge(mesh, walk, criteria, id, found));
        if (!found)
            TRY(failures.append(id));
    }
    return status_ok;
}

// Between the sweeps the triangulation is changed as a whole. In a resilient mesh one more sweep may exchange vertices.
int mesh2d_recover_boundary_edges(mesh2d &mesh, int *retry)
{
    constexpr int circumcircle_sweep = 3, last_sweep = 6;
    TRY(mesh2d_build_neighbours(mesh));
    mesh2d_edge_walk walk;
    walk.flags = mesh2d_walk_random | mesh2d_walk_kind;
    buffer<int> failures;
    for (int sweep = 1;; sweep++) {
        TRY(recover_missing_edges(mesh, walk, failures));
        if (walk.exchanged) {
            *retry = walk.exchanged;
            return status_ok;
        }
        TRY(refine_failures(mesh, walk, failures));
        if (failures.empty())
            return status_ok;
        if (sweep == last_sweep && retry && mesh.resilient_mode)
            walk.flags |= mesh2d_walk_exchange;
        else if (sweep >= last_sweep)
            return status_error;
        else
            TRY(sweep == circumcircle_sweep ? mesh2d_swap_pass_circumcircle(mesh) : mesh2d_swap_pass(mesh, 0));
    }
}

// ---- Forced edges ----

int mesh2d_force_edge(mesh2d &mesh, const int edge1[2], const int edge2[2], int colour, int &missing)
{
    constexpr double first_tolerance = 1e-4, last_tolerance = 1e-8, random_tolerance = 1e-7;
    TRY(mesh2d_build_neighbours(mesh));
    mesh2d_swap_criteria criteria;
    criteria.frozen_colour = colour;
    mesh2d_edge_walk walk;
    walk.flags = mesh2d_walk_random | mesh2d_walk_protected;
    const int *edges[2] = {edge1, edge2};
    int found[2] = {0, 0};
    missing = 2;
    for (double tolerance = first_tolerance; missing && !(tolerance < last_tolerance); tolerance *= 0.1) {
        criteria.area_tolerance = tolerance;
        walk.probability = tolerance < random_tolerance ? walk_probability : 0;
        for (int i = 0; i < 2; i++) {
            if (found[i])
                continue;
            std::copy(edges[i], edges[i] + 2, walk.edge);
            std::copy(edges[1 - i], edges[1 - i] + 2, walk.protected_edge);
            TRY(mesh2d_recover_edge(mesh, walk, criteria, found[i]));
        }
        missing = 2 - found[0] - found[1];
    }
    return status_ok;
}
