// The kernel of the face mesher: points located and inserted, edges swapped.
#include "facemesh/triangles/delaunay.h"

#include "support/allocation.h"
#include "support/mesh2d_check.h"

#include <gtest/gtest.h>

#include <random>

// A mesh of the unit square, its corners not in it, and n random points inserted one by one.
static owned<mesh2d> random_mesh(int n, mesh2d_criterion criterion, const mesh2d_metric2d &metric, int &status)
{
    owned<mesh2d> mesh = mesh2d_new(nullptr, 10, 1, 10, plane_surface, nullptr, {0, 0}, {1, 1}, 0, 0);
    // Set before the first allocation, so that a mesh or a workspace that can't be made reports
    // exhausted memory; afterwards each call in the loop overwrites it.
    status = status_no_memory;
    mesh2d_insert_workspace workspace;
    if (!mesh || mesh2d_insert_workspace_init(workspace))
        return nullptr;
    workspace.criterion = criterion;
    workspace.metric = metric;
    // Points count from 1, and the first four are the corners of the box. They need a metric as
    // well, since triangles of the inserted points stand on them.
    for (int p = 1; p <= 4; p++)
        mesh->metrics[p] = metric;
    // The fixed seed gives the same points on every run. Dividing a 32-bit number by 2^32 keeps
    // both coordinates in [0, 1).
    std::mt19937 random(7);
    for (int i = 0; i < n; i++) {
        const vec2 uv = {random() / 4294967296.0, random() / 4294967296.0};
        int id = 0, ok = 0;
        if ((status = mesh2d_add_point(*mesh, to_normalised(*mesh, uv), {uv.x, uv.y, 0}, id)))
            return nullptr;
        mesh->metrics[id] = metric;
        workspace.point = id;
        // A nonzero status is an error and ends the run, while ok tells apart a point that was
        // merely refused.
        if ((status = mesh2d_insert_point(*mesh, workspace, 1e-6f, 1, ok)))
            return nullptr;
        EXPECT_EQ(ok, 1);
    }
    return mesh;
}

TEST(kernel, box_is_normalised)
{
    const owned<mesh2d> mesh = mesh2d_new(nullptr, 4, 1, 2, plane_surface, nullptr, {0, 0}, {1, 1}, 0, 0);
    // 10000 / 2.22 = 4504.5, so the unit box covers less than half of the normalised square. Its
    // middle lands at 2747.75 + 0.5 * 4504.5 = 5000.
    EXPECT_NEAR(mesh->scale, 4504.504504504505, 1e-9);
    EXPECT_NEAR(to_normalised(*mesh, {0, 0}).x, 2747.747747747748, 1e-9);
    const vec2 back = to_real(*mesh, to_normalised(*mesh, {0.3, 0.7}));
    EXPECT_NEAR(back.x, 0.3, 1e-12);
    EXPECT_NEAR(back.y, 0.7, 1e-12);
    EXPECT_EQ(check_mesh2d(*mesh), "");
    // A box without extent must still give a finite scale.
    const owned<mesh2d> flat = mesh2d_new(nullptr, 4, 1, 2, plane_surface, nullptr, {5, 5}, {5, 5}, 0, 0);
    EXPECT_EQ(flat->scale, 0.5);
}

// In a metric, the same after the stretch that makes it the identity.
TEST(kernel, random_points_make_a_delaunay_mesh)
{
    // The second metric measures 4 dx² + dy² = (2 dx)² + dy², so doubling x turns its circles into
    // ordinary ones.
    const struct {
        mesh2d_criterion criterion;
        mesh2d_metric2d metric;
        double stretch;
    } cases[] = {{mesh2d_criterion::isotropic, {1, 0, 1, 1}, 1}, {mesh2d_criterion::metric, {4, 0, 1, 1}, 2}};
    for (const auto &c : cases) {
        int status;
        const owned<mesh2d> mesh = random_mesh(1000, c.criterion, c.metric, status);
        ASSERT_TRUE(mesh);
        EXPECT_EQ(check_mesh2d(*mesh), "");
        int live = 0, inside = 0;
        // Done only after the mesh has been checked, because it moves the points for the plain
        // circle test below.
        for (int p = 1; p <= mesh->point_count; p++)
            mesh->points[p].uv.x *= c.stretch;
        for (int t = 1; t <= mesh->triangle_count; t++) {
            if (!is_live(mesh->triangles[t]))
                continue;
            live++;
            const mesh2d_circle circle = mesh2d_circumcircle(*mesh, t);
            // Every point is tried against every live triangle. The slightly smaller radius keeps
            // a triangle's own corners, which lie on the circle, from counting through rounding.
            for (int p = 1; p <= mesh->point_count; p++)
                inside += length2(mesh->points[p].uv - circle.centre) < circle.radius2 * (1 - 1e-9);
        }
        // A triangulation of n points with h on its hull has 2n - 2 - h triangles: here 2002,
        // which also shows that no point was lost.
        EXPECT_EQ(live, 2 * 1004 - 2 - 4);
        EXPECT_EQ(inside, 0);
    }
}

TEST(kernel, every_allocation_fails_in_turn)
{
    every_allocation_fails_in_turn([] {
        int status;
        random_mesh(100, mesh2d_criterion::isotropic, {}, status);
        return status;
    });
}

TEST(kernel, points_on_edges_are_located_on_both_sides)
{
    const owned<mesh2d> mesh = mesh2d_new(nullptr, 10, 1, 10, plane_surface, nullptr, {0, 0}, {1, 1}, 0, 0);
    const vec2 middle = {5000, 5000}; // on the diagonal of the box
    buffer<int> list;
    int last = 0, id = 0, ok = 0;
    // Exactly on an edge the plain search lists no triangle. The robust one, handed the triangle
    // where that search ended, lists both that share the diagonal.
    ASSERT_EQ(mesh2d_locate_point(*mesh, middle, 0, list, last), 0);
    EXPECT_EQ(list.count, 0);
    ASSERT_EQ(mesh2d_locate_point_robust(*mesh, middle, last, list), 0);
    EXPECT_EQ(list.count, 2);

    mesh2d_insert_workspace workspace;
    ASSERT_EQ(mesh2d_insert_workspace_init(workspace), 0);
    ASSERT_EQ(mesh2d_add_point(*mesh, middle, {}, id), 0);
    workspace.point = id;
    // An edge is recorded in both of its triangles, so its kind has to be set and cleared in both.
    mesh->triangles[1].kinds[1] = mesh->triangles[2].kinds[1] = mesh2d_kind_internal;
    ASSERT_EQ(mesh2d_insert_point(*mesh, workspace, 1e-6f, 1, ok), 0);
    EXPECT_EQ(ok, 0);
    EXPECT_EQ(workspace.status, mesh2d_cavity_constrained);
    mesh->triangles[1].kinds[1] = mesh->triangles[2].kinds[1] = 0;
    ASSERT_EQ(mesh2d_insert_point(*mesh, workspace, 1e-6f, 1, ok), 0);
    EXPECT_EQ(ok, 1);
    // The two triangles beside the diagonal become four around the new point.
    EXPECT_EQ(mesh->triangle_count, 4);
    EXPECT_EQ(check_mesh2d(*mesh), "");

    // Twice the same place can't be inserted, and nothing changes.
    ASSERT_EQ(mesh2d_add_point(*mesh, middle, {}, workspace.point), 0);
    ASSERT_EQ(mesh2d_insert_point(*mesh, workspace, 1e-6f, 1, ok), 0);
    EXPECT_EQ(ok, 0);
    EXPECT_EQ(check_mesh2d(*mesh), "");
}

TEST(kernel, cavities_stay_in_their_colour_and_keep_constraints)
{
    int status;
    const owned<mesh2d> mesh = random_mesh(200, mesh2d_criterion::isotropic, {}, status);
    ASSERT_EQ(mesh2d_next_colour(*mesh), 0);
    for (int t = 1; t <= mesh->triangle_count; t++) { // the right half is frozen behind constrained edges
        const int *v = mesh->triangles[t].vertices;
        // The sum of three abscissas is compared, so 15000 stands for a centroid at 5000, the
        // middle of the box.
        const double x = mesh->points[v[0]].uv.x + mesh->points[v[1]].uv.x + mesh->points[v[2]].uv.x;
        mesh->colours[t] = x < 15000 ? 1 : 2;
    }
    // Each edge between the colours is met from both of its triangles and so counts twice.
    int constrained = 0;
    for (int t = 1; t <= mesh->triangle_count; t++)
        for (int k = 0; k < 3; k++)
            if (const int n = mesh->triangles[t].neighbours[k]; n && mesh->colours[n] != mesh->colours[t]) {
                mesh->triangles[t].kinds[k] = mesh2d_kind_internal;
                constrained++;
            }
    // Copied after the edges are marked and before any insertion, as the reference for the frozen
    // half.
    buffer<mesh2d_triangle> before;
    ASSERT_EQ(before.copy_from(mesh->triangles), 0);
    const int triangles = mesh->triangle_count;

    mesh2d_insert_workspace workspace;
    ASSERT_EQ(mesh2d_insert_workspace_init(workspace), 0);
    workspace.colour = 1;
    std::mt19937 random(8);
    int inserted = 0;
    for (int i = 0; i < 500; i++) {
        // The points cover the whole box, so many fall into the frozen half and have to be
        // refused.
        const vec2 uv = {random() / 4294967296.0 * 10000, random() / 4294967296.0 * 10000};
        int ok = 0;
        ASSERT_EQ(mesh2d_add_point(*mesh, uv, {}, workspace.point), 0);
        ASSERT_EQ(mesh2d_insert_point(*mesh, workspace, 1e-6f, 1, ok), 0);
        inserted += ok;
        // The colour is the only reason allowed for a refusal, and an inserted point may not
        // report it.
        EXPECT_EQ(ok == 0, workspace.status == mesh2d_cavity_colour);
    }
    // Without enough successes the checks below would pass on a mesh that hardly changed.
    EXPECT_GT(inserted, 100);
    EXPECT_EQ(check_mesh2d(*mesh), "");
    int changed = 0;
    for (int t = 1; t <= triangles; t++)
        changed += mesh->colours[t] == 2 &&
                   !std::equal(before[t].vertices, before[t].vertices + 3, mesh->triangles[t].vertices);
    EXPECT_EQ(changed, 0);
    // Counting down to zero shows that both records of every constrained edge survived and that
    // none was added.
    for (int t = 1; t <= mesh->triangle_count; t++)
        for (uint8_t kind : mesh->triangles[t].kinds)
            constrained -= kind == mesh2d_kind_internal;
    EXPECT_EQ(constrained, 0);
}

TEST(kernel, swaps_follow_their_criteria)
{
    // Four points around the edge 1-3 of the box, swapped from both sides.
    const struct {
        const char *what;
        vec2 corner; // of point 2, the others stay
        uint8_t kind;
        // A gain factor of 1.001 refuses the square, whose two diagonals are equally good. One of
        // 1e9 is out of reach, which leaves the decision to the circle.
        double area_tolerance, plane_gain;
        // The circle through points 1, 3 and 4 has its centre at (5000, 5000) and a squared radius
        // of 5e7. The corner (6000, 4000) is at 2e6, inside; (20000, -10000) is at 4.5e8, outside.
        int circumcircle, swapped;
    } cases[] = {
        {"an empty record swaps what is convex", {10000, 0}, 0, 0, 0, 0, 1},
        {"a constrained edge", {10000, 0}, mesh2d_kind_boundary, 0, 0, 0, 0},
        {"a reflex corner", {12000, 11000}, 0, 0, 0, 0, 0},
        {"no gain on a square", {10000, 0}, 0, 0, 1.001, 0, 0},
        {"a gain in the plane", {6000, 4000}, 0, 1e-8, 1.001, 0, 1},
        {"no gain, but in the circle", {6000, 4000}, 0, 1e-8, 1e9, 1, 1},
        {"no gain and not in the circle", {20000, -10000}, 0, 1e-8, 1e9, 1, 0},
    };
    for (const auto &c : cases) {
        const owned<mesh2d> mesh = mesh2d_new(nullptr, 4, 1, 2, plane_surface, nullptr, {0, 0}, {1, 1}, 0, 0);
        // With the corner at (12000, 11000) the line from 4 to 2 passes x = 10000 at y = 10833,
        // above point 3, so a swap would turn a triangle over.
        mesh->points[2].uv = c.corner;
        mesh->triangles[1].kinds[1] = mesh->triangles[2].kinds[1] = c.kind;
        mesh2d_swap_criteria criteria;
        criteria.area_tolerance = c.area_tolerance;
        criteria.plane_gain_factor = c.plane_gain;
        criteria.circumcircle = c.circumcircle;
        // Neither expected value, so a call that leaves it unset fails the test.
        int swapped = -1;
        ASSERT_EQ(mesh2d_swap_edge(*mesh, 1, 1, criteria, swapped), 0);
        EXPECT_EQ(swapped, c.swapped) << c.what;
        int triangle = 0;
        // The edge 2-4 exists only after a swap, which checks the mesh itself and not just the
        // reported result.
        ASSERT_EQ(mesh2d_find_edge(*mesh, 2, 4, triangle), 0);
        EXPECT_EQ(triangle != 0, c.swapped == 1) << c.what;
    }
}
