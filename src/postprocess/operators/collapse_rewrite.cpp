// Carries a planned collapse out. The room for everything is made first; then elements and edges follow the kept
// vertex, and the removed one stays as a deleted record that the incidence maps may still name.

#include "postprocess/element_grid.h"
#include "postprocess/operators/collapse.h"
#include "postprocess/operators/edge_swap.h"
#include "run/smesh_shape.h"
#include "sizing/cad_properties.h"

static int other_end(const smesh_edge &edge, int v)
{
    return edge.vertices[edge.vertices[0] == v ? 1 : 0];
}

// Operations on the mesh may move the rows of its incidence maps: take the live items first.
template <class records> static int copy_row(const multimap &around, const records &all, int v, buffer<int> &row)
{
    for (const int i : multimap_items(around, v))
        if (is_live(all[i - 1]))
            TRY(row.append(i));
    return status_ok;
}

// ---- Merged supports ----

// An edge that was never merged has all its supports in one group.
static int start_groups(smesh &mesh, int e)
{
    return mesh.edge(e).groups.count > 0 ? status_ok
                                         : smesh_list_append(mesh, mesh.edge(e).groups, mesh.edge(e).supports.count);
}

// Adds the groups of supports of one edge that another one has not.
static int add_groups(smesh &mesh, int to, int from)
{
    int first = 0;
    for (int k = 0; k < mesh.edge(from).groups.count; k++) {
        const int count = mesh.entries(mesh.edge(from).groups)[k];
        const int *known = mesh.entries(mesh.edge(to).supports);
        const int *added = mesh.entries(mesh.edge(from).supports) + first;
        const bool is_new = count > 0 && std::find(known, known + mesh.edge(to).supports.count, *added) ==
                                             known + mesh.edge(to).supports.count;
        for (int j = first; is_new && j < first + count; j++)
            TRY(smesh_list_append(mesh, mesh.edge(to).supports, mesh.entries(mesh.edge(from).supports)[j]));
        if (is_new)
            TRY(smesh_list_append(mesh, mesh.edge(to).groups, count));
        first += count;
    }
    return status_ok;
}

// An edge of another curve goes on along the collapsed one.
static int smesh_collapse_merge_edge_supports(smesh &mesh, int e, int side)
{
    TRY(start_groups(mesh, side));
    TRY(start_groups(mesh, e));
    return add_groups(mesh, e, side);
}

// The elements around the removed vertex lie on the faces of all of them from now on.
static int smesh_collapse_merge_ball_supports(smesh &mesh, const smesh_collapse_plan &plan)
{
    for (int round = 0; round < 2; round++) // gather in the first one, then hand out
        for (const smesh_collapsed_element &element : plan.elements)
            if (element.element != plan.elements[0].element)
                TRY(smesh_swap_merge_supports(mesh, plan.elements[0].element, element.element));
    return status_ok;
}

// ---- Elements ----

static void remove_lone_vertex(smesh &mesh, int v)
{
    for (const int i : multimap_items(mesh.vertex_elements, v))
        if (is_live(mesh.element(i)))
            return;
    bool has_wire = false;
    for (const int e : multimap_items(mesh.vertex_edges, v)) {
        if (!is_live(mesh.edge(e)))
            continue;
        if (is_on_wire(mesh, mesh.edge(e)))
            has_wire = true;
        else
            mesh.edge(e).flags |= smesh_edge_deleted;
    }
    if (!has_wire)
        mesh.vertex(v).flags |= smesh_vertex_deleted;
}

static void write_supports(smesh &mesh, smesh_element &element, const smesh_collapsed_element &made)
{
    std::copy_n(made.supports, 3, mesh.support(element, 0).corners);
    if (made.corner_count == 4 && element.supports.count > 1) {
        int *second = mesh.support(element, 1).corners;
        second[0] = made.supports[0];
        second[1] = made.supports[2];
        second[2] = made.supports[3];
    } else if (element.corner_count == 4 && has_setup_supports(element))
        element.supports.count = element.setup_support_count = 1; // the second was for its other half
}

static int rewrite_element(smesh &mesh, const smesh_collapse_plan &plan, const smesh_collapsed_element &made)
{
    smesh_element &element = mesh.element(made.element);
    if (made.corner_count == 0) {
        element.flags |= smesh_element_deleted;
        for (const int v : element.corners)
            if (v && v != plan.removed && v != plan.kept)
                remove_lone_vertex(mesh, v);
        return status_ok;
    }
    write_supports(mesh, element, made);
    std::copy_n(made.corners, 4, element.corners);
    element.corner_count = made.corner_count;
    element.pass_stamp = mesh.pass_stamp;
    smesh_element_update_quality(mesh, made.element);
    return hash_stored(multimap_insert(mesh.vertex_elements, plan.kept, made.element));
}

// ---- Edges ----

// The vertex support at the end of an edge's support where a vertex is.
template <class support> static auto &end_at(const smesh_edge &edge, support &s, int v)
{
    return s.ends[edge.vertices[0] == v ? 0 : 1];
}

static bool belongs_to(const smesh &mesh, int support, int v)
{
    return support != smesh_no_support && mesh.vertex_supports[support].vertex == v;
}

// Supports of the removed vertex on curves and wires, each with that at the other end of the edges between the two.
static int pair_curve_supports(const smesh &mesh, int removed, int kept, buffer<int_pair> &pairs)
{
    for (const int e : multimap_items(mesh.vertex_edges, removed)) {
        const smesh_edge &edge = mesh.edge(e);
        for (int k = 0; is_live(edge) && joins(edge, removed, kept) && k < edge.supports.count; k++) {
            const smesh_edge_support &support = mesh.support(edge, k);
            const int_pair pair{end_at(edge, support, removed), end_at(edge, support, kept)};
            if (belongs_to(mesh, pair.a, removed) && belongs_to(mesh, pair.b, kept))
                TRY(pairs.append(pair));
        }
    }
    return status_ok;
}

// Gives the kept vertex a place on a curve or wire beside which it lies: that of the removed one, for which it stands.
static int stand_in(smesh &mesh, int old, int kept, int &made)
{
    const smesh_vertex_support end = mesh.vertex_supports[old];
    TRY(end.kind == smesh_support_wire ? smesh_vertex_add_wire_support(mesh, kept, end.wire(), end.uv.x)
                                       : smesh_vertex_add_edge_support(mesh, kept, end.edge(), end.uv.x));
    made = mesh.vertex_supports.count - 1;
    smesh_vertex_support &added = mesh.vertex_supports[made];
    added.original = end.original;
    added.original_uv = end.original_uv;
    added.flags |= smesh_support_set_aside;
    return status_ok;
}

static int replace_end_supports(smesh &mesh, int e, int removed, int kept, const buffer<int_pair> &pairs)
{
    for (int k = 0; k < mesh.edge(e).supports.count; k++) {
        const int old = end_at(mesh.edge(e), mesh.support(mesh.edge(e), k), removed);
        if (!belongs_to(mesh, old, removed))
            continue;
        const int_pair *pair = std::find_if(pairs.begin(), pairs.end(), [&](const int_pair &p) { return p.a == old; });
        int made = pair != pairs.end() ? pair->b : smesh_no_support;
        if (made == smesh_no_support)
            TRY(stand_in(mesh, old, kept, made));
        end_at(mesh.edge(e), mesh.support(mesh.edge(e), k), removed) = made;
    }
    return status_ok;
}

// Whether an edge is the next one on all curves of a collapsed edge, and on no other.
static bool continues(const smesh &mesh, int e, int side, int removed, const buffer<int_pair> &pairs)
{
    const smesh_edge &edge = mesh.edge(e);
    int common = 0;
    for (int k = 0; k < edge.supports.count; k++) {
        const int end = end_at(edge, mesh.support(edge, k), removed);
        const bool is_paired = std::any_of(pairs.begin(), pairs.end(), [&](const int_pair &p) { return p.a == end; });
        if (belongs_to(mesh, end, removed) && !is_paired)
            return false;
        common += is_paired;
    }
    return common == mesh.edge(side).supports.count;
}

// Gives a moved edge its places on curves or wires.
static int follow_supports(smesh &mesh, int e, int side, int removed, int kept, const buffer<int_pair> &pairs)
{
    return !side || is_on_wire(mesh, mesh.edge(e)) || continues(mesh, e, side, removed, pairs)
               ? replace_end_supports(mesh, e, removed, kept, pairs)
               : smesh_collapse_merge_edge_supports(mesh, e, side);
}

static int merge_tags(const smesh &mesh, smesh_edge &edge, int tag)
{
    if (tag == 0 || tag == edge.tag)
        return status_ok;
    if (edge.tag == 0)
        edge.tag = tag;
    else if (mesh.tags && mesh.has_option(smesh_option_create_tag_on_collision)) {
        const int32_t both[2] = {edge.tag, tag};
        int32_t composite = 0;
        TRY(orvel_tag_system_get_composite_tag(mesh.tags, both, 2, &composite));
        edge.tag = composite;
    }
    return status_ok;
}

// Another edge between the same vertices, 0 when there is none. A curve and a wire stay apart.
static int find_twin(const smesh &mesh, int e)
{
    const smesh_edge &edge = mesh.edge(e);
    for (const int i : multimap_items(mesh.vertex_edges, edge.vertices[0]))
        if (i != e && is_live(mesh.edge(i)) && joins(mesh.edge(i), edge.vertices[0], edge.vertices[1]) &&
            is_on_wire(mesh, mesh.edge(i)) == is_on_wire(mesh, edge))
            return i;
    return 0;
}

static bool are_on_one_curve(const smesh &mesh, const smesh_edge &a, const smesh_edge &b)
{
    return a.supports.count > 0 && b.supports.count > 0 && mesh.support(a, 0).object == mesh.support(b, 0).object;
}

static int merge_into_twin(smesh &mesh, smesh_edge &edge, smesh_edge &twin)
{
    TRY(merge_tags(mesh, twin, edge.tag));
    raise_kind(twin, kind(edge));
    twin.flags |= edge.flags & smesh_edge_ridge;
    twin.flags &= ~smesh_edge_open;
    if (kind(twin) == smesh_kind_free && !is_on_wire(mesh, twin) &&
        smesh_count_elements_on_side(mesh, twin.vertices[0], twin.vertices[1]) != 2)
        twin.flags |= smesh_edge_open;
    twin.pass_stamp = mesh.pass_stamp;
    edge.flags |= smesh_edge_deleted;
    return status_ok;
}

static bool has_other_edge(const smesh &mesh, int v, int e)
{
    for (const int i : multimap_items(mesh.vertex_edges, v))
        if (i != e && is_live(mesh.edge(i)))
            return true;
    return false;
}

// Where a curve was folded together, its two halves have merged into a spur beside it.
static void remove_spurs(smesh &mesh, int kept, const buffer<int> &folded)
{
    for (const int e : folded)
        if (!has_other_edge(mesh, other_end(mesh.edge(e), kept), e) && has_other_edge(mesh, kept, e))
            mesh.edge(e).flags |= smesh_edge_deleted;
}

// Moves the live edges around the removed vertex to the kept one, so that no curve gets a gap. Where the CAD lets a
// curve disappear, it doesn't follow a vertex that leaves it.
static int move_edges(smesh &mesh, int removed, int kept, const buffer<int> &edges)
{
    buffer<int_pair> pairs;
    buffer<int> folded;
    const int side = smesh_find_curve_edge(mesh, removed, kept);
    TRY(pair_curve_supports(mesh, removed, kept, pairs));
    for (const int e : edges) {
        if (joins(mesh.edge(e), removed, kept) ||
            (!side && smesh_edge_has_property(mesh, mesh.edge(e), cad_edge_free))) {
            mesh.edge(e).flags |= smesh_edge_deleted;
            continue;
        }
        TRY(follow_supports(mesh, e, side, removed, kept, pairs));
        smesh_edge &edge = mesh.edge(e);
        edge.vertices[edge.vertices[0] == removed ? 0 : 1] = kept;
        edge.pass_stamp = mesh.pass_stamp;
        TRY(hash_stored(multimap_insert(mesh.vertex_edges, kept, e)));
        const int twin = find_twin(mesh, e);
        if (!twin)
            TRY(smesh_grid_update_edge(mesh, e));
        else {
            if (are_on_one_curve(mesh, edge, mesh.edge(twin)))
                TRY(folded.append(twin));
            TRY(merge_into_twin(mesh, edge, mesh.edge(twin)));
        }
    }
    remove_spurs(mesh, kept, folded);
    return status_ok;
}

// ---- The whole ----

int smesh_carry_out(smesh &mesh, const smesh_collapse_plan &plan)
{
    const int removed = plan.removed, kept = plan.kept;
    buffer<int> edges;
    TRY(copy_row(mesh.vertex_edges, mesh.edges, removed, edges));
    TRY(multimap_resize(mesh.vertex_elements, mesh.vertex_elements.keys.count() + 1,
                        mesh.vertex_elements.count() + plan.elements.count));
    TRY(multimap_resize(mesh.vertex_edges, mesh.vertex_edges.keys.count() + 1,
                        mesh.vertex_edges.count() + edges.count));
    if (plan.end.is_pinned)
        TRY(smesh_collapse_merge_ball_supports(mesh, plan));

    mesh.vertex(removed).flags |= smesh_vertex_deleted;
    for (const smesh_collapsed_element &element : plan.elements)
        TRY(rewrite_element(mesh, plan, element));
    TRY(move_edges(mesh, removed, kept, edges));
    for (const smesh_collapsed_element &element : plan.elements)
        if (element.corner_count > 0)
            TRY(smesh_grid_update_element(mesh, element.element));
    mesh.changes++;
    mesh.collapsed_edges++;
    return status_ok;
}
