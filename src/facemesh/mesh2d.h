// The working mesh of one face: a triangulation of a square box in the face's normalised parameter plane, with the
// sizes at its points and everything that the stages of the face mesher share.
//
// Points and triangles count from 1, and entry 0 of their arrays exists: it stands for "none" and may be written. Every
// array indexed by a point or a triangle is read by that id. Corners and edges of a triangle count from 0: edge k lies
// opposite corner k, and triangles run counter-clockwise, but for those at poles. A quadrangle is a pair of triangles
// joined across an edge.
#pragma once

#include "facemesh/mesh2d_stages.h"
#include "foundation/geometry.h"
#include "foundation/hash.h"
#include "foundation/listener.h"
#include "foundation/memory.h"
#include "foundation/metric.h"
#include "foundation/vec.h"
#include "orvel_core.h"
#include "sizing/surface_eval.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>

struct mesh2d_layer_spec; // sizing/size_specs.h

// ---- Points ----

// The corners of the box are points 1 to 4, and boundary vertex i is the point i + mesh2d_box_corners.
constexpr int mesh2d_box_corners = 4;

constexpr uint16_t mesh2d_point_given = 0x1;       // a box corner or a boundary vertex
constexpr uint16_t mesh2d_point_box = 0x2 | 0x8;   // a corner of the box
constexpr uint16_t mesh2d_point_inserted = 0x4;    // in the triangulation
constexpr uint16_t mesh2d_point_removed = 0x10;    // by a collapse; the next compaction drops it
constexpr uint16_t mesh2d_point_set_aside = 0x20;  // of the fine boundary of a full-quadrangle face: kept, not inserted
constexpr uint16_t mesh2d_point_tight = 0x40;      // may not be moved, and no swap touches its edges
constexpr uint16_t mesh2d_point_degenerate = 0x80; // end of a degenerate boundary edge
constexpr uint16_t mesh2d_point_movable = 0x100;   // a boundary vertex that may exchange its place with another

// Layer byte of a point; non-zero: it belongs to a structured boundary layer and must not move.
constexpr uint8_t mesh2d_layer_none = 0;
constexpr uint8_t mesh2d_layer_vertex_point = 1; // a vertex from which layers grow
constexpr uint8_t mesh2d_layer_point = 2;
constexpr uint8_t mesh2d_layer_apex = 3; // ahead of the free end of an edge

struct mesh2d_point {
    vec2 uv; // normalised
    vec3 xyz;
    int triangle = 0;  // one around it, 0 when there is none
    int reference = 0; // of a boundary vertex, given by the caller
    uint16_t flags = 0;
    uint8_t layer = 0;
    uint8_t pole = 0;           // that the point is an end of, as mesh2d::poles[pole - 1]; 0 for none
    int link = 0;               // scratch of the kernel, 0 between its operations
    mesh2d_kept_size size = {}; // by mesh2d_vertex_size
};
static_assert(sizeof(mesh2d_point) == 64); // a cache line

// Whether a finished mesh may still move a point: those that were made on the face, on seams too.
inline bool mesh2d_is_movable(const mesh2d_point &point)
{
    return !(point.flags & (mesh2d_point_given | mesh2d_point_tight)) && point.layer == mesh2d_layer_none;
}

// ---- Triangles ----

constexpr int mesh2d_region_inside = 0;
constexpr int mesh2d_region_outside = 1;
constexpr int mesh2d_region_second = 2; // when there is a second region the face is that one

// Mark of a triangle: what the quadrangle stages and the layers may do with it.
constexpr int mesh2d_mark_free = 0;
constexpr int mesh2d_mark_locked = 1;        // half of a quadrangle that must not change
constexpr int mesh2d_mark_near_boundary = 2; // paired or made by a near-boundary operator
constexpr int mesh2d_mark_layer = 3;         // an element of a boundary layer

// Kinds of constrained edges.
constexpr uint8_t mesh2d_kind_none = 0;
constexpr uint8_t mesh2d_kind_boundary = 1;                  // inside and outside change places across it
constexpr uint8_t mesh2d_kind_internal = 2;                  // the same region on both sides
constexpr uint8_t mesh2d_kind_degenerate = 3;                // a boundary that is one point in space
constexpr uint8_t mesh2d_kind_inside_second = 4;             // between the inside and the second region
constexpr uint8_t mesh2d_kind_outside_second = 5;            // between the outside and the second region
constexpr uint8_t mesh2d_kind_outside_second_degenerate = 6; // likewise, and one point in space
constexpr uint8_t mesh2d_kind_inside_both = 7;               // the second region lies on both sides: no boundary at all

// All that a walk through the mesh reads, in half a cache line.
struct mesh2d_triangle {
    int vertices[3] = {0, 0, 0};   // the first is 0 in a deleted triangle
    int neighbours[3] = {0, 0, 0}; // across each edge, 0 when there is none
    uint8_t kinds[3] = {0, 0, 0};  // of each edge, mesh2d_kind_
    uint8_t region : 2 = 0;        // mesh2d_region_
    uint8_t mark : 2 = 0;          // mesh2d_mark_
    uint8_t pair : 2 = 0;          // 1 + the edge across which the other half of its quadrangle lies, 0 when free
    int stamp = 0;                 // of the last search that visited it
};
static_assert(sizeof(mesh2d_triangle) == 32);

struct mesh2d_circle {
    vec2 centre;
    double radius2 = 0;
};

// What the optimisation stages keep of a triangle.
struct mesh2d_shape {
    double quality = 0; // by mesh2d_triangle_quality, or of its quadrangle: 1 is best, infinity flat; 0 not computed
    uint8_t valid_pair = 0; // pair of the triangle when its quadrangle was last found valid, 0 after a change
    uint8_t hopeless = 0;   // bits of flat edges that no swap improves; they hold while the neighbour says so too
    int changed = 0;        // value of the optimisation counter when the triangle last changed
};

// ---- Boundary ----

constexpr uint32_t mesh2d_edge_recovered = 0x1; // is an edge of the triangulation

struct mesh2d_boundary_edge {
    int vertices[2] = {0, 0};
    int reference = 0;
    int kind = 0; // its low byte is the mesh2d_kind_ written on triangles
    int second_reference = 0;
    uint32_t flags = 0; // mesh2d_edge_
};

// Boundary edges by id, from 1 in the order of their insertion; an unordered pair of vertices occurs once.
struct mesh2d_boundary_edges {
    buffer<mesh2d_boundary_edge> edges; // entry 0 unused
    buffer<int> heads, next;

    int count() const { return edges.count > 0 ? edges.count - 1 : 0; }
    mesh2d_boundary_edge &operator[](int id) { return edges[id]; }
    const mesh2d_boundary_edge &operator[](int id) const { return edges[id]; }
};

// ---- The mesh ----

constexpr uint32_t mesh2d_imported = 0x1;      // holds an imported structured mesh
constexpr uint32_t mesh2d_second_region = 0x2; // some triangle lies in the second region
constexpr uint32_t mesh2d_rejected = 0x4;      // the quadrangle post-processing refuses the imported mesh
constexpr uint32_t mesh2d_balanced = 0x8;      // the imported mesh is the grid of a regular polygon
constexpr uint32_t mesh2d_neighbours_valid = 0x10;
constexpr uint32_t mesh2d_anisotropic = 0x20;
constexpr uint32_t mesh2d_tight_suspected = 0x100; // the parameterisation looks too distorted for the mode in use
constexpr uint32_t mesh2d_seams_treated = 0x1000;
constexpr uint32_t mesh2d_isotropic_insertion = 0x2000; // Delaunay in the plane; no exchange of boundary vertices
constexpr uint32_t mesh2d_surface_failed = 0x10000;     // a point is missing where the surface could not be evaluated
constexpr uint32_t mesh2d_strip = 0x20000;              // the imported mesh may have sides that are too short
constexpr uint32_t mesh2d_uneven = 0x40000; // some sizes are much smaller than others: moves keep lengths and heights

constexpr int mesh2d_element_text_size = 24;

// What the caller of the patch mesher sets for a face; the working mesh gets a copy.
struct mesh2d_settings : listener {
    char element_generation[mesh2d_element_text_size] = "triangle";
    int optimise = 1;
    int optimisation_level = 0;
    double max_size = 0;              // the forced one, 0 when there is none
    double respect_chordal_error = 0; // 0 when there is none
    double anisotropic_ratio = 1;
    double quadrilateral_equiangle_skew = 0; // radians, so the next two
    double quadrilateral_near_boundary_equiangle_skew = 0;
    double quadrilateral_planarity_threshold_value = 0;
    int avoid_triangles_near_boundary = 0;
    int generate_rectangle_triangles = 0; // quadrangles are given out as triangles
    int meshflow = 0;
    int tight_uv_mode = 0;
    int has_periodicity = 0; // seams
    int resilient_mode = 0;  // boundary vertices in the wrong order may exchange places

    int layer_spec_count = 0;
    const mesh2d_layer_spec *layer_specs = nullptr; // borrowed, from 1

    mesh2d_size_fn size = nullptr;
    void *size_data = nullptr;
    float size_everywhere = 0; // what an isotropic size function answers when the place doesn't matter, else 0

    orvel_context *context = nullptr;
};

// A side of the plane that is one point in space.
struct mesh2d_pole {
    vec2 a, b;
};

struct mesh2d : mesh2d_settings {
    // Geometry. mesh2d_resize makes all of these one entry longer than the points or triangles that fit.
    int point_count = 0;
    int triangle_count = 0;
    buffer<mesh2d_point> points;
    buffer<mesh2d_triangle> triangles;
    buffer<mesh2d_metric2d> metrics;   // cached, by mesh2d_vertex_metric2d
    buffer<aniso_metric> size_metrics; // what belongs to them in an anisotropic mesh, else empty
    buffer<uint16_t> colours;          // of triangles; empty while no stage uses them
    buffer<mesh2d_shape> shapes;       // of triangles; empty outside the optimisation
    buffer<int> point_changed;         // optimisation counter when the point or a triangle around it last changed
    buffer<int> point_stamps;          // visits of points by the smoothing; empty before it
    int stamp = 0;                     // the last one given out for triangles
    int point_stamp = 0;               // and for points
    int colour = 0;                    // the last one given out
    int base_point_count = 0;          // points up to this one never move: the box, the boundary, seams, layers
    uint32_t flags = 0;                // mesh2d_
    buffer<int> scratch;               // queue of mesh2d_find_edge

    // Boundary.
    mesh2d_boundary_edges edges;
    mesh2d_boundary_edges fine_edges; // those before a full-quadrangle face took every other point out, for the layers
    pair_map midpoints;               // full quadrangles: pair of points -> point that splits their edge, -1 for none
    int_set exchanged_edges;          // boundary edges whose ends have exchanged their places
    buffer<mesh2d_pole> poles;
    unsigned seed = 0; // of the random walk of edge recovery

    // The normalised plane: normalised = real * scale + offset, the same scale for u and v.
    vec2 offset;
    double scale = 1;
    double metric_scale = 1; // 1 / scale^2, turns metrics of the real plane into those of the normalised one
    vec2 inverse_offset;     // real = normalised * inverse_scale + inverse_offset
    double inverse_scale = 1;
    vec2 box_min, box_max;     // of the boundary, normalised
    vec2 patch_min, patch_max; // uv box given by the patch mesher, normalised

    mesh2d_surface_eval eval; // without a surface callback only the plane can be asked
    double max_size2 = 0;     // the square of the forced size

    // How lengths are measured at the moment: every step sets what it needs before it measures.
    double integration_threshold = 0;    // a piece whose metric length is below it is not split
    double minimum_step = 0;             // nor is one over a shorter interval of the parameter
    double too_close_distance = 0;       // metric length under which a new point merges with an old one
    mesh2d_length_polyline polylines[2]; // A and B

    // Point location: the last point registered in each cell of a square grid over the boundary box, column by column.
    buffer<int> location_cells;
    int location_side = 0; // cells along u and along v; 0 without grid
    vec2 location_cell;    // width and height of a cell

    // Stages.
    owned<mesh2d_uv_sampling_grid> sampling_grid;
    int_map layer_spec_of_edge;          // CAD edge -> its specification
    owned<mesh2d_layer_rows> layers;     // while there are structured boundary layers
    owned<mesh2d_quad_list> quads;       // the output, unless it consists of triangles
    orvel_mesh *imported_mesh = nullptr; // borrowed, while a structured mesh is imported
};

// Whether that is the setting element_generation: "triangle", "quad_dominant" or "full_quad".
inline bool mesh2d_makes(const mesh2d_settings &settings, const char *elements)
{
    return std::strcmp(settings.element_generation, elements) == 0;
}

inline bool is_triangle_mode(const mesh2d &mesh)
{
    return mesh2d_makes(mesh, "triangle");
}

// ---- Corners and edges of a triangle ----
//
// Which corner it is, is as good as random: all this does without branches.

constexpr int next_corner(int k)
{
    return 0b00'10'01 >> 2 * k & 3; // two bits for each corner
}
constexpr int previous_corner(int k)
{
    return 0b01'00'10 >> 2 * k & 3;
}

// The corner that is neither of two; its number is also that of the edge between them.
constexpr int third_corner(int j, int k)
{
    return 3 - j - k;
}

// Which one of three values is the first that equals another, -1 when none does.
inline int first_equal(const int (&values)[3], int value)
{
    int k = values[2] == value ? 2 : -1;
    k = values[1] == value ? 1 : k;
    return values[0] == value ? 0 : k;
}

// The corner of a triangle at a vertex, -1 when it is not there.
inline int corner_of(const mesh2d_triangle &t, int vertex)
{
    return first_equal(t.vertices, vertex);
}

// The edge of a triangle across which a neighbour lies, -1 when there is none.
inline int edge_towards(const mesh2d_triangle &t, int neighbour)
{
    return first_equal(t.neighbours, neighbour);
}

inline bool is_live(const mesh2d_triangle &t)
{
    return t.vertices[0] != 0;
}

// A triangle of the face: live, and neither outside nor in the first region of a mesh with two.
inline bool in_domain(const mesh2d &mesh, const mesh2d_triangle &t)
{
    return is_live(t) && t.region != mesh2d_region_outside &&
           !(t.region == mesh2d_region_inside && (mesh.flags & mesh2d_second_region));
}

// Whether one of its sides is a single point in space.
inline bool has_degenerate_side(const mesh2d_triangle &t)
{
    return std::find(t.kinds, t.kinds + 3, mesh2d_kind_degenerate) != t.kinds + 3;
}

// ---- Memory ahead ----
//
// In a large face neighbours lie a megabyte apart, since the front went all round between them. Walks over all
// triangles call for what they will read a little later.

// The triangle whose surroundings are to be called for; null where that doesn't pay.
inline const mesh2d_triangle *mesh2d_triangle_ahead(const mesh2d &mesh, int t)
{
    constexpr int steps = 12, large = 100000;
    return mesh.triangle_count > large && t + steps <= mesh.triangle_count ? &mesh.triangles[t + steps] : nullptr;
}

// Always inline: the compiler takes a function that does nothing else for one without effect, and leaves its calls out.
template <class T> [[gnu::always_inline]] inline void call_for(const buffer<T> &array, const int (&ids)[3])
{
    for (int id : ids)
        __builtin_prefetch(array.data + id);
}

// ---- Sizes at points ----

inline mesh2d_size mesh2d_get_size(const mesh2d &mesh, int point)
{
    const mesh2d_kept_size &kept = mesh.points[point].size;
    mesh2d_size size;
    if (mesh.flags & mesh2d_anisotropic)
        size.metric = mesh.size_metrics[point];
    else
        size.metric.size() = kept.size;
    size.flags = kept.flags;
    return size;
}

inline void mesh2d_set_size(mesh2d &mesh, int point, const mesh2d_size &size)
{
    mesh.points[point].size = {size.metric.size(), size.flags};
    if (mesh.flags & mesh2d_anisotropic)
        mesh.size_metrics[point] = size.metric;
}

// ---- Quadrangles ----

// The other half of a triangle's quadrangle, 0 when it is free.
inline int partner(const mesh2d_triangle &t)
{
    return t.pair ? t.neighbours[t.pair - 1] : 0;
}

// The edge that a triangle shares with the other half, -1 when it is free.
inline int partner_edge(const mesh2d_triangle &t)
{
    return t.pair - 1;
}

// Frees both halves of a triangle's quadrangle.
inline void mesh2d_unpair(mesh2d &mesh, int t)
{
    if (const int n = partner(mesh.triangles[t]); n && partner(mesh.triangles[n]) == t)
        mesh.triangles[n].pair = 0;
    mesh.triangles[t].pair = 0;
}

// Makes a quadrangle of a triangle and its neighbour across an edge; those that they belonged to are dissolved.
inline void mesh2d_pair(mesh2d &mesh, int t, int edge)
{
    const int n = mesh.triangles[t].neighbours[edge];
    mesh2d_unpair(mesh, t);
    mesh2d_unpair(mesh, n);
    mesh.triangles[t].pair = (edge + 1) & 3;
    mesh.triangles[n].pair = (edge_towards(mesh.triangles[n], t) + 1) & 3;
}

// ---- Measures in the normalised plane ----

constexpr double signed_area(const vec2 &a, const vec2 &b, const vec2 &c)
{
    return triangle_signed_area_2d(a, b, c);
}

inline double signed_area(const mesh2d &mesh, int a, int b, int c)
{
    return signed_area(mesh.points[a].uv, mesh.points[b].uv, mesh.points[c].uv);
}

// Whether a triangle with one end of a pole among its corners is turned over in space, or stands upright on the
// surface.
bool mesh2d_turned_at_pole(const mesh2d &mesh, const int (&poles)[3], const vec2 (&corners)[3]);

// Whether a triangle that is sound in the plane is turned over in space. `uv_a` is the place of the first corner, or
// one where it may go.
inline bool is_turned_over(const mesh2d &mesh, int a, int b, int c, const vec2 &uv_a)
{
    const mesh2d_point &pa = mesh.points[a], &pb = mesh.points[b], &pc = mesh.points[c];
    return (pa.pole | pb.pole | pc.pole) &&
           mesh2d_turned_at_pole(mesh, {pa.pole, pb.pole, pc.pole}, {uv_a, pb.uv, pc.uv});
}

inline bool is_turned_over(const mesh2d &mesh, int a, int b, int c)
{
    return is_turned_over(mesh, a, b, c, mesh.points[a].uv);
}

inline vec2 to_real(const mesh2d &mesh, const vec2 &uv)
{
    return uv * mesh.inverse_scale + mesh.inverse_offset;
}
inline vec2 to_normalised(const mesh2d &mesh, const vec2 &uv)
{
    return uv * mesh.scale + mesh.offset;
}

// Forgets what is cached of a triangle; after every change of its vertices or of their places.
inline void mesh2d_triangle_changed(mesh2d &mesh, int t)
{
    if (!mesh.shapes.empty()) {
        mesh.shapes[t].quality = 0;
        mesh.shapes[t].valid_pair = 0;
        mesh.shapes[t].hopeless = 0;
    }
}

// Whether a free triangle surely lies flat beside its neighbours: the last swaps found so, and none has changed since.
inline bool mesh2d_is_level(const mesh2d &mesh, int t)
{
    constexpr int all_edges = 7;
    if (mesh.shapes.empty() || mesh.shapes[t].hopeless != all_edges || mesh.triangles[t].pair)
        return false;
    const int *n = mesh.triangles[t].neighbours;
    return (mesh.shapes[n[0]].hopeless & mesh.shapes[n[1]].hopeless & mesh.shapes[n[2]].hopeless) == all_edges;
}

// Stamps a triangle and its vertices as changed at a value of the optimisation counter.
inline void mesh2d_set_changed(mesh2d &mesh, int t, int stamp)
{
    mesh.shapes[t].changed = stamp;
    for (int v : mesh.triangles[t].vertices)
        mesh.point_changed[v] = stamp;
}

// ---- Life and growth ----

// A mesh over the box of a face's boundary, in the real plane: the box is normalised and cut in two triangles. Null
// when memory runs out.
[[nodiscard]] owned<mesh2d> mesh2d_new(orvel_context *context, int points, int boundary_edges, int triangles,
                                       orvel_cad_surface_fn surface, void *surface_data, const vec2 &box_min,
                                       const vec2 &box_max, double du2, double dv2);

// The triangulation of the bare box: points 1 to 4 and triangles 1 and 2.
void mesh2d_reset_box(mesh2d &mesh);

// Makes room for more points and triangles, so that adding them cannot fail; and for metrics, once the mesh is called
// anisotropic.
[[nodiscard]] int mesh2d_reserve(mesh2d &mesh, int more_points, int more_triangles);

// Adds a point, in no triangle and without flags or size; its place and the rest are the caller's to set.
[[nodiscard]] int mesh2d_add_point(mesh2d &mesh, const vec2 &uv, const vec3 &xyz, int &id);

// Adds a triangle without neighbours, inside and free; after mesh2d_reserve. Linking it is the caller's business.
int mesh2d_add_triangle(mesh2d &mesh, int a, int b, int c);

// Drops removed and never inserted points and deleted triangles, and renumbers the others in their order.
[[nodiscard]] int mesh2d_compact(mesh2d &mesh);

// -1 when the caller wants the run to end. Only a large face asks: whoever meshes many asks between them.
[[nodiscard]] int mesh2d_check_interrupt(const mesh2d &mesh);
[[nodiscard]] int mesh2d_check_interrupt_in_loop(const mesh2d &mesh); // of short steps

// ---- Stamps and colours ----

// A fresh stamp for a search through the triangles.
int mesh2d_next_visit_stamp(mesh2d &mesh);

// A fresh stamp for a search through the points.
[[nodiscard]] int mesh2d_next_point_stamp(mesh2d &mesh, int &stamp);

// Allocates the triangles' colours, all 0, when there are none, and takes a colour.
[[nodiscard]] int mesh2d_next_colour(mesh2d &mesh);

// The next colour, after mesh2d_next_colour; it is also left in mesh.colour.
int mesh2d_colour_counter(mesh2d &mesh);

// ---- Topology ----

// Points every vertex of a live triangle at the last such triangle.
void mesh2d_link_vertices(mesh2d &mesh);

// The id of a boundary edge; one between the same two vertices is returned as it stands.
[[nodiscard]] int mesh2d_add_boundary_edge(mesh2d_boundary_edges &list, const mesh2d_boundary_edge &edge, int &id);

// The boundary edge between two vertices in either order, 0 when there is none.
int mesh2d_find_boundary_edge(const mesh2d_boundary_edges &list, int a, int b);

// Finds every triangle's neighbours again unless they are valid; -1 when three triangles share an edge.
[[nodiscard]] int mesh2d_build_neighbours(mesh2d &mesh);

// The triangles around a vertex in rotation order; none when it is in no triangle, -1 when the fan is open. With more
// than `most` of them it ends after one more: who looks for small fans need not walk around a hub every time.
[[nodiscard]] int mesh2d_vertex_ball(const mesh2d &mesh, int vertex, buffer<int> &ball, int most = INT_MAX - 1);

// Whether a vertex can move without turning over a triangle of its ball; the strict one leaves triangles out that are
// flat already.
[[nodiscard]] int mesh2d_check_vertex_move(const mesh2d &mesh, int vertex, const vec2 &uv, const buffer<int> &ball,
                                           int &ok);
[[nodiscard]] int mesh2d_check_vertex_move_strict(const mesh2d &mesh, int vertex, const vec2 &uv,
                                                  const buffer<int> &ball, int &ok);

// Whether a place lies in the boundary's box and in the patch's.
inline bool mesh2d_point_in_box(const mesh2d &mesh, const vec2 &uv)
{
    return uv.x >= mesh.patch_min.x && uv.x <= mesh.patch_max.x && uv.y >= mesh.patch_min.y &&
           uv.y <= mesh.patch_max.y && uv.x >= mesh.box_min.x && uv.x <= mesh.box_max.x && uv.y >= mesh.box_min.y &&
           uv.y <= mesh.box_max.y;
}

// ---- In and out ----

// Lists the elements for the output, quadrangles as such.
[[nodiscard]] int mesh2d_build_quad_list(mesh2d &mesh);

// Replaces the triangles of the domain by the elements of mesh.imported_mesh, whose first vertices are the boundary's.
[[nodiscard]] int mesh2d_import_mesh(mesh2d &mesh);
