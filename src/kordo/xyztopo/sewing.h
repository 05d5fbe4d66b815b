// Faces arrive with copies of their own of every edge. The sewing finds what lies within the tolerance of each other:
// ends become one xyz vertex, curves one xyz edge, and a curve is cut where the end of another one meets it.
#pragma once

#include "kordo/core/kordo_model.h"

// ---- Whole stages, with growing tolerances ----

[[nodiscard]] int kordo_sew_xyz_topology(kordo_model &model);
[[nodiscard]] int kordo_sew_wires_by_proximity(kordo_model &model);
[[nodiscard]] int kordo_sew_wires_by_projection(kordo_model &model);

// ---- Curves ----

// Marks the curves of a face that are too short to be an edge, and makes one vertex of their ends.
[[nodiscard]] int kordo_detect_degenerated_curves(kordo_face &face);

// Makes one edge of curves of different faces that run between the same vertices. `mask` names the marks of earlier
// passes with which an edge is left out.
[[nodiscard]] int kordo_sew_overlapping_curves(kordo_model &model, int mask);

// Joins the two sides of faces that close on themselves, however they and their neighbours are divided, and sews anew
// what lies around them.
[[nodiscard]] int kordo_close_self_periodic_faces(kordo_model &model);

// ---- Ends ----

// Join the ends of curves, or of wires, to what passes by. `mask` names the marks with which a vertex is left out;
// `scale` is the part of their full value at which the tolerances stand.
[[nodiscard]] int kordo_sew_curve_ends_by_projection(kordo_model &model, int mask, double scale = 1);
[[nodiscard]] int kordo_sew_wire_ends_by_projection(kordo_model &model, int mask, double scale = 1);
[[nodiscard]] int kordo_sew_wire_ends_by_proximity(kordo_model &model, int mask, double scale = 1);

// The same within each sliver face; -1 unless slivers are being removed.
[[nodiscard]] int kordo_sew_sliver_ends_by_projection(kordo_model &model);
