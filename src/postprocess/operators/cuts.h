// Cuts edges and elements into parts that meet at a new vertex.
#pragma once

#include "run/smesh.h"

// One triangle of an element that is cut, in the element's sense.
struct smesh_part {
    int corners[3];
    int supports[3]; // vertex supports of the corners
};

constexpr int smesh_most_parts = 4;

// The first part takes the element's place, the others become new elements.
struct smesh_element_cut {
    int element = 0;
    int part_count = 0;
    smesh_part parts[smesh_most_parts] = {};
};

// Cuts an edge, unless that is 0, and elements at a vertex. The edge keeps its first end; its new half is the last edge
// of the mesh. When memory runs out nothing is `made`, or all of it and only the element grid lacks something.
[[nodiscard]] int smesh_cut(smesh &mesh, int vertex, int edge, const smesh_element_cut *cuts, int count, bool &made);
