// The result surface mesh of a run: the meshes of all faces, curves and wires as one mesh in space, in which every
// vertex, edge and element lists its locations on the CAD (its supports). Post-processing improves it in place, the
// export writes it into the mesh that the caller receives, and the location queries read it afterwards.
//
// Vertices, edges and elements count from 1 and 0 is none: mesh.vertex(i), mesh.edge(i), mesh.element(i). Supports
// count from 0 and smesh_no_support is none. Nothing is ever removed: a deleted record keeps its place and its deleted
// flag.
#pragma once

#include "foundation/grid.h"
#include "foundation/hash.h"
#include "foundation/interrupt.h"
#include "foundation/memory.h"
#include "foundation/message.h"
#include "foundation/metric.h"
#include "foundation/multimap.h"
#include "foundation/text.h"
#include "foundation/thread_pool.h"
#include "foundation/vec.h"

#include <array>
#include <cassert>

constexpr int smesh_no_support = -1;

// A list of numbers of one record, kept in the pool of the mesh with room to grow.
struct smesh_list {
    int first = 0; // place in the pool
    int count = 0;
    int capacity = 0;
};

// ---- Supports ----

constexpr int smesh_support_none = 0; // of a second-order node that lies on no CAD entity
constexpr int smesh_support_face = 1;
constexpr int smesh_support_edge = 2;
constexpr int smesh_support_wire = 3;
constexpr int smesh_support_vertex = 4;
constexpr int smesh_support_polygonal = 5; // corner of a polygonal face

constexpr unsigned smesh_support_on_original = 0x1; // the vertex lies exactly there on the original geometry
constexpr unsigned smesh_support_set_aside = 0x2;   // no longer valid: neither copied nor reported
constexpr unsigned smesh_support_evaluated = 0x4;   // of a new vertex: it is where the face mesher found the surface

// One location of a vertex.
struct smesh_vertex_support {
    void *object = nullptr;   // CAD face, edge, wire or vertex; none for a polygonal corner
    void *original = nullptr; // its counterpart on the original geometry
    vec2 uv;                  // on a face; the parameter of an edge or wire in uv.x
    vec2 original_uv;         // the same on the original geometry
    int vertex = 0;
    int kind = 0;       // smesh_support_
    unsigned flags = 0; // smesh_support_on_original and the like

    orvel_cad_face *face() const { return static_cast<orvel_cad_face *>(object); }
    orvel_cad_edge *edge() const { return static_cast<orvel_cad_edge *>(object); }
    orvel_cad_wire *wire() const { return static_cast<orvel_cad_wire *>(object); }
    orvel_cad_vertex *cad_vertex() const { return static_cast<orvel_cad_vertex *>(object); }
};

constexpr int smesh_edge_on_curve = 1; // on a CAD edge
constexpr int smesh_edge_on_wire = 2;

constexpr unsigned smesh_edge_support_inside_hyperpatch = 0x1;

// One location of an edge.
struct smesh_edge_support {
    void *object = nullptr;                             // CAD edge or wire
    int ends[2] = {smesh_no_support, smesh_no_support}; // vertex supports, in the order of the edge's vertices
    int edge = 0;
    int hyperpatch_tag = 0;
    int expected_elements = 0; // sides of faces on the curve: so many elements an edge there should have
    int kind = 0;              // smesh_edge_on_
    unsigned flags = 0;        // smesh_edge_support_

    orvel_cad_edge *cad_edge() const { return static_cast<orvel_cad_edge *>(object); }
    orvel_cad_wire *wire() const { return static_cast<orvel_cad_wire *>(object); }
};

constexpr unsigned smesh_face_periodic = 0x1;   // the surface is periodic
constexpr unsigned smesh_face_full_quads = 0x2; // the element-generation map asks for quadrangles only
constexpr unsigned smesh_face_degenerate = 0x8; // one of its edges is degenerated
constexpr unsigned smesh_face_of_group = 0x10;  // made for a group of faces that was meshed as one

// What the elements of one CAD face share.
struct smesh_face_info {
    orvel_cad_face *cad = nullptr;
    int element_count = 0;    // before post-processing
    vec2 uv_min, uv_max;      // of its boundary
    vec3 min, max;            // of its boundary, in second-order meshes only
    owned<grid2d> grid;       // element numbers by uv box, while a search needs it
    double uv_tolerance = -1; // 1e-8 of the uv diagonal; negative before the set-up
    double degeneracy = 0;    // 1e-12 of the ratio of the diagonals in space and uv, in second-order meshes only
    int hyperpatch_tag = 0;
    unsigned flags = 0; // smesh_face_
};

// One location of an element. A quadrangle has two: its corners 0, 1, 2 and 0, 2, 3.
struct smesh_element_support {
    smesh_face_info *face = nullptr;                                         // none for a polygonal face
    int corners[3] = {smesh_no_support, smesh_no_support, smesh_no_support}; // vertex supports
    int element = 0;
};

// ---- Vertices, edges, elements ----

// The kind of a vertex, edge or element, in the low bits of its flags.
constexpr unsigned smesh_kind_mask = 0x7;
constexpr int smesh_kind_free = 0;
constexpr int smesh_kind_required_curve = 1; // edge on a CAD edge that is required
constexpr int smesh_kind_imposed_count = 2;  // edge, or end of one, on a curve whose number of points is imposed
constexpr int smesh_kind_boundary_layer = 3; // element of a boundary layer, or corner of one
constexpr int smesh_kind_required = 4;

template <class T> int kind(const T &record)
{
    return static_cast<int>(record.flags & smesh_kind_mask);
}
template <class T> void set_kind(T &record, int value)
{
    record.flags = (record.flags & ~smesh_kind_mask) | static_cast<unsigned>(value);
}
template <class T> void raise_kind(T &record, int value)
{
    if (kind(record) < value)
        set_kind(record, value);
}

constexpr unsigned smesh_vertex_corner = 0x8;
constexpr unsigned smesh_vertex_second_order = 0x10; // a node between corners
constexpr unsigned smesh_vertex_ghost = 0x20;        // on a curve whose imposed discretisation lacks it: to be removed
constexpr unsigned smesh_vertex_deleted = 0x40;
constexpr unsigned smesh_vertex_on_original = 0x80; // lies on the original geometry
constexpr unsigned smesh_vertex_moved = 0x100;      // by the resilient mode: it lies no more where its supports say

struct smesh_vertex {
    vec3 xyz;
    int tag = 0;
    int periodic_id = 0;     // shared by the images of a vertex, 0 is none
    smesh_list supports;     // of smesh_vertex_support
    float worst_quality = 0; // of the elements around it, as a pass last saw it
    int straight_moves = 0;  // how often it was put back on its side, as a second-order node
    unsigned flags = 0;      // kind and smesh_vertex_
};

constexpr unsigned smesh_edge_ridge = 0x10;
constexpr unsigned smesh_edge_deleted = 0x20;
constexpr unsigned smesh_edge_open = 0x80;    // of kind 0 and without exactly two elements
constexpr unsigned smesh_edge_single = 0x200; // the only segment of its curve

// Edges exist along CAD curves and wires only, not between the elements inside a face.
struct smesh_edge {
    int vertices[2] = {0, 0};
    int tag = 0;
    int periodic_id = 0;
    int pass_stamp = 0;          // of the last pass that changed it
    smesh_list supports;         // of smesh_edge_support
    int setup_support_count = 0; // when post-processing began
    smesh_list groups;           // sizes of consecutive groups of supports, on an edge merged from several
    int node = 0;                // second-order node, 0 is none
    unsigned flags = 0;          // kind and smesh_edge_
};

constexpr unsigned smesh_element_deleted = 0x8;
constexpr unsigned smesh_element_second_order = 0x10; // has its nodes
constexpr unsigned smesh_element_normal_valid = 0x40; // the cached normal is up to date
constexpr unsigned smesh_element_was_fold = 0x100;    // lies around the cut of two that lay on each other

struct smesh_element {
    int corners[4] = {0}; // the fourth is 0 in a triangle
    int tag = 0;
    int periodic_id = 0;
    int pass_stamp = 0;          // of the last pass that changed it
    smesh_list supports;         // of smesh_element_support
    int setup_support_count = 0; // when post-processing began
    float quality = 0;           // 1 is best, 0 is flat; the face mesher's measure is the inverse
    int corner_count = 0;        // 3 or 4
    unsigned flags = 0;          // kind and smesh_element_

    int next(int corner) const { return corner + 1 == corner_count ? 0 : corner + 1; }
    int previous(int corner) const { return corner == 0 ? corner_count - 1 : corner - 1; }
};

inline bool has_setup_supports(const smesh_element &element)
{
    return element.supports.count == element.setup_support_count;
}

// Which corner of an element a vertex is, -1 when it is none.
inline int corner_of(const smesh_element &element, int vertex)
{
    for (int k = 0; k < element.corner_count; k++)
        if (element.corners[k] == vertex)
            return k;
    return -1;
}

// The second-order nodes of an element: on the side from corner j to the next one, then a quadrangle's centre.
using smesh_nodes = std::array<int, 5>;

inline bool joins(const smesh_edge &edge, int a, int b)
{
    return (edge.vertices[0] == a && edge.vertices[1] == b) || (edge.vertices[0] == b && edge.vertices[1] == a);
}

inline bool is_live(const smesh_vertex &v)
{
    return !(v.flags & smesh_vertex_deleted);
}
inline bool is_live(const smesh_edge &e)
{
    return !(e.flags & smesh_edge_deleted);
}
inline bool is_live(const smesh_element &e)
{
    return !(e.flags & smesh_element_deleted);
}

// ---- Search in space ----

// A box in units of the cells of a grid, rounded outwards.
struct smesh_grid_box {
    float min[3], max[3];
};

// The element grid: triangles by number and wire edges by minus their number, in every cell that their box touches. An
// item stays registered where it was before it changed; its box tells whether it still is there.
struct smesh_grid {
    owned<grid3d> cells;
    vec3 scale;                   // cells a unit of length, at most
    buffer<double> bounds[3];     // of the cells along each axis, where they are not all of one width
    buffer<smesh_grid_box> boxes; // of element i at i
    int filled = 0;               // registrations when it was last filled
    double crowd = 0;             // with how many others one of these shared its cell, on average
    buffer<uint8_t> suspect;      // cells where something crossed at the last look or changed since; empty at first

    // A coordinate in units of cells.
    double place(int axis, double x) const
    {
        const buffer<double> &ends = bounds[axis];
        if (ends.empty())
            return (x - cells->origin[axis]) * scale[axis];
        const double *end = std::upper_bound(ends.begin() + 1, ends.end() - 1, x);
        return static_cast<double>(end - 1 - ends.begin()) + (x - end[-1]) / (end[0] - end[-1]);
    }
};

// ---- Swaps ----

// Why a side was not swapped. The later reasons outlast more changes around it.
enum class smesh_hold : char {
    none,
    border, // of faces, unless swaps may go across
    place,  // what lies around its two triangles
    shape,  // of the triangles alone
};

// What passes that swap sides know of them, while nothing changes.
struct smesh_held_sides {
    buffer<std::array<smesh_hold, 3>> of_element; // element i at i
    int changes = -1;                             // of the mesh, when this was last true
    bool across_faces = false;                    // whether a swap may also have been refused for what it would cross
};

// ---- The mesh ----

// Options of the session that post-processing and the export read, and which structures are built.
constexpr unsigned smesh_option_optimisation = 0x1;
constexpr unsigned smesh_option_remove_slivers = 0x2; // force_bad_surface_element_removal
constexpr unsigned smesh_option_remove_tiny_edges = 0x4;
constexpr unsigned smesh_option_optimise_tiny_edges = 0x8;
constexpr unsigned smesh_option_tiny_edge_respect_geometry = 0x10;
constexpr unsigned smesh_option_correct_intersections = 0x40;
constexpr unsigned smesh_option_split_overconstrained_elements = 0x80;
constexpr unsigned smesh_option_split_overconstrained_edges = 0x100;
constexpr unsigned smesh_option_tiny_edge_avoid_intersections = 0x200;
constexpr unsigned smesh_option_avoid_triangles_near_boundary = 0x400;
constexpr unsigned smesh_option_respect_required = 0x800;
constexpr unsigned smesh_option_respect_geometry = 0x1000;
constexpr unsigned smesh_option_respect_tags = 0x2000;
constexpr unsigned smesh_option_clear_required = 0x4000;
constexpr unsigned smesh_option_clear_tags = 0x8000;
constexpr unsigned smesh_option_create_tag_on_collision = 0x10000;
constexpr unsigned smesh_option_anisotropic = 0x40000;
constexpr unsigned smesh_option_rectify_split_quadrangle = 0x80000;
constexpr unsigned smesh_option_rectify_respect_geometry = 0x100000;
constexpr unsigned smesh_option_rectify_jacobian = 0x200000;
constexpr unsigned smesh_option_full_quadrangles = 0x400000; // element code "q1.1"
constexpr unsigned smesh_option_local_generation = 0x800000; // the element-generation map decides per face
constexpr unsigned smesh_option_new_quadratic_nodes = 0x4000000;
constexpr unsigned smesh_option_patch_independent = 0x8000000;

constexpr unsigned smesh_state_kinds_scanned = 0x1;        // smesh_state_imposed is valid
constexpr unsigned smesh_state_periodic_maps = 0x2;        // the periodic maps are built
constexpr unsigned smesh_state_box = 0x8;                  // the bounding box is valid
constexpr unsigned smesh_state_regularise_boundary = 0x10; // a mesh sewn from hyperpatches
constexpr unsigned smesh_state_periodic = 0x40;            // some live record has a periodic id
constexpr unsigned smesh_state_imposed = 0x80;             // some live edge or vertex has kind 2 or 4
constexpr unsigned smesh_state_quadrangles = 0x100;
constexpr unsigned smesh_state_preserve_manifoldness = 0x200;
constexpr unsigned smesh_state_invalid_jacobians = 0x400; // some second-order elements stay invalid
constexpr unsigned smesh_state_rectified = 0x800;         // a jacobian rectification was applied
constexpr unsigned smesh_state_scaled_jacobian = 0x2000;
constexpr unsigned smesh_state_moved = 0x4000;    // some vertex is smesh_vertex_moved
constexpr unsigned smesh_state_counters = 0x8000; // validation counters are wanted
constexpr unsigned smesh_state_debug = 0x10000;
constexpr unsigned smesh_state_intersections_done = 0x20000; // the intersection pass has run
constexpr unsigned smesh_state_incidence = 0x40000;          // vertex_edges and vertex_elements are built
constexpr unsigned smesh_state_edge_count = 0x80000;         // pinched_edges is built
constexpr unsigned smesh_state_qualities = 0x100000;         // elements know their quality

// The tag that an element of an original face takes at uv.
using smesh_face_tag_fn = int (*)(int face_id, const double uv[2], int *tag, void *user_data);

// Which records were exported under which output ids. Entry 0 is unused, 0 is none.
struct smesh_output {
    int vertex_count = 0;
    buffer<int> vertices, triangles, quadrangles, edges; // output id -> record of the mesh, in ascending order
    buffer<int> vertex_ids, edge_ids;                    // record of the mesh -> output id

    int triangle_id(int element) const { return find(triangles, element); }
    int quadrangle_id(int element) const { return find(quadrangles, element); }

  private:
    static int find(const buffer<int> &records, int record)
    {
        const int *found = std::lower_bound(records.begin(), records.end(), record);
        return found != records.end() && *found == record ? static_cast<int>(found - records.begin()) : 0;
    }
};

struct smesh : listener {
    orvel_context *context = nullptr;

    bool ignores_interrupt = false; // the mesh is finished: a stop would only lose it

    smesh_face_tag_fn face_tag = nullptr; // after CAD preprocessing only
    void *face_tag_data = nullptr;
    orvel_element_generation_map *generation_map = nullptr; // with smesh_option_local_generation only

    // The records. Entry i - 1 is record i; sizes are in step with the vertices.
    buffer<smesh_vertex> vertices;
    buffer<aniso_metric> sizes; // wanted at each vertex; isotropic in the first value
    buffer<smesh_edge> edges;
    buffer<smesh_element> elements;
    buffer<smesh_nodes> element_nodes; // in step with the elements once there are some, else empty
    buffer<vec3> element_normals;      // likewise
    buffer<smesh_vertex_support> vertex_supports;
    buffer<smesh_edge_support> edge_supports;
    buffer<smesh_element_support> element_supports;
    buffer<int> lists;               // the pool behind every smesh_list
    ptr_map face_index;              // CAD face -> its place in faces
    buffer<smesh_face_info *> faces; // owned; they never move

    // Built over the records and kept up to date by every operator.
    multimap vertex_edges;
    multimap vertex_elements;
    multimap node_elements; // second-order node -> elements, once post-processing has built it
    multimap vertex_images, edge_images, element_images;                    // periodic id -> records
    int largest_vertex_id = 0, largest_edge_id = 0, largest_element_id = 0; // periodic ids given so far
    vec3 min, max, extent;                                                  // of the live vertices
    double diagonal = 0;

    smesh_output output;
    orvel_tag_system *tags = nullptr;
    bool owns_tags = false; // until the output mesh takes them

    // Option values.
    double tiny_edge_length = 0;
    double tiny_edge_optimisation_length = 0;
    double inverse_aspect_ratio = 0;      // of bad elements, 0 is none
    double forced_chordal_error = 0;      // 0 is not forced
    double forced_max_size = 0;           // 0 is not forced
    double forced_max_size2 = 0;          // its square
    double inverse_anisotropic_ratio = 0; // 0 is none
    double quadrangle_skew = 1;           // greatest cosine of a corner, without its sign, that quadrangles shall have
    double quadrangle_planarity = 0;      // least cosine between the halves that quadrangles shall have
    double overconstrained_angle = 0;     // radians
    double scaled_jacobian_threshold = 0;
    double absolute_jacobian_threshold = 0;
    int element_order = 0;      // 1 linear, 2 quadratic
    int optimisation_level = 0; // 0 "low", 1 "standard"
    int verbosity = 0;
    int threads = 1;                             // that may look at the mesh at once
    int cad_threads = 1;                         // that may ask the CAD at once
    double progress_start = 0, progress_end = 0; // percent
    double intersection_seconds = 0;             // the intersection pass may take
    unsigned option_flags = 0;                   // smesh_option_
    unsigned state_flags = 0;                    // smesh_state_

    // Work and findings of post-processing.
    int pass_stamp = 0;
    int changes = 0;                // of elements and edges, by operators
    smesh_held_sides held_sides;    // while passes need them
    owned<smesh_grid> element_grid; // likewise
    multimap vertex_links;          // corner -> vertices inserted for it by the intersection pass
    int_set protected_vertices;     // must not be removed
    pair_hash protected_edges;      // vertex pairs that must not be swapped away
    int_set off_geometry;           // vertices that could not be put on the original geometry
    buffer<int> invalid_jacobians;  // elements
    buffer<int> intersecting_elements;
    buffer<int> intersecting_edges;
    int pinched_edges = 0; // sides with a wrong number of elements

    int swapped_edges = 0;
    int collapsed_edges = 0;
    int removed_ghosts = 0;
    int inserted_vertices = 0;
    int corrected_foldings = 0;
    int corrected_pinches = 0;
    int split_quadrangles = 0;
    int tested_intersections = 0;

    smesh() = default;
    smesh(const smesh &) = delete;
    smesh &operator=(const smesh &) = delete;
    ~smesh();

    smesh_vertex &vertex(int i) { return vertices[i - 1]; }
    const smesh_vertex &vertex(int i) const { return vertices[i - 1]; }
    smesh_edge &edge(int i) { return edges[i - 1]; }
    const smesh_edge &edge(int i) const { return edges[i - 1]; }
    smesh_element &element(int i) { return elements[i - 1]; }
    const smesh_element &element(int i) const { return elements[i - 1]; }

    // What only some meshes have of an element, which must be the mesh's own record.
    int number_of(const smesh_element &element) const
    {
        assert(&element >= elements.begin() && &element < elements.end());
        return static_cast<int>(&element - elements.data) + 1;
    }
    smesh_nodes &nodes(const smesh_element &element) { return element_nodes[number_of(element) - 1]; }
    const smesh_nodes &nodes(const smesh_element &element) const
    {
        static constexpr smesh_nodes none = {};
        return element_nodes.empty() ? none : element_nodes[number_of(element) - 1];
    }
    vec3 &normal(const smesh_element &element) { return element_normals[number_of(element) - 1]; }
    const vec3 &normal(const smesh_element &element) const // of unit length, when smesh_element_normal_valid
    {
        static constexpr vec3 none;
        return element_normals.empty() ? none : element_normals[number_of(element) - 1];
    }

    bool has_option(unsigned option) const { return (option_flags & option) != 0; }

    // The entries of a list, until the next one grows.
    int *entries(const smesh_list &list) { return lists.data + list.first; }
    const int *entries(const smesh_list &list) const { return lists.data + list.first; }

    // The k-th support of a record, from 0.
    smesh_vertex_support &support(const smesh_vertex &v, int k) { return vertex_supports[entries(v.supports)[k]]; }
    const smesh_vertex_support &support(const smesh_vertex &v, int k) const
    {
        return vertex_supports[entries(v.supports)[k]];
    }
    smesh_edge_support &support(const smesh_edge &e, int k) { return edge_supports[entries(e.supports)[k]]; }
    const smesh_edge_support &support(const smesh_edge &e, int k) const
    {
        return edge_supports[entries(e.supports)[k]];
    }
    smesh_element_support &support(const smesh_element &e, int k) { return element_supports[entries(e.supports)[k]]; }
    const smesh_element_support &support(const smesh_element &e, int k) const
    {
        return element_supports[entries(e.supports)[k]];
    }
};

// Whether the caller wants the run to end: at once, and for loops of many short steps.
[[nodiscard]] inline int smesh_check_interrupt(const smesh &mesh)
{
    return mesh.ignores_interrupt ? status_ok : check_interrupt(mesh.interrupt, mesh.interrupt_data);
}
[[nodiscard]] inline int smesh_check_interrupt_in_loop(const smesh &mesh)
{
    return mesh.ignores_interrupt ? status_ok : check_interrupt_in_loop(mesh.interrupt, mesh.interrupt_data);
}

// The face of an element, null when it has none.
inline const smesh_face_info *face_of(const smesh &mesh, const smesh_element &element)
{
    return element.supports.count > 0 ? mesh.support(element, 0).face : nullptr;
}

inline int smesh_count_elements_on_side(const smesh &mesh, int a, int b)
{
    int count = 0;
    for (const int i : multimap_items(mesh.vertex_elements, a))
        count += is_live(mesh.element(i)) && corner_of(mesh.element(i), b) >= 0;
    return count;
}

// ---- Storage ----

// Make room for more records, so that as many can be added without failing.
[[nodiscard]] int smesh_reserve(smesh &mesh, int vertices, int edges, int elements);
[[nodiscard]] int smesh_reserve_supports(smesh &mesh, int vertex_supports, int edge_supports, int element_supports);

// Add a blank record within the room reserved before and answer its number.
int smesh_new_vertex(smesh &mesh);
int smesh_new_edge(smesh &mesh);
int smesh_new_element(smesh &mesh);

// Give every element its nodes or its normal, blank until they are set; what is there stays.
[[nodiscard]] int smesh_make_nodes(smesh &mesh);
[[nodiscard]] int smesh_make_normals(smesh &mesh);

// Takes the last vertex back, with the supports that it alone has. No element or edge may have it yet.
void smesh_withdraw_vertex(smesh &mesh);

// Makes room for `more` entries behind those of a list.
[[nodiscard]] int smesh_list_reserve(smesh &mesh, smesh_list &list, int more);
[[nodiscard]] int smesh_list_append(smesh &mesh, smesh_list &list, int value);
[[nodiscard]] int smesh_list_copy(smesh &mesh, smesh_list &list, const smesh_list &source);

// Append a location to a vertex; its support is the last one of the mesh.
[[nodiscard]] int smesh_vertex_add_face_support(smesh &mesh, int vertex, orvel_cad_face *face, const vec2 &uv);
[[nodiscard]] int smesh_vertex_add_edge_support(smesh &mesh, int vertex, orvel_cad_edge *edge, double t);
[[nodiscard]] int smesh_vertex_add_wire_support(smesh &mesh, int vertex, orvel_cad_wire *wire, double t);
[[nodiscard]] int smesh_vertex_add_cad_vertex_support(smesh &mesh, int vertex, orvel_cad_vertex *cad_vertex);

// Appends a location without a CAD object: a corner of a polygonal face, or a node that lies on nothing.
[[nodiscard]] int smesh_vertex_add_bare_support(smesh &mesh, int vertex, int kind);

// Append a location to an edge, given the vertex supports of its two ends.
[[nodiscard]] int smesh_edge_add_curve_support(smesh &mesh, int edge, orvel_cad_edge *cad, int first, int second,
                                               int hyperpatch_tag);
[[nodiscard]] int smesh_edge_add_wire_support(smesh &mesh, int edge, orvel_cad_wire *wire, int first, int second);

// Append a location to an element, given the vertex supports of three corners. The first one on a face makes the
// record of the face, which takes the tag.
[[nodiscard]] int smesh_element_add_face_support(smesh &mesh, int element, orvel_cad_face *face, const int corners[3],
                                                 int hyperpatch_tag);
[[nodiscard]] int smesh_element_add_empty_support(smesh &mesh, int element);

// Gives an element copies of the supports of another one. The caller rewrites their corners.
[[nodiscard]] int smesh_element_copy_supports(smesh &mesh, int element, int source);

// The vertex support of the corner that only the second half of a quadrangle has, smesh_no_support for none.
int smesh_fourth_corner(const smesh_element_support &first, const smesh_element_support &second);

// The vertex support that an element names for a corner. In an element that was merged with others it may lie on
// another face than the element.
int smesh_corner_support(const smesh &mesh, const smesh_element &element, int corner);

// The record of a CAD face, made with the tag when it has none yet.
[[nodiscard]] int smesh_add_face(smesh &mesh, orvel_cad_face *face, int hyperpatch_tag, smesh_face_info *&info);

// The record of a CAD face, none when no element lies on it.
smesh_face_info *smesh_find_face(const smesh &mesh, orvel_cad_face *face);

// ---- Messages ----

// Sends a text to the caller under the mesh's number for a code, or as an information when that is 0.
void smesh_send_text(const smesh &mesh, int code, const message_data &data, const char *text);

template <class... values>
void smesh_message(const smesh &mesh, int code, const message_data &data, const char *format, const values &...v)
{
    if (!mesh.message)
        return;
    char text[257];
    format_text(text, format, v...);
    smesh_send_text(mesh, code, data, text);
}

// Reports a counter of post-processing when validation counters are wanted.
void smesh_report_counter(const smesh &mesh, const char *name, int value);
