// Distances, crossings and linear systems with known answers.
#include "foundation/geometry.h"

#include <gtest/gtest.h>

#include <random>

// Checks the geometry functions against figures worked out by hand and against random systems
// whose solution is chosen first. The early tests keep inputs beside their answers. The last one
// works backwards: it picks the unknowns, multiplies them into the right side and asks the solvers
// to give them back. The random engine keeps its default-free fixed seed, so a failure repeats.
TEST(geometry, distance_to_a_segment)
{
    const vec3 a{1, 0, 0}, b{3, 0, 0};
    // t is the place of the nearest point along the segment, held within 0 to 1: (2.5 - 1) / 2 =
    // 0.75 in the first case. A segment of no length gives t = 0, and here 4 * 4 + 1 = 17.
    const struct {
        vec3 p, a, b;
        double t, distance2;
    } cases[] = {
        {{2.5, 1, 0}, a, b, 0.75, 1},
        {{0, 0, 2}, a, b, 0, 5},
        {{5, 1, 0}, a, b, 1, 5},
        {{5, 1, 0}, a, a, 0, 17},
    };
    for (const auto &c : cases) {
        // A value outside 0 to 1 shows whether t was written.
        double t = -1;
        EXPECT_DOUBLE_EQ(point_segment_dist2(c.p, c.a, c.b, t), c.distance2);
        EXPECT_DOUBLE_EQ(t, c.t);
    }
}

TEST(geometry, segments_that_meet)
{
    const struct {
        vec2 p0, p1, q0, q1;
        bool meet;
    } cases[] = {
        {{0, 0}, {2, 2}, {0, 2}, {2, 0}, true},       {{0, 0}, {1, 0}, {1, 0}, {2, 1}, true}, // end to end
        {{0, 0}, {1, 0}, {0, 5e-4}, {1, 5e-4}, true}, {{0, 0}, {1, 0}, {0, 0.1}, {1, 0.1}, false},
        {{0, 0}, {4, 4}, {1, 0}, {4, 2.5}, false},    {{0, 0}, {1, 0}, {2, -1}, {2, 1}, false},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(segments_intersect_2d(c.p0, c.p1, c.q0, c.q1, 1e-3), c.meet);
        // Swapping the segments and reversing one must not change the answer.
        EXPECT_EQ(segments_intersect_2d(c.q1, c.q0, c.p0, c.p1, 1e-3), c.meet);
    }
}

TEST(geometry, triangles)
{
    const vec3 a{0, 0, 0}, b{1, 0, 0}, c{0.5, std::sqrt(0.75), 0};
    EXPECT_NEAR(triangle_shape_quality(a, b, c), 1, 1e-15);
    EXPECT_EQ(triangle_shape_quality(a, b, {2, 0, 0}), INFINITY);
    vec3 normal;
    triangle_unit_normal(a, b, c, normal);
    EXPECT_EQ(normal.z, -1); // against the usual sense
    // Without area there is no direction, and the result is a zero vector instead of NaN.
    triangle_unit_normal(a, b, b, normal);
    EXPECT_EQ(length(normal), 0);
    EXPECT_NEAR(angle_cosine_3d(b, a, c), 0.5, 1e-15);
    EXPECT_EQ(angle_cosine_3d(a, a, c), 0);
    EXPECT_DOUBLE_EQ(tetra_volume(a, b, {0, 1, 0}, {0, 0, 1}), 1.0 / 6);
    EXPECT_EQ(orient2d({0, 0}, {1, 0}, {0, 1}), 1);
}

TEST(geometry, linear_systems)
{
    std::mt19937 random(6);
    std::uniform_int_distribution<int> entry(-2, 2); // with many zeros, so that every pivot occurs
    int regular = 0;
    for (int n = 0; n < 20000; n++) {
        double m[9];
        for (double &x : m)
            x = entry(random);
        const vec3 wanted{1, -2, 3};
        // The sevens are a mark: a singular system must leave x as it was.
        vec3 b, x{7, 7, 7};
        for (int i = 0; i < 3; i++)
            b[i] = m[3 * i] * wanted.x + m[3 * i + 1] * wanted.y + m[3 * i + 2] * wanted.z;
        const double determinant = solve3x3(m, b, x);
        ASSERT_EQ(determinant, det3(m[0], m[1], m[2], m[3], m[4], m[5], m[6], m[7], m[8]));
        ASSERT_LT(length(x - (determinant == 0 ? vec3{7, 7, 7} : wanted)), 1e-12);
        regular += determinant != 0;

        // The first two columns as three equations for two unknowns.
        const double a[6] = {m[0], m[1], m[3], m[4], m[6], m[7]};
        // The right side is the columns times (5, -1), so all three equations agree and least
        // squares has an exact answer.
        const vec3 rhs{a[0] * 5 - a[1], a[2] * 5 - a[3], a[4] * 5 - a[5]};
        vec2 y;
        const vec3 c0{a[0], a[2], a[4]}, c1{a[1], a[3], a[5]};
        // Two columns fix both unknowns just when their cross product isn't zero.
        ASSERT_EQ(smesh_solve_3x2_lsq(a, y, rhs), length(cross(c0, c1)) > 0);
        ASSERT_TRUE(length(cross(c0, c1)) == 0 || length(y - vec2{5, -1}) < 1e-12);
        for (int i = 0; i < 3; i++) {
            const int j = (i + 1) % 3;
            const bool solved = smesh_solve_2x2_rows(a, y, rhs, i, j);
            ASSERT_EQ(solved, a[2 * i] * a[2 * j + 1] != a[2 * i + 1] * a[2 * j]);
            ASSERT_TRUE(!solved || length(y - vec2{5, -1}) < 1e-12);
        }
    }
    // Guards against a run in which nearly all systems were singular and little was solved.
    EXPECT_GT(regular, 10000);
}
