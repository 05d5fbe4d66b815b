// Collapses on meshes small enough to see what must happen, and thousands of them on whole models.
#include "postprocess/edge_collapse.h"

#include "postprocess/element_grid.h"
#include "run/smesh_setup.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace
{

struct context_owner {
    orvel_context *context = orvel_context_new();
    ~context_owner() { orvel_context_delete(context); }
};

int euler(const smesh &mesh)
{
    std::set<std::pair<int, int>> sides;
    std::set<int> vertices;
    int elements = 0;
    for (const smesh_element &element : mesh.elements) {
        elements += is_live(element);
        for (int k = 0; is_live(element) && k < element.corner_count; k++) {
            const int a = element.corners[k], b = element.corners[element.next(k)];
            vertices.insert(a);
            sides.insert({std::min(a, b), std::max(a, b)});
        }
    }
    return static_cast<int>(vertices.size()) - static_cast<int>(sides.size()) + elements;
}

} // namespace

TEST(edge_collapse, keeps_the_mesh_whole_in_any_order)
{
    const context_owner owner;
    for (const unsigned options : {0u, smesh_option_respect_geometry | smesh_option_respect_tags | smesh_option_respect_required})
    for (const auto make : {model_square, model_box, model_cylinder, model_sphere, model_torus, model_cone}) {
        for (int variant = 0; variant < 8; variant++) {
        const cad_model_ptr model = make(owner.context, {});
        SCOPED_TRACE(model->name + " " + std::to_string(variant) + " " + std::to_string(options));
        smesh mesh;
        mesh.option_flags = options | smesh_option_tiny_edge_avoid_intersections;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 20, (variant & 4) != 0), 0);
        if (!(variant & 4)) {
            ASSERT_EQ(smesh_make_element_grid(mesh), 0);
        }
        smesh_watch watch(mesh);
        watch.before.uv_areas.clear();
        std::mt19937 generator(1);
        const int before = euler(mesh);
        for (int i = 0; i < 3000; i++) {
            const int element = 1 + static_cast<int>(generator() % static_cast<unsigned>(mesh.elements.count));
            if (!is_live(mesh.element(element)))
                continue;
            const int k = static_cast<int>(generator() % 3);
            bool collapsed = false;
            smesh_collapse_options o;
            o.either_end = variant & 1;
            o.constrained = options != 0;
            o.allow_special_ends = variant & 2;
            o.check_intersections = true;
            ASSERT_EQ(smesh_collapse_edge(mesh, mesh.element(element).corners[k], mesh.element(element).corners[mesh.element(element).next(k)], smesh_collapse_mode::collapse, o, collapsed), 0);
            if (i % 100 == 0) {
                ASSERT_EQ(watch.check(1e-2), "") << i;
            }
        }
        EXPECT_EQ(watch.check(1e-2), "");
        EXPECT_EQ(euler(mesh), before);
        printf("%s %d %u: %d\n", model->name.c_str(), variant, options, mesh.collapsed_edges);
        }
    }
}
