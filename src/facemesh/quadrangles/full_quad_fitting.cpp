// Coarse elements that can be cut. On a curved boundary the middle of an edge can lie outside the coarse element that
// it is to cut, so the elements along the boundary are changed first where cutting them would fold: edges are swapped,
// and vertices pushed away or inserted.
#include "facemesh/quadrangles/full_quad_outline.h"
#include "facemesh/quadrangles/full_quads.h"
#include "facemesh/quadrangles/quads.h"

#include <algorithm>

constexpr float insertion_tolerance = 1e-4f;
constexpr int fitting_rounds = 20; // far more than are needed
constexpr int convex_rounds = 4;   // of these, that look for convex parts; later ones are content when no part folds

// ---- One element ----

// How far a place lies out of a triangle, as the area between it and the edge beyond which it lies; 0 when it lies
// inside.
static double beyond_triangle(const mesh2d &mesh, const vec2 &uv, const mesh2d_triangle &t, int &side)
{
    for (int k : {2, 0, 1}) {
        const double area =
            signed_area(uv, mesh.points[t.vertices[next_corner(k)]].uv, mesh.points[t.vertices[previous_corner(k)]].uv);
        if (area < -outline_tolerance) {
            side = k;
            return -area;
        }
    }
    return 0;
}

// The corner at which two sides run nearly straight on, where the one part of the element would have a corner near a
// half turn for ever; -1 when there is none. Sides inside the face may still turn.
static int find_straight_corner(const mesh2d &mesh, const int *corners, int count)
{
    constexpr double least_sines[3] = {0, 0.05, 0.25}; // by how many of the two sides lie on the boundary
    for (int i = 0; i < count; i++) {
        vec3 ways[2];
        int fixed = 0;
        for (int k = 0; k < 2; k++) {
            const int end = corners[(i + (k ? 1 : count - 1)) % count];
            const int *middle = hash_value(mesh.midpoints, {corners[i], end});
            const bool on_boundary = middle && *middle != no_midpoint;
            ways[k] = mesh.points[on_boundary ? *middle : end].xyz - mesh.points[corners[i]].xyz;
            fixed += on_boundary;
        }
        const double least2 = least_sines[fixed] * least_sines[fixed] * length2(ways[0]) * length2(ways[1]);
        if (dot(ways[0], ways[1]) < 0 && length2(cross(ways[0], ways[1])) < least2)
            return i;
    }
    return -1;
}

// Whether an element can be cut in parts that are no worse than wanted.
static bool element_ok(const mesh2d &mesh, const int *corners, int count, element_parts wanted)
{
    element_outline outline(mesh, corners, count);
    for (int i = 0; i < count; i++) {
        const int a = corners[i], b = corners[(i + 1) % count];
        const int *middle = hash_value(mesh.midpoints, {a, b});
        if (middle && *middle == no_midpoint)
            return true;
        outline.places[2 * i + 1] = middle ? mesh.points[*middle].uv : mesh2d_fullquad_edge_middle(mesh, a, b);
    }
    vec2 centre;
    return mesh2d_fullquad_find_centre(outline, centre) >= wanted &&
           (wanted != element_parts::convex || find_straight_corner(mesh, corners, count) < 0);
}

// Whether a free triangle can be cut; if not, the midpoint that is most in the way and the edge that it is to cut, and
// the edge beyond which it lies, -1 when it lies inside.
static bool mesh2d_fullquad_check_triangle(const mesh2d &mesh, int t, element_parts wanted, int &midpoint, int &edge,
                                           int &beyond)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    midpoint = 0;
    beyond = -1;
    double farthest = 0; // those of straight edges may lie out by a rounding error
    for (int k = 0; k < 3; k++)
        if (const int middle = mesh2d_fullquad_boundary_midpoint(mesh, triangle, k)) {
            int side = -1;
            const double distance = beyond_triangle(mesh, mesh.points[middle].uv, triangle, side);
            if (midpoint && distance <= farthest)
                continue;
            midpoint = middle;
            edge = k;
            beyond = side;
            farthest = distance;
        }
    return !midpoint || element_ok(mesh, triangle.vertices, 3, wanted);
}

static bool mesh2d_fullquad_check_pair(const mesh2d &mesh, int t, element_parts wanted)
{
    const mesh2d_triangle &triangle = mesh.triangles[t], &other = mesh.triangles[partner(triangle)];
    int corners[4], midpoints = 0;
    for (int k = 0; k < 3; k++)
        midpoints += (mesh2d_fullquad_boundary_midpoint(mesh, triangle, k) != 0) +
                     (mesh2d_fullquad_boundary_midpoint(mesh, other, k) != 0);
    mesh2d_pair_corners(mesh, t, partner_edge(triangle), corners);
    return midpoints ? element_ok(mesh, corners, 4, wanted)
                     : mesh2d_pair_convex_uv(mesh, t, partner_edge(triangle)); // a vertex beside it may have moved
}

// Whether the triangles around a vertex keep an area when it moves; they lose it where another vertex stands already.
static bool has_room_at(const mesh2d &mesh, int vertex, const vec2 &uv, const buffer<int> &ball)
{
    return std::all_of(ball.begin(), ball.end(), [&](int t) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        const int k = corner_of(triangle, vertex);
        return k < 0 || signed_area(uv, mesh.points[triangle.vertices[next_corner(k)]].uv,
                                    mesh.points[triangle.vertices[previous_corner(k)]].uv) >= insertion_tolerance;
    });
}

// Whether the elements around a vertex that can be cut along the boundary still can when it moves: two of them might
// pull at it by turns.
static bool keeps_cuts(mesh2d &mesh, int vertex, const vec2 &uv, const buffer<int> &ball)
{
    const auto can_cut = [&](int t) {
        int midpoint, edge, beyond;
        return mesh.triangles[t].pair
                   ? mesh2d_fullquad_check_pair(mesh, t, element_parts::concave)
                   : mesh2d_fullquad_check_triangle(mesh, t, element_parts::concave, midpoint, edge, beyond);
    };
    const vec2 at = mesh.points[vertex].uv;
    return std::all_of(ball.begin(), ball.end(), [&](int t) {
        const bool before = can_cut(t);
        mesh.points[vertex].uv = uv;
        const bool after = can_cut(t);
        mesh.points[vertex].uv = at;
        return after || !before;
    });
}

// Puts a vertex beyond a midpoint, so that the element on the coarse edge reaches around it: a new one, or the one that
// is in its way. That one is merged into a neighbour when it can't go there.
static int mesh2d_fullquad_push_point(mesh2d &mesh, int t, int midpoint, int edge, mesh2d_insert_workspace &workspace)
{
    const mesh2d_triangle triangle = mesh.triangles[t];
    const vec2 a = mesh.points[triangle.vertices[next_corner(edge)]].uv;
    const vec2 b = mesh.points[triangle.vertices[previous_corner(edge)]].uv;
    const vec2 p = mesh.points[midpoint].uv, along = b - a;
    double where;
    const double distance2 = point_segment_dist2_2d(p, a, b, where);
    const vec2 push = std::sqrt(distance2) / length(along) * vec2{-along.y, along.x};
    const int apex = triangle.vertices[edge];
    const bool is_movable = mesh2d_is_movable(mesh.points[apex]);
    const vec2 at = mesh.points[apex].uv;
    constexpr double nearest_move = 2; // from there on it is merged into a neighbour
    buffer<int> ball;
    int done = 0;
    for (double far = 3; far > 0.1 && !done; far /= 2) { // nearer when the opposite wall is in the way
        vec2 uv = p + far * push;
        if (point_segment_dist2_2d(uv, a, b, where) < distance2)
            uv = p - far * push;
        bool placed = false; // also where the CAD gives no answer
        if (is_movable && signed_area(b, uv, at) > 0 && signed_area(uv, a, at) > 0) {
            TRY(mesh2d_vertex_ball(mesh, apex, ball));
            TRY(mesh2d_check_vertex_move(mesh, apex, uv, ball, done));
            if (done && has_room_at(mesh, apex, uv, ball) && keeps_cuts(mesh, apex, uv, ball))
                TRY(mesh2d_try_to_place_vertex(mesh, apex, uv, placed));
            if (placed) {
                for (int around : ball)
                    mesh2d_triangle_changed(mesh, around);
                return status_ok;
            }
            done = 0;
            if (far < nearest_move)
                break;
            continue;
        }
        TRY(mesh2d_add_point(mesh, uv, {}, workspace.point));
        workspace.start = t;
        TRY(mesh2d_try_to_place_vertex(mesh, workspace.point, uv, placed));
        if (placed)
            TRY(mesh2d_insert_point(mesh, workspace, insertion_tolerance, 1, done));
        if (!done)
            mesh.point_count--;
    }
    for (int i = 0; i < ball.count && !done; i++) {
        const mesh2d_triangle &around = mesh.triangles[ball[i]];
        TRY(mesh2d_collapse_vertex(mesh, apex, around.vertices[next_corner(corner_of(around, apex))], &ball, 0, done));
    }
    return status_ok;
}

// ---- All elements ----

// Makes an edge of a chain across a seam an ordinary one: these have done their work when elements are to be cut.
static void release_chain(mesh2d &mesh, int t, int k)
{
    mesh2d_triangle &triangle = mesh.triangles[t], &other = mesh.triangles[triangle.neighbours[k]];
    const int id =
        mesh2d_find_boundary_edge(mesh.edges, triangle.vertices[next_corner(k)], triangle.vertices[previous_corner(k)]);
    if (!id || mesh.edges[id].second_reference != -1 || triangle.kinds[k] != mesh2d_kind_internal)
        return;
    mesh.edges[id].flags &= ~mesh2d_edge_recovered;
    triangle.kinds[k] = other.kinds[edge_towards(other, t)] = mesh2d_kind_none;
}

// One visit of all elements, which swaps edges or inserts points where cutting would make worse parts than wanted.
static int fit_elements(mesh2d &mesh, mesh2d_insert_workspace &workspace, element_parts wanted, bool swapping,
                        bool &changed)
{
    changed = false;
    const int count = mesh.triangle_count; // inserted points make more, for the next visit
    for (int t = 1; t <= count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        const int other = partner(triangle);
        if (!in_domain(mesh, triangle) || triangle.mark == mesh2d_mark_layer ||
            (other && mesh.triangles[other].mark == mesh2d_mark_layer))
            continue;
        if (other) {
            if (mesh2d_fullquad_check_pair(mesh, t, wanted))
                continue;
            mesh2d_unpair(mesh, t);
            changed = true;
        }
        int midpoint, edge, beyond, swapped;
        if (mesh2d_fullquad_check_triangle(mesh, t, wanted, midpoint, edge, beyond))
            continue;
        changed = true;
        if (beyond < 0)
            beyond = find_straight_corner(mesh, triangle.vertices, 3); // the edge opposite gives way to one from there
        if (!swapping) {
            TRY(mesh2d_fullquad_push_point(mesh, t, midpoint, edge, workspace));
            continue;
        }
        if (beyond < 0)
            continue;
        release_chain(mesh, t, beyond);
        if (const int n = triangle.neighbours[beyond])
            mesh2d_unpair(mesh, n);
        TRY(mesh2d_swap_with_quality(mesh, t, beyond, swapped));
    }
    return status_ok;
}

static int fit_mesh(mesh2d &mesh)
{
    mesh2d_insert_workspace workspace;
    TRY(mesh2d_insert_workspace_init(workspace));
    TRY(mesh2d_next_colour(mesh));
    const int inside = mesh2d_colour_counter(mesh), outside = mesh2d_colour_counter(mesh);
    for (int t = 1; t <= mesh.triangle_count; t++)
        mesh.colours[t] = static_cast<uint16_t>(in_domain(mesh, mesh.triangles[t]) ? inside : outside);
    workspace.colour = inside;
    bool changed = true;
    for (int round = 0; round < fitting_rounds && changed; round++) {
        const element_parts wanted = round < convex_rounds ? element_parts::convex : element_parts::concave;
        TRY(fit_elements(mesh, workspace, wanted, round % 2 == 0, changed));
    }
    return status_ok;
}

int mesh2d_fullquad_prepare_split(mesh2d &mesh)
{
    const int status = fit_mesh(mesh);
    mesh.colours.release();
    return status;
}
