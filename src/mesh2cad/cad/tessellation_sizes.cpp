// The caller's sizes on a CAD that is given as meshes in part. What was made from the meshes has ids beyond all of his;
// his functions are asked under the id of the entity that he gave, and never under one that he doesn't know.
#include "mesh2cad/cad/sizemaps.h"
#include "mesh2cad/hybrid/hybrid.h"
#include "sizing/cad_properties.h"

// ---- Functions ----

// Asks the caller's function under his own id; `values` are what comes between the id and the user data.
template <class... values> static int ask(int32_t id, values... value, void *data)
{
    const mesh2cad_sizemap_mapping &mapping = *static_cast<const mesh2cad_sizemap_mapping *>(data);
    int own = 0;
    if (!mapping.find(id, own))
        return status_ok;
    return reinterpret_cast<int (*)(int32_t, values..., void *)>(mapping.function)(own, value..., mapping.data);
}

// Where nothing is known nothing is wanted: all answers begin with 0.
template <class... values> static int ask_from_zero(int32_t id, values *...answers, void *data)
{
    ((*answers = 0), ...);
    return ask<values *...>(id, answers..., data);
}

static int ask_edge(int32_t id, double t, double *size, void *data)
{
    *size = 0;
    return ask<double, double *>(id, t, size, data);
}

static int ask_face(int32_t id, const double *uv, double *size, void *data)
{
    *size = 0;
    return ask<const double *, double *>(id, uv, size, data);
}

static int ask_face_metric(int32_t id, const double *uv, double *metric, void *data)
{
    std::fill_n(metric, 6, 0.0);
    return ask<const double *, double *>(id, uv, metric, data);
}

// ---- Ids ----

static int map_faces(const hybrid_cad_translation &hybrid, int_map &ids)
{
    const owned_row<hybrid_cad_face_record> &records = hybrid.face_records;
    TRY(hash_resize(ids, std::max(records.count(), 2), 0));
    for (int f = 0; f < records.count(); f++) {
        int32_t id = 0;
        if (!records[f])
            continue;
        TRY(orvel_cad_face_get_id(records[f]->source_face, &id));
        TRY(hash_stored(hash_set(ids, id_beyond(hybrid.face_id_offset, f + 1), id)));
    }
    return status_ok;
}

// Edges and wires that are a part of a given one.
static int map_edges(const hybrid_cad_translation &hybrid, int_map &ids)
{
    TRY(hash_resize(ids, std::max(hybrid.edge_records.count() + hybrid.wire_records.count(), 2), 0));
    for (const hybrid_cad_curve_record *record : hybrid.edge_records) {
        int32_t id = 0;
        TRY(orvel_cad_edge_get_id(record->edge, &id));
        TRY(hash_stored(hash_set(ids, record->id, id)));
    }
    for (const hybrid_cad_curve_record *record : hybrid.wire_records) {
        int32_t id = 0;
        TRY(orvel_cad_wire_get_id(record->wire, &id));
        TRY(hash_stored(hash_set(ids, record->id, id)));
    }
    return status_ok;
}

static int map_points(const hybrid_cad_translation &, int_map &ids)
{
    return hash_resize(ids, 2, 0);
}

// ---- Translation ----

struct known_type {
    int type;
    int (*map_ids)(const hybrid_cad_translation &, int_map &ids);
    int hybrid_cad_translation::*last_own_id;
    orvel_any_fn function;
};

template <class form> static orvel_any_fn any(form call)
{
    return reinterpret_cast<orvel_any_fn>(call);
}

static const known_type *find_type(int type)
{
    constexpr auto face = &hybrid_cad_translation::face_id_offset, edge = &hybrid_cad_translation::edge_id_offset,
                   point = &hybrid_cad_translation::point_id_offset;
    const orvel_size_point_fn one = ask_from_zero<double>;
    const orvel_size_pair_fn pair = ask_from_zero<double, double>;
    const orvel_size_count_fn count = ask_from_zero<int32_t>;
    const orvel_size_geometric_fn geometric = ask_from_zero<double, double, double, double>;
    const orvel_size_layer_fn layers = ask_from_zero<int32_t, double, double, double>;
    static const known_type types[] = {
        {sizemap_point, map_points, point, any(one)},
        {sizemap_point_geometric, map_points, point, any(pair)},
        {sizemap_edge, map_edges, edge, any(ask_edge)},
        {sizemap_edge_geometric, map_edges, edge, any(geometric)},
        {sizemap_edge_count, map_edges, edge, any(count)},
        {sizemap_edge_aniso, map_edges, edge, any(pair)},
        {sizemap_boundary_layer, map_edges, edge, any(layers)},
        {sizemap_face, map_faces, face, any(ask_face)},
        {sizemap_face_geometric, map_faces, face, any(geometric)},
        {sizemap_face_metric, map_faces, face, any(ask_face_metric)},
    };
    for (const known_type &known : types)
        if (known.type == type)
            return &known;
    return nullptr;
}

static owned<mesh2cad_sizemap_mapping> new_mapping(const hybrid_cad_translation &hybrid, const known_type &type)
{
    auto mapping = owned<mesh2cad_sizemap_mapping>::make();
    if (mapping)
        mapping->last_own_id = hybrid.*type.last_own_id;
    return mapping && type.map_ids(hybrid, mapping->ids) == status_ok ? std::move(mapping) : nullptr;
}

int tessellation_translate_sizemap(const hybrid_cad_translation &hybrid, orvel_sizemap *map, orvel_cad *cad,
                                   orvel_sizemap *&made)
{
    int32_t type = 0;
    made = nullptr;
    TRY(orvel_sizemap_get_type(map, &type));
    const known_type *known = find_type(type);
    if (!known)
        return status_error;
    auto mapping = new_mapping(hybrid, *known);
    if (!mapping)
        return status_no_memory;
    TRY(orvel_sizemap_get_function(map, &mapping->function));
    TRY(orvel_sizemap_get_user_data(map, &mapping->data));
    made = mesh2cad_sizemap_new(cad, type, known->function, mapping.release(), mesh2cad_sizemap_mapping_free);
    return made ? status_ok : status_no_memory;
}

int tessellation_translate_element_generation_map(const hybrid_cad_translation &hybrid,
                                                  orvel_element_generation_map *map, orvel_cad *cad,
                                                  orvel_element_generation_map *&made)
{
    constexpr int by_face = 2;
    int32_t type = 0;
    orvel_element_generation_fn function = nullptr;
    made = nullptr;
    TRY(orvel_element_generation_map_get_type(map, &type));
    if (type != by_face)
        return status_error;
    auto mapping = new_mapping(hybrid, *find_type(sizemap_face));
    if (!mapping)
        return status_no_memory;
    TRY(orvel_element_generation_map_get_function(map, &function));
    TRY(orvel_element_generation_map_get_user_data(map, &mapping->data));
    mapping->function = any(function);
    orvel_element_generation_map *created =
        orvel_element_generation_map_new(cad, by_face, ask_from_zero<int32_t>, mapping.get());
    if (!created)
        return status_no_memory;
    if (const int status = orvel_element_generation_map_set_delete_function(created, mesh2cad_sizemap_mapping_free);
        status != status_ok) {
        orvel_element_generation_map_delete(created);
        return status;
    }
    (void)mapping.release(); // the map's from now on
    made = created;
    return status_ok;
}
