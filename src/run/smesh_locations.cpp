// Reads the supports of the result mesh. Nothing here changes the mesh.
#include "run/smesh_locations.h"

#include "sizing/cad_properties.h"

// ---- Vertices ----

// Whether an entity of the original geometry was given by a mesh. Vertices never are.
static int is_from_tessellation(const smesh_vertex_support &support, bool &discrete)
{
    int32_t flag = 0;
    if (support.kind == smesh_support_edge)
        TRY(orvel_cad_edge_get_from_tesselation(static_cast<orvel_cad_edge *>(support.original), &flag));
    else if (support.kind == smesh_support_wire)
        TRY(orvel_cad_wire_get_from_tesselation(static_cast<orvel_cad_wire *>(support.original), &flag));
    else if (support.kind == smesh_support_face)
        TRY(orvel_cad_face_get_from_tesselation(static_cast<orvel_cad_face *>(support.original), &flag));
    discrete = flag != 0;
    return status_ok;
}

// Whether it is an edge that the preprocessing drew, as along a seam: the caller knows none there.
static bool is_drawn(const smesh_vertex_support &support)
{
    return support.kind == smesh_support_edge && cad_known_id(static_cast<orvel_cad_edge *>(support.original)) == 0;
}

// Walks the locations that are asked for up to the wanted one, and answers how many it met.
static int walk_locations(const smesh &mesh, int vertex, int kind, bool discrete, int wanted, int &met,
                          const smesh_vertex_support *&last)
{
    if (vertex < 1 || vertex > mesh.output.vertex_count)
        return status_error;
    const smesh_vertex &at = mesh.vertex(mesh.output.vertices[vertex]);
    for (int k = 0; k < at.supports.count && met != wanted; k++) {
        const smesh_vertex_support &support = mesh.support(at, k);
        if (support.kind != kind || !support.original || support.flags & smesh_support_set_aside || is_drawn(support))
            continue;
        bool is_discrete = false;
        TRY(is_from_tessellation(support, is_discrete));
        if (is_discrete != discrete)
            continue;
        met++;
        last = &support;
    }
    return status_ok;
}

int smesh_vertex_location_count(const smesh &mesh, int vertex, int kind, bool discrete, uint32_t &count)
{
    int met = 0;
    const smesh_vertex_support *last = nullptr;
    TRY(walk_locations(mesh, vertex, kind, discrete, -1, met, last));
    count = static_cast<uint32_t>(met);
    return status_ok;
}

int smesh_vertex_location(const smesh &mesh, int vertex, int kind, bool discrete, int index, smesh_location &out)
{
    int met = 0;
    const smesh_vertex_support *support = nullptr;
    if (index < 1)
        return status_error;
    TRY(walk_locations(mesh, vertex, kind, discrete, index, met, support));
    if (met != index)
        return status_error;
    out = {support->original, support->original_uv,
           support->flags & smesh_support_on_original ? smesh_location_exact : 0};
    // Free curves do not take part in what moves vertices.
    if (kind != smesh_support_wire && mesh.vertex(support->vertex).flags & smesh_vertex_moved) {
        out.uv = {};
        out.exact = smesh_location_moved;
    }
    return status_ok;
}

int smesh_vertex_location_on_edge(const smesh &mesh, int vertex, int index, orvel_cad_edge *&edge, double &t,
                                  uint32_t &exact)
{
    smesh_location at;
    TRY(smesh_vertex_location(mesh, vertex, smesh_support_edge, false, index, at));
    edge = static_cast<orvel_cad_edge *>(at.original);
    t = at.uv.x;
    exact = at.exact;
    return status_ok;
}

int smesh_vertex_location_on_face(const smesh &mesh, int vertex, int index, orvel_cad_face *&face, vec2 &uv,
                                  uint32_t &exact)
{
    smesh_location at;
    TRY(smesh_vertex_location(mesh, vertex, smesh_support_face, false, index, at));
    face = static_cast<orvel_cad_face *>(at.original);
    uv = at.uv;
    exact = at.exact;
    return status_ok;
}

// ---- Elements ----

// The support of an exported element that holds its first three corners; null when the element was changed.
static int first_support(const smesh &mesh, const buffer<int> &exported, int number,
                         const smesh_element_support *&support)
{
    if (number < 1 || number >= exported.count)
        return status_error;
    const smesh_element &element = mesh.element(exported[number]);
    if (element.setup_support_count != element.supports.count)
        return status_ok;
    if (element.supports.count == 0)
        return status_error;
    support = &mesh.support(element, 0);
    return support->face ? status_ok : status_error;
}

// Where a group of faces was meshed as one, an element may lie across the seam of a surface: its corners then answer
// the period next to the first.
static int bring_together(const smesh_element_support &support, int corners, smesh_element_location &at)
{
    vec2 period;
    if (!at.found || !(support.face->flags & smesh_face_of_group))
        return status_ok;
    TRY(orvel_cad_face_get_surface_periodicity(at.face, nullptr, nullptr, &period.x, &period.y));
    for (int k = 1; k < corners; k++)
        for (int axis = 0; axis < 2; axis++)
            if (period[axis] > 0)
                at.uv[k][axis] = at.uv[0][axis] + std::remainder(at.uv[k][axis] - at.uv[0][axis], period[axis]);
    return status_ok;
}

// An element that was made across faces of the original geometry lies on none of them.
static int locate_corners(const smesh &mesh, const smesh_element_support &support, smesh_element_location &out)
{
    smesh_element_location made;
    for (int k = 0; k < 3; k++) {
        if (support.corners[k] < 0)
            return status_error;
        const smesh_vertex_support &corner = mesh.vertex_supports[support.corners[k]];
        if ((k > 0 && corner.original != made.face) || corner.flags & smesh_support_set_aside)
            return status_ok;
        made.face = static_cast<orvel_cad_face *>(corner.original);
        made.uv[k] = corner.original_uv;
    }
    if (!made.face)
        return status_ok;
    made.found = true;
    made.hyperpatch_tag = support.face->hyperpatch_tag;
    TRY(orvel_cad_face_get_uid(made.face, &made.uid));
    out = made;
    return status_ok;
}

int smesh_triangle_location_on_face(const smesh &mesh, int triangle, smesh_element_location &out)
{
    const smesh_element_support *support = nullptr;
    TRY(first_support(mesh, mesh.output.triangles, triangle, support));
    out.found = false;
    if (!support)
        return status_ok;
    TRY(locate_corners(mesh, *support, out));
    return bring_together(*support, 3, out);
}

int smesh_quadrangle_location_on_face(const smesh &mesh, int quadrangle, smesh_element_location &out)
{
    const smesh_element_support *first = nullptr;
    TRY(first_support(mesh, mesh.output.quadrangles, quadrangle, first));
    out.found = false;
    if (!first)
        return status_ok;
    const smesh_element &element = mesh.element(mesh.output.quadrangles[quadrangle]);
    if (element.supports.count < 2)
        return status_error;
    const int fourth = smesh_fourth_corner(*first, mesh.support(element, 1));
    if (fourth == smesh_no_support)
        return status_error;
    const smesh_vertex_support &last = mesh.vertex_supports[fourth];
    TRY(locate_corners(mesh, *first, out));
    out.found = out.found && last.original == out.face && !(last.flags & smesh_support_set_aside);
    out.uv[3] = last.original_uv;
    return bring_together(*first, 4, out);
}
