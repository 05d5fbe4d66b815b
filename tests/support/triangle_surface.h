// Surfaces as lists of points and triangles, the numbers of their corners from 1.
#pragma once

#include "foundation/status.h"
#include "foundation/vec.h"
#include "orvel_core.h"

#include <array>
#include <map>
#include <vector>

// Numbers go on from the points already there, so boxes and sheets can be added one after another
// to the same surface.
struct triangle_surface {
    std::vector<vec3> points;
    std::vector<std::array<int32_t, 3>> triangles;

    // A box whose sides are grids; with `inwards` it is a cavity.
    void add_box(const vec3 &low, const vec3 &high, int nx, int ny, int nz)
    {
        const int n[3] = {nx, ny, nz};
        // Keyed by grid position, so sides that meet share the points of their common edge: a box
        // of 1 x 1 x 1 cells has 8 points and 12 triangles. The map lasts for one call, so two
        // boxes share none.
        std::map<std::array<int, 3>, int32_t> numbers;
        const auto vertex = [&](const std::array<int, 3> &at) {
            const auto [found, added] = numbers.insert({at, static_cast<int32_t>(points.size()) + 1});
            if (added) {
                const vec3 d = high - low;
                points.push_back({low.x + d.x * at[0] / nx, low.y + d.y * at[1] / ny, low.z + d.z * at[2] / nz});
            }
            return found->second;
        };
        for (int axis = 0; axis < 3; axis++)
            for (const int level : {0, n[axis]}) {
                const int u = (axis + 1) % 3, v = (axis + 2) % 3;
                for (int i = 0; i < n[u]; i++)
                    for (int j = 0; j < n[v]; j++) {
                        std::array<int, 3> at[4];
                        for (int k = 0; k < 4; k++) {
                            at[k][axis] = level;
                            // k = 0 to 3 goes around the cell: (i, j), (i + 1, j), (i + 1, j + 1),
                            // (i, j + 1).
                            at[k][u] = i + (k == 1 || k == 2);
                            at[k][v] = j + (k > 1);
                        }
                        const int32_t a = vertex(at[0]), b = vertex(at[1]), c = vertex(at[2]), d = vertex(at[3]);
                        triangles.push_back({a, b, c});
                        triangles.push_back({a, c, d});
                    }
            }
    }

    // A parallelogram from `corner` along the sides p and q, on which p x q points up. Its points are its own.
    void add_sheet(const vec3 &corner, const vec3 &p, const vec3 &q, int n)
    {
        const int32_t first = static_cast<int32_t>(points.size()) + 1;
        for (int i = 0; i < (n + 1) * (n + 1); i++)
            points.push_back(corner + (i % (n + 1)) * p / n + (i / (n + 1)) * q / n);
        for (int i = 0; i < n * n; i++) {
            // Rows along p have n + 1 points but n cells. For n = 2, first = 1 and i = 3, a is 1 +
            // 3 + 1 = 5 and d is 8, which gives the triangles 5, 6, 9 and 5, 9, 8.
            const int32_t a = first + i / n * (n + 1) + i % n, d = a + n + 1;
            triangles.push_back({a, a + 1, d + 1});
            triangles.push_back({a, d + 1, d});
        }
    }

    int write(orvel_mesh *mesh) const
    {
        // The counts are set before the entries they make room for. Triangles already hold numbers
        // from 1 and go over unchanged.
        TRY(orvel_mesh_set_vertex_count(mesh, static_cast<int32_t>(points.size())));
        TRY(orvel_mesh_set_triangle_count(mesh, static_cast<int32_t>(triangles.size())));
        for (size_t i = 0; i < points.size(); i++)
            TRY(orvel_mesh_set_vertex_coordinates(mesh, static_cast<int32_t>(i) + 1, points[i].data()));
        for (size_t i = 0; i < triangles.size(); i++)
            TRY(orvel_mesh_set_triangle_vertices(mesh, static_cast<int32_t>(i) + 1, triangles[i].data()));
        return status_ok;
    }
};
