// Sorts the elements of a result mesh by the group of faces on which they lie, and makes a mesh of each group. Its
// edges are those of the border: where another face has the same points, they are required.
#include "patchindep/hyperpatch.h"

// ---- Groups ----

// Answers the number of the group of every element, 0 for none. Groups are numbered as they come.
static int group_elements(const smesh &parent, const buffer<int> &output, id_map &numbers, buffer<int> &groups)
{
    TRY(groups.resize(output.count));
    for (int i = 1; i < output.count; i++) {
        const smesh_element &element = parent.element(output[i]);
        const smesh_face_info *face = element.supports.count > 0 ? parent.support(element, 0).face : nullptr;
        if (!face || face->hyperpatch_tag == 0)
            continue;
        groups[i] = hash_insert(numbers, face->hyperpatch_tag);
        TRY(hash_stored(groups[i]));
    }
    return status_ok;
}

static int list_elements(hyperpatch_context &c, const buffer<int> &groups, buffer<int> hyperpatch_record::*list)
{
    for (int i = 1; i < groups.count; i++)
        if (groups[i])
            TRY((c.patches[groups[i] - 1].*list).append(i));
    return status_ok;
}

// An edge between two groups is listed in both.
static int list_edge(hyperpatch_context &c, const id_map &numbers, int output_edge)
{
    const smesh_edge &edge = c.parent->edge(c.parent->output.edges[output_edge]);
    int curves = 0;
    for (int k = 0; k < edge.supports.count; k++)
        curves += c.parent->support(edge, k).kind == smesh_edge_on_curve;
    for (int k = 0; k < edge.supports.count; k++) {
        const smesh_edge_support &support = c.parent->support(edge, k);
        const int group = support.kind == smesh_edge_on_curve && support.hyperpatch_tag
                              ? hash_find(numbers, support.hyperpatch_tag)
                              : 0;
        if (!group)
            continue;
        buffer<hyperpatch_edge_entry> &edges = c.patches[group - 1].edges;
        if (edges.empty() || edges.back().parent != output_edge)
            TRY(edges.append({output_edge, curves == 1 && kind(edge) != smesh_kind_imposed_count}));
    }
    return status_ok;
}

// ---- One mesh ----

namespace
{

struct patch_cut {
    orvel_mesh *from;
    hyperpatch_record &patch;
    buffer<int> &numbers; // by output vertex, its patch vertex; all 0 between two patches
};

using vertices_getter = int (*)(orvel_mesh *, int32_t, int32_t *);

} // namespace

static int add_vertices(patch_cut &cut, const buffer<int> &elements, vertices_getter get, int corners)
{
    const smesh &parent = *cut.patch.parent;
    for (const int element : elements) {
        int32_t vertices[4];
        TRY(get(cut.from, element, vertices));
        for (int k = 0; k < corners; k++) {
            const int v = vertices[k];
            if (cut.numbers[v])
                continue;
            hyperpatch_vertex_info info;
            int32_t required = 0;
            info.parent = v;
            TRY(orvel_mesh_get_vertex_tag(cut.from, v, &info.tag));
            TRY(orvel_mesh_get_vertex_required_property(cut.from, v, &required));
            info.required = required != 0;
            info.ghost = (parent.vertex(parent.output.vertices[v]).flags & smesh_vertex_ghost) != 0;
            cut.numbers[v] = cut.patch.vertices.count;
            TRY(cut.patch.vertices.append(info));
        }
    }
    return status_ok;
}

static int write_vertices(const patch_cut &cut)
{
    for (int32_t i = 1; i < cut.patch.vertices.count; i++) {
        const hyperpatch_vertex_info &info = cut.patch.vertices[i];
        vec3 xyz;
        TRY(orvel_mesh_get_vertex_coordinates(cut.from, info.parent, xyz.data()));
        TRY(orvel_mesh_set_vertex_coordinates(cut.patch.mesh, i, xyz.data()));
        TRY(orvel_mesh_set_vertex_tag(cut.patch.mesh, i, i));
        // A tag of the caller's stays on its point.
        TRY(orvel_mesh_set_vertex_required_property(cut.patch.mesh, i, info.required || info.tag));
    }
    return status_ok;
}

static int write_triangles(const patch_cut &cut)
{
    for (int32_t i = 1; i <= cut.patch.triangles.count; i++) {
        const int parent = cut.patch.triangles[i - 1];
        int32_t vertices[3], tag = 0, required = 0;
        TRY(orvel_mesh_get_triangle_vertices(cut.from, parent, vertices));
        TRY(orvel_mesh_get_triangle_tag(cut.from, parent, &tag));
        TRY(orvel_mesh_get_triangle_required_property(cut.from, parent, &required));
        for (int32_t &v : vertices)
            v = cut.numbers[v];
        TRY(orvel_mesh_set_triangle_vertices(cut.patch.mesh, i, vertices));
        TRY(orvel_mesh_set_triangle_tag(cut.patch.mesh, i, tag));
        TRY(orvel_mesh_set_triangle_required_property(cut.patch.mesh, i, required));
    }
    return status_ok;
}

static int write_quadrangles(const patch_cut &cut)
{
    for (int32_t i = 1; i <= cut.patch.quadrangles.count; i++) {
        const int parent = cut.patch.quadrangles[i - 1];
        int32_t vertices[4], tag = 0, required = 0;
        TRY(orvel_mesh_get_quadrangle_vertices(cut.from, parent, vertices));
        TRY(orvel_mesh_get_quadrangle_tag(cut.from, parent, &tag));
        TRY(orvel_mesh_get_quadrangle_required_property(cut.from, parent, &required));
        for (int32_t &v : vertices)
            v = cut.numbers[v];
        TRY(orvel_mesh_set_quadrangle_vertices(cut.patch.mesh, i, vertices));
        TRY(orvel_mesh_set_quadrangle_tag(cut.patch.mesh, i, tag));
        TRY(orvel_mesh_set_quadrangle_required_property(cut.patch.mesh, i, required));
    }
    return status_ok;
}

// Leaves out the edges without an end in the patch, which post-processing has changed since they were located.
static int keep_own_edges(const patch_cut &cut)
{
    const smesh &parent = *cut.patch.parent;
    buffer<hyperpatch_edge_entry> &edges = cut.patch.edges;
    int kept = 0;
    for (const hyperpatch_edge_entry &entry : edges) {
        int32_t ends[2];
        TRY(orvel_mesh_get_edge_vertices(cut.from, entry.parent, ends));
        const smesh_edge &edge = parent.edge(parent.output.edges[entry.parent]);
        if (cut.numbers[ends[0]] && cut.numbers[ends[1]])
            edges[kept++] = entry;
        else if (edge.supports.count == edge.setup_support_count)
            return status_error;
    }
    edges.count = kept;
    return status_ok;
}

static int write_edges(const patch_cut &cut)
{
    for (int32_t i = 1; i <= cut.patch.edges.count; i++) {
        const hyperpatch_edge_entry &entry = cut.patch.edges[i - 1];
        int32_t ends[2], tag = 0, required = 0;
        TRY(orvel_mesh_get_edge_vertices(cut.from, entry.parent, ends));
        TRY(orvel_mesh_get_edge_tag(cut.from, entry.parent, &tag));
        TRY(orvel_mesh_get_edge_required_property(cut.from, entry.parent, &required));
        for (int32_t &v : ends)
            v = cut.numbers[v];
        TRY(orvel_mesh_set_edge_vertices(cut.patch.mesh, i, ends));
        TRY(orvel_mesh_set_edge_tag(cut.patch.mesh, i, tag));
        TRY(orvel_mesh_set_edge_required_property(cut.patch.mesh, i, required || !entry.is_free));
    }
    return status_ok;
}

static int make_mesh(patch_cut &cut)
{
    hyperpatch_record &patch = cut.patch;
    patch.context = orvel_context_new();
    if (!patch.context)
        return status_no_memory;
    TRY(orvel_context_set_banner(patch.context, 0));
    patch.mesh = orvel_mesh_new_in_memory(patch.context);
    if (!patch.mesh)
        return status_no_memory;
    TRY(patch.vertices.resize(1));
    TRY(add_vertices(cut, patch.triangles, orvel_mesh_get_triangle_vertices, 3));
    TRY(add_vertices(cut, patch.quadrangles, orvel_mesh_get_quadrangle_vertices, 4));
    TRY(keep_own_edges(cut));
    TRY(orvel_mesh_set_vertex_count(patch.mesh, patch.vertices.count - 1));
    TRY(orvel_mesh_set_edge_count(patch.mesh, patch.edges.count));
    TRY(orvel_mesh_set_triangle_count(patch.mesh, patch.triangles.count));
    TRY(orvel_mesh_set_quadrangle_count(patch.mesh, patch.quadrangles.count));
    TRY(write_vertices(cut));
    TRY(write_edges(cut));
    TRY(write_triangles(cut));
    return write_quadrangles(cut);
}

// ---- All of them ----

static int write_dump(const hyperpatch_context &c, int number)
{
    text_buffer path;
    TRY(path.append_format("%s/hyperpatch.%ld.mesh", c.debug_directory, number));
    return orvel_mesh_write_mesh(c.patches[number - 1].mesh, path.c_str());
}

int hyperpatch_detect(hyperpatch_context &c)
{
    const smesh_output &output = c.parent->output;
    id_map numbers; // tag -> group
    buffer<int> triangles, quadrangles, vertex_numbers;
    TRY(hash_resize(numbers, 111, 111));
    TRY(group_elements(*c.parent, output.triangles, numbers, triangles));
    TRY(group_elements(*c.parent, output.quadrangles, numbers, quadrangles));
    TRY(c.patches.make(numbers.count()));
    TRY(list_elements(c, triangles, &hyperpatch_record::triangles));
    TRY(list_elements(c, quadrangles, &hyperpatch_record::quadrangles));
    for (int e = 1; e < output.edges.count; e++)
        TRY(list_edge(c, numbers, e));
    TRY(vertex_numbers.resize(output.vertex_count + 1));
    for (int i = 1; i <= c.patches.count; i++) {
        hyperpatch_record &patch = c.patches[i - 1];
        patch.parent_session = c.session;
        patch.parent = c.parent;
        patch.tag = numbers.key(i);
        patch_cut cut{c.parent_mesh, patch, vertex_numbers};
        TRY(make_mesh(cut));
        for (const hyperpatch_vertex_info &info : patch.vertices)
            vertex_numbers[info.parent] = 0;
        if (c.debug_directory)
            TRY(write_dump(c, i));
    }
    return status_ok;
}
