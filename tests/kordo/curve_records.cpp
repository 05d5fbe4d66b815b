// The small operations on curves of a model.
#include "kordo/core/identities.h"
#include "kordo/periodicity/state.h"
#include "support/kordo_models.h"

namespace
{

struct curve_records : testing::Test {
    kordo_fixture f;

    // Every call puts a new face with a single outline into the fixture's model, so curves from
    // two calls never share a face.
    kordo_curve &add(const kordo_polyline &polyline) { return *add_kordo_face(f, {}, {polyline})->curves[0]; }
};

} // namespace

TEST_F(curve_records, a_sample_leaves_with_its_place_in_the_sources)
{
    kordo_curve &curve = add(kordo_segment({0, 0}, {10, 0}, 10));
    curve.first_sample = 1;
    curve.last_sample = 9;
    ASSERT_EQ(curve.sources.resize(3), 0);
    // Neighbouring sources share their border sample: 4 ends the first and begins the second.
    const int stretches[3][2] = {{1, 4}, {4, 6}, {6, 9}};
    for (int i = 0; i < 3; i++) {
        curve.sources[i].first = stretches[i][0];
        curve.sources[i].last = stretches[i][1];
    }
    // The index counts from the start of the array, not from first_sample. Samples 0 and 10 lie
    // outside 1 to 9 and go as well, so 11 - 3 = 8 stay.
    ASSERT_EQ(kordo_curve_remove_sample(curve, 5), 0);
    EXPECT_EQ(curve.samples.count, 8);
    EXPECT_EQ(curve.first_sample, 0);
    EXPECT_EQ(curve.last_sample, 7);
    const double expected[8] = {1, 2, 3, 4, 6, 7, 8, 9};
    for (int k = 0; k < 8; k++)
        EXPECT_EQ(curve.samples[k].uv.x, expected[k]);
    // Each border loses one for the dropped sample 0, and one more if it lies behind sample 5: 4
    // becomes 3, 6 becomes 4, 9 becomes 7.
    const int moved[3][2] = {{0, 3}, {3, 4}, {4, 7}};
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(curve.sources[i].first, moved[i][0]) << i;
        EXPECT_EQ(curve.sources[i].last, moved[i][1]) << i;
    }
    kordo_curve &shortest = add(kordo_segment({0, 0}, {2, 0}, 2));
    EXPECT_EQ(kordo_curve_remove_sample(shortest, 1), 0);
    // Two samples are left and index 1 is now an end, so the call refuses and the source keeps its
    // last index.
    EXPECT_EQ(kordo_curve_remove_sample(shortest, 1), -1);
    EXPECT_EQ(shortest.sources[0].last, 1);
}

TEST_F(curve_records, directions_follow_the_vertices_then_the_tangents)
{
    const kordo_polyline loop = {{0, 0}, {1, 0}, {1, 1}, {0, 0}}, back(loop.rbegin(), loop.rend());
    kordo_curve &a = add({{0, 0}, {1, 0}}), &b = add({{0, 0}, {1, 1}}), &c = add({{1, 0}, {0, 0}});
    kordo_curve &round = add(loop), &same = add(loop), &opposite = add(back), &still = add({{0, 0}, {0, 0}, {1, 0}});
    number_kordo_model(f);
    int first = 0;
    // Merges all curve ends at the origin into one vertex. The first one found has no partner yet
    // and only sets the id, so ids must not be 0.
    for (const kordo_face *face : f.model.faces)
        for (const int end : {0, 1}) {
            const kordo_curve &curve = *face->curves[0];
            if (length(kordo_curve_end(curve, end).xyz) > 0)
                continue;
            if (first)
                kordo_model_merge_xyz_vertices(f.model, first, curve.xyz_vertex_ids[end]);
            first = curve.xyz_vertex_ids[end];
        }
    // Both start at the merged vertex, which decides although their directions are 45 degrees
    // apart; c ends there. The closed loops have that vertex at both ends, so only their tangents
    // can tell.
    EXPECT_EQ(kordo_curve_compare_orientation(a, b), 1);
    EXPECT_EQ(kordo_curve_compare_orientation(a, c), -1);
    EXPECT_EQ(kordo_curve_compare_orientation(round, same), 1);
    EXPECT_EQ(kordo_curve_compare_orientation(round, opposite), -1);
    f.process->options.verbose_level = 20;
    // The first two points of this curve coincide, so its first step has no direction; the answer
    // falls back to 1, with a message.
    EXPECT_EQ(kordo_curve_compare_orientation(round, still), 1);
    ASSERT_EQ(f.texts.size(), 1u);
    EXPECT_EQ(f.texts[0].find("Unable to decide curve orientation"), 0u);
}

TEST_F(curve_records, a_pole_is_degenerated_and_a_short_edge_is_not)
{
    constexpr double pole = 3.141592653589793 / 2;
    const kordo_face &cap = *add_kordo_face(f, {.kind = model_surface::sphere}, kordo_rectangle({0, 0}, {6, pole}, 40));
    const kordo_face &square = *add_kordo_face(f, {}, {{{0, 0}, {1, 0}}, {{1, 0}, {1, 1e-4}}});
    // The side along the pole is 6 long in the parameters but a single point in space.
    EXPECT_TRUE(kordo_curve_is_degenerated(*cap.curves[2]));
    EXPECT_FALSE(kordo_curve_is_degenerated(*cap.curves[0]));
    EXPECT_FALSE(kordo_curve_is_degenerated(*square.curves[1]));
}

TEST_F(curve_records, periodicity_goes_by_ids_of_the_cad)
{
    kordo_curve &curve = add({{0, 0}, {1, 0}});
    orvel_cad_face_set_id(curve.face->cad_face, 70);
    EXPECT_FALSE(kordo_face_in_periodicity(*curve.face));
    auto state = owned<kordo_periodicity_state>::make();
    ASSERT_EQ(hash_resize(state->periodic_face_ids, 3, 3), 0);
    ASSERT_EQ(hash_insert(state->periodic_face_ids, 70), 1);
    f.model.periodicity = std::move(state);
    EXPECT_TRUE(kordo_face_in_periodicity(*curve.face));
    // Only a face id was entered, and that does not make the curves of the face periodic.
    EXPECT_FALSE(kordo_curve_in_periodicity(curve));
}
