// How far is it from each vertex of a surface mesh, through the volume, to the wall that faces it? A session takes the
// mesh and its parameters as text, computes, and answers a size for each vertex: that distance divided by the number of
// element layers wanted between the walls.
#pragma once

#include "foundation/listener.h"
#include "foundation/text.h"
#include "foundation/vec.h"

// ---- The session (session.cpp) ----

constexpr double prox_none = 1e32; // in place of the size of a vertex that faces no wall

struct prox_params {
    orvel_mesh *mesh = nullptr; // the caller's; set once
    int verbose = 0;
    int debug = 0;
    char accelerator = 'T';  // 'o' is the one that works
    int layers = 1;          // of elements between two walls
    double gradation = 1.05; // by which their sizes grow away from the walls
    int oriented = 1;        // look through the inside of closed surfaces only

    // Callers may set these; the search by octree has no use for them.
    int before_boundary_integrity = 0;
    int holes = 1;
    double cosangle = 0.9;
    int mark_intersections = 0;

    int thread_count = 1;
    buffer<double> largest_sizes; // of each vertex: sizes above it are of no use to the caller; empty for no such bound

    // The result, of each vertex from 1: distances, or prox_none.
    buffer<double> distances;
    int vertex_count = -1;
    int volume_vertex_count = -1;
    double layer_factor = 1; // divides the distances
};

struct prox_session : listener {
    orvel_context *context = nullptr;
    prox_params params;
};

// A session with the callbacks of a context, which owns it until it is deleted; null when memory ran out.
[[nodiscard]] prox_session *prox_session_new(orvel_context *context);
void prox_session_delete(prox_session *session);

// Gives the session its mesh, in place of an earlier one and its result.
void prox_session_set_mesh(prox_session &session, orvel_mesh *mesh);

// Sets a parameter, known by the first letter of its name. -1, with a message, for an unknown name or a bad value.
int prox_session_set_param(prox_session &session, const char *key, const char *value);

// 0; -5 for exhausted memory; -1, with a message, for anything else.
[[nodiscard]] int orvel_proximity_compute(prox_session &session);

// The size that the layers need at a vertex, from 1, or prox_none.
int prox_session_get_vertex_size(prox_session &session, int vertex, double &size);

// Writes the sizes into debug_new.bb in the current directory.
int orvel_proximity_write_vertex_sizes(prox_session &session);

// Sends a text under a number as it is; to the standard error stream when nobody listens.
int prox_session_message(const prox_session &session, int number, const char *text);

constexpr const char *prox_label = "OV-PROX3D"; // opens the texts of all messages
constexpr int prox_talkative = 3;               // debug levels from which more is told
constexpr int prox_very_talkative = 6;

template <class... values> int prox_say(const prox_session &session, int number, const char *format, const values &...v)
{
    char text[4096];
    format_text(text, format, v...);
    return prox_session_message(session, number, text);
}

// ---- The surface (surface.cpp) ----

struct prox_vertex {
    vec3 xyz; // first: the octree reads it here
    vec3 normal;
    double distance = 0; // searched, then found
    int component = 0;
    bool border = false;       // on a side with one triangle
    bool non_manifold = false; // on a side with three and more
    bool found = false;        // a wall
};

struct prox_triangle {
    int vertices[3] = {0};   // first: the octree reads them here
    int neighbours[3] = {0}; // across the side opposite each corner, 0 for none
    char sides[3] = {0};     // and the number of that side there
    int component = 0;
    vec3 normal; // unit, or 0 without area

    bool on_border() const { return !neighbours[0] || !neighbours[1] || !neighbours[2]; }
};

// Triangles connected across sides of two, and the numbers of the spaces on both sides of them: the same for a sheet.
struct prox_component {
    int before = 0, behind = 0;

    bool is_sheet() const { return before == behind; }
};
constexpr int prox_air = 0; // the space that nothing encloses

// A side of a triangle.
struct prox_side {
    int a, b; // vertices, a < b
    int triangle, side;
};

// Everything counts from 1.
struct prox_surface {
    buffer<prox_vertex> vertices;
    buffer<prox_triangle> triangles;
    buffer<prox_component> components;
    buffer<prox_side> sides; // of all triangles, ordered by their vertices; from 0
    buffer<int> new_numbers; // of the mesh's vertices
    vec3 low, high;          // its box
    double epsilon = 0;      // a length

    int vertex_count() const { return vertices.count - 1; }
    int triangle_count() const { return triangles.count - 1; }
};

struct ploop;

[[nodiscard]] int prox_surface_from_mesh(orvel_mesh *mesh, prox_surface &surface);

// Numbers vertices and triangles so that neighbours in space are neighbours in memory.
[[nodiscard]] int prox_renumber_hilbert(prox_surface &surface, ploop *loops);

// Finds neighbours, components, normals, borders and spaces, and turns the triangles of a component the same way.
[[nodiscard]] int prox_geometry_prepare(prox_surface &surface);
[[nodiscard]] int prox_find_spaces(prox_surface &surface); // (spaces.cpp)

// Calls function(first, last) with the triangles around each side.
template <class function> void prox_for_each_side(prox_surface &surface, function &&call)
{
    buffer<prox_side> &sides = surface.sides;
    for (prox_side *first = sides.begin(), *last; first < sides.end(); first = last) {
        for (last = first; last < sides.end() && last->a == first->a && last->b == first->b;)
            last++;
        call(first, last);
    }
}

// ---- The search (search.cpp) ----

// The thickness of all layers between two walls when the first has the thickness 1: they grow towards the middle.
double prox_layer_factor(int layers, double gradation);

// Fills in the distances of a session that has a mesh.
[[nodiscard]] int prox_compute_octree(prox_session &session);
