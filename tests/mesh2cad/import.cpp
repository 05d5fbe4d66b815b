// From a caller's mesh to the working mesh: what is refused, what is cleaned, where the ridges are.
#include "conversion.h"
#include "mesh2cad/import/adjacency.h"
#include "support/allocation.h"

#include <cmath>

#include <gtest/gtest.h>

// Walks sides 0 to 2 of the faces, which are numbered from 1. A neighbour entry of 0 stands for
// "no neighbour" and passes; where a number is stored, mesh2cad_side_is_manifold must agree that
// the side joins two faces properly.
static void expect_mutual_neighbours(const mesh2cad_context &context)
{
    for (int f = 1; f <= context.faces.count; f++)
        for (int k = 0; k < 3; k++)
            EXPECT_TRUE(context.face(f).neighbours[k] == 0 || mesh2cad_side_is_manifold(context, f, k));
}

// Half the length of the cross product of two sides, summed over the working faces. The sum has no
// sign, so it does not matter which way a face is turned, and a face without area adds 0.
static double area(const mesh2cad_context &context)
{
    double sum = 0;
    for (const mesh2cad_working_face &f : context.faces)
        sum += 0.5 *
               length(cross(context.corner(f, 1) - context.corner(f, 0), context.corner(f, 2) - context.corner(f, 0)));
    return sum;
}

TEST(mesh_import, cube_has_its_twelve_edges)
{
    conversion c;
    ASSERT_EQ(c.import(input_cube()), 0);
    EXPECT_EQ(c->feature_edges.count(), 12);
    for (int id = 1; id <= c->feature_edges.count(); id++) {
        const int_pair e = c->feature_edges.key(id);
        // The cube has sides of length 1, so a true edge gives a squared length of 1, while the
        // line that cuts a square into two triangles would give 2.
        EXPECT_EQ(length2(c->vertex(e.a).xyz - c->vertex(e.b).xyz), 1); // no diagonal
    }
    expect_mutual_neighbours(*c);
    EXPECT_FALSE(c->non_manifold);
    EXPECT_DOUBLE_EQ(c->model_size, std::sqrt(3));
    // With no size set by the caller, the largest size is a fifth of the model size, and the model
    // size is the cube's space diagonal, the root of 3.
    EXPECT_DOUBLE_EQ(c->settings.max_size.absolute, 0.2 * std::sqrt(3));
}

TEST(mesh_import, fold_is_a_ridge_a_cut_or_nothing)
{
    // Ridge and cut exclude each other in these rows. A fold of 40 degrees is a cut but no ridge,
    // 30 degrees is neither, and 90 degrees falls back from ridge to cut when ridges are not
    // computed.
    struct {
        double degrees;
        int compute_ridges;
        bool ridge, cut;
    } cases[] = {{90, 1, true, false}, {40, 1, false, true}, {30, 1, false, false}, {90, 0, false, true}};
    for (const auto &it : cases) {
        const double angle = it.degrees * std::acos(-1) / 180;
        conversion c;
        input_mesh fold;
        // Vertices 1 and 2 are the fold line on the y axis. At 0 degrees the fourth vertex would
        // be (1, 0, 0), level with the third, so the angle measures how far the pair is from flat;
        // at 90 it stands at (0, 0, 1).
        fold.vertices = {{0, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {std::cos(angle), 0, std::sin(angle)}};
        fold.triangles = {{1, 2, 3}, {1, 2, 4}}; // the second one is turned the other way: a fold is a fold
        c.settings.compute_ridges = it.compute_ridges;
        ASSERT_EQ(c.import(fold), 0);
        EXPECT_EQ(c.is_feature(1, 2), it.ridge) << it.degrees;
        EXPECT_EQ(c.is_cut(1, 2), it.cut) << it.degrees;
    }
}

TEST(mesh_import, wrong_meshes_are_refused_with_the_reason)
{
    // Builds a fresh cube, lets the case spoil one thing in it and returns it by value, so no case
    // sees the damage done by another.
    const auto with = [](auto &&change) {
        input_mesh cube = input_cube();
        change(cube);
        return cube;
    };
    struct {
        input_mesh mesh;
        int code;
        const char *text;
    } cases[] = {
        {{}, -2210, "no vertices"},
        {with([](input_mesh &m) { m.triangles.clear(); }), -2210, "empty mesh"},
        {with([](input_mesh &m) { m.vertices[3].y = NAN; }), -2212, "vertex 4"},
        {with([](input_mesh &m) {
             // Index 4 in the vector is triangle 5 for the caller, and the message must use the
             // caller's number. Corner 3 occurs twice, which has its own code, -2222, apart from
             // the -2212 of a bad vertex number.
             m.triangles[4] = {3, 3, 7};
         }),
         -2222, "triangle 5 is degenerated"},
        {with([](input_mesh &m) {
             m.triangles[4] = {3, 9, 7};
         }),
         -2212, "a triangle (5)"},
        {with([](input_mesh &m) {
             // Vertex numbers start at 1, so 0 is as much out of range here as the 9 used in the
             // triangle case.
             m.quadrangles = {{1, 2, 0, 3}};
         }),
         -2212, "a quadrilateral (1)"},
        {with([](input_mesh &m) {
             m.quadrangles = {{1, 2, 2, 3}};
         }),
         -2222, "quadrilateral 1 is degenerated"},
        {with([](input_mesh &m) {
             // The first edge is valid and the second is not, so the number in the text has to be
             // that of the failing edge and not simply 1.
             m.edges = {{1, 2}, {9, 2}};
         }),
         -2212, "an edge (2)"},
    };
    for (const auto &it : cases) {
        conversion c;
        EXPECT_EQ(c.import(it.mesh), -1);
        // The whole list is compared, so a refusal must report exactly one code: going on after
        // the first error and reporting a second would fail here.
        EXPECT_EQ(c.codes, std::vector<int>{it.code});
        EXPECT_NE(c.texts.back().find(it.text), std::string::npos) << c.texts.back();
    }
}

TEST(mesh_import, node_that_is_no_vertex_is_refused)
{
    conversion c;
    orvel_mesh *mesh = input_cube().make(c.owner.context);
    const int32_t nodes[3] = {1, 2, 9};
    // The setter accepts node 9 and returns 0 although the cube has no such vertex. The check
    // therefore falls to the import, which has to look at the extra nodes as well as at the
    // corners.
    ASSERT_EQ(orvel_mesh_set_triangle_extra_vertices(mesh, 7, 2003, nodes), 0);
    EXPECT_EQ(c.import(mesh), -1);
    EXPECT_EQ(c.codes, std::vector<int>{-2212});
}

// ---- Cleaning ----

// Two unit squares side by side that share no vertex.
static input_mesh two_squares()
{
    // The copy is taken before the shift, so only the right square moves. Its vertices become 5 to
    // 8 in the joined mesh, and 5 lies exactly on 2 and 7 on 4 without being the same vertex.
    input_mesh squares = input_sheet(1, 1), right = squares;
    for (vec3 &p : right.vertices)
        p.x += 1;
    squares.add(right);
    return squares;
}

TEST(mesh_cleaning, joins_what_a_side_without_length_joins)
{
    conversion apart, joined;
    input_mesh squares = two_squares();
    ASSERT_EQ(apart.import(squares), 0);
    // Vertices that merely share a place are left apart: nothing was cleaned, so there is no
    // caller_mesh and all 8 vertices stay.
    EXPECT_EQ(apart->caller_mesh, nullptr);
    EXPECT_EQ(apart->vertices.count, 8);

    squares.quadrangles = {{2, 5, 7, 4}}; // of no width, between the two
    ASSERT_EQ(joined.import(squares), 0);
    EXPECT_NE(joined->caller_mesh, nullptr);
    // Sides 2-5 and 7-4 have no length, so each joins its two ends: 8 - 2 = 6 vertices. The
    // quadrangle vanishes and the 2 + 2 triangles remain. The 6 feature edges are the outline of
    // the 2 by 1 rectangle, whose long sides have two parts.
    EXPECT_EQ(joined->vertices.count, 6);
    EXPECT_EQ(joined->faces.count, 4);
    EXPECT_EQ(joined->feature_edges.count(), 6);
    // input_vertices leads from a working vertex back to the caller's. Its entries count from 1
    // but are stored from 0, hence both subtractions below; the place must be the same to the last
    // bit.
    ASSERT_EQ(joined->input_vertices.count, 6);
    for (int id = 1; id <= 6; id++)
        EXPECT_EQ(length2(joined->vertex(id).xyz - squares.vertices[joined->input_vertices[id - 1] - 1]), 0);
}

TEST(mesh_cleaning, joins_nothing_with_a_place_that_is_no_number)
{
    input_mesh m = two_squares();
    m.quadrangles = {{2, 5, 7, 4}};
    // A comparison with NaN is false, so a length test alone cannot sort this vertex out. The mesh
    // also holds sides without length, so cleaning has work to do and the import must still end in
    // a refusal.
    m.vertices[0].x = std::nan("");
    conversion c;
    EXPECT_EQ(c.import(m), -1);
}

TEST(mesh_cleaning, keeps_vertices_that_must_stay)
{
    input_mesh squares = two_squares();
    squares.quadrangles = {{2, 5, 7, 4}};
    conversion c;
    orvel_mesh *mesh = squares.make(c.owner.context);
    // Vertices 2 and 5 get different tags, 2 and 5, and joining them would lose one. These marks
    // are part of the caller's mesh, so they have to be set before the import reads it.
    for (const int v : {2, 5})
        ASSERT_EQ(orvel_mesh_set_vertex_tag(mesh, v, v), 0);
    ASSERT_EQ(orvel_mesh_set_vertex_corner_property(mesh, 4, 1), 0);
    ASSERT_EQ(c.import(mesh), 0);
    EXPECT_EQ(c->vertices.count, 7); // of 4 and 7 the corner stays, 2 and 5 both do
    EXPECT_EQ(c->faces.count, 5);    // the quadrangle is a triangle between them
}

TEST(mesh_cleaning, quadrangles_keep_nodes_and_subdomains)
{
    // A quadratic square of which side k has no length.
    for (int k = 0; k < 4; k++) {
        conversion c;
        input_mesh one;
        one.vertices = {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}};
        // Puts the corner at the end of side k onto the one at its start; for k = 3 the index
        // wraps and corner 1 moves onto corner 4.
        one.vertices[(k + 1) % 4] = one.vertices[k];
        // The side nodes are computed after the corner has moved. The node of side k therefore
        // falls on the joined corner, and the other three are true middles, as the check further
        // down expects.
        for (int side = 0; side < 4; side++)
            one.vertices.push_back(0.5 * (one.vertices[side] + one.vertices[(side + 1) % 4]));
        one.vertices.push_back({1, 1, 0});
        one.quadrangles = {{1, 2, 3, 4}};
        orvel_mesh *mesh = one.make(c.owner.context);
        const int32_t nodes[5] = {5, 6, 7, 8, 9};
        ASSERT_EQ(orvel_mesh_set_quadrangle_extra_vertices(mesh, 1, 3005, nodes), 0);
        ASSERT_EQ(orvel_mesh_set_subdomain_count(mesh, 2), 0);
        ASSERT_EQ(orvel_mesh_set_subdomain_description(mesh, 1, 6, 3005, 1, 1), 0);
        ASSERT_EQ(orvel_mesh_set_subdomain_description(mesh, 2, 7, 2000, 5, 1), 0); // there is no such triangle
        ASSERT_EQ(c.import(mesh), 0);
        ASSERT_EQ(c->faces.count, 1);
        // The square becomes one triangle with 3 corners and 3 side nodes. The centre node and the
        // node of the side without length are no longer used and must go.
        EXPECT_EQ(c->vertices.count, 6);
        EXPECT_EQ(c->mid_edge_vertices.count(), 3);
        for (int id = 1; id <= c->mid_edge_vertices.count(); id++) {
            const int_pair side = c->mid_edge_vertices.key(id);
            const vec3 middle = 0.5 * (c->vertex(side.a).xyz + c->vertex(side.b).xyz);
            EXPECT_EQ(length2(c->vertex(c->mid_edge_vertices.value(id)).xyz - middle), 0) << k;
        }
        ASSERT_EQ(c->subdomains.count, 1);
        // The description of quadrangle 1 has to follow it to the triangle it became, now face 1,
        // with its subdomain 6. The one that names a triangle the mesh lacks is dropped without an
        // error.
        EXPECT_EQ(c->subdomains[0].face, 1);
        EXPECT_EQ(c->subdomains[0].subdomain, 6);
    }
}

TEST(mesh_cleaning, keeps_a_node_that_is_a_corner_beside)
{
    // A quadratic triangle with a side without length, whose node is a corner of a linear one.
    input_mesh m;
    // Vertices 1, 2 and 4 share the origin. Triangle 1 has corners 1 and 2 and so collapses, and
    // its node 4 is also a corner of triangle 2, which must survive as the one remaining face.
    m.vertices = {{0, 0, 0}, {0, 0, 0}, {1, 1, 0}, {0, 0, 0}, {0.5, 0.5, 0}, {0.5, 0.5, 0}, {-1, 1, 0}, {-1, 0, 0}};
    m.triangles = {{1, 2, 3}, {4, 7, 8}};
    conversion c;
    orvel_mesh *mesh = m.make(c.owner.context);
    const int32_t nodes[3] = {4, 5, 6};
    ASSERT_EQ(orvel_mesh_set_triangle_extra_vertices(mesh, 1, 2003, nodes), 0);
    ASSERT_EQ(c.import(mesh), 0);
    EXPECT_EQ(c->faces.count, 1);
}

// ---- Faces without area, crowded sides, free edges ----

TEST(mesh_import, needles_between_sides_divided_differently_are_dissolved)
{
    // Two rectangles that share a line, which one divides in 4 and the other in 3; needles fill the gap between them.
    input_mesh m;
    for (const double x : {0., 3., 6., 9., 12.})
        m.vertices.push_back({x, 0, 0}); // 1 to 5
    for (const double x : {4., 8.})
        m.vertices.push_back({x, 0, 0});                          // 6, 7
    m.vertices.insert(m.vertices.end(), {{6, 5, 0}, {6, -5, 0}}); // 8, 9
    // Four triangles above the line, three below it, and five needles whose corners all have y = 0
    // and which link the two divisions.
    m.triangles = {{1, 2, 8}, {2, 3, 8}, {3, 4, 8}, {4, 5, 8}, {6, 1, 9}, {7, 6, 9},
                   {5, 7, 9}, {2, 1, 6}, {3, 2, 6}, {3, 6, 7}, {4, 3, 7}, {5, 4, 7}};
    conversion c;
    ASSERT_EQ(c.import(m), 0);
    // The line ends up with points at 0, 3, 4, 6, 8, 9 and 12, so 6 pieces above and 6 below. The
    // total of 12 equals the number of triangles given only by chance, which is why area and shape
    // are checked too.
    EXPECT_EQ(c->faces.count, 12);
    EXPECT_DOUBLE_EQ(area(*c), 60);
    // The cross product is twice the area. The smallest face stands on a piece of length 1 with
    // height 5 and gives 5, whereas a needle left over would give 0.
    for (const mesh2cad_working_face &f : c->faces)
        EXPECT_GT(length(cross(c->corner(f, 1) - c->corner(f, 0), c->corner(f, 2) - c->corner(f, 0))), 1);
    expect_mutual_neighbours(*c);
    EXPECT_EQ(c->feature_edges.count(), 4);
}

// The caller's edge is the long side of a triangle without height, whose third corner the faces beyond have.
TEST(mesh_import, a_divided_edge_keeps_its_tag_and_its_ridge)
{
    for (const int tag : {0, 7}) {
        input_mesh m;
        m.vertices = {{0, 0, 0}, {4, 0, 0}, {2, 3, 0}, {1, 0, 0}, {2, -3, 0}};
        // Vertex 4 lies on edge 1-2, at a quarter of its length. Triangle {2, 1, 4} has no height,
        // and below it the faces already use 1-4 and 4-2, so the edge must be divided there.
        m.triangles = {{1, 2, 3}, {2, 1, 4}, {4, 1, 5}, {2, 4, 5}};
        m.edges = {{.a = 1, .b = 2, .tag = tag, .ridge = !tag}};
        conversion c;
        ASSERT_EQ(c.import(m), 0);
        EXPECT_DOUBLE_EQ(area(*c), 12);
        EXPECT_EQ(c->feature_edges.count(), 6); // the border and both parts
        for (const int end : {1, 2}) {
            EXPECT_TRUE(c.is_feature(end, 4));
            // The lookup gives null when a side has no tag, which is read as 0. In the round with
            // tag 0 the parts are features by the ridge mark, in the other by the tag 7.
            const int *kept = hash_value(c->edge_tags, {end, 4});
            EXPECT_EQ(kept ? *kept : 0, tag);
        }
    }
}

TEST(mesh_import, side_of_three_faces_is_a_feature)
{
    input_mesh m;
    m.vertices = {{0, 0, 0}, {0, 0, 1}, {1, 0, 0}, {-1, 0.1, 0}, {-1, -0.1, 0}};
    m.triangles = {{1, 2, 3}, {1, 2, 4}, {1, 2, 5}};
    conversion c;
    // With ridges off, an angle cannot make the side a ridge, so the feature found here comes from
    // the three faces that meet in it.
    c.settings.compute_ridges = 0;
    ASSERT_EQ(c.import(m), 0);
    EXPECT_TRUE(c->non_manifold);
    EXPECT_TRUE(c.is_feature(1, 2));
    EXPECT_TRUE(c->vertex(1).flags & mesh2cad_vertex_corner);
}

// Three quadrangles with two opposite corners in common: a flat lens with a triangular rim.
TEST(mesh_import, quadrangles_are_not_cut_along_one_line)
{
    input_mesh lens;
    lens.vertices = {{0, 0, 0.3}, {0, 0, -0.3}, {1, 0, 0}, {-0.5, 0.8, 0}, {-0.5, -0.8, 0}};
    // Corners 1 and 2 are opposite in all three. Cutting each along 1-2 would give that line six
    // triangles, so the choice of diagonal must take the other quadrangles into account.
    lens.quadrangles = {{1, 3, 2, 4}, {1, 4, 2, 5}, {1, 5, 2, 3}};
    conversion c;
    ASSERT_EQ(c.import(lens), 0);
    EXPECT_FALSE(c->non_manifold);
}

TEST(mesh_import, a_quadrangle_is_not_cut_along_a_side_of_others)
{
    for (const int from : {1, 2}) {
        input_mesh m;
        m.vertices = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0.5, 0.5, 1}, {0.5, 0.5, 2}};
        m.quadrangles = {{1, 2, 3, 4}};
        // The two triangles already share one diagonal of the square, 1-3 or 2-4. A cut along it
        // would bring four faces together there. Both diagonals are tried, so a fixed choice would
        // fail one round.
        m.triangles = {{from, from + 2, 5}, {from, from + 2, 6}};
        conversion c;
        ASSERT_EQ(c.import(m), 0);
        EXPECT_FALSE(c->non_manifold) << from;
    }
}

TEST(mesh_import, edges_beside_the_surface_are_free)
{
    input_mesh m = input_sheet(2, 2);
    m.vertices.insert(m.vertices.end(), {{5, 5, 0}, {6, 5, 0}});
    m.edges = {{1, 2, 4}, {10, 11, 3, 1}};
    conversion c;
    ASSERT_EQ(c.import(m), 0);
    ASSERT_EQ(c->free_edges.vertex_count(), 11);
    // Edge 1-2 is a side of the sheet's faces and does not count as free. Vertices 10 and 11
    // belong to no face, so their edge does, with one end at each.
    for (int v = 1; v <= 11; v++)
        EXPECT_EQ(c->free_edges.degree(v), v >= 10 ? 1 : 0);
    EXPECT_TRUE(c.is_feature(10, 11));
}

TEST(mesh_import, memory_runs_out_cleanly)
{
    input_mesh m = two_squares();
    m.quadrangles = {{2, 5, 7, 4}};
    m.edges = {{1, 2, 4}, {1, 5}};
    // A second copy of triangle 1 with another tag, 2 instead of 1, beside a side without length
    // and extra edges, so that the failing allocations reach the cleaning code too.
    m.triangles.push_back(m.triangles[0]);
    m.triangle_tags = {1, 0, 0, 0, 2};
    // Context and mesh are made outside the lambda, so their allocations are not among those that
    // fail, and the same mesh serves every round. The working context is made and released anew
    // inside it.
    context_owner owner;
    orvel_mesh *mesh = m.make(owner.context);
    every_allocation_fails_in_turn([&] {
        mesh2cad_settings settings;
        settings.context = owner.context;
        settings.input_mesh_resolution_length = 1.5;
        const owned<mesh2cad_context> context = mesh2cad_new(mesh, settings);
        return context ? mesh2cad_import_mesh(*context) : status_no_memory;
    });
}
