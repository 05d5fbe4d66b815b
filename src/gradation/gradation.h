// The gradation of the size field between two passes: sizes at neighbouring points, along the mesh and through the
// volume, differ by no more than their distance allows.
#pragma once

#include "foundation/hash.h"
#include "foundation/memory.h"
#include "foundation/metric.h"

struct dcm;
struct dcm_face;
struct veldra_params;

constexpr int volume_algorithm_octree = 2; // of the options volume_gradation_algorithm and volume_proximity_algorithm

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
[[nodiscard]] int gradation_graph_add_volume_pairs(gradation_graph &graph, const dcm &model,
                                                   const buffer<int_pair> &pairs);

// ---- Relaxation ----

// Grades the sizes of a model along a graph. `change` becomes the largest relative change of one of its iterations and
// stays as it is when there was none.
[[nodiscard]] int gradation_apply(dcm &model, const gradation_graph &graph, double &change);

// A metric with a size of 0 asks for nothing and stays as it is.
inline bool gradation_is_ignored(const aniso_metric &metric)
{
    return metric.sizes[0] == 0;
}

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

// ---- The surface as others get it ----

// The current meshes as one mesh of triangles with the CAD tags of their faces, and of the segments of the free wires,
// on a context to which nobody listens. Vertex i is model point i - 1.
struct surface_input {
    orvel_context *context = nullptr;
    orvel_mesh *mesh = nullptr;

    surface_input() = default;
    surface_input(const surface_input &) = delete;
    surface_input &operator=(const surface_input &) = delete;
    ~surface_input();
};
[[nodiscard]] int gradation_surface_input(const dcm &model, surface_input &input);

// Appends the segments of a curve or wire.
[[nodiscard]] int gradation_add_segments(const buffer<int> &points, int tag, orvel_mesh *mesh);

// ---- Neighbours through the volume ----

// Pairs of model points, from 1: for each point the nearest one in each of the eight octants around it, if it is closer
// than the size at the point. A pair may come both ways round.
[[nodiscard]] int gradation_volume_pairs_octant(const dcm &model, buffer<int_pair> &pairs);

// Pairs of model points, from 1, that an edge of a tetrahedral mesh joins through the volume. Each comes once.
[[nodiscard]] int gradation_volume_pairs_ralm(const dcm &model, buffer<int_pair> &pairs);
[[nodiscard]] int gradation_volume_pairs_from_tetra(const dcm &model, orvel_mesh *tetrahedra, buffer<int_pair> &pairs);

// By the algorithm that the run asks for.
[[nodiscard]] int gradation_volume_pairs(const dcm &model, buffer<int_pair> &pairs);

// ---- Proximity ----

// Lower the sizes where walls face each other through the volume, so that the wanted layers of elements fit between
// them, and where boundaries of a face come close to each other along it.
[[nodiscard]] int sizes_apply_volume_proximity(dcm &model);
[[nodiscard]] int sizes_apply_surface_proximity(dcm &model);

// ---- The sizing step ----

// Grades the sizes along the mesh and through the volume, in turn. The free points get new sizes. Leaves the graph
// without edges.
[[nodiscard]] int gradation_run(dcm &model, gradation_graph &graph, const int_set &free_points);

// What a run does between two passes: lowers the sizes where `walls` come close, grades them and marks what has to be
// meshed anew.
[[nodiscard]] int gradation_compute_sizes(dcm &model, bool walls = true);
