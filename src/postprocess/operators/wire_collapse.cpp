// Collapses an edge of a free wire, which has no elements: only edges follow. And the question whether two triangles
// would become one.

#include "postprocess/operators/collapse.h"

// ---- Which end may go ----

static bool is_held(const smesh &mesh, int v, int other, bool constrained)
{
    const bool by_tags = constrained && mesh.has_option(smesh_option_respect_tags);
    const bool by_kinds = mesh.has_option(smesh_option_respect_required);
    const int vertex_kind = kind(mesh.vertex(v));
    if (hash_find(mesh.protected_vertices, v) || vertex_kind == smesh_kind_imposed_count ||
        vertex_kind == smesh_kind_required || (by_kinds && vertex_kind != smesh_kind_free))
        return true;
    const smesh_held_edges edges = smesh_find_held_edges(mesh, v, other, smesh_edge_on_wire);
    if (edges.count == 0)
        return false;
    const bool lone_tag = edges.classified == 0 && edges.tagged == 1;
    if (by_tags && (edges.side ? !edges.same_tags || lone_tag : edges.tagged > 0))
        return true;
    if (!by_kinds)
        return false;
    const bool along_required = edges.classified == 2 && edges.side && kind(mesh.edge(edges.side)) != smesh_kind_free;
    return !(edges.classified == 0 || along_required) ||
           (edges.several_objects && !(mesh.vertex(v).flags & smesh_vertex_ghost));
}

static bool has_element(const smesh &mesh, int v)
{
    for (const int i : multimap_items(mesh.vertex_elements, v))
        if (is_live(mesh.element(i)))
            return true;
    return false;
}

static int count_wires(const smesh &mesh, int v)
{
    int count = 0;
    for (const int e : multimap_items(mesh.vertex_edges, v))
        count += is_live(mesh.edge(e)) && is_on_wire(mesh, mesh.edge(e));
    return count;
}

static bool makes_long_edge(const smesh &mesh, int removed, int kept)
{
    if (!(mesh.forced_max_size > 0))
        return false;
    for (const int e : multimap_items(mesh.vertex_edges, removed)) {
        const smesh_edge &edge = mesh.edge(e);
        const int far = edge.vertices[edge.vertices[0] == removed ? 1 : 0];
        if (is_live(edge) && length2(mesh.vertex(far).xyz - mesh.vertex(kept).xyz) > mesh.forced_max_size2)
            return true;
    }
    return false;
}

// ---- The collapse ----

int smesh_collapse_tiny_edge(smesh &mesh, int a, int b, bool constrained, bool &collapsed)
{
    collapsed = false;
    if (a == b || !is_live(mesh.vertex(a)) || !is_live(mesh.vertex(b)) || !are_on_one_wire(mesh, a, b))
        return status_ok;
    const int ends[2] = {a, b}, wires[2] = {count_wires(mesh, a), count_wires(mesh, b)};
    if (wires[0] == 1 && wires[1] == 1)
        return status_ok; // nothing would be left of the wire
    bool may_go[2];
    for (int i = 0; i < 2; i++) // the free end of a wire is where the wire ends
        may_go[i] = !is_held(mesh, ends[i], ends[1 - i], constrained) && !has_element(mesh, ends[i]) &&
                    !(wires[i] == 1 && wires[1 - i] > 1);
    if (!may_go[0] && !may_go[1])
        return status_ok;
    const int removed = may_go[1] ? b : a, kept = may_go[1] ? a : b;
    if (makes_long_edge(mesh, removed, kept))
        return status_ok;
    smesh_collapse_plan plan;
    plan.removed = removed;
    plan.kept = kept;
    TRY(smesh_carry_out(mesh, plan));
    collapsed = true;
    return status_ok;
}

// ---- Coinciding triangles ----

// Calls visit with the two other corners of every triangle around a vertex.
template <class function> static int for_each_opposite_side(const smesh &mesh, int v, function visit)
{
    for (const int i : multimap_items(mesh.vertex_elements, v)) {
        const smesh_element &element = mesh.element(i);
        const int at = corner_of(element, v);
        if (is_live(element) && element.corner_count == 3)
            TRY(visit(int_pair{element.corners[element.next(at)], element.corners[element.previous(at)]}));
    }
    return status_ok;
}

int smesh_can_collapse_edge(const smesh &mesh, int a, int b, bool &possible)
{
    constexpr int usual_count = 6;
    pair_hash sides;
    TRY(hash_resize(sides, usual_count, usual_count));
    TRY(for_each_opposite_side(mesh, a, [&](const int_pair &side) { return hash_stored(hash_insert(sides, side)); }));
    possible = true;
    return for_each_opposite_side(mesh, b, [&](const int_pair &side) {
        possible = possible && !hash_find(sides, side);
        return status_ok;
    });
}
