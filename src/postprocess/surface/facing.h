// Whether a triangle lies on its surface or on its back. The parameter plane doesn't tell that where a surface bends
// much beside small elements.
#pragma once

#include "run/smesh.h"

// What the normals of the elements around a vertex tell of the shape there.
struct smesh_normal_fan {
    const smesh_face_info *face = nullptr; // whose elements alone count, where that is asked for
    vec3 normals;                          // their sum
    int count = 0;
    bool on_curve = false;

    void add(const vec3 &normal) { normals += normal, count++; }
    // Whether the normals differ from each other, or one of them from the rest.
    bool is_bent() const { return length2(normals) < 0.97 * 0.97 * count * count; }
    // Beside a curve there may be too few of them to tell: between two curves a groove looks like a flat strip.
    bool is_suspect() const { return on_curve || is_bent(); }
};

// A fan without normals for each vertex, by its number.
[[nodiscard]] int smesh_make_normal_fans(const smesh &mesh, buffer<smesh_normal_fan> &fans);

// The cosine between a triangle with these vertex supports, all on one face, and its surface in the middle. Negative
// when it is folded over. `sense` is 1 or -1, the way round that the triangle should go in the parameter plane; with 0
// it should go as it does.
double smesh_facing(const smesh &mesh, const int (&supports)[3], double sense = 0);

// How much an element, or one with these vertex supports, is folded over; 0 when it isn't. Of a quadrangle one half may
// be. The face tells the sense: beside a vertex that merged curves hold off its place, an element that lies well in
// space may be turned over in the parameter plane.
double smesh_fold_of(const smesh &mesh, int element);
double smesh_fold_of(const smesh &mesh, const int *supports, int corner_count);

// Leaves of a list of elements those that are folded over, on all threads where the CAD allows it.
[[nodiscard]] int smesh_keep_folded(const smesh &mesh, buffer<int> &elements);
