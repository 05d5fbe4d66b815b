// Where the front of the quadrangle modes puts its points, and the order of its edges.
#include "front_face.h"

// A face ten units wide whose lower side has an edge of a length in the middle: points 6 and 7.
struct edge_over_face {
    test_face face;
    owned<mesh2d> mesh;
    mesh2d_front_candidate candidate;

    edge_over_face(double length, const test_face &sizes) : face(sizes)
    {
        face.loops = {{{{0, 0}, {5 - length / 2, 0}, {5 + length / 2, 0}, {10, 0}, {10, 10}, {0, 10}}}};
        EXPECT_EQ(start_face(face, mesh), 0);
        for (mesh2d_length_polyline &polyline : mesh->polylines)
            polyline.eval = &mesh->eval;
        mesh->integration_threshold = 0.6;
        mesh->minimum_step = 0.0005;
        candidate.a = 6;
        candidate.b = 7;
        candidate.point_count = 2;
    }
    vec2 place(int point) const { return to_real(*mesh, candidate.points[point].uv); }
};

TEST(quad_placement, squares_over_edges)
{
    const struct {
        double length;
        int first;
        double low, high; // the distance of the two points
    } cases[] = {{1, 1, 1, 1},       {1, 0, 1, 1},           {2.9, 1, 2.9, 2.9},     {2.9, 0, 1 / 1.1, 1.1},
                 {0.4, 1, 0.4, 0.4}, {0.4, 0, 1 / 1.1, 1.1}, {0.2, 1, 1.0 / 3, 3.0}, {4, 1, 1.0 / 3, 3.0}};
    for (const auto &c : cases) {
        edge_over_face edge(c.length, square_face(1));
        int accepted = 0;
        ASSERT_EQ(mesh2d_quad_ideal_points(*edge.mesh, edge.candidate, c.first, accepted), 0);
        ASSERT_EQ(accepted, 1);
        const vec2 p = edge.place(0), q = edge.place(1);
        EXPECT_NEAR(p.y, 1, 0.006);
        EXPECT_NEAR(q.y, 1, 0.006);
        EXPECT_NEAR(p.x + q.x, 10, 1e-6);
        EXPECT_GE(q.x - p.x, c.low - 1e-6) << c.length;
        EXPECT_LE(q.x - p.x, c.high + 1e-6) << c.length;
    }
}

TEST(quad_placement, refuses_what_leaves_the_face)
{
    test_face face = square_face(1);
    face.size = [](const vec2 &) { return 11.0; };
    edge_over_face edge(1, face);
    int accepted = 1;
    ASSERT_EQ(mesh2d_quad_ideal_points(*edge.mesh, edge.candidate, 1, accepted), 0);
    EXPECT_EQ(accepted, 0);
    face.size = [](const vec2 &uv) { return uv.y > 0 ? -1.0 : 1.0; };
    edge_over_face no_size(1, face);
    ASSERT_EQ(mesh2d_quad_ideal_points(*no_size.mesh, no_size.candidate, 1, accepted), 0);
    EXPECT_EQ(accepted, 0);
}

// With meshflow the new sides take the direction of the metric's frame, up to the slant where a triangle closes the
// edge.
TEST(quad_placement, meshflow_follows_the_frame)
{
    for (double degrees : {0.0, 10.0, 25.0, -25.0, 35.0, -35.0}) {
        SCOPED_TRACE(degrees);
        const double angle = degrees * M_PI / 180;
        test_face face = square_face(1);
        face.metric = [angle](const vec2 &) {
            aniso_metric m;
            metric_set_directions(m, {std::cos(angle), std::sin(angle), 0}, {-std::sin(angle), std::cos(angle), 0});
            m.sizes[0] = m.sizes[1] = m.sizes[2] = 1;
            return m;
        };
        edge_over_face edge(1, face);
        int accepted = 0;
        ASSERT_EQ(mesh2d_quad_ideal_points_meshflow(*edge.mesh, edge.candidate, 1, accepted), 0);
        ASSERT_EQ(accepted, 1);
        if (std::fabs(degrees) > 30) {
            EXPECT_EQ(length(edge.place(0) - edge.place(1)), 0);
            continue;
        }
        for (int j : {0, 1}) {
            const vec2 side = edge.place(j) - vec2{4.5 + j, 0};
            EXPECT_NEAR(std::atan2(-side.x, side.y) * 180 / M_PI, degrees, 2);
            // A slanting side that leans away from the edge is longer, the other one shorter.
            const double stretch = std::fabs(degrees) < 20 ? 0 : (j == 0) == (side.x < 0) ? 0.1 : -0.1;
            EXPECT_NEAR(length(side), 1 + stretch, 0.02);
        }
    }
}

// The edges of two rings and an open line, given in any order.
TEST(quad_placement, chains_the_front)
{
    test_face face = square_face(5);
    owned<mesh2d> mesh;
    ASSERT_EQ(start_face(face, mesh), 0);
    mesh2d_frontal_context context;
    context.mesh = mesh.get();
    const std::pair<int, int> edges[] = {{5, 6}, {8, 5},  {11, 12}, {7, 8},   {9, 10},
                                         {6, 7}, {12, 9}, {10, 11}, {14, 15}, {13, 14}};
    for (const auto &[a, b] : edges) {
        mesh2d_front_candidate candidate;
        candidate.a = a;
        candidate.b = b;
        ASSERT_EQ(context.candidates.append(candidate), 0);
    }
    ASSERT_EQ(mesh2d_quad_chain_candidates(context), 0);
    ASSERT_EQ(context.candidates.count, 10);
    int breaks = 0;
    std::set<std::pair<int, int>> seen;
    for (int i = 0; i < 10; i++) {
        seen.emplace(context.candidates[i].a, context.candidates[i].b);
        breaks += i > 0 && context.candidates[i].a != context.candidates[i - 1].b;
    }
    EXPECT_EQ(seen.size(), 10u);
    EXPECT_LE(breaks, 3);
    EXPECT_EQ(check_mesh2d(*mesh), "");
}
