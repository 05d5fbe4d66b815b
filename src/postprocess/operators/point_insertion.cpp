// The nearest free vertex moves onto the point when that is near and does no harm. Else, where new vertices are
// allowed, the nearest side is split at the point, or the triangle that contains it, and swaps mend the shape.

#include "postprocess/operators/point_insertion.h"

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "postprocess/operators/edge_split.h"
#include "postprocess/operators/edge_swap.h"
#include "postprocess/operators/element_split.h"
#include "postprocess/operators/vertex_move.h"
#include "postprocess/surface/face_grid.h"
#include "postprocess/surface/normals.h"
#include "run/smesh_shape.h"

#include <bit>

constexpr double moved_quality_share = 0.1; // of the quality at the start, that a move may go down to
constexpr double least_move_cosine = 0.8;
constexpr double side_reach = 0.5;   // of a move, in squared sides of the receiving element
constexpr double in_plane = 1e-20;   // squared share of the way to the point: it changes nothing
constexpr double near_side = 0.0064; // squared distances over the squared longest side
constexpr double near_curve_flat = 1e-5;
constexpr double near_seam = 2.5e-5;
constexpr double near_curve = 0.05;
constexpr double upright_cosine = 0.001;
constexpr double near_end = 0.035;  // of a side: near its end
constexpr double at_corner2 = 0.01; // of the shorter squared side: at the corner
constexpr double large_part = 10;   // a triangle over another one so many times as large still counts
constexpr double least_deviation2 = 1e-15;
constexpr double ratio_tolerance = 0.05; // of side splits

static int nearest_corner(const smesh &mesh, const smesh_element &element, const vec3 &xyz)
{
    int nearest = 0;
    for (int k = 1; k < 3; k++)
        if (length2(mesh.vertex(element.corners[k]).xyz - xyz) <
            length2(mesh.vertex(element.corners[nearest]).xyz - xyz))
            nearest = k;
    return nearest;
}

// ---- Points of a face ----

static int find_foot(orvel_cad_face *face, const vec2 &start, const vec3 &target, mpp_face_point &nearest)
{
    nearest = {};
    nearest.uv = start;
    TRY(surface_point(face, start, nearest.xyz));
    const double distance2 = length2(nearest.xyz - target);
    surface_projection search;
    search.near[0] = &start;
    search.stop_without_gain = true; // at the foot only rounding is left to follow
    mpp_face_point foot = nearest;
    if (surface_newton_project(face, target, foot.uv, foot.xyz, 0, &search) != status_ok ||
        !std::isfinite(search.residual))
        return status_ok;
    nearest = foot;
    nearest.improved = length2(foot.xyz - target) <= distance2;
    int inside = 0;
    nearest.outside = orvel_cad_face_check_uv(face, foot.uv.data(), 0, &inside) == status_ok && !inside;
    return status_ok;
}

static mpp_known_foot &place_of(const std::array<double, 5> &from, buffer<mpp_known_foot> &feet)
{
    uint64_t mixed = 0;
    for (const double x : from) {
        mixed = (mixed ^ std::bit_cast<uint64_t>(x)) * 0x9e3779b97f4a7c15u;
        mixed ^= mixed >> 32;
    }
    return feet[static_cast<int>(mixed % static_cast<unsigned>(feet.count))];
}

int mpp_project_on_element_face(const smesh &mesh, const vec3 &target, int element,
                                const mpp_intersection_params &params, mpp_face_point &nearest)
{
    nearest = {};
    const smesh_element &e = mesh.element(element);
    const smesh_face_info *face = face_of(mesh, mesh.element(element));
    if (mpp_is_fixed(e) || !face)
        return status_ok;
    const smesh_vertex_support &corner =
        mesh.vertex_supports[mesh.support(e, 0).corners[nearest_corner(mesh, e, target)]];
    if (corner.object != face->cad)
        return status_ok;
    if (!params.feet)
        return find_foot(face->cad, corner.uv, target, nearest);
    const std::array<double, 5> from = {corner.uv.x, corner.uv.y, target.x, target.y, target.z};
    mpp_known_foot &known = place_of(from, *params.feet);
    if (known.face != face->cad || known.from != from) {
        TRY(find_foot(face->cad, corner.uv, target, nearest));
        known = {face->cad, from, nearest};
    }
    nearest = known.foot;
    return status_ok;
}

int smesh_face_locate_uv(smesh &mesh, int element, const vec2 &uv, int &found)
{
    found = 0;
    smesh_face_info *face = mesh.support(mesh.element(element), 0).face;
    if (!face)
        return status_ok;
    if (!face->grid) {
        const int count = std::max(face->element_count, 1);
        face->grid = grid2d_new(face->uv_min, face->uv_max, count, count, face->uv_tolerance);
        if (!face->grid)
            return status_no_memory;
        if (const int status = smesh_face_grid_insert_elements(mesh, *face); status != status_ok) {
            face->grid.reset();
            return status;
        }
    }
    found = smesh_face_grid_locate(mesh, *face, uv);
    return status_ok;
}

double mpp_point_plane_distance(const smesh &mesh, const vec3 &point, int element)
{
    const smesh_element &e = mesh.element(element);
    return e.flags & smesh_element_normal_valid ? std::abs(dot(point - mesh.vertex(e.corners[0]).xyz, mesh.normal(e)))
                                                : -1;
}

// ---- Curves under sides ----

namespace
{

struct curve_part {
    int count = 0;
    const double *t = nullptr, *xyz = nullptr; // samples of the whole curve
    double low = 0, high = 0;
    vec3 ends[2];

    vec3 sample(int i) const { return {xyz[3 * i], xyz[3 * i + 1], xyz[3 * i + 2]}; }
};

} // namespace

// The part of a curve of the face under a mesh edge; false when there is none with samples.
static bool find_curve_part(const smesh &mesh, const smesh_edge &edge, const smesh_face_info &face, curve_part &part)
{
    for (int k = 0; k < edge.supports.count; k++) {
        const smesh_edge_support &support = mesh.support(edge, k);
        orvel_cad_face *on = nullptr;
        if (support.kind != smesh_edge_on_curve || support.ends[0] < 0 || support.ends[1] < 0 ||
            orvel_cad_edge_get_face(support.cad_edge(), &on) != status_ok || on != face.cad ||
            orvel_cad_edge_get_support_vertices(support.cad_edge(), &part.count, &part.t, nullptr, &part.xyz) !=
                status_ok ||
            part.count < 1 || !part.t || !part.xyz)
            continue;
        const smesh_vertex_support *low = &mesh.vertex_supports[support.ends[0]],
                                   *high = &mesh.vertex_supports[support.ends[1]];
        if (low->uv.x > high->uv.x)
            std::swap(low, high);
        part.low = low->uv.x;
        part.high = high->uv.x;
        part.ends[0] = mesh.vertex(low->vertex).xyz;
        part.ends[1] = mesh.vertex(high->vertex).xyz;
        return true;
    }
    return false;
}

double mpp_curve_side_deviation(const smesh &mesh, int element, int side, const vec3 *point)
{
    const smesh_element &e = mesh.element(element);
    const int a = e.corners[side], b = e.corners[e.next(side)], edge = smesh_find_curve_edge(mesh, a, b);
    const smesh_face_info *face = face_of(mesh, mesh.element(element));
    curve_part part;
    if (!edge || !face || !find_curve_part(mesh, mesh.edge(edge), *face, part))
        return 0;
    const vec3 &from = mesh.vertex(a).xyz, &to = mesh.vertex(b).xyz;
    double largest = 0, smallest = INFINITY, s = 0;
    vec3 last = part.ends[0];
    for (auto i = std::upper_bound(part.t, part.t + part.count, part.low) - part.t;
         i < part.count && part.t[i] < part.high; i++) {
        const vec3 at = part.sample(static_cast<int>(i));
        largest = std::max(largest, point_segment_dist2(at, from, to, s));
        if (point)
            smallest = std::min(smallest, point_segment_dist2(*point, last, at, s));
        last = at;
    }
    return point ? std::min(smallest, point_segment_dist2(*point, last, part.ends[1], s)) : largest;
}

// ---- Links ----

int mpp_link_vertices(smesh &mesh, int added, int vertex)
{
    multimap &links = mesh.vertex_links;
    if (multimap_find(links, added, vertex))
        return status_ok;
    buffer<int> others;
    for (const int old : multimap_items(links, added))
        TRY(others.append(old));
    for (const int old : others) {
        multimap_remove(links, added, old);
        multimap_remove(links, old, added);
    }
    others.clear();
    for (const int other : multimap_items(links, vertex))
        TRY(others.append(other));
    TRY(others.append(vertex));
    for (const int other : others) {
        TRY(hash_stored(multimap_insert(links, added, other)));
        TRY(hash_stored(multimap_insert(links, other, added)));
    }
    return status_ok;
}

bool mpp_vertex_linked_on_face(const smesh &mesh, int vertex, const orvel_cad_face *face)
{
    for (const int other : multimap_items(mesh.vertex_links, vertex)) {
        const smesh_vertex &v = mesh.vertex(other);
        if (other == vertex || !is_live(v))
            continue;
        for (int k = 0; k < v.supports.count; k++)
            if (mesh.support(v, k).kind == smesh_support_face && mesh.support(v, k).object == face)
                return true;
    }
    return false;
}

// ---- Moving a vertex onto the point ----

// Whether a side gets longer than the largest size that is enforced.
static bool makes_long_edge(const smesh &mesh, int vertex, const vec3 &target)
{
    if (!(mesh.forced_max_size > 0))
        return false;
    for (const int i : multimap_items(mesh.vertex_elements, vertex))
        for (const int corner : mesh.element(i).corners)
            if (is_live(mesh.element(i)) && corner && length2(mesh.vertex(corner).xyz - target) > mesh.forced_max_size2)
                return true;
    return false;
}

// The uv goes first: the grid of the face is brought up to date during the move.
static int move_onto(smesh &mesh, int vertex, const mpp_face_point &point, const smesh_move_options &options,
                     bool &moved)
{
    const int support = mesh.entries(mesh.vertex(vertex).supports)[0];
    const vec2 old = mesh.vertex_supports[support].uv;
    moved = false;
    if (makes_long_edge(mesh, vertex, point.xyz))
        return status_ok;
    mesh.vertex_supports[support].uv = point.uv;
    TRY(smesh_move_vertex(mesh, vertex, point.xyz, options, moved));
    if (!moved)
        mesh.vertex_supports[support].uv = old;
    return status_ok;
}

static double shortest_side2(const smesh &mesh, int element)
{
    const smesh_element &e = mesh.element(element);
    return smesh_side_length2(mesh, e, smesh_shortest_side(mesh, e));
}

static bool is_free_on_face(const smesh &mesh, int vertex)
{
    const smesh_vertex &v = mesh.vertex(vertex);
    return kind(v) <= smesh_kind_required_curve && v.supports.count == 1 &&
           mesh.support(v, 0).kind == smesh_support_face;
}

// `stop` when the point lies in the plane of everything around the vertex, where it would change nothing.
static int move_nearest(smesh &mesh, const mpp_insertion &how, int vertex, const mpp_face_point &point,
                        const mpp_intersection_params &params, bool &moved, bool &stop)
{
    moved = stop = false;
    const double distance2 = length2(mesh.vertex(vertex).xyz - point.xyz);
    if (!is_free_on_face(mesh, vertex) ||
        (params.move_reach != 0 && distance2 > std::min(params.move_reach * shortest_side2(mesh, how.container),
                                                        side_reach * shortest_side2(mesh, how.receiver))))
        return status_ok;
    const bool valid = smesh_vertex_uv_move_valid(mesh, vertex, point.uv, &stop);
    if (stop || !valid)
        return status_ok;
    const double quality = smesh_vertex_ball_min_quality(mesh, vertex),
                 least = moved_quality_share * mesh.vertex(vertex).worst_quality;
    smesh_move_options options;
    options.min_factor = options.max_factor =
        quality > least ? std::max(least / quality, params.move_quality_floor) : 1;
    options.min_cosine = least_move_cosine;
    return move_onto(mesh, vertex, point, options, moved);
}

// ---- Splitting a side ----

static int split_side(smesh &mesh, int element, int side, double ratio, bool keep_position, const mpp_face_point &point,
                      bool &done)
{
    const smesh_element &e = mesh.element(element);
    smesh_split_options options;
    options.ratio = ratio;
    options.ratio_tolerance = ratio_tolerance;
    int flipped = 0;
    TRY(smesh_split_edge(mesh, element, e.corners[side], e.corners[e.next(side)], options, done, flipped));
    const int vertex = mesh.vertices.count;
    if (!done || keep_position || !is_free_on_face(mesh, vertex) || !smesh_vertex_uv_move_valid(mesh, vertex, point.uv))
        return status_ok;
    smesh_move_options move;
    move.min_factor = move.max_factor = 0.01;
    move.min_cosine = 0.05;
    bool moved = false;
    return move_onto(mesh, vertex, point, move, moved);
}

// The point lies beyond the border of its face: the nearest curve side of the element is split instead.
static int split_curve_side(smesh &mesh, int element, const mpp_face_point &point, bool &done)
{
    const smesh_element &e = mesh.element(element);
    const smesh_face_info *face = face_of(mesh, mesh.element(element));
    double least = INFINITY, ratio = 0;
    int nearest = -1;
    for (int k = 0; !mpp_is_fixed(e) && k < 3; k++) {
        const int a = e.corners[k], b = e.corners[e.next(k)], edge = smesh_find_curve_edge(mesh, a, b);
        curve_part part;
        if (!edge || !face || !find_curve_part(mesh, mesh.edge(edge), *face, part))
            continue;
        double t = 0;
        const double distance2 = point_segment_dist2(point.xyz, mesh.vertex(a).xyz, mesh.vertex(b).xyz, t);
        if (distance2 < least) {
            least = distance2;
            ratio = t;
            nearest = k;
        }
    }
    return nearest < 0 ? status_ok : split_side(mesh, element, nearest, ratio, true, point, done);
}

// ---- Into a triangle ----

namespace
{

struct nearest_side {
    int side = 0;
    int edge = 0; // on a curve
    double t = 0; // of the nearest point on it
    double distance2 = INFINITY;
};

} // namespace

static nearest_side find_nearest_side(const smesh &mesh, int element, const vec3 &xyz)
{
    const smesh_element &e = mesh.element(element);
    nearest_side nearest;
    for (int k = 0; k < 3; k++) {
        const int a = e.corners[k], b = e.corners[e.next(k)];
        nearest_side at{k, smesh_find_curve_edge(mesh, a, b)};
        at.distance2 = point_segment_dist2(xyz, mesh.vertex(a).xyz, mesh.vertex(b).xyz, at.t);
        if (at.edge)
            at.distance2 = mpp_curve_side_deviation(mesh, element, k, &xyz);
        if (at.distance2 < nearest.distance2)
            nearest = at;
    }
    return nearest;
}

static bool is_seam(const smesh &mesh, const smesh_edge &edge)
{
    orvel_cad_face *faces[2] = {nullptr, nullptr};
    for (int k = 0; k < 2 && edge.supports.count == 2; k++)
        (void)orvel_cad_edge_get_face(mesh.support(edge, k).cad_edge(), &faces[k]);
    return faces[0] && faces[0] == faces[1];
}

// Squared distance from a curve side, over the squared longest side, within which a point belongs to the side.
static double closeness_to_curve(const smesh &mesh, const smesh_element &e, const nearest_side &near, const vec3 &xyz,
                                 bool flat)
{
    vec3 normals[3];
    for (int k = 0; k < 3; k++) {
        const int from = (near.side + k) % 3;
        if (!smesh_triangle_normal(mesh.vertex(e.corners[from]).xyz, mesh.vertex(e.corners[e.next(from)]).xyz, xyz,
                                   normals[k]) &&
            k == 0)
            return INFINITY;
    }
    if (std::abs(dot(normals[0], normals[1])) < upright_cosine ||
        std::abs(dot(normals[0], normals[2])) < upright_cosine)
        return INFINITY;
    return flat ? near_curve_flat : is_seam(mesh, mesh.edge(near.edge)) ? near_seam : near_curve;
}

static int insert_in_element(smesh &mesh, int element, const mpp_face_point &point, bool flat, bool &done, bool &inside)
{
    done = inside = false;
    const smesh_element &e = mesh.element(element);
    if (e.supports.count != 1 || mpp_is_fixed(e))
        return status_ok;
    const auto split_triangle = [&] {
        TRY(smesh_split_element_at_point(mesh, element, point.uv, point.xyz, done));
        inside = done;
        return status_ok;
    };
    const nearest_side near = find_nearest_side(mesh, element, point.xyz);
    double lengths2[3];
    for (int k = 0; k < 3; k++)
        lengths2[k] = smesh_side_length2(mesh, e, k);
    const double closeness = near.edge ? closeness_to_curve(mesh, e, near, point.xyz, flat) : near_side;
    if (near.distance2 >= closeness * *std::max_element(lengths2, lengths2 + 3))
        return split_triangle();
    if (near.t < near_end || near.t > 1 - near_end) {
        const int corner = near.t < near_end ? near.side : e.next(near.side);
        const vec3 &at = mesh.vertex(e.corners[corner]).xyz;
        if (length2(point.xyz - at) < at_corner2 * std::min(lengths2[corner], lengths2[e.previous(corner)])) {
            const vec3 p[3] = {mesh.vertex(e.corners[near.side]).xyz, mesh.vertex(e.corners[e.next(near.side)]).xyz,
                               mesh.vertex(e.corners[e.previous(near.side)]).xyz};
            return large_part * triangle_area_3d(p[0], p[1], point.xyz) > triangle_area_3d(p[0], p[1], p[2])
                       ? split_triangle()
                       : status_ok;
        }
    }
    if (near.edge) {
        const int edge_kind = kind(mesh.edge(near.edge));
        if (edge_kind == smesh_kind_imposed_count || edge_kind == smesh_kind_required ||
            !(mpp_curve_side_deviation(mesh, element, near.side) >= least_deviation2 * mesh.diagonal * mesh.diagonal))
            return status_ok;
    }
    return split_side(mesh, element, near.side, near.t, near.edge != 0, point, done);
}

// Swaps the outer sides of the three triangles around a new vertex where that makes them better.
static int swap_around(smesh &mesh, int element)
{
    smesh_swap_options options;
    options.coplanar_cos = 0.9;
    options.good_quality = mesh.has_option(smesh_option_anisotropic) ? 0.5 : 0.91;
    options.quality_factor = options.deviation_factor = 1.01;
    options.keeps_sizes = true;
    options.fold_tolerance = 0.00015;
    const int last = mesh.elements.count;
    for (const int i : {element, last - 1, last}) {
        bool swapped = false;
        TRY(smesh_swap_edge(mesh, i, 0, 0, options, swapped));
    }
    return status_ok;
}

// ---- The whole ----

int mpp_insert_point(smesh &mesh, const mpp_insertion &how, const mpp_face_point &point,
                     const mpp_intersection_params &params, int &placed)
{
    placed = 0;
    if (!how.container || mpp_is_fixed(mesh.element(how.receiver)) || mesh.element(how.container).periodic_id)
        return status_ok;
    const smesh_element &container = mesh.element(how.container);
    const int nearest = container.corners[nearest_corner(mesh, container, point.xyz)];
    if (mesh.vertex(nearest).periodic_id)
        return status_ok;
    bool done = false, stop = false, inside = false;
    TRY(move_nearest(mesh, how, nearest, point, params, done, stop));
    if (done)
        placed = nearest;
    if (done || stop || !how.allow_insert)
        return status_ok;

    if (point.outside)
        TRY(split_curve_side(mesh, how.container, point, done));
    else {
        const double distance = mpp_point_plane_distance(mesh, point.xyz, how.container);
        if (distance < 0 || distance * distance < in_plane * length2(point.xyz - mesh.vertex(how.vertex).xyz))
            return status_ok;
        TRY(insert_in_element(mesh, how.container, point, how.flat, done, inside));
    }
    if (!done)
        return status_ok;
    placed = mesh.vertices.count;
    if (inside)
        TRY(swap_around(mesh, how.container));
    mesh.vertex(placed).worst_quality = static_cast<float>(smesh_vertex_ball_min_quality(mesh, placed));
    return status_ok;
}
