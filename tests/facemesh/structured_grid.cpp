// Structured grids over closed loops: which loops get one, and that it covers them.
#include "facemesh/grids/structured_grid.h"

#include "support/allocation.h"
#include "support/mesh2d_check.h"
#include "support/mesh_check.h"

#include <gtest/gtest.h>

#include <cmath>

using points = std::vector<vec2>;

// Corners joined by sides with that many points each, both corners counted.
static points polygon(const points &corners, const std::vector<int> &counts)
{
    // Each side gives its first corner but not its last, with which the next side starts. The loop
    // thus has the sum of the counts less one point per side: 4 + 2 + 4 + 2 = 12 for {5, 3, 5, 3}.
    points loop;
    for (size_t i = 0; i < corners.size(); i++)
        for (int k = 0; k < counts[i] - 1; k++)
            loop.push_back(corners[i] + (corners[(i + 1) % corners.size()] - corners[i]) *
                                            (static_cast<double>(k) / (counts[i] - 1)));
    return loop;
}

// Takes a loop through the check and then the one mesher that its flags ask for. The check has to
// run first, since it sets these flags.
static int make_grid(structured_quad_patch &patch)
{
    TRY(structured_quad_patch_check_loop(patch));
    // A loop without a grid is no error: the result is 0 and patch.mesh stays null.
    if (!(patch.flags & structured_usable))
        return 0;
    if (patch.flags & structured_trapezoid)
        return structured_quad_patch_mesh_two(patch);
    if (!(patch.flags & structured_polygon))
        return structured_quad_patch_mesh(patch);
    int a = 0, b = 0, m = 0;
    double t = 0, f = 0.7;
    // Balancing fills in a, b, m, t and f, which the next two steps take over, so the three calls
    // must keep this order.
    TRY(structured_quad_patch_balance_sides(patch, a, b, m, t, f));
    TRY(structured_quad_patch_mesh_balanced(patch, a, b, m, t, f));
    return structured_quad_patch_write_balanced(patch, a, b, m);
}

struct loop_test {
    orvel_context *context = orvel_context_new();
    structured_quad_patch patch;

    ~loop_test() { orvel_context_delete(context); }

    int grid(const std::vector<points> &loops)
    {
        patch.context = context;
        // Entry 0 of both arrays is a filler, as vertices and edges count from 1.
        TRY(patch.vertices.resize(1));
        TRY(patch.edges.resize(1));
        for (const points &loop : loops) {
            // Read before anything is appended, so that the edges of a further loop refer to its
            // own vertices. Two loops of four points get the edges 1-2, 2-3, 3-4, 4-1 and 5-6,
            // 6-7, 7-8, 8-5.
            const int first = patch.vertices.count, n = static_cast<int>(loop.size());
            for (int i = 0; i < n; i++) {
                structured_grid_vertex vertex;
                vertex.uv = loop[static_cast<size_t>(i)];
                TRY(patch.vertices.append(vertex));
                TRY(patch.edges.append({{first + i, first + (i + 1) % n}}));
            }
        }
        return make_grid(patch);
    }
};

static points regular_polygon(int n)
{
    return ring({3, -2}, 5, n).points;
}

TEST(structured_grid, covers_the_loops_that_have_one)
{
    const points rectangle = {{0, 0}, {4, 0}, {4, 2}, {0, 2}};
    const points narrowing = {{0, 0}, {0, 4}, {9, 2.7}, {9, 1.3}}; // clockwise
    // A pipe that ends at another one: angles along x, lengths along y.
    const points pipe = {{0, 9},  {1.5, 7},  {3, 9},  {4.5, 7},  {6, 9},  {6, 23}, {6, 37},
                         {6, 50}, {4.5, 50}, {3, 50}, {1.5, 50}, {0, 50}, {0, 37}, {0, 23}};
    // A grid of quadrangles alone has as many vertices as quadrangles, plus half the boundary
    // points, plus one: 12 + 4 + 1 = 17 for the octagon. Where both numbers are 0 they are not
    // compared. With its su and sv the slanted rectangle is upright in space, as (-2, 2) leads to
    // (-2 + 3 * 2, 2) = (4, 2).
    const struct grid_case {
        const char *name;
        points loop;
        int vertices, quadrangles;
        vec3 su{1, 0, 0}, sv{0, 1, 0}; // where the parameters lead in space
    } cases[] = {
        {"rectangle", polygon(rectangle, {5, 3, 5, 3}), 15, 8},
        {"one cell", rectangle, 4, 1},
        {"two points out, twice", polygon({{0, 0}, {0, 4}, {6, 4}, {6, 0}}, {7, 5, 3, 5}), 31, 22},
        {"two points out, once", polygon(narrowing, {6, 6, 4, 6}), 32, 22},
        {"in one row", polygon({{0, 0}, {3, 0}, {3, 1}, {0, 1}}, {4, 2, 2, 2}), 8, 4},
        {"octagon", regular_polygon(8), 17, 12},
        {"decagon", regular_polygon(10), 22, 16},
        {"32 sides", regular_polygon(32), 0, 0},
        {"pipe of radius 5", pipe, 20, 12, {5, 0, 0}},
        {"slanted rectangle", polygon({{0, 0}, {4, 0}, {-2, 2}, {-6, 2}}, {5, 3, 5, 3}), 15, 8, {1, 0, 0}, {3, 1, 0}},
    };
    for (const grid_case &c : cases) {
        SCOPED_TRACE(c.name);
        loop_test test;
        // The directions must be known before the loop is checked and meshed, which grid() does in
        // one go.
        test.patch.directions[0] = c.su;
        test.patch.directions[1] = c.sv;
        ASSERT_EQ(test.grid({c.loop}), 0);
        ASSERT_TRUE(test.patch.flags & structured_usable);
        std::string faults;
        const mesh_facts facts = measure_mesh(test.patch.mesh, nullptr, faults);
        EXPECT_EQ(faults, "");
        // As many free edges as the loop has points, and an Euler number of 1: one piece without
        // holes or cracks, whose border was not divided further.
        EXPECT_EQ(facts.free_edges, static_cast<int>(c.loop.size()));
        EXPECT_EQ(facts.euler(), 1);
        EXPECT_EQ(facts.badly_oriented, 0);
        EXPECT_NEAR(facts.area, polygon_area(c.loop), 1e-12 * facts.area);
        if (c.vertices) {
            EXPECT_EQ(facts.vertices, c.vertices);
            EXPECT_EQ(facts.quadrangles, c.quadrangles);
        }
        // The mesh has the points of the loop as its first vertices, in the same order and counted
        // from 1. They are compared exactly, since they must be passed on and not computed anew.
        // The coordinates are the parameters, even where su and sv stretch them.
        for (size_t i = 0; i < c.loop.size(); i++) {
            double place[3];
            ASSERT_EQ(orvel_mesh_get_vertex_coordinates(test.patch.mesh, static_cast<int>(i) + 1, place), 0);
            EXPECT_EQ(place[0], c.loop[i].x);
            EXPECT_EQ(place[1], c.loop[i].y);
        }
    }
}

TEST(structured_grid, leaves_other_loops_alone)
{
    const points rectangle = {{0, 0}, {4, 0}, {4, 2}, {0, 2}};
    // With counts of {5, 4, 5, 3} the boundary has 4 + 3 + 4 + 2 = 13 edges, and an odd number
    // can't be filled with quadrangles alone.
    const struct refusal {
        const char *name;
        std::vector<points> loops;
        bool quad_dominant = false;
    } cases[] = {
        {"triangle", {{{0, 0}, {1, 0}, {0, 1}}}},
        {"counts that differ by one", {polygon(rectangle, {5, 4, 5, 3})}},
        {"both pairs of sides differ", {polygon(rectangle, {5, 7, 3, 3})}},
        {"a hole", {polygon(rectangle, {5, 3, 5, 3}), {{1, 1}, {1, 1.5}, {2, 1}}}},
        {"two vertices at one place", {{{0, 0}, {4, 0}, {4, 0}, {4, 2}, {0, 2}}}},
        {"too few rows to keep triangles out", {polygon(rectangle, {5, 3, 3, 3})}, true},
    };
    for (const refusal &c : cases) {
        SCOPED_TRACE(c.name);
        loop_test test;
        test.patch.quad_dominant = c.quad_dominant;
        EXPECT_EQ(test.grid(c.loops), 0);
        EXPECT_FALSE(test.patch.flags & structured_usable);
        EXPECT_EQ(test.patch.mesh, nullptr);
    }
}

TEST(structured_grid, fails_on_parallel_lines)
{
    loop_test test;
    // Lines between opposite points run from (6, 0) to (0.75, 3.5) and from (4.5, 1) to (0, 4).
    // Both have a slope of -2/3, so they have no single crossing where a vertex could lie.
    EXPECT_EQ(test.grid({polygon({{0, 0}, {8, 0}, {1, 2}, {0, 8}}, {5, 5, 5, 5})}), -1);
    vec2 p;
    // The lines are given by two points each and have no ends: they meet at (5, 5), outside both
    // stretches.
    EXPECT_EQ(line_intersection_2d({0, 0}, {1, 1}, {5, 0}, {5, 2}, p), 0);
    EXPECT_NEAR(length(p - vec2{5, 5}), 0, 1e-14);
}

TEST(structured_grid, reports_exhausted_memory)
{
    const points square = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    // The first grid would need 65537 * 65536 = 2^32 + 65536 vertices. In 32 bits that product
    // wraps round to a harmless 65536, so the limit must be tested before it can overflow.
    for (const points &loop : {polygon(square, {65537, 65536, 65537, 65536}), regular_polygon(1 << 18)}) {
        loop_test test;
        EXPECT_EQ(test.grid({loop}), -5); // there are no ids for so many vertices
    }
    for (const points &loop : {polygon({{0, 0}, {0, 4}, {6, 4}, {6, 0}}, {7, 5, 3, 5}),
                               polygon({{0, 0}, {4, 0}, {4, 2}, {0, 2}}, {5, 3, 5, 3}), regular_polygon(8)})
        every_allocation_fails_in_turn([&] {
            // A new context for every run puts its own allocation among those that fail. Without a
            // context there is nothing to mesh with, and the run reports -5 like any other lack of
            // memory.
            loop_test test;
            return test.context ? test.grid({loop}) : -5;
        });
}
