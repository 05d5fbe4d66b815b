// Checks a result surface mesh from the inside. Tests call it after every operation on one.
#pragma once

#include "run/smesh.h"

#include <string>

// Empty when every record refers to live records that exist, supports belong to the records that list them, the built
// structures agree with the elements and every vertex lies where its supports say, to `tolerance`; else a line a fault.
std::string check_smesh(const smesh &mesh, double tolerance = 1e-6);

// Volume enclosed by the elements by the divergence theorem, positive when their normals point outwards.
double smesh_volume(const smesh &mesh);
