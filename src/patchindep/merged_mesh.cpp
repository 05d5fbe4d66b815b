// The new result before any patch is in it: the first one without the elements of the groups, and without the edges and
// vertices that only these have. The borders of the groups stay where something outside stands on them.
#include "patchindep/hyperpatch.h"
#include "patchindep/record_copy.h"

// ---- What goes ----

static void set_aside(smesh &mesh, std::span<const int> supports)
{
    // A corner can be without a vertex support, and its number must then not be used as an index.
    for (const int support : supports)
        if (support != smesh_no_support)
            mesh.vertex_supports[support].flags |= smesh_support_set_aside;
}

// Marks elements as deleted instead of removing them, so the numbers that other records hold of
// them stay valid until the copy skips what is marked.
static void strip_elements(smesh &parent)
{
    for (smesh_element &element : parent.elements) {
        const smesh_face_info *face = element.supports.count > 0 ? parent.support(element, 0).face : nullptr;
        // The face under the first support decides for the whole element. One without supports,
        // without a face there or on a face with tag 0 stays.
        if (!is_live(element) || !face || face->hyperpatch_tag == 0)
            continue;
        element.flags |= smesh_element_deleted;
        // The places that these corners had inside the group are only flagged here;
        // smesh_copy_locations passes over them later. A vertex on the border keeps the places
        // that other elements gave it.
        for (int k = 0; k < element.supports.count; k++)
            set_aside(parent, parent.support(element, k).corners);
        for (int k = 0; k < element.corner_count; k++) // to be put on the geometry again
            parent.vertex(element.corners[k]).flags &= ~smesh_vertex_on_original;
    }
}

// Takes from an edge its places on the curves of groups; without any other it goes.
static void strip_edge(smesh &parent, smesh_edge &edge)
{
    // Moves the places that stay to the front of the edge's own list, in their old order. With the
    // places A, P, B, of which P is in a group and the first two are of the setup, the list
    // becomes A, B, P with a count of 2 and a setup count of 1.
    int *supports = parent.entries(edge.supports);
    int kept = 0, kept_of_setup = 0;
    for (int k = 0; k < edge.supports.count; k++) {
        const smesh_edge_support &support = parent.edge_supports[supports[k]];
        // Places on wires are not tested for a group, so they stay.
        const bool in_patch = support.kind == smesh_edge_on_curve &&
                              (support.hyperpatch_tag != 0 || support.flags & smesh_edge_support_inside_hyperpatch);
        if (!in_patch) {
            kept_of_setup += k < edge.setup_support_count;
            std::swap(supports[kept++], supports[k]);
            continue;
        }
        set_aside(parent, support.ends);
        for (const int v : edge.vertices)
            parent.vertex(v).flags &= ~smesh_vertex_on_original;
    }
    // An edge that had no places to begin with is not deleted here.
    if (kept == 0 && edge.supports.count > 0)
        edge.flags |= smesh_edge_deleted;
    edge.supports.count = kept;
    edge.setup_support_count = kept_of_setup;
}

// Tells whether a live element or edge still stands on the vertex. The answer is right only after
// the elements and edges of the groups have been marked.
static bool is_used(const smesh &parent, int vertex)
{
    const auto any_live = [vertex](const multimap &around, const auto &records) {
        for (const int i : multimap_items(around, vertex))
            if (is_live(records[i - 1]))
                return true;
        return false;
    };
    return any_live(parent.vertex_elements, parent.elements) || any_live(parent.vertex_edges, parent.edges);
}

// Numbers the vertices that stay in the order of the output: if the second of four goes, the other
// three become 1, 2 and 3. copy_vertices numbers them in the order of the parent, so both agree
// only while the output lists the live vertices in rising order and leaves none out.
static void hyperpatch_parent_strip(smesh &parent, buffer<int> &vertex_map)
{
    strip_elements(parent);
    for (smesh_edge &edge : parent.edges)
        if (is_live(edge))
            strip_edge(parent, edge);
    int kept = 0;
    for (int i = 1; i <= parent.output.vertex_count; i++) {
        const int v = parent.output.vertices[i];
        if (is_used(parent, v))
            vertex_map[i] = ++kept;
        else
            parent.vertex(v).flags |= smesh_vertex_deleted;
    }
}

// ---- What stays ----

static int copy_vertices(smesh_copy &copy)
{
    constexpr unsigned kept_flags =
        smesh_kind_mask | smesh_vertex_corner | smesh_vertex_ghost | smesh_vertex_on_original | smesh_vertex_moved;
    for (int v = 1; v <= copy.from.vertices.count; v++) {
        const smesh_vertex &from = copy.from.vertex(v);
        if (!is_live(from))
            continue;
        // The new number is entered before the locations are copied, because smesh_copy_locations
        // looks it up.
        const int target = copy.vertices[v] = smesh_new_vertex(copy.to);
        smesh_vertex &made = copy.to.vertex(target);
        made.xyz = from.xyz;
        made.tag = from.tag;
        made.periodic_id = from.periodic_id;
        made.flags = from.flags & kept_flags;
        copy.to.sizes[target - 1] = copy.from.sizes[v - 1];
        TRY(smesh_copy_locations(copy, v));
    }
    return status_ok;
}

static int copy_edges(smesh_copy &copy, pair_map &edge_map)
{
    for (const smesh_edge &from : copy.from.edges) {
        if (!is_live(from))
            continue;
        const int target = smesh_new_edge(copy.to);
        // The ends are set before the locations are copied, because smesh_copy_edge_locations
        // compares them to find the direction. Only places of the setup are taken over, with patch
        // tag 0.
        smesh_edge &made = copy.to.edge(target);
        for (int k = 0; k < 2; k++)
            made.vertices[k] = copy.vertices[from.vertices[k]];
        made.tag = from.tag;
        made.periodic_id = from.periodic_id;
        made.flags = from.flags & (smesh_kind_mask | smesh_edge_ridge | smesh_edge_single);
        TRY(smesh_copy_edge_locations(copy, from, from.setup_support_count, target, 0));
        TRY(hash_stored(hash_set(edge_map, {made.vertices[0], made.vertices[1]}, target)));
    }
    return status_ok;
}

static int hyperpatch_merged_mesh_copy(const smesh &parent, smesh &merged, pair_map &edge_map)
{
    // Edges and elements look up the new numbers of vertices and their supports, so the vertices
    // come first.
    smesh_copy copy{parent, merged, {}, {}};
    TRY(smesh_copy_begin(copy));
    TRY(copy_vertices(copy));
    TRY(copy_edges(copy, edge_map));
    for (const smesh_element &element : parent.elements)
        if (is_live(element))
            TRY(smesh_copy_element(copy, element));
    // What the caller's map asks of faces is known of those that he has; the new ones have other ids.
    for (const smesh_face_info *face : parent.faces)
        if (smesh_face_info *made = smesh_find_face(merged, face->cad))
            made->flags |= face->flags & smesh_face_full_quads;
    // Tags were copied unchanged, so the largest ids are taken over too, even if the record that
    // had one is gone.
    merged.largest_vertex_id = parent.largest_vertex_id;
    merged.largest_edge_id = parent.largest_edge_id;
    merged.largest_element_id = parent.largest_element_id;
    merged.state_flags |= parent.state_flags & (smesh_state_moved | smesh_state_quadrangles);
    return status_ok;
}

int hyperpatch_merged_mesh_setup(hyperpatch_context &c, smesh &merged)
{
    smesh &parent = *c.parent;
    const int edges = std::max(parent.edges.count, 11);
    // Entry 0 is unused, as output vertices count from 1.
    TRY(c.vertex_map.resize(parent.output.vertex_count + 1));
    TRY(hash_resize(c.edge_map, edges, edges));
    // Has to come before the copy, which leaves out only what is already marked as deleted.
    hyperpatch_parent_strip(parent, c.vertex_map);
    TRY(hyperpatch_merged_mesh_copy(parent, merged, c.edge_map));
    // Ownership is claimed only if the clone succeeded; a null clone is reported as lack of
    // memory.
    merged.tags = orvel_tag_system_clone(parent.tags);
    merged.owns_tags = merged.tags != nullptr;
    return merged.tags ? status_ok : status_no_memory;
}
