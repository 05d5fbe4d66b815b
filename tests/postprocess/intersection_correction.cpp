// What the pass finds, repairs and reports, compared with a test of every pair.
#include "postprocess/passes.h"

#include "postprocess/element_grid.h"
#include "postprocess/intersection.h"
#include "run/smesh_setup.h"
#include "support/messages.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

namespace
{

struct context_owner {
    orvel_context *context = orvel_context_new();
    ~context_owner() { orvel_context_delete(context); }
};

struct crossing_items {
    int pairs = 0;
    std::vector<int> elements, edges;
};

void keep_unique(std::vector<int> &items)
{
    std::sort(items.begin(), items.end());
    items.erase(std::unique(items.begin(), items.end()), items.end());
}

// Every triangle against every triangle and wire edge.
crossing_items find_all(const smesh &mesh)
{
    crossing_items found;
    for (int i = 1; i <= mesh.elements.count; i++) {
        if (!is_live(mesh.element(i)))
            continue;
        for (int j = i + 1; j <= mesh.elements.count; j++)
            if (is_live(mesh.element(j)) && smesh_triangles_intersect(mesh, mesh.element(i), mesh.element(j))) {
                found.pairs++;
                found.elements.insert(found.elements.end(), {i, j});
            }
        for (int j = 1; j <= mesh.edges.count; j++)
            if (is_live(mesh.edge(j)) && mesh.support(mesh.edge(j), 0).kind == smesh_edge_on_wire &&
                smesh_triangle_edge_intersect(mesh, mesh.element(i), mesh.edge(j))) {
                found.pairs++;
                found.elements.push_back(i);
                found.edges.push_back(j);
            }
    }
    keep_unique(found.elements);
    keep_unique(found.edges);
    return found;
}

template <class list> std::vector<int> as_vector(const list &items)
{
    return {items.begin(), items.end()};
}

int correct(smesh &mesh)
{
    mesh.intersection_seconds = 60;
    EXPECT_EQ(smesh_make_element_grid(mesh), 0);
    return mpp_correct_intersections(mesh);
}

void listen(smesh &mesh, message_texts &texts)
{
    mesh.message = keep_text;
    mesh.message_data = &texts;
}

bool warns(const message_texts &texts, size_t count)
{
    return std::find(texts.begin(), texts.end(),
                     "Warning : " + std::to_string(count) +
                         " intersection(s) may be still present in the resulting mesh\n") != texts.end();
}

} // namespace

TEST(intersection_correction, leaves_a_clean_mesh_alone)
{
    const context_owner owner;
    const cad_model_ptr model = model_sphere(owner.context);
    smesh mesh;
    message_texts texts;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 12), 0);
    listen(mesh, texts);
    const buffer<smesh_vertex> &vertices = mesh.vertices;
    std::vector<vec3> before;
    for (const smesh_vertex &vertex : vertices)
        before.push_back(vertex.xyz);
    EXPECT_EQ(correct(mesh), 0);
    ASSERT_EQ(static_cast<size_t>(vertices.count), before.size());
    for (int i = 0; i < vertices.count; i++)
        EXPECT_EQ(length(vertices[i].xyz - before[static_cast<size_t>(i)]), 0);
    EXPECT_EQ(mesh.intersecting_elements.count + mesh.intersecting_edges.count + mesh.intersection_count, 0);
    EXPECT_TRUE(std::none_of(texts.begin(), texts.end(), [](const auto &t) { return t.find("Warning") == 0; }));
    EXPECT_FALSE(mesh.element_grid);
}

// Nothing can help where the CAD crosses itself.
TEST(intersection_correction, reports_faces_that_cross_as_a_test_of_all_pairs_does)
{
    const context_owner owner;
    const model_surface flat, upright{model_surface::plane, {0.31, 0.22, -0.47}, {0.6, 0.8, 0}, {0.1, 0, 1}};
    const cad_model_ptr model = model_patches(owner.context, {{flat, {0, 0}, {1, 1}}, {upright, {0, 0}, {1, 1}}});
    smesh mesh;
    message_texts texts;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 9), 0);
    listen(mesh, texts);
    const crossing_items before = find_all(mesh);
    EXPECT_GT(before.pairs, 10);
    const int vertices = mesh.vertices.count;
    EXPECT_EQ(correct(mesh), 0);
    const crossing_items after = find_all(mesh);
    EXPECT_EQ(after.pairs, before.pairs);
    EXPECT_EQ(mesh.vertices.count, vertices);
    EXPECT_EQ(as_vector(mesh.intersecting_elements), after.elements);
    EXPECT_TRUE(warns(texts, after.elements.size()));
}

TEST(intersection_correction, reports_a_wire_that_pierces_a_face)
{
    const context_owner owner;
    const struct {
        vec3 from, to;
        bool pierces;
    } cases[] = {
        {{0.3, 0.2, 0.1}, {2.1, 1.3, 0.4}, true},
        {{1, 0, 0}, {2, 0, 0}, false}, // from a vertex outwards
    };
    for (const auto &c : cases) {
        const cad_model_ptr model = model_sphere(owner.context);
        const vec3 points[2] = {c.from, c.to};
        orvel_cad_wire *wire = orvel_cad_wire_new_newton1(model->cad, 1, 2, points[0].data());
        orvel_cad_wire_set_extremities(wire, 101, 102);
        smesh mesh;
        message_texts texts;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 8), 0);
        listen(mesh, texts);
        EXPECT_EQ(correct(mesh), 0);
        const crossing_items after = find_all(mesh);
        EXPECT_EQ(after.edges.empty(), !c.pierces);
        EXPECT_EQ(as_vector(mesh.intersecting_edges), after.edges);
        EXPECT_EQ(as_vector(mesh.intersecting_elements), after.elements);
        EXPECT_EQ(warns(texts, after.edges.size() + after.elements.size()), c.pierces);
    }
}
