// The segments of a face's boundary by the vertices of its mesh.
#pragma once

#include "sizing/dcm.h"

// Calls visit(edge, edge number, start, end) for every segment of the boundary, with its local vertices. The points
// inside an edge follow one another in the order in which they were gathered.
template <class visitor> int for_each_segment(const dcm_face &face, visitor &&visit)
{
    int next = 1; // the vertex that was gathered next
    for (int k = 0; k < face.edges.count; k++) {
        const dcm_edge &edge = face.edges[k];
        const int ends[2] = {face.vertex_at(edge, 0), face.vertex_at(edge, 1)};
        if (!ends[0] || !ends[1])
            return status_error;
        if (ends[0] == next)
            next++;
        const int segments = edge.discretization.points.count - 1;
        for (int j = 1, start = ends[0]; j <= segments; j++) {
            const int end = j < segments ? next++ : ends[1];
            TRY(visit(edge, k + 1, start, end));
            start = end;
        }
        if (ends[1] == next)
            next++;
    }
    return status_ok;
}
