// Replaces the common side of two triangles by the other diagonal of the quadrangle that they form.
#pragma once

#include "run/smesh.h"

struct smesh_swap_options {
    double coplanar_cos = 1;     // a triangle that lies flatter than this beside its neighbour
    double good_quality = 1;     // is left alone above this quality
    double quality_factor = 1;   // the new worst quality must be so many times the old one
    double deviation_factor = 0; // of the distances to the surface; 0 tests neither them nor normals
    double fold_tolerance = 0;   // refuse to fold back on the elements around, 0 doesn't look
    bool cross_face = false;     // also across the border of two faces
    bool check_intersections = false;
    bool refuse_parallel = false; // leave triangles of one plane alone
    bool keeps_sizes = false;     // make no side that is far too long for the sizes wanted
};

// The triangle across the side of a triangle from a corner to the next, 0 when there is none.
int smesh_element_neighbour(const smesh &mesh, int element, int side);

// Swaps that side when the options, the constraints of the CAD and the shape allow it. A neighbour of 0 is looked up;
// `found`, when wanted, receives it. An operation that refuses changes nothing.
[[nodiscard]] int smesh_swap_edge(smesh &mesh, int element, int side, int neighbour, const smesh_swap_options &options,
                                  bool &swapped, int *found = nullptr);

// What would make a swap refuse the side between two triangles. Only their shape is looked at where the CAD may not be
// asked, and crossings never are. What lies around their corners decides that. It changes nothing, so that threads may
// ask.
smesh_hold smesh_find_hold(smesh &mesh, int element, int side, int neighbour, const smesh_swap_options &options,
                           bool asks_cad);

// Gives two elements the same supports beyond those of the set-up: each face that either has, once.
[[nodiscard]] int smesh_swap_merge_supports(smesh &mesh, int a, int b);
