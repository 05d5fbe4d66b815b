// What developers want to see of a plane triangulation: mesh files, and a count of its smallest triangles.
#include "foundation/d2d_kernel.h"
#include "foundation/mesh_dump.h"

#include <memory>

static int fill_vertices(const d2d &d, const int_vector &numbers, bool plane, orvel_mesh *mesh)
{
    for (int v = 1; v < d.vertices.count; v++) {
        if (!numbers[v])
            continue;
        const d2d_vertex &vertex = d.vertices[v];
        const vec3 uv{(vertex.uv.x - d.offset.x) / d.scale.x, (vertex.uv.y - d.offset.y) / d.scale.y, 0};
        TRY(orvel_mesh_set_vertex_coordinates(mesh, numbers[v], (plane ? uv : vertex.xyz).data()));
        TRY(orvel_mesh_set_vertex_tag(mesh, numbers[v], vertex.flags & d2d_vertex_inserted ? 1 : 0));
    }
    return status_ok;
}

// Writes the vertices that have a number, the edges of the table between them, and the triangles.
static int write_mesh(const d2d &d, const int_vector &numbers, int vertex_count, bool plane, const char *file)
{
    buffer<int_pair> edges;
    for (int id = 1; id <= d.edges.count(); id++) {
        const auto [a, b] = d.edges.key(id);
        const auto is_written = [&](int v) { return v > 0 && v < d.vertices.count && numbers[v]; };
        if (is_written(a) && is_written(b))
            TRY(edges.append({numbers[a], numbers[b]}));
    }
    const auto is_live = [](const d2d_triangle &t) { return t.vertices[0] != 0; };
    const auto triangle_count = std::count_if(d.triangles.begin(), d.triangles.end(), is_live);

    const std::unique_ptr<orvel_context, decltype(&orvel_context_delete)> context(orvel_context_new(),
                                                                                  orvel_context_delete);
    mesh_dump dump;
    TRY(dump.begin(context.get(), vertex_count, edges.count, static_cast<int>(triangle_count), 0));
    TRY(fill_vertices(d, numbers, plane, dump.mesh));
    for (int i = 0; i < edges.count; i++) {
        const int32_t ends[2] = {edges[i].a, edges[i].b};
        TRY(orvel_mesh_set_edge_vertices(dump.mesh, i + 1, ends));
    }
    int count = 0;
    for (const d2d_triangle &t : d.triangles) {
        if (!is_live(t))
            continue;
        const int32_t corners[3] = {numbers[t.vertices[0]], numbers[t.vertices[1]], numbers[t.vertices[2]]};
        TRY(orvel_mesh_set_triangle_vertices(dump.mesh, ++count, corners));
        if (plane)
            TRY(orvel_mesh_set_triangle_tag(dump.mesh, count, t.exterior));
    }
    return dump.write("%s", file);
}

int tri_debug_write(const d2d &d, const char *uv_file, const char *xyz_file)
{
    int_vector numbers;
    TRY(numbers.resize(d.vertices.count));
    int kept = 0;
    for (int v = 1; v < d.vertices.count; v++)
        if (!(d.vertices[v].flags & d2d_vertex_removed))
            numbers[v] = ++kept;
    TRY(write_mesh(d, numbers, kept, true, uv_file));
    return write_mesh(d, numbers, kept, false, xyz_file);
}

int d2d_report_small_triangles(const d2d &d)
{
    constexpr double small_area = 1e-6;
    int negative = 0, small = 0;
    for (int t = 1; t < d.triangles.count; t++) {
        const d2d_triangle &triangle = d.triangles[t];
        if (!triangle.vertices[0])
            continue;
        const double area = d2d_area(d, triangle.vertices[0], triangle.vertices[1], triangle.vertices[2]);
        negative += area < 0;
        small += area >= 0 && area < small_area;
        for (const int n : triangle.neighbours)
            if (n && d2d_edge_towards(d.triangles[n], t) < 0)
                return status_error;
    }
    if (negative || small)
        print_text(stdout, "sma : %ld %ld \n", negative, small);
    return status_ok;
}
