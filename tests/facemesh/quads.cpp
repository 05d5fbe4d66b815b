// The validity of quadrangles, and the passes that pair and part triangles.
#include "facemesh/quadrangles/quads.h"

#include "quad_patch.h"

#include <cmath>

// A square grid of n x n cells, every one cut along the same diagonal.
static quad_patch grid(int n, bool paired)
{
    // The boundary comes first, its 4 * n points counter-clockwise from the origin, and then the
    // inner points. Each side leaves out its last corner, which the next side adds as its first,
    // so no point comes twice. For n = 5 that makes 20 points on the boundary and 16 inside,
    // together the 36 entries of ids.
    quad_patch patch = {{}, 4 * n, {}};
    std::vector<int> ids(static_cast<size_t>((n + 1) * (n + 1)));
    const auto id = [&](int i, int j) -> int & { return ids[static_cast<size_t>(i + j * (n + 1))]; };
    const auto add = [&](int i, int j) {
        id(i, j) = static_cast<int>(patch.points.size());
        patch.points.push_back({double(i), double(j)});
    };
    for (int i = 0; i < n; i++)
        add(i, 0);
    for (int i = 0; i < n; i++)
        add(n, i);
    for (int i = n; i > 0; i--)
        add(i, n);
    for (int i = n; i > 0; i--)
        add(0, i);
    for (int i = 1; i < n; i++)
        for (int j = 1; j < n; j++)
            add(i, j);
    for (int i = 0; i < n; i++)
        for (int j = 0; j < n; j++) {
            // Counter-clockwise from the lower left. Both triangles keep this sense and share the
            // diagonal from c[0] to c[2].
            const int c[4] = {id(i, j), id(i + 1, j), id(i + 1, j + 1), id(i, j + 1)};
            if (paired) {
                patch.elements.push_back({c[0], c[1], c[2], c[3]});
            } else {
                patch.elements.push_back({c[0], c[1], c[2]});
                patch.elements.push_back({c[0], c[2], c[3]});
            }
        }
    return patch;
}

// Both halves of a pair have a non-zero pair and are counted, hence the division by two.
static int count_pairs(const mesh2d &mesh)
{
    int count = 0;
    for (int t = 1; t <= mesh.triangle_count; t++)
        count += mesh.triangles[t].pair != 0;
    return count / 2;
}

TEST(quads, check_rejects_what_the_thresholds_say)
{
    // The limit is a cosine, here 0.479 for an angle 0.5 short of a right one. With the third
    // corner at (1, 1.5) the cosine of its angle is 0.447, which passes; at (1, 1.6) it is 0.514,
    // which does not.
    const double right = std::cos(M_PI / 2 - 0.5);
    const struct {
        const char *what;
        vec3 third; // corner of a unit square
        quad_thresholds thresholds;
        int near_boundary;
        bool valid;
    } table[] = {
        {"square", {1, 1, 0}, {}, 0, true},
        {"any angle", {3, 3, 0}, {}, 0, true},
        {"reflex in space", {0.3, 0.3, 0}, {}, 0, false},
        {"flat corner", {0.5, 0.5, 0}, {}, 0, false},
        {"crossed", {-1, -1, 0}, {}, 0, false},
        {"skewed by 0.46", {1, 1.5, 0}, {.equiangle_skew = right}, 0, true},
        {"skewed by 0.54", {1, 1.6, 0}, {.equiangle_skew = right}, 0, false},
        {"near the boundary another skew counts", {1, 1.6, 0}, {.equiangle_skew = right}, 1, true},
        {"and this one", {1, 1.6, 0}, {.near_boundary_equiangle_skew = right}, 1, false},
        {"plane enough", {1, 1, 0.5}, {.planarity_threshold = 0.9}, 0, true},
        {"bent", {1, 1, 1}, {.planarity_threshold = 0.9}, 0, false},
        {"exactly plane", {1, 1, 0}, {.planarity_threshold = 1}, 0, true},
        {"sides of 2.5", {1, 1, 0}, {.flags = quad_thresholds_lengths}, 0, true},
        {"and longer", {1, 1.001, 0}, {.flags = quad_thresholds_lengths}, 0, false},
    };
    // Measured in this size a side of 1 is 2.5 long, which is still allowed, and one of 1.001 is
    // 2.5025, which is not.
    double size = 0.4;
    for (const auto &c : table) {
        const owned<mesh2d> mesh = make_domain({{{{0, 0}, {1, 0}, {1, 1}, {0, 1}}}}, &size);
        // The loop has points 5 to 8, so 7 is its third corner. It moves in space only and its uv
        // stays as it was.
        mesh->points[7].xyz = c.third;
        // The verdict must not depend on the corner that is named first: for first = 3 the check
        // gets 8, 5, 6, 7.
        for (int first = 0; first < 4; first++) {
            const auto corner = [&](int i) { return 5 + (first + i) % 4; };
            EXPECT_EQ(
                mesh2d_quad_check(*mesh, corner(0), corner(1), corner(2), corner(3), c.thresholds, c.near_boundary),
                c.valid)
                << c.what << ", corner " << first;
        }
    }
}

// A fold across one diagonal only.
TEST(quads, fold_test)
{
    double size = 1;
    const owned<mesh2d> mesh = make_domain({{{{0, 0}, {1, 0}, {1, 1}, {0, 1}}}}, &size);
    EXPECT_TRUE(mesh2d_quad_fold_test(*mesh, 5, 6, 7, 8));
    // Cut from 5 to 7, both halves keep a positive area of 0.15. Cut from 6 to 8, the half with
    // point 7 turns over and has -0.2, and one such diagonal is enough to fail.
    mesh->points[7].xyz = {0.3, 0.3, 0};
    EXPECT_FALSE(mesh2d_quad_fold_test(*mesh, 5, 6, 7, 8));
}

TEST(quads, a_grid_pairs_into_its_cells)
{
    const quad_thresholds thresholds = {.flags = quad_thresholds_convex};
    double size = 1;
    owned<mesh2d> mesh = make_patch(grid(5, false), size);
    ASSERT_EQ(mesh2d_quad_pair_free_triangles(*mesh, 3, thresholds), 0);
    EXPECT_EQ(check_mesh2d(*mesh), "");
    EXPECT_EQ(elements_of(*mesh, grid(5, true).points),
              elements_of(*make_patch(grid(5, true), size), grid(5, true).points));
    // Every cell is a valid quadrangle, so this pass must keep all 25 pairs of the 50 triangles.
    ASSERT_EQ(mesh2d_quad_unpair_invalid(*mesh, 3, thresholds), 0);
    EXPECT_EQ(count_pairs(*mesh), 25);

    // Neither across constrained edges nor with layers.
    mesh = make_patch(grid(1, false), size);
    const int t = find_triangle(*mesh, 5, 6, 7), n = find_triangle(*mesh, 5, 7, 8);
    // The kind is set on both sides of the shared edge to keep the two triangles consistent, but
    // the mark on one of them only: a single marked half must prevent the pair.
    const auto pairs_with = [&](uint8_t kind, int mark) {
        mesh->triangles[t].kinds[edge_towards(mesh->triangles[t], n)] =
            mesh->triangles[n].kinds[edge_towards(mesh->triangles[n], t)] = kind;
        mesh->triangles[n].mark = mark & 3;
        EXPECT_EQ(mesh2d_quad_pair_free_triangles(*mesh, 3, thresholds), 0);
        return count_pairs(*mesh);
    };
    // The refusals come first because a pair, once made, stays in the mesh and would be counted
    // again. The last call clears both obstacles and shows that nothing else kept the triangles
    // apart.
    EXPECT_EQ(pairs_with(mesh2d_kind_internal, mesh2d_mark_free), 0);
    EXPECT_EQ(pairs_with(mesh2d_kind_none, mesh2d_mark_layer), 0);
    EXPECT_EQ(pairs_with(mesh2d_kind_none, mesh2d_mark_free), 1);
}

TEST(quads, only_free_marks_are_dissolved)
{
    double size = 1;
    // The element starts at its reflex corner (1, 0.4). The diagonal from there gives two sound
    // halves of area 0.8, so only the quadrangle is invalid and not its triangles.
    const quad_patch dart = {{{0, 0}, {1, 0.4}, {2, 0}, {1, 2}}, 4, {{1, 2, 3, 0}}};
    for (int mark = 0; mark < 4; mark++) {
        const owned<mesh2d> mesh = make_patch(dart, size);
        for (int t = 1; t <= mesh->triangle_count; t++)
            mesh->triangles[t].mark = mark & 3;
        ASSERT_EQ(mesh2d_quad_unpair_invalid(*mesh, 3, {}), 0);
        EXPECT_EQ(count_pairs(*mesh), mark == mesh2d_mark_free ? 0 : 1);
    }
}
