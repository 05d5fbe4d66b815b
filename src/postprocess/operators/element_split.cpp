// The parameter plane tells whether the new vertex lies inside.

#include "postprocess/operators/element_split.h"

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "postprocess/operators/cuts.h"
#include "postprocess/operators/placement.h"
#include "postprocess/surface/poles.h"

namespace
{

// Turns one element into a fan of triangles, one on each side, that meet at a new vertex on its
// face. The parameters of all corners on that one face are gathered first, and the point is tested
// against them before the mesh is touched. Only then is the vertex added and the cut tried; a cut
// that doesn't happen takes the vertex away again. The centroid variant merely finds a point by
// projection and hands it to the other entry, whose tests still apply.
struct element_corners {
    const smesh_face_info *face = nullptr;
    int count = 0;
    int supports[4];
    vec2 uv[4];
};

} // namespace

// False when not all corners lie on the face of the element.
static bool find_corners(const smesh &mesh, const smesh_element &element, element_corners &corners)
{
    if (!is_live(element) || element.supports.count == 0 || !mesh.support(element, 0).face)
        return false;
    corners.face = mesh.support(element, 0).face;
    corners.count = element.corner_count;
    for (int k = 0; k < corners.count; k++) {
        corners.supports[k] = smesh_corner_support(mesh, element, k);
        // Parameters of different faces can't be compared, so one corner without a support on this
        // face rules the element out.
        if (corners.supports[k] == smesh_no_support ||
            mesh.vertex_supports[corners.supports[k]].object != corners.face->cad)
            return false;
        corners.uv[k] = mesh.vertex_supports[corners.supports[k]].uv;
    }
    // A quadrangle keeps the parameters stored with its supports; those of a triangle are worked
    // out for its three corners together.
    if (corners.count == 3) {
        vec2 uv[3];
        smesh_get_triangle_uv(mesh, corners.supports, uv);
        std::copy_n(uv, 3, corners.uv);
    }
    return true;
}

// Whether the triangles from all sides to a point lie alike and none is too flat.
static bool holds(const element_corners &corners, const vec2 &uv)
{
    double longest = 0, areas[4];
    for (int k = 0; k < corners.count; k++) {
        const vec2 &from = corners.uv[k], &to = corners.uv[(k + 1) % corners.count];
        longest = std::max(longest, length(to - from));
        areas[k] = triangle_signed_area_2d(from, to, uv);
    }
    // With a tolerance of 0.001 and a longest side of 2, each area must reach 0.002. Either
    // orientation will do, as signs are compared with the first area only.
    const double least = corners.face->uv_tolerance * longest;
    return std::all_of(areas, areas + corners.count,
                       [&](double area) { return area != 0 && std::abs(area) >= least && area * areas[0] > 0; });
}

static int nearest_corner(const smesh &mesh, const smesh_element &element, const vec3 &xyz)
{
    const auto distance2 = [&](int v) { return length2(mesh.vertex(v).xyz - xyz); };
    return *std::min_element(element.corners, element.corners + element.corner_count,
                             [&](int v, int w) { return distance2(v) < distance2(w); });
}

int smesh_split_element_at_point(smesh &mesh, int element, const vec2 &uv, const vec3 &xyz, bool &split)
{
    split = false;
    const int element_kind = kind(mesh.element(element));
    element_corners corners;
    if (element_kind == smesh_kind_boundary_layer || element_kind == smesh_kind_required ||
        !find_corners(mesh, mesh.element(element), corners) || !holds(corners, uv))
        return status_ok;
    TRY(smesh_add_face_vertex(mesh, corners.face->cad, uv, xyz));
    const int vertex = mesh.vertices.count, support = mesh.entries(mesh.vertex(vertex).supports)[0];
    const smesh_element &old = mesh.element(element);
    // Vertices count from 1 and sizes from 0: vertex 12 has its size at 11.
    mesh.sizes[vertex - 1] = mesh.sizes[nearest_corner(mesh, old, xyz) - 1];
    smesh_element_cut cut{element, corners.count};
    // Corners 1, 2, 3, 4 and vertex 9 give (1, 2, 9), (2, 3, 9), (3, 4, 9) and (4, 1, 9), so the
    // orientation stays.
    for (int k = 0; k < corners.count; k++) {
        const int next = old.next(k);
        cut.parts[k] = {{old.corners[k], old.corners[next], vertex},
                        {corners.supports[k], corners.supports[next], support}};
        // The first side speaks for all parts, since holds() found their signs alike.
        smesh_choose_pole_ends(mesh, cut.parts[k].supports, orient2d(corners.uv[0], corners.uv[1], uv));
    }
    const int status = smesh_cut(mesh, vertex, 0, &cut, 1, split);
    // Also reached when the cut fails with an error, which is still returned.
    if (!split)
        smesh_withdraw_vertex(mesh);
    return status;
}

int mpp_split_element_at_centroid(smesh &mesh, int element, bool &split)
{
    split = false;
    element_corners corners;
    if (!find_corners(mesh, mesh.element(element), corners))
        return status_ok;
    vec2 uv;
    vec3 centroid, xyz;
    for (int k = 0; k < corners.count; k++) {
        uv += corners.uv[k] / corners.count;
        centroid += mesh.vertex(mesh.element(element).corners[k]).xyz / corners.count;
    }
    // A copy, because the projection overwrites uv while the search points at its start.
    const vec2 start = uv;
    surface_projection search;
    search.near[0] = &start;
    search.near_enough2 = INFINITY; // any point well inside will do
    // A projection that fails is no error here: the element just stays whole.
    if (surface_newton_project(corners.face->cad, centroid, uv, xyz, 0, &search) != status_ok ||
        !std::isfinite(search.residual))
        return status_ok;
    return smesh_split_element_at_point(mesh, element, uv, xyz, split);
}
