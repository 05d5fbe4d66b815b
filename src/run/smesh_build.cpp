// Assembles the result surface mesh: model point p becomes vertex p + 1; curves, wires and faces add their edges and
// elements, each with its locations on the CAD.

#include "run/smesh_build.h"

#include "sizing/cad_properties.h"
#include "sizing/process.h"

namespace
{

struct assembly {
    dcm &model;
    smesh &mesh;
    int_set tags;                 // every tag met
    buffer<char> visited;         // per model point
    buffer<int> first_support;    // per face: the vertex support of its first local point
    buffer<int> class_ids;        // per periodic edge class: its first edge id, 0 before its first curve
    buffer<int> class_directions; // per periodic edge class: the direction of its first curve
    buffer<int> element_ids;      // per periodic face class: its first element id, 0 before its first face
    int edge_ids = 0;             // periodic ids given to edges

    assembly(dcm &from, smesh &to) : model(from), mesh(to) {}
};

bool is_meshed(const dcm_face &face)
{
    return !(face.flags & dcm_face_not_meshed);
}

int vertex_of(int point)
{
    return point + 1;
}

int local_support(const assembly &a, const dcm_face &face, int local)
{
    return a.first_support[face.index] + local - 1;
}

int add_tag(assembly &a, int tag)
{
    return hash_stored(int_set_insert(a.tags, tag));
}

} // namespace

// ---- Vertices ----

// Fills the vertex of a model point; false when it was filled before.
static bool visit_point(assembly &a, int point, bool may_be_periodic)
{
    smesh_vertex &vertex = a.mesh.vertex(vertex_of(point));
    if (a.visited[point])
        return false;
    a.visited[point] = 1;
    vertex.flags &= ~smesh_vertex_deleted;
    const periodic_mesh_classes *periodicity = a.model.periodicity.get();
    if (may_be_periodic && periodicity && !periodicity->periodic_ids.empty()) {
        vertex.periodic_id = periodicity->periodic_ids[point];
        a.mesh.largest_vertex_id = std::max(a.mesh.largest_vertex_id, vertex.periodic_id);
    }
    return true;
}

static int set_tag(assembly &a, smesh_vertex &vertex, int tag)
{
    vertex.tag = tag;
    return add_tag(a, tag);
}

static int add_edge_points(assembly &a, const dcm_edge &edge)
{
    if (edge.points.empty())
        return status_ok;
    int32_t tags[2] = {0, 0}, required[2] = {0, 0}, corners[2] = {0, 0};
    TRY(orvel_cad_edge_get_extremities_tag(edge.cad, &tags[0], &tags[1]));
    TRY(orvel_cad_edge_get_extremities_required_property(edge.cad, &required[0], &required[1]));
    TRY(orvel_cad_edge_get_extremities_corner_property(edge.cad, &corners[0], &corners[1]));
    const int last = edge.points.count - 1;
    for (int k = 0; k <= last; k++) {
        if (!visit_point(a, edge.points[k], true))
            continue;
        smesh_vertex &vertex = a.mesh.vertex(vertex_of(edge.points[k]));
        if (k > 0 && k < last) {
            TRY(set_tag(a, vertex, 0));
            continue;
        }
        const int end = k == 0 ? 0 : 1;
        TRY(set_tag(a, vertex, tags[end]));
        if (required[end])
            set_kind(vertex, smesh_kind_required);
        if (corners[end] & 1)
            vertex.flags |= smesh_vertex_corner;
    }
    return status_ok;
}

static void mark_moved_end(assembly &a, int point)
{
    a.mesh.vertex(vertex_of(point)).flags |= smesh_vertex_moved;
    a.mesh.state_flags |= smesh_state_moved;
}

// The points of a face that could not be meshed belong to nothing, unless other faces have them too.
static int add_face_points(assembly &a, const dcm_face &face)
{
    if (!is_meshed(face))
        return status_ok;
    const bool resilient = a.model.run && a.model.run->flags & run_resilient;
    for (const dcm_edge &edge : face.edges) {
        TRY(add_edge_points(a, edge));
        if (!resilient)
            continue;
        if (edge.start_moved && !edge.points.empty())
            mark_moved_end(a, edge.points[0]);
        if (edge.end_moved && !edge.points.empty())
            mark_moved_end(a, edge.points.back());
    }
    for (const dcm_face_point &embedded : face.embedded_points) {
        if (!visit_point(a, embedded.point, true))
            continue;
        smesh_vertex &vertex = a.mesh.vertex(vertex_of(embedded.point));
        int32_t tag = 0, corner = 0;
        TRY(orvel_cad_point_get_tag(embedded.cad, &tag));
        TRY(orvel_cad_point_get_corner_property(embedded.cad, &corner));
        TRY(set_tag(a, vertex, tag));
        if (corner)
            vertex.flags |= smesh_vertex_corner;
    }
    if (!face.mesh)
        return status_ok;
    for (int k = face.mesh->boundary_point_count + face.mesh->embedded_point_count; k < face.mesh->vertex_count; k++)
        visit_point(a, face.points[k], true);
    return add_tag(a, 0);
}

static int add_wire_points(assembly &a, const dcm_wire &wire)
{
    int32_t tags[2] = {0, 0};
    TRY(orvel_cad_wire_get_extremities_tag(wire.cad, &tags[0], &tags[1]));
    const int last = wire.points.count - 1;
    for (int k = 0; k <= last; k++)
        if (visit_point(a, wire.points[k], false))
            TRY(set_tag(a, a.mesh.vertex(vertex_of(wire.points[k])), k == 0 ? tags[0] : k == last ? tags[1] : 0));
    return status_ok;
}

static int add_polygonal_points(assembly &a, const dcm_polygonal_face &face)
{
    for (int k = 0; k < face.side_count; k++) {
        visit_point(a, face.points[k], false);
        smesh_vertex &vertex = a.mesh.vertex(vertex_of(face.points[k]));
        if (face.required[k] == 1)
            set_kind(vertex, smesh_kind_required);
        if (face.corners[k] == 1)
            vertex.flags |= smesh_vertex_corner;
        TRY(set_tag(a, vertex, face.tags[k]));
    }
    return status_ok;
}

// Every model point becomes a vertex; one that nothing refers to stays deleted.
static int add_vertices(assembly &a)
{
    const int count = a.model.point_count();
    TRY(a.visited.resize(count));
    TRY(smesh_reserve(a.mesh, count, 0, 0));
    for (int point = 0; point < count; point++) {
        const int i = smesh_new_vertex(a.mesh);
        a.mesh.vertex(i).xyz = a.model.xyz[point];
        a.mesh.vertex(i).flags = smesh_vertex_deleted;
        // Wires, fixed elements and whatever else no face mesher sees have the size of the point alone.
        const aniso_metric &given = a.model.boundary_sizes[point];
        const bool is_given = given.size() != 0 || given.sizes[0] != 0; // as a size, or as a metric
        a.mesh.sizes[point] = is_given || point >= a.model.sizes.count ? given : a.model.sizes[point];
    }
    for (const dcm_face &face : a.model.faces)
        TRY(add_face_points(a, face));
    for (const dcm_wire &wire : a.model.wires)
        TRY(add_wire_points(a, wire));
    for (const dcm_polygonal_face &face : a.model.polygonal_faces)
        TRY(add_polygonal_points(a, face));
    return status_ok;
}

// Room for the elements, all supports and the lists that name them, so that these long arrays need not move as they
// grow.
static int reserve_records(const dcm &model, smesh &mesh)
{
    int64_t on_faces = 0, on_edges = 0, elements = model.polygonal_faces.count;
    for (const dcm_face &face : model.faces) {
        on_faces += face.points.count;
        elements += face.mesh ? face.mesh->face_element_count : 0;
        for (const dcm_edge &edge : face.edges)
            on_edges += edge.points.count;
    }
    const int64_t lists = on_faces + elements + 3 * on_edges; // lists of several entries leave a shorter one behind
    if (lists > INT32_MAX)
        return status_no_memory;
    TRY(mesh.lists.reserve(static_cast<int>(lists)));
    TRY(smesh_reserve(mesh, 0, 0, static_cast<int>(elements)));
    return smesh_reserve_supports(mesh, static_cast<int>(on_faces + on_edges), static_cast<int>(on_edges),
                                  static_cast<int>(elements));
}

// Where a CAD vertex has the id, the mesh vertex will be put there.
static int add_cad_vertex(assembly &a, int vertex, int point_id)
{
    orvel_cad_vertex *cad_vertex = nullptr;
    TRY(orvel_cad_get_vertex(a.model.cad, point_id, &cad_vertex));
    return cad_vertex ? smesh_vertex_add_cad_vertex_support(a.mesh, vertex, cad_vertex) : status_ok;
}

static int add_face_supports(assembly &a)
{
    smesh &mesh = a.mesh;
    TRY(a.first_support.resize(a.model.faces.count));
    for (const dcm_face &face : a.model.faces) {
        a.first_support[face.index] = mesh.vertex_supports.count;
        if (!is_meshed(face) || !face.mesh)
            continue;
        const dcm_face_mesh &local = *face.mesh;
        for (int k = 0; k < local.vertex_count; k++) {
            const int vertex = vertex_of(face.points[k]);
            TRY(smesh_vertex_add_face_support(mesh, vertex, face.cad, local.uv[k]));
            if (k >= local.boundary_point_count && k < local.boundary_point_count + local.embedded_point_count)
                raise_kind(mesh.vertex(vertex), smesh_kind_required);
        }
    }
    for (const dcm_face &face : a.model.faces)
        for (const dcm_face_point &embedded : face.embedded_points)
            if (is_meshed(face))
                TRY(add_cad_vertex(a, vertex_of(embedded.point), embedded.id));
    for (const dcm_polygonal_face &face : a.model.polygonal_faces)
        for (int k = 0; k < face.side_count; k++)
            TRY(smesh_vertex_add_bare_support(mesh, vertex_of(face.points[k]), smesh_support_polygonal));
    return status_ok;
}

// ---- Edges ----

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
    if (*edge_class >= a.class_ids.count) {
        TRY(a.class_ids.resize(*edge_class + 1));
        TRY(a.class_directions.resize(*edge_class + 1));
    }
    if (a.class_ids[*edge_class] == 0) {
        a.class_ids[*edge_class] = a.edge_ids + 1;
        a.class_directions[*edge_class] = reference.orientation;
        a.edge_ids += std::max(0, reference.points.count - 1);
        a.mesh.largest_edge_id = a.edge_ids;
    }
    first = a.class_ids[*edge_class];
    reversed = reference.orientation != a.class_directions[*edge_class];
    return status_ok;
}

// Adds the edges of a curve along its reference face edge.
static int add_curve_edges(assembly &a, const dcm_edge &reference)
{
    smesh &mesh = a.mesh;
    int32_t required = 0, ridge = 0, tag = 0;
    TRY(orvel_cad_edge_query_property(reference.cad, cad_edge_required, &required));
    TRY(orvel_cad_edge_query_property(reference.cad, cad_edge_ridge, &ridge));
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
    const bool patches = mesh.option_flags & smesh_option_patch_independent;
    const bool forwards = edge.orientation == reference.orientation;
    const int last = edge.points.count - 2;
    int current = forwards ? first_edge : mesh.edges.count;
    int start = smesh_no_support; // of p on the CAD edge
    return for_each_segment(edge.points, [&](int k, int p, int q) {
        if (current < first_edge || current > mesh.edges.count)
            return status_error; // the face edges of the curve differ in their points
        if (start == smesh_no_support) {
            TRY(add_cad_vertex(a, p, edge.vertex_ids[0]));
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
        return k == last ? add_cad_vertex(a, q, edge.vertex_ids[1]) : status_ok;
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
            TRY(add_cad_vertex(a, p, wire.vertex_ids[0]));
            start = mesh.vertex_supports.count;
            TRY(smesh_vertex_add_wire_support(mesh, p, wire.cad, wire.t[k]));
        }
        const int end = mesh.vertex_supports.count;
        TRY(smesh_vertex_add_wire_support(mesh, q, wire.cad, wire.t[k + 1]));
        TRY(smesh_edge_add_wire_support(mesh, current++, wire.cad, start, end));
        start = end;
        return k == last ? add_cad_vertex(a, q, wire.vertex_ids[1]) : status_ok;
    });
}

static int add_edges(assembly &a)
{
    for (int curve = 1; curve <= a.model.curve_count(); curve++)
        TRY(add_curve(a, curve));
    for (const dcm_wire &wire : a.model.wires) {
        const int first_edge = a.mesh.edges.count + 1;
        TRY(add_wire_edges(a, wire));
        TRY(support_wire(a, wire, first_edge));
    }
    return status_ok;
}

// ---- Elements ----

int smesh_proper_corners(const int vertices[4], int kind, int kept[4])
{
    const auto repeats = [&](int i, int j) { return vertices[i] == vertices[j]; };
    const auto keep = [&](int i, int j, int k) {
        kept[0] = i;
        kept[1] = j;
        kept[2] = k;
        return repeats(i, j) || repeats(j, k) || repeats(k, i) ? 0 : 3;
    };
    if (kind == 3)
        return keep(0, 1, 2);
    if (repeats(0, 1))
        return keep(0, 2, 3);
    if (repeats(1, 2) || repeats(0, 2))
        return keep(0, 1, 3);
    if (repeats(2, 3) || repeats(1, 3) || repeats(0, 3))
        return keep(0, 1, 2);
    for (int k = 0; k < 4; k++)
        kept[k] = k;
    return 4;
}

static int add_element(assembly &a, const dcm_face &face, const dcm_element &local, int tag, bool fixed)
{
    smesh &mesh = a.mesh;
    if (local.kind != 3 && local.kind != 4)
        return status_error;
    int vertices[4] = {0}, supports[4] = {0}, kept[4];
    for (int k = 0; k < local.kind; k++) {
        const int corner = local.vertices[face.orientation < 0 ? local.kind - 1 - k : k];
        vertices[k] = vertex_of(face.points[corner - 1]);
        supports[k] = local_support(a, face, corner);
    }
    const int corner_count = smesh_proper_corners(vertices, local.kind, kept);
    if (corner_count == 0)
        return status_ok;
    TRY(smesh_reserve(mesh, 0, 0, 1));
    const int i = smesh_new_element(mesh);
    smesh_element &element = mesh.element(i);
    element.corner_count = corner_count;
    element.tag = tag;
    for (int k = 0; k < corner_count; k++)
        element.corners[k] = vertices[kept[k]];
    const int first[3] = {supports[kept[0]], supports[kept[1]], supports[kept[2]]};
    TRY(smesh_element_add_face_support(mesh, i, face.cad, first, face.hyperpatch_tag));
    if (corner_count == 4) {
        const int second[3] = {supports[0], supports[2], supports[3]};
        TRY(smesh_element_add_face_support(mesh, i, face.cad, second, face.hyperpatch_tag));
        mesh.state_flags |= smesh_state_quadrangles;
    }
    if (fixed)
        set_kind(element, smesh_kind_required);
    else if (local.region == dcm_region_layer) {
        set_kind(element, smesh_kind_boundary_layer);
        for (int k = 0; k < corner_count; k++)
            raise_kind(mesh.vertex(element.corners[k]), smesh_kind_boundary_layer);
    }
    return status_ok;
}

// Gives the elements of a face, those behind `before`, the periodic ids of its class.
static int number_elements(assembly &a, const dcm_face &face, int before)
{
    smesh &mesh = a.mesh;
    const periodic_mesh_classes *periodicity = a.model.periodicity.get();
    const int *face_class = periodicity ? hash_value(periodicity->face_class_of, face.id) : nullptr;
    if (!face_class)
        return status_ok;
    if (*face_class >= a.element_ids.count)
        TRY(a.element_ids.resize(*face_class + 1));
    int &first_id = a.element_ids[*face_class];
    if (first_id == 0)
        first_id = before + 1;
    for (int i = before; i < mesh.elements.count; i++)
        mesh.elements[i].periodic_id = first_id + i - before;
    mesh.largest_element_id = std::max(mesh.largest_element_id, first_id + mesh.elements.count - before - 1);
    return status_ok;
}

static int add_face_elements(assembly &a, const dcm_face &face)
{
    int32_t tag = 0, fixed = 0;
    TRY(orvel_cad_face_get_tag(face.cad, &tag));
    TRY(orvel_cad_face_geometry_is_imposed(face.cad, &fixed));
    TRY(add_tag(a, tag));
    const int before = a.mesh.elements.count;
    for (int k = 0; k < face.mesh->face_element_count; k++)
        TRY(add_element(a, face, face.mesh->elements[k], tag, fixed));
    return number_elements(a, face, before);
}

static int add_polygonal_element(assembly &a, const dcm_polygonal_face &face)
{
    smesh &mesh = a.mesh;
    int32_t tag = 0;
    TRY(orvel_cad_polygonal_face_get_tag(face.cad, &tag));
    TRY(add_tag(a, tag));
    TRY(smesh_reserve(mesh, 0, 0, 1));
    const int i = smesh_new_element(mesh);
    smesh_element &element = mesh.element(i);
    element.tag = tag;
    element.corner_count = face.side_count;
    for (int k = 0; k < face.side_count; k++)
        element.corners[k] = vertex_of(face.points[k]);
    set_kind(element, smesh_kind_required);
    if (face.side_count == 4)
        mesh.state_flags |= smesh_state_quadrangles;
    return smesh_element_add_empty_support(mesh, i);
}

static int add_elements(assembly &a)
{
    for (const dcm_face &face : a.model.faces)
        if (is_meshed(face) && face.mesh)
            TRY(add_face_elements(a, face));
    for (const dcm_polygonal_face &face : a.model.polygonal_faces)
        TRY(add_polygonal_element(a, face));
    return status_ok;
}

// ---- The whole ----

// Every tag of the model is declared, so that a composite one made later cannot take its number.
static int make_tag_system(assembly &a)
{
    orvel_tag_system *given = nullptr;
    TRY(orvel_cad_get_tag_system(a.model.cad, &given));
    a.mesh.tags = given ? orvel_tag_system_clone(given) : orvel_tag_system_new(a.tags.count() + 11);
    if (!a.mesh.tags)
        return status_no_memory;
    a.mesh.owns_tags = true;
    for (int id = 1; !given && id <= a.tags.count(); id++)
        TRY(orvel_tag_system_add_base_tag(a.mesh.tags, a.tags.key(id)));
    return status_ok;
}

int smesh_build(dcm &model, smesh &mesh)
{
    assembly a(model, mesh);
    const int tags = 13 * model.faces.count + 11;
    TRY(int_set_resize(a.tags, tags, tags));
    TRY(add_vertices(a));
    TRY(reserve_records(model, mesh));
    TRY(add_face_supports(a));
    TRY(add_edges(a));
    TRY(add_elements(a));
    return make_tag_system(a);
}
