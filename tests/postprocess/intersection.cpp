// Triangles and edges that cross, overlap or only touch at what they share.
#include "postprocess/crossings/intersection.h"

#include "foundation/geometry.h"
#include "run/smesh_setup.h"
#include "support/hand_made_smesh.h"

#include <random>

namespace
{

using triangle = vec3[3];

struct random_points {
    std::mt19937 generator{5};
    std::uniform_real_distribution<double> unit{0, 1};

    vec3 operator()() { return {unit(generator), unit(generator), unit(generator)}; }
};

// By the signs of volumes, without any tolerance: random points are in general position.
bool pierces(const vec3 &p, const vec3 &q, const triangle &t)
{
    // The sign of the volume tells on which side of the plane through a, b and c the point d lies.
    const auto above = [](const vec3 &a, const vec3 &b, const vec3 &c, const vec3 &d) {
        return tetra_volume(a, b, c, d) > 0;
    };
    if (above(t[0], t[1], t[2], p) == above(t[0], t[1], t[2], q))
        return false;
    // The line through p and q runs inside when it passes all three sides in the same sense. For
    // corners (0, 0, 0), (1, 0, 0), (0, 1, 0), a vertical line at (0.2, 0.2) gives three equal
    // signs; at (0.8, 0.8) the one for t[1], t[2] differs.
    const bool side = above(p, q, t[0], t[1]);
    return side == above(p, q, t[1], t[2]) && side == above(p, q, t[2], t[0]);
}

// Both directions are needed: when a narrow triangle passes through a wide one, two sides of the
// narrow one pierce the wide one, but no side of the wide one pierces the narrow one.
bool cross_each_other(const triangle &a, const triangle &b)
{
    for (int k = 0; k < 3; k++)
        if (pierces(a[k], a[(k + 1) % 3], b) || pierces(b[k], b[(k + 1) % 3], a))
            return true;
    return false;
}

// Vertices, elements and edges come first, then finish(), then meet(). Elements count from 1, and
// the answer of meet() may depend on which triangle comes first.
struct soup : hand_made {
    int triangle_of(const vec3 &a, const vec3 &b, const vec3 &c)
    {
        const int p = vertex(a), q = vertex(b), r = vertex(c);
        return element({p, q, r});
    }
    void finish() { EXPECT_EQ(smesh_prepare(mesh), 0); }
    int meet(int a, int b) const { return smesh_triangles_intersect(mesh, mesh.element(a), mesh.element(b)); }
};

} // namespace

TEST(intersection, agrees_with_exact_tests_on_random_triangles)
{
    random_points point;
    int crossing = 0;
    for (int i = 0; i < 6000; i++) {
        const triangle a = {point(), point(), point()}, b = {point(), point(), point()};
        vec3 na, nb;
        triangle_unit_normal(a[0], a[1], a[2], na);
        triangle_unit_normal(b[0], b[1], b[2], nb);
        const bool expected = cross_each_other(a, b);
        crossing += expected;
        // Null leaves a normal out. All four combinations must give the same answer.
        for (const vec3 *known_a : {static_cast<const vec3 *>(nullptr), static_cast<const vec3 *>(&na)})
            for (const vec3 *known_b : {static_cast<const vec3 *>(nullptr), static_cast<const vec3 *>(&nb)})
                ASSERT_EQ(triangles_intersect_3d(a, b, known_a, known_b, 0), expected) << i;
        const vec3 segment[2] = {a[0], a[1]};
        ASSERT_EQ(triangle_segment_intersect_3d(b, segment, &nb, 0, false) != smesh_apart, pierces(a[0], a[1], b)) << i;
    }
    // About 1620 crossings are expected, so both answers are tried often.
    EXPECT_NEAR(crossing, 0.27 * 6000, 100);
}

TEST(intersection, agrees_with_exact_tests_on_triangles_with_a_common_corner)
{
    random_points point;
    soup s;
    std::vector<bool> expected;
    for (int i = 0; i < 6000; i++) {
        const triangle a = {point(), point(), point()}, b = {a[0], point(), point()};
        const int corner = s.vertex(a[0]);
        s.element({corner, s.vertex(a[1]), s.vertex(a[2])});
        // The common vertex is the first corner of one triangle and the last of the other, so the
        // test doesn't depend on equal places.
        s.element({s.vertex(b[1]), s.vertex(b[2]), corner});
        // Sides at the common corner touch the other triangle there anyway, so only the two
        // opposite sides can tell a real crossing.
        expected.push_back(pierces(a[1], a[2], b) || pierces(b[1], b[2], a));
    }
    s.finish();
    for (int i = 0; i < 6000; i++)
        ASSERT_EQ(s.meet(2 * i + 1, 2 * i + 2) != smesh_apart, expected[static_cast<size_t>(i)]) << i;
    EXPECT_NEAR(static_cast<double>(std::count(expected.begin(), expected.end(), true)), 0.2 * 6000, 300);
}

TEST(intersection, of_triangles_in_one_plane_counts_borders)
{
    const triangle a = {{0, 0, 0}, {4, 0, 0}, {0, 4, 0}};
    // In the first case the side y = 1 cuts the slanted side x + y = 4 at (3, 1). In the last one
    // x + y is at least 6, beyond that side. Lying inside without reaching a border doesn't count.
    const struct {
        triangle b;
        bool meets;
    } cases[] = {
        {{{1, 1, 0}, {5, 1, 0}, {1, 5, 0}}, true},
        {{{0.5, 0.5, 0}, {1, 0.5, 0}, {0.5, 1, 0}}, false}, // inside
        {{{3, 3, 0}, {4, 3, 0}, {3, 4, 0}}, false},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(triangles_intersect_3d(a, c.b, nullptr, nullptr, 0), c.meets);
        EXPECT_EQ(triangles_intersect_3d(c.b, a, nullptr, nullptr, 0), c.meets);
    }
}

// The same at any size of the model.
TEST(intersection, of_neighbours_counts_what_goes_beyond_the_shared_corners)
{
    for (const double unit : {1e-3, 1.0, 1e3}) {
        soup s;
        const int o = s.vertex({0, 0, 0}), a = s.vertex({unit, 0, 0}), b = s.vertex({0, unit, 0});
        const int base = s.element({o, a, b});
        // This triangle meets z = 0 from o to (0.6, 0.6) in units, and the side from a to b runs
        // through it at (0.5, 0.5).
        const int through = s.element({o, s.vertex({unit, unit, -unit}), s.vertex({0.2 * unit, 0.2 * unit, unit})});
        const int beside = s.element({o, s.vertex({-unit, 0, 0}), s.vertex({0, -unit, 0})});
        // Both other corners are above the plane of base, so the two share nothing but o.
        const int upright = s.element({o, s.vertex({unit, unit, unit}), s.vertex({unit, 0.5 * unit, unit})});
        // Both other corners have x + y = 0.5 in units, within base, which ends at 1. Here the
        // kind of the answer changes with the order of the arguments.
        const int inside = s.element({o, s.vertex({0.4 * unit, 0.1 * unit, 0}), s.vertex({0.1 * unit, 0.4 * unit, 0})});
        s.finish();
        EXPECT_EQ(s.meet(base, through), smesh_crossing);
        EXPECT_EQ(s.meet(through, base), smesh_crossing);
        EXPECT_EQ(s.meet(base, beside), smesh_apart);
        EXPECT_EQ(s.meet(base, upright), smesh_apart);
        EXPECT_EQ(s.meet(base, inside), smesh_crossing);
        EXPECT_EQ(s.meet(inside, base), smesh_overlapping);
    }
}

TEST(intersection, finds_triangles_of_two_faces_folded_onto_each_other)
{
    soup s;
    const int a = s.vertex({0, 0, 0}), b = s.vertex({1, 0, 0});
    const int large = s.element({a, b, s.vertex({0.5, 1, 0})});
    // Its tip is on the same side of ab as that of large and lies within it; the tip of beside is
    // across ab.
    const int small = s.element({b, a, s.vertex({0.5, 0.1, 0})});
    const int beside = s.element({b, a, s.vertex({0.5, -0.5, 0})});
    s.finish();
    EXPECT_EQ(s.meet(large, small), smesh_apart) << "on one face";
    // Each element gets a face of its own, which alone turns the answer for large and small from
    // apart to folded.
    smesh_face_info faces[3];
    for (const int i : {large, small, beside})
        s.mesh.support(s.mesh.element(i), 0).face = &faces[i - 1];
    EXPECT_EQ(s.meet(large, small), smesh_folded);
    EXPECT_EQ(s.meet(small, large), smesh_folded);
    EXPECT_EQ(s.meet(large, beside), smesh_apart);
}

TEST(intersection, of_a_wire_edge_depends_on_the_corner_that_it_leaves)
{
    soup s;
    const int o = s.vertex({0, 0, 0}), a = s.vertex({1, 0, 0}), b = s.vertex({0, 1, 0});
    const int t = s.element({o, a, b});
    // In the fourth case x + y = 0.9 at the far end, so the edge stays in the triangle. The last
    // one passes z = 0 where x + y = 1.6, outside.
    const struct {
        vec3 from, to;
        int expected;
    } cases[] = {
        {{0, 0, 0}, {1, 0, 0}, smesh_edge_is_side},
        {{0, 0, 0}, {1, 1, 1}, smesh_apart},
        {{0, 0, 0}, {1, 1, -1}, smesh_apart},
        {{0, 0, 0}, {0.5, 0.4, 0}, smesh_edge_enters},
        {{0.2, 0.2, -1}, {0.2, 0.2, 1}, smesh_crossing},
        {{0.2, 0.2, 0.1}, {0.2, 0.2, 1}, smesh_apart},
        {{0.2, 0.2, 0}, {2, 2, 0}, smesh_overlapping},
        {{0.8, 0.8, -1}, {0.8, 0.8, 1}, smesh_apart},
    };
    for (const auto &c : cases) {
        // An end that lies on a corner takes that corner's vertex, so that edge and triangle share
        // a vertex and not merely a place. Exact comparison works because both come from the same
        // literals.
        const auto find = [&](const vec3 &p) {
            for (const int v : {o, a, b})
                if (length(s.mesh.vertex(v).xyz - p) == 0)
                    return v;
            return s.vertex(p);
        };
        const int from = find(c.from), to = find(c.to);
        s.edge(from, to, 0, 0);
    }
    s.finish();
    // The edges were made in the order of the cases, so case i is edge i + 1.
    for (int i = 0; i < static_cast<int>(std::size(cases)); i++)
        EXPECT_EQ(smesh_triangle_edge_intersect(s.mesh, s.mesh.element(t), s.mesh.edge(i + 1)), cases[i].expected) << i;
}

TEST(intersection, of_a_trial_triangle_needs_no_place_in_the_mesh)
{
    soup s;
    const int first = s.triangle_of({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    const int second = s.triangle_of({0.2, 0.2, 1}, {0.2, 0.3, 2}, {0.3, 0.2, 2});
    const int below = s.vertex({0.2, 0.2, -1});
    s.finish();
    ASSERT_EQ(smesh_make_element_grid(s.mesh), 0);
    const int *corners = s.mesh.element(second).corners, *own = s.mesh.element(first).corners;
    // The side from (0.2, 0.2, 1) down to below pierces first at (0.2, 0.2, 0). Those of longer
    // pass z = 0 at about (0.2, 0.233) and (0.233, 0.2), also inside first.
    const smesh_trial trial = smesh_trial_triangle(s.mesh, s.mesh.element(second), corners[0], corners[1], below);
    const smesh_trial longer = smesh_trial_triangle(s.mesh, s.mesh.element(second), below, corners[1], corners[2]);
    const smesh_trial same = smesh_trial_triangle(s.mesh, s.mesh.element(first), own[0], own[1], own[2]);
    // The predicate names the items to pass over. A trial made from second must leave out second
    // itself; once first is left out too, nothing remains to be hit.
    const auto is_second = [&](int item) { return item == second; };
    EXPECT_TRUE(smesh_trial_intersects(s.mesh, longer, is_second));
    EXPECT_FALSE(smesh_trial_intersects(s.mesh, longer, [&](int item) { return item == second || item == first; }));
    EXPECT_TRUE(smesh_trial_intersects(s.mesh, trial, is_second));
    EXPECT_FALSE(smesh_trial_intersects(s.mesh, same, [&](int item) { return item == first; }));
}
