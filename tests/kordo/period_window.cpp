// The window of a periodic face: its curves come into it whole, wherever they lay.
#include "kordo/uvtopo/period_window.h"

#include "kordo/core/identities.h"
#include "kordo/uvtopo/uv_domain_cuts.h"
#include "kordo/uvtopo/uv_range.h"
#include "support/kordo_models.h"

#include <algorithm>

// The period in u of the cylinders and spheres below. Their v has none.
constexpr double turn = 2 * M_PI;

// Tells whether some curve still steps from one side of a period to the other between two samples.
// Curves without length are passed over, and the place and signs of the jump are not used.
static bool jumps(const kordo_face &face)
{
    int sample, u_sign, v_sign;
    return std::any_of(face.curves.begin(), face.curves.end(), [&](const kordo_curve *curve) {
        return kordo_curve_has_length(curve) && kordo_curve_find_period_jump(*curve, sample, u_sign, v_sign);
    });
}

// Each rectangle is narrower than a period but reaches over 2 pi, about 6.28, so a window starting
// at 0 would cut it. The origin found must leave both curves whole and bring them back beside each
// other.
TEST(period_window, cuts_nothing_that_fits_in_a_period)
{
    const struct {
        double moved[2]; // periods of two curves that are one rectangle
        bool across;     // the samples themselves jump back into the base period
        double high;     // where the rectangle ends
        bool neighbours; // have their seams at both of its ends
    } cases[] = {{{0, 0}, false, 7.5, false}, {{-4, -4}, false, 7.5, false}, {{0, 3}, false, 7.5, false},
                 {{0, 0}, true, 7.5, false},  {{0, 0}, false, 8.6, true},    {{0, 0}, true, 8.6, true}};
    for (const auto &c : cases) {
        kordo_fixture fixture;
        std::vector<kordo_polyline> curves = {{kordo_segment({5, 0}, {c.high, 0}, 20)},
                                              {kordo_segment({c.high, 1}, {5, 1}, 20)}};
        // The test against the period sees the value before any shift. With across, a sample at
        // 7.5 falls to about 1.22 while those below 6.28 stay, which makes a jump inside the
        // curve.
        for (int i = 0; i < 2; i++)
            for (vec2 &uv : curves[i])
                uv.x += turn * c.moved[i] - (c.across && uv.x > turn ? turn : 0);
        kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cylinder}, curves);
        number_kordo_model(fixture);
        kordo_model &model = fixture.model;
        // Seams of neighbours at both ends of the curve are offered as places to begin; the curves
        // must stay whole all the same.
        for (int end = 0; end < 2 && c.neighbours; end++)
            ASSERT_EQ(kordo_model_add_seam_point(model, kordo_curve_end(*face.curves[0], end).xyz), 0);
        // Makes sure that the input has the jump which the case announces, as otherwise the check
        // after the repair would prove nothing.
        EXPECT_EQ(jumps(face), c.across);
        vec2 origin;
        ASSERT_EQ(kordo_face_best_period_origin(face, origin), 0);
        ASSERT_EQ(kordo_face_dissociate_on_period(face, origin), 0);
        EXPECT_FALSE(jumps(face));
        // Curves left in different periods would make the box wider: with {0, 3} they start three
        // periods apart and must end within 2.5.
        EXPECT_NEAR(face.uv_box.extents().x, c.high - 5, 1e-9);
        EXPECT_NEAR(face.curves[0]->uv_length, c.high - 5, 1e-9);
        EXPECT_NEAR(face.working_range.extents().x, turn, 1e-9);
        EXPECT_EQ(face.working_range.low.y, INFINITY); // no period there
        EXPECT_EQ(check_kordo_model(fixture.model), "");
    }
}

// Between the pole and the curve nothing would be left of the seam, wherever the neighbours have theirs.
TEST(period_window, does_not_begin_where_a_curve_passes_a_pole)
{
    kordo_fixture fixture;
    // The first curve passes 0.01 to 0.002 below the pole v = pi / 2, for u from 3 to 4.6. The
    // second one lies far from it and carries the seams of the neighbours at its ends.
    kordo_face &face = *add_kordo_face(
        fixture, {.kind = model_surface::sphere},
        {kordo_segment({3, M_PI / 2 - 0.01}, {4.6, M_PI / 2 - 0.002}, 20), kordo_segment({5.5, 0}, {7.5, 0}, 20)});
    number_kordo_model(fixture);
    kordo_model &model = fixture.model;
    for (int end = 0; end < 2; end++)
        ASSERT_EQ(kordo_model_add_seam_point(model, kordo_curve_end(*face.curves[1], end).xyz), 0);
    // The range is fitted to the surface before its degenerate sides are looked for, and the
    // curves are cut at these before an origin is chosen.
    ASSERT_EQ(kordo_face_fit_surface_range(face), 0);
    ASSERT_EQ(kordo_face_find_degenerate_sides(face), 0);
    ASSERT_EQ(kordo_face_cut_at_degenerate_sides(face), 0);
    vec2 origin;
    ASSERT_EQ(kordo_face_best_period_origin(face, origin), 0);
    // Brings the origin into the base period, so that it compares with the u of the first curve.
    const double begin = origin.x - turn * std::floor(origin.x / turn);
    EXPECT_TRUE(begin < 3 || begin > 4.6) << begin;
}

// Curves that reach over the border only with their first or last step, or end on it, keep all their length.
TEST(period_window, cuts_short_ends_at_the_border)
{
    // So close to the border counts as on it: a start at 2 pi - off gives one piece, and a curve
    // of length 2 off across the border gives no piece with length.
    constexpr double off = 1e-8;
    const struct {
        std::vector<double> u;
        int pieces;
    } cases[] = {{{6, 7, 8}, 2},          {{5, 6, 7}, 2},          {{6, 7}, 2},
                 {{turn, 7, 8}, 1},       {{5, 6, turn}, 1},       {{-1, 0, 1}, 2},
                 {{turn - off, 7, 8}, 1}, {{5, 6, turn + off}, 1}, {{turn - off, turn + off}, 0}};
    for (const auto &c : cases)
        for (const bool back : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.u.front() << ' ' << c.u.back() << ' ' << back);
            kordo_fixture fixture;
            kordo_polyline line;
            // Each value is put into the base period, so 6, 7, 8 become 6, 0.72, 1.72 with a jump
            // in the first step. An end at exactly 2 pi becomes 0, on the far side of the window
            // from its neighbour 6.
            for (const double u : c.u)
                line.push_back({u - turn * std::floor(u / turn), 0.5});
            // The result must not depend on which way the curve runs, so first and last steps
            // change places.
            if (back)
                std::reverse(line.begin(), line.end());
            kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cylinder}, {line});
            number_kordo_model(fixture);
            // The window is set by hand, as this test calls the cut alone and does not look for an
            // origin.
            face.working_range.low.x = 0, face.working_range.high.x = turn;
            ASSERT_EQ(kordo_face_cut_at_window(face), 0);
            EXPECT_FALSE(jumps(face));
            double way = 0;
            int pieces = 0;
            // The pieces together must be as long as the curve was. A step lost at the border
            // would make the sum too short, and one that still jumps would make it too long.
            for (const kordo_curve *curve : face.curves) {
                pieces += kordo_curve_has_length(curve);
                for (int i = curve->first_sample; i < curve->last_sample && kordo_curve_has_length(curve); i++)
                    way += length(curve->samples[i + 1].uv - curve->samples[i].uv);
            }
            EXPECT_EQ(pieces, c.pieces);
            EXPECT_NEAR(way, c.u.back() - c.u.front(), 1e-6);
            EXPECT_EQ(check_kordo_model(fixture.model), "");
        }
}

// A seam where the circles close needs no vertices of its own; beside them it would leave short pieces.
TEST(period_window, begins_where_all_circles_close_or_far_from_it)
{
    // Where both circles close at one place clear of the hole, the origin goes there. Otherwise it
    // goes to the middle of the widest gap: with starts at 0 and 2 and a hole about 1, the gap
    // from 2 to 6.28 has its middle at 4.14. A hole from 1.0 to 1.2 likewise spoils the closing
    // place at 1.
    const struct {
        double low, high; // where the circles start
        double hole;      // the middle of one, 0.2 wide
        double origin;
    } cases[] = {{1, 1, 4, 1}, {1, 1 + turn, 4, 1}, {0, 0, 1, 0}, {0, 2, 1, 4.14}, {1, 1, 1.1, 4.2}, {0, 0, 0.12, 3.2}};
    for (const auto &[low, high, hole, origin] : cases) {
        SCOPED_TRACE(testing::Message() << low << ' ' << high << ' ' << hole);
        kordo_fixture fixture;
        std::vector<kordo_polyline> curves = kordo_rectangle({hole - 0.1, 0.4}, {hole + 0.1, 0.6}, 3);
        curves.push_back(kordo_segment({low, 0}, {low + turn, 0}, 64));
        curves.push_back(kordo_segment({high + turn, 1}, {high, 1}, 64));
        kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cylinder}, curves);
        number_kordo_model(fixture);
        vec2 found;
        ASSERT_EQ(kordo_face_best_period_origin(face, found), 0);
        // Origins a whole number of periods apart are the same, hence the remainder.
        EXPECT_NEAR(std::remainder(found.x - origin, turn), 0, 0.2);
    }
}

// A seam through the tip of a hole would leave a piece too small to mesh.
TEST(period_window, cuts_no_tip_off)
{
    kordo_fixture fixture;
    // The tip reaches only 0.001 beyond the two vertices at u = 1. An origin there would run
    // through both vertices and cut off that tip.
    kordo_face &face =
        *add_kordo_face(fixture, {.kind = model_surface::cylinder},
                        {{{0.999, 0.5}, {1, 0.49}}, {{1, 0.49}, {2, 0}}, {{2, 0}, {1, 0.51}}, {{1, 0.51}, {0.999, 0.5}}});
    number_kordo_model(fixture);
    vec2 origin;
    ASSERT_EQ(kordo_face_best_period_origin(face, origin), 0);
    EXPECT_GT(std::fabs(std::remainder(origin.x - 1, turn)), 0.5);
}

// Three ends are one point; two of them lie a period further on. A point at a pole stays whole.
TEST(period_window, parts_ends_that_no_longer_meet)
{
    for (const uint32_t flags : {0u, kordo_uv_point_sticky}) {
        kordo_fixture fixture;
        // The second and third curves start one period after the end of the first, at 2 + 2 pi
        // instead of 2.
        kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cylinder},
                                           {{{1, 0}, {2, 0}}, {{2 + turn, 0}, {3 + turn, 0}}, {{2 + turn, 0}, {3, 1}}});
        number_kordo_model(fixture);
        const kordo_curve &a = *face.curves[0], &b = *face.curves[1], &c = *face.curves[2];
        // The two merges make one uv point of three ends although their coordinates differ by a
        // period.
        kordo_face_merge_uv_points(face, a.uv_point_ids[1], b.uv_point_ids[0]);
        kordo_face_merge_uv_points(face, a.uv_point_ids[1], c.uv_point_ids[0]);
        kordo_curve_uv_point(a, 1).flags |= flags;
        ASSERT_EQ(kordo_face_dissociate_on_period(face, {0, 0}), 0);
        // Without the flag the end of the first curve parts from both others; with it all three
        // keep one id. The second curve is moved back to u = 2 either way.
        EXPECT_EQ(kordo_curve_uv_point(a, 1).id == kordo_curve_uv_point(b, 0).id, flags != 0);
        EXPECT_EQ(kordo_curve_uv_point(a, 1).id == kordo_curve_uv_point(c, 0).id, flags != 0);
        EXPECT_NEAR(kordo_curve_end(b, 0).uv.x, 2, 1e-9);
    }
}

TEST(period_window, leaves_what_is_no_number)
{
    kordo_fixture fixture;
    kordo_face &face =
        *add_kordo_face(fixture, {.kind = model_surface::cylinder}, {{{8, 0}, {9, 0}}, {{8, 1}, {9, 1}}});
    number_kordo_model(fixture);
    // The damaged curve must stay where it was, at 8, while the other one still moves by a period
    // to about 1.72. Neither call fails; one message tells of it.
    face.curves[0]->samples[1].uv.x = NAN;
    fixture.texts.clear();
    vec2 origin;
    ASSERT_EQ(kordo_face_best_period_origin(face, origin), 0);
    ASSERT_EQ(kordo_face_dissociate_on_period(face, {0, 0}), 0);
    EXPECT_EQ(face.curves[0]->samples[0].uv.x, 8);
    EXPECT_NEAR(face.curves[1]->samples[0].uv.x, 8 - turn, 1e-12);
    ASSERT_EQ(fixture.texts.size(), 1u);
    EXPECT_NE(fixture.texts[0].find("period inconsistency on u"), std::string::npos);
}
