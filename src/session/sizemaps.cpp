// Sizes on their way into a session, by maps and by functions, and the sizes of a finished mesh on their way out.
#include "session/session.h"
#include "sizing/cad_properties.h"

// ---- In ----

static constexpr int no_slot = -1;

// Where a map is kept. Sizes in space need no map: they know of no CAD.
static int slot_of(int type)
{
    switch (type) {
    case sizemap_point: return sizemap_slot_point;
    case sizemap_edge: return sizemap_slot_edge;
    case sizemap_face: return sizemap_slot_face;
    case sizemap_mesh_vertex: return sizemap_slot_mesh_vertex;
    case sizemap_face_geometric: return sizemap_slot_face_geometric;
    case sizemap_edge_geometric: return sizemap_slot_edge_geometric;
    case sizemap_mesh_vertex_metric: return sizemap_slot_mesh_vertex_metric;
    case sizemap_edge_count: return sizemap_slot_edge_count;
    case sizemap_edge_aniso: return sizemap_slot_edge_aniso;
    case sizemap_point_geometric: return sizemap_slot_point_geometric;
    case sizemap_face_tag: return sizemap_slot_tag;
    case sizemap_face_tag_geometric: return sizemap_slot_tag_geometric;
    case sizemap_boundary_layer: return sizemap_slot_boundary_layer;
    case sizemap_edge_tag: return sizemap_slot_edge_tag;
    case sizemap_edge_tag_geometric: return sizemap_slot_edge_tag_geometric;
    case sizemap_face_metric: return sizemap_slot_face_metric;
    default: return no_slot;
    }
}

static void take_function(int type, orvel_any_fn call, void *data, size_functions &sizes)
{
    switch (type) {
    case sizemap_point: return sizes.point_size.take(call, data);
    case sizemap_edge: return sizes.edge_size.take(call, data);
    case sizemap_face: return sizes.face_size.take(call, data);
    case sizemap_face_geometric: return sizes.face_geometric.take(call, data);
    case sizemap_edge_geometric: return sizes.edge_geometric.take(call, data);
    case sizemap_space: return sizes.xyz_size.take(call, data);
    case sizemap_space_metric: return sizes.xyz_metric.take(call, data);
    case sizemap_edge_count: return sizes.edge_count.take(call, data);
    case sizemap_edge_aniso: return sizes.edge_aniso.take(call, data);
    case sizemap_point_geometric: return sizes.point_geometric.take(call, data);
    case sizemap_boundary_layer: return sizes.boundary_layer.take(call, data);
    case sizemap_face_metric: return sizes.face_metric.take(call, data);
    default: return; // sizes on tags and on mesh vertices act through their map
    }
}

int veldra_take_sizemap(orvel_sizemap *map, int32_t &type, size_functions &sizes)
{
    void *data = nullptr;
    orvel_any_fn call = nullptr;
    TRY(orvel_sizemap_get_type(map, &type));
    TRY(orvel_sizemap_get_user_data(map, &data));
    TRY(orvel_sizemap_get_function(map, &call));
    if (type < sizemap_point || type > sizemap_face_metric)
        return status_error;
    take_function(type, call, data, sizes);
    return status_ok;
}

int orvel_veldra_set_sizemap(orvel_veldra_session *session, orvel_sizemap *map)
{
    int32_t type = 0;
    if (!session || !map)
        return status_error;
    TRY(veldra_take_sizemap(map, type, session->given.sizes));
    if (const int slot = slot_of(type); slot != no_slot)
        session->given.sizemaps[slot] = map;
    return status_ok;
}

int orvel_veldra_data_set_sizemap(orvel_veldra_session *session, orvel_sizemap *map)
{
    return orvel_veldra_set_sizemap(session, map);
}

int orvel_veldra_set_sizemap_iso_cad_face(orvel_veldra_session *session, orvel_size_face_fn function, void *user_data)
{
    if (!session)
        return status_error;
    session->given.sizes.face_size = {function, user_data};
    return status_ok;
}

int orvel_veldra_set_sizemap_iso_cad_edge(orvel_veldra_session *session, orvel_size_edge_fn function, void *user_data)
{
    if (!session)
        return status_error;
    session->given.sizes.edge_size = {function, user_data};
    return status_ok;
}

int orvel_veldra_set_sizemap_iso_cad_point(orvel_veldra_session *session, orvel_size_point_fn function, void *user_data)
{
    if (!session)
        return status_error;
    session->given.sizes.point_size = {function, user_data};
    return status_ok;
}

int orvel_veldra_data_set_sizemap_iso_cad_face(orvel_veldra_session *session, orvel_size_face_fn function,
                                               void *user_data)
{
    return orvel_veldra_set_sizemap_iso_cad_face(session, function, user_data);
}

int orvel_veldra_data_set_sizemap_iso_cad_edge(orvel_veldra_session *session, orvel_size_edge_fn function,
                                               void *user_data)
{
    return orvel_veldra_set_sizemap_iso_cad_edge(session, function, user_data);
}

int orvel_veldra_data_set_sizemap_iso_cad_point(orvel_veldra_session *session, orvel_size_point_fn function,
                                                void *user_data)
{
    return orvel_veldra_set_sizemap_iso_cad_point(session, function, user_data);
}

int orvel_veldra_set_element_generation_map(orvel_veldra_session *session, orvel_element_generation_map *map)
{
    constexpr int by_face = 2;
    int32_t type = 0;
    if (!session || !map)
        return status_error;
    TRY(orvel_element_generation_map_get_type(map, &type));
    if (type != by_face)
        return status_error;
    session->given.element_generation = map;
    return status_ok;
}

// ---- Out ----

// The size record of an output vertex. Vertices beyond those of the result mesh came with a tessellation and have none:
// the answer is then null with status 0.
static int size_record(const veldra_session *session, int32_t vertex, const aniso_metric *&record)
{
    int32_t count = 0;
    record = nullptr;
    if (!session || !session->surface || orvel_mesh_get_vertex_count(session->output_mesh, &count) != status_ok ||
        vertex < 1 || vertex > count)
        return status_error;
    const smesh &mesh = *session->surface;
    if (vertex <= mesh.output.vertex_count)
        record = &mesh.sizes[mesh.output.vertices[vertex] - 1];
    return status_ok;
}

static bool is_anisotropic(const veldra_session &session)
{
    return session.surface->has_option(smesh_option_anisotropic);
}

int orvel_veldra_get_vertex_size_iso(orvel_veldra_session *session, int32_t vertex, double *size)
{
    const aniso_metric *record = nullptr;
    if (!size)
        return status_error;
    TRY(size_record(session, vertex, record));
    if (!record)
        *size = 0;
    else if (is_anisotropic(*session))
        *size = static_cast<double>(std::min({record->sizes[0], record->sizes[1], record->sizes[2]}));
    else
        *size = static_cast<double>(record->size());
    return status_ok;
}

int orvel_veldra_get_vertex_size_aniso(orvel_veldra_session *session, int32_t vertex, double metric[6])
{
    const aniso_metric *record = nullptr;
    if (!metric)
        return status_error;
    TRY(size_record(session, vertex, record));
    std::fill_n(metric, 6, 0);
    if (!record)
        return status_ok;
    if (!is_anisotropic(*session)) {
        const double size = static_cast<double>(record->size());
        if (size > 0)
            metric[0] = metric[2] = metric[5] = 1 / (size * size);
        return status_ok;
    }
    symmetric3 tensor;
    if (metric_to_tensor(*record, tensor) == status_ok)
        std::copy_n(map_tensor(tensor).data(), 6, metric);
    return status_ok;
}

static int copy_sizes(veldra_session *session, int32_t count, bool metrics, orvel_sizemap *map)
{
    for (int32_t i = 1; i <= count; i++) {
        double value[6];
        if (metrics) {
            TRY(orvel_veldra_get_vertex_size_aniso(session, i, value));
            TRY(orvel_sizemap_aniso_mesh_vertex_set_metric(map, i, value));
        } else {
            TRY(orvel_veldra_get_vertex_size_iso(session, i, value));
            TRY(orvel_sizemap_iso_mesh_vertex_set_size(map, i, value));
        }
    }
    return status_ok;
}

int orvel_veldra_get_sizemap(orvel_veldra_session *session, orvel_sizemap **map)
{
    int32_t count = 0;
    if (!session || !map || !session->output_mesh || !session->surface)
        return status_error;
    TRY(orvel_mesh_get_vertex_count(session->output_mesh, &count));
    TRY(session->result_sizemaps.reserve(session->result_sizemaps.count + 1));
    const bool metrics = is_anisotropic(*session);
    orvel_sizemap *made =
        orvel_sizemap_new_in_memory(session->output_mesh, metrics ? sizemap_mesh_vertex_metric : sizemap_mesh_vertex);
    if (!made)
        return status_no_memory;
    if (const int status = copy_sizes(session, count, metrics, made); status != status_ok) {
        orvel_sizemap_delete(made);
        return status;
    }
    // The caller may hold on to every map until the session ends.
    (void)session->result_sizemaps.append(made);
    *map = made;
    return status_ok;
}
