// The passes that collapse: unwanted vertices, flat elements and tiny edges go, and everything else stays.
#include "postprocess/passes.h"

#include "run/smesh_setup.h"
#include "run/smesh_shape.h"
#include "support/context_owner.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

namespace
{

constexpr unsigned default_options = smesh_option_respect_geometry | smesh_option_respect_tags |
                                     smesh_option_respect_required | smesh_option_correct_intersections |
                                     smesh_option_tiny_edge_avoid_intersections;

int vertex_at(const smesh &mesh, const vec3 &xyz)
{
    for (int v = 1; v <= mesh.vertices.count; v++)
        if (is_live(mesh.vertex(v)) && length(mesh.vertex(v).xyz - xyz) < 1e-9)
            return v;
    return 0;
}

} // namespace

static void require_curve(smesh &mesh, const vec3 &from, const vec3 &to)
{
    for (int i = 0; i < 5; i++) {
        const int a = vertex_at(mesh, (1 - i / 5.0) * from + i / 5.0 * to),
                  b = vertex_at(mesh, (1 - (i + 1) / 5.0) * from + (i + 1) / 5.0 * to);
        set_kind(mesh.edge(smesh_find_curve_edge(mesh, a, b)), smesh_kind_required);
        set_kind(mesh.vertex(a), smesh_kind_required);
        set_kind(mesh.vertex(b), smesh_kind_required);
    }
}

// Curves of the box have points that the caller imposed, and one vertex that he didn't. At a corner it would take the
// other curves along.
TEST(ghost_vertices, go_along_imposed_curves)
{
    const struct {
        vec3 place;
        bool two_curves; // are imposed
        bool removed;
    } cases[] = {{{0.4, 0, 0}, false, true}, {{1, 0, 0}, true, false}, {{1, 0, 0}, false, false}};
    const context_owner owner;
    const cad_model_ptr model = model_box(owner.context);
    for (const auto &c : cases) {
        smesh mesh;
        mesh.option_flags = default_options;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 5), 0);
        require_curve(mesh, {0, 0, 0}, {1, 0, 0});
        if (c.two_curves)
            require_curve(mesh, {1, 0, 0}, {1, 1, 0});
        const int ghost = vertex_at(mesh, c.place);
        set_kind(mesh.vertex(ghost), smesh_kind_free);
        mesh.vertex(ghost).flags |= smesh_vertex_ghost;
        const smesh_watch watch(mesh);
        bool removed = false;
        ASSERT_EQ(mpp_remove_ghost_vertex(mesh, ghost, removed), 0);
        EXPECT_EQ(removed, c.removed);
        EXPECT_EQ(is_live(mesh.vertex(ghost)), !c.removed);
        EXPECT_EQ(mesh.removed_ghosts, c.removed);
        EXPECT_EQ(watch.check(), "");
    }
}

// To either end of the side some element would turn over.
TEST(ghost_vertices, go_past_small_elements)
{
    const context_owner owner;
    const cad_model_ptr model = model_square(owner.context);
    const face_elements around{{{0, 0}, {5, 0}, {10, 0}, {10, 10}, {0, 10}, {2, 0.2}, {4, 1}, {6, 1}, {8, 0.2}, {5, 6}},
                               {{1, 2, 8},
                                {1, 8, 7},
                                {1, 7, 6},
                                {1, 6, 5},
                                {1, 5, 0},
                                {0, 5, 9},
                                {5, 6, 9},
                                {6, 7, 9},
                                {7, 8, 9},
                                {8, 2, 9},
                                {2, 3, 9},
                                {3, 4, 9},
                                {4, 0, 9}}};
    smesh mesh;
    mesh.option_flags = default_options;
    ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad, {around}), 0);
    const int ghost = vertex_at(mesh, {5, 0, 0});
    for (const double x : {0, 10})
        set_kind(mesh.edge(smesh_find_curve_edge(mesh, ghost, vertex_at(mesh, {x, 0, 0}))), smesh_kind_required);
    mesh.vertex(ghost).flags |= smesh_vertex_ghost;
    const smesh_watch watch(mesh);
    bool removed = false;
    ASSERT_EQ(mpp_remove_ghost_vertex(mesh, ghost, removed), 0);
    EXPECT_TRUE(removed);
    EXPECT_EQ(watch.check(), "");
    EXPECT_EQ(
        std::count_if(mesh.elements.begin(), mesh.elements.end(), [](const smesh_element &e) { return is_live(e); }),
        12);
}

// A square of 5 x 5 quadrangles of side 2, of which one column is squeezed as a whole or in part.
TEST(tiny_edges, go_with_whole_strips_of_quadrangles)
{
    const context_owner owner;
    const cad_model_ptr model = model_square(owner.context);
    for (const double lowest : {0.0, 2.0, 4.0}) { // up to 4; from 0 on: the whole column
        const bool whole = lowest == 0;
        smesh mesh;
        mesh.option_flags = default_options | smesh_option_full_quadrangles | smesh_option_remove_tiny_edges;
        mesh.tiny_edge_length = 0.01;
        mesh.state_flags |= smesh_state_quadrangles;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 5, true), 0);
        for (smesh_vertex &v : mesh.vertices)
            if (v.xyz.x == 6 && (whole || (v.xyz.y >= lowest && v.xyz.y <= 4))) {
                v.xyz.x = 4.001;
                mesh.support(v, 0).uv.x = 4.001;
            }
        ASSERT_EQ(smesh_prepare(mesh), 0);
        int left = 0, quadrangles = 0, triangles = 0;
        ASSERT_EQ(mpp_remove_tiny_edges(mesh, true, left), 0);
        for (const smesh_element &element : mesh.elements)
            if (is_live(element))
                (element.corner_count == 4 ? quadrangles : triangles)++;
        EXPECT_EQ(triangles, 0);
        EXPECT_EQ(quadrangles, whole ? 20 : 25);
    }
}

// The border between the first two of four tiles comes from a sewn mesh. It has a vertex in between.
TEST(boundary_regularisation, evens_out_segments)
{
    const struct {
        double before, behind; // the segments on either side of the vertex, in sizes
        int vertices;          // left in between
    } cases[] = {{1.02, 0.98, 1}, {0.4, 0.4, 0}, {0.6, 1.4, 1}, {1.4, 0.6, 1}};
    const context_owner owner;
    const cad_model_ptr model = model_tiles(owner.context, 2);
    for (const auto &c : cases) {
        SCOPED_TRACE(c.before);
        const double size = 1 / (c.before + c.behind), y = c.before * size;
        const std::vector<std::vector<int>> fan = {{5, 0, 1}, {5, 1, 2}, {5, 2, 3}, {5, 3, 4}, {5, 4, 0}};
        const face_elements left{{{0, 0}, {1, 0}, {1, y}, {1, 1}, {0, 1}, {0.4, 0.5}}, fan},
            right{{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, y}, {0.6, 0.5}}, fan},
            above{{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {{0, 1, 2}, {0, 2, 3}}};
        smesh mesh;
        mesh.option_flags = default_options;
        ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad, {left, right, above, above}), 0);
        for (const double y_end : {0.0, 1.0})
            for (const int k : {0, 1})
                mesh.support(mesh.edge(smesh_find_curve_edge(mesh, vertex_at(mesh, {1, y, 0}),
                                                             vertex_at(mesh, {1, y_end, 0}))),
                             k)
                    .hyperpatch_tag = 1;
        for (aniso_metric &s : mesh.sizes)
            s.size() = static_cast<float>(size);

        EXPECT_NE(mpp_regularise_boundary_edges(mesh, 0.05, 0.6), 0) << "nobody asked for it";
        mesh.state_flags |= smesh_state_regularise_boundary;
        const smesh_watch watch(mesh);
        ASSERT_EQ(mpp_regularise_boundary_edges(mesh, 0.05, 0.6), 0);
        EXPECT_EQ(watch.check(), "");
        int vertices = 0;
        for (const smesh_vertex &v : mesh.vertices)
            if (is_live(v) && v.xyz.x == 1 && v.xyz.y > 0 && v.xyz.y < 1) {
                vertices++;
                EXPECT_NEAR(v.xyz.y / size, 1, 0.05);
            }
        EXPECT_EQ(vertices, c.vertices);
    }
}
