// Which end of an edge may go? Most vertices lie inside a face, where nothing holds them. On a curve they may move
// along it at most, and where curves meet only when the caller allows it.

#include "foundation/geometry.h"
#include "postprocess/operators/collapse.h"
#include "run/smesh_shape.h"
#include "sizing/cad_properties.h"

// With this tolerance the cosine must lie below -0.9999, so a curve may turn by about 0.8 degrees
// at a vertex and still pass as straight.
constexpr double straight = 1e-4; // how far the cosine of a straight angle may be from -1

// ---- Questions about edges and vertices ----

static bool has_property(orvel_cad_edge *edge, int property)
{
    int32_t present = 0;
    // A query that fails counts as the property being absent. For has_shape that means neither
    // internal nor free, so a doubtful curve is kept.
    return orvel_cad_edge_query_property(edge, property, &present) == status_ok && present;
}

// Only the first support is asked. An edge without supports, or one on a wire, has no property
// here; both tests must come before cad_edge() is used.
bool smesh_edge_has_property(const smesh &mesh, const smesh_edge &edge, int property)
{
    return edge.supports.count > 0 && mesh.support(edge, 0).kind == smesh_edge_on_curve &&
           has_property(mesh.support(edge, 0).cad_edge(), property);
}

static int id_of(const smesh_edge_support &support)
{
    int32_t id = 0;
    (void)(support.kind == smesh_edge_on_wire ? orvel_cad_wire_get_id(support.wire(), &id)
                                              : orvel_cad_edge_get_id(support.cad_edge(), &id));
    return id;
}

// Gathers in one pass what the live edges at a vertex say about holding it. Edges that the CAD
// lets disappear are left out of every number, so a vertex with such edges alone looks like one
// inside a face. The side is the edge to the other vertex, and callers read 0 as none.
smesh_held_edges smesh_find_held_edges(const smesh &mesh, int vertex, int other, int support_kind)
{
    smesh_held_edges found;
    int first_tag = 0, first_id = 0;
    bool has_id = false;
    for (const int e : multimap_items(mesh.vertex_edges, vertex)) {
        const smesh_edge &edge = mesh.edge(e);
        if (!is_live(edge) || smesh_edge_has_property(mesh, edge, cad_edge_free))
            continue;
        if (found.count++ == 0)
            first_tag = edge.tag;
        // Untagged edges take part with tag 0: tags 3 and 3 are the same, 3 and 0 are not. Once
        // false it stays false.
        found.same_tags = found.same_tags && edge.tag == first_tag;
        found.tagged += edge.tag != 0;
        if (joins(edge, vertex, other))
            found.side = e;
        // Free edges count for the number and the tags above, but neither as classified nor for
        // the objects below.
        if (kind(edge) == smesh_kind_free)
            continue;
        found.classified++;
        for (int k = 0; k < edge.supports.count && !found.several_objects; k++) {
            if (mesh.support(edge, k).kind != support_kind)
                continue;
            const int id = id_of(mesh.support(edge, k));
            // The flag has_id keeps the first id from being compared with the initial 0. The
            // stored id moves on each time, yet the loops stop at the first difference, so up to
            // there all ids were equal: 4, 4, 9 is found at 9.
            found.several_objects = has_id && id != first_id;
            first_id = id;
            has_id = true;
        }
    }
    return found;
}

bool smesh_is_removable(const smesh &mesh, int v)
{
    const int k = kind(mesh.vertex(v));
    // A vertex required on a curve is let go only while required entities are not respected.
    // Protection is tested outside the brackets and so holds free vertices as well.
    return (k == smesh_kind_free ||
            (k == smesh_kind_required_curve && !mesh.has_option(smesh_option_respect_required))) &&
           !hash_find(mesh.protected_vertices, v);
}

// ---- Tags and required entities ----

static bool is_held_by_entities(const smesh &mesh, int v, const smesh_held_edges &edges,
                                const smesh_collapse_options &options)
{
    if (edges.count == 0)
        return false;
    const bool along_required = edges.side && kind(mesh.edge(edges.side)) != smesh_kind_free;
    // With tags respected a vertex may only slide along a line of one tag: there must be an edge
    // to the kept vertex, and all tags must agree. A single unclassified edge is the end of such a
    // line, and losing it would shorten the line.
    if (options.constrained && mesh.has_option(smesh_option_respect_tags) &&
        (!edges.side || !edges.same_tags || (edges.classified == 0 && edges.count == 1)))
        return true;
    if (!mesh.has_option(smesh_option_respect_required))
        return false;
    const bool is_ghost = mesh.vertex(v).flags & smesh_vertex_ghost; // a mere cut of a required edge
    // A ghost gets past this only in the middle of a required line: exactly two classified edges,
    // and the collapse runs along a required one. With three it is held like any other vertex.
    if (edges.classified > 0 && !(is_ghost && edges.classified == 2 && along_required))
        return true;
    return !is_ghost && !options.relaxed && edges.several_objects;
}

// Whether a third vertex is joined to both ends by edges that may not become one.
static bool merges_held_edges(const smesh &mesh, int a, int b, bool by_tags)
{
    for (const int e : multimap_items(mesh.vertex_edges, a)) {
        const smesh_edge &edge = mesh.edge(e);
        if (!is_live(edge) || is_on_wire(mesh, edge) || joins(edge, a, b))
            continue;
        const int third = edge.vertices[edge.vertices[0] == a ? 1 : 0];
        // After the collapse the edge from a to the third vertex and this one would join the same
        // two vertices. 0 means there is no such edge, and nothing merges.
        const int twin = smesh_find_curve_edge(mesh, third, b);
        if (!twin)
            continue;
        const smesh_edge &other = mesh.edge(twin);
        // Both edges must be required, or both tagged, for a refusal; equal tags are refused too.
        // If only one of them is, the collapse may go on.
        if ((mesh.has_option(smesh_option_respect_required) && kind(edge) != smesh_kind_free &&
             kind(other) != smesh_kind_free) ||
            (by_tags && edge.tag != 0 && other.tag != 0))
            return true;
    }
    return false;
}

// Takes ends out of the choice and never puts one back. Each end is judged as the removed vertex,
// with the other one as the kept vertex.
static void restrict_by_entities(const smesh &mesh, const int (&ends)[2], const smesh_collapse_options &options,
                                 bool (&may_go)[2])
{
    const bool by_tags = options.constrained && mesh.has_option(smesh_option_respect_tags);
    if (!by_tags && !mesh.has_option(smesh_option_respect_required))
        return;
    for (int i = 0; i < 2; i++) {
        if (!may_go[i])
            continue;
        const smesh_held_edges edges = smesh_find_held_edges(mesh, ends[i], ends[1 - i], smesh_edge_on_curve);
        // The border of an open sheet is its shape.
        if (options.constrained && mesh.has_option(smesh_option_respect_geometry) && edges.side &&
            mesh.edge(edges.side).flags & smesh_edge_open) {
            // Shortening the border would change the sheet whichever end went, so both are refused
            // at once.
            may_go[0] = may_go[1] = false;
            return;
        }
        may_go[i] = !is_held_by_entities(mesh, ends[i], edges, options);
    }
    // The same two edges would fall together in either direction, hence both ends lose.
    if ((may_go[0] || may_go[1]) && merges_held_edges(mesh, ends[0], ends[1], by_tags))
        may_go[0] = may_go[1] = false;
}

// ---- Curves that meet ----

// Whether an edge along a side goes on beyond its end in another one: on every curve of the one the other lies too.
static bool continues(const smesh &mesh, const smesh_edge &side, const smesh_edge &next)
{
    for (int k = 0; k < side.supports.count; k++) {
        // A support that is not on a curve asks nothing of the next edge. The next edge may lie on
        // more curves: from A to A and B goes on, from A and B to A alone does not.
        bool found = mesh.support(side, k).kind != smesh_edge_on_curve;
        for (int j = 0; j < next.supports.count && !found; j++)
            found = mesh.support(next, j).kind == smesh_edge_on_curve &&
                    mesh.support(next, j).object == mesh.support(side, k).object;
        if (!found)
            return false;
    }
    return true;
}

// Tells from the edges and elements around a vertex whether its removal is a special case. A
// corner is where curves meet or end in another one; a pinned end is tied to more than a plain
// move along one curve or inside one face. In a plan, is_pinned makes smesh_carry_out merge the
// supports of the elements around the removed vertex.
smesh_end_class smesh_collapse_classify_end(const smesh &mesh, int removed, int kept)
{
    smesh_end_class end;
    int count = 0, side = 0, next = 0;
    for (const int e : multimap_items(mesh.vertex_edges, removed)) {
        if (!is_live(mesh.edge(e)))
            continue;
        count++;
        (!side && joins(mesh.edge(e), removed, kept) ? side : next) = e;
    }
    // With one edge or none no curve passes through, so the faces decide: a vertex with supports
    // on two of them is pinned.
    if (count < 2) {
        const smesh_vertex &vertex = mesh.vertex(removed);
        int faces = 0;
        for (int k = 0; k < vertex.supports.count; k++)
            faces += mesh.support(vertex, k).kind == smesh_support_face;
        end.is_pinned = faces > 1;
    } else {
        end.is_pinned = count > 2 || !side;
        // The next edge is read only when there are exactly two edges and one is the side, so it
        // is then certain to be set. Two edges without a side make a pinned end but no corner.
        end.is_corner = count > 2 || (side && !continues(mesh, mesh.edge(side), mesh.edge(next)));
    }
    // One live element whose number of supports differs from that at setup is enough to pin the
    // end, whatever the edges said.
    for (const int i : multimap_items(mesh.vertex_elements, removed))
        end.is_pinned = end.is_pinned || (is_live(mesh.element(i)) &&
                                          mesh.element(i).supports.count != mesh.element(i).setup_support_count);
    return end;
}

// ---- Geometry ----

// Whether a curve with so many faces beside it has a shape to be kept: the border of a sheet always; any other one when
// the collapse is constrained, unless the CAD lets it disappear.
static bool has_shape(orvel_cad_edge *edge, int faces, bool constrained)
{
    return (faces == 1 && !has_property(edge, cad_edge_internal)) ||
           (constrained && !has_property(edge, cad_edge_free));
}

static bool has_shape(const smesh &mesh, const smesh_edge &edge, bool constrained)
{
    // The number from setup is used because merging edges in a collapse appends to the supports,
    // and a border would then seem to have several faces.
    const int faces = edge.setup_support_count;
    return is_on_wire(mesh, edge) ? faces == 1
                                  : faces > 0 && has_shape(mesh.support(edge, 0).cad_edge(), faces, constrained);
}

static int count_curves(const smesh &mesh, const smesh_vertex &vertex)
{
    int count = 0;
    for (int k = 0; k < vertex.supports.count; k++)
        count += mesh.support(vertex, k).kind == smesh_support_edge;
    return count;
}

// Whether a vertex would leave the curves that it lies on.
static bool would_leave_curves(const smesh &mesh, const smesh_vertex &removed, const smesh_vertex &kept,
                               bool constrained)
{
    // The number of curve supports serves has_shape as the number of faces, so a vertex with just
    // one is judged as on a border. A kept vertex on any curve, even a different one, ends the
    // question here.
    const int count = count_curves(mesh, removed);
    if (count == 0 || count_curves(mesh, kept) > 0)
        return false;
    for (int k = 0; k < removed.supports.count; k++)
        if (mesh.support(removed, k).kind == smesh_support_edge &&
            has_shape(mesh.support(removed, k).edge(), count, constrained))
            return true;
    return false;
}

namespace
{

// The first two edges at an end, by which a curve passes through.
struct passage {
    int count = 0; // of all edges there
    int far[2] = {0, 0};
    void *objects[2] = {nullptr, nullptr};
    bool has_shape = false; // some edge has one

    // Objects are compared by address, and an edge without supports has a null one, so it differs
    // from an edge on a curve.
    bool joins_curves() const { return count > 1 && objects[0] != objects[1]; }
};

} // namespace

static passage find_passage(const smesh &mesh, int v, bool constrained)
{
    passage found;
    for (const int e : multimap_items(mesh.vertex_edges, v)) {
        const smesh_edge &edge = mesh.edge(e);
        if (!is_live(edge))
            continue;
        // Only the first two edges are stored, but the count and has_shape go on over all of them.
        if (found.count < 2) {
            found.far[found.count] = edge.vertices[edge.vertices[0] == v ? 1 : 0];
            found.objects[found.count] = edge.supports.count > 0 ? mesh.support(edge, 0).object : nullptr;
        }
        found.count++;
        found.has_shape = found.has_shape || has_shape(mesh, edge, constrained);
    }
    return found;
}

static bool is_straight(const smesh &mesh, int v, const passage &p)
{
    const auto at = [&](int i) -> const vec3 & { return mesh.vertex(i).xyz; };
    // Both far vertices must be filled in, so this may be asked only after joins_curves() has
    // held.
    return angle_cosine_3d(at(p.far[0]), at(v), at(p.far[1])) < straight - 1;
}

static void restrict_by_geometry(const smesh &mesh, const int (&ends)[2], const smesh_collapse_options &options,
                                 bool (&may_go)[2])
{
    const bool along_curve = smesh_find_curve_edge(mesh, ends[0], ends[1]) != 0;
    bool joins_curves[2] = {false, false}, straight_on[2] = {false, false};
    for (int i = 0; i < 2; i++) {
        const smesh_vertex &vertex = mesh.vertex(ends[i]);
        const passage p = find_passage(mesh, ends[i], options.constrained);
        if (would_leave_curves(mesh, vertex, mesh.vertex(ends[1 - i]), options.constrained))
            may_go[i] = false;
        // Both values are recorded for ghosts and for ends already refused too, since the second
        // loop looks at the opposite end.
        joins_curves[i] = p.joins_curves();
        straight_on[i] = joins_curves[i] && is_straight(mesh, ends[i], p);
        if (vertex.flags & smesh_vertex_ghost)
            continue;
        const bool is_corner = joins_curves[i] && !straight_on[i] && options.constrained && !options.relaxed;
        // On curves with a shape a vertex may go only if it has exactly two edges and the collapse
        // follows the curve. A vertex with three edges stays even then.
        if (p.has_shape && (is_corner || !(p.count == 2 && along_curve)))
            may_go[i] = false;
    }
    // Where two curves join the vertex stays, unless the other end is such a place too: then a straight one goes.
    for (int i = 0; i < 2; i++) {
        // This decides only while both ends are still free to go, so at most one is taken out. If
        // both are straight, the first goes and the second stays; if neither is, both remain
        // possible.
        if (!may_go[0] || !may_go[1] || mesh.vertex(ends[i]).flags & smesh_vertex_ghost || !joins_curves[i])
            continue;
        if (!joins_curves[1 - i])
            may_go[i] = false;
        else if (straight_on[i])
            may_go[1 - i] = false;
        else if (straight_on[1 - i])
            may_go[i] = false;
    }
}

// ---- All together ----

static bool is_near_boundary(const smesh &mesh, int v)
{
    // The vertex is a corner of its own elements, so one that lies on a curve itself counts as
    // near.
    for (const int i : multimap_items(mesh.vertex_elements, v)) {
        const smesh_element &element = mesh.element(i);
        for (int k = 0; is_live(element) && k < element.corner_count; k++)
            if (count_curves(mesh, mesh.vertex(element.corners[k])) > 0)
                return true;
    }
    return false;
}

// Narrows the caller's choice of ends step by step; a flag that is false on entry stays false.
void smesh_collapse_restrict_ends(const smesh &mesh, const int (&ends)[2], const smesh_collapse_options &options,
                                  bool (&may_go)[2])
{
    for (int i = 0; i < 2; i++)
        may_go[i] = may_go[i] && smesh_is_removable(mesh, ends[i]) &&
                    !(mesh.has_option(smesh_option_avoid_triangles_near_boundary) && is_near_boundary(mesh, ends[i]));
    if (may_go[0] || may_go[1])
        restrict_by_entities(mesh, ends, options, may_go);
    for (int i = 0; i < 2; i++)
        if (may_go[i] && !options.allow_special_ends) {
            const smesh_end_class end = smesh_collapse_classify_end(mesh, ends[i], ends[1 - i]);
            may_go[i] = !end.is_corner && !end.is_pinned;
        }
    // Geometry comes last because it may prefer one of two possible ends. Done earlier, a later
    // test could refuse the preferred end and leave none.
    if (mesh.has_option(smesh_option_respect_geometry) && (may_go[0] || may_go[1]))
        restrict_by_geometry(mesh, ends, options, may_go);
}
