// Size maps and element-generation maps: functions of the user program that the mesher reads and calls, with the life
// of their user data. A size map can also store one value a mesh vertex and answer them by a function of its own.
#include "core.h"
#include "core_text_file.h"

// ---- What both kinds of map have in common ----

struct context_map {
    context_handle *context = nullptr;
    int32_t type = 0;
    // In a map that stores its values, this is the map itself.
    void *data = nullptr;
    // Called with `data` when the map is deleted; while it is null, the user data is left alone.
    orvel_delete_fn delete_data = nullptr;
};

// Makes a map that belongs to the context of a CAD or mesh.
template <class M> static M *new_map(const object_head &support, int32_t type, void *data, orvel_delete_fn destroy)
{
    M *map = core_make<M>();
    if (!map)
        return nullptr;
    // The map holds the context handle for itself until `delete_map`, or the failure path below,
    // releases it. The delete function starts out null, so a failure here never touches the
    // caller's user data.
    map->is = {context_handle_keep(support.context), type, data, nullptr};
    // The context gets the map together with the function that deletes it, which takes a void
    // pointer because maps of different types are handed over here.
    if (context_adopt(map->is.context, group_maps, map, destroy) == core_ok)
        return map;
    context_handle_release(map->is.context);
    core_free(map);
    return nullptr;
}

template <class M> static void delete_map(M *map)
{
    if (!map)
        return;
    // The context must drop its entry before the map is taken apart, and it is reached through the
    // handle, which is therefore released only afterwards.
    context_forget(map->is.context, map);
    // The user's function runs while the map and its hold on the context still exist.
    if (map->is.delete_data)
        map->is.delete_data(map->is.data);
    context_handle_release(map->is.context);
    core_free(map);
}

// ---- Size maps ----

struct orvel_sizemap {
    context_map is;
    orvel_any_fn function = nullptr;
    // It is 0 for a CAD. It bounds the vertices of a stored map and sets how many
    // `orvel_sizemap_write_sol` writes.
    int32_t vertex_count = 0; // of the mesh when the map was made
    // True only for maps from `orvel_sizemap_new_in_memory`, whose function is `read_stored`.
    bool stored = false;
    core_array<double> values; // `width` a vertex
};

constexpr int32_t size_at_vertices = 4, metric_at_vertices = 8;

static int32_t width(int32_t type)
{
    // A metric is a symmetric 3 by 3 matrix, so six numbers hold it; a size is one number.
    return type == metric_at_vertices ? 6 : 1;
}

static bool fits(int32_t type, object_kind support)
{
    // Bit n stands for type n, so one shift tells whether a type is allowed for a support.
    constexpr uint32_t cad_types =
        1 << 1 | 1 << 2 | 1 << 3 | 1 << 5 | 1 << 6 | 1 << 10 | 1 << 11 | 1 << 12 | 1 << 15 | 1 << 18;
    constexpr uint32_t mesh_types = 1 << size_at_vertices | 1 << metric_at_vertices;
    constexpr uint32_t both = 1 << 7 | 1 << 9 | 1 << 13 | 1 << 14 | 1 << 16 | 1 << 17;
    const uint32_t types = support == object_cad    ? both | cad_types
                           : support == object_mesh ? both | mesh_types
                                                    : 0; // neither a CAD nor a mesh
    // The range is tested first, which keeps the shift within the 32 bits. Type 4 on a mesh finds
    // bit 4 set and fits; on a CAD that bit is clear.
    return type >= 1 && type <= 18 && (types >> type & 1);
}

static void destroy_sizemap(void *map)
{
    orvel_sizemap_delete(static_cast<orvel_sizemap *>(map));
}

orvel_sizemap *orvel_sizemap_new(void *support, int32_t type, orvel_any_fn function, void *user_data)
{
    // The kind is read through the head before anything else is known of the support, so the
    // pointer must be to a record that begins with one.
    const object_head *head = static_cast<object_head *>(support);
    if (!head || !function || !fits(type, head->kind))
        return nullptr;
    orvel_sizemap *map = new_map<orvel_sizemap>(*head, type, user_data, destroy_sizemap);
    if (map) {
        map->function = function;
        map->vertex_count = head->kind == object_mesh ? static_cast<orvel_mesh *>(support)->vertices.count() : 0;
    }
    return map;
}

void orvel_sizemap_delete(orvel_sizemap *map)
{
    delete_map(map);
}

int orvel_sizemap_get_type(orvel_sizemap *map, int32_t *type)
{
    return map ? core_get(type, map->is.type) : core_bad;
}

int orvel_sizemap_get_function(orvel_sizemap *map, orvel_any_fn *function)
{
    return map ? core_get(function, map->function) : core_bad;
}

int orvel_sizemap_get_user_data(orvel_sizemap *map, void **user_data)
{
    return map ? core_get(user_data, map->is.data) : core_bad;
}

int orvel_sizemap_set_delete_function(orvel_sizemap *map, orvel_delete_fn function)
{
    // The user data of a stored map is the map itself, so a delete function would be handed the
    // very map that is being deleted.
    if (!map || map->stored)
        return core_bad;
    map->is.delete_data = function;
    return core_ok;
}

// ---- Values at mesh vertices ----

// The function of a map that stores its values; the map is its own user data.
static int read_stored(int32_t vertex, double *value, void *data)
{
    const orvel_sizemap &map = *static_cast<orvel_sizemap *>(data);
    if (!value || vertex < 1 || vertex > map.vertex_count)
        return core_bad;
    const int32_t n = width(map.is.type);
    // Vertices count from 1. For vertex 3 of a metric map, n is 6 and the values at 12 to 17 are
    // copied. The 64-bit product keeps the offset from overflowing.
    std::copy_n(map.values.data + int64_t{n} * (vertex - 1), n, value);
    return core_ok;
}

orvel_sizemap *orvel_sizemap_new_in_memory(orvel_mesh *mesh, int32_t type)
{
    if (!mesh || (type != size_at_vertices && type != metric_at_vertices))
        return nullptr;
    // The room is obtained before the map, so running out of memory here leaves no map to undo.
    core_array<double> values;
    if (values.resize(int64_t{width(type)} * mesh->vertices.count()) != core_ok)
        return nullptr;
    // The cast only fits the common function type; `value_at` casts back before it calls.
    orvel_sizemap *map = orvel_sizemap_new(mesh, type, reinterpret_cast<orvel_any_fn>(read_stored), nullptr);
    if (map) {
        // The map's address is known only now. The delete function stays null, so `delete_map`
        // frees the map just once.
        map->is.data = map;
        map->stored = true;
        map->values.swap(values);
    }
    return map;
}

static int set_stored(orvel_sizemap *map, int32_t type, int32_t vertex, const double *value)
{
    // The type must match the map's, because it decides how many numbers are copied and where: a
    // metric written to a map of sizes would run over the vertices that follow.
    if (!map || !map->stored || map->is.type != type || !value || vertex < 1 || vertex > map->vertex_count)
        return core_bad;
    std::copy_n(value, width(type), map->values.data + int64_t{width(type)} * (vertex - 1));
    return core_ok;
}

int orvel_sizemap_iso_mesh_vertex_set_size(orvel_sizemap *map, int32_t vertex, const double *size)
{
    return set_stored(map, size_at_vertices, vertex, size);
}

int orvel_sizemap_aniso_mesh_vertex_set_metric(orvel_sizemap *map, int32_t vertex, const double metric[6])
{
    return set_stored(map, metric_at_vertices, vertex, metric);
}

static int value_at(const orvel_sizemap *map, int32_t type, int32_t vertex, double *value)
{
    // Only a stored map has its upper bound tested here; a user function has to judge larger
    // vertex numbers itself.
    if (!map || map->is.type != type || !value || vertex < 1 || (map->stored && vertex > map->vertex_count))
        return core_bad;
    // The caller's numbers are defined even if the function fails or leaves some of them unset.
    std::fill_n(value, width(type), 0.0);
    return reinterpret_cast<orvel_size_point_fn>(map->function)(vertex, value, map->is.data);
}

int orvel_sizemap_iso_mesh_vertex_get_size(orvel_sizemap *map, int32_t vertex, double *size)
{
    return value_at(map, size_at_vertices, vertex, size);
}

int orvel_sizemap_aniso_mesh_vertex_get_metric(orvel_sizemap *map, int32_t vertex, double metric[6])
{
    return value_at(map, metric_at_vertices, vertex, metric);
}

int orvel_sizemap_write_sol(orvel_sizemap *map, const char *file_name)
{
    // Only these two types have a value for each vertex, which is what the file lists.
    if (!map || !file_name || (map->is.type != size_at_vertices && map->is.type != metric_at_vertices))
        return core_bad;
    text_file out;
    CORE_TRY(out.open(file_name));
    const int32_t n = width(map->is.type);
    out.word("MeshVersionFormatted 2\nDimension 3\n");
    out.section("SolAtVertices", map->vertex_count);
    // One field a vertex, of kind 1 for a scalar or 3 for a symmetric matrix.
    out.word(n == 1 ? "1 1\n" : "1 3\n");
    for (int32_t vertex = 1; vertex <= map->vertex_count; vertex++) {
        double value[6];
        // A vertex without a value still gets its line, of zeros, since the section has announced
        // `vertex_count` of them.
        if (value_at(map, map->is.type, vertex, value) != core_ok)
            std::fill_n(value, n, 0.0);
        // The last number of a vertex ends the line: a metric has five spaces and then the line
        // break.
        for (int32_t k = 0; k < n; k++)
            out.number(value[k], k + 1 < n ? ' ' : '\n');
    }
    out.word("End\n");
    return out.close();
}

// ---- Element-generation maps ----

struct orvel_element_generation_map {
    context_map is;
    orvel_element_generation_fn function = nullptr;
};

static void destroy_element_generation_map(void *map)
{
    orvel_element_generation_map_delete(static_cast<orvel_element_generation_map *>(map));
}

orvel_element_generation_map *orvel_element_generation_map_new(orvel_cad *cad, int32_t type,
                                                               orvel_element_generation_fn function, void *user_data)
{
    // Any type from 1 up is accepted; unlike for size maps, no table of types is consulted.
    if (!cad || type < 1 || !function)
        return nullptr;
    const object_head &head = *reinterpret_cast<object_head *>(cad); // begins the record
    auto *map = new_map<orvel_element_generation_map>(head, type, user_data, destroy_element_generation_map);
    if (map)
        map->function = function;
    return map;
}

void orvel_element_generation_map_delete(orvel_element_generation_map *map)
{
    delete_map(map);
}

int orvel_element_generation_map_get_type(orvel_element_generation_map *map, int32_t *type)
{
    return map ? core_get(type, map->is.type) : core_bad;
}

int orvel_element_generation_map_get_function(orvel_element_generation_map *map, orvel_element_generation_fn *function)
{
    return map ? core_get(function, map->function) : core_bad;
}

int orvel_element_generation_map_get_user_data(orvel_element_generation_map *map, void **user_data)
{
    return map ? core_get(user_data, map->is.data) : core_bad;
}

int orvel_element_generation_map_set_delete_function(orvel_element_generation_map *map, orvel_delete_fn function)
{
    if (!map)
        return core_bad;
    // This replaces an earlier function without calling it; null makes the map leave its user data
    // alone again.
    map->is.delete_data = function;
    return core_ok;
}
