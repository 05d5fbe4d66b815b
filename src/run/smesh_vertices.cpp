// The vertices of the result mesh with their locations on the faces. Those inside a face belong to it alone and are
// filled on worker threads; those on its boundary are shared and come one after the other.

#include "run/smesh_assembly.h"

#include "foundation/thread_pool.h"
#include "sizing/process.h"

// ---- Records ----

static int take_sizes(assembly &a)
{
    if (!a.is_last_use)
        return a.mesh.sizes.copy_from(a.model.boundary_sizes);
    a.mesh.sizes.swap(a.model.boundary_sizes);
    return status_ok;
}

// Every model point becomes a vertex; one that nothing refers to stays deleted.
static int make_vertices(assembly &a)
{
    constexpr int points_at_once = 1 << 14;
    const dcm &model = a.model;
    smesh &mesh = a.mesh;
    const int count = model.point_count();
    TRY(mesh.vertices.resize_for_overwrite(count));
    TRY(take_sizes(a));
    run_in_parallel(a.threads, (count + points_at_once - 1) / points_at_once, [&](int part) {
        const int first = part * points_at_once, end = std::min(count, first + points_at_once);
        for (int point = first; point < end; point++) {
            smesh_vertex &vertex = mesh.vertices[point];
            vertex = {};
            vertex.xyz = model.xyz[point];
            vertex.flags = smesh_vertex_deleted;
            // Wires, fixed elements and whatever else no face mesher sees have the size of the point alone.
            if (mesh.sizes[point].size() == 0 && point < model.sizes.count)
                mesh.sizes[point] = model.sizes[point];
        }
    });
    const auto release = [](auto &array) {
        array.release();
        return status_ok;
    };
    return a.is_last_use ? dcm_for_each_point_array(a.model, release) : status_ok;
}

static int periodic_id_of(const assembly &a, int point)
{
    const periodic_mesh_classes *periodicity = a.model.periodicity.get();
    return periodicity && !periodicity->periodic_ids.empty() ? periodicity->periodic_ids[point] : 0;
}

// Brings the vertex of a model point to life; false when it was alive before.
static bool visit_point(assembly &a, int point, bool may_be_periodic)
{
    smesh_vertex &vertex = a.mesh.vertex(vertex_of(point));
    if (is_live(vertex))
        return false;
    vertex.flags &= ~smesh_vertex_deleted;
    if (may_be_periodic) {
        vertex.periodic_id = periodic_id_of(a, point);
        a.mesh.largest_vertex_id = std::max(a.mesh.largest_vertex_id, vertex.periodic_id);
    }
    return true;
}

// ---- Points of the CAD and its curves ----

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

static int add_embedded_points(assembly &a, const dcm_face &face)
{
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
    return status_ok;
}

// The points on the boundary of a meshed face and those embedded in it.
static int add_outer_points(assembly &a, const dcm_face &face)
{
    const bool resilient = a.model.run && a.model.run->resilient_mode;
    for (const dcm_edge &edge : face.edges) {
        TRY(add_edge_points(a, edge));
        if (!resilient)
            continue;
        if (edge.start_moved && !edge.points.empty())
            mark_moved_end(a, edge.points[0]);
        if (edge.end_moved && !edge.points.empty())
            mark_moved_end(a, edge.points.back());
    }
    TRY(add_embedded_points(a, face));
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
        const bool is_new = visit_point(a, face.points[k], false);
        smesh_vertex &vertex = a.mesh.vertex(vertex_of(face.points[k]));
        if (face.required[k] == 1)
            set_kind(vertex, smesh_kind_required);
        if (face.corners[k] == 1)
            vertex.flags |= smesh_vertex_corner;
        if (is_new || face.tags[k]) // the CAD may have given it one
            TRY(set_tag(a, vertex, face.tags[k]));
    }
    return status_ok;
}

// ---- Locations on the faces ----

// The local vertices of a face that it shares with others, or that the CAD knows: they come first.
static int outer_count(const dcm_face &face)
{
    return face.mesh->boundary_point_count + face.mesh->embedded_point_count;
}

static void set_support(assembly &a, const dcm_face &face, int k)
{
    smesh_vertex_support &support = a.mesh.vertex_supports[a.first_support[face.index] + k];
    support = {};
    support.object = face.cad;
    support.uv = face.mesh->uv[k];
    support.vertex = vertex_of(face.points[k]);
    support.kind = smesh_support_face;
}

// The vertices inside a face: the pool has their lists, of one location each, from first_list on.
static void fill_inner_vertices(assembly &a, const dcm_face &face, int first_list)
{
    const int outer = outer_count(face);
    for (int k = outer; k < face.mesh->vertex_count; k++) {
        smesh_vertex &vertex = a.mesh.vertex(vertex_of(face.points[k]));
        vertex.flags &= ~smesh_vertex_deleted;
        vertex.periodic_id = periodic_id_of(a, face.points[k]);
        vertex.supports = {first_list + k - outer, 1, 1};
        a.mesh.lists[vertex.supports.first] = a.first_support[face.index] + k;
        set_support(a, face, k);
        if (!a.model.periodicity) // else it may be the copy of a place on another face
            a.mesh.vertex_supports[a.first_support[face.index] + k].flags = smesh_support_evaluated;
    }
}

static int locate_outer_vertices(assembly &a, const dcm_face &face)
{
    constexpr int usual_count = 4; // on two faces, by an edge of each
    for (int k = 0; k < outer_count(face); k++) {
        smesh_vertex &vertex = a.mesh.vertex(vertex_of(face.points[k]));
        if (vertex.supports.capacity == 0)
            TRY(smesh_list_reserve(a.mesh, vertex.supports, usual_count));
        TRY(smesh_list_append(a.mesh, vertex.supports, a.first_support[face.index] + k));
        set_support(a, face, k);
        if (k >= face.mesh->boundary_point_count)
            raise_kind(vertex, smesh_kind_required);
    }
    return status_ok;
}

static int64_t points_on_curves(const dcm &model)
{
    int64_t points = 0;
    for (const dcm_face &face : model.faces)
        for (const dcm_edge &edge : face.edges)
            points += edge.points.count;
    return points;
}

// Makes the locations, with room for those on curves, so that these long arrays need not move as they grow.
static int make_locations(smesh &mesh, int64_t on_faces, int64_t inner, int64_t on_curves)
{
    const int64_t lists = inner + 5 * on_curves; // growing lists leave shorter ones behind
    if (on_faces + on_curves > INT32_MAX || lists > INT32_MAX)
        return status_no_memory;
    TRY(mesh.vertex_supports.reserve_exact(static_cast<int>(on_faces + on_curves)));
    TRY(mesh.edge_supports.reserve_exact(static_cast<int>(on_curves)));
    TRY(mesh.lists.reserve_exact(static_cast<int>(lists)));
    TRY(mesh.vertex_supports.resize_for_overwrite(static_cast<int>(on_faces)));
    return mesh.lists.resize_for_overwrite(static_cast<int>(inner));
}

static int locate_on_faces(assembly &a)
{
    const records<dcm_face> &faces = a.model.faces;
    smesh &mesh = a.mesh;
    buffer<int> first_list; // per face
    int64_t supports = 0, inner = 0;
    TRY(a.first_support.resize(faces.count));
    TRY(a.element_counts.resize(faces.count));
    TRY(first_list.resize(faces.count));
    for (const dcm_face &face : faces) {
        a.first_support[face.index] = static_cast<int>(supports);
        first_list[face.index] = static_cast<int>(inner);
        if (!is_meshed(face))
            continue;
        supports += face.mesh->vertex_count;
        inner += face.mesh->vertex_count - outer_count(face);
        if (supports > INT32_MAX)
            return status_no_memory;
    }
    TRY(make_locations(mesh, supports, inner, points_on_curves(a.model)));
    run_in_parallel(a.threads, faces.count, [&](int f) {
        if (!is_meshed(faces[f]))
            return;
        fill_inner_vertices(a, faces[f], first_list[f]);
        a.element_counts[f] = smesh_count_elements(faces[f]);
    });
    for (const dcm_face &face : faces) {
        if (!is_meshed(face))
            continue;
        TRY(locate_outer_vertices(a, face));
        for (int k = outer_count(face); a.model.periodicity && k < face.mesh->vertex_count; k++)
            mesh.largest_vertex_id = std::max(mesh.largest_vertex_id, periodic_id_of(a, face.points[k]));
    }
    return status_ok;
}

int smesh_assemble_cad_vertex(assembly &a, int vertex, int point_id)
{
    orvel_cad_vertex *cad_vertex = nullptr;
    TRY(orvel_cad_get_vertex(a.model.cad, point_id, &cad_vertex));
    return cad_vertex ? smesh_vertex_add_cad_vertex_support(a.mesh, vertex, cad_vertex) : status_ok;
}

// ---- All of them ----

int smesh_assemble_vertices(assembly &a)
{
    TRY(make_vertices(a));
    for (const dcm_face &face : a.model.faces)
        if (is_meshed(face))
            TRY(add_outer_points(a, face));
    TRY(locate_on_faces(a));
    for (const dcm_wire &wire : a.model.wires)
        TRY(add_wire_points(a, wire));
    for (const dcm_polygonal_face &face : a.model.polygonal_faces)
        TRY(add_polygonal_points(a, face));

    for (const dcm_face &face : a.model.faces)
        for (const dcm_face_point &embedded : face.embedded_points)
            if (is_meshed(face))
                TRY(smesh_assemble_cad_vertex(a, vertex_of(embedded.point), embedded.id));
    for (const dcm_polygonal_face &face : a.model.polygonal_faces)
        for (int k = 0; k < face.side_count; k++)
            TRY(smesh_vertex_add_bare_support(a.mesh, vertex_of(face.points[k]), smesh_support_polygonal));
    return status_ok;
}
