/*
 * Builds small plane domains from loops of points, takes them through the steps of triangulation
 * and measures or exports the result. Loops first become points and boundary edges of a mesh;
 * inserting, recovering and classifying then turn these into triangles inside or outside the
 * domain. Area and export read only the triangles inside. The closed formulas for polygons give
 * the values to compare with.
 */
#include "support/mesh2d_check.h"

#include "facemesh/triangles/boundary.h"

#include <cmath>

double domain_area(const mesh2d &mesh)
{
    // Areas are summed with their sign, so a triangle that is turned over lowers the sum instead
    // of hiding in it. The factor leads from the normalised plane back to the real one.
    double area = 0;
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (const int *v = mesh.triangles[t].vertices; in_domain(mesh, mesh.triangles[t]))
            area += signed_area(mesh, v[0], v[1], v[2]);
    return area * mesh.metric_scale;
}

orvel_mesh *export_mesh2d(orvel_context *context, const mesh2d &mesh)
{
    orvel_mesh *out = orvel_mesh_new_in_memory(context);
    std::vector<const mesh2d_triangle *> triangles;
    // Maps a point of the working mesh to its number in the exported one, with 0 for not met yet.
    // Points outside the domain get no number, so the export has no loose vertices from them.
    std::vector<int> numbers(static_cast<size_t>(mesh.point_count) + 1);
    std::vector<int> points;
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (in_domain(mesh, mesh.triangles[t])) {
            triangles.push_back(&mesh.triangles[t]);
            for (int v : mesh.triangles[t].vertices)
                if (int &number = numbers[static_cast<size_t>(v)]; number == 0) {
                    points.push_back(v);
                    number = static_cast<int>(points.size());
                }
        }
    // Failures are gathered and answered once at the end; the mesh belongs to the context, so a
    // null answer leaves nothing for the caller to free.
    int failed = orvel_mesh_set_vertex_count(out, static_cast<int>(points.size()));
    failed |= orvel_mesh_set_triangle_count(out, static_cast<int>(triangles.size()));
    for (size_t i = 0; i < points.size(); i++)
        failed |= orvel_mesh_set_vertex_coordinates(out, static_cast<int>(i) + 1, mesh.points[points[i]].xyz.data());
    for (size_t i = 0; i < triangles.size(); i++) {
        int vertices[3];
        for (int k = 0; k < 3; k++)
            vertices[k] = numbers[static_cast<size_t>(triangles[i]->vertices[k])];
        failed |= orvel_mesh_set_triangle_vertices(out, static_cast<int>(i) + 1, vertices);
    }
    return failed ? nullptr : out;
}

int plane_surface(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                  double dvv[3], void *)
{
    const auto set = [](double *out, const vec3 &value) {
        // A null output is skipped, so a caller may ask for the position alone.
        for (int i = 0; out && i < 3; i++)
            out[i] = value[i];
    };
    set(xyz, {uv[0], uv[1], 0});
    set(du, {1, 0, 0});
    set(dv, {0, 1, 0});
    set(duu, {});
    set(duv, {});
    set(dvv, {});
    return 0;
}

int constant_size(mesh2d_surface_eval &, double *size, void *data)
{
    *size = *static_cast<double *>(data);
    return 0;
}

owned<mesh2d> make_domain(const std::vector<test_loop> &loops, double *size)
{
    // Starts inverted, so that the first point sets both corners; the loops need at least one
    // point.
    vec2 min = {INFINITY, INFINITY}, max = {-INFINITY, -INFINITY};
    int count = 0;
    for (const test_loop &loop : loops)
        for (const vec2 &p : loop.points) {
            min = {std::min(min.x, p.x), std::min(min.y, p.y)};
            max = {std::max(max.x, p.x), std::max(max.y, p.y)};
            count++;
        }
    owned<mesh2d> mesh = mesh2d_new(nullptr, 3 * count, count, 3 * count, plane_surface, nullptr, min, max, 0, 0);
    if (!mesh)
        return nullptr;
    mesh->size = constant_size;
    // The mesh keeps the pointer, so the caller's double must outlive it; a changed value counts
    // from the next call.
    mesh->size_data = size;
    for (const test_loop &loop : loops) {
        // Relies on new points getting consecutive numbers.
        const int first = mesh->point_count + 1, n = static_cast<int>(loop.points.size());
        for (const vec2 &p : loop.points) {
            int id = 0;
            if (mesh2d_add_point(*mesh, to_normalised(*mesh, p), {p.x, p.y, 0}, id))
                return nullptr;
            mesh->points[id].flags = mesh2d_point_given;
        }
        // A closed loop has as many edges as points, an open one has one less. Four points from
        // number 5 on give 5-6, 6-7, 7-8 and, when closed, 8-5.
        for (int i = 0; i < n - !loop.closed; i++) {
            mesh2d_boundary_edge edge;
            edge.vertices[0] = first + i;
            edge.vertices[1] = first + (i + 1) % n;
            edge.kind = loop.kind;
            int id = 0;
            if (mesh2d_add_boundary_edge(mesh->edges, edge, id))
                return nullptr;
        }
    }
    return mesh;
}

int boundary_mesh(mesh2d &mesh)
{
    // The order matters: edges can be recovered only between points that are in the triangulation,
    // and regions told apart only once the edges bound them.
    TRY(mesh2d_insert_boundary_points(mesh));
    TRY(mesh2d_recover_boundary_edges(mesh, nullptr));
    return mesh2d_classify_domain(mesh);
}

int insert_point(mesh2d &mesh, const vec2 &uv)
{
    mesh2d_insert_workspace workspace;
    int ok = 0;
    TRY(mesh2d_insert_workspace_init(workspace));
    // The number of the new point goes straight into the workspace, where the insertion looks for
    // it.
    TRY(mesh2d_add_point(mesh, to_normalised(mesh, uv), {uv.x, uv.y, 0}, workspace.point));
    TRY(mesh2d_insert_point(mesh, workspace, 1e-6f, 1, ok));
    // A refused point is no failure of the call itself, so it is told by `ok` and turned into an
    // error here.
    return ok ? status_ok : status_error;
}

test_loop ring(const vec2 &centre, double radius, int count, int kind)
{
    test_loop loop;
    loop.kind = kind;
    for (int i = 0; i < count; i++) {
        const double angle = 2 * M_PI * i / count;
        loop.points.push_back(centre + radius * vec2{std::cos(angle), std::sin(angle)});
    }
    return loop;
}

double ring_area(double radius, int count)
{
    // The sum of equal triangles round the centre: radius 1 and 4 corners give 0.5 * 4 * 1 *
    // sin(90°) = 2.
    return 0.5 * count * radius * radius * std::sin(2 * M_PI / count);
}

double polygon_area(const std::vector<vec2> &corners)
{
    // Cross products of neighbouring corners add up to twice the signed area; the unit square
    // gives 2, or -2 when run clockwise.
    double twice = 0;
    for (size_t i = 0; i < corners.size(); i++)
        twice += cross(corners[i], corners[(i + 1) % corners.size()]);
    return 0.5 * std::fabs(twice);
}
