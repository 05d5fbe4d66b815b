// What post-processing relies on, on meshes small enough to count by hand.
#include "run/smesh_setup.h"

#include "run/smesh_shape.h"
#include "support/hand_made_smesh.h"
#include "support/smesh_check.h"

#include <gtest/gtest.h>

namespace
{

// Triangles that share the side from vertex 1 to vertex 2.
struct fan : hand_made {
    // The shared side lies on the z axis, and vertex k + 3 lies on the unit circle at an angle of
    // k radians, so the triangles fan out without coinciding. Vertex numbers start at 1, and the
    // helper returns the number that the element needs.
    explicit fan(int triangles)
    {
        vertex({0, 0, 0});
        vertex({0, 0, 1});
        for (int k = 0; k < triangles; k++)
            element({1, 2, vertex({std::cos(k), std::sin(k), 0})});
    }
};

} // namespace

TEST(smesh_setup, qualities_are_1_for_regular_elements)
{
    hand_made m;
    m.vertex({0, 0, 0}), m.vertex({1, 0, 0}), m.vertex({1, 1, 0}), m.vertex({0, 1, 0});
    m.vertex({0.5, std::sqrt(0.75), 0}), m.vertex({2, 0, 0});
    // A unit square, then an equilateral triangle with sides of 1, then three points on one line.
    // The last has no area, so its quality must be 0 and not an undefined number.
    m.element({1, 2, 3, 4}), m.element({1, 2, 5}), m.element({1, 2, 6});
    ASSERT_EQ(smesh_prepare(m.mesh), 0);
    EXPECT_FLOAT_EQ(m.mesh.element(1).quality, 1);
    EXPECT_FLOAT_EQ(m.mesh.element(2).quality, 1);
    EXPECT_FLOAT_EQ(m.mesh.element(3).quality, 0);
    EXPECT_EQ(check_smesh(m.mesh), "");
    // The vertices span 0 to 2 in x and 0 to 1 in y, which gives the square root of 5.
    EXPECT_EQ(m.mesh.diagonal, length(vec3{2, 1, 0}));
}

TEST(smesh_setup, sides_with_a_wrong_number_of_elements_are_counted)
{
    const struct {
        const char *what;
        int elements, edge_kind; // -1: the side has no edge
        unsigned options, state;
        int pinched;
    } cases[] = {
        {"two inside a face", 2, -1, smesh_option_respect_required, 0, 0},
        {"three inside a face", 3, -1, smesh_option_respect_required, 0, 1},
        {"three on a free edge", 3, 0, smesh_option_respect_required, 0, 0},
        {"three on a required edge", 3, 4, smesh_option_respect_required, 0, 1},
        {"three on an edge required in vain", 3, 4, 0, 0, 0},
        {"one too many for the curve", 3, 1, smesh_option_respect_required, smesh_state_preserve_manifoldness, 2},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        fan m(c.elements);
        // The outer sides have one element each: edges of kind 0 excuse them.
        for (int k = 3; k <= m.mesh.vertices.count; k++)
            m.edge(1, k, 0, 2), m.edge(k, 2, 0, 2);
        // The edge is entered from 2 to 1 but looked up from 1 to 2 below, so the search must not
        // depend on direction. Without an edge the search must return 0.
        const int shared = c.edge_kind < 0 ? 0 : m.edge(2, 1, c.edge_kind, 2);
        m.mesh.option_flags = c.options;
        m.mesh.state_flags = c.state;
        ASSERT_EQ(smesh_prepare(m.mesh), 0);
        EXPECT_EQ(m.mesh.pinched_edges, c.pinched);
        EXPECT_TRUE(m.mesh.edge(1).flags & smesh_edge_open);
        EXPECT_EQ(smesh_find_curve_edge(m.mesh, 1, 2), shared);
        // An edge of kind 0 is found by the search but does not pass here, where kind 1 is the
        // least accepted.
        EXPECT_EQ(smesh_has_edge(m.mesh, 1, 2, 1), shared && kind(m.mesh.edge(shared)) >= 1);
        // A deleted element counts no more.
        if (c.elements == 3 && c.edge_kind < 0) {
            m.mesh.element(3).flags |= smesh_element_deleted;
            // With this flag cleared, the second preparation has to count again. Two elements are
            // left at the side, so the count falls from 1 to 0.
            m.mesh.state_flags &= ~smesh_state_edge_count;
            ASSERT_EQ(smesh_prepare(m.mesh), 0);
            EXPECT_EQ(m.mesh.pinched_edges, 0);
        }
    }
}

TEST(smesh_setup, periodic_records_know_their_images)
{
    hand_made m;
    for (const int id : {7, 0, 7, 9, 7})
        m.mesh.vertex(m.vertex({})).periodic_id = id;
    ASSERT_EQ(smesh_prepare(m.mesh), 0);
    const auto images = [&](int vertex) {
        std::vector<int> found;
        // The map is keyed by the periodic id, not by the vertex, so a vertex is among its own
        // images. Id 0 stands for no periodicity and yields nothing.
        for (const int image : multimap_items(m.mesh.vertex_images, m.mesh.vertex(vertex).periodic_id))
            found.push_back(image);
        std::sort(found.begin(), found.end());
        return found;
    };
    EXPECT_EQ(images(1), (std::vector{1, 3, 5}));
    EXPECT_EQ(images(5), (std::vector{1, 3, 5}));
    EXPECT_EQ(images(4), std::vector{4});
    EXPECT_TRUE(images(2).empty());
    EXPECT_TRUE(m.mesh.state_flags & smesh_state_periodic);
}

// Lists share one pool: one that grows must neither lose its entries nor touch its neighbours'.
TEST(smesh_storage, lists_grow_beside_each_other)
{
    smesh mesh;
    smesh_list lists[7];
    std::vector<int> expected[7];
    unsigned state = 1;
    for (int i = 0; i < 2000; i++) {
        // A fixed seed repeats the same sequence in each run. The first state is 1103527590;
        // shifted by 16 bits it is 16838, and modulo 7 that sends entry 0 to list 3.
        state = state * 1103515245 + 12345;
        const int k = static_cast<int>(state >> 16) % 7;
        ASSERT_EQ(smesh_list_append(mesh, lists[k], i), 0);
        expected[k].push_back(i);
    }
    for (int k = 0; k < 7; k++)
        EXPECT_EQ(std::vector<int>(mesh.entries(lists[k]), mesh.entries(lists[k]) + lists[k].count), expected[k]);
    // List 0 already has entries, so the copy must replace them and not append: the comparison
    // begins at its first entry.
    ASSERT_EQ(smesh_list_copy(mesh, lists[0], lists[1]), 0);
    EXPECT_TRUE(std::equal(expected[1].begin(), expected[1].end(), mesh.entries(lists[0])));
}
