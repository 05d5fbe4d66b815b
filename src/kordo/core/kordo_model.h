// The model that the CAD preprocessing repairs: faces with their boundary curves, wires, and who is the same as whom.
//
// A CAD tells little that can be relied on, so everything starts apart: every use of an edge by a face is a curve of
// its own, with ends of its own. The passes then identify: curve ends of one face in its parameter plane (uv points),
// curve ends anywhere in space (xyz vertices), curves that run along each other (xyz edges). Curves keep the ids that
// they were given; what an id means now is asked of its table.
//
// Ids count from 1, 0 is none. Lengths are in model units.
#pragma once

#include "foundation/d2d.h"
#include "foundation/grid.h"
#include "foundation/multimap.h"
#include "foundation/surface_inverse.h"
#include "foundation/text.h"
#include "kordo/core/kordo_process.h"

// The ends of a curve or wire, and the sides of a box in the parameter plane, as indices.
constexpr int kordo_first_end = 0;
constexpr int kordo_last_end = 1;
constexpr int kordo_umin = 0;
constexpr int kordo_umax = 1;
constexpr int kordo_vmin = 2;
constexpr int kordo_vmax = 3;

// A box along the axes; a new one is empty.
template <class point> struct kordo_box {
    static constexpr int dimension = sizeof(point) / sizeof(double);

    point low, high;

    kordo_box() { clear(); }
    void clear()
    {
        for (int k = 0; k < dimension; k++) {
            low[k] = INFINITY;
            high[k] = -INFINITY;
        }
    }
    void add(const point &p)
    {
        for (int k = 0; k < dimension; k++) {
            low[k] = p[k] < low[k] ? p[k] : low[k];
            high[k] = p[k] > high[k] ? p[k] : high[k];
        }
    }
    bool empty() const { return !(low[0] <= high[0]); }
    point extents() const { return empty() ? point{} : high - low; }
};

// ---- Identities ----

// Records by id. Ids that were found to be the same share a record, and its `id` stands for all of them: compare those,
// never the ids that a curve was given. A record that was merged into another one lives as long as the table.
template <class T> struct kordo_identities {
    buffer<T *> slots;
    owned_row<T> made;

    T *operator[](int id) const { return slots[id]; }
    int count() const { return slots.count > 0 ? slots.count - 1 : 0; } // the last id given
};

// Marks of vertices and edges: what the sewing knows of them. The first two outlive a pass, the others don't.
constexpr int kordo_mark_conflict = 1;
constexpr int kordo_mark_complete = 2;
constexpr int kordo_mark_done = 4;
constexpr int kordo_mark_again = 8;
// The states that there are. A pass is told which marks of earlier ones close a vertex or edge to it.
//     0                     new, or opened again by whoever changed what hangs on it
//     done  | complete      joined to what lies there, if anything does
//     done  | conflict      an edge that lies on another one of its own face
//     again | conflict      an end that something saw and looked past: open for the rest of this pass, no later one
//     again | complete      the same, but something there is left to the pass with the full tolerance

constexpr uint32_t kordo_uv_point_sticky = 0x1; // stays set when points are merged

// Curve ends that meet in the parameter plane of a face.
struct kordo_uv_point {
    int id = 0;
    int_vector aliases;  // the ids that lead here, its own too
    int_vector edge_ids; // xyz edges, one entry for each end: a closed curve has two
    int split_mark = 0;  // the two sides of a cut share one; 0 for none
    int use_count = 0;   // ends of curves that are not removed
    uint32_t flags = 0;
    uint8_t side_class[4] = {0, 0, 0, 0}; // how it lies to the sides of the face's working range
    uint8_t reflex_mark = 0;
};

// Curves of a face that hang together by their uv points.
struct kordo_uv_component {
    int id = 0;
    int_vector aliases;
    uint8_t side_class[4] = {0, 0, 0, 0}; // the largest of its curves and their ends
};

// Ends of curves and wires that meet in space.
struct kordo_xyz_vertex {
    int id = 0;
    int_vector aliases;
    int_set edge_ids; // xyz edges that end here
    int_set face_ids;
    int mark = 0;
};

// Curves and wires that run along each other.
struct kordo_xyz_edge {
    int id = 0;
    int_vector aliases;
    int_set face_ids;
    int use_count = 0; // curves not removed, and wires: 1 is free, 2 manifold
    int mark = 0;
};

// ---- Curves ----

// The caller calls the edge a point, or a closure drew the curve along a side of its face that is one point.
constexpr uint32_t kordo_curve_degenerated_candidate = 0x1;
constexpr uint32_t kordo_curve_degenerated = 0x2; // of no length in space
constexpr uint32_t kordo_curve_small = 0x4;
constexpr uint32_t kordo_curve_tiny_uv = 0x8;
constexpr uint32_t kordo_curve_removed = 0x10;
constexpr uint32_t kordo_curve_not_discretized = 0x20; // one end of it can't be brought onto the surface
constexpr uint32_t kordo_curve_badly_sampled = 0x40;
constexpr uint32_t kordo_curve_shifted = 0x80;                // `t` of its samples no longer fits its CAD edge
constexpr uint32_t kordo_curve_refinement_incomplete = 0x200; // sampling stopped before it was fine enough
constexpr uint32_t kordo_curve_told_tiny = 0x400;             // the caller knows that it stays
constexpr uint32_t kordo_curve_boundary = 0x40000;            // of its face; without it the curve lies inside
constexpr uint32_t kordo_curve_seam = 0x80000;                // closes the domain along a side
constexpr uint32_t kordo_curve_required = 0x100000;
constexpr uint32_t kordo_curve_ridge = 0x200000;
constexpr uint32_t kordo_curve_required_discretization = 0x400000;
constexpr uint32_t kordo_curve_closed_ends_identified = 0x800000; // the CAD says that its ends are one
constexpr uint32_t kordo_curve_end_required[2] = {0x1000000, 0x2000000};
constexpr uint32_t kordo_curve_end_corner[2] = {0x4000000, 0x8000000};
constexpr uint32_t kordo_curve_end_artificial[2] = {0x10000000, 0x20000000};
constexpr uint32_t kordo_curve_point_curve = 0x40000000; // a CAD point inside the face: one sample
constexpr uint32_t kordo_curve_split_piece = 0x80000000;

struct kordo_face;
struct kordo_model;
struct kordo_periodicity_state; // kordo/periodicity/state.h

// The CAD edge behind a stretch of a curve's samples.
struct kordo_curve_source {
    orvel_cad_edge *cad_edge = nullptr; // a clone, freed with the curve
    int first = 0, last = 0;            // samples
};

// A discretisation that the caller imposes, shared by the curves that come from its edge.
struct kordo_required_discretization {
    buffer<double> abscissas; // lengths in space from the first sample
    buffer<vec3> points;      // where the caller has them
    int_vector tags;
    int reference_count = 1;
};

// A use of a CAD edge by a face, a CAD point inside it, or what a repair put there.
struct kordo_curve {
    kordo_face *face = nullptr;
    orvel_cad_edge *cad_edge = nullptr;   // a clone, freed with the curve; null for a point curve
    orvel_cad_point *cad_point = nullptr; // of a point curve

    buffer<curve_sample> samples;
    int first_sample = 0, last_sample = 0; // the valid ones, both included
    buffer<kordo_curve_source> sources;    // their stretches follow one another
    int_set cells;                         // of the model's grid that it touches

    int edge_key = 0; // of the CAD edge that it comes from, the same for all pieces; 0 for none or several
    int index_in_face = 0;
    int xyz_edge_id = 0;
    int xyz_vertex_ids[2] = {0, 0};
    int uv_point_ids[2] = {0, 0};
    int uv_component_id = 0;

    // Where it starts and ends on its CAD edge, by length in space from the start of that edge. What lies between them
    // of the imposed points in `shared` is this curve's.
    double lt0 = 0, lt1 = 0;

    double uv_length = 0;
    double xyz_length = 0;
    double chord_deviation = 0;          // largest squared distance from the chord
    double discretization_deviation = 0; // largest squared distance at which samples were merged
    double face_deviation = 0;           // largest squared distance of its 3D curve from the face

    kordo_required_discretization *shared = nullptr; // the points that the caller imposes on its CAD edge, or null
    int multiplicity = 1;                            // curves that it stands for
    int midsample_adapt_count = 0;                   // middle samples that could not be placed
    uint32_t flags = 0;
    uint8_t side_class[4] = {0, 0, 0, 0}; // 1 touches that side of the working range, 2 lies along it
    bool end_tags[2] = {false, false};    // ends with a tag to be respected

    ~kordo_curve();
};

// A curve of a face, not in its table yet, with clones of the edge, which may be null; null when memory runs out.
[[nodiscard]] owned<kordo_curve> kordo_curve_new(kordo_face &face, orvel_cad_edge *cad_edge);

// Drops a sample between the first and the last one that starts or ends no source. The others count from 0 afterwards.
[[nodiscard]] int kordo_curve_remove_sample(kordo_curve &curve, int k);

// 1 when b runs the same way as a, which starts or ends at the same vertex; else -1.
int kordo_curve_compare_orientation(const kordo_curve &a, const kordo_curve &b);

// Whether a curve is next to nothing in space beside its length in the parameter plane. Point curves are.
bool kordo_curve_is_degenerated(const kordo_curve &curve);

// Four meanings of "there", the last one as part of the boundary; false for null.
inline bool kordo_curve_is_present(const kordo_curve *curve)
{
    return curve && !(curve->flags & kordo_curve_removed);
}

inline bool kordo_curve_has_length(const kordo_curve *curve)
{
    return curve && !(curve->flags & (kordo_curve_removed | kordo_curve_degenerated));
}

inline bool kordo_curve_is_edge(const kordo_curve *curve)
{
    return curve && !(curve->flags & (kordo_curve_removed | kordo_curve_point_curve));
}

inline bool kordo_curve_is_boundary(const kordo_curve *curve)
{
    return kordo_curve_is_edge(curve) && curve->flags & kordo_curve_boundary;
}

// The first or the last valid sample.
inline const curve_sample &kordo_curve_end(const kordo_curve &curve, int end)
{
    return curve.samples[end == kordo_first_end ? curve.first_sample : curve.last_sample];
}

inline curve_sample &kordo_curve_end(kordo_curve &curve, int end)
{
    return curve.samples[end == kordo_first_end ? curve.first_sample : curve.last_sample];
}

// ---- Wires ----

constexpr uint32_t kordo_wire_end_sewn[2] = {0x1, 0x2};
constexpr uint32_t kordo_wire_end_artificial[2] = {0x10000, 0x20000};

struct kordo_wire_sample {
    double t = 0;
    vec3 xyz;
};

struct kordo_wire_source {
    orvel_cad_wire *cad_wire = nullptr; // a clone, freed with the wire
    int first = 0, last = 0;
};

// A CAD wire: a curve on no face.
struct kordo_wire {
    kordo_model *model = nullptr;
    orvel_cad_wire *cad_wire = nullptr; // a clone, freed with the wire
    buffer<kordo_wire_sample> samples;
    int first_sample = 0, last_sample = 0;
    buffer<kordo_wire_source> sources;
    int_set cells;
    int xyz_edge_id = 0;
    int xyz_vertex_ids[2] = {0, 0};
    double xyz_length = 0;
    uint32_t flags = 0;

    ~kordo_wire();
};

// The curve or wire that an xyz edge id was made for; both are null once the id is gone.
struct kordo_edge_curve_ref {
    kordo_curve *curve = nullptr;
    kordo_wire *wire = nullptr;
};

// ---- Faces ----

constexpr uint32_t kordo_face_removed = 0x1;
constexpr uint32_t kordo_face_to_discard = 0x2; // one of its curves can't be sampled
constexpr uint32_t kordo_face_uv_ok = 0x4;      // its domain in the parameter plane is closed
constexpr uint32_t kordo_face_rescaled = 0x8;
constexpr uint32_t kordo_face_oriented = 0x10; // its edges tell on which side it lies
constexpr uint32_t kordo_face_reversed = 0x40;
constexpr uint32_t kordo_face_sliver = 0x80;
constexpr uint32_t kordo_face_hidden_u_periodicity = 0x1000000; // periodic, though its surface denies it
constexpr uint32_t kordo_face_hidden_v_periodicity = 0x2000000;

struct kordo_surface_analysis {
    owned<d2d> triangulation; // of the domain in the parameter plane, null until made
    double deviation = -1;    // from a plane; -1 without one, infinite when the surface failed
};

struct kordo_face {
    kordo_model *model = nullptr;
    orvel_cad_face *cad_face = nullptr; // a clone, freed with the face
    owned_row<kordo_curve> curves;      // of its edges, then of its CAD points, then what repairs add; no slot is empty
    int face_id = 0;                    // its place in the model, from 1; never the id in the CAD

    kordo_box<vec3> xyz_box;
    double size = 0; // diagonal of that box
    kordo_box<vec2> uv_box;
    double uv_diagonal = 0;
    vec2 uv_extents;               // of that box; one that is next to nothing beside the other is raised
    kordo_box<vec2> working_range; // of parameters, in which the face is closed
    vec2 rescale{1, 1};            // uv of the model / uv of the caller
    kordo_box<vec2> given_uv_box;  // of some points of its edges, in the caller's parameters

    uint32_t flags = 0;
    uint8_t box_side[4] = {0, 0, 0, 0};   // sides of `uv_box`: 1 degenerate, 2 with a curve along it
    uint8_t range_side[4] = {0, 0, 0, 0}; // 1 for a degenerate side of the surface's range

    kordo_surface_analysis surface_analysis;
    owned<grid2d> curve_uv_grid; // xyz edge ids by place; null but for the faces of most curves, and while it serves
    int_vector original_ids;     // of the faces that were the same as this one

    kordo_identities<kordo_uv_point> uv_points;
    kordo_identities<kordo_uv_component> uv_components;
    int_map uv_point_id_map; // uv point id -> the CAD's own id of that end
    int split_mark_counter = 0;

    ~kordo_face();
};

// ---- The model ----

// What the analysis finds; set anew as a whole.
struct kordo_topology_counts {
    int uv_wrong_faces = 0;
    int tight_faces = 0;
    int removed_faces = 0;
    int free_curves = 0;
    int degenerated_curves = 0;
    int internal_curves = 0;
    int internal_points = 0;
    int micro_curves = 0;
    int small_curves = 0;
    int closed_curves = 0;
    int collapsed_curves = 0;
    int high_order_curves = 0;
    double high_order_edges = 0; // a sum of their reciprocal uses

    int whole_high_order_edges() const { return static_cast<int>(high_order_edges + 1e-6); }
};

// A point of the caller's CAD that stands for two places.
struct kordo_torn_point {
    int edge = 0; // of the caller's CAD, from one place to the other
    int point = 0;
    vec3 places[2]; // the second one is to be a point of its own
};

struct kordo_model {
    kordo_process *process = nullptr;
    orvel_cad *cad = nullptr;
    orvel_dcad *dcad = nullptr;          // may be null
    orvel_mesh *fallback_mesh = nullptr; // tessellations of discarded faces, owned, or null

    owned_row<kordo_face> faces; // face `face_id` stands at `face_id` - 1
    owned_row<kordo_wire> wires;
    kordo_box<vec3> box;
    double diagonal = 0;

    kordo_identities<kordo_xyz_edge> xyz_edges;
    kordo_identities<kordo_xyz_vertex> xyz_vertices;
    buffer<kordo_edge_curve_ref> edge_curve_refs; // by xyz edge id
    int initial_xyz_edge_count = 0;
    int initial_xyz_vertex_count = 0;  // ids up to it are real ends, later ones artificial
    int imported_xyz_vertex_count = 0; // ids when the import of the input topology began

    buffer<kordo_torn_point> torn_points; // by id
    int_map vertex_input_point_map;       // xyz vertex id -> CAD point id
    int_map input_point_vertex_map;       // and back
    int_map edge_key_map;                 // edge key -> the CAD edge's sid, else its id
    int_map input_edge_key_map;           // and back

    // Xyz edge ids by place in space; no cells while there is no grid. The cell is (ix ny + iy) nz + iz.
    records<int_set> grid_cells;
    double grid_cell_size = 0;
    int grid_nx = 0, grid_ny = 0, grid_nz = 0;
    double grid_margin = 0; // a cell lists what passes within that distance

    pair_hash duplicate_face_pairs;             // face ids that were compared
    buffer<vec3> seam_points;                   // where the seams of the faces before end at other curves
    owned<grid3d> seam_grid;                    // of these, null without any
    owned<kordo_periodicity_state> periodicity; // null when none is declared

    kordo_topology_counts counts;
    int lost_count = 0;                    // faces, edges, joints, wires and elements that the mesh should have
    int removed_duplicate_count = 0;       // faces
    int removed_undefined_count = 0;       // faces that could not be closed
    int removed_face_collapsed_count = 0;  // faces of which nothing is left, or with a curve that fails
    int suspect_face_definition_count = 0; // faces closed by the last chance only
    int removed_self_intersection_count = 0, remaining_self_intersection_count = 0; // contacts of edges
    std::atomic<int> required_discretization_conflicts = 0;                         // edits of imposed curves
    int input_required_point_count = 0;
    std::atomic<int> folded_required_point_count = 0;
    int output_required_point_count = 0;
    int inserted_ghost_count = 0; // ends of imposed edges at which no imposed vertex stands

    kordo_model();
    ~kordo_model();
};

// ---- Operations ----

// Sends a text to the caller, when the phases are to be that verbose.
template <class... values>
void kordo_trace(const kordo_model &model, int verbosity, const char *format, const values &...v)
{
    if (model.process->options.verbose_level < verbosity)
        return;
    char text[513];
    format_text(text, format, v...);
    kordo_message_emit(model.process, 0, text);
}

// Sets the sizes and extents of a face from its boxes. A face counts as large as the model, and its parameter plane as
// infinite, while nothing is known of them.
void kordo_face_update_extents(kordo_face &face);

// Whether the caller declares a periodicity of the CAD edge or face.
bool kordo_curve_in_periodicity(const kordo_curve &curve);
bool kordo_face_in_periodicity(const kordo_face &face);

inline bool kordo_face_is_present(const kordo_face *face)
{
    return face && !(face->flags & kordo_face_removed);
}

// What the ids of a curve lead to now.
inline kordo_uv_point &kordo_curve_uv_point(const kordo_curve &curve, int end)
{
    return *curve.face->uv_points[curve.uv_point_ids[end]];
}

inline kordo_xyz_vertex &kordo_curve_vertex(const kordo_curve &curve, int end)
{
    return *curve.face->model->xyz_vertices[curve.xyz_vertex_ids[end]];
}

inline kordo_xyz_edge &kordo_curve_xyz_edge(const kordo_curve &curve)
{
    return *curve.face->model->xyz_edges[curve.xyz_edge_id];
}

// Whether a curve is a seam, drawn by the caller or not.
inline bool kordo_curve_closes_face(const kordo_curve &curve)
{
    const kordo_xyz_edge &edge = kordo_curve_xyz_edge(curve);
    return edge.use_count == 2 && edge.face_ids.count() == 1;
}

// The edge of the caller's that a curve comes from, by the id that its uses share; 0 for none or several.
inline int kordo_curve_input_edge(const kordo_curve &curve)
{
    int edge = 0;
    int_map_get(curve.face->model->edge_key_map, curve.edge_key, edge);
    return edge;
}

// ---- Messages about a face ----

// Calls message(id) for each of the caller's faces that a face stands for.
template <class function> void kordo_report_by_original_ids(const kordo_face &face, function message)
{
    int32_t count = 0;
    if (orvel_cad_face_get_original_id_count(face.cad_face, &count) != status_ok)
        return;
    for (int i = 1; i <= count; i++) {
        int32_t id = 0;
        if (orvel_cad_face_get_original_id(face.cad_face, i, &id) == status_ok)
            message(id);
    }
}

// Sends a text under a code for each of them; it may name the id.
void kordo_report_face(const kordo_face &face, int code, const char *format);
