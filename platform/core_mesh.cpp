// Meshes in memory: flat arrays of entities, each read and written by its number.
#include "core.h"

// ---- Life ----

static void destroy_mesh(void *mesh)
{
    orvel_mesh_delete(static_cast<orvel_mesh *>(mesh));
}

// A new mesh that remembers a context and belongs to it while it lives; takes over the caller's use of the handle.
static orvel_mesh *new_mesh(context_handle *handle)
{
    orvel_mesh *mesh = core_make<orvel_mesh>();
    if (!mesh) {
        context_handle_release(handle);
        return nullptr;
    }
    mesh->head.context = handle;
    // From here on the mesh holds the handle, so orvel_mesh_delete releases it together with the
    // mesh, and a separate release on this path would be one too many.
    if (context_adopt(handle, group_meshes, mesh, destroy_mesh) != core_ok) {
        orvel_mesh_delete(mesh);
        return nullptr;
    }
    return mesh;
}

orvel_mesh *orvel_mesh_new_in_memory(orvel_context *context)
{
    return context ? new_mesh(context_handle_of(context)) : nullptr;
}

// Expects a copy fresh from new_mesh: several arrays are appended to, so anything already there
// would stay in front and shift the rest. The head is left alone, as it ties the copy to its
// context. An error can leave the copy half filled, and the caller then deletes it.
static int copy_mesh(orvel_mesh &copy, const orvel_mesh &mesh)
{
    copy.dimension = mesh.dimension;
    CORE_TRY(copy.vertices.copy_from(mesh.vertices));
    CORE_TRY(copy.edges.copy_from(mesh.edges));
    CORE_TRY(copy.triangles.copy_from(mesh.triangles));
    CORE_TRY(copy.quadrangles.copy_from(mesh.quadrangles));
    CORE_TRY(copy.tetrahedra.copy_from(mesh.tetrahedra));
    CORE_TRY(copy.subdomains.append(mesh.subdomains.data, mesh.subdomains.count));
    // Periodicities and lines find their tags, ids and positions by an offset into a shared array,
    // not by a pointer. Records and arrays are copied whole and in order, so a record with first 5
    // still finds its tags at 5. The user data of a transformation function is a bare pointer,
    // which both meshes then share.
    CORE_TRY(copy.periodicities.append(mesh.periodicities.data, mesh.periodicities.count));
    CORE_TRY(copy.periodic_tags.append(mesh.periodic_tags.data, mesh.periodic_tags.count));
    CORE_TRY(copy.lines.append(mesh.lines.data, mesh.lines.count));
    CORE_TRY(copy.line_ids.append(mesh.line_ids.data, mesh.line_ids.count));
    CORE_TRY(copy.line_positions.append(mesh.line_positions.data, mesh.line_positions.count));
    // The mesh owns its tag system, so the copy needs a clone; two owners of one pointer would
    // free it twice.
    if (mesh.tag_system) {
        copy.tag_system.reset(orvel_tag_system_clone(mesh.tag_system.get()));
        if (!copy.tag_system)
            return core_no_memory;
    }
    return core_ok;
}

orvel_mesh *orvel_mesh_new_in_memory_copy(orvel_mesh *mesh)
{
    // The copy needs its own use of the context handle, because orvel_mesh_delete releases one for
    // each mesh. If new_mesh fails, it has already given that use back.
    orvel_mesh *copy = mesh ? new_mesh(context_handle_keep(mesh->head.context)) : nullptr;
    if (copy && copy_mesh(*copy, *mesh) != core_ok) {
        orvel_mesh_delete(copy);
        return nullptr;
    }
    return copy;
}

void orvel_mesh_delete(orvel_mesh *mesh)
{
    if (!mesh)
        return;
    // The context is told while the handle is still held, since the release may be the last one.
    // The mesh goes after both calls, as they read the handle from it.
    context_forget(mesh->head.context, mesh);
    context_handle_release(mesh->head.context);
    core_free(mesh);
}

int orvel_mesh_set_dimension(orvel_mesh *mesh, int32_t dimension)
{
    if (!mesh || (dimension != 2 && dimension != 3))
        return core_bad;
    mesh->dimension = dimension;
    return core_ok;
}

int orvel_mesh_get_dimension(orvel_mesh *mesh, int32_t *dimension)
{
    return mesh ? core_get(dimension, mesh->dimension) : core_bad;
}

// Sized for the longer side of the longest periodicity, so that the buffer can serve as tags1 or
// tags2 of orvel_mesh_get_face_multiple_periodicity. With sides of 10 and 100 tags it holds 100
// numbers; with no periodicities it holds 64. The size is that of the moment, so a longer
// periodicity added later needs a new buffer.
void *orvel_mesh_calloc_generic_buffer(orvel_mesh *mesh)
{
    if (!mesh)
        return nullptr;
    int32_t longest = 64; // never below 256 bytes
    for (const mesh_periodicity &p : mesh->periodicities)
        longest = std::max({longest, p.count1, p.count2});
    return orvel_calloc(static_cast<size_t>(longest), sizeof(int32_t));
}

void orvel_mesh_free_generic_buffer(void *buffer)
{
    orvel_free(buffer);
}

// ---- Entities ----

template <class entities> static int get_count(const orvel_mesh *mesh, entities orvel_mesh::*kind, int32_t *count)
{
    return mesh ? core_get(count, (mesh->*kind).count()) : core_bad;
}

// Copies one whole value, so the caller's array must be as long as the list's value type: three
// doubles for a vertex, four numbers for a tetrahedron. The number i is not checked here; it goes
// to set_value, whose result is passed on.
template <class entities, class T>
static int set_values(orvel_mesh *mesh, entities orvel_mesh::*kind, int32_t i, const T *given)
{
    if (!mesh || !given)
        return core_bad;
    typename entities::value_type value;
    std::memcpy(value.data(), given, sizeof value);
    return (mesh->*kind).set_value(i, value);
}

template <class entities, class T>
static int get_values(const orvel_mesh *mesh, entities orvel_mesh::*kind, int32_t i, T *out)
{
    // The check must come before the access below, since i - 1 indexes the array directly: entity
    // 1 lies at 0, and a number of 0 would reach in front of the array. A refused call leaves out
    // untouched.
    if (!mesh || !out || !(mesh->*kind).has(i))
        return core_bad;
    const auto &value = (mesh->*kind).values[i - 1];
    std::memcpy(out, value.data(), sizeof value); // of known length: no call
    return core_ok;
}

template <class entities> static int set_number(orvel_mesh *mesh, entities orvel_mesh::*kind,
                                                core_array<int32_t> entities::*attribute, int32_t i, int32_t value)
{
    return mesh ? (mesh->*kind).set((mesh->*kind).*attribute, i, value) : core_bad;
}

template <class entities> static int get_number(const orvel_mesh *mesh, entities orvel_mesh::*kind,
                                                core_array<int32_t> entities::*attribute, int32_t i, int32_t *value)
{
    // The number is checked here because get returns the bare value, which leaves no room for an
    // error code.
    if (!mesh || !value || !(mesh->*kind).has(i))
        return core_bad;
    *value = (mesh->*kind).get((mesh->*kind).*attribute, i);
    return core_ok;
}

template <class entities>
static int set_flag(orvel_mesh *mesh, entities orvel_mesh::*kind, uint8_t flag, int32_t i, int32_t on)
{
    // Anything but zero turns the flag on, so 2 has the same effect as 1 and the given number
    // itself is not kept.
    return mesh ? (mesh->*kind).set_flag(i, flag, on != 0) : core_bad;
}

template <class entities>
static int get_flag(const orvel_mesh *mesh, entities orvel_mesh::*kind, uint8_t flag, int32_t i, int32_t *on)
{
    if (!mesh || !on || !(mesh->*kind).has(i))
        return core_bad;
    *on = (mesh->*kind).flag(i, flag);
    return core_ok;
}

// The singular name is glued into the function names and the plural one names the member of
// orvel_mesh, so a further kind of entity needs a list in the mesh and one line below.
#define COUNT_FUNCTIONS(entity, entities)                                 \
    int orvel_mesh_set_##entity##_count(orvel_mesh *mesh, int32_t count)  \
    {                                                                     \
        return mesh ? mesh->entities.set_count(count) : core_bad;         \
    }                                                                     \
    int orvel_mesh_get_##entity##_count(orvel_mesh *mesh, int32_t *count) \
    {                                                                     \
        return get_count(mesh, &orvel_mesh::entities, count);             \
    }

COUNT_FUNCTIONS(vertex, vertices)
COUNT_FUNCTIONS(edge, edges)
COUNT_FUNCTIONS(triangle, triangles)
COUNT_FUNCTIONS(quadrangle, quadrangles)
COUNT_FUNCTIONS(tetrahedron, tetrahedra)

int orvel_mesh_set_vertex_coordinates(orvel_mesh *mesh, int32_t vertex, const double xyz[3])
{
    // Three coordinates are read whatever the dimension is, so a caller with a mesh of dimension 2
    // must still pass three doubles.
    return set_values(mesh, &orvel_mesh::vertices, vertex, xyz);
}

int orvel_mesh_get_vertex_coordinates(orvel_mesh *mesh, int32_t vertex, double xyz[3])
{
    return get_values(mesh, &orvel_mesh::vertices, vertex, xyz);
}

// The argument entity serves twice: it is glued into the function names and becomes the name of
// the number parameter. The length n in brackets only informs the reader, because an array
// parameter is a pointer in C++. The length copied comes from the list's value type, so the two
// must agree.
#define VERTICES_FUNCTIONS(entity, entities, n)                                                         \
    int orvel_mesh_set_##entity##_vertices(orvel_mesh *mesh, int32_t entity, const int32_t vertices[n]) \
    {                                                                                                   \
        return set_values(mesh, &orvel_mesh::entities, entity, vertices);                               \
    }                                                                                                   \
    int orvel_mesh_get_##entity##_vertices(orvel_mesh *mesh, int32_t entity, int32_t vertices[n])       \
    {                                                                                                   \
        return get_values(mesh, &orvel_mesh::entities, entity, vertices);                               \
    }

VERTICES_FUNCTIONS(edge, edges, 2)
VERTICES_FUNCTIONS(triangle, triangles, 3)
VERTICES_FUNCTIONS(quadrangle, quadrangles, 4)
VERTICES_FUNCTIONS(tetrahedron, tetrahedra, 4)

// `..._required_property` and `..._required_status` are two names of one value.
#define ATTRIBUTE_FUNCTIONS(entity, entities)                                                                      \
    int orvel_mesh_set_##entity##_tag(orvel_mesh *mesh, int32_t entity, int32_t tag)                               \
    {                                                                                                              \
        return set_number(mesh, &orvel_mesh::entities, &decltype(orvel_mesh::entities)::tags, entity, tag);        \
    }                                                                                                              \
    int orvel_mesh_get_##entity##_tag(orvel_mesh *mesh, int32_t entity, int32_t *tag)                              \
    {                                                                                                              \
        return get_number(mesh, &orvel_mesh::entities, &decltype(orvel_mesh::entities)::tags, entity, tag);        \
    }                                                                                                              \
    int orvel_mesh_set_##entity##_periodic_id(orvel_mesh *mesh, int32_t entity, int32_t id)                        \
    {                                                                                                              \
        return set_number(mesh, &orvel_mesh::entities, &decltype(orvel_mesh::entities)::periodic_ids, entity, id); \
    }                                                                                                              \
    int orvel_mesh_get_##entity##_periodic_id(orvel_mesh *mesh, int32_t entity, int32_t *id)                       \
    {                                                                                                              \
        return get_number(mesh, &orvel_mesh::entities, &decltype(orvel_mesh::entities)::periodic_ids, entity, id); \
    }                                                                                                              \
    int orvel_mesh_set_##entity##_required_property(orvel_mesh *mesh, int32_t entity, int32_t required)            \
    {                                                                                                              \
        return set_flag(mesh, &orvel_mesh::entities, mesh_required, entity, required);                             \
    }                                                                                                              \
    int orvel_mesh_get_##entity##_required_property(orvel_mesh *mesh, int32_t entity, int32_t *required)           \
    {                                                                                                              \
        return get_flag(mesh, &orvel_mesh::entities, mesh_required, entity, required);                             \
    }                                                                                                              \
    int orvel_mesh_set_##entity##_required_status(orvel_mesh *mesh, int32_t entity, int32_t required)              \
    {                                                                                                              \
        return orvel_mesh_set_##entity##_required_property(mesh, entity, required);                                \
    }                                                                                                              \
    int orvel_mesh_get_##entity##_required_status(orvel_mesh *mesh, int32_t entity, int32_t *required)             \
    {                                                                                                              \
        return orvel_mesh_get_##entity##_required_property(mesh, entity, required);                                \
    }

ATTRIBUTE_FUNCTIONS(vertex, vertices)
ATTRIBUTE_FUNCTIONS(edge, edges)
ATTRIBUTE_FUNCTIONS(triangle, triangles)
ATTRIBUTE_FUNCTIONS(quadrangle, quadrangles)

int orvel_mesh_set_vertex_corner_property(orvel_mesh *mesh, int32_t vertex, int32_t corner)
{
    // Corners of vertices and ridges of edges share one flag, mesh_feature. They do not mix
    // because each list has flags of its own: marking vertex 3 says nothing about edge 3.
    return set_flag(mesh, &orvel_mesh::vertices, mesh_feature, vertex, corner);
}

int orvel_mesh_get_vertex_corner_property(orvel_mesh *mesh, int32_t vertex, int32_t *corner)
{
    return get_flag(mesh, &orvel_mesh::vertices, mesh_feature, vertex, corner);
}

int orvel_mesh_set_edge_ridge_property(orvel_mesh *mesh, int32_t edge, int32_t ridge)
{
    return set_flag(mesh, &orvel_mesh::edges, mesh_feature, edge, ridge);
}

int orvel_mesh_get_edge_ridge_property(orvel_mesh *mesh, int32_t edge, int32_t *ridge)
{
    return get_flag(mesh, &orvel_mesh::edges, mesh_feature, edge, ridge);
}

// ---- Second-order nodes ----

struct element_types {
    int32_t linear, quadratic;
};

// The two type codes accepted for each kind of element. An edge takes 1000 or 1001; 2003, which is
// right for a triangle, is refused for an edge.
constexpr element_types edge_types{1000, 1001}, triangle_types{2000, 2003}, quadrangle_types{3000, 3005};

// Going back to the linear type only clears the flag, after which get_extra no longer hands out
// nodes stored earlier. The vertices pointer is needed for the quadratic type alone and may be
// null for the linear one.
template <class entities> static int set_extra(orvel_mesh *mesh, entities orvel_mesh::*kind, element_types types,
                                               int32_t i, int32_t type, const int32_t *vertices)
{
    if (!mesh || !(mesh->*kind).has(i))
        return core_bad;
    entities &list = mesh->*kind;
    if (type == types.linear)
        return list.set_flag(i, mesh_quadratic, false);
    if (type != types.quadratic || !vertices)
        return core_bad;
    // Room for the nodes is made before the flag is set, so that a failure here cannot leave an
    // entity marked quadratic without nodes. get_extra and the mesh writer index extra on the
    // strength of the flag alone.
    CORE_TRY(list.store(list.extra));
    CORE_TRY(list.set_flag(i, mesh_quadratic, true));
    std::copy_n(vertices, list.extra[i - 1].size(), list.extra[i - 1].data());
    return core_ok;
}

template <class entities> static int get_extra(const orvel_mesh *mesh, entities orvel_mesh::*kind, element_types types,
                                               int32_t i, int32_t *type, int32_t *vertices)
{
    if (!mesh || !(mesh->*kind).has(i))
        return core_bad;
    const entities &list = mesh->*kind;
    const bool quadratic = list.flag(i, mesh_quadratic);
    if (type)
        *type = quadratic ? types.quadratic : types.linear;
    // A linear entity leaves vertices untouched, so the caller must look at the type before using
    // them. Either pointer may be null, which lets the type be asked for alone.
    if (vertices && quadratic)
        std::copy_n(list.extra[i - 1].data(), list.extra[i - 1].size(), vertices);
    return core_ok;
}

int orvel_mesh_set_edge_extra_vertices(orvel_mesh *mesh, int32_t edge, int32_t type, const int32_t *vertices)
{
    return set_extra(mesh, &orvel_mesh::edges, edge_types, edge, type, vertices);
}

int orvel_mesh_get_edge_extra_vertices(orvel_mesh *mesh, int32_t edge, int32_t *type, int32_t *vertices)
{
    return get_extra(mesh, &orvel_mesh::edges, edge_types, edge, type, vertices);
}

int orvel_mesh_set_triangle_extra_vertices(orvel_mesh *mesh, int32_t triangle, int32_t type, const int32_t *vertices)
{
    return set_extra(mesh, &orvel_mesh::triangles, triangle_types, triangle, type, vertices);
}

int orvel_mesh_get_triangle_extra_vertices(orvel_mesh *mesh, int32_t triangle, int32_t *type, int32_t *vertices)
{
    return get_extra(mesh, &orvel_mesh::triangles, triangle_types, triangle, type, vertices);
}

int orvel_mesh_set_quadrangle_extra_vertices(orvel_mesh *mesh, int32_t quadrangle, int32_t type,
                                             const int32_t *vertices)
{
    return set_extra(mesh, &orvel_mesh::quadrangles, quadrangle_types, quadrangle, type, vertices);
}

int orvel_mesh_get_quadrangle_extra_vertices(orvel_mesh *mesh, int32_t quadrangle, int32_t *type, int32_t *vertices)
{
    return get_extra(mesh, &orvel_mesh::quadrangles, quadrangle_types, quadrangle, type, vertices);
}

// ---- Tag system and subdomains ----

int orvel_mesh_set_tag_system(orvel_mesh *mesh, orvel_tag_system *tag_system)
{
    if (!mesh)
        return core_bad;
    // The mesh takes ownership, and reset deletes the system held before. Passing the same pointer
    // again must do nothing, since reset would delete the very object it is meant to keep. A null
    // pointer removes the tag system.
    if (mesh->tag_system.get() != tag_system)
        mesh->tag_system.reset(tag_system);
    return core_ok;
}

int orvel_mesh_get_tag_system(orvel_mesh *mesh, orvel_tag_system **tag_system)
{
    // The pointer is only lent: the mesh still owns the system, and it goes stale once another one
    // is set or the mesh is deleted.
    return mesh ? core_get(tag_system, mesh->tag_system.get()) : core_bad;
}

int orvel_mesh_set_subdomain_count(orvel_mesh *mesh, int32_t count)
{
    return mesh && count >= 0 ? mesh->subdomains.resize(count) : core_bad;
}

int orvel_mesh_get_subdomain_count(orvel_mesh *mesh, int32_t *count)
{
    return mesh ? core_get(count, mesh->subdomains.count) : core_bad;
}

int orvel_mesh_set_subdomain_description(orvel_mesh *mesh, int32_t index, int32_t subdomain, int32_t element_type,
                                         int32_t element, int32_t side)
{
    // The index picks a slot, from 1 to the count set beforehand, and is not the subdomain's own
    // number, which is stored in the slot. With a count of 2, indexes 0 and 3 are refused. The
    // element is not looked up, so descriptions may be given before the elements.
    if (!mesh || index < 1 || index > mesh->subdomains.count)
        return core_bad;
    mesh->subdomains[index - 1] = {subdomain, element_type, element, side};
    return core_ok;
}

int orvel_mesh_get_subdomain_description(orvel_mesh *mesh, int32_t index, int32_t *subdomain, int32_t *element_type,
                                         int32_t *element, int32_t *side)
{
    if (!mesh || index < 1 || index > mesh->subdomains.count)
        return core_bad;
    const mesh_subdomain &s = mesh->subdomains[index - 1];
    core_put(subdomain, s.subdomain);
    core_put(element_type, s.element_type);
    core_put(element, s.element);
    core_put(side, s.side);
    return core_ok;
}

// ---- Periodicities ----

int orvel_mesh_get_face_multiple_periodicity_count(orvel_mesh *mesh, int32_t *count)
{
    return mesh ? core_get(count, mesh->periodicities.count) : core_bad;
}

int orvel_mesh_get_face_multiple_periodicity(orvel_mesh *mesh, int32_t index, int32_t *tags1, int32_t *count1,
                                             int32_t *tags2, int32_t *count2, orvel_cad_transformation_fn *function,
                                             void **user_data)
{
    if (!mesh || index < 1 || index > mesh->periodicities.count)
        return core_bad;
    const mesh_periodicity &p = mesh->periodicities[index - 1];
    // The tags of both sides lie back to back in one array shared by the periodicities. With first
    // 5, count1 2 and count2 3, the first side is at 5 and 6 and the second at 7 to 9. Null tag
    // pointers are skipped, so a caller can ask for the counts first and then pass arrays of that
    // size.
    const int32_t *tags = mesh->periodic_tags.data + p.first;
    if (tags1)
        std::copy_n(tags, p.count1, tags1);
    if (tags2)
        std::copy_n(tags + p.count1, p.count2, tags2);
    core_put(count1, p.count1);
    core_put(count2, p.count2);
    core_put(function, p.function);
    core_put(user_data, p.data);
    return core_ok;
}

int orvel_mesh_add_face_multiple_periodicity_with_transformation_function(orvel_mesh *mesh, const int32_t *tags1,
                                                                          int32_t count1, const int32_t *tags2,
                                                                          int32_t count2,
                                                                          orvel_cad_transformation_fn function,
                                                                          void *user_data)
{
    // A side may be empty, and its pointer may then be null.
    if (!mesh || count1 < 0 || count2 < 0 || (!tags1 && count1 > 0) || (!tags2 && count2 > 0))
        return core_bad;
    core_array<int32_t> &tags = mesh->periodic_tags;
    const int32_t first = tags.count;
    // The steps that can fail come first: room for the tags, then the record. A failure therefore
    // leaves no record without its tags. The sum is taken in 64 bits because two sides of
    // 1500000000 tags would overflow 32.
    CORE_TRY(tags.reserve(int64_t{first} + count1 + count2));
    CORE_TRY(mesh->periodicities.append({first, count1, count2, function, user_data}));
    (void)tags.append(tags1, count1); // there is room
    (void)tags.append(tags2, count2);
    return core_ok;
}

// ---- Reference lines ----

int orvel_mesh_get_required_discretization_on_reference_line_count(orvel_mesh *mesh, int32_t *count)
{
    return mesh ? core_get(count, mesh->lines.count) : core_bad;
}

int orvel_mesh_get_required_discretization_on_reference_line(orvel_mesh *mesh, int32_t index, int32_t *reference,
                                                             int32_t *count, const int32_t **ids,
                                                             const double **positions)
{
    if (!mesh || index < 1 || index > mesh->lines.count)
        return core_bad;
    const mesh_reference_line &line = mesh->lines[index - 1];
    core_put(reference, line.reference);
    core_put(count, line.count);
    // These are pointers into the mesh's own arrays, not copies, so they hold only until the
    // arrays move or go away, for example when another line is added. Positions are three doubles
    // for each point, one point after the other.
    core_put(ids, mesh->line_ids.data + line.first);
    core_put(positions, mesh->line_positions[line.first].data());
    return core_ok;
}

int orvel_mesh_add_required_discretization_on_reference_line(orvel_mesh *mesh, int32_t reference, int32_t count,
                                                             const int32_t *ids, const double *positions)
{
    // A line has at least one point, and the getter relies on this when it takes the address of
    // the first position.
    if (!mesh || count < 1 || !ids)
        return core_bad;
    // Without positions the points are those of the vertices named by ids, so each id must exist
    // before anything is built. When positions are given, the ids are stored without this check.
    if (!positions)
        for (int32_t i = 0; i < count; i++)
            if (!mesh->vertices.has(ids[i]))
                return core_bad;
    // The arrays given may be those of another line of this mesh, which move as they grow.
    core_array<int32_t> new_ids;
    core_array<std::array<double, 3>> new_positions;
    CORE_TRY(new_ids.append(ids, count));
    CORE_TRY(new_positions.resize(count));
    // Coordinates are copied now, so moving a vertex later does not move the line. Point 2 is read
    // from places 6 to 8 of the given array. The offset is taken in 64 bits because 3 * i leaves
    // the 32-bit range once i exceeds 715827882.
    for (int32_t i = 0; i < count; i++)
        std::copy_n(positions ? positions + 3 * int64_t{i} : mesh->vertices.values[ids[i] - 1].data(), 3,
                    new_positions[i].data());
    // Ids and positions grow in step, one entry each for a point, so a single offset serves both
    // arrays. Room is made in both before the line is recorded, so a failure leaves no line
    // without its points.
    const int32_t first = mesh->line_ids.count;
    CORE_TRY(mesh->line_ids.reserve(int64_t{first} + count));
    CORE_TRY(mesh->line_positions.reserve(int64_t{first} + count));
    CORE_TRY(mesh->lines.append({reference, first, count}));
    (void)mesh->line_ids.append(new_ids.data, count); // there is room
    (void)mesh->line_positions.append(new_positions.data, count);
    return core_ok;
}
