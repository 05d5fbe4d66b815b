// The size or metric wanted along a curve, ridges, and the way from a place on one face edge to the same place on
// another one of its curve.
#pragma once

#include "sizing/dcm.h"

// uv may be null: it is then evaluated at t.
[[nodiscard]] int size_edge_iso(const dcm_edge &edge, double t, const vec2 *uv, float &size);
[[nodiscard]] int size_edge_metric(const dcm_edge &edge, double t, const vec2 *uv, aniso_metric &out);

[[nodiscard]] int size_wire_iso(const dcm_wire &wire, double t, const vec3 &xyz, float &size);
[[nodiscard]] int size_wire_metric(const dcm_wire &wire, double t, const vec3 &xyz, aniso_metric &out);

// Writes the directions of a metric that follows the edge or wire at t; the other one is null.
[[nodiscard]] int metric_edge_tangent_frame(const dcm_edge *edge, const dcm_wire *wire, double t, aniso_metric &out);

// A unit vector at right angles to a unit vector.
vec3 size_perpendicular(const vec3 &direction);

// A place on a curve as its reference edge sees it.
struct curve_point {
    double t = 0;
    vec2 uv;
    vec3 xyz;
};

// The sizes wanted at places along a curve or wire: the smallest of what all faces around it and the curve itself ask
// for. The reference edge wins between equal weights.
[[nodiscard]] int size_curve(const dcm &model, const dcm_curve_spec &curve, const buffer<curve_point> &at,
                             buffer<aniso_metric> &sizes);

// The metric at point i of an edge's discretisation, where the metrics of all faces around it meet, bounded by those of
// two neighbours at the distances da and db. A failure leaves out as far as it got.
void metric_dcm_edge_vertex(const dcm_edge &edge, int i, const aniso_metric &a, double da, const aniso_metric &b,
                            double db, aniso_metric &out);

// The same for point i of a wire, with the neighbours' metrics as they are.
void metric_dcm_edge_point(const dcm_wire &wire, int i, const aniso_metric &a, const aniso_metric &b,
                           aniso_metric &out);

// Unit tangent of the support polyline of the edge or wire, the other one being null, at the chord length `abscissa`
// from its start, or at the curve parameter t. -1 when the whole polyline has no length.
[[nodiscard]] int dcm_polyline_tangent_at_param(const dcm_edge *edge, const dcm_wire *wire, double abscissa,
                                                vec3 &tangent);
[[nodiscard]] int dcm_polyline_tangent_at(const dcm_edge *edge, const dcm_wire *wire, double t, vec3 &tangent);

// The parameter on `to` of the place that has parameter t on `from`, both of one curve. `search` is 0 at first and kept
// from call to call while t increases. -1 when only one of the two has a length.
[[nodiscard]] int dcm_edge_map_parameter(const dcm_edge &from, const dcm_edge &to, double t, int &search,
                                         double &mapped);

// Marks the curves along which the surface folds, and the free ones, as ridges.
[[nodiscard]] int pass_mark_ridge_edges(dcm &model);
