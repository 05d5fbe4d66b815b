// The places of the vertices of a new result on the caller's CAD. Those of a patch were found through the CAD that was
// made for it, which may have two entities where the caller's has one.
#include "foundation/surface_inverse.h"
#include "patchindep/hyperpatch.h"

// Two edges of the CAD that were made from one are one place of a vertex.
static void drop_repeated_places(smesh &mesh)
{
    const auto counts = [](const smesh_vertex_support &s) {
        return s.kind == smesh_support_edge && !(s.flags & smesh_support_set_aside);
    };
    for (const smesh_vertex &vertex : mesh.vertices)
        for (int i = 0; is_live(vertex) && i < vertex.supports.count; i++)
            for (int j = i + 1; j < vertex.supports.count && counts(mesh.support(vertex, i)); j++) {
                const smesh_vertex_support &a = mesh.support(vertex, i);
                smesh_vertex_support &b = mesh.support(vertex, j);
                if (counts(b) && a.original == b.original && a.original_uv.x == b.original_uv.x)
                    b.flags |= smesh_support_set_aside;
            }
}

static bool is_on_face(const smesh_vertex_support &support, const vec3 &xyz, double tolerance)
{
    auto *face = static_cast<orvel_cad_face *>(support.original);
    vec3 p;
    return !face || surface_point(face, support.original_uv, p) != status_ok || length(p - xyz) <= tolerance;
}

// Where a patch was cut open, near the border between two of the caller's faces, a vertex may have been looked for on
// both: only the one on which it was put is its place.
static void drop_false_places(smesh &mesh)
{
    constexpr double same_place = 1e-9; // of the size of the mesh
    for (const smesh_vertex &vertex : mesh.vertices) {
        bool is_on_curve = false, is_placed = false;
        for (int k = 0; is_live(vertex) && k < vertex.supports.count; k++) {
            const smesh_vertex_support &support = mesh.support(vertex, k);
            is_on_curve = is_on_curve || (support.kind == smesh_support_edge && support.original);
            is_placed = is_placed || (support.kind == smesh_support_face && support.flags & smesh_support_on_original);
        }
        for (int k = 0; is_placed && !is_on_curve && k < vertex.supports.count; k++) {
            smesh_vertex_support &support = mesh.support(vertex, k);
            if (support.kind == smesh_support_face && !(support.flags & smesh_support_on_original) &&
                !is_on_face(support, vertex.xyz, same_place * mesh.diagonal))
                support.flags |= smesh_support_set_aside;
        }
    }
}

void hyperpatch_clean_places(smesh &merged)
{
    drop_repeated_places(merged);
    drop_false_places(merged);
}
