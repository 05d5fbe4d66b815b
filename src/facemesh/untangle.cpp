// What is sound in the parameter plane may be folded over in space: beside a boundary that bends within the surface,
// near a singular place, or where few elements go round a thin part. And smoothing towards equal lengths may leave a
// corner of a quadrangle near a half turn. Such elements are few; their free vertices are moved about until the worst
// element around them is as good as it gets, and edges and sides turned that no move helps.
#include "facemesh/untangle.h"

#include "facemesh/delaunay.h"
#include "facemesh/quads.h"

#include <algorithm>

constexpr double good_sine = 0.4; // with which a search is content
constexpr double least_gain = 1e-3;
constexpr double least_corner = 0.05;        // area that a corner turned over is to get, over that of an element
constexpr double least_area_left = 0.7;      // of what the elements around a vertex cover, after its move
constexpr double least_area = 1e-6;          // in the normalised plane
constexpr double steps[] = {0.5, 0.2, 0.05}; // of the way to a neighbour
constexpr double least_distance = 0.3;       // of a new place from the neighbours, over that of the nearest one before
constexpr double least_side = 0.05;          // that moves among sound elements leave, over the size of these
constexpr int most_rounds = 20;              // over the elements that are bad: each may have to wait for the next one
constexpr int most_moves = 10;               // of one vertex
constexpr int largest_ball = 12;             // of triangles: a vertex among more has none to do with one element
constexpr double upright = 0.1;              // cosine to the surface's normal under which a triangle counts as folded
constexpr double suspicious_bend = 0.5;      // cosine of the normals across an edge

namespace
{

// A triangle or quadrangle with its corners in order, and where they face in space.
struct spatial_element {
    int count = 0;
    int corners[4];
    vec3 places[4]{}, normals[4]{}; // of the surface, of length 1, or 0 where it has none
    bool is_nothing = false;
};

struct untangling {
    mesh2d &mesh;
    double least_quad_sine;
    int round = 0;        // stamp of the vertices that this one couldn't help
    bool squared = false; // how lacks add up: each way finds out of places where the other one is stuck
    buffer<int> ball{};
    buffer<spatial_element> around{}; // the vertex at hand
};

} // namespace

static int find_corners(const mesh2d &mesh, int t, int (&corners)[4])
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    if (triangle.pair) {
        mesh2d_pair_corners(mesh, t, partner_edge(triangle), corners);
        return 4;
    }
    std::copy(triangle.vertices, triangle.vertices + 3, corners);
    return 3;
}

// The surface at a place of the normalised plane.
static bool look_at(mesh2d &mesh, const vec2 &uv, vec3 &xyz, vec3 &normal)
{
    vec3 su, sv;
    surface_eval_move(mesh.eval, to_real(mesh, uv));
    if (cad_eval_get_derivatives(mesh.eval, su, sv) != status_ok)
        return false;
    xyz = mesh.eval.point;
    normal = cross(su, sv);
    const double size = length(normal);
    normal = size > 0 ? normal / size : vec3{};
    return true;
}

// Calls visit(area, sine) with the signed area and the sine of every corner, as seen from above, while it answers
// true.
template <class visitor> static void visit_corners(const spatial_element &element, visitor visit)
{
    vec3 up;
    for (int k = 0; k < element.count; k++)
        up += element.normals[k];
    const double size = length(up);
    bool goes_on = size > 0 && !element.is_nothing;
    for (int k = 0; k < element.count && goes_on; k++) {
        const vec3 &at = element.places[k];
        const vec3 next = element.places[(k + 1) % element.count] - at;
        const vec3 previous = element.places[(k + element.count - 1) % element.count] - at;
        const double lengths2 = length2(next) * length2(previous), area = dot(cross(next, previous), up) / size;
        goes_on = visit(0.5 * area, lengths2 > 0 ? area / std::sqrt(lengths2) : 0);
    }
}

// The smallest sine of a corner, negative in an element that is folded over, or one within the limit. Thin triangles
// have tiny sines and are sound all the same: those that stand upright or worse have less than -0.9, by how far they
// are turned.
static double worst_sine(const spatial_element &element, double limit = -INFINITY)
{
    if (element.count == 3 && !element.is_nothing) {
        const vec3 *p = element.places, up = unit(element.normals[0] + element.normals[1] + element.normals[2]);
        const double facing = dot(unit(cross(p[1] - p[0], p[2] - p[0])), up);
        if (facing < upright && length2(up) > 0)
            return facing - 1;
    }
    double worst = 1;
    visit_corners(element, [&](double, double sine) {
        worst = std::min(worst, sine);
        return worst > limit;
    });
    return worst;
}

// Whether a triangle is nothing in space: one along a pole, or between the two sides of a seam.
static bool is_nothing(const mesh2d &mesh, const int *corners)
{
    const int a = mesh.points[corners[0]].reference, b = mesh.points[corners[1]].reference,
              c = mesh.points[corners[2]].reference;
    return (a && (a == b || a == c)) || (b && b == c);
}

// Finds the places and normals of an element's corners.
static bool place_corners(mesh2d &mesh, spatial_element &element)
{
    for (int k = 0; k < element.count; k++) {
        vec3 xyz;
        const mesh2d_point &point = mesh.points[element.corners[k]];
        if (!look_at(mesh, point.uv, xyz, element.normals[k]))
            return false;
        element.places[k] = point.xyz;
    }
    element.is_nothing = element.count == 3 && is_nothing(mesh, element.corners);
    return true;
}

static bool make_spatial(mesh2d &mesh, int t, spatial_element &element)
{
    element.count = find_corners(mesh, t, element.corners);
    return place_corners(mesh, element);
}

// ---- Search ----

// Whether an element may need help, without a look at the surface.
static bool is_suspect(const mesh2d &mesh, int t, double least_quad_sine)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const auto normal = [&](const mesh2d_triangle &of) {
        const vec3 &p = mesh.points[of.vertices[0]].xyz;
        return cross(mesh.points[of.vertices[1]].xyz - p, mesh.points[of.vertices[2]].xyz - p);
    };
    const vec3 own = normal(triangle);
    for (int n : triangle.neighbours) {
        if (!n || !in_domain(mesh, mesh.triangles[n]))
            continue;
        const vec3 other = normal(mesh.triangles[n]);
        const double cosine = dot(own, other);
        if (!(cosine > 0) || cosine * cosine < suspicious_bend * suspicious_bend * length2(own) * length2(other))
            return true;
    }
    if (!triangle.pair || triangle.neighbours[partner_edge(triangle)] < t)
        return false;
    int c[4];
    find_corners(mesh, t, c);
    for (int k = 0; k < 4; k++) {
        const vec3 &at = mesh.points[c[k]].xyz;
        const vec3 next = mesh.points[c[(k + 1) % 4]].xyz - at, previous = mesh.points[c[(k + 3) % 4]].xyz - at;
        const vec3 corner = cross(next, previous);
        if (length2(corner) <= least_quad_sine * least_quad_sine * length2(next) * length2(previous) ||
            dot(corner, own) <= 0)
            return true;
    }
    return false;
}

static bool is_bad(untangling &u, int t)
{
    spatial_element element;
    if (!in_domain(u.mesh, u.mesh.triangles[t]) || is_pinned(u.mesh, t))
        return false;
    return make_spatial(u.mesh, t, element) && worst_sine(element) < (element.count == 4 ? u.least_quad_sine : 0);
}

static bool is_folded(untangling &u, int t)
{
    spatial_element element;
    return make_spatial(u.mesh, t, element) && worst_sine(element) < 0;
}

// Lists the bad elements: where several lie side by side, the bends at the outer ones alone tell of them.
static int find_bad(untangling &u, buffer<int> &bad)
{
    mesh2d &mesh = u.mesh;
    const int stamp = mesh2d_next_visit_stamp(mesh);
    const auto look = [&](int t) {
        if (!t || mesh.triangles[t].stamp == stamp)
            return status_ok;
        mesh.triangles[t].stamp = stamp;
        return is_bad(u, t) ? bad.append(t) : status_ok;
    };
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (!mesh2d_is_level(mesh, t) && in_domain(mesh, mesh.triangles[t]) && is_suspect(mesh, t, u.least_quad_sine))
            TRY(look(t));
    for (int i = 0; i < bad.count; i++)
        for (const int n : mesh.triangles[bad[i]].neighbours)
            TRY(look(n));
    return status_ok;
}

// ---- Moves ----

// Gathers the elements around a vertex; false when it must stay.
static int gather(untangling &u, int p, bool &movable)
{
    mesh2d &mesh = u.mesh;
    movable = false;
    TRY(mesh2d_vertex_ball(mesh, p, u.ball, largest_ball));
    u.around.clear();
    if (u.ball.count > largest_ball)
        return status_ok;
    for (int i = 0; i < u.ball.count; i++) {
        const int t = u.ball[i], other = partner(mesh.triangles[t]);
        if (is_pinned(mesh, t) || !in_domain(mesh, mesh.triangles[t]))
            return status_ok;
        if (other && std::find(u.ball.begin(), u.ball.begin() + i, other) != u.ball.begin() + i)
            continue;
        spatial_element element;
        if (!make_spatial(mesh, t, element))
            return status_ok;
        TRY(u.around.append(element));
    }
    movable = !u.around.empty();
    return status_ok;
}

// The same of all elements.
static double worst_around(const buffer<spatial_element> &around, double limit = -INFINITY)
{
    double worst = 1;
    for (int i = 0; i < around.count && worst > limit; i++)
        worst = std::min(worst, worst_sine(around[i], limit));
    return worst;
}

// How much area the corners of the elements at hand lack to have the least one each.
static double lacking_area(const untangling &u, double least)
{
    double sum = 0;
    for (const spatial_element &element : u.around)
        visit_corners(element, [&](double area, double) {
            const double lack = std::max(0.0, least - area);
            sum += u.squared ? lack * lack : lack;
            return true;
        });
    return sum;
}

// The area of elements as seen from above, where one that is folded over takes from the others.
static double covered_area(const buffer<spatial_element> &around)
{
    double area = 0;
    for (const spatial_element &e : around) {
        vec3 up;
        for (int k = 0; k < e.count; k++)
            up += e.normals[k];
        for (int k = 1; k + 1 < e.count && length2(up) > 0; k++)
            area += dot(cross(e.places[k] - e.places[0], e.places[k + 1] - e.places[0]), up) / (2 * length(up));
    }
    return area;
}

// The squared distance of a place from the nearest vertex around another one.
static double nearest2(const buffer<spatial_element> &around, int p, const vec3 &place)
{
    double nearest = INFINITY;
    for (const spatial_element &element : around)
        for (int k = 0; k < element.count; k++)
            if (element.corners[k] != p)
                nearest = std::min(nearest, length2(element.places[k] - place));
    return nearest;
}

// How much area a triangle lacks in the plane to be sound there. At a pole, which is many places of the plane, it has a
// front or lacks all.
static double lack_in_plane(const mesh2d &mesh, int a, int b, int c)
{
    constexpr double all = 1e8; // the whole plane
    if (mesh.points[a].pole | mesh.points[b].pole | mesh.points[c].pole)
        return is_turned_over(mesh, a, b, c) ? all : 0;
    return std::max(0.0, least_area - signed_area(mesh, a, b, c));
}

// The same of the halves of a quadrangle on both sides of the diagonal from its first corner, or from the second.
static double lack_in_plane(const mesh2d &mesh, const int *c, int first)
{
    const int a = c[first], b = c[(first + 2) % 4];
    return lack_in_plane(mesh, a, c[first + 1], b) + lack_in_plane(mesh, b, c[(first + 3) % 4], a);
}

// The same of an element, cut as it is best.
static double lack_in_plane(const mesh2d &mesh, const spatial_element &element)
{
    const int *c = element.corners;
    if (element.count == 3)
        return lack_in_plane(mesh, c[0], c[1], c[2]);
    const double lack = lack_in_plane(mesh, c, 1); // on the diagonal that it has
    return lack > 0 ? std::min(lack, lack_in_plane(mesh, c, 0)) : 0;
}

// Whether the elements around a vertex are sound in the plane when it moves, or nearer to it than before.
static bool keeps_plane(untangling &u, int p, const vec2 &uv)
{
    if (!mesh2d_point_in_box(u.mesh, uv))
        return false;
    const auto lack = [&] {
        double sum = 0;
        for (const spatial_element &element : u.around)
            sum += lack_in_plane(u.mesh, element);
        return sum;
    };
    vec2 &at = u.mesh.points[p].uv;
    const vec2 before = std::exchange(at, uv);
    const double after = lack();
    at = before;
    return after == 0 || after <= lack();
}

// Flips an edge unless an end of it would be left with two triangles, which share two edges then.
static int flip_edge(mesh2d &mesh, int t, int k, bool &done)
{
    const mesh2d_triangle &triangle = mesh.triangles[t], &other = mesh.triangles[triangle.neighbours[k]];
    const int back = edge_towards(other, t);
    done = triangle.neighbours[previous_corner(k)] != other.neighbours[next_corner(back)] &&
           triangle.neighbours[next_corner(k)] != other.neighbours[previous_corner(back)];
    return done ? mesh2d_flip_edge(mesh, t, k) : status_ok;
}

// Makes a corner an end of the diagonal of a quadrangle, where that can be.
static int draw_diagonal_to(mesh2d &mesh, int t, int corner, bool &done)
{
    const int k = partner_edge(mesh.triangles[t]), n = partner(mesh.triangles[t]);
    done = corner_of(mesh.triangles[t], corner) >= 0 && corner_of(mesh.triangles[n], corner) >= 0;
    if (done)
        return status_ok;
    TRY(flip_edge(mesh, t, k, done));
    if (done)
        mesh2d_pair(mesh, t, edge_towards(mesh.triangles[t], n));
    return status_ok;
}

// Gives the quadrangles around a vertex the diagonal that lies inside.
static int mend_diagonals(untangling &u)
{
    for (const int t : u.ball) {
        const mesh2d_triangle &triangle = u.mesh.triangles[t];
        int c[4];
        bool done;
        if (!triangle.pair)
            continue;
        mesh2d_pair_corners(u.mesh, t, partner_edge(triangle), c); // the diagonal runs from c[1] to c[3]
        if (lack_in_plane(u.mesh, c, 1) > lack_in_plane(u.mesh, c, 0))
            TRY(draw_diagonal_to(u.mesh, t, c[0], done));
    }
    return status_ok;
}

// How sound the elements around a vertex are.
struct soundness {
    double least; // area that their corners are to have while one is turned over
    double lack;  // of it, 0 when none is turned over
    double worst; // sine of a corner
};

static soundness judge(untangling &u)
{
    const auto worst = std::min_element(u.around.begin(), u.around.end(),
                                        [](const auto &a, const auto &b) { return worst_sine(a) < worst_sine(b); });
    std::swap(*worst, u.around[0]); // it tells most often that a move doesn't help
    soundness found = {0, 0, worst_sine(u.around[0])};
    if (found.worst < 0) {
        found.least = least_corner * std::fabs(covered_area(u.around)) / u.around.count;
        found.lack = lacking_area(u, found.least);
    }
    return found;
}

// Whether the elements have become sounder, which they are then held to. While a corner is turned over the worst one
// doesn't count: an element with two of them gets worse when the first one turns back.
static bool gains(const untangling &u, soundness &best)
{
    if (best.lack > 0) {
        const double lack = lacking_area(u, best.least);
        if (!(lack < (1 - least_gain) * best.lack))
            return false;
        best.lack = lack;
        best.worst = worst_around(u.around);
        return true;
    }
    const double worst = worst_around(u.around, best.worst + least_gain);
    if (worst <= best.worst + least_gain)
        return false;
    best.worst = worst;
    return true;
}

// Tries steps towards the neighbours and away from them as long as they help.
static int improve_vertex(untangling &u, int p, bool &moved)
{
    mesh2d &mesh = u.mesh;
    bool movable;
    moved = false;
    TRY(gather(u, p, movable));
    if (!movable)
        return status_ok;
    vec2 uv = mesh.points[p].uv;
    const double area = covered_area(u.around);
    soundness best = judge(u);
    const double nearest_before2 = nearest2(u.around, p, mesh.points[p].xyz);
    double room2 = least_distance * least_distance * nearest_before2;
    if (best.worst >= 0) // only to unfold an element may many moves bring two vertices together
        room2 = std::max(room2, std::min(nearest_before2, least_side * least_side * area / u.around.count));
    const auto place = [&](const vec3 &xyz, const vec3 &normal) {
        for (spatial_element &element : u.around)
            for (int k = 0; k < element.count; k++)
                if (element.corners[k] == p) {
                    element.places[k] = xyz;
                    element.normals[k] = normal;
                }
    };
    const auto try_place = [&](const vec2 &at) {
        vec3 xyz, normal, old_xyz, old_normal;
        if (!keeps_plane(u, p, at) || !look_at(mesh, at, xyz, normal) || nearest2(u.around, p, xyz) < room2)
            return false;
        for (const spatial_element &element : u.around)
            for (int k = 0; k < element.count; k++)
                if (element.corners[k] == p) {
                    old_xyz = element.places[k];
                    old_normal = element.normals[k];
                }
        place(xyz, normal);
        if (!gains(u, best)) {
            place(old_xyz, old_normal);
            return false;
        }
        uv = at;
        return true;
    };
    bool better = true;
    for (int move = 0; move < most_moves && better && best.worst < good_sine; move++) {
        better = false;
        for (const double step : steps)
            for (int i = 0; i < u.around.count && !better; i++)
                for (int k = 0; k < u.around[i].count && !better; k++) {
                    const vec2 way = step * (mesh.points[u.around[i].corners[k]].uv - uv);
                    better = u.around[i].corners[k] != p && (try_place(uv + way) || try_place(uv - way));
                }
        moved |= better;
    }
    // A vertex of a coarse mesh must not fall onto its neighbours, where the body would vanish.
    moved = moved && covered_area(u.around) > least_area_left * area;
    if (!moved)
        return status_ok;
    TRY(mesh2d_place_vertex(mesh, p, uv));
    for (int t : u.ball)
        mesh2d_triangle_changed(mesh, t);
    return mend_diagonals(u);
}

// ---- Swaps ----

// Whether the edges of a triangle may change.
static bool is_swappable(const mesh2d &mesh, int t)
{
    return is_spare(mesh, t) && mesh.triangles[t].mark == mesh2d_mark_free;
}

static double worst_of_triangle(mesh2d &mesh, int a, int b, int c)
{
    spatial_element element{3, {a, b, c}};
    return place_corners(mesh, element) ? worst_sine(element) : -1;
}

// Swaps the edge of a free triangle by which the worse one of the two triangles there gains most. It may take a
// half from a quadrangle.
static int swap_edge(untangling &u, int t, bool &swapped)
{
    mesh2d &mesh = u.mesh;
    const auto may_change = [&](int n) {
        return is_swappable(mesh, n) ||
               (in_domain(mesh, mesh.triangles[n]) && mesh.triangles[n].pair && may_dissolve(mesh, n));
    };
    int best = -1;
    double most = least_gain;
    swapped = false;
    for (int k = 0; k < 3 && is_swappable(mesh, t); k++) {
        const int n = mesh.triangles[t].neighbours[k];
        if (!n || mesh.triangles[t].kinds[k] || !may_change(n))
            continue;
        int c[4]; // the edge runs from c[1] to c[3]
        mesh2d_pair_corners(mesh, t, k, c);
        const int first[3] = {c[0], c[1], c[2]}, second[3] = {c[0], c[2], c[3]};
        if (is_nothing(mesh, first) || is_nothing(mesh, second) ||
            !(signed_area(mesh, c[0], c[1], c[2]) > least_area) ||
            !(signed_area(mesh, c[0], c[2], c[3]) > least_area) || is_turned_over(mesh, c[0], c[1], c[2]) ||
            is_turned_over(mesh, c[0], c[2], c[3]))
            continue;
        const double before =
            std::min(worst_of_triangle(mesh, c[0], c[1], c[3]), worst_of_triangle(mesh, c[1], c[2], c[3]));
        const double after =
            std::min(worst_of_triangle(mesh, c[0], c[1], c[2]), worst_of_triangle(mesh, c[0], c[2], c[3]));
        if (after - before > most) {
            most = after - before;
            best = k;
        }
    }
    swapped = best >= 0;
    return swapped ? mesh2d_flip_edge(mesh, t, best) : status_ok;
}

// ---- Sides between quadrangles ----

// Two quadrangles beside each other, by the corners around both. Their common side runs from the first to the fourth;
// from the second or the third to the one opposite it would cut them anew.
struct quad_neighbours {
    int halves[4]; // of the first one, then of the other
    int ring[6];
};

// The quadrangles on both sides of a side from a corner to the opposite one.
static void cut_ring(const quad_neighbours &quads, int from, int (&first)[4], int (&second)[4])
{
    for (int i = 0; i < 4; i++) {
        first[i] = quads.ring[(from + i) % 6];
        second[i] = quads.ring[(from + 3 + i) % 6];
    }
}

// The quadrangles on both sides of an edge; false when there aren't two that may change.
static bool find_neighbours(const mesh2d &mesh, int t, int k, quad_neighbours &quads)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int n = triangle.neighbours[k], other = partner(mesh.triangles[n]);
    if (k == partner_edge(triangle) || triangle.kinds[k] || !other || !in_domain(mesh, mesh.triangles[n]) ||
        !may_dissolve(mesh, t) || !may_dissolve(mesh, n))
        return false;
    const int from = triangle.vertices[next_corner(k)], to = triangle.vertices[previous_corner(k)];
    int first[4], second[4];
    mesh2d_pair_corners_from(mesh, t, partner_edge(triangle), to, first);
    mesh2d_pair_corners_from(mesh, n, partner_edge(mesh.triangles[n]), from, second);
    quads = {{t, partner(triangle), n, other}, {to, first[1], first[2], from, second[1], second[2]}};
    for (int i = 0; i < 6; i++)
        if (std::find(quads.ring, quads.ring + i, quads.ring[i]) != quads.ring + i)
            return false; // they share two sides
    return true;
}

// Pairs those two of the four triangles that make up a quadrangle.
static int join_halves(mesh2d &mesh, const int (&halves)[4], const int (&corners)[4])
{
    const auto belongs = [&](int t) {
        const int *v = mesh.triangles[t].vertices;
        return std::all_of(v, v + 3, [&](int p) { return std::find(corners, corners + 4, p) != corners + 4; });
    };
    const int *t = std::find_if(halves, halves + 4, belongs), *n = std::find_if(t + 1, halves + 4, belongs);
    mesh2d_pair(mesh, *t, edge_towards(mesh.triangles[*t], *n));
    bool done;
    return draw_diagonal_to(mesh, *t, corners[lack_in_plane(mesh, corners, 0) > 0 ? 1 : 0], done);
}

// Lets the common side of two quadrangles run from another corner: diagonals that end there make it a swap.
static int turn_common_side(mesh2d &mesh, const quad_neighbours &quads, int from, bool &turned)
{
    TRY(draw_diagonal_to(mesh, quads.halves[0], quads.ring[from], turned));
    if (turned)
        TRY(draw_diagonal_to(mesh, quads.halves[2], quads.ring[from + 3], turned));
    if (!turned)
        return status_ok;
    const auto has_side = [&](int t) {
        return corner_of(mesh.triangles[t], quads.ring[0]) >= 0 && corner_of(mesh.triangles[t], quads.ring[3]) >= 0;
    };
    const int t = quads.halves[has_side(quads.halves[0]) ? 0 : 1];
    const mesh2d_triangle &triangle = mesh.triangles[t];
    TRY(flip_edge(mesh, t, third_corner(corner_of(triangle, quads.ring[0]), corner_of(triangle, quads.ring[3])),
                  turned));
    if (!turned)
        return status_ok;
    for (const int half : quads.halves)
        mesh2d_unpair(mesh, half);
    int first[4], second[4];
    cut_ring(quads, from, first, second);
    TRY(join_halves(mesh, quads.halves, first));
    return join_halves(mesh, quads.halves, second);
}

// Turns the side between a quadrangle and a neighbour by which their corners gain most.
static int turn_side(untangling &u, int t, bool &turned)
{
    mesh2d &mesh = u.mesh;
    const auto look_at_cut = [&](const quad_neighbours &quads, int from) {
        spatial_element elements[2];
        elements[0].count = elements[1].count = 4;
        cut_ring(quads, from, elements[0].corners, elements[1].corners);
        u.around.clear();
        for (spatial_element &element : elements)
            if ((from && lack_in_plane(mesh, element) > 0) || !place_corners(mesh, element) ||
                u.around.append(element) != status_ok)
                return false;
        return true;
    };
    quad_neighbours quads, best_quads;
    int best_from = 0;
    double most = least_gain;
    for (const int half : {t, partner(mesh.triangles[t])})
        for (int k = 0; k < 3; k++) {
            if (!find_neighbours(mesh, half, k, quads) || !look_at_cut(quads, 0))
                continue;
            const soundness before = judge(u);
            for (const int from : {1, 2}) {
                const double gain = look_at_cut(quads, from) ? 1 - lacking_area(u, before.least) / before.lack : 0;
                if (gain > most) {
                    most = gain;
                    best_quads = quads;
                    best_from = from;
                }
            }
        }
    turned = false;
    return best_from > 0 ? turn_common_side(mesh, best_quads, best_from, turned) : status_ok;
}

// ---- New vertices ----

// Puts a vertex into the middle of the edge of a free triangle where that unfolds most, half of the two triangles there
// at least: near a pole, where few elements go round, there is no other vertex to turn to.
static int halve_edge(untangling &u, int t, bool &halved)
{
    mesh2d &mesh = u.mesh;
    int best = -1;
    double least = 0;
    vec2 middle;
    vec3 xyz;
    halved = false;
    for (int k = 0; k < 3 && is_swappable(mesh, t); k++) {
        const int n = mesh.triangles[t].neighbours[k];
        if (!n || mesh.triangles[t].kinds[k] || !is_swappable(mesh, n))
            continue;
        int c[4]; // the edge runs from c[1] to c[3]
        mesh2d_pair_corners(mesh, t, k, c);
        spatial_element before[2] = {{3, {c[0], c[1], c[3]}}, {3, {c[1], c[2], c[3]}}};
        const vec2 uv = 0.5 * (mesh.points[c[1]].uv + mesh.points[c[3]].uv);
        vec3 at, normal;
        if (!place_corners(mesh, before[0]) || !place_corners(mesh, before[1]) || before[0].is_nothing ||
            before[1].is_nothing || !look_at(mesh, uv, at, normal))
            continue;
        double worst = 1;
        for (const int end : {c[1], c[3]}) {
            spatial_element half = before[0];
            const int at_end = std::find(half.corners, half.corners + 3, end) - half.corners;
            half.places[at_end] = at;
            half.normals[at_end] = normal;
            worst = std::min(worst, worst_sine(half));
        }
        if (worst > least) {
            least = worst;
            best = k;
            middle = uv;
            xyz = at;
        }
    }
    if (best < 0)
        return status_ok;
    mesh2d_insert_workspace workspace;
    TRY(mesh2d_insert_workspace_init(workspace));
    TRY(mesh2d_add_point(mesh, middle, xyz, workspace.point));
    workspace.stamp = mesh2d_next_visit_stamp(mesh);
    for (const int half : {t, mesh.triangles[t].neighbours[best]}) {
        mesh.triangles[half].stamp = workspace.stamp;
        TRY(workspace.cavity.append(half));
    }
    TRY(mesh2d_delaunay_fill(mesh, workspace));
    mesh.points[workspace.point].flags |= mesh2d_point_inserted;
    halved = true;
    return status_ok;
}

// ---- Driver ----

// Helps one element; changed tells whether anything did.
static int mend_element(untangling &u, int t, bool &changed)
{
    mesh2d &mesh = u.mesh;
    TRY(swap_edge(u, t, changed));
    if (changed && !is_bad(u, t))
        return status_ok;
    int corners[4];
    const int count = find_corners(mesh, t, corners);
    const bool folded = is_folded(u, t);
    for (int k = 0; k < count; k++) {
        bool moved = false;
        if (mesh2d_is_movable(mesh.points[corners[k]]) && (folded || mesh.point_stamps[corners[k]] != u.round))
            (void)improve_vertex(u, corners[k], moved); // what fails stays where it is
        mesh.point_stamps[corners[k]] = moved ? 0 : u.round;
        changed |= moved;
    }
    if (count == 4 && is_folded(u, t)) {
        bool turned;
        TRY(turn_side(u, t, turned));
        changed |= turned;
    }
    if (count == 4 || !mesh.midpoints.heads.empty() || !is_bad(u, t))
        return status_ok;
    bool halved = false;
    TRY(halve_edge(u, t, halved));
    changed |= halved;
    return status_ok;
}

int mesh2d_untangle(mesh2d &mesh, double least_quad_sine)
{
    if (!mesh.eval.surface)
        return status_ok;
    TRY(mesh2d_build_neighbours(mesh));
    untangling u{mesh, least_quad_sine};
    buffer<int> bad, next; // elements of this round and the next one: a change may help others beside it
    TRY(find_bad(u, bad));
    for (int round = 0; round < most_rounds && !bad.empty(); round++) {
        const int stamp = mesh2d_next_visit_stamp(mesh);
        next.clear();
        const auto queue = [&](int t) {
            if (!t || mesh.triangles[t].stamp == stamp)
                return status_ok;
            mesh.triangles[t].stamp = stamp;
            return next.append(t);
        };
        u.squared = round % 2;
        TRY(mesh2d_next_point_stamp(mesh, u.round));
        for (const int t : bad) {
            bool changed = false;
            if (!is_bad(u, t))
                continue;
            TRY(mend_element(u, t, changed));
            if (changed || (!u.squared && is_folded(u, t))) // else it is tried once more, in the other way
                TRY(queue(t));
            if (!changed)
                continue;
            for (const int n : mesh.triangles[t].neighbours) {
                TRY(queue(n));
                for (const int beyond : mesh.triangles[n].neighbours)
                    TRY(queue(beyond));
            }
        }
        bad.swap(next);
    }
    return status_ok;
}
