// The record of a plane triangulation: its box, its vertices, the insides and outsides of its domain.
#include "foundation/d2d.h"

#include "foundation/d2d_kernel.h"

constexpr double box_margin = 1.11; // half the working box, in times of the caller's side
constexpr double flattest = 1000;   // longer over shorter side of the caller's box in the working box

owned<d2d> d2d_new(int n, int m, int triangle_capacity, orvel_cad_surface_fn xyz, void *xyz_data)
{
    owned<d2d> made = owned<d2d>::make();
    if (!made)
        return made;
    made->xyz = xyz;
    made->xyz_data = xyz_data;
    const int edges = std::max(m, 2);
    if (hash_resize(made->edges, edges, edges) != status_ok ||
        d2d_reserve(*made, std::max(n, 0) + 4, triangle_capacity) != status_ok)
        made.reset();
    return made;
}

int d2d_reserve(d2d &d, int vertex_capacity, int triangle_capacity)
{
    if (vertex_capacity >= 0)
        TRY(d.vertices.reserve_exact(vertex_capacity + 1));
    if (triangle_capacity >= 0) {
        TRY(d.triangles.reserve_exact(triangle_capacity + 1));
        TRY(d.circles.reserve_exact(triangle_capacity + 1));
    }
    return status_ok;
}

int d2d_set_box(d2d &d, const vec2 &low, const vec2 &high)
{
    TRY(d.vertices.reserve(5));
    TRY(d.triangles.reserve(3));
    TRY(d.circles.reserve(3));
    const vec2 size = high - low;
    const double longer = std::max(size.x, size.y);
    for (int axis = 0; axis < 2; axis++) {
        // Both axes alike, unless little of the digits were left for the shorter one.
        const double side = size[axis] > 0 ? std::min(longer, flattest * size[axis]) : longer;
        const double half = side > 0 ? box_margin * side : d2d_box_side;
        const double start = 0.5 * (low[axis] + high[axis]) - half;
        d.scale[axis] = d2d_box_side / ((start + 2 * half) - start); // with the rounding of both ends
        d.offset[axis] = -d.scale[axis] * start;
        d.low[axis] = d.scale[axis] * low[axis] + d.offset[axis];
        d.high[axis] = d.scale[axis] * high[axis] + d.offset[axis];
    }

    constexpr vec2 corners[4] = {{0, 0}, {d2d_box_side, 0}, {d2d_box_side, d2d_box_side}, {0, d2d_box_side}};
    d.vertices.count = 5;
    d.vertices[0] = {};
    for (int i = 0; i < 4; i++)
        d.vertices[i + 1] = {corners[i],
                             {},
                             i < 2 ? 1 : 2,
                             d2d_vertex_defined | d2d_vertex_corner | d2d_vertex_inserted | d2d_vertex_wanted};
    d.triangles.count = d.circles.count = 3;
    d.triangles[0] = {};
    d.triangles[1] = {{1, 2, 3}, {0, 2, 0}, {}, false, 0};
    d.triangles[2] = {{3, 4, 1}, {0, 1, 0}, {}, false, 0};
    d.circles.fill({{}, -1});
    d.free_triangle = 0;
    d.processed_vertices = 4;
    d.processed_edges = 0;
    for (int id = 1; id <= d.edges.count(); id++)
        d.edges.value(id).flags &= ~d2d_edge_recovered;
    d.cells_a_side = 0;
    return d2d_rebuild_grid(d);
}

int d2d_set_vertex_count(d2d &d, int count)
{
    if (count > d.vertex_count())
        TRY(d.vertices.resize(count + 1));
    return status_ok;
}

int d2d_set_vertex(d2d &d, int id, const vec2 &uv, const vec3 *xyz)
{
    if (id < 1)
        return status_error;
    TRY(d2d_set_vertex_count(d, id));
    d2d_vertex &vertex = d.vertices[id];
    if (vertex.triangle) // the triangulation would lose it
        return status_error;
    vertex.uv = {d.scale.x * uv.x + d.offset.x, d.scale.y * uv.y + d.offset.y};
    vertex.flags = d2d_vertex_defined | d2d_vertex_wanted;
    d.processed_vertices = std::min(d.processed_vertices, id - 1);
    if (xyz)
        vertex.xyz = *xyz;
    else if (d.xyz)
        return d.xyz(uv.data(), vertex.xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr, d.xyz_data);
    return status_ok;
}

void d2d_update_vertex_triangles(d2d &d)
{
    for (d2d_vertex &vertex : d.vertices)
        vertex.triangle = 0;
    for (int t = 1; t < d.triangles.count; t++)
        if (d.triangles[t].vertices[0])
            for (const int v : d.triangles[t].vertices)
                d.vertices[v].triangle = t;
}

int d2d_compact_triangles(d2d &d)
{
    bool moved = false;
    for (int t = 1; t < d.triangles.count;) {
        if (d.triangles[t].vertices[0]) {
            t++;
            continue;
        }
        const int last = d.triangles.count - 1;
        if (t != last && d.triangles[last].vertices[0]) {
            d.triangles[t] = d.triangles[last];
            d.circles[t] = d.circles[last];
            for (const int n : d.triangles[t].neighbours)
                if (n)
                    d.triangles[n].neighbours[d2d_edge_towards(d.triangles[n], last)] = t;
            moved = true;
        }
        d.triangles.count = d.circles.count = last;
    }
    d.free_triangle = 0;
    if (moved)
        d2d_update_vertex_triangles(d);
    return d2d_rebuild_grid(d);
}

int d2d_remove_exterior(d2d &d)
{
    if (d.triangles.empty())
        return status_ok;
    const int stamp = tri_next_visit_tag(d);
    int_vector seeds, beyond; // of the regions on this side of the boundary, and of those on the other side
    TRY(seeds.append(d.vertices[1].triangle));
    for (bool exterior = true; !seeds.empty(); exterior = !exterior) {
        beyond.clear();
        for (const int seed : seeds) {
            // An edge may have the same region on both sides, which came here before its own seed.
            if (d.triangles[seed].stamp == stamp)
                continue;
            d.queue.clear();
            TRY(d.queue.append(seed));
            d.triangles[seed].stamp = stamp;
            for (int i = 0; i < d.queue.count; i++) {
                d2d_triangle &t = d.triangles[d.queue[i]];
                t.exterior = exterior;
                for (int k = 0; k < 3; k++) {
                    if (d.triangles[t.neighbours[k]].stamp == stamp)
                        continue;
                    if (t.marks[k] == d2d_mark_boundary) {
                        TRY(beyond.append(t.neighbours[k]));
                        continue;
                    }
                    d.triangles[t.neighbours[k]].stamp = stamp;
                    TRY(d.queue.append(t.neighbours[k]));
                }
            }
        }
        seeds.swap(beyond);
    }
    d2d_update_vertex_triangles(d);
    return d2d_rebuild_grid(d);
}
