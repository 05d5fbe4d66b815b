// The grid of curves and wires: what passes by a point is in its cell.
#include "kordo/xyztopo/proximity_grid.h"

#include "support/allocation.h"
#include "support/kordo_models.h"

#include <random>

namespace
{

vec3 random_point(std::mt19937 &random, double size)
{
    std::uniform_real_distribution<double> within(0, size);
    return {within(random), within(random), within(random)};
}

// Each line in a plane of its own, through random points.
void add_random_lines(kordo_fixture &f, int count, double size)
{
    std::mt19937 random(7);
    for (int i = 0; i < count; i++) {
        // The corners o, a and b are the images of (0, 0), (1, 0) and (0, 1), so the one curve of
        // the face runs from o by a to b in two segments.
        const vec3 o = random_point(random, size), a = random_point(random, size), b = random_point(random, size);
        add_kordo_face(f, {.o = o, .x = a - o, .y = b - o}, {{{0, 0}, {1, 0}, {0, 1}}});
    }
}

} // namespace

TEST(proximity_grid, a_cell_lists_all_that_passes_within_the_tolerance)
{
    for (const double size : {1e-3, 1.0, 1e5}) {
        kordo_fixture f;
        add_random_lines(f, 300, size);
        number_kordo_model(f);
        kordo_model &m = f.model;
        m.process->options.sewing_tolerance.absolute = 0;
        m.process->options.sewing_tolerance_discrete.absolute = 0.01 * size;
        std::mt19937 random(1);
        // The farthest shift is 0.57 on all three axes, and 0.57 times the root of 3 is 0.987,
        // just below 1.
        std::uniform_real_distribution<double> part(0, 1), shift(-0.57, 0.57); // no farther in all than the tolerance
        for (const kordo_face *face : m.faces) {
            const kordo_curve &curve = *face->curves[0];
            for (int k = 0; k < 200; k++) {
                // Even k takes the segment from sample 0 to 1, odd k the one from 1 to 2.
                const curve_sample *s = &curve.samples[k % 2];
                const vec3 p = s[0].xyz + part(random) * (s[1].xyz - s[0].xyz) +
                               0.01 * size * vec3{shift(random), shift(random), shift(random)};
                // The test does not build the grid itself; it has to be there once the cell is
                // returned, as the next check reads it.
                const int cell = kordo_proximity_grid_cell_of_point(m, p);
                ASSERT_GE(cell, 0);
                ASSERT_TRUE(hash_find(m.grid_cells[cell], curve.xyz_edge_id)) << "size " << size;
                // The relation is kept on both sides: the cell lists the edge, and the curve lists
                // the cell.
                ASSERT_TRUE(hash_find(curve.cells, cell));
            }
        }
    }
}

TEST(proximity_grid, flat_models_have_cells_of_their_size)
{
    struct {
        vec2 size;
        // The large square gets a single layer of cells, the two smaller ones as many layers as
        // columns, and a model without extent one cell.
        int nx, ny, nz;
    } const cases[] = {{{1e5, 1e5}, 798, 798, 1}, {{1, 1}, 37, 37, 37}, {{1e-3, 1e-3}, 37, 37, 37}, {{0, 0}, 1, 1, 1}};
    for (const auto &[size, nx, ny, nz] : cases) {
        kordo_fixture f;
        add_kordo_face(f, {}, kordo_rectangle({0, 0}, size));
        number_kordo_model(f);
        ASSERT_EQ(kordo_proximity_grid_build(f.model), 0);
        EXPECT_EQ(f.model.grid_nx, nx);
        EXPECT_EQ(f.model.grid_ny, ny);
        EXPECT_EQ(f.model.grid_nz, nz);
        // Points far outside and undefined ones must still give a valid index. Converting such
        // values to int unchecked would be undefined behaviour.
        for (const vec3 &p : {vec3{-1e300, 0, 0}, vec3{1e300, 1e300, 1e300}, vec3{NAN, NAN, NAN}}) {
            const int cell = kordo_proximity_grid_cell_of_point(f.model, p);
            EXPECT_TRUE(cell >= 0 && cell < nx * ny * nz);
        }
    }
}

TEST(proximity_grid, stands_complete_or_not_at_all)
{
    kordo_fixture f;
    // All 40 curves are points at the origin, so the table of that cell is enlarged during the
    // build, and an allocation can fail halfway.
    add_kordo_face(f, {}, std::vector<kordo_polyline>(40, {{0, 0}, {0, 0}})); // one cell, which has to grow
    number_kordo_model(f);
    every_allocation_fails_in_turn([&f] {
        // Each run starts from nothing; otherwise a grid left by an earlier run could hide a
        // failure.
        f.model.grid_cells = {};
        const int status = kordo_proximity_grid_build(f.model);
        EXPECT_EQ(f.model.grid_cells.empty(), status != 0);
        return status;
    });
}
