// Stretched sizes may turn and change so much along an edge of the front that no place over it has the right length
// from both ends, though much room is left: near the tip of a cone, for one. At a pole the parameters do the same to
// even sizes. What the front leaves there are inner edges of many sizes. They are halved until none is too long.
#include "facemesh/front.h"
#include "facemesh/poles.h"

constexpr double longest_stretched = 3.0; // metric length of an edge that stays
constexpr double longest_even = 2.0;      // the same when the sizes have no direction
constexpr int most_rounds = 12;

namespace
{

struct long_edge {
    int triangle, a, b;
    vec2 middle; // by length
};

} // namespace

// Measures an edge along the surface. The lengths from end to end, which cost nothing, tell of most that they are
// short. Even sizes need no more than these.
static int measure(mesh2d &mesh, int a, int b, double &length, vec2 &middle)
{
    mesh2d_length_end ends[2];
    TRY(mesh2d_vertex_end(mesh, a, true, ends[0]));
    TRY(mesh2d_vertex_end(mesh, b, true, ends[1]));
    if (!(mesh.flags & mesh2d_anisotropic)) {
        middle = 0.5 * (mesh2d_seen_from(mesh, a, ends[1].uv) + mesh2d_seen_from(mesh, b, ends[0].uv));
        return mesh2d_length_3d(mesh, ends[0].xyz, ends[0].size, ends[1].xyz, ends[1].size, length);
    }
    length = mesh2d_length_2d(ends[0].uv, ends[0].metric, ends[1].uv, ends[1].metric);
    if (length <= longest_stretched)
        return status_ok;
    TRY(mesh2d_integrate_length(mesh, ends[0], ends[1], mesh.polylines[0]));
    length = mesh.polylines[0].samples.back().length_3d;
    middle = mesh2d_polyline_place(mesh.polylines[0], &mesh2d_length_sample::length_3d, 0.5 * length, ends[0].uv,
                                   ends[1].uv);
    return status_ok;
}

static int find_long_edges(mesh2d &mesh, buffer<long_edge> &edges)
{
    const double longest = mesh.flags & mesh2d_anisotropic ? longest_stretched : longest_even;
    edges.clear();
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!in_domain(mesh, triangle) || triangle.mark != mesh2d_mark_free)
            continue;
        for (int k = 0; k < 3; k++) {
            const int n = triangle.neighbours[k], a = triangle.vertices[next_corner(k)],
                      b = triangle.vertices[previous_corner(k)];
            if (triangle.kinds[k] || n < t || mesh.triangles[n].mark != mesh2d_mark_free)
                continue;
            double length;
            long_edge edge{t, a, b, {}};
            if (measure(mesh, a, b, length, edge.middle) == status_ok && length > longest)
                TRY(edges.append(edge));
        }
    }
    return status_ok;
}

static int halve(mesh2d_frontal_context &context, const long_edge &edge, bool &done)
{
    mesh2d &mesh = *context.mesh;
    mesh2d_insert_workspace &workspace = context.workspace;
    mesh2d_front_point point;
    done = false;
    point.uv = edge.middle;
    if (mesh2d_metric_at_uv(mesh, mesh.eval, point.uv, &point.metric, point.size) != status_ok ||
        mesh2d_surface_point(mesh.eval, point.xyz) != status_ok)
        return status_ok;
    int close;
    TRY(mesh2d_frontal_too_close(context, point.uv, point.xyz, point.metric, point.size, close));
    if (close)
        return status_ok;
    TRY(mesh2d_reserve(mesh, 1, 0));
    TRY(mesh2d_add_point(mesh, point.uv, point.xyz, point.vertex));
    mesh.metrics[point.vertex] = point.metric;
    mesh2d_set_size(mesh, point.vertex, point.size);
    workspace.start = mesh.points[edge.a].triangle;
    workspace.point = point.vertex;
    workspace.metric = point.metric;
    workspace.criterion = mesh2d_criterion::metric;
    constexpr float tolerance = 1e-6f;
    int ok;
    bool flat = false;
    TRY(mesh2d_delaunay_cavity(mesh, workspace, tolerance, 1, ok));
    if (ok)
        TRY(mesh2d_frontal_lies_on_edge(mesh, workspace, point, flat));
    if (!ok || flat)
        return status_ok; // the next compaction drops the point
    TRY(mesh2d_delaunay_fill(mesh, workspace));
    mesh.points[point.vertex].flags |= mesh2d_point_inserted;
    done = true;
    return mesh2d_point_grid_insert(context.point_grid, point.uv, point.vertex);
}

int mesh2d_frontal_halve_long_edges(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (in_domain(mesh, mesh.triangles[t]) && mesh.triangles[t].mark == mesh2d_mark_free)
            mesh.colours[t] = static_cast<uint16_t>(context.free_colour);
    context.workspace.colour = context.free_colour;
    mesh.polylines[0].flags = mesh2d_polyline_refine | mesh2d_polyline_length_2d;
    buffer<long_edge> edges;
    int halved = 1;
    for (int round = 0; round < most_rounds && halved > 0; round++) {
        halved = 0;
        TRY(find_long_edges(mesh, edges));
        for (const long_edge &edge : edges) {
            bool done;
            TRY(halve(context, edge, done));
            halved += done;
        }
    }
    return status_ok;
}
