// Puts a node on every side and in every quadrangle, on the CAD. A side between two elements has one node, which the
// second element takes from the first. Where the CAD gives no place, the node lies on the straight side.

#include "postprocess/second_order/second_order.h"

#include "foundation/surface_inverse.h"
#include "postprocess/operators/collapse.h"
#include "postprocess/operators/edge_split.h"
#include "postprocess/operators/placement.h"
#include "postprocess/passes.h"
#include "postprocess/second_order/jacobian.h"
#include "run/smesh_export.h"
#include "run/smesh_shape.h"
#include "sizing/cad_properties.h"

constexpr double side_tolerance = 0.02; // of the ratio of distances that makes the middle of a side
constexpr double wire_tolerance = 0.05;
constexpr int centre_samples = 10; // along each side of half a quadrangle

static int node_count(const smesh_element &element)
{
    return element.corner_count == 3 ? 3 : 5;
}

// ---- Straight nodes ----

namespace
{

struct node_side {
    int a, b, node;
};

} // namespace

static bool have_ids(const smesh &mesh, const node_side &side, int id_a, int id_b)
{
    const int a = mesh.vertex(side.a).periodic_id, b = mesh.vertex(side.b).periodic_id;
    return (a == id_a && b == id_b) || (a == id_b && b == id_a);
}

// The side itself, then its periodic images that have a node.
static int mpp_quadratic_collect_edge_images(const smesh &mesh, const node_side &side, buffer<node_side> &images)
{
    images.clear();
    TRY(images.append(side));
    const int id_a = mesh.vertex(side.a).periodic_id, id_b = mesh.vertex(side.b).periodic_id;
    if (!id_a || !id_b)
        return status_ok;
    for (const int image : multimap_items(mesh.vertex_images, id_a))
        for (const int i : multimap_items(mesh.vertex_elements, image)) {
            const smesh_element &element = mesh.element(i);
            if (!is_live(element) || corner_of(element, side.a) >= 0 || corner_of(element, side.b) >= 0)
                continue;
            for (int k = 0; k < element.corner_count; k++) {
                const node_side found{element.corners[k], element.corners[element.next(k)], mesh.nodes(element)[k]};
                if (found.node && have_ids(mesh, found, id_a, id_b) &&
                    std::none_of(images.begin(), images.end(),
                                 [&](const node_side &s) { return s.node == found.node; }))
                    TRY(images.append(found));
            }
        }
    return status_ok;
}

// Adds the node of a side at one of its ends, on nothing.
static int add_bare_node(smesh &mesh, const node_side &side)
{
    TRY(smesh_reserve(mesh, 1, 0, 0));
    const int node = smesh_new_vertex(mesh);
    mesh.vertex(node).xyz = mesh.vertex(side.a).xyz;
    const int status = smesh_vertex_add_bare_support(mesh, node, smesh_support_none);
    if (status != status_ok)
        smesh_withdraw_vertex(mesh);
    else
        smesh_set_size_between(mesh, node, side.a, side.b);
    return status;
}

// Leaves a node with one support, which says that it lies on nothing.
static void take_off_geometry(smesh &mesh, int node)
{
    smesh_vertex &vertex = mesh.vertex(node);
    vertex.supports.count = 1;
    mesh.support(vertex, 0) = {};
    mesh.support(vertex, 0).vertex = node;
}

int mpp_quadratic_straight_node(smesh &mesh, int a, int b, int node, bool slowly)
{
    node_side side{a, b, node};
    if (!node) {
        TRY(add_bare_node(mesh, side));
        side.node = mesh.vertices.count;
    }
    buffer<node_side> images;
    TRY(mpp_quadratic_collect_edge_images(mesh, side, images));
    int &moves = mesh.vertex(side.node).straight_moves;
    moves = slowly ? std::min(moves + 1, smesh_most_straight_moves) : smesh_most_straight_moves;
    const double share = static_cast<double>(moves) / smesh_most_straight_moves;
    for (const node_side &s : images) {
        vec3 &xyz = mesh.vertex(s.node).xyz;
        const vec3 middle = 0.5 * (mesh.vertex(s.a).xyz + mesh.vertex(s.b).xyz);
        xyz = share == 1 ? middle : xyz + share * (middle - xyz);
        take_off_geometry(mesh, s.node);
    }
    return status_ok;
}

// ---- Nodes on sides ----

// Moves the node of a side between two faces from its middle to the nearer one. Answers how far that is.
static double put_on_nearer_face(const smesh &mesh, const int (&supports)[2], smesh_vertex &node)
{
    const vec3 middle = node.xyz;
    double least2 = INFINITY;
    for (const int s : supports) {
        if (s == smesh_no_support || mesh.vertex_supports[s].kind != smesh_support_face)
            continue;
        vec2 uv = mesh.vertex_supports[s].uv;
        vec3 xyz;
        if (mpp_put_on_face(mesh, mesh.vertex_supports[s].face(), middle, uv, xyz) != status_ok ||
            length2(xyz - middle) >= least2)
            continue;
        least2 = length2(xyz - middle);
        node.xyz = xyz;
        node.straight_moves = 0;
    }
    return std::sqrt(least2);
}

// Whether the last vertex, the node of a side, lies elsewhere: beyond half a circle, though a face passes close by the
// side. A curve of the model is the shape itself, however much it bends.
static bool has_strayed(const smesh &mesh, int a, int b, const int (&supports)[2])
{
    constexpr double half_circle = 0.5, close = 0.15; // to the middle of the side, in lengths of that
    const vec3 &from = mesh.vertex(a).xyz, &to = mesh.vertex(b).xyz;
    const double side = length(to - from);
    smesh_vertex foot;
    foot.xyz = 0.5 * (from + to);
    if (length(mesh.vertices.back().xyz - foot.xyz) <= half_circle * side)
        return false;
    const int edge = smesh_find_curve_edge(mesh, a, b);
    return (!edge || smesh_edge_has_property(mesh, mesh.edge(edge), cad_edge_free)) &&
           put_on_nearer_face(mesh, supports, foot) < close * side;
}

// Makes the node of a side: the last vertex of the mesh. Counts it when the CAD failed there.
static int mpp_quadratic_edge_node(smesh &mesh, const smesh_element &element, int side, int &failures)
{
    const int next = element.next(side), a = element.corners[side], b = element.corners[next];
    const int supports[2] = {smesh_corner_support(mesh, element, side), smesh_corner_support(mesh, element, next)};
    smesh_split_options options;
    options.ratio_tolerance = side_tolerance;
    bool placed = false;
    const int status = smesh_edge_new_point(mesh, a, b, supports, options, true, placed);
    if (status == status_no_memory)
        return status;
    failures += status != status_ok && status != status_error; // the latter when the line in the plane goes astray
    if (!placed || has_strayed(mesh, a, b, supports)) {
        TRY(mpp_quadratic_straight_node(mesh, a, b, placed ? mesh.vertices.count : 0, false));
        put_on_nearer_face(mesh, supports, mesh.vertices.back());
    }
    mesh.vertices.back().flags |= smesh_vertex_second_order;
    return status_ok;
}

static int add_side_nodes(smesh &mesh, smesh_element &element, int &failures)
{
    for (int k = 0; k < element.corner_count; k++) {
        int &node = mesh.nodes(element)[k];
        node = smesh_find_edge_mid_node(mesh, element.corners[k], element.corners[element.next(k)]);
        if (node)
            continue;
        TRY(mpp_quadratic_edge_node(mesh, element, k, failures));
        node = mesh.vertices.count;
    }
    return status_ok;
}

static int add_wire_nodes(smesh &mesh, int &failures)
{
    for (int i = 1; i <= mesh.edges.count; i++) {
        const smesh_edge &edge = mesh.edge(i);
        if (!is_live(edge) || edge.supports.count != 1 || mesh.support(edge, 0).kind != smesh_edge_on_wire)
            continue;
        bool placed = false;
        const int status = smesh_place_on_wire(mesh, i, {0.5, wire_tolerance}, false, placed);
        if (status == status_no_memory)
            return status;
        failures += status != status_ok;
        if (placed)
            continue;
        TRY(mpp_quadratic_straight_node(mesh, edge.vertices[0], edge.vertices[1], 0, false));
        mesh.edge(i).node = mesh.vertices.count;
        mesh.vertices.back().flags |= smesh_vertex_second_order;
    }
    return status_ok;
}

// ---- Centres of quadrangles ----

namespace
{

// The best place found for a centre: one that doesn't fold the quadrangle, and of these the nearest to the target.
struct centre_search {
    const smesh &mesh;
    smesh_element_points points;
    vec3 target{};
    bool found = false;
    double value = 0; // infinite once the quadrangle is sound
    double distance2 = INFINITY;
    vec2 uv{};
    vec3 xyz{};

    bool is_sound() const { return found && value == INFINITY; }
};

} // namespace

static void mpp_quadratic_centre_candidate(centre_search &search, orvel_cad_face *face, const vec2 &uv)
{
    vec3 xyz;
    if (surface_point(face, uv, xyz) != status_ok)
        return;
    const double distance2 = length2(xyz - search.target);
    if (search.is_sound() && distance2 > search.distance2)
        return;
    search.points.nodes[4] = xyz;
    const smesh_jacobian jacobian = smesh_jacobian_of(search.mesh, search.points);
    const double value = jacobian.valid ? INFINITY : jacobian.worst_corner < 0 ? -INFINITY : jacobian.worst_value;
    if (search.found && (value < search.value || (value == search.value && distance2 >= search.distance2)))
        return;
    search.found = true;
    search.value = value;
    search.distance2 = distance2;
    search.uv = uv;
    search.xyz = xyz;
}

// The uv of a node on a face: on a seam the one nearer to `near`, which also serves a node that lies on nothing.
static vec2 uv_on_face(const smesh &mesh, int node, const orvel_cad_face *face, const vec2 &near)
{
    const smesh_vertex &vertex = mesh.vertex(node);
    const vec2 *best = nullptr;
    for (int k = 0; k < vertex.supports.count; k++) {
        const smesh_vertex_support &support = mesh.support(vertex, k);
        if (support.object == face && (!best || length2(support.uv - near) < length2(*best - near)))
            best = &support.uv;
    }
    return best ? *best : near;
}

// Where the curved sides of a quadrangle have their common middle in the parameter plane.
static vec2 middle_of_sides(const smesh &mesh, const smesh_element &element, const orvel_cad_face *face)
{
    vec2 corners[4], middle;
    for (int k = 0; k < 4; k++)
        corners[k] = mesh.vertex_supports[smesh_corner_support(mesh, element, k)].uv;
    for (int k = 0; k < 4; k++)
        middle += 0.5 * uv_on_face(mesh, mesh.nodes(element)[k], face, 0.5 * (corners[k] + corners[element.next(k)])) -
                  0.25 * corners[k];
    return middle;
}

static void sample_half(centre_search &search, const smesh_element_support &half)
{
    const auto uv = [&](int k) -> const vec2 & { return search.mesh.vertex_supports[half.corners[k]].uv; };
    constexpr double step = 1.0 / centre_samples;
    for (int i = 0; i <= centre_samples; i++)
        for (int j = 0; i + j <= centre_samples; j++)
            mpp_quadratic_centre_candidate(search, half.face->cad,
                                           uv(2) + i * step * (uv(0) - uv(2)) + j * step * (uv(1) - uv(2)));
}

// Nearly always the common middle of the sides will do; the searches are for those that it folds.
static int mpp_quadratic_centre_node(smesh &mesh, smesh_element &element)
{
    centre_search search{mesh, smesh_get_element_points(mesh, element)};
    for (int k = 0; k < 4; k++)
        search.target += search.points.nodes[k] / 6 + search.points.corners[k] / 12;
    const smesh_face_info *face = mesh.support(element, 0).face;
    if (face) {
        vec2 uv = middle_of_sides(mesh, element, face->cad);
        vec3 xyz;
        mpp_quadratic_centre_candidate(search, face->cad, uv);
        // Beside a pole, which has no parameter of its own along its side, that middle goes astray.
        if (!search.is_sound() && mpp_put_on_face(mesh, face->cad, search.target, uv, xyz) == status_ok)
            mpp_quadratic_centre_candidate(search, face->cad, uv);
        for (int k = 0; k < 2 && !search.is_sound(); k++)
            sample_half(search, mesh.support(element, k));
    }
    if (search.found) {
        TRY(smesh_add_face_vertex(mesh, face->cad, search.uv, search.xyz));
    } else { // a polygonal face has no surface, and others may fail
        TRY(add_bare_node(mesh, {element.corners[0], element.corners[2], 0}));
        mesh.vertices.back().xyz = search.target;
    }
    mesh.nodes(element)[4] = mesh.vertices.count;
    mesh.vertices.back().flags |= smesh_vertex_second_order;
    mesh.sizes.back() = mesh.sizes[element.corners[0] - 1];
    return status_ok;
}

// ---- The pass ----

// Makes room for all nodes at once: half a side for each element at it, and the centres.
static int reserve_nodes(smesh &mesh)
{
    int64_t halves = 0;
    for (const smesh_element &element : mesh.elements)
        halves += !is_live(element) ? 0 : element.corner_count == 4 ? 6 : 3;
    if (mesh.vertex_supports.count + halves / 2 >= INT32_MAX)
        return status_no_memory;
    const int nodes = static_cast<int>(halves / 2);
    TRY(smesh_reserve(mesh, nodes, 0, 0));
    return smesh_reserve_supports(mesh, nodes, 0, 0);
}

static void report_failures(const smesh &mesh, int failures)
{
    if (failures > 0)
        smesh_message(mesh, 0, {}, "The CAD fails at %ld places: the sides of curved elements are straight there\n",
                      failures);
}

int mpp_quadratic_create_nodes(smesh &mesh)
{
    int failures = 0;
    TRY(reserve_nodes(mesh));
    TRY(smesh_make_nodes(mesh));
    for (smesh_element &element : mesh.elements) {
        if (!is_live(element))
            continue;
        TRY(smesh_check_interrupt_in_loop(mesh));
        TRY(add_side_nodes(mesh, element, failures));
        if (element.corner_count == 4)
            TRY(mpp_quadratic_centre_node(mesh, element));
        element.flags |= smesh_element_second_order;
    }
    TRY(add_wire_nodes(mesh, failures));
    report_failures(mesh, failures);
    return status_ok;
}

int mpp_quadratic_build_node_map(smesh &mesh)
{
    const int buckets = std::max(mesh.vertices.count / 2, 2);
    TRY(multimap_init(mesh.node_elements, buckets, buckets, 2, 2));
    for (int i = 1; i <= mesh.elements.count; i++) {
        const smesh_element &element = mesh.element(i);
        for (int k = 0; is_live(element) && k < node_count(element); k++)
            if (const int node = mesh.nodes(element)[k])
                TRY(hash_stored(multimap_insert(mesh.node_elements, node, i)));
    }
    return status_ok;
}
