// The grid in which a face finds the segments around a place of its parameter plane.
#pragma once

#include "foundation/parallel_steps.h"
#include "linemesh/line_mesher.h"

[[nodiscard]] int line_mesh_face_build_grid(line_mesh_face &face);  // unless it is there
[[nodiscard]] int line_mesh_face_build_pairs(line_mesh_face &face); // the grid must be there
[[nodiscard]] int line_mesh_face_build_walls(line_mesh_face &face); // unless they are there

// Some segments of a face. One thread looks at a stretch, or the longest boundary would keep all others waiting.
struct line_mesh_stretch {
    line_mesh_face *face = nullptr;
    int first = 0, end = 0;
    bool is_clean = false;
};

// Makes the grids of the faces that are due, and their walls when these are wanted, before their turns come, which may
// split segments of each other. Those of which is_clean(stretch) finds all segments clean are not processed, since it
// would change nothing; one thread alone is done sooner without that look.
template <class question, class look>
[[nodiscard]] int line_mesh_prepare_faces(line_mesher &mesher, const question &is_due, bool walls, const look &is_clean)
{
    constexpr int longest = 128;
    buffer<line_mesh_face *> bare;
    buffer<line_mesh_stretch> stretches;
    for (line_mesh_face &face : mesher.faces) {
        if (!is_due(face))
            continue;
        if (!face.grid || (walls && !face.walls))
            TRY(bare.append(&face));
        for (int first = 0; mesher.threads > 1 && first < face.segments.count; first += longest)
            TRY(stretches.append({&face, first, std::min(first + longest, face.segments.count)}));
    }
    const auto check = [&] { return line_mesh_check_interrupt(mesher); };
    const auto build = [&](int i) {
        TRY(line_mesh_face_build_grid(*bare[i]));
        return walls ? line_mesh_face_build_walls(*bare[i]) : status_ok;
    };
    const auto look_at = [&](int i) {
        stretches[i].is_clean = is_clean(stretches[i]);
        return status_ok;
    };
    TRY(try_in_parallel(mesher.threads, bare.count, check, build, {}));
    TRY(try_in_parallel(mesher.threads, stretches.count, check, look_at, {}));
    for (const line_mesh_stretch &stretch : stretches)
        stretch.face->flags &= ~line_face_to_process;
    for (const line_mesh_stretch &stretch : stretches)
        stretch.face->flags |= stretch.is_clean ? 0 : line_face_to_process;
    return status_ok;
}

// Enter a changed segment, or the two halves of one and the pair that they are in, with their twins into the grids of
// their faces. Old entries stay.
[[nodiscard]] int line_mesh_grid_add_segment_twins(line_mesh_segment &segment);
[[nodiscard]] int line_mesh_grid_add_split_pair(const line_mesh_pair &pair);
