// Repairs of two triangles that cross. The main one makes the mesh of each face pass through the corners of the
// triangle that pierces it, or rather through their projections: between two surfaces that don't meet, that parts the
// meshes.

#include "foundation/surface_inverse.h"
#include "postprocess/operators/edge_collapse.h"
#include "postprocess/operators/edge_split.h"
#include "postprocess/operators/edge_swap.h"
#include "postprocess/operators/point_insertion.h"
#include "run/smesh_shape.h"

constexpr double touching_share2 = 1e-10;      // of the squared diagonal of a triangle's box: it touches
constexpr double touching_mesh_share2 = 1e-14; // likewise of the mesh
constexpr double foot_cosine = 0.9063;         // 25 degrees: a foot farther off the normal tells no side
constexpr double upright_cosine = 0.01;        // between normals; such pairs wait for the late cycles
constexpr double parallel_cosine = 0.9999;
constexpr double least_curve_deviation = 1e-6; // of the mesh's diagonal
constexpr double cached_quality_share = 0.01;
constexpr double folded_cosine = 0.88;
constexpr double overshoot = 0.1; // of a side, beyond its end

static smesh_swap_options swap_options(const mpp_intersection_params &params)
{
    smesh_swap_options options;
    options.quality_factor = params.swap_quality_factor;
    options.deviation_factor = params.swap_geometric_factor;
    options.fold_tolerance = 0.00015;
    options.keeps_sizes = !params.late_cycles;
    return options;
}

// ---- Folded triangles ----

int mpp_intersection_split_fold(smesh &mesh, int e, int f)
{
    const smesh_element element = mesh.element(e); // as it was: each split changes it
    int k = 0;
    while (k < 2 && corner_of(mesh.element(f), element.corners[k]) >= 0)
        k++;
    smesh_split_options options;
    options.ratio_tolerance = 0.1;
    for (const int other : {element.next(k), element.previous(k)}) {
        const int a = element.corners[k], b = element.corners[other];
        // After the first split the second side belongs to one of its halves.
        int holder = 0;
        for (const int i : multimap_items(mesh.vertex_elements, a))
            if (is_live(mesh.element(i)) && corner_of(mesh.element(i), b) >= 0 &&
                (holder == 0 || i == e || i == mesh.elements.count))
                holder = i;
        if (!holder || smesh_find_curve_edge(mesh, a, b))
            continue;
        bool split = false;
        int flipped = 0;
        TRY(smesh_split_edge(mesh, holder, a, b, options, split, flipped));
        if (split)
            TRY(smesh_grid_update_vertex(mesh, mesh.vertices.count, true));
    }
    return status_ok;
}

// ---- Corners and the other face ----

namespace
{

struct corner_record {
    int element = 0, other = 0; // the corner's, and the one that it may pierce
    int vertex = 0;
    int container = 0; // element of the other face that holds the foot, 0 for none
    double score = 0;
    mpp_face_point foot;
};

} // namespace

static bool has_strayed(const smesh &mesh, int element, int vertex)
{
    const smesh_vertex &v = mesh.vertex(vertex);
    const smesh_face_info *face = face_of(mesh, mesh.element(element));
    if (!face || v.supports.count != 1 || mesh.support(v, 0).kind != smesh_support_face)
        return false;
    int inside = 0;
    return orvel_cad_face_check_uv(face->cad, mesh.support(v, 0).uv.data(), 0, &inside) == status_ok && !inside;
}

static double touching_distance2(const smesh &mesh, int e, int f)
{
    double least = touching_mesh_share2 * mesh.diagonal * mesh.diagonal;
    for (const int i : {e, f}) {
        vec3 min, max;
        smesh_element_bbox(mesh, mesh.element(i), min, max);
        least = std::min(least, touching_share2 * length2(max - min));
    }
    return least;
}

// On which side of the other face a corner belongs, -1 or 1; 0 when it touches it or has no foot there. The surface
// counts beyond the border of the face as well. A vertex inside a face belongs where its uv lies, wherever it stands.
static int side_of_face(const smesh &mesh, const corner_record &corner, const mpp_intersection_params &params,
                        double touching2)
{
    const smesh_vertex &v = mesh.vertex(corner.vertex);
    const smesh_face_info *face = face_of(mesh, mesh.element(corner.other));
    if (!face)
        return 0;
    vec3 xyz = v.xyz;
    mpp_face_point foot = corner.foot;
    if (v.supports.count == 1 && mesh.support(v, 0).kind == smesh_support_face) {
        const smesh_vertex_support &own = mesh.support(v, 0);
        if (surface_point(own.face(), own.uv, xyz) != status_ok)
            return 0;
        if (length2(xyz - v.xyz) > touching2 &&
            mpp_project_on_element_face(mesh, xyz, corner.other, params, foot) != status_ok)
            return 0;
    }
    vec3 at, su, sv;
    if (length2(xyz - foot.xyz) <= touching2 ||
        orvel_cad_face_surface(face->cad, foot.uv.data(), at.data(), su.data(), sv.data(), nullptr, nullptr, nullptr) !=
            status_ok)
        return 0;
    const vec3 normal = cross(su, sv), way = xyz - at;
    const double height = dot(way, normal);
    return std::abs(height) < foot_cosine * length(way) * length(normal) ? 0 : height > 0 ? 1 : height < 0 ? -1 : 0;
}

// Whether both elements, or both faces, have the corner.
static bool is_common(const smesh &mesh, const corner_record &corner, const smesh_shared_corners &shared)
{
    const smesh_vertex &v = mesh.vertex(corner.vertex);
    const smesh_face_info *face = face_of(mesh, mesh.element(corner.other));
    const int *end = shared.vertices + shared.count;
    bool common = std::find(shared.vertices, end, corner.vertex) != end;
    for (int k = 0; face && v.supports.count > 1 && k < v.supports.count; k++)
        common |= mesh.support(v, k).kind == smesh_support_face && mesh.support(v, k).object == face->cad;
    return common;
}

// Finds the feet of an element's corners on the face of the other one. When a corner touches that, or they belong on
// both sides of it, the faces themselves meet.
static int project_corners(const smesh &mesh, corner_record *corners, const smesh_shared_corners &shared,
                           const mpp_intersection_params &params, double touching2, bool &do_faces_meet)
{
    bool below = false, above = false;
    for (int k = 0; k < 3 && !do_faces_meet; k++) {
        corner_record &corner = corners[k];
        const vec3 &xyz = mesh.vertex(corner.vertex).xyz;
        if (is_common(mesh, corner, shared))
            continue;
        TRY(mpp_project_on_element_face(mesh, xyz, corner.other, params, corner.foot));
        const int side = side_of_face(mesh, corner, params, touching2);
        below = below || side < 0;
        above = above || side > 0;
        do_faces_meet = (below && above) ||
                        (corner.foot.improved && !corner.foot.outside && length2(xyz - corner.foot.xyz) <= touching2 &&
                         face_of(mesh, mesh.element(corner.element)) != face_of(mesh, mesh.element(corner.other)));
    }
    return status_ok;
}

// Whatever that does to the shapes around: the corner does not belong there.
static int collapse_stray(smesh &mesh, const corner_record &corner, bool &done)
{
    const smesh_element element = mesh.element(corner.element);
    const int k = corner_of(element, corner.vertex);
    done = false;
    for (const int other : {element.next(k), element.previous(k)})
        if (!done)
            TRY(smesh_collapse_edge(mesh, corner.vertex, element.corners[other], smesh_collapse_mode::reduced, {},
                                    done));
    return status_ok;
}

// Fills in where a corner would go on the other face, and how much that would help.
static int rate_corner(smesh &mesh, corner_record &corner)
{
    if (!corner.foot.improved) // or not looked for
        return status_ok;
    int container = 0;
    TRY(smesh_face_locate_uv(mesh, corner.other, corner.foot.uv, container));
    if (!container || mesh.element(container).periodic_id)
        return status_ok;
    const double distance = length(mesh.vertex(corner.vertex).xyz - corner.foot.xyz);
    corner.container = container;
    corner.score = distance > 0 ? mpp_point_plane_distance(mesh, corner.foot.xyz, container) / distance : 0;
    return status_ok;
}

static int insert_foot(smesh &mesh, const corner_record &corner, bool flat, const mpp_intersection_params &params,
                       bool &done)
{
    const bool is_linked =
        mpp_vertex_linked_on_face(mesh, corner.vertex, face_of(mesh, mesh.element(corner.other))->cad);
    const int last = mesh.vertices.count;
    int placed = 0;
    TRY(mpp_insert_point(mesh, {corner.vertex, corner.other, corner.container, !is_linked, flat}, corner.foot, params,
                         placed));
    done = placed != 0;
    return placed > last ? mpp_link_vertices(mesh, placed, corner.vertex) : status_ok;
}

int mpp_intersection_insert_corners(smesh &mesh, int e, int f, const smesh_shared_corners &shared,
                                    const mpp_intersection_params &params, bool &unrepairable)
{
    unrepairable = false;
    const double touching2 = touching_distance2(mesh, e, f);
    corner_record corners[6];
    for (int i = 0; i < 6; i++) {
        corners[i].element = i < 3 ? e : f;
        corners[i].other = i < 3 ? f : e;
        corners[i].vertex = mesh.element(corners[i].element).corners[i % 3];
    }
    // Borders that lie on each other, as those of a slit do.
    for (int i = 0; i < 9; i++) {
        const int a = corners[i / 3].vertex, b = corners[3 + i % 3].vertex;
        unrepairable |= a != b && length2(mesh.vertex(a).xyz - mesh.vertex(b).xyz) <= touching2;
    }
    for (int first = 0; first < 6 && !unrepairable; first += 3)
        TRY(project_corners(mesh, corners + first, shared, params, touching2, unrepairable));
    if (unrepairable)
        return status_ok;

    for (corner_record &corner : corners) {
        bool done = false;
        if (has_strayed(mesh, corner.element, corner.vertex))
            TRY(collapse_stray(mesh, corner, done));
        else
            TRY(rate_corner(mesh, corner));
        if (done)
            return status_ok;
    }
    const double cosine = std::abs(dot(mesh.normal(mesh.element(e)), mesh.normal(mesh.element(f))));
    if (!params.late_cycles && cosine < upright_cosine)
        return status_ok;
    std::stable_sort(corners, corners + 6,
                     [](const corner_record &a, const corner_record &b) { return a.score > b.score; });
    for (const corner_record &corner : corners) {
        bool done = false;
        if (corner.container)
            TRY(insert_foot(mesh, corner, cosine > parallel_cosine, params, done));
        if (done)
            return status_ok;
    }
    return status_ok;
}

// ---- Curve sides ----

namespace
{

struct rated_side {
    int element = 0; // 0 is none
    int side = 0;
    double deviation2 = -1;
};

} // namespace

static void find_curve_side(const smesh &mesh, int e, int other, bool all, bool respect_periodic, rated_side &worst)
{
    const smesh_element &element = mesh.element(e);
    if (mpp_is_fixed(element) || element.periodic_id)
        return;
    for (int k = 0; k < 3; k++) {
        const int edge = smesh_find_curve_edge(mesh, element.corners[k], element.corners[element.next(k)]);
        if (!edge || (respect_periodic && mesh.edge(edge).periodic_id) ||
            (!all && smesh_triangle_element_edge_intersect(mesh, mesh.element(other), element, k) != smesh_crossing))
            continue;
        const double deviation2 = mpp_curve_side_deviation(mesh, e, k);
        if (deviation2 > worst.deviation2)
            worst = {e, k, deviation2};
    }
}

static int split_side(smesh &mesh, int element, int a, int b, bool &split, int &flipped)
{
    smesh_split_options options;
    options.ratio_tolerance = 1e-4;
    return smesh_split_edge(mesh, element, a, b, options, split, flipped);
}

// Swaps the longer of the other two sides of an element that stands in the way of a split of the side from a to b.
// `other` is the second triangle of the swap, 0 when there was none.
static int swap_longer_side(smesh &mesh, int element, int a, int b, const smesh_swap_options &options, int &other)
{
    const smesh_element &e = mesh.element(element);
    int j = 0;
    while (j < 3 &&
           !((e.corners[j] == a && e.corners[e.next(j)] == b) || (e.corners[j] == b && e.corners[e.next(j)] == a)))
        j++;
    other = 0;
    if (j == 3)
        return status_ok;
    const int next = e.next(j), last = e.previous(j);
    const int side = smesh_side_length2(mesh, e, last) <= smesh_side_length2(mesh, e, next) ? next : last;
    const int ends[2] = {e.corners[side], e.corners[e.next(side)]};
    bool swapped = false;
    int neighbour = 0;
    TRY(smesh_swap_edge(mesh, element, side, 0, options, swapped, &neighbour));
    if (swapped && !smesh_find_curve_edge(mesh, ends[0], ends[1]))
        other = neighbour;
    return status_ok;
}

// Tries a split again in whichever of two elements now holds both ends.
static int split_in_either(smesh &mesh, const int (&elements)[2], int a, int b, bool &split, int &flipped)
{
    for (const int i : elements)
        if (corner_of(mesh.element(i), a) >= 0 && corner_of(mesh.element(i), b) >= 0)
            return split_side(mesh, i, a, b, split, flipped);
    return status_ok;
}

// Makes room for a split that would turn an element over.
static int mpp_intersection_rescue_split(smesh &mesh, int blocking, int a, int b, const smesh_swap_options &options,
                                         bool &split)
{
    split = false;
    int other = 0, flipped = 0;
    TRY(swap_longer_side(mesh, blocking, a, b, options, other));
    if (!other)
        return status_ok;
    const int pair[2] = {blocking, other};
    TRY(split_in_either(mesh, pair, a, b, split, flipped));
    if (split)
        return status_ok;

    const bool first_has = corner_of(mesh.element(blocking), a) >= 0 && corner_of(mesh.element(blocking), b) >= 0;
    const int far = first_has ? other : blocking;
    const smesh_element element = mesh.element(far);
    int longest = 0;
    for (int k = 1; k < 3; k++)
        if (smesh_side_length2(mesh, element, k) > smesh_side_length2(mesh, element, longest))
            longest = k;
    const int from = element.corners[longest], to = element.corners[element.next(longest)];
    bool made_room = false;
    if (!smesh_find_curve_edge(mesh, from, to))
        TRY(split_side(mesh, far, from, to, made_room, flipped));
    if (!made_room)
        return status_ok;
    flipped = 0;
    TRY(split_in_either(mesh, pair, a, b, split, flipped));
    if (split || !flipped)
        return status_ok;
    const int last_blocking = flipped;
    TRY(swap_longer_side(mesh, last_blocking, a, b, options, other));
    return other ? split_in_either(mesh, {last_blocking, other}, a, b, split, flipped) : status_ok;
}

int mpp_intersection_split_curve_side(smesh &mesh, int e, int f, const mpp_intersection_params &params)
{
    rated_side worst;
    find_curve_side(mesh, e, f, params.all_curve_sides, true, worst);
    find_curve_side(mesh, f, e, params.all_curve_sides, false, worst);
    const double least = least_curve_deviation * mesh.diagonal;
    if (!worst.element || worst.deviation2 < least * least)
        return status_ok;
    const smesh_element &element = mesh.element(worst.element);
    const int a = element.corners[worst.side], b = element.corners[element.next(worst.side)];
    bool split = false;
    int flipped = 0;
    TRY(split_side(mesh, worst.element, a, b, split, flipped));
    return split || !flipped ? status_ok
                             : mpp_intersection_rescue_split(mesh, flipped, a, b, swap_options(params), split);
}

// ---- Swaps ----

// Looks among the sides of e inside its face for the last one that meets the other triangle, and for the worst one.
static int find_crossing_side(const smesh &mesh, int e, int other, rated_side &crossing, rated_side &worst)
{
    const smesh_element &element = mesh.element(e);
    if (!face_of(mesh, mesh.element(e)))
        return status_ok;
    const int *supports = mesh.support(element, 0).corners;
    for (int k = 0; k < 3; k++) {
        const int next = element.next(k);
        if (smesh_find_curve_edge(mesh, element.corners[k], element.corners[next]))
            continue;
        rated_side side{e, k};
        TRY(smesh_edge_midpoint_deviation(mesh, mesh.vertex_supports[supports[k]], mesh.vertex_supports[supports[next]],
                                          side.deviation2));
        if (side.deviation2 > worst.deviation2)
            worst = side;
        if (smesh_triangle_element_edge_intersect(mesh, mesh.element(other), element, k))
            crossing = side;
    }
    return status_ok;
}

// A swap may take back what the elements around the side have gained since the pass began, and a little more.
static double allowed_quality_factor(const smesh &mesh, const rated_side &side, const mpp_intersection_params &params)
{
    const smesh_element &e = mesh.element(side.element);
    const int a = e.corners[side.side], b = e.corners[e.next(side.side)];
    const double now = std::min(smesh_vertex_ball_min_quality(mesh, a), smesh_vertex_ball_min_quality(mesh, b)),
                 least = cached_quality_share * std::min(mesh.vertex(a).worst_quality, mesh.vertex(b).worst_quality);
    return now > least ? std::max(least / now, params.swap_quality_factor) : 1;
}

int mpp_intersection_swap_crossing_side(smesh &mesh, int e, int f, const mpp_intersection_params &params)
{
    rated_side crossing[2], worst;
    TRY(find_crossing_side(mesh, e, f, crossing[0], worst));
    TRY(find_crossing_side(mesh, f, e, crossing[1], worst));
    if (!crossing[0].element && !crossing[1].element)
        return status_ok;
    if (!crossing[0].element || (crossing[1].element && crossing[1].deviation2 >= crossing[0].deviation2))
        std::swap(crossing[0], crossing[1]);
    smesh_swap_options options = swap_options(params);
    options.fold_tolerance = params.swap_fold_tolerance;
    options.refuse_parallel = true;
    bool any = false;
    for (const rated_side &side : crossing) {
        if (!side.element || (any && !params.keep_swapping))
            break;
        options.quality_factor = allowed_quality_factor(mesh, side, params);
        bool swapped = false;
        TRY(smesh_swap_edge(mesh, side.element, side.side, 0, options, swapped));
        any = any || swapped;
    }
    return any ? status_ok : smesh_swap_edge(mesh, worst.element, worst.side, 0, options, any);
}

// ---- Slivers folded onto a neighbour ----

// The only side of a triangle that lies on no curve, -1 when there is not just one.
static int free_side(const smesh &mesh, const smesh_element &element)
{
    int free = -1, count = 0;
    for (int k = 0; k < 3; k++)
        if (!smesh_find_curve_edge(mesh, element.corners[k], element.corners[element.next(k)])) {
            free = k;
            count++;
        }
    return count == 1 ? free : -1;
}

// Whether the neighbour u across the side from a to b lies on the triangle t: both its other sides, drawn on beyond
// their common corner's opposite ends, run over it.
static bool lies_on(const smesh &mesh, const smesh_element &t, const smesh_element &u, int a, int b)
{
    if (t.tag != u.tag || !(t.flags & u.flags & smesh_element_normal_valid) ||
        std::abs(dot(mesh.normal(t), mesh.normal(u))) < folded_cosine)
        return false;
    int k = 0;
    while (k < 2 && (u.corners[k] == a || u.corners[k] == b))
        k++;
    const vec3 triangle[3] = {mesh.vertex(t.corners[0]).xyz, mesh.vertex(t.corners[1]).xyz,
                              mesh.vertex(t.corners[2]).xyz};
    const vec3 &p = mesh.vertex(u.corners[k]).xyz;
    for (const int other : {u.next(k), u.previous(k)}) {
        const vec3 &q = mesh.vertex(u.corners[other]).xyz;
        const vec3 segment[2] = {p, q + overshoot * (p - q)};
        if (length2(p - q) > 0 && !coplanar_segment_intersects_3d(triangle, segment, mesh.normal(t)))
            return false;
    }
    return true;
}

static int collapse_when_folded(smesh &mesh, int t)
{
    const smesh_element &element = mesh.element(t);
    const int side = free_side(mesh, element);
    if (side < 0)
        return status_ok;
    const int a = element.corners[side], b = element.corners[element.next(side)];
    int u = 0;
    for (const int i : multimap_items(mesh.vertex_elements, a))
        if (i != t && is_live(mesh.element(i)) && mesh.element(i).corner_count == 3 &&
            corner_of(mesh.element(i), b) >= 0)
            u = i;
    if (!u || !lies_on(mesh, element, mesh.element(u), a, b))
        return status_ok;
    const int shortest = smesh_shortest_side(mesh, element);
    const auto [removed, kept] = std::minmax({element.corners[shortest], element.corners[element.next(shortest)]});
    const int edge = smesh_find_curve_edge(mesh, removed, kept);
    if (edge && (kind(mesh.edge(edge)) == smesh_kind_imposed_count || kind(mesh.edge(edge)) == smesh_kind_required))
        return status_ok;
    smesh_collapse_options options;
    options.constrained = options.allow_special_ends = options.check_intersections = true;
    bool collapsed = false;
    return smesh_collapse_edge(mesh, removed, kept, smesh_collapse_mode::collapse, options, collapsed);
}

int mpp_intersection_collapse_folded_slivers(smesh &mesh, int element)
{
    buffer<int> around;
    for (const int corner : mesh.element(element).corners)
        for (const int i : multimap_items(mesh.vertex_elements, corner))
            if (std::find(around.begin(), around.end(), i) == around.end())
                TRY(around.append(i));
    for (const int t : around) {
        if (!is_live(mesh.element(t)))
            continue;
        if (mpp_is_fixed(mesh.element(t)))
            return status_ok;
        TRY(collapse_when_folded(mesh, t));
    }
    return status_ok;
}
