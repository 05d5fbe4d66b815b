// Puts the new mesh of a patch into the new result. Its vertices on the border are known by their tags, so that they
// become the ones that are there already, or those that the next patch will find.
#include "patchindep/hyperpatch.h"
#include "patchindep/record_copy.h"

#include "run/smesh_build.h"
#include "sizing/dcm.h"

namespace
{

struct glue {
    hyperpatch_context &context;
    const hyperpatch_record &patch;
    smesh_copy copy;

    const smesh &piece() const { return copy.from; }
    smesh &merged() const { return copy.to; }
    const hyperpatch_vertex_info &origin_of(const smesh_vertex &v) const { return patch.vertex_tagged(v.tag); }
};

} // namespace

// ---- Vertices ----

static bool is_on_edge(const smesh &mesh, const smesh_vertex &vertex)
{
    for (int k = 0; k < vertex.supports.count; k++)
        if (mesh.support(vertex, k).kind == smesh_support_edge)
            return true;
    return false;
}

static int add_vertex(glue &g, int v, const hyperpatch_vertex_info &origin, int &made)
{
    const smesh &parent = *g.patch.parent;
    const smesh_vertex &from = g.piece().vertex(v);
    TRY(smesh_reserve(g.merged(), 1, 0, 0));
    made = smesh_new_vertex(g.merged());
    smesh_vertex &to = g.merged().vertex(made);
    to.xyz = origin.parent ? parent.vertex(parent.output.vertices[origin.parent]).xyz : from.xyz;
    to.tag = origin.tag;
    to.flags = from.flags & (smesh_vertex_corner | smesh_vertex_ghost);
    if (origin.ghost)
        to.flags |= smesh_vertex_ghost;
    if (origin.parent && kind(parent.vertex(parent.output.vertices[origin.parent])) == smesh_kind_imposed_count)
        set_kind(to, smesh_kind_imposed_count);
    g.merged().sizes[made - 1] = g.piece().sizes[v - 1];
    return status_ok;
}

static int glue_vertex(glue &g, int v)
{
    const smesh_vertex &from = g.piece().vertex(v);
    const hyperpatch_vertex_info &origin = g.origin_of(from);
    int own = 0;
    int &place = origin.parent ? g.context.vertex_map[origin.parent] : own;
    if (place == 0)
        TRY(add_vertex(g, v, origin, place));
    g.copy.vertices[v] = place;
    // Along the border the points are required of the new mesh alone.
    if (origin.required || (kind(from) == smesh_kind_required && !is_on_edge(g.piece(), from)))
        raise_kind(g.merged().vertex(place), smesh_kind_required);
    return smesh_copy_locations(g.copy, v);
}

// ---- Edges ----

// The edge of the first result between two of its vertices, whether it was taken out or not.
static const smesh_edge *parent_edge(const glue &g, const smesh_edge &edge)
{
    const smesh &parent = *g.patch.parent;
    int ends[2];
    for (int k = 0; k < 2; k++)
        ends[k] = parent.output.vertices[g.origin_of(g.piece().vertex(edge.vertices[k])).parent];
    if (!ends[0] || !ends[1])
        return nullptr;
    for (const int e : multimap_items(parent.vertex_edges, ends[0]))
        if (joins(parent.edge(e), ends[0], ends[1]))
            return &parent.edge(e);
    return nullptr;
}

static int add_edge(glue &g, const smesh_edge &from, const int_pair &ends, int &made)
{
    const smesh_edge *parent = parent_edge(g, from);
    TRY(smesh_reserve(g.merged(), 0, 1, 0));
    made = smesh_new_edge(g.merged());
    smesh_edge &to = g.merged().edge(made);
    to.vertices[0] = ends.a;
    to.vertices[1] = ends.b;
    to.tag = parent ? parent->tag : from.tag;
    to.flags = parent ? parent->flags & (smesh_kind_mask | smesh_edge_ridge) : from.flags & smesh_edge_ridge;
    return hash_stored(hash_set(g.context.edge_map, ends, made));
}

static int glue_edge(glue &g, const smesh_edge &from)
{
    const int_pair ends{g.copy.vertices[from.vertices[0]], g.copy.vertices[from.vertices[1]]};
    if (ends.a == ends.b)
        return status_ok;
    const int *known = hash_value(g.context.edge_map, ends);
    int edge = known ? *known : 0;
    if (!edge)
        TRY(add_edge(g, from, ends, edge));
    return smesh_copy_edge_locations(g.copy, from, from.supports.count, edge, g.patch.tag);
}

// ---- The patch ----

int hyperpatch_glue_back(hyperpatch_context &context, const hyperpatch_record &patch, dcm &model, smesh &merged)
{
    smesh piece;
    piece.context = patch.context;
    TRY(smesh_build(model, piece, model_use::last));
    glue g{context, patch, {piece, merged, {}, {}}};
    TRY(smesh_copy_begin(g.copy));
    for (int v = 1; v <= piece.vertices.count; v++)
        if (is_live(piece.vertex(v)))
            TRY(glue_vertex(g, v));
    for (const smesh_edge &edge : piece.edges)
        TRY(glue_edge(g, edge));
    for (const smesh_element &element : piece.elements)
        TRY(smesh_copy_element(g.copy, element));
    for (const dcm_face &face : model.faces)
        if (smesh_face_info *made = smesh_find_face(merged, face.cad))
            made->flags |= smesh_face_of_group;
    merged.state_flags |= piece.state_flags & smesh_state_quadrangles;
    return status_ok;
}
