// Where the exported entities of a result mesh lie on the CAD: entities of the original geometry, and the parameters
// on them. Vertices, triangles and quadrangles go by their output numbers, locations count from 1.
#pragma once

#include "run/smesh.h"

#include <cstdint>

constexpr uint32_t smesh_location_exact = 1; // the vertex lies exactly there
constexpr uint32_t smesh_location_moved = 2; // it was moved away: its parameters are not known

// The locations of a vertex on CAD entities of one kind (smesh_support_), either those given by a mesh or the others.
// -1 for a vertex that is not exported.
[[nodiscard]] int smesh_vertex_location_count(const smesh &mesh, int vertex, int kind, bool discrete, uint32_t &count);

// One of them; -1 when there is none. The parameters of a moved vertex are 0.
struct smesh_location {
    void *original = nullptr;
    vec2 uv; // t in the first value
    uint32_t exact = 0;
};
[[nodiscard]] int smesh_vertex_location(const smesh &mesh, int vertex, int kind, bool discrete, int index,
                                        smesh_location &out);

[[nodiscard]] int smesh_vertex_location_on_edge(const smesh &mesh, int vertex, int index, orvel_cad_edge *&edge,
                                                double &t, uint32_t &exact);
[[nodiscard]] int smesh_vertex_location_on_face(const smesh &mesh, int vertex, int index, orvel_cad_face *&face,
                                                vec2 &uv, uint32_t &exact);

// The face under an element, and where its corners lie on it. Without `found` the element was changed after its place
// had been noted, and the rest stays as it was.
struct smesh_element_location {
    bool found = false;
    uint32_t uid = 0;
    orvel_cad_face *face = nullptr;
    int hyperpatch_tag = 0;
    vec2 uv[4];
};
[[nodiscard]] int smesh_triangle_location_on_face(const smesh &mesh, int triangle, smesh_element_location &out);
[[nodiscard]] int smesh_quadrangle_location_on_face(const smesh &mesh, int quadrangle, smesh_element_location &out);
