// Storage of the result surface mesh: its records, their lists of supports, and what the elements of a face share.

#include "run/smesh.h"

smesh::~smesh()
{
    for (smesh_face_info *face : faces)
        owned<smesh_face_info>(face).reset();
    if (owns_tags)
        orvel_tag_system_delete(tags);
}

int smesh_reserve(smesh &mesh, int vertices, int edges, int elements)
{
    TRY(mesh.vertices.reserve(mesh.vertices.count + vertices));
    TRY(mesh.sizes.reserve(mesh.vertices.count + vertices));
    TRY(mesh.edges.reserve(mesh.edges.count + edges));
    if (!mesh.element_nodes.empty())
        TRY(mesh.element_nodes.reserve(mesh.elements.count + elements));
    if (!mesh.element_normals.empty())
        TRY(mesh.element_normals.reserve(mesh.elements.count + elements));
    return mesh.elements.reserve(mesh.elements.count + elements);
}

int smesh_reserve_supports(smesh &mesh, int vertex_supports, int edge_supports, int element_supports)
{
    TRY(mesh.vertex_supports.reserve(mesh.vertex_supports.count + vertex_supports));
    TRY(mesh.edge_supports.reserve(mesh.edge_supports.count + edge_supports));
    return mesh.element_supports.reserve(mesh.element_supports.count + element_supports);
}

int smesh_new_vertex(smesh &mesh)
{
    mesh.vertices.data[mesh.vertices.count] = {};
    mesh.sizes.data[mesh.vertices.count] = {};
    return mesh.sizes.count = ++mesh.vertices.count;
}

int smesh_new_edge(smesh &mesh)
{
    mesh.edges.data[mesh.edges.count] = {};
    return ++mesh.edges.count;
}

int smesh_new_element(smesh &mesh)
{
    mesh.elements.data[mesh.elements.count] = {};
    if (!mesh.element_nodes.empty())
        mesh.element_nodes.data[mesh.element_nodes.count++] = {};
    if (!mesh.element_normals.empty())
        mesh.element_normals.data[mesh.element_normals.count++] = {};
    return ++mesh.elements.count;
}

// With room for as many as there is for elements: more of them may be about to come.
template <class T> static int keep_in_step(const smesh &mesh, buffer<T> &of_elements)
{
    TRY(of_elements.reserve_exact(mesh.elements.capacity));
    return of_elements.resize(mesh.elements.count);
}

int smesh_make_nodes(smesh &mesh)
{
    return keep_in_step(mesh, mesh.element_nodes);
}

int smesh_make_normals(smesh &mesh)
{
    return keep_in_step(mesh, mesh.element_normals);
}

void smesh_withdraw_vertex(smesh &mesh)
{
    const int vertex = mesh.vertices.count;
    const smesh_list &supports = mesh.vertices.back().supports;
    if (supports.capacity > 0 && supports.first + supports.capacity == mesh.lists.count)
        mesh.lists.count = supports.first;
    while (mesh.vertex_supports.count > 0 && mesh.vertex_supports.back().vertex == vertex)
        mesh.vertex_supports.count--;
    mesh.sizes.count = --mesh.vertices.count;
}

// ---- Lists ----

int smesh_list_reserve(smesh &mesh, smesh_list &list, int more)
{
    const int needed = list.count + more;
    if (needed <= list.capacity)
        return status_ok;
    const int capacity = list.capacity == 0 ? needed : std::max(needed, list.capacity + list.capacity / 2 + 1);
    const bool last = list.capacity > 0 && list.first + list.capacity == mesh.lists.count;
    const int added = last ? capacity - list.capacity : capacity;
    if (mesh.lists.count > INT32_MAX - added)
        return status_no_memory;
    const int end = mesh.lists.count;
    TRY(mesh.lists.resize(end + added));
    if (!last) {
        std::copy_n(mesh.lists.data + list.first, list.capacity, mesh.lists.data + end);
        list.first = end;
    }
    list.capacity = capacity;
    return status_ok;
}

int smesh_list_append(smesh &mesh, smesh_list &list, int value)
{
    TRY(smesh_list_reserve(mesh, list, 1));
    mesh.entries(list)[list.count++] = value;
    return status_ok;
}

int smesh_list_copy(smesh &mesh, smesh_list &list, const smesh_list &source)
{
    if (source.count > list.count)
        TRY(smesh_list_reserve(mesh, list, source.count - list.count));
    std::copy_n(mesh.entries(source), source.count, mesh.entries(list));
    list.count = source.count;
    return status_ok;
}

// ---- Vertex supports ----

static int add_vertex_support(smesh &mesh, int vertex, int kind, void *object, const vec2 &uv)
{
    TRY(mesh.vertex_supports.reserve(mesh.vertex_supports.count + 1));
    TRY(smesh_list_append(mesh, mesh.vertex(vertex).supports, mesh.vertex_supports.count));
    smesh_vertex_support &support = mesh.vertex_supports.data[mesh.vertex_supports.count++];
    support = {};
    support.object = object;
    support.uv = uv;
    support.vertex = vertex;
    support.kind = kind;
    return status_ok;
}

int smesh_vertex_add_face_support(smesh &mesh, int vertex, orvel_cad_face *face, const vec2 &uv)
{
    return face ? add_vertex_support(mesh, vertex, smesh_support_face, face, uv) : status_error;
}

int smesh_vertex_add_edge_support(smesh &mesh, int vertex, orvel_cad_edge *edge, double t)
{
    return edge ? add_vertex_support(mesh, vertex, smesh_support_edge, edge, {t, 0}) : status_error;
}

int smesh_vertex_add_wire_support(smesh &mesh, int vertex, orvel_cad_wire *wire, double t)
{
    return wire ? add_vertex_support(mesh, vertex, smesh_support_wire, wire, {t, 0}) : status_error;
}

int smesh_vertex_add_cad_vertex_support(smesh &mesh, int vertex, orvel_cad_vertex *cad_vertex)
{
    return cad_vertex ? add_vertex_support(mesh, vertex, smesh_support_vertex, cad_vertex, {}) : status_error;
}

int smesh_vertex_add_bare_support(smesh &mesh, int vertex, int kind)
{
    return add_vertex_support(mesh, vertex, kind, nullptr, {});
}

// ---- Edge supports ----

static int add_edge_support(smesh &mesh, int edge, int kind, void *object, int first, int second, int hyperpatch_tag)
{
    if (!object)
        return status_error;
    TRY(mesh.edge_supports.reserve(mesh.edge_supports.count + 1));
    TRY(smesh_list_append(mesh, mesh.edge(edge).supports, mesh.edge_supports.count));
    smesh_edge_support &support = mesh.edge_supports.data[mesh.edge_supports.count++];
    support = {};
    support.object = object;
    support.ends[0] = first;
    support.ends[1] = second;
    support.edge = edge;
    support.hyperpatch_tag = hyperpatch_tag;
    support.kind = kind;
    return status_ok;
}

int smesh_edge_add_curve_support(smesh &mesh, int edge, orvel_cad_edge *cad, int first, int second, int hyperpatch_tag)
{
    return add_edge_support(mesh, edge, smesh_edge_on_curve, cad, first, second, hyperpatch_tag);
}

int smesh_edge_add_wire_support(smesh &mesh, int edge, orvel_cad_wire *wire, int first, int second)
{
    return add_edge_support(mesh, edge, smesh_edge_on_wire, wire, first, second, 0);
}

// ---- Element supports ----

int smesh_fourth_corner(const smesh_element_support &first, const smesh_element_support &second)
{
    for (const int corner : second.corners)
        if (corner != smesh_no_support && std::find(first.corners, first.corners + 3, corner) == first.corners + 3)
            return corner;
    return smesh_no_support;
}

int smesh_corner_support(const smesh &mesh, const smesh_element &element, int corner)
{
    if (corner < 3)
        return mesh.support(element, 0).corners[corner];
    return element.supports.count > 1 ? smesh_fourth_corner(mesh.support(element, 0), mesh.support(element, 1))
                                      : smesh_no_support;
}

smesh_face_info *smesh_find_face(const smesh &mesh, orvel_cad_face *face)
{
    const int64_t *index = hash_value(mesh.face_index, face);
    return index ? mesh.faces[static_cast<int>(*index)] : nullptr;
}

int smesh_add_face(smesh &mesh, orvel_cad_face *face, int hyperpatch_tag, smesh_face_info *&info)
{
    // Elements come face by face.
    info = !mesh.faces.empty() && mesh.faces.back()->cad == face ? mesh.faces.back() : smesh_find_face(mesh, face);
    if (info)
        return status_ok;
    int32_t periodic = 0;
    TRY(orvel_cad_face_has_surface_periodicity(face, &periodic));
    auto made = owned<smesh_face_info>::make();
    if (!made)
        return status_no_memory;
    made->cad = face;
    made->hyperpatch_tag = hyperpatch_tag;
    made->flags = periodic ? smesh_face_periodic : 0;
    TRY(mesh.faces.reserve(mesh.faces.count + 1));
    TRY(hash_stored(hash_set(mesh.face_index, face, mesh.faces.count)));
    info = made.get();
    mesh.faces.data[mesh.faces.count++] = made.release();
    return status_ok;
}

static int add_element_support(smesh &mesh, int element, const smesh_element_support &support)
{
    TRY(mesh.element_supports.reserve(mesh.element_supports.count + 1));
    TRY(smesh_list_append(mesh, mesh.element(element).supports, mesh.element_supports.count));
    mesh.element_supports.data[mesh.element_supports.count++] = support;
    return status_ok;
}

int smesh_element_add_face_support(smesh &mesh, int element, orvel_cad_face *face, const int corners[3],
                                   int hyperpatch_tag)
{
    if (!face || !corners)
        return status_error;
    smesh_element_support support;
    TRY(smesh_add_face(mesh, face, hyperpatch_tag, support.face));
    std::copy_n(corners, 3, support.corners);
    support.element = element;
    return add_element_support(mesh, element, support);
}

int smesh_element_add_empty_support(smesh &mesh, int element)
{
    smesh_element_support support;
    support.element = element;
    return add_element_support(mesh, element, support);
}

int smesh_element_copy_supports(smesh &mesh, int element, int source)
{
    const int count = mesh.element(source).supports.count;
    TRY(mesh.element_supports.reserve(mesh.element_supports.count + count));
    smesh_element &target = mesh.element(element);
    if (count > target.supports.count)
        TRY(smesh_list_reserve(mesh, target.supports, count - target.supports.count));
    for (int k = 0; k < count; k++) {
        const int place = mesh.element_supports.count++;
        smesh_element_support &copy = mesh.element_supports.data[place];
        copy = mesh.support(mesh.element(source), k);
        copy.element = element;
        mesh.entries(target.supports)[k] = place;
    }
    target.supports.count = target.setup_support_count = count;
    return status_ok;
}

// ---- Messages ----

void smesh_send_text(const smesh &mesh, int code, const message_data &data, const char *text)
{
    const message_target target{mesh.context, mesh.message, mesh.message_data};
    (void)message_send(target, code ? message_base + code : 0, code, text, data);
}

void smesh_report_counter(const smesh &mesh, const char *name, int value)
{
    if (mesh.state_flags & smesh_state_counters)
        smesh_message(mesh, 0, {}, "VALID.Veldra.mpp.%s = %ld\n", name, value);
}
