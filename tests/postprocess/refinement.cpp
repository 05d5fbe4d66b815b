// Passes that split sides and elements: what they must reach, and what they must leave alone.
#include "postprocess/passes.h"
#include "run/smesh_shape.h"
#include "support/allocation.h"
#include "support/context_owner.h"
#include "support/models.h"
#include "support/octahedron.h"
#include "support/smesh_check.h"

#include <gtest/gtest.h>

namespace
{

// Measures straight lines between corners and leaves out nodes in the middle of sides. A deleted
// element ends the inner loop at once, and next(k) leads from the last corner back to the first.
// The result is 0 if nothing is live.
double longest_side(const smesh &mesh)
{
    double longest = 0;
    for (const smesh_element &element : mesh.elements)
        for (int k = 0; is_live(element) && k < element.corner_count; k++)
            longest = std::max(longest, length(mesh.vertex(element.corners[k]).xyz -
                                               mesh.vertex(element.corners[element.next(k)]).xyz));
    return longest;
}

// Deleted elements must not count, since they keep their place and their old quality.
double worst_quality(const smesh &mesh)
{
    double worst = 1;
    for (const smesh_element &element : mesh.elements)
        worst = is_live(element) ? std::min<double>(worst, element.quality) : worst;
    return worst;
}

} // namespace

TEST(refinement, brings_elements_near_the_surface)
{
    const context_owner owner;
    const cad_model_ptr model = model_sphere(owner.context);
    for (const double allowed : {0.45, 0.40}) { // their middles are 0.4226 away
        smesh mesh;
        ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad, {octahedron()}), 0);
        smesh_watch watch(mesh);
        watch.before.uv_areas.clear(); // at the poles
        mesh.forced_chordal_error = allowed;
        ASSERT_EQ(mpp_refine_chordal_error(mesh), 0);
        EXPECT_EQ(watch.check(1e-3), "");
        // The middle of a side of the octahedron is 1 / sqrt(3) from the centre, thus 0.4226 below
        // the sphere. With 0.45 allowed the eight elements must stay, with 0.40 they must be
        // split.
        EXPECT_EQ(mesh.elements.count > 8, allowed < 0.42);
        // From V - E + F = 2 and 3F = 2E follows F = 2V - 4. The octahedron gives 2 * 6 - 4 = 8,
        // and each side split adds one vertex and two triangles.
        EXPECT_EQ(mesh.vertices.count * 2 - 4, mesh.elements.count); // closed and of genus 0
        for (const smesh_vertex &vertex : mesh.vertices)
            EXPECT_NEAR(length(vertex.xyz), 1, 1e-4);
    }
}

TEST(refinement, shortens_long_sides)
{
    const context_owner owner;
    for (const auto make : {model_square, model_sphere, model_box}) {
        const cad_model_ptr model = make(owner.context, {});
        SCOPED_TRACE(model->name);
        smesh mesh;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 3), 0);
        smesh_watch watch(mesh);
        watch.before.uv_areas.clear();
        mesh.forced_max_size = 0.3 * longest_side(mesh);
        // The size and its square are separate fields, and both have to be set together.
        mesh.forced_max_size2 = mesh.forced_max_size * mesh.forced_max_size;
        ASSERT_EQ(mpp_split_long_edges(mesh), 0);
        EXPECT_EQ(watch.check(1e-3), "");
        // With the limit at 0.3 of the longest side, that side needs at least four pieces. The
        // quality is checked as well, because short sides alone would also be reached with
        // slivers.
        EXPECT_LE(longest_side(mesh), mesh.forced_max_size);
        EXPECT_GT(worst_quality(mesh), 0.4);
    }
}

// Around a cone the middle of the side lies beyond the corner beside it: a vertex there would turn a triangle over.
TEST(refinement, swaps_a_long_side_beside_a_corner)
{
    const context_owner owner;
    const cad_model_ptr cone = model_patches(owner.context, {{{model_surface::cone}, {0, 0}, {1, 0.4}}});
    smesh mesh;
    // The last vertex lies 0.001 below the side from (0, 0.2) to (1, 0.2) in uv, and makes a very
    // thin triangle with it. The limit still has to be reached, although that side can't simply be
    // cut in its middle.
    ASSERT_EQ(make_given_smesh(mesh, owner.context, cone->cad,
                               {{{{0, 0}, {1, 0}, {0, 0.2}, {1, 0.2}, {0, 0.4}, {1, 0.4}, {0.6, 0.199}},
                                 {{0, 1, 6}, {1, 3, 6}, {3, 2, 6}, {2, 0, 6}, {2, 3, 4}, {4, 3, 5}}}}),
              0);
    mesh.forced_max_size = 0.7 * longest_side(mesh);
    mesh.forced_max_size2 = mesh.forced_max_size * mesh.forced_max_size;
    ASSERT_EQ(mpp_split_long_edges(mesh), 0);
    EXPECT_LE(longest_side(mesh), mesh.forced_max_size);
}

// Elements on a sheet and the end of another one, which stands on it.
TEST(pinches, part_what_the_cad_does_not_join)
{
    const context_owner owner;
    const cad_model_ptr model = model_tee(owner.context);
    // The side from (0.5, 1) to (1.5, 1), between vertices 4 and 5, is where the wall stands with
    // its lower side. The other lists cover the same areas with quadrangles, so that parting is
    // tried on these too, on the sheet as well as on the wall.
    const face_elements sheet{{{0, 0}, {2, 0}, {2, 2}, {0, 2}, {0.5, 1}, {1.5, 1}},
                              {{0, 1, 5}, {0, 5, 4}, {4, 5, 2}, {1, 2, 5}, {4, 2, 3}, {0, 4, 3}}},
        of_quadrangles{sheet.uv, {{0, 1, 5, 4}, {4, 5, 2, 3}, {1, 2, 5}, {0, 4, 3}}},
        wall{{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {{0, 1, 2}, {0, 2, 3}}}, in_one_piece{wall.uv, {{0, 1, 2, 3}}};
    for (const auto pass : {mpp_correct_pinches, mpp_correct_pinches_manifold})
        for (const int kind : {0, 1, 2, 3}) {
            const bool joined = kind == 0;
            smesh mesh;
            ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad,
                                       {kind == 3 ? of_quadrangles : sheet, kind == 2 ? in_one_piece : wall}),
                      0);
            smesh_watch watch(mesh);
            // One side has three elements, two of the sheet and one of the wall.
            ASSERT_EQ(watch.before.crowded_sides, 1);
            mesh.pinched_edges = 1;
            for (smesh_edge &edge : mesh.edges) // that on the common curve
                if (!joined && edge.supports.count == 2)
                    edge.flags |= smesh_edge_deleted;
            ASSERT_EQ(pass(mesh), 0);
            // The watch compares with what it saw before, so the expected change is written into
            // it: the crowded side stays if the CAD joins the parts and is gone otherwise.
            watch.before.crowded_sides = joined;
            EXPECT_EQ(watch.check(), "");
            EXPECT_EQ(mesh.corrected_pinches, !joined);
            // Only the manifold pass protects a vertex, and only when it has parted something.
            EXPECT_EQ(mesh.protected_vertices.count(), !joined && pass == mpp_correct_pinches_manifold);
        }

    // A curve of the wall alone, along which a side of the sheet happens to run.
    smesh mesh;
    ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad, {sheet, wall}), 0);
    smesh_watch watch(mesh);
    orvel_cad_face *wall_face = nullptr, *bounded = nullptr;
    orvel_cad_get_face(model->cad, 2, &wall_face);
    for (smesh_edge &edge : mesh.edges) {
        if (edge.supports.count != 2)
            continue;
        int *supports = mesh.entries(edge.supports);
        orvel_cad_edge_get_face(mesh.support(edge, 0).cad_edge(), &bounded);
        // The support that bounds the wall is moved to the front, because shortening the list to
        // one entry below keeps just the first.
        if (bounded != wall_face)
            std::swap(supports[0], supports[1]);
        // Both counts shrink together, and one element is expected on the curve, while the mesh
        // still has three there. This is the contradiction that the pass has to resolve.
        edge.supports.count = edge.setup_support_count = 1;
        mesh.support(edge, 0).expected_elements = 1;
    }
    ASSERT_EQ(mpp_correct_pinched_curves(mesh), 0);
    watch.before.crowded_sides = 0;
    EXPECT_EQ(watch.check(), "");
    EXPECT_EQ(mesh.corrected_pinches, 1);
}

TEST(duplicates, are_split_each_by_itself)
{
    const context_owner owner;
    const cad_model_ptr model = model_square(owner.context);
    const std::vector<vec2> corners{{0, 0}, {10, 0}, {10, 10}, {0, 10}};
    const face_elements cases[] = {
        {corners, {{0, 1, 2}, {0, 2, 3}, {2, 0, 1}, {1, 2, 0}}},
        {corners, {{0, 1, 2, 3}, {2, 3, 0, 1}}},
        {corners, {{0, 1, 2}, {0, 2, 3}}},
    };
    // Each copy gets a vertex of its own: a triangle becomes three and a quadrangle four. In the
    // first case one triangle is left alone and three copies are split, which makes 10. Without
    // duplicates the two elements stay.
    const int expected[] = {1 + 3 * 3, 2 * 4, 2};
    for (int i = 0; i < 3; i++) {
        smesh mesh;
        ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad, {cases[i]}), 0);
        const smesh_watch watch(mesh);
        ASSERT_EQ(mpp_split_duplicate_elements(mesh), 0);
        EXPECT_EQ(mesh.elements.count, expected[i]);
        EXPECT_EQ(watch.check(), "");
    }
}

TEST(overconstrained, elements_get_a_free_corner)
{
    const context_owner owner;
    // This is 3.64, so the triangle (0, 0), (10, 0), (10, low) has an angle of 20 degrees at its
    // first corner, less than the 30 degrees set below.
    const double low = 10 * std::tan(20 * 3.14159265 / 180);
    const struct {
        const char *name;
        std::vector<vec2> corners;
        std::vector<std::vector<int>> elements;
        int new_elements;
    } cases[] = {
        {"two sides at a right angle", {{0, 0}, {10, 0}, {10, 10}, {0, 10}}, {{0, 1, 2}, {0, 2, 3}}, 2},
        {"two sides at 20 degrees", {{0, 0}, {10, 0}, {10, low}, {5, 8}}, {{0, 1, 2}, {0, 2, 3}}, 2},
        {"all sides", {{0, 0}, {10, 0}, {5, 8}}, {{0, 1, 2}}, 2},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        const cad_model_ptr model = model_plane(owner.context, {polygon(c.corners)});
        smesh mesh;
        mesh.overconstrained_angle = 3.14159265 / 6;
        ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad, {{c.corners, c.elements}}), 0);
        const smesh_watch watch(mesh);
        ASSERT_EQ(mpp_split_overconstrained_elements(mesh), 0);
        // Two more elements come from a single new vertex either way: on the side between two
        // triangles it turns two into four, inside one triangle it turns one into three. The next
        // check therefore expects one protected vertex.
        EXPECT_EQ(mesh.elements.count, static_cast<int>(c.elements.size()) + c.new_elements);
        EXPECT_EQ(mesh.protected_vertices.count(), 1);
        EXPECT_EQ(watch.check(), "");
    }
}

// A strip whose inner sides all join its borders.
TEST(overconstrained, sides_between_curves_are_split)
{
    const context_owner owner;
    const cad_model_ptr model = model_plane(owner.context, {polygon({{0, 0}, {4, 0}, {4, 1}, {0, 1}})});
    face_elements strip;
    for (int i = 0; i <= 4; i++)
        strip.uv.insert(strip.uv.end(), {{1.0 * i, 0}, {1.0 * i, 1}});
    for (int i = 0; i < 8; i += 2)
        strip.elements.insert(strip.elements.end(), {{i, i + 2, i + 3}, {i, i + 3, i + 1}});
    smesh mesh;
    mesh.option_flags = smesh_option_correct_intersections;
    ASSERT_EQ(make_given_smesh(mesh, owner.context, model->cad, {strip}), 0);
    const smesh_watch watch(mesh);
    const int edges = mesh.edges.count;
    ASSERT_EQ(mpp_split_overconstrained_edges(mesh), 0);
    EXPECT_EQ(watch.check(), "");
    EXPECT_EQ(mesh.edges.count, edges + 2); // the ends of the strip are one segment each
    for (const smesh_element &element : mesh.elements)
        for (int k = 0; k < 3; k++) {
            const int a = element.corners[k], b = element.corners[element.next(k)];
            // A side is in order if one of its ends has the face as its single support, or if the
            // side itself runs along a curve. Otherwise it would still tie one border to another.
            EXPECT_TRUE(mesh.vertex(a).supports.count == 1 || mesh.vertex(b).supports.count == 1 ||
                        smesh_find_curve_edge(mesh, a, b));
        }
}

TEST(refinement, leaves_a_sound_mesh_when_memory_runs_out)
{
    const context_owner owner;
    const cad_model_ptr model = model_sphere(owner.context);
    every_allocation_fails_in_turn([&] {
        const int64_t failing = orvel_memory_fail_after(-1);
        smesh mesh;
        mesh.option_flags = smesh_option_correct_intersections;
        // Both limits call for work: the sides of the octahedron are 1.414 long and its middles
        // are 0.4226 off the sphere.
        mesh.forced_max_size = 0.9;
        mesh.forced_max_size2 = 0.81;
        mesh.forced_chordal_error = 0.1;
        EXPECT_EQ(make_given_smesh(mesh, owner.context, model->cad, {octahedron()}), 0);
        orvel_memory_fail_after(failing);
        int status = mpp_refine_chordal_error(mesh);
        // After the first failure the remaining passes are skipped, and its status is what the
        // helper gets to see.
        for (const auto pass : {mpp_split_long_edges, mpp_split_overconstrained_edges})
            status = status == 0 ? pass(mesh) : status;
        // The checks need memory too, so failures are off while they run. The countdown is put
        // back afterwards, so that they don't disturb it.
        const int64_t left = orvel_memory_fail_after(-1);
        mesh.element_grid.reset(); // it may lack something
        EXPECT_EQ(check_smesh(mesh, 1e-3), "");
        // A pass that stops half way must leave the surface closed, so the relation between
        // vertices and triangles holds whatever the status is.
        EXPECT_EQ(mesh.vertices.count * 2 - 4, mesh.elements.count);
        orvel_memory_fail_after(left);
        return status;
    });
}
