// The tables behind the sizes of the output CAD, read from the repaired model. A face, edge or point of the output may
// stand for several of the caller's: merged ones, or its periodic partners.
//
// An edge of the output is measured in another way than the caller's edges that it follows, and may follow several, in
// part or backwards. Its track tells for every place on it which of them lies there, and its own parameter.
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
    TRY(int_set_resize(shared, 10, 0));
    for (int c = 1; c <= classes.keys.count(); c++) {
        int_set_clear(shared);
        for (const int member : multimap_items_of_id(classes, c))
            for (const int id : multimap_items(mapping.ids, member_id(member)))
                TRY(hash_stored(int_set_insert(shared, id)));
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

// ---- Tracks ----

static int evaluate(orvel_cad_edge *edge, const kordo_face &face, double t, vec3 &xyz)
{
    vec2 uv;
    if (orvel_cad_edge_curve3d(edge, t, xyz.data()) == status_ok)
        return status_ok;
    TRY(orvel_cad_edge_curve(edge, t, uv.data(), nullptr, nullptr));
    return surface_point(face.cad_face, uv, xyz);
}

// Length of an edge between two parameters; 0 where it can't be evaluated. A thread winds many times: the chords get
// shorter until their sum stays, by the golden ratio, lest each of them spans whole turns again.
static double edge_length(orvel_cad_edge *edge, const kordo_face &face, double from, double to)
{
    constexpr int fewest_steps = 64, most_steps = 16384;
    constexpr double least_change = 1e-3;
    double before = 0, sum = 0;
    for (int steps = fewest_steps; steps <= most_steps; steps = static_cast<int>(1.618 * steps)) {
        vec3 last, next;
        before = std::exchange(sum, 0);
        for (int i = 0; i <= steps; i++, last = next) {
            if (evaluate(edge, face, from + i * (to - from) / steps, next) != status_ok)
                return 0;
            sum += i > 0 ? length(next - last) : 0;
        }
        if (std::abs(sum - before) <= least_change * sum)
            break;
    }
    return sum;
}

// What share of the caller's edge a stretch from t = a to b takes, and whether that edge is closed.
static int describe_stretch(const kordo_face &face, orvel_cad_edge *edge, double a, double b, size_stretch &stretch)
{
    constexpr double whole = 1 - 1e-6;
    double start = 0, stop = 0;
    int32_t ends[2] = {0, 0};
    vec3 first, last;
    TRY(orvel_cad_edge_get_id(edge, &stretch.edge_id));
    TRY(orvel_cad_edge_get_range(edge, &start, &stop));
    TRY(orvel_cad_edge_get_extremities(edge, &ends[0], &ends[1]));
    if (ends[0] != 0 && ends[1] != 0)
        stretch.closed = ends[0] == ends[1];
    else if (evaluate(edge, face, start, first) == status_ok && evaluate(edge, face, stop, last) == status_ok)
        stretch.closed = length(last - first) <= face.model->process->options.sewing_tolerance.absolute;
    stretch.part = 1;
    if (std::abs(b - a) < whole * (stop - start))
        if (const double all = edge_length(edge, face, start, stop); all > 0)
            stretch.part = std::min(edge_length(edge, face, std::min(a, b), std::max(a, b)) / all, 1.0);
    return status_ok;
}

static int add_stretches(kordo_sizemap_mapping &mapping, const kordo_curve &curve)
{
    for (const kordo_curve_source &source : curve.sources) {
        const int first = std::max(source.first, curve.first_sample), last = std::min(source.last, curve.last_sample);
        size_stretch stretch;
        stretch.alone = curve.sources.count == 1;
        if (first <= last)
            TRY(describe_stretch(*curve.face, source.cad_edge, curve.samples[first].t, curve.samples[last].t, stretch));
        TRY(mapping.stretches.append(stretch));
    }
    return status_ok;
}

static int add_track(kordo_sizemap_mapping &mapping, const kordo_curve &curve)
{
    size_track track;
    size_track_point point;
    track.first_point = mapping.points.count;
    track.first_stretch = mapping.stretches.count;
    track.closed = kordo_curve_vertex(curve, kordo_first_end).id == kordo_curve_vertex(curve, kordo_last_end).id;
    TRY(add_stretches(mapping, curve));
    track.last_stretch = mapping.stretches.count - 1;
    int source = 0;
    for (int i = curve.first_sample; i <= curve.last_sample; i++) {
        const curve_sample &sample = curve.samples[i];
        source = output_source_of_sample(curve, i, source);
        if (i > curve.first_sample) {
            point.uv_along += length(sample.uv - curve.samples[i - 1].uv);
            point.along += length(sample.xyz - curve.samples[i - 1].xyz);
        }
        point.t = sample.t;
        if (i > curve.first_sample && source < curve.sources.count)
            mapping.stretches[track.first_stretch + source].length += length(sample.xyz - curve.samples[i - 1].xyz);
        point.stretch = source < curve.sources.count ? track.first_stretch + source : no_stretch;
        TRY(mapping.points.append(point));
    }
    track.last_point = mapping.points.count - 1;
    return mapping.tracks.append(track);
}

// Whether a curve follows an edge of the caller's that the leading one doesn't.
static int has_new_source(const kordo_sizemap_mapping &mapping, const kordo_curve &curve, const size_track &leader,
                          bool &is_new)
{
    is_new = false;
    for (const kordo_curve_source &source : curve.sources) {
        int32_t id = 0;
        TRY(orvel_cad_edge_get_id(source.cad_edge, &id));
        is_new |= !size_track_follows(mapping, leader, id);
    }
    return status_ok;
}

// Enters what a new track, the last one, has of the caller's edges, but for those that the leading one follows too.
static int add_pieces(kordo_sizemap_mapping &mapping, const size_track *leader)
{
    const size_track &track = mapping.tracks.back();
    for (int i = track.first_stretch; i <= track.last_stretch; i++)
        if (!leader || !size_track_follows(mapping, *leader, mapping.stretches[i].edge_id))
            TRY(mapping.pieces.append(i));
    return status_ok;
}

// The tracks of one output edge.
static int add_tracks(kordo_sizemap_mapping &mapping, const kordo_model &model, int edge_id)
{
    const kordo_curve *leader = kordo_leading_curve(model, edge_id);
    if (!leader)
        return status_ok;
    const int first = mapping.tracks.count;
    TRY(add_track(mapping, *leader));
    TRY(add_pieces(mapping, nullptr));
    TRY(hash_stored(int_pair_multimap_insert(mapping.tracks_of, edge_id, {first, 1})));
    for (const int alias : model.xyz_edges[edge_id]->aliases) {
        const kordo_curve *curve = model.edge_curve_refs[alias].curve;
        bool is_new = false;
        if (!curve || curve == leader || curve->first_sample >= curve->last_sample)
            continue; // removed curves left their edge to this one, and are asked for it too
        TRY(has_new_source(mapping, *curve, mapping.tracks[first], is_new));
        if (!is_new)
            continue;
        const int direction = kordo_curve_compare_orientation(*leader, *curve);
        TRY(hash_stored(int_pair_multimap_insert(mapping.tracks_of, edge_id, {mapping.tracks.count, direction})));
        TRY(add_track(mapping, *curve));
        TRY(add_pieces(mapping, &mapping.tracks[first]));
    }
    return status_ok;
}

// ---- Edges ----

// The leading track of an output edge, and its direction against the curve whose id the edge has.
static bool leading_track(const kordo_sizemap_mapping &mapping, const kordo_model &model, int edge_id, int_pair &track)
{
    const int_pair *first = nullptr;
    if (!multimap_get_nth(mapping.tracks_of, multimap_key_id(mapping.tracks_of, edge_id), 1, first))
        return false;
    const kordo_curve *leader = kordo_leading_curve(model, edge_id);
    track = {first->a, leader && output_coorientation(model, *leader) < 0 ? -1 : 1};
    return true;
}

static int share_tracks(kordo_sizemap_mapping &mapping, const kordo_model &model)
{
    struct member {
        int edge_id;
        int_pair track; // with its direction in the class
    };
    const int_triple_multimap &classes = model.periodicity->edge_class_members;
    buffer<member> members;
    for (int c = 1; c <= classes.keys.count(); c++) {
        members.clear();
        for (const int_triple &item : multimap_items_of_id(classes, c)) {
            member m{output_edge_id(model, item.a), {}};
            if (!leading_track(mapping, model, m.edge_id, m.track))
                continue;
            m.track.b *= item.c;
            TRY(members.append(m));
        }
        for (const member &to : members)
            for (const member &from : members)
                if (to.edge_id != from.edge_id)
                    TRY(hash_stored(int_pair_multimap_insert(mapping.tracks_of, to.edge_id,
                                                             {from.track.a, from.track.b * to.track.b})));
    }
    return status_ok;
}

static int map_edges(kordo_sizemap_mapping &mapping, const kordo_model &model)
{
    const int edges = std::max(model.xyz_edges.count(), 2);
    TRY(multimap_init(mapping.tracks_of, edges, edges, 1, 1));
    for (int e = 1; e <= model.xyz_edges.count(); e++) {
        const kordo_curve *curve = model.edge_curve_refs[e].curve;
        if (model.xyz_edges[e] && model.xyz_edges[e]->id == e)
            TRY(add_tracks(mapping, model, e));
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
    std::sort(mapping.pieces.begin(), mapping.pieces.end(), [&mapping](int a, int b) {
        const size_stretch &first = mapping.stretches[a], &second = mapping.stretches[b];
        if (first.edge_id != second.edge_id)
            return first.edge_id < second.edge_id;
        return first.part != second.part ? first.part < second.part : a < b;
    });
    if (!model.periodicity)
        return status_ok;
    TRY(share_among_classes(mapping, model.periodicity->edges_of_class,
                            [&model](int id) { return output_edge_id(model, id); }));
    return share_tracks(mapping, model);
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
