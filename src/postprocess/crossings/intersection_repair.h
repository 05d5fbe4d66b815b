// What the pass that corrects intersections shares with its repairs. A repair makes one small change and leaves it to
// the next cycle to look at the neighbourhood again: whatever it touches carries the current pass stamp.
#pragma once

#include "postprocess/crossings/intersection.h"

struct mpp_known_foot; // of point_insertion.h

// What a cycle allows its repairs. The cycles go on from careful to ruthless.
struct mpp_intersection_params {
    int cycle = 0;
    bool late_cycles = false;
    bool keep_swapping = false;
    bool periodic_insertion = false;
    bool all_curve_sides = false;     // split curves that deviate even where nothing crosses them
    double swap_quality_factor = 0.9; // as in smesh_swap_options, like the next ones
    double swap_geometric_factor = 1;
    double swap_fold_tolerance = 0.00015;
    double move_quality_floor = 0.3; // lowest factor of the quality that a move keeps
    double move_reach = 0;           // of a move onto a point, over the squared length of a side

    buffer<mpp_known_foot> *feet = nullptr; // found so far; may be null
};

// Elements that no repair may change.
inline bool mpp_is_fixed(const smesh_element &element)
{
    return kind(element) == smesh_kind_boundary_layer || kind(element) == smesh_kind_required;
}

// Whether the user asks to stop.
bool mpp_is_interrupted(const smesh &mesh);

// What crosses at some moment.
struct mpp_crossings {
    buffer<uint8_t> marks; // of wire edges by minus their number, then of elements
    int first = 0;         // place of the number 0

    uint8_t &mark(int item) { return marks[first + item]; }
    int count() const { return static_cast<int>(std::count(marks.begin(), marks.end(), 1)); }
};

// Finds everything that crosses, unless the user asks to stop. There must be an element grid, which remembers where to
// look the next time.
[[nodiscard]] int mpp_find_intersections(smesh &mesh, mpp_crossings &found, bool &interrupted);

// ---- Two triangles that cross ----

// Splits the sides of e that leave the common side of two triangles folded onto each other.
[[nodiscard]] int mpp_intersection_split_fold(smesh &mesh, int e, int f);

// Removes a stray corner, or puts the projection of a corner into the face of the other triangle. A pair is
// `unrepairable` when the faces themselves cross or touch.
[[nodiscard]] int mpp_intersection_insert_corners(smesh &mesh, int e, int f, const smesh_shared_corners &shared,
                                                  const mpp_intersection_params &params, bool &unrepairable);

// Splits the side that strays farthest from its curve.
[[nodiscard]] int mpp_intersection_split_curve_side(smesh &mesh, int e, int f, const mpp_intersection_params &params);

// Swaps a side that meets the other triangle.
[[nodiscard]] int mpp_intersection_swap_crossing_side(smesh &mesh, int e, int f, const mpp_intersection_params &params);

// Collapses flat triangles between two curves that lie folded onto their neighbours, around the corners of an element.
[[nodiscard]] int mpp_intersection_collapse_folded_slivers(smesh &mesh, int element);

// ---- A triangle and a wire edge ----

// The edge is a side of the triangle: splits the one that strays more.
[[nodiscard]] int mpp_intersection_split_wire_side(smesh &mesh, int f, int w);

// Any other crossing.
[[nodiscard]] int mpp_intersection_repair_wire_pair(smesh &mesh, int f, int w, const mpp_intersection_params &params);
