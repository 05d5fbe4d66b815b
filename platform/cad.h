// The records behind the CAD handles, and how they keep one another alive. Internal to platform/.
//
// What a CAD owns lives and dies with it, and what is made from an entity (a clone, a copy, an edge through points of
// other edges) keeps it. Those uses may run in circles: a copy may be attached to the CAD of its own source. So every
// use is a link that can be walked backwards, and an entity goes when no walk from it ends at something that the user
// program still holds.
#pragma once

#include "object.h"

#include <cmath>

// ---- Life ----

enum cad_node_kind : uint8_t { node_cad, node_face, node_edge, node_wire };

struct cad_node;

// One entity's use of another one.
struct cad_link {
    cad_node *holder;
    cad_node *target;
    cad_link *next;  // of the links into the target's root
    cad_link **slot; // what points at this link there; null while unused
};

// The place of an entity in the web of owners and users. A root is a CAD or an unattached entity.
struct cad_node {
    cad_node_kind kind = node_cad;
    bool deleted = false;      // given up by its maker: it stays for its users
    bool dead = false;         // about to be freed
    bool queued = false;       // waits to be looked at
    bool found = false;        // met by the current walk
    void *record = nullptr;    // the entity
    cad_node *owner = nullptr; // the CAD of a face or wire, the face of an edge; null for a root
    int32_t uses = 0;          // links and shares on it and on all that it owns
    int32_t shares = 0;        // of these, the ones that no entity holds
    cad_link *users = nullptr; // of a root: the links into it and into all that it owns
    cad_node *left = nullptr;  // deleted members that may still be in use
    cad_node *next_left = nullptr;
    cad_node **left_slot = nullptr;
    cad_node *next = nullptr; // in the list of nodes to look at or to free
    cad_node *next_found = nullptr;
};

// Makes a root part of `owner`. (A new entity that nobody knows yet may set its node's owner by itself.)
void cad_join(cad_node &member, cad_node &owner);
// Enters a use of `target` by `holder`, to which the link belongs. Cannot fail.
void cad_use(cad_node &holder, cad_link &link, cad_node &target);
// The same for many links that have their targets already.
void cad_use_all(cad_node &holder, cad_link *links, int32_t count);
// Ends a use, if it was entered.
void cad_unuse(cad_link &link);
// The user program deletes the entity: frees it, and what goes with it, once nothing uses them.
void cad_give_up(cad_node &node);

// ---- Points of a curve, given one by one ----

inline bool cad_are_numbers(const double *values, int64_t count)
{
    return std::all_of(values, values + count, [](double x) { return std::isfinite(x); });
}

// How a callback ended that was asked for a point, or for none: one that answers no numbers has failed.
inline int cad_answered(int status, const double *point, int64_t dims)
{
    return status != core_ok || !point || cad_are_numbers(point, dims) ? status : core_bad;
}

// A polyline with smoothed derivatives. A model has millions of these points, and filling memory is what takes time:
// only the bends are kept, the rest is worked out from the points, which the maker of the polyline keeps as they are.
template <int dims> struct cad_polyline {
    int32_t count = 0;           // of points
    const double *t = nullptr;   // parameters; they never decrease
    const double *at = nullptr;  // the points
    const double *xyz = nullptr; // where they lie in space: the derivatives are smoothed by the length there
    core_array<double> bends;    // second derivatives by length at the chosen points; none: the chords are followed
    core_array<int32_t> chosen;  // the points that the derivatives stand on; none: all
    core_array<int32_t> cells;   // equal steps of t: the last span that begins before the cell
    double cells_per_t = 0;

    [[nodiscard]] int build(int32_t point_count, const double *parameters, const double *points,
                            const double *in_space);

    // The last span that begins at or before a parameter, from 0.
    int32_t find(double place) const
    {
        int32_t low = 0, high = count - 2;
        if (cells.count > 0) {
            const double step = (place - t[0]) * cells_per_t;
            const int32_t cell = step > 0 ? static_cast<int32_t>(std::min(step, cells.count - 2.0)) : 0;
            low = cells[cell];
            high = cells[cell + 1];
        }
        while (low < high) {
            const int32_t middle = low + (high - low + 1) / 2;
            if (t[middle] <= place)
                low = middle;
            else
                high = middle - 1;
        }
        return low;
    }

    void evaluate(double place, double *value, double *first, double *second) const;
};

// Sets t to the length of the polyline up to each of its points; `dims` coordinates a point.
void cad_cumulative_length(int dims, int32_t count, const double *points, double *t);

// The interval [i, i + 1] of non-zero length that holds t, the earlier one where two meet, the nearest one outside.
int32_t cad_interval(int32_t count, const double *t, double at, int32_t near);

// ---- Affine maps ----

// new = scale * old + offset, in a parameter plane.
struct cad_map {
    double scale[2] = {1, 1};
    double offset[2] = {0, 0};

    double forward(int k, double x) const { return scale[k] * x + offset[k]; }
    double back(int k, double x) const { return (x - offset[k]) / scale[k]; }
    cad_map then(const cad_map &next) const
    {
        cad_map both;
        for (int k = 0; k < 2; k++) {
            both.scale[k] = next.scale[k] * scale[k];
            both.offset[k] = next.scale[k] * offset[k] + next.offset[k];
        }
        return both;
    }
};

// False for null arrays and for a scale that cannot be undone.
bool cad_make_map(const double *scale, const double *offset, cad_map &map);

// ---- Faces ----

struct cad_domain; // the part of the parameter plane that a face's edges bound (cad_domain.cpp)

struct cad_face_attributes {
    int32_t id = 0;
    uint32_t uid = 0;
    int32_t tag = 0;
    int32_t orientation = 1;
    int32_t properties = 0;
    int32_t front = 0, back = 0; // subdomains
    bool from_tessellation = false;
    bool imposed = false;
    bool has_range = false;
    bool periodic[2] = {};
    double range[2][2] = {}; // of u and of v
    double period[2] = {};
    orvel_cad_tessellator_fn tessellator = nullptr;
    void *tessellator_data = nullptr;
    orvel_mesh *uv_mesh = nullptr, *mesh = nullptr; // discrete definition
};

struct orvel_cad_face {
    orvel_cad_surface_fn surface = nullptr;
    void *data = nullptr;
    bool mapped = false; // an affine copy: `map` leads from the parameters of `surface` to the face's own
    cad_map map;
    double per_scale[2] = {1, 1}; // derivatives are multiplied by these
    double per_scale2[3] = {1, 1, 1};

    cad_face_attributes is;
    core_array<int32_t> original_ids;
    orvel_cad_face_translator_fn translator = nullptr;

    orvel_cad_face *source = nullptr;
    bool source_mapped = false; // `source_map` leads from the source's parameters to the face's own
    cad_map source_map;

    orvel_cad_face *data_face = nullptr; // the face that came by the user data first; it frees it
    orvel_cad_clone_fn clone_data = nullptr;
    orvel_cad_delete_fn delete_data = nullptr;

    core_array<orvel_cad_edge *> edges; // the first ones of a clone belong to its source
    core_array<orvel_cad_point *> points;
    int32_t borrowed_edges = 0, borrowed_points = 0;
    orvel_cad_face *border_face = nullptr;     // of a clone: its source, to which the borrowed edges belong
    std::atomic<uint32_t> border_revision{0};  // counts the changes of the face's own edges
    std::atomic<cad_domain *> domain{nullptr}; // built on first use

    int32_t rank = 0; // increases along the CAD's list
    cad_node node;
    cad_link source_link{};
};

// The edges that bound the face have changed.
void cad_border_changed(orvel_cad_face *face);
void cad_domain_free(cad_domain *domain);

struct cad_point_attributes {
    int32_t id = 0;
    int32_t tag = 0;
    bool corner = false;
    int32_t vertex = 0; // in the mesh of the face's discrete definition
};

struct orvel_cad_point {
    double uv[2] = {};
    cad_point_attributes is;
};

// ---- Edges ----

constexpr int32_t cad_edge_internal = 1; // the property of an edge that does not bound its face

enum cad_curve_kind : uint8_t { curve_callback, curve_sampled, curve_segment };

// The edge under a point of another edge.
struct cad_association {
    orvel_cad_edge *edge; // null: unknown
    double t;
};

struct cad_kept_gap; // between two points of an edge and the better 3D curve under them (cad_edge_shape.cpp)

// What a sampled edge shares with everything made from it.
struct cad_edge_shape {
    cad_polyline<2> curve;
    int32_t count = 0;
    core_array<double> points; // t, uv and xyz of all points, one list after the other
    int32_t support_count = 0;
    core_array<double> support; // the same less the repeated points; empty when there are none

    core_array<cad_association> from; // one a point, or empty
    core_array<cad_link> links;       // one for every associated edge; those of a shape in use never move
    orvel_cad_face *face = nullptr;   // in whose plane the points are given
    std::atomic<cad_kept_gap *> gaps{nullptr}; // one an interval, from the first question on

    ~cad_edge_shape();
    const double *t() const { return points.data; }
    const double *uv() const { return points.data + count; }
    const double *xyz() const { return points.data + 3 * static_cast<int64_t>(count); }
    const double *support_points() const { return support.count > 0 ? support.data : points.data; }
};

// A record on the heap or null: memory is out or the points are no numbers. `edges` and `parameters` may be null; the
// links to the edges are made, not entered.
cad_edge_shape *cad_make_shape(orvel_cad_face *face, int32_t count, const double *uv, const double *xyz,
                               orvel_cad_edge *const *edges, const double *parameters);

// The 3D curve through the points of a shape.
int cad_shape_curve3d(double t, double xyz[3], void *shape);

struct cad_edge_attributes {
    int32_t id = 0;
    uint32_t uid = 0;
    int32_t sid = 0, lsid = 0;
    int32_t tag = 0;
    int32_t properties = 0;
    int32_t orientation = 0, coorientation = 0;
    bool degenerated = false;
    bool from_tessellation = false;
    bool well_defined = false;
    int32_t ends[2] = {};
    int32_t uv_ends[2] = {};
    int32_t end_tags[2] = {};
    bool end_required[2] = {}, end_corner[2] = {}, end_artificial[2] = {};
    double range[2] = {};
};

struct orvel_cad_edge {
    cad_curve_kind kind = curve_callback;
    bool mapped = false;             // an affine copy: `map` leads from the plane of the curve below to the edge's own
    cad_edge_shape *shape = nullptr; // of a sampled edge; belongs to the first edge of the line
    orvel_cad_curve_fn curve = nullptr;
    void *curve_data = nullptr;
    double segment[2][2] = {};
    cad_map map;
    orvel_cad_curve3d_fn curve3d = nullptr;
    void *curve3d_data = nullptr;

    cad_edge_attributes is;
    core_array<int32_t> original_ids;
    core_array<int32_t> discrete_vertices; // none without a discrete definition
    core_array<double> mapped_uv;          // the support vertices of an affine copy

    orvel_cad_edge *source = nullptr;
    orvel_cad_face *face = nullptr;
    int32_t rank = 0; // increases along the face's list
    cad_node node;
    cad_link source_link{}, face_link{};
};

// ---- Wires ----

struct cad_wire_shape {
    cad_polyline<3> curve; // not of a callback wire
    core_array<double> t, xyz;
};

struct cad_wire_attributes {
    int32_t id = 0;
    uint32_t uid = 0;
    int32_t sid = 0;
    int32_t tag = 0;
    bool from_tessellation = false;
    int32_t ends[2] = {};
    int32_t end_tags[2] = {};
    bool end_artificial[2] = {};
    orvel_mesh *mesh = nullptr; // discrete definition
};

struct orvel_cad_wire {
    orvel_cad_wire_fn curve = nullptr; // null for a wire through points
    void *curve_data = nullptr;
    double range[2] = {};
    orvel_cad_wire *first = nullptr;              // of the line of copies: it has the shape
    std::atomic<cad_wire_shape *> shape{nullptr}; // of a callback wire: built on first use

    cad_wire_attributes is;
    core_array<int32_t> original_ids;

    orvel_cad_wire *source = nullptr;
    int32_t rank = 0;
    cad_node node;
    cad_link source_link{};
};

// ---- The CAD ----

struct orvel_cad_vertex {
    int32_t id = 0;
    double xyz[3] = {};
    uint32_t uid = 0;
};

struct orvel_cad_polygonal_face {
    int32_t id = 0;
    int32_t side_count = 0;
    int32_t tag = 0;
    double xyz[12] = {};
    int32_t point_ids[4] = {}, point_tags[4] = {}, point_required[4] = {}, point_corner[4] = {};
    int32_t edge_ids[4] = {}, edge_tags[4] = {}, edge_required[4] = {};
};

// A declared image of a group of faces or edges: two id lists in the CAD's store.
struct cad_multiple_periodicity {
    int32_t first1, count1, first2, count2;
    orvel_cad_transformation_fn transformation;
    void *data;
};

// What one id corresponds to. Faces have no own and partner_side, points call their edges that.
struct cad_partner {
    int32_t id;
    int32_t own_side;     // face of the edge, edge of the point
    int32_t partner_side; // the partner's
    int32_t partner;
    int32_t orientation;
    int32_t next; // of those that share a key in `known`, from 1, 0 at the end
};

struct cad_id_periodicities {
    core_table<int32_t> table; // the place of the count of an id, from 1
    core_array<int32_t> counts;
    core_array<cad_partner> partners;
    core_table<int32_t> places; // of the partner with an index, from 1, by the place of the count and the index
    core_table<int32_t> known;  // the first partner, from 1, with a key mixed of all its values
};

struct orvel_cad {
    object_head head{object_cad, nullptr};
    bool thread_safe = false;
    orvel_tag_system *tags = nullptr;
    core_array<orvel_cad_face *> faces;
    core_array<orvel_cad_wire *> wires;
    core_array<orvel_cad_polygonal_face *> polygonal_faces;
    core_array<orvel_cad_vertex *> vertices;
    core_table<int32_t> vertex_of_id; // the place of a vertex, from 1
    core_array<int32_t> periodic_ids; // the lists of all declarations
    int32_t longest_list = 0;
    core_array<cad_multiple_periodicity> face_groups, edge_groups;
    cad_id_periodicities face_partners, edge_partners, point_partners;
    cad_node node;
};

// Free the record with all that it owns; only cad_life.cpp decides when.
void cad_free_cad(orvel_cad *cad);
void cad_free_face(orvel_cad_face *face);
void cad_free_edge(orvel_cad_edge *edge);
void cad_free_wire(orvel_cad_wire *wire);

// ---- Helpers of the exported functions ----

template <class T> int cad_get_entry(const core_array<T> &list, int32_t index, T *out)
{
    if (!out || index < 1 || index > list.count)
        return core_bad;
    *out = list[index - 1];
    return core_ok;
}

template <class T, class V> inline int cad_set(T &field, const V &value)
{
    if constexpr (std::is_same_v<T, bool>)
        field = value != 0;
    else
        field = value;
    return core_ok;
}

inline int cad_set_ends(int32_t *ends, int32_t first, int32_t last)
{
    ends[0] = first;
    ends[1] = last;
    return core_ok;
}

template <class T> int cad_get_ends(const T *ends, int32_t *first, int32_t *last)
{
    core_put(first, ends[0]);
    core_put(last, ends[1]);
    return core_ok;
}

inline int cad_set_end_flags(bool *flags, int32_t first, int32_t last)
{
    flags[0] = first & 1;
    flags[1] = last & 1;
    return core_ok;
}

inline bool is_single_bit(int32_t flag)
{
    const uint32_t bits = static_cast<uint32_t>(flag);
    return bits != 0 && (bits & (bits - 1)) == 0;
}

// Appends an entity to the list of its owner; ranks increase along it.
template <class T> [[nodiscard]] int cad_list_append(core_array<T *> &list, T *entity)
{
    entity->rank = list.count > 0 ? list[list.count - 1]->rank + 1 : 0;
    return list.append(entity);
}

template <class T> void cad_list_remove(core_array<T *> &list, int32_t begin, const T *entity)
{
    T **place = std::lower_bound(list.begin() + begin, list.end(), entity->rank,
                                 [](const T *other, int32_t rank) { return other->rank < rank; });
    if (place != list.end() && *place == entity)
        list.remove(static_cast<int32_t>(place - list.begin()));
}
