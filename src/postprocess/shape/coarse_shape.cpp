// Refines where the sizes are too coarse for the curvature, so that the chordal error changes the shape itself: three
// elements go round a pipe, or the chord of a bent curve passes beyond the opposite corner, and the triangle between
// them is inverted. Inverted triangles get an edge flip where that helps; otherwise sides are split, the longest ones
// first.

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"
#include "postprocess/operators/edge_split.h"
#include "postprocess/operators/edge_swap.h"
#include "postprocess/passes.h"
#include "postprocess/surface/facing.h"
#include "postprocess/surface/poles.h"
#include "run/smesh_parallel.h"
#include "run/smesh_setup.h"
#include "run/smesh_shape.h"

constexpr int most_passes = 3;

// ---- What hides the shape ----

// Whether a side goes round the tip of its triangle. When it goes half the way round, the triangle looks to the other
// side, and only a point on this very side helps, though it be on a curve.
static bool is_opposite_to_pole(const smesh &mesh, const smesh_element &element, int side)
{
    const smesh_element_support &support = mesh.support(element, 0);
    const int tip = element.previous(side);
    if (!(support.face->flags & smesh_face_degenerate))
        return false;
    vec2 uv[3];
    smesh_get_triangle_uv(mesh, support.corners, uv);
    return length2(uv[tip] - mesh.vertex_supports[support.corners[tip]].uv) > 0;
}

// The larger of the sizes wanted at two vertices, the smallest one of a metric.
static double wanted_size(const smesh &mesh, const int (&ends)[2])
{
    double wanted = 0;
    for (const int vertex : ends) {
        const aniso_metric &size = mesh.sizes[vertex - 1];
        const int count = mesh.has_option(smesh_option_anisotropic) ? 3 : 1;
        wanted = std::max<double>(wanted, *std::min_element(size.sizes, size.sizes + count));
    }
    return wanted;
}

// The shortest of the sides with which a triangle crosses the strip between two curves; `side` is one of them.
static int side_across(const smesh &mesh, const smesh_element &element, int side)
{
    int shortest = side;
    if (mesh.vertex(element.corners[element.previous(side)]).supports.count > 1)
        for (const int other : {element.next(side), element.previous(side)})
            if (smesh_side_length2(mesh, element, other) < smesh_side_length2(mesh, element, shortest) &&
                !smesh_find_curve_edge(mesh, element.corners[other], element.corners[element.next(other)]))
                shortest = other;
    return shortest;
}

// How far below the surface a side of two triangles may lie: a quarter of its length, which it exceeds when it takes
// more than some 100 degrees of a circle. More where smaller triangles would be needles: three show the tip of a cone,
// and a groove between two curves needs no row of its own as long as it is narrow beside the sizes.
static double deepest_place(const smesh &mesh, const int (&triangles)[2], const int (&sides)[2], bool between_curves)
{
    constexpr double usual = 0.25, round_tip = 0.3, in_groove = 0.35; // of the side
    constexpr double shallow = 0.2;                                   // of the size wanted
    const smesh_element &first = mesh.element(triangles[0]);
    const int ends[2] = {first.corners[sides[0]], first.corners[first.next(sides[0])]};
    const double length = std::sqrt(smesh_side_length2(mesh, first, sides[0]));
    double part = usual;
    for (int k = 0; k < 2; k++) {
        const smesh_element &element = mesh.element(triangles[k]);
        if (is_opposite_to_pole(mesh, element, sides[k]) && smesh_longest_side(mesh, element) != sides[k])
            part = round_tip; // of a slender cone
    }
    const double deepest = part * length;
    return between_curves ? std::max(deepest, std::min(in_groove * length, shallow * wanted_size(mesh, ends)))
                          : deepest;
}

// The side of a triangle on a rim of a wall that is far lower than that depth, when another side runs along the wall as
// well; -1 otherwise.
static int rim_of_low_wall(const smesh &mesh, const smesh_element &element, int side, double deepest)
{
    const double low = 0.5 * deepest;
    const int next = element.next(side), previous = element.previous(side);
    const int across =
        smesh_side_length2(mesh, element, next) < smesh_side_length2(mesh, element, previous) ? next : previous;
    const int rim = next + previous - across;
    return smesh_side_length2(mesh, element, across) < low * low &&
                   smesh_find_curve_edge(mesh, element.corners[rim], element.corners[element.next(rim)])
               ? rim
               : -1;
}

// Whether a point in the middle of a side would stand out over a face beside it, and elements lie folded on that. So it
// is in the low wall of a step or of a hole in thin sheet; around a thin disc such points show the outline.
static bool covers_face_beside(const smesh &mesh, const int (&triangles)[2], const int (&sides)[2], double deepest)
{
    constexpr double away = -0.5; // cosine between a face and what stands out from its rim
    const smesh_element &element = mesh.element(triangles[0]);
    const int rims[2] = {rim_of_low_wall(mesh, element, sides[0], deepest),
                         rim_of_low_wall(mesh, mesh.element(triangles[1]), sides[1], deepest)};
    if (rims[0] < 0 || rims[1] < 0)
        return false;
    const int next = element.next(sides[0]);
    const smesh_element_support &support = mesh.support(element, 0);
    const int supports[2] = {support.corners[sides[0]], support.corners[next]};
    vec2 uv[2];
    vec3 xyz;
    smesh_get_side_uv(mesh, supports, uv);
    if (surface_point(support.face->cad, 0.5 * (uv[0] + uv[1]), xyz) != status_ok)
        return false;
    const vec3 out = xyz - 0.5 * (mesh.vertex(element.corners[sides[0]]).xyz + mesh.vertex(element.corners[next]).xyz);
    for (int k = 0; k < 2; k++) {
        const smesh_element &wall = mesh.element(triangles[k]);
        const int a = wall.corners[rims[k]], b = wall.corners[wall.next(rims[k])];
        const int beside = smesh_element_neighbour(mesh, triangles[k], rims[k]);
        if (!beside)
            return true;
        const smesh_element &face = mesh.element(beside);
        const vec3 &tip = mesh.vertex(face.corners[3 - corner_of(face, a) - corner_of(face, b)]).xyz;
        const vec3 rim = mesh.vertex(b).xyz - mesh.vertex(a).xyz;
        const vec3 inward = cross(rim, cross(tip - mesh.vertex(a).xyz, rim));
        if (dot(inward, out) > away * length(inward) * length(out))
            return true;
    }
    return false;
}

// Whether a side lies deeper below the surface than that. Not where an edge lies beside its surface: more points would
// make such places worse.
static bool is_too_deep(const smesh &mesh, int i, int side, double deepest)
{
    constexpr double beside = 0.15; // of the side
    const smesh_element &element = mesh.element(i);
    const smesh_element_support &support = mesh.support(element, 0);
    const int next = element.next(side), supports[2] = {support.corners[side], support.corners[next]};
    const vec3 &a = mesh.vertex(element.corners[side]).xyz, &b = mesh.vertex(element.corners[next]).xyz;
    vec2 uv[2];
    smesh_get_side_uv(mesh, supports, uv);
    const auto is_near = [&](const vec2 &at, const vec3 &from, const vec3 &to, double distance) {
        vec3 xyz;
        double t;
        return surface_point(support.face->cad, at, xyz) != status_ok ||
               point_segment_dist2(xyz, from, to, t) <= distance * distance;
    };
    return !is_near(0.5 * (uv[0] + uv[1]), a, b, deepest) && is_near(uv[0], a, a, beside * length(b - a)) &&
           is_near(uv[1], b, b, beside * length(b - a));
}

// ---- Folded triangles ----

// Gives a folded triangle and a neighbour the other diagonal when neither of the new ones is folded, nor much deeper
// below the surface.
static int unfold(smesh &mesh, int i, bool &unfolded)
{
    constexpr smesh_swap_options options{.quality_factor = 0, .deviation_factor = 0.5};
    unfolded = false;
    for (int side = 0; side < 3 && !unfolded; side++) {
        const smesh_element &t = mesh.element(i);
        const int a = t.corners[side], b = t.corners[t.next(side)], neighbour = smesh_element_neighbour(mesh, i, side);
        if (!neighbour || smesh_find_curve_edge(mesh, a, b))
            continue;
        const smesh_element &u = mesh.element(neighbour);
        if (u.supports.count == 0 || mesh.support(u, 0).face != mesh.support(t, 0).face)
            continue;
        const int *beside = mesh.support(u, 0).corners, *own = mesh.support(t, 0).corners;
        const int at_a = corner_of(u, a), at_b = corner_of(u, b), d = beside[3 - at_a - at_b];
        const int parts[2][3] = {{own[side], d, own[t.previous(side)]}, {own[t.next(side)], own[t.previous(side)], d}};
        if (smesh_facing(mesh, parts[0]) > 0 && smesh_facing(mesh, parts[1]) > 0)
            TRY(smesh_swap_edge(mesh, i, side, neighbour, options, unfolded));
    }
    return status_ok;
}

// ---- The search ----

// Adds the longest side of a folded triangle, unless it is much shorter than the sizes want it: then what is wrong
// there is not that it is coarse. Edges that lie beside their surface make such places, and more points would make them
// worse.
static int add_folded(const smesh &mesh, int i, buffer<smesh_long_side> &sides)
{
    constexpr double much_shorter = 0.25;
    const smesh_element &element = mesh.element(i);
    const int side = smesh_longest_side(mesh, element);
    const int ends[2] = {element.corners[side], element.corners[element.next(side)]};
    const double length2 = smesh_side_length2(mesh, element, side);
    const double wanted = wanted_size(mesh, ends);
    return length2 > much_shorter * much_shorter * wanted * wanted ? sides.append({i, ends[0], ends[1], length2})
                                                                   : status_ok;
}

namespace
{

// Few sides are suspect: these alone are held against the surface, on all threads where the CAD allows it.
struct coarse_search {
    enum side_state : char { settled, suspect, deep };
    struct element_state {
        side_state sides[3] = {settled, settled, settled};
        bool is_bent = false; // it may be folded: then nobody asks for its sides
    };

    const smesh &mesh;
    const int first_stamp;             // of the elements that are looked at
    buffer<smesh_normal_fan> around{}; // by vertex
    buffer<element_state> elements{};  // element i at i

    // The elements of a face stand in a row, but for those that a split has added.
    int find_suspects()
    {
        TRY(smesh_make_normal_fans(mesh, around));
        TRY(elements.resize(mesh.elements.count + 1));
        const auto live_face = [&](int i) {
            return is_live(mesh.element(i)) ? face_of(mesh, mesh.element(i)) : nullptr;
        };
        for (int first = 1, end = 1; first <= mesh.elements.count; first = end) {
            const smesh_face_info *face = live_face(first);
            for (; end <= mesh.elements.count && live_face(end) == face; end++)
                for (int k = 0; face && k < 3; k++) {
                    smesh_normal_fan &at = around[mesh.element(end).corners[k]];
                    if (at.face != face)
                        at = {face, {}, 0, at.on_curve};
                    at.add(mesh.normal(mesh.element(end)));
                }
            for (int i = first; face && i < end; i++)
                if (mesh.element(i).pass_stamp >= first_stamp)
                    suspect_sides(i);
        }
        return status_ok;
    }

    void suspect_sides(int i)
    {
        const int *corners = mesh.element(i).corners;
        bool is_suspect[3];
        for (int k = 0; k < 3; k++) {
            const bool is_bent = around[corners[k]].is_bent();
            is_suspect[k] = is_bent || around[corners[k]].on_curve;
            elements[i].is_bent |= is_bent;
        }
        for (int k = 0; k < 3; k++)
            if (is_suspect[k] && is_suspect[(k + 1) % 3])
                elements[i].sides[k] = suspect;
    }

    // Threads tell each other of the side between them.
    std::atomic_ref<side_state> state(int i, int side) { return std::atomic_ref(elements[i].sides[side]); }

    // The neighbour that has the same side, with the same places of the surface at its ends; 0 when there is none.
    int find_twin(int i, int side, int &twin_side) const
    {
        const int neighbour = smesh_element_neighbour(mesh, i, side);
        if (!neighbour)
            return 0;
        const smesh_element &element = mesh.element(i), &beside = mesh.element(neighbour); // runs the other way
        const int *own = mesh.support(element, 0).corners, *others = mesh.support(beside, 0).corners;
        twin_side = corner_of(beside, element.corners[element.next(side)]);
        return others[twin_side] == own[element.next(side)] && others[beside.next(twin_side)] == own[side] ? neighbour
                                                                                                           : 0;
    }

    // Holds a side against the surface, and its twin with it.
    void measure(int i, int side, int twin, int twin_side)
    {
        const smesh_element &element = mesh.element(i);
        const bool between_curves =
            around[element.corners[side]].on_curve && around[element.corners[element.next(side)]].on_curve;
        const bool has_twin = twin && smesh_element_neighbour(mesh, twin, twin_side) == i;
        const int triangles[2] = {i, has_twin ? twin : i}, sides[2] = {side, has_twin ? twin_side : side};
        const double deepest = deepest_place(mesh, triangles, sides, between_curves);
        bool is_deep = is_too_deep(mesh, i, side, deepest) && !covers_face_beside(mesh, triangles, sides, deepest);
        // A side that slants across a strip counts as the shortest one there, or the strip would be round in some
        // places and flat in others.
        for (int k = 0; k < 2 && between_curves && !is_deep; k++) {
            const int t = triangles[k], across = side_across(mesh, mesh.element(t), sides[k]);
            const double deepest_across = deepest_place(mesh, {t, t}, {across, across}, between_curves);
            is_deep = across != sides[k] && is_too_deep(mesh, t, across, deepest_across) &&
                      is_too_deep(mesh, t, sides[k], deepest_across);
        }
        for (int k = 0; k < 2; k++)
            state(triangles[k], sides[k]) = is_deep ? deep : settled;
    }

    // Measures the suspect sides of an element, or leaves them to a twin that comes before it and is looked at as well.
    void look_at_sides(int i, bool may_leave)
    {
        const smesh_element &element = mesh.element(i);
        for (int side = 0; side < 3; side++) {
            if (state(i, side) != suspect)
                continue;
            int twin_side = 0, twin = 0;
            if (smesh_find_curve_edge(mesh, element.corners[side], element.corners[element.next(side)]) &&
                !is_opposite_to_pole(mesh, element, side))
                state(i, side) = settled;
            else if (twin = find_twin(i, side, twin_side); !may_leave || !twin || twin > i || elements[twin].is_bent)
                measure(i, side, twin, twin_side);
        }
    }

    // First come the elements that cannot be folded, in any order, and then what is left, one after the other.
    int find(buffer<smesh_long_side> &sides, buffer<int> &folded)
    {
        constexpr bool asks_cad = true;
        TRY(find_suspects());
        const auto look = [&](int i) {
            if (!elements[i + 1].is_bent)
                look_at_sides(i + 1, true);
        };
        smesh_in_parallel(mesh, mesh.elements.count, look, asks_cad);
        for (int i = 1; i <= mesh.elements.count; i++) {
            const smesh_element &element = mesh.element(i);
            if (elements[i].is_bent && smesh_facing(mesh, mesh.support(element, 0).corners) < 0) {
                TRY(folded.append(i));
                continue;
            }
            look_at_sides(i, false);
            for (int side = 0; side < 3; side++)
                if (elements[i].sides[side] == deep)
                    TRY(sides.append({i, element.corners[side], element.corners[element.next(side)],
                                      smesh_side_length2(mesh, element, side)}));
        }
        return status_ok;
    }
};

} // namespace

int mpp_split_folded_triangles(smesh &mesh)
{
    if (mesh.state_flags & smesh_state_quadrangles)
        return status_ok;
    bool changed = true;
    for (int pass = 1; pass <= most_passes && changed; pass++) {
        changed = false;
        buffer<smesh_long_side> sides;
        buffer<int> folded;
        coarse_search search{mesh, mesh.pass_stamp++};
        TRY(search.find(sides, folded));
        for (const int i : folded) {
            bool unfolded = false;
            TRY(unfold(mesh, i, unfolded));
            changed |= unfolded;
            if (!unfolded)
                TRY(add_folded(mesh, i, sides));
        }
        TRY(smesh_split_long_sides(mesh, sides, changed));
    }
    smesh_reset_stamps(mesh);
    return status_ok;
}
