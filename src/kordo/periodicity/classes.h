// Faces and edges that are images of one another, in classes that grow pair by pair.
#pragma once

#include "kordo/core/kordo_model.h"

// Notes that the map takes face a onto face b.
[[nodiscard]] int kordo_face_class_add_pair(kordo_model &model, int a, int b, const kordo_point_map &map);

// Notes that the map takes an edge, seen from a face, onto another one; `orientation` is 1 when both run the same way,
// else -1.
[[nodiscard]] int kordo_edge_class_add_pair(kordo_model &model, int edge_a, int face_a, int edge_b, int face_b,
                                            const kordo_point_map &map, int orientation, bool adjust);

// Gives a class new edges in place of its old ones.
[[nodiscard]] int kordo_edge_class_add_recovered_pairs(kordo_model &model, int class_id, const int_map &edge_map);

// The map between two faces of a class.
[[nodiscard]] int kordo_face_class_map(const kordo_model &model, int a, int b, kordo_point_map &map);

// The face with an id of the CAD, or null.
kordo_face *kordo_periodicity_face_by_id(const kordo_model &model, int cad_id);
