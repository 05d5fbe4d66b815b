/*
 * Carries records over by two tables, which lead from the old numbers of vertices and vertex
 * supports to the new ones. smesh_copy_begin sizes them, the caller enters each vertex that it
 * makes, and smesh_copy_locations enters the supports. Edges and elements only look things up, so
 * the vertices and their locations have to be complete before them. A support that was not copied
 * has no entry, and what stood on it loses that place.
 */
#include "patchindep/record_copy.h"

#include "run/smesh_build.h"
#include "sizing/cad_properties.h"

int smesh_copy_begin(smesh_copy &copy)
{
    // Vertices count from 1 and need an extra entry; supports count from 0.
    TRY(copy.vertices.resize(copy.from.vertices.count + 1));
    TRY(copy.supports.resize(copy.from.vertex_supports.count));
    return smesh_reserve(copy.to, copy.from.vertices.count, copy.from.edges.count, copy.from.elements.count);
}

int smesh_copy_locations(smesh_copy &copy, int vertex)
{
    const smesh_vertex &from = copy.from.vertex(vertex);
    for (int k = 0; k < from.supports.count; k++) {
        const smesh_vertex_support &support = copy.from.support(from, k);
        if (support.flags & smesh_support_set_aside)
            continue;
        TRY(smesh_vertex_add_bare_support(copy.to, copy.vertices[vertex], support.kind));
        smesh_vertex_support &made = copy.to.vertex_supports.back();
        // The whole record is taken over, so the vertex, still the old one, has to be replaced
        // after it.
        made = support;
        made.vertex = copy.vertices[vertex];
        // The count after adding is the new index plus one: the first support, at index 0, is
        // entered as 1, which leaves 0 for none.
        copy.supports[copy.from.entries(from.supports)[k]] = copy.to.vertex_supports.count;
    }
    return status_ok;
}

int smesh_copy_edge_locations(smesh_copy &copy, const smesh_edge &edge, int count, int target, int patch_tag)
{
    // The new edge may run the other way. If 4 to 9 was made as 9 to 4, the two ends of each
    // location are exchanged.
    const bool along = copy.to.edge(target).vertices[0] == copy.vertices[edge.vertices[0]];
    for (int k = 0; k < count; k++) {
        const smesh_edge_support &support = copy.from.support(edge, k);
        int ends[2], tag = patch_tag;
        for (int i = 0; i < 2; i++) {
            const int end = support.ends[along ? i : 1 - i];
            ends[i] = end == smesh_no_support ? end : copy.supports[end] - 1;
        }
        // An end that was not copied comes out as 0 - 1, below any index.
        if (ends[0] < 0 || ends[1] < 0)
            continue;
        if (support.kind == smesh_edge_on_wire) {
            TRY(smesh_edge_add_wire_support(copy.to, target, support.wire(), ends[0], ends[1]));
            continue;
        }
        if (tag) {
            int32_t is_free = 0;
            TRY(orvel_cad_edge_query_property(support.cad_edge(), cad_edge_free, &is_free));
            tag = is_free ? 0 : tag;
        }
        TRY(smesh_edge_add_curve_support(copy.to, target, support.cad_edge(), ends[0], ends[1], tag));
        copy.to.edge_supports.back().expected_elements = support.expected_elements;
    }
    return status_ok;
}

// The vertex supports of the corners of an element; those of a quadrangle stand in two triples.
static void find_places(const smesh_copy &copy, const smesh_element &element, int places[4])
{
    const smesh_element_support &first = copy.from.support(element, 0);
    std::copy_n(first.corners, 3, places);
    places[3] = element.corner_count == 4 && element.supports.count > 1
                    ? smesh_fourth_corner(first, copy.from.support(element, 1))
                    : smesh_no_support;
}

static int copy_face_location(smesh_copy &copy, int target, const smesh_element_support &support, const int (&from)[3])
{
    int corners[3];
    for (int k = 0; k < 3; k++)
        corners[k] = from[k] == smesh_no_support ? smesh_no_support : copy.supports[from[k]] - 1;
    // A support without a face is still added as an empty one, so the later ones keep their
    // position.
    return support.face ? smesh_element_add_face_support(copy.to, target, support.face->cad, corners, 0)
                        : smesh_element_add_empty_support(copy.to, target);
}

int smesh_copy_element(smesh_copy &copy, const smesh_element &element)
{
    int corners[4] = {0}, kept[4];
    for (int k = 0; k < element.corner_count; k++)
        corners[k] = copy.vertices[element.corners[k]];
    // Corners can coincide after the mapping. If 0, 1 and 3 are kept of a quadrangle, a triangle
    // is made of these.
    const int count = smesh_proper_corners(corners, element.corner_count, kept);
    if (count == 0)
        return status_ok;
    TRY(smesh_reserve(copy.to, 0, 0, 1));
    const int target = smesh_new_element(copy.to);
    smesh_element &made = copy.to.element(target);
    made.corner_count = count;
    for (int k = 0; k < count; k++)
        made.corners[k] = corners[kept[k]];
    made.tag = element.tag;
    made.periodic_id = element.periodic_id;
    set_kind(made, kind(element));
    // A quadrangle that became a triangle gets one location, on the face of its first support,
    // with the places picked by the same kept corners.
    if (count < element.corner_count && element.supports.count > 0) {
        int places[4];
        find_places(copy, element, places);
        return copy_face_location(copy, target, copy.from.support(element, 0),
                                  {places[kept[0]], places[kept[1]], places[kept[2]]});
    }
    const int known = element.setup_support_count ? std::min(element.setup_support_count, element.supports.count)
                                                  : element.supports.count; // before post-processing
    for (int k = 0; k < known; k++) {
        const smesh_element_support &support = copy.from.support(element, k);
        TRY(copy_face_location(copy, target, support, support.corners));
    }
    return status_ok;
}
