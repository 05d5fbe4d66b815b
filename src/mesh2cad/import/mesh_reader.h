// Reads the elements of a core-library mesh whose numbers nobody has checked.
#pragma once

#include "foundation/vec.h"
#include "mesh2cad/mesh2cad.h"

struct mesh2cad_counts {
    int32_t vertices = 0, triangles = 0, quadrangles = 0, edges = 0;

    int32_t elements() const { return triangles + quadrangles + edges; }
};
[[nodiscard]] int mesh2cad_count(orvel_mesh *mesh, mesh2cad_counts &counts);

// The kinds of elements, by their number of corners.
constexpr int mesh2cad_edge = 2;
constexpr int mesh2cad_triangle = 3;
constexpr int mesh2cad_quadrangle = 4;

// Corners and, in a quadratic element, the nodes at the middles of its sides, then that at its centre.
struct mesh2cad_element_nodes {
    int corners[4] = {0, 0, 0, 0};
    int nodes[5] = {0, 0, 0, 0, 0};
    int node_count = 0;

    // Whether all numbers are those of vertices.
    bool is_sound(int corner_count, int vertex_count) const;
};
[[nodiscard]] int mesh2cad_read_nodes(orvel_mesh *mesh, int kind, int number, mesh2cad_element_nodes &out);

// An answer that counts as 0 when the mesh has none.
template <class getter> int mesh2cad_ask(const getter &get, orvel_mesh *mesh, int number)
{
    int32_t value = 0;
    return get(mesh, number, &value) == status_ok ? value : 0;
}
