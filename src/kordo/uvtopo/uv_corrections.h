// Corrections of one face in its parameter plane that need no neighbour: what the caller declared, bad samples, curves
// without length, and the scales of u and v.
#pragma once

#include "kordo/core/kordo_model.h"

// Joins the uv points that the caller declared to be one, and the two ends of closed curves and of point curves.
[[nodiscard]] int kordo_face_import_2d_topology(kordo_face &face);

// These answer the number of curves that changed.
int kordo_face_fix_uv_peaks(kordo_face &face);  // drops samples that leave a straight line while the surface stays
int kordo_face_fix_uv_uturns(kordo_face &face); // drops samples at which a curve turns back on itself
int kordo_face_collapse_null_curves(kordo_face &face); // collapses curves without length in uv

// Replaces a surface whose u and v have very different scales by an affine copy, once a face. From then on all of the
// face, its edges included, lives in the new parameters; locations in the output still lead to the caller's.
[[nodiscard]] int kordo_face_rescale_parametrization(kordo_face &face);
