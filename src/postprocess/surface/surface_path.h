// The shortest way between two points of a surface, found over a lattice of points in the parameter plane.
#pragma once

#include "run/smesh.h"

struct smesh_surface_ends {
    vec2 uv[2];
    vec3 xyz[2];
};

struct smesh_surface_path {
    double length = 0;
    vec2 uv; // of the lattice point nearest to its middle
    vec3 xyz;
};

// Over a square around the two points, whatever their direction, with `points` a side or more; false when there is no
// way.
bool smesh_face_path_point(const smesh_face_info &face, const smesh_surface_ends &ends, int points,
                           smesh_surface_path &path);

// Over a strip along the line between the two points.
bool smesh_lattice_path_point(const smesh_face_info &face, const smesh_surface_ends &ends, smesh_surface_path &path);
