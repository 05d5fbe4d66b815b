// The tables behind the sizes of the output CAD, read from the repaired model. A face, edge or point of the output may
// stand for several of the caller's: merged ones, or its periodic partners.
#include "kordo/core/size_mapping.h"

#include "kordo/core/output_build.h"
#include "kordo/core/output_cad.h"
#include "kordo/periodicity/classes.h"

// ---- All kinds ----

static owned<kordo_sizemap_mapping> new_mapping(orvel_any_fn function, void *data, int keys)
{
    auto mapping = owned<kordo_sizemap_mapping>::make();
    if (mapping) {
        mapping->function = function;
        mapping->data = data;
        if (multimap_init(mapping->ids, std::max(keys, 2), std::max(keys, 2), 1, 1) != status_ok)
            mapping.reset();
    }
    return mapping;
}

void kordo_sizemap_mapping_free(void *mapping)
{
    owned<kordo_sizemap_mapping>(static_cast<kordo_sizemap_mapping *>(mapping)).reset();
}

static int add(kordo_sizemap_mapping &mapping, int output_id, int id)
{
    return hash_stored(multimap_insert(mapping.ids, output_id, id));
}

// Members of a periodic class answer for one another. `member_id` leads from a member to its output id.
template <class function>
static int share_among_classes(kordo_sizemap_mapping &mapping, const multimap &classes, function &&member_id)
{
    int_set shared;
    TRY(hash_resize(shared, 10, 0));
    for (int c = 1; c <= classes.keys.count(); c++) {
        hash_clear(shared);
        for (const int member : multimap_items_of_id(classes, c))
            for (const int id : multimap_items(mapping.ids, member_id(member)))
                TRY(hash_stored(hash_insert(shared, id)));
        for (const int member : multimap_items_of_id(classes, c))
            for (int i = 1; i <= shared.count(); i++)
                TRY(add(mapping, member_id(member), shared.key(i)));
    }
    return status_ok;
}

// ---- Faces ----

static int add_face(kordo_sizemap_mapping &mapping, const kordo_face &face, int output_id)
{
    int32_t id = 0;
    TRY(orvel_cad_face_get_id(face.cad_face, &id));
    return add(mapping, output_id, id);
}

static int map_faces(kordo_sizemap_mapping &mapping, const kordo_model &model)
{
    for (const kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face))
            continue;
        TRY(add_face(mapping, *face, face->face_id));
        for (const int merged : face->original_ids)
            TRY(add_face(mapping, *model.faces[merged - 1], face->face_id));
    }
    return model.periodicity
               ? share_among_classes(mapping, model.periodicity->faces_of_class, [](int id) { return id; })
               : status_ok;
}

owned<kordo_sizemap_mapping> kordo_sizemap_face_map_new(const kordo_model &model, orvel_any_fn function, void *data)
{
    auto mapping = new_mapping(function, data, model.faces.count());
    return mapping && map_faces(*mapping, model) == status_ok ? std::move(mapping) : nullptr;
}

// Enters the faces that `to` stands for, as seen from `from`.
static int add_images(kordo_sizemap_mapping &mapping, const kordo_face &from, const kordo_face &to,
                      const kordo_point_map *map)
{
    const auto add_image = [&](const kordo_face &face) {
        face_image image;
        TRY(mapping.images.reserve(mapping.images.count + 1));
        TRY(face_image_make(from, face, map, image));
        mapping.images.data[mapping.images.count++] = image;
        return hash_stored(multimap_insert(mapping.images_of, from.face_id, mapping.images.count - 1));
    };
    TRY(add_image(to));
    for (const int merged : to.original_ids)
        TRY(add_image(*to.model->faces[merged - 1]));
    return status_ok;
}

static int map_places(kordo_sizemap_mapping &mapping, const kordo_model &model)
{
    const int faces = std::max(model.faces.count(), 2);
    TRY(multimap_init(mapping.images_of, faces, faces, 1, 1));
    for (const kordo_face *face : model.faces)
        if (kordo_face_is_present(face))
            TRY(add_images(mapping, *face, *face, nullptr));
    if (!model.periodicity)
        return status_ok;
    const multimap &classes = model.periodicity->faces_of_class;
    for (int c = 1; c <= classes.keys.count(); c++)
        for (const int a : multimap_items_of_id(classes, c))
            for (const int b : multimap_items_of_id(classes, c)) {
                kordo_point_map map;
                if (a == b)
                    continue;
                TRY(kordo_face_class_map(model, a, b, map));
                TRY(add_images(mapping, *model.faces[a - 1], *model.faces[b - 1], &map));
            }
    return status_ok;
}

owned<kordo_sizemap_mapping> kordo_sizemap_face_map_new2(const kordo_model &model, orvel_any_fn function, void *data)
{
    auto mapping = new_mapping(function, data, 0);
    return mapping && map_places(*mapping, model) == status_ok ? std::move(mapping) : nullptr;
}

// ---- Edges ----

static int map_edges(kordo_sizemap_mapping &mapping, const kordo_model &model)
{
    TRY(size_tracks_make(model, mapping.tracks));
    for (int e = 1; e <= model.xyz_edges.count(); e++) {
        const kordo_curve *curve = model.edge_curve_refs[e].curve;
        if (!curve)
            continue;
        for (const kordo_curve_source &source : curve->sources) {
            int32_t id = 0;
            TRY(orvel_cad_edge_get_id(source.cad_edge, &id));
            TRY(add(mapping, output_edge_id(model, curve->xyz_edge_id), id));
        }
    }
    for (const kordo_wire *wire : model.wires)
        for (const kordo_wire_source &source : wire->sources) {
            int32_t id = 0;
            TRY(orvel_cad_wire_get_id(source.cad_wire, &id));
            TRY(add(mapping, output_edge_id(model, wire->xyz_edge_id), id));
        }
    return model.periodicity ? share_among_classes(mapping, model.periodicity->edges_of_class,
                                                   [&model](int id) { return output_edge_id(model, id); })
                             : status_ok;
}

owned<kordo_sizemap_mapping> kordo_sizemap_edge_map_new(const kordo_model &model, orvel_any_fn function, void *data)
{
    auto mapping = new_mapping(function, data, model.xyz_edges.count());
    return mapping && map_edges(*mapping, model) == status_ok ? std::move(mapping) : nullptr;
}

// ---- Points ----

static int map_points(kordo_sizemap_mapping &mapping, const kordo_model &model)
{
    const int_map &points = model.vertex_input_point_map;
    for (int i = 1; i <= points.count(); i++)
        TRY(add(mapping, output_vertex_id(model, points.key(i)), points.value(i)));
    return status_ok;
}

owned<kordo_sizemap_mapping> kordo_sizemap_point_map_new(const kordo_model &model, orvel_any_fn function, void *data)
{
    auto mapping = new_mapping(function, data, model.xyz_vertices.count());
    return mapping && map_points(*mapping, model) == status_ok ? std::move(mapping) : nullptr;
}
