// Periodicities of a CAD: the images that the user program declares between groups of faces or edges, and the pairs of
// faces, edges and points that must be meshed alike.
#include "cad.h"

// ---- Declared groups ----

static int add_group(orvel_cad *cad, core_array<cad_multiple_periodicity> orvel_cad::*groups, const int32_t *ids1,
                     int32_t count1, const int32_t *ids2, int32_t count2, orvel_cad_transformation_fn fn, void *data)
{
    // A null list is accepted if its count is 0, so a group may have an empty side.
    if (!cad || count1 < 0 || count2 < 0 || (!ids1 && count1 > 0) || (!ids2 && count2 > 0))
        return core_bad;
    // Face groups and edge groups keep their ids in this one array. They store offsets instead of
    // pointers, as the array may move when it grows. With 5 ids present and lists of 2 and 3, the
    // lists begin at 5 and 7.
    core_array<int32_t> &ids = cad->periodic_ids;
    const int32_t first1 = ids.count, first2 = first1 + count1;
    // Room for both lists is made before the group is entered. Otherwise running out of memory
    // later could leave a group whose offsets point past the stored ids. The sum is taken in 64
    // bits so that it cannot overflow.
    CORE_TRY(ids.reserve(int64_t{first1} + count1 + count2));
    CORE_TRY((cad->*groups).append({first1, count1, first2, count2, fn, data}));
    CORE_TRY(ids.append(ids1, count1));
    CORE_TRY(ids.append(ids2, count2));
    // orvel_cad_calloc_generic_buffer sizes its buffer by this.
    cad->longest_list = std::max({cad->longest_list, count1, count2});
    return core_ok;
}

static int get_group(const orvel_cad *cad, core_array<cad_multiple_periodicity> orvel_cad::*groups, int32_t index,
                     int32_t *ids1, int32_t *count1, int32_t *ids2, int32_t *count2, orvel_cad_transformation_fn *fn,
                     void **data)
{
    cad_multiple_periodicity group;
    if (!cad || cad_get_entry(cad->*groups, index, &group) != core_ok)
        return core_bad;
    // A caller may pass null for the lists to learn the counts first, and then call again with
    // arrays of that size.
    if (ids1)
        std::copy_n(cad->periodic_ids.data + group.first1, group.count1, ids1);
    if (ids2)
        std::copy_n(cad->periodic_ids.data + group.first2, group.count2, ids2);
    core_put(count1, group.count1);
    core_put(count2, group.count2);
    core_put(fn, group.transformation);
    core_put(data, group.data);
    return core_ok;
}

int orvel_cad_add_face_multiple_periodicity_with_transformation_function(orvel_cad *cad, const int32_t *ids1,
                                                                         int32_t count1, const int32_t *ids2,
                                                                         int32_t count2, orvel_cad_transformation_fn fn,
                                                                         void *data)
{
    return add_group(cad, &orvel_cad::face_groups, ids1, count1, ids2, count2, fn, data);
}

int orvel_cad_add_edge_multiple_periodicity_with_transformation_function(orvel_cad *cad, const int32_t *ids1,
                                                                         int32_t count1, const int32_t *ids2,
                                                                         int32_t count2, orvel_cad_transformation_fn fn,
                                                                         void *data)
{
    return add_group(cad, &orvel_cad::edge_groups, ids1, count1, ids2, count2, fn, data);
}

int orvel_cad_get_face_multiple_periodicity_count(orvel_cad *cad, int32_t *count)
{
    return cad ? core_get(count, cad->face_groups.count) : core_bad;
}

int orvel_cad_get_edge_multiple_periodicity_count(orvel_cad *cad, int32_t *count)
{
    return cad ? core_get(count, cad->edge_groups.count) : core_bad;
}

int orvel_cad_get_face_multiple_periodicity(orvel_cad *cad, int32_t index, int32_t *ids1, int32_t *count1,
                                            int32_t *ids2, int32_t *count2, orvel_cad_transformation_fn *fn,
                                            void **data)
{
    return get_group(cad, &orvel_cad::face_groups, index, ids1, count1, ids2, count2, fn, data);
}

int orvel_cad_get_edge_multiple_periodicity(orvel_cad *cad, int32_t index, int32_t *ids1, int32_t *count1,
                                            int32_t *ids2, int32_t *count2, orvel_cad_transformation_fn *fn,
                                            void **data)
{
    return get_group(cad, &orvel_cad::edge_groups, index, ids1, count1, ids2, count2, fn, data);
}

void *orvel_cad_calloc_generic_buffer(orvel_cad *cad)
{
    // The buffer holds the longest list declared so far, of faces or edges: 100 ids take 400
    // bytes, while 10 ids would take 40 and get 256. A longer group added later does not enlarge a
    // buffer already handed out.
    constexpr size_t least = 256; // bytes
    return cad ? orvel_calloc(std::max(least, sizeof(int32_t) * static_cast<size_t>(cad->longest_list)), 1) : nullptr;
}

void orvel_cad_free_generic_buffer(void *buffer)
{
    orvel_free(buffer);
}

// ---- Pairs by id ----

static uint64_t key_of_index(int32_t place, int32_t index)
{
    // The place fills the upper 32 bits and the index the lower ones, so different pairs never
    // share a key: place 2 with index 3 gives 0x200000003. The casts to unsigned keep a sign from
    // spreading into the upper half.
    return uint64_t{static_cast<uint32_t>(place)} << 32 | static_cast<uint32_t>(index);
}

static uint64_t mixed_key(const cad_partner &p)
{
    uint64_t key = 0;
    // The product wraps around in unsigned arithmetic, which is well defined. Different partners
    // may still end up with the same key, so add_partner compares the fields as well.
    for (const int32_t value : {p.id, p.own_side, p.partner_side, p.partner, p.orientation})
        key = (key ^ static_cast<uint32_t>(value)) * 0x9e3779b97f4a7c15u + 1;
    return key | 1; // never 0
}

// Finds a partner in two steps: the id gives its place in counts, then place and index give the
// position in partners. Indices run from 1 to the count of that id. The pointer leads into an
// array that may move when pairs are added, so callers copy what they need at once.
static const cad_partner *partner_at(const cad_id_periodicities &all, int32_t id, int32_t index)
{
    const int32_t place = all.table.find(core_key(id));
    if (place == 0 || index < 1 || index > all.counts[place - 1])
        return nullptr;
    return &all.partners[all.places.find(key_of_index(place, index)) - 1];
}

// Room must have been made. A partner that is known stays one.
static void add_partner(cad_id_periodicities &all, const cad_partner &partner)
{
    const uint64_t key = mixed_key(partner);
    const int32_t alike = all.known.find(key);
    // Entries with the same mixed key form a chain through next, which holds positions counted
    // from 1 and ends with 0. A full match anywhere on it means the pair is known, and neither
    // count nor order changes.
    for (int32_t i = alike; i != 0; i = all.partners[i - 1].next) {
        const cad_partner &p = all.partners[i - 1];
        if (p.id == partner.id && p.own_side == partner.own_side && p.partner_side == partner.partner_side &&
            p.partner == partner.partner && p.orientation == partner.orientation)
            return;
    }
    int32_t place = all.table.find(core_key(partner.id));
    // A new id gets the next free place, also counted from 1, and starts with no partners.
    if (place == 0) {
        all.counts.data[all.counts.count++] = 0;
        place = all.counts.count;
        all.table.insert(core_key(partner.id), place);
    }
    all.partners.data[all.partners.count++] = partner;
    // The index is raised as the key is built, and the position stored is counted from 1. If the
    // id at place 1 gets its second partner as the fifth entry, the key of (1, 2) leads to 5, and
    // partner_at reads partners[4].
    all.places.insert(key_of_index(place, ++all.counts[place - 1]), all.partners.count);
    // The known table keeps the first entry of a chain, and a newcomer is linked in right behind
    // it. If entry 3 led to 0 and entry 8 is new, 3 now leads to 8 and 8 to 0.
    if (alike == 0)
        all.known.insert(key, all.partners.count);
    else
        all.partners[all.partners.count - 1].next = std::exchange(all.partners[alike - 1].next, all.partners.count);
}

// Enters a pair under both ids, or under none when memory is out.
static int add_pair(cad_id_periodicities &all, int32_t side1, int32_t id1, int32_t side2, int32_t id2,
                    int32_t orientation)
{
    // Two entries and two new ids are the most that one pair can need. Everything is reserved
    // before the first entry is written, because add_partner has no way to report a failure.
    CORE_TRY(all.partners.reserve(int64_t{all.partners.count} + 2));
    CORE_TRY(all.counts.reserve(int64_t{all.counts.count} + 2));
    CORE_TRY(all.table.reserve(2));
    CORE_TRY(all.places.reserve(2));
    CORE_TRY(all.known.reserve(2));
    add_partner(all, {id1, side1, side2, id2, orientation, 0});
    // The reverse entry swaps ids and sides but keeps the orientation. For something paired with
    // itself on the same side both entries are equal, and the second is dropped as known.
    add_partner(all, {id2, side2, side1, id1, orientation, 0});
    return core_ok;
}

int orvel_cad_add_face_periodicity(orvel_cad *cad, int32_t face1, int32_t face2)
{
    // Faces have no side to tell apart, so both sides and the orientation are 0. Pairing 4 with 9
    // lists 9 under 4 and 4 under 9.
    return cad ? add_pair(cad->face_partners, 0, face1, 0, face2, 0) : core_bad;
}

int orvel_cad_add_edge_periodicity(orvel_cad *cad, int32_t face1, int32_t edge1, int32_t face2, int32_t edge2,
                                   int32_t orientation)
{
    if (!cad || orientation < -1 || orientation > 1)
        return core_bad;
    // The faces are stored as the sides, so the same two edges paired across other faces count as
    // a further partner.
    return add_pair(cad->edge_partners, face1, edge1, face2, edge2, orientation);
}

int orvel_cad_add_point_periodicity(orvel_cad *cad, int32_t edge1, int32_t point1, int32_t edge2, int32_t point2)
{
    return cad ? add_pair(cad->point_partners, edge1, point1, edge2, point2, 0) : core_bad;
}

static int get_count(const cad_id_periodicities &all, int32_t id, int32_t *count)
{
    // An id without partners has a count of 0 and is no error, whereas asking for one of its
    // partners by index gives core_bad.
    const int32_t place = all.table.find(core_key(id));
    return core_get(count, place ? all.counts[place - 1] : 0);
}

int orvel_cad_get_face_id_periodicity_count(orvel_cad *cad, int32_t id, int32_t *count)
{
    return cad ? get_count(cad->face_partners, id, count) : core_bad;
}

int orvel_cad_get_face_id_periodicity(orvel_cad *cad, int32_t id, int32_t index, int32_t *partner)
{
    const cad_partner *found = cad ? partner_at(cad->face_partners, id, index) : nullptr;
    return found ? core_get(partner, found->partner) : core_bad;
}

int orvel_cad_get_edge_id_periodicity_count(orvel_cad *cad, int32_t id, int32_t *count)
{
    return cad ? get_count(cad->edge_partners, id, count) : core_bad;
}

int orvel_cad_get_edge_id_periodicity(orvel_cad *cad, int32_t id, int32_t index, int32_t *face, int32_t *partner_face,
                                      int32_t *partner, int32_t *orientation)
{
    const cad_partner *found = cad ? partner_at(cad->edge_partners, id, index) : nullptr;
    if (!found)
        return core_bad;
    // The own side is the face on which the edge with the given id was declared for this pair; it
    // can differ from one index to the next.
    core_put(face, found->own_side);
    core_put(partner_face, found->partner_side);
    core_put(partner, found->partner);
    core_put(orientation, found->orientation);
    return core_ok;
}

int orvel_cad_get_point_id_periodicity_count(orvel_cad *cad, int32_t id, int32_t *count)
{
    return cad ? get_count(cad->point_partners, id, count) : core_bad;
}

int orvel_cad_get_point_id_periodicity(orvel_cad *cad, int32_t id, int32_t index, int32_t *edge, int32_t *partner_edge,
                                       int32_t *partner)
{
    const cad_partner *found = cad ? partner_at(cad->point_partners, id, index) : nullptr;
    if (!found)
        return core_bad;
    // For points the sides are the edges they were declared on.
    core_put(edge, found->own_side);
    core_put(partner_edge, found->partner_side);
    core_put(partner, found->partner);
    return core_ok;
}
