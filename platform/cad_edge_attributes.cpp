// What an edge is known by, its properties and its ends.
#include "cad.h"

// ---- Identity ----

int orvel_cad_edge_set_id(orvel_cad_edge *edge, int32_t id)
{
    // The list of original ids is separate and keeps the id that the edge was made with.
    return edge ? cad_set(edge->is.id, id) : core_bad;
}

int orvel_cad_edge_get_id(orvel_cad_edge *edge, int32_t *id)
{
    return edge ? core_get(id, edge->is.id) : core_bad;
}

int orvel_cad_edge_set_uid(orvel_cad_edge *edge, uint32_t uid)
{
    return edge ? cad_set(edge->is.uid, uid) : core_bad;
}

int orvel_cad_edge_get_uid(orvel_cad_edge *edge, uint32_t *uid)
{
    return edge ? core_get(uid, edge->is.uid) : core_bad;
}

int orvel_cad_edge_set_sid(orvel_cad_edge *edge, int32_t sid)
{
    return edge ? cad_set(edge->is.sid, sid) : core_bad;
}

int orvel_cad_edge_get_sid(orvel_cad_edge *edge, int32_t *sid)
{
    return edge ? core_get(sid, edge->is.sid) : core_bad;
}

int orvel_cad_edge_set_lsid(orvel_cad_edge *edge, int32_t lsid)
{
    return edge ? cad_set(edge->is.lsid, lsid) : core_bad;
}

int orvel_cad_edge_get_lsid(orvel_cad_edge *edge, int32_t *lsid)
{
    return edge ? core_get(lsid, edge->is.lsid) : core_bad;
}

int orvel_cad_edge_reset_original_id(orvel_cad_edge *edge)
{
    if (!edge)
        return core_bad;
    // Also removes the id that put_on_face entered, so the list is empty until ids are added
    // again.
    edge->original_ids.count = 0;
    return core_ok;
}

int orvel_cad_edge_add_original_id(orvel_cad_edge *edge, int32_t id)
{
    // Ids are appended without a look at those present, so the same one can occur twice.
    return edge ? edge->original_ids.append(id) : core_bad;
}

int orvel_cad_edge_get_original_id_count(orvel_cad_edge *edge, int32_t *count)
{
    // An edge made directly on a face starts with one entry, its own id; a derived edge starts
    // with the entries of its source.
    return edge ? core_get(count, edge->original_ids.count) : core_bad;
}

int orvel_cad_edge_get_original_id(orvel_cad_edge *edge, int32_t index, int32_t *id)
{
    return edge ? cad_get_entry(edge->original_ids, index, id) : core_bad;
}

// ---- Attributes ----

int orvel_cad_edge_set_tag(orvel_cad_edge *edge, int32_t tag)
{
    return edge ? cad_set(edge->is.tag, tag) : core_bad;
}

int orvel_cad_edge_get_tag(orvel_cad_edge *edge, int32_t *tag)
{
    return edge ? core_get(tag, edge->is.tag) : core_bad;
}

int orvel_cad_edge_set_wdef(orvel_cad_edge *edge, int32_t flag)
{
    return edge ? cad_set(edge->is.well_defined, flag) : core_bad;
}

int orvel_cad_edge_get_wdef(orvel_cad_edge *edge, int32_t *flag)
{
    return edge ? core_get(flag, edge->is.well_defined) : core_bad;
}

int orvel_cad_edge_set_degenerated(orvel_cad_edge *edge, int32_t flag)
{
    // Does not touch the face's cached domain: make_segments leaves out edges by the internal
    // property alone, not by this flag.
    return edge ? cad_set(edge->is.degenerated, flag) : core_bad;
}

int orvel_cad_edge_get_degenerated(orvel_cad_edge *edge, int32_t *flag)
{
    return edge ? core_get(flag, edge->is.degenerated) : core_bad;
}

int orvel_cad_edge_set_from_tesselation(orvel_cad_edge *edge, int32_t flag)
{
    return edge ? cad_set(edge->is.from_tessellation, flag) : core_bad;
}

int orvel_cad_edge_get_from_tesselation(orvel_cad_edge *edge, int32_t *flag)
{
    return edge ? core_get(flag, edge->is.from_tessellation) : core_bad;
}

int orvel_cad_edge_set_orientation(orvel_cad_edge *edge, int32_t orientation)
{
    // Only -1, 0 and 1 are accepted; for anything else the call fails and the old value stays.
    return edge && orientation >= -1 && orientation <= 1 ? cad_set(edge->is.orientation, orientation) : core_bad;
}

int orvel_cad_edge_get_orientation(orvel_cad_edge *edge, int32_t *orientation)
{
    return edge ? core_get(orientation, edge->is.orientation) : core_bad;
}

int orvel_cad_edge_set_coorientation(orvel_cad_edge *edge, int32_t coorientation)
{
    // Same range as the orientation, but stored on its own; setting one does not change the other.
    return edge && coorientation >= -1 && coorientation <= 1 ? cad_set(edge->is.coorientation, coorientation)
                                                             : core_bad;
}

int orvel_cad_edge_get_coorientation(orvel_cad_edge *edge, int32_t *coorientation)
{
    return edge ? core_get(coorientation, edge->is.coorientation) : core_bad;
}

static int set_properties(orvel_cad_edge *edge, int32_t properties)
{
    // Exclusive or leaves just the bits that differ: 5 to 4 gives 1. Setting a bit that is already
    // set gives 0, and the cached domain is kept.
    const int32_t changed = edge->is.properties ^ properties;
    edge->is.properties = properties;
    // Internal edges are left out of the bounding polygon, so a change of this bit adds or removes
    // a boundary. An edge without an owner is in no face's list and has no domain to drop; its
    // `face` may even be null. The new value is stored first, so a rebuilt domain sees it.
    if ((changed & cad_edge_internal) && edge->node.owner)
        cad_border_changed(edge->face);
    return core_ok;
}

int orvel_cad_edge_set_property(orvel_cad_edge *edge, int32_t property)
{
    // One property per call: a combined value such as 6, which has two bits, is refused. The other
    // bits are kept, so adding 1 to 4 gives 5.
    return edge && is_single_bit(property) ? set_properties(edge, edge->is.properties | property) : core_bad;
}

int orvel_cad_edge_unset_property(orvel_cad_edge *edge, int32_t property)
{
    // Clears the one bit and keeps the rest: taking 4 from 5 leaves 1. Going through
    // set_properties makes an edge that stops being internal bound its face again.
    return edge && is_single_bit(property) ? set_properties(edge, edge->is.properties & ~property) : core_bad;
}

int orvel_cad_edge_query_property(orvel_cad_edge *edge, int32_t property, int32_t *present)
{
    // The comparison turns the bit into 0 or 1, so asking for property 4 gives 1 and not 4.
    return edge && is_single_bit(property) ? core_get(present, (edge->is.properties & property) != 0) : core_bad;
}

// ---- Extremities ----

int orvel_cad_edge_set_extremities(orvel_cad_edge *edge, int32_t first, int32_t last)
{
    return edge ? cad_set_ends(edge->is.ends, first, last) : core_bad;
}

int orvel_cad_edge_get_extremities(orvel_cad_edge *edge, int32_t *first, int32_t *last)
{
    return edge ? cad_get_ends(edge->is.ends, first, last) : core_bad;
}

int orvel_cad_edge_set_uv_extremities(orvel_cad_edge *edge, int32_t first, int32_t last)
{
    // Kept apart from the extremities above; setting one pair leaves the other as it was.
    return edge ? cad_set_ends(edge->is.uv_ends, first, last) : core_bad;
}

int orvel_cad_edge_get_uv_extremities(orvel_cad_edge *edge, int32_t *first, int32_t *last)
{
    return edge ? cad_get_ends(edge->is.uv_ends, first, last) : core_bad;
}

int orvel_cad_edge_set_extremities_tag(orvel_cad_edge *edge, int32_t first, int32_t last)
{
    return edge ? cad_set_ends(edge->is.end_tags, first, last) : core_bad;
}

int orvel_cad_edge_get_extremities_tag(orvel_cad_edge *edge, int32_t *first, int32_t *last)
{
    return edge ? cad_get_ends(edge->is.end_tags, first, last) : core_bad;
}

int orvel_cad_edge_set_extremities_required_property(orvel_cad_edge *edge, int32_t first, int32_t last)
{
    // The required, corner and artificial pairs are written through cad_set_end_flags, unlike the
    // ids and tags of the ends, but are read back through the same cad_get_ends.
    return edge ? cad_set_end_flags(edge->is.end_required, first, last) : core_bad;
}

int orvel_cad_edge_get_extremities_required_property(orvel_cad_edge *edge, int32_t *first, int32_t *last)
{
    return edge ? cad_get_ends(edge->is.end_required, first, last) : core_bad;
}

int orvel_cad_edge_set_extremities_corner_property(orvel_cad_edge *edge, int32_t first, int32_t last)
{
    return edge ? cad_set_end_flags(edge->is.end_corner, first, last) : core_bad;
}

int orvel_cad_edge_get_extremities_corner_property(orvel_cad_edge *edge, int32_t *first, int32_t *last)
{
    return edge ? cad_get_ends(edge->is.end_corner, first, last) : core_bad;
}

int orvel_cad_edge_set_extremities_artificial_property(orvel_cad_edge *edge, int32_t first, int32_t last)
{
    return edge ? cad_set_end_flags(edge->is.end_artificial, first, last) : core_bad;
}

int orvel_cad_edge_get_extremities_artificial_property(orvel_cad_edge *edge, int32_t *first, int32_t *last)
{
    return edge ? cad_get_ends(edge->is.end_artificial, first, last) : core_bad;
}

// ---- Discrete definition ----

int orvel_cad_edge_set_discrete_definition(orvel_cad_edge *edge, int32_t count, const int32_t *vertices)
{
    // Two vertices are the least, one for each end. An empty list is refused too, so this call
    // cannot remove a definition.
    if (!edge || count < 2 || !vertices)
        return core_bad;
    // The copy is filled before the swap, so when memory runs out the old definition stays whole.
    // It also lets `vertices` point into the edge's own list, as handed out by the getter. The old
    // list goes with `copy` on return.
    core_array<int32_t> copy;
    CORE_TRY(copy.append(vertices, count));
    edge->discrete_vertices.swap(copy);
    return core_ok;
}

int orvel_cad_edge_has_discrete_definition(orvel_cad_edge *edge, int32_t *flag)
{
    return edge ? core_get(flag, edge->discrete_vertices.count > 0) : core_bad;
}

int orvel_cad_edge_get_discrete_definition(orvel_cad_edge *edge, int32_t *count, const int32_t **vertices)
{
    // Having no definition is a failure here, and the outputs are left untouched;
    // orvel_cad_edge_has_discrete_definition tells the cases apart beforehand.
    if (!edge || edge->discrete_vertices.count == 0)
        return core_bad;
    core_put(count, edge->discrete_vertices.count);
    // Points into the edge's own list, so it is valid only until the definition is set again or
    // the edge is freed.
    core_put(vertices, edge->discrete_vertices.data);
    return core_ok;
}
