// Makes wanted edges edges of the triangulation.
//
// Mostly some swaps around the ends of an edge do. Where they get stuck, as beside a row of vertices that bulges
// towards the edge, the strip of triangles that the edge crosses is taken out, and both sides of the edge are filled
// with triangles anew ("An improved incremental algorithm for constructing restricted Delaunay triangulations"). Only a
// vertex on the edge or another constrained edge across it can then stand in the way.
#include "foundation/d2d_kernel.h"
#include "foundation/geometry.h"

constexpr double first_tolerance = 1e-6; // least area of a new triangle, in passes that get more and more lenient
constexpr double last_tolerance = 1e-12;
constexpr int max_stalled_passes = 4;

// ---- Swaps ----

// Do the segment from a to b and the edge c e have a point in common?
static bool segment_meets(const d2d &d, int a, int b, int c, int e)
{
    return d2d_area(d, a, b, e) * d2d_area(d, a, b, c) <= 0 && d2d_area(d, c, e, b) * d2d_area(d, c, e, a) <= 0;
}

// Turns around a and swaps the edges there that the segment to b meets, until b is a neighbour. A swap gives a one more
// edge and takes none, so that there is an end to them.
static bool d2d_edge_swap_walk(d2d &d, int a, int b, uint8_t mark, double tolerance)
{
    int stamp = tri_next_visit_tag(d);
    for (int t = d.vertices[a].triangle; t;) {
        d2d_triangle &triangle = d.triangles[t];
        triangle.stamp = stamp;
        const int at_a = d2d_corner_of(triangle, a), at_c = d2d_next(at_a), at_e = d2d_previous(at_a);
        const int c = triangle.vertices[at_c], e = triangle.vertices[at_e];
        if (c == b || e == b) {
            d2d_mark_edge(d, t, c == b ? at_e : at_c, mark);
            return true;
        }
        if (segment_meets(d, a, b, c, e) && d2d_swap_edge(d, t, at_a, tolerance)) {
            stamp = tri_next_visit_tag(d);
            continue;
        }
        const int next = triangle.neighbours[at_c], back = triangle.neighbours[at_e];
        t = d.triangles[next].stamp != stamp ? next : d.triangles[back].stamp != stamp ? back : 0;
    }
    return false;
}

// ---- The strip of triangles across an edge ----

struct d2d_strip {
    int_vector triangles; // from a to b
    buffer<d2d_side> rim; // from a to b on the right of the edge, and back on its left
    int right_count = 0;  // sides on the right
};

// On which side of the segment from a to b does a vertex lie? 1 on the left, -1 on the right, 0 when it lies on the
// segment: when the three span less area than the tolerance or a needle as long as the segment.
static int side_of_segment(const d2d &d, int a, int b, int v, double tolerance)
{
    const vec2 &p = d.vertices[a].uv, &q = d.vertices[b].uv, &r = d.vertices[v].uv;
    const double longest2 = length2(q - p);
    if (length2(r - p) < longest2 && length2(r - q) < longest2 &&
        std::abs(tri_signed_area_guarded(p, q, r)) < tolerance)
        return 0;
    return orient2d(p, q, r) > 0 ? 1 : -1;
}

// The triangle at a into which the segment to b runs, and the edge across which it leaves that; t is 0 when there is
// none, since a neighbour of a lies on the segment, which is then the obstacle, or since the rounding hides it.
static int find_start(d2d &d, int a, int b, double tolerance, int &t, int &edge, int obstacle[2])
{
    int_vector &ball = d.queue;
    TRY(d2d_b_vertex_ball(d, a, ball));
    t = 0;
    for (const int candidate : ball) {
        const d2d_triangle &triangle = d.triangles[candidate];
        const int at_a = d2d_corner_of(triangle, a);
        const int c = triangle.vertices[d2d_next(at_a)], e = triangle.vertices[d2d_previous(at_a)];
        const int side = side_of_segment(d, a, b, c, tolerance);
        if (side == 0) {
            obstacle[0] = c;
            t = 0;
            return status_ok;
        }
        if (side < 0 && side_of_segment(d, a, b, e, tolerance) > 0) {
            t = candidate;
            edge = at_a;
        }
    }
    return status_ok;
}

// Follows the segment from a to b. `clear` tells whether it got there; otherwise the obstacle is the vertex or the
// constrained edge that it met.
static int trace_strip(d2d &d, int a, int b, double tolerance, d2d_strip &strip, bool &clear, int obstacle[2])
{
    clear = false;
    obstacle[0] = obstacle[1] = 0;
    strip.triangles.clear();
    strip.rim.clear();
    int t = 0, edge = 0; // across which the segment goes on
    TRY(find_start(d, a, b, tolerance, t, edge, obstacle));
    if (!t)
        return status_ok;

    buffer<d2d_side> left;
    TRY(d2d_append_side(d, t, d2d_previous(edge), strip.rim));
    TRY(d2d_append_side(d, t, d2d_next(edge), left));
    const int stamp = tri_next_visit_tag(d);
    for (;;) {
        TRY(strip.triangles.append(t));
        d.triangles[t].stamp = stamp;
        const d2d_triangle &triangle = d.triangles[t];
        const int n = triangle.neighbours[edge];
        if (triangle.marks[edge] != d2d_mark_free) {
            obstacle[0] = triangle.vertices[d2d_next(edge)];
            obstacle[1] = triangle.vertices[d2d_previous(edge)];
            return status_ok;
        }
        if (d.triangles[n].stamp == stamp)
            return status_ok;
        // Corners of the next one: the apex, then the left and the right end of the edge that was crossed.
        const int apex = d2d_edge_towards(d.triangles[n], t), v = d.triangles[n].vertices[apex];
        const int side = v == b ? 0 : side_of_segment(d, a, b, v, tolerance);
        if (v != b && side == 0) {
            obstacle[0] = v;
            return status_ok;
        }
        t = n;
        if (side >= 0)
            TRY(d2d_append_side(d, n, d2d_previous(apex), left));
        if (side <= 0)
            TRY(d2d_append_side(d, n, d2d_next(apex), strip.rim));
        if (v == b)
            break;
        edge = side > 0 ? d2d_next(apex) : d2d_previous(apex);
    }
    TRY(strip.triangles.append(t));
    d.triangles[t].stamp = stamp;
    strip.right_count = strip.rim.count;
    for (int i = left.count; i-- > 0;)
        TRY(strip.rim.append(left[i]));
    clear = true;
    return status_ok;
}

// A triangle to come between three vertices of the rim, by their places. What lies before its two sides that are not
// the base is a part, or a side of the rim.
struct d2d_part {
    int low = 0, high = 0; // ends of the base
    int apex = 0;
    int parent = 0; // the part before the base
};

// Does the circle through a, b and c, counter-clockwise, hold p?
static bool circle_holds(const vec2 &a, const vec2 &b, const vec2 &c, const vec2 &p)
{
    const vec2 pa = a - p, pb = b - p, pc = c - p;
    return det3(pa.x, pa.y, length2(pa), pb.x, pb.y, length2(pb), pc.x, pc.y, length2(pc)) > 0;
}

// Plans the triangles that fill the strip on both sides of the segment; false when one of them would be flat.
static int plan_parts(const d2d &d, const d2d_strip &strip, buffer<d2d_part> &parts, bool &possible)
{
    const int n = strip.rim.count;
    const auto at = [&](int place) -> const vec2 & { return d.vertices[strip.rim[place % n].from].uv; };
    possible = true;
    TRY(parts.append({0, strip.right_count, 0, 1}));
    TRY(parts.append({strip.right_count, n, 0, 0}));
    for (int i = 0; i < parts.count && possible; i++) {
        d2d_part part = parts[i];
        const vec2 &a = at(part.high), &b = at(part.low);
        for (int place = part.low + 1; place < part.high; place++)
            if (orient2d(a, b, at(place)) > 0 && (!part.apex || circle_holds(a, b, at(part.apex), at(place))))
                part.apex = place;
        possible = part.apex && tri_signed_area_guarded(a, b, at(part.apex)) > 0;
        parts[i].apex = part.apex;
        if (possible && part.apex - part.low > 1)
            TRY(parts.append({part.low, part.apex, 0, i}));
        if (possible && part.high - part.apex > 1)
            TRY(parts.append({part.apex, part.high, 0, i}));
    }
    return status_ok;
}

// Writes the planned triangles in place of those of the strip. Each has the ends of its base first, the higher one
// before the lower, so that its base is edge 2.
static int write_parts(d2d &d, const d2d_strip &strip, const buffer<d2d_part> &parts, uint8_t mark)
{
    struct place_in_triangle {
        int t, edge;
    };
    const int n = strip.rim.count;
    buffer<place_in_triangle> owners; // of the sides of the rim
    buffer<int> open;
    TRY(owners.resize(n));
    TRY(open.reserve(n));

    const int stamp = d.triangles[strip.triangles[0]].stamp;
    const bool exterior = d.triangles[strip.triangles[0]].exterior;
    const auto at = [&](int place) { return strip.rim[place % n].from; };
    const auto join = [&d](int t, int edge, int other, int other_edge, uint8_t with_mark) {
        d.triangles[t].neighbours[edge] = other;
        d.triangles[t].marks[edge] = with_mark;
        if (other) {
            d.triangles[other].neighbours[other_edge] = t;
            d.triangles[other].marks[other_edge] = with_mark;
        }
    };
    for (int i = 0; i < parts.count; i++) {
        const d2d_part &part = parts[i];
        const int t = strip.triangles[i];
        d.triangles[t] = {{at(part.high), at(part.low), at(part.apex)}, {0, 0, 0}, {0, 0, 0}, exterior, stamp};
        d.circles[t].radius2 = -1;
        for (const int v : d.triangles[t].vertices)
            d.vertices[v].triangle = t;
        if (part.apex - part.low == 1)
            owners[part.low] = {t, 0};
        if (part.high - part.apex == 1)
            owners[part.apex] = {t, 1};
        if (i > 1)
            join(t, 2, strip.triangles[part.parent], part.low == parts[part.parent].low ? 0 : 1, d2d_mark_free);
    }
    join(strip.triangles[0], 2, strip.triangles[1], 2, mark);

    for (int place = 0; place < n; place++) {
        const d2d_side &side = strip.rim[place];
        const place_in_triangle &owner = owners[place];
        if (!side.outer || d.triangles[side.outer].stamp != stamp) {
            join(owner.t, owner.edge, side.outer, side.back, side.mark);
        } else if (!open.empty() && strip.rim[open.back()].from == side.to && strip.rim[open.back()].to == side.from) {
            // An edge that reaches into the strip is a side twice, forth and back.
            const place_in_triangle &other = owners[open.back()];
            join(owner.t, owner.edge, other.t, other.edge, side.mark);
            open.count--;
        } else {
            open[open.count++] = place;
        }
    }
    return status_ok;
}

// Fills the strip across a segment so that the segment becomes an edge.
static int refill_strip(d2d &d, int a, int b, uint8_t mark, double tolerance, bool &recovered)
{
    d2d_strip strip;
    buffer<d2d_part> parts;
    int obstacle[2];
    bool possible;
    TRY(trace_strip(d, a, b, tolerance, strip, possible, obstacle));
    if (possible)
        TRY(plan_parts(d, strip, parts, possible));
    if (possible)
        TRY(write_parts(d, strip, parts, mark));
    recovered = possible;
    return status_ok;
}

// ---- The edges of the table ----

static bool is_in(const d2d &d, int v)
{
    return v > 0 && v < d.vertices.count && d.vertices[v].triangle;
}

static int recover_edge(d2d &d, int id, double tolerance, bool &recovered)
{
    const auto [a, b] = d.edges.key(id);
    const uint8_t mark = d.edges.value(id).flags & d2d_edge_soft ? d2d_mark_soft : d2d_mark_boundary;
    recovered = false;
    if (a == b || !is_in(d, a) || !is_in(d, b))
        return status_ok;
    recovered = d2d_edge_swap_walk(d, a, b, mark, tolerance) || d2d_edge_swap_walk(d, b, a, mark, tolerance);
    if (!recovered)
        TRY(refill_strip(d, a, b, mark, tolerance, recovered));
    if (recovered)
        d.edges.value(id).flags |= d2d_edge_recovered;
    return status_ok;
}

static int d2d_edge_obstacle(d2d &d, int a, int b, int obstacle[2])
{
    d2d_strip strip;
    bool clear;
    obstacle[0] = obstacle[1] = 0;
    return a != b && is_in(d, a) && is_in(d, b) ? trace_strip(d, a, b, first_tolerance, strip, clear, obstacle)
                                                : status_ok;
}

int d2d_recover_edges(d2d &d)
{
    d.rejected_edges.clear();
    int_vector pending;
    bool recovered;
    for (int id = d.processed_edges + 1; id <= d.edges.count(); id++) {
        const int a = d.edges.key(id).a;
        const bool is_removed = a > 0 && a < d.vertices.count && d.vertices[a].flags & d2d_vertex_removed;
        if (d.edges.value(id).flags & d2d_edge_recovered || is_removed)
            continue;
        TRY(recover_edge(d, id, first_tolerance, recovered));
        if (!recovered)
            TRY(pending.append(id));
    }
    int stalled = 0, before = -1;
    for (double tolerance = 0.1 * first_tolerance; !pending.empty() && tolerance >= last_tolerance; tolerance *= 0.1) {
        stalled = pending.count == before ? stalled + 1 : 0;
        if (stalled > max_stalled_passes)
            break;
        before = pending.count;
        for (int i = 0; i < pending.count;) {
            TRY(recover_edge(d, pending[i], tolerance, recovered));
            if (!recovered) {
                i++;
                continue;
            }
            pending[i] = pending.back();
            pending.count--;
        }
    }
    if (pending.empty())
        d.processed_edges = d.edges.count();
    for (const int id : pending) {
        const auto [a, b] = d.edges.key(id);
        d2d_rejected_edge rejected{{a, b}, {0, 0}};
        TRY(d2d_edge_obstacle(d, a, b, rejected.obstacle));
        TRY(d.rejected_edges.append(rejected));
    }
    return status_ok;
}
