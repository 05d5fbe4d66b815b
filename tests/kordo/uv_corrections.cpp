#include "kordo/uvtopo/uv_corrections.h"

#include "support/kordo_models.h"

constexpr double turn = 2 * 3.141592653589793;

TEST(uv_corrections, drop_peaks_of_straight_curves)
{
    kordo_fixture fixture;
    // Along a cylinder with a radius of next to nothing, where u hardly counts in space.
    std::vector<kordo_polyline> curves = {kordo_segment({1, 0}, {1, 1}, 62), kordo_segment({2, 0}, {2, 1}, 29)};
    curves[0][31].x = 1.2;
    curves[1][14].x = 2.2;
    kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cylinder, .r = 1e-9}, curves);
    number_kordo_model(fixture);
    EXPECT_EQ(kordo_face_fix_uv_peaks(face), 1);
    EXPECT_EQ(check_kordo_model(fixture.model), "");
    EXPECT_EQ(face.curves[0]->last_sample, 61);
    EXPECT_NEAR(face.curves[0]->uv_length, 1, 1e-12);
    EXPECT_EQ(face.curves[1]->last_sample, 29);
}

// A quarter of a wave on a large bore: most of it goes up, where v is a length and u an angle, but its ends are level.
TEST(uv_corrections, keep_the_level_ends_of_a_steep_curve)
{
    constexpr int n = 200;
    constexpr double r = 1000;
    kordo_polyline wave;
    for (int i = 0; i <= n; i++)
        wave.push_back({0.25 * turn * i / n, 0.3 * r * std::cos(0.5 * turn * i / n)});
    kordo_fixture fixture;
    kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cylinder, .r = r}, {wave});
    number_kordo_model(fixture);
    EXPECT_EQ(kordo_face_fix_uv_peaks(face), 0);
}

TEST(uv_corrections, leave_long_segments_across_many_periods_alone)
{
    kordo_fixture fixture;
    kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cylinder, .r = 1000},
                                       {{{0, 0}, {0, 200000}}, {{3, 200000}, {3, 0}}});
    number_kordo_model(fixture);
    EXPECT_EQ(kordo_face_fix_uv_peaks(face), 0);
    EXPECT_EQ(kordo_curve_end(*face.curves[0], kordo_last_end).uv.x, 0);
}

TEST(uv_corrections, drop_short_turns_back_and_keep_sharp_corners)
{
    kordo_fixture fixture;
    kordo_polyline hook = kordo_segment({0, 0}, {1, 0}, 10);
    hook.insert(hook.begin() + 6, vec2{0.495, 0}); // a step back after the sample at 0.5
    const kordo_polyline tongue = {{0, 1}, {1, 1.1}, {0, 1.2}};
    kordo_face &face = *add_kordo_face(fixture, {}, {hook, tongue});
    number_kordo_model(fixture);
    EXPECT_EQ(kordo_face_fix_uv_uturns(face), 1);
    EXPECT_EQ(check_kordo_model(fixture.model), "");
    EXPECT_NEAR(face.curves[0]->uv_length, 1, 1e-12);
    EXPECT_EQ(face.curves[1]->last_sample, 2);
}

TEST(uv_corrections, collapse_curves_without_length)
{
    kordo_fixture fixture;
    kordo_face &face = *add_kordo_face(
        fixture, {}, {{{0, 0}, {3, 4}}, {{1, 0}, {1 + 4e-8, 0}}, {{1, 1}, {1 + 4e-8, 1}}, {{2, 1}, {2 + 4e-9, 1}}});
    face.curves[2]->flags |= kordo_curve_required;
    face.curves[3]->flags |= kordo_curve_required;
    number_kordo_model(fixture);
    EXPECT_EQ(kordo_face_collapse_null_curves(face), 2);
    EXPECT_TRUE(kordo_curve_is_present(face.curves[0]) && kordo_curve_is_present(face.curves[2]));
    EXPECT_EQ(check_kordo_model(fixture.model), "");
}

TEST(uv_corrections, import_points_of_the_caller_but_not_across_a_seam)
{
    kordo_fixture fixture;
    kordo_face &face = *add_kordo_face(fixture, {.kind = model_surface::cylinder},
                                       {{{0, 0}, {3, 0}}, {{3, 0}, {3, 1}}, {{turn, 0}, {turn, 1}}});
    const int ids[3][2] = {{7, 8}, {8, 9}, {7, 10}};
    for (int i = 0; i < 3; i++)
        orvel_cad_edge_set_uv_extremities(face.curves[i]->cad_edge, ids[i][0], ids[i][1]);
    number_kordo_model(fixture);
    ASSERT_EQ(kordo_face_import_2d_topology(face), 0);
    EXPECT_EQ(face.uv_points[face.curves[0]->uv_point_ids[1]], face.uv_points[face.curves[1]->uv_point_ids[0]]);
    EXPECT_NE(face.uv_points[face.curves[0]->uv_point_ids[0]], face.uv_points[face.curves[2]->uv_point_ids[0]]);
    EXPECT_EQ(check_kordo_model(fixture.model), "");
}

TEST(uv_corrections, rescale_a_large_cylinder_and_still_know_the_callers_parameters)
{
    kordo_fixture fixture;
    const model_surface surface{.kind = model_surface::cylinder, .r = 1000};
    kordo_face &face = *add_kordo_face(fixture, surface, kordo_rectangle({1, 0}, {2, 1000}, 4));
    number_kordo_model(fixture);
    ASSERT_EQ(kordo_face_rescale_parametrization(face), 0);
    EXPECT_EQ(check_kordo_model(fixture.model), "");
    EXPECT_TRUE(face.flags & kordo_face_rescaled);
    EXPECT_EQ(face.rescale.x, 1);
    EXPECT_NEAR(face.rescale.y, 0.001, 1e-5);
    for (const kordo_curve *curve : face.curves) {
        const curve_sample &sample = curve->samples[2];
        vec3 on_surface;
        vec2 on_edge, original;
        orvel_cad_face *caller = nullptr;
        ASSERT_EQ(orvel_cad_face_surface(face.cad_face, sample.uv.data(), on_surface.data(), nullptr, nullptr, nullptr,
                                         nullptr, nullptr),
                  0);
        ASSERT_EQ(orvel_cad_edge_curve(curve->cad_edge, sample.t, on_edge.data(), nullptr, nullptr), 0);
        ASSERT_EQ(orvel_cad_face_get_original_geometry(face.cad_face, sample.uv.data(), &caller, original.data()), 0);
        EXPECT_LT(length(on_surface - sample.xyz), 1e-9);
        EXPECT_LT(length(on_edge - sample.uv), 1e-9);
        EXPECT_NEAR(original.y * face.rescale.y, sample.uv.y, 1e-9);
    }
    ASSERT_EQ(kordo_face_rescale_parametrization(face), 0);
    EXPECT_NEAR(face.rescale.y, 0.001, 1e-5);
}
