// The tables of identities. A merge lets every id of one record lead to the other one, which takes over what it held.
// All that can fail comes first, so that a merge is done or nothing has changed. Records that were merged away stay in
// their table, unused: a pointer to one is stale, never dangling.
#include "kordo/core/identities.h"

#include "kordo/core/torn_points.h"

// ---- New identities ----

// Takes a record into a table under the next id; 0 when memory ran out.
template <class T> static int give_id(kordo_identities<T> &table, owned<T> record)
{
    const int id = table.count() + 1;
    if (!record || table.slots.reserve(id + 1) != status_ok || record->aliases.append(id) != status_ok)
        return 0;
    record->id = id;
    T *const place = record.get();
    if (table.made.append(std::move(record)) != status_ok)
        return 0;
    table.slots.count = id;
    table.slots[0] = nullptr;
    table.slots.data[table.slots.count++] = place;
    return id;
}

static int curve_uses(const kordo_curve &curve)
{
    return kordo_curve_is_present(&curve) ? 1 : 0;
}

int kordo_face_new_uv_point(kordo_curve &curve)
{
    auto point = owned<kordo_uv_point>::make();
    if (!point || point->edge_ids.append(curve.xyz_edge_id) != status_ok)
        return 0;
    point->use_count = curve_uses(curve);
    return give_id(curve.face->uv_points, std::move(point));
}

int kordo_model_new_xyz_vertex(const kordo_curve &curve)
{
    auto vertex = owned<kordo_xyz_vertex>::make();
    if (!vertex || !hash_insert(vertex->edge_ids, curve.xyz_edge_id) ||
        !hash_insert(vertex->face_ids, curve.face->face_id))
        return 0;
    return give_id(curve.face->model->xyz_vertices, std::move(vertex));
}

// An xyz edge with the curve or wire that it is made for.
static int give_edge_id(kordo_model &model, owned<kordo_xyz_edge> edge, const kordo_edge_curve_ref &ref)
{
    const int next = model.xyz_edges.count() + 1;
    if (model.edge_curve_refs.reserve(next + 1) != status_ok)
        return 0;
    const int id = give_id(model.xyz_edges, std::move(edge));
    if (id) {
        model.edge_curve_refs.count = id + 1;
        model.edge_curve_refs[0] = {};
        model.edge_curve_refs[id] = ref;
    }
    return id;
}

int kordo_model_new_xyz_edge(kordo_curve &curve)
{
    auto edge = owned<kordo_xyz_edge>::make();
    if (!edge || !hash_insert(edge->face_ids, curve.face->face_id))
        return 0;
    edge->use_count = curve_uses(curve);
    return give_edge_id(*curve.face->model, std::move(edge), {&curve, nullptr});
}

// ---- Merges ----

static int make_room(int_set &set, const int_set &other)
{
    return hash_reserve(set, set.count() + other.count());
}

static void take_over(int_set &set, const int_set &other)
{
    for (int id = 1; id <= other.count(); id++)
        (void)hash_insert(set, other.key(id)); // there is room
}

static int make_room(int_vector &list, const int_vector &other)
{
    return list.reserve(list.count + other.count);
}

static void take_over(int_vector &list, const int_vector &other)
{
    std::copy(other.begin(), other.end(), list.end());
    list.count += other.count;
}

// The records of two ids, the one to be kept first; false when they are one already.
template <class T> static bool choose(const kordo_identities<T> &table, int a, int b, T *&kept, T *&merged)
{
    kept = table[a];
    merged = table[b];
    if (!kept || !merged || kept == merged)
        return false;
    if (merged->aliases.count > kept->aliases.count)
        std::swap(kept, merged);
    return true;
}

// Lets the ids of a record lead to another one, and answers their number.
template <class T> static int redirect(kordo_identities<T> &table, T &kept, const T &merged)
{
    for (const int id : merged.aliases)
        table.slots[id] = &kept;
    take_over(kept.aliases, merged.aliases);
    return merged.aliases.count;
}

int kordo_face_merge_uv_points(kordo_face &face, int a, int b)
{
    kordo_uv_point *kept, *merged;
    if (!choose(face.uv_points, a, b, kept, merged) || make_room(kept->aliases, merged->aliases) != status_ok ||
        make_room(kept->edge_ids, merged->edge_ids) != status_ok)
        return 0;
    take_over(kept->edge_ids, merged->edge_ids);
    kept->use_count += merged->use_count;
    kept->flags |= merged->flags & kordo_uv_point_sticky;
    if (!kept->split_mark)
        kept->split_mark = merged->split_mark;
    return redirect(face.uv_points, *kept, *merged);
}

int kordo_model_merge_xyz_vertices(kordo_model &model, int a, int b)
{
    kordo_xyz_vertex *kept, *merged;
    if (!choose(model.xyz_vertices, a, b, kept, merged))
        return 0;
    // A point of the CAD keeps its name.
    const auto is_input_point = [&](const kordo_xyz_vertex *v) {
        return hash_find(model.vertex_input_point_map, v->id);
    };
    if (is_input_point(merged) && !is_input_point(kept))
        std::swap(kept, merged);
    if (make_room(kept->aliases, merged->aliases) != status_ok ||
        make_room(kept->edge_ids, merged->edge_ids) != status_ok ||
        make_room(kept->face_ids, merged->face_ids) != status_ok)
        return 0;
    take_over(kept->edge_ids, merged->edge_ids);
    take_over(kept->face_ids, merged->face_ids);
    return redirect(model.xyz_vertices, *kept, *merged);
}

int kordo_model_merge_xyz_edges(kordo_model &model, int a, int b)
{
    kordo_xyz_edge *kept, *merged;
    if (!choose(model.xyz_edges, a, b, kept, merged) || make_room(kept->aliases, merged->aliases) != status_ok ||
        make_room(kept->face_ids, merged->face_ids) != status_ok)
        return 0;
    take_over(kept->face_ids, merged->face_ids);
    kept->use_count += merged->use_count;
    return redirect(model.xyz_edges, *kept, *merged);
}

// ---- The other way ----

int kordo_face_dissociate_uv_point(kordo_curve &curve, int id)
{
    kordo_identities<kordo_uv_point> &table = curve.face->uv_points;
    kordo_uv_point &old = *table[id];
    if (old.aliases.count < 2)
        return 0;
    auto point = owned<kordo_uv_point>::make();
    if (!point || point->aliases.append(id) != status_ok || point->edge_ids.append(curve.xyz_edge_id) != status_ok)
        return 0;
    point->id = id;
    point->use_count = curve_uses(curve);
    kordo_uv_point *const place = point.get();
    if (table.made.append(std::move(point)) != status_ok)
        return 0;
    table.slots[id] = place;
    int_vector_remove_value(old.aliases, id);
    int_vector_remove_value(old.edge_ids, curve.xyz_edge_id);
    old.use_count -= place->use_count;
    return old.id = old.aliases[0];
}

bool kordo_face_uv_points_same_split(const kordo_face &face, int a, int b)
{
    const int mark_a = face.uv_points[a]->split_mark, mark_b = face.uv_points[b]->split_mark;
    kordo_trace(*face.model, 100, " splt # %ld %ld \n", mark_a, mark_b);
    return mark_a != 0 && mark_a == mark_b;
}

int kordo_curve_remove(kordo_curve &curve)
{
    if (!kordo_curve_is_present(&curve))
        return 0;
    kordo_uv_point &first = kordo_curve_uv_point(curve, kordo_first_end);
    kordo_uv_point &last = kordo_curve_uv_point(curve, kordo_last_end);
    kordo_trace(*curve.face->model, 100, "removing curve of face @%ld : uv points %ld-%ld (%ld-%ld)\n",
                curve.face->face_id, curve.uv_point_ids[1], curve.uv_point_ids[0], last.id, first.id);
    curve.flags |= kordo_curve_removed;
    first.use_count--;
    last.use_count--;
    return --kordo_curve_xyz_edge(curve).use_count;
}

// ---- Components ----

static void raise(uint8_t (&side_class)[4], const uint8_t (&other)[4])
{
    for (int side = 0; side < 4; side++)
        side_class[side] = std::max(side_class[side], other[side]);
}

// A component for every curve.
static int start_uv_components(kordo_face &face)
{
    face.uv_components = {};
    TRY(face.uv_components.slots.reserve(face.curves.count() + 1));
    TRY(face.uv_components.made.reserve(face.curves.count()));
    for (kordo_curve *curve : face.curves) {
        auto component = owned<kordo_uv_component>::make();
        if (!component)
            return status_no_memory;
        raise(component->side_class, curve->side_class);
        raise(component->side_class, kordo_curve_uv_point(*curve, kordo_first_end).side_class);
        raise(component->side_class, kordo_curve_uv_point(*curve, kordo_last_end).side_class);
        curve->uv_component_id = give_id(face.uv_components, std::move(component));
        if (!curve->uv_component_id)
            return status_no_memory;
    }
    return status_ok;
}

static int merge_uv_components(kordo_face &face, int a, int b)
{
    kordo_uv_component *kept, *merged;
    if (!choose(face.uv_components, a, b, kept, merged))
        return status_ok;
    TRY(make_room(kept->aliases, merged->aliases));
    raise(kept->side_class, merged->side_class);
    redirect(face.uv_components, *kept, *merged);
    return status_ok;
}

int kordo_face_build_uv_components(kordo_face &face)
{
    TRY(start_uv_components(face));
    int_map component_at; // uv point -> component
    const int n = std::max(face.curves.count(), 2);
    TRY(hash_resize(component_at, n, n));
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_present(curve))
            continue;
        for (const int end : {kordo_first_end, kordo_last_end}) {
            int other = 0;
            const int point = kordo_curve_uv_point(*curve, end).id;
            if (int_map_get(component_at, point, other))
                TRY(merge_uv_components(face, curve->uv_component_id, other));
            else
                TRY(hash_stored(hash_set(component_at, point, curve->uv_component_id)));
        }
    }
    return status_ok;
}

// ---- The first identities ----

// Notes which edge of the CAD a key stands for.
static int link_input_edge(kordo_model &model, int key, int cad_id)
{
    if (cad_id == 0)
        return status_ok;
    TRY(hash_stored(hash_set(model.edge_key_map, key, cad_id)));
    return hash_stored(hash_set(model.input_edge_key_map, cad_id, key));
}

static int number_curve(kordo_model &model, kordo_curve &curve)
{
    auto edge = owned<kordo_xyz_edge>::make();
    if (!edge)
        return status_no_memory;
    TRY(hash_stored(hash_insert(edge->face_ids, curve.face->face_id)));
    edge->use_count = curve_uses(curve);
    const int id = give_edge_id(model, std::move(edge), {&curve, nullptr});
    TRY(hash_stored(id));
    curve.xyz_edge_id = curve.edge_key = id;
    if (curve.flags & kordo_curve_point_curve)
        return status_ok;
    int32_t cad_id = 0, sid = 0, lsid = 0;
    TRY(orvel_cad_edge_get_id(curve.cad_edge, &cad_id));
    TRY(orvel_cad_edge_get_sid(curve.cad_edge, &sid));
    TRY(orvel_cad_edge_get_lsid(curve.cad_edge, &lsid));
    if (lsid != 0)
        curve.edge_key = static_cast<int>(-int64_t{lsid});
    return link_input_edge(model, curve.edge_key, sid ? sid : cad_id);
}

static int number_wire(kordo_model &model, kordo_wire &wire)
{
    auto edge = owned<kordo_xyz_edge>::make();
    if (!edge)
        return status_no_memory;
    edge->use_count = 1;
    const int id = give_edge_id(model, std::move(edge), {nullptr, &wire});
    TRY(hash_stored(id));
    wire.xyz_edge_id = id;
    int32_t cad_id = 0;
    if (wire.cad_wire)
        TRY(orvel_cad_wire_get_id(wire.cad_wire, &cad_id));
    return link_input_edge(model, id, cad_id);
}

static int count_curves(const kordo_model &model)
{
    int count = 0;
    for (const kordo_face *face : model.faces)
        count += face->curves.count();
    return count;
}

static void forget_edges(kordo_model &model)
{
    model.xyz_edges = {};
    model.edge_curve_refs = {};
    model.edge_key_map = {};
    model.input_edge_key_map = {};
}

static int start_edges(kordo_model &model)
{
    const int count = count_curves(model) + model.wires.count(), buckets = std::max(count / 2, 2);
    TRY(hash_resize(model.edge_key_map, buckets, 2 * buckets));
    TRY(hash_resize(model.input_edge_key_map, buckets, 2 * buckets));
    TRY(model.xyz_edges.slots.reserve(count + 1));
    TRY(model.xyz_edges.made.reserve(count));
    TRY(model.edge_curve_refs.reserve(count + 1));
    for (kordo_face *face : model.faces)
        for (kordo_curve *curve : face->curves)
            TRY(number_curve(model, *curve));
    for (kordo_wire *wire : model.wires)
        TRY(number_wire(model, *wire));
    return status_ok;
}

int kordo_model_number_xyz_edges(kordo_model &model)
{
    forget_edges(model);
    const int status = start_edges(model);
    if (status != status_ok)
        forget_edges(model);
    return status;
}

static void forget_vertices(kordo_model &model)
{
    model.xyz_vertices = {};
    model.vertex_input_point_map = {};
    model.input_point_vertex_map = {};
}

// A vertex for an end of a curve or wire; face 0 for a wire.
static int number_end(kordo_model &model, int edge_id, int face_id, int &vertex_id)
{
    auto vertex = owned<kordo_xyz_vertex>::make();
    if (!vertex)
        return status_no_memory;
    TRY(hash_stored(hash_insert(vertex->edge_ids, edge_id)));
    if (face_id)
        TRY(hash_stored(hash_insert(vertex->face_ids, face_id)));
    vertex_id = give_id(model.xyz_vertices, std::move(vertex));
    return hash_stored(vertex_id);
}

static bool is_real_end(const kordo_curve &curve, int end)
{
    return (curve.flags & kordo_curve_point_curve) ||
           !(curve.flags & (kordo_curve_closed_ends_identified | kordo_curve_end_artificial[end]));
}

// Numbers the real ends, or all others.
static int number_ends(kordo_model &model, bool real)
{
    for (kordo_face *face : model.faces) {
        TRY(kordo_check_interrupt_in_loop(*model.process));
        for (kordo_curve *curve : face->curves)
            for (const int end : {kordo_first_end, kordo_last_end})
                if (is_real_end(*curve, end) == real)
                    TRY(number_end(model, curve->xyz_edge_id, face->face_id, curve->xyz_vertex_ids[end]));
    }
    for (kordo_wire *wire : model.wires)
        for (const int end : {kordo_first_end, kordo_last_end})
            if (!(wire->flags & kordo_wire_end_artificial[end]) == real)
                TRY(number_end(model, wire->xyz_edge_id, 0, wire->xyz_vertex_ids[end]));
    return status_ok;
}

// Notes which points of the CAD the two ends are.
static int link_input_points(kordo_model &model, const int (&vertex_ids)[2], const int32_t (&points)[2])
{
    for (const int end : {kordo_first_end, kordo_last_end}) {
        if (points[end] == 0)
            continue;
        TRY(hash_stored(hash_set(model.vertex_input_point_map, vertex_ids[end], points[end])));
        TRY(hash_stored(hash_set(model.input_point_vertex_map, points[end], vertex_ids[end])));
    }
    return status_ok;
}

static int link_curve(kordo_model &model, const kordo_curve &curve, int number)
{
    int32_t points[2] = {0, 0};
    if (curve.flags & kordo_curve_point_curve) {
        TRY(orvel_cad_point_get_id(curve.cad_point, &points[0]));
        points[1] = points[0];
    } else {
        TRY(orvel_cad_edge_get_extremities(curve.cad_edge, &points[0], &points[1]));
        for (const int end : {kordo_first_end, kordo_last_end})
            if (!curve.samples.empty())
                points[end] = kordo_point_at(model, points[end], kordo_curve_end(curve, end).xyz);
    }
    kordo_trace(model, 100, "face (--%ld--) : %ld, edge %ld : oid1 : %ld, oid2 : %ld\n",
                curve.flags & kordo_curve_closed_ends_identified ? 1 : 0, curve.face->face_id, number, points[0],
                points[1]);
    return link_input_points(model, curve.xyz_vertex_ids, points);
}

static int link_wire(kordo_model &model, const kordo_wire &wire, int number)
{
    int32_t points[2] = {0, 0};
    if (wire.cad_wire)
        TRY(orvel_cad_wire_get_extremities(wire.cad_wire, &points[0], &points[1]));
    kordo_trace(model, 100, "wire %ld : oid1 : %ld, oid2 : %ld\n", number, points[0], points[1]);
    return link_input_points(model, wire.xyz_vertex_ids, points);
}

static int start_vertices(kordo_model &model)
{
    const int curves = count_curves(model), buckets = std::max(curves, 1);
    TRY(hash_resize(model.vertex_input_point_map, buckets, 2 * buckets));
    TRY(hash_resize(model.input_point_vertex_map, buckets, 2 * buckets));
    const int ends = 2 * (curves + model.wires.count());
    TRY(model.xyz_vertices.slots.reserve(ends + 1));
    TRY(model.xyz_vertices.made.reserve(ends));
    TRY(number_ends(model, true));
    model.initial_xyz_vertex_count = model.xyz_vertices.count();
    TRY(number_ends(model, false));
    for (const kordo_face *face : model.faces)
        for (int j = 0; j < face->curves.count(); j++)
            TRY(link_curve(model, *face->curves[j], j + 1));
    for (int w = 0; w < model.wires.count(); w++)
        TRY(link_wire(model, *model.wires[w], w + 1));
    return status_ok;
}

int kordo_model_number_xyz_vertices(kordo_model &model)
{
    forget_vertices(model);
    const int status = start_vertices(model);
    if (status != status_ok)
        forget_vertices(model);
    return status;
}

static void forget_uv_points(kordo_face &face)
{
    face.uv_points = {};
    face.uv_point_id_map = {};
}

static int start_uv_points(kordo_face &face)
{
    const int n = std::max(face.curves.count(), 1);
    TRY(hash_resize(face.uv_point_id_map, n, 2 * n));
    TRY(face.uv_points.slots.reserve(2 * n + 1));
    TRY(face.uv_points.made.reserve(2 * n));
    for (kordo_curve *curve : face.curves) {
        int32_t cad_ids[2] = {0, 0};
        if (!(curve->flags & kordo_curve_point_curve))
            TRY(orvel_cad_edge_get_uv_extremities(curve->cad_edge, &cad_ids[0], &cad_ids[1]));
        for (const int end : {kordo_first_end, kordo_last_end}) {
            const int id = curve->uv_point_ids[end] = kordo_face_new_uv_point(*curve);
            TRY(hash_stored(id));
            if (cad_ids[end] != 0)
                TRY(hash_stored(hash_set(face.uv_point_id_map, id, cad_ids[end])));
        }
    }
    return status_ok;
}

int kordo_face_build_uv_points(kordo_face &face)
{
    forget_uv_points(face);
    const int status = start_uv_points(face);
    if (status != status_ok)
        forget_uv_points(face);
    return status;
}
