// Second-order elements that fold, and those that only bend.
#include "postprocess/second_order/jacobian.h"
#include "postprocess/surface/normals.h"

#include <gtest/gtest.h>

#include <random>

namespace
{

constexpr double height = 0.8660254037844386; // of an equilateral triangle

struct thresholds {
    smesh mesh;
    explicit thresholds(bool scaled)
    {
        mesh.state_flags = scaled ? smesh_state_scaled_jacobian : 0;
        mesh.scaled_jacobian_threshold = 0.001;
    }
};

smesh_element_points straight(std::initializer_list<vec3> corners)
{
    smesh_element_points e;
    e.corner_count = static_cast<int>(corners.size());
    std::copy(corners.begin(), corners.end(), e.corners);
    for (int k = 0; k < e.corner_count; k++) {
        e.nodes[k] = 0.5 * (e.corners[k] + e.corners[(k + 1) % e.corner_count]);
        e.nodes[4] += e.corners[k] / 4;
    }
    return e;
}

} // namespace

TEST(jacobian, of_a_regular_triangle_is_constant)
{
    smesh_element_points e = straight({{0, 0, 0}, {1, 0, 0}, {0.5, height, 0}});
    for (const bool scaled : {true, false}) {
        const smesh_jacobian found = smesh_jacobian_of(thresholds(scaled).mesh, e);
        EXPECT_TRUE(found.valid);
        EXPECT_NEAR(found.ratio, 1, 1e-9);
    }
    // The least coefficient is sin 60 degrees: the threshold shows it.
    thresholds above(true), below(true);
    above.mesh.scaled_jacobian_threshold = 0.867;
    below.mesh.scaled_jacobian_threshold = 0.865;
    EXPECT_FALSE(smesh_jacobian_of(above.mesh, e).valid);
    EXPECT_TRUE(smesh_jacobian_of(below.mesh, e).valid);
    e.nodes[0].x = 0.6; // lengths along the side differ, angles hardly
    below.mesh.scaled_jacobian_threshold = 0.8;
    EXPECT_TRUE(smesh_jacobian_of(below.mesh, e).valid);
}

TEST(jacobian, names_the_corner_at_which_an_element_folds)
{
    const smesh_element_points elements[] = {straight({{0, 0, 0}, {1, 0, 0}, {0.5, height, 0}}),
                                             straight({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}})};
    for (const bool scaled : {true, false})
        for (const smesh_element_points &sound : elements)
            for (int k = 0; k < sound.corner_count; k++) {
                const int next = (k + 1) % sound.corner_count;
                smesh_element_points e = sound;
                e.nodes[k] = e.corners[next] + 0.3 * (e.corners[next] - e.corners[k]); // beyond the end of its side
                const smesh_jacobian found = smesh_jacobian_of(thresholds(scaled).mesh, e);
                EXPECT_FALSE(found.valid);
                EXPECT_EQ(found.worst_corner, next);
                EXPECT_TRUE(smesh_jacobian_of(thresholds(scaled).mesh, sound).valid);
            }
}

TEST(jacobian, finds_every_fold_of_curved_triangles)
{
    constexpr int steps = 8;
    const thresholds t(true);
    std::mt19937 random(1);
    const auto shift = [&] { return 0.6 * (random() / 4294967296.0 - 0.5); };
    int folded = 0, missed = 0;
    for (int i = 0; i < 20000; i++) {
        smesh_element_points e = straight({{0, 0, 0}, {1, 0, 0}, {0.5, height, 0}});
        for (vec3 &node : e.nodes)
            node += vec3{shift(), shift(), shift()};
        double least = INFINITY; // of the map's area as seen from above
        for (int j = 0; j <= steps; j++)
            for (int k = 0; j + k <= steps; k++) {
                const double u = static_cast<double>(j) / steps, v = static_cast<double>(k) / steps, w = 1 - u - v;
                const vec3 last = (4 * w - 1) * e.corners[0] + 4 * u * e.nodes[0] + 4 * v * e.nodes[2];
                const vec3 du = (4 * u - 1) * e.corners[1] + 4 * w * e.nodes[0] + 4 * v * e.nodes[1] - last;
                const vec3 dv = (4 * v - 1) * e.corners[2] + 4 * u * e.nodes[1] + 4 * w * e.nodes[2] - last;
                least = std::min(least, cross(du, dv).z);
            }
        folded += least <= 0;
        missed += least <= 0 && smesh_jacobian_of(t.mesh, e).valid;
    }
    EXPECT_GT(folded, 1000);
    EXPECT_EQ(missed, 0);
}

// Its straight sides bound a sound map, though triangles over its nodes would fold.
TEST(jacobian, of_a_trapezoid_is_that_of_its_own_map)
{
    const smesh_element_points trapezoid = straight({{0, 0, 0}, {5, 0, 0}, {3, 1, 0}, {2, 1, 0}});
    for (const bool scaled : {true, false})
        EXPECT_TRUE(smesh_jacobian_of(thresholds(scaled).mesh, trapezoid).valid);
    smesh_element_points flat = straight({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}});
    flat.nodes[0] = {0.5, -0.25, 0}; // two sides run on into each other
    flat.nodes[3] = {0.25, 0.5, 0};
    const vec3 *q = flat.corners, *m = flat.nodes;
    EXPECT_TRUE(smesh_jacobian_of(thresholds(true).mesh, flat).valid);
    flat.nodes[0] = {0.5, 0.3, 0};
    EXPECT_FALSE(smesh_jacobian_of(thresholds(true).mesh, flat).valid);
    EXPECT_FALSE(smesh_quadratic_quadrangle_inverts(q, m)) << "only the corner folds";
    flat.nodes[0] = {0.5, 0.9, 0};
    EXPECT_TRUE(smesh_quadratic_quadrangle_inverts(q, m));
}

TEST(jacobian, of_a_quadrangle_where_a_node_has_no_say)
{
    const thresholds t(true);
    const smesh_element_points square = straight({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}});
    for (int k = 0; k < 4; k++) {
        smesh_element_points at_corner = square, at_sides = square;
        at_corner.nodes[k] = square.corners[(k + 1) % 4] + 0.3 * (square.corners[(k + 1) % 4] - square.corners[k]);
        at_sides.nodes[4] = 1.6 * square.nodes[k] - 0.6 * square.nodes[4]; // outside
        for (int i = 0; i < 4; i++) {
            EXPECT_EQ(smesh_quadrangle_folds_beyond(t.mesh, at_corner, (k + i) % 4), i > 1);
            EXPECT_EQ(smesh_quadrangle_folds_beyond(t.mesh, at_sides, (k + i) % 4), i % 2 == 1);
        }
    }
}

TEST(jacobian, blames_no_corner_of_an_element_without_area)
{
    const thresholds t(true);
    const smesh_jacobian flat = smesh_jacobian_of(t.mesh, straight({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}));
    EXPECT_FALSE(flat.valid);
    EXPECT_EQ(flat.worst_corner, -1);
    EXPECT_EQ(flat.worst_value, -INFINITY);
    // One half of this quadrangle is flat, the others are sound.
    const smesh_jacobian half = smesh_jacobian_of(t.mesh, straight({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {1, 1, 0}}));
    EXPECT_FALSE(half.valid);
}

TEST(jacobian, normal_of_a_quadrangle_needs_corners_near_a_plane)
{
    const vec3 a{0, 0, 0}, b{1, 0, 0}, c{1, 1, 0}, d{0, 1, 0};
    vec3 normal{7, 7, 7};
    EXPECT_FALSE(smesh_quadrangle_normal(a, c, b, d, normal)) << "a bow-tie";
    EXPECT_FALSE(smesh_quadrangle_normal(a, b, c, {0, 1, 3}, normal));
    EXPECT_EQ(normal.x, 7);
    ASSERT_TRUE(smesh_quadrangle_normal(a, b, c, d, normal));
    EXPECT_EQ(normal.z, -1);
    ASSERT_TRUE(smesh_triangle_normal(a, b, d, normal));
    EXPECT_EQ(normal.z, -1);
    EXPECT_FALSE(smesh_triangle_normal(a, b, {2, 0, 0}, normal));
}
