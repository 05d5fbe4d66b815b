// Where the front of the quadrangle modes puts its points, the order of its edges, and how it closes them.
#include "front_face.h"
#include "quad_patch.h"

// A face ten units wide whose lower side has an edge of a length in the middle: points 6 and 7.
struct edge_over_face {
    // Declared before the mesh, so it's destroyed after it. It's a copy, so a test may change its
    // own face afterwards without touching this one.
    test_face face;
    owned<mesh2d> mesh;
    mesh2d_front_candidate candidate;

    edge_over_face(double length, const test_face &sizes) : face(sizes)
    {
        // The outline's vertices are numbered from 5, which makes the ends of the middle edge 6
        // and 7. The edge is centred on x = 5: a length of 2.9 runs from 3.55 to 6.45.
        face.loops = {{{{0, 0}, {5 - length / 2, 0}, {5 + length / 2, 0}, {10, 0}, {10, 10}, {0, 10}}}};
        EXPECT_EQ(start_face(face, mesh), 0);
        for (mesh2d_length_polyline &polyline : mesh->polylines)
            polyline.eval = &mesh->eval;
        mesh->integration_threshold = 0.6;
        mesh->minimum_step = 0.0005;
        // Filled in by hand with what a test needs from the front: the two ends of the edge and
        // room for two new points.
        candidate.a = 6;
        candidate.b = 7;
        candidate.point_count = 2;
    }
    vec2 place(int point) const { return to_real(*mesh, candidate.points[point].uv); }
};

TEST(quad_placement, squares_over_edges)
{
    // With first set, the upper side keeps the length of the edge, 2.9 over 2.9, as long as it
    // stays between a third of the size and three times it; an edge of 4 has to be drawn in to 3
    // at most. Without it the side goes close to the size at once, to between 1 / 1.1 and 1.1.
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
        // The points must lie symmetrically about the middle of the edge: their mean is x = 5.
        EXPECT_NEAR(p.x + q.x, 10, 1e-6);
        EXPECT_GE(q.x - p.x, c.low - 1e-6) << c.length;
        EXPECT_LE(q.x - p.x, c.high + 1e-6) << c.length;
    }
}

// A side that is square to the edge leans in the parameters.
TEST(quad_placement, turns_sides_square_in_space)
{
    test_face face = square_face(1);
    face.surface = skewed_plane;
    edge_over_face edge(1, face);
    int accepted = 0;
    ASSERT_EQ(mesh2d_quad_ideal_points(*edge.mesh, edge.candidate, 1, accepted), 0);
    ASSERT_EQ(accepted, 1);
    for (int j : {0, 1}) {
        // Measured in space, from each end of the edge to the point above it. With a length of 1,
        // a part of at most 0.1 along the edge is a lean of less than 6 degrees.
        const vec3 side = edge.candidate.points[j].xyz - edge.mesh->points[6 + j].xyz;
        EXPECT_NEAR(length(side), 1, 0.006);
        EXPECT_LE(std::fabs(side.x), 0.1);
    }
}

// Over a boundary layer the points stay where the layer's sizes put them, and carry its mark.
TEST(quad_placement, keeps_sides_over_layers)
{
    edge_over_face edge(2.9, square_face(1));
    // Replaces the size after the face is set up: still 1 everywhere, but flagged as belonging to
    // a layer. Without the flag, the same edge with first = 0 gets points about 1 apart, as tested
    // above; here they must stay 2.9 apart.
    edge.mesh->size = [](mesh2d_surface_eval &at, double *size, void *) {
        at.flags |= surface_eval_in_layer;
        *size = 1;
        return 0;
    };
    int accepted = 0;
    ASSERT_EQ(mesh2d_quad_ideal_points(*edge.mesh, edge.candidate, 0, accepted), 0);
    ASSERT_EQ(accepted, 1);
    EXPECT_NEAR(edge.place(1).x - edge.place(0).x, 2.9, 1e-6);
    for (const mesh2d_front_point &point : edge.candidate.points)
        EXPECT_TRUE(point.size.flags & mesh2d_size_in_layer);
}

TEST(quad_placement, refuses_what_leaves_the_face)
{
    test_face face = square_face(1);
    // The face is 10 high, so a side of 11 ends beyond its upper edge.
    face.size = [](const vec2 &) { return 11.0; };
    edge_over_face edge(1, face);
    // Starts at 1, so the call must write the refusal itself. It still returns 0, as a refused
    // place isn't an error.
    int accepted = 1;
    ASSERT_EQ(mesh2d_quad_ideal_points(*edge.mesh, edge.candidate, 1, accepted), 0);
    EXPECT_EQ(accepted, 0);
    // The edge itself, at y = 0, has a size of 1, but above it there is none, so the new points
    // find no valid size.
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
        // A frame turned by the angle with the size 1 in all directions, so only its direction can
        // make the sides slant.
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
        // Beyond this slant both points fall on the same place, and the edge gets a triangle in
        // place of a quadrangle.
        if (std::fabs(degrees) > 30) {
            EXPECT_EQ(length(edge.place(0) - edge.place(1)), 0);
            continue;
        }
        for (int j : {0, 1}) {
            const vec2 side = edge.place(j) - vec2{4.5 + j, 0};
            // The angle from the upright, positive to the left like a turn counter-clockwise, so
            // it can be compared with the frame's angle directly.
            EXPECT_NEAR(std::atan2(-side.x, side.y) * 180 / M_PI, degrees, 2);
            // A slanting side that leans away from the edge is longer, the other one shorter.
            const double stretch = std::fabs(degrees) < 20 ? 0 : (j == 0) == (side.x < 0) ? 0.1 : -0.1;
            // At 25 degrees both sides lean to the left. The left one leans away from the edge and
            // should be about 1.1 long, the right one leans over it and should be about 0.9; at
            // -25 degrees it's the other way round. Up to 10 degrees both stay at 1.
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
    // The rings are 5-6-7-8 and 9-10-11-12, the open line is 13-14-15.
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
        // Counts where an edge doesn't start at the end of the one before. Three chains in a row
        // need two breaks; a third is allowed, as when the open line is entered at 14 and its edge
        // from 13 comes separately.
        breaks += i > 0 && context.candidates[i].a != context.candidates[i - 1].b;
    }
    // A set of ten different edges in ten places means that the sorting has neither lost nor
    // doubled one.
    EXPECT_EQ(seen.size(), 10u);
    EXPECT_LE(breaks, 3);
    EXPECT_EQ(check_mesh2d(*mesh), "");
}

// Front edges along the lower side of a patch, each with the vertices that its two points became.
TEST(quad_placement, closes_edges_with_quadrangles)
{
    // The first six points are the outline; 6 and 7 are free vertices one unit above 1 and 2, so
    // 1, 2, 7, 6 is a square.
    const std::vector<vec2> points = {{-1, 0}, {0, 0}, {1, 0}, {2, 0}, {2, 2}, {-1, 2}, {0, 1}, {1, 1}};
    const struct {
        const char *name;
        // In the row with the neighbour before, edge 2-3 proposes 6 above point 2, while edge 1-2
        // already has 7 there. The common point wins and the quadrangle is {2, 3, 4, 7}. In the
        // last row, edge 1-2 likewise takes 7 from the edge behind it in place of its own 4.
        std::vector<std::array<int, 4>> front; // its ends and new vertices
        size_t closed;                         // place of the edge to close
        std::array<int, 2> constrained;        // an edge that nothing crosses
        element_set quads;
        int accepted; // triangles
    } cases[] = {
        {"a square, with the diagonal to turn", {{1, 2, 6, 7}}, 0, {1, 6}, {{1, 2, 6, 7}}, 2},
        {"both points on one vertex", {{1, 2, 6, 6}}, 0, {1, 6}, {}, 1},
        {"a constrained diagonal", {{1, 2, 6, 7}}, 0, {2, 6}, {}, 2},
        {"the first point out of reach", {{1, 2, 6, 7}}, 0, {1, 7}, {}, 1},
        {"the neighbour before has the common point", {{1, 2, 6, 7}, {2, 3, 6, 4}}, 1, {1, 6}, {{2, 3, 4, 7}}, 2},
        {"the neighbour behind has it", {{1, 2, 6, 4}, {2, 3, 7, 4}}, 0, {1, 6}, {{1, 2, 6, 7}}, 2},
    };
    double size = 1;
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        // An edge can be constrained only if the mesh has it, so the square is cut from 2 to 6
        // when that diagonal is to be held, and from 1 to 7 otherwise.
        const bool turned = c.constrained == std::array{2, 6};
        const owned<mesh2d> mesh =
            make_patch({points, 6, {turned ? patch_element{1, 2, 6} : patch_element{1, 2, 7}, {6, 7, 4}}}, size);
        for (int t = 1; t <= mesh->triangle_count; t++) {
            mesh2d_triangle &triangle = mesh->triangles[t];
            // The kind of an edge is stored at the corner opposite to it. The three corner indices
            // add up to 3, so for corners 0 and 2 the edge is number 1. The loop meets the edge
            // from both of its triangles and marks both sides.
            const int i = corner_of(triangle, c.constrained[0] + 5), j = corner_of(triangle, c.constrained[1] + 5);
            if (i >= 0 && j >= 0)
                triangle.kinds[3 - i - j] = mesh2d_kind_internal;
        }
        mesh2d_frontal_context context;
        context.mesh = mesh.get();
        ASSERT_EQ(mesh2d_next_colour(*mesh), 0);
        context.frozen_colour = mesh2d_colour_counter(*mesh);
        for (const auto &[a, b, p0, p1] : c.front) {
            mesh2d_front_candidate candidate;
            candidate.a = a + 5;
            candidate.b = b + 5;
            candidate.point_count = 2;
            candidate.points[0].vertex = p0 + 5;
            candidate.points[1].vertex = p1 + 5;
            // The points aren't to be inserted: they name vertices that the mesh has already.
            for (mesh2d_front_point &point : candidate.points)
                point.flags = mesh2d_front_existing;
            ASSERT_EQ(context.candidates.append(candidate), 0);
        }
        ASSERT_EQ(mesh2d_quad_accept_candidate(context, static_cast<int>(c.closed)), 0);
        EXPECT_TRUE(context.candidates[static_cast<int>(c.closed)].flags & mesh2d_candidate_done);
        EXPECT_EQ(context.accepted.count, c.accepted);
        element_set quads = elements_of(*mesh, points);
        // Free triangles are left out of the comparison; those accepted are checked by their count
        // above. With the diagonal 2-6 constrained, two triangles are accepted but no quadrangle
        // is made.
        std::erase_if(quads, [](const std::set<int> &element) { return element.size() == 3; });
        EXPECT_EQ(quads, c.quads);
        EXPECT_EQ(check_mesh2d(*mesh), "");
    }
}
