// Moves single vertices and second-order nodes, with and without a check of the elements around them.
//
// All tests but that of the intersections look at copies of the elements' points: a refused move has changed nothing.

#include "postprocess/operators/vertex_move.h"

#include "foundation/geometry.h"
#include "postprocess/crossings/intersection.h"
#include "postprocess/second_order/jacobian.h"
#include "postprocess/surface/normals.h"
#include "run/smesh_shape.h"

constexpr double least_turn_cosine = 0.3; // of any normal, whatever the caller allows
constexpr double flat_cosine = 1 - 1e-12; // between normals of one plane

// ---- Second-order elements and the length of the move ----

namespace
{

struct vertex_move {
    smesh &mesh;
    int vertex;
    const vec3 &target;
    const smesh_move_options &options;
    double shortest2 = INFINITY; // squared side at the vertex, or under the node

    void take_side(const vec3 &a, const vec3 &b) { shortest2 = std::min(shortest2, length2(b - a)); }
};

} // namespace

// Whether an element around the corner would fold.
static bool folds_at_corner(vertex_move &m)
{
    for (const int i : multimap_items(m.mesh.vertex_elements, m.vertex)) {
        const smesh_element &element = m.mesh.element(i);
        if (!is_live(element))
            continue;
        const int k = corner_of(element, m.vertex);
        smesh_element_points points = smesh_get_element_points(m.mesh, element);
        m.take_side(points.corners[k], points.corners[element.next(k)]);
        m.take_side(points.corners[k], points.corners[element.previous(k)]);
        points.corners[k] = m.target;
        if (element.flags & smesh_element_second_order && !smesh_jacobian_of(m.mesh, points).valid)
            return true;
    }
    return false;
}

// Whether an element that has the vertex as a node would fold.
static bool folds_at_node(vertex_move &m)
{
    if (!(m.mesh.vertex(m.vertex).flags & smesh_vertex_second_order) || m.mesh.node_elements.chain_count() == 0)
        return false;
    for (const int i : multimap_items(m.mesh.node_elements, m.vertex)) {
        const smesh_element &element = m.mesh.element(i);
        const int n = element.corner_count, nodes = n == 3 ? 3 : 5;
        const smesh_nodes &all = m.mesh.nodes(element);
        const int k = static_cast<int>(std::find(all.begin(), all.begin() + nodes, m.vertex) - all.begin());
        if (!is_live(element) || k == nodes)
            continue;
        smesh_element_points points = smesh_get_element_points(m.mesh, element);
        if (k < n)
            m.take_side(points.corners[k], points.corners[element.next(k)]);
        for (int j = 0; k == n && j < 2; j++) // a centre lies on the diagonals
            m.take_side(points.corners[j], points.corners[j + 2]);
        points.nodes[k] = m.target;
        if (!smesh_jacobian_of(m.mesh, points).valid)
            return true;
    }
    return false;
}

static bool is_too_long(const vertex_move &m)
{
    const double step = m.options.step_factor;
    return step != 0 && length2(m.target - m.mesh.vertex(m.vertex).xyz) > step * step * m.shortest2;
}

// ---- The shape of the elements around ----

static bool normal_of(const smesh_element_points &points, vec3 &normal)
{
    const vec3 *p = points.corners;
    return points.corner_count == 3 ? smesh_triangle_normal(p[0], p[1], p[2], normal)
                                    : smesh_quadrangle_normal(p[0], p[1], p[2], p[3], normal);
}

static bool keeps_shape(const vertex_move &m)
{
    double old_least = 2, old_most = 0, new_least = 2, new_most = 0, cosine = 1;
    for (const int i : multimap_items(m.mesh.vertex_elements, m.vertex)) {
        const smesh_element &element = m.mesh.element(i);
        if (!is_live(element))
            continue;
        smesh_element_points points = smesh_get_element_points(m.mesh, element);
        vec3 before, after;
        const bool had_normal = normal_of(points, before);
        points.corners[corner_of(element, m.vertex)] = m.target;
        if (had_normal && !normal_of(points, after))
            return false;
        cosine = std::min(cosine, had_normal ? dot(before, after) : 1);
        const double quality = smesh_corners_quality(points.corners, points.corner_count);
        old_least = std::min<double>(old_least, element.quality);
        old_most = std::max<double>(old_most, element.quality);
        new_least = std::min(new_least, quality);
        new_most = std::max(new_most, quality);
    }
    return cosine >= std::max(least_turn_cosine, m.options.min_cosine) &&
           new_least >= m.options.min_factor * old_least && new_most >= m.options.max_factor * old_most;
}

// ---- The move ----

int smesh_put_vertex(smesh &mesh, int vertex, const vec3 &xyz)
{
    mesh.vertex(vertex).xyz = xyz;
    int status = status_ok;
    for (const int i : multimap_items(mesh.vertex_elements, vertex)) {
        if (!is_live(mesh.element(i)))
            continue;
        smesh_element_update_quality(mesh, i);
        if (const int failed = smesh_grid_update_element(mesh, i); failed != status_ok)
            status = failed; // the others still need their normals
    }
    for (const int i : multimap_items(mesh.vertex_edges, vertex))
        if (status == status_ok && is_live(mesh.edge(i)))
            status = smesh_grid_update_edge(mesh, i);
    return status;
}

// How many triangles and wire edges the triangles around a vertex meet.
static int count_intersections(const smesh &mesh, int vertex)
{
    int count = 0;
    for (const int i : multimap_items(mesh.vertex_elements, vertex)) {
        const smesh_element &element = mesh.element(i);
        if (!is_live(element) || element.corner_count != 3)
            continue;
        vec3 min, max;
        smesh_element_bbox(mesh, element, min, max);
        smesh_grid_walk walk(mesh, min, max);
        while (walk.next())
            count += (walk.item > 0 ? smesh_triangles_intersect(mesh, element, mesh.element(walk.item))
                                    : smesh_triangle_edge_intersect(mesh, element, mesh.edge(-walk.item))) != 0;
    }
    return count;
}

int smesh_move_vertex(smesh &mesh, int vertex, const vec3 &target, const smesh_move_options &options, bool &moved)
{
    moved = false;
    vertex_move m{mesh, vertex, target, options};
    if ((options.step_factor != 0 || mesh.element_order == 2) &&
        (folds_at_corner(m) || folds_at_node(m) || is_too_long(m)))
        return status_ok;
    if (!keeps_shape(m))
        return status_ok;
    if (options.check_intersections && !mesh.element_grid)
        return status_error;

    const vec3 from = mesh.vertex(vertex).xyz;
    const int before = options.check_intersections ? count_intersections(mesh, vertex) : 0;
    const int status = smesh_put_vertex(mesh, vertex, target);
    moved = status == status_ok && (!options.check_intersections || count_intersections(mesh, vertex) <= before);
    if (!moved) {
        const int restored = smesh_put_vertex(mesh, vertex, from);
        return status != status_ok ? status : restored;
    }
    mesh.vertex(vertex).flags &= ~smesh_vertex_on_original;
    for (const int i : multimap_items(mesh.vertex_elements, vertex))
        if (is_live(mesh.element(i)))
            mesh.element(i).pass_stamp = mesh.pass_stamp;
    return status_ok;
}

int smesh_move_vertex_on_wire(smesh &mesh, int vertex, const vec3 &target, double step_factor, bool &moved)
{
    double shortest = INFINITY;
    for (const int i : multimap_items(mesh.vertex_edges, vertex)) {
        const smesh_edge &edge = mesh.edge(i);
        if (is_live(edge) && edge.supports.count == 1 && mesh.support(edge, 0).kind == smesh_edge_on_wire)
            shortest =
                std::min(shortest, length(mesh.vertex(edge.vertices[1]).xyz - mesh.vertex(edge.vertices[0]).xyz));
    }
    moved = shortest * step_factor >= length(target - mesh.vertex(vertex).xyz);
    return moved ? smesh_put_vertex(mesh, vertex, target) : status_ok;
}

// ---- Without a test in space ----

// Whether the triangles of an element that have the vertex lie on `face` with area, all with the same sign of it.
static bool keeps_sense(const smesh &mesh, const smesh_element &element, int vertex, const vec2 &uv,
                        const smesh_face_info *&face, double &sense)
{
    for (int k = 0; k < element.supports.count; k++) {
        const smesh_element_support &support = mesh.support(element, k);
        if (!support.face || (face && support.face != face))
            return false;
        face = support.face;
        vec2 corners[3];
        bool has_vertex = false;
        for (int j = 0; j < 3; j++) {
            const smesh_vertex_support &at = mesh.vertex_supports[support.corners[j]];
            corners[j] = at.vertex == vertex ? uv : at.uv;
            has_vertex = has_vertex || at.vertex == vertex;
        }
        const double area = orient2d(corners[0], corners[1], corners[2]);
        if (has_vertex && (area == 0 || area * sense < 0))
            return false;
        if (has_vertex)
            sense = area > 0 ? 1 : -1;
    }
    return true;
}

bool smesh_vertex_uv_move_valid(const smesh &mesh, int vertex, const vec2 &uv, bool *planar)
{
    const smesh_face_info *face = nullptr;
    double sense = 0;
    vec3 first;
    bool is_flat = true;
    for (const int i : multimap_items(mesh.vertex_elements, vertex)) {
        const smesh_element &element = mesh.element(i);
        if (!is_live(element))
            continue;
        const bool is_first = !face;
        if (element.supports.count != element.setup_support_count ||
            !keeps_sense(mesh, element, vertex, uv, face, sense))
            return false;
        vec3 normal;
        const auto at = [&](int k) -> const vec3 & { return mesh.vertex(element.corners[k]).xyz; };
        triangle_unit_normal(at(0), at(1), at(2), normal);
        if (is_first)
            first = normal;
        is_flat = is_flat && dot(first, normal) >= flat_cosine;
    }
    if (planar)
        *planar = is_flat;
    return true;
}

int smesh_vertex_set_position(smesh &mesh, int vertex, const vec2 &uv, const vec3 &xyz)
{
    smesh_vertex &v = mesh.vertex(vertex);
    if (v.supports.count != 1)
        return status_error;
    smesh_vertex_support &support = mesh.support(v, 0);
    if (v.flags & smesh_vertex_second_order && support.kind != smesh_support_face && support.kind != smesh_support_none)
        return status_error;
    support.uv = uv;
    v.xyz = xyz;
    return status_ok;
}
