// Nested grids against a search of all boxes, crowded and not.
#include "foundation/nested_grid.h"
#include "support/allocation.h"

#include <random>
#include <set>
#include <vector>

// Fills grids with boxes and compares what a query meets with a plain search of all of them. The
// grid knows items by number and gets their corners through the callback made in source, which
// points to the vector of boxes; that vector must therefore outlive the grid and keep its order. A
// query may meet more than what overlaps, and meet it more than once. The tests demand that no
// overlapping box is missing, and set bounds on the surplus and the storage.
struct box {
    vec3 low, high;
};

using boxes = std::vector<box>;

static nested_grid_items source(const boxes &all)
{
    return {&all, [](const void *owner, int item, vec3 &low, vec3 &high) {
                const box &b = (*static_cast<const boxes *>(owner))[item];
                low = b.low;
                high = b.high;
            }};
}

static std::vector<int> items_near(const nested_grid &grid, const box &b)
{
    std::vector<int> items;
    nested_grid_box_iter it;
    nested_grid_box_iter_begin(it, grid, b.low, b.high);
    while (nested_grid_box_iter_next(it))
        items.push_back(it.item());
    return items;
}

TEST(nested_grid, finds_all_boxes_at_every_depth)
{
    std::mt19937 random(11);
    std::normal_distribution<double> crowd(5, 0.02); // far more than a cell of the root can hold
    std::uniform_real_distribution<double> at(0, 10);
    boxes all;
    // Two boxes of three fall in the crowd around 5, the rest are spread over the plane z = 1.
    // Every fiftieth has sides of 1 and may reach past the grid's corner at 10.
    const auto any_box = [&](int i) {
        const vec3 low = i % 3 ? vec3{crowd(random), crowd(random), crowd(random)} : vec3{at(random), at(random), 1};
        const double size = i % 50 ? 0.001 : 1;
        return box{low, low + vec3{size, size, size}};
    };
    for (int i = 0; i < 5000; i++)
        all.push_back(any_box(i));
    const owned<nested_grid> grid = nested_grid_new({0, 0, 0}, {10, 10, 10}, 0, source(all));
    ASSERT_TRUE(grid);
    for (int i = 0; i < 5000; i++)
        ASSERT_EQ(nested_grid_insert_box(*grid, i, all[i].low, all[i].high), 0);
    EXPECT_GT(grid->subgrids.count, 100);
    for (int n = 0; n < 100; n++) {
        // The generator has moved on, so these are new boxes and not the first hundred again.
        const box query = any_box(n);
        const std::vector<int> items = items_near(*grid, query);
        const std::set<int> met(items.begin(), items.end());
        // Queries 0 and 50 have sides of 1, and number 50 lies in the crowd, where it rightly
        // meets thousands.
        ASSERT_TRUE(n % 50 == 0 || met.size() < 500); // and not everything
        for (int i = 0; i < 5000; i++) {
            bool overlap = true;
            // Equality counts, so boxes that merely touch must be found as well.
            for (int axis = 0; axis < 3; axis++)
                overlap &= all[i].low[axis] <= query.high[axis] && all[i].high[axis] >= query.low[axis];
            ASSERT_TRUE(!overlap || met.contains(i));
        }
    }
}

TEST(nested_grid, splits_only_what_it_can_separate)
{
    // Cells of 0.2: twelve small boxes in a corner of the first, or twelve that cover it.
    for (const double size : {0.01, 0.19}) {
        const boxes all(12, {{0.005, 0.005, 0.005}, {0.005 + size, 0.005 + size, 0.005 + size}});
        const owned<nested_grid> grid = nested_grid_new({0, 0, 0}, {10, 10, 10}, 12, source(all));
        ASSERT_TRUE(grid);
        // 10 / 0.2 = 50 cells a side, and 50 * 50 * 50 = 125000.
        ASSERT_EQ(grid->subgrids[0].cell_count, 125000u);
        for (int i = 0; i < 12; i++) {
            // Checked before each insertion, so the first eleven boxes must not split the root;
            // only the twelfth may.
            ASSERT_EQ(grid->subgrids.count, 1);
            ASSERT_EQ(nested_grid_insert_box(*grid, i, all[i].low, all[i].high), 0);
        }
        // Boxes of 0.01 sit in one corner of the cell, and a subgrid can part them from the rest
        // of it. Those of 0.19 reach from 0.005 to 0.195, so finer cells would separate nothing:
        // no subgrid is made, and a countdown holds back the next attempt.
        EXPECT_EQ(grid->subgrids.count, size < 0.1 ? 2 : 1);
        EXPECT_EQ(grid->subgrids[0].split_countdown > 0, size > 0.1); // before the next try
        EXPECT_EQ(items_near(*grid, all[0]).size(), 12u);
    }
    const boxes none;
    // The grid has no height in z, so one layer of cells must do there, and the cells go to x and
    // y instead.
    const owned<nested_grid> flat = nested_grid_new({0, 0, 3}, {10, 10, 3}, 0, source(none));
    ASSERT_TRUE(flat);
    EXPECT_EQ(flat->subgrids[0].cells[2], 1u);
    EXPECT_GT(flat->subgrids[0].cell_count, 100000u);
}

// Boxes of any size over each other: each stands in a few places only, and all are found.
TEST(nested_grid, stays_small_where_all_boxes_overlap)
{
    constexpr int n = 20000;
    std::mt19937 random(12);
    std::uniform_real_distribution<double> at(0, 0.2);
    boxes all;
    for (int i = 0; i < n; i++) {
        // Two random corners, sorted axis by axis below so that low never exceeds high.
        const vec3 p{at(random), at(random), at(random)}, q{at(random), at(random), at(random)};
        all.push_back({{std::min(p.x, q.x), std::min(p.y, q.y), std::min(p.z, q.z)},
                       {std::max(p.x, q.x), std::max(p.y, q.y), std::max(p.z, q.z)}});
    }
    const owned<nested_grid> grid = nested_grid_new({0, 0, 0}, {10, 10, 10}, n, source(all));
    ASSERT_TRUE(grid);
    for (int i = 0; i < n; i++)
        ASSERT_EQ(nested_grid_insert_box(*grid, i, all[i].low, all[i].high), 0);
    // A bound on the total, which allows fewer than 20 links a box on average.
    EXPECT_LT(grid->links.count, 20 * n);
    const vec3 p{0.07, 0.11, 0.13};
    // A box whose two corners coincide asks for what lies around a single point.
    const std::vector<int> items = items_near(*grid, {p, p});
    const std::set<int> met(items.begin(), items.end());
    for (int i = 0; i < n; i++) {
        bool holds = true;
        for (int axis = 0; axis < 3; axis++)
            holds &= all[i].low[axis] <= p[axis] && all[i].high[axis] >= p[axis];
        ASSERT_TRUE(!holds || met.contains(i));
    }
}

TEST(nested_grid, loses_nothing_when_memory_runs_out)
{
    const boxes all(50, {{1, 1, 1}, {1.001, 1.001, 1.001}});
    every_allocation_fails_in_turn([&all] {
        const owned<nested_grid> grid = nested_grid_new({0, 0, 0}, {10, 10, 10}, 0, source(all));
        if (!grid)
            return status_no_memory;
        for (int i = 0; i < 50; i++) {
            const int status = nested_grid_insert_box(*grid, i, all[i].low, all[i].high);
            // After a failure the i earlier boxes must still be met, while box i may or may not
            // be; after a success there is one more. The boxes are all alike, so one query covers
            // them.
            EXPECT_GE(static_cast<int>(items_near(*grid, all[0]).size()), status == 0 ? i + 1 : i);
            if (status != 0)
                return status_no_memory;
        }
        return status_ok;
    });
}
