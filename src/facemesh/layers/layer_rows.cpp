// Where boundary layers stand: from every vertex of an edge with layers a row of points grows into each sector of the
// face that the boundary leaves there.
#include "facemesh/layers/layers.h"

#include "facemesh/quadrangles/quads.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// Where a sector of a vertex begins or ends: at a boundary edge, or at the point ahead of a free end, without one.
struct sector_end {
    int edge, neighbour;
    int position; // in the vertex's ball, of the triangle that follows counter-clockwise
};

struct row_builder {
    mesh2d &mesh;
    const mesh2d_boundary_edges &edges;
    bool all_in_mesh;            // the fine edges of a full-quadrangle face are, without the flag that says so
    buffer<int> ball{};          // the triangles around the vertex at hand
    buffer<sector_end> around{}; // the boundary edges there, counter-clockwise
    int_map ahead{};             // free end of an edge -> the vertex ahead of it

    bool is_in_mesh(int edge) const { return all_in_mesh || (edges[edge].flags & mesh2d_edge_recovered); }
};

static int specification_of(const mesh2d &mesh, int edge_reference)
{
    int specification = 0;
    int_map_get(mesh.layer_spec_of_edge, edge_reference, specification);
    return specification;
}

// Whether no row may stand on an edge, because it is one point in space.
static bool is_barred(const mesh2d &mesh, const mesh2d_boundary_edge &edge)
{
    const int reference = mesh.points[edge.vertices[0]].reference;
    return edge.kind == mesh2d_kind_degenerate || (reference && reference == mesh.points[edge.vertices[1]].reference);
}

// The angle at o between the directions to p and q; -1 when one has no length.
static int mesh2d_layers_angle(const vec3 &p, const vec3 &o, const vec3 &q, double &angle)
{
    if (length2(p - o) == 0 || length2(q - o) == 0)
        return status_error;
    angle = std::acos(std::clamp(angle_cosine_3d(p, o, q), -1.0, 1.0));
    return status_ok;
}

// Adds the row of the sector between two ends.
static int add_row(row_builder &b, int vertex, int specification, const sector_end &from, const sector_end &to)
{
    mesh2d &mesh = b.mesh;
    mesh2d_layer_rows &layers = *mesh.layers;
    mesh2d_layer_row row;
    row.vertex = vertex;
    row.specification = specification;
    row.layer_count = mesh.layer_specs[specification].layer_count;
    row.edges[0] = from.edge;
    row.edges[1] = to.edge;
    row.neighbours[0] = from.neighbour;
    row.neighbours[1] = to.neighbour;
    row.first_triangle = layers.triangles.count;
    for (int i = from.position; i != to.position; i = (i + 1) % b.ball.count)
        TRY(layers.triangles.append(b.ball[i]));
    row.span = layers.triangles.count - row.first_triangle;

    double angle = std::numbers::pi;
    if (from.edge && to.edge) {
        const mesh2d_point &v = mesh.points[vertex], &p = mesh.points[from.neighbour], &q = mesh.points[to.neighbour];
        TRY(mesh2d_layers_angle(p.xyz, v.xyz, q.xyz, angle));
        if (signed_area(v.uv, p.uv, q.uv) < 0)
            angle = 2 * std::numbers::pi - angle;
    }
    row.half_angle_cosine = std::cos(0.5 * angle);
    mesh.points[vertex].layer = mesh2d_layer_vertex_point;
    return layers.rows.append(row);
}

// The vertex next to the free end of an edge that lies most nearly straight ahead, 0 when the face has none there;
// position is that of the triangle that follows it.
static int find_ahead(const row_builder &b, int vertex, int neighbour, int &position)
{
    const mesh2d &mesh = b.mesh;
    const vec3 &at = mesh.points[vertex].xyz, ahead = 2 * at - mesh.points[neighbour].xyz;
    int found = 0;
    double best = -2;
    for (int i = 0; i < b.ball.count; i++) {
        const mesh2d_triangle &t = mesh.triangles[b.ball[i]];
        const int a = t.vertices[next_corner(corner_of(t, vertex))];
        int ahead_of_a = 0;
        int_map_get(b.ahead, a, ahead_of_a);
        // Two free ends that face each other can't both close their rows with the other one.
        if (a == neighbour || ahead_of_a == vertex || !in_domain(mesh, t))
            continue;
        const double cosine = angle_cosine_3d(mesh.points[a].xyz, at, ahead);
        if (cosine >= best) {
            best = cosine;
            position = i;
            found = a;
        }
    }
    return found;
}

// The two rows at the free end of an edge, on both sides of the vertex ahead.
static int mesh2d_layers_end_rows(row_builder &b, int vertex, const sector_end &end)
{
    sector_end ahead = {0, 0, 0};
    const int ahead_vertex = find_ahead(b, vertex, end.neighbour, ahead.position);
    if (!ahead_vertex)
        return status_ok;
    TRY(hash_stored(hash_set(b.ahead, vertex, ahead_vertex)));
    const int specification = specification_of(b.mesh, b.edges[end.edge].reference);
    TRY(add_row(b, vertex, specification, end, ahead));
    TRY(add_row(b, vertex, specification, ahead, end));
    const int after = b.ball[ahead.position], before = b.ball[(ahead.position + b.ball.count - 1) % b.ball.count];
    if (partner(b.mesh.triangles[after]) == before)
        mesh2d_unpair(b.mesh, after); // the layers come between its halves
    return status_ok;
}

// Lists the triangles and the boundary edges around a vertex.
static int look_around(row_builder &b, int vertex)
{
    b.around.clear();
    TRY(mesh2d_vertex_ball(b.mesh, vertex, b.ball));
    for (int i = 0; i < b.ball.count; i++) {
        const mesh2d_triangle &t = b.mesh.triangles[b.ball[i]];
        const int neighbour = t.vertices[next_corner(corner_of(t, vertex))];
        const int edge = mesh2d_find_boundary_edge(b.edges, vertex, neighbour);
        if (edge && b.is_in_mesh(edge))
            TRY(b.around.append({edge, neighbour, i}));
    }
    return b.around.empty() ? status_error : status_ok;
}

// Adds a row for every sector of the face at a vertex that lies beside an edge with layers.
static int add_vertex_rows(row_builder &b, int vertex)
{
    const mesh2d &mesh = b.mesh;
    TRY(look_around(b, vertex));
    if (b.around.count == 1)
        return mesh2d_layers_end_rows(b, vertex, b.around[0]);
    for (int i = 0; i < b.around.count; i++) {
        const sector_end &from = b.around[i], &to = b.around[(i + 1) % b.around.count];
        const mesh2d_boundary_edge &first = b.edges[from.edge], &second = b.edges[to.edge];
        if (!in_domain(mesh, mesh.triangles[b.ball[from.position]]) || is_barred(mesh, first) ||
            is_barred(mesh, second))
            continue;
        // The edge with more layers governs.
        const auto count = [&](int s) { return s ? mesh.layer_specs[s].layer_count : 0; };
        const int before = specification_of(mesh, first.reference), after = specification_of(mesh, second.reference);
        if (const int specification = count(after) > count(before) ? after : before)
            TRY(add_row(b, vertex, specification, from, to));
    }
    return status_ok;
}

static int index_specifications(mesh2d &mesh)
{
    TRY(hash_resize(mesh.layer_spec_of_edge, mesh.layer_spec_count, mesh.layer_spec_count));
    for (int i = 1; i <= mesh.layer_spec_count; i++)
        if (mesh.layer_specs[i].layer_count > 0)
            TRY(hash_stored(hash_set(mesh.layer_spec_of_edge, mesh.layer_specs[i].edge_id, i)));
    return status_ok;
}

// ---- Ahead of free ends ----

// Whether a place is at least a distance away from the corners and sides of the triangle that holds it.
static bool has_room(const mesh2d &mesh, int t, const vec2 &uv, double distance)
{
    const int *v = mesh.triangles[t].vertices;
    for (int k = 0; k < 3; k++) {
        double where;
        const bool is_wall = mesh.triangles[t].kinds[k];
        const vec2 &a = mesh.points[v[next_corner(k)]].uv, &b = mesh.points[v[previous_corner(k)]].uv;
        if (length2(a - uv) < distance * distance ||
            (is_wall && point_segment_dist2_2d(uv, a, b, where) < distance * distance))
            return false;
    }
    return true;
}

// Puts a point as far ahead of the free end of an edge as the edge is long, unless something stands there.
static int add_point_ahead(mesh2d &mesh, mesh2d_insert_workspace &workspace, int end, int neighbour)
{
    constexpr double least_room = 0.5; // over the length of the edge
    const vec2 way = mesh.points[end].uv - mesh.points[neighbour].uv, uv = mesh.points[end].uv + way;
    int last, ok;
    buffer<int> located;
    if (!mesh2d_point_in_box(mesh, uv))
        return status_ok;
    TRY(mesh2d_locate_point(mesh, uv, mesh.points[end].triangle, located, last));
    if (located.empty()) // on an edge
        TRY(mesh2d_locate_point_robust(mesh, uv, last, located));
    if (located.empty() || !in_domain(mesh, mesh.triangles[located[0]]) ||
        !has_room(mesh, located[0], uv, least_room * length(way)))
        return status_ok;
    TRY(mesh2d_add_point(mesh, uv, {}, workspace.point));
    workspace.start = located[0];
    if (mesh2d_place_vertex(mesh, workspace.point, uv) != status_ok) { // where the CAD gives no answer
        mesh.point_count--;
        return status_ok;
    }
    TRY(mesh2d_insert_point(mesh, workspace, 0, 1, ok));
    if (!ok)
        mesh.point_count--;
    return status_ok;
}

int mesh2d_layers_add_points_ahead(mesh2d &mesh, mesh2d_insert_workspace &workspace)
{
    buffer<int> uses; // of every point, by edges
    TRY(index_specifications(mesh));
    TRY(uses.resize(mesh.point_count + 1));
    for (int id = 1; id <= mesh.edges.count(); id++)
        for (int v : mesh.edges[id].vertices)
            uses[v] += (mesh.edges[id].flags & mesh2d_edge_recovered) != 0;
    for (int id = 1; id <= mesh.edges.count(); id++) {
        const mesh2d_boundary_edge edge = mesh.edges[id];
        if (!(edge.flags & mesh2d_edge_recovered) || !specification_of(mesh, edge.reference))
            continue;
        for (int k = 0; k < 2; k++)
            if (uses[edge.vertices[k]] == 1)
                TRY(add_point_ahead(mesh, workspace, edge.vertices[k], edge.vertices[1 - k]));
    }
    return status_ok;
}

int mesh2d_layers_build_rows(mesh2d &mesh, const mesh2d_boundary_edges &edges)
{
    constexpr int ahead_buckets = 11; // free ends are few
    row_builder b{mesh, edges, &edges == &mesh.fine_edges};
    int_set vertices; // of edges with layers
    TRY(index_specifications(mesh));
    TRY(hash_resize(b.ahead, ahead_buckets, 0));
    TRY(hash_resize(vertices, 2 * edges.count(), 0));
    for (int id = 1; id <= edges.count(); id++)
        if (b.is_in_mesh(id) && !is_barred(mesh, edges[id]) && specification_of(mesh, edges[id].reference))
            for (int v : edges[id].vertices)
                TRY(hash_stored(hash_insert(vertices, v)));
    TRY(mesh.layers->rows.append({})); // the unused entry 0
    for (int i = 1; i <= vertices.count(); i++)
        TRY(add_vertex_rows(b, vertices.key(i)));
    return status_ok;
}
