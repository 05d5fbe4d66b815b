// The checker finds what it is there for.
#include "support/smesh_check.h"
#include "run/smesh_shape.h"
#include "support/models.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

TEST(smesh_check, finds_each_fault)
{
    // Each row pairs a piece of the expected message with a function that does one kind of damage.
    // The functions capture nothing, which lets them be stored as plain pointers.
    const struct {
        const char *said;
        void (*spoil)(smesh &);
    } faults[] = {
        {"corner", [](smesh &m) { m.vertex(m.element(1).corners[0]).flags |= smesh_vertex_deleted; }},
        {"repeats", [](smesh &m) { m.element(1).corners[0] = m.element(1).corners[1]; }},
        {"another vertex",
         [](smesh &m) { m.support(m.element(1), 0).corners[0] = m.support(m.element(9), 0).corners[0]; }},
        {"from its support", [](smesh &m) { m.vertex(1).xyz.z += 0.1; }},
        {"not listed", [](smesh &m) { multimap_remove(m.vertex_elements, m.element(1).corners[0], 1); }},
        {"quality", [](smesh &m) { m.element(1).quality = 0.1f; }},
        {"old normal",
         [](smesh &m) {
             // The normals must exist before one can be overwritten, and the flag then declares
             // the wrong one valid.
             EXPECT_EQ(smesh_make_normals(m), 0);
             m.normal(m.element(1)) = {0, 0, 1};
             m.element(1).flags |= smesh_element_normal_valid;
         }},
        {"not in cell",
         [](smesh &m) {
             // The grid gets its cells but no elements, so they are missing from it.
             m.element_grid = owned<smesh_grid>::make();
             m.element_grid->cells = grid3d_new(m.min, m.max, 100, 100);
         }},
        {"uv area", [](smesh &m) { m.element(1).flags |= smesh_element_deleted; }},
        {"turned over",
         [](smesh &m) {
             // Element and support are swapped alike and the normal is renewed, so that the
             // corners still match and only the direction is wrong.
             smesh_element_support &support = m.support(m.element(1), 0);
             std::swap(m.element(1).corners[0], m.element(1).corners[1]);
             std::swap(support.corners[0], support.corners[1]);
             smesh_triangle_update_normal(m, m.element(1));
         }},
    };
    orvel_context *context = orvel_context_new();
    {
        const cad_model_ptr model = model_square(context);
        for (const auto &fault : faults) {
            // A fresh mesh for each fault keeps the damage from adding up.
            smesh mesh;
            ASSERT_EQ(make_grid_smesh(mesh, context, model->cad, 4), 0);
            // The watch has to be made before the damage, as it compares with the state it saw
            // then.
            const smesh_watch watch(mesh);
            EXPECT_EQ(watch.check(), "");
            fault.spoil(mesh);
            // One fault may cause several messages, so the expected piece only has to occur among
            // them.
            EXPECT_NE(watch.check().find(fault.said), std::string::npos) << fault.said << ": " << watch.check();
        }
    }
    orvel_context_delete(context);
}
