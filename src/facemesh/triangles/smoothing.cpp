// Smoothing: free vertices relax towards the place at which their neighbours lie at unit metric length, as long as no
// element around them gets much worse.
#include "facemesh/triangles/optimise.h"

#include "facemesh/metric_length.h"
#include "facemesh/quadrangles/quads.h"
#include "facemesh/quality.h"
#include "facemesh/triangles/front.h"

#include <algorithm>
#include <cmath>
#include <span>

constexpr double relaxation = 0.4;
constexpr double small_move = 0.01; // against the distance to the nearest neighbour
constexpr double small_quad_move = 0.001;
constexpr double quad_quality_growth = 5;
constexpr double longest_share = 2; // a short edge lets the others of its vertex deviate by any length too many
constexpr double sqrt2 = 1.4142135623730951;
constexpr int few_triangles = 20; // around a vertex

// A neighbour of the vertex that is being moved.
struct ball_neighbour {
    int vertex;
    bool in_quad;
    double factor; // metric length wanted
};

// A free triangle or a quadrangle around it.
struct ball_element {
    int t;          // the one of the ball
    int other;      // half of the quadrangle, 0 for none
    int corners[4]; // of the quadrangle
};

// What lies around a vertex: parts of the lists of ball_memory.
struct ball_record {
    int triangle = 0, triangle_count = 0; // none while it isn't known
    int element = 0, element_count = 0;
    int neighbour = 0, neighbour_count = 0;
    bool usable = false; // false when the vertex must stay
    bool has_quads = false;
};

// While vertices only move, what lies around them stays the same: it is kept for the next iteration. The first one sees
// all vertices, and few of them again: it keeps nothing. Nor does a mesh of triangles, where all is found as fast.
struct ball_memory {
    buffer<ball_record> records{}; // by vertex
    buffer<int> triangles{};
    buffer<ball_element> elements{};
    buffer<ball_neighbour> neighbours{};
};
constexpr int most_remembered = 300000; // vertices, of some 300 bytes each

// Where a neighbour is and how it measures.
struct neighbour_place {
    vec3 xyz;
    double inverse_size; // unknown in an anisotropic mesh
    double length;       // metric length from the vertex where it stood at first
};

struct smoothing {
    mesh2d &mesh;
    double ratio_bound; // lengths from its inverse to it are right
    double factor;      // metric length wanted of quadrangle sides
    double near_boundary_skew;
    double longest_share; // of the length wanted, to which a move may stretch an edge
    ball_memory memory{};
    buffer<symmetric3> tensors{}; // of metrics, by vertex as far as they are kept; 0 while they aren't known

    // The vertex at hand.
    double inverse_size = 0; // where it is judged
    symmetric3 tensor{};     // of the metric there, in an anisotropic mesh
    buffer<int> ball{};
    std::span<const ball_element> elements{};
    std::span<const ball_neighbour> neighbours{};
    bool has_quads = false;
    buffer<neighbour_place> around{};
    buffer<symmetric3> tensors_around{}; // in an anisotropic mesh
    vec2 target{};                       // mean of the ideal positions
    double error = 0;                    // largest deviation of a length
    double nearest2 = 0;                 // squared distance of the nearest neighbour, in the plane
};

// Lists what lies around a vertex among free triangles, each of which brings one neighbour more. False where there are
// other elements, or many.
static bool walk_around(smoothing &s, int p, ball_record &record)
{
    const mesh2d &mesh = s.mesh;
    const int first = mesh.points[p].triangle;
    ball_neighbour *neighbours = s.memory.neighbours.end();
    int t = first, count = 0, flags = 0;
    do {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        const int k = corner_of(triangle, p);
        if (k < 0 || count == few_triangles || triangle.pair || triangle.mark == mesh2d_mark_locked ||
            triangle.mark == mesh2d_mark_layer)
            return false;
        const int q = triangle.vertices[previous_corner(k)];
        flags |= mesh.points[q].flags;
        s.ball.data[count++] = t;
        neighbours[count] = {q, false, 1};
        t = triangle.neighbours[next_corner(k)];
    } while (t != first);
    if (count < 3)
        return false;
    neighbours[0] = neighbours[count]; // the triangles' corners in their order
    if (corner_of(mesh.triangles[first], p) == 1)
        std::swap(neighbours[0], neighbours[1]);
    s.ball.count = record.triangle_count = record.neighbour_count = count;
    s.memory.neighbours.count += count;
    record.usable = !(flags & mesh2d_point_tight);
    return true;
}

// Lists what lies around a vertex, a quadrangle once.
static int gather_ball(smoothing &s, int p, ball_record &record)
{
    mesh2d &mesh = s.mesh;
    buffer<ball_element> &elements = s.memory.elements;
    buffer<ball_neighbour> &neighbours = s.memory.neighbours;
    record = {s.memory.triangles.count, 0, elements.count, 0, neighbours.count, 0};
    TRY(s.ball.reserve(few_triangles));
    TRY(neighbours.reserve(neighbours.count + few_triangles + 1));
    if (walk_around(s, p, record))
        return status_ok;
    TRY(mesh2d_vertex_ball(mesh, p, s.ball));
    record.triangle_count = s.ball.count;
    for (int t : s.ball)
        if (mesh.triangles[t].mark == mesh2d_mark_locked || mesh.triangles[t].mark == mesh2d_mark_layer)
            return status_ok;
    int stamp;
    TRY(mesh2d_next_point_stamp(mesh, stamp));
    TRY(elements.reserve(elements.count + s.ball.count));
    TRY(neighbours.reserve(neighbours.count + 3 * s.ball.count));
    mesh.point_stamps[p] = stamp;
    const auto visit = [&](int q, bool in_quad, double factor) {
        if (mesh.point_stamps[q] == stamp)
            return;
        mesh.point_stamps[q] = stamp;
        neighbours[neighbours.count++] = {q, in_quad, factor};
        record.neighbour_count++;
    };
    for (int i = 0; i < s.ball.count; i++) {
        const int t = s.ball[i];
        const mesh2d_triangle &triangle = mesh.triangles[t];
        const int other = partner(triangle);
        if (other && record.element_count > 0 &&
            (elements.back().t == other || (i == s.ball.count - 1 && elements[record.element].t == other)))
            continue;
        ball_element &element = elements[elements.count++];
        record.element_count++;
        element.t = t;
        element.other = other;
        if (!other) {
            for (int q : triangle.vertices) {
                if (mesh.points[q].flags & mesh2d_point_tight)
                    return status_ok;
                visit(q, false, 1);
            }
        } else {
            record.has_quads = true;
            int *corners = element.corners;
            mesh2d_pair_corners(mesh, t, partner_edge(triangle), corners);
            const int at = corners[0] == p ? 0 : corners[1] == p ? 1 : corners[2] == p ? 2 : 3;
            visit(corners[(at + 1) % 4], true, s.factor);
            visit(corners[(at + 2) % 4], true, sqrt2 * s.factor);
            visit(corners[(at + 3) % 4], true, s.factor);
        }
    }
    record.usable = record.neighbour_count > 0;
    return status_ok;
}

// Makes a vertex the one at hand; usable is false when it must stay.
static int take_vertex(smoothing &s, int p, bool &usable)
{
    ball_memory &m = s.memory;
    ball_record record;
    if (p < m.records.count && m.records[p].triangle_count > 0) {
        record = m.records[p];
        TRY(s.ball.resize_for_overwrite(record.triangle_count));
        std::copy_n(m.triangles.data + record.triangle, record.triangle_count, s.ball.data);
    } else {
        TRY(gather_ball(s, p, record));
        if (p < m.records.count) {
            TRY(m.triangles.reserve(m.triangles.count + s.ball.count));
            std::copy(s.ball.begin(), s.ball.end(), m.triangles.end());
            m.triangles.count += s.ball.count;
            m.records[p] = record;
        } else {
            m.elements.count = record.element; // the next one may overwrite them
            m.neighbours.count = record.neighbour;
        }
    }
    s.elements = {m.elements.data + record.element, static_cast<size_t>(record.element_count)};
    s.neighbours = {m.neighbours.data + record.neighbour, static_cast<size_t>(record.neighbour_count)};
    s.has_quads = record.has_quads;
    usable = record.usable;
    return status_ok;
}

static int take_inverse(double h, double &inverse)
{
    inverse = 1 / h;
    return h > 0 ? status_ok : status_error;
}

static int take_tensor(smoothing &s, int q, symmetric3 &tensor)
{
    const aniso_metric &metric = s.mesh.size_metrics[q];
    if (q >= s.tensors.count)
        return metric_to_tensor(metric, tensor);
    if (s.tensors[q].xx == 0)
        TRY(metric_to_tensor(metric, s.tensors[q]));
    tensor = s.tensors[q];
    return status_ok;
}

// Makes a size the one of the vertex at hand.
static int take_size(smoothing &s, const mesh2d_size &size)
{
    return s.mesh.flags & mesh2d_anisotropic ? metric_to_tensor(size.metric, s.tensor)
                                             : take_inverse(isotropic_size(size), s.inverse_size);
}

// The length of a vector by a metric's tensor.
static double length_by(const symmetric3 &m, const vec3 &v)
{
    return std::sqrt(v.x * (m.xx * v.x + 2 * (m.xy * v.y + m.xz * v.z)) + v.y * (m.yy * v.y + 2 * m.yz * v.z) +
                     v.z * v.z * m.zz);
}

static double anisotropic_length(const smoothing &s, const vec3 &way, int i)
{
    return 0.5 * (length_by(s.tensor, way) + length_by(s.tensors_around[i], way));
}

// The metric length from the vertex, thought to be at a place, to a neighbour.
static inline double length_to(const smoothing &s, const vec3 &at, int i)
{
    const vec3 way = s.around[i].xyz - at;
    return s.mesh.flags & mesh2d_anisotropic ? anisotropic_length(s, way, i)
                                             : length(way) * 0.5 * (s.inverse_size + s.around[i].inverse_size);
}

// Measures the edges of a vertex, and whether one is too long or too short.
static int look_around(smoothing &s, int p, bool &out_of_range)
{
    const int count = static_cast<int>(s.neighbours.size());
    const bool anisotropic = s.mesh.flags & mesh2d_anisotropic;
    const vec3 at = s.mesh.points[p].xyz;
    const double longest = s.ratio_bound, shortest = 1 / longest;
    out_of_range = false;
    TRY(s.around.resize_for_overwrite(count));
    if (anisotropic)
        TRY(s.tensors_around.resize_for_overwrite(count));
    for (int i = 0; i < count; i++) {
        const ball_neighbour &q = s.neighbours[static_cast<size_t>(i)];
        neighbour_place &place = s.around[i];
        TRY(mesh2d_keep_vertex_size(s.mesh, q.vertex));
        place.xyz = s.mesh.points[q.vertex].xyz;
        TRY(anisotropic ? take_tensor(s, q.vertex, s.tensors_around[i])
                        : take_inverse(s.mesh.points[q.vertex].size.size, place.inverse_size));
        place.length = length_to(s, at, i);
        const bool opposite = q.in_quad && q.factor > s.factor;
        out_of_range |= !opposite && (place.length < shortest || place.length > longest);
    }
    return status_ok;
}

// Finds where the vertex ought to be, by the lengths of its edges.
static void find_target(smoothing &s, int p)
{
    const vec2 uv = s.mesh.points[p].uv;
    vec2 target{0, 0};
    double error = 0, nearest2 = INFINITY;
    for (int i = 0; i < s.around.count; i++) {
        const ball_neighbour &q = s.neighbours[static_cast<size_t>(i)];
        const vec2 &neighbour = s.mesh.points[q.vertex].uv;
        const double length = s.around[i].length;
        const double weight = length > 0 ? q.factor / length : 1;
        target += neighbour + weight * (uv - neighbour);
        error = std::max(error, std::fabs(weight - q.factor));
        nearest2 = std::min(nearest2, length2(uv - neighbour));
    }
    s.target = target / s.around.count;
    s.error = error;
    s.nearest2 = nearest2;
}

static double quality_of(const mesh2d &mesh, const ball_element &e)
{
    return mesh2d_quad_quality_3d(mesh, e.corners[0], e.corners[1], e.corners[2], e.corners[3]);
}

// Whether a quadrangle is convex and, near the boundary, no more skewed than the caller allows there.
static bool is_well_shaped(const smoothing &s, const ball_element &e)
{
    const bool near_boundary = s.mesh.triangles[e.t].mark == mesh2d_mark_near_boundary;
    return mesh2d_quad_convex_uv(s.mesh, e.corners[0], e.corners[1], e.corners[2], e.corners[3]) &&
           !(near_boundary && mesh2d_quad_is_skewed(s.mesh, e.corners, s.near_boundary_skew));
}

// The quality of the worst quadrangle, at least 1.
static double worst_quad(const smoothing &s)
{
    double worst = 1;
    for (const ball_element &e : s.elements)
        if (e.other)
            worst = std::max(worst, quality_of(s.mesh, e));
    return worst;
}

// Whether no edge of the vertex deviates more at a new place than the worst did before.
static int judge_lengths(smoothing &s, const vec3 &at, const mesh2d_size &size, bool &accepted)
{
    const mesh2d &mesh = s.mesh;
    accepted = false;
    TRY(take_size(s, size));
    for (int i = 0; i < s.around.count; i++) {
        const ball_neighbour &q = s.neighbours[static_cast<size_t>(i)];
        if (mesh.max_size != 0 && length2(s.around[i].xyz - at) > mesh.max_size2) {
            if (q.in_quad)
                return status_ok;
            continue;
        }
        const double length = length_to(s, at, i);
        if (length > std::max(s.longest_share * q.factor, s.around[i].length))
            return status_ok;
        if (std::fabs((length > 0 ? q.factor / length : 1) - q.factor) > s.error)
            return status_ok;
    }
    accepted = true;
    return status_ok;
}

// Whether the quadrangles of the vertex are no worse off than when it stood at its old place.
static bool judge_quads(smoothing &s, int p, const mesh2d_point &before)
{
    mesh2d_point &point = s.mesh.points[p];
    const auto ask_before = [&](auto question) {
        const mesh2d_point after = std::exchange(point, before);
        const auto answer = question();
        point = after;
        return answer;
    };
    for (const ball_element &e : s.elements) {
        const int *c = e.corners;
        if (!e.other)
            continue;
        if (!mesh2d_quad_quality_is_within(s.mesh, c[0], c[1], c[2], c[3], quad_quality_growth) &&
            quality_of(s.mesh, e) > quad_quality_growth * ask_before([&] { return worst_quad(s); }))
            return false;
        if (!is_well_shaped(s, e) && ask_before([&] { return is_well_shaped(s, e); }))
            return false;
    }
    return true;
}

// Moves the vertex at hand towards its target. After a failure it is where it was.
static int relax_vertex(smoothing &s, int p, int stamp, int &moved)
{
    mesh2d &mesh = s.mesh;
    bool out_of_range;
    mesh2d_size size;
    TRY(mesh2d_vertex_size(mesh, p, size));
    TRY(take_size(s, size));
    TRY(look_around(s, p, out_of_range));
    if (!out_of_range)
        return status_ok;
    find_target(s, p);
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
    const mesh2d_point before = point;
    point.uv = uv;
    point.xyz = xyz;
    bool accepted = false;
    const int status = judge_lengths(s, xyz, size, accepted);
    if (!accepted || !judge_quads(s, p, before)) {
        point = before;
        return status;
    }
    mesh.metrics[p].flags = 0; // who needs it asks for it
    mesh2d_set_size(mesh, p, size);
    if (p < s.tensors.count)
        s.tensors[p] = {};
    moved++;
    for (int t : s.ball) {
        mesh2d_triangle_changed(mesh, t);
        mesh2d_set_changed(mesh, t, stamp);
    }
    return status_ok;
}

static int begin_to_remember(smoothing &s)
{
    const int remembered = std::min(s.mesh.point_count, most_remembered) + 1;
    TRY(s.memory.records.resize(remembered));
    TRY(s.memory.triangles.reserve(8 * remembered));
    TRY(s.memory.elements.reserve(5 * remembered));
    return s.memory.neighbours.reserve(9 * remembered);
}

int mesh2d_smooth_vertices(mesh2d &mesh, int &counter, int start, int iteration_limit, double ratio_bound,
                           double factor, int &moved)
{
    moved = 0;
    smoothing s{mesh, ratio_bound, factor, mesh2d_skew_limit(mesh.quadrilateral_near_boundary_equiangle_skew),
                mesh.flags & mesh2d_uneven ? longest_share : INFINITY};
    if (mesh.flags & mesh2d_anisotropic)
        TRY(s.tensors.resize(std::min(mesh.point_count, most_remembered) + 1));
    constexpr int flags_read = mesh2d_point_inserted | mesh2d_point_removed | mesh2d_point_tight;
    for (int iteration = 1; iteration <= iteration_limit; iteration++) {
        const int threshold = iteration == 1 ? start : counter, before = moved;
        TRY(mesh2d_check_interrupt(mesh));
        if (iteration == 2 && !is_triangle_mode(mesh))
            TRY(begin_to_remember(s));
        for (int p = mesh.base_point_count + 1; p <= mesh.point_count; p++) {
            if (mesh.point_changed[p] < threshold || (mesh.points[p].flags & flags_read) != mesh2d_point_inserted ||
                mesh.points[p].layer != mesh2d_layer_none)
                continue;
            if (const mesh2d_triangle *ahead = mesh2d_triangle_ahead(mesh, mesh.points[p].triangle)) {
                call_for(mesh.points, ahead->vertices);
                call_for(mesh.triangles, ahead->neighbours);
            }
            bool usable;
            TRY(take_vertex(s, p, usable));
            if (usable && relax_vertex(s, p, counter + 1, moved) == status_no_memory)
                return status_no_memory; // whatever else the CAD fails with costs no face that is finished
        }
        if (moved == before)
            break;
        counter++;
    }
    return status_ok;
}
