// Small meshes of free triangles and quadrangles, given element by element, to try the quadrangle operators on.
#pragma once

#include "facemesh/quadrangles/quad_optimise.h"
#include "facemesh/triangles/boundary.h"
#include "support/mesh2d_check.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>
#include <vector>

// Three corners or four, as places in the patch's points, counter-clockwise; the diagonal of a quadrangle runs from its
// first corner to the third.
using patch_element = std::vector<int>;
using element_set = std::set<std::set<int>>;

struct quad_patch {
    std::vector<vec2> points; // the outline first, counter-clockwise
    int outline;
    std::vector<patch_element> elements;
    int fixed = 0;                // points that never move, the outline when it's 0
    std::vector<int> locked = {}; // elements with the mark of a locked quadrangle
};

inline quad_patch mirrored(quad_patch patch)
{
    for (vec2 &p : patch.points)
        p.x = -p.x;
    for (patch_element &e : patch.elements) // the other way round from the first corner: the diagonal stays
        std::reverse(e.begin() + 1, e.end());
    return patch;
}

// The triangle with these vertices, 0 when there is none.
inline int find_triangle(const mesh2d &mesh, int a, int b, int c)
{
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (const mesh2d_triangle &x = mesh.triangles[t];
            is_live(x) && corner_of(x, a) >= 0 && corner_of(x, b) >= 0 && corner_of(x, c) >= 0)
            return t;
    return 0;
}

// The patch as a face; point i is number i + 5. The size must stay.
inline owned<mesh2d> make_patch(const quad_patch &patch, double &size)
{
    const auto outline = patch.points.begin() + patch.outline;
    owned<mesh2d> mesh = make_domain({{{patch.points.begin(), outline}}}, &size);
    EXPECT_EQ(boundary_mesh(*mesh), 0);
    for (auto p = outline; p != patch.points.end(); ++p)
        EXPECT_EQ(insert_point(*mesh, *p), 0);
    for (const patch_element &e : patch.elements) {
        const auto recover = [&](size_t i, size_t j) {
            mesh2d_edge_walk walk;
            walk.edge[0] = e[i] + 5;
            walk.edge[1] = e[j] + 5;
            walk.flags = mesh2d_walk_random;
            int found = 0;
            EXPECT_EQ(mesh2d_recover_edge(*mesh, walk, {}, found), 0);
            EXPECT_EQ(found, 1) << e[i] << "-" << e[j];
        };
        for (size_t i = 0; i < e.size(); i++)
            recover(i, (i + 1) % e.size());
        if (e.size() == 4)
            recover(0, 2);
    }
    for (size_t i = 0; i < patch.elements.size(); i++) {
        const patch_element &e = patch.elements[i];
        const int t = find_triangle(*mesh, e[0] + 5, e[1] + 5, e[2] + 5);
        EXPECT_NE(t, 0);
        if (e.size() == 4) {
            const int n = find_triangle(*mesh, e[0] + 5, e[2] + 5, e[3] + 5);
            mesh2d_pair(*mesh, t, edge_towards(mesh->triangles[t], n));
        }
        if (std::count(patch.locked.begin(), patch.locked.end(), static_cast<int>(i)))
            mesh->triangles[t].mark = mesh->triangles[partner(mesh->triangles[t])].mark = mesh2d_mark_locked;
    }
    mesh->base_point_count = (patch.fixed ? patch.fixed : patch.outline) + 4;
    EXPECT_EQ(mesh2d_alloc_quality_arrays(*mesh), 0);
    EXPECT_EQ(check_mesh2d(*mesh), "");
    return mesh;
}

// The elements of the domain by the points that stand at their corners, -1 for a place where there is none.
inline element_set elements_of(const mesh2d &mesh, const std::vector<vec2> &points)
{
    const auto place = [&](int vertex) {
        const vec2 uv = to_real(mesh, mesh.points[vertex].uv);
        for (size_t i = points.size(); i-- > 0;)
            if (length(points[i] - uv) < 1e-6)
                return static_cast<int>(i);
        return -1;
    };
    element_set elements;
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!in_domain(mesh, triangle))
            continue;
        std::set<int> corners;
        for (int half : {t, partner(triangle) ? partner(triangle) : t})
            for (int v : mesh.triangles[half].vertices)
                corners.insert(place(v));
        elements.insert(corners);
    }
    return elements;
}
