// Meshes of quadrangles only. Cutting an element through the middles of its sides gives quadrangles alone, whatever it
// was, but halves every edge: the boundary is therefore first coarsened by two, and the points that this takes out come
// back as the middles of the coarse edges. On a curved boundary such a middle can lie outside the coarse element that
// it is to cut, so the elements along the boundary are changed first where cutting them would fold.
#include "facemesh/full_quads.h"

#include "facemesh/metric_length.h"
#include "facemesh/poles.h"
#include "facemesh/quads.h"
#include "foundation/multimap.h"
#include "foundation/text.h"

#include <algorithm>

constexpr int no_midpoint = -1; // of an edge that may not be cut
constexpr double inside_tolerance = 1e-4;
constexpr float insertion_tolerance = 1e-4f;
constexpr int fitting_rounds = 20; // far more than are needed
constexpr int convex_rounds = 4;   // of these, that look for convex parts; later ones are content when no part folds

// ---- Coarse boundary ----

struct coarse_boundary {
    mesh2d_boundary_edges edges;
    pair_map midpoints; // of their ends, as mesh2d::midpoints
};

// Adds an edge and what cuts it later. Two edges between the same ends, or an edge from a point to itself, would lose
// what they enclose.
static int add_coarse_edge(coarse_boundary &coarse, const mesh2d_boundary_edge &edge, int midpoint)
{
    const int known = coarse.edges.count();
    int id = 0;
    if (edge.vertices[0] == edge.vertices[1])
        return status_error;
    TRY(mesh2d_add_boundary_edge(coarse.edges, edge, id));
    if (id <= known)
        return status_error;
    return hash_stored(pair_map_set(coarse.midpoints, {edge.vertices[0], edge.vertices[1]}, midpoint));
}

// Joins the edges of one curve in pairs; -1 when they aren't one chain of an even number.
static int coarsen_curve(const mesh2d_boundary_edges &edges, const int *ids, int count, coarse_boundary &coarse)
{
    mesh2d_boundary_edge edge = edges[ids[count - 1]];
    edge.flags = 0;
    if (edge.kind == mesh2d_kind_degenerate || edge.kind == mesh2d_kind_outside_second_degenerate) {
        edge.kind = mesh2d_kind_degenerate;
        for (int i = 0; i < count; i++) {
            edge.vertices[0] = edges[ids[i]].vertices[1];
            edge.vertices[1] = edges[ids[i]].vertices[0];
            TRY(add_coarse_edge(coarse, edge, no_midpoint));
        }
        return status_ok;
    }
    if (count % 2)
        return status_error;

    multimap neighbours;
    TRY(multimap_init(neighbours, count, count + 1, 2, 2));
    for (int i = 0; i < count; i++) {
        const int *v = edges[ids[i]].vertices;
        TRY(hash_stored(multimap_insert(neighbours, v[0], v[1])));
        TRY(hash_stored(multimap_insert(neighbours, v[1], v[0])));
    }
    int start = 1; // an end of the chain
    while (start <= neighbours.keys.count() && multimap_count(neighbours, start) == 2)
        start++;
    if (start > neighbours.keys.count())
        start = 1; // closed: the line mesh looked for crossings of the chords from here on
    const auto after = [&](int vertex, int before) {
        for (int v : multimap_items(neighbours, vertex))
            if (v != before)
                return v;
        return 0;
    };
    if (edge.kind != mesh2d_kind_internal)
        edge.kind = mesh2d_kind_boundary;
    int middle = 0;
    edge.vertices[1] = neighbours.keys.key(start);
    for (int i = 0; i < count; i += 2) {
        edge.vertices[0] = edge.vertices[1];
        middle = after(edge.vertices[0], middle);
        edge.vertices[1] = middle ? after(middle, edge.vertices[0]) : 0;
        if (!edge.vertices[1])
            return status_error;
        TRY(add_coarse_edge(coarse, edge, middle));
    }
    return status_ok;
}

int mesh2d_fullquad_prepare_boundary(mesh2d &mesh)
{
    const int count = mesh.edges.count();
    coarse_boundary coarse;
    int_set curves;
    buffer<int> curve_of, ids;
    TRY(pair_map_resize(coarse.midpoints, count / 2 + 1, count / 2 + 1));
    TRY(int_set_resize(curves, count / 2 + 1, 0));
    TRY(curve_of.resize(count + 1));
    TRY(ids.reserve_exact(count));
    for (int id = 1; id <= count; id++) {
        if (mesh.edges[id].second_reference == -1)
            continue; // of no curve
        curve_of[id] = int_set_insert(curves, mesh.edges[id].second_reference);
        TRY(hash_stored(curve_of[id]));
        TRY(ids.append(id));
    }
    std::sort(ids.begin(), ids.end(),
              [&](int a, int b) { return curve_of[a] != curve_of[b] ? curve_of[a] < curve_of[b] : a < b; });
    for (int first = 0, last = 0; first < ids.count; first = last) {
        while (last < ids.count && curve_of[ids[last]] == curve_of[ids[first]])
            last++;
        TRY(coarsen_curve(mesh.edges, ids.data + first, last - first, coarse));
    }
    for (int i = 1; i <= coarse.midpoints.count(); i++)
        if (const int middle = coarse.midpoints.value(i); middle != no_midpoint)
            mesh.points[middle].flags |= mesh2d_point_set_aside;
    if (mesh.layer_spec_count > 0)
        mesh.fine_edges = std::move(mesh.edges);
    mesh.edges = std::move(coarse.edges);
    mesh.midpoints = std::move(coarse.midpoints);
    return status_ok;
}

// ---- Centres ----

// An element's corners and the points that cut its sides, in turns.
struct element_outline {
    int count; // of corners
    vec2 places[8];

    // A pole stands where the element sees it. The points that cut the sides are left to set.
    element_outline(const mesh2d &mesh, const int *corners, int corner_count) : count(corner_count)
    {
        const auto uv = [&](int i) { return mesh.points[corners[i % count]].uv; };
        for (int i = 0; i < count; i++)
            places[2 * i] = mesh2d_seen_from(mesh, corners[i], 0.5 * (uv(i + 1) + uv(i + count - 1)));
    }
    const vec2 &operator[](int i) const { return places[i % (2 * count)]; }
};

static vec2 edge_middle(const mesh2d &mesh, int a, int b)
{
    return 0.5 * (mesh2d_seen_from(mesh, a, mesh.points[b].uv) + mesh2d_seen_from(mesh, b, mesh.points[a].uv));
}

static bool sees_outline(const vec2 &centre, const element_outline &outline)
{
    for (int i = 0; i < 2 * outline.count; i++)
        if (signed_area(centre, outline[i], outline[i + 1]) < 0)
            return false;
    return true;
}

// Whether no part has a corner of more than a half turn.
static bool parts_are_convex(const vec2 &centre, const element_outline &outline)
{
    for (int i = 1; i < 2 * outline.count; i += 2)
        if (signed_area(outline[i], outline[i + 1], outline[i + 2]) < -inside_tolerance ||
            signed_area(outline[i + 2], centre, outline[i]) < -inside_tolerance)
            return false;
    return true;
}

// What becomes of an element's parts, from bad to good.
enum class element_parts { folded, concave, convex };

// Where the parts of an element meet best.
static element_parts find_centre(const element_outline &outline, vec2 &centre)
{
    vec2 corners, sides;
    for (int i = 0; i < 2 * outline.count; i += 2) {
        corners += outline[i];
        sides += outline[i + 1];
    }
    // First the middle of the curved element, then what keeps away from a side that is bent inwards.
    const vec2 places[5] = {outline.count == 4 ? 0.5 * sides - 0.25 * corners : (4 * sides - corners) / 9,
                            sides / outline.count, 0.5 * (outline[0] + outline[3]), 0.5 * (outline[2] + outline[5]),
                            0.5 * (outline[4] + outline[7])};
    const int count = outline.count == 4 ? 2 : 5;
    element_parts parts = element_parts::folded;
    centre = places[0];
    for (int i = 0; i < count; i++) {
        if (!sees_outline(places[i], outline))
            continue;
        const bool convex = parts_are_convex(places[i], outline);
        if (convex || parts == element_parts::folded)
            centre = places[i];
        if (convex)
            return element_parts::convex;
        parts = element_parts::concave;
    }
    return parts;
}

// ---- Elements that can be cut ----

// How far a place lies out of a triangle, as the area between it and the edge beyond which it lies; 0 when it lies
// inside.
static double beyond_triangle(const mesh2d &mesh, const vec2 &uv, const mesh2d_triangle &t, int &side)
{
    for (int k : {2, 0, 1}) {
        const double area =
            signed_area(uv, mesh.points[t.vertices[next_corner(k)]].uv, mesh.points[t.vertices[previous_corner(k)]].uv);
        if (area < -inside_tolerance) {
            side = k;
            return -area;
        }
    }
    return 0;
}

// The point that will cut a boundary edge of a triangle; 0 when it is no boundary edge or stays whole.
static int boundary_midpoint(const mesh2d &mesh, const mesh2d_triangle &t, int k)
{
    if (!t.kinds[k])
        return 0;
    const int *found = pair_map_find(mesh.midpoints, {t.vertices[next_corner(k)], t.vertices[previous_corner(k)]});
    return found && *found != no_midpoint ? *found : 0;
}

// The corner between two boundary edges that run nearly straight on, where the one part of the element would have a
// corner near a half turn for ever; -1 when there is none.
static int find_straight_corner(const mesh2d &mesh, const int *corners, int count)
{
    constexpr double least_sine = 0.25;
    const auto middle = [&](int i, int j) {
        const int *found = pair_map_find(mesh.midpoints, {corners[i], corners[j]});
        return found && *found != no_midpoint ? *found : 0;
    };
    for (int i = 0; i < count; i++) {
        const int before = middle((i + count - 1) % count, i), after = middle(i, (i + 1) % count);
        if (!before || !after)
            continue;
        const vec3 &at = mesh.points[corners[i]].xyz;
        const vec3 a = mesh.points[before].xyz - at, b = mesh.points[after].xyz - at;
        if (dot(a, b) < 0 && length2(cross(a, b)) < least_sine * least_sine * length2(a) * length2(b))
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
        const int *middle = pair_map_find(mesh.midpoints, {a, b});
        if (middle && *middle == no_midpoint)
            return true;
        outline.places[2 * i + 1] = middle ? mesh.points[*middle].uv : edge_middle(mesh, a, b);
    }
    vec2 centre;
    return find_centre(outline, centre) >= wanted &&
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
        if (const int middle = boundary_midpoint(mesh, triangle, k)) {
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
        midpoints += (boundary_midpoint(mesh, triangle, k) != 0) + (boundary_midpoint(mesh, other, k) != 0);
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

// ---- Cutting ----

// A triangle next to an edge that stays whole leaves two points of which one should go.
struct leftover {
    int point, onto;
};

struct split {
    mesh2d &mesh;
    buffer<int> sides{}; // of every triangle there was: the points that cut its edges, 0 while they aren't known
    buffer<leftover> leftovers{};
    int done = 0; // stamp of the triangles that were cut
};

// Adds a point that cuts a side or an element. Every cut needs its points: where the surface gives no answer they stay
// between the ones around them, with the size at a corner.
static int add_split_point(mesh2d &mesh, const vec2 &uv, const vec3 &between, int corner, int &point)
{
    bool placed;
    TRY(mesh2d_add_point(mesh, uv, between, point));
    TRY(mesh2d_try_to_place_vertex(mesh, point, uv, placed));
    if (!placed) {
        TRY(mesh2d_keep_vertex_size(mesh, corner));
        mesh2d_set_size(mesh, point, mesh2d_get_size(mesh, corner));
        mesh.flags |= mesh2d_surface_failed;
    }
    mesh.points[point].flags = mesh2d_point_inserted;
    return status_ok;
}

// The point that cuts an edge of a triangle not cut yet, no_midpoint for an edge that stays whole. Both triangles of
// the edge get the same.
static int mesh2d_fullquad_edge_midpoint(split &s, int t, int k, int &point)
{
    mesh2d &mesh = s.mesh;
    point = s.sides[3 * t + k];
    if (point)
        return status_ok;
    const mesh2d_triangle triangle = mesh.triangles[t];
    const int_pair ends = {triangle.vertices[next_corner(k)], triangle.vertices[previous_corner(k)]};
    if (const int *known = triangle.kinds[k] ? pair_map_find(mesh.midpoints, ends) : nullptr) {
        point = *known;
        if (point != no_midpoint)
            mesh.points[point].flags = (mesh.points[point].flags & ~mesh2d_point_set_aside) | mesh2d_point_inserted;
    } else {
        const vec3 between = 0.5 * (mesh.points[ends.a].xyz + mesh.points[ends.b].xyz);
        TRY(add_split_point(mesh, edge_middle(mesh, ends.a, ends.b), between, ends.a, point));
        if (triangle.kinds[k])
            TRY(hash_stored(pair_map_set(mesh.midpoints, ends, point)));
    }
    s.sides[3 * t + k] = point;
    if (const int n = triangle.neighbours[k])
        s.sides[3 * n + edge_towards(mesh.triangles[n], t)] = point;
    return status_ok;
}

// An element with its corners in cyclic order; side i runs from corner i to the next.
struct cut_element {
    int count = 0;
    int corners[4], sides[4];
    uint8_t kinds[4];
    int reused[2] = {0, 0}; // its triangles, which become the first of the new ones
    int region = 0;
};

static int add_side(split &s, cut_element &element, int i, int t, int k)
{
    element.kinds[i] = s.mesh.triangles[t].kinds[k];
    return mesh2d_fullquad_edge_midpoint(s, t, k, element.sides[i]);
}

// Writes a triangle with the kinds of its edges over one that is to be reused, or makes one; there is room.
static int put_triangle(split &s, cut_element &element, const int (&vertices)[3], const uint8_t (&kinds)[3])
{
    mesh2d &mesh = s.mesh;
    int t = std::exchange(element.reused[0], std::exchange(element.reused[1], 0));
    if (t) {
        mesh.triangles[t] = mesh2d_triangle{{vertices[0], vertices[1], vertices[2]}};
        mesh2d_triangle_changed(mesh, t);
    } else {
        t = mesh2d_add_triangle(mesh, vertices[0], vertices[1], vertices[2]);
    }
    mesh2d_triangle &triangle = mesh.triangles[t];
    std::copy(kinds, kinds + 3, triangle.kinds);
    triangle.region = element.region & 3;
    triangle.stamp = s.done;
    return t;
}

static int mesh2d_fullquad_centre(mesh2d &mesh, const cut_element &element, int &centre)
{
    element_outline outline(mesh, element.corners, element.count);
    vec3 between;
    for (int i = 0; i < element.count; i++) {
        outline.places[2 * i + 1] = mesh.points[element.sides[i]].uv;
        between += mesh.points[element.sides[i]].xyz / element.count;
    }
    vec2 uv;
    find_centre(outline, uv);
    return add_split_point(mesh, uv, between, element.corners[0], centre);
}

// A quadrangle at every corner: the centre, the point before the corner, the corner and the point after it.
static int cut_in_quadrangles(split &s, cut_element &element)
{
    int centre;
    TRY(mesh2d_fullquad_centre(s.mesh, element, centre));
    const int n = element.count;
    for (int i = n == 4; i < n + (n == 4); i++) {
        const int before = i % n, after = (i + 1) % n, corner = element.corners[after];
        const int first = put_triangle(s, element, {centre, element.sides[before], corner}, {element.kinds[before]});
        const int second = put_triangle(s, element, {centre, corner, element.sides[after]}, {element.kinds[after]});
        s.mesh.triangles[first].pair = 2; // across the edge from the centre to the corner
        s.mesh.triangles[second].pair = 3;
    }
    return status_ok;
}

// A triangle with one side that stays whole, or two.
static int cut_in_triangles(split &s, cut_element &element)
{
    const auto is_whole = [&](int i) { return element.sides[i % 3] == no_midpoint; };
    int i = 0; // the side that differs from the two others
    while (is_whole(i) == is_whole(i + 1) || is_whole(i) == is_whole(i + 2))
        i++;
    const int a = element.corners[i], b = element.corners[(i + 1) % 3], c = element.corners[(i + 2) % 3];
    const uint8_t ab = element.kinds[i], bc = element.kinds[(i + 1) % 3], ca = element.kinds[(i + 2) % 3];
    if (!is_whole(i)) {
        const int middle = element.sides[i];
        put_triangle(s, element, {a, middle, c}, {0, ca, ab});
        put_triangle(s, element, {middle, b, c}, {bc, 0, ab});
        return status_ok;
    }
    const int right = element.sides[(i + 1) % 3], left = element.sides[(i + 2) % 3];
    put_triangle(s, element, {right, a, b}, {ab, bc, 0});
    put_triangle(s, element, {a, right, left}, {0, ca, 0});
    put_triangle(s, element, {c, left, right}, {0, bc, ca});
    return s.leftovers.append({left, right});
}

static int cut(split &s, int t)
{
    mesh2d &mesh = s.mesh;
    TRY(mesh2d_reserve(mesh, 0, 6));
    if (const int other = partner(mesh.triangles[t]);
        other && (has_degenerate_side(mesh.triangles[t]) || has_degenerate_side(mesh.triangles[other])))
        mesh2d_unpair(mesh, t);

    cut_element element;
    element.region = mesh.triangles[t].region;
    element.reused[0] = t;
    if (const int other = partner(mesh.triangles[t])) {
        const int k = partner_edge(mesh.triangles[t]), back = edge_towards(mesh.triangles[other], t);
        element.count = 4;
        element.reused[1] = other;
        mesh2d_pair_corners(mesh, t, k, element.corners);
        TRY(add_side(s, element, 0, t, previous_corner(k)));
        TRY(add_side(s, element, 1, other, next_corner(back)));
        TRY(add_side(s, element, 2, other, previous_corner(back)));
        TRY(add_side(s, element, 3, t, next_corner(k)));
        return cut_in_quadrangles(s, element);
    }
    element.count = 3;
    std::copy(mesh.triangles[t].vertices, mesh.triangles[t].vertices + 3, element.corners);
    for (int i = 0; i < 3; i++)
        TRY(add_side(s, element, i, t, previous_corner(i)));
    switch (std::count(element.sides, element.sides + 3, no_midpoint)) {
    case 0: return cut_in_quadrangles(s, element);
    case 3: return status_ok;
    default: return cut_in_triangles(s, element);
    }
}

// Cuts the triangles outside where their neighbours in the domain were cut.
static int cut_outside(mesh2d &mesh)
{
    for (int t = 1; t <= mesh.triangle_count; t++) {
        if (!is_live(mesh.triangles[t]) || in_domain(mesh, mesh.triangles[t]))
            continue;
        for (int k = 0; k < 3; k++) {
            const mesh2d_triangle old = mesh.triangles[t];
            const int middle = boundary_midpoint(mesh, old, k);
            if (!middle)
                continue;
            const int a = old.vertices[next_corner(k)], b = old.vertices[previous_corner(k)], c = old.vertices[k];
            TRY(mesh2d_reserve(mesh, 0, 1));
            mesh2d_triangle &second = mesh.triangles[mesh2d_add_triangle(mesh, middle, b, c)];
            mesh2d_triangle &first = mesh.triangles[t];
            first = mesh2d_triangle{{a, middle, c}, {}, {0, old.kinds[previous_corner(k)], old.kinds[k]}};
            second.kinds[0] = old.kinds[next_corner(k)];
            second.kinds[2] = old.kinds[k];
            first.region = second.region = old.region;
            mesh2d_triangle_changed(mesh, t);
            k = -1; // what is left of the triangle may have another such edge
        }
    }
    return status_ok;
}

// Gives concave quadrangles the diagonal that lies inside them.
static int mend_diagonals(mesh2d &mesh)
{
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        const int *v = triangle.vertices;
        int done;
        if (triangle.pair && in_domain(mesh, triangle) && signed_area(mesh, v[0], v[1], v[2]) < 0)
            TRY(mesh2d_swap_with_quality(mesh, t, partner_edge(triangle), done));
    }
    return status_ok;
}

// Merges the points that the triangles beside whole edges left over.
static int merge_leftovers(mesh2d &mesh, buffer<leftover> &leftovers)
{
    const auto is_gone = [&](int p) { return mesh.points[p].flags & (mesh2d_point_box | mesh2d_point_removed); };
    std::sort(leftovers.begin(), leftovers.end(),
              [](const leftover &a, const leftover &b) { return a.point < b.point; });
    for (const leftover &l : leftovers) {
        if (is_gone(l.point) || is_gone(l.onto))
            continue;
        int done;
        TRY(mesh2d_collapse_vertex(mesh, l.point, l.onto, nullptr, 0, done));
        if (!done)
            TRY(mesh2d_collapse_vertex(mesh, l.onto, l.point, nullptr, 0, done));
        if (!done)
            TRY(print_text(stdout, "Triangles will probably remain because of hard degenerated configuration\n"));
    }
    return status_ok;
}

int mesh2d_fullquad_split(mesh2d &mesh)
{
    split s{mesh};
    const int count = mesh.triangle_count;
    TRY(mesh2d_build_neighbours(mesh));
    TRY(s.sides.resize(3 * (count + 1)));
    TRY(mesh2d_reserve(mesh, 3 * mesh.point_count, 5 * count)); // of quadrangles, three points for each
    s.done = mesh2d_next_visit_stamp(mesh);
    for (int t = 1; t <= count; t++)
        if (in_domain(mesh, mesh.triangles[t]) && mesh.triangles[t].stamp != s.done)
            TRY(cut(s, t));
    TRY(cut_outside(mesh));
    for (int id = 1; id <= mesh.edges.count(); id++) {
        mesh2d_boundary_edge &edge = mesh.edges[id];
        const int *middle = pair_map_find(mesh.midpoints, {edge.vertices[0], edge.vertices[1]});
        if (middle && *middle != no_midpoint)
            edge.flags &= ~mesh2d_edge_recovered; // two edges stand in its place
    }
    mesh.flags &= ~mesh2d_neighbours_valid;
    TRY(mesh2d_build_neighbours(mesh));
    mesh2d_link_vertices(mesh);
    TRY(mend_diagonals(mesh));
    return merge_leftovers(mesh, s.leftovers);
}
