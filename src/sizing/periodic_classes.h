// Which faces, edges and points of a model are images of one another.
#pragma once

#include "foundation/multimap.h"

// The entities that correspond to one another, and the order in which to pair them. Classes count from 1.
struct periodic_mesh_classes {
    int_map point_class_of;                 // CAD point id -> class
    multimap point_classes;                 // class -> CAD point ids
    int_map edge_class_of;                  // CAD edge id -> class
    ordered_pair_map edge_pair_orientation; // (first edge of a class, another of it) -> 1 same direction, -1 opposite
    multimap edge_classes;                  // class -> CAD edge ids
    int_map face_class_of;                  // face id -> class
    int_map class_meshed_face; // class -> index of the face meshed for it in this pass, -1 when that failed
    multimap face_classes;     // class -> face ids
    id_map face_index_of;      // face id -> index in the face table
    buffer<int> periodic_ids;  // of every model point, 0 is none; empty before the result is assembled
};
