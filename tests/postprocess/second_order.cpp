// Second-order nodes: where they are made, and how folded elements are mended.
#include "postprocess/second_order/second_order.h"

#include "postprocess/passes.h"
#include "postprocess/second_order/jacobian.h"
#include "postprocess/work_list.h"
#include "run/smesh_setup.h"
#include "run/smesh_shape.h"
#include "support/context_owner.h"
#include "support/hand_made_smesh.h"
#include "support/messages.h"
#include "support/octahedron.h"
#include "support/smesh_check.h"

#include <cmath>
#include <random>

namespace
{

int count_folded(const smesh &mesh)
{
    // EXPECT lets the function go on after a failed search, so the count returned then is whatever
    // the buffer held.
    buffer<int> folded;
    EXPECT_EQ(mpp_collect_folded(mesh, folded), 0);
    return folded.count;
}

vec3 middle(const smesh &mesh, int a, int b)
{
    return 0.5 * (mesh.vertex(a).xyz + mesh.vertex(b).xyz);
}

void set_second_order(smesh &mesh)
{
    // The tests below that call this do so on an empty mesh, before a maker fills it, so that its
    // elements are second-order from the start.
    mesh.element_order = 2;
    mesh.scaled_jacobian_threshold = 0.001;
    mesh.state_flags = smesh_state_scaled_jacobian;
}

// Puts the node of a side inside a face so far along the surface that the element folds; 0 when there is none.
int push_node(smesh &mesh, int i, int k)
{
    const smesh_element &element = mesh.element(i);
    // Node k lies on the side from corner k to the next corner.
    const int node = mesh.nodes(element)[k];
    smesh_vertex &vertex = mesh.vertex(node);
    // A node on a curve or a vertex of the model is left alone, as are those with several
    // supports. Callers skip the side when they get 0.
    if (vertex.supports.count != 1 || mesh.support(vertex, 0).kind != smesh_support_face)
        return 0;
    smesh_vertex_support &support = mesh.support(vertex, 0);
    // These are indices into mesh.vertex_supports, not vertex numbers. They pick the parameters
    // that the opposite corner has on this very face, even where that corner has several supports.
    const int *at = mesh.support(element, 0).corners;
    // In a triangle the corner before k is the one opposite side k. The factor 1.1 carries the
    // node a tenth of the way beyond it: from (0.5, 0) with the corner at (0.5, 1) it goes to
    // (0.5, 1.1).
    support.uv += 1.1 * (mesh.vertex_supports[at[element.previous(k)]].uv - support.uv);
    // The position is computed again from the new parameters, so that both still name the same
    // point of the surface.
    EXPECT_EQ(orvel_cad_face_surface(support.face(), support.uv.data(), vertex.xyz.data(), nullptr, nullptr, nullptr,
                                     nullptr, nullptr),
              0);
    return node;
}

// A quadrangle over the whole square, whose centre can be put anywhere.
struct one_quadrangle : context_owner {
    // Members are built in this order after the base class and destroyed in reverse, so the mesh
    // goes before the model, and the model before the context.
    cad_model_ptr model = model_square(context);
    smesh mesh;

    one_quadrangle()
    {
        set_second_order(mesh);
        EXPECT_EQ(make_given_smesh(mesh, context, model->cad, {{{{0, 0}, {10, 0}, {10, 10}, {0, 10}}, {{0, 1, 2, 3}}}}),
                  0);
        // One element gets four side nodes, numbers 0 to 3 in its node list, and a centre, number
        // 4.
        EXPECT_EQ(mpp_quadratic_create_nodes(mesh), 0);
    }
    void put(int vertex, const vec3 &xyz)
    {
        // Position and face parameters have to change together. On this square the parameters are
        // simply x and y. Supports on curves keep their old parameters, which is why the test that
        // uses this checks the mesh with a wide tolerance.
        mesh.vertex(vertex).xyz = xyz;
        for (int k = 0; k < mesh.vertex(vertex).supports.count; k++)
            if (mesh.support(mesh.vertex(vertex), k).kind == smesh_support_face)
                mesh.support(mesh.vertex(vertex), k).uv = {xyz.x, xyz.y};
    }
};

} // namespace

TEST(second_order, has_a_node_on_every_side_and_in_every_quadrangle)
{
    const context_owner owner;
    const cad_model_ptr sphere = model_sphere(owner.context), box = model_box(owner.context);
    smesh round, flat;
    set_second_order(round);
    set_second_order(flat);
    ASSERT_EQ(make_given_smesh(round, owner.context, sphere->cad, {octahedron()}), 0);
    // The last argument asks for quadrangles. With one division each of the six faces of the box
    // is a single one.
    ASSERT_EQ(make_grid_smesh(flat, owner.context, box->cad, 1, true), 0);
    for (smesh *mesh : {&round, &flat}) {
        ASSERT_EQ(mpp_quadratic_create_nodes(*mesh), 0);
        EXPECT_EQ(check_smesh(*mesh), "");
        EXPECT_EQ(count_folded(*mesh), 0);
    }
    // Eight triangles have 8 * 3 / 2 = 12 sides, and triangles get no centre.
    EXPECT_EQ(round.vertices.count, 6 + 12);
    // Eight corners, 6 * 4 / 2 = 12 sides and a centre for each of six quadrangles.
    EXPECT_EQ(flat.vertices.count, 8 + 12 + 6);
    // A node left in the middle of its straight side would be about 0.707 from the centre of the
    // sphere, so this shows that nodes were put on the surface.
    for (const smesh_vertex &vertex : round.vertices)
        EXPECT_NEAR(length(vertex.xyz), 1, 1e-12);
    // The map from nodes to elements has to be built before node_elements is read below.
    ASSERT_EQ(mpp_quadratic_build_node_map(flat), 0);
    // Vertices 1 to 8 are the corners of the box, so nodes start at 9.
    for (int v = 9; v <= flat.vertices.count; v++) {
        int elements = 0;
        for (const int i : multimap_items(flat.node_elements, v))
            elements += std::ranges::count(flat.nodes(flat.element(i)), v) == 1;
        // Every side lies on an edge of the box here, so its node has several supports and two
        // elements. A centre has one support and one element. An element that held the node twice
        // would not be counted.
        EXPECT_EQ(elements, flat.vertex(v).supports.count > 1 ? 2 : 1);
    }
}

TEST(second_order, has_straight_sides_where_there_is_no_surface)
{
    hand_made made;
    for (const vec3 &p : {vec3{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {2, 0, 0}})
        made.vertex(p);
    made.element({1, 2, 3, 4});
    made.element({2, 5, 3});
    ASSERT_EQ(smesh_prepare(made.mesh), 0);
    ASSERT_EQ(mpp_quadratic_create_nodes(made.mesh), 0);
    // The quadrangle and the triangle share side 2-3, which leaves 4 + 3 - 1 = 6 sides. The last 1
    // is the centre of the quadrangle.
    EXPECT_EQ(made.mesh.vertices.count, 5 + 6 + 1);
    EXPECT_EQ(check_smesh(made.mesh), "");
    // The inner loop stops at corner_count, so the centre is not compared. The sides must match
    // exactly, not just within a tolerance.
    for (const smesh_element &element : made.mesh.elements)
        for (int k = 0; k < element.corner_count; k++)
            EXPECT_EQ(length(made.mesh.vertex(made.mesh.nodes(element)[k]).xyz -
                             middle(made.mesh, element.corners[k], element.corners[element.next(k)])),
                      0);
}

TEST(second_order, has_straight_sides_where_the_surface_fails)
{
    const context_owner owner;
    const cad_model_ptr model = model_sphere_patch(owner.context);
    smesh mesh;
    set_second_order(mesh);
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 2, true), 0);
    message_texts said;
    mesh.message = keep_text;
    mesh.message_data = &said;
    // The surface is taken away after the grid is made, so that creating the nodes is the first
    // step to meet the failure.
    model->surfaces[0].is_missing = [](const vec2 &) { return true; };
    ASSERT_EQ(mpp_quadratic_create_nodes(mesh), 0);
    // Four inner sides and four centres ask for the surface, yet the user is told once.
    EXPECT_EQ(said.size(), 1u);
    EXPECT_EQ(mesh.vertices.count, 9 + 12 + 4);
    int straight = 0; // the curves of the border are there all the same
    for (const smesh_element &element : mesh.elements)
        for (int k = 0; k < 4; k++)
            straight += length(mesh.vertex(mesh.nodes(element)[k]).xyz -
                               middle(mesh, element.corners[k], element.corners[element.next(k)])) == 0;
    // A grid of 2 by 2 has 12 sides, 8 of them on the border. The 4 inner ones are straight, and
    // each is met from the two elements beside it.
    EXPECT_EQ(straight, 2 * 4);
}

// The node inside each side of a patch goes through the opposite side of an element.
TEST(folding, is_mended_on_the_surface)
{
    const context_owner owner;
    const cad_model_ptr model = model_sphere_patch(owner.context);
    // Both ways of mending get the same folds. The first has to keep nodes on the surface, the
    // second may leave it.
    for (const bool respected : {true, false}) {
        smesh mesh;
        set_second_order(mesh);
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 4), 0);
        ASSERT_EQ(mpp_quadratic_create_nodes(mesh), 0);
        int tried = 0;
        for (int i = 1; i <= mesh.elements.count; i++)
            for (int k = 0; k < 3; k++) {
                // The mesh is not made anew between pushes, so each starts from what the last
                // mending left. An inner side comes up twice, pushed from either neighbour.
                const int node = push_node(mesh, i, k);
                if (!node)
                    continue;
                // Without this a push that folds nothing would let the checks below pass for no
                // reason.
                ASSERT_GT(count_folded(mesh), 0);
                ASSERT_EQ(respected ? mpp_correct_folding(mesh) : mpp_rectify_jacobians(mesh), 0);
                EXPECT_EQ(count_folded(mesh), 0);
                EXPECT_EQ(check_smesh(mesh, 1e-3), ""); // the curves are sampled
                // Marks stay from one push to the next. The second way must therefore have marked
                // something by its first mending, while the first way may never do so.
                EXPECT_EQ(mesh.off_geometry.count() > 0, !respected);
                EXPECT_TRUE(!respected || std::abs(length(mesh.vertex(node).xyz) - 1) < 1e-12);
                tried++;
            }
        // Guards against a loop that skips every side and so tests nothing.
        EXPECT_GT(tried, 10);
    }
}

// Wherever a node goes, its image on the other face goes too.
TEST(folding, is_mended_alike_on_periodic_faces)
{
    const context_owner owner;
    const cad_model_ptr model = model_twins(owner.context, model_surface::plane);
    const vec3 shift{twin_distance, 0, 0};
    smesh mesh;
    set_second_order(mesh);
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 4), 0);
    // The two faces are meshed alike, one after the other, so element i + half is the image of
    // element i.
    const int half = mesh.elements.count / 2;
    for (int i = 1; i <= half; i++) {
        mesh.element(i).periodic_id = mesh.element(i + half).periodic_id = i;
        for (int k = 0; k < 3; k++) {
            const int v = mesh.element(i).corners[k], image = mesh.element(i + half).corners[k];
            // The periodic numbers below rest on corner k of both elements being images, so this
            // is checked before they are given.
            ASSERT_LT(length(mesh.vertex(v).xyz + shift - mesh.vertex(image).xyz), 1e-12);
            // A pair shares the number of its vertex on the first face. Corners met again through
            // other elements get the same number again.
            mesh.vertex(v).periodic_id = mesh.vertex(image).periodic_id = v;
            mesh.largest_vertex_id = std::max(mesh.largest_vertex_id, v);
        }
    }
    // The order matters: the maps are built from the numbers just given, then the nodes are
    // created, and then these get periodic numbers of their own.
    ASSERT_EQ(smesh_build_periodic_maps(mesh), 0);
    ASSERT_EQ(mpp_quadratic_create_nodes(mesh), 0);
    ASSERT_EQ(mpp_quadratic_number_periodic_nodes(mesh), 0);
    int tried = 0;
    for (int i = 1; i <= half; i++)
        for (int k = 0; k < 3; k++) {
            // Corners correspond by position, so nodes do too. The push moves just the node on the
            // first face, and mending has to bring the pair together again.
            const int node = push_node(mesh, i, k), image = mesh.nodes(mesh.element(i + half))[k];
            if (!node)
                continue;
            ASSERT_GT(count_folded(mesh), 0);
            ASSERT_EQ(mpp_correct_folding(mesh), 0);
            EXPECT_EQ(count_folded(mesh), 0);
            EXPECT_LT(length(mesh.vertex(node).xyz + shift - mesh.vertex(image).xyz), 1e-9);
            EXPECT_EQ(check_smesh(mesh, 1e-3), "");
            tried++;
        }
    EXPECT_GT(tried, 10);
}

TEST(folding, takes_a_node_to_its_straight_place_in_fifty_steps)
{
    const context_owner owner;
    const cad_model_ptr model = model_sphere(owner.context);
    smesh mesh;
    set_second_order(mesh);
    ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad, {octahedron()}), 0);
    ASSERT_EQ(mpp_quadratic_create_nodes(mesh), 0);
    const smesh_element &element = mesh.element(1);
    // Node 0 belongs to the side between corners 0 and 1, so these three go together in the calls
    // below.
    const int a = element.corners[0], b = element.corners[1], node = mesh.nodes(element)[0];
    double left = length(mesh.vertex(node).xyz - middle(mesh, a, b));
    for (int step = 1; step <= smesh_most_straight_moves; step++) {
        ASSERT_EQ(mpp_quadratic_straight_node(mesh, a, b, node, true), 0);
        const double now = length(mesh.vertex(node).xyz - middle(mesh, a, b));
        // Step n takes away 2n hundredths of what is left, not of the first distance: 0.98 remains
        // after one step, 0.98 * 0.96 = 0.9408 after two, and at step 50 the factor is 0. The
        // arguments never change, so the count of steps is kept outside the call.
        EXPECT_NEAR(now, left * (1 - 0.02 * step), 1e-12);
        left = now;
    }
    EXPECT_EQ(left, 0);
    EXPECT_EQ(mesh.vertices.count, 6 + 12);
}

// Quadrangles of all shapes with their centre somewhere: those that fold so that programs notice are cut whenever that
// leaves no fold, all others stay.
TEST(folding, cuts_quadrangles_along_the_sound_diagonal)
{
    // The seed makes runs repeatable, but the standard does not fix how the distribution uses the
    // generator. Other libraries may give other shapes, so no exact number of cuts is expected.
    std::mt19937 generator(3);
    std::uniform_real_distribution<double> shift(-3, 3);
    int cuts = 0;
    for (int trial = 0; trial < 300; trial++) {
        one_quadrangle q;
        smesh &mesh = q.mesh;
        const smesh_element old = mesh.element(1);
        const smesh_nodes old_nodes = mesh.nodes(mesh.element(1));
        // Shifts of up to 3 on a side of 10 can make the shape concave. With corners 1 and 3 at
        // (7, -3) and (-3, 7), their diagonal is x + y = 4, and corner 0 at (3, 3) lies beyond it.
        const auto move = [&](int v) { q.put(v, mesh.vertex(v).xyz + vec3{shift(generator), shift(generator), 0}); };
        for (int k = 0; k < 4; k++)
            move(old.corners[k]);
        // This needs all corners in their final places. It makes the sides straight again, so
        // folds come from the corners and the centre alone.
        for (int k = 0; k < 4; k++)
            q.put(old_nodes[k], middle(mesh, old.corners[k], old.corners[old.next(k)]));
        move(old_nodes[4]);
        // The points are taken after all moves, as the expected answer is worked out from them.
        const smesh_element_points p = smesh_get_element_points(mesh, old, old_nodes);
        bool is_sound[2];
        for (int d = 0; d < 2; d++) { // the diagonal from corner d
            vec3 normals[2];
            is_sound[d] = true;
            for (int i = 0; i < 2; i++) {
                // The triangles on either side of the diagonal, both in the sense of the
                // quadrangle. For d = 1 they are corners 1, 2, 3 and 3, 0, 1.
                const int k[3] = {d + 2 * i, (d + 2 * i + 1) % 4, (d + 2 * i + 2) % 4};
                const vec3 corners[3] = {p.corners[k[0]], p.corners[k[1]], p.corners[k[2]]};
                // Two sides keep their nodes from the quadrangle. The third is the new diagonal,
                // which is taken as straight.
                const vec3 nodes[3] = {p.nodes[k[0]], p.nodes[k[1]], 0.5 * (corners[0] + corners[2])};
                normals[i] = cross(corners[1] - corners[0], corners[2] - corners[0]);
                is_sound[d] = is_sound[d] && smesh_quadratic_triangle_check(mesh, corners, nodes).valid;
            }
            // Each triangle may be valid by itself while the diagonal runs outside a concave
            // quadrangle. The two then look to opposite sides, and the product is not positive.
            is_sound[d] = is_sound[d] && dot(normals[0], normals[1]) > 0;
        }
        const bool is_mendable = smesh_quadratic_quadrangle_inverts(p.corners, p.nodes) && (is_sound[0] || is_sound[1]);
        // The vertices were moved by hand, so the quality of the element is brought up to date
        // before the split.
        smesh_element_update_quality(mesh, 1);
        ASSERT_EQ(mpp_split_quadratic_quadrangle(mesh, 1), 0);
        EXPECT_EQ(check_smesh(mesh, 10), ""); // the curves stayed where they were
        // The mesh is new in every trial, so the counter is 0 or 1 and can be compared with a
        // truth value.
        EXPECT_EQ(mesh.split_quadrangles, is_mendable);
        // A quadrangle that no diagonal can mend may stay folded, so nothing is asked of it.
        EXPECT_TRUE(!is_mendable || count_folded(mesh) == 0) << trial;
        cuts += mesh.split_quadrangles;
    }
    EXPECT_GT(cuts, 30);
}
