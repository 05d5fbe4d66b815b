// The 10 x 10 square face with edges cut by hand and a mesh of n x n cells, as a pass would have left it.
#pragma once

#include "sizing/size_background.h"
#include "support/sizing_run.h"

#include <random>

// The order matters: mesh() cuts the curves, gathers their points and adds the elements, and only
// then has make_background() something to build on.
struct meshed_square : sizing_run {
    // The fixed seed gives each new object the same sequence, so jitter and starting corners
    // repeat from run to run.
    std::mt19937 random{1};

    meshed_square() : sizing_run(model_square) {}

    dcm_face &face() { return model().faces[0]; }

    // Starts a face mesh from the points of the edges.
    void gather()
    {
        dcm_face &f = face();
        // Dropping the old mesh, points and corner map makes vertex numbers start again at 1,
        // since `local` below comes from the length of `points`.
        f.mesh = owned<dcm_face_mesh>::make();
        f.points.clear();
        f.uv_extremity_map = {};
        ASSERT_EQ(hash_resize(f.uv_extremity_map, 8, 8), 0);
        ASSERT_EQ(hash_resize(f.mesh->segment_edge, 100, 100), 0);
        for (int e = 0; e < f.edges.count; e++) {
            dcm_edge &edge = f.edges[e];
            const int last = edge.points.count - 1;
            edge.discretization.local_vertices.clear();
            // Local vertices are indexed from 1, so points 0 to `last` need the slots 1 to last +
            // 1.
            ASSERT_EQ(edge.discretization.local_vertices.resize(last + 2), 0);
            for (int k = 0, previous = 0; k <= last; k++) {
                const int extremity = k == 0 ? edge.uv_extremities[0] : k == last ? edge.uv_extremities[1] : 0;
                // Edges that meet in a corner must share its vertex. If the first edge made
                // vertices 1, 2 and 3 and the next one starts where it ended, that one finds 3
                // here and goes on with 4.
                const int *known = extremity ? hash_value(f.uv_extremity_map, extremity) : nullptr;
                const int local = known ? *known : f.points.count + 1;
                if (!known) {
                    add_vertex(edge.points[k], edge.discretization.points[k].uv);
                    f.mesh->boundary_point_count++;
                    ASSERT_EQ(f.mesh->trace.append({e + 1, k + 1, extremity}), 0);
                    edge.discretization.local_vertices[k + 1] = local;
                    if (extremity) {
                        ASSERT_GT(hash_set(f.uv_extremity_map, extremity, local), 0);
                    }
                }
                if (k > 0) {
                    ASSERT_GT(hash_set(f.mesh->segment_edge, {previous, local}, e + 1), 0);
                }
                previous = local;
            }
        }
    }

    // Point and uv are appended together so that entry v - 1 of both belongs to vertex v.
    void add_vertex(int point, const vec2 &uv)
    {
        ASSERT_EQ(face().points.append(point), 0);
        ASSERT_EQ(face().mesh->uv.append(uv), 0);
        face().mesh->vertex_count++;
    }

    // Meshes the face: n x n cells, each a quadrangle that starts at any corner or two triangles, with inner vertices
    // moved by up to `jitter` of a cell; then the triangles between the square and the box [-5, 15]^2. region(i, j)
    // is that of a cell.
    template <class function> void mesh(int n, bool quadrangles, double jitter, function &&region)
    {
        for (const dcm_curve_spec &curve : model().curve_specs)
            ASSERT_EQ(cut_curve(model(), curve, n), 0);
        gather();
        dcm_face_mesh &m = *face().mesh;
        const double h = 10.0 / n;
        std::uniform_real_distribution<double> move(-jitter * h, jitter * h);
        std::vector<int> grid((n + 1) * (n + 1));
        // The edge points find their place in the grid by their uv. With n = 5 and h = 2 the
        // vertex at (4, 10) goes to 2 * 6 + 5 = 17.
        for (int v = 1; v <= m.vertex_count; v++)
            grid[std::lround(m.uv[v - 1].x / h) * (n + 1) + std::lround(m.uv[v - 1].y / h)] = v;
        for (int i = 1; i < n; i++)
            for (int j = 1; j < n; j++) {
                const vec2 uv{i * h + move(random), j * h + move(random)};
                const int point = model().point_count();
                ASSERT_EQ(dcm_points_resize(model(), point + 1), 0);
                model().xyz[point] = {uv.x, uv.y, 0};
                add_vertex(point, uv);
                grid[i * (n + 1) + j] = m.vertex_count;
            }
        // The box corners get a uv but no model point and no share in vertex_count: they are the
        // four numbers after it. All real vertices must therefore be added before them.
        for (const vec2 &corner : {vec2{-5, -5}, vec2{15, -5}, vec2{15, 15}, vec2{-5, 15}})
            ASSERT_EQ(m.uv.append(corner), 0);

        // The cells of the face go first and face_element_count is taken between the passes, so it
        // divides them from the support elements.
        for (const bool outside : {false, true}) {
            for (int i = 0; i < n; i++)
                for (int j = 0; j < n; j++) {
                    // The draw comes before the skip below, so the sequence does not depend on
                    // what region() answers.
                    const int r = region(i, j), at = i * (n + 1) + j, turn = static_cast<int>(random() % 4);
                    const int loop[4] = {grid[at], grid[at + n + 1], grid[at + n + 2], grid[at + 1]};
                    // Turning the loop keeps it counter-clockwise. For triangles it also picks the
                    // diagonal, which runs from corner(0) to corner(2).
                    const auto corner = [&](int k) { return loop[(k + turn) % 4]; };
                    if ((r == dcm_region_support) != outside)
                        continue;
                    if (quadrangles)
                        add_element({4, {corner(0), corner(1), corner(2), corner(3)}, r});
                    else
                        for (const int k : {1, 2})
                            add_element({3, {corner(0), corner(k), corner(k + 1), 0}, r});
                }
            if (!outside)
                m.face_element_count = m.elements.count;
        }
        const int box = m.vertex_count + 1;
        const int corners[5] = {grid[0], grid[n * (n + 1)], grid[n * (n + 1) + n], grid[n], grid[0]};
        const int steps[4] = {n + 1, 1, -(n + 1), -1};
        // `at` walks round the square and ends at grid[0] again. Each side gives n triangles with
        // its own box corner and one that bridges to the next box corner, so n = 2 makes 8 + 4 =
        // 12.
        for (int side = 0, at = 0; side < 4; side++) {
            for (int k = 0; k < n; k++, at += steps[side])
                add_element({3, {box + side, grid[at + steps[side]], grid[at], 0}, dcm_region_support});
            add_element({3, {box + side, box + (side + 1) % 4, corners[side + 1], 0}, dcm_region_support});
        }
    }

    void mesh(int n, bool quadrangles = false, double jitter = 0.2)
    {
        mesh(n, quadrangles, jitter, [](int, int) { return dcm_region_inside; });
    }

    void add_element(const dcm_element &element) { ASSERT_EQ(face().mesh->elements.append(element), 0); }

    // The face's mesh becomes its background mesh, with a located size field.
    size_background_mesh &make_background()
    {
        vec2 min, max;
        EXPECT_EQ(size_background_mesh_build(face()), 0);
        EXPECT_EQ(size_background_locator_build(*face().background, min, max), 0);
        return *face().background;
    }
};
