// Flat classes: patches of triangles that are laid flat, each in a parameter plane of its own.
#pragma once

#include "mesh2cad/mesh2cad.h"

// A flat class without members and room for some; null when memory runs out.
[[nodiscard]] mesh2cad_class *mesh2cad_flat_class_new(mesh2cad_context &context, int capacity);

// Numbers the pieces between feature and cut edges.
[[nodiscard]] int mesh2cad_face_components(mesh2cad_context &context);

// Lay flat the faces without a class: as large patches as the deformation allows, then the rest one by one.
[[nodiscard]] int mesh2cad_flat_classes(mesh2cad_context &context);
[[nodiscard]] int mesh2cad_leftover_flats(mesh2cad_context &context);

// ---- What the growth of patches uses ----

// Cuts the surface along an edge and on from its ends. `cut` tells whether that made any cut edge.
[[nodiscard]] int mesh2cad_add_cut_edge(mesh2cad_context &context, int_pair edge, bool &cut);

// Numbers anew the pieces along the cut edges from one on, which were made since.
[[nodiscard]] int mesh2cad_split_components(mesh2cad_context &context, int first_cut);

// Where patches begin: the faces without a class, ordered by the size of the nearly flat regions around them.
struct mesh2cad_flat_seeds {
    buffer<int> ranked; // the best one last
    buffer<bool> used;  // by face, from 0
    int next_free = 1;  // no face before it can be a seed
    bool is_ranking_over = false;
};

// The best seed that wasn't used; 0 when none is left.
[[nodiscard]] int mesh2cad_flat_seed(mesh2cad_context &context, mesh2cad_flat_seeds &seeds, int &seed);

// Whether sides other than feature edges lead from a class to other faces.
bool mesh2cad_has_open_border(const mesh2cad_context &context, const mesh2cad_class &c);

// Gives small patches, and faces that found none, to growing patches beside them, where they fit.
[[nodiscard]] int mesh2cad_join_small_flats(mesh2cad_context &context);
