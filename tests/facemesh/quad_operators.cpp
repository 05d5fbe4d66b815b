// The local operators on quadrangles: each on the smallest mesh that it changes, and on the mirror image.
#include "facemesh/quadrangles/quad_optimise.h"

#include "quad_patch.h"

using quad_operator = int (*)(mesh2d &, int, const quad_thresholds &);

// The split leaves its triangles to the pairing.
static int split_and_pair(mesh2d &mesh, int stamp, const quad_thresholds &thresholds)
{
    // The order matters, since the pairing works on the free triangles that the split leaves
    // behind. In the table, point 10 is shared by two opposite triangles and four quadrangles and
    // gives way to 11 at (0, -0.33) and 12 at (0, 0.33). The triangle {10, 3, 4} then ends as the
    // quadrangle {3, 4, 11, 12}, and all six elements have four corners.
    TRY(mesh2d_quad_split_vertex(mesh, stamp, thresholds));
    return mesh2d_quad_pair_free_triangles(mesh, stamp, thresholds);
}

// One row of the table: the patch is built, the operator runs once, and the elements found are
// compared with those expected. They are compared as sets of places, so neither the order of the
// corners nor the choice of a diagonal counts; three places stand for a triangle and four for a
// quadrangle.
struct operator_case {
    const char *name;
    // A plain function pointer, so the first test can compare it with
    // mesh2d_quad_run_boundary_operators and give those rows one more check.
    quad_operator apply;
    quad_patch patch;
    // The whole domain after the operator, untouched elements included. A row that repeats the
    // patch's own elements here expects the operator to leave everything as it is.
    element_set after;
    // A patch of ten points uses the numbers 0 to 9, so its first new place is 10: the collapsed
    // quadrangle's corners 8 at (0, -0.5) and 9 at (0, 0.5) become 10 at (0, 0). A vertex has to
    // stand within 1e-6 of its place to be recognised.
    std::vector<vec2> new_places = {}; // numbered after the patch's points
};

// Many rows come in twos that describe the same elements with another first corner, which turns
// the diagonal: {2, 4, 5, 1} is cut from 2 to 5, {1, 2, 4, 5} from 1 to 4. The result must not
// depend on it. Other rows take away what the operator needs, such as a convex outline around the
// free point (the dart) or room to merge two corners, and expect no change.
static const std::vector<operator_case> cases = {
    {"opposite triangles, diagonal right",
     mesh2d_quad_merge_opposite,
     {{{-1.3, 1}, {-0.5, -0.9}, {0.5, -0.9}, {1.3, -1}, {0.5, 0.9}, {-0.5, 0.9}},
      6,
      {{0, 1, 5}, {2, 4, 5, 1}, {2, 3, 4}}},
     {{0, 1, 2, 5}, {2, 3, 4, 5}}},
    {"opposite triangles, diagonal to turn",
     mesh2d_quad_merge_opposite,
     {{{-1.3, 1}, {-0.5, -0.9}, {0.5, -0.9}, {1.3, -1}, {0.5, 0.9}, {-0.5, 0.9}},
      6,
      {{0, 1, 5}, {1, 2, 4, 5}, {2, 3, 4}}},
     {{0, 1, 2, 5}, {2, 3, 4, 5}}},
    {"opposite triangles and a third one",
     mesh2d_quad_merge_opposite,
     {{{-1.3, 1}, {-0.5, -0.9}, {0.5, -0.9}, {1.3, -1}, {0.5, 0.9}, {0, 1.8}, {-0.5, 0.9}},
      7,
      {{0, 1, 6}, {1, 2, 4, 6}, {2, 3, 4}, {4, 5, 6}}},
     {{0, 1, 6}, {1, 2, 4, 6}, {2, 3, 4}, {4, 5, 6}}},
    {"adjacent triangles, diagonal right",
     mesh2d_quad_merge_adjacent,
     {{{0, 0}, {0.7, -0.7}, {1, 0}, {1, 1}, {0, 1}, {-0.7, 0.7}}, 6, {{0, 1, 2}, {0, 2, 3, 4}, {0, 4, 5}}},
     {{0, 1, 2, 3}, {0, 3, 4, 5}}},
    {"adjacent triangles, diagonal to turn",
     mesh2d_quad_merge_adjacent,
     {{{0, 0}, {0.7, -0.7}, {1, 0}, {1, 1}, {0, 1}, {-0.7, 0.7}}, 6, {{0, 1, 2}, {2, 3, 4, 0}, {0, 4, 5}}},
     {{0, 1, 2, 3}, {0, 3, 4, 5}}},
    {"pentagon, the square and the roof",
     mesh2d_quad_resplit_pentagon,
     {{{0, 0}, {1, 0}, {1, 1}, {0.5, 1.8}, {0, 1}}, 5, {{0, 1, 2}, {0, 2, 3, 4}}},
     {{0, 1, 2, 4}, {2, 3, 4}}},
    {"pentagon, the other diagonal first",
     mesh2d_quad_resplit_pentagon,
     {{{0, 0}, {1, 0}, {1, 1}, {0.5, 1.8}, {0, 1}}, 5, {{0, 1, 2}, {2, 3, 4, 0}}},
     {{0, 1, 2, 4}, {2, 3, 4}}},
    {"free point of valence 3",
     mesh2d_quad_remove_free_vertex,
     {{{0, 0}, {1, 0}, {0, 1}, {0.3, 0.3}}, 3, {{0, 1, 3}, {1, 2, 3}, {2, 0, 3}}},
     {{0, 1, 2}}},
    {"free point of valence 4",
     mesh2d_quad_remove_free_vertex,
     {{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0.4, 0.5}}, 4, {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}}},
     {{0, 1, 2, 3}}},
    {"free point in a dart",
     mesh2d_quad_remove_free_vertex,
     {{{0, 0}, {1, 0.4}, {2, 0}, {1, 2}, {1, 0.8}}, 4, {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}}},
     {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {0, 3, 4}}},
    {"two triangles and a quadrangle, point on its diagonal",
     mesh2d_quad_collapse_pair_vertex,
     {{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0.4, 0.4}}, 4, {{4, 0, 1}, {4, 3, 0}, {4, 1, 2, 3}}},
     {{0, 1, 2, 3}}},
    {"two triangles and a quadrangle, point off its diagonal",
     mesh2d_quad_collapse_pair_vertex,
     {{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0.4, 0.4}}, 4, {{4, 0, 1}, {4, 3, 0}, {1, 2, 3, 4}}},
     {{0, 1, 2, 3}}},
    {"fan of three, point on the diagonal",
     mesh2d_quad_collapse_fan_vertex,
     {{{0, 0}, {1, 0}, {1, 1}, {0.5, 1.7}, {0, 1}, {0.5, 0.6}}, 5, {{5, 4, 0}, {5, 0, 1}, {5, 1, 2}, {5, 2, 3, 4}}},
     {{0, 1, 2, 4}, {2, 3, 4}}},
    {"fan of three, point off the diagonal",
     mesh2d_quad_collapse_fan_vertex,
     {{{0, 0}, {1, 0}, {1, 1}, {0.5, 1.7}, {0, 1}, {0.5, 0.6}}, 5, {{5, 4, 0}, {5, 0, 1}, {5, 1, 2}, {2, 3, 4, 5}}},
     {{0, 1, 2, 4}, {2, 3, 4}}},
    {"quadrangle between corners of valence 3",
     mesh2d_quad_collapse_diagonal,
     {{{0, -2}, {1.5, -1.5}, {1.2, 0}, {1.5, 1.5}, {0, 2}, {-1.5, 1.5}, {-1.2, 0}, {-1.5, -1.5}, {0, -0.5}, {0, 0.5}},
      8,
      {{8, 2, 9, 6}, {8, 0, 1, 2}, {2, 3, 4, 9}, {9, 4, 5, 6}, {6, 7, 0, 8}}},
     {{0, 1, 2, 10}, {2, 3, 4, 10}, {4, 5, 6, 10}, {0, 6, 7, 10}},
     {{0, 0}}},
    {"the same with the diagonal to turn",
     mesh2d_quad_collapse_diagonal,
     {{{0, -2}, {1.5, -1.5}, {1.2, 0}, {1.5, 1.5}, {0, 2}, {-1.5, 1.5}, {-1.2, 0}, {-1.5, -1.5}, {0, -0.5}, {0, 0.5}},
      8,
      {{2, 9, 6, 8}, {8, 0, 1, 2}, {2, 3, 4, 9}, {9, 4, 5, 6}, {6, 7, 0, 8}}},
     {{0, 1, 2, 10}, {2, 3, 4, 10}, {4, 5, 6, 10}, {0, 6, 7, 10}},
     {{0, 0}}},
    {"quadrangle between corners of valence 3, without room to merge them",
     mesh2d_quad_collapse_diagonal,
     {{{0, -2},
       {1.5, -1.5},
       {0.3, 0.4},
       {1.5, 0.3},
       {1, 1.1},
       {-1.5, 1.5},
       {-1.2, 0},
       {-1.5, -1.5},
       {0, -0.5},
       {0, 0.5}},
      8,
      {{8, 2, 9, 6}, {8, 0, 1, 2}, {2, 3, 4, 9}, {9, 4, 5, 6}, {6, 7, 0, 8}}},
     {{2, 6, 8, 9}, {0, 1, 2, 8}, {2, 3, 4, 9}, {4, 5, 6, 9}, {0, 6, 7, 8}}},
    // Point 9 moves onto the fixed point 8 along the edge between them.
    {"edge between two lone triangles",
     mesh2d_quad_collapse_triangle_edge,
     {{{-0.5, -1},
       {0.5, -1},
       {1.6, -0.7},
       {1.3, 0.5},
       {0.5, 1},
       {-0.5, 1},
       {-1.6, 0.7},
       {-1.3, -0.5},
       {0.5, 0},
       {-0.5, 0}},
      8,
      {{9, 0, 1, 8}, {8, 4, 5, 9}, {9, 7, 0}, {9, 5, 6, 7}, {8, 3, 4}, {8, 1, 2, 3}},
      9},
     {{0, 1, 7, 8}, {3, 4, 5, 8}, {5, 6, 7, 8}, {1, 2, 3, 8}}},
    {"edge between two lone triangles, without room to collapse it",
     mesh2d_quad_collapse_triangle_edge,
     {{{-0.2, -0.4},
       {0.5, -1},
       {1.6, -0.7},
       {1.3, 0.5},
       {0.5, 1},
       {-0.5, 1},
       {-1.6, 0.7},
       {-0.6, -1},
       {0.5, 0},
       {-0.5, 0}},
      8,
      {{9, 0, 1, 8}, {8, 4, 5, 9}, {9, 7, 0}, {9, 5, 6, 7}, {8, 3, 4}, {8, 1, 2, 3}},
      9},
     {{0, 1, 8, 9}, {4, 5, 8, 9}, {0, 7, 9}, {5, 6, 7, 9}, {3, 4, 8}, {1, 2, 3, 8}}},
    {"point between two opposite triangles and four quadrangles",
     split_and_pair,
     {{{-1, -1}, {0, -1}, {1, -1}, {1, -0.33}, {1, 0.33}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0.33}, {-1, -0.33}, {0, 0}},
      10,
      {{10, 8, 9}, {10, 9, 0, 1}, {10, 1, 2, 3}, {10, 3, 4}, {10, 4, 5, 6}, {10, 6, 7, 8}}},
     {{0, 1, 9, 11}, {1, 2, 3, 11}, {3, 4, 11, 12}, {4, 5, 6, 12}, {6, 7, 8, 12}, {8, 9, 11, 12}},
     {{0, -0.33}, {0, 0.33}}},
    {"the same with a bent outline",
     split_and_pair,
     {{{-1, -1}, {0, -1.5}, {1, -1}, {1, -0.33}, {1, 0.33}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0.33}, {-1, -0.33}, {0, 0}},
      10,
      {{10, 8, 9}, {10, 9, 0, 1}, {10, 1, 2, 3}, {10, 3, 4}, {10, 4, 5, 6}, {10, 6, 7, 8}}},
     {{8, 9, 10}, {0, 1, 9, 10}, {1, 2, 3, 10}, {3, 4, 10}, {4, 5, 6, 10}, {6, 7, 8, 10}}},
    // Near the boundary, which is the fixed points here.
    {"two free triangles at the boundary",
     mesh2d_quad_run_boundary_operators,
     {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, 4, {{0, 1, 2}, {0, 2, 3}}, 2},
     {{0, 1, 2, 3}}},
    {"triangle with one boundary point",
     mesh2d_quad_run_boundary_operators,
     {{{0, 0}, {1.2, -0.3}, {1.1, 0.8}, {0.3, 1.6}, {-0.8, 0.9}}, 5, {{0, 1, 2}, {0, 2, 3, 4}}, 1},
     {{0, 1, 2, 5}, {0, 3, 4, 5}, {2, 3, 5}},
     {{0.53, 0.83}}},
    {"triangle on a boundary edge takes half a quadrangle",
     mesh2d_quad_run_boundary_operators,
     {{{0, 0}, {1, 0}, {1.3, 1.2}, {-0.1, 2.1}, {-1, 1.3}, {0.1, 1}},
      5,
      {{5, 0, 1}, {1, 2, 3, 5}, {5, 3, 4, 0}},
      2,
      {2}},
     {{0, 1, 2, 5}, {2, 3, 5}, {0, 3, 4, 5}}},
    {"triangle on a boundary edge, a new point on the quadrangle's side",
     mesh2d_quad_run_boundary_operators,
     {{{0, 0}, {1, 0}, {1.6, 1.3}, {0.5, 2}, {-0.5, 2.2}, {-0.9, 1.3}, {-1, 0.2}, {0, 1}},
      7,
      {{7, 0, 1}, {7, 1, 2, 3}, {7, 3, 4, 5}, {7, 5, 6, 0}},
      3,
      {3}},
     {{0, 1, 7, 8}, {1, 2, 3, 8}, {0, 5, 6, 7}, {5, 7, 8}, {4, 5, 8}, {3, 4, 8}},
     {{0.17, 1.34}}},
    {"the same with a locked quadrangle across that side",
     mesh2d_quad_run_boundary_operators,
     {{{0, 0}, {1, 0}, {1.6, 1.3}, {0.5, 2}, {-0.5, 2.2}, {-0.9, 1.3}, {-1, 0.2}, {0, 1}},
      7,
      {{7, 0, 1}, {7, 1, 2, 3}, {7, 3, 4, 5}, {7, 5, 6, 0}},
      3,
      {2, 3}},
     {{0, 1, 7}, {1, 2, 3, 7}, {3, 4, 5, 7}, {0, 5, 6, 7}}},
    {"triangle with one boundary point between two quadrangles",
     mesh2d_quad_run_boundary_operators,
     {{{0, 0}, {0.4, -1.9}, {1.7, -1.6}, {1.2, -0.3}, {1.1, 0.8}, {0.3, 1.6}, {-0.8, 0.9}},
      7,
      {{0, 3, 4}, {0, 4, 5, 6}, {0, 1, 2, 3}},
      1},
     {{0, 3, 4, 7}, {0, 5, 6, 7}, {4, 5, 7}, {0, 1, 2, 3}},
     {{0.53, 0.83}}},
};

// Mirroring swaps left and right in each patch, so an operator that looks at one side only, or
// takes corners in one sense only, fails on one of the two runs.
TEST(quad_operators, change_what_they_are_for_and_its_mirror_image)
{
    const quad_thresholds thresholds = {.flags = quad_thresholds_convex};
    // Declared outside the loops because make_patch passes its address on to the mesh, so it has
    // to outlive each mesh built here.
    double size = 1;
    for (const operator_case &c : cases)
        for (bool mirror : {false, true}) {
            SCOPED_TRACE(std::string(c.name) + (mirror ? ", mirrored" : ""));
            const quad_patch patch = mirror ? mirrored(c.patch) : c.patch;
            // A copy that can grow: the patch's points keep their numbers and the new places
            // follow, which is the numbering used in the expected elements.
            std::vector<vec2> places = patch.points;
            // The new places aren't part of the patch, so mirrored() hasn't turned them; the sign
            // of x is changed here instead. A vertex expected at (0.53, 0.83) is sought at (-0.53,
            // 0.83) in the mirror image.
            for (const vec2 &p : c.new_places)
                places.push_back({mirror ? -p.x : p.x, p.y});
            const owned<mesh2d> mesh = make_patch(patch, size);
            // Measured before the operator runs. The outline stays, so elements that overlap, turn
            // over or leave a gap would show as another area.
            const double area = domain_area(*mesh);
            // Needed at the end of the loop, to tell the elements that the operator made from
            // those that were there already.
            const element_set before = elements_of(*mesh, places);
            ASSERT_EQ(c.apply(*mesh, 7, thresholds), 0);
            EXPECT_EQ(check_mesh2d(*mesh), "");
            EXPECT_NEAR(domain_area(*mesh), area, 1e-9);
            // A vertex that stands at none of the places counts as -1, so this also fails when a
            // point has moved or a new one is put elsewhere.
            EXPECT_EQ(elements_of(*mesh, places), c.after);
            EXPECT_TRUE(mesh->colours.empty());
            // The rest concerns the boundary operators alone; the quadrangles of the others may be
            // split again by a later pass.
            if (c.apply != mesh2d_quad_run_boundary_operators)
                continue;
            // Later passes keep the quadrangles made there, whatever their angles.
            ASSERT_EQ(mesh2d_quad_unpair_invalid(*mesh, 8, {.equiangle_skew = 0}), 0);
            // What is left after a pass that splits quadrangles by their angles, run with a later
            // stamp, 8 after 7.
            const element_set left = elements_of(*mesh, places);
            // Only new elements must survive that pass. An old quadrangle, such as {0, 1, 2, 3} in
            // the last row, was in the patch before, so it passes even if it has been split.
            for (const std::set<int> &element : c.after)
                EXPECT_TRUE(before.count(element) || left.count(element));
        }
}

// What needs no new place is done all the same, and nothing has moved.
TEST(quad_operators, leave_vertices_where_the_surface_fails)
{
    // A surface that never gives a point: each call reports failure and leaves the output arrays
    // unwritten.
    const auto fail = [](const double *, double *, double *, double *, double *, double *, double *, void *) {
        return -1;
    };
    const quad_thresholds thresholds = {.flags = quad_thresholds_convex};
    double size = 1;
    for (const operator_case &c : cases) {
        SCOPED_TRACE(c.name);
        const owned<mesh2d> mesh = make_patch(c.patch, size);
        // Only the patch's own points are given, without the new places. An expected element that
        // names a new place can then never be found, so rows that need a new vertex pass only if
        // the patch is unchanged.
        const element_set before = elements_of(*mesh, c.patch.points);
        // Put in after the patch is built and checked, so that the failure meets the operator and
        // nothing before it.
        mesh->eval.surface = fail;
        // A surface without an answer isn't an error of the operator, which still returns 0. The
        // result must be the old patch or the complete new one, never a state in between.
        ASSERT_EQ(c.apply(*mesh, 7, thresholds), 0);
        EXPECT_EQ(check_mesh2d(*mesh), "");
        const element_set after = elements_of(*mesh, c.patch.points);
        EXPECT_TRUE(after == before || after == c.after);
    }
}

// Neither elements of layers nor locked quadrangles are ever touched.
TEST(quad_operators, leave_marked_elements_alone)
{
    const quad_thresholds thresholds = {.flags = quad_thresholds_convex};
    double size = 1;
    for (const operator_case &c : cases)
        for (int mark : {mesh2d_mark_locked, mesh2d_mark_layer}) {
            SCOPED_TRACE(c.name);
            const owned<mesh2d> mesh = make_patch(c.patch, size);
            // Tells whether the patch had anything to mark, which decides at the end whether a
            // change is allowed.
            bool marked = false;
            // Triangles are numbered from 1. The mark of a locked quadrangle goes only on halves
            // of pairs, that of a layer on every triangle, paired or free.
            for (int t = 1; t <= mesh->triangle_count; t++)
                if (mesh->triangles[t].pair || mark == mesh2d_mark_layer) {
                    mesh->triangles[t].mark = mark & 3;
                    marked = true;
                }
            const element_set before = elements_of(*mesh, c.patch.points);
            ASSERT_EQ(c.apply(*mesh, 7, thresholds), 0);
            const bool same = elements_of(*mesh, c.patch.points) == before;
            // With nothing marked the operator is free to work. The free point of valence 3 lies
            // among three free triangles, so the round for locked quadrangles marks none of them
            // and the point may go; in the round for layers all are marked and it has to stay.
            EXPECT_TRUE(same || !marked);
        }
}
