// What is left to do against folded second-order elements: slide nodes along curves, cut quadrangles in two, take nodes
// off the CAD.

#include "postprocess/operators/cuts.h"
#include "postprocess/operators/edge_split.h"
#include "postprocess/operators/placement.h"
#include "postprocess/operators/vertex_move.h"
#include "postprocess/passes.h"
#include "postprocess/second_order/jacobian.h"
#include "postprocess/second_order/second_order.h"
#include "postprocess/work_list.h"
#include "run/smesh_export.h"
#include "run/smesh_shape.h"

constexpr int most_rounds = 101;

// ---- Quadrangles ----

namespace
{

// The triangle that a diagonal cuts off a quadrangle, named by its corner away from that: the places of its corners,
// and of its nodes among those of the quadrangle. The centre becomes the node on the diagonal.
struct cut_off {
    int corners[3], nodes[3];

    explicit cut_off(int apex) : corners{(apex + 3) % 4, apex, (apex + 1) % 4}, nodes{(apex + 3) % 4, apex, 4} {}
};

// The middle of a diagonal, on the surface where there is one.
struct diagonal_node {
    orvel_cad_face *face = nullptr;
    vec2 uv;
    vec3 xyz;
};

} // namespace

static diagonal_node find_diagonal_node(const smesh &mesh, const smesh_element &element, int apex)
{
    const int ends[2] = {(apex + 1) % 4, (apex + 3) % 4};
    const vec3 middle = 0.5 * (mesh.vertex(element.corners[ends[0]]).xyz + mesh.vertex(element.corners[ends[1]]).xyz);
    diagonal_node node{nullptr, {}, middle};
    const smesh_face_info *face = mesh.support(element, 0).face;
    if (!face)
        return node;
    for (const int end : ends)
        node.uv += 0.5 * mesh.vertex_supports[smesh_corner_support(mesh, element, end)].uv;
    if (mpp_put_on_face(mesh, face->cad, middle, node.uv, node.xyz) == status_ok)
        node.face = face->cad;
    else
        node.xyz = middle;
    return node;
}

// How even both triangles are that meet at the diagonal beside a corner, up to 1; 0 when one folds, when they lie on
// each other, or when other elements have a side there already.
static double judge_diagonal(const smesh &mesh, int quadrangle, int apex)
{
    const smesh_element &element = mesh.element(quadrangle);
    const int ends[2] = {element.corners[(apex + 1) % 4], element.corners[(apex + 3) % 4]};
    for (const int i : multimap_items(mesh.vertex_elements, ends[0]))
        if (i != quadrangle && is_live(mesh.element(i)) && corner_of(mesh.element(i), ends[1]) >= 0)
            return 0;
    smesh_element_points points = smesh_get_element_points(mesh, element);
    points.nodes[4] = find_diagonal_node(mesh, element, apex).xyz;
    double worth = 1;
    vec3 normals[2];
    for (int i = 0; i < 2; i++) {
        const cut_off triangle((apex + 2 * i) % 4);
        vec3 corners[3], nodes[3];
        for (int k = 0; k < 3; k++) {
            corners[k] = points.corners[triangle.corners[k]];
            nodes[k] = points.nodes[triangle.nodes[k]];
        }
        normals[i] = cross(corners[1] - corners[0], corners[2] - corners[0]);
        const smesh_jacobian jacobian = smesh_quadratic_triangle_check(mesh, corners, nodes);
        worth = std::min(worth, jacobian.valid ? 1 / jacobian.ratio : 0);
    }
    return dot(normals[0], normals[1]) < 0 ? 0 : worth;
}

// Cuts a quadrangle, which becomes the triangle at `apex`; the other one is new.
static int cut_quadrangle(smesh &mesh, int quadrangle, int apex)
{
    const smesh_element old = mesh.element(quadrangle);
    const smesh_nodes old_nodes = mesh.nodes(mesh.element(quadrangle));
    const diagonal_node middle = find_diagonal_node(mesh, old, apex);
    const cut_off triangles[2] = {cut_off(apex), cut_off((apex + 2) % 4)};
    smesh_element_cut cut;
    cut.element = quadrangle;
    cut.part_count = 2;
    for (int i = 0; i < 2; i++)
        for (int k = 0; k < 3; k++) {
            cut.parts[i].corners[k] = old.corners[triangles[i].corners[k]];
            cut.parts[i].supports[k] = smesh_corner_support(mesh, old, triangles[i].corners[k]);
        }
    bool made = false;
    TRY(smesh_cut(mesh, 0, 0, &cut, 1, made));
    for (int i = 0; i < 2; i++) {
        smesh_element &element = i == 0 ? mesh.element(quadrangle) : mesh.elements.back();
        const int *from = triangles[i].nodes;
        mesh.nodes(element) = {old_nodes[from[0]], old_nodes[from[1]], old_nodes[from[2]]};
        element.flags |= smesh_element_second_order;
    }
    mesh.split_quadrangles++;
    if (middle.face)
        return smesh_vertex_set_position(mesh, old_nodes[4], middle.uv, middle.xyz);
    mesh.vertex(old_nodes[4]).xyz = middle.xyz;
    return status_ok;
}

// Gives new elements a periodic id of their own.
static int make_images(smesh &mesh, int first)
{
    mesh.largest_element_id++;
    for (int i = first; i <= mesh.elements.count; i++) {
        mesh.element(i).periodic_id = mesh.largest_element_id;
        TRY(hash_stored(multimap_insert(mesh.element_images, mesh.largest_element_id, i)));
    }
    return status_ok;
}

int mpp_split_quadratic_quadrangle(smesh &mesh, int quadrangle)
{
    const smesh_element_points points = smesh_get_element_points(mesh, mesh.element(quadrangle));
    if (!smesh_quadratic_quadrangle_inverts(points.corners, points.nodes))
        return status_ok;
    const smesh_element old = mesh.element(quadrangle);
    const double worth[2] = {judge_diagonal(mesh, quadrangle, 0), judge_diagonal(mesh, quadrangle, 1)};
    if (worth[0] == 0 && worth[1] == 0) // it would fold no less
        return status_ok;
    const int apex = worth[0] > worth[1] ? 0 : 1;
    const int first = mesh.elements.count + 1;
    if (!old.periodic_id)
        return cut_quadrangle(mesh, quadrangle, apex);

    // Its images are cut along the same diagonal, whatever their own nodes say.
    buffer<int_pair> images; // with the corner that becomes the triangle
    for (const int j : multimap_items(mesh.element_images, old.periodic_id)) {
        int corners[4];
        if (is_live(mesh.element(j)) && smesh_match_corners(mesh, old, mesh.element(j), corners))
            TRY(images.append({j, corners[apex]}));
    }
    for (const int_pair &image : images)
        TRY(cut_quadrangle(mesh, image.a, image.b));
    return make_images(mesh, first);
}

// ---- Flat corners ----

// Places the node of a side on a curve anew, at a part of the way from a to b.
static int slide_on_curve(smesh &mesh, int edge, int a, int b, double part)
{
    constexpr double tolerance = 0.02;
    const int node = smesh_find_edge_mid_node(mesh, a, b);
    bool placed = false;
    TRY(smesh_place_on_edge_curve(mesh, edge, a, b, {part, tolerance}, placed));
    if (!placed)
        return status_ok;
    const int status = smesh_copy_vertex(mesh, mesh.vertices.count, node);
    smesh_withdraw_vertex(mesh);
    return status;
}

static int count_folded(const smesh &mesh, int vertex)
{
    int folded = 0;
    for (const int i : multimap_items(mesh.vertex_elements, vertex))
        folded += is_live(mesh.element(i)) && smesh_element_jacobian_invalid(mesh, i);
    return folded;
}

int mpp_open_flat_corner(smesh &mesh, int quadrangle)
{
    constexpr double parts[] = {0.53, 0.56, 0.5}; // of the side: farther and farther, and back when that is no use
    const smesh_element &element = mesh.element(quadrangle);
    smesh_jacobian jacobian;
    if (element.periodic_id || !smesh_element_jacobian_invalid(mesh, quadrangle, &jacobian) ||
        jacobian.worst_corner < 0)
        return status_ok;
    const int corner = element.corners[jacobian.worst_corner];
    const int ends[2] = {element.corners[element.next(jacobian.worst_corner)],
                         element.corners[element.previous(jacobian.worst_corner)]};
    const int edges[2] = {smesh_find_curve_edge(mesh, corner, ends[0]), smesh_find_curve_edge(mesh, corner, ends[1])};
    if (!edges[0] || !edges[1] || mesh.edge(edges[0]).periodic_id || mesh.edge(edges[1]).periodic_id)
        return status_ok;
    const int folded = count_folded(mesh, corner);
    for (const double part : parts) {
        for (int k = 0; k < 2; k++)
            TRY(slide_on_curve(mesh, edges[k], corner, ends[k], part));
        if (count_folded(mesh, corner) < folded)
            break;
    }
    return status_ok;
}

// ---- Nodes that leave the CAD ----

// Moves the node of a side towards its straight place, unless it is there.
static int straighten_side(smesh &mesh, mpp_work_list &list, int element, int side, bool &moved)
{
    const smesh_element &e = mesh.element(element);
    const int a = e.corners[side], b = e.corners[e.next(side)], node = mesh.nodes(e)[side];
    const smesh_vertex &vertex = mesh.vertex(node);
    if (vertex.supports.count == 1 && vertex.straight_moves >= smesh_most_straight_moves)
        return status_ok;
    const smesh_face_info *face = mesh.support(e, 0).face;
    const bool at_once = face && face->flags & smesh_face_degenerate;
    TRY(mpp_quadratic_straight_node(mesh, a, b, node, !at_once));
    TRY(hash_stored(hash_insert(mesh.off_geometry, node)));
    moved = true;
    return mpp_work_list_queue_beside(mesh, list, element, a, b);
}

static int mpp_rectify_element_jacobian(smesh &mesh, mpp_work_list &list, int element, int corner)
{
    const smesh_element &e = mesh.element(element);
    bool moved = false;
    TRY(mpp_work_list_queue(list, element));
    TRY(straighten_side(mesh, list, element, corner, moved));
    TRY(straighten_side(mesh, list, element, e.previous(corner), moved));
    return moved ? status_ok : straighten_side(mesh, list, element, e.next(corner), moved);
}

int mpp_rectify_jacobians(smesh &mesh)
{
    mpp_work_list list;
    TRY(mpp_work_list_start(mesh, list));
    for (int round = 0; round < most_rounds && !list.current.empty(); round++) {
        for (const int i : list.current) {
            smesh_jacobian jacobian;
            if (!smesh_element_jacobian_invalid(mesh, i, &jacobian) || jacobian.worst_corner < 0)
                continue;
            TRY(mpp_rectify_element_jacobian(mesh, list, i, jacobian.worst_corner));
            mesh.state_flags |= smesh_state_rectified;
        }
        mpp_work_list_turn(list);
    }
    return status_ok;
}
