// Result meshes made record by record, without a CAD.
#pragma once

#include "run/smesh.h"

#include <gtest/gtest.h>

// Builds a mesh one record at a time: each method reserves room for a single record, appends it,
// fills it in and answers its index. The indices that vertex() answers are what element() and
// edge() take as corners and ends.
struct hand_made {
    smesh mesh;

    int vertex(const vec3 &xyz)
    {
        EXPECT_EQ(smesh_reserve(mesh, 1, 0, 0), 0);
        const int i = smesh_new_vertex(mesh);
        mesh.vertex(i).xyz = xyz;
        return i;
    }
    int element(std::initializer_list<int> corners)
    {
        EXPECT_EQ(smesh_reserve(mesh, 0, 0, 1), 0);
        const int i = smesh_new_element(mesh);
        // The count doubles as the next free slot, so it has to be 0 in a new element.
        for (const int corner : corners)
            mesh.element(i).corners[mesh.element(i).corner_count++] = corner;
        EXPECT_EQ(smesh_element_add_empty_support(mesh, i), 0);
        return i;
    }
    int edge(int a, int b, int edge_kind, int expected)
    {
        EXPECT_EQ(smesh_reserve(mesh, 0, 1, 0), 0);
        const int i = smesh_new_edge(mesh);
        mesh.edge(i).vertices[0] = a;
        mesh.edge(i).vertices[1] = b;
        set_kind(mesh.edge(i), edge_kind);
        // Any address will do for a curve that nobody evaluates.
        EXPECT_EQ(smesh_edge_add_curve_support(mesh, i, reinterpret_cast<orvel_cad_edge *>(&mesh), -1, -1, 0), 0);
        // Relies on the support added just above being the last in the list.
        mesh.edge_supports.back().expected_elements = expected;
        return i;
    }
};
