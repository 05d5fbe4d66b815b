// What the geometry of a face tells about it.
#pragma once

#include "kordo/core/kordo_model.h"

// Whether edges of the face come too close to each other.
[[nodiscard]] int kordo_face_has_contacts(const kordo_face &face, bool &has);

// Separates those that do.
[[nodiscard]] int kordo_face_process_geometry(kordo_face &face);

// Measures how far the surface is from a plane.
[[nodiscard]] int kordo_face_analyse_plane(kordo_face &face);

// Triangulates the domain of the face in the parameter plane.
[[nodiscard]] int kordo_face_triangulate_uv(kordo_face &face);
