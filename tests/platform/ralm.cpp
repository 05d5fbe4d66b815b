// The volume mesher: what lies inside a surface, on meshes whose points are as regular as can be.
#include "orvel_ralm.h"

#include "support/allocation.h"
#include "support/triangle_surface.h"

#include <random>

namespace
{

struct volume_mesh : testing::Test {
    orvel_context *context = orvel_context_new();
    ~volume_mesh() override { orvel_context_delete(context); }

    std::vector<std::array<int32_t, 4>> tetrahedra;
    double volume = 0;

    int compute(const triangle_surface &s, const char *subdomains = "1", const char *without_outside = "yes")
    {
        tetrahedra.clear();
        volume = 0;
        orvel_mesh *input = orvel_mesh_new_in_memory(context);
        orvel_ralm_session *session = orvel_ralm_session_new(context);
        const int status = input && session ? run(s, subdomains, without_outside, input, session) : -5;
        orvel_mesh_delete(input);
        orvel_ralm_session_delete(session);
        return status;
    }

  private:
    int run(const triangle_surface &s, const char *subdomains, const char *without_outside, orvel_mesh *input,
            orvel_ralm_session *session)
    {
        TRY(s.write(input));
        TRY(orvel_ralm_session_set_param(session, "number_of_subdomains", subdomains));
        TRY(orvel_ralm_session_set_param(session, "remove_bounding_box", without_outside));
        TRY(orvel_ralm_session_set_input_mesh(session, input));
        TRY(orvel_ralm_session_compute_mesh(session));
        orvel_mesh *mesh = nullptr;
        int32_t count = 0;
        TRY(orvel_ralm_session_get_mesh(session, &mesh));
        TRY(orvel_mesh_get_tetrahedron_count(mesh, &count));
        for (int32_t i = 1; i <= count; i++) {
            std::array<int32_t, 4> v;
            TRY(orvel_mesh_get_tetrahedron_vertices(mesh, i, v.data()));
            tetrahedra.push_back(v);
            const auto p = [&](size_t k) { return s.points[static_cast<size_t>(v[k] - 1)]; };
            const double size = dot(cross(p(1) - p(0), p(2) - p(0)), p(3) - p(0)) / 6;
            EXPECT_GT(size, -1e-12);
            volume += size;
        }
        return 0;
    }
};

} // namespace

TEST_F(volume_mesh, fills_what_the_surface_bounds)
{
    triangle_surface cube, plate, hollow, apart, open;
    cube.add_box({0, 0, 0}, {1, 1, 1}, 10, 10, 10);
    ASSERT_EQ(compute(cube), 0);
    EXPECT_NEAR(volume, 1, 1e-9);

    plate.add_box({0, 0, 0}, {1, 1, 0.01}, 20, 20, 1);
    ASSERT_EQ(compute(plate), 0);
    EXPECT_NEAR(volume, 0.01, 1e-9);

    hollow = cube;
    hollow.add_box({0.3, 0.3, 0.3}, {0.7, 0.7, 0.7}, 4, 4, 4);
    ASSERT_EQ(compute(hollow), 0);
    EXPECT_NEAR(volume, 1 - 0.064, 0.02);
    ASSERT_EQ(compute(hollow, "0"), 0);
    EXPECT_NEAR(volume, 1, 1e-9);

    // Two sheets that face each other, and a cube that lacks a triangle, have no inside.
    for (const double z : {0.0, 0.1}) {
        const int32_t first = static_cast<int32_t>(apart.points.size()) + 1;
        for (const vec3 &p : {vec3{0, 0, z}, vec3{1, 0, z}, vec3{1, 1, z}, vec3{0, 1, z}})
            apart.points.push_back(p);
        apart.triangles.push_back({first, first + 1, first + 2});
        apart.triangles.push_back({first, first + 2, first + 3});
    }
    ASSERT_EQ(compute(apart), 0);
    EXPECT_TRUE(tetrahedra.empty());
    open = cube;
    open.triangles.pop_back();
    ASSERT_EQ(compute(open), 0);
    EXPECT_TRUE(tetrahedra.empty());
}

TEST_F(volume_mesh, first_of_coincident_points)
{
    triangle_surface cube;
    cube.add_box({0, 0, 0}, {1, 1, 1}, 2, 2, 2);
    const int32_t count = static_cast<int32_t>(cube.points.size());
    for (int32_t i = 0; i < count; i++)
        cube.points.push_back(cube.points[static_cast<size_t>(i)]);
    ASSERT_EQ(compute(cube), 0);
    EXPECT_NEAR(volume, 1, 1e-9);
    for (const auto &t : tetrahedra)
        for (const int32_t v : t)
            EXPECT_LE(v, count);
}

// A gradation looks across gaps, too.
TEST_F(volume_mesh, may_fill_the_gap_between_bodies)
{
    triangle_surface apart;
    apart.add_box({0, 0, 0}, {1, 1, 1}, 4, 4, 4);
    apart.add_box({1.5, 0, 0}, {2.5, 1, 1}, 4, 4, 4);
    ASSERT_EQ(compute(apart), 0);
    EXPECT_NEAR(volume, 2, 1e-9);
    ASSERT_EQ(compute(apart, "1", "no"), 0);
    EXPECT_NEAR(volume, 2.5, 1e-9);
}

TEST_F(volume_mesh, exhausted_memory)
{
    triangle_surface cube;
    cube.add_box({0, 0, 0}, {1, 1, 1}, 3, 3, 3);
    every_allocation_fails_in_turn([&] { return compute(cube); });
}

TEST_F(volume_mesh, options)
{
    orvel_ralm_session *session = orvel_ralm_session_new(context);
    const struct {
        const char *key, *value;
        int status;
    } cases[] = {{"verbose", "0", 0},
                 {"max_number_of_threads", "1", 0},
                 {"optimisation", "no", 0},
                 {"insert_surface", "no", 0},
                 {"internal_points", "no", 0},
                 {"optimisation_level", "minimal", 0},
                 {"debug", "2", -1},
                 {"verbose", "1x", -1},
                 {"optimisation", "maybe", -1},
                 {"colour", "red", -1}};
    for (const auto &c : cases)
        EXPECT_EQ(orvel_ralm_session_set_param(session, c.key, c.value), c.status) << c.key;
    orvel_mesh *mesh = nullptr;
    EXPECT_EQ(orvel_ralm_session_compute_mesh(session), -1);
    EXPECT_EQ(orvel_ralm_session_get_mesh(session, &mesh), -1);
    EXPECT_EQ(mesh, nullptr);
}
