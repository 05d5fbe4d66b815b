// Sizes where the boundaries of a surface come close to each other.
#include "support/context_owner.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace
{

// A rectangle of n x m cells, each cut into two triangles.
orvel_mesh *rectangle(orvel_context *context, double width, double height, int n, int m)
{
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
    // Vertices are numbered row by row from 1, with n + 1 in a row; the remainder gives the column
    // and the quotient the row.
    for (int i = 0; i < (n + 1) * (m + 1); i++) {
        const double xyz[3] = {width * (i % (n + 1)) / n, height * (i / (n + 1)) / m, 0};
        EXPECT_EQ(orvel_mesh_set_vertex_coordinates(mesh, i + 1, xyz), 0);
    }
    for (int i = 0; i < n * m; i++) {
        // The corners of cell i run counterclockwise from its lower left. With n = 10, cell 12 is
        // in column 2 of row 1: a = 14, b = 15, c = 26, d = 25. Its triangles are numbers 25 and
        // 26.
        const int32_t a = i / n * (n + 1) + i % n + 1, b = a + 1, c = b + n + 1, d = c - 1;
        const int32_t lower[3] = {a, b, c}, upper[3] = {a, c, d};
        EXPECT_EQ(orvel_mesh_set_triangle_vertices(mesh, 2 * i + 1, lower), 0);
        EXPECT_EQ(orvel_mesh_set_triangle_vertices(mesh, 2 * i + 2, upper), 0);
    }
    return mesh;
}

double size_at(orvel_sizemap *map, int32_t vertex)
{
    // No real size is negative, so -1 shows that nothing was written.
    double size = -1;
    EXPECT_EQ(orvel_sizemap_iso_mesh_vertex_get_size(map, vertex, &size), 0);
    return size;
}

TEST(surface_proximity, finds_the_other_side_of_a_strip)
{
    // The strip is one cell high for n = 1 and 10 and six cells high for 60, so the other side is
    // found both across a single triangle and across several rows.
    for (const int n : {1, 10, 60}) {
        context_owner owner;
        orvel_mesh *mesh = rectangle(owner.context, 10, 1, n, std::max(1, n / 10));
        orvel_sizemap *map = orvel_proximity2D_compute_core(mesh, 2, 5, 0, 1e-6, -0.7);
        ASSERT_NE(map, nullptr);
        // Vertices 1 to n + 1 are the bottom side. The gap is 1 and the second argument is 2,
        // which gives size 2; the other tests pass 1 and expect the gap itself.
        for (int32_t v = 1; v <= n + 1; v++)
            EXPECT_NEAR(size_at(map, v), 2, 1e-12) << n << " " << v;
    }
}

// A quarter round of radius 1, however many rows of triangles show it.
TEST(surface_proximity, finds_the_other_side_of_a_fillet)
{
    for (const int rows : {1, 2, 20}) {
        context_owner owner;
        // The height is a quarter turn, so y can serve as the angle when the rectangle is bent.
        orvel_mesh *mesh = rectangle(owner.context, 10, std::acos(0), 10, rows);
        const int32_t count = 11 * (rows + 1);
        for (int32_t v = 1; v <= count; v++) {
            double xyz[3];
            ASSERT_EQ(orvel_mesh_get_vertex_coordinates(mesh, v, xyz), 0);
            // The side at angle 0 goes to y = 0, z = 1 and the one at a quarter turn to y = 1, z =
            // 0. The straight distance between them is the square root of 2, whatever the number
            // of rows.
            const double bent[3] = {xyz[0], std::sin(xyz[1]), std::cos(xyz[1])};
            ASSERT_EQ(orvel_mesh_set_vertex_coordinates(mesh, v, bent), 0);
        }
        orvel_sizemap *map = orvel_proximity2D_compute_core(mesh, 1, 5, 0, 1e-6, -0.7);
        for (int32_t v = 1; v <= 11; v++) {
            EXPECT_NEAR(size_at(map, v), std::sqrt(2), 1e-12) << rows << " " << v;
            // Runs backwards through the last row: with one row of cells the count is 22, and v =
            // 1 to 11 gives 22 down to 12.
            EXPECT_NEAR(size_at(map, count + 1 - v), std::sqrt(2), 1e-12) << rows << " " << v;
        }
    }
}

TEST(surface_proximity, stretches_metrics_along_the_gap)
{
    context_owner owner;
    orvel_mesh *mesh = rectangle(owner.context, 10, 0.1, 10, 1);
    orvel_sizemap *map = orvel_proximity2D_compute_core(mesh, 1, 5, 1, 1e-6, -0.7);
    double metric[6];
    ASSERT_EQ(orvel_sizemap_aniso_mesh_vertex_get_metric(map, 5, metric), 0);
    // The diagonal of the matrix is at indices 0, 2 and 5.
    const double expected[6] = {0.04, 0, 100, 0, 0, 0.04}; // 1 / size^2: 5 along x and z, 0.1 along y
    for (int k = 0; k < 6; k++)
        EXPECT_NEAR(metric[k], expected[k], 1e-9) << k;
}

// A line that the mesh lists is a boundary, and so is the border between two tags.
TEST(surface_proximity, sees_lines_and_tags)
{
    const std::function<void(orvel_mesh *)> boundaries[] = {
        [](orvel_mesh *mesh) {
            for (int32_t i = 1; i <= 10; i++) {
                // Joins vertices 12 to 22, the second row, into a line at y = 0.1.
                const int32_t ends[2] = {11 + i, 12 + i};
                ASSERT_EQ(orvel_mesh_set_edge_vertices(mesh, i, ends), 0);
            }
        },
        [](orvel_mesh *mesh) {
            // Triangles 1 to 20 are the lowest row of cells, so the border between the tags is the
            // same line at y = 0.1.
            for (int32_t t = 1; t <= 20; t++)
                ASSERT_EQ(orvel_mesh_set_triangle_tag(mesh, t, 3), 0);
        },
    };
    for (const auto &mark : boundaries) {
        context_owner owner;
        orvel_mesh *mesh = rectangle(owner.context, 1, 1, 10, 10);
        mark(mesh);
        orvel_sizemap *map = orvel_proximity2D_compute_core(mesh, 1, 5, 0, 1e-6, -0.7);
        EXPECT_NEAR(size_at(map, 5), 0.1, 1e-12);           // below the line
        // Vertex 16 has a side 0.1 below and another 0.9 above; the nearer one counts.
        EXPECT_NEAR(size_at(map, 16), 0.1, 1e-12);          // on it
        EXPECT_NEAR(size_at(map, 11 * 10 + 5), 0.9, 1e-12); // at the far side
        // Vertex 60 is in the middle of the upper part and on no boundary, so it gets no size.
        EXPECT_EQ(size_at(map, 11 * 5 + 5), 0) << "inside";
    }
}

} // namespace
