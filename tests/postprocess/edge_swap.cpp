// Swaps on meshes small enough to see what must happen.
#include "postprocess/operators/edge_swap.h"

#include "postprocess/element_grid.h"
#include "postprocess/operators/swap_rules.h"
#include "run/smesh_setup.h"
#include "run/smesh_shape.h"
#include "support/context_owner.h"
#include "support/models.h"
#include "support/smesh_check.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

namespace
{

// Two flat triangles that should have the other diagonal: a, b, c, d are vertices 1 to 4 of the face.
struct kite : context_owner {
    // Members are destroyed in reverse order: the mesh goes before the model, and both go before
    // the context held by the base.
    cad_model_ptr model;
    smesh mesh;
    // Vertex numbers, found by position because the builder chooses the numbering. The side from a
    // to b is the old diagonal, 10 long, and c and d are the ends of the new one. A vertex that
    // was not found stays 0.
    int a = 0, b = 0, c = 0, d = 0;

    explicit kite(unsigned options = 0)
    {
        // The options are set before the mesh is built, so they already hold during its setup.
        mesh.option_flags = options;
        const vec2 corners[4] = {{0, 0}, {10, 0}, {5, 1}, {5, -1}};
        model = model_plane(context, {polygon({corners[0], corners[3], corners[1], corners[2]})});
        // Both triangles run counterclockwise, a b c and b a d, and so pass through the common
        // side in opposite directions.
        const face_elements elements{{corners, corners + 4}, {{0, 1, 2}, {1, 0, 3}}};
        EXPECT_EQ(make_given_smesh(mesh, context, model->cad, {elements}), 0);
        int *found[4] = {&a, &b, &c, &d};
        for (int v = 1; v <= mesh.vertices.count; v++)
            for (int k = 0; k < 4; k++)
                if (length(mesh.vertex(v).xyz - vec3{corners[k].x, corners[k].y, 0}) < 1e-9)
                    *found[k] = v;
    }
    // Side k runs from corner k to the next one, and element 1 was given as a b c, so the side
    // that starts at a is the diagonal. This holds only until a swap, after which the element has
    // other corners.
    int side() const { return corner_of(mesh.element(1), a); }
    bool swap(smesh_swap_options options = {.quality_factor = 1.01, .deviation_factor = 1.01})
    {
        const smesh_watch watch(mesh);
        bool swapped = false;
        EXPECT_EQ(smesh_swap_edge(mesh, 1, side(), 0, options, swapped), 0);
        EXPECT_EQ(watch.check(), "");
        // The counter is compared with a flag, so a kite is good for one successful swap only. The
        // next line asks the incidence maps for the same answer: a and b share an element exactly
        // when nothing was swapped.
        EXPECT_EQ(mesh.swapped_edges, swapped);
        EXPECT_EQ(smesh_vertices_share_element(mesh, a, b), !swapped);
        return swapped;
    }
    // Lays a mesh edge of the given kind on the old diagonal. Room must be reserved before the
    // edge is made, and the edge is entered at both ends so that it can be found from either
    // vertex.
    int add_edge(int edge_kind)
    {
        EXPECT_EQ(smesh_reserve(mesh, 0, 1, 0), 0);
        const int i = smesh_new_edge(mesh);
        mesh.edge(i).vertices[0] = a;
        mesh.edge(i).vertices[1] = b;
        set_kind(mesh.edge(i), edge_kind);
        for (const int v : {a, b})
            EXPECT_NE(multimap_insert(mesh.vertex_edges, v, i), 0);
        return i;
    }
};

} // namespace

TEST(edge_swap, takes_the_better_diagonal)
{
    kite k;
    // The number agrees with 2 * sqrt(3) * inradius / longest side: 3.464 * 0.4951 / 10 = 0.1715.
    // After the swap it is 3.464 * 0.8198 / 5.099 = 0.5569 for both triangles.
    EXPECT_NEAR(k.mesh.element(1).quality, 0.1715, 1e-4);
    EXPECT_TRUE(k.swap());
    EXPECT_NEAR(std::min(k.mesh.element(1).quality, k.mesh.element(2).quality), 0.5569, 1e-4);
    kite good;
    // The triangles lie in one plane and their 0.1715 is above the good quality of 0.1, so they
    // are left alone although the other diagonal is better.
    EXPECT_FALSE(good.swap({.coplanar_cos = 0.9, .good_quality = 0.1}));
    kite long_diagonal;
    // The limit and its square are separate fields and must be set together. The new diagonal, 2
    // long, exceeds the limit of 1, but the old one has 10.
    long_diagonal.mesh.forced_max_size = 1;
    long_diagonal.mesh.forced_max_size2 = 1;
    EXPECT_TRUE(long_diagonal.swap()) << "the old one is longer still";
}

// The new diagonal runs across the kite and is 2 long. Sizes are counted along it, as metrics tell them; between its
// ends they change evenly.
TEST(edge_swap, makes_no_side_too_long_for_the_sizes)
{
    const struct {
        // In the last case the new diagonal counts between 2 / 1.2 = 1.67 and 2 / 0.6 = 3.33
        // sizes, while the old one has just 10 / 10 = 1. In the first the old one counts 10 / 0.5
        // = 20 and the new one 2 / 10 = 0.2.
        float along_old, at_c, at_d;
        bool swaps;
    } cases[] = {{0.5F, 10, 10, true}, {10, 0.5F, 0.5F, false}, {10, 1.2F, 0.6F, false}};
    for (const auto &c : cases) {
        kite k(smesh_option_anisotropic);
        k.mesh.inverse_anisotropic_ratio = 1;
        for (int v = 1; v <= k.mesh.vertices.count; v++) {
            aniso_metric &size = k.mesh.sizes[v - 1];
            // The first direction follows the old diagonal and the second the new one, so sizes[0]
            // and sizes[1] can be set for each separately.
            metric_set_directions(size, {1, 0, 0}, {0, 1, 0});
            size.sizes[0] = c.along_old;
            size.sizes[1] = v == k.d ? c.at_d : c.at_c;
            size.sizes[2] = 1;
        }
        EXPECT_EQ(k.swap({.quality_factor = 1.01, .deviation_factor = 1.01, .keeps_sizes = true}), c.swaps) << c.at_d;
    }
}

TEST(edge_swap, respects_what_holds_a_side)
{
    const struct {
        const char *name;
        unsigned options;
        void (*hold)(kite &);
    } cases[] = {
        {"required edge", smesh_option_respect_required, [](kite &k) { k.add_edge(smesh_kind_required_curve); }},
        {"imposed edge", 0,
         [](kite &k) {
             k.add_edge(smesh_kind_required);
             k.mesh.state_flags |= smesh_state_imposed;
         }},
        {"protected pair", 0,
         [](kite &k) {
             // The table needs room before the insertion. An ASSERT in here leaves only this
             // function, and the test itself goes on. The pair is given as b, a while the side
             // runs from a to b, so the order of the ends must not matter.
             ASSERT_EQ(hash_resize(k.mesh.protected_edges, 3, 3), 0);
             ASSERT_NE(hash_insert(k.mesh.protected_edges, {k.b, k.a}), 0);
         }},
        {"tags", smesh_option_respect_tags, [](kite &k) { k.mesh.element(1).tag = 5; }},
        {"periodic element", 0, [](kite &k) { k.mesh.element(2).periodic_id = 1; }},
        {"layer", 0, [](kite &k) { set_kind(k.mesh.element(2), smesh_kind_boundary_layer); }},
        {"third element", 0,
         [](kite &k) {
             ASSERT_EQ(smesh_reserve(k.mesh, 1, 0, 1), 0);
             const int v = smesh_new_vertex(k.mesh), e = smesh_new_element(k.mesh);
             // The extra triangle stands upright on the line from c to d. With it, the new
             // diagonal would belong to three elements.
             k.mesh.vertex(v).xyz = {5, 0, 5};
             k.mesh.element(e) = smesh_element(k.mesh.element(1));
             // The supports copied from element 1 are dropped and an empty one is added, so that
             // the two elements do not refer to the same entries.
             k.mesh.element(e).supports = {};
             ASSERT_EQ(smesh_element_add_empty_support(k.mesh, e), 0);
             k.mesh.element(e).setup_support_count = 1;
             const int corners[3] = {k.c, k.d, v};
             std::copy_n(corners, 3, k.mesh.element(e).corners);
             // Without these entries the triangle could not be found from its corners. Quality and
             // normal follow, since the copied ones belong to other corners.
             for (const int corner : corners)
                 ASSERT_NE(multimap_insert(k.mesh.vertex_elements, corner, e), 0);
             smesh_element_update_quality(k.mesh, e);
             smesh_triangle_update_normal(k.mesh, k.mesh.element(e));
         }},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        kite k(c.options);
        c.hold(k);
        EXPECT_FALSE(k.swap());
    }
}

TEST(edge_swap, merges_tags)
{
    for (const unsigned options : {0u, smesh_option_create_tag_on_collision})
        for (const int other : {0, 7}) {
            kite k(options);
            k.mesh.element(1).tag = 5;
            k.mesh.element(2).tag = other;
            EXPECT_TRUE(k.swap());
            const int tags[2] = {k.mesh.element(1).tag, k.mesh.element(2).tag};
            // Tags 5 and 0 give 5 on both triangles. Tags 5 and 7 stay apart without the option;
            // with it both triangles get one common tag, which is not 5.
            EXPECT_EQ(tags[0] == tags[1], other == 0 || options != 0);
            EXPECT_EQ(tags[0] == 5, other == 0 || options == 0);
        }
}

TEST(edge_swap, refuses_what_a_triangle_in_the_way_would_cross)
{
    for (const double z : {0.5, -0.5}) { // it stands on the new triangles' plane, or below it
        kite k(smesh_option_tiny_edge_avoid_intersections);
        ASSERT_EQ(smesh_reserve(k.mesh, 3, 0, 1), 0);
        const int e = [&] {
            const int v = smesh_new_vertex(k.mesh);
            smesh_new_vertex(k.mesh), smesh_new_vertex(k.mesh);
            // For z = 0.5 the triangle reaches from -0.5 to 0.5 and cuts the plane of the kite
            // from (4.95, 0.98) to (5.05, 0.98), right across the new diagonal at x = 5. For z =
            // -0.5 its top is at -0.5, clear of the plane.
            k.mesh.vertex(v).xyz = {4.9, 0.99, -1 + z};
            k.mesh.vertex(v + 1).xyz = {5.1, 0.99, -1 + z};
            k.mesh.vertex(v + 2).xyz = {5, 0.97, 0 + z};
            const int i = smesh_new_element(k.mesh);
            k.mesh.element(i).corner_count = 3;
            for (int c = 0; c < 3; c++)
                k.mesh.element(i).corners[c] = v + c;
            return i;
        }();
        ASSERT_EQ(smesh_element_add_empty_support(k.mesh, e), 0);
        k.mesh.element(e).setup_support_count = 1;
        // The triangle was written straight into the mesh, so the box, the incidence maps and the
        // element grid are made again with it before the swap.
        smesh_compute_bbox(k.mesh);
        ASSERT_EQ(smesh_prepare(k.mesh), 0);
        ASSERT_EQ(smesh_build_incidence_maps(k.mesh), 0);
        ASSERT_EQ(smesh_make_element_grid(k.mesh), 0);
        EXPECT_EQ(k.swap({.quality_factor = 1.01, .check_intersections = true}), z < 0);
    }
}

// Also across curves, seams and poles, with a grid that must follow.
TEST(edge_swap, keeps_the_mesh_whole_in_any_order)
{
    const context_owner owner;
    for (const auto make : {model_box, model_cylinder, model_sphere, model_torus, model_cone}) {
        const cad_model_ptr model = make(owner.context, {});
        SCOPED_TRACE(model->name);
        smesh mesh;
        mesh.option_flags = smesh_option_tiny_edge_avoid_intersections;
        ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 10), 0);
        ASSERT_EQ(smesh_make_element_grid(mesh), 0);
        smesh_watch watch(mesh);
        watch.before.uv_areas.clear(); // beside a pole they change
        // The standard fixes the sequence of this generator, and the plain remainder avoids
        // distributions, whose results differ between libraries. A failure can thus be repeated.
        std::mt19937 generator(1);
        for (int i = 0; i < 3000; i++) {
            const int element = 1 + static_cast<int>(generator() % static_cast<unsigned>(mesh.elements.count));
            bool swapped = false;
            // A quality factor below 1 demands no gain in shape, so swaps can go on back and forth
            // instead of settling at a best mesh.
            ASSERT_EQ(smesh_swap_edge(mesh, element, static_cast<int>(generator() % 3), 0,
                                      {.quality_factor = 0.5, .cross_face = true, .check_intersections = true},
                                      swapped),
                      0);
            // A check after each block of 300 attempts narrows down where damage arose without
            // checking the mesh 3000 times.
            if (i % 300 == 0) {
                ASSERT_EQ(watch.check(1e-2), "");
            }
        }
        EXPECT_EQ(watch.check(1e-2), "");
        // A mesh that refused every swap would pass the checks above, so a fair number must really
        // have happened.
        EXPECT_GT(mesh.swapped_edges, 100);
    }
}

// The sides at the tip of a cone lie on it, whichever end of the pole an element names: no other side is nearer.
TEST(edge_swap, keeps_straight_lines_to_a_pole)
{
    const context_owner owner;
    const cad_model_ptr model = model_cone(owner.context);
    smesh mesh;
    ASSERT_EQ(make_grid_smesh(mesh, owner.context, model->cad, 24), 0);
    for (smesh_vertex &v : mesh.vertices) // every second one of the first ring moves away from the tip
        if (const double sector = std::atan2(v.xyz.y, v.xyz.x) * 12 / std::numbers::pi;
            v.xyz.z > 1.9 && v.xyz.z < 2 && std::lround(sector) % 2) {
            const double z = v.xyz.z - 0.05;
            // The radius grows with the distance from the tip, so the point stays on the cone.
            // From z = 1.92, for example, the distance goes from 0.08 to 0.13 and x and y are
            // multiplied by 1.625.
            v.xyz = {v.xyz.x * (2 - z) / (2 - v.xyz.z), v.xyz.y * (2 - z) / (2 - v.xyz.z), z};
            for (int k = 0; k < v.supports.count; k++)
                mesh.support(v, k).uv.y = z;
        }
    ASSERT_EQ(smesh_prepare(mesh), 0);
    for (smesh_element &element : mesh.elements)
        for (int k = 0; k < 3; k++)
            if (const smesh_vertex &v = mesh.vertex(element.corners[k]); v.xyz.z == 2)
                mesh.support(element, 0).corners[k] = mesh.entries(v.supports)[0];
    // Every side that touches the tip at z = 2 is tried, from each element that has it.
    for (int i = 1; i <= mesh.elements.count; i++)
        for (int side = 0; side < 3; side++) {
            const smesh_element element = mesh.element(i);
            bool swapped = false;
            if (std::max(mesh.vertex(element.corners[side]).xyz.z,
                         mesh.vertex(element.corners[element.next(side)]).xyz.z) < 2)
                continue;
            // A gain in shape of 100 times is practically out of reach, so a swap here would point
            // to a side at the tip being measured as lying off the cone.
            ASSERT_EQ(smesh_swap_edge(mesh, i, side, 0, {.quality_factor = 100, .deviation_factor = 1.01}, swapped), 0);
            EXPECT_FALSE(swapped);
        }
}

TEST(swap_rules, decide_by_the_first_case_that_applies)
{
    const swap_turns flat, bent{0.95, 0.95, 0.95, 0.95, 0.95, 0.95}, folded{0.5, 0.5, 0.5, 0.5, 0.5, 0.5};
    // The first two values tell the old and the new distance: 4 to 1 is nearer, 1 to 4 farther. In
    // the noise case both lie below the last value, 1e-12, so the doubling from 1e-14 to 2e-14
    // must not count.
    const swap_measures nearer{4, 1, 1, 1, 0.1, 0.1, 0.9, 0.9, 1e-12}, farther{1, 4, 1, 1, 1, 1, 1, 1, 1e-12},
        noise{1e-14, 2e-14, 1, 1, 1, 1, 1, 1, 1e-12}, third_of_ball{1, 9, 1, 108, 1, 1, 1, 1, 1e-12},
        half_of_ball{1, 9, 1, 36, 1, 1, 0, 0, 1e-12};
    const struct {
        const char *name;
        swap_rule rule;
        // The gain must be exceeded, not just reached: with a factor of 1.01 and an old quality of
        // 0.5 the bound is 0.505, so 0.51 passes and 0.505 does not.
        double old_quality, new_quality;
        swap_turns turns;
        // Null when the surface is unknown. The triangles must then lie in one plane for a swap,
        // unless the deviation factor is 0.
        const swap_measures *measures;
        bool accepted;
    } cases[] = {
        {"negative factor", {1, -1}, 0.1, 0.9, flat, nullptr, false},
        {"small factor, nearer", {1, 0.5}, 0.1, 0.9, flat, &nearer, true},
        {"small factor, much farther", {1, 0.6}, 0.1, 0.9, flat, &farther, false},
        {"small factor, a third round a ball", {1, 0.01}, 0.1, 0.9, flat, &third_of_ball, true},
        {"small factor, half round a ball", {1, 0.01}, 0.1, 0.9, flat, &half_of_ball, false},
        {"factor 0", {1.01, 0}, 0.5, 0.51, folded, nullptr, true},
        {"factor 0, no gain", {1.01, 0}, 0.5, 0.505, flat, nullptr, false},
        {"surface unknown, one plane", {1.01, 1.01}, 0.5, 0.6, flat, nullptr, true},
        {"surface unknown, bent", {1.01, 1.01}, 0.5, 0.6, bent, nullptr, false},
        {"fold goes, worse shape", {1.01, 1.01}, 0.5, 0.1, folded, &nearer, true},
        {"fold comes", {1.01, 1.01}, 0.5, 0.9, folded, &farther, false},
        {"anisotropic, nearer", {1.01, 1.01, 0.01, true}, 0.6, 0.3, flat, &nearer, true},
        {"anisotropic, a sliver", {1.01, 1.01, 0.01, true}, 0.6, 0.005, flat, &nearer, false},
        {"nearer, as good", {1.01, 1.01}, 0.5, 0.499, flat, &nearer, true},
        {"nearer, worse", {1.01, 1.01}, 0.5, 0.4, flat, &nearer, false},
        {"farther, better", {1.01, 1.01}, 0.5, 0.9, flat, &farther, false},
        {"on a plane but for noise", {1.01, 1.01}, 0.5, 0.6, flat, &noise, true},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(swap_is_accepted(c.rule, c.old_quality, c.new_quality, c.turns, c.measures), c.accepted) << c.name;
        // The least gain must be a true lower bound for each accepted case. When a fold goes, 0.5
        // may drop to 0.1, so the bound there has to be below 0.2. Refused cases may lie on either
        // side of it.
        EXPECT_TRUE(!c.accepted || c.new_quality > swap_least_gain(c.rule, c.turns) * c.old_quality) << c.name;
    }
}
