// Points on one side of a thin strip get a counterpart on the other.
#include "linemesh/thin_strips.h"
#include "linemesh/fixture.h"
#include "support/flat_face.h"

// 10 x width, its lower side in two parts that meet at x = 5.
static cad_model_ptr make_strip_model(orvel_context *context, double width)
{
    return flat_model(context, {flat_line(1, 1, 2, {0, 0}, {5, 0}), flat_line(2, 2, 3, {5, 0}, {10, 0}),
                                flat_line(3, 3, 4, {10, 0}, {10, width}), flat_line(4, 4, 5, {10, width}, {0, width}),
                                flat_line(5, 5, 1, {0, width}, {0, 0})});
}

static line_fixture make_strip(double width)
{
    return line_fixture([width](orvel_context *context) { return make_strip_model(context, width); });
}

TEST(thin_strips, a_point_gets_a_counterpart_across_a_thin_strip_only)
{
    const struct {
        double width;
        bool strong, imposed;
        int segments; // of the upper side
    } cases[] = {{0.1, false, false, 2}, {0.3, false, false, 1}, {0.1, true, false, 2}, {0.9, true, false, 2},
                 {1.1, true, false, 1},  {0.1, false, true, 1},  {0.1, true, true, 1}};
    for (const auto &c : cases) {
        line_fixture f = make_strip(c.width);
        f.mesher.optimise_thin_strips_more = c.strong;
        f.build();
        f.edge(4).required_points = c.imposed ? 2 : 0;
        ASSERT_EQ(line_mesh_optimise_thin_strips(f.mesher), 0);
        f.expect_consistent();
        EXPECT_EQ(segment_count(f.edge(4)), c.segments) << c.width << c.strong;
        if (c.segments == 2) {
            EXPECT_NEAR(line_segment_vertex(*f.edge(4).first, 1).xyz.x, 5, 1e-9);
        }
        for (const int id : {1, 2, 3, 5})
            EXPECT_EQ(segment_count(f.edge(id)), 1);
    }
}

// Several threads look at a long boundary in stretches: the ends that ask for points come late.
TEST(thin_strips, several_threads_see_all_of_a_long_boundary)
{
    for (const int threads : {1, 4}) {
        line_fixture f = make_strip(0.05);
        f.mesher.threads = threads;
        f.build();
        f.discretise([](const line_mesh_edge &edge, double share) {
            const bool fine = edge.source->id == 1 || (edge.source->id == 2 && std::abs(share - 0.5) > 0.25);
            return fine ? 0.01 : 10;
        });
        ASSERT_EQ(segment_count(f.edge(4)), 1);
        ASSERT_EQ(line_mesh_optimise_thin_strips(f.mesher), 0);
        f.expect_consistent();
        EXPECT_EQ(segment_count(f.edge(4)), 3) << threads; // two long segments face it
    }
}

// In a later pass only faces with new sizes are looked at, and those beside them whose boundary they split.
TEST(thin_strips, a_split_goes_on_in_the_face_beside_it)
{
    constexpr double width = 0.1;
    line_fixture f([](orvel_context *context) {
        cad_model_ptr model = make_strip_model(context, width);
        add_flat_face(*model,
                      {flat_line(4, 4, 5, {10, width}, {0, width}), flat_line(6, 5, 6, {0, width}, {0, 2 * width}),
                       flat_line(7, 6, 7, {0, 2 * width}, {10, 2 * width}),
                       flat_line(8, 7, 4, {10, 2 * width}, {10, width})});
        return model;
    });
    f.build();
    f.mesher.pass = 2;
    f.mesher.faces[0].flags |= line_face_rebuilt;
    ASSERT_EQ(line_mesh_optimise_thin_strips(f.mesher), 0);
    f.expect_consistent();
    EXPECT_EQ(segment_count(f.edge(4)), 2);
    EXPECT_EQ(segment_count(f.edge(7)), 2);
}

// Two wavy sides, one finely cut: the other one follows, and no point asks for a point in return.
TEST(thin_strips, ends_on_wavy_strips)
{
    const auto wave = [](double x) { return 0.3 * std::sin(2 * x); };
    for (const bool strong : {false, true}) {
        line_fixture f([&](orvel_context *context) {
            return flat_model(context, {{1,
                                         {1, 2},
                                         500,
                                         [&](double t) {
                                             return vec2{10 * t, wave(10 * t)};
                                         }},
                                        flat_line(2, 2, 3, {10, wave(10)}, {10, wave(10) + 0.02}),
                                        {3,
                                         {3, 4},
                                         500,
                                         [&](double t) {
                                             return vec2{10 - 10 * t, wave(10 - 10 * t) + 0.02};
                                         }},
                                        flat_line(4, 4, 1, {0, 0.02}, {0, 0})});
        });
        f.mesher.optimise_thin_strips_more = strong;
        f.build();
        f.discretise([](const line_mesh_edge &edge, double) { return edge.source->id == 1 ? 0.45 : 5; });
        const int before = segment_count(f.edge(3));
        ASSERT_EQ(line_mesh_optimise_thin_strips(f.mesher), 0);
        f.expect_consistent();
        EXPECT_GT(segment_count(f.edge(3)), before + 10);
        EXPECT_LT(segment_count(f.edge(3)) + segment_count(f.edge(1)), 80);
        for (const line_mesh_segment *s = f.edge(3).first; s->next; s = s->next) {
            const vec2 &place = line_segment_vertex(*s, 1).uv;
            EXPECT_NEAR(place.y, wave(place.x) + 0.02, 1e-4);
        }
    }
}

// What is made on one of two periodic sides comes on the other one too, where it faces no point. On a slanted strip
// that could go on until the segments are as short as the strip is wide.
TEST(thin_strips, corresponding_sides_do_not_drive_each_other_on)
{
    constexpr double width = 0.01;
    line_fixture f([](orvel_context *context) {
        return flat_model(context,
                          {flat_line(1, 1, 2, {0, 0}, {5, -10}), flat_line(2, 2, 3, {5, -10}, {5, -10 + width}),
                           flat_line(3, 3, 4, {5, -10 + width}, {0, width}), flat_line(4, 4, 1, {0, width}, {0, 0})});
    });
    f.mesher.optimise_thin_strips_more = true;
    f.build();
    line_mesh_segment *sides[] = {f.edge(1).first, f.edge(3).first};
    sides[1]->orientation = -1;
    line_mesh_link_twins(sides, 2);
    ASSERT_EQ(line_mesh_build_segment_table(f.mesher), 0);
    f.discretise(5.0);
    ASSERT_EQ(segment_count(f.edge(1)), 2);
    ASSERT_EQ(line_mesh_optimise_thin_strips(f.mesher), 0);
    f.expect_consistent();
    EXPECT_LT(segment_count(f.edge(1)), 3 * 2 * 11); // a neighbour on either side of every point in each round
}

TEST(thin_strips, every_curve_has_one_edge_that_places_its_points)
{
    for (const model_case &c : all_models()) {
        line_fixture f(c.make, {.samples = 32});
        f.build();
        f.discretise(0.5);
        ASSERT_EQ(line_mesh_optimise_thin_strips(f.mesher), 0) << c.name;
        f.expect_consistent();
        for (int curve = 1; curve <= f.run.model->curve_count(); curve++) {
            int chosen = 0;
            for (const int_pair &item : multimap_items_of_id(f.run.model->curves, curve))
                chosen += (f.mesher.faces[item.a].edges[item.b].flags & line_edge_import) != 0;
            EXPECT_EQ(chosen, 1) << c.name;
        }
    }
}
