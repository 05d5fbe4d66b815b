// Whole faces through all repairs of their parameter plane: what comes out is closed and has the area of what was
// meant.
#include "kordo/uvtopo/uv_domain.h"

#include "support/kordo_models.h"

#include <algorithm>

constexpr double pi = 3.141592653589793, turn = 2 * pi;

static kordo_polyline moved(kordo_polyline line, const vec2 &by)
{
    for (vec2 &uv : line)
        uv += by;
    return line;
}

// A triangle from the equator up, whose sides cross at 12 / 13 of their way to the pole.
static std::vector<kordo_polyline> before_pole(int n)
{
    return {kordo_segment({0, 0}, {1.2, 0}, n), kordo_segment({1.2, 0}, {0.9, pi / 2}, n),
            kordo_segment({1, pi / 2}, {0, 0}, n)};
}

struct face_case {
    const char *what;
    model_surface surface;
    std::vector<kordo_polyline> curves;
    double area; // 0 when nothing is enclosed
};

static std::vector<face_case> faces_of_all_surfaces()
{
    constexpr int n = 40;
    const model_surface plane, cylinder{.kind = model_surface::cylinder}, cone{.kind = model_surface::cone},
        sphere{.kind = model_surface::sphere}, torus{.kind = model_surface::torus};
    const kordo_polyline forth = kordo_segment({0, 0}, {turn, 0}, n), back = kordo_segment({turn, 1}, {0, 1}, n);
    std::vector<kordo_polyline> hole = kordo_rectangle({1, 0.4}, {1.5, 0.6}, 3);
    for (kordo_polyline &side : hole)
        std::reverse(side.begin(), side.end());
    std::vector<kordo_polyline> drilled = {forth, back}, drilled_far = {forth, back};
    for (const kordo_polyline &side : hole) {
        drilled.push_back(side);
        drilled_far.push_back(moved(side, {turn, 0}));
    }
    std::vector<kordo_polyline> patch_drilled_far = kordo_rectangle({0.5, 0}, {3, 1}, 5);
    for (const kordo_polyline &side : hole)
        patch_drilled_far.push_back(moved(side, {-turn, 0}));
    const std::vector<kordo_polyline> open_notch = {{{1, 0.2}, {10, 0}},         {{10, 0}, {10, 10}},
                                                    {{10, 10}, {0, 10}},         {{0, 10}, {0.25, 0.75}},
                                                    {{0.25, 0.75}, {0.65, 0.4}}, {{0.65, 0.4}, {0.45, 0.8}}};
    std::vector<kordo_polyline> open_hole = kordo_rectangle({0, 0}, {10, 10});
    open_hole.insert(open_hole.end(), {{{4, 4}, {4, 4.6}}, {{4, 4.6}, {4.3, 4.6}}, {{4.3, 4.6}, {4.3, 4}}});
    const kordo_polyline up = kordo_segment({turn + 1e-5, -pi / 2}, {turn + 1e-5, pi / 2}, n);
    return {
        {"a rectangle", plane, kordo_rectangle({0, 0}, {2, 1}), 2},
        {"a rectangle without a short side", plane, {{{0, 0}, {2, 0}}, {{2, 0}, {2, 1}}, {{2, 1}, {0, 1}}}, 0},
        {"a strip without a short side", plane, {{{0, 0}, {20, 0}}, {{20, 0}, {20, 1}}, {{20, 1}, {0, 1}}}, 20},
        {"a plate with a gap beside a notch", plane, open_notch, 97.37},
        {"a plate with a hole that lacks a side", plane, open_hole, 99.82},
        {"a cylinder", cylinder, {forth, back}, turn},
        {"a cylinder whose circles start at different angles", cylinder, {forth, moved(back, {1, 0})}, turn},
        {"a cylinder with its seam", cylinder, kordo_rectangle({0, 0}, {turn, 1}, n), turn},
        {"a drilled cylinder", cylinder, drilled, turn - 0.1},
        {"a cylinder drilled a period away", cylinder, drilled_far, turn - 0.1},
        {"a patch of a cylinder drilled a period away", cylinder, patch_drilled_far, 2.4},
        {"a patch across the seam", cylinder, kordo_rectangle({5, 0}, {8, 1}, 5), 3},
        {"a cone to its apex", cone, {forth}, turn},
        {"a hemisphere", sphere, {forth}, turn * pi / 2},
        {"the other hemisphere", sphere, {moved(back, {0, -1})}, turn * pi / 2},
        {"a triangle whose sides cross before the pole, straight", sphere, before_pole(1), 0.6 * pi / 2 * 12 / 13},
        {"the same, finely sampled", sphere, before_pole(100), 0.6 * pi / 2 * 12 / 13},
        {"a belt of a sphere", sphere, {forth, back}, turn},
        {"a sphere whose seam ends beyond the period",
         sphere,
         {up, kordo_segment({0, pi / 2}, {0, -pi / 2}, n)},
         turn * pi},
        {"a band round a torus", torus, {forth, back}, turn},
        {"the other band round a torus", torus, {moved(forth, {0, 1}), moved(back, {0, -1})}, turn * (turn - 1)},
    };
}

TEST(uv_domain, closes_faces_of_all_surfaces)
{
    for (const auto &[what, surface, curves, area] : faces_of_all_surfaces()) {
        SCOPED_TRACE(what);
        kordo_fixture fixture;
        kordo_face &face = *add_kordo_face(fixture, surface, curves);
        number_kordo_model(fixture);
        EXPECT_EQ(kordo_face_process_uv_domain(face), 0);
        EXPECT_EQ(check_kordo_model(fixture.model), "");
        EXPECT_EQ((face.flags & kordo_face_uv_ok) != 0, area > 0);
        EXPECT_EQ((face.flags & kordo_face_removed) != 0, area == 0);
        EXPECT_EQ(fixture.model.removed_undefined_count, area == 0);
        EXPECT_NEAR(kordo_enclosed_area(face), area, 0.01);
    }
}

// Threads begin with the faces in any order. Ids and messages, down to the last trace, are those of one face after the
// other.
TEST(uv_domain, does_not_tell_how_far_faces_came_by_themselves)
{
    std::string made[2];
    message_texts said[2];
    int finished = 0;
    for (const bool begin : {false, true}) {
        kordo_fixture f;
        for (const face_case &c : faces_of_all_surfaces())
            add_kordo_face(f, c.surface, c.curves);
        number_kordo_model(f);
        f.process->options.verbose_level = 100;
        std::vector<kordo_uv_path> begun(f.model.faces.count());
        for (int i = f.model.faces.count(); begin && i-- > 0;) {
            ASSERT_EQ(kordo_face_begin_uv_domain(*f.model.faces[i], begun[i]), 0);
            finished += (f.model.faces[i]->flags & kordo_face_uv_ok) != 0;
        }
        for (int i = 0; i < f.model.faces.count(); i++)
            ASSERT_EQ(kordo_face_process_uv_domain(*f.model.faces[i], std::move(begun[i])), 0);
        for (const kordo_face *face : f.model.faces)
            for (const kordo_curve *curve : face->curves) {
                made[begin] += std::to_string(face->face_id) + ':' + std::to_string(curve->xyz_edge_id);
                for (const int end : {0, 1}) {
                    const vec2 &uv = kordo_curve_end(*curve, end).uv;
                    made[begin] += ' ' + std::to_string(curve->xyz_vertex_ids[end]) + ' ' +
                                   std::to_string(kordo_curve_vertex(*curve, end).id) + ' ' +
                                   std::to_string(kordo_curve_uv_point(*curve, end).id) + ' ' + std::to_string(uv.x) +
                                   ' ' + std::to_string(uv.y);
                }
                made[begin] += '\n';
            }
        said[begin] = f.texts;
    }
    EXPECT_EQ(made[0], made[1]);
    EXPECT_EQ(said[0], said[1]);
    EXPECT_GT(finished, 0);
}

// A short edge ends far from where the next one begins: a side is missing there, unless both are said to end in one
// point.
TEST(uv_domain, joins_edges_that_are_said_to_meet)
{
    for (const bool said : {false, true}) {
        kordo_fixture fixture;
        kordo_face &face = *add_kordo_face(
            fixture, {},
            {{{0.8, 0}, {10, 0}}, {{10, 0}, {10, 10}}, {{10, 10}, {0, 10}}, {{0, 10}, {0, 1}}, {{0, 1}, {0.3, 0.4}}});
        number_kordo_model(fixture);
        if (said) {
            orvel_cad_edge_set_extremities(face.curves[0]->cad_edge, 1, 2);
            orvel_cad_edge_set_extremities(face.curves[4]->cad_edge, 5, 1);
        }
        ASSERT_EQ(kordo_face_process_uv_domain(face), 0);
        EXPECT_TRUE(face.flags & kordo_face_uv_ok);
        EXPECT_EQ(face.curves.count(), said ? 5 : 6);
        EXPECT_EQ(check_kordo_model(fixture.model), "");
    }
}

// The tip of a cone with a dent far below: only the apex is to be added, and the seam stays where it is.
TEST(uv_domain, keeps_the_seam_of_a_face_that_is_open_at_a_pole)
{
    kordo_polyline rim[2];
    for (int k = 0; k <= 60; k++) {
        const vec2 uv = {k * turn / 60, k == 10 ? 0.1 : 0.9};
        if (k <= 20)
            rim[0].push_back(uv);
        if (k >= 20)
            rim[1].push_back(uv);
    }
    kordo_fixture fixture;
    kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cone},
                                       {rim[0],
                                        rim[1],
                                        {{turn, 0.9}, {turn, 0.97}},
                                        {{turn, 0.97}, {turn, 1}},
                                        {{0, 1}, {0, 0.94}},
                                        {{0, 0.94}, {0, 0.9}}});
    number_kordo_model(fixture);
    ASSERT_EQ(kordo_face_process_uv_domain(face), 0);
    EXPECT_TRUE(face.flags & kordo_face_uv_ok);
    EXPECT_NEAR(kordo_enclosed_area(face), 0.1 * turn + 0.8 * turn / 60, 0.01);
    EXPECT_EQ(face.curves.count(), 7);
    EXPECT_EQ(check_kordo_model(fixture.model), "");
}

// Two periods of a cylinder, half of each circle said to be a point: so some programs close a face that they have
// moved.
TEST(uv_domain, drops_points_that_run_round_the_surface)
{
    constexpr int n = 40, points[] = {2, 5};
    kordo_fixture fixture;
    kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cylinder},
                                       {kordo_segment({0, 0}, {turn, 0}, n), kordo_segment({turn, 0}, {turn, 1}),
                                        kordo_segment({turn, 1}, {0, 1}, n), kordo_segment({0, 1}, {-turn, 1}, n),
                                        kordo_segment({-turn, 1}, {-turn, 0}), kordo_segment({-turn, 0}, {0, 0}, n)});
    number_kordo_model(fixture);
    for (const int i : points)
        face.curves[i]->flags |= kordo_curve_degenerated_candidate;
    ASSERT_EQ(kordo_face_process_uv_domain(face), 0);
    EXPECT_TRUE(face.flags & kordo_face_uv_ok);
    EXPECT_NEAR(kordo_enclosed_area(face), turn, 0.01);
    EXPECT_EQ(check_kordo_model(fixture.model), "");
}

TEST(uv_domain, cuts_curves_at_the_seam_on_the_surface)
{
    kordo_fixture fixture;
    kordo_face &face =
        *add_kordo_face(fixture, {.kind = model_surface::cylinder},
                        {kordo_segment({0, 0}, {turn, 0}, 7), kordo_segment({turn + 0.5, 1}, {0.5, 1}, 7)});
    number_kordo_model(fixture);
    ASSERT_EQ(kordo_face_process_uv_domain(face), 0);
    int pieces = 0;
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_edge(curve))
            continue;
        pieces++;
        for (int end : {kordo_first_end, kordo_last_end}) {
            const curve_sample &at = kordo_curve_end(*curve, end);
            vec3 xyz;
            ASSERT_EQ(orvel_cad_face_surface(face.cad_face, at.uv.data(), xyz.data(), nullptr, nullptr, nullptr,
                                             nullptr, nullptr),
                      0);
            EXPECT_LT(length(xyz - at.xyz), 1e-9);
        }
    }
    EXPECT_GT(pieces, 4); // two circles, one of them cut, and both banks of the seam
}

TEST(uv_domain, runs_out_of_memory_with_a_sound_model)
{
    for (int64_t n = 0, done = 0; !done; n++) {
        kordo_fixture fixture;
        kordo_face &face =
            *add_kordo_face(fixture, {.kind = model_surface::cylinder},
                            {kordo_segment({1, 0}, {1 + turn, 0}, 9), kordo_segment({turn, 1}, {0, 1}, 9),
                             kordo_segment({3, 0.5}, {4, 0.5}), kordo_segment({4, 0.5}, {3, 0.5}, 2)});
        number_kordo_model(fixture);
        orvel_memory_fail_after(n);
        const int status = kordo_face_process_uv_domain(face);
        done = orvel_memory_fail_after(-1) != -1;
        EXPECT_TRUE(status == -5 || (status == 0 && (face.flags & kordo_face_uv_ok))) << n << ' ' << status;
        if (status == 0) {
            EXPECT_EQ(check_kordo_model(fixture.model), "") << n;
        }
    }
}
