// The periodicities that the caller declares, read before anything is repaired. A declaration that can't be kept stays
// in its place as invalid, so that it can be reported under its number.
#include "kordo/periodicity/classes.h"
#include "kordo/periodicity/periodicity.h"
#include "kordo/periodicity/side_boxes.h"
#include "kordo/periodicity/transformations.h"

namespace
{

// What differs between declarations for faces and for edges.
struct kind_of_spec {
    owned_row<kordo_periodicity_spec> kordo_periodicity_state::*specs;
    int kordo_periodicity_state::*group_counter;
    int (*get)(orvel_cad *cad, int32_t index, int32_t *ids1, int32_t *count1, int32_t *ids2, int32_t *count2,
               orvel_cad_transformation_fn *function, void **data);
    int (*translation)(const kordo_model &model, kordo_periodicity_spec &spec, vec3 *shift);
    const char *twice, *on_both_sides;
};

constexpr kind_of_spec faces = {&kordo_periodicity_state::face_specs,
                                &kordo_periodicity_state::face_group_counter,
                                orvel_cad_get_face_multiple_periodicity,
                                kordo_face_spec_translation,
                                "Same face %ld appears several times in the same group of periodicity\n",
                                "intersection not allowed : face %ld belongs to two groups of periodic face\n"};
constexpr kind_of_spec edges = {&kordo_periodicity_state::edge_specs,
                                &kordo_periodicity_state::edge_group_counter,
                                orvel_cad_get_edge_multiple_periodicity,
                                kordo_edge_spec_translation,
                                "Same edge %ld appears several times in the same group of periodicity\n",
                                "edge %ld belongs to two groups of periodic edge\n"};

// The caller's lists, as he gave them.
struct given_ids {
    int32_t *ids[2] = {nullptr, nullptr};
    int32_t counts[2] = {0, 0};

    explicit given_ids(orvel_cad *cad)
    {
        for (int32_t *&list : ids)
            list = static_cast<int32_t *>(orvel_cad_calloc_generic_buffer(cad));
    }
    given_ids(const given_ids &) = delete;
    ~given_ids()
    {
        for (int32_t *list : ids)
            orvel_cad_free_generic_buffer(list);
    }
    bool complete() const { return ids[0] && ids[1]; }
};

// What is known of the groups while one kind is read.
struct known_groups {
    int_pair_multimap members; // id -> the specifications and sides that name it
    pair_hash pairs;           // of groups that have a valid specification, unordered
};

} // namespace

// ---- Groups ----

// Whether a set holds the first n ids of another one, and nothing else.
static bool kordo_id_set_equal(const int_set &a, int n, const int_set &b)
{
    if (b.count() != n)
        return false;
    for (int i = 1; i <= n; i++)
        if (!hash_find(b, a.key(i)))
            return false;
    return true;
}

// Identical groups share their id, in whatever order they are given: one that is known has the first id among its
// members.
static void kordo_periodicity_assign_group_ids(const owned_row<kordo_periodicity_spec> &specs,
                                               const known_groups &known, int &counter, kordo_periodicity_spec &spec)
{
    for (int side = 0; side < 2; side++) {
        const int_set &ids = spec.ids[side];
        for (const int_pair &member : multimap_items(known.members, ids.count() > 0 ? ids.key(1) : 0)) {
            const kordo_periodicity_spec &other = *specs[member.a];
            if (kordo_id_set_equal(ids, ids.count(), other.ids[member.b]))
                spec.group_ids[side] = other.group_ids[member.b];
        }
        if (spec.group_ids[side] == 0)
            spec.group_ids[side] = ++counter;
    }
}

static int enter_groups(known_groups &known, const kordo_periodicity_spec &spec, int index)
{
    for (int side = 0; side < 2; side++)
        for (int i = 1; i <= spec.ids[side].count(); i++)
            TRY(hash_stored(int_pair_multimap_insert(known.members, spec.ids[side].key(i), {index, side})));
    return spec.valid ? hash_stored(hash_insert(known.pairs, {spec.group_ids[0], spec.group_ids[1]})) : status_ok;
}

// ---- One declaration ----

// Takes over the ids of both sides, and tells whether each stands there once.
static int take_ids(const kordo_model &model, const kind_of_spec &kind, const given_ids &given,
                    kordo_periodicity_spec &spec, bool &sound)
{
    sound = true;
    for (int side = 0; side < 2; side++) {
        const int count = std::max<int>(given.counts[side], 1);
        TRY(hash_resize(spec.ids[side], count, count));
        for (int i = 0; i < given.counts[side]; i++) {
            const int id = given.ids[side][i];
            if (hash_find(spec.ids[side], id)) {
                kordo_trace(model, 20, kind.twice, id);
                sound = false;
            }
            TRY(hash_stored(hash_insert(spec.ids[side], id)));
        }
    }
    for (int i = 1; i <= spec.ids[0].count(); i++)
        if (const int id = spec.ids[0].key(i); hash_find(spec.ids[1], id)) {
            kordo_trace(model, 20, kind.on_both_sides, id);
            sound = false;
        }
    return status_ok;
}

// The maps between the sides: the caller's function or, without one, the shift between their boxes.
static int find_maps(const kordo_model &model, const kind_of_spec &kind, kordo_periodicity_spec &spec)
{
    vec3 shift;
    TRY(kind.translation(model, spec, spec.forward.function ? nullptr : &shift));
    spec.forward.affine.t = shift;
    return kordo_transformation_inverse_from_function(model, spec.forward, spec.inverse);
}

static int read_spec(kordo_model &model, const kind_of_spec &kind, int index, known_groups &known)
{
    kordo_periodicity_state &state = *model.periodicity;
    owned_row<kordo_periodicity_spec> &specs = state.*kind.specs;
    given_ids given(model.cad);
    auto spec = owned<kordo_periodicity_spec>::make();
    if (!spec || !given.complete())
        return status_no_memory;
    TRY(kind.get(model.cad, index, given.ids[0], &given.counts[0], given.ids[1], &given.counts[1],
                 &spec->forward.function, &spec->forward.data));
    bool sound = false;
    TRY(take_ids(model, kind, given, *spec, sound));
    if (!sound)
        return specs.append(std::move(spec));
    kordo_periodicity_assign_group_ids(specs, known, state.*kind.group_counter, *spec);
    if (hash_find(known.pairs, {spec->group_ids[0], spec->group_ids[1]}))
        return status_ok; // declared before
    spec->valid = find_maps(model, kind, *spec) == status_ok;
    TRY(enter_groups(known, *spec, specs.count()));
    return specs.append(std::move(spec));
}

static int read_specs(kordo_model &model, const kind_of_spec &kind, int count)
{
    constexpr int groups_of_id = 2;
    const int ids = 4 * std::max(count, 1);
    known_groups known;
    TRY(multimap_init(known.members, ids, ids, groups_of_id, groups_of_id));
    TRY(hash_resize(known.pairs, ids, count));
    for (int index = 1; index <= count; index++)
        TRY(read_spec(model, kind, index, known));
    return status_ok;
}

// ---- All of them ----

static int enter_face_positions(kordo_model &model)
{
    int_map &positions = model.periodicity->face_index_map;
    const int count = std::max(model.faces.count(), 1);
    TRY(hash_resize(positions, count, count));
    for (const kordo_face *face : model.faces) {
        int32_t id = 0;
        TRY(orvel_cad_face_get_id(face->cad_face, &id));
        TRY(hash_stored(hash_set(positions, id, face->face_id)));
    }
    return status_ok;
}

// The repairs leave alone what is named here, also where the declaration itself is not valid.
static int collect_ids(const owned_row<kordo_periodicity_spec> &specs, int_set &ids)
{
    int count = 1;
    for (const kordo_periodicity_spec *spec : specs)
        count += spec->ids[0].count() + spec->ids[1].count();
    TRY(hash_resize(ids, count, count));
    for (const kordo_periodicity_spec *spec : specs)
        for (const int_set &side : spec->ids)
            for (int i = 1; i <= side.count(); i++)
                TRY(hash_stored(hash_insert(ids, side.key(i))));
    return status_ok;
}

int kordo_read_input_periodicity(kordo_model &model)
{
    constexpr double nothing = 1e-5; // of the diagonal
    kordo_periodicity_state &state = *model.periodicity;
    state.early_stop_threshold = nothing * model.diagonal;
    state.split_count = state.tolerance_conflict_count = 0;
    TRY(enter_face_positions(model));
    TRY(read_specs(model, faces, state.face_periodicity_count));
    TRY(read_specs(model, edges, state.edge_periodicity_count));
    TRY(collect_ids(state.face_specs, state.periodic_face_ids));
    return collect_ids(state.edge_specs, state.periodic_edge_ids);
}

// ---- Classes ----

static bool are_tied(const kordo_model &model, const kordo_face &a, const kordo_face &b)
{
    const int_map &classes = model.periodicity->face_class_of_face;
    int of_a = 0, of_b = 0;
    return int_map_get(classes, a.face_id, of_a) && int_map_get(classes, b.face_id, of_b) && of_a == of_b;
}

// Which faces of two groups correspond isn't known yet. Any of them may: a link between faces that are tied already is
// left out.
static int link_groups(kordo_model &model, const kordo_periodicity_spec &spec)
{
    const kordo_face *first = kordo_periodicity_face_by_id(model, spec.ids[0].key(1));
    for (const int side : {1, 0})
        for (int i = 1; i <= spec.ids[side].count(); i++) {
            const kordo_face *face = kordo_periodicity_face_by_id(model, spec.ids[side].key(i));
            if (are_tied(model, *first, *face))
                continue;
            if (kordo_face_class_add_pair(model, first->face_id, face->face_id,
                                          side == 1 ? spec.forward : kordo_point_map{}) == status_no_memory)
                return status_no_memory;
        }
    return status_ok;
}

static bool is_between_two_faces(const kordo_periodicity_spec &spec)
{
    return spec.ids[0].count() == 1 && spec.ids[1].count() == 1;
}

// Ties two faces, unless that contradicts the declarations before. The caller's map is asked once more: one that fails
// this time makes the declaration invalid after all.
static int link_faces(kordo_model &model, kordo_periodicity_spec &spec)
{
    const int ids[2] = {spec.ids[0].key(1), spec.ids[1].key(1)};
    const kordo_face &a = *kordo_periodicity_face_by_id(model, ids[0]),
                     &b = *kordo_periodicity_face_by_id(model, ids[1]);
    const bool tied = are_tied(model, a, b);
    const int status = kordo_face_class_add_pair(model, a.face_id, b.face_id, spec.forward);
    if (status == status_error && tied)
        kordo_trace(model, 0, "The periodicity of the CAD faces with ids %ld and %ld contradicts the others\n", ids[0],
                    ids[1]);
    if (status == status_ok || status == status_no_memory || tied)
        return status;
    spec.valid = false;
    return status_ok;
}

int kordo_build_periodicity_classes(kordo_model &model)
{
    owned_row<kordo_periodicity_spec> &specs = model.periodicity->face_specs;
    TRY(kordo_periodicity_maps_new(model, 0));
    for (kordo_periodicity_spec *spec : specs)
        if (spec->valid && is_between_two_faces(*spec))
            TRY(link_faces(model, *spec));
    for (const kordo_periodicity_spec *spec : specs)
        if (spec->valid && !is_between_two_faces(*spec) && spec->ids[0].count() > 0)
            TRY(link_groups(model, *spec));
    return status_ok;
}
