// Faces and edges that are images of one another, in classes that grow pair by pair. A class keeps one map for each
// member, from its first member, and the way back; the map between any two is made of them.
#pragma once

#include "kordo/periodicity/state.h"

// Notes that the map takes face a onto face b. -1 when the class of both implies a map that turns space another way.
[[nodiscard]] int kordo_face_class_add_pair(kordo_model &model, int a, int b, const kordo_point_map &map);

// The map between two faces of a class; -1 when they have none in common.
[[nodiscard]] int kordo_face_class_map(const kordo_model &model, int a, int b, kordo_point_map &map);

// Notes that the map takes an edge, seen from a face, onto another one; `orientation` is 1 when both run the same way,
// else -1. `adjust` tells that it was found on the curves of these very ids, not on those that stand for their edges.
[[nodiscard]] int kordo_edge_class_add_pair(kordo_model &model, int edge_a, int face_a, int edge_b, int face_b,
                                            const kordo_point_map &map, int orientation, bool adjust);

// Makes a class of the edges that were cut from the members of another one; `edge_map` leads to them.
[[nodiscard]] int kordo_edge_class_add_recovered_pairs(kordo_model &model, int class_id, const int_map &edge_map);

// The map that a class implies from one of its edges to another.
[[nodiscard]] int kordo_edge_class_map(const kordo_model &model, int class_id, int a, int b, kordo_point_map &map);
