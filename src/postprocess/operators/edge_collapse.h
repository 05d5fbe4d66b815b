// Merges one end of an edge into the other, which stays where it is, and removes the elements between them.
#pragma once

#include "run/smesh.h"

enum class smesh_collapse_mode {
    test, // tell whether it would be done
    collapse,
    reduced // collapse unless the topology forbids it, whatever becomes of the shapes
};

struct smesh_collapse_options {
    bool either_end = false;          // b may go instead of a
    bool constrained = false;         // respect tags and geometry where the mesh's options say so
    double quality_factor = 0;        // the worst quality may fall to so much of what it was
    bool allow_special_ends = false;  // also remove an end where curves meet
    bool check_intersections = false; // with an element grid
    bool relaxed = false;             // for the regularisation of boundaries
    bool keeps_facing = false;        // fold no element over its surface
    bool may_turn_in_plane = false;   // the caller looks in space whether elements turn over
    bool keeps_sizes = false;         // make no side that is far too long for the sizes wanted
};

// Merges a into b when it is allowed and does no harm. A deleted end is refused.
[[nodiscard]] int smesh_collapse_edge(smesh &mesh, int a, int b, smesh_collapse_mode mode,
                                      const smesh_collapse_options &options, bool &collapsed);

// The same for an edge with all its periodic images, or for none of them.
[[nodiscard]] int smesh_collapse_edge_periodic(smesh &mesh, int a, int b, const smesh_collapse_options &options,
                                               bool &collapsed);

// Merges a vertex into one of its neighbours, but for those that only the element `skip` joins to it.
[[nodiscard]] int smesh_collapse_vertex_to_neighbour(smesh &mesh, int vertex, int skip, bool constrained,
                                                     double quality_factor, bool &collapsed);

// Merges the ends of a wire edge.
[[nodiscard]] int smesh_collapse_tiny_edge(smesh &mesh, int a, int b, bool constrained, bool &collapsed);

// Whether no two triangles become one when a goes to b.
[[nodiscard]] int smesh_can_collapse_edge(const smesh &mesh, int a, int b, bool &possible);
