// What the crossing repair does to a polyline: splits segments that leave their curve, removes points elsewhere,
// freezes what must not be touched again.
#pragma once

#include "linemesh/crossings.h"

// Repairs of a crossing between segments i and j, or pairs p and q; `changes` counts the points made and removed.
// In a line_crossing::wrap the segment at fault is `wrapping`, or the pair p.
[[nodiscard]] int line_mesh_repair_segment_crossing(line_mesh_face &face, int i, int j, double tolerance,
                                                    line_crossing code, int wrapping, int &changes);
[[nodiscard]] int line_mesh_repair_pair_crossing(line_mesh_face &face, int p, int q, double tolerance,
                                                 line_crossing code, int &changes);

// Splits a segment in half on all its faces, which are to be processed again, and enters the halves into every grid.
// `created` is null when the segment is fixed.
[[nodiscard]] int line_mesh_halve_segment(line_mesh_segment &segment, line_mesh_segment *&created);

[[nodiscard]] int line_mesh_split_segment_in_half(line_mesh_face &face, int segment, int &changes);

// Removes a point next to a segment: at the end given, or else where the polyline has changed most already.
[[nodiscard]] int line_mesh_coarsen_at_segment(line_mesh_face &face, int segment, int &changes, int end = -1);
[[nodiscard]] int line_mesh_remove_edge_vertex(line_mesh_edge &edge, int vertex, int &changes);

// Makes the number of segments even on every edge of every full-quadrangle face.
[[nodiscard]] int line_mesh_even_segment_counts(line_mesher &mesher);
