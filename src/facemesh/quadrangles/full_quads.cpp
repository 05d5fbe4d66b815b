// Meshes of quadrangles only. Cutting an element through the middles of its sides gives quadrangles alone, whatever it
// was, but halves every edge: the boundary is therefore first coarsened by two, and the points that this takes out come
// back as the middles of the coarse edges.
#include "facemesh/quadrangles/full_quads.h"

#include "facemesh/metric_length.h"
#include "facemesh/quadrangles/full_quad_outline.h"
#include "facemesh/quadrangles/quads.h"
#include "foundation/multimap.h"

#include <algorithm>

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
    return hash_stored(hash_set(coarse.midpoints, {edge.vertices[0], edge.vertices[1]}, midpoint));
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
    TRY(hash_resize(coarse.midpoints, count / 2 + 1, count / 2 + 1));
    TRY(hash_resize(curves, count / 2 + 1, 0));
    TRY(curve_of.resize(count + 1));
    TRY(ids.reserve_exact(count));
    for (int id = 1; id <= count; id++) {
        if (mesh.edges[id].second_reference == -1)
            continue; // of no curve
        curve_of[id] = hash_insert(curves, mesh.edges[id].second_reference);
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
    if (const int *known = triangle.kinds[k] ? hash_value(mesh.midpoints, ends) : nullptr) {
        point = *known;
        if (point != no_midpoint)
            mesh.points[point].flags = (mesh.points[point].flags & ~mesh2d_point_set_aside) | mesh2d_point_inserted;
    } else {
        const vec3 between = 0.5 * (mesh.points[ends.a].xyz + mesh.points[ends.b].xyz);
        TRY(add_split_point(mesh, mesh2d_fullquad_edge_middle(mesh, ends.a, ends.b), between, ends.a, point));
        if (triangle.kinds[k])
            TRY(hash_stored(hash_set(mesh.midpoints, ends, point)));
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
    mesh2d_fullquad_find_centre(outline, uv);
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
            const int middle = mesh2d_fullquad_boundary_midpoint(mesh, old, k);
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
        const int *middle = hash_value(mesh.midpoints, {edge.vertices[0], edge.vertices[1]});
        if (middle && *middle != no_midpoint)
            edge.flags &= ~mesh2d_edge_recovered; // two edges stand in its place
    }
    mesh.flags &= ~mesh2d_neighbours_valid;
    TRY(mesh2d_build_neighbours(mesh));
    mesh2d_link_vertices(mesh);
    TRY(mend_diagonals(mesh));
    return merge_leftovers(mesh, s.leftovers);
}
