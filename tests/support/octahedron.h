// The unit sphere as eight triangles: one face, longitude and latitude as parameters.
#pragma once

#include "support/smesh_model.h"

// Elements of model_sphere. The last two points close the seam.
inline face_elements octahedron()
{
    constexpr double quarter = 1.57079632679489662;
    face_elements face;
    for (int k = 0; k < 5; k++) // on the equator, then at the poles
        face.uv.push_back({k * quarter, 0});
    for (const double pole : {quarter, -quarter})
        for (int k = 0; k < 5; k++)
            face.uv.push_back({k * quarter, pole});
    for (int k = 0; k < 4; k++)
        face.elements.insert(face.elements.end(), {{k, k + 1, 5 + k}, {k + 1, k, 10 + k}});
    return face;
}
