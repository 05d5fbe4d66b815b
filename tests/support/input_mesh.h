// Small surface meshes as a caller hands them in.
#pragma once

#include "foundation/vec.h"
#include "orvel_core.h"

#include <array>
#include <vector>

struct input_mesh {
    struct edge {
        int a = 0, b = 0, tag = 0, required = 0, ridge = 0;
    };

    std::vector<vec3> vertices;
    std::vector<std::array<int32_t, 3>> triangles;
    std::vector<std::array<int32_t, 4>> quadrangles;
    std::vector<edge> edges;
    std::vector<int> triangle_tags;                     // by triangle; none are 0
    std::vector<std::array<int32_t, 3>> triangle_nodes; // likewise: of the sides, from each corner to the next

    // The mesh on a context, which owns it.
    orvel_mesh *make(orvel_context *context) const;

    // A second set of vertices and triangles.
    void add(const input_mesh &other);
};

// The unit cube of 12 triangles, whose normals point outwards.
input_mesh input_cube();

// The rectangle of m x n unit squares in the plane z = 0, each cut in two.
input_mesh input_sheet(int m, int n);

// The unit sphere of 8 n^2 triangles, whose normals point outwards.
input_mesh input_sphere(int n);
