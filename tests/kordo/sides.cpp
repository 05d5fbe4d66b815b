// Which way a face lies of its curves, and which of its sides are to be closed.
#include "kordo/uvtopo/sides.h"
#include "kordo/uvtopo/curves_at_point.h"

#include "kordo/core/identities.h"
#include "kordo/uvtopo/uv_cleaning.h"
#include "kordo/uvtopo/uv_range.h"
#include "support/kordo_models.h"

#include <algorithm>

constexpr double turn = 2 * M_PI;

static std::vector<kordo_polyline> reversed(std::vector<kordo_polyline> curves)
{
    for (kordo_polyline &curve : curves)
        std::reverse(curve.begin(), curve.end());
    return curves;
}

TEST(sides, the_face_lies_to_the_left)
{
    const std::vector<kordo_polyline> square = kordo_rectangle({0, 0}, {1, 1});
    std::vector<kordo_polyline> drilled = square;
    for (const kordo_polyline &side : reversed(kordo_rectangle({0.25, 0.25}, {0.75, 0.75})))
        drilled.push_back(side);
    const struct {
        const char *what;
        std::vector<kordo_polyline> curves;
        int use; // orientation of all edges
        int orientation;
        bool reversed;
    } cases[] = {
        {"counter-clockwise", square, 1, 1, false},
        {"clockwise", reversed(square), 1, 0, true},
        {"clockwise, of edges that run backwards", reversed(square), -1, 1, false},
        {"with a hole", drilled, 1, 1, false},
        {"unknown directions", reversed(square), 0, 1, false},
        {"no curve", {}, 1, 0, true},
    };
    for (const auto &c : cases) {
        kordo_fixture fixture;
        kordo_face &face = *add_kordo_face(fixture, {}, c.curves);
        for (const kordo_curve *curve : face.curves)
            orvel_cad_edge_set_orientation(curve->cad_edge, c.use);
        number_kordo_model(fixture);
        kordo_face_set_orientation_flag(face);
        EXPECT_EQ(kordo_face_orientation(face), c.orientation) << c.what;
        EXPECT_EQ((face.flags & kordo_face_reversed) != 0, c.reversed) << c.what;
    }
}

// The long outer side of an angle is missing; the CAD says that its ends are one.
TEST(sides, ends_that_are_one_in_the_cad_close_the_loop)
{
    for (const int discard : {0, 1}) {
        kordo_fixture fixture;
        kordo_face &face = *add_kordo_face(fixture, {}, {{{4, 0}, {4, 4}, {3.9, 4}, {3.9, 0.1}, {0, 0.1}, {0, 0}}});
        number_kordo_model(fixture);
        fixture.process->options.discard_input_2d_topology = discard;
        for (const int id : face.curves[0]->uv_point_ids)
            ASSERT_GT(hash_set(face.uv_point_id_map, id, 1), 0);
        kordo_face_set_orientation_flag(face);
        EXPECT_EQ(kordo_face_orientation(face), !discard);
    }
}

TEST(sides, tell_what_to_close)
{
    const kordo_polyline forth = kordo_segment({0, 1}, {turn, 1}, 20), back = kordo_segment({turn, 2}, {0, 2}, 20);
    const model_surface plane, cylinder{.kind = model_surface::cylinder},
        cone{.kind = model_surface::cone, .height = 3}, sphere{.kind = model_surface::sphere},
        torus{.kind = model_surface::torus};
    const struct {
        const char *what;
        const model_surface &surface;
        std::vector<kordo_polyline> curves;
        const char
            *sides[2]; // of edges that don't tell their direction, and of those that do: corners follow from these
    } cases[] = {
        {"plane", plane, kordo_rectangle({0, 0}, {1, 1}), {"", ""}},
        {"cylinder", cylinder, {forth, back}, {"u", "u"}},
        {"patch of it", cylinder, kordo_rectangle({1, 1}, {3, 2}), {"", ""}},
        {"cone without its apex", cone, {forth, back}, {"u", "uv"}},
        {"cone", cone, {forth}, {"uv", "uv"}},
        {"sphere", sphere, {}, {"uv", "uv"}},
        {"torus", torus, {}, {"uv", "uv"}},
        {"band of a torus", torus, {forth, back}, {"u", "uv"}},
    };
    for (const auto &c : cases)
        for (const int use : {0, 1}) {
            kordo_fixture fixture;
            kordo_face &face = *add_kordo_face(fixture, c.surface, c.curves);
            for (const kordo_curve *curve : face.curves)
                orvel_cad_edge_set_orientation(curve->cad_edge, use);
            number_kordo_model(fixture);
            int close_u = -1, close_v = -1;
            ASSERT_EQ(kordo_face_merge_close_points(face), 0);
            ASSERT_EQ(kordo_face_fit_surface_range(face), 0);
            ASSERT_EQ(kordo_face_find_degenerate_sides(face), 0);
            ASSERT_EQ(kordo_face_cut_at_degenerate_sides(face), 0);
            kordo_face_set_orientation_flag(face);
            ASSERT_EQ(kordo_face_classify_sides(face, false, &close_u, &close_v), 0);
            EXPECT_EQ(std::string(close_u ? "u" : "") + (close_v ? "v" : ""), c.sides[use]) << c.what << use;
        }
}

// Three curves end at (0, 0): two of them leave it, almost in one direction.
TEST(sides, finds_the_curve_that_turns_furthest_away)
{
    kordo_fixture fixture;
    kordo_face &face =
        *add_kordo_face(fixture, {}, {{{0, 0}, {1, 1}}, {{-1, 0.001}, {0, 0}}, {{0, 0}, {-1, 0}}, {{5, 5}, {6, 6}}});
    number_kordo_model(fixture);
    const int point = face.curves[0]->uv_point_ids[0];
    kordo_face_merge_uv_points(face, point, face.curves[1]->uv_point_ids[1]);
    kordo_face_merge_uv_points(face, point, face.curves[2]->uv_point_ids[0]);
    EXPECT_EQ(kordo_face_count_oriented_at_point(face, point), 3);

    int edge = 0;
    EXPECT_EQ(kordo_face_extreme_curve_at_point(face, point, {1, 0}, edge), -1);
    EXPECT_EQ(edge, face.curves[2]->xyz_edge_id);
    EXPECT_EQ(kordo_face_extreme_curve_at_point(face, point, {-1, 0}, edge), -1);
    EXPECT_EQ(edge, face.curves[0]->xyz_edge_id);
    EXPECT_EQ(kordo_face_extreme_oriented_curve_at_point(face, point, {1, 0}, 1, edge), 2);
    EXPECT_EQ(edge, face.curves[1]->xyz_edge_id);
    EXPECT_EQ(kordo_face_extreme_oriented_curve_at_point(face, point, {-1, 0}, 1, edge), 0);

    EXPECT_EQ(kordo_face_remove_curves_at_point(face, point), 3);
    EXPECT_EQ(kordo_face_extreme_oriented_curve_at_point(face, point, {1, 0}, 1, edge), 1);
    EXPECT_EQ(edge, 0);
    EXPECT_EQ(check_kordo_model(fixture.model), "");
}
