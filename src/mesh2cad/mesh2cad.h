// The state of a conversion from a surface mesh to a CAD. Its steps, in this order:
//   import.h      the caller's mesh becomes a working mesh of triangles, with its ridges
//   classify.h    its faces are grouped into classes, each plane or flattened into a plane
//   build.h       every class becomes a face of a new CAD, and their borders become its edges
// The CAD preprocessing makes the context and keeps it as long as sizes and tags of the caller's mesh are asked for.
//
// Vertices, faces and components count from 1, and 0 stands for "none". An edge of the working mesh is the pair of its
// vertices in any order; sets and maps of edges are to be used in their unordered forms.
#pragma once

#include "foundation/hash.h"
#include "foundation/option.h"
#include "mesh2cad/flattening/planar_mesh.h"
#include "mesh2cad/import/vertex_graph.h"

struct hybrid_cad_translation;
struct mesh2cad_parent;
struct mesh2cad_class;

constexpr double mesh2cad_degree = 3.141593 / 180; // in radians

// ---- What the preprocessing hands in ----

constexpr int mesh2cad_deformation_low = 0;
constexpr int mesh2cad_deformation_medium = 1;
constexpr int mesh2cad_deformation_high = 2;

// Its options, named after their keys, and the way back to the caller.
struct mesh2cad_settings {
    orvel_context *context = nullptr;
    double ridge_angle = 45; // degrees
    int compute_ridges = 1;  // the angle alone makes ridges
    int deformation_control_level = mesh2cad_deformation_low;
    int use_legacy_curvature_approximation = 0;
    double input_mesh_resolution_length = 0; // compared with squared distances
    length_option max_size = {-1, 0.2};      // the import gives it a length
    bool respect_tags = true;
    bool clear_tags = false;
    bool composite_tags = true; // what has several tags gets one for their set
    bool respect_required_entities = true;
    bool debug = false;
    int verbosity = 0; // 0 to 100; a text of level n goes out from n on
    int (*message)(int code, const char *text, const int *data, int data_count, void *sink) = nullptr;
    void *message_sink = nullptr;
    const mesh2cad_parent *parent = nullptr; // when a piece of another session's result is meshed anew
};

// ---- The working mesh ----

constexpr uint32_t mesh2cad_vertex_corner = 0x1;          // ends CAD edges, or stands as a CAD point
constexpr uint32_t mesh2cad_vertex_corner_property = 0x2; // has it in the input
constexpr uint32_t mesh2cad_vertex_required = 0x4;        // must stay where it is
constexpr uint32_t mesh2cad_vertex_attached = 0x8;        // is on the CAD face that is being made

struct mesh2cad_working_vertex {
    vec3 xyz;
    int tag = 0;
    uint32_t flags = 0;       // mesh2cad_vertex_
    int feature_count = 0;    // feature and cut edges that end here
    bool left_needle = false; // was in the middle of a triangle without area, which is gone
};

constexpr uint32_t mesh2cad_face_required = 0x1;
constexpr uint32_t mesh2cad_face_owns_class = 0x2; // the one of its members that stands for a class
constexpr uint32_t mesh2cad_face_dissolved = 0x4;  // had no area and is gone: it has no neighbours and gets no CAD face

// A triangle. Corners and sides count from 0: side k lies opposite corner k and runs from the next corner to the one
// after it.
struct mesh2cad_working_face {
    int vertices[3] = {0, 0, 0};
    int neighbours[3] = {0, 0, 0};          // across each side; where more than two faces meet, they form a ring
    uint8_t neighbour_sides[3] = {0, 0, 0}; // the same side in the neighbour
    bool ridge[3] = {false, false, false};  // the side is a feature edge
    bool cut[3] = {false, false, false};    // the side is a cut edge
    uint8_t flags = 0;                      // mesh2cad_face_
    int tag = 0;
    mesh2cad_class *in_class = nullptr;
    int stamp = 0;         // of the last visit
    int component = 0;     // of the flat classification
    int flat_triangle = 0; // of the discrete face of its class

    int_pair side(int k) const { return {vertices[(k + 1) % 3], vertices[(k + 2) % 3]}; }
    // Which corner a vertex is, and so the side opposite; 3 for none.
    int corner_of(int vertex) const { return static_cast<int>(std::find(vertices, vertices + 3, vertex) - vertices); }
};

struct mesh2cad_subdomain_record {
    int face = 0; // where it begins; 0 when the input names no element that there is
    int subdomain = 0;
    int side = 0; // 1 or another value
};

// A line of edges of the input that bound no face; becomes a wire.
struct mesh2cad_ridge_line {
    int wire_id = 0;
    int first = 0,
        count = 0; // its vertices in `ridge_line_vertices`, from 0; the first and the last one may be the same
};

// A connected piece of the working mesh between feature and cut edges.
struct mesh2cad_component {
    bool valid = false;
    int contacts = 0; // with the flat that is growing
};

// A vertex from which lines may cross a cut line.
struct mesh2cad_ridge_sample {
    int vertex = 0;
    double step2 = 0; // squared length of the side that led to it
};

// ---- Classes ----

constexpr int mesh2cad_class_unfitted = 1; // one face without a plane, which gets no CAD face
constexpr int mesh2cad_class_plane = 2;
constexpr int mesh2cad_class_flat = 5;

// The points P with n . P = d.
struct mesh2cad_plane {
    vec3 e1, e2, n; // of length 1
    double d = 0;

    vec2 uv(const vec3 &p) const { return {dot(e1, p), dot(e2, p)}; }
};

// A part of the border of a class between two corners; becomes a CAD edge.
struct mesh2cad_chain {
    int first = 0, count = 0; // its vertices in `chain_vertices` of the class, from 0
    int edge_id = 0;          // of the CAD edge, the same in all classes that it bounds
    bool feature = false;     // along feature edges
    bool inside = false;      // with the class on both sides
};

// Faces that become one CAD face. A plane class lies in its plane; a flat one, also called a patch while it grows, was
// laid flat: `flat` is the state of that, `flat->face` the surface that comes of it and goes on to the CAD, and
// `flat->face->mesh` the triangles of that surface in its parameter plane.
struct mesh2cad_class {
    int type = 0; // mesh2cad_class_
    int uid = 0;
    int slot = 0;        // of the context's row of classes
    int_vector faces;    // the members, from the one on which the class was begun
    int orientation = 0; // 1 or -1: the turn of the first face in the parameter plane; 0 without one
    // Number of the CAD face, from 1, and so its place in the CAD; what becomes no face has the numbers after these.
    // The CAD knows a face by an id: this number for a flat class, minus this number for a plane one. The uid above
    // counts all classes there ever were, for messages and dumps.
    int cad_face = 0;

    mesh2cad_plane plane;             // of a plane class
    owned<mesh2cad_planar_mesh> flat; // of a flat class

    int_vector chain_vertices; // of all chains, one after the other
    buffer<mesh2cad_chain> chains;
    pair_map segment_faces; // with a parent: from an edge of the border to the member that has it
};

// ---- The context ----

struct mesh2cad_context {
    mesh2cad_settings settings;
    orvel_mesh *mesh = nullptr;        // that is converted: the caller's, a cleaned one, or one gathered from a CAD
    bool owns_mesh = false;            // not the caller's
    orvel_mesh *caller_mesh = nullptr; // when there is a cleaned one
    int_vector input_vertices;         // then: the caller's number of each vertex

    buffer<mesh2cad_working_vertex> vertices;
    buffer<mesh2cad_working_face> faces; // the triangles of the input, then two for each of its quadrangles
    int triangle_count = 0;              // of the input
    int special_vertex_count = 0;        // vertices that must become points of the CAD
    int required_face_count = 0;
    buffer<mesh2cad_subdomain_record> subdomains;
    pair_map mid_edge_vertices; // of a quadratic input: from an edge to the input vertex at its middle
    bool quadratic = false;
    bool non_manifold = false; // an edge has more than two faces

    double model_size = 0; // diagonal of the box

    // Edges of the working mesh.
    pair_hash feature_edges;  // borders, ridges, limits of tags, required edges: no class goes across
    pair_hash cut_edges;      // along which flats may be cut
    pair_hash required_edges; // of the input
    pair_hash input_ridges;
    pair_map edge_tags;                     // other than 0, of edges of the input
    pair_hash kept_tags;                    // of these edges, those whose tag the CAD has
    pair_map edge_numbers;                  // in the input
    orvel_tag_system *tag_system = nullptr; // of the composite tags, when there are any; the CAD takes it
    pair_hash required_face_sides;
    pair_map segment_edges; // to the id of the CAD edge that they belong to
    int last_edge_id = 0;   // of the CAD

    int_vector attached_vertices; // that have mesh2cad_vertex_attached

    vertex_graph surface;    // along edges between two faces
    vertex_graph free_edges; // along edges of the input that bound no face; empty without them
    buffer<mesh2cad_ridge_line> ridge_lines;
    int_vector ridge_line_vertices;
    buffer<mesh2cad_ridge_sample> ridge_samples;

    owned_row<mesh2cad_class> classes; // by mesh2cad_class_add and mesh2cad_class_delete
    int last_class_uid = 0;
    buffer<mesh2cad_component> components;
    vertex_graph faces_at; // by vertex, while flats grow
    int stamp = 0;         // last one given

    hybrid_cad_translation *hybrid = nullptr; // not owned: of a CAD that is given as meshes in part

    mesh2cad_context() = default;
    ~mesh2cad_context();
    mesh2cad_working_vertex &vertex(int id) { return vertices[id - 1]; }
    const mesh2cad_working_vertex &vertex(int id) const { return vertices[id - 1]; }
    mesh2cad_working_face &face(int id) { return faces[id - 1]; }
    const mesh2cad_working_face &face(int id) const { return faces[id - 1]; }
    const vec3 &corner(const mesh2cad_working_face &f, int k) const { return vertex(f.vertices[k]).xyz; }
};

// An empty context for a mesh, which it doesn't own; null when memory runs out.
[[nodiscard]] owned<mesh2cad_context> mesh2cad_new(orvel_mesh *mesh, const mesh2cad_settings &settings);

// Visits of faces: a face whose stamp is the one of the pass was visited. Two passes can't go on at the same time.
void mesh2cad_stamps_reset(mesh2cad_context &context);
int mesh2cad_new_stamp(mesh2cad_context &context);

// A new class without members, of the next uid; null when memory runs out.
[[nodiscard]] mesh2cad_class *mesh2cad_class_add(mesh2cad_context &context, int type);

// Frees a class and takes its members out of it.
void mesh2cad_class_delete(mesh2cad_context &context, mesh2cad_class *c);

// The caller's number of a vertex, in the mesh that he gave.
int mesh2cad_input_vertex(const mesh2cad_context &context, int vertex);

// The quadrangle of the input that a face is half of, and the face that is the other half; 0 for a triangle.
int mesh2cad_quadrangle_of(const mesh2cad_context &context, int face);
int mesh2cad_other_half(const mesh2cad_context &context, int face);

// Sends an information text when the verbosity reaches the level.
template <class... values>
void mesh2cad_trace(const mesh2cad_context &context, int level, const char *format, const values &...v)
{
    const mesh2cad_settings &s = context.settings;
    if (s.verbosity < level || !s.message)
        return;
    char text[513];
    format_text(text, format, v...);
    (void)s.message(0, text, nullptr, 0, s.message_sink);
}

// Sends a text under a code, with its numbers.
void mesh2cad_report(const mesh2cad_context &context, int code, const char *text, const int *data, int data_count);
