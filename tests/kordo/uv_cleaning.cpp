#include "kordo/uvtopo/uv_cleaning.h"

#include "kordo/core/identities.h"
#include "support/kordo_models.h"

constexpr double root2 = 1.4142135623730951;

// The sides of a square of size 1, each in n curves that start `gap` after the end of the one before.
static std::vector<kordo_polyline> gaping_square(int n, double gap)
{
    std::vector<kordo_polyline> curves;
    for (const kordo_polyline &side : kordo_rectangle({0, 0}, {1, 1}, n)) {
        for (int i = 0; i < n; i++)
            curves.push_back({side[i] + gap / length(side[i + 1] - side[i]) * (side[i + 1] - side[i]), side[i + 1]});
    }
    return curves;
}

static int count_points(const kordo_face &face)
{
    int count = 0;
    for (int id = 1; id <= face.uv_points.count(); id++)
        count += face.uv_points[id]->id == id;
    return count;
}

static int count_boundary_curves(const kordo_face &face)
{
    int count = 0;
    for (const kordo_curve *curve : face.curves)
        count += kordo_curve_is_present(curve) && (curve->flags & kordo_curve_boundary);
    return count;
}

static void merge_ends(kordo_face &face)
{
    ASSERT_EQ(kordo_face_reject_reflex(face), 0);
    ASSERT_EQ(kordo_face_merge_close_points(face), 0);
    EXPECT_EQ(check_kordo_model(*face.model), "");
}

// Says that the ends at each corner of a closed chain come from one point of the caller.
static void name_corners(kordo_face &face)
{
    kordo_model &model = *face.model;
    const int n = face.curves.count();
    ASSERT_EQ(hash_resize(model.vertex_input_point_map, n, 2 * n), 0);
    for (int i = 0; i < n; i++) {
        ASSERT_GT(hash_set(model.vertex_input_point_map, face.curves[i]->xyz_vertex_ids[0], i + 1), 0);
        ASSERT_GT(hash_set(model.vertex_input_point_map, face.curves[i]->xyz_vertex_ids[1], (i + 1) % n + 1), 0);
    }
}

TEST(uv_cleaning, joins_ends_by_their_distance_and_the_callers_points)
{
    struct {
        double gap; // in parts of the diagonal
        bool named, closed;
    } const cases[] = {{1e-9, false, true}, {0.004, false, true}, {0.006, false, false},
                       {0.006, true, true}, {0.1, false, false},  {0.1, true, false}};
    for (const auto &[gap, named, closed] : cases) {
        for (int n : {1, 3, 6}) { // more curves are looked up in a grid
            SCOPED_TRACE(testing::Message() << gap << (named ? " named " : " ") << n);
            kordo_fixture fixture;
            kordo_face &face = *add_kordo_face(fixture, {}, gaping_square(n, root2 * gap));
            number_kordo_model(fixture);
            if (named)
                name_corners(face);
            merge_ends(face);
            EXPECT_EQ(kordo_face_boundary_is_closed(face), closed);
            EXPECT_EQ(count_points(face), closed ? 4 * n : 8 * n);
        }
    }
}

// However near, when the caller gives each a point of its own.
TEST(uv_cleaning, keeps_the_callers_points_apart)
{
    kordo_fixture fixture;
    kordo_face &face = *add_kordo_face(fixture, {}, gaping_square(1, root2 * 0.004));
    number_kordo_model(fixture);
    for (int v = 1; v <= fixture.model.xyz_vertices.count(); v++)
        ASSERT_GT(hash_set(fixture.model.vertex_input_point_map, v, v), 0);
    merge_ends(face);
    EXPECT_EQ(count_points(face), 8);
}

TEST(uv_cleaning, keeps_the_corners_of_a_small_notch_apart)
{
    kordo_fixture fixture;
    std::vector<kordo_polyline> curves = kordo_rectangle({0, 0}, {1, 1});
    for (const kordo_polyline &side : kordo_rectangle({0.5, 0.5}, {0.505, 0.505}))
        curves.push_back({side[1], side[0]});
    kordo_face &face = *add_kordo_face(fixture, {}, curves);
    number_kordo_model(fixture);
    for (int i = 0; i < 4; i++) {
        kordo_face_merge_uv_points(face, face.curves[i]->uv_point_ids[1], face.curves[(i + 1) % 4]->uv_point_ids[0]);
        kordo_face_merge_uv_points(face, face.curves[4 + i]->uv_point_ids[0],
                                   face.curves[4 + (i + 1) % 4]->uv_point_ids[1]);
    }
    ASSERT_EQ(kordo_face_merge_close_points(face), 0);
    EXPECT_EQ(count_points(face), 8);
    EXPECT_TRUE(kordo_face_boundary_is_closed(face));
}

TEST(uv_cleaning, joins_the_ends_of_loops_not_of_short_edges)
{
    kordo_fixture fixture;
    kordo_face &face = *add_kordo_face(
        fixture, {},
        {{{0, 1}, {0, 0}}, {{0, 0}, {0.001, 0}}, {{0.5, 0}, {0.6, 0}, {0.5, 0.1}, {0.5, 0.001}}, {{1, 1}, {1, 0.5}}});
    number_kordo_model(fixture);
    ASSERT_EQ(kordo_face_reject_reflex(face), 0);
    EXPECT_EQ(count_points(face), 6);
    EXPECT_EQ(face.uv_points[2], face.uv_points[3]); // the short edge starts where another one ends
    EXPECT_EQ(face.uv_points[5], face.uv_points[6]);
}

TEST(uv_cleaning, folds_only_what_is_drawn_several_times)
{
    struct {
        int copies; // of one side
        bool joined;
        int boundary;
    } const cases[] = {{1, true, 4}, {2, true, 4}, {3, true, 4}, {4, true, 4}, {1, false, 4}};
    for (const auto &[copies, joined, boundary] : cases) {
        for (bool cycles : {false, true}) {
            SCOPED_TRACE(testing::Message() << copies << joined << cycles);
            kordo_fixture fixture;
            std::vector<kordo_polyline> curves = kordo_rectangle({0, 0}, {1, 1});
            curves.insert(curves.end(), copies - 1, curves[2]);
            if (copies > 2)
                std::swap(curves.back()[0], curves.back()[1]);
            kordo_face &face = *add_kordo_face(fixture, {}, curves);
            number_kordo_model(fixture);
            if (joined)
                merge_ends(face);
            ASSERT_EQ(cycles ? kordo_face_remove_curve_cycles(face) : kordo_face_remove_multiple_curves(face), 0);
            EXPECT_EQ(check_kordo_model(fixture.model), "");
            EXPECT_EQ(count_boundary_curves(face), boundary);
            EXPECT_EQ(kordo_face_boundary_is_closed(face), joined);
            EXPECT_FALSE(face.flags & kordo_face_removed);
        }
    }
}

TEST(uv_cleaning, makes_an_inner_curve_of_a_slit_and_discards_a_face_without_area)
{
    kordo_fixture fixture;
    std::vector<kordo_polyline> curves = kordo_rectangle({0, 0}, {1, 1});
    curves.push_back({{0, 0}, {0.5, 0.5}});
    curves.push_back({{0.5, 0.5}, {0, 0}});
    kordo_face &slit = *add_kordo_face(fixture, {}, curves);
    kordo_face &nothing = *add_kordo_face(fixture, {}, {{{0, 0}, {1, 0}}, {{1, 0}, {0, 0}}});
    number_kordo_model(fixture);
    for (kordo_face *face : {&slit, &nothing}) {
        merge_ends(*face);
        ASSERT_EQ(kordo_face_remove_curve_cycles(*face), 0);
    }
    EXPECT_EQ(check_kordo_model(fixture.model), "");
    EXPECT_EQ(count_boundary_curves(slit), 4);
    EXPECT_TRUE(kordo_curve_is_present(slit.curves[4]));
    EXPECT_TRUE(nothing.flags & kordo_face_removed);
}

TEST(uv_cleaning, reports_tiny_edges_once_for_every_face_of_the_caller)
{
    for (int remove : {0, 1}) {
        kordo_fixture fixture;
        const vec2 corners[] = {{0, 0}, {1, 0}, {1, 1e-6}, {1, 1}, {0, 1}};
        std::vector<kordo_polyline> curves;
        for (int i = 0; i < 5; i++)
            curves.push_back({corners[i], corners[(i + 1) % 5]});
        kordo_face &face = *add_kordo_face(fixture, {}, curves);
        orvel_cad_face_add_original_id(face.cad_face, 7);
        orvel_cad_face_add_original_id(face.cad_face, 8);
        number_kordo_model(fixture);
        fixture.process->options.remove_tiny_uv_edges = remove;
        merge_ends(face);
        fixture.texts.clear();
        for (int time = 0; time < 2; time++)
            ASSERT_EQ(kordo_face_process_tiny_uv_edges(face), 0);
        EXPECT_EQ(check_kordo_model(fixture.model), "");
        EXPECT_EQ(fixture.texts.size(), 3);
        EXPECT_EQ(count_boundary_curves(face), remove ? 4 : 5);
        EXPECT_TRUE(kordo_face_boundary_is_closed(face));
    }
}

TEST(uv_cleaning, attaches_loose_ends_and_removes_hairs)
{
    struct {
        const char *what;
        kordo_polyline last_side; // instead of that from (0, 1) to (0, 0)
        kordo_polyline hair;
        double area; // 0 for a face that stays open
    } const cases[] = {
        {"an end beyond the corner", {{0, 1}, {0, -0.3}}, {}, 1},
        {"an end short of the side", {{0.3, 1}, {0.3, 0.005}}, {}, 0.7},
        {"a hair outside", {{0, 1}, {0, 0}}, {{2, 0.4}, {2, 0.7}}, 1},
        {"a gap of 5 %", {{0, 1}, {0, 0.05}}, {}, 1},
        {"a side too few", {}, {}, 0},
    };
    for (const auto &[what, last_side, hair, area] : cases) {
        for (int n : {1, 4}) { // the other sides in n curves: more are looked up in a grid
            SCOPED_TRACE(testing::Message() << what << ' ' << n);
            kordo_fixture fixture;
            std::vector<kordo_polyline> curves;
            for (int side = 0; side < 3; side++) {
                const kordo_polyline points = kordo_rectangle({0, 0}, {1, 1}, n)[side];
                for (int i = 0; i < n; i++)
                    curves.push_back({points[i], points[i + 1]});
            }
            for (const kordo_polyline &other : {last_side, hair}) {
                if (!other.empty())
                    curves.push_back(other);
            }
            kordo_face &face = *add_kordo_face(fixture, {}, curves);
            number_kordo_model(fixture);
            merge_ends(face);
            EXPECT_FALSE(kordo_face_boundary_is_closed(face));
            ASSERT_EQ(kordo_face_identify_uv_topology(face), 0);
            EXPECT_EQ(check_kordo_model(fixture.model), "");
            EXPECT_EQ(kordo_face_boundary_is_closed(face), area > 0);
            double enclosed = 0;
            for (const kordo_curve *curve : face.curves) {
                for (int i = curve->first_sample; kordo_curve_is_present(curve) && i < curve->last_sample; i++)
                    enclosed += 0.5 * cross(curve->samples[i].uv, curve->samples[i + 1].uv);
            }
            EXPECT_NEAR(enclosed, area, 0.03);
        }
    }
}

// Its neighbours on the other faces go on to the corner.
TEST(uv_cleaning, keeps_a_corner_that_the_next_edge_misses_by_more_than_sticks_out)
{
    for (const double u : {1, 4}) { // over a length of 1
        kordo_fixture fixture;
        kordo_face &face = *add_kordo_face(
            fixture, {.x = {1 / u, 0, 0}},
            {{{0, 0}, {0.1 * u, 0}, {u, 0}}, {{u, 0}, {u, 1}}, {{u, 1}, {0, 1}}, {{0, 1}, {0.008 * u, 0.009}}});
        number_kordo_model(fixture);
        merge_ends(face);
        ASSERT_EQ(kordo_face_identify_uv_topology(face), 0);
        EXPECT_TRUE(kordo_face_boundary_is_closed(face));
        EXPECT_DOUBLE_EQ(face.curves[0]->xyz_length, 1) << u;
    }
}
