// Bucket grids against a search of all items.
#include "foundation/grid.h"
#include "support/allocation.h"

#include <random>
#include <set>
#include <vector>

// Fills bucket grids and compares their iterators and nearest-item search with answers found by
// hand or by a plain pass over the items. An iterator is first set by its begin function, then
// advanced, and its item is read only after an advance succeeds; collect does this until the walk
// ends. A box walk goes by cells, so it can give an item more than once and can give items that
// miss the box. The random tests therefore look for missing items, not for extra ones.
template <class iter, class next> static std::vector<int> collect(iter &it, next advance)
{
    std::vector<int> items;
    while (advance(it))
        items.push_back(it.item());
    return items;
}

TEST(grid, cells_follow_the_shape_of_the_box)
{
    EXPECT_FALSE(grid2d_new({0, 0}, {1, 1}, 0, 5, 0));
    EXPECT_FALSE(grid3d_new({0, 0, 0}, {1, 1, 1}, 0, 5));
    // n is the number of cells wanted, shared out so that they come out about square: a box of 4
    // by 1 with 100 cells gets 20 by 5, with sides of 0.2. An axis without extent gets one cell,
    // and the others share n.
    const struct {
        vec3 high;
        int n, dimension, cells[3];
    } cases[] = {
        {{4, 1, 0}, 100, 2, {20, 5, 1}},      {{0, 1, 0}, 50, 2, {1, 50, 1}}, {{0, 0, 0}, 50, 2, {1, 1, 1}},
        {{4, 2, 1}, 1000, 3, {20, 10, 5}},    {{0, 0, 0}, 50, 3, {1, 1, 1}},  {{10, 10, 0}, 100, 3, {10, 10, 1}},
        {{0.1, 0, 0.1}, 100, 3, {10, 1, 10}}, // a small flat box
    };
    for (const auto &c : cases) {
        const owned<grid2d> flat = grid2d_new({0, 0}, {c.high.x, c.high.y}, c.n, 0, 0.5);
        const owned<grid3d> space = grid3d_new({0, 0, 0}, c.high, c.n, 0);
        ASSERT_TRUE(flat && space);
        for (int axis = 0; axis < c.dimension; axis++)
            EXPECT_NEAR(c.dimension == 2 ? flat->cells[axis] : space->cells[axis], c.cells[axis], 1) << c.high.x;
    }
    // An axis without extent still gets a cell size above zero, so a division by it stays finite.
    const owned<grid2d> thin = grid2d_new({0, 0}, {0, 1}, 50, 0, 0);
    EXPECT_DOUBLE_EQ(thin->cell_size.x, 0.001 * thin->cell_size.y);
}

TEST(grid, gives_the_items_whose_cells_meet_a_box)
{
    const owned<grid2d> grid = grid2d_new({0, 0}, {4, 4}, 16, 0, 0); // cells of 1
    ASSERT_TRUE(grid);
    // Item 1 covers cells (0, 0) and (1, 0), and item 2 lies in (1, 0) alone.
    ASSERT_EQ(grid2d_insert_box(*grid, {0.5, 0.5}, {1.5, 0.6}, 1), 0);
    ASSERT_EQ(grid2d_insert_box(*grid, {1.2, 0.1}, {1.3, 0.2}, 2), 0);
    ASSERT_EQ(grid2d_insert_box(*grid, {3, 3}, {1e300, INFINITY}, 3), 0); // clamped
    ASSERT_EQ(grid2d_insert_box(*grid, {2, 3}, {3, 2}, 4), 0);            // empty
    grid2d_box_iter it;
    // A box far beyond the grid is cut down to all its cells. Item 1 comes twice, once for each
    // cell it covers.
    grid2d_box_iter_begin(it, *grid, {-9, -1e300}, {9, 9});
    EXPECT_EQ(collect(it, grid2d_box_iter_next), (std::vector{1, 2, 1, 3})); // newest first in a cell
    // A point on the border x = 1 belongs to the cell above it, (1, 0). Item 2 is given though its
    // box starts at 1.2, because only cells are compared.
    grid2d_box_iter_begin(it, *grid, {1, 0}, {1, 0});
    EXPECT_EQ(collect(it, grid2d_box_iter_next), (std::vector{2, 1}));

    std::mt19937 random(8);
    // The range passes the grid by 1 on both sides, so boxes that stick out or lie outside are
    // tried as well.
    std::uniform_real_distribution<double> at(-1, 11), size(0, 2);
    const owned<grid3d> space = grid3d_new({0, 0, 0}, {10, 10, 10}, 200, 0);
    ASSERT_TRUE(space);
    std::vector<std::pair<vec3, vec3>> boxes;
    const auto any_box = [&] {
        const vec3 low{at(random), at(random), at(random)};
        return std::pair(low, low + vec3{size(random), size(random), size(random)});
    };
    for (int i = 0; i < 200; i++) {
        boxes.push_back(any_box());
        ASSERT_EQ(grid3d_insert_box(*space, boxes[i].first, boxes[i].second, i), 0);
    }
    for (int n = 0; n < 200; n++) {
        const auto [low, high] = any_box();
        grid3d_box_iter in_space;
        grid3d_box_iter_begin(in_space, *space, low, high);
        const std::vector<int> items = collect(in_space, grid3d_box_iter_next);
        const std::set<int> met(items.begin(), items.end());
        for (int i = 0; i < 200; i++) {
            bool overlap = true;
            for (int axis = 0; axis < 3; axis++)
                overlap &= boxes[i].first[axis] <= high[axis] && boxes[i].second[axis] >= low[axis];
            // Only one direction holds: an item that overlaps must be given, but one that merely
            // shares a cell may be given too.
            ASSERT_TRUE(!overlap || met.contains(i));
        }
    }
}

TEST(grid, walks_along_a_segment)
{
    const owned<grid2d> grid = grid2d_new({0, 0}, {10, 10}, 100, 0, 0);
    ASSERT_TRUE(grid);
    // With cells of side 1 the integer part of a coordinate is its cell, which the checks below
    // rely on.
    ASSERT_EQ(grid->cells[0], 10);
    ASSERT_EQ(grid2d_insert_box(*grid, {3.5, 3.5}, {3.5, 3.5}, 42), 0);
    std::mt19937 random(9);
    std::uniform_real_distribution<double> at(0, 10);
    for (int n = 0; n < 5000; n++) {
        // One segment in ten is a single point, whose walk must visit exactly one cell.
        const vec2 a{at(random), at(random)}, b = n % 10 ? vec2{at(random), at(random)} : a;
        grid2d_segment_iter it;
        grid2d_segment_iter_begin(it, *grid, a, b);
        int cells = 0;
        while (grid2d_segment_iter_next(it)) {
            ASSERT_TRUE(cells > 0 || (it.cell[0] == static_cast<int>(a.x) && it.cell[1] == static_cast<int>(a.y)));
            cells++;
            // The segment, clipped to the cell, isn't empty.
            double from = 0, to = 1;
            for (int axis = 0; axis < 2; axis++) {
                const double d = b[axis] - a[axis];
                if (d == 0)
                    continue;
                // These are the parameters at which the segment passes the two borders of the
                // cell. From x = 0.5 to 2.5, cell 1 gives 0.25 and 0.75. The order turns round
                // when d is negative, hence min and max.
                const double t0 = (it.cell[axis] - a[axis]) / d, t1 = (it.cell[axis] + 1 - a[axis]) / d;
                from = std::max(from, std::min(t0, t1));
                to = std::min(to, std::max(t0, t1));
            }
            // The slack allows for rounding where a segment just touches a corner.
            ASSERT_LE(from, to + 1e-12);
            ASSERT_EQ(grid2d_segment_iter_next_entry(it) != 0, it.cell[0] == 3 && it.cell[1] == 3);
        }
        // After the walk has ended, the iterator still holds its last cell, which must be the one
        // of b.
        ASSERT_TRUE(it.cell[0] == static_cast<int>(b.x) && it.cell[1] == static_cast<int>(b.y));
        ASSERT_TRUE(a.x != b.x || cells == 1);
    }
}

TEST(grid, finds_the_nearest_item)
{
    std::mt19937 random(10);
    // Both sizes give 10 cells along an axis, so a search that confuses distances with cell counts
    // would show.
    for (const double cell : {0.1, 100.0}) {
        std::uniform_real_distribution<double> at(-1 * cell, 11 * cell); // some outside the grid
        std::vector<vec3> points;
        const owned<grid3d> grid = grid3d_new({0, 0, 0}, {10 * cell, 10 * cell, 10 * cell}, 1000, 0);
        ASSERT_TRUE(grid);
        for (int i = 0; i < 300; i++) {
            points.push_back({at(random), at(random), at(random)});
            ASSERT_EQ(grid3d_insert_box(*grid, points[i], points[i], i), 0);
        }
        const grid3d_distance distance_to = [](const vec3 &p, int item, double &distance, void *data) {
            distance = length((*static_cast<std::vector<vec3> *>(data))[item] - p);
            return 0;
        };
        for (int n = 0; n < 1000; n++) {
            const vec3 p{at(random), at(random), at(random)};
            // A negative limit means none. The others run from 0 to 4 cells, and with 0 nothing
            // can be found.
            const double limit = n % 2 ? -1 : cell * (n % 5);
            int nearest = -1;
            // The comparison is strict, so an item exactly at the limit doesn't count. If nothing
            // is nearer, the distance given back is the limit itself.
            double wanted = limit < 0 ? INFINITY : limit;
            for (int i = 0; i < 300; i++) {
                if (length(points[i] - p) < wanted) {
                    wanted = length(points[i] - p);
                    nearest = i;
                }
            }
            // No valid answer equals these start values, so all three outputs must be written even
            // when nothing is found.
            int found = -1, item = -2;
            double distance = -1;
            ASSERT_EQ(grid3d_find_nearest(*grid, p, limit, found, item, distance, distance_to, &points), 0);
            ASSERT_EQ(item, nearest);
            ASSERT_EQ(found, nearest >= 0);
            // Exact equality is possible because the callback subtracts and measures in the same
            // way as the loop above.
            ASSERT_EQ(distance, wanted);
        }
        int found = 0, item = 0;
        double distance = 0;
        // Any failure of the callback should surface as -1, not as its own 7.
        const grid3d_distance fails = [](const vec3 &, int, double &, void *) { return 7; };
        EXPECT_EQ(grid3d_find_nearest(*grid, points[0], -1, found, item, distance, fails, nullptr), -1);
    }
}

TEST(grid, reports_exhausted_memory)
{
    every_allocation_fails_in_turn([] {
        const owned<grid3d> grid = grid3d_new({0, 0, 0}, {1, 1, 1}, 8, 0);
        if (!grid)
            return status_no_memory;
        // Each box fills the whole grid, so it enters all the cells and the entries need memory
        // repeatedly.
        for (int i = 0; i < 20; i++)
            TRY(grid3d_insert_box(*grid, {0, 0, 0}, {1, 1, 1}, i));
        return status_ok;
    });
}
