// Feature edges, which no class crosses, and cut edges, along which flats are cut.
#pragma once

#include "mesh2cad/mesh2cad.h"

// Finds the feature edges, and the corners where borders branch.
[[nodiscard]] int mesh2cad_detect_ridges(mesh2cad_context &context);

// Makes cut edges where the surface folds somewhat less than at a ridge, and lengthens all lines.
[[nodiscard]] int mesh2cad_extend_ridges(mesh2cad_context &context);

// How a line of cut edges goes on along sides of the mesh.
struct mesh2cad_extension_params {
    int max_steps = 0;          // of one walk; 0 for no limit
    bool skip_isolated = false; // leave edges alone that no other one joins
    bool through_lines = false; // begin on, and go across, vertices inside another line
    bool straight = true;       // turn by 60 degrees at most
    double max_step2 = 0;       // squared length of a side that ends the walk; 0 for no limit
    bool take_samples = false;  // note some vertices, where lines may cross this one
};

// Lengthens a line from both ends of an edge. `added` tells whether that made any cut edge.
[[nodiscard]] int mesh2cad_extend_line(mesh2cad_context &context, int_pair edge,
                                       const mesh2cad_extension_params &params, bool &added);

// Short lines across the others, at the vertices in `ridge_samples`.
[[nodiscard]] int mesh2cad_cross_cut_lines(mesh2cad_context &context);

// Puts an edge into the feature or the cut edges, and counts it at its ends, also when it was there.
[[nodiscard]] int mesh2cad_mark_feature(mesh2cad_context &context, pair_hash &edges, int_pair edge);

// Whether the surface folds by the angle with this cosine, or more, at a side where two faces meet.
bool mesh2cad_folds_at(const mesh2cad_context &context, int face, int k, double cosine);
