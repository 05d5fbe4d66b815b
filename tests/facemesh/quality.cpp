// How good elements are, and the swaps and collapses that keep what is known of it.
#include "facemesh/quality.h"

#include "facemesh/in_space/poles.h"
#include "quad_patch.h"

#include <cmath>

static double unit_size = 1;

// A disc of free points around a centre point.
static owned<mesh2d> disc(int spokes)
{
    owned<mesh2d> mesh = make_domain({ring({0, 0}, 1, 20)}, &unit_size);
    EXPECT_EQ(boundary_mesh(*mesh), 0);
    mesh->base_point_count = mesh->point_count;
    for (const vec2 &uv : ring({0, 0}, 0.5, spokes).points)
        EXPECT_EQ(insert_point(*mesh, uv), 0);
    EXPECT_EQ(insert_point(*mesh, {0, 0}), 0);
    EXPECT_EQ(mesh2d_alloc_quality_arrays(*mesh), 0);
    return mesh;
}

TEST(quality, ideal_shapes_score_one)
{
    const double h = std::sqrt(3) / 2;
    EXPECT_NEAR(mesh2d_triangle_quality({0, 0, 0}, {1, 0, 0}, {0.5, h, 0}, h / 2), 1, 1e-12);
    EXPECT_EQ(mesh2d_triangle_quality({0, 0, 0}, {1, 0, 0}, {2, 0, 0}, 0), INFINITY);

    const owned<mesh2d> mesh =
        make_domain({{{{0, 0}, {1, 0}, {1, 1}, {0, 1}}}, {{{3, 0}, {5, 0}, {5, 1}, {3, 1}}}}, &unit_size);
    int corners[4] = {0, 1, 2, 3};
    do { // a square is one whatever its first corner and sense
        EXPECT_NEAR(mesh2d_quad_quality_3d(*mesh, 5 + corners[0], 5 + corners[1], 5 + corners[2], 5 + corners[3]), 1,
                    1e-12);
        EXPECT_NEAR(mesh2d_quad_quality_3d(*mesh, 9 + corners[0], 9 + corners[1], 9 + corners[2], 9 + corners[3]),
                    1.2124, 1e-4);
    } while (std::next_permutation(corners, corners + 4));
}

TEST(quality, convexity_in_the_plane)
{
    const struct {
        vec2 corner; // the third of a unit square
        int convex;
    } cases[] = {{{1, 1}, 1}, {{0.4, 0.4}, 0}, {{0.5, 0.5}, 0}, {{3, 3}, 1}, {{-1, -1}, 0}};
    for (const auto &c : cases) {
        const owned<mesh2d> mesh = make_domain({{{{0, 0}, {1, 0}, c.corner, {0, 1}}}}, &unit_size);
        EXPECT_EQ(mesh2d_quad_convex_uv(*mesh, 6, 7, 8, 5), c.convex) << c.corner.x;
    }
}

TEST(quality, swaps_keep_quadrangles)
{
    const owned<mesh2d> mesh = disc(6);
    buffer<int> ball;
    ASSERT_EQ(mesh2d_vertex_ball(*mesh, mesh->point_count, ball), 0);
    const int t = ball[0], edge = next_corner(corner_of(mesh->triangles[t], mesh->point_count)),
              n = mesh->triangles[t].neighbours[edge];
    int done = -1;
    const auto set_kind = [&](uint8_t kind) {
        mesh->triangles[t].kinds[edge] = mesh->triangles[n].kinds[edge_towards(mesh->triangles[n], t)] = kind;
    };
    set_kind(mesh2d_kind_internal);
    ASSERT_EQ(mesh2d_swap_with_quality(*mesh, t, edge, done), 0);
    EXPECT_EQ(done, 0);
    set_kind(0);
    mesh2d_pair(*mesh, t, edge);
    const double quality = mesh2d_pair_quad_quality(*mesh, t, edge);
    ASSERT_EQ(mesh2d_swap_with_quality(*mesh, t, edge, done), 0);
    EXPECT_EQ(done, 1);
    EXPECT_EQ(partner(mesh->triangles[t]), n);
    EXPECT_NEAR(mesh2d_pair_quad_quality(*mesh, t, partner_edge(mesh->triangles[t])), quality, 1e-12);
    EXPECT_GT(mesh->shapes[t].quality, 1);
    EXPECT_EQ(check_mesh2d(*mesh), "");
}

TEST(quality, collapse_keeps_the_mesh_whole)
{
    const struct {
        const char *what;
        int p, q; // counted from the centre backwards, or a boundary point
        int done;
    } cases[] = {{"the centre onto a spoke", 0, 2, 1},
                 {"a spoke onto the centre", 3, 0, 1},
                 {"two spokes that don't touch", 1, 4, 0}};
    for (const auto &c : cases) {
        const owned<mesh2d> mesh = disc(6);
        const double area = domain_area(*mesh);
        const int centre = mesh->point_count, p = centre - c.p, q = centre - c.q;
        int done = -1;
        ASSERT_EQ(mesh2d_collapse_vertex(*mesh, p, q, nullptr, 0, done), 0);
        EXPECT_EQ(done, c.done) << c.what;
        EXPECT_EQ(check_mesh2d(*mesh), "") << c.what;
        EXPECT_NEAR(domain_area(*mesh), area, 1e-12);
        ASSERT_EQ(mesh2d_collapse_vertex(*mesh, 7, 8, nullptr, 0, done), 0); // of the boundary
        EXPECT_EQ(done, 0);
    }
}

// Half of a quadrangle vanishes at the boundary of the face: the other half is free, and not joined to the outside.
TEST(quality, collapse_onto_the_boundary_frees_a_half)
{
    const quad_patch patch = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0.5, 0.5}}, 4, {{1, 2, 4, 0}, {2, 3, 4}, {3, 0, 4}}};
    const owned<mesh2d> mesh = make_patch(patch, unit_size);
    int done = 0;
    ASSERT_EQ(mesh2d_collapse_vertex(*mesh, 9, 5, nullptr, 0, done), 0);
    ASSERT_EQ(done, 1);
    EXPECT_EQ(elements_of(*mesh, patch.points), (element_set{{0, 1, 2}, {0, 2, 3}}));
}

// Beside a pole, here the side from the first point to the second, a triangle that is sound in the plane may show its
// back in space.
TEST(quality, nothing_turns_over_at_a_pole)
{
    const quad_patch patch = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0.1, 0.3}, {0.2, 0.1}, {0.6, 0.5}},
                              4,
                              {{0, 1, 5}, {1, 6, 5}, {1, 2, 6}, {2, 3, 6}, {3, 4, 6}, {4, 5, 6}, {3, 0, 4}, {0, 5, 4}}};
    for (const bool swapped : {true, false})
        for (const bool has_pole : {false, true}) {
            const owned<mesh2d> mesh = make_patch(patch, unit_size);
            if (has_pole) {
                mesh->points[5].reference = mesh->points[6].reference = 1;
                ASSERT_EQ(mesh2d_add_pole(*mesh, 5, 6), 0);
            }
            int done = -1;
            const int t = find_triangle(*mesh, 6, 11, 10);
            ASSERT_EQ(swapped ? mesh2d_swap_with_quality(*mesh, t, corner_of(mesh->triangles[t], 6), done)
                              : mesh2d_collapse_vertex(*mesh, 11, 9, nullptr, 0, done),
                      0);
            EXPECT_EQ(done, !has_pole);
        }
}
