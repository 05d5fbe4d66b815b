/*
 * Groups faces and edges that are periodic images of one another into numbered classes and works
 * out the map between two members. A new pair starts a class, adds a member to one, joins two
 * classes or is checked against the map that its class already implies. Faces and edges take the
 * same path: look up both classes, settle which one stays, then move the members of the other over
 * with maps that start from the first member of the class that stays. The tables lie in the
 * periodicity state of the model. Edges are entered for each face they are seen from, with a
 * direction, while their maps are kept for the edge alone.
 */
#include "kordo/periodicity/classes.h"

#include "kordo/periodicity/transformations.h"

// ---- The maps of a class ----

// Those of faces or of edges. The first member of a class has none: they start from it.
template <class maps_type, class index_type> struct class_maps {
    // Each map is followed by its inverse. The index holds positions and not pointers, so it stays
    // valid when this buffer grows.
    maps_type &maps;
    index_type &index; // (class, member): from the first one; (-class, member): back
};

using const_class_maps = class_maps<const buffer<kordo_point_map>, const ordered_pair_map>;
using mutable_class_maps = class_maps<buffer<kordo_point_map>, ordered_pair_map>;

// Null is the normal answer for the first member of a class; follow() takes it as a step that
// changes nothing.
static const kordo_point_map *find_map(const const_class_maps &of, int class_id, int member)
{
    const int *i = hash_value(of.index, {class_id, member});
    return i ? &of.maps[*i] : nullptr;
}

// One map after another; null stands for none.
static int follow(const kordo_point_map *first, const kordo_point_map *second, kordo_point_map &both)
{
    if (first && second)
        return kordo_transformation_compose(*first, *second, both);
    both = first ? *first : second ? *second : kordo_point_map{};
    return status_ok;
}

// Goes from a back to the first member and from there on to b. In a class 4 with the first member
// 10, the map from 12 to 15 is the one under (-4, 12) followed by the one under (4, 15); from 10
// to 15 the first half is null and the second is taken alone.
static int map_between(const const_class_maps &of, int class_id, int a, int b, kordo_point_map &map)
{
    if (a == b) {
        map = {};
        return status_ok;
    }
    return follow(find_map(of, -class_id, a), find_map(of, class_id, b), map);
}

// Room for both maps and both index entries is made before the first entry is set, so that a
// failure cannot leave an index that points past the end of the maps. With 6 maps stored, the way
// there gets position 6 and the way back position 7.
static int set_maps(const kordo_model &model, const mutable_class_maps &of, int class_id, int member,
                    const kordo_point_map &to)
{
    kordo_point_map back;
    TRY(kordo_transformation_inverse_from_function(model, to, back));
    TRY(of.maps.reserve(of.maps.count + 2));
    TRY(hash_reserve(of.index, of.index.count() + 2));
    (void)hash_set(of.index, {class_id, member}, of.maps.count); // there is room
    (void)hash_set(of.index, {-class_id, member}, of.maps.count + 1);
    (void)of.maps.append(to);
    return of.maps.append(back);
}

// Two members that are to be in one class. That of the first one stays; the second may have none yet.
struct class_link {
    // 0 in `gone` stands for a second member without a class.
    int keep = 0, gone = 0;
    // The map leads from `from`, a member of `keep`, to `to`, a member of `gone`. Whoever swaps
    // the classes has to swap the members and faces and invert the map as well.
    int from = 0, to = 0;
    kordo_point_map map;
    int_pair faces = {}; // from which edges are seen
};

// Turns a link round when the class of its second member is the one to stay: the older one.
static int direct(const kordo_model &model, class_link &link)
{
    // The lower number is the older class, as the counters only go up. With keep 5 and gone 3, or
    // keep 0 and gone 3, class 3 stays. The callers start a class when both are 0, so `keep` is
    // not 0 afterwards.
    if (link.gone == 0 || (link.keep != 0 && link.keep < link.gone))
        return status_ok;
    const kordo_point_map map = link.map;
    std::swap(link.keep, link.gone);
    std::swap(link.from, link.to);
    std::swap(link.faces.a, link.faces.b);
    return kordo_transformation_inverse_from_function(model, map, link.map);
}

// The map between the first members of both classes.
static int map_of_first_members(const const_class_maps &of, const class_link &link, kordo_point_map &map)
{
    // The way leads from the first member of `keep` to `from`, to `to` and to the first member of
    // `gone`. A member without a class counts as its own first one, so the last step drops out.
    kordo_point_map to_second;
    TRY(follow(find_map(of, link.keep, link.from), &link.map, to_second));
    return follow(&to_second, link.gone ? find_map(of, -link.gone, link.to) : nullptr, map);
}

// Gives a member of the class that goes its maps in the one that stays.
static int move_maps(const kordo_model &model, const mutable_class_maps &of, const class_link &link,
                     const kordo_point_map &first_to_first, int member)
{
    kordo_point_map to;
    const const_class_maps known{of.maps, of.index};
    // The first member of the class that goes has no map there and gets first_to_first as it
    // stands. The result is complete before set_maps() appends, because find_map() points into the
    // buffer that grows.
    TRY(follow(&first_to_first, link.gone ? find_map(known, link.gone, member) : nullptr, to));
    return set_maps(model, of, link.keep, member, to);
}

// Copies the members out, because the callers change the table while they go through them.
template <class item>
static int collect_members(const multimap_table<int, item> &classes, int class_id, buffer<item> &members)
{
    members.clear();
    for (const item &member : multimap_items(classes, class_id))
        TRY(members.append(member));
    return status_ok;
}

// ---- Faces ----

static const_class_maps face_maps(const kordo_periodicity_state &state)
{
    return {state.face_transformations, state.face_transformation_index};
}

static int class_of_face(const kordo_periodicity_state &state, int face)
{
    int class_id = 0;
    int_map_get(state.face_class_of_face, face, class_id);
    return class_id;
}

// Both tables have to agree. Setting the class of a face replaces the old one, but its entry in
// the list of the old class is for the merge to remove.
static int enter_face(kordo_periodicity_state &state, int class_id, int face)
{
    TRY(hash_stored(hash_set(state.face_class_of_face, face, class_id)));
    return hash_stored(multimap_insert(state.faces_of_class, class_id, face));
}

// Expects a link that direct() has settled. The maps of the class that goes stay stored, so those
// of later members can still be read after earlier ones have moved.
static int kordo_face_classes_merge(kordo_model &model, const class_link &link)
{
    kordo_periodicity_state &state = *model.periodicity;
    const mutable_class_maps maps{state.face_transformations, state.face_transformation_index};
    buffer<int> members;
    kordo_point_map first_to_first;
    TRY(map_of_first_members(face_maps(state), link, first_to_first));
    if (link.gone)
        TRY(collect_members(state.faces_of_class, link.gone, members));
    else
        TRY(members.append(link.to));
    for (const int face : members) {
        TRY(move_maps(model, maps, link, first_to_first, face));
        multimap_remove(state.faces_of_class, link.gone, face);
        TRY(enter_face(state, link.keep, face));
    }
    return status_ok;
}

// Of two faces without a class, a becomes the first member of a new one, and b joins by the
// ordinary merge because `gone` is still 0. After the pairs (1, 2) and (2, 3), the pair (1, 3)
// stores nothing: its map only has to match the one from 1 to 2 to 3 within the periodic
// tolerance.
int kordo_face_class_add_pair(kordo_model &model, int a, int b, const kordo_point_map &map)
{
    kordo_periodicity_state &state = *model.periodicity;
    class_link link{class_of_face(state, a), class_of_face(state, b), a, b, map};
    if (a == b)
        return status_ok;
    if (link.keep == 0 && link.gone == 0) {
        link.keep = ++state.face_class_counter;
        TRY(enter_face(state, link.keep, a));
    }
    if (link.keep != link.gone) {
        TRY(direct(model, link));
        return kordo_face_classes_merge(model, link);
    }
    kordo_point_map known;
    bool same = false;
    TRY(map_between(face_maps(state), link.keep, a, b, known));
    TRY(kordo_transformation_compare(known, map, model.process->options.periodic_tolerance.absolute, same));
    if (same)
        return status_ok;
    kordo_trace(model, 20, "cyclic face periodicity : not allowed\n");
    return status_error;
}

// A face without a class is refused even when a and b are the same.
int kordo_face_class_map(const kordo_model &model, int a, int b, kordo_point_map &map)
{
    const kordo_periodicity_state &state = *model.periodicity;
    const int class_id = class_of_face(state, a);
    if (class_id == 0 || class_id != class_of_face(state, b))
        return status_error;
    return map_between(face_maps(state), class_id, a, b, map);
}

// ---- Edges ----

static const_class_maps edge_maps(const kordo_periodicity_state &state)
{
    return {state.edge_transformations, state.edge_transformation_index};
}

// The edge alone does not name a class, as it may be in different ones when seen from different
// faces.
static int class_of_pair(const kordo_periodicity_state &state, const int_pair &pair)
{
    const int *class_id = hash_value(state.pair_class_map, pair);
    return class_id ? *class_id : 0;
}

// A member is an edge, its face and its direction, 1 or -1. All four tables have to be kept in
// step.
static int enter_pair(kordo_periodicity_state &state, int class_id, const int_triple &member)
{
    TRY(hash_stored(hash_set(state.pair_class_map, {member.a, member.b}, class_id)));
    TRY(hash_stored(int_triple_multimap_insert(state.edge_class_members, class_id, member)));
    TRY(hash_stored(multimap_insert(state.edges_of_class, class_id, member.a)));
    return hash_stored(multimap_insert(state.classes_of_edge, member.a, class_id));
}

// The class noted for the pair is left alone, since the merge calls enter_pair() right after this,
// which sets the new one.
static void leave_class(kordo_periodicity_state &state, int class_id, const int_triple &member)
{
    multimap_remove(state.edge_class_members, class_id, member);
    multimap_remove(state.edges_of_class, class_id, member.a);
    multimap_remove(state.classes_of_edge, member.a, class_id);
}

// How a member runs in its class; 0 for none.
static int direction_in_class(const kordo_periodicity_state &state, int class_id, const int_pair &pair)
{
    for (const int direction : {1, -1})
        if (multimap_find(state.edge_class_members, class_id, {pair.a, pair.b, direction}))
            return direction;
    return 0;
}

// `turned` is -1 when the members of the class that goes run against those of the one that stays.
static int kordo_edge_classes_merge(kordo_model &model, const class_link &link, int turned)
{
    kordo_periodicity_state &state = *model.periodicity;
    const mutable_class_maps maps{state.edge_transformations, state.edge_transformation_index};
    buffer<int_triple> members;
    kordo_point_map first_to_first;
    TRY(map_of_first_members(edge_maps(state), link, first_to_first));
    if (link.gone)
        TRY(collect_members(state.edge_class_members, link.gone, members));
    else
        TRY(members.append({link.to, link.faces.b, 1}));
    // A pair without a class comes in with direction 1, so `turned` alone decides how it runs in
    // the class.
    for (const int_triple &member : members) {
        // An edge may be there already, as seen from another face.
        if (!multimap_find(state.edges_of_class, link.keep, member.a))
            TRY(move_maps(model, maps, link, first_to_first, member.a));
        leave_class(state, link.gone, member);
        TRY(enter_pair(state, link.keep, {member.a, member.b, member.c * turned}));
    }
    return status_ok;
}

// Whether the curve with an id runs as the one that stands for its edge (1) or against it (-1).
static int direction_of_id(const kordo_model &model, int edge_id)
{
    const int id = model.xyz_edges[edge_id]->id;
    const kordo_curve *curve = model.edge_curve_refs[edge_id].curve, *leader = model.edge_curve_refs[id].curve;
    return id == edge_id || !curve || !leader ? 1 : kordo_curve_compare_orientation(*curve, *leader);
}

// Outside recovery a map that differs is an error. In recovery it is only reported, and the class
// keeps the maps it has.
static int check_known_pair(kordo_model &model, const class_link &link)
{
    const kordo_periodicity_state &state = *model.periodicity;
    kordo_point_map known;
    bool same = false;
    TRY(map_between(edge_maps(state), link.keep, link.from, link.to, known));
    TRY(kordo_transformation_compare(known, link.map, model.process->options.periodic_tolerance.absolute, same));
    if (same)
        return status_ok;
    if (state.recovery_mode == 0) {
        kordo_trace(model, 20, "cyclic edge periodicity : not allowed\n");
        return status_error;
    }
    kordo_trace(model, 5, "warning, may have a cyclic periodicity\n");
    return status_ok;
}

int kordo_edge_class_add_pair(kordo_model &model, int edge_a, int face_a, int edge_b, int face_b,
                              const kordo_point_map &map, int orientation, bool adjust)
{
    kordo_periodicity_state &state = *model.periodicity;
    if (adjust)
        orientation *= direction_of_id(model, edge_a) * direction_of_id(model, edge_b);
    // Classes are kept under the id that stands for an edge, so merged ids meet in one entry. One
    // edge seen from two faces still makes two different pairs.
    const int_pair a{model.xyz_edges[edge_a]->id, face_a}, b{model.xyz_edges[edge_b]->id, face_b};
    class_link link{class_of_pair(state, a), class_of_pair(state, b), a.a, b.a, map, {face_a, face_b}};
    if (a == b)
        return status_ok;
    if (link.keep == 0 && link.gone == 0) {
        link.keep = ++state.edge_class_counter;
        TRY(enter_pair(state, link.keep, {a.a, a.b, 1}));
    }
    if (link.keep == link.gone)
        return check_known_pair(model, link);
    // Turns the direction between the two edges into one between their classes. If a runs as -1 in
    // its class, b as 1 in its own and both run the same way, the product is -1: b is entered as
    // -1, like a. The product is the same whichever class stays, so direct() may follow later.
    for (const int_pair &pair : {a, b})
        if (const int class_id = class_of_pair(state, pair))
            orientation *= direction_in_class(state, class_id, pair);
    if (orientation == 0)
        return status_error;
    TRY(direct(model, link));
    return kordo_edge_classes_merge(model, link, orientation);
}

// Both edges must be members of the class, as one without maps is taken for the first member.
int kordo_edge_class_map(const kordo_model &model, int class_id, int a, int b, kordo_point_map &map)
{
    return map_between(edge_maps(*model.periodicity), class_id, a, b, map);
}

// Pairs the piece of the first member with that of each other one, using the maps of the old
// class. Directions 1 and -1 give the orientation -1; they already refer to the edges that stand
// for their ids, hence no adjusting.
int kordo_edge_class_add_recovered_pairs(kordo_model &model, int class_id, const int_map &edge_map)
{
    buffer<int_triple> members;
    TRY(collect_members(model.periodicity->edge_class_members, class_id, members));
    int first_piece = 0;
    for (const int_triple &member : members) {
        const int_triple &first = members[0];
        int piece = 0;
        kordo_point_map map;
        // A member without a piece is an error, so the whole class has to be cut before.
        if (!int_map_get(edge_map, model.xyz_edges[member.a]->id, piece))
            return status_error;
        if (&member == &first) {
            first_piece = piece;
            continue;
        }
        TRY(kordo_edge_class_map(model, class_id, first.a, member.a, map));
        TRY(kordo_edge_class_add_pair(model, first_piece, first.b, piece, member.b, map, first.c * member.c, false));
    }
    return status_ok;
}
