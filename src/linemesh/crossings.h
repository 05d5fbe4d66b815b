// Finds where the boundary polyline of a face crosses itself in the parameter plane, and has it repaired.
#pragma once

#include "linemesh/segment.h"

enum class line_crossing {
    none = 0,
    same_ends = 1,   // two whole edges join the same two vertices
    named_fold = 2,  // at a shared vertex, with the segment to split
    consecutive = 3, // fold between neighbours on one edge
    fold = 4,        // at a shared vertex
    chords = 5       // the chords cross or touch
};

// The repair loop of a pass. What cannot be repaired is marked line_face_crossings.
[[nodiscard]] int line_mesh_fix_crossings(line_mesher &mesher);

// Sweeps one face until nothing changes; `found` becomes true when a crossing was met.
[[nodiscard]] int line_mesh_fix_face_crossings(line_mesh_face &face, bool may_split, bool &found);

line_crossing line_mesh_test_segment_crossing(line_mesh_face &face, int i, int j,
                                              const line_crossing_tolerance &tolerance, int &named, bool &ambiguous);
line_crossing line_mesh_test_pair_crossing(line_mesh_face &face, int p, int q, const line_crossing_tolerance &tolerance,
                                           bool &ambiguous);

// Whether the face mesher can mesh two chords as a boundary. Each one is given by its start and end line vertex.
[[nodiscard]] int line_mesh_test_segment_pair(line_mesh_face &face, const int a[2], const int b[2], bool &separable);
