// Puts new vertices between two others, on the CAD and not on the straight line: on a curve, a wire or a face.
//
// Where on the way they go is told by a ratio of distances in space: that from the first end over the sum of both. A
// new vertex is the last one of the mesh. When nothing is `placed`, with status 0, there is no good place.
#pragma once

#include "postprocess/surface/surface_path.h"

struct smesh_ratio {
    double wanted = 0.5;
    double tolerance = 0.2; // relative

    bool holds(double ratio) const { return ratio >= (1 - tolerance) * wanted && ratio <= (1 + tolerance) * wanted; }
};

// ---- On curves and wires ----

// On all CAD edges under a mesh edge, which runs from a to b or back.
[[nodiscard]] int smesh_place_on_edge_curve(smesh &mesh, int edge, int a, int b, const smesh_ratio &ratio,
                                            bool &placed);

// On the wires under a free edge. The vertex becomes the edge's second-order node, or `cuts` the edge in two; the new
// half is then the last edge.
[[nodiscard]] int smesh_place_on_wire(smesh &mesh, int edge, const smesh_ratio &ratio, bool cuts, bool &placed);

// ---- On faces ----
// From a to b, whose vertex supports on one face are given.

// On the straight line in the parameter plane.
[[nodiscard]] int smesh_place_on_face(smesh &mesh, const int supports[2], const smesh_ratio &ratio, bool &placed);

// Near the middle of the way in space, even where the straight line in the parameter plane goes astray: for
// second-order nodes. The two differ in how they tell that a line went astray, and in where they look then.
[[nodiscard]] int smesh_face_split_point(smesh &mesh, const int supports[2], const smesh_ratio &ratio, bool &placed);
[[nodiscard]] int smesh_face_split_point_new(smesh &mesh, const int supports[2], const smesh_ratio &ratio,
                                             bool &placed);

// ---- Steps of these ----

// A point on the line between two places in the parameter plane of a face.
struct smesh_face_place {
    double s = 0; // 0 at the first end, 1 at the second
    vec2 uv;
    vec3 xyz;
    double ratio = 0;
};

// Looks for the ratio between the points a and b by bisection, and ends at the last place tried.
[[nodiscard]] int smesh_bisect_on_face(orvel_cad_face *face, const vec2 (&uv)[2], const vec3 &a, const vec3 &b,
                                       const smesh_ratio &ratio, smesh_face_place &place);

// Whether a place is near the straight line in space, or could be brought nearer.
bool smesh_straighten(orvel_cad_face *face, const smesh_surface_ends &ends, double ratio, smesh_face_place &place);

// Adds a vertex on a face.
[[nodiscard]] int smesh_add_face_vertex(smesh &mesh, orvel_cad_face *face, const vec2 &uv, const vec3 &xyz);

// Gives a vertex between two others the size wanted there.
void smesh_set_size_between(smesh &mesh, int vertex, int a, int b);
