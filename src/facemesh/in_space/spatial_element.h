// An element as it stands in space: places and normals of its corners, and how sound it is, seen along the surface's
// normal. Angles and shapes are those that the metric sees, areas those of space.
#pragma once

#include "facemesh/mesh2d.h"

// How the shape of an element is measured: in space, or where elements are to be stretched in their metric.
struct spatial_measure {
    bool is_stretched = false;
    symmetric3 metric{};

    double length2(const vec3 &v) const { return is_stretched ? dot(v, metric * v) : ::length2(v); }
    // Of the parallelogram of two vectors, from their cross product.
    double area2(const vec3 &product) const { return is_stretched ? stretched_area2(product) : ::length2(product); }
    double stretched_area2(const vec3 &product) const;
};

// A triangle or quadrangle with its corners in order, and where they face in space.
struct spatial_element {
    int count = 0;
    int corners[4];
    vec3 places[4]{}, normals[4]{}; // of the surface, of length 1, or 0 where it has none
    spatial_measure measure{};
    bool is_nothing = false;
};

// The measure by the sizes at the corners of an element; false where the size function doesn't answer.
bool spatial_find_measure(mesh2d &mesh, const int *corners, int count, spatial_measure &measure);

// The corners of the triangle or quadrangle that a triangle belongs to; answers their number.
int spatial_corners(const mesh2d &mesh, int t, int (&corners)[4]);

// Whether a triangle is nothing in space: one along a pole, or between the two sides of a seam.
bool spatial_is_nothing(const mesh2d &mesh, const int *corners);

// The surface at a place of the normalised plane; false where the CAD doesn't answer.
bool spatial_look_at(mesh2d &mesh, const vec2 &uv, vec3 &xyz, vec3 &normal);

// The surface's normal where a vertex stood when it was last asked for; of length 0 before.
struct spatial_normal {
    vec2 uv;
    vec3 normal;
};

// Finds the places and normals of an element's corners, or first the corners of the element that a triangle belongs to;
// false where the CAD doesn't answer. Keeps the normals of all vertices, for which there is room.
bool spatial_place_corners(mesh2d &mesh, buffer<spatial_normal> &normals, spatial_element &element);
bool spatial_make(mesh2d &mesh, buffer<spatial_normal> &normals, int t, spatial_element &element);

// The smallest sine of a corner, negative where the element is folded over; the search ends at the first one up to
// `limit`. A triangle that stands upright on the surface answers -1, one that lies on its back -2: by their sines
// alone thin ones would look the same.
double spatial_worst_sine(const spatial_element &element, double limit = -INFINITY);
double spatial_worst_sine(const buffer<spatial_element> &elements, double limit = -INFINITY);

// How much area the corners of elements lack to have the least one each, or the sum of the squares.
double spatial_lacking_area(const buffer<spatial_element> &elements, double least, bool squared);

// The area of elements as seen from above, where one that is folded over takes from the others.
double spatial_covered_area(const buffer<spatial_element> &elements);

// How far the elements are from equilateral triangles and squares, the worst ones above all; infinity when a corner is
// turned over, and no more than a limit is told. The squared sides of a corner stand against its area; beside a tiny
// edge, where no element can be even, the angles count for more.
double spatial_distortion(const buffer<spatial_element> &elements, double limit = INFINITY);
