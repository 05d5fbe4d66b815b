// Whether a triangle lies on its surface or on its back. The parameter plane doesn't tell that where a surface bends much
// beside small elements.
#pragma once

#include "run/smesh.h"

// The cosine between a triangle with these vertex supports, all on one face, and its surface: at its corners or in its
// middle, where it is worse. Negative when it is folded over.
double smesh_facing(const smesh &mesh, const int (&supports)[3]);

// How much an element, or one with these vertex supports, is folded over; 0 when it isn't. Of a quadrangle one half may
// be.
double smesh_fold_of(const smesh &mesh, int element);
double smesh_fold_of(const smesh &mesh, const int *supports, int corner_count);
