// Points of a torus and of sampled curves find back to their parameters.
#include "foundation/surface_inverse.h"
#include "orvel_core.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

TEST(surface_inverse, points_on_a_torus)
{
    constexpr double pi = M_PI;
    // The torus (3, 1), whatever the range of its parameters.
    const orvel_cad_surface_fn torus = [](const double uv[2], double xyz[3], double du[3], double dv[3], double *,
                                          double *, double *, void *) {
        const double cu = std::cos(uv[0]), su = std::sin(uv[0]), cv = std::cos(uv[1]), sv = std::sin(uv[1]);
        const double r = 3 + cv;
        const vec3 s{r * cu, r * su, sv}, s_u{-r * su, r * cu, 0}, s_v{-sv * cu, -sv * su, cv};
        for (int i = 0; i < 3; i++) {
            xyz[i] = s[i];
            if (du)
                du[i] = s_u[i];
            if (dv)
                dv[i] = s_v[i];
        }
        return 0;
    };
    std::mt19937 random(7);
    std::uniform_real_distribution<double> angle(-pi, pi), beside(-0.05, 0.05);
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = orvel_cad_new(context);
    for (const double low : {-pi, 0.0, 10.0}) {
        orvel_cad_face *face = orvel_cad_face_new(cad, 1, torus, nullptr);
        const double range[2] = {low, low + 2 * pi};
        ASSERT_EQ(orvel_cad_face_set_surface_parametric_range(face, range, range), 0);
        ASSERT_EQ(orvel_cad_face_set_surface_periodicity(face, 1, 1, 2 * pi, 2 * pi), 0);
        for (int i = 0; i < 4000; i++) {
            vec2 uv{angle(random), angle(random)}; // every second one beside a seam
            if (i & 1)
                uv[(i >> 1) & 1] = low + beside(random);
            vec3 p, found;
            torus(uv.data(), p.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
            vec2 answer;
            double distance2 = -1;
            ASSERT_EQ(face_point_inverse(p, face, {}, distance2, answer), 0);
            torus(answer.data(), found.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
            ASSERT_LT(length(found - p), 1e-4 * 2 * pi) << uv.x << " " << uv.y << " from " << low;
            ASSERT_NEAR(distance2, length2(found - p), 1e-12);
        }
        // A start outside the range is brought into it.
        vec2 uv{100, 100};
        vec3 xyz;
        ASSERT_EQ(surface_newton_project(face, {4, 0, 0}, uv, xyz, 1e-8), 0);
        EXPECT_LT(uv.x, low + 6.4);
        EXPECT_GT(length(xyz), 1.9);
    }
    orvel_cad_delete(cad);
    orvel_context_delete(context);
}

TEST(surface_inverse, points_on_the_curves_of_other_faces)
{
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = orvel_cad_new(context);
    const orvel_cad_surface_fn plane = [](const double[2], double[3], double *, double *, double *, double *, double *,
                                          void *) { return 0; };
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, plane, nullptr);
    const std::vector<std::vector<curve_sample>> curves = {
        {{0, {0, 0}, {0, 0, 0}}, {1, {1, 0}, {10, 0, 0}}, {2, {1, 1}, {10, 10, 0}}},
        {{0, {9, 9}, {5, 0, 0}}, {0, {9, 9}, {9, 3, 0}}}, // not to be considered
        {{0, {0.5, 0.5}, {5, 5, 0}}},
    };
    const face_curves source{&curves, 3, [](const void *owner, int i, int &count) {
                                 const auto &all = *static_cast<const std::vector<std::vector<curve_sample>> *>(owner);
                                 count = i == 1 ? 0 : static_cast<int>(all[i].size());
                                 return all[i].data();
                             }};
    double distance2 = 0;
    vec2 uv;
    ASSERT_EQ(face_point_inverse({9, 3, 4}, face, source, distance2, uv), 0);
    EXPECT_DOUBLE_EQ(distance2, 17);
    EXPECT_DOUBLE_EQ(uv.x, 1);
    EXPECT_DOUBLE_EQ(uv.y, 0.3);
    ASSERT_EQ(face_point_inverse({5, 5, 1}, face, source, distance2, uv), 0);
    EXPECT_DOUBLE_EQ(distance2, 1);
    EXPECT_EQ(face_point_inverse({5, 5, 1}, face, {}, distance2, uv), -1);
    orvel_cad_delete(cad);
    orvel_context_delete(context);
}
