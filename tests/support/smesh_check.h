// Checks a result surface mesh from the inside. Tests call it after every operation on one.
#pragma once

#include "run/smesh_check.h"

#include <string>

// Empty when the mesh is sound, else a line a fault. See smesh_check.
std::string check_smesh(const smesh &mesh, double tolerance = 1e-6);

// The same with what an operation must not change: make it before, check after each operation.
struct smesh_watch {
    const smesh &mesh;
    smesh_baseline before; // clear its uv_areas where the area may change

    explicit smesh_watch(const smesh &watched);
    std::string check(double tolerance = 1e-6) const;
};

// Vertices - sides + elements, of the live elements.
int smesh_euler(const smesh &mesh);

// Volume enclosed by the elements by the divergence theorem, positive when their normals point outwards.
double smesh_volume(const smesh &mesh);
