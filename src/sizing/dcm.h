// The discrete CAD model of a run: what every pass of the mesher reads of the CAD and writes of its meshes. Faces keep
// their own edge records, so an edge shared by two faces has one in each; the curve table ties them together.
//
// CAD ids count from 1, 0 is none. Face, edge, wire and model point indices count from 0, the vertices of a face mesh
// from 1.
#pragma once

#include "foundation/hash.h"
#include "foundation/memory.h"
#include "foundation/metric.h"
#include "foundation/multimap.h"
#include "foundation/vec.h"

struct dcm;
struct dcm_face;
struct dcm_edge;
struct dcm_wire;
struct veldra_process;

// What a face is meshed with. An element-generation map answers such a number, and options have a code for each.
enum class wanted_elements { triangles, mostly_quadrangles, quadrangles };
constexpr int element_code_size = 16;
inline constexpr const char *element_codes[] = {"p1", "q1.0", "q1.1"};

// ---- Size specifications ----

// Geometric sizes asked for one face or curve.
struct geometric_size_spec {
    double chordal_error = 0; // 0 is none
    double angle = 0;         // degrees, 0 is no angle rule
    double chord_factor = 2;  // 2 sin(angle)
    double one_minus_cos = 1; // 1 - cos(angle)
    double min_size = 0;
    double max_size = INFINITY;
};

struct dcm_face_spec {
    int id = 0; // of the face
    bool has_geometric = false;
    geometric_size_spec geometric;
};

// Sizes along and across a curve, 0 is none.
struct aniso_edge_spec {
    double along = 0, across = 0;
};

// One per curve in the order of the curve table, then one per wire.
struct dcm_curve_spec {
    int id = 0;                    // of the curve or wire
    dcm_edge *reference = nullptr; // the face edge that stands for the curve; none for a wire
    dcm_wire *wire = nullptr;      // none for a curve
    bool has_geometric = false;
    geometric_size_spec geometric;
    bool has_aniso = false;
    aniso_edge_spec aniso;
    buffer<aniso_metric> backmap_sizes; // the size field sampled along the curve
    buffer<double> backmap_abscissae;   // from 0 at the start of the curve
};

// One structured boundary layer, that of one edge of a face.
struct mesh2d_layer_spec {
    int edge_id = 0;
    int layer_count = 0; // at least 1
    double tangential_size = 0;
    double first_height = 0;
    double growth = 0;
    double thickness = 0; // of all layers together
};

// ---- Face meshes ----

constexpr int dcm_region_support = 0; // outside the face, kept because the whole is convex
constexpr int dcm_region_inside = 1;
constexpr int dcm_region_layer = 2; // an element of a boundary layer

struct dcm_element {
    int kind = 0;          // 3 triangle, 4 quadrangle
    int vertices[4] = {0}; // local numbers from 1, the fourth 0 in a triangle
    int region = 0;        // dcm_region_
};

// Where a boundary vertex of a face mesh comes from.
struct dcm_vertex_trace {
    int edge = 0;         // number of the face edge, from 1
    int position = 0;     // along that edge, from 1
    int uv_extremity = 0; // id of the end of the edge that it is, else 0
};

// The current mesh of a face. Its vertices are the boundary points gathered from the edges, then the embedded points,
// then those that the face mesher made.
//
// A vertex has a number at each station of its way out:
//   vertex of the face mesher   from 1: the local number + 4, since the corners of its box come first
//   local number                from 1: corners of elements, uv_of(local)
//   model point                 from 0: dcm_face::point_of(local), and the arrays of the dcm
//   vertex of the result        from 1: the model point + 1
//   vertex handed out           from 1: smesh_output::vertices, without the deleted ones
struct dcm_face_mesh {
    int vertex_count = 0;
    int boundary_point_count = 0;
    int embedded_point_count = 0;
    buffer<vec2> uv;                // of every vertex, then, once meshed, of the four corners of the enclosing box
    buffer<dcm_vertex_trace> trace; // of every boundary vertex, in traced faces only
    pair_map segment_edge;          // the face edge (from 1) of every boundary segment, in traced faces only
    buffer<aniso_metric> wanted;    // sizes at the boundary and embedded vertices, while the surface stage runs
    buffer<dcm_element> elements;   // those of the face first, then those of region 0
    int face_element_count = 0;     // elements that are not of region 0

    vec2 &uv_of(int local) { return uv[local - 1]; }
    const vec2 &uv_of(int local) const { return uv[local - 1]; }
};

// ---- The size field left by the previous pass ----

constexpr int background_edge_property = 1;   // the CAD edge carries property 1
constexpr int background_edge_border = 2;     // border of the region to remesh
constexpr int background_edge_segment = 4;    // segment of a CAD edge
constexpr int background_edge_degenerate = 8; // segment of a degenerated edge

struct size_background_edge {
    int previous[2] = {0}; // vertices of the previous mesh, 0 for a segment of a CAD edge
    int vertices[2] = {0}; // boundary vertices
    int edge_id = 0;       // CAD edge, 0 for a region border
    int face_edge = 0;     // index of the face edge + 1, 0 for a region border
    int flags = 0;         // background_edge_
};

constexpr int background_vertex_embedded = 1;

struct size_background_vertex {
    int number = 0;   // its own, from 1
    int current = 0;  // vertex of the current mesh, or 0
    int previous = 0; // vertex of the previous mesh, or 0
    int flags = 0;    // background_vertex_
};

// The boundary of the region that a pass remeshes inside the previous mesh of a face. Tables of previous or current
// vertices are indexed by vertex number, entry 0 unused.
struct size_background_boundary {
    buffer<int> changed;  // per previous vertex: its size changed in the gradation
    buffer<int> selected; // per previous element: 1 inside the region to remesh
    buffer<size_background_edge> edges;
    buffer<size_background_vertex> vertices;
    buffer<int> previous_of_current;
    buffer<int> current_of_previous;
    buffer<int> boundary_of_previous;
};

constexpr int background_located = 1; // the locator is built

// The previous mesh of a face with the size field at its vertices, all triangles once it is built.
struct size_background_mesh {
    owned<dcm_face_mesh> mesh; // taken over from the face
    int unsplit_count = 0;     // elements before the quadrangles were split; the triangles made by that follow
    buffer<aniso_metric> sizes;
    buffer<vec3> xyz;
    vec2 uv_min, uv_max;
    buffer<int> cells;           // of a grid over the uv box, column by column: a triangle near the middle of each
    int cell_count = 0;          // along each side of the box
    vec2 cells_per_unit;         // of u and v
    double slack = 0;            // twice the area by which a place may lie outside a triangle that holds it
    buffer<int> neighbours;      // three per triangle, across the edge opposite each corner
    buffer<int> vertex_triangle; // a triangle around each vertex, of the face when there is one
    size_background_boundary boundary;
    unsigned flags = 0; // background_
};

// ---- Edges and wires ----

struct dcm_edge_point {
    double t = 0; // parameter on the CAD edge
    vec2 uv;      // on the face of the edge
};

// The points of an edge in the current pass, in parameter order.
struct dcm_edge_discretization {
    buffer<dcm_edge_point> points;
    buffer<double> abscissae;   // measured on the edge's own support polyline
    buffer<int> local_vertices; // numbers in the face mesh of the points that the edge gave it, in traced faces only
};

constexpr unsigned dcm_edge_periodic = 0x1;
constexpr unsigned dcm_edge_degenerated = 0x4;
constexpr unsigned dcm_edge_both_sides = 0x8; // an interior edge that its face sees from both sides
constexpr unsigned dcm_edge_reference = 0x10; // stands for its curve
constexpr unsigned dcm_edge_remesh = 0x20;
constexpr unsigned dcm_edge_imposed = 0x40;        // the discrete CAD gives its discretisation
constexpr unsigned dcm_edge_required_count = 0x80; // its number of points is imposed
constexpr unsigned dcm_edge_inside_hyperpatch = 0x100;
constexpr unsigned dcm_edge_hyperpatch_border = 0x200;
constexpr unsigned dcm_edge_ridge = 0x400;
constexpr unsigned dcm_edge_unsized = 0x800; // the CAD frees it from size constraints

// One edge of a face.
struct dcm_edge {
    dcm_face *face = nullptr;
    orvel_cad_edge *cad = nullptr;
    int id = 0;                      // which is the id of its curve
    int vertex_ids[2] = {0, 0};      // CAD vertices at its ends
    int uv_extremities[2] = {0, 0};  // ids of its ends in the parameter plane
    int vertex_points[2] = {-1, -1}; // model points of the CAD vertices
    int coorientation = 0;           // 1 along its curve's reference direction, -1 against it
    int curve_sides = 0;             // face sides that meet at its curve

    // Of the current pass.
    int direction = 0; // two edges of a curve run point by point when equal, in reverse order otherwise
    dcm_edge_discretization discretization;
    buffer<int> points;  // model point of each discretisation point
    int start_moved = 0; // the face mesher moved that end in the parameter plane
    int end_moved = 0;

    int curve_index = 0; // of its curve in the curve specs

    // Its support polyline, lent by the CAD.
    int support_count = 0; // at least 2
    const double *support_t = nullptr;
    const vec2 *support_uv = nullptr;
    const vec3 *support_xyz = nullptr;
    buffer<double> support_length; // chord length from the first support point

    int hyperpatch_tag = 0; // of an edge on a hyperpatch border
    unsigned flags = 0;     // dcm_edge_

    double length() const { return support_length.back(); }
};

constexpr unsigned dcm_wire_remesh = 0x1;
constexpr unsigned dcm_wire_imposed = 0x2;        // the discrete CAD gives its discretisation
constexpr unsigned dcm_wire_required_count = 0x4; // its number of points is imposed

// A free curve, on no face.
struct dcm_wire {
    dcm *model = nullptr;
    orvel_cad_wire *cad = nullptr;
    int id = 0;
    int vertex_ids[2] = {0, 0};      // CAD vertices at its ends
    int vertex_points[2] = {-1, -1}; // their model points

    // Of the current pass.
    buffer<double> t; // parameter of each discretisation point
    buffer<double> abscissae;
    buffer<int> points; // model point of each discretisation point

    int curve_index = 0; // in the curve specs

    // Its support polyline, lent by the CAD.
    int support_count = 0; // at least 2
    const double *support_t = nullptr;
    const vec3 *support_xyz = nullptr;
    buffer<double> support_length; // chord length from the first support point

    unsigned flags = 0; // dcm_wire_

    double length() const { return support_length.back(); }
};

// ---- Faces ----

// A point embedded in a face.
struct dcm_face_point {
    dcm_face *face = nullptr;
    orvel_cad_point *cad = nullptr;
    int id = 0;
    int point = -1; // model point
    vec2 uv;
};

// Means of the squared lengths of a surface's derivatives, and the spread (maximum less minimum) of the second ones.
// A mean of 0 was not sampled.
struct dcm_surface_measures {
    double du2 = 0, dv2 = 0;
    double duu2 = 0, duv2 = 0, dvv2 = 0;
    double duu2_spread = 0, duv2_spread = 0, dvv2_spread = 0;
};

// An affine map between the parameter planes of two faces.
struct parameter_map {
    vec2 from, to; // a place and its image
    vec2 u, v;     // images of the directions

    vec2 along(const vec2 &d) const { return d.x * u + d.y * v; }
    vec2 operator()(const vec2 &uv) const { return to + along(uv - from); }
};

// Another face of the periodic class for which a face is meshed: what is asked there holds as well.
struct dcm_face_image {
    const dcm_face *face = nullptr;
    parameter_map map; // onto it
};

constexpr unsigned dcm_face_periodic = 0x1;
constexpr unsigned dcm_face_seam = 0x2;       // two of its edges lie on one curve
constexpr unsigned dcm_face_to_mesh = 0x4;    // in the next pass
constexpr unsigned dcm_face_both_sides = 0x8; // one of its edges is dcm_edge_both_sides
constexpr unsigned dcm_face_not_meshed = 0x10;
constexpr unsigned dcm_face_boundary_moved = 0x20; // the face mesher moved points of its boundary
constexpr unsigned dcm_face_hyperpatch = 0x40;     // member of a hyperpatch
constexpr unsigned dcm_face_partial = 0x80;        // only a region of its previous mesh is remeshed
constexpr unsigned dcm_face_traced = 0x100;        // its mesh records where boundary points come from

struct dcm_face {
    dcm *model = nullptr;
    orvel_cad_face *cad = nullptr;
    wanted_elements elements = wanted_elements::triangles;
    int id = 0;
    int index = 0;       // in the face table, and in the face specs
    int orientation = 0; // 1 or -1, -1 stores the elements reversed; 0 when the CAD gives none
    records<dcm_edge> edges;
    buffer<dcm_face_point> embedded_points;

    owned<dcm_face_mesh> mesh;
    buffer<int> points;      // model point of each vertex of the mesh, by point_of(local)
    id_map uv_extremity_map; // from the uv extremity of an edge to its local number
    int changed_points = 0;  // points whose size changed in the last gradation
    owned<size_background_mesh> background;

    vec3 min, max, extent; // of the support points of its edges
    double diagonal = 0;
    vec2 uv_min, uv_max, uv_extent;
    double uv_diagonal = 0;
    dcm_surface_measures measures;

    int hyperpatch_tag = 0;
    buffer<mesh2d_layer_spec> layers; // entry 0 unused; empty without boundary layers
    buffer<dcm_face_image> images;    // of a face that is meshed for its periodic class, when sizes are local
    unsigned coin = 0;                // state of its coin tosses
    unsigned flags = 0;               // dcm_face_

    int point_of(int local) const { return points[local - 1]; }

    // The local number of an end of one of its edges, 0 when its mesh lacks it.
    int vertex_at(const dcm_edge &edge, int end) const
    {
        const int *known = id_map_find(uv_extremity_map, edge.uv_extremities[end]);
        return known ? *known : 0;
    }

    int layer_count() const { return layers.empty() ? 0 : layers.count - 1; }
    bool wants_full_quads() const { return elements == wanted_elements::quadrangles; }
    bool wants_quads() const { return elements != wanted_elements::triangles; }

    // The size that the face mesher gets, relative to the one wanted: the quadrangles of a face that is to have nothing
    // else are made twice as large, since each is cut into four in the end.
    int working_size_factor() const { return wants_full_quads() ? 2 : 1; }
};

// A fixed triangle or quadrangle.
struct dcm_polygonal_face {
    orvel_cad_polygonal_face *cad = nullptr;
    int id = 0;
    int side_count = 0; // 3 or 4
    int point_ids[4] = {0};
    int points[4] = {0}; // model points
    int tags[4] = {0};
    int required[4] = {0};
    int corners[4] = {0};
};

// ---- Periodicities ----

// The entities that correspond to one another, and the order in which to pair them. Classes count from 1.
struct periodic_mesh_classes {
    int_map point_class_of;         // CAD point id -> class
    multimap point_classes;         // class -> CAD point ids
    int_map edge_class_of;          // CAD edge id -> class
    pair_map edge_pair_orientation; // (first edge of a class, another of it) -> 1 same direction, -1 opposite
    multimap edge_classes;          // class -> CAD edge ids
    int_map face_class_of;          // face id -> class
    int_map class_meshed_face;      // class -> index of the face meshed for it in this pass, -1 when that failed
    multimap face_classes;          // class -> face ids
    id_map face_index_of;           // face id -> index in the face table
    buffer<int> periodic_ids;       // of every model point, 0 is none; empty before the result is assembled
};

// ---- The model ----

// A CAD vertex or embedded point. The i-th one is model point i.
struct dcm_vertex_point {
    int id = 0;
    aniso_metric size; // unset while its size is 0
};

constexpr unsigned dcm_point_imposed_size = 0x1; // its size comes from an imposed discretisation

constexpr unsigned dcm_periodic = 0x1;
constexpr unsigned dcm_threaded = 0x2;     // the surface stage ran on worker threads
constexpr unsigned dcm_surface_done = 0x4; // in this pass
constexpr unsigned dcm_imposed = 0x8;      // some edge or wire discretisation is imposed
constexpr unsigned dcm_missing_patch = 0x10;
constexpr unsigned dcm_hyperpatches = 0x20;

struct dcm {
    veldra_process *run = nullptr;
    orvel_cad *cad = nullptr;
    orvel_dcad *dcad = nullptr; // none when the caller gave no discrete CAD
    records<dcm_face> faces;
    buffer<dcm_polygonal_face> polygonal_faces;
    records<dcm_wire> wires;
    buffer<dcm_vertex_point> vertex_points;
    buffer<dcm_vertex_point> first_vertex_points; // as the first pass left them
    records<dcm_curve_spec> curve_specs;
    buffer<dcm_face_spec> face_specs;

    // Per model point, in step: dcm_for_each_point_array names them all.
    buffer<aniso_metric> boundary_sizes; // given to the face mesher, and returned by it for the points that it makes
    buffer<aniso_metric> sizes;          // the size field
    buffer<vec3> xyz;
    buffer<unsigned> point_flags; // dcm_point_

    buffer<int> size_changed; // per model point of the last gradation, empty before it

    int_pair_multimap curves; // curve id -> (face index, edge index) of the face edges on it
    int_set fixed_sides;      // ids of the CAD edges that are sides of given elements: one segment each
    owned<periodic_mesh_classes> periodicity;

    vec3 min, max, extent;
    double size = 0;            // the diagonal, to which relative lengths refer
    double forced_max_size = 0; // 0 is none
    double pass_seconds = 0;    // duration of the last pass
    double pass_start = 0;      // clock in seconds
    int structured_faces = 0;   // faces whose structured grid was kept
    int other_faces = 0;        // other faces meshed
    unsigned flags = 0;         // dcm_

    int point_count() const { return xyz.count; }
    int curve_count() const { return curves.keys.count(); }
};

// The face edge that an item of the curve table names:
//     for (const int_pair &use : multimap_items(model.curves, curve_id)) ... dcm_edge_of(model, use) ...
inline dcm_edge &dcm_edge_of(dcm &model, const int_pair &use)
{
    return model.faces[use.a].edges[use.b];
}

inline const dcm_edge &dcm_edge_of(const dcm &model, const int_pair &use)
{
    return model.faces[use.a].edges[use.b];
}

// Calls visit(array) for every array that has an entry a model point, until one answers a status other than 0. Points
// are added, dropped and renumbered through this list: an array that it lacks ends at the wrong points.
template <class function> int dcm_for_each_point_array(dcm &model, function visit)
{
    TRY(visit(model.boundary_sizes));
    TRY(visit(model.sizes));
    TRY(visit(model.point_flags));
    return visit(model.xyz);
}

// Sets the number of model points; new ones are zero.
[[nodiscard]] int dcm_points_resize(dcm &model, int count);

// Makes room for more model points, so that the next dcm_points_resize within it cannot fail.
[[nodiscard]] int dcm_points_reserve(dcm &model, int more);

// ---- Import ----

// Fills a model whose run and CAD are set. What it made before a failure stays with the model.
[[nodiscard]] int dcm_import_cad(dcm &model);

// Marks the edges inside and around the groups of faces that are meshed as one patch. After the periodicities.
[[nodiscard]] int dcm_detect_hyperpatches(dcm &model);
