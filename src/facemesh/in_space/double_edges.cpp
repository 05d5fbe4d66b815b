// A face that closes on itself has its seam vertices twice in the parameter plane. An edge from either image to the
// same vertex is sound there; in space the two are one edge, and the elements between them fall together. This happens
// where the face is so thin that two or three elements go round it. One of the edges is then swapped, or cut in two.
//
// The passes over the finished mesh could do it too, but they don't run in anisotropic and periodic meshes, nor when
// they are switched off.
#include "facemesh/in_space/double_edges.h"

#include "facemesh/metric_length.h"
#include "facemesh/quadrangles/quads.h"
#include "facemesh/triangles/delaunay.h"

constexpr int most_rounds = 10;

namespace
{

// An edge of the domain, by a triangle beside it.
struct inner_edge {
    int to; // the vertex in space at its other end
    int triangle, edge;
    bool fixed; // one of the boundary
};

struct seam_images {
    int first, second;
};

} // namespace

// Every two places on the boundary that are one vertex in space. Where two seams meet it has four.
static int find_images(const mesh2d &mesh, buffer<seam_images> &images)
{
    int_map last; // point found last with a reference
    buffer<int> before;
    TRY(hash_resize(last, std::max(mesh.point_count, 1), mesh.point_count));
    TRY(before.resize(mesh.point_count + 1));
    for (int p = 1; p <= mesh.point_count; p++) {
        const mesh2d_point &point = mesh.points[p];
        if ((point.flags & mesh2d_point_box) || !point.reference || point.pole)
            continue;
        if (const int *known = hash_value(last, point.reference))
            before[p] = *known;
        for (int q = before[p]; q; q = before[q])
            TRY(images.append({q, p}));
        TRY(hash_stored(hash_set(last, point.reference, p)));
    }
    return status_ok;
}

static int edges_around(const mesh2d &mesh, int vertex, buffer<int> &ball, buffer<inner_edge> &edges)
{
    edges.clear();
    TRY(mesh2d_vertex_ball(mesh, vertex, ball));
    for (const int t : ball) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        const int at = corner_of(triangle, vertex);
        if (at < 0)
            continue;
        const int edge = previous_corner(at), end = triangle.vertices[next_corner(at)];
        if (!in_domain(mesh, triangle) && !in_domain(mesh, mesh.triangles[triangle.neighbours[edge]]))
            continue;
        const mesh2d_point &point = mesh.points[end];
        if (!point.pole)
            TRY(edges.append({point.reference ? -point.reference : end, t, edge, triangle.kinds[edge] != 0}));
    }
    return status_ok;
}

static double length2(const mesh2d &mesh, const inner_edge &e)
{
    const mesh2d_triangle &t = mesh.triangles[e.triangle];
    return length2(mesh.points[t.vertices[next_corner(e.edge)]].uv -
                   mesh.points[t.vertices[previous_corner(e.edge)]].uv);
}

// Whether the two triangles at an edge may be swapped, both remaining of a good size in the plane.
static bool can_swap(const mesh2d &mesh, const inner_edge &e)
{
    constexpr double least_share = 0.1;
    const mesh2d_triangle &t = mesh.triangles[e.triangle], &n = mesh.triangles[t.neighbours[e.edge]];
    const int a = t.vertices[e.edge], b = t.vertices[next_corner(e.edge)], c = t.vertices[previous_corner(e.edge)];
    const int back = edge_towards(n, e.triangle);
    if (back < 0 || t.mark != mesh2d_mark_free || n.mark != mesh2d_mark_free)
        return false;
    const int d = n.vertices[back];
    const double both = signed_area(mesh, a, b, c) + signed_area(mesh, b, d, c);
    return std::min(signed_area(mesh, a, d, c), signed_area(mesh, a, b, d)) > least_share * both;
}

static int cut_edge(mesh2d &mesh, mesh2d_insert_workspace &workspace, const inner_edge &e)
{
    const mesh2d_triangle &t = mesh.triangles[e.triangle];
    const vec2 uv =
        0.5 * (mesh.points[t.vertices[next_corner(e.edge)]].uv + mesh.points[t.vertices[previous_corner(e.edge)]].uv);
    const int region[2] = {e.triangle, t.neighbours[e.edge]};
    mesh2d_size size;
    vec3 xyz;
    int point = 0, ok = 0;
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, uv, nullptr, size));
    TRY(mesh2d_surface_point(mesh.eval, xyz));
    TRY(mesh2d_add_point(mesh, uv, xyz, point));
    mesh2d_set_size(mesh, point, size);
    TRY(mesh2d_insert_in_region(mesh, workspace, point, region, 2, ok));
    if (!ok)
        mesh.point_count--;
    return status_ok;
}

// Whether a vertex stands where the edge would be cut, right beside its middle.
static bool has_vertex_at_middle(const mesh2d &mesh, const inner_edge &e)
{
    constexpr double beside = 0.1; // of the edge's length, along it
    const mesh2d_triangle &t = mesh.triangles[e.triangle], &n = mesh.triangles[t.neighbours[e.edge]];
    const vec2 a = mesh.points[t.vertices[next_corner(e.edge)]].uv;
    const vec2 d = mesh.points[t.vertices[previous_corner(e.edge)]].uv - a;
    const auto is_beside = [&](int v) { return std::fabs(dot(mesh.points[v].uv - a, d) / length2(d) - 0.5) < beside; };
    return is_beside(t.vertices[e.edge]) || is_beside(n.vertices[edge_towards(n, e.triangle)]);
}

// Finds an edge that both images of a vertex have, or one between them, and takes it away.
static int part(mesh2d &mesh, mesh2d_insert_workspace &workspace, int reference, const buffer<inner_edge> &first,
                const buffer<inner_edge> &second, bool &found)
{
    found = true;
    for (const inner_edge &e : first)
        if (e.to == -reference && !e.fixed)
            return has_vertex_at_middle(mesh, e) && can_swap(mesh, e) ? mesh2d_flip_edge(mesh, e.triangle, e.edge)
                                                                      : cut_edge(mesh, workspace, e);
    found = false;
    for (const inner_edge &a : first)
        for (const inner_edge &b : second) {
            if (a.to != b.to || (a.fixed && b.fixed))
                continue;
            found = true;
            if (!a.fixed && can_swap(mesh, a))
                return mesh2d_flip_edge(mesh, a.triangle, a.edge);
            if (!b.fixed && can_swap(mesh, b))
                return mesh2d_flip_edge(mesh, b.triangle, b.edge);
            return cut_edge(mesh, workspace, b.fixed || (!a.fixed && length2(mesh, a) > length2(mesh, b)) ? a : b);
        }
    return status_ok;
}

int mesh2d_part_double_edges(mesh2d &mesh)
{
    buffer<seam_images> images;
    buffer<int> ball;
    buffer<inner_edge> first, second;
    mesh2d_insert_workspace workspace;
    TRY(find_images(mesh, images));
    if (images.empty())
        return status_ok;
    TRY(mesh2d_build_neighbours(mesh));
    TRY(mesh2d_insert_workspace_init(workspace));
    bool again = true;
    for (int round = 0; again && round < most_rounds; round++) {
        again = false;
        for (const seam_images &pair : images) {
            bool found = false;
            TRY(edges_around(mesh, pair.first, ball, first));
            TRY(edges_around(mesh, pair.second, ball, second));
            TRY(part(mesh, workspace, mesh.points[pair.first].reference, first, second, found));
            again = again || found;
        }
    }
    mesh.colours.release();
    return status_ok;
}
