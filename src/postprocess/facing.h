// Whether a triangle lies on its surface or on its back. The parameter plane doesn't tell that where a surface bends much
// beside small elements.
#pragma once

#include "run/smesh.h"

// The cosine between a triangle with these vertex supports, all on one face, and its surface: at its corners or in its
// middle, where it is worse. Negative when it is folded over.
double smesh_facing(const smesh &mesh, const int (&supports)[3]);
