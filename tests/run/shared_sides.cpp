// Sides that the meshes of two faces have in common without being segments of a curve.
#include "run/shared_sides.h"

#include "run/run.h"
#include "support/context_owner.h"
#include "support/flat_face.h"
#include "support/model_run.h"

#include <gtest/gtest.h>

// The plane of a kite whose middle lies beside it.
static int evaluate_torn(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                         double dvv[3], void *data)
{
    const int status = evaluate_flat(uv, xyz, du, dv, duu, duv, dvv, data);
    if (xyz && length(vec2{uv[0] - 1, uv[1]}) < 0.01)
        xyz[0] += 3;
    return status;
}

// Where the vertex of one face would turn elements over, the other face gets it.
TEST(shared_sides, get_a_vertex_in_all_faces_but_one)
{
    for (const orvel_cad_surface_fn front_surface : {evaluate_flat, evaluate_torn}) {
        const context_owner owner;
        cad_model kites;
        kites.cad = orvel_cad_new(owner.context);
        add_kites(kites, 1, {}, front_surface);
        model_run at(owner.context, kites, {.size = 1});
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0);
        const mesh_facts facts = at.measure();
        EXPECT_EQ(facts.multiple_edges + facts.badly_oriented, 0);
        EXPECT_EQ(facts.euler(), 2);
        EXPECT_NEAR(facts.area, 2 * 0.8, 1e-12);
        EXPECT_EQ(facts.vertices, 5);
        ASSERT_EQ(surface_mesher_part_shared_sides(*at.run.model), 0); // nothing is left to part
        EXPECT_EQ(at.run.model->point_count(), 5);
    }
}

// Along the short diagonal of a kite most of a pipe, whose far wall is nearer to the middle of the diagonal.
static int evaluate_pipe(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                         double dvv[3], void *data)
{
    constexpr double half = 0.4, angle = 1.9, uneven = 0.3;
    const double radius = half / std::sin(angle), part = uv[1] / half, share = uv[0] * (2 - uv[0]);
    const double at = angle * (part + uneven * (1 - part * part)), turn = angle / half * (1 - 2 * uneven * part);
    const vec2 arc = radius * vec2{std::sin(at), std::cos(at) - std::cos(angle)};
    const vec2 along = radius * turn * vec2{std::cos(at), -std::sin(at)};
    const auto set = [](double *to, const vec3 &value) {
        if (to)
            to[0] = value.x, to[1] = value.y, to[2] = value.z;
    };
    set(xyz, {uv[0], share * arc.x + (1 - share) * uv[1], share * arc.y});
    set(du, {1, 2 * (1 - uv[0]) * (arc.x - uv[1]), 2 * (1 - uv[0]) * arc.y});
    set(dv, {0, share * along.x + 1 - share, share * along.y});
    return evaluate_flat(uv, nullptr, nullptr, nullptr, duu, duv, dvv, data);
}

TEST(shared_sides, get_no_vertex_on_the_far_wall_of_a_pipe)
{
    const context_owner owner;
    cad_model kites;
    kites.cad = orvel_cad_new(owner.context);
    add_kites(kites, 1, {}, evaluate_pipe);
    model_run at(owner.context, kites, {.size = 1});
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    ASSERT_EQ(at.run.model->point_count(), 5);
    for (const vec3 &place : at.run.model->xyz)
        EXPECT_GE(place.z, 0);
}

// There elements lie through the pipe, and their own directions tell nothing.
TEST(shared_sides, get_a_vertex_round_a_pipe)
{
    const context_owner owner;
    cad_model kites;
    kites.cad = orvel_cad_new(owner.context);
    add_kites(kites, 1, {}, evaluate_wound, evaluate_wound);
    model_run at(owner.context, kites, {.size = 1});
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    EXPECT_EQ(at.measure().multiple_edges, 0);
}
