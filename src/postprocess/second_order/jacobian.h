// Whether second-order elements are valid: their map from the straight element must not fold.
#pragma once

#include "run/smesh.h"

// The points of a second-order element, to be tried with one of them elsewhere. Node j is on the side from corner j to
// the next one; a quadrangle's centre is node 4.
struct smesh_element_points {
    vec3 corners[4];
    vec3 nodes[5];
    int corner_count = 3;
};
smesh_element_points smesh_get_element_points(const smesh &mesh, const smesh_element &element,
                                              const smesh_nodes &nodes);
smesh_element_points smesh_get_element_points(const smesh &mesh, const smesh_element &element); // of the mesh

// What the jacobian of a second-order element shows.
struct smesh_jacobian {
    bool valid = true;
    int worst_corner = -1;         // of an invalid element, from 0; -1 when its straight triangle has no area
    double worst_value = INFINITY; // the volume that this corner spans; -INFINITY for a triangle without area
    double ratio = 0;              // largest coefficient over the smallest, 0 when invalid
};
smesh_jacobian smesh_quadratic_triangle_check(const smesh &mesh, const vec3 corners[3], const vec3 nodes[3]);
smesh_jacobian smesh_quadratic_quadrangle_check(const smesh &mesh, const vec3 corners[4], const vec3 nodes[5]);
smesh_jacobian smesh_jacobian_of(const smesh &mesh, const smesh_element_points &points);

// Whether a quadrangle folds where the node of a side has no say: at the far corners, and half way to them.
bool smesh_quadrangle_folds_beyond(const smesh &mesh, const smesh_element_points &points, int side);

// Whether a quadrangle folds as far as the nine points at which programs integrate over it, and not just at a corner.
bool smesh_quadratic_quadrangle_inverts(const vec3 corners[4], const vec3 nodes[5]);

// Whether an element folds; `found`, when wanted, tells where.
bool smesh_element_jacobian_invalid(const smesh &mesh, int element, smesh_jacobian *found = nullptr);
