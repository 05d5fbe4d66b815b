// The grid in which a face finds the segments around a place of its parameter plane.
#pragma once

#include "foundation/parallel_steps.h"
#include "linemesh/line_mesher.h"

[[nodiscard]] int line_mesh_face_build_grid(line_mesh_face &face);  // unless it is there
[[nodiscard]] int line_mesh_face_build_pairs(line_mesh_face &face); // the grid must be there

// Makes the grids of the faces that are due before their turns come, which may split segments of each other. Those
// found clean are not processed, since it would change nothing; one thread alone is done sooner without that look.
template <class question, class look>
[[nodiscard]] int line_mesh_prepare_faces(line_mesher &mesher, const question &is_due, const look &is_clean)
{
    const auto prepare = [&](int i) {
        line_mesh_face &face = mesher.faces[i];
        if (!is_due(face))
            return status_ok;
        TRY(line_mesh_face_build_grid(face));
        if (mesher.threads > 1 && is_clean(face))
            face.flags &= ~line_face_to_process;
        return status_ok;
    };
    const auto check = [&] { return line_mesh_check_interrupt(mesher); };
    return try_in_parallel(mesher.threads, mesher.faces.count, check, prepare, {});
}

// Enter a changed segment, or the two halves of one and the pair that they are in, with their twins into the grids of
// their faces. Old entries stay.
[[nodiscard]] int line_mesh_grid_add_segment_twins(line_mesh_segment &segment);
[[nodiscard]] int line_mesh_grid_add_split_pair(const line_mesh_pair &pair);
