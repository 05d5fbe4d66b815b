// A split reaches every face on the curve, and a failed one changes nothing.
#include "linemesh/fixture.h"
#include "support/allocation.h"

#include <random>

TEST(segment_split, reaches_a_reversed_twin_at_the_same_place)
{
    // At this scale the sides of the box are 10 long, which the lengths 4 and 6 below rely on.
    line_fixture f(model_box, {.reversed = true, .scale = 10});
    f.build();
    line_mesh_segment *segment = nullptr;
    for (line_mesh_segment *group : f.mesher.groups) // a curve whose two edges run in opposite directions
        if (group->first_twin->orientation != group->first_twin->next_twin->orientation)
            segment = group->first_twin;
    ASSERT_TRUE(segment);
    // Taken before the split, which links the twins anew.
    line_mesh_segment *twin = segment->next_twin, *rest = nullptr;
    // The first segment keeps its first 4 units and rest gets the other 6. The twin runs the other
    // way, so its own first part is the one of length 6.
    ASSERT_EQ(line_mesh_segment_split(*segment, 4, rest), 0);
    f.expect_consistent();
    EXPECT_NEAR(segment->length, 4, 1e-12);
    EXPECT_NEAR(rest->length, 6, 1e-12);
    EXPECT_NEAR(twin->length, 6, 1e-12);
    // The far part heads a ring of its own together with the old twin, while the near part now
    // faces the segment that follows the twin.
    EXPECT_EQ(rest->first_twin, rest);
    EXPECT_EQ(rest->next_twin, twin);
    EXPECT_EQ(segment->next_twin, twin->next);
}

TEST(segment_split, keeps_all_twins_together_on_every_model)
{
    for (const model_case &c : all_models()) {
        for (const bool coorientation : {true, false}) {
            line_fixture f(c.make, {.samples = 24, .coorientation = coorientation, .reversed = true});
            f.build();
            // A fixed seed repeats the same splits in every run, so a failure can be reproduced.
            std::mt19937 random(1);
            for (int i = 0; i < 300; i++) {
                // A model without faces has only its wire, and there the first segment is split
                // again and again.
                line_mesh_segment *segment = f.mesher.wires.empty() ? nullptr : f.mesher.wires[0].first,
                                  *rest = nullptr;
                if (!f.mesher.faces.empty()) {
                    line_mesh_face &face = f.mesher.faces[static_cast<int>(random() % f.mesher.faces.count)];
                    segment = face.segments[static_cast<int>(random() % face.segments.count)];
                }
                // Runs from 0 to 0.999, so a split right at the start of a segment is tried as
                // well and must also return 0.
                const double share = static_cast<double>(random() % 1000) / 1000;
                // An edge that is degenerated has no length to divide.
                if (!segment->edge->is_degenerated()) {
                    ASSERT_EQ(line_mesh_segment_split(*segment, share * segment->length, rest), 0);
                }
            }
            f.expect_consistent();

            // Half of the curves start again, the others stay as they are.
            const int kept = segment_count(f.mesher.faces.empty() ? f.mesher.wires[0] : f.mesher.faces[0].edges[0]);
            // Edges with the same parity of number as the first edge lose the mark and stay. The
            // choice goes by the number of the curve, so all edges on one curve are treated alike,
            // as twins must be.
            for (line_mesh_face &face : f.mesher.faces)
                for (line_mesh_edge &edge : face.edges)
                    if (edge.source->id % 2 == f.mesher.faces[0].edges[0].source->id % 2)
                        edge.flags &= ~line_edge_rediscretise;
            for (line_mesh_wire &wire : f.mesher.wires)
                wire.flags &= ~line_edge_rediscretise;
            ASSERT_EQ(line_mesh_recompute(f.mesher), 0);
            f.expect_consistent();
            EXPECT_EQ(segment_count(f.mesher.faces.empty() ? f.mesher.wires[0] : f.mesher.faces[0].edges[0]), kept);
            for (line_mesh_face &face : f.mesher.faces) {
                // A face is rebuilt exactly when at least one of its edges starts again; both
                // directions are checked.
                EXPECT_EQ(std::any_of(face.edges.begin(), face.edges.end(),
                                      [](const line_mesh_edge &edge) { return edge.flags & line_edge_rediscretise; }),
                          (face.flags & line_face_rebuilt) != 0);
                for (line_mesh_edge &edge : face.edges)
                    if (edge.flags & line_edge_rediscretise) {
                        // Starting again leaves a single segment from end to end, whatever the
                        // random splits had made of it.
                        EXPECT_EQ(segment_count(edge), 1);
                    }
            }
        }
    }
}

TEST(segment_split, puts_points_on_the_surface_when_asked)
{
    line_fixture f(model_cylinder, {.samples = 8});
    // Set before the build and the splits. Mixing neighbours among the few samples of a circle
    // would give a point inside the radius of 1, so the tight bound below holds only for points
    // evaluated on the surface.
    f.mesher.evaluate_surface = true;
    f.build();
    for (line_mesh_edge &edge : f.mesher.faces[0].edges) {
        line_mesh_segment *rest = nullptr;
        ASSERT_EQ(line_mesh_segment_split(*edge.first, 0.3 * edge.length(), rest), 0);
        // The new point is the one where rest begins.
        const vec3 &p = line_segment_vertex(*rest, 0).xyz;
        EXPECT_NEAR(std::hypot(p.x, p.y), 1, 1e-12);
    }
}

TEST(segment_split, a_failed_allocation_leaves_the_line_meshes_whole)
{
    line_fixture f(model_capped_cylinder, {.samples = 16});
    f.import();
    every_allocation_fails_in_turn([&] {
        f.reset();
        int status = line_mesh_build(f.mesher);
        // Remembered apart from status, which the splits overwrite. A build that failed leaves
        // nothing to check, but after a failed split the line meshes must be as consistent as
        // before.
        const bool built = status == 0;
        for (int i = 0; i < 400 && status == 0; i++) {
            line_mesh_segment *rest = nullptr;
            // Halving the longest segment each time spreads the splits over the curves and keeps
            // the pieces from getting too small.
            line_mesh_segment *longest = f.mesher.groups[0];
            for (line_mesh_segment *group : f.mesher.groups)
                longest = group->length > longest->length ? group : longest;
            status = line_mesh_segment_split(*longest, 0.5 * longest->length, rest);
        }
        if (built)
            f.expect_consistent();
        return status;
    });
}

// Two edges of the square leave its first corner: edge 0 starts where edge 3 ends. The latter is bent by hand.
TEST(segment_tests, a_fold_is_seen_unless_the_chords_follow_their_curves)
{
    line_fixture f(model_square);
    f.build();
    line_mesh_face &face = f.mesher.faces[0];
    const auto test = [&] {
        const line_crossing_tolerance tolerance{1e-16, 1e-11, 1e-12, 0.1};
        return line_segment_fold_test(face, 0, 0, 3, 1, tolerance, line_fold::shared_vertex);
    };
    EXPECT_FALSE(test().folded);
    // Now the last segment comes from (7, 0) and lies on the first one, with no angle between
    // them.
    line_segment_vertex(*face.segments[3], 0).uv = {7, 0};
    EXPECT_FALSE(test().folded);
    EXPECT_TRUE(test().thin); // both are straight: no split can part them

    // The curve behind the chord now bends through (5, 1), so a split can lift the chord off the
    // first edge and the fold is worth telling.
    const vec2 bent[3] = {{0, 10}, {5, 1}, {0, 0}};
    f.run.model->faces[0].edges[3].support_uv = bent;
    // Index of the last of the three points; the segment has to span the whole bent curve.
    face.segments[3]->last_support = 2;
    EXPECT_TRUE(test().folded);
    EXPECT_FALSE(test().ambiguous);
    // The angle is 2.5e-5 / 7 = 3.6e-6, and half its square gives the value noted here, between
    // the 1e-12 and 1e-11 of the tolerance.
    line_segment_vertex(*face.segments[3], 0).uv = {7, 2.5e-5}; // 1 - cos = 6.4e-12
    EXPECT_TRUE(test().folded);
    EXPECT_TRUE(test().ambiguous);
    // The point (5, 1) lies farthest from the nearly flat chord, at a distance of about 1, and the
    // square of that is 1 too.
    EXPECT_NEAR(line_segment_uv_deviation2(*face.segments[3]), 1, 1e-4);
}
