// Unfolds inverted elements in groups of faces that were meshed as one (hyperpatches). Such a group is meshed on the
// triangles of the first result, and its vertices are projected onto the CAD afterwards. Where two curves lie closer
// than the chordal error of those triangles, around poles, and between three points of one curve, the projection
// inverts elements. Edge flips and moves of vertices along the surface turn them back, until all normals point
// outwards.

#include "foundation/surface_inverse.h"
#include "postprocess/element_grid.h"
#include "postprocess/operators/vertex_move.h"
#include "postprocess/passes.h"
#include "postprocess/surface/original_geometry.h"
#include "run/smesh_shape.h"
#include "sizing/cad_properties.h"

namespace
{

// A place of a vertex on a face of the original geometry.
struct place {
    orvel_cad_face *face = nullptr; // null when it is not known
    vec2 uv;
    vec3 xyz, outside; // where the front of an element looks; no direction at a pole
};

struct corner {
    int vertex = 0;
    int support = smesh_no_support;
    place at;
};

// An element, or one that could take its place.
struct outline {
    int element = 0;
    int count = 0; // of corners
    corner corners[4];
};

// Two elements beside each other: the corners around both, which begin with those of the first one.
struct element_pair {
    int elements[2] = {0, 0};
    int counts[2] = {0, 0}; // of corners
    corner ring[6];

    int ring_count() const { return counts[0] + counts[1] - 2; }
};

// How far it is from a vertex to its neighbours.
struct side_range {
    double shortest = INFINITY, longest = 0;
};

struct unfolding {
    smesh &mesh;
    buffer<int> folded{};      // elements that are, or were before something changed
    buffer<bool> was_folded{}; // by element: whether it is among these
    buffer<outline> ring{};    // the elements around the vertex that moves
};

} // namespace

static int evaluate(place &at)
{
    vec3 su, sv;
    int32_t orientation = 0;
    TRY(orvel_cad_face_get_orientation(at.face, &orientation));
    TRY(orvel_cad_face_surface(at.face, at.uv.data(), at.xyz.data(), su.data(), sv.data(), nullptr, nullptr, nullptr));
    const vec3 normal = orientation < 0 ? cross(sv, su) : cross(su, sv);
    at.outside = length2(normal) > 0 ? normal / length(normal) : vec3{};
    return status_ok;
}

// Puts a place at the point of its face nearest to another one.
static int project(const vec3 &xyz, place &at)
{
    surface_projection search;
    search.near[0] = &at.uv;
    return surface_newton_project(at.face, xyz, at.uv, at.xyz, 0, &search);
}

// ---- How elements lie ----

// A corner of an element on the original face under that.
static corner find_corner(const smesh &mesh, const smesh_element &element, int k)
{
    corner found{element.corners[k], smesh_no_support, {}};
    if (has_setup_supports(element) && element.supports.count > 0)
        found.support = smesh_corner_support(mesh, element, k);
    if (found.support != smesh_no_support) {
        const smesh_vertex_support &support = mesh.vertex_supports[found.support];
        if (support.kind == smesh_support_face && !(support.flags & smesh_support_set_aside))
            found.at = {static_cast<orvel_cad_face *>(support.original), support.original_uv, {}, {}};
    }
    if (found.at.face && evaluate(found.at) != status_ok)
        found.at.face = nullptr;
    found.at.xyz = mesh.vertex(found.vertex).xyz;
    return found;
}

static outline outline_of(const smesh &mesh, int i)
{
    const smesh_element &element = mesh.element(i);
    outline found{i, element.corner_count, {}};
    for (int k = 0; k < element.corner_count; k++)
        found.corners[k] = find_corner(mesh, element, k);
    return found;
}

// The sine of each corner, negative where it is turned over. Answers whether the whole element lies on its back: its
// normal looks inwards at every corner.
static bool measure(const outline &element, double &least_sine)
{
    const int n = element.count;
    const auto xyz = [&](int k) -> const vec3 & { return element.corners[k % n].at.xyz; };
    vec3 normal;
    for (int k = 1; k + 1 < n; k++)
        normal += cross(xyz(k) - xyz(0), xyz(k + 1) - xyz(0));
    bool agrees = false, opposes = false;
    least_sine = 1;
    for (int k = 0; k < n; k++) {
        const place &at = element.corners[k].at;
        if (!at.face)
            continue;
        const vec3 next = xyz(k + 1) - at.xyz, previous = xyz(k + n - 1) - at.xyz;
        const double lengths = length(next) * length(previous);
        least_sine = std::min(least_sine, lengths > 0 ? dot(cross(next, previous), at.outside) / lengths : 0);
        agrees = agrees || dot(normal, at.outside) > 0;
        opposes = opposes || dot(normal, at.outside) < 0;
    }
    return opposes && !agrees;
}

static bool is_folded(const smesh &mesh, int i)
{
    double sine;
    return is_live(mesh.element(i)) && measure(outline_of(mesh, i), sine);
}

// Notes an element when it is folded and wasn't before.
static int note_fold(unfolding &u, int i)
{
    if (u.was_folded[i] || !is_folded(u.mesh, i))
        return status_ok;
    u.was_folded[i] = true;
    return u.folded.append(i);
}

// How badly the elements around a vertex lie when it is at a place.
static double find_harm(unfolding &u, int vertex, const place &at)
{
    constexpr double good_sine = 0.1;
    double harm = 0;
    for (outline &element : u.ring) {
        for (corner &c : element.corners)
            if (c.vertex == vertex)
                c.at = at;
        double sine;
        const bool folded = measure(element, sine);
        const double lack = std::max(0.0, good_sine - sine);
        harm += lack * lack + folded;
    }
    return harm;
}

// ---- Sides ----

static bool may_change(const smesh &mesh, const smesh_element &element)
{
    return is_live(element) && kind(element) == smesh_kind_free && element.periodic_id == 0 &&
           has_setup_supports(element) && face_of(mesh, element);
}

// The pair of an element and its neighbour across a side; false when the side must stay.
static bool find_pair(const smesh &mesh, int i, int side, element_pair &pair)
{
    const smesh_element &first = mesh.element(i);
    const int a = first.corners[side], b = first.corners[first.next(side)];
    if (!may_change(mesh, first) || smesh_has_edge(mesh, a, b, smesh_kind_free) ||
        hash_find(mesh.protected_edges, {a, b}))
        return false;
    for (const int j : multimap_items(mesh.vertex_elements, a)) {
        const smesh_element &second = mesh.element(j);
        const int at = corner_of(second, b);
        if (at < 0 || second.corners[second.next(at)] != a || !may_change(mesh, second) ||
            face_of(mesh, first) != face_of(mesh, second))
            continue;
        pair = {{i, j}, {first.corner_count, second.corner_count}, {}};
        const outline corners[2] = {outline_of(mesh, i), outline_of(mesh, j)};
        for (int k = 0; k < first.corner_count; k++) // from b to a
            pair.ring[k] = corners[0].corners[(side + 1 + k) % first.corner_count];
        for (int k = 2; k < second.corner_count; k++)
            pair.ring[first.corner_count + k - 2] = corners[1].corners[(at + k) % second.corner_count];
        // Across a seam their corners lie in different places of the parameter plane.
        return corners[1].corners[at].support == pair.ring[0].support &&
               corners[1].corners[second.next(at)].support == pair.ring[first.corner_count - 1].support;
    }
    return false;
}

// The elements of a pair when the first one begins at another corner of the ring.
static void cut_ring(const element_pair &pair, int from, outline (&parts)[2])
{
    for (int part = 0; part < 2; part++) {
        parts[part].count = pair.counts[part];
        for (int k = 0; k < pair.counts[part]; k++)
            parts[part].corners[k] = pair.ring[(from + part * (pair.counts[0] - 1) + k) % pair.ring_count()];
    }
}

static int rewrite(smesh &mesh, int i, const outline &made)
{
    smesh_element &element = mesh.element(i);
    for (int k = 0; k < made.count; k++)
        multimap_remove(mesh.vertex_elements, element.corners[k], i);
    for (int k = 0; k < made.count; k++) {
        element.corners[k] = made.corners[k].vertex;
        TRY(hash_stored(multimap_insert(mesh.vertex_elements, element.corners[k], i)));
    }
    for (int half = 0; half < made.count - 2; half++) {
        int *supports = mesh.support(element, half).corners;
        supports[0] = made.corners[0].support;
        supports[1] = made.corners[half + 1].support;
        supports[2] = made.corners[half + 2].support;
    }
    element.pass_stamp = mesh.pass_stamp;
    smesh_element_update_quality(mesh, i);
    return smesh_grid_update_element(mesh, i);
}

// Turns the side between a folded element and a neighbour so that both lie on their fronts, with the sharpest corner as
// wide as it gets. Where the corners of an element lie on one curve, none of them could move.
static int turn_side(smesh &mesh, int i, bool &turned)
{
    element_pair pair, best;
    outline parts[2];
    int best_from = 0;
    double widest = -1;
    for (int side = 0; side < mesh.element(i).corner_count; side++) {
        if (!find_pair(mesh, i, side, pair))
            continue;
        for (int from = 1; from < pair.ring_count(); from++) {
            cut_ring(pair, from, parts);
            double sines[2];
            const bool folded = measure(parts[0], sines[0]) || measure(parts[1], sines[1]);
            if (folded || std::min(sines[0], sines[1]) <= widest ||
                smesh_vertices_share_element(mesh, parts[0].corners[0].vertex, parts[1].corners[0].vertex))
                continue;
            widest = std::min(sines[0], sines[1]);
            best = pair;
            best_from = from;
        }
    }
    if (best_from == 0)
        return status_ok;
    turned = true;
    cut_ring(best, best_from, parts);
    constexpr int most_items = 8; // that the two add to the map
    TRY(multimap_resize(mesh.vertex_elements, 0, mesh.vertex_elements.count() + most_items));
    TRY(rewrite(mesh, best.elements[0], parts[0]));
    return rewrite(mesh, best.elements[1], parts[1]);
}

// ---- Moves ----

// The place of a vertex that may move over its face: it lies on no curve, and on no other face.
static bool find_free_place(const smesh &mesh, const smesh_vertex &vertex, place &at)
{
    if (kind(vertex) != smesh_kind_free || vertex.tag || vertex.periodic_id || vertex.flags & smesh_vertex_moved)
        return false;
    for (int k = 0; k < vertex.supports.count; k++) {
        const smesh_vertex_support &support = mesh.support(vertex, k);
        if (!support.original || support.flags & smesh_support_set_aside)
            continue;
        auto *face = static_cast<orvel_cad_face *>(support.original);
        if (support.kind != smesh_support_face || (at.face && at.face != face))
            return false;
        at.face = face;
        at.uv = support.original_uv;
    }
    return at.face && evaluate(at) == status_ok;
}

static int put(smesh &mesh, int v, const place &at)
{
    TRY(smesh_put_vertex(mesh, v, at.xyz));
    smesh_vertex &vertex = mesh.vertex(v);
    vertex.flags |= smesh_vertex_on_original;
    for (int k = 0; k < vertex.supports.count; k++) {
        smesh_vertex_support &support = mesh.support(vertex, k);
        if (support.original != at.face || support.flags & smesh_support_set_aside)
            continue;
        support.original_uv = at.uv;
        support.flags |= smesh_support_on_original;
    }
    return status_ok;
}

// Puts a vertex on the CAD that its elements have kept away from it so far.
static int put_down(smesh &mesh, int v)
{
    place at;
    if (mesh.vertex(v).flags & smesh_vertex_on_original || !find_free_place(mesh, mesh.vertex(v), at) ||
        project(mesh.vertex(v).xyz, at) != status_ok)
        return status_ok;
    return put(mesh, v, at);
}

static side_range measure_sides(const buffer<vec3> &neighbours, const vec3 &from)
{
    side_range sides;
    for (const vec3 &neighbour : neighbours) {
        const double side = length(neighbour - from);
        sides = {std::min(sides.shortest, side), std::max(sides.longest, side)};
    }
    return sides;
}

// Looks for a place of a vertex where the elements around lie better, by ever shorter steps towards its neighbours and
// away from them: in a narrow face no others lead anywhere.
static int move(unfolding &u, int v, bool &moved)
{
    constexpr int most_steps = 8;
    constexpr double least_side = 0.02, longest_side = 1.2; // over the extent of the elements around
    smesh &mesh = u.mesh;
    place best;
    if (!find_free_place(mesh, mesh.vertex(v), best))
        return status_ok;
    u.ring.clear();
    buffer<vec3> neighbours;
    for (const int i : multimap_items(mesh.vertex_elements, v)) {
        const smesh_element &element = mesh.element(i);
        if (!is_live(element))
            continue;
        TRY(u.ring.append(outline_of(mesh, i)));
        for (int k = element.next(corner_of(element, v)); element.next(k) != corner_of(element, v); k = element.next(k))
            TRY(neighbours.append(mesh.vertex(element.corners[k]).xyz));
    }
    double extent = 0; // of the elements around
    for (const vec3 &neighbour : neighbours)
        extent = std::max(extent, measure_sides(neighbours, neighbour).longest);
    const side_range before = measure_sides(neighbours, best.xyz);
    const auto has_room = [&](const vec3 &to) { // among the neighbours, and off them
        const side_range after = measure_sides(neighbours, to);
        return after.shortest >= std::min(before.shortest, least_side * extent) &&
               after.longest <= std::max(before.longest, longest_side * extent);
    };
    const double start = find_harm(u, v, best);
    double least = start, step = 1;
    for (int i = 0; i < most_steps && least > 0; i++) {
        step *= 0.5;
        const place from = best;
        for (const vec3 &neighbour : neighbours)
            for (const double way : {step, -step}) {
                place at = from;
                if (project(from.xyz + way * (neighbour - from.xyz), at) != status_ok || evaluate(at) != status_ok ||
                    !has_room(at.xyz))
                    continue;
                if (const double harm = find_harm(u, v, at); harm < least) {
                    least = harm;
                    best = at;
                }
            }
    }
    if (!(least < start))
        return status_ok;
    moved = true;
    TRY(put(mesh, v, best));
    for (const outline &element : u.ring)
        TRY(note_fold(u, element.element));
    return status_ok;
}

// Moves the vertices around an element.
static int move_around(unfolding &u, int i, bool &moved)
{
    const smesh &mesh = u.mesh;
    const smesh_element &element = mesh.element(i);
    buffer<int> vertices;
    for (int k = 0; k < element.corner_count; k++)
        for (const int j : multimap_items(mesh.vertex_elements, element.corners[k]))
            for (int m = 0; is_live(mesh.element(j)) && m < mesh.element(j).corner_count; m++)
                TRY(vertices.append(mesh.element(j).corners[m]));
    std::sort(vertices.begin(), vertices.end());
    const int *end = std::unique(vertices.begin(), vertices.end());
    for (const int *v = vertices.begin(); v != end; v++)
        TRY(move(u, *v, moved));
    return status_ok;
}

int mpp_unfold_sewn_elements(smesh &mesh)
{
    constexpr int most_rounds = 10;
    unfolding u{mesh};
    TRY(mpp_project_on_original_geometry(mesh));
    for (int v = 1; v <= mesh.vertices.count; v++)
        if (is_live(mesh.vertex(v)))
            TRY(put_down(mesh, v));
    TRY(u.was_folded.resize(mesh.elements.count + 1));
    for (int i = 1; i <= mesh.elements.count; i++) {
        TRY(smesh_check_interrupt_in_loop(mesh));
        TRY(note_fold(u, i));
    }
    bool changed = true;
    for (int round = 0; round < most_rounds && changed; round++) {
        changed = false;
        for (const int i : u.folded) // where several lie side by side, the outer ones make way for the others
            if (is_folded(mesh, i))
                TRY(turn_side(mesh, i, changed));
        for (int k = 0; k < u.folded.count; k++) { // moves may fold others
            TRY(smesh_check_interrupt_in_loop(mesh));
            if (is_folded(mesh, u.folded[k]))
                TRY(move_around(u, u.folded[k], changed));
        }
    }
    return status_ok;
}
