// What is sound in the parameter plane may be folded over in space: beside a boundary that bends within the surface,
// near a singular place, or where few elements go round a thin part. And smoothing towards equal lengths may leave a
// corner of a quadrangle near a half turn. Such elements are few; their free vertices are moved about, one by one or
// side by side, until the elements around are as good as they get, and edges and sides turned that no move helps.
#include "facemesh/in_space/untangle.h"

#include "facemesh/in_space/spatial_element.h"
#include "facemesh/metric_length.h"
#include "facemesh/quadrangles/quad_sides.h"
#include "facemesh/triangles/delaunay.h"

#include <algorithm>

constexpr double good_sine = 0.4;        // with which a search is content
constexpr double square_sine = 0.77;     // of corners up to 130 degrees, which quadrangles alone may have
constexpr double even_sine = 0.92;       // 113 degrees: layers squeeze what they push ahead, which is to spread evenly
constexpr double sharp_sine = 0.2;       // 12 degrees: such corners may need two vertices to move at once
constexpr double overturned_sine = -0.1; // 186 degrees: up to there a corner is as good as flat, and no fold
constexpr double least_gain = 1e-3;
constexpr double least_shape_gain = 0.01;
constexpr double least_corner = 0.05;          // area that a corner turned over is to get, over that of an element
constexpr double least_area_left = 0.7;        // of what the elements around a vertex cover, after its move
constexpr double steps[] = {0.5, 0.2, 0.05};   // of the way to a neighbour
constexpr double side_steps[] = {1, 0.5, 0.2}; // the same of both ends of a side
constexpr double least_distance = 0.3;  // of a new place from the neighbours, over that of the nearest one before
constexpr double least_side = 0.05;     // that moves among sound elements leave, over the size of these
constexpr int most_rounds = 20;         // over the elements that are bad: each may have to wait for the next one
constexpr int most_moves = 10;          // of one vertex
constexpr int largest_ball = 12;        // of triangles: a vertex among more has none to do with one element
constexpr double suspicious_bend = 0.5; // cosine of the normals across an edge

namespace
{

struct untangling {
    mesh2d &mesh;
    double least_quad_sine;
    bool by_shape = false; // whether sound elements are to become squares, or only their worst corner counts
    int round = 0;         // stamp of the vertices that this one couldn't help
    bool squared = false;  // how lacks add up: each way finds out of places where the other one is stuck
    buffer<int> ball{};
    buffer<spatial_element> around{}; // the vertex at hand
    buffer<int> neighbours{};         // the other corners of these
    buffer<spatial_normal> normals{}; // of every vertex
    int moves = 0;                    // done so far
    buffer<int> last_moves{};         // of every vertex: the last one that changed an element around it
    ordered_pair_map stuck_sides{};   // the moves done when a side was tried in vain
    bool changed = false;             // anything
};

} // namespace

// Makes room for what is known of every vertex.
static int make_notes(untangling &u)
{
    TRY(u.normals.resize(u.mesh.points.count));
    return u.last_moves.resize(u.mesh.points.count);
}

// ---- Search ----

// Whether an element may need help, without a look at the surface.
static bool is_suspect(mesh2d &mesh, int t, double least_quad_sine)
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
    spatial_measure measure;
    spatial_corners(mesh, t, c);
    if (!spatial_find_measure(mesh, c, 4, measure))
        return false;
    for (int k = 0; k < 4; k++) {
        const vec3 &at = mesh.points[c[k]].xyz;
        const vec3 next = mesh.points[c[(k + 1) % 4]].xyz - at, previous = mesh.points[c[(k + 3) % 4]].xyz - at;
        const vec3 corner = cross(next, previous);
        const double sides2 = measure.length2(next) * measure.length2(previous);
        if (measure.area2(corner) <= least_quad_sine * least_quad_sine * sides2 || dot(corner, own) <= 0)
            return true;
    }
    return false;
}

static bool is_bad(untangling &u, int t)
{
    spatial_element element;
    if (!in_domain(u.mesh, u.mesh.triangles[t]) || is_pinned(u.mesh, t))
        return false;
    return spatial_make(u.mesh, u.normals, t, element) &&
           spatial_worst_sine(element) < (element.count == 4 ? u.least_quad_sine : 0);
}

static bool has_corner_below(untangling &u, int t, double sine)
{
    spatial_element element;
    return spatial_make(u.mesh, u.normals, t, element) && spatial_worst_sine(element) < sine;
}

static bool is_folded(untangling &u, int t)
{
    return has_corner_below(u, t, 0);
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
        if (!spatial_make(u.mesh, u.normals, t, element))
            return status_ok;
        TRY(u.around.append(element));
    }
    movable = !u.around.empty();
    return status_ok;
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

// The metric length of the longest side from a vertex, thought to be at uv; infinite where the CAD gives no answer.
// Where sizes differ only those sides count that are longer than now: one that leaves a zone of small sizes must not
// lend its length to those inside.
static double longest_side(untangling &u, int p, const vec2 &uv)
{
    mesh2d &mesh = u.mesh;
    double longest = 0;
    mesh2d_size size, size_now, other_size;
    if (mesh2d_metric_at_uv(mesh, mesh.eval, uv, nullptr, size) != status_ok ||
        mesh2d_vertex_size(mesh, p, size_now) != status_ok)
        return INFINITY;
    for (const spatial_element &element : u.around)
        for (int k = 0; k < element.count; k++)
            if (element.corners[k] == p)
                for (const int side : {1, element.count - 1}) {
                    const int other = (k + side) % element.count, end = element.corners[other];
                    double length, now = 0;
                    if (mesh2d_vertex_size(mesh, end, other_size) != status_ok ||
                        mesh2d_length_3d(mesh, element.places[k], size, element.places[other], other_size, length) !=
                            status_ok ||
                        (mesh.flags & mesh2d_uneven &&
                         mesh2d_length_3d(mesh, mesh.points[p].xyz, size_now, mesh.points[end].xyz, other_size, now) !=
                             status_ok))
                        return INFINITY;
                    if (length > now)
                        longest = std::max(longest, length);
                }
    return longest;
}

// How much area an element lacks in the plane to be sound there, cut as it is best.
static double lacking_area_in_plane(const mesh2d &mesh, const spatial_element &element)
{
    const int *c = element.corners;
    if (element.count == 3)
        return mesh2d_lacking_area(mesh, c[0], c[1], c[2]);
    const double lack = mesh2d_lacking_area(mesh, c, 1); // on the diagonal that it has
    return lack > 0 ? std::min(lack, mesh2d_lacking_area(mesh, c, 0)) : 0;
}

// The same of all elements at hand, or of the first ones that pass a limit.
static double lack_of_plane(const untangling &u, double limit = INFINITY)
{
    double sum = 0;
    for (int i = 0; i < u.around.count && sum <= limit; i++)
        sum += lacking_area_in_plane(u.mesh, u.around[i]);
    return sum;
}

// Whether the elements around a vertex are sound in the plane when it moves, or nearer to it than before.
static bool keeps_plane(untangling &u, int p, const vec2 &uv)
{
    if (!mesh2d_point_in_box(u.mesh, uv))
        return false;
    vec2 &at = u.mesh.points[p].uv;
    const vec2 before = std::exchange(at, uv);
    const double after = lack_of_plane(u);
    at = before;
    return after == 0 || after <= lack_of_plane(u);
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
        if (mesh2d_lacking_area(u.mesh, c, 1) > mesh2d_lacking_area(u.mesh, c, 0))
            TRY(mesh2d_draw_diagonal_to(u.mesh, t, c[0], done));
    }
    return status_ok;
}

// How sound the elements around a vertex are.
struct soundness {
    double least;          // area that their corners are to have while one is turned over
    double lack;           // of it, 0 when none is turned over
    double worst;          // sine of a corner
    double distortion = 0; // while that counts in place of the worst corner
};

static soundness judge(untangling &u)
{
    const auto worst = std::min_element(u.around.begin(), u.around.end(), [](const auto &a, const auto &b) {
        return spatial_worst_sine(a) < spatial_worst_sine(b);
    });
    std::swap(*worst, u.around[0]); // it tells most often that a move doesn't help
    soundness found = {0, 0, spatial_worst_sine(u.around[0])};
    if (found.worst < 0) {
        found.least = least_corner * std::fabs(spatial_covered_area(u.around)) / u.around.count;
        found.lack = spatial_lacking_area(u.around, found.least, u.squared);
    }
    if (u.by_shape)
        found.distortion = spatial_distortion(u.around);
    return found;
}

// Whether the elements have become sounder, which they are then held to. While a corner is turned over the worst one
// doesn't count: an element with two of them gets worse when the first one turns back.
static bool gains(const untangling &u, soundness &best)
{
    if (u.by_shape) {
        const double limit = (1 - least_shape_gain) * best.distortion, distorted = spatial_distortion(u.around, limit);
        if (!(distorted < limit))
            return false;
        best.distortion = distorted;
        return true;
    }
    if (best.lack > 0) {
        const double lack = spatial_lacking_area(u.around, best.least, u.squared);
        if (!(lack < (1 - least_gain) * best.lack))
            return false;
        best.lack = lack;
        best.worst = spatial_worst_sine(u.around);
        return true;
    }
    const double worst = spatial_worst_sine(u.around, best.worst + least_gain);
    if (worst <= best.worst + least_gain)
        return false;
    best.worst = worst;
    return true;
}

// Places a vertex tentatively, in the elements at hand alone.
static void place_vertex(untangling &u, int p, const vec3 &xyz, const vec3 &normal)
{
    for (spatial_element &element : u.around)
        for (int k = 0; k < element.count; k++)
            if (element.corners[k] == p) {
                element.places[k] = xyz;
                element.normals[k] = normal;
            }
}

// Notes that the elements at hand have changed.
static void note_move(untangling &u)
{
    u.moves++;
    for (const spatial_element &element : u.around)
        for (int k = 0; k < element.count; k++)
            u.last_moves[element.corners[k]] = u.moves;
}

static int find_neighbours(untangling &u, int p)
{
    u.neighbours.clear();
    for (const spatial_element &element : u.around)
        for (int k = 0; k < element.count; k++)
            if (const int v = element.corners[k];
                v != p && std::find(u.neighbours.begin(), u.neighbours.end(), v) == u.neighbours.end())
                TRY(u.neighbours.append(v));
    return status_ok;
}

// Tries steps towards the neighbours and away from them as long as they help. Among sound elements these lie all
// around, and the steps towards them do.
static int improve_vertex(untangling &u, int p, bool &moved)
{
    mesh2d &mesh = u.mesh;
    bool movable;
    moved = false;
    TRY(gather(u, p, movable));
    if (!movable)
        return status_ok;
    vec2 uv = mesh.points[p].uv;
    const double area = spatial_covered_area(u.around);
    soundness best = judge(u);
    const double nearest_before2 = nearest2(u.around, p, mesh.points[p].xyz);
    double room2 = least_distance * least_distance * nearest_before2, longest = INFINITY;
    if (best.worst >= 0) // only to unfold an element may many moves bring two vertices together
        room2 = std::max(room2, std::min(nearest_before2, least_side * least_side * area / u.around.count));
    if (best.worst >= 0 && (u.by_shape || mesh.flags & mesh2d_uneven)) // a shape has no size
        longest = std::max(1.0, longest_side(u, p, uv));
    const auto try_place = [&](const vec2 &at) {
        vec3 xyz, normal, old_xyz, old_normal;
        if (!keeps_plane(u, p, at) || !spatial_look_at(mesh, at, xyz, normal) || nearest2(u.around, p, xyz) < room2)
            return false;
        for (const spatial_element &element : u.around)
            for (int k = 0; k < element.count; k++)
                if (element.corners[k] == p) {
                    old_xyz = element.places[k];
                    old_normal = element.normals[k];
                }
        const soundness before = best;
        place_vertex(u, p, xyz, normal);
        if (!gains(u, best) || (longest < INFINITY && longest_side(u, p, at) > longest)) {
            best = before;
            place_vertex(u, p, old_xyz, old_normal);
            return false;
        }
        uv = at;
        return true;
    };
    TRY(find_neighbours(u, p));
    bool better = true;
    for (int move = 0; move < most_moves && better && (u.by_shape || best.worst < good_sine); move++) {
        better = false;
        for (const double step : steps)
            for (int i = 0; i < u.neighbours.count && !better; i++) {
                const vec2 way = step * (mesh.points[u.neighbours[i]].uv - uv);
                better = try_place(uv + way) || (!(u.by_shape && best.worst >= 0) && try_place(uv - way));
            }
        moved |= better;
    }
    // A vertex of a coarse mesh must not fall onto its neighbours, where the body would vanish.
    moved = moved && spatial_covered_area(u.around) > least_area_left * area;
    if (!moved)
        return status_ok;
    TRY(mesh2d_place_vertex(mesh, p, uv));
    note_move(u);
    for (int t : u.ball)
        mesh2d_triangle_changed(mesh, t);
    return mend_diagonals(u);
}

// Gathers the elements around both ends of a side.
static int gather_side(untangling &u, const int (&ends)[2], bool &movable)
{
    buffer<spatial_element> around;
    buffer<int> ball;
    TRY(gather(u, ends[0], movable));
    if (!movable)
        return status_ok;
    around.swap(u.around);
    ball.swap(u.ball);
    TRY(gather(u, ends[1], movable));
    for (const spatial_element &e : around)
        if (std::find(e.corners, e.corners + e.count, ends[1]) == e.corners + e.count)
            TRY(u.around.append(e));
    for (const int t : ball)
        TRY(u.ball.append(t));
    return status_ok;
}

// Moves both ends of a side by the same way, the one by which the corners around gain most: a quadrangle beyond the
// chord of a boundary edge doesn't get back over it one vertex after the other.
static int move_side(untangling &u, const int (&ends)[2], bool &moved)
{
    mesh2d &mesh = u.mesh;
    bool movable;
    moved = false;
    const int *tried = hash_value(u.stuck_sides, {ends[0], ends[1]});
    if (tried && *tried >= std::max(u.last_moves[ends[0]], u.last_moves[ends[1]]))
        return status_ok;
    TRY(gather_side(u, ends, movable));
    if (!movable)
        return status_ok;
    vec2 from[2];
    double room2[2], longest = INFINITY;
    for (int i = 0; i < 2; i++) {
        from[i] = mesh.points[ends[i]].uv;
        room2[i] = least_distance * least_distance * nearest2(u.around, ends[i], mesh.points[ends[i]].xyz);
    }
    const soundness before = judge(u);
    const double plane_before = lack_of_plane(u);
    const auto stand = [&](const vec2 &way) { // false where there is no room; the plane tells it without the surface
        for (int i = 0; i < 2; i++) {
            mesh.points[ends[i]].uv = from[i] + way;
            if (!mesh2d_point_in_box(mesh, from[i] + way))
                return false;
        }
        if (lack_of_plane(u, plane_before) > plane_before)
            return false;
        vec3 xyz[2], normal;
        for (int i = 0; i < 2; i++) {
            if (!spatial_look_at(mesh, from[i] + way, xyz[i], normal))
                return false;
            place_vertex(u, ends[i], xyz[i], normal);
        }
        return nearest2(u.around, ends[0], xyz[0]) >= room2[0] && nearest2(u.around, ends[1], xyz[1]) >= room2[1];
    };
    const auto longest_beside = [&](const vec2 &way) {
        return std::max(longest_side(u, ends[0], from[0] + way), longest_side(u, ends[1], from[1] + way));
    };
    if (before.worst >= 0)
        longest = std::max(1.0, longest_beside({}));
    const bool folded = before.lack > 0;
    double least = folded ? (1 - least_gain) * before.lack : (1 - least_shape_gain) * before.distortion;
    vec2 best;
    const auto try_way = [&](const vec2 &way) {
        if (!stand(way))
            return;
        if (const double left =
                folded ? spatial_lacking_area(u.around, before.least, u.squared) : spatial_distortion(u.around, least);
            left < least && (longest == INFINITY || longest_beside(way) <= longest)) {
            least = left;
            best = way;
            moved = true;
        }
    };
    TRY(find_neighbours(u, ends[0]));
    for (const double step : side_steps)
        for (const int towards : u.neighbours)
            if (towards != ends[1]) {
                const vec2 way = step * (mesh.points[towards].uv - from[0]);
                try_way(way);
                try_way(-way);
            }
    for (int i = 0; i < 2; i++) {
        mesh.points[ends[i]].uv = from[i];
        if (moved)
            TRY(mesh2d_place_vertex(mesh, ends[i], from[i] + best));
    }
    if (!moved) // in the other way, how lacks add up, a folded one may
        return folded ? status_ok : hash_stored(hash_set(u.stuck_sides, {ends[0], ends[1]}, u.moves));
    note_move(u);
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

static double worst_of_triangle(untangling &u, int a, int b, int c)
{
    spatial_element element{3, {a, b, c}};
    return spatial_place_corners(u.mesh, u.normals, element) ? spatial_worst_sine(element) : -1;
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
        if (spatial_is_nothing(mesh, first) || spatial_is_nothing(mesh, second) ||
            !(signed_area(mesh, c[0], c[1], c[2]) > mesh2d_sound_area) ||
            !(signed_area(mesh, c[0], c[2], c[3]) > mesh2d_sound_area) || is_turned_over(mesh, c[0], c[1], c[2]) ||
            is_turned_over(mesh, c[0], c[2], c[3]))
            continue;
        const double before = std::min(worst_of_triangle(u, c[0], c[1], c[3]), worst_of_triangle(u, c[1], c[2], c[3]));
        const double after = std::min(worst_of_triangle(u, c[0], c[1], c[2]), worst_of_triangle(u, c[0], c[2], c[3]));
        if (after - before > most) {
            most = after - before;
            best = k;
        }
    }
    swapped = best >= 0;
    return swapped ? mesh2d_flip_edge(mesh, t, best) : status_ok;
}

// ---- Sides between quadrangles ----

// Turns the side between a quadrangle and a neighbour by which their corners gain most.
static int turn_side(untangling &u, int t, bool &turned)
{
    mesh2d &mesh = u.mesh;
    const auto look_at_cut = [&](const quad_neighbours &quads, int from) {
        spatial_element elements[2];
        elements[0].count = elements[1].count = 4;
        mesh2d_cut_ring(quads, from, elements[0].corners, elements[1].corners);
        u.around.clear();
        for (spatial_element &element : elements)
            if ((from && lacking_area_in_plane(mesh, element) > 0) ||
                !spatial_place_corners(u.mesh, u.normals, element) || u.around.append(element) != status_ok)
                return false;
        return true;
    };
    quad_neighbours quads, best_quads;
    int best_from = 0;
    double most = least_gain;
    for (const int half : {t, partner(mesh.triangles[t])})
        for (int k = 0; k < 3; k++) {
            if (!mesh2d_find_quad_neighbours(mesh, half, k, quads) || !look_at_cut(quads, 0))
                continue;
            const soundness before = judge(u);
            for (const int from : {1, 2}) {
                const double gain = look_at_cut(quads, from)
                                        ? 1 - spatial_lacking_area(u.around, before.least, u.squared) / before.lack
                                        : 0;
                if (gain > most) {
                    most = gain;
                    best_quads = quads;
                    best_from = from;
                }
            }
        }
    turned = false;
    return best_from > 0 ? mesh2d_turn_common_side(mesh, best_quads, best_from, turned) : status_ok;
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
        if (!spatial_place_corners(u.mesh, u.normals, before[0]) ||
            !spatial_place_corners(u.mesh, u.normals, before[1]) || before[0].is_nothing || before[1].is_nothing ||
            !spatial_look_at(mesh, uv, at, normal))
            continue;
        double worst = 1;
        for (const int end : {c[1], c[3]}) {
            spatial_element half = before[0];
            const int at_end = std::find(half.corners, half.corners + 3, end) - half.corners;
            half.places[at_end] = at;
            half.normals[at_end] = normal;
            worst = std::min(worst, spatial_worst_sine(half));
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
    TRY(mesh2d_find_cavity_sides(mesh, workspace));
    TRY(mesh2d_delaunay_fill(mesh, workspace));
    mesh.points[workspace.point].flags |= mesh2d_point_inserted;
    TRY(make_notes(u));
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
    const int count = spatial_corners(mesh, t, corners);
    const bool folded = is_folded(u, t);
    for (int k = 0; k < count; k++) {
        bool moved = false;
        if (mesh2d_is_movable(mesh.points[corners[k]]) && (folded || mesh.point_stamps[corners[k]] != u.round))
            (void)improve_vertex(u, corners[k], moved); // what fails stays where it is
        mesh.point_stamps[corners[k]] = moved ? 0 : u.round;
        changed |= moved;
    }
    const double sharp = u.by_shape ? sharp_sine : 0;
    bool is_sharp = count == 4 && has_corner_below(u, t, sharp);
    for (int k = 0; k < 4 && is_sharp; k++) {
        const int ends[2] = {corners[k], corners[(k + 1) % 4]};
        bool moved = false;
        if (mesh2d_is_movable(mesh.points[ends[0]]) && mesh2d_is_movable(mesh.points[ends[1]]))
            (void)move_side(u, ends, moved);
        if (moved)
            is_sharp = has_corner_below(u, t, sharp);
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

static int mend_elements(untangling &u)
{
    mesh2d &mesh = u.mesh;
    if (!mesh.eval.surface)
        return status_ok;
    TRY(mesh2d_build_neighbours(mesh));
    TRY(make_notes(u));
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
            u.changed = true;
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

int mesh2d_untangle(mesh2d &mesh, double least_quad_sine, bool *changed)
{
    untangling u{mesh, least_quad_sine};
    const int status = mend_elements(u);
    if (changed)
        *changed = u.changed;
    return status;
}

int mesh2d_open_blunt_corners(mesh2d &mesh)
{
    untangling u{mesh, mesh.layers ? even_sine : square_sine, true};
    return mend_elements(u);
}

int mesh2d_count_folded(mesh2d &mesh, int &count)
{
    untangling u{mesh, overturned_sine};
    buffer<int> folded;
    if (mesh.eval.surface) {
        TRY(mesh2d_build_neighbours(mesh));
        TRY(make_notes(u));
        TRY(find_bad(u, folded));
    }
    count = folded.count;
    return status_ok;
}
