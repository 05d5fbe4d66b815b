// The gradation of the size field between two passes: sizes at neighbouring points, along the mesh and through the
// volume, differ by no more than their distance allows.
#pragma once

#include "foundation/hash.h"
#include "foundation/memory.h"
#include "foundation/metric.h"

struct dcm;
struct dcm_face;
struct veldra_params;

// ---- The graph along which sizes are graded ----

struct gradation_graph_edge {
    int i = 0, j = 0;    // model points
    bool volume = false; // neighbours through the volume
    double length = 0;
};

struct gradation_graph {
    buffer<gradation_graph_edge> edges;
    buffer<char> frozen; // per model point: it keeps its size, which still bounds its neighbours; empty for none
};

// Append the edges of a face mesh, the sides of all fixed elements, the segments of all free wires, and pairs of points
// that count from 1.
[[nodiscard]] int gradation_graph_add_face_edges(gradation_graph &graph, const dcm_face &face);
[[nodiscard]] int gradation_graph_add_polygon_edges(gradation_graph &graph, const dcm &model);
[[nodiscard]] int gradation_graph_add_wire_edges(gradation_graph &graph, const dcm &model);
[[nodiscard]] int gradation_graph_add_volume_pairs(gradation_graph &graph, const dcm &model, const pair_hash &pairs);

// ---- Relaxation ----

// Grades the sizes of a model along a graph. `change` becomes the largest relative change of one of its iterations and
// stays as it is when there was none.
[[nodiscard]] int gradation_apply(dcm &model, const gradation_graph &graph, double &change);

// What the relaxation of an edge takes beside its sizes: the frozen points are those of the graph, or null.
struct gradation_rules {
    const veldra_params &params;
    const char *frozen = nullptr;
};

// Lets the ends of an edge bound each other. A size of 0 is left alone; -1 is unset and taken from the other end.
// Answers the relative change.
double gradation_relax_edge_iso(const gradation_rules &rules, const gradation_graph_edge &edge, aniso_metric *sizes);

// The same for metrics, of which `start` are the copies from before the iteration. No size falls below the isotropic
// one of `floors`. Changes come for both ends.
void gradation_relax_edge_aniso(const gradation_rules &rules, const gradation_graph_edge &edge,
                                const aniso_metric *start, const aniso_metric *floors, aniso_metric *metrics,
                                double change[2]);

// ---- Imposed discretisations ----

// The points at the ends of imposed discretisations whose sizes follow from those of their neighbours.
[[nodiscard]] int gradation_collect_dcad_free_points(const dcm &model, int_set &free_points);

// Marks the points that keep their sizes.
[[nodiscard]] int gradation_freeze_discrete_points(const dcm &model, const int_set &free_points,
                                                   gradation_graph &graph);

// ---- Neighbours through the volume ----

// Pairs of model points, from 1: for each point the nearest one in each of the eight octants around it, if it is closer
// than the size at the point. A pair may come both ways round.
[[nodiscard]] int gradation_volume_pairs_octant(const dcm &model, pair_hash &pairs);

// Pairs of model points, from 1, that an edge of a tetrahedral mesh joins through the volume. Each comes once.
[[nodiscard]] int gradation_volume_pairs_ralm(const dcm &model, pair_hash &pairs);
[[nodiscard]] int gradation_volume_pairs_from_tetra(const dcm &model, orvel_mesh *tetrahedra, pair_hash &pairs);

// By the algorithm that the run asks for.
[[nodiscard]] int gradation_volume_pairs(const dcm &model, pair_hash &pairs);

// ---- The sizing step ----

// Grades the sizes along the mesh and through the volume, in turn. The free points get new sizes. Leaves the graph
// without edges.
[[nodiscard]] int gradation_run(dcm &model, gradation_graph &graph, const int_set &free_points);

// What a run does between two passes: grades the sizes and marks what has to be meshed anew.
[[nodiscard]] int gradation_compute_sizes(dcm &model);
