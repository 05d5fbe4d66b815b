// The boundary of a face in the triangulation: its edges recovered, the regions that they part told apart.
#include "facemesh/triangles/boundary.h"

#include "support/allocation.h"
#include "support/mesh2d_check.h"

#include <gtest/gtest.h>

#include <cmath>

static double unit_size = 1;

static test_loop box(double x0, double y0, double x1, double y1, int kind = mesh2d_kind_boundary)
{
    return {{{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}}, kind};
}

static test_loop segment(const vec2 &a, const vec2 &b)
{
    return {{a, b}, mesh2d_kind_internal, false};
}

// Teeth 1000 times as long as wide.
static test_loop comb(int teeth)
{
    test_loop loop = {{{0, -1}, {static_cast<double>(teeth), -1}}};
    for (int i = teeth; i-- > 0;) {
        loop.points.push_back({i + 0.75, 0});
        loop.points.push_back({i + 0.7, 500.0 + i % 3});
        loop.points.push_back({i + 0.3, 500.0 - i % 2});
        loop.points.push_back({i + 0.25, 0});
    }
    return loop;
}

// A wave whose vertices lie almost in line.
static test_loop wave(int count, double height)
{
    test_loop loop = {{{1, 0.5}, {0, 0.5}}};
    for (int i = 0; i <= count; i++)
        loop.points.push_back({static_cast<double>(i) / count, height * std::sin(40.0 * i / count)});
    return loop;
}

TEST(boundary, regions_have_their_areas)
{
    const struct {
        const char *what;
        std::vector<test_loop> loops;
        double area;
    } cases[] = {
        {"hole with an island", {box(0, 0, 10, 10), box(3, 3, 7, 7), box(4.5, 4.5, 5.5, 5.5)}, 100 - 16 + 1},
        {"an inner edge changes nothing", {box(0, 0, 10, 10), segment({2, 2}, {8, 3})}, 100},
        {"a second region replaces the first", {box(0, 0, 10, 10), box(3, 3, 7, 7, mesh2d_kind_inside_second)}, 16},
        {"a second region alone", {box(0, 0, 10, 10, mesh2d_kind_outside_second)}, 100},
        {"comb", {comb(50)}, polygon_area(comb(50).points)},
        {"wave", {wave(300, 1e-6)}, polygon_area(wave(300, 1e-6).points)},
        {"rings", {ring({0, 0}, 1, 5000), ring({0, 0}, 0.999, 5000)}, ring_area(1, 5000) - ring_area(0.999, 5000)},
    };
    for (const auto &c : cases)
        for (uint32_t flags : {0u, mesh2d_isotropic_insertion}) {
            const owned<mesh2d> mesh = make_domain(c.loops, &unit_size);
            mesh->flags |= flags;
            ASSERT_EQ(boundary_mesh(*mesh), 0) << c.what;
            EXPECT_NEAR(domain_area(*mesh), c.area, 1e-9 * c.area) << c.what;
            EXPECT_EQ(check_mesh2d(*mesh), "") << c.what;
            for (const mesh2d_boundary_edge *edge = mesh->edges.edges.begin() + 1; edge < mesh->edges.edges.end();
                 edge++)
                ASSERT_TRUE(edge->flags & mesh2d_edge_recovered) << c.what;
        }
}

// As the line stage asks whether edges of a face cross in its parameter plane.
TEST(boundary, crossing_edges_are_refused)
{
    const struct {
        test_loop first, second;
        int status;
    } cases[] = {
        {segment({0, 0}, {1, 1}), segment({0, 1}, {1, 0}), -1},
        {segment({0, 0}, {1, 0.1}), segment({0, 0.2}, {1, 0.3}), 0},
        {segment({0, 0}, {1, 0}), segment({0.5, 0}, {0.5, 1}), -1},
    };
    for (const auto &c : cases) {
        const owned<mesh2d> mesh = make_domain({c.first, c.second}, &unit_size);
        mesh->flags |= mesh2d_isotropic_insertion;
        ASSERT_EQ(mesh2d_insert_boundary_points(*mesh), 0);
        EXPECT_EQ(mesh2d_recover_boundary_edges(*mesh, nullptr), c.status);
        EXPECT_EQ(check_mesh2d(*mesh), "");
    }
}

TEST(boundary, a_gap_never_leaks)
{
    test_loop open = box(0, 0, 1, 1);
    open.closed = false;
    const owned<mesh2d> mesh = make_domain({open}, &unit_size);
    EXPECT_TRUE(boundary_mesh(*mesh) != 0 || domain_area(*mesh) == 0);
}

// Two close neighbours in the wrong order: the boundary crosses itself until they exchange their places.
TEST(boundary, resilient_mode_exchanges_close_vertices)
{
    const test_loop wrong = {{{0, 0}, {1, 0.05}, {1, 0}, {0, 1}}};
    const std::vector<vec2> right = {{0, 0}, {1, 0}, {1, 0.05}, {0, 1}};
    const owned<mesh2d> mesh = make_domain({wrong}, &unit_size);
    EXPECT_EQ(boundary_mesh(*mesh), -1);

    const owned<mesh2d> resilient = make_domain({wrong}, &unit_size);
    resilient->resilient_mode = 1;
    for (int p = 5; p <= resilient->point_count; p++)
        resilient->points[p].flags |= mesh2d_point_movable;
    int retry = 0;
    ASSERT_EQ(mesh2d_insert_boundary_points(*resilient), 0);
    ASSERT_EQ(mesh2d_recover_boundary_edges(*resilient, &retry), 0);
    EXPECT_EQ(retry, 1);
    EXPECT_EQ(check_mesh2d(*resilient), "");
    ASSERT_EQ(boundary_mesh(*resilient), 0);
    EXPECT_NEAR(domain_area(*resilient), polygon_area(right), 1e-12);
    EXPECT_EQ(resilient->exchanged_edges.count(), 1);
}

TEST(boundary, forced_edges_keep_each_other)
{
    const owned<mesh2d> mesh = make_domain({ring({0, 0}, 1, 60)}, &unit_size);
    ASSERT_EQ(boundary_mesh(*mesh), 0);
    const int across[2] = {5, 35}, beside[2] = {6, 35}, against[2] = {20, 50};
    int missing = 0, triangle = 0;
    ASSERT_EQ(mesh2d_force_edge(*mesh, across, beside, 0, missing), 0);
    EXPECT_EQ(missing, 0);
    for (const int *edge : {across, beside}) {
        ASSERT_EQ(mesh2d_find_edge(*mesh, edge[0], edge[1], triangle), 0);
        EXPECT_NE(triangle, 0);
    }
    ASSERT_EQ(mesh2d_force_edge(*mesh, across, against, 0, missing), 0); // they cross
    EXPECT_EQ(missing, 1);
    EXPECT_EQ(check_mesh2d(*mesh), "");
}

TEST(boundary, swap_passes_make_a_bad_mesh_delaunay)
{
    for (int pass = 0; pass < 3; pass++) {
        const owned<mesh2d> mesh = make_domain({ring({0, 0}, 1, 40), ring({0.1, 0}, 0.5, 37)}, &unit_size);
        ASSERT_EQ(boundary_mesh(*mesh), 0);
        mesh2d_swap_criteria any;
        any.area_tolerance = 1;
        int shaken = 0;
        for (int t = 1; t <= mesh->triangle_count; t++) {
            int swapped = 0;
            if (!is_live(mesh->triangles[t]))
                continue;
            ASSERT_EQ(mesh2d_swap_edge(*mesh, t, t % 3, any, swapped), 0);
            shaken += swapped;
        }
        EXPECT_GT(shaken, 5);
        ASSERT_EQ(pass == 2 ? mesh2d_swap_pass_circumcircle(*mesh) : mesh2d_swap_pass(*mesh, pass), 0);
        EXPECT_EQ(check_mesh2d(*mesh), "");
        EXPECT_NEAR(domain_area(*mesh), ring_area(1, 40) - ring_area(0.5, 37), 1e-9);
        if (pass == 0)
            continue;
        for (int t = 1; t <= mesh->triangle_count; t++) // no corner opposite a free edge lies in the circle
            for (int k = 0; k < 3; k++) {
                const mesh2d_triangle &triangle = mesh->triangles[t];
                const int n = triangle.neighbours[k];
                if (!is_live(triangle) || !n || triangle.kinds[k] || (pass == 1 && !in_domain(*mesh, triangle)))
                    continue;
                const mesh2d_circle circle = mesh2d_circumcircle(*mesh, t);
                const int d = mesh->triangles[n].vertices[edge_towards(mesh->triangles[n], t)];
                EXPECT_GT(length2(mesh->points[d].uv - circle.centre), circle.radius2 * (1 - 1e-6));
            }
    }
}

TEST(boundary, every_allocation_fails_in_turn)
{
    every_allocation_fails_in_turn([] {
        const owned<mesh2d> mesh = make_domain({comb(3)}, &unit_size);
        return mesh ? boundary_mesh(*mesh) : status_no_memory;
    });
}
