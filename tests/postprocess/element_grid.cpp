// What the grid finds is what a look at every triangle finds, whatever happened before.
#include "postprocess/element_grid.h"

#include "run/smesh_setup.h"
#include "support/allocation.h"
#include "support/hand_made_smesh.h"
#include "support/smesh_check.h"

#include <random>
#include <set>
#include <vector>

namespace
{

// A random mesh with checks on its grid, whose expected answers come from a plain loop over all
// elements. Later boxes and moves draw from the same seeded generator, so drawing more numbers in
// one step changes all that follow.
struct scattered : hand_made {
    std::mt19937 generator{3};

    vec3 point(double from, double to)
    {
        std::uniform_real_distribution<double> at(from, to);
        return {at(generator), at(generator), at(generator)};
    }
    // Small triangles in a box that is flat along z when asked for; all but ten in one spot when crowded.
    scattered(int triangles, bool flat, bool crowded = false)
    {
        for (int i = 0; i < triangles; i++) {
            const vec3 p = point(0, 1);
            int corners[3];
            for (int &corner : corners) {
                // No two triangles share a vertex. When crowded, 0.001 * q stays below about
                // 0.0011, which packs every triangle from the eleventh on into a tiny box at 0.5.
                vec3 q = p + point(0, 0.1);
                q.z = flat ? 0 : q.z;
                corner = vertex(crowded && i >= 10 ? vec3{0.5, 0.5, 0.5} + 0.001 * q : q);
            }
            element({corners[0], corners[1], corners[2]});
        }
        EXPECT_EQ(smesh_prepare(mesh), 0);
        EXPECT_EQ(smesh_make_element_grid(mesh), 0);
    }

    std::set<int> near(const vec3 &min, const vec3 &max) const
    {
        std::set<int> found;
        for (int i = 1; i <= mesh.elements.count; i++) {
            vec3 low, high;
            smesh_element_bbox(mesh, mesh.element(i), low, high);
            // Bounds are inclusive: a low.x of 0.2 is near a max.x of 0.2. Deleted elements keep
            // their number but don't count.
            if (is_live(mesh.element(i)) && low.x <= max.x && low.y <= max.y && low.z <= max.z && min.x <= high.x &&
                min.y <= high.y && min.z <= high.z)
                found.insert(i);
        }
        return found;
    }

    // Boxes are rounded outwards: those that almost touch may come as well.
    void expect_all_pairs()
    {
        // found must hold all of wanted and nothing outside admitted. Both of these have the
        // smaller number first, so the walk must give its pairs in that order too, and only once
        // over all cells.
        std::set<std::pair<int, int>> found, wanted, admitted;
        smesh_cell_pairs pairs(mesh);
        for (int cell = 0; cell < mesh.element_grid->cells->heads.count; cell++) {
            pairs.enter(cell);
            while (pairs.next())
                ASSERT_TRUE(found.insert({pairs.triangle, pairs.other}).second) << "came twice";
        }
        for (int i = 1; i <= mesh.elements.count; i++) {
            vec3 min, max;
            smesh_element_bbox(mesh, mesh.element(i), min, max);
            // Boxes 5e-7 apart along an axis are admitted but not wanted; boxes 2e-6 apart are
            // neither.
            const double almost = 1e-6;
            for (const int j : near(min - vec3{almost, almost, almost}, max + vec3{almost, almost, almost}))
                if (is_live(mesh.element(i)) && j > i)
                    admitted.insert({i, j});
            for (const int j : near(min, max))
                if (is_live(mesh.element(i)) && j > i)
                    wanted.insert({i, j});
        }
        ASSERT_TRUE(std::includes(found.begin(), found.end(), wanted.begin(), wanted.end()));
        ASSERT_TRUE(std::includes(admitted.begin(), admitted.end(), found.begin(), found.end()));
    }

    void expect_same_as_all()
    {
        expect_all_pairs();
        for (int i = 0; i < 100; i++) {
            // Starting below 0 lets some boxes reach the plane z = 0, where the flat mesh lies.
            // Unlike the pairs, these results must match exactly.
            const vec3 min = point(-0.1, 1), max = min + point(0, 0.3);
            std::set<int> found;
            smesh_grid_walk walk(mesh, min, max);
            while (walk.next())
                ASSERT_TRUE(found.insert(walk.item).second) << "came twice";
            ASSERT_EQ(found, near(min, max));
        }
    }
};

} // namespace

TEST(element_grid, finds_each_triangle_near_a_box_once)
{
    for (const auto &[flat, crowded] : {std::pair(false, false), {true, false}, {false, true}}) {
        scattered s(500, flat, crowded);
        s.expect_same_as_all();
        for (int round = 0; round < 20; round++) {
            // Of 1500 vertices 215 move, no two of one triangle. The next round moves the same
            // ones again, so their shifts add up.
            for (int v = 1; v <= s.mesh.vertices.count; v += 7) {
                s.mesh.vertex(v).xyz += s.point(-0.1, 0.1);
                ASSERT_EQ(smesh_grid_update_vertex(s.mesh, v, false), 0);
            }
            // In the crowded mesh the first ten rounds delete the ten spread triangles, later
            // rounds some of the crowded ones.
            s.mesh.element(1 + round).flags |= smesh_element_deleted;
            ASSERT_EQ(smesh_refill_element_grid(s.mesh), 0);
        }
        ASSERT_EQ(smesh_prepare(s.mesh), 0);
        EXPECT_EQ(check_smesh(s.mesh), "");
        s.expect_same_as_all();
    }
}

TEST(element_grid, has_narrower_cells_where_triangles_are_crowded)
{
    // Ten triangles spread over a box about 1 wide, while 1990 share one about 0.001 wide. Cells
    // of one moderate width would hold nearly all of these together, far above the limit of 100.
    const scattered s(2000, false, true);
    const grid3d &cells = *s.mesh.element_grid->cells;
    for (const int head : cells.heads) {
        int count = 0;
        for (int entry = head; entry; entry = cells.next_in_cell(0, entry))
            count++;
        ASSERT_LT(count, 100);
    }
}

TEST(element_grid, is_the_same_from_any_number_of_threads)
{
    scattered s(70000, false);
    // A 0 closes each cell, so order and cell borders are compared as well: cells {5, 7} and {}
    // give 5 7 0 0, but {5} and {7} give 5 0 7 0.
    const auto items_of_cells = [&s](int threads) {
        std::vector<int> items;
        s.mesh.threads = threads;
        s.mesh.element_grid.reset();
        EXPECT_EQ(smesh_make_element_grid(s.mesh), 0);
        const grid3d &cells = *s.mesh.element_grid->cells;
        for (const int head : cells.heads) {
            for (int entry = head; entry; entry = cells.next_in_cell(0, entry))
                items.push_back(cells.item(entry));
            items.push_back(0);
        }
        return items;
    };
    EXPECT_TRUE(items_of_cells(1) == items_of_cells(3));
}

TEST(element_grid, holds_free_wires_while_they_live)
{
    scattered s(10, false);
    const int edge = s.edge(1, s.vertex({5, 5, 5}), 0, 0);
    s.mesh.edge_supports.back().kind = smesh_edge_on_wire;
    // The box of the edge reaches from vertex 1, below 1.1, to 5 and so covers this place, where
    // no triangle comes. A wire is given as a negative number.
    const auto finds_edge = [&] {
        smesh_grid_walk walk(s.mesh, {4, 4, 4}, {4.1, 4.1, 4.1});
        return walk.next() && walk.item == -edge && !walk.next();
    };
    // The grid is older than the edge, which enters by this call. The new grid made further down
    // has to pick it up by itself.
    ASSERT_EQ(smesh_grid_update_edge(s.mesh, edge), 0);
    EXPECT_TRUE(finds_edge());
    s.mesh.element_grid.reset();
    ASSERT_EQ(smesh_make_element_grid(s.mesh), 0);
    EXPECT_TRUE(finds_edge());
    // No grid call follows: the walk itself has to pass over the deleted edge.
    s.mesh.edge(edge).flags |= smesh_edge_deleted;
    EXPECT_FALSE(finds_edge());
}

TEST(element_grid, leaves_no_half_made_grid_without_memory)
{
    scattered s(300, false, true);
    every_allocation_fails_in_turn([&] {
        // Each turn starts without a grid, as one left from the last turn would hide a failure.
        s.mesh.element_grid.reset();
        const int status = smesh_make_element_grid(s.mesh);
        EXPECT_EQ(status == 0, static_cast<bool>(s.mesh.element_grid));
        return status;
    });
}

TEST(element_grid, refreshes_elements_around_a_vertex_but_layers_and_imposed_ones)
{
    hand_made m;
    const int o = m.vertex({0, 0, 0});
    for (const int k : {smesh_kind_free, smesh_kind_boundary_layer, smesh_kind_required})
        set_kind(m.mesh.element(m.element({o, m.vertex({1, 0, 0}), m.vertex({0, 1, 0})})), k);
    ASSERT_EQ(smesh_prepare(m.mesh), 0);
    EXPECT_NEAR(smesh_vertex_ball_min_quality(m.mesh, o), m.mesh.element(1).quality, 1e-9);
    EXPECT_EQ(smesh_vertex_ball_min_quality(m.mesh, 99), 1);
    ASSERT_EQ(smesh_grid_update_vertex(m.mesh, o, true), 0);
    // Only element 1, the free one, is refreshed. Its corners turn counterclockwise seen from +z,
    // yet its normal is then expected to point to -z.
    for (int i = 1; i <= 3; i++)
        EXPECT_EQ((m.mesh.element(i).flags & smesh_element_was_fold) != 0, i == 1);
    EXPECT_EQ(m.mesh.normal(m.mesh.element(1)).z, -1);
}
