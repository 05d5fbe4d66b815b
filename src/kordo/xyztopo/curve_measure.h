// How long curves are, where a point lies on them, and what a repair asks of a curve before it changes one. Ends are 0,
// at the first valid sample, and 1.
#pragma once

#include "foundation/geometry.h"
#include "kordo/core/kordo_model.h"

// ---- Measures ----

// Both lengths of a curve, from its valid samples.
void kordo_curve_update_lengths(kordo_curve &curve);

// The box of its valid samples in the parameter plane.
kordo_box<vec2> kordo_curve_uv_box(const kordo_curve &curve);

// The boxes of a face with what follows from them, from its curves that are not removed.
void kordo_face_update_uv_box(kordo_face &face);
void kordo_face_update_xyz_box(kordo_face &face);

// Length along the samples from the point at the part `fa` of segment (i, i + 1) to the point at the part `fb` of
// segment (j, j + 1), i not after j. (i, 0) is sample i.
double kordo_curve_xyz_polyline_length(const kordo_curve &curve, int i, double fa, int j, double fb);
double kordo_curve_uv_polyline_length(const kordo_curve &curve, int i, double fa, int j, double fb);
double kordo_wire_xyz_polyline_length(const kordo_wire &wire, int i, double fa, int j, double fb);

// A place on a curve or wire, by the part t of a segment.
struct kordo_place {
    int segment = 0;
    double t = 0;
    double distance2 = INFINITY; // of the point that was projected; infinite when it is too far away
    vec3 xyz;
};

// The place nearest to a point; of several the first.
template <class polyline> kordo_place kordo_nearest_place(const polyline &l, const vec3 &p, double within2 = INFINITY)
{
    kordo_place nearest;
    if (l.first_sample == l.last_sample)
        nearest = {l.first_sample, 0, length2(l.samples[l.first_sample].xyz - p), l.samples[l.first_sample].xyz};
    for (int i = l.first_sample; i < l.last_sample; i++) {
        const vec3 &a = l.samples[i].xyz, &b = l.samples[i + 1].xyz;
        double t = 0;
        const double distance2 = point_segment_dist2(p, a, b, t);
        if (distance2 < nearest.distance2)
            nearest = {i, t, distance2, a + t * (b - a)};
    }
    if (nearest.distance2 > within2)
        nearest.distance2 = INFINITY;
    return nearest;
}

// The point at the part t between two samples, all of whose values run evenly.
inline curve_sample kordo_sample_between(const curve_sample &a, const curve_sample &b, double t)
{
    return {a.t + t * (b.t - a.t), a.uv + t * (b.uv - a.uv), a.xyz + t * (b.xyz - a.xyz)};
}

// ---- Questions that the repairs share ----

// Calls `visit` with every curve of an edge that is not removed, until it answers false; false then.
template <class visitor>
bool kordo_all_curves_of_edge(const kordo_model &model, const kordo_xyz_edge &edge, visitor visit)
{
    for (const int id : edge.aliases) {
        kordo_curve *curve = model.edge_curve_refs[id].curve;
        if (kordo_curve_is_present(curve) && !visit(*curve))
            return false;
    }
    return true;
}

// Does a point face the inside of every curve of an edge, so that all can be cut there? Merged curves can't.
bool kordo_edge_faces(const kordo_model &model, const kordo_xyz_edge &edge, const vec3 &p);

// A curve with length that is alone on its xyz edge; false for null.
bool kordo_curve_is_free(const kordo_curve *curve);

// Do two curves run between the same xyz vertices, in either direction?
bool kordo_curves_join_same_vertices(const kordo_curve &a, const kordo_curve &b);

// Whether a curve was made from a mesh.
bool kordo_curve_is_discrete(const kordo_curve &curve);

// The distance within which two curves are one.
double kordo_sewing_tolerance(const kordo_curve &a, const kordo_curve &b);

// The length of the shortest curve that ends at a vertex; infinite when none does.
double kordo_shortest_curve_at(const kordo_model &model, const kordo_xyz_vertex &vertex);
