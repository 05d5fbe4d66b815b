// All room is made before the first record changes, so that a cut is made as a whole or not at all.

#include "postprocess/operators/cuts.h"

#include "postprocess/element_grid.h"
#include "run/smesh_shape.h"

// ---- Room ----

static int reserve_lists(smesh &mesh, int64_t more)
{
    const int64_t wanted = mesh.lists.count + more;
    return wanted > INT32_MAX ? status_no_memory : mesh.lists.reserve(static_cast<int>(wanted));
}

static int reserve(smesh &mesh, int edge, const smesh_element_cut *cuts, int count)
{
    int elements = 0, supports = 0, edge_supports = 0, groups = 0;
    for (int i = 0; i < count; i++) {
        elements += cuts[i].part_count - 1;
        supports += (cuts[i].part_count - 1) * mesh.element(cuts[i].element).supports.count;
    }
    if (edge) {
        edge_supports = mesh.edge(edge).supports.count;
        groups = mesh.edge(edge).groups.count;
    }
    TRY(smesh_reserve(mesh, 0, edge ? 1 : 0, elements));
    TRY(smesh_reserve_supports(mesh, 0, edge_supports, supports));
    TRY(reserve_lists(mesh, static_cast<int64_t>(supports) + edge_supports + groups));
    const auto reserve_items = [](multimap &map, int keys, int items) {
        return multimap_resize(map, map.keys.count() + keys, map.count() + items);
    };
    TRY(reserve_items(mesh.vertex_edges, edge ? 1 : 0, edge ? 3 : 0));
    return reserve_items(mesh.vertex_elements, count ? 1 : 0, 3 * (elements + count));
}

// ---- Edges ----

// The new half lies on the same CAD edges or wires: the vertex has its supports there in the same order.
static int cut_supports(smesh &mesh, int vertex, int edge, int half)
{
    const int count = mesh.edge(edge).supports.count;
    for (int k = 0, next = 0; k < count; k++) {
        smesh_edge_support &old = mesh.support(mesh.edge(edge), k);
        const int wanted = old.kind == smesh_edge_on_wire ? smesh_support_wire : smesh_support_edge;
        const smesh_vertex &at = mesh.vertex(vertex);
        while (next < at.supports.count && mesh.support(at, next).kind != wanted)
            next++;
        const int middle = next < at.supports.count ? mesh.entries(at.supports)[next++] : smesh_no_support;
        smesh_edge_support added = old;
        added.ends[0] = old.ends[1] = middle;
        added.edge = half;
        TRY(smesh_list_append(mesh, mesh.edge(half).supports, mesh.edge_supports.count));
        TRY(mesh.edge_supports.append(added));
    }
    mesh.edge(half).setup_support_count = count;
    return status_ok;
}

// An edge that was merged from several has them under it in groups, and so have its halves.
static int share_supports(smesh &mesh, int edge, int half)
{
    TRY(smesh_list_copy(mesh, mesh.edge(half).supports, mesh.edge(edge).supports));
    TRY(smesh_list_copy(mesh, mesh.edge(half).groups, mesh.edge(edge).groups));
    mesh.edge(half).setup_support_count = mesh.edge(edge).setup_support_count;
    return status_ok;
}

static int cut_edge(smesh &mesh, int vertex, int edge)
{
    const int half = smesh_new_edge(mesh);
    const int end = mesh.edge(edge).vertices[1];
    const bool is_merged = mesh.edge(edge).supports.count != mesh.edge(edge).setup_support_count;
    TRY(is_merged ? share_supports(mesh, edge, half) : cut_supports(mesh, vertex, edge, half));
    smesh_edge &first = mesh.edge(edge), &second = mesh.edge(half);
    first.flags &= ~smesh_edge_single;
    first.vertices[1] = second.vertices[0] = vertex;
    second.vertices[1] = end;
    second.tag = first.tag;
    second.pass_stamp = mesh.pass_stamp;
    second.flags = first.flags;
    multimap_remove(mesh.vertex_edges, end, edge);
    TRY(hash_stored(multimap_insert(mesh.vertex_edges, end, half)));
    TRY(hash_stored(multimap_insert(mesh.vertex_edges, vertex, half)));
    return hash_stored(multimap_insert(mesh.vertex_edges, vertex, edge));
}

// ---- Elements ----

static void write_part(smesh &mesh, int i, const smesh_part &part)
{
    smesh_element &element = mesh.element(i);
    std::copy_n(part.corners, 3, element.corners);
    element.corners[3] = 0;
    element.corner_count = 3;
    element.pass_stamp = mesh.pass_stamp;
    std::copy_n(part.supports, 3, mesh.support(element, 0).corners);
}

static int add_part(smesh &mesh, int source, const smesh_part &part)
{
    const int i = smesh_new_element(mesh);
    TRY(smesh_element_copy_supports(mesh, i, source));
    const smesh_element &old = mesh.element(source);
    smesh_element &added = mesh.element(i);
    added.setup_support_count = old.setup_support_count;
    added.tag = old.tag;
    set_kind(added, kind(old));
    write_part(mesh, i, part);
    for (const int corner : part.corners)
        TRY(hash_stored(multimap_insert(mesh.vertex_elements, corner, i)));
    smesh_element_update_quality(mesh, i);
    return status_ok;
}

static int cut_element(smesh &mesh, const smesh_element_cut &cut)
{
    smesh_element &element = mesh.element(cut.element); // stays where it is, since there is room for the others
    if (element.corner_count == 4)
        element.supports.count = element.setup_support_count = 1; // the second was for its other half
    for (int k = 1; k < cut.part_count; k++)
        TRY(add_part(mesh, cut.element, cut.parts[k]));
    const smesh_part &kept = cut.parts[0];
    for (int k = 0; k < element.corner_count; k++)
        if (std::find(kept.corners, kept.corners + 3, element.corners[k]) == kept.corners + 3)
            multimap_remove(mesh.vertex_elements, element.corners[k], cut.element);
    for (const int corner : kept.corners)
        TRY(hash_stored(multimap_insert(mesh.vertex_elements, corner, cut.element)));
    write_part(mesh, cut.element, kept);
    smesh_element_update_quality(mesh, cut.element);
    return status_ok;
}

// ---- The cut ----

int smesh_cut(smesh &mesh, int vertex, int edge, const smesh_element_cut *cuts, int count, bool &made)
{
    made = false;
    TRY(reserve(mesh, edge, cuts, count));
    const int first_new = mesh.elements.count + 1;
    if (edge)
        TRY(cut_edge(mesh, vertex, edge));
    for (int i = 0; i < count; i++)
        TRY(cut_element(mesh, cuts[i]));
    made = true;

    if (edge) {
        TRY(smesh_grid_update_edge(mesh, edge));
        TRY(smesh_grid_update_edge(mesh, mesh.edges.count));
    }
    for (int i = 0; i < count; i++)
        TRY(smesh_grid_update_element(mesh, cuts[i].element));
    for (int i = first_new; i <= mesh.elements.count; i++)
        TRY(smesh_grid_update_element(mesh, i));
    return status_ok;
}
