// The mesh passes over places where its surface or their edges are at fault, and leaves all others alone.
#include "postprocess/passes.h"
#include "postprocess/surface/facing.h"
#include "support/context_owner.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

static int count_folded(const smesh &mesh)
{
    int count = 0;
    for (int i = 1; i <= mesh.elements.count; i++)
        count += smesh_fold_of(mesh, i) > 0;
    return count;
}

// The curve below runs beside its surface at one point, behind the vertices above it. What is much larger than the
// elements is no fault that the mesh could pass over, and tagged vertices stay. In the second mesh one
// vertex has no tag. Each merge that removes it leaves triangles without area in the parameter plane, and with one of
// them all lie well in space.
TEST(surface_faults, an_edge_beside_its_surface_folds_nothing)
{
    const face_elements usual{
        {{0, 0}, {4, 0}, {5, 0}, {6, 0}, {10, 0}, {10, 10}, {0, 10}, {4.5, 0.1}, {5.5, 0.1}},
        {{1, 2, 7}, {2, 8, 7}, {2, 3, 8}, {0, 1, 6}, {1, 7, 6}, {7, 5, 6}, {7, 8, 5}, {8, 3, 4, 5}}};
    const face_elements fan{{{0, 0}, {4, 0}, {5, 0}, {10, 0}, {10, 10}, {6, 10}, {5, 10}, {0, 10}, {5, 0.1}},
                            {{0, 1, 8}, {1, 2, 8}, {2, 3, 8}, {3, 4, 8}, {4, 5, 8}, {5, 6, 8}, {6, 7, 8}, {7, 0, 8}}};
    const struct {
        const face_elements &elements;
        double gap;
        float size;
        int tag, before, folded;
    } cases[] = {{usual, 0, 5, 0, 0, 0},
                 {usual, 0.5, 5, 0, 3, 0},
                 {usual, 0.5, 0.1f, 0, 3, 3},
                 {usual, 0.5, 5, 1, 3, 3},
                 {fan, 0.5, 5, 1, 2, 0}};
    for (const auto &[elements, gap, size, tag, before, folded] : cases) {
        SCOPED_TRACE(size);
        context_owner owner;
        const cad_model_ptr square = model_square(owner.context);
        smesh mesh;
        ASSERT_EQ(make_given_smesh(mesh, owner.context, square->cad, {elements}), 0);
        mesh.option_flags |= smesh_option_respect_tags;
        for (smesh_vertex &vertex : mesh.vertices) {
            vertex.tag = length(vertex.xyz - vec3{5, 0.1, 0}) < 1e-9 ? 0 : tag;
            if (length(vertex.xyz - vec3{5, 0, 0}) < 1e-9)
                vertex.xyz.y = gap;
        }
        for (aniso_metric &wanted : mesh.sizes)
            wanted.size() = size;
        EXPECT_EQ(count_folded(mesh), before);
        ASSERT_EQ(mpp_coarsen_around_folds(mesh), 0);
        EXPECT_EQ(count_folded(mesh), folded);
        EXPECT_EQ(mesh.collapsed_edges > 0, gap > 0 && !folded);
        EXPECT_EQ(smesh_euler(mesh), 1);
    }
}

// At the rims of a groove that is a little more than half round, the surface looks to opposite sides.
TEST(surface_faults, a_groove_is_none)
{
    context_owner owner;
    const double end = 3.2;
    const cad_model_ptr groove = model_patches(owner.context, {{{model_surface::cylinder}, {0, 0}, {end, 2}}});
    smesh mesh;
    ASSERT_EQ(make_given_smesh(mesh, owner.context, groove->cad,
                               {{{{0, 0}, {end, 0}, {0, 1}, {end, 1}, {0, 2}, {end, 2}},
                                 {{0, 1, 2}, {2, 1, 3}, {2, 3, 4}, {4, 3, 5}}}}),
              0);
    EXPECT_EQ(count_folded(mesh), 0);
}

// On its last row the parameter stands still, as at the foot of a gear's tooth, and for rounding it even turns back.
TEST(surface_faults, a_parameter_without_speed_is_none)
{
    context_owner owner;
    model_surface sheet{model_surface::wave};
    sheet.r = 0.2;
    sheet.uneven = 1 + 1e-9;
    const cad_model_ptr wave = model_patches(owner.context, {{sheet, {0, 0}, {1, 1}}});
    smesh mesh;
    ASSERT_EQ(make_given_smesh(mesh, owner.context, wave->cad,
                               {{{{0.5, 0.5}, {0, 0}, {1, 0}, {1, 0.4}, {1, 0.6}, {1, 1}, {0, 1}},
                                 {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 5}, {0, 5, 6}, {0, 6, 1}}}}),
              0);
    EXPECT_EQ(count_folded(mesh), 0);
}

// Two wide triangles and a narrow one go round the tip of a cone. Rounding has its surface turn over just there.
TEST(surface_faults, a_tip_is_none)
{
    context_owner owner;
    const cad_model_ptr cone = model_cone(owner.context);
    smesh mesh;
    const double turn = 2 * std::acos(-1), tip = 2 + 1e-14;
    ASSERT_EQ(
        make_given_smesh(
            mesh, owner.context, cone->cad,
            {{{{0, 1.5},
               {2.9, 1.5},
               {5.8, 1.5},
               {turn, 1.5},
               {0, tip},
               {turn, tip},
               {0, 0},
               {2.9, 0},
               {5.8, 0},
               {turn, 0}},
              {{0, 1, 4}, {1, 2, 4}, {2, 3, 5}, {6, 7, 1}, {6, 1, 0}, {7, 8, 2}, {7, 2, 1}, {8, 9, 3}, {8, 3, 2}}}}),
        0);
    EXPECT_EQ(count_folded(mesh), 0);
    ASSERT_EQ(mpp_coarsen_around_folds(mesh), 0);
    EXPECT_EQ(mesh.collapsed_edges, 0);
}
