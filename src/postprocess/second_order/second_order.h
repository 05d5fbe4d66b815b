// Second-order nodes: ordinary vertices that elements and free edges name beside their corners.
#pragma once

#include "run/smesh.h"

// Puts the node of the side from a to b on the straight line, half way, and those of its periodic images with it. They
// leave the CAD. Without a node, 0, a new one is made: the last vertex of the mesh. `slowly` takes them a part of the
// way only, a larger one each time; the last of smesh_most_straight_moves calls arrives.
constexpr int smesh_most_straight_moves = 50;
[[nodiscard]] int mpp_quadratic_straight_node(smesh &mesh, int a, int b, int node, bool slowly);

// ---- Periodic images ----

// Which corner of an element each corner of its periodic image is; false when the two don't fit.
bool smesh_match_corners(const smesh &mesh, const smesh_element &element, const smesh_element &image,
                         int (&corners)[4]);

// Where a point near an element lies beside its periodic image; false when one of them has no area.
bool mpp_periodic_map_point(const smesh &mesh, const smesh_element &element, const smesh_element &image,
                            const int (&corners)[4], const vec3 &point, vec3 &mapped);

// The point of a face nearest to a point, from a uv near it.
[[nodiscard]] int mpp_put_on_face(const smesh &mesh, orvel_cad_face *face, const vec3 &point, vec2 &uv, vec3 &xyz);
