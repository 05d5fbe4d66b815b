// The working mesh of a face: its edge list, neighbours, compaction, stamps, and grids that are imported into it.
#include "facemesh/quality.h"

#include "support/mesh2d_check.h"

#include <gtest/gtest.h>

#include <cmath>

// Exercises the data structure under a face's mesh without any mesh generator on top. Most tests
// build a small domain from a ring of points, run boundary_mesh on it, add inner points with
// insert_point, and then damage or rearrange the result and compare it with what is expected. Ids
// of points, triangles and boundary edges count from 1, so that 0 can mean none. An empty text
// from check_mesh2d means that it found the mesh consistent. The domains get their size through a
// pointer to this one shared value.
static double unit_size = 1;

TEST(mesh2d, boundary_edges_are_unordered_pairs)
{
    mesh2d_boundary_edges list;
    for (int i = 1; i <= 1000; i++) {
        int id = 0;
        ASSERT_EQ(mesh2d_add_boundary_edge(list, {{i, i + 1}, 7 * i}, id), 0);
        EXPECT_EQ(id, i);
        // The same edge with its ends the other way round must give the old id and leave the first
        // reference alone. For i = 3, {3, 4} is stored as edge 3 with reference 21, and {4, 3}
        // with -1 finds edge 3, which still says 21 below.
        ASSERT_EQ(mesh2d_add_boundary_edge(list, {{i + 1, i}, -1}, id), 0);
        EXPECT_EQ(id, i);
    }
    EXPECT_EQ(list.count(), 1000);
    for (int i = 1; i <= 1000; i++)
        EXPECT_EQ(list[mesh2d_find_boundary_edge(list, i + 1, i)].reference, 7 * i);
    // Points 1 and 3 both occur in the list, but no edge joins them, hence the 0.
    EXPECT_EQ(mesh2d_find_boundary_edge(list, 1, 3), 0);
}

TEST(mesh2d, neighbours_are_found_again)
{
    const owned<mesh2d> mesh = make_domain({ring({0, 0}, 1, 50)}, &unit_size);
    ASSERT_EQ(boundary_mesh(*mesh), 0);
    buffer<mesh2d_triangle> before;
    ASSERT_EQ(before.copy_from(mesh->triangles), 0);
    mesh->flags &= ~mesh2d_neighbours_valid;
    ASSERT_EQ(mesh2d_build_neighbours(*mesh), 0);
    for (int t = 1; t <= mesh->triangle_count; t++)
        if (is_live(mesh->triangles[t])) {
            // The order within a triangle counts too, since neighbour k belongs to edge k.
            EXPECT_TRUE(std::equal(before[t].neighbours, before[t].neighbours + 3, mesh->triangles[t].neighbours));
        }
    EXPECT_EQ(check_mesh2d(*mesh), "");

    // v points into the triangle array, so it is taken after the reserve, which may move that
    // array.
    ASSERT_EQ(mesh2d_reserve(*mesh, 0, 1), 0);
    const int *v = mesh->triangles[mesh->triangle_count].vertices;
    mesh2d_add_triangle(*mesh, v[0], v[1], 1); // a third triangle at the edge
    mesh->flags &= ~mesh2d_neighbours_valid;
    // An edge has room for two triangles. The build has to fail on a third and leave the flag
    // clear, so that nobody goes by neighbours that are half built.
    EXPECT_EQ(mesh2d_build_neighbours(*mesh), -1);
    EXPECT_FALSE(mesh->flags & mesh2d_neighbours_valid);
}

// Everything that is kept of a point or triangle follows it, whatever went before it.
TEST(mesh2d, compaction_moves_every_array)
{
    const owned<mesh2d> mesh = make_domain({ring({0, 0}, 1, 12)}, &unit_size);
    ASSERT_EQ(boundary_mesh(*mesh), 0);
    mesh->base_point_count = mesh->point_count;
    // A 3 x 3 grid of inner points, each pushed 0.01 further along x than the one before: i = 4
    // lands at (0.04, 0).
    for (int i = 0; i < 9; i++)
        ASSERT_EQ(insert_point(*mesh, {-0.4 + 0.4 * (i % 3) + 0.01 * i, -0.4 + 0.4 * (i / 3)}), 0);
    int id = 0, stamp = 0, done = 0;
    // The unused point gets id 26, after 16 points of box and ring and the nine of the grid. The
    // next one becomes 27, so compaction has to close a gap below a point in use.
    ASSERT_EQ(mesh2d_add_point(*mesh, {1, 2}, {}, id), 0); // never inserted
    ASSERT_EQ(insert_point(*mesh, {0.2, 0.21}), 0);
    ASSERT_EQ(mesh2d_alloc_quality_arrays(*mesh), 0);
    ASSERT_EQ(mesh2d_next_colour(*mesh), 0);
    ASSERT_EQ(mesh2d_next_point_stamp(*mesh, stamp), 0);
    // A collapse may be declined, which leaves done at 0, so other corners and then other vertices
    // are tried until one succeeds. The loops stop at once after that, because the ball describes
    // triangles that the collapse has changed.
    for (int p = mesh->base_point_count + 3; !done && p < id; p++) {
        buffer<int> ball;
        ASSERT_EQ(mesh2d_vertex_ball(*mesh, p, ball), 0);
        for (int v : mesh->triangles[ball[0]].vertices)
            if (v != p && !done) {
                ASSERT_EQ(mesh2d_collapse_vertex(*mesh, p, v, &ball, 0, done), 0);
            }
    }
    ASSERT_EQ(done, 1);
    EXPECT_EQ(check_mesh2d(*mesh), "");

    mesh->flags |= mesh2d_anisotropic;
    // This asks for no further room. It comes after the flag because an anisotropic mesh keeps
    // more for each point, such as the size_metrics filled below.
    ASSERT_EQ(mesh2d_reserve(*mesh, 0, 0), 0);

    // Every value says whose it is.
    const auto point_name = [&](int p) { return static_cast<float>(mesh->points[p].uv.x + 3 * mesh->points[p].uv.y); };
    // Names derive from positions and not from ids, so they outlast the renumbering: a point with
    // uv (1, 2) is called 7. The weights 1, 2 and 4 make a triangle's name depend on the order of
    // its corners as well.
    const auto triangle_name = [&](int t) {
        const int *v = mesh->triangles[t].vertices;
        return point_name(v[0]) + 2 * point_name(v[1]) + 4 * point_name(v[2]);
    };
    for (int p = 1; p <= mesh->point_count; p++) {
        mesh->metrics[p].m11 = mesh->points[p].size.size = mesh->size_metrics[p].weight = point_name(p);
        mesh->point_changed[p] = mesh->point_stamps[p] = static_cast<int>(point_name(p));
    }
    for (int t = 1; t <= mesh->triangle_count; t++) {
        mesh->shapes[t].quality = triangle_name(t);
        mesh->colours[t] = static_cast<uint16_t>(triangle_name(t));
        // Two bits of the name are kept, here and in the comparison below.
        mesh->triangles[t].mark = static_cast<int>(triangle_name(t)) & 3;
    }
    const int points = mesh->point_count;
    ASSERT_EQ(mesh2d_compact(*mesh), 0);
    // The point that was never inserted and the collapsed one are gone.
    EXPECT_EQ(mesh->point_count, points - 2);
    EXPECT_EQ(mesh->base_point_count, 16);
    // Euler's formula for a triangulated region with n points, h of them on its outline, gives 2n
    // - 2 - h triangles. The outline is the box with its 4 corners, so 25 points make 44.
    EXPECT_EQ(mesh->triangle_count, 2 * mesh->point_count - 2 - 4);
    EXPECT_EQ(check_mesh2d(*mesh), "");
    for (int p = 1; p <= mesh->point_count; p++) {
        // Worked out afresh from the point now at this id. It matches the stored values only if
        // each array was moved in step with the points.
        const float name = point_name(p);
        EXPECT_EQ(mesh->metrics[p].m11, name);
        EXPECT_EQ(mesh->points[p].size.size, name);
        EXPECT_EQ(mesh->size_metrics[p].weight, name);
        EXPECT_EQ(mesh->point_changed[p], static_cast<int>(name));
        EXPECT_EQ(mesh->point_stamps[p], static_cast<int>(name));
    }
    for (int t = 1; t <= mesh->triangle_count; t++) {
        const float name = triangle_name(t);
        EXPECT_EQ(mesh->shapes[t].quality, name);
        EXPECT_EQ(mesh->colours[t], static_cast<uint16_t>(name));
        EXPECT_EQ(mesh->triangles[t].mark, static_cast<int>(name) & 3);
    }
}

TEST(mesh2d, colours_and_stamps_start_again)
{
    const owned<mesh2d> mesh = make_domain({ring({0, 0}, 1, 5)}, &unit_size);
    ASSERT_EQ(mesh2d_next_colour(*mesh), 0);
    EXPECT_EQ(mesh->colour, 1);
    // A mark left over from an earlier colour. If it outlived the restart, it would count as set
    // once the counter came to 5 again.
    mesh->colours[2] = 5;
    mesh->colour = 65000;
    EXPECT_EQ(mesh2d_colour_counter(*mesh), 65001);
    // The counter goes from 65001 back to 1 and clears the old colours on the way.
    EXPECT_EQ(mesh2d_colour_counter(*mesh), 1);
    EXPECT_EQ(mesh->colours[2], 0);
    mesh->triangles[1].stamp = 3;
    // Visit stamps start again in the same manner, well before an int overflows at 2147483647. The
    // 3 in triangle 1 has to be wiped for the same reason as the colour above.
    mesh->stamp = 2000000001;
    EXPECT_EQ(mesh2d_next_visit_stamp(*mesh), 1);
    EXPECT_EQ(mesh->triangles[1].stamp, 0);
}

TEST(mesh2d, vertices_move_within_their_ball)
{
    const owned<mesh2d> mesh = make_domain({ring({0, 0}, 1, 6)}, &unit_size);
    ASSERT_EQ(boundary_mesh(*mesh), 0);
    ASSERT_EQ(insert_point(*mesh, {0, 0}), 0);
    const int p = mesh->point_count;
    buffer<int> ball;
    ASSERT_EQ(mesh2d_vertex_ball(*mesh, p, ball), 0);
    EXPECT_EQ(ball.count, 6);
    for (int i = 0; i < 6; i++) { // counter-clockwise: each shares the vertex before p with the next
        const mesh2d_triangle &t = mesh->triangles[ball[i]], &next = mesh->triangles[ball[(i + 1) % 6]];
        EXPECT_EQ(t.vertices[previous_corner(corner_of(t, p))], next.vertices[next_corner(corner_of(next, p))]);
    }
    // The sides of a hexagon of radius 1 are cos 30° = 0.866 from its middle, so 0.9 straight
    // across a side is already outside, and 1.2 is beyond even the corners.
    const struct {
        vec2 uv;
        int ok;
    } cases[] = {{{0.3, 0.2}, 1}, {{0, 0.9}, 0}, {{1.2, 0}, 0}};
    for (const auto &c : cases) {
        // Neither answer is -1, so a check that returns 0 without giving an answer is noticed.
        int ok = -1;
        ASSERT_EQ(mesh2d_check_vertex_move(*mesh, p, to_normalised(*mesh, c.uv), ball, ok), 0);
        EXPECT_EQ(ok, c.ok);
        ASSERT_EQ(mesh2d_check_vertex_move_strict(*mesh, p, to_normalised(*mesh, c.uv), ball, ok), 0);
        EXPECT_EQ(ok, c.ok);
    }
    EXPECT_EQ(mesh2d_vertex_ball(*mesh, 1, ball), -1); // a corner of the box has an open fan
}

// A grid of 2 x 1 cells, one cut in triangles, given counter-clockwise and clockwise.
TEST(mesh2d, imports_a_structured_grid)
{
    orvel_context *context = orvel_context_new();
    for (bool clockwise : {false, true}) {
        orvel_mesh *grid = orvel_mesh_new_in_memory(context);
        const double places[7][3] = {{0, 0}, {1, 0}, {2, 0}, {2, 1}, {1, 1}, {0, 1}, {0.5, 0.5}};
        ASSERT_EQ(orvel_mesh_set_vertex_count(grid, 7), 0);
        for (int i = 0; i < 7; i++)
            ASSERT_EQ(orvel_mesh_set_vertex_coordinates(grid, i + 1, places[i]), 0);
        // Vertices count from 1, and vertex 7 is the middle of the cell that is cut. Swapping two
        // opposite corners of the quadrangle, or two corners of a triangle, reverses its
        // direction: {2, 3, 4, 5} becomes {4, 3, 2, 5}.
        int32_t quad[4] = {2, 3, 4, 5}, triangles[4][3] = {{1, 2, 7}, {2, 5, 7}, {5, 6, 7}, {6, 1, 7}};
        ASSERT_EQ(orvel_mesh_set_quadrangle_count(grid, 1), 0);
        ASSERT_EQ(orvel_mesh_set_triangle_count(grid, 4), 0);
        if (clockwise)
            std::swap(quad[0], quad[2]);
        ASSERT_EQ(orvel_mesh_set_quadrangle_vertices(grid, 1, quad), 0);
        for (int i = 0; i < 4; i++) {
            if (clockwise)
                std::swap(triangles[i][0], triangles[i][1]);
            ASSERT_EQ(orvel_mesh_set_triangle_vertices(grid, i + 1, triangles[i]), 0);
        }

        // The loop runs through the places of grid vertices 1 to 6, so the grid's border and the
        // boundary of the domain coincide.
        const owned<mesh2d> mesh = make_domain({{{{0, 0}, {1, 0}, {2, 0}, {2, 1}, {1, 1}, {0, 1}}}}, &unit_size);
        // No grid has been set yet, which is an error and not an empty import.
        EXPECT_EQ(mesh2d_import_mesh(*mesh), -1);
        ASSERT_EQ(boundary_mesh(*mesh), 0);
        mesh->imported_mesh = grid;
        ASSERT_EQ(mesh2d_import_mesh(*mesh), 0);
        EXPECT_EQ(check_mesh2d(*mesh), "");
        EXPECT_NEAR(domain_area(*mesh), 2, 1e-12);
        // Four corners of the box, six points of the loop and the middle of the cut cell. Grid
        // vertices on the border are matched with points that exist already, so 11 is the one new
        // point.
        EXPECT_EQ(mesh->point_count, 11);
        EXPECT_EQ(mesh->base_point_count, 10);
        EXPECT_NEAR(mesh->points[11].xyz.x, 0.5, 1e-12);

        ASSERT_EQ(mesh2d_build_quad_list(*mesh), 0);
        // Counts entries of kind 0 by their number of corners, 3 or 4, which is why there are five
        // places.
        int inside[5] = {};
        for (const mesh2d_quad_entry &entry : mesh->quads->entries)
            inside[entry.count] += entry.kind == 0;
        EXPECT_EQ(inside[3], 4);
        EXPECT_EQ(inside[4], 1);
        // With this set the uncut cell must come out as triangles too, and the list has as many of
        // them as the mesh.
        mesh->generate_rectangle_triangles = 1;
        ASSERT_EQ(mesh2d_build_quad_list(*mesh), 0);
        EXPECT_EQ(mesh->quads->quadrangle_count, 0);
        EXPECT_EQ(mesh->quads->triangle_count, mesh->triangle_count);
        // The mesh was handed a plain pointer, and deleting the grid stays the task of the test.
        orvel_mesh_delete(grid);
    }
    orvel_context_delete(context);
}
