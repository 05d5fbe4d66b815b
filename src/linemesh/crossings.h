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
