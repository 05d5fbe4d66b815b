// A side and its elements, its shell, are cut together. The new vertex is made first: whether it may stay shows in the
// parameter plane, where no triangle may turn over or lose its area.

#include "postprocess/operators/edge_split.h"

#include "foundation/geometry.h"
#include "foundation/heap_sort.h"
#include "postprocess/crossings/intersection.h"
#include "postprocess/operators/cuts.h"
#include "postprocess/operators/edge_swap.h"
#include "postprocess/operators/placement.h"
#include "postprocess/surface/facing.h"
#include "postprocess/surface/poles.h"
#include "run/smesh_shape.h"

namespace
{

// A vertex with its support on the face of an element.
struct corner {
    int vertex = 0;
    int support = smesh_no_support;
};

struct side_split {
    smesh &mesh;
    const smesh_split_options &options;
    corner a, b;    // on the face of the first element
    int curve = 0;  // the mesh edge that is cut as well, 0 is none
    int vertex = 0; // the new one
    buffer<smesh_element_cut> cuts{};
};

} // namespace

static bool lie_on_one_face(const smesh &mesh, const int *supports, int count)
{
    return std::all_of(supports, supports + count, [&](int support) {
        return support != smesh_no_support && mesh.vertex_supports[support].kind == smesh_support_face &&
               mesh.vertex_supports[support].object == mesh.vertex_supports[supports[0]].object;
    });
}

// ---- The new vertex ----

int smesh_edge_new_point(smesh &mesh, int a, int b, const int supports[2], const smesh_split_options &options,
                         bool along_surface, bool &placed)
{
    placed = false;
    const smesh_ratio ratio{options.ratio, options.ratio_tolerance};
    const int curve = options.face_only ? 0 : smesh_find_curve_edge(mesh, a, b);
    if (curve)
        TRY(smesh_place_on_edge_curve(mesh, curve, a, b, ratio, placed));
    else if (!lie_on_one_face(mesh, supports, 2))
        return status_ok;
    else if (!along_surface)
        TRY(smesh_place_on_face(mesh, supports, ratio, placed));
    else if (mesh.has_option(smesh_option_new_quadratic_nodes))
        TRY(smesh_face_split_point_new(mesh, supports, ratio, placed));
    else
        TRY(smesh_face_split_point(mesh, supports, ratio, placed));
    if (placed)
        smesh_set_size_between(mesh, mesh.vertices.count, a, b);
    return status_ok;
}

int smesh_copy_vertex(smesh &mesh, int from, int to)
{
    TRY(smesh_list_copy(mesh, mesh.vertex(to).supports, mesh.vertex(from).supports));
    mesh.vertex(to).xyz = mesh.vertex(from).xyz;
    for (int k = 0; k < mesh.vertex(to).supports.count; k++)
        mesh.support(mesh.vertex(to), k).vertex = to;
    return status_ok;
}

// ---- The elements of the side ----

static const vec2 &uv_of(const smesh &mesh, const corner &c)
{
    return mesh.vertex_supports[c.support].uv;
}

// The support of the new vertex for an element; smesh_no_support when it has none on the element's face. On a seam it
// has two there: the one beside the side counts.
static int support_beside(const side_split &s, const smesh_element &element, const corner &a, const corner &b)
{
    const smesh &mesh = s.mesh;
    const int *supports = mesh.entries(mesh.vertex(s.vertex).supports);
    if (!s.curve)
        return supports[0];
    const smesh_face_info *face = mesh.support(element, 0).face;
    int best = smesh_no_support;
    double least = INFINITY;
    for (int k = 0; face && k < mesh.vertex(s.vertex).supports.count; k++) {
        const int known[3] = {supports[k], a.support, b.support};
        if (mesh.vertex_supports[known[0]].object != face->cad)
            continue;
        const double off = lie_on_one_face(mesh, known, 3)
                               ? std::abs(orient2d(uv_of(mesh, a), uv_of(mesh, b), mesh.vertex_supports[known[0]].uv))
                               : 0;
        if (off < least) {
            least = off;
            best = known[0];
        }
    }
    return best;
}

static smesh_part make_part(const corner &p, const corner &q, const corner &r)
{
    return {{p.vertex, q.vertex, r.vertex}, {p.support, q.support, r.support}};
}

// Cuts an element from the corner `i`, which is a, to the corner `j`, which is b; the part at a keeps its place. False
// when that cannot be done.
static bool make_cut(const side_split &s, int number, int i, int j, smesh_element_cut &cut)
{
    const smesh_element &element = s.mesh.element(number);
    const int n = element.corner_count;
    const bool forwards = element.next(i) == j;
    if (element.periodic_id || !(forwards || element.next(j) == i))
        return false;
    corner corners[4]; // from the first end of the side in the element's sense
    for (int k = 0, at = forwards ? i : j; k < n; k++, at = element.next(at))
        corners[k] = {element.corners[at], smesh_corner_support(s.mesh, element, at)};
    const corner w{s.vertex, support_beside(s, element, corners[0], corners[1])};
    cut.element = number;
    cut.part_count = n - 1;
    cut.parts[0] = make_part(corners[0], w, corners[n - 1]);
    cut.parts[1] = make_part(w, corners[1], corners[2]);
    if (n == 4)
        cut.parts[2] = make_part(corners[2], corners[3], w);
    if (!forwards)
        std::swap(cut.parts[0], cut.parts[1]);
    return w.support != smesh_no_support;
}

// Collects the elements that have both ends, with so many of the vertex supports that the first element names.
static int add_elements(side_split &s, int shared_supports, bool &possible)
{
    const smesh &mesh = s.mesh;
    for (const int i : multimap_items(mesh.vertex_elements, s.a.vertex)) {
        const smesh_element &element = mesh.element(i);
        const int at_a = corner_of(element, s.a.vertex), at_b = corner_of(element, s.b.vertex);
        if (!is_live(element) || at_a < 0 || at_b < 0)
            continue;
        const int shared = (smesh_corner_support(mesh, element, at_a) == s.a.support) +
                           (smesh_corner_support(mesh, element, at_b) == s.b.support);
        if (!s.curve && shared != shared_supports)
            continue;
        TRY(s.cuts.append({}));
        possible = possible && make_cut(s, i, at_a, at_b, s.cuts.back());
    }
    return status_ok;
}

// On a curve all elements belong to the side. Elsewhere they have it in one place of the parameter plane: others
// between the same vertices go round a thin tube, or lie on another face. Only at a pole each element has a place of
// its own.
static int collect_shell(side_split &s, bool &possible)
{
    possible = true;
    TRY(add_elements(s, 2, possible));
    if (s.cuts.count < 2 && !smesh_find_curve_edge(s.mesh, s.a.vertex, s.b.vertex))
        TRY(add_elements(s, 1, possible));
    return status_ok;
}

// ---- What forbids it ----

// Whether two elements of the side have a third corner in common, as quadrangles around a vertex of theirs alone do.
// Both would be cut from the new vertex to it: one side of four elements.
static bool meet_again(const side_split &s)
{
    const smesh &mesh = s.mesh;
    for (int i = 1; i < s.cuts.count; i++)
        for (int j = 0; j < i; j++) {
            const smesh_element &one = mesh.element(s.cuts[i].element), &other = mesh.element(s.cuts[j].element);
            for (int k = 0; k < one.corner_count; k++)
                if (one.corners[k] != s.a.vertex && one.corners[k] != s.b.vertex &&
                    corner_of(other, one.corners[k]) >= 0)
                    return true;
        }
    return false;
}

static double uv_area(const smesh &mesh, const int *supports, double *longest = nullptr)
{
    vec2 uv[3];
    smesh_get_triangle_uv(mesh, supports, uv);
    for (int k = 0; longest && k < 3; k++)
        *longest = std::max(*longest, length(uv[(k + 1) % 3] - uv[k]));
    return triangle_signed_area_2d(uv[0], uv[1], uv[2]);
}

// The area of an element in the parameter plane, and the longest side of its triangles there.
static double measure(const smesh &mesh, const smesh_element &element, double &longest)
{
    double area = 0;
    longest = 0;
    for (int k = 2; k < element.corner_count; k++) {
        const int supports[3] = {smesh_corner_support(mesh, element, 0), smesh_corner_support(mesh, element, k - 1),
                                 smesh_corner_support(mesh, element, k)};
        area += uv_area(mesh, supports, &longest);
    }
    return area;
}

static vec3 normal_of(const smesh &mesh, const int *corners)
{
    vec3 normal;
    triangle_unit_normal(mesh.vertex(corners[0]).xyz, mesh.vertex(corners[1]).xyz, mesh.vertex(corners[2]).xyz, normal);
    return normal;
}

// Whether no part turns over or loses its area in the parameter plane.
static bool keeps_sense_in_plane(const smesh &mesh, smesh_element_cut &cut, double area, double longest, bool &flips)
{
    const double least = mesh.support(mesh.element(cut.element), 0).face->uv_tolerance * longest;
    for (int k = 0; k < cut.part_count && !flips; k++) {
        const double part = uv_area(mesh, cut.parts[k].supports);
        if (area == 0 || part == 0 || std::abs(part) < least)
            return false;
        flips = part * area < 0;
        smesh_choose_pole_ends(mesh, cut.parts[k].supports, area);
    }
    return !flips;
}

static bool keeps_sense(const side_split &s, smesh_element_cut &cut, bool &flips)
{
    const smesh &mesh = s.mesh;
    const smesh_element &element = mesh.element(cut.element);
    const bool is_plane = std::all_of(cut.parts, cut.parts + cut.part_count,
                                      [&](const smesh_part &part) { return lie_on_one_face(mesh, part.supports, 3); });
    double longest = 0;
    if (is_plane && !keeps_sense_in_plane(mesh, cut, measure(mesh, element, longest), longest, flips))
        return false;
    // On a surface that bends much beside small elements, a part may be right in the parameter plane and yet lie on its
    // back. An element merged with others has no such plane.
    const auto turns = [&](const smesh_part &part) {
        if (!is_plane)
            return dot(normal_of(mesh, part.corners), normal_of(mesh, element.corners)) < 0;
        const double fold = smesh_fold_of(mesh, part.supports, 3);
        return fold > 0 && fold > smesh_fold_of(mesh, cut.element);
    };
    const bool may_turn = s.options.face_only; // what parts a pinch may lie askew
    flips = !may_turn && std::any_of(cut.parts, cut.parts + cut.part_count, turns);
    return !flips;
}

// Whether the parts of a triangle cross anything but the triangles of the side. One that does so already, as where
// parts touch, would stay whole for nothing.
static bool smesh_split_would_intersect(const side_split &s, const smesh_element_cut &cut)
{
    const smesh_element &element = s.mesh.element(cut.element);
    const auto crosses = [&](const int *v) {
        const auto is_old = [&](int item) { return item == s.cuts[0].element || item == s.cuts[1].element; };
        return smesh_trial_intersects(s.mesh, smesh_trial_triangle(s.mesh, element, v[0], v[1], v[2]), is_old);
    };
    return std::any_of(cut.parts, cut.parts + cut.part_count,
                       [&](const smesh_part &part) { return crosses(part.corners); }) &&
           !crosses(element.corners);
}

// ---- The split ----

static bool is_held(const smesh_edge &edge)
{
    return edge.periodic_id || kind(edge) == smesh_kind_imposed_count || kind(edge) == smesh_kind_required;
}

static int cut_shell(side_split &s, bool &split, int &flipped)
{
    bool possible = true;
    TRY(collect_shell(s, possible));
    if (s.cuts.empty() || !possible || meet_again(s))
        return status_ok;
    const bool looks_around = s.options.check_intersections && s.mesh.element_grid && s.cuts.count == 2;
    for (smesh_element_cut &cut : s.cuts) {
        bool flips = false;
        if (!keeps_sense(s, cut, flips) || (looks_around && smesh_split_would_intersect(s, cut))) {
            flipped = flips ? cut.element : 0;
            return status_ok;
        }
    }
    return smesh_cut(s.mesh, s.vertex, s.curve, s.cuts.data, s.cuts.count, split);
}

int smesh_split_edge(smesh &mesh, int element, int a, int b, const smesh_split_options &options, bool &split,
                     int &flipped)
{
    split = false;
    flipped = 0;
    const smesh_element &first = mesh.element(element);
    const int at_a = corner_of(first, a), at_b = corner_of(first, b);
    if (!is_live(first) || first.periodic_id || first.supports.count == 0 || !mesh.support(first, 0).face)
        return status_ok;
    if (at_a < 0 || at_b < 0)
        return options.face_only ? status_error : status_ok;
    side_split s{
        mesh, options, {a, smesh_corner_support(mesh, first, at_a)}, {b, smesh_corner_support(mesh, first, at_b)}};
    s.curve = options.face_only ? 0 : smesh_find_curve_edge(mesh, a, b);
    if (s.curve && is_held(mesh.edge(s.curve)))
        return status_ok;
    const int supports[2] = {s.a.support, s.b.support};
    bool placed = false;
    TRY(smesh_edge_new_point(mesh, a, b, supports, options, false, placed));
    if (!placed)
        return status_ok;
    s.vertex = mesh.vertices.count;
    const int status = cut_shell(s, split, flipped);
    if (!split)
        smesh_withdraw_vertex(mesh);
    return status;
}

int smesh_split_long_sides(smesh &mesh, buffer<smesh_long_side> &sides, bool &any_split)
{
    surface_mesher_sort_jobs(sides.count, sides.data);
    for (const smesh_long_side &s : sides) { // a side may be there twice, but the element beside it has lost it by then
        const smesh_element &element = mesh.element(s.element);
        const int a = corner_of(element, s.a), b = corner_of(element, s.b), side = element.next(a) == b ? a : b;
        if (a < 0 || b < 0)
            continue;
        bool done = false;
        int flipped = 0;
        TRY(smesh_split_edge(mesh, s.element, s.a, s.b, smesh_in_the_middle, done, flipped));
        if (flipped) // the third corner of a triangle lies close to the side
            TRY(smesh_swap_edge(mesh, s.element, side, 0, {}, done));
        any_split |= done;
    }
    return status_ok;
}

int smesh_protect_split(smesh &mesh, int vertex, std::initializer_list<int> ends)
{
    TRY(hash_stored(hash_insert(mesh.protected_vertices, vertex)));
    for (const int end : ends)
        TRY(hash_stored(hash_insert(mesh.protected_edges, {vertex, end})));
    return status_ok;
}
