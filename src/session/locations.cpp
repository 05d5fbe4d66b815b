// Where the mesh lies on the CAD, and which of its elements still cross. All of it is read from the result mesh of the
// last compute call.
#include "run/smesh_locations.h"
#include "session/session.h"

// ---- Vertices ----

// The result mesh that answers for a vertex. A session with a mesh as its input has no CAD that a vertex could lie on.
static const smesh *mesh_of_vertices(const veldra_session *session)
{
    return session && !session->input_mesh ? session->surface.get() : nullptr;
}

// Vertices beyond those of the result mesh came with a tessellation and lie nowhere.
static int count_locations(const veldra_session *session, int32_t vertex, int kind, bool discrete, uint32_t *count)
{
    const smesh *mesh = mesh_of_vertices(session);
    if (!mesh || !count)
        return status_error;
    if (vertex > mesh->output.vertex_count) {
        *count = 0;
        return status_ok;
    }
    return smesh_vertex_location_count(*mesh, vertex, kind, discrete, *count);
}

static int find_location(const veldra_session *session, int32_t vertex, int kind, bool discrete, int32_t index,
                         smesh_location &at)
{
    const smesh *mesh = mesh_of_vertices(session);
    return mesh ? smesh_vertex_location(*mesh, vertex, kind, discrete, index, at) : status_error;
}

static int uid_of(const smesh_location &at, int kind, uint32_t *uid)
{
    switch (kind) {
    case smesh_support_edge: return orvel_cad_edge_get_uid(static_cast<orvel_cad_edge *>(at.original), uid);
    case smesh_support_wire: return orvel_cad_wire_get_uid(static_cast<orvel_cad_wire *>(at.original), uid);
    case smesh_support_face: return orvel_cad_face_get_uid(static_cast<orvel_cad_face *>(at.original), uid);
    default: return orvel_cad_vertex_get_uid(static_cast<orvel_cad_vertex *>(at.original), uid);
    }
}

// `parameters` receives as many values as the kind has.
static int get_location(const veldra_session *session, int32_t vertex, int kind, int32_t index, uint32_t *uid,
                        double *parameters, int parameter_count, uint32_t *exact)
{
    smesh_location at;
    if (!uid || !exact || (parameter_count > 0 && !parameters))
        return status_error;
    TRY(find_location(session, vertex, kind, false, index, at));
    TRY(uid_of(at, kind, uid));
    std::copy_n(at.uv.data(), parameter_count, parameters);
    *exact = at.exact;
    return status_ok;
}

// The caller's entity behind one that was made from a mesh, and the numbers of its parts around the place.
static int translate(const veldra_session &session, const smesh_location &at, int kind, uint32_t &uid, int ids[2])
{
    void *data = session.translators_data;
    if (!data)
        return status_error;
    if (kind == smesh_support_face)
        return session.translate_face(static_cast<orvel_cad_face *>(at.original), at.uv.data(), &uid, &ids[0], &ids[1],
                                      data);
    if (kind == smesh_support_edge)
        return session.translate_edge(static_cast<orvel_cad_edge *>(at.original), at.uv.x, &uid, &ids[0], &ids[1],
                                      data);
    if (kind == smesh_support_wire)
        return session.translate_wire(static_cast<orvel_cad_wire *>(at.original), at.uv.x, &uid, &ids[0], &ids[1],
                                      data);
    return status_error;
}

static int get_discrete_location(const veldra_session *session, int32_t vertex, int kind, int32_t index, uint32_t *uid,
                                 uint32_t *first, uint32_t *second)
{
    smesh_location at;
    if (!uid || !first || !second)
        return status_error;
    TRY(find_location(session, vertex, kind, true, index, at));
    uint32_t of_entity = 0;
    int ids[2] = {0, 0};
    TRY(uid_of(at, kind, &of_entity));
    TRY(translate(*session, at, kind, of_entity, ids));
    *uid = of_entity;
    *first = static_cast<uint32_t>(ids[0]);
    *second = static_cast<uint32_t>(ids[1]);
    return status_ok;
}

int orvel_veldra_get_vertex_location_on_edge_count(orvel_veldra_session *session, int32_t vertex, uint32_t *count)
{
    return count_locations(session, vertex, smesh_support_edge, false, count);
}

int orvel_veldra_get_vertex_location_on_edge(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                             uint32_t *uid, double *t, uint32_t *exact)
{
    return get_location(session, vertex, smesh_support_edge, index, uid, t, 1, exact);
}

int orvel_veldra_get_vertex_location_on_discrete_edge_count(orvel_veldra_session *session, int32_t vertex,
                                                            uint32_t *count)
{
    return count_locations(session, vertex, smesh_support_edge, true, count);
}

int orvel_veldra_get_vertex_location_on_discrete_edge(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                                      uint32_t *uid, uint32_t *first, uint32_t *second)
{
    return get_discrete_location(session, vertex, smesh_support_edge, index, uid, first, second);
}

int orvel_veldra_get_vertex_location_on_wire_count(orvel_veldra_session *session, int32_t vertex, uint32_t *count)
{
    return count_locations(session, vertex, smesh_support_wire, false, count);
}

int orvel_veldra_get_vertex_location_on_wire(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                             uint32_t *uid, double *t, uint32_t *exact)
{
    return get_location(session, vertex, smesh_support_wire, index, uid, t, 1, exact);
}

int orvel_veldra_get_vertex_location_on_discrete_wire_count(orvel_veldra_session *session, int32_t vertex,
                                                            uint32_t *count)
{
    return count_locations(session, vertex, smesh_support_wire, true, count);
}

int orvel_veldra_get_vertex_location_on_discrete_wire(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                                      uint32_t *uid, uint32_t *first, uint32_t *second)
{
    return get_discrete_location(session, vertex, smesh_support_wire, index, uid, first, second);
}

int orvel_veldra_get_vertex_location_on_face_count(orvel_veldra_session *session, int32_t vertex, uint32_t *count)
{
    return count_locations(session, vertex, smesh_support_face, false, count);
}

int orvel_veldra_get_vertex_location_on_face(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                             uint32_t *uid, double uv[2], uint32_t *exact)
{
    return get_location(session, vertex, smesh_support_face, index, uid, uv, 2, exact);
}

int orvel_veldra_get_vertex_location_on_discrete_face_count(orvel_veldra_session *session, int32_t vertex,
                                                            uint32_t *count)
{
    return count_locations(session, vertex, smesh_support_face, true, count);
}

int orvel_veldra_get_vertex_location_on_discrete_face(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                                      uint32_t *uid, uint32_t *first, uint32_t *second)
{
    return get_discrete_location(session, vertex, smesh_support_face, index, uid, first, second);
}

int orvel_veldra_get_vertex_location_on_vertex_count(orvel_veldra_session *session, int32_t vertex, uint32_t *count)
{
    return count_locations(session, vertex, smesh_support_vertex, false, count);
}

int orvel_veldra_get_vertex_location_on_vertex(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                               uint32_t *uid, uint32_t *exact)
{
    return get_location(session, vertex, smesh_support_vertex, index, uid, nullptr, 0, exact);
}

// ---- Elements ----

using element_lookup = int (*)(const smesh &mesh, int element, smesh_element_location &out);

// Answers found = 0 for an element beyond those of the result mesh. `uv` lists a place for each corner.
static int locate_element(const veldra_session *session, element_lookup lookup, int32_t element, uint32_t *found,
                          uint32_t *uid, orvel_cad_face **face, int32_t *patch_tag, std::initializer_list<double *> uv)
{
    if (!session || !session->surface || element < 1 || !found || !uid ||
        std::find(uv.begin(), uv.end(), nullptr) != uv.end())
        return status_error;
    const smesh &mesh = *session->surface;
    const buffer<int> &exported =
        lookup == smesh_triangle_location_on_face ? mesh.output.triangles : mesh.output.quadrangles;
    smesh_element_location at;
    if (element < exported.count && lookup(mesh, element, at) != status_ok)
        return status_error;
    *found = at.found;
    if (!at.found)
        return status_ok;
    *uid = at.uid;
    if (face)
        *face = at.face;
    if (patch_tag)
        *patch_tag = at.hyperpatch_tag;
    int corner = 0;
    for (double *place : uv)
        std::copy_n(at.uv[corner++].data(), 2, place);
    return status_ok;
}

int orvel_veldra_get_triangle_location_on_face(orvel_veldra_session *session, int32_t triangle, uint32_t *found,
                                               uint32_t *uid, double uv0[2], double uv1[2], double uv2[2])
{
    return locate_element(session, smesh_triangle_location_on_face, triangle, found, uid, nullptr, nullptr,
                          {uv0, uv1, uv2});
}

int orvel_veldra_get_triangle_location_on_face_extended(orvel_veldra_session *session, int32_t triangle, uint32_t *uid,
                                                        orvel_cad_face **face, int32_t *patch_tag, uint32_t *found,
                                                        double uv0[2], double uv1[2], double uv2[2])
{
    if (!face || !patch_tag)
        return status_error;
    return locate_element(session, smesh_triangle_location_on_face, triangle, found, uid, face, patch_tag,
                          {uv0, uv1, uv2});
}

int orvel_veldra_get_quadrilateral_location_on_face(orvel_veldra_session *session, int32_t quadrangle, uint32_t *found,
                                                    uint32_t *uid, double uv0[2], double uv1[2], double uv2[2],
                                                    double uv3[2])
{
    return locate_element(session, smesh_quadrangle_location_on_face, quadrangle, found, uid, nullptr, nullptr,
                          {uv0, uv1, uv2, uv3});
}

int orvel_veldra_get_quadrilateral_location_on_face_extended(orvel_veldra_session *session, int32_t quadrangle,
                                                             uint32_t *uid, orvel_cad_face **face, int32_t *patch_tag,
                                                             uint32_t *found, double uv0[2], double uv1[2],
                                                             double uv2[2], double uv3[2])
{
    if (!face || !patch_tag)
        return status_error;
    return locate_element(session, smesh_quadrangle_location_on_face, quadrangle, found, uid, face, patch_tag,
                          {uv0, uv1, uv2, uv3});
}

// ---- Edges ----

static const smesh_edge *find_edge(const veldra_session *session, int32_t edge)
{
    if (!session || !session->surface || edge < 1 || edge >= session->surface->output.edges.count)
        return nullptr;
    return &session->surface->edge(session->surface->output.edges[edge]);
}

int orvel_veldra_get_edge_location_on_edge_count(orvel_veldra_session *session, int32_t edge, uint32_t *count)
{
    const smesh_edge *at = find_edge(session, edge);
    if (!at || !count)
        return status_error;
    *count = 0;
    for (int k = 0; k < at->supports.count; k++)
        *count += session->surface->support(*at, k).kind == smesh_edge_on_curve;
    return status_ok;
}

static const smesh_edge_support *curve_support(const smesh &mesh, const smesh_edge &edge, int32_t index)
{
    for (int k = 0; k < edge.supports.count && index > 0; k++)
        if (mesh.support(edge, k).kind == smesh_edge_on_curve && --index == 0)
            return &mesh.support(edge, k);
    return nullptr;
}

int orvel_veldra_get_edge_location_on_edge_extended(orvel_veldra_session *session, int32_t edge, int32_t index,
                                                    uint32_t *uid, orvel_cad_edge **original, orvel_cad_edge **meshed,
                                                    uint32_t *patch_tag, uint32_t *found, double *t0, double *t1)
{
    const smesh_edge *at = find_edge(session, edge);
    if (!at || !uid || !original || !meshed || !patch_tag || !found || !t0 || !t1)
        return status_error;
    if (at->setup_support_count != at->supports.count) {
        *found = 0;
        return status_ok;
    }
    const smesh &mesh = *session->surface;
    const smesh_edge_support *support = curve_support(mesh, *at, index);
    if (!support || support->ends[0] < 0 || support->ends[1] < 0)
        return status_error;
    const smesh_vertex_support &first = mesh.vertex_supports[support->ends[0]];
    orvel_cad_edge *from = static_cast<orvel_cad_edge *>(first.original);
    if (!from || mesh.vertex_supports[support->ends[1]].original != from) { // made across the end of one
        *found = 0;
        return status_ok;
    }
    if (orvel_cad_edge_get_uid(from, uid) != status_ok)
        return status_error;
    *found = 1;
    *original = from;
    *meshed = first.edge();
    *patch_tag = static_cast<uint32_t>(support->hyperpatch_tag);
    *t0 = first.original_uv.x;
    *t1 = mesh.vertex_supports[support->ends[1]].original_uv.x;
    return status_ok;
}

// ---- Intersections ----

static int count_entries(const buffer<int> &list, uint32_t *count)
{
    if (!count)
        return status_error;
    *count = static_cast<uint32_t>(list.count);
    return status_ok;
}

// The output id of a record in a list.
template <class function>
static int get_entry(const buffer<int> &list, int32_t index, function output_id, uint32_t *number)
{
    if (!number || index < 1 || index > list.count)
        return status_error;
    *number = static_cast<uint32_t>(output_id(list[index - 1]));
    return status_ok;
}

int orvel_veldra_get_intersecting_face_count(orvel_veldra_session *session, uint32_t *count)
{
    return session && session->surface ? count_entries(session->surface->intersecting_elements, count) : status_error;
}

int orvel_veldra_get_intersecting_face(orvel_veldra_session *session, int32_t index, uint32_t *triangle)
{
    if (!session || !session->surface)
        return status_error;
    const smesh &mesh = *session->surface;
    const auto output_id = [&output = mesh.output](int element) {
        const int quadrangle = output.quadrangle_id(element);
        return quadrangle ? output.triangles.count - 1 + quadrangle : output.triangle_id(element);
    };
    return get_entry(mesh.intersecting_elements, index, output_id, triangle);
}

int orvel_veldra_get_intersecting_edge_count(orvel_veldra_session *session, uint32_t *count)
{
    return session && session->surface ? count_entries(session->surface->intersecting_edges, count) : status_error;
}

int orvel_veldra_get_intersecting_edge(orvel_veldra_session *session, int32_t index, uint32_t *edge)
{
    if (!session || !session->surface)
        return status_error;
    const smesh &mesh = *session->surface;
    const auto output_id = [&mesh](int edge_number) { return mesh.output.edge_ids[edge_number]; };
    return get_entry(mesh.intersecting_edges, index, output_id, edge);
}
