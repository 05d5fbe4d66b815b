// Sides that the meshes of two faces have in common without being segments of a curve.
#include "run/shared_sides.h"

#include "run/run.h"
#include "support/flat_face.h"
#include "support/mesh_check.h"
#include "support/model_run.h"

#include <gtest/gtest.h>

// Two kites back to back on the same four curves: both are cut along their short diagonal.
static cad_model_ptr kites(orvel_context *context)
{
    const vec2 corners[4] = {{0, 0}, {1, -0.4}, {2, 0}, {1, 0.4}};
    auto model = std::make_unique<cad_model>();
    model->name = "kites";
    model->cad = orvel_cad_new(context);
    std::vector<flat_curve> front, back;
    for (int i = 0; i < 4; i++) {
        const int next = (i + 1) % 4;
        const vec2 &a = corners[i], &b = corners[next];
        front.push_back(flat_line(i + 1, i + 1, next + 1, a, b));
        back.insert(back.begin(), flat_line(i + 1, next + 1, i + 1, {b.y, b.x}, {a.y, a.x}));
    }
    model_surface turned;
    turned.x = {0, 1, 0};
    turned.y = {1, 0, 0};
    add_flat_face(*model, front);
    add_flat_face(*model, back, turned);
    return model;
}

TEST(shared_sides, get_a_vertex_in_all_faces_but_one)
{
    orvel_context *context = orvel_context_new();
    {
        const cad_model_ptr cad = kites(context);
        model_run at(context, *cad, {.size = 1});
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0);
        std::string faults;
        orvel_mesh *mesh = at.mesh();
        const mesh_facts facts = measure_mesh(mesh, nullptr, faults);
        orvel_mesh_delete(mesh);
        EXPECT_EQ(faults, "");
        EXPECT_EQ(facts.multiple_edges + facts.badly_oriented, 0);
        EXPECT_EQ(facts.euler(), 2);
        EXPECT_NEAR(facts.area, 2 * 0.8, 1e-12);
        EXPECT_EQ(facts.vertices, 5);
        ASSERT_EQ(surface_mesher_part_shared_sides(*at.run.model), 0); // nothing is left to part
        EXPECT_EQ(at.run.model->point_count(), 5);
    }
    orvel_context_delete(context);
}
