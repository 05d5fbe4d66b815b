/*
 * Makes small meshes as plain lists and hands them to the core library. The generators fill only
 * the vertices and triangles, with vertex numbers that count from 1 as the library expects, so
 * make() passes the numbers on unchanged. A test can alter or extend the lists before it calls
 * make(), which reads them without changing them.
 */
#include "support/input_mesh.h"

#include <gtest/gtest.h>

#include <map>

orvel_mesh *input_mesh::make(orvel_context *context) const
{
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
    const auto count = [](const auto &list) { return static_cast<int32_t>(list.size()); };
    // Any nonzero status sticks in `failed`, so the one check at the end covers every call.
    int failed = !mesh;
    failed |= orvel_mesh_set_vertex_count(mesh, count(vertices));
    failed |= orvel_mesh_set_triangle_count(mesh, count(triangles));
    failed |= orvel_mesh_set_quadrangle_count(mesh, count(quadrangles));
    failed |= orvel_mesh_set_edge_count(mesh, count(edges));
    for (int32_t i = 0; i < count(vertices); i++)
        failed |= orvel_mesh_set_vertex_coordinates(mesh, i + 1, vertices[i].data());
    for (int32_t i = 0; i < count(triangles); i++)
        failed |= orvel_mesh_set_triangle_vertices(mesh, i + 1, triangles[i].data());
    // This loop and the next go by the length of their own list, so a mesh without tags or nodes
    // just leaves them empty.
    for (int32_t i = 0; i < count(triangle_tags); i++)
        failed |= orvel_mesh_set_triangle_tag(mesh, i + 1, triangle_tags[i]);
    for (int32_t i = 0; i < count(triangle_nodes); i++)
        failed |= orvel_mesh_set_triangle_extra_vertices(mesh, i + 1, 2003, triangle_nodes[i].data());
    for (int32_t i = 0; i < count(quadrangles); i++)
        failed |= orvel_mesh_set_quadrangle_vertices(mesh, i + 1, quadrangles[i].data());
    for (int32_t i = 0; i < count(edges); i++) {
        const int32_t ends[2] = {edges[i].a, edges[i].b};
        failed |= orvel_mesh_set_edge_vertices(mesh, i + 1, ends);
        failed |= orvel_mesh_set_edge_tag(mesh, i + 1, edges[i].tag);
        failed |= orvel_mesh_set_edge_required_property(mesh, i + 1, edges[i].required);
        failed |= orvel_mesh_set_edge_ridge_property(mesh, i + 1, edges[i].ridge);
    }
    EXPECT_EQ(failed, 0);
    return mesh;
}

void input_mesh::add(const input_mesh &other)
{
    // As numbers start at 1, the old size is the whole shift: after 8 vertices, vertex 1 of the
    // other mesh becomes 9. Its quadrangles, edges, tags and nodes are not taken over.
    const int32_t offset = static_cast<int32_t>(vertices.size());
    vertices.insert(vertices.end(), other.vertices.begin(), other.vertices.end());
    for (const auto &t : other.triangles)
        triangles.push_back({t[0] + offset, t[1] + offset, t[2] + offset});
}

input_mesh input_cube()
{
    input_mesh cube;
    // The bits of i are x, y and z from the lowest up, so vertex 6, with i = 5, lies at (1, 0, 1).
    for (int i = 0; i < 8; i++)
        cube.vertices.push_back({double(i & 1), double(i >> 1 & 1), double(i >> 2)});
    cube.triangles = {{1, 3, 4}, {1, 4, 2}, {5, 6, 8}, {5, 8, 7}, {1, 2, 6}, {1, 6, 5},
                      {3, 7, 8}, {3, 8, 4}, {1, 5, 7}, {1, 7, 3}, {2, 4, 8}, {2, 8, 6}};
    return cube;
}

input_mesh input_sheet(int m, int n)
{
    input_mesh sheet;
    for (int j = 0; j <= n; j++)
        for (int i = 0; i <= m; i++)
            sheet.vertices.push_back({double(i), double(j), 0});
    for (int j = 0; j < n; j++)
        for (int i = 0; i < m; i++) {
            // The corners run counter-clockwise from the lowest x and y. With m = 2, the square at
            // i = 1, j = 0 has a = 2, b = 3, c = 6 and d = 5, and is cut from a to c.
            const int32_t a = j * (m + 1) + i + 1, b = a + 1, d = a + m + 1, c = d + 1;
            sheet.triangles.push_back({a, b, c});
            sheet.triangles.push_back({a, c, d});
        }
    return sheet;
}

input_mesh input_sphere(int n)
{
    input_mesh sphere;
    // Whole numbers compare exactly, so octants that meet share the vertices on their common
    // border. For n = 2 this leaves 18 vertices for 32 triangles.
    std::map<std::array<int, 3>, int32_t> numbers; // by place on an octahedron with corners at distance n
    const auto number = [&](const std::array<int, 3> &at) {
        const auto [found, is_new] = numbers.try_emplace(at, static_cast<int32_t>(numbers.size()) + 1);
        const vec3 p{double(at[0]), double(at[1]), double(at[2])};
        if (is_new)
            sphere.vertices.push_back(p / length(p));
        return found->second;
    };
    for (int octant = 0; octant < 8; octant++) {
        const int x = octant & 1 ? -1 : 1, y = octant & 2 ? -1 : 1, z = octant & 4 ? -1 : 1;
        const auto add = [&](std::array<int, 3> a, std::array<int, 3> b, std::array<int, 3> c) {
            // An octant mirrored an odd number of times would have its triangles inside out, and
            // exchanging two corners turns them back.
            if (x * y * z < 0)
                std::swap(b, c);
            sphere.triangles.push_back({number(a), number(b), number(c)});
        };
        const auto at = [&](int i, int j) { return std::array<int, 3>{x * (n - i - j), y * i, z * j}; };
        for (int i = 0; i < n; i++)
            for (int j = 0; i + j < n; j++) {
                add(at(i, j), at(i + 1, j), at(i, j + 1));
                // The last triangle of each row has no upside-down neighbour, which makes n^2
                // triangles in an octant.
                if (i + j + 1 < n)
                    add(at(i + 1, j), at(i + 1, j + 1), at(i, j + 1));
            }
    }
    return sphere;
}
