// Makes the mesh of a face pass through a given point: by moving a vertex there, or by a new one.
#pragma once

#include "postprocess/crossings/intersection_repair.h"

#include <array>

struct mpp_face_point {
    vec2 uv;
    vec3 xyz;
    bool improved = false; // nearer than where the search began, or as near
    bool outside = false;  // of the trimmed face
};

// Triangles that cross have most of their corners in common, and cycle after cycle asks for the same feet. Each is kept
// with all that it depends on, at a place that follows from that; a later one there replaces it.
struct mpp_known_foot {
    const orvel_cad_face *face = nullptr;
    std::array<double, 5> from{}; // where the search began in uv, and the target
    mpp_face_point foot;
};

// The point of an element's face nearest to `target`, seen from the nearest corner. Without a face nothing is improved.
[[nodiscard]] int mpp_project_on_element_face(const smesh &mesh, const vec3 &target, int element,
                                              const mpp_intersection_params &params, mpp_face_point &nearest);

// The element that holds a uv on the face of another one, 0 for none. Makes the grid of the face when it is missing.
[[nodiscard]] int smesh_face_locate_uv(smesh &mesh, int element, const vec2 &uv, int &found);

// Makes the mesh around `container`, which holds the uv, pass through a point that stands for a vertex of the element
// `other`'s neighbourhood. `placed` is the vertex there, the last of the mesh when it is new, or 0.
struct mpp_insertion {
    int vertex = 0;    // that the point is the projection of
    int receiver = 0;  // element on the face
    int container = 0; // element on the face that holds the uv
    bool allow_insert = false;
    bool flat = false; // the face runs along what crosses it
};
[[nodiscard]] int mpp_insert_point(smesh &mesh, const mpp_insertion &how, const mpp_face_point &point,
                                   const mpp_intersection_params &params, int &placed);

// Distance to the plane of an element, -1 without a valid normal.
double mpp_point_plane_distance(const smesh &mesh, const vec3 &point, int element);

// The largest squared distance from the curve under a side to the side, or the smallest from the curve to a point; 0
// when the side lies on no curve whose points are known.
double mpp_curve_side_deviation(const smesh &mesh, int element, int side, const vec3 *point = nullptr);

// Vertices that stand for each other on several faces are linked, so that none is inserted twice.
[[nodiscard]] int mpp_link_vertices(smesh &mesh, int added, int vertex);
bool mpp_vertex_linked_on_face(const smesh &mesh, int vertex, const orvel_cad_face *face);
