// Puts a new vertex on a side of the mesh, on the CAD, and cuts all elements of the side in two.
#pragma once

#include "run/smesh.h"

#include <initializer_list>

struct smesh_split_options {
    double ratio = 0.5;               // distance of the new vertex from a, over the sum of those from a and b
    double ratio_tolerance = 0.2;     // how far it may be off, relative to it
    bool check_intersections = false; // refuse when the new triangles cross others; needs an element grid
    bool face_only = false;           // place it on the face although the side lies on a curve
};

// Splits the side from a to b of an element. The new vertex is the last of the mesh. Otherwise nothing changes, and
// `flipped` is the element that the vertex would have turned over, or 0.
[[nodiscard]] int smesh_split_edge(smesh &mesh, int element, int a, int b, const smesh_split_options &options,
                                   bool &split, int &flipped);

constexpr smesh_split_options smesh_in_the_middle{.ratio = 0.5, .ratio_tolerance = 0.1};

struct smesh_long_side {
    int element = 0, a = 0, b = 0;
    double weight = 0; // its squared length, by which they are sorted
};

// Splits sides in the middle, the longest first: each is then the longest of its triangles, and these keep their shape.
[[nodiscard]] int smesh_split_long_sides(smesh &mesh, buffer<smesh_long_side> &sides, bool &any_split);

// Makes and places the new vertex alone; supports[] are the vertex supports of a and b on the face of an element that
// has the side, by smesh_corner_support: without them it can only lie on a curve. With `along_surface` it may leave the
// straight line in the parameter plane where that goes astray.
[[nodiscard]] int smesh_edge_new_point(smesh &mesh, int a, int b, const int supports[2],
                                       const smesh_split_options &options, bool along_surface, bool &placed);

// Gives a vertex the place and the supports of another one, which is about to be withdrawn.
[[nodiscard]] int smesh_copy_vertex(smesh &mesh, int from, int to);

// Keeps later passes from undoing a split: the new vertex stays, and so do the sides from it to `ends`.
[[nodiscard]] int smesh_protect_split(smesh &mesh, int vertex, std::initializer_list<int> ends = {});
