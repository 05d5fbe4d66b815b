// Points of a torus and of sampled curves find back to their parameters.
#include "foundation/surface_inverse.h"
#include "orvel_core.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

TEST(surface_inverse, points_on_a_torus)
{
    constexpr double pi = M_PI;
    // The torus of radius 3 with a thick and a thin tube, whatever the range of its parameters.
    const orvel_cad_surface_fn torus = [](const double uv[2], double xyz[3], double du[3], double dv[3], double *,
                                          double *, double *, void *data) {
        const double tube = *static_cast<const double *>(data);
        const double cu = std::cos(uv[0]), su = std::sin(uv[0]), cv = tube * std::cos(uv[1]),
                     sv = tube * std::sin(uv[1]);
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
    const struct {
        double low, tube;
    } cases[] = {{-pi, 1}, {0, 1}, {10, 1}, {0, 0.02}, {0, 0.005}};
    for (auto [low, tube] : cases) {
        orvel_cad_face *face = orvel_cad_face_new(cad, 1, torus, &tube);
        const double range[2] = {low, low + 2 * pi};
        ASSERT_EQ(orvel_cad_face_set_surface_parametric_range(face, range, range), 0);
        ASSERT_EQ(orvel_cad_face_set_surface_periodicity(face, 1, 1, 2 * pi, 2 * pi), 0);
        for (int i = 0; i < 4000; i++) {
            vec2 uv{angle(random), angle(random)}; // every second one beside a seam
            if (i & 1)
                uv[(i >> 1) & 1] = low + beside(random);
            vec3 p, found;
            torus(uv.data(), p.data(), nullptr, nullptr, nullptr, nullptr, nullptr, &tube);
            vec2 answer;
            double distance2 = -1;
            ASSERT_EQ(face_point_inverse(p, face, {}, distance2, answer), 0);
            torus(answer.data(), found.data(), nullptr, nullptr, nullptr, nullptr, nullptr, &tube);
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

TEST(surface_inverse, projects_within_limits)
{
    // A cylinder of radius 2; its u runs from 0 to a turn, stretched as a plate of a kilometre is.
    struct cylinder {
        double stretch;
        int calls;
    } data{1, 0};
    const orvel_cad_surface_fn surface = [](const double uv[2], double xyz[3], double du[3], double dv[3], double *,
                                            double *, double *, void *user) {
        auto &c = *static_cast<cylinder *>(user);
        c.calls++;
        const double u = c.stretch * uv[0], s = std::sin(u), k = std::cos(u);
        const vec3 p{2 * k, 2 * s, c.stretch * uv[1]}, p_u = c.stretch * vec3{-2 * s, 2 * k, 0}, p_v{0, 0, c.stretch};
        for (int i = 0; i < 3; i++) {
            xyz[i] = p[i];
            if (du) {
                du[i] = p_u[i];
                dv[i] = p_v[i];
            }
        }
        return 0;
    };
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, surface, &data);
    for (const double stretch : {1.0, 1e4}) {
        data.stretch = stretch;
        const double turn = 2 * M_PI / stretch, u[2] = {0, turn}, v[2] = {0, 10 / stretch};
        orvel_cad_face_set_surface_parametric_range(face, u, v);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
        const struct {
            const char *name;
            vec3 p;
            double u; // where it starts, and where it ends up
            double end, residual;
        } cases[] = {{"beside the surface", {2.5 * std::cos(1), 2.5 * std::sin(1), 3}, 0.7, 1, 0.25},
                     {"across the border", {2 * std::cos(0.3), -2 * std::sin(0.3), 3}, 0.2, -0.3, 0},
                     {"already there", {2, 0, 3}, 0, 0, 0}};
        for (const auto &c : cases) {
            vec2 uv{c.u / stretch, 3 / stretch};
            vec3 xyz;
            surface_projection how;
            data.calls = 0;
            ASSERT_EQ(surface_newton_project(face, c.p, uv, xyz, 1e-20, &how), 0);
            EXPECT_NEAR(how.residual, c.residual, 1e-9) << c.name;
            EXPECT_NEAR(uv.x * stretch, c.end, 1e-5) << c.name;
            if (c.u == c.end) {
                EXPECT_EQ(data.calls, 1) << c.name;
            }
        }
        vec2 outside{3 * turn, 0};
        vec3 xyz;
        surface_projection how;
        ASSERT_EQ(surface_newton_project(face, {2, 0, 0}, outside, xyz, 1e-20, &how), 0);
        EXPECT_EQ(how.residual, INFINITY);
        EXPECT_EQ(outside.x, 3 * turn);
        how.near[0] = &outside;
        for (const double angle : {-0.3, 0.3}) { // from a place in reach it goes on to either side
            vec2 uv = outside;
            const vec3 p{2 * std::cos(angle), 2 * std::sin(angle), 0};
            ASSERT_EQ(surface_newton_project(face, p, uv, xyz, 1e-20, &how), 0);
            EXPECT_NEAR((uv.x - outside.x) * stretch, angle, 1e-5);
        }
    }
    orvel_cad_delete(cad);
    orvel_context_delete(context);
}

// Beside the tip of a cone a small way is many turns, and some CAD kernels count them one by one.
TEST(surface_inverse, goes_round_a_surface_without_range_once_a_step)
{
    double farthest = 0;
    const orvel_cad_surface_fn cone = [](const double uv[2], double xyz[3], double du[3], double dv[3], double *,
                                         double *, double *, void *data) {
        auto &u = *static_cast<double *>(data);
        u = std::max(u, std::abs(uv[0]));
        const double s = std::sin(uv[0]), c = std::cos(uv[0]), v = uv[1];
        const vec3 p{v * c, v * s, v}, p_u{-v * s, v * c, 0}, p_v{c, s, 1};
        for (int i = 0; i < 3; i++) {
            xyz[i] = p[i];
            if (du)
                du[i] = p_u[i], dv[i] = p_v[i];
        }
        return 0;
    };
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, cone, &farthest);
    orvel_cad_face_set_surface_periodicity(face, 1, 0, 2 * M_PI, 0);
    vec2 uv{0, 1e-9};
    vec3 xyz;
    surface_projection how;
    ASSERT_EQ(surface_newton_project(face, {0.3, 1, 1}, uv, xyz, 1e-12, &how), 0);
    EXPECT_LE(farthest, how.max_steps * 2 * M_PI);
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
