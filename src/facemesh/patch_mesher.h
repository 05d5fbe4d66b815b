// The mesher of one face: settings and a boundary in, a mesh of the parameter plane out. Vertices, edges and
// elements count from 1; entry 0 of their arrays is unused.
#pragma once

#include "facemesh/mesh2d.h"

struct structured_quad_patch; // facemesh/grids/structured_grid.h

constexpr uint32_t patch_vertex_movable = 0x1; // may exchange its place with another in resilient mode

struct patch_mesher_vertex {
    vec2 uv; // real parameter plane
    vec3 xyz;
    int reference = 0;
    uint32_t flags = 0; // patch_vertex_
};

constexpr uint32_t patch_edge_internal = 0x1;   // the face lies on both sides
constexpr uint32_t patch_edge_degenerate = 0x2; // one point in space

struct patch_mesher_edge {
    int vertices[2] = {0, 0};
    uint32_t flags = 0; // patch_edge_
    uint32_t kind = 0;  // mesh2d_kind_; 0 leaves it to the flags
    int reference = 0;  // CAD edge
    int second_reference = 0;
};

struct patch_mesher_boundary {
    int vertex_count = 0;
    int edge_count = 0;
    buffer<patch_mesher_vertex> vertices;
    buffer<aniso_metric> sizes; // of the vertices: a metric, or the isotropic size in the first value, 0 when not given
    buffer<patch_mesher_edge> edges;
};

struct patch_mesher_result_vertex {
    vec2 uv; // real parameter plane
    vec3 xyz;
};

// The four corners of the box come first, then the boundary vertices in their order, then those made here.
struct patch_mesher_result {
    int vertex_count = 0;
    int element_count = 0;
    buffer<patch_mesher_result_vertex> vertices;
    buffer<aniso_metric> sizes;         // as in the boundary
    buffer<mesh2d_quad_entry> elements; // their kind is a patch_region_
};

constexpr uint32_t patch_anisotropic = 0x2;      // sizes are metrics
constexpr uint32_t patch_tight_suspected = 0x40; // output: the parameterisation looks too distorted for the tight mode
constexpr uint32_t patch_isotropic_insertion = 0x100; // for a test of the boundary only
constexpr uint32_t patch_surface_failed = 0x800; // output: points are missing where the surface could not be evaluated
constexpr uint32_t patch_count_folded = 0x1000;

// The caller sets the settings, the surface, the box, the boundary's records, and the flags patch_anisotropic,
// patch_isotropic_insertion and patch_count_folded.
struct patch_mesher : mesh2d_settings {
    orvel_cad_surface_fn surface = nullptr;
    void *surface_data = nullptr;
    double umin = -1e30, vmin = -1e30, umax = 1e30, vmax = 1e30; // where points may be placed, real plane
    int discrete = 0;
    double du2 = 0, dv2 = 0;
    uint32_t flags = 0; // patch_

    owned<patch_mesher_boundary> boundary; // used up by patch_mesher_compute
    owned<patch_mesher_result> result;
    owned<mesh2d> mesh;      // only while computing, or between the first two steps used alone and the caller's reset
    int structured_kept = 0; // the result is the structured grid
    int stopped_rows = 0;    // of boundary layers, that ended before their full thickness
    int folded_count = 0;    // elements that lie folded over, with patch_count_folded
    int_set exchanged_vertices; // boundary vertices that exchanged their places in resilient mode
};

// A mesher attached to a context, which deletes it in the end unless the caller does; null when memory runs out.
[[nodiscard]] patch_mesher *patch_mesher_new(orvel_context *context);

// Frees a mesher; first detach it with orvel_context_delete_attached_object.
void patch_mesher_delete(patch_mesher *mesher);

// Sets a setting from a text; -1 for a bad value or an unknown key, which changes nothing.
[[nodiscard]] int patch_mesher_set_param(patch_mesher *mesher, const char *key, const char *value);

// Allocates the boundary, all zero, once; a count that is not positive is refused.
[[nodiscard]] int patch_mesher_set_vertex_count(patch_mesher *mesher, int count);
[[nodiscard]] int patch_mesher_set_edge_count(patch_mesher *mesher, int count);
[[nodiscard]] int patch_mesher_set_vertex_metric(patch_mesher *mesher, int vertex, const double values[10]);

// The first two steps of a computation, also used alone to test whether a boundary crosses itself: builds mesher.mesh
// from the boundary, then triangulates the boundary. skip_preparation leaves the boundary of a full-quadrangle face as
// it is.
[[nodiscard]] int patch_mesher_build_domain(patch_mesher *mesher);
[[nodiscard]] int patch_mesher_boundary_mesh(patch_mesher *mesher, int skip_preparation);

// Meshes the face; the result is there when the status is 0.
[[nodiscard]] int patch_mesher_compute(patch_mesher *mesher);

// Copies an element of the result: its vertex count, that many vertices and its patch_region_.
[[nodiscard]] int patch_mesher_get_element(const patch_mesher *mesher, int element, int &count, int vertices[4],
                                           int &kind);
