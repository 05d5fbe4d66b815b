// The mesh passes over places where its surface or their edges are at fault, and leaves all others alone.
#include "postprocess/element_grid.h"
#include "postprocess/facing.h"
#include "postprocess/passes.h"
#include "support/context_owner.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

static int count_folded(const smesh &mesh)
{
    return static_cast<int>(std::count_if(mesh.elements.begin(), mesh.elements.end(), [&mesh](const auto &element) {
        return is_live(element) && smesh_facing(mesh, mesh.support(element, 0).corners) < 0;
    }));
}

// The curve below runs beside its surface at one point, behind the vertices above it. What is much larger than the
// elements is no fault that the mesh could pass over.
TEST(surface_faults, an_edge_beside_its_surface_folds_nothing)
{
    const struct {
        double gap;
        float size;
        int folded;
    } cases[] = {{0, 5, 0}, {0.5, 5, 0}, {0.5, 0.1f, 3}};
    for (const auto &[gap, size, folded] : cases) {
        SCOPED_TRACE(size);
        context_owner owner;
        const cad_model_ptr square = model_square(owner.context);
        smesh mesh;
        ASSERT_EQ(make_given_smesh(
                      mesh, owner.context, square->cad,
                      {{{{0, 0}, {4, 0}, {5, 0}, {6, 0}, {10, 0}, {10, 10}, {0, 10}, {4.5, 0.1}, {5.5, 0.1}},
                        {{1, 2, 7}, {2, 8, 7}, {2, 3, 8}, {0, 1, 6}, {1, 7, 6}, {7, 5, 6}, {7, 8, 5}, {8, 3, 4, 5}}}}),
                  0);
        for (smesh_vertex &vertex : mesh.vertices)
            if (length(vertex.xyz - vec3{5, 0, 0}) < 1e-9)
                vertex.xyz.y = gap;
        for (aniso_metric &wanted : mesh.sizes)
            wanted.size() = size;
        EXPECT_EQ(count_folded(mesh), gap > 0 ? 3 : 0);
        ASSERT_EQ(mpp_pass_over_faults(mesh), 0);
        EXPECT_EQ(count_folded(mesh), folded);
        EXPECT_EQ(mesh.collapsed_edges > 0, gap > 0 && !folded);
        EXPECT_EQ(smesh_euler(mesh), 1);
    }
}
