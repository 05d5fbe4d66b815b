// What a cut through the middles of its sides makes of one coarse element.
#pragma once

#include "facemesh/in_space/poles.h"

constexpr int no_midpoint = -1; // of an edge that may not be cut
constexpr double outline_tolerance = 1e-4;

// An element's corners and the points that cut its sides, in turns.
struct element_outline {
    int count; // of corners
    vec2 places[8];

    // A pole stands where the element sees it. The points that cut the sides are left to set.
    element_outline(const mesh2d &mesh, const int *corners, int corner_count) : count(corner_count)
    {
        const auto uv = [&](int i) { return mesh.points[corners[i % count]].uv; };
        for (int i = 0; i < count; i++)
            places[2 * i] = mesh2d_seen_from(mesh, corners[i], 0.5 * (uv(i + 1) + uv(i + count - 1)));
    }
    const vec2 &operator[](int i) const { return places[i % (2 * count)]; }
};

// Where a side that is no boundary will be cut.
vec2 mesh2d_fullquad_edge_middle(const mesh2d &mesh, int a, int b);

// The point that will cut a boundary edge of a triangle; 0 when it is no boundary edge or stays whole.
int mesh2d_fullquad_boundary_midpoint(const mesh2d &mesh, const mesh2d_triangle &t, int k);

// What becomes of an element's parts, from bad to good.
enum class element_parts { folded, concave, convex };

// Where the parts of an element meet best.
element_parts mesh2d_fullquad_find_centre(const element_outline &outline, vec2 &centre);
