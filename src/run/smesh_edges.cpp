// The edges of the result mesh: those along the curves of the meshed faces, located on every face edge there, those
// along wires, and the tagged sides of given elements.

#include "run/smesh_assembly.h"

#include "sizing/cad_properties.h"

// Visits the segments of a polyline of model points whose ends differ: their position and their two vertices.
template <class function> static int for_each_segment(const buffer<int> &points, function visit)
{
    for (int k = 0; k + 1 < points.count; k++)
        if (points[k] != points[k + 1])
            TRY(visit(k, vertex_of(points[k]), vertex_of(points[k + 1])));
    return status_ok;
}

static smesh_edge &add_edge(smesh &mesh, int p, int q, int tag)
{
    smesh_edge &edge = mesh.edge(smesh_new_edge(mesh));
    edge.vertices[0] = p;
    edge.vertices[1] = q;
    edge.tag = tag;
    return edge;
}

// Gives an edge a kind and its ends at least the same.
static void set_kind_with_ends(smesh &mesh, smesh_edge &edge, int kind)
{
    set_kind(edge, kind);
    for (const int vertex : edge.vertices)
        raise_kind(mesh.vertex(vertex), kind);
}

// The first periodic id of the edges of a curve, 0 when it has none, and whether they count backwards.
static int number_curve(assembly &a, const dcm_edge &reference, int &first, bool &reversed)
{
    first = 0;
    reversed = false;
    const periodic_mesh_classes *periodicity = a.model.periodicity.get();
    const int *edge_class = periodicity ? hash_value(periodicity->edge_class_of, reference.id) : nullptr;
    if (!edge_class)
        return status_ok;
    if (*edge_class >= a.curve_ids.count)
        TRY(a.curve_ids.resize(*edge_class + 1));
    periodic_curve_ids &ids = a.curve_ids[*edge_class];
    if (ids.first == 0) {
        ids = {a.mesh.largest_edge_id + 1, reference.direction};
        a.mesh.largest_edge_id += std::max(0, reference.points.count - 1);
    }
    first = ids.first;
    reversed = reference.direction != ids.direction;
    return status_ok;
}

// Whether some face says of its edge on a curve that it has a property.
static int query_curve(const dcm &model, int curve, int property, bool &has)
{
    has = false;
    for (const int_pair &use : multimap_items(model.curves, curve)) {
        int32_t set = 0;
        TRY(orvel_cad_edge_query_property(dcm_edge_of(model, use).cad, property, &set));
        has = has || set;
    }
    return status_ok;
}

// Adds the edges of a curve along its reference face edge.
static int add_curve_edges(assembly &a, const dcm_edge &reference)
{
    smesh &mesh = a.mesh;
    int32_t tag = 0;
    bool required = false, ridge = false;
    TRY(query_curve(a.model, reference.id, cad_edge_required, required));
    TRY(query_curve(a.model, reference.id, cad_edge_ridge, ridge));
    TRY(orvel_cad_edge_get_tag(reference.cad, &tag));
    TRY(add_tag(a, tag));
    int first_id;
    bool reversed;
    TRY(number_curve(a, reference, first_id, reversed));
    const int segments = reference.points.count - 1;
    TRY(smesh_reserve(mesh, 0, segments, 0));
    return for_each_segment(reference.points, [&](int k, int p, int q) {
        smesh_edge &edge = add_edge(mesh, p, q, tag);
        if (segments == 1)
            edge.flags |= smesh_edge_single;
        if (required)
            set_kind(edge, smesh_kind_required_curve);
        if (ridge)
            edge.flags |= smesh_edge_ridge;
        if (reference.flags & dcm_edge_required_count)
            set_kind_with_ends(mesh, edge, smesh_kind_imposed_count);
        if (first_id)
            edge.periodic_id = reversed ? first_id + segments - 1 - k : first_id + k;
        return status_ok;
    });
}

// Marks the points of an imposed discretisation as required, and the ends of the curve that it lacks as ghosts.
static int impose_curve(assembly &a, const dcm_edge &edge, int first_edge, bool &imposed)
{
    smesh &mesh = a.mesh;
    orvel_dcad_edge_discretization *discretization = nullptr;
    TRY(orvel_dcad_query_edge_discretization(a.model.dcad, edge.cad, &discretization));
    if (!discretization)
        return status_ok;
    imposed = true;
    int32_t no_first = 0, no_last = 0;
    TRY(orvel_dcad_edge_discretization_query_property(discretization, dcad_first_is_inside, &no_first));
    TRY(orvel_dcad_edge_discretization_query_property(discretization, dcad_last_is_inside, &no_last));
    const auto require = [&](int vertex, int position) {
        raise_kind(mesh.vertex(vertex), smesh_kind_required);
        int32_t tag = 0;
        if (orvel_dcad_edge_discretization_get_vertex_tag(discretization, position, &tag) != 0)
            return status_ok;
        return set_tag(a, mesh.vertex(vertex), tag);
    };
    const int last = edge.points.count - 2;
    const int shift = no_first ? 1 : 0;
    const int status = for_each_segment(edge.points, [&](int k, int p, int q) {
        if (k == 0 && no_first)
            mesh.vertex(p).flags |= smesh_vertex_ghost;
        else
            TRY(require(p, k - shift + 1));
        if (k == last && no_last)
            mesh.vertex(q).flags |= smesh_vertex_ghost;
        else if (k == last)
            TRY(require(q, k - shift + 2));
        return status_ok;
    });
    for (int i = first_edge; i <= mesh.edges.count; i++)
        set_kind(mesh.edge(i), smesh_kind_required);
    return status;
}

// Locates the edges of a curve, which begin at first_edge, on one of its face edges.
static int support_curve(assembly &a, const dcm_edge &edge, const dcm_edge &reference, int first_edge)
{
    smesh &mesh = a.mesh;
    const bool patches = mesh.has_option(smesh_option_patch_independent);
    const bool forwards = edge.direction == reference.direction;
    const int last = edge.points.count - 2;
    int current = forwards ? first_edge : mesh.edges.count;
    int start = smesh_no_support; // of p on the CAD edge
    return for_each_segment(edge.points, [&](int k, int p, int q) {
        if (current < first_edge || current > mesh.edges.count)
            return status_error; // the face edges of the curve differ in their points
        if (start == smesh_no_support) {
            TRY(smesh_assemble_cad_vertex(a, p, edge.vertex_ids[0]));
            start = mesh.vertex_supports.count;
            TRY(smesh_vertex_add_edge_support(mesh, p, edge.cad, edge.discretization.points[k].t));
        }
        const int end = mesh.vertex_supports.count;
        TRY(smesh_vertex_add_edge_support(mesh, q, edge.cad, edge.discretization.points[k + 1].t));
        const bool along = mesh.edge(current).vertices[0] == p;
        TRY(smesh_edge_add_curve_support(mesh, current, edge.cad, along ? start : end, along ? end : start,
                                         patches ? edge.hyperpatch_tag : 0));
        smesh_edge_support &support = mesh.edge_supports.back();
        support.expected_elements = edge.curve_sides;
        if (patches && edge.flags & dcm_edge_inside_hyperpatch)
            support.flags |= smesh_edge_support_inside_hyperpatch;
        current += forwards ? 1 : -1;
        start = end;
        return k == last ? smesh_assemble_cad_vertex(a, q, edge.vertex_ids[1]) : status_ok;
    });
}

// The face edge along which the edges of a curve are made, none when no face on the curve is meshed.
static const dcm_edge *find_reference(const dcm &model, int curve)
{
    for (const int_pair &use : multimap_items_of_id(model.curves, curve))
        if (is_meshed(model.faces[use.a]))
            return &dcm_edge_of(model, use);
    return nullptr;
}

static int add_curve(assembly &a, int curve)
{
    const dcm_edge *reference = find_reference(a.model, curve);
    if (!reference)
        return status_ok;
    const int first_edge = a.mesh.edges.count + 1;
    bool imposed = false;
    TRY(add_curve_edges(a, *reference));
    for (const int_pair &use : multimap_items_of_id(a.model.curves, curve)) {
        const dcm_edge &edge = dcm_edge_of(a.model, use);
        if (!is_meshed(a.model.faces[use.a]))
            continue;
        if (edge.flags & dcm_edge_imposed && !imposed)
            TRY(impose_curve(a, edge, first_edge, imposed));
        TRY(support_curve(a, edge, *reference, first_edge));
    }
    return status_ok;
}

static int add_wire_edges(assembly &a, const dcm_wire &wire)
{
    smesh &mesh = a.mesh;
    int32_t tag = 0;
    TRY(orvel_cad_wire_get_tag(wire.cad, &tag));
    TRY(add_tag(a, tag));
    orvel_dcad_wire_discretization *imposed = nullptr;
    if (wire.flags & dcm_wire_imposed)
        TRY(orvel_dcad_query_wire_discretization(a.model.dcad, wire.cad, &imposed));
    TRY(smesh_reserve(mesh, 0, std::max(0, wire.points.count - 1), 0));
    return for_each_segment(wire.points, [&](int k, int p, int q) {
        smesh_edge &edge = add_edge(mesh, p, q, tag);
        if (wire.flags & dcm_wire_required_count)
            set_kind_with_ends(mesh, edge, smesh_kind_imposed_count);
        if (wire.flags & dcm_wire_imposed)
            set_kind_with_ends(mesh, edge, smesh_kind_required);
        int32_t vertex_tag = 0;
        if (k > 0 && imposed && orvel_dcad_wire_discretization_get_vertex_tag(imposed, k + 1, &vertex_tag) == 0)
            TRY(set_tag(a, mesh.vertex(p), vertex_tag));
        return status_ok;
    });
}

// Locates the edges of a wire, which begin at first_edge.
static int support_wire(assembly &a, const dcm_wire &wire, int first_edge)
{
    smesh &mesh = a.mesh;
    const int last = wire.points.count - 2;
    int current = first_edge;
    int start = smesh_no_support; // of p on the wire
    return for_each_segment(wire.points, [&](int k, int p, int q) {
        if (start == smesh_no_support) {
            TRY(smesh_assemble_cad_vertex(a, p, wire.vertex_ids[0]));
            start = mesh.vertex_supports.count;
            TRY(smesh_vertex_add_wire_support(mesh, p, wire.cad, wire.t[k]));
        }
        const int end = mesh.vertex_supports.count;
        TRY(smesh_vertex_add_wire_support(mesh, q, wire.cad, wire.t[k + 1]));
        TRY(smesh_edge_add_wire_support(mesh, current++, wire.cad, start, end));
        start = end;
        return k == last ? smesh_assemble_cad_vertex(a, q, wire.vertex_ids[1]) : status_ok;
    });
}

// Adds the tagged sides of a given element that are no edges yet.
static int add_polygonal_edges(assembly &a, const dcm_polygonal_face &face, pair_hash &known)
{
    int32_t tags[4] = {};
    TRY(orvel_cad_polygonal_face_get_edges_tags(face.cad, tags));
    for (int k = 0; k < face.side_count; k++) {
        const int p = vertex_of(face.points[k]), q = vertex_of(face.points[(k + 1) % face.side_count]);
        if (tags[k] == 0 || hash_find(known, {p, q}))
            continue;
        TRY(hash_stored(hash_insert(known, {p, q})));
        TRY(add_tag(a, tags[k]));
        TRY(smesh_reserve(a.mesh, 0, 1, 0));
        add_edge(a.mesh, p, q, tags[k]);
    }
    return status_ok;
}

static int add_all_polygonal_edges(assembly &a)
{
    pair_hash known;
    if (a.model.polygonal_faces.empty())
        return status_ok;
    TRY(hash_resize(known, a.mesh.edges.count + 11, a.mesh.edges.count));
    for (const smesh_edge &edge : a.mesh.edges)
        TRY(hash_stored(hash_insert(known, {edge.vertices[0], edge.vertices[1]})));
    for (const dcm_polygonal_face &face : a.model.polygonal_faces)
        TRY(add_polygonal_edges(a, face, known));
    return status_ok;
}

int smesh_assemble_edges(assembly &a)
{
    for (int curve = 1; curve <= a.model.curve_count(); curve++)
        TRY(add_curve(a, curve));
    for (const dcm_wire &wire : a.model.wires) {
        const int first_edge = a.mesh.edges.count + 1;
        TRY(add_wire_edges(a, wire));
        TRY(support_wire(a, wire, first_edge));
    }
    return add_all_polygonal_edges(a);
}
