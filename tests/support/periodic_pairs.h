// Which faces of the periodic models correspond, and how.
#pragma once

#include "support/models.h"

#include <cmath>
#include <vector>

struct face_pair { // the image has the mesh of the face, each point p of it at map(p)
    int face, image;
    vec3 (*map)(const vec3 &);
};

template <int x, int y, int z> vec3 shifted(const vec3 &p)
{
    return p + vec3{x, y, z};
}

inline vec3 turned_by_60_degrees(const vec3 &p)
{
    const double c = 0.5, s = std::sqrt(0.75);
    return {c * p.x - s * p.y, s * p.x + c * p.y, p.z};
}

inline const std::vector<face_pair> box_pairs = {
    {1, 2, shifted<0, 0, 1>}, {3, 5, shifted<0, 1, 0>}, {6, 4, shifted<1, 0, 0>}};
inline const std::vector<face_pair> sector_pairs = {{4, 5, turned_by_60_degrees}};
inline const std::vector<face_pair> twin_pairs = {{1, 2, [](const vec3 &p) { return p + vec3{twin_distance, 0, 0}; }}};
