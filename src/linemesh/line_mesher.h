// The line meshes of a run: a polyline for every edge of every face, and one for every free wire. An edge shared by
// several faces has a polyline in each, in that face's parameter plane; the segments that cover the same stretch of the
// curve are twins, and whatever is done to one of them is done to all, or the faces would not fit together.
//
// Faces, edges, segments and line vertices count from 0; point numbers, pairs and groups from 1, 0 is none. Segment
// records never move. Line vertices do, whenever one is added.
#pragma once

#include "foundation/grid.h"
#include "foundation/hash.h"
#include "foundation/interrupt.h"
#include "foundation/listener.h"
#include "foundation/memory.h"
#include "foundation/multimap.h"
#include "foundation/vec.h"
#include "sizing/dcm.h"

struct line_mesh_edge;
struct line_mesh_face;
struct line_mesher;

// ---- Points ----

constexpr unsigned line_vertex_on_seam = 0x1; // seam_uv stands in place of uv
constexpr unsigned line_vertex_removed = 0x2;

// One point of one polyline: a point of the model has as many of them as face edges run through it.
struct line_mesh_vertex {
    double t = 0; // parameter on the edge or wire
    vec2 uv;      // on the face; 0 on a wire
    vec3 xyz;
    double uv_abscissa = 0; // length of the support polyline in the parameter plane, from the start; 0 on a wire
    double abscissa = 0;    // the same in space
    vec2 seam_uv;           // where the face's first edge end with the same uv extremity lies
    double seam_gap = 0;    // from uv to seam_uv, 0 unless the vertex is on a seam
    int face_point = 0;     // number in the face; edge ends with the same uv extremity share it; 0 on a wire
    int point = 0;          // number in the model; the twins of a point share it
    unsigned flags = 0;     // line_vertex_
};

inline const vec2 &line_vertex_uv(const line_mesh_vertex &vertex)
{
    return vertex.flags & line_vertex_on_seam ? vertex.seam_uv : vertex.uv;
}

// ---- Segments ----

constexpr unsigned line_segment_fixed = 0x1;    // never split: all there is of an edge without length
constexpr unsigned line_segment_no_split = 0x2; // frozen by the crossing repair
constexpr unsigned line_segment_removed = 0x4;

struct line_mesh_segment {
    line_mesh_edge *edge = nullptr; // or the wire
    int index = 0;                  // in the face's segments; 0 on a wire
    int vertices[2] = {0, 0};       // start and end, in the direction of the edge
    double length = 0;              // along the support polyline
    int orientation = 0;            // 1 along its curve, or the first one of corresponding curves, -1 against it
    int first_support = 0;          // range of the support points that it spans
    int last_support = 0;
    line_mesh_segment *next = nullptr; // on the same edge
    line_mesh_segment *previous = nullptr;

    // The segments of all faces on the same stretch of the curve, itself included: a chain that all of them share.
    line_mesh_segment *first_twin = nullptr;
    line_mesh_segment *next_twin = nullptr;
    int twin_count = 0;
    int curve_faces = 0; // face edges on its curve, the periodic ones left out
    int group = 0;       // its twins' place in line_mesher::groups, from 1; 0 on a wire
    int pair = 0;        // in line_mesh_face::pairs, 0 when in none

    double uv_length2 = 0;  // squared chords, as line_mesh_compute_segment_lengths found them
    double xyz_length2 = 0; // before any repair; a half keeps those of the whole
    int visit = 0;          // line_mesher::visit when the 3D proximity pass last met it
    int stamp = 0;          // line_mesher::stamp when it was last changed
    unsigned flags = 0;     // line_segment_
};

// Two neighbours that only split and merge together, so that their edge keeps an even number of segments.
struct line_mesh_pair {
    line_mesh_edge *edge = nullptr;
    line_mesh_segment *first = nullptr;
    line_mesh_segment *second = nullptr; // the first one again on a degenerated edge
};

// Segment records are cut from blocks that double in size, and used again.
struct line_mesh_segment_block {
    records<line_mesh_segment> segments;
    int used = 0;
    owned<line_mesh_segment_block> older;
};

struct line_mesh_segment_pool {
    owned<line_mesh_segment_block> block;
    line_mesh_segment *spare = nullptr; // chained by `next`
    int spare_count = 0;
};

// ---- Edges and wires ----

constexpr unsigned line_edge_double = 0x8;        // another edge joins the same two points: needs two segments
constexpr unsigned line_edge_rediscretise = 0x40; // to be cut anew in this pass
constexpr unsigned line_edge_import = 0x80;       // gives the model the coordinates of its curve's points
constexpr unsigned line_edge_changed = 0x100;     // has won or lost points in this pass

// The polyline of an edge of a face, or of a free wire.
struct line_mesh_edge {
    line_mesher *mesher = nullptr;
    line_mesh_face *face = nullptr;   // none for a wire
    const dcm_line *source = nullptr; // what it stands for: a dcm_edge, or a dcm_wire

    // From the start of the support polyline up to each of its points. Lengths in space are those of the source until
    // they are stretched: equal distances are then the same place on all twins.
    buffer<double> support_length;
    buffer<double> support_uv_length; // empty for a wire
    double scale = 1;                 // its own length over that of its longest twin

    line_mesh_segment *first = nullptr;
    int point_count = 0; // segments + 1

    // The size field along it: how many segments are wanted from the start up to each abscissa.
    buffer<double> backmap_abscissae;
    buffer<double> backmap_counts;
    int final_segments = 0;  // that the size field asks for
    int required_points = 0; // asked for by the caller, 0 is none
    unsigned flags = 0;      // line_edge_

    const dcm_edge &source_edge() const { return static_cast<const dcm_edge &>(*source); } // of an edge of a face
    const dcm_wire &source_wire() const { return static_cast<const dcm_wire &>(*source); }

    bool is_closed() const { return source->vertex_ids[0] == source->vertex_ids[1]; }
    bool is_degenerated() const { return face && (source_edge().flags & dcm_edge_degenerated); }
    bool has_given_points() const // by the discrete CAD
    {
        return face ? source_edge().flags & dcm_edge_imposed : source_wire().flags & dcm_wire_imposed;
    }
    bool is_imposed() const { return has_given_points() || required_points > 0; }
    double length() const { return support_length.back(); }
};

// A wire is an edge without a face and without a parameter plane.
using line_mesh_wire = line_mesh_edge;

// ---- Faces ----

constexpr unsigned line_face_valid = 0x1;      // no edge without length, but for degenerated ones
constexpr unsigned line_face_crossings = 0x2;  // its boundary crosses itself, and no repair helped
constexpr unsigned line_face_to_process = 0x4; // by the thin-strip optimisation or the crossing repair
constexpr unsigned line_face_rebuilt = 0x8;    // some edge was cut anew in this pass
constexpr unsigned line_face_full_quads = 0x10;
constexpr unsigned line_face_unmeshed = 0x20;       // the surface stage could not mesh it; line repairs pass it over
constexpr unsigned line_face_pair_crossings = 0x40; // as line_face_crossings, of the chords across its pairs

struct line_mesh_face {
    line_mesher *mesher = nullptr;
    const dcm_face *source = nullptr;     // whose boundary it is
    records<line_mesh_edge> edges;        // in the order of the source
    buffer<line_mesh_segment *> segments; // of all edges, removed ones included until the next recompute
    int point_counter = 0;                // last face point number given
    int most_segments = 0;                // up to which repairs may split them in this pass; 0 before the first one

    owned<grid2d> grid;           // uv boxes of the segments by index, and of the pairs by their negative number
    owned<grid3d> walls;          // boxes of their curves in space, while thin strips are looked for
    buffer<line_mesh_pair> pairs; // of a full-quadrangle face, entry 0 unused; empty until they are built

    int decimated_points = 0;
    int split_points = 0;
    int strip_points = 0;         // made by the thin-strip optimisation
    double max_length_change = 0; // squared chords after the repairs over those that the size field gave
    double min_length_change = 0;
    const line_mesh_edge *stuck_edge = nullptr; // one that was last met in a crossing and that no repair may change
    unsigned flags = 0;                         // line_face_
};

// ---- The line mesher ----

// Two segments as a boundary of their own. Ends at the same point of the model are one vertex.
struct line_mesh_trial {
    orvel_cad_face *face = nullptr;
    int vertex_count = 0; // 2 to 4
    vec2 uv[4];
    vec3 xyz[4];
    int segments[2][2] = {{0, 0}, {0, 0}}; // start and end vertex, from 0
};

// Asks the face mesher whether both segments can stand in one mesh.
using line_mesh_trial_fn = int (*)(line_mesher &mesher, const line_mesh_trial &trial, bool &separable);

constexpr unsigned line_mesher_correct_intersections = 0x2; // keep the boundaries of different faces apart
constexpr unsigned line_mesher_full_quads = 0x20;           // some face is meshed with full quadrangles

// Frees all line meshes with itself. It must stay where it is once it is built.
struct line_mesher : listener {
    // Set by the run that creates it.
    const dcm *model = nullptr; // with all that it has read of the CAD
    orvel_context *context = nullptr;
    const char *element_code = ""; // of the run: "p1", "q1.0", "q1.1" or "local"
    orvel_element_generation_map *element_generation = nullptr;
    int threads = 1; // that may look at the faces
    int verbose = 0;
    bool valid = false; // send the counters that validate a run
    bool optimise_thin_strips = false;
    bool optimise_thin_strips_more = false;
    bool evaluate_surface = false; // new points lie on the surface instead of the support polyline
    bool debug = false;
    const char *debug_directory = "";
    line_mesh_trial_fn separable = nullptr; // the face mesher's; none answers "not separable"

    int pass = 0;               // from 1, raised by the build and by every recompute
    double forced_max_size = 0; // 0 is none
    bool respect_chordal_error = false;

    buffer<line_mesh_vertex> vertices;
    records<line_mesh_face> faces; // in the order of the CAD
    records<line_mesh_wire> wires;
    line_mesh_segment_pool pool;
    int point_counter = 0; // last model point number given

    buffer<line_mesh_segment *> groups; // one segment for every stretch of every curve
    owned<grid3d> grid;                 // boxes of the groups, made by the 3D proximity pass
    int stamp = 0;                      // copied into every segment that changes
    int visit = 0;                      // last mark of the 3D proximity pass

    int shift_count = 0; // folds found between a curve and its chords, reported by the validation counters
    int thin_count = 0;  // folds accepted because the chords follow their curves
    unsigned flags = 0;  // line_mesher_
};

inline bool line_mesh_full_quads_everywhere(const line_mesher &mesher)
{
    return std::strcmp(mesher.element_code, "q1.1") == 0;
}
inline bool line_mesh_full_quads_per_face(const line_mesher &mesher)
{
    return std::strcmp(mesher.element_code, "local") == 0;
}

inline line_mesh_vertex &line_segment_vertex(const line_mesh_segment &segment, int end)
{
    return segment.edge->mesher->vertices[segment.vertices[end]];
}

// For loops over points, curves or faces: whether the caller wants the run to end.
[[nodiscard]] inline int line_mesh_check_interrupt(const line_mesher &mesher)
{
    return check_interrupt_in_loop(mesher.interrupt, mesher.interrupt_data);
}

// Makes sure that `more` segment records can be taken without a failure.
[[nodiscard]] int line_mesh_reserve_segments(line_mesher &mesher, int more);
line_mesh_segment *line_mesh_take_segment(line_mesher &mesher); // a zeroed one, reserved before
void line_mesh_return_segment(line_mesher &mesher, line_mesh_segment *segment);

// Makes segments that cover the same stretch of a curve twins, in this order.
void line_mesh_link_twins(line_mesh_segment *const *segments, int count);

// Whether the caller gives the points of the segment's curve, or their number: then no repair may change them.
bool line_segment_is_imposed(const line_mesh_segment &segment);

// Whether a face of full quadrangles is on the segment's curve, which then needs an even number of segments.
bool line_segment_bounds_full_quads(const line_mesh_segment &segment);

// Has the crossing repair, or the thin-strip optimisation, look again at all faces on the segment's curve.
void line_mesh_process_faces_again(const line_mesh_segment &segment);

// The box of a segment's two ends in space.
void line_mesh_entity_bbox(const line_mesh_segment &segment, vec3 &min, vec3 &max);

// Stores the squared chords of all face segments, against which repairs and statistics compare.
void line_mesh_compute_segment_lengths(line_mesher &mesher);

// Sends a text to the caller of the run; number 0 is plain information.
void line_mesh_send(line_mesher &mesher, int number, const char *text);
