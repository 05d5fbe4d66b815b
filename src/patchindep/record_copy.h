// Copies vertices, edges and elements of a result mesh into another one, with where they lie on the CAD.
#pragma once

#include "run/smesh.h"

struct smesh_copy {
    const smesh &from;
    smesh &to;
    buffer<int> vertices; // by vertex of `from`, its vertex of `to`; 0 for none
    buffer<int> supports; // by vertex support of `from`, its number in `to` + 1; 0 for none
};

[[nodiscard]] int smesh_copy_begin(smesh_copy &copy);

// Gives the counterpart of a vertex its locations, but for those set aside.
[[nodiscard]] int smesh_copy_locations(smesh_copy &copy, int vertex);

// Gives an edge of `to` the first `count` locations of one of `from`, where both ends have theirs. `patch_tag` marks it
// as the border of a hyperpatch; edges that may disappear are none.
[[nodiscard]] int smesh_copy_edge_locations(smesh_copy &copy, const smesh_edge &edge, int count, int target,
                                            int patch_tag);

// Adds an element with its locations, unless its corners have become one or two vertices.
[[nodiscard]] int smesh_copy_element(smesh_copy &copy, const smesh_element &element);
