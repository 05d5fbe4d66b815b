// Moves a vertex, or a second-order node, when the elements around it stay as good as asked.
#pragma once

#include "run/smesh.h"

struct smesh_move_options {
    double min_factor = 0;            // the worst quality around must stay above so much of what it was
    double max_factor = 0;            // likewise the best one
    double min_cosine = 0;            // of the turn of any normal; never below 0.3
    double step_factor = 0;           // longest move in parts of the shortest side at the vertex, 0 is no limit
    bool check_intersections = false; // refuse when there are more of them; needs an element grid
};
[[nodiscard]] int smesh_move_vertex(smesh &mesh, int vertex, const vec3 &target, const smesh_move_options &options,
                                    bool &moved);

// Puts a vertex elsewhere without any test, and brings all that is kept of the elements and wire edges around it up to
// date.
[[nodiscard]] int smesh_put_vertex(smesh &mesh, int vertex, const vec3 &xyz);

// Whether no triangle around a vertex turns over in the parameter plane when it goes to uv; `planar`, when wanted,
// tells whether they all lie in one plane.
bool smesh_vertex_uv_move_valid(const smesh &mesh, int vertex, const vec2 &uv, bool *planar = nullptr);

// Moves a vertex of a free wire when the way is no longer than `step_factor` times its shortest wire edge.
[[nodiscard]] int smesh_move_vertex_on_wire(smesh &mesh, int vertex, const vec3 &target, double step_factor,
                                            bool &moved);

// Writes the place of a vertex with one support, without any test.
[[nodiscard]] int smesh_vertex_set_position(smesh &mesh, int vertex, const vec2 &uv, const vec3 &xyz);
