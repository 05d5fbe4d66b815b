// Triangle optimisation: diagonals are swapped for shape and for closeness to the surface, free vertices relax towards
// unit metric length from their neighbours. Change stamps confine every sweep to what the one before touched.
#include "facemesh/optimise.h"

#include "facemesh/metric_length.h"
#include "facemesh/poles.h"
#include "facemesh/quality.h"

#include <algorithm>
#include <cmath>

constexpr double quality_margin = 3; // over the anisotropic ratio: shapes that are good enough
constexpr double gain_factor = 1.001;
constexpr double chordal_factor = 1.001;
constexpr double area_guard = 1e-8;
constexpr int swap_pass_limit = 300;
constexpr int few_iterations = 3; // of the smoothing; many when sizes are bounds
constexpr int many_iterations = 50;
constexpr int counters_back = 3; // from which the second round starts

constexpr double folded = -0.3;           // dot of the normals across an edge
constexpr double kept_length_error = 0.4; // from which an edge gives way to one from a degenerate edge
constexpr double flat_tolerance = 0.05;   // of the dot of the normals
constexpr double strict_flat_tolerance = 1e-9;
constexpr double longest_for_closeness = 1.5; // metric length of an edge that is there for closeness to the surface
constexpr double better_length = 0.8;         // length error of an edge that is kept, over that of the other diagonal
constexpr double far_worse = 5;               // quality that is given up for any that much better

// How much worse a shape may become for an edge that lies closer to the surface.
constexpr struct {
    double closer2; // least squared deviation before / after
    double quality; // least quality before / after
} trades[] = {{4, 0.6}, {16, 0.3}, {100, 0.12}};

constexpr double fair_ratio = 1.1; // metric lengths from its inverse to it are right
constexpr double relaxation = 0.4;
constexpr double small_move = 0.01; // against the distance to the nearest neighbour
constexpr double small_quad_move = 0.001;
constexpr double quad_quality_growth = 5;
constexpr double sqrt2 = 1.4142135623730951;

// ---- Swaps ----

// The triangles t and n of an edge, as they are or as a swap would make them.
struct swap_triangles {
    double qualities[2];
    vec3 normals[2];
    bool has_normal[2];

    double worst_quality() const { return std::max(qualities[0], qualities[1]); }
    int normal_count() const { return has_normal[0] + has_normal[1]; }
    // The dot product of the normals, 1 when one of them is missing.
    double agreement() const { return normal_count() == 2 ? dot(normals[0], normals[1]) : 1; }
};

static double cached_quality(mesh2d &mesh, int t, int p, int q, int r)
{
    double &kept = mesh.shapes[t].quality;
    if (kept == 0)
        kept = mesh2d_triangle_quality(mesh, p, q, r);
    return kept;
}

static bool cached_normal(mesh2d &mesh, int t, int p, int q, int r, vec3 &normal)
{
    mesh2d_shape &shape = mesh.shapes[t];
    if (!shape.normal_valid)
        shape.normal_valid = mesh2d_triangle_normal(mesh, p, q, r, shape.normal) != 0;
    normal = shape.normal;
    return shape.normal_valid != 0;
}

static swap_triangles triangles_before(mesh2d &mesh, const mesh2d_swap_corners &s)
{
    swap_triangles before;
    before.qualities[0] = cached_quality(mesh, s.t, s.a, s.b, s.c);
    before.qualities[1] = cached_quality(mesh, s.n, s.b, s.d, s.c);
    before.has_normal[0] = cached_normal(mesh, s.t, s.a, s.b, s.c, before.normals[0]);
    before.has_normal[1] = cached_normal(mesh, s.n, s.b, s.d, s.c, before.normals[1]);
    return before;
}

static swap_triangles triangles_after(const mesh2d &mesh, const mesh2d_swap_corners &s)
{
    swap_triangles after;
    after.qualities[0] = mesh2d_triangle_quality(mesh, s.a, s.d, s.c);
    after.qualities[1] = mesh2d_triangle_quality(mesh, s.a, s.b, s.d);
    after.has_normal[0] = mesh2d_triangle_normal(mesh, s.a, s.d, s.c, after.normals[0]);
    after.has_normal[1] = mesh2d_triangle_normal(mesh, s.a, s.b, s.d, after.normals[1]);
    return after;
}

// Whether the new triangles are sound in the plane, and the new edge no longer than the largest size.
static bool is_sound(const mesh2d &mesh, const mesh2d_swap_corners &s, double area_tolerance)
{
    const mesh2d_point &a = mesh.points[s.a], &b = mesh.points[s.b], &c = mesh.points[s.c], &d = mesh.points[s.d];
    if (mesh.max_size != 0) {
        const double after = length2(d.xyz - a.xyz);
        if (after > mesh.max_size2 && length2(c.xyz - b.xyz) < after)
            return false;
    }
    const double smallest = std::min(signed_area(a.uv, d.uv, c.uv), signed_area(a.uv, b.uv, d.uv));
    if (smallest < area_tolerance && smallest < std::min(signed_area(b.uv, d.uv, c.uv), signed_area(a.uv, b.uv, c.uv)))
        return false;
    return !is_turned_over(mesh, s.a, s.d, s.c) && !is_turned_over(mesh, s.a, s.b, s.d);
}

static int metric_length(mesh2d &mesh, int p, int q, double &length)
{
    TRY(mesh2d_keep_vertex_size(mesh, p));
    TRY(mesh2d_keep_vertex_size(mesh, q));
    return mesh2d_length_3d(mesh, mesh.points[p].xyz, mesh.sizes[p], mesh.points[q].xyz, mesh.sizes[q], length);
}

// Where the surface is curved a swap must pay in shape or in closeness to it, and not cost too much of the other.
// lengthens tells of a new edge far longer than wanted.
static int gains_on_curved_surface(mesh2d &mesh, const mesh2d_swap_corners &s, const mesh2d_swap_criteria &criteria,
                                   const swap_triangles &old, double new_quality, bool lengthens, bool &gains)
{
    const double old_quality = old.worst_quality();
    double before = 1, after = 1; // squared deviations
    const int flags = mesh.points[s.a].flags | mesh.points[s.b].flags | mesh.points[s.c].flags | mesh.points[s.d].flags;
    if (!(flags & mesh2d_point_tight)) {
        TRY(mesh2d_chordal_deviation2(mesh, s.b, s.c, before));
        TRY(mesh2d_chordal_deviation2(mesh, s.a, s.d, after));
    }
    const double factor2 = criteria.chordal_factor * criteria.chordal_factor;
    if (old_quality <= criteria.gain_factor * new_quality) {
        if (before < factor2 * after || lengthens) {
            gains = false;
            return status_ok;
        }
    } else if (factor2 * after < before) {
        gains = true;
        return status_ok;
    }
    const double good = criteria.acceptable_quality;
    const bool was_good = good != 0 && old.qualities[0] < good && old.qualities[1] < good;
    gains = !was_good && old_quality > far_worse * new_quality;
    for (const auto &trade : trades)
        gains |= new_quality <= good && before > trade.closer2 * after && old_quality > trade.quality * new_quality;
    return status_ok;
}

static int swap_gains(mesh2d &mesh, const mesh2d_swap_corners &s, const mesh2d_swap_criteria &criteria,
                      const swap_triangles &old, const swap_triangles &made, bool &gains)
{
    gains = false;
    const double old_agreement = old.agreement(), new_agreement = made.agreement();
    if (made.normal_count() < old.normal_count() || (new_agreement < folded && new_agreement < old_agreement))
        return status_ok;
    double old_length, new_length;
    TRY(metric_length(mesh, s.b, s.c, old_length));
    TRY(metric_length(mesh, s.a, s.d, new_length));
    const double old_error = std::fabs(old_length - 1), new_error = std::fabs(new_length - 1);

    // An edge from the end of a degenerate one is made for its length alone, and never taken away.
    const auto is_degenerate = [&](int p) { return (mesh.points[p].flags & mesh2d_point_degenerate) != 0; };
    if (is_degenerate(s.a) || is_degenerate(s.d)) {
        gains = !(old_error < kept_length_error);
        return status_ok;
    }
    if (is_degenerate(s.b) || is_degenerate(s.c))
        return status_ok;

    const double tolerance = mesh.respect_chordal_error != 0 ? strict_flat_tolerance : flat_tolerance;
    const double old_quality = old.worst_quality(), new_quality = made.worst_quality();
    if (std::fabs(old_agreement - 1) >= tolerance || std::fabs(new_agreement - 1) >= tolerance) {
        const bool lengthens =
            mesh.respect_chordal_error == 0 && new_length > std::max(old_length, longest_for_closeness);
        return gains_on_curved_surface(mesh, s, criteria, old, new_quality, lengthens, gains);
    }
    const bool is_good = old_error <= better_length * new_error && old_quality <= criteria.acceptable_quality;
    gains = !(old_quality <= new_quality || is_good);
    return status_ok;
}

// Swaps the edge between a triangle and its neighbour when shape, size and surface gain by it.
static int mesh2d_quality_swap(mesh2d &mesh, int t, int edge, const mesh2d_swap_criteria &criteria, int &swapped)
{
    swapped = 0;
    mesh2d_swap_corners s;
    bool free, gains;
    TRY(mesh2d_find_swap_corners(mesh, t, edge, criteria.frozen_colour, s, free));
    if (!free || !is_sound(mesh, s, criteria.area_tolerance))
        return status_ok;
    const swap_triangles old = triangles_before(mesh, s), made = triangles_after(mesh, s);
    TRY(swap_gains(mesh, s, criteria, old, made, gains));
    if (!gains)
        return status_ok;
    TRY(mesh2d_flip_edge(mesh, t, edge));
    for (int i = 0; i < 2; i++) {
        mesh2d_shape &shape = mesh.shapes[i == 0 ? s.t : s.n];
        shape.quality = made.qualities[i];
        shape.normal = made.normals[i];
        shape.normal_valid = made.has_normal[i];
    }
    swapped = 1;
    return status_ok;
}

static void stamp_triangle(mesh2d &mesh, int t, int stamp)
{
    mesh.shapes[t].changed = stamp;
    for (int v : mesh.triangles[t].vertices)
        mesh.point_changed[v] = stamp;
}

int mesh2d_quality_swap_loop(mesh2d &mesh, const mesh2d_swap_criteria &criteria, int &counter, int start,
                             int pass_limit, int &swaps)
{
    swaps = 0;
    TRY(mesh2d_build_neighbours(mesh));
    for (int pass = 1; pass <= pass_limit; pass++) {
        const int threshold = pass == 1 ? start : counter;
        const int before = swaps;
        for (int t = 1; t <= mesh.triangle_count; t++) {
            const mesh2d_triangle &triangle = mesh.triangles[t];
            if (mesh.shapes[t].changed < threshold || !in_domain(mesh, triangle) || triangle.pair ||
                triangle.mark != mesh2d_mark_free)
                continue;
            for (int k = 0; k < 3; k++) {
                const int n = triangle.neighbours[k];
                if (!n || mesh.triangles[n].pair || mesh.triangles[n].mark == mesh2d_mark_layer)
                    continue;
                int swapped;
                (void)mesh2d_quality_swap(mesh, t, k, criteria, swapped); // what can't be judged stays as it is
                if (!swapped)
                    continue;
                stamp_triangle(mesh, t, counter + 1);
                stamp_triangle(mesh, n, counter + 1);
                swaps++;
            }
        }
        if (swaps == before)
            break;
        counter++;
    }
    return status_ok;
}

// ---- Smoothing ----

// A neighbour of the vertex that is being moved.
struct ball_neighbour {
    int vertex;
    bool in_quad;
    double factor; // metric length wanted
};

// A free triangle or a quadrangle around it.
struct ball_element {
    int t;                // the one of the ball
    int other;            // half of the quadrangle, 0 for none
    int corners[4];       // of the quadrangle
    double trial_quality; // of it with the vertex moved
};

struct smoothing {
    mesh2d &mesh;
    double ratio_bound; // lengths from its inverse to it are right
    double factor;      // metric length wanted of quadrangle sides
    buffer<int> ball{};
    buffer<ball_element> elements{};
    buffer<ball_neighbour> neighbours{};
    bool has_quads = false;

    vec2 target{};       // mean of the ideal positions
    double error = 0;    // largest deviation of a length
    double nearest2 = 0; // squared distance of the nearest neighbour, in the plane
};

// Lists what lies around a vertex, a quadrangle once; usable is false when it must stay.
static int gather_ball(smoothing &s, int p, bool &usable)
{
    mesh2d &mesh = s.mesh;
    usable = false;
    TRY(mesh2d_vertex_ball(mesh, p, s.ball));
    for (int t : s.ball)
        if (mesh.triangles[t].mark == mesh2d_mark_locked || mesh.triangles[t].mark == mesh2d_mark_layer)
            return status_ok;
    int stamp;
    TRY(mesh2d_next_point_stamp(mesh, stamp));
    TRY(s.elements.reserve(s.ball.count));
    TRY(s.neighbours.reserve(3 * s.ball.count));
    mesh.point_stamps[p] = stamp;
    s.elements.clear();
    s.neighbours.clear();
    s.has_quads = false;
    const auto visit = [&](int q, bool in_quad, double factor) {
        if (mesh.point_stamps[q] == stamp)
            return;
        mesh.point_stamps[q] = stamp;
        s.neighbours[s.neighbours.count++] = {q, in_quad, factor};
    };
    for (int i = 0; i < s.ball.count; i++) {
        const int t = s.ball[i];
        const mesh2d_triangle &triangle = mesh.triangles[t];
        const int other = partner(triangle);
        if (other && s.elements.count > 0 &&
            (s.elements.back().t == other || (i == s.ball.count - 1 && s.elements[0].t == other)))
            continue;
        ball_element &element = s.elements[s.elements.count++];
        element.t = t;
        element.other = other;
        if (!other) {
            for (int q : triangle.vertices) {
                if (mesh.points[q].flags & mesh2d_point_tight)
                    return status_ok;
                visit(q, false, 1);
            }
        } else {
            s.has_quads = true;
            int *corners = element.corners;
            mesh2d_pair_corners(mesh, t, partner_edge(triangle), corners);
            const int at = corners[0] == p ? 0 : corners[1] == p ? 1 : corners[2] == p ? 2 : 3;
            visit(corners[(at + 1) % 4], true, s.factor);
            visit(corners[(at + 2) % 4], true, sqrt2 * s.factor);
            visit(corners[(at + 3) % 4], true, s.factor);
        }
    }
    usable = s.neighbours.count > 0;
    return status_ok;
}

// Measures the edges of a vertex: whether one is too long or too short, and where the vertex ought to be.
static int find_target(smoothing &s, int p, const mesh2d_size &size, bool &out_of_range)
{
    mesh2d &mesh = s.mesh;
    const mesh2d_point &point = mesh.points[p];
    const double longest = s.ratio_bound, shortest = 1 / longest;
    out_of_range = false;
    vec2 target{0, 0};
    double error = 0, nearest2 = INFINITY;
    for (const ball_neighbour &q : s.neighbours) {
        const mesh2d_point &neighbour = mesh.points[q.vertex];
        double length;
        TRY(mesh2d_keep_vertex_size(mesh, q.vertex));
        TRY(mesh2d_length_3d(mesh, point.xyz, size, neighbour.xyz, mesh.sizes[q.vertex], length));
        const double weight = length > 0 ? q.factor / length : 1;
        target += neighbour.uv + weight * (point.uv - neighbour.uv);
        error = std::max(error, std::fabs(weight - q.factor));
        nearest2 = std::min(nearest2, length2(point.uv - neighbour.uv));
        const bool opposite = q.in_quad && q.factor > s.factor;
        if (!opposite && (length < shortest || length > longest))
            out_of_range = true;
    }
    s.target = target / s.neighbours.count;
    s.error = error;
    s.nearest2 = nearest2;
    return status_ok;
}

static double quality_of(const mesh2d &mesh, const ball_element &e)
{
    return mesh2d_quad_quality_3d(mesh, e.corners[0], e.corners[1], e.corners[2], e.corners[3]);
}

static bool is_convex(const mesh2d &mesh, const ball_element &e)
{
    return mesh2d_quad_convex_uv(mesh, e.corners[0], e.corners[1], e.corners[2], e.corners[3]);
}

// The quality of the worst quadrangle, at least 1.
static double worst_quad(const smoothing &s)
{
    double worst = 1;
    for (const ball_element &e : s.elements)
        if (e.other) {
            const double kept = s.mesh.shapes[e.t].quality;
            worst = std::max(worst, kept != 0 ? kept : quality_of(s.mesh, e));
        }
    return worst;
}

// Whether no edge of the vertex, which stands at its new place, deviates more than the worst did before.
static int judge_lengths(const smoothing &s, int p, const mesh2d_size &size, bool &accepted)
{
    const mesh2d &mesh = s.mesh;
    const vec3 &at = mesh.points[p].xyz;
    accepted = false;
    for (const ball_neighbour &q : s.neighbours) {
        const vec3 &xyz = mesh.points[q.vertex].xyz;
        if (mesh.max_size != 0 && length2(xyz - at) > mesh.max_size2) {
            if (q.in_quad)
                return status_ok;
            continue;
        }
        double length;
        TRY(mesh2d_length_3d(mesh, at, size, xyz, mesh.sizes[q.vertex], length));
        if (std::fabs((length > 0 ? q.factor / length : 1) - q.factor) > s.error)
            return status_ok;
    }
    accepted = true;
    return status_ok;
}

// Whether the quadrangles of the vertex are no worse off than when it stood at its old place.
static bool judge_quads(smoothing &s, int p, const vec2 &old_uv, double worst)
{
    vec2 &uv = s.mesh.points[p].uv;
    for (ball_element &e : s.elements) {
        if (!e.other)
            continue;
        e.trial_quality = quality_of(s.mesh, e);
        if (e.trial_quality > quad_quality_growth * worst)
            return false;
        if (!is_convex(s.mesh, e)) {
            const vec2 new_uv = std::exchange(uv, old_uv);
            const bool was_convex = is_convex(s.mesh, e);
            uv = new_uv;
            if (was_convex)
                return false;
        }
    }
    return true;
}

// Moves a vertex, whose ball is gathered, towards its target. After a failure it is where it was.
static int relax_vertex(smoothing &s, int p, int stamp, int &moved)
{
    mesh2d &mesh = s.mesh;
    bool out_of_range;
    mesh2d_size size;
    TRY(mesh2d_vertex_size(mesh, p, size));
    TRY(find_target(s, p, size, out_of_range));
    if (!out_of_range)
        return status_ok;
    mesh2d_point &point = mesh.points[p];
    const vec2 uv = point.uv + relaxation * (s.target - point.uv);
    const double small = s.has_quads ? small_quad_move : small_move;
    if (length2(uv - point.uv) < small * small * s.nearest2)
        return status_ok;
    int ok;
    TRY(mesh2d_check_vertex_move(mesh, p, uv, s.ball, ok));
    if (!ok)
        return status_ok;

    vec3 xyz;
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, uv, nullptr, size));
    TRY(mesh2d_surface_point(mesh.eval, xyz));
    const double worst = worst_quad(s);
    const mesh2d_point before = point;
    point.uv = uv;
    point.xyz = xyz;
    bool accepted = false;
    const int status = judge_lengths(s, p, size, accepted);
    if (!accepted || !judge_quads(s, p, before.uv, worst)) {
        point = before;
        return status;
    }
    mesh.metrics[p].flags = 0; // who needs it asks for it
    mesh.sizes[p] = size;
    moved++;
    for (int t : s.ball) {
        mesh2d_triangle_changed(mesh, t);
        stamp_triangle(mesh, t, stamp);
    }
    for (const ball_element &e : s.elements)
        if (e.other)
            mesh.shapes[e.t].quality = mesh.shapes[e.other].quality = e.trial_quality;
    return status_ok;
}

int mesh2d_smooth_vertices(mesh2d &mesh, int &counter, int start, int iteration_limit, double ratio_bound,
                           double factor, int &moved)
{
    moved = 0;
    smoothing s{mesh, ratio_bound, factor};
    constexpr int flags_read = mesh2d_point_inserted | mesh2d_point_removed | mesh2d_point_tight;
    for (int iteration = 1; iteration <= iteration_limit; iteration++) {
        const int threshold = iteration == 1 ? start : counter, before = moved;
        for (int p = mesh.base_point_count + 1; p <= mesh.point_count; p++) {
            if (mesh.point_changed[p] < threshold || (mesh.points[p].flags & flags_read) != mesh2d_point_inserted ||
                mesh.points[p].layer != mesh2d_layer_none)
                continue;
            bool usable;
            TRY(gather_ball(s, p, usable));
            if (usable && relax_vertex(s, p, counter + 1, moved) == status_no_memory)
                return status_no_memory; // whatever else the CAD fails with costs no face that is finished
        }
        if (moved == before)
            break;
        counter++;
    }
    return status_ok;
}

// ---- Collapses ----

int mesh2d_collapse_kind3_apexes(mesh2d &mesh)
{
    buffer<int> ball;
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!in_domain(mesh, triangle) || triangle.pair || triangle.mark != mesh2d_mark_free)
            continue;
        int k = 0;
        while (k < 3 && triangle.kinds[k] != mesh2d_kind_degenerate)
            k++;
        if (k == 3 || triangle.vertices[k] <= mesh.base_point_count)
            continue;
        const int p = triangle.vertices[k];
        const int first = triangle.vertices[next_corner(k)], second = triangle.vertices[previous_corner(k)];
        TRY(mesh2d_vertex_ball(mesh, p, ball));
        if (ball.count > 3)
            continue;
        int done;
        TRY(mesh2d_collapse_vertex(mesh, p, std::min(first, second), nullptr, 0, done));
        if (!done)
            TRY(mesh2d_collapse_vertex(mesh, p, std::max(first, second), nullptr, 0, done));
    }
    return status_ok;
}

// ---- Driver ----

mesh2d_swap_criteria mesh2d_quality_criteria(const mesh2d &mesh)
{
    mesh2d_swap_criteria criteria;
    criteria.acceptable_quality = mesh.anisotropic_ratio + quality_margin;
    criteria.gain_factor = gain_factor;
    criteria.chordal_factor = chordal_factor;
    criteria.area_tolerance = area_guard;
    return criteria;
}

static int optimise(mesh2d &mesh)
{
    const mesh2d_swap_criteria criteria = mesh2d_quality_criteria(mesh);
    TRY(mesh2d_alloc_quality_arrays(mesh));
    int counter = 1;
    mesh.point_changed.fill(1);
    for (mesh2d_shape &shape : mesh.shapes)
        shape.changed = 1;

    const int iterations = mesh.max_size == 0 && mesh.respect_chordal_error == 0 ? few_iterations : many_iterations;
    const int rounds = mesh.optimisation_level ? 2 : 1;
    int smoothing_start = 1;
    for (int round = 1; round <= rounds; round++) {
        const int start = round == 1 ? 1 : counter - counters_back;
        int swaps, moved;
        TRY(mesh2d_quality_swap_loop(mesh, criteria, counter, start, swap_pass_limit, swaps));
        smoothing_start = counter;
        TRY(mesh2d_smooth_vertices(mesh, counter, start, iterations, fair_ratio, 1.0, moved));
        counter++;
        if (!swaps && !moved)
            break;
    }
    if (mesh.max_size != 0) { // vertices that were pulled towards others have moved on since the last swaps
        int swaps;
        TRY(mesh2d_quality_swap_loop(mesh, criteria, counter, smoothing_start, swap_pass_limit, swaps));
    }
    return mesh2d_collapse_kind3_apexes(mesh);
}

int mesh2d_optimise_triangles(mesh2d &mesh)
{
    TRY(mesh2d_build_neighbours(mesh));
    TRY(mesh2d_swap_pass(mesh, 1));
    TRY(mesh2d_unfold_poles(mesh)); // the metric says little there
    const int status = optimise(mesh);
    mesh2d_free_quality_arrays(mesh);
    return status;
}
