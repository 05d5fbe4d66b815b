#include "mesh2cad/cad/sizemaps.h"

#include "foundation/geometry.h"
#include "mesh2cad/cad/face_locator.h"
#include "sizing/cad_entities.h"
#include "sizing/cad_properties.h"

// ---- Between mesh vertices ----

// A place of a CAD face within a triangle of the mesh; its weights have the sum 1.
struct mesh_place {
    const mesh2cad_face_locator *locator = nullptr;
    int corners[3] = {0, 0, 0}; // from 0
    double weights[3] = {1, 0, 0};
};

static int find_place(const void *table, int face, const double *uv, mesh_place &place)
{
    const vec2 p{uv[0], uv[1]};
    place.locator = static_cast<const mesh2cad_face_locator_table *>(table)->find(face);
    const int t = place.locator ? mesh2cad_uv_mesh_locate(place.locator->mesh, p) : 0;
    if (!t)
        return status_error;
    const mesh2cad_uv_mesh &mesh = place.locator->mesh;
    const int_triple &triangle = mesh.triangle(t);
    const vec2 &a = mesh.vertex(triangle.a).uv, &b = mesh.vertex(triangle.b).uv, &c = mesh.vertex(triangle.c).uv;
    const double area = orient2d(a, b, c);
    place.corners[0] = triangle.a - 1;
    place.corners[1] = triangle.b - 1;
    place.corners[2] = triangle.c - 1;
    if (area == 0)
        return status_ok;
    place.weights[1] = orient2d(a, p, c) / area;
    place.weights[2] = orient2d(a, b, p) / area;
    place.weights[0] = 1 - place.weights[1] - place.weights[2];
    return status_ok;
}

static int mesh2cad_sizemap_iso_eval(int32_t face, const double *uv, double *size, void *table)
{
    mesh_place place;
    TRY(find_place(table, face, uv, place));
    double sum = 0, sizes[3];
    for (int k = 0; k < 3; k++) {
        sizes[k] = place.locator->sizes[place.corners[k]];
        sum += place.weights[k] * sizes[k];
    }
    const auto [least, most] = std::minmax({sizes[0], sizes[1], sizes[2]});
    *size = std::clamp(sum, least, most); // a place may be a hair beside the face
    return status_ok;
}

// Keeps the corners that have a metric, the most stretched one first, with weights of the sum 1.
static int choose_metrics(mesh_place &place)
{
    const buffer<aniso_metric> &metrics = place.locator->metrics;
    int count = 0;
    double stretch = 0, sum = 0;
    for (int k = 0; k < 3; k++) {
        const auto [least, most] =
            std::minmax_element(metrics[place.corners[k]].sizes, metrics[place.corners[k]].sizes + 3);
        if (*most == 0)
            continue;
        place.corners[count] = place.corners[k];
        place.weights[count] = std::clamp(place.weights[k], 0.0, 1.0);
        sum += place.weights[count];
        if (const double ratio = static_cast<double>(*most) / static_cast<double>(*least); ratio > stretch) {
            stretch = ratio;
            std::swap(place.corners[0], place.corners[count]);
            std::swap(place.weights[0], place.weights[count]);
        }
        count++;
    }
    if (count == 1)
        place.weights[0] = sum = 1;
    for (int k = 0; k < count; k++)
        place.weights[k] = sum > 0 ? place.weights[k] / sum : 0;
    return count;
}

// In the directions of the most stretched corner, the sizes are interpolated.
static int mesh2cad_sizemap_aniso_eval(int32_t face, const double *uv, double *tensor, void *table)
{
    mesh_place place;
    TRY(find_place(table, face, uv, place));
    const int count = choose_metrics(place);
    std::fill_n(tensor, 6, 0.0);
    if (count == 0)
        return status_ok;
    const buffer<aniso_metric> &metrics = place.locator->metrics;
    aniso_metric result = metrics[place.corners[0]];
    const vec3 u = metric_direction1(result), v = metric_direction2(result), directions[3] = {u, v, cross(u, v)};
    for (int axis = 0; axis < 3; axis++) {
        double size = place.weights[0] * static_cast<double>(result.sizes[axis]);
        for (int k = 1; k < count; k++)
            size += place.weights[k] * metric_size_along(metrics[place.corners[k]], directions[axis]);
        result.sizes[axis] = static_cast<float>(size);
    }
    symmetric3 rows;
    if (metric_to_tensor(result, rows) == status_ok)
        std::copy_n(map_tensor(rows).data(), 6, tensor);
    return status_ok;
}

// ---- By tag ----

// Asks the caller's function for the tag of an entity. Where bodies touch it may stand for the tags of both, and the
// caller knows only these: the smallest of what each wants counts.
template <class... sizes> static int ask_by_tag(int32_t id, const void *data, sizes *...wanted)
{
    const mesh2cad_sizemap_mapping &mapping = *static_cast<const mesh2cad_sizemap_mapping *>(data);
    const auto call = reinterpret_cast<int (*)(int32_t, sizes * ..., void *)>(mapping.function);
    int32_t tag = 0, count = 0;
    ((*wanted = 0), ...);
    if (!mapping.find(id, tag))
        return status_ok;
    (void)orvel_tag_system_get_base_tag_count(mapping.tags, tag, &count);
    for (int32_t k = 1; k <= std::max(count, 1); k++) {
        int32_t base = tag; // stays when it stands for itself
        (void)orvel_tag_system_get_base_tag(mapping.tags, tag, k, &base);
        const auto ask = [&](sizes... answers) {
            const int status = call(base, &answers..., mapping.data);
            (take_smallest(size_given(status, answers), *wanted), ...);
        };
        ask(sizes{}...);
    }
    return status_ok;
}

static int mesh2cad_sizemap_type13_cb(int32_t face, const double *, double *size, void *mapping)
{
    return ask_by_tag(face, mapping, size);
}

static int mesh2cad_sizemap_type16_cb(int32_t edge, double, double *size, void *mapping)
{
    return ask_by_tag(edge, mapping, size);
}

// Types 14 and 17.
static int mesh2cad_sizemap_geometric_cb(int32_t id, double *angle, double *chordal_error, double *min_size,
                                         double *max_size, void *mapping)
{
    return ask_by_tag(id, mapping, angle, chordal_error, min_size, max_size);
}

static int add_tag(int_map &tags, int id, int tag)
{
    int known;
    return int_map_get(tags, id, known) ? status_ok : hash_stored(hash_set(tags, id, tag));
}

static int add_edge_tags(orvel_cad_face *face, int_map &tags)
{
    return cad_visit_edges(face, [&](orvel_cad_edge *edge) {
        int32_t id = 0, tag = 0;
        TRY(orvel_cad_edge_get_id(edge, &id));
        TRY(orvel_cad_edge_get_tag(edge, &tag));
        return id && tag ? add_tag(tags, id, tag) : status_ok;
    });
}

// Edges and wires share their ids.
static int mesh2cad_edge_tag_map_new(orvel_cad *cad, int_map &tags)
{
    int32_t faces = 0, wires = 0;
    TRY(orvel_cad_get_face_count(cad, &faces));
    TRY(orvel_cad_get_wire_count(cad, &wires));
    TRY(hash_resize(tags, std::max(faces + wires, 2), 0));
    TRY(cad_visit_faces(cad, [&](orvel_cad_face *face) { return add_edge_tags(face, tags); }));
    return cad_visit_wires(cad, [&](orvel_cad_wire *wire) {
        int32_t id = 0, tag = 0;
        TRY(orvel_cad_wire_get_id(wire, &id));
        TRY(orvel_cad_wire_get_tag(wire, &tag));
        return id && tag ? add_tag(tags, id, tag) : status_ok;
    });
}

static int face_tag_map_new(orvel_cad *cad, int_map &tags)
{
    int32_t faces = 0;
    TRY(orvel_cad_get_face_count(cad, &faces));
    TRY(hash_resize(tags, std::max(faces, 2), 0));
    return cad_visit_faces(cad, [&](orvel_cad_face *face) {
        int32_t id = 0, tag = 0;
        TRY(orvel_cad_face_get_id(face, &id));
        TRY(orvel_cad_face_get_tag(face, &tag));
        return add_tag(tags, id, tag);
    });
}

// ---- Translation ----

bool mesh2cad_sizemap_mapping::find(int id, int &known) const
{
    known = id;
    return id <= last_own_id || int_map_get(ids, id, known);
}

void mesh2cad_sizemap_mapping_free(void *mapping)
{
    owned<mesh2cad_sizemap_mapping>(static_cast<mesh2cad_sizemap_mapping *>(mapping)).reset();
}

orvel_sizemap *mesh2cad_sizemap_new(orvel_cad *cad, int type, orvel_any_fn function, void *data,
                                    orvel_delete_fn free_data)
{
    orvel_sizemap *made = orvel_sizemap_new(cad, type, function, data);
    if (made && orvel_sizemap_set_delete_function(made, free_data) == status_ok)
        return made;
    orvel_sizemap_delete(made);
    free_data(data);
    return nullptr;
}

static int translate_vertices(const mesh2cad_context *context, orvel_sizemap *map, bool metrics, orvel_cad *cad,
                              orvel_sizemap *&made)
{
    owned<mesh2cad_face_locator_table> table;
    if (!context)
        return status_error;
    TRY(mesh2cad_size_locators_new(*context, map, metrics, table));
    const auto eval = metrics ? mesh2cad_sizemap_aniso_eval : mesh2cad_sizemap_iso_eval;
    made = mesh2cad_sizemap_new(cad, metrics ? sizemap_face_metric : sizemap_face, reinterpret_cast<orvel_any_fn>(eval),
                                table.release(), mesh2cad_face_locator_delete);
    return made ? status_ok : status_no_memory;
}

struct tag_translation {
    int from, to; // types
    int (*map_tags)(orvel_cad *cad, int_map &tags);
    orvel_any_fn function;
};

static const tag_translation *find_translation(int type)
{
    static const tag_translation translations[] = {
        {sizemap_face_tag, sizemap_face, face_tag_map_new, reinterpret_cast<orvel_any_fn>(mesh2cad_sizemap_type13_cb)},
        {sizemap_face_tag_geometric, sizemap_face_geometric, face_tag_map_new,
         reinterpret_cast<orvel_any_fn>(mesh2cad_sizemap_geometric_cb)},
        {sizemap_edge_tag, sizemap_edge, mesh2cad_edge_tag_map_new,
         reinterpret_cast<orvel_any_fn>(mesh2cad_sizemap_type16_cb)},
        {sizemap_edge_tag_geometric, sizemap_edge_geometric, mesh2cad_edge_tag_map_new,
         reinterpret_cast<orvel_any_fn>(mesh2cad_sizemap_geometric_cb)},
    };
    for (const tag_translation &t : translations)
        if (t.from == type)
            return &t;
    return nullptr;
}

int mesh2cad_translate_sizemap(const mesh2cad_context *context, orvel_sizemap *map, orvel_cad *cad,
                               orvel_sizemap *&made)
{
    int32_t type = 0;
    made = nullptr;
    TRY(orvel_sizemap_get_type(map, &type));
    if (type == sizemap_mesh_vertex || type == sizemap_mesh_vertex_metric)
        return translate_vertices(context, map, type == sizemap_mesh_vertex_metric, cad, made);
    const tag_translation *translation = find_translation(type);
    if (!translation)
        return status_error;
    auto mapping = owned<mesh2cad_sizemap_mapping>::make();
    if (!mapping)
        return status_no_memory;
    TRY(orvel_sizemap_get_function(map, &mapping->function));
    TRY(orvel_sizemap_get_user_data(map, &mapping->data));
    TRY(translation->map_tags(cad, mapping->ids));
    orvel_tag_system *tags = nullptr;
    if (context) // a caller who gives a CAD its tag system knows all the tags there
        TRY(orvel_cad_get_tag_system(cad, &tags));
    mapping->tags = orvel_tag_system_clone(tags); // the CAD may be gone before the run asks
    if (tags && !mapping->tags)
        return status_no_memory;
    made = mesh2cad_sizemap_new(cad, translation->to, translation->function, mapping.release(),
                                mesh2cad_sizemap_mapping_free);
    return made ? status_ok : status_no_memory;
}
