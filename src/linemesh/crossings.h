// Finds where the boundary polyline of a face crosses itself in the parameter plane, and has it repaired.
#pragma once

#include "linemesh/segment.h"

enum class line_crossing {
    none,
    same_ends,   // two whole edges join the same two vertices
    wrap,        // the curve of one segment goes round an end of the other, but its chord doesn't
    consecutive, // fold between neighbours on one edge
    fold,        // at a shared vertex
    chords       // the chords cross or touch
};

// The repair loop of a pass. What cannot be repaired is marked line_face_crossings or line_face_pair_crossings.
[[nodiscard]] int line_mesh_fix_crossings(line_mesher &mesher);
