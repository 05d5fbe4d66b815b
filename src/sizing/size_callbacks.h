// The size functions that the face mesher calls at each of its points, on the worker thread that meshes the face. They
// ask the size rules themselves, or read the size field that the pass before left on the face.
#pragma once

#include "sizing/dcm.h"
#include "sizing/surface_eval.h"

// Of the form mesh2d_size_fn with the dcm_face as data: one isotropic size, or the ten values of an aniso_metric.
[[nodiscard]] int size_iso_at_point(mesh2d_surface_eval &at, double *size, void *face);
[[nodiscard]] int size_aniso_at_point(mesh2d_surface_eval &at, double *metric, void *face);

// The isotropic size when it is the same everywhere on the face, 0 when it depends on the place.
float size_iso_everywhere(const dcm_face &face);

// Scatters a size at random, by the destructuring coefficient of the run and the coin of the face: the same way in
// every run. Without a coefficient the size stays as it is.
float size_destructure(dcm_face &face, float size);
