// A triangle that is sound in the parameter plane can be turned over in space: where the surface is curved, a flat one
// whose middle corner lies inside the chord in the plane has it outside on the surface, and one at a pole can go more
// than half round it. Both lie folded over a neighbour, and swapping the edge between them unfolds them.
//
// The passes over the finished mesh swap such edges too, but not in anisotropic or periodic meshes, nor when they are
// switched off.
#include "facemesh/in_space/unfold.h"

#include "facemesh/in_space/poles.h"
#include "facemesh/quality.h"
#include "facemesh/triangles/delaunay.h"

constexpr double turned_over = -0.2; // cosine of the normals; a flat triangle may stand upright

// Along Su x Sv in a sound triangle, unlike mesh2d_triangle_normal.
static vec3 normal_of(const mesh2d &mesh, const int (&v)[3])
{
    const vec3 &p = mesh.points[v[0]].xyz;
    return cross(mesh.points[v[1]].xyz - p, mesh.points[v[2]].xyz - p);
}

// Whether a triangle is sound in the plane, a pole standing where the triangle sees it.
static bool is_sound(const mesh2d &mesh, const int (&v)[3])
{
    if (mesh.points[v[0]].pole | mesh.points[v[1]].pole | mesh.points[v[2]].pole)
        return !is_turned_over(mesh, v[0], v[1], v[2]);
    return signed_area(mesh, v[0], v[1], v[2]) > 0;
}

// The cosine between a triangle's normal and that of the surface in its middle; 0 when one of them is unknown.
static double side_shown(mesh2d &mesh, const int (&v)[3])
{
    const auto uv = [&](int k) { return mesh.points[v[k % 3]].uv; };
    vec2 middle;
    for (int k = 0; k < 3; k++)
        middle += mesh2d_seen_from(mesh, v[k], 0.5 * (uv(k + 1) + uv(k + 2))) / 3;
    vec3 su, sv;
    surface_eval_move(mesh.eval, to_real(mesh, middle));
    if (cad_eval_get_derivatives(mesh.eval, su, sv) != status_ok)
        return 0;
    const vec3 normal = normal_of(mesh, v), outwards = cross(su, sv);
    const double lengths2 = length2(normal) * length2(outwards);
    return lengths2 > 0 ? dot(normal, outwards) / std::sqrt(lengths2) : 0;
}

// Whether a triangle is turned over, and swapping an edge of it makes two that aren't.
static bool unfolds(mesh2d &mesh, int t, int edge)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int n = triangle.neighbours[edge];
    if (!n || triangle.kinds[edge] || (triangle.mark | mesh.triangles[n].mark) != mesh2d_mark_free ||
        dot(normal_of(mesh, triangle.vertices), normal_of(mesh, mesh.triangles[n].vertices)) >= 0)
        return false;
    int c[4];
    mesh2d_pair_corners(mesh, t, edge, c);
    const int first[3] = {c[0], c[1], c[2]}, second[3] = {c[0], c[2], c[3]};
    return is_sound(mesh, first) && is_sound(mesh, second) && side_shown(mesh, triangle.vertices) < turned_over &&
           side_shown(mesh, first) > 0 && side_shown(mesh, second) > 0;
}

int mesh2d_unfold_triangles(mesh2d &mesh)
{
    if (!mesh.eval.surface)
        return status_ok;
    TRY(mesh2d_build_neighbours(mesh));
    for (int t = 1; t <= mesh.triangle_count; t++) {
        if (mesh2d_is_level(mesh, t) || !in_domain(mesh, mesh.triangles[t]) || mesh.triangles[t].pair)
            continue;
        int k = 0;
        while (k < 3 && !unfolds(mesh, t, k))
            k++;
        if (k < 3)
            TRY(mesh2d_flip_edge(mesh, t, k));
    }
    return status_ok;
}
