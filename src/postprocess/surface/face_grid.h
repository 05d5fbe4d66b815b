// Finds the element of a face at a uv, by a grid over its parameter plane that the face has while somebody needs it.
#pragma once

#include "run/smesh.h"

// Registers one element with this support on its face, or all elements of a face in the grid that the caller has made.
[[nodiscard]] int smesh_face_grid_insert(const smesh &mesh, const smesh_element_support &support, int element);
[[nodiscard]] int smesh_face_grid_insert_elements(smesh &mesh, smesh_face_info &face);

// Whether uv lies in the uv triangle of an element's first support, its border included.
bool smesh_element_contains_uv(const smesh &mesh, const vec2 &uv, int element);

// The element of a face with a uv grid that contains uv, 0 when there is none.
int smesh_face_grid_locate(const smesh &mesh, const smesh_face_info &face, const vec2 &uv);
