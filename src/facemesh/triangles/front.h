// The advancing front: points are placed at unit metric length from the edges of the front, inserted, and the triangles
// that they close are frozen, until no free triangle is left.
#pragma once

#include "facemesh/metric_length.h"
#include "facemesh/triangles/delaunay.h"

// ---- Front edges ----

constexpr uint32_t mesh2d_front_existing = 0x1; // merged with or replaced by an existing vertex
constexpr uint32_t mesh2d_front_inserted = 0x2; // became a new vertex
constexpr uint32_t mesh2d_front_tight = 0x4;    // placed for a distorted parameterisation
constexpr uint32_t mesh2d_front_rejected = 0x8; // refused by the insertion for good
constexpr uint32_t mesh2d_front_near = 0x10;    // measured to lie near both ends of its edge

struct mesh2d_front_point {
    vec2 uv; // normalised
    vec3 xyz;
    mesh2d_metric2d metric;
    mesh2d_size size;
    int vertex = 0;     // that the point became or was merged with, 0 until then
    uint32_t flags = 0; // mesh2d_front_
};

constexpr uint32_t mesh2d_candidate_done = 0x2;          // closed by an accepted triangle
constexpr uint32_t mesh2d_candidate_existing_apex = 0x4; // point 0 is the inner triangle's third vertex

// An edge of the front with the points proposed for it.
struct mesh2d_front_candidate {
    int a = 0, b = 0;             // its ends, the free region on the left
    int inner_triangle = 0;       // the free triangle at the edge
    int outer_triangle = 0;       // the one on the other side when it is not free, else 0
    int outer_edge = -1;          // which edge of that one it is, from 0
    int point_count = 1;          // 1 in triangle mode, 2 in the quadrangle modes
    mesh2d_front_point points[2]; // the first above a, the second above b; triangle mode has only the first
    int retry_count = 0;          // passes in which the edge was carried over
    uint32_t flags = 0;           // mesh2d_candidate_
};

// ---- Point grid ----

// A square of the normalised plane with the vertices in it.
struct mesh2d_point_node {
    // Of all vertices that were ever in it.
    mesh2d_extent extent;      // in space
    double measure = INFINITY; // the inverse of the largest size

    int first = 0; // item of a leaf, 0 when it is empty; else the first of four children in a row
    int count = 0; // of items, -1 when the node is divided

    bool is_divided() const { return count < 0; }
};
static_assert(sizeof(mesh2d_point_node) == 64); // a cache line

// The vertices that proximity tests see, over the normalised plane.
struct mesh2d_point_grid {
    const mesh2d *owner = nullptr; // gives the places of the vertices
    int nx = 0, ny = 0;            // cells, as wide as a boundary edge
    double cell_width = 0, cell_height = 0;
    vec2 origin;
    vec2 tree_scale;                 // units of the deepest nodes in one of the plane
    buffer<mesh2d_point_node> nodes; // the root is 0
    buffer<int> next;                // next item of the same leaf; items count from 1
    buffer<int> values;              // vertex of each item
};

// The search for a close vertex in the tight modes, where a box in the plane says little about distances.
struct mesh2d_cell_grid {
    mesh2d_point_grid *grid = nullptr;
    vec2 uv;
    vec3 xyz;
    mesh2d_size size;
    double too_close_distance = 0;
};

// ---- Run ----

// The edge under a point that lies near both of its ends.
struct mesh2d_front_base {
    int a = 0, b = 0;
};

constexpr uint32_t mesh2d_frontal_changed = 0x1;          // the pass leaves work for the next one
constexpr uint32_t mesh2d_frontal_metric_criterion = 0x2; // insertions use the metric in-circle test

struct mesh2d_frontal_context {
    mesh2d *mesh = nullptr;
    int start_count = 0; // points when the passes began
    buffer<mesh2d_front_candidate> candidates;
    buffer<int> accepted;            // triangles accepted in the current pass
    buffer<mesh2d_front_base> bases; // of the points made in the current pass, in their order; 0 and 0 without one
    int first_made = 0;              // of those points
    mesh2d_insert_workspace workspace;
    mesh2d_point_grid point_grid;
    mesh2d_cell_grid cell_grid;
    mesh2d_surface_eval eval; // of this run, behind both polylines of the mesh
    int free_colour = 0;      // of the region still to mesh
    int frozen_colour = 0;    // of final triangles and all outside the domain
    uint32_t flags = 0;       // mesh2d_frontal_
};

inline bool is_frozen(const mesh2d_frontal_context &context, int t)
{
    return context.mesh->colours[t] == context.frozen_colour;
}

// Makes a triangle final, and one from whose edges the front goes on. Not the one that has a whole pole for a side: in
// space it goes all round that, and may reach much farther elsewhere than its corners tell.
[[nodiscard]] inline int mesh2d_freeze(mesh2d_frontal_context &context, int t)
{
    if (is_frozen(context, t) || has_degenerate_side(context.mesh->triangles[t]))
        return status_ok;
    context.mesh->colours[t] = static_cast<uint16_t>(context.frozen_colour);
    return context.accepted.append(t);
}

// Whether a pass forces the triangles of a front edge: the first ones do, later only one now and then.
inline bool is_forcing_due(const mesh2d_front_candidate &candidate)
{
    constexpr int always = 2, period = 5;
    return candidate.retry_count <= always || candidate.retry_count % period == 0;
}

// Fills the domain of a classified boundary mesh with points and compacts it.
[[nodiscard]] int mesh2d_generate_frontal(mesh2d &mesh);

// The steps of a pass, in their order.
[[nodiscard]] int mesh2d_frontal_create_points(mesh2d_frontal_context &context);
[[nodiscard]] int mesh2d_frontal_insert_points(mesh2d_frontal_context &context, int &inserted, int &retries);
[[nodiscard]] int mesh2d_frontal_accept_triangles(mesh2d_frontal_context &context, int &open);
[[nodiscard]] int mesh2d_frontal_force_triangles(mesh2d_frontal_context &context);
[[nodiscard]] int mesh2d_frontal_sort_candidates(mesh2d_frontal_context &context);
[[nodiscard]] int mesh2d_frontal_accept_neighbours(mesh2d_frontal_context &context);

// The triangle now on the free side of a front edge and its vertex opposite the edge; 0 and 0 when there is none.
[[nodiscard]] int mesh2d_front_inner_triangle(mesh2d &mesh, const mesh2d_front_candidate &candidate, int &triangle,
                                              int &apex);

// ---- Placement ----

// A vertex as the end of a segment to measure, with its metric of the plane when that counts.
[[nodiscard]] int mesh2d_vertex_end(mesh2d &mesh, int vertex, bool with_metric, mesh2d_length_end &end);

// The metric length between a point and the edge a-b under it, infinite where the edge doesn't reach. A point lower
// than the least height makes a useless triangle with an edge that stays.
constexpr double mesh2d_least_height = 0.25;
[[nodiscard]] int mesh2d_height_over_edge(mesh2d &mesh, const mesh2d_front_point &point, int a, int b, double &height);

// Whether a point would lie flat on an edge that stays: the proximity test sees vertices, and those of a long edge are
// far away. The workspace has the cavity of the point, which ends at such edges.
[[nodiscard]] int mesh2d_frontal_lies_on_edge(mesh2d &mesh, const mesh2d_insert_workspace &workspace,
                                              const mesh2d_front_point &point, bool &flat);

// A candidate's point as the end of a segment to measure.
inline mesh2d_length_end mesh2d_front_point_end(const mesh2d_front_point &point)
{
    return {point.uv, point.xyz, point.metric, point.size};
}

// Places the point of a triangle-mode candidate; accepted is 1 when the edge joins the front. Never fails.
[[nodiscard]] int mesh2d_frontal_ideal_point(mesh2d &mesh, mesh2d_front_candidate &candidate, int &accepted);

// A first guess of the apex over a-b: equilateral in the two metrics.
void mesh2d_frontal_apex(const vec2 &a, const mesh2d_metric2d &metric_a, const vec2 &b, const mesh2d_metric2d &metric_b,
                         vec2 &apex);

// The place at a metric length along the last integration of a polyline, which went from start to end, or ahead of the
// end when that is nearer.
vec2 mesh2d_polyline_place(const mesh2d_length_polyline &polyline, float mesh2d_length_sample::*length, double wanted,
                           const vec2 &start, const vec2 &end);

// The same at length 1, by the lengths of the plane or in space.
void mesh2d_polyline_unit_point(const mesh2d_length_polyline &polyline, const vec2 &start, const vec2 &end, vec2 &uv);
void mesh2d_polyline_unit_point_3d(const mesh2d_length_polyline &polyline, const vec2 &start, const vec2 &end,
                                   vec2 &uv);

// Places the point of a triangle-mode candidate by lengths in space alone, for distorted parameterisations. The lengths
// are those from a and b; accepted stays as it is when there is no such place.
[[nodiscard]] int mesh2d_frontal_tight_point(mesh2d &mesh, mesh2d_front_candidate &candidate, int &accepted,
                                             double &length_a, double &length_b);

// The same in the quadrangle modes: two points square to the edge, with meshflow along the metric's directions. first
// is 1 in the first front, where they may lie further apart.
[[nodiscard]] int mesh2d_quad_ideal_points(mesh2d &mesh, mesh2d_front_candidate &candidate, int first, int &accepted);
[[nodiscard]] int mesh2d_quad_ideal_points_meshflow(mesh2d &mesh, mesh2d_front_candidate &candidate, int first,
                                                    int &accepted);

// Orders the front in chains of edges that share a vertex.
[[nodiscard]] int mesh2d_quad_chain_candidates(mesh2d_frontal_context &context);

// Forces and pairs the two triangles of a quadrangle-mode candidate.
[[nodiscard]] int mesh2d_quad_accept_candidate(mesh2d_frontal_context &context, int candidate);

// Halves the inner edges that are much too long when the front or the optimisation has come to its end, and swaps edges
// around. The optimisation looks only where triangles changed since the start stamp. count tells how many are halved,
// and the triangles that changed carry the stamp or a later one, which it becomes. Nothing unfolds elements after the
// last call.
[[nodiscard]] int mesh2d_halve_long_edges(mesh2d &mesh, int start, int &stamp, int &count, bool is_last = false);

// ---- Proximity ----

[[nodiscard]] int mesh2d_point_grid_insert(mesh2d_point_grid &grid, const vec2 &uv, int vertex);
void mesh2d_point_grid_remove(mesh2d_point_grid &grid, int vertex);

// Makes the grid, with the vertices that are in the mesh.
[[nodiscard]] int mesh2d_frontal_build_point_grid(mesh2d_frontal_context &context);

// A vertex within the too-close distance of a place, 0 when there is none.
[[nodiscard]] int mesh2d_frontal_too_close(mesh2d_frontal_context &context, const vec2 &uv, const vec3 &xyz,
                                           const mesh2d_metric2d &metric, const mesh2d_size &size, int &vertex);

// The same by distances in space, cell by cell.
void mesh2d_cell_grid_query_begin(mesh2d_cell_grid &grid, const vec2 &uv, const vec3 &xyz, const mesh2d_size &size,
                                  double too_close_distance);
int mesh2d_cell_grid_search(mesh2d_cell_grid &grid, mesh2d &mesh);

// Whether a candidate's point needs that search; triangles is room to work in.
bool mesh2d_frontal_needs_cell_search(mesh2d &mesh, const mesh2d_front_candidate &candidate, int point,
                                      buffer<int> &triangles);

// Calls insert(area tolerance, number left) until none is left: what a strict tolerance refuses may get in under the
// next one.
template <class insert_fn> [[nodiscard]] int mesh2d_insert_in_passes(insert_fn insert)
{
    constexpr double first_tolerance = 1e-4, last_tolerance = 1e-6;
    constexpr int most_passes = 6;
    double tolerance = first_tolerance;
    int left = 1;
    for (int pass = 0; pass < most_passes && left > 0; pass++) {
        left = 0;
        TRY(insert(tolerance, left));
        tolerance = std::max(0.1 * tolerance, last_tolerance);
    }
    return status_ok;
}
