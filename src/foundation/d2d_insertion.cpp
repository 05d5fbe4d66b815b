// Insertion of vertices by the algorithm of Bowyer and Watson.
//
// The triangles whose circles hold the new point make way for new ones between the point and the rim of their region.
// Rounding, and points on a line or on a circle, may give a region from which a part of the rim can't be seen; it loses
// triangles until the point sees all of its rim well. Only the triangles that hold the point have to stay: where that
// can't be, the point is left for a later pass, when its surroundings may have changed.
#include "foundation/d2d_kernel.h"
#include "foundation/halving_order.h"

constexpr double first_tolerance = 1e-4; // least area of a new triangle
constexpr double last_tolerance = 1e-6;
constexpr int passes = 6;

static const d2d_circle &circle_of(d2d &d, int t)
{
    d2d_circle &circle = d.circles[t];
    if (circle.radius2 < 0) {
        const int *v = d.triangles[t].vertices;
        const vec2 a = d.vertices[v[0]].uv, p = d.vertices[v[1]].uv - a, q = d.vertices[v[2]].uv - a;
        const double determinant = 2 * cross(p, q);
        if (determinant == 0) {
            circle = {a, INFINITY};
        } else {
            const double p2 = length2(p), q2 = length2(q);
            const vec2 to_centre = vec2{q.y * p2 - p.y * q2, p.x * q2 - q.x * p2} / determinant;
            circle = {a + to_centre, length2(to_centre)};
        }
    }
    return circle;
}

// Adds to the triangles that hold the point those whose circles do. The region never closes around a vertex, since a
// triangle joins it across one edge only.
static int grow_cavity(d2d &d, const vec2 &p, int stamp)
{
    for (int i = 0; i < d.cavity.count; i++) {
        for (int k = 0; k < 3; k++) {
            const d2d_triangle &t = d.triangles[d.cavity[i]];
            const int n = t.neighbours[k];
            d2d_triangle &next = d.triangles[n];
            if (t.marks[k] != d2d_mark_free || next.stamp == stamp)
                continue;
            int stamped = 0;
            for (const int beyond : next.neighbours)
                stamped += d.triangles[beyond].stamp == stamp;
            if (stamped != 1)
                continue;
            const d2d_circle &circle = circle_of(d, n);
            if (circle.radius2 >= length2(circle.centre - p)) {
                next.stamp = stamp;
                TRY(d.cavity.append(n));
            }
        }
    }
    return status_ok;
}

static bool is_in_cavity(const d2d &d, int t, int stamp)
{
    return t && d.triangles[t].stamp == stamp;
}

// Does the point see all edges of a triangle that lie on the rim, each with enough area before it?
static bool sees_rim(const d2d &d, const vec2 &p, int t, int stamp, double tolerance)
{
    const d2d_triangle &triangle = d.triangles[t];
    for (int k = 0; k < 3; k++)
        if (!is_in_cavity(d, triangle.neighbours[k], stamp) &&
            tri_signed_area_guarded(p, d.vertices[triangle.vertices[d2d_next(k)]].uv,
                                    d.vertices[triangle.vertices[d2d_previous(k)]].uv) < tolerance)
            return false;
    return true;
}

// Takes triangles out of the region until the point sees its rim; `possible` turns false when one of the first `kept`
// would have to go.
static int shrink_cavity(d2d &d, const vec2 &p, int stamp, int kept, double tolerance, bool &possible)
{
    int_vector &unchecked = d.queue;
    unchecked.clear();
    TRY(unchecked.reserve(d.cavity.count));
    for (int i = d.cavity.count; i-- > 0;)
        unchecked[unchecked.count++] = d.cavity[i];
    while (!unchecked.empty()) {
        const int t = unchecked.back();
        unchecked.count--;
        if (d.triangles[t].stamp != stamp || sees_rim(d, p, t, stamp, tolerance))
            continue;
        if (t == d.cavity[0] || (kept > 1 && t == d.cavity[1])) {
            possible = false;
            return status_ok;
        }
        d.triangles[t].stamp = 0;
        for (const int n : d.triangles[t].neighbours) // have a new edge on the rim
            if (is_in_cavity(d, n, stamp))
                TRY(unchecked.append(n));
    }
    int count = 0;
    for (const int t : d.cavity)
        if (d.triangles[t].stamp == stamp)
            d.cavity[count++] = t;
    d.cavity.count = count;
    return status_ok;
}

// The place for triangle i of those that fill the cavity: of one that was there, of a deleted one, or a new one.
static int take_triangle(d2d &d, int i)
{
    if (i < d.cavity.count)
        return d.cavity[i];
    if (const int t = d.free_triangle) {
        d.free_triangle = d.triangles[t].neighbours[0];
        return t;
    }
    d.circles.count++;
    return d.triangles.count++;
}

// Puts triangles between the vertex and the rim in place of the region.
static int d2d_fill_cavity(d2d &d, int v, int stamp)
{
    d.sides.clear();
    for (const int t : d.cavity)
        for (int k = 0; k < 3; k++)
            if (!is_in_cavity(d, d.triangles[t].neighbours[k], stamp))
                TRY(d2d_append_side(d, t, k, d.sides));
    const int64_t wanted = static_cast<int64_t>(d.triangles.count) + d.sides.count - d.cavity.count;
    if (wanted > INT32_MAX)
        return status_no_memory;
    TRY(d.triangles.reserve(static_cast<int>(wanted)));
    TRY(d.circles.reserve(static_cast<int>(wanted)));

    const bool exterior = d.triangles[d.cavity[0]].exterior;
    for (int i = 0; i < d.sides.count; i++) {
        const d2d_side &side = d.sides[i];
        const int t = take_triangle(d, i);
        d.triangles[t] = {{v, side.from, side.to}, {side.outer, 0, 0}, {side.mark, 0, 0}, exterior, 0};
        d.circles[t].radius2 = -1;
        if (side.outer)
            d.triangles[side.outer].neighbours[side.back] = t;
        d.vertices[side.from].triangle = t;
    }
    // The rim is a ring: the side that begins where this one ends belongs to the next triangle around the vertex.
    for (const d2d_side &side : d.sides) {
        const int t = d.vertices[side.from].triangle, next = d.vertices[side.to].triangle;
        d.triangles[t].neighbours[1] = next;
        d.triangles[next].neighbours[2] = t;
    }
    d.vertices[v].triangle = d.cavity[0];
    return status_ok;
}

static int d2d_insert_point(d2d &d, int v, double tolerance, bool &inserted)
{
    const vec2 p = d.vertices[v].uv;
    if (!(p.x > 0 && p.x < d2d_box_side && p.y > 0 && p.y < d2d_box_side))
        return status_ok;
    TRY(d2d_locate(d, p, d.holding));
    const int kept = d.holding.count;
    if (kept == 0)
        return status_ok;
    if (kept == 2) {
        const d2d_triangle &first = d.triangles[d.holding[0]];
        if (first.marks[d2d_edge_towards(first, d.holding[1])] != d2d_mark_free)
            return status_ok;
    }
    const int stamp = tri_next_visit_tag(d);
    d.cavity.clear();
    for (const int t : d.holding) {
        d.triangles[t].stamp = stamp;
        TRY(d.cavity.append(t));
    }
    TRY(grow_cavity(d, p, stamp));
    bool possible = true;
    TRY(shrink_cavity(d, p, stamp, kept, tolerance, possible));
    if (!possible)
        return status_ok;
    TRY(d2d_fill_cavity(d, v, stamp));
    d.vertices[v].flags |= d2d_vertex_inserted;
    d.cells[d2d_grid_cell(d, p)] = v;
    inserted = true;
    return status_ok;
}

static bool is_pending(const d2d_vertex &vertex)
{
    return (vertex.flags & (d2d_vertex_wanted | d2d_vertex_inserted | d2d_vertex_removed)) == d2d_vertex_wanted;
}

int d2d_insert_vertices(d2d &d)
{
    d.rejected_vertices.clear();
    if (d.triangles.empty())
        return status_error;
    TRY(d2d_rebuild_grid(d));
    double tolerance = first_tolerance;
    int pending = 0;
    for (int pass = 1; pass <= passes; pass++) {
        bool changed = false;
        pending = 0;
        const int first = d.processed_vertices + 1;
        const auto insert = [&](int i) -> int {
            if (!is_pending(d.vertices[first + i]))
                return status_ok;
            bool inserted = false;
            TRY(d2d_insert_point(d, first + i, tolerance, inserted));
            changed |= inserted;
            pending += !inserted;
            return status_ok;
        };
        TRY(for_each_by_halves(d.vertices.count - first, insert));
        if (pending == 0) {
            d.processed_vertices = d.vertex_count();
            return status_ok;
        }
        if (!changed && tolerance == last_tolerance)
            break; // the next pass would find the same
        tolerance = std::max(1e-4 * tolerance, last_tolerance);
    }
    TRY(d.rejected_vertices.reserve(pending));
    for (int v = d.processed_vertices + 1; v < d.vertices.count; v++) {
        if (!is_pending(d.vertices[v]))
            continue;
        int nearest;
        TRY(d2d_nearest_vertex(d, d.vertices[v].uv, nearest));
        TRY(d.rejected_vertices.append({v, nearest}));
    }
    return status_ok;
}
