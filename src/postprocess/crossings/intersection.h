// Do two triangles, or a triangle and an edge, cross or overlap? Neighbours touch at what they share; only what goes
// beyond that counts.
//
// The tests on a mesh take its element records and use their cached normals. A trial triangle needs no place in the
// mesh.
#pragma once

#include "postprocess/element_grid.h"

constexpr int smesh_apart = 0;
constexpr int smesh_crossing = 1;
constexpr int smesh_overlapping = 2; // in one plane
constexpr int smesh_folded = 3;      // two triangles lie on each other across their common side
constexpr int smesh_edge_is_side = 3;
constexpr int smesh_edge_enters = 4; // it leaves a corner of the triangle along the triangle

// ---- On points ----
// Normals are of triangle_unit_normal, or null when unknown. Boxes farther apart than `tolerance` don't meet.

bool triangles_intersect_3d(const vec3 (&a)[3], const vec3 (&b)[3], const vec3 *normal_a, const vec3 *normal_b,
                            double tolerance);

// smesh_apart, smesh_crossing or smesh_overlapping. `lenient` also finds a segment that ends on the plane.
int triangle_segment_intersect_3d(const vec3 (&triangle)[3], const vec3 (&segment)[2], const vec3 *normal,
                                  double tolerance, bool lenient);

// Whether a segment in the plane of a triangle has a part in it.
bool coplanar_segment_intersects_3d(const vec3 (&triangle)[3], const vec3 (&segment)[2], const vec3 &normal);

// ---- On a mesh ----

struct smesh_shared_corners {
    int count = 0;
    int vertices[3] = {0, 0, 0};
};

// smesh_apart, smesh_crossing, smesh_overlapping or smesh_folded.
int smesh_triangles_intersect(const smesh &mesh, const smesh_element &a, const smesh_element &b,
                              smesh_shared_corners *shared = nullptr);

// smesh_apart, smesh_crossing, smesh_overlapping, smesh_edge_is_side or smesh_edge_enters.
int smesh_triangle_edge_intersect(const smesh &mesh, const smesh_element &element, const smesh_edge &edge);

// The same for the side of `b` from a corner to the next; smesh_apart when it has a corner of `a`.
int smesh_triangle_element_edge_intersect(const smesh &mesh, const smesh_element &a, const smesh_element &b,
                                          int corner);

// What an element would be as the triangle of three vertices: on the same face, with its own normal.
struct smesh_trial : smesh_element {
    vec3 normal;
};
smesh_trial smesh_trial_triangle(const smesh &mesh, const smesh_element &element, int a, int b, int c);

// The same tests with trial triangles.
int smesh_triangles_intersect(const smesh &mesh, const smesh_trial &a, const smesh_element &b);
int smesh_triangles_intersect(const smesh &mesh, const smesh_trial &a, const smesh_trial &b);
int smesh_triangle_edge_intersect(const smesh &mesh, const smesh_trial &trial, const smesh_edge &edge);

// Whether a trial triangle meets any triangle or wire edge near it, but for those that is_skipped(item) names by the
// number of the element or minus that of the edge. There must be an element grid.
template <class skip> bool smesh_trial_intersects(const smesh &mesh, const smesh_trial &trial, skip is_skipped)
{
    vec3 min, max;
    smesh_element_bbox(mesh, trial, min, max);
    smesh_grid_walk walk(mesh, min, max);
    while (walk.next()) {
        if (is_skipped(walk.item))
            continue;
        if (walk.item > 0 ? smesh_triangles_intersect(mesh, trial, mesh.element(walk.item))
                          : smesh_triangle_edge_intersect(mesh, trial, mesh.edge(-walk.item)))
            return true;
    }
    return false;
}
