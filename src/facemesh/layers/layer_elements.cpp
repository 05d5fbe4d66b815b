// The elements of the boundary layers. Every row gets its layer points, all at its vertex, and the mesh of its sector
// is handed over to the outermost one; the gap that this opens is filled level by level with elements between the rows
// at both ends of an edge. They have no area until the rows grow, so every orientation follows from the order of the
// triangles around the vertices, never from a position.
#include "facemesh/layers/layers.h"

#include "facemesh/metric_length.h"

// The rows beside a boundary edge, 0 where there is none: on its left (0) and on its right (1), at its first and at its
// second vertex.
struct edge_rows {
    int rows[2][2];
};

// A layer point or, at level 0, the vertex; a row that has fewer layers stays at its outermost point.
static int row_point(const mesh2d_layer_rows &layers, const mesh2d_layer_row &row, int level)
{
    level = std::min(level, row.layer_count);
    return level > 0 ? mesh2d_layers_row_point(layers, row, level) : row.vertex;
}

// ---- Points ----

static int add_layer_point(mesh2d &mesh, int vertex, int &point)
{
    mesh2d_size size;
    mesh2d_metric2d metric;
    TRY(mesh2d_vertex_size(mesh, vertex, size));
    TRY(mesh2d_vertex_metric2d(mesh, vertex, metric));
    const mesh2d_point foot = mesh.points[vertex];
    TRY(mesh2d_add_point(mesh, foot.uv, foot.xyz, point));
    mesh2d_set_size(mesh, point, size);
    mesh.metrics[point] = metric;
    mesh.points[point].layer = mesh2d_layer_point;
    return status_ok;
}

// Puts the outermost layer point in the vertex's place in the triangles of the sector. Edges at the vertex lose their
// kinds there: the boundary stays with the vertex.
static void hand_over_sector(mesh2d &mesh, const mesh2d_layer_row &row)
{
    const int outermost = row_point(*mesh.layers, row, row.layer_count);
    for (int i = 0; i < row.span; i++) {
        mesh2d_triangle &t = mesh.triangles[mesh.layers->triangles[row.first_triangle + i]];
        for (int k = 0; k < 3; k++)
            if (t.vertices[k] == row.vertex)
                t.vertices[k] = outermost;
            else
                t.kinds[k] = mesh2d_kind_none;
    }
}

// ---- Elements ----

// After mesh2d_reserve.
static int add_layer_triangle(mesh2d &mesh, const mesh2d_layer_row &row, int a, int b, int c)
{
    const int t = mesh2d_add_triangle(mesh, a, b, c);
    mesh.triangles[t].region = mesh.triangles[mesh.layers->triangles[row.first_triangle]].region;
    mesh.triangles[t].mark = mesh2d_mark_layer;
    return t;
}

// The elements on one side of an edge at one level: a triangle for each end whose row goes up to this level, which
// together make a quadrangle.
static void mesh2d_layers_make_elements(mesh2d &mesh, const mesh2d_boundary_edge &edge, const int (&rows)[2], int side,
                                        int level)
{
    if (!rows[0] && !rows[1])
        return;
    const mesh2d_layer_rows &layers = *mesh.layers;
    int base[2], top[2], made[2] = {0, 0};
    for (int end = 0; end < 2; end++) {
        const mesh2d_layer_row *row = rows[end] ? &layers.rows[rows[end]] : nullptr;
        base[end] = row ? row_point(layers, *row, level - 1) : edge.vertices[end];
        top[end] = row ? row_point(layers, *row, level) : edge.vertices[end];
    }
    // The corners run counter-clockwise on the left of the edge; on its right the first two change places.
    const auto add = [&](int end, int a, int b, int c) {
        made[end] = add_layer_triangle(mesh, layers.rows[rows[end]], side ? b : a, side ? a : b, c);
    };
    if (top[0] != base[0])
        add(0, base[0], top[1], top[0]);
    if (top[1] != base[1])
        add(1, base[0], base[1], top[1]);
    if (level == 1) // the edge itself lies opposite the last corner of the triangle that stands on it
        mesh.triangles[made[1] ? made[1] : made[0]].kinds[2] = static_cast<uint8_t>(edge.kind);
    if (made[0] && made[1] && !is_triangle_mode(mesh)) {
        // Neighbours aren't known yet. The diagonal runs from the first base to the second top.
        mesh2d_triangle &first = mesh.triangles[made[0]], &second = mesh.triangles[made[1]];
        first.pair = (corner_of(first, top[0]) + 1) & 3;
        second.pair = (corner_of(second, base[1]) + 1) & 3;
    }
}

// The triangles between the points of a row at the free end of an edge and the point ahead of it.
static void mesh2d_layers_end_fan(mesh2d &mesh, const mesh2d_layer_row &row)
{
    const bool ahead_first = row.edges[0] == 0; // the sector begins there
    const int t = mesh.layers->triangles[row.first_triangle + (ahead_first ? 0 : row.span - 1)];
    const int k = corner_of(mesh.triangles[t], row_point(*mesh.layers, row, row.layer_count));
    // The vertex itself, or the layer point that took its place there.
    const int apex = mesh.triangles[t].vertices[ahead_first ? next_corner(k) : previous_corner(k)];
    mesh.points[apex].layer = mesh2d_layer_apex;
    for (int level = 1; level <= row.layer_count; level++) {
        const int below = row_point(*mesh.layers, row, level - 1), above = row_point(*mesh.layers, row, level);
        add_layer_triangle(mesh, row, ahead_first ? below : above, apex, ahead_first ? above : below);
    }
}

// ---- All rows ----

// The side and the end of its first (0) or second (1) edge where a row stands.
struct place_at_edge {
    int side, end;
};

static place_at_edge place_of(const mesh2d_layer_row &row, int i, const mesh2d_boundary_edges &edges)
{
    // Seen from its vertex, a row lies to the left of its first edge and to the right of its second.
    return row.vertex == edges[row.edges[i]].vertices[0] ? place_at_edge{i, 0} : place_at_edge{1 - i, 1};
}

// Finds the rows beside every edge, and tells each row which one it meets there.
static void join_rows(mesh2d_layer_rows &layers, const mesh2d_boundary_edges &edges, buffer<edge_rows> &along)
{
    for (int r = 1; r < layers.rows.count; r++)
        for (int i = 0; i < 2; i++)
            if (const int edge = layers.rows[r].edges[i]) {
                const place_at_edge at = place_of(layers.rows[r], i, edges);
                along[edge].rows[at.side][at.end] = r;
            }
    for (mesh2d_layer_row &row : layers.rows)
        for (int i = 0; i < 2; i++)
            if (const int edge = row.edges[i]) {
                const place_at_edge at = place_of(row, i, edges);
                row.neighbour_rows[i] = along[edge].rows[at.side][1 - at.end];
            }
}

// Makes room for the layer points of all rows, and for a triangle on both sides of each; most is the largest number of
// layers.
static int reserve_layers(mesh2d &mesh, int &most)
{
    constexpr int most_points = INT32_MAX / 4; // twice as many triangles can still be numbered
    mesh2d_layer_rows &layers = *mesh.layers;
    int64_t total = 0;
    most = 0;
    for (mesh2d_layer_row &row : layers.rows) {
        row.first_point = static_cast<int>(total);
        total += row.layer_count;
        most = std::max(most, row.layer_count);
        if (total > most_points)
            return status_no_memory;
    }
    const int count = static_cast<int>(total);
    TRY(layers.points.resize(count));
    return mesh2d_reserve(mesh, count, 2 * count);
}

int mesh2d_layers_assemble(mesh2d &mesh, const mesh2d_boundary_edges &edges)
{
    mesh2d_layer_rows &layers = *mesh.layers;
    buffer<edge_rows> along;
    int most;
    TRY(along.resize(edges.count() + 1));
    TRY(reserve_layers(mesh, most));

    for (int level = 1; level <= most; level++)
        for (const mesh2d_layer_row &row : layers.rows)
            if (level <= row.layer_count)
                TRY(add_layer_point(mesh, row.vertex, layers.points[row.first_point + level - 1]));
    for (int r = 1; r < layers.rows.count; r++)
        hand_over_sector(mesh, layers.rows[r]);
    join_rows(layers, edges, along);

    for (int level = 1; level <= most; level++)
        for (int id = 1; id <= edges.count(); id++)
            for (int side = 0; side < 2; side++)
                mesh2d_layers_make_elements(mesh, edges[id], along[id].rows[side], side, level);
    for (int r = 1; r < layers.rows.count; r++)
        if (!layers.rows[r].edges[0] || !layers.rows[r].edges[1])
            mesh2d_layers_end_fan(mesh, layers.rows[r]);

    mesh2d_link_vertices(mesh);
    mesh.flags &= ~mesh2d_neighbours_valid;
    return mesh2d_build_neighbours(mesh);
}
