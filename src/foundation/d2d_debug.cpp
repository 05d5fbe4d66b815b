// What developers want to see of a plane triangulation: mesh files, and a count of its smallest triangles.
#include "foundation/d2d_kernel.h"
#include "foundation/text.h"

struct d2d_dump {
    orvel_context *context = orvel_context_new();
    orvel_mesh *mesh = context ? orvel_mesh_new_in_memory(context) : nullptr;

    d2d_dump() = default;
    d2d_dump(const d2d_dump &) = delete;
    ~d2d_dump()
    {
        orvel_mesh_delete(mesh);
        orvel_context_delete(context);
    }
};

// The vertices that are not removed, by `numbers`, with the edges of the table and the triangles between them.
static int write_mesh(const d2d &d, const int_vector &numbers, int vertex_count, bool plane, const char *file)
{
    const d2d_dump dump;
    orvel_mesh *mesh = dump.mesh;
    if (!mesh)
        return status_no_memory;
    TRY(orvel_mesh_set_vertex_count(mesh, vertex_count));
    for (int v = 1; v < d.vertices.count; v++) {
        if (!numbers[v])
            continue;
        const d2d_vertex &vertex = d.vertices[v];
        const vec3 uv{(vertex.uv.x - d.offset.x) / d.scale.x, (vertex.uv.y - d.offset.y) / d.scale.y, 0};
        TRY(orvel_mesh_set_vertex_coordinates(mesh, numbers[v], (plane ? uv : vertex.xyz).data()));
        TRY(orvel_mesh_set_vertex_tag(mesh, numbers[v], vertex.flags & d2d_vertex_inserted ? 1 : 0));
    }

    const auto number = [&](int v) { return v > 0 && v < d.vertices.count ? numbers[v] : 0; };
    int count = 0;
    for (int id = 1; id <= d.edges.count(); id++)
        count += number(d.edges.key(id).a) && number(d.edges.key(id).b);
    TRY(orvel_mesh_set_edge_count(mesh, count));
    count = 0;
    for (int id = 1; id <= d.edges.count(); id++) {
        const int32_t ends[2] = {number(d.edges.key(id).a), number(d.edges.key(id).b)};
        if (ends[0] && ends[1])
            TRY(orvel_mesh_set_edge_vertices(mesh, ++count, ends));
    }

    count = 0;
    for (const d2d_triangle &t : d.triangles)
        count += t.vertices[0] != 0;
    TRY(orvel_mesh_set_triangle_count(mesh, count));
    count = 0;
    for (const d2d_triangle &t : d.triangles) {
        if (!t.vertices[0])
            continue;
        const int32_t corners[3] = {numbers[t.vertices[0]], numbers[t.vertices[1]], numbers[t.vertices[2]]};
        TRY(orvel_mesh_set_triangle_vertices(mesh, ++count, corners));
        if (plane)
            TRY(orvel_mesh_set_triangle_tag(mesh, count, t.exterior));
    }
    return orvel_mesh_write_mesh(mesh, file);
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
