// The path of one face through all repairs of its parameter plane.
#pragma once

#include "foundation/held_messages.h"
#include "kordo/core/kordo_model.h"

// How far a face has come by itself.
struct kordo_uv_path {
    int steps = 0; // taken
    bool needs_window = false;
    int close[2] = {0, 0}; // the sides of u, of v
    held_messages said;    // for when its turn comes
};

// Goes as far as a face can while other faces are at it, too: up to where it makes new ids or asks its neighbours.
[[nodiscard]] int kordo_face_begin_uv_domain(kordo_face &face, kordo_uv_path &path);

// Repairs a face until its boundary is closed in the parameter plane; a face that stays open is discarded, unless it is
// periodic to another one. Answers 0 whatever became of the face. Ids follow the order of the faces.
[[nodiscard]] int kordo_face_process_uv_domain(kordo_face &face, kordo_uv_path begun = {});

// Removes the inner points of faces that lie outside the face, once all faces are through.
[[nodiscard]] int kordo_remove_bad_internal_points(kordo_model &model);
