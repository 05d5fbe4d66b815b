// Only faces with a degenerate edge have poles, and only vertices with several supports on one of them can be poles;
// the surface between two of these then tells them from the vertices of a seam.
#include "postprocess/surface/poles.h"

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"

constexpr double same_point = 1e-6; // of the diagonal of the mesh

namespace
{

struct pole_side {
    vec2 ends[2];

    // The place of the pole nearest to uv.
    vec2 seen_from(const vec2 &uv) const
    {
        double t = 0;
        point_segment_dist2_2d(uv, ends[0], ends[1], t);
        return ends[0] + t * (ends[1] - ends[0]);
    }
};

} // namespace

// Whether a vertex support belongs to a pole of its face.
static bool find_pole(const smesh &mesh, int support, pole_side &pole)
{
    const smesh_vertex_support &own = mesh.vertex_supports[support];
    const smesh_vertex &vertex = mesh.vertex(own.vertex);
    if (own.kind != smesh_support_face || vertex.supports.count < 2)
        return false;
    const smesh_face_info *face = smesh_find_face(mesh, own.face());
    if (!face || !(face->flags & smesh_face_degenerate))
        return false;
    // The ends are the supports that lie farthest from each other.
    pole = {{own.uv, own.uv}};
    for (const int end : {1, 0})
        for (int k = 0; k < vertex.supports.count; k++) {
            const smesh_vertex_support &other = mesh.support(vertex, k);
            const vec2 &from = pole.ends[1 - end];
            if (other.object == own.object && length2(other.uv - from) > length2(pole.ends[end] - from))
                pole.ends[end] = other.uv;
        }
    const vec2 middle = 0.5 * (pole.ends[0] + pole.ends[1]);
    vec3 xyz;
    return length2(pole.ends[1] - pole.ends[0]) > 0 && surface_point(face->cad, middle, xyz) == status_ok &&
           length(xyz - vertex.xyz) <= same_point * mesh.diagonal;
}

void smesh_get_side_uv(const smesh &mesh, const int supports[2], vec2 (&uv)[2])
{
    for (int k = 0; k < 2; k++)
        uv[k] = mesh.vertex_supports[supports[k]].uv;
    pole_side pole;
    for (int k = 0; k < 2; k++)
        if (find_pole(mesh, supports[k], pole))
            uv[k] = pole.seen_from(uv[1 - k]);
}

void smesh_get_triangle_uv(const smesh &mesh, const int supports[3], vec2 (&uv)[3])
{
    for (int k = 0; k < 3; k++)
        uv[k] = mesh.vertex_supports[supports[k]].uv;
    pole_side pole;
    for (int k = 0; k < 3; k++)
        if (find_pole(mesh, supports[k], pole))
            uv[k] = pole.seen_from(0.5 * (uv[(k + 1) % 3] + uv[(k + 2) % 3]));
}

void smesh_choose_pole_ends(const smesh &mesh, int (&supports)[3], double sense)
{
    const auto area = [&](const int *corners) {
        const buffer<smesh_vertex_support> &all = mesh.vertex_supports;
        return sense * orient2d(all[corners[0]].uv, all[corners[1]].uv, all[corners[2]].uv);
    };
    double best = area(supports);
    if (best > 0)
        return;
    int corners[3];
    std::copy_n(supports, 3, corners);
    for (int k = 0; k < 3; k++) {
        const smesh_vertex_support &named = mesh.vertex_supports[supports[k]];
        const smesh_vertex &vertex = mesh.vertex(named.vertex);
        const int old = corners[k];
        for (int j = 0; j < vertex.supports.count; j++) {
            corners[k] = mesh.entries(vertex.supports)[j];
            if (mesh.vertex_supports[corners[k]].object == named.object && area(corners) > best) {
                best = area(corners);
                std::copy_n(corners, 3, supports);
            }
        }
        corners[k] = old;
    }
}
