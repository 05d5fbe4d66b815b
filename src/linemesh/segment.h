// The one operation that adds a point to a curve, and what the repairs ask about the shape of a segment.
#pragma once

#include "linemesh/line_mesher.h"

// Splits a segment at a distance along its curve from its start, and its twins at the same place. The segment keeps the
// part up to the new point, `created` is the rest; null when the segment is fixed and nothing was done. A failure
// leaves the line meshes as they were. The segment becomes the first of its twins.
[[nodiscard]] int line_mesh_segment_split(line_mesh_segment &segment, double distance, line_mesh_segment *&created);

// Parts a segment from its partner: neither is in a pair afterwards.
void line_mesh_leave_pair(line_mesh_segment &segment);

// Boxes in the parameter plane, by which segments and pairs stand in the face's grid.
void line_segment_uv_box(const line_mesh_segment &segment, vec2 &min, vec2 &max);
void line_segment_pair_uv_box(const line_mesh_pair &pair, vec2 &min, vec2 &max);

// Largest squared distance of the support points inside a face segment from its chord, in the plane and in space.
double line_segment_uv_deviation2(const line_mesh_segment &segment);
double line_segment_xyz_deviation2(const line_mesh_segment &segment);

// The chord from the start of `first` to the end of `last`, the same segment or its next one, stands for the curve
// between them. The box of both in the parameter plane, and whether a point lies between them.
void line_curve_uv_box(const line_mesh_segment &first, const line_mesh_segment &last, vec2 &min, vec2 &max);
bool line_chord_cuts_off(const line_mesh_segment &first, const line_mesh_segment &last, const vec2 &point);

// When two segments or pairs count as crossing or folded.
struct line_crossing_tolerance {
    double deviation2 = 0; // squared distance from the curve within which a chord follows it
    double angle = 0;      // on |cos - 1|
    double crossing = 0;   // distance at which two chords touch
    double strict = 0;     // factor on angle and crossing beyond which the finding is certain
};

enum class line_fold {
    shared_vertex, // of two edges that leave one CAD vertex
    consecutive    // of two neighbours on one edge
};

struct line_fold_finding {
    bool folded = false;
    bool ambiguous = false; // within the tolerance, but not certain
    int wrapping = -1; // index of the segment whose curve wraps round the end of the other, -1 when the chords fold
    bool thin = false; // accepted although the chords fold, since they follow their curves
};

// Whether segments i and j of a face fold onto each other at the given ends (0 start, 1 end).
line_fold_finding line_segment_fold_test(line_mesh_face &face, int i, int end_i, int j, int end_j,
                                         const line_crossing_tolerance &tolerance, line_fold mode);
