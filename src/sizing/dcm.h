// The discrete CAD model of a run: what every pass of the mesher reads of the CAD and writes of its meshes. Faces keep
// their own edge records, so an edge shared by two faces has one in each; the curve table ties them together.
//
// CAD ids count from 1, 0 is none. Face, edge, wire and model point indices count from 0, the vertices of a face mesh
// from 1.
#pragma once

#include "foundation/multimap.h"
#include "sizing/background_mesh.h"
#include "sizing/periodic_classes.h"
#include "sizing/size_specs.h"

struct dcm;
struct dcm_face;
struct dcm_edge;
struct dcm_wire;
struct veldra_process;

// What a face is meshed with. An element-generation map answers such a number, and options have a code for each.
enum class wanted_elements { triangles, mostly_quadrangles, quadrangles };
constexpr int element_code_size = 16;
inline constexpr const char *element_codes[] = {"p1", "q1.0", "q1.1"};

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
constexpr unsigned dcm_edge_unsized = 0x800;       // the CAD frees it from size constraints
constexpr unsigned dcm_edge_face_on_left = 0x1000; // in the parameter plane; known when ridges have a size

// What an edge of a face and a free wire have in common.
struct dcm_line {
    int id = 0;                      // of an edge that of its curve, too
    int vertex_ids[2] = {0, 0};      // CAD vertices at its ends
    int vertex_points[2] = {-1, -1}; // their model points
    int uv_extremities[2] = {0, 0};  // ids of its ends in the parameter plane; 0 for a wire
    int curve_index = 0;             // in the curve specs

    // Its support polyline, lent by the CAD.
    int support_count = 0; // at least 2
    const double *support_t = nullptr;
    const vec2 *support_uv = nullptr; // none for a wire
    const vec3 *support_xyz = nullptr;
    buffer<double> support_length; // chord length from the first support point

    double length() const { return support_length.back(); }
};

// One edge of a face.
struct dcm_edge : dcm_line {
    dcm_face *face = nullptr;
    orvel_cad_edge *cad = nullptr;
    int coorientation = 0; // 1 along its curve's reference direction, -1 against it
    int curve_sides = 0;   // face sides that meet at its curve

    // Of the current pass.
    int direction = 0; // two edges of a curve run point by point when equal, in reverse order otherwise
    dcm_edge_discretization discretization;
    buffer<int> points;  // model point of each discretisation point
    int start_moved = 0; // the face mesher moved that end in the parameter plane
    int end_moved = 0;

    int hyperpatch_tag = 0; // of an edge on a hyperpatch border
    unsigned flags = 0;     // dcm_edge_
};

constexpr unsigned dcm_wire_remesh = 0x1;
constexpr unsigned dcm_wire_imposed = 0x2;        // the discrete CAD gives its discretisation
constexpr unsigned dcm_wire_required_count = 0x4; // its number of points is imposed

// A free curve, on no face.
struct dcm_wire : dcm_line {
    dcm *model = nullptr;
    orvel_cad_wire *cad = nullptr;

    // Of the current pass.
    buffer<double> t; // parameter of each discretisation point
    buffer<double> abscissae;
    buffer<int> points; // model point of each discretisation point

    unsigned flags = 0; // dcm_wire_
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
constexpr unsigned dcm_face_boundary_moved = 0x20;  // the face mesher moved points of its boundary
constexpr unsigned dcm_face_hyperpatch = 0x40;      // member of a hyperpatch
constexpr unsigned dcm_face_partial = 0x80;         // only a region of its previous mesh is remeshed
constexpr unsigned dcm_face_traced = 0x100;         // its mesh records where boundary points come from
constexpr unsigned dcm_face_some_triangles = 0x200; // quadrangles alone would lie folded over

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
    owned<size_background_mesh> given; // the first one of an update, whose vertices the caller gave metrics

    vec3 min, max, extent; // of the support points of its edges
    double diagonal = 0;
    vec2 uv_min, uv_max, uv_extent;
    double uv_diagonal = 0;
    dcm_surface_measures measures;
    float coarsest = INFINITY; // size from which on its elements would hide its shape

    int hyperpatch_tag = 0;
    buffer<mesh2d_layer_spec> layers; // entry 0 unused; empty without boundary layers
    buffer<dcm_face_image> images;    // of a face that is meshed for its periodic class, when sizes are local
    unsigned coin = 0;                // state of the random numbers that scatter its sizes
    unsigned flags = 0;               // dcm_face_

    int point_of(int local) const { return points[local - 1]; }

    // The local number of an end of one of its edges, 0 when its mesh lacks it.
    int vertex_at(const dcm_edge &edge, int end) const
    {
        const int *known = hash_value(uv_extremity_map, edge.uv_extremities[end]);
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
constexpr unsigned dcm_lost_periodicity = 0x40; // a face is not like its partners
constexpr unsigned dcm_incomplete = dcm_missing_patch | dcm_lost_periodicity;

struct dcm {
    veldra_process *run = nullptr;
    orvel_cad *cad = nullptr;
    orvel_dcad *dcad = nullptr; // none when the caller gave no discrete CAD
    records<dcm_face> faces;
    buffer<dcm_polygonal_face> polygonal_faces;
    records<dcm_wire> wires;
    buffer<dcm_vertex_point> vertex_points;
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

// Adds model points whose place and sizes the caller writes.
[[nodiscard]] int dcm_points_add(dcm &model, int count);

// Makes room for more model points, so that the next dcm_points_resize within it cannot fail.
[[nodiscard]] int dcm_points_reserve(dcm &model, int more);

// Finds where a line of constant v enters a face first and leaves it last: in reverse order when it misses the face.
void dcm_cross_face(const dcm_face &face, double v, double &low, double &high);

// Has the faces on the curves to remesh meshed, too.
void dcm_mark_faces_of_flagged_edges(dcm &model);

// ---- Import ----

// Fills a model whose run and CAD are set. What it made before a failure stays with the model.
[[nodiscard]] int dcm_import_cad(dcm &model);

// Marks the edges inside and around the groups of faces that are meshed as one patch. After the periodicities.
[[nodiscard]] int dcm_detect_hyperpatches(dcm &model);
