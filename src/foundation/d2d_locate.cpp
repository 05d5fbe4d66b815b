// Finding the triangles that hold a point of the triangulation.
//
// A straight walk mostly does. Where it ends without a clear answer, beside needles, on vertices and edges, a walk with
// a memory goes on, which tries every triangle if need be. All tests are areas with a tolerance, so that several
// triangles may seem to hold a point near a vertex: there the surroundings are searched for one that surely does.
#include "foundation/d2d_kernel.h"
#include "foundation/geometry.h"

constexpr double area_tolerance = 1e-5;
constexpr double near2 = 1e-6; // squared distance from a triangle that may hold a point within the tolerance
constexpr int last_stamp = 10000000;

// ---- Areas ----

// Longest side times perimeter over area.
static double tri_shape_measure(const vec2 &a, const vec2 &b, const vec2 &c, double area)
{
    const double ab = length(b - a), bc = length(c - b), ca = length(a - c);
    return area == 0 ? INFINITY : std::max({ab, bc, ca}) * (ab + bc + ca) / area;
}

double tri_signed_area_guarded(const vec2 &a, const vec2 &b, const vec2 &c)
{
    constexpr double needle = 1e6 / equilateral_shape; // a million times worse than an equilateral triangle
    const double area = 0.5 * cross(b - a, c - b);
    if (area >= 0.5)
        return area;
    // The perimeter is at most three times the longest side: most triangles pass without a square root.
    const double longest2 = std::max({length2(b - a), length2(c - b), length2(a - c)});
    if (3 * longest2 > needle * std::abs(area) && tri_shape_measure(a, b, c, std::abs(area)) > needle)
        return 0;
    return area;
}

// The area that the point spans with the edge opposite a corner.
static double area_before(const d2d &d, const d2d_triangle &t, int edge, const vec2 &p)
{
    return tri_signed_area_guarded(p, d.vertices[t.vertices[d2d_next(edge)]].uv,
                                   d.vertices[t.vertices[d2d_previous(edge)]].uv);
}

int tri_next_visit_tag(d2d &d)
{
    if (++d.stamp > last_stamp) {
        for (d2d_triangle &t : d.triangles)
            t.stamp = 0;
        d.stamp = 1;
    }
    d.triangles[0].stamp = d.stamp;
    return d.stamp;
}

// ---- Walks ----

int tri_locate_walk(d2d &d, const vec2 &p, int start, int_vector &holding, int &last)
{
    const int stamp = tri_next_visit_tag(d);
    for (int t = start;;) {
        d2d_triangle &triangle = d.triangles[t];
        triangle.stamp = stamp;
        last = t;
        bool strictly = true;
        int edge = 0;
        for (; edge < 3; edge++) {
            const double area = area_before(d, triangle, edge, p);
            if (area < -area_tolerance)
                break;
            strictly &= area > area_tolerance;
        }
        if (edge == 3)
            return strictly ? holding.append(t) : status_ok;
        t = triangle.neighbours[edge];
        if (d.triangles[t].stamp == stamp) {
            last = t ? t : start;
            return status_ok;
        }
    }
}

enum { positive, zero, negative };

// The signs of the areas before the three edges, and the sum of the negative ones.
static double corner_signs(const d2d &d, const d2d_triangle &t, const vec2 &p, int signs[3])
{
    double outside = 0;
    for (int k = 0; k < 3; k++) {
        const double area = area_before(d, t, k, p);
        signs[k] = area > area_tolerance ? positive : area < -area_tolerance ? negative : zero;
        if (signs[k] == negative)
            outside -= area;
    }
    return outside;
}

// Lists the triangle, and the one beyond the edge on which the point lies, when the signs tell so.
static int list_holding(const d2d_triangle &triangle, int t, const int signs[3], int_vector &holding)
{
    if (signs[0] + signs[1] + signs[2] > zero)
        return status_ok; // neither all positive nor all but one zero
    TRY(holding.append(t));
    for (int k = 0; k < 3; k++)
        if (signs[k] == zero && triangle.neighbours[k])
            TRY(holding.append(triangle.neighbours[k]));
    return status_ok;
}

// Squared distance to an edge.
static double edge_distance2(const d2d &d, const d2d_triangle &t, int edge, const vec2 &p)
{
    double where;
    return point_segment_dist2_2d(p, d.vertices[t.vertices[d2d_next(edge)]].uv,
                                  d.vertices[t.vertices[d2d_previous(edge)]].uv, where);
}

static double triangle_distance2(const d2d &d, const d2d_triangle &t, const vec2 &p)
{
    double nearest = INFINITY;
    for (int k = 0; k < 3; k++)
        if (orient2d(d.vertices[t.vertices[d2d_next(k)]].uv, d.vertices[t.vertices[d2d_previous(k)]].uv, p) <= 0)
            nearest = std::min(nearest, edge_distance2(d, t, k, p));
    return nearest < INFINITY ? nearest : 0;
}

// Calls visit(triangle) for all triangles that meet the disc around p, from one that does. The visit may shrink the
// disc, and ends it by a negative radius.
template <class function>
static int visit_disc(d2d &d, const vec2 &p, const double &radius2, int start, function &&visit)
{
    const int stamp = tri_next_visit_tag(d);
    d.queue.clear();
    d.triangles[start].stamp = stamp;
    TRY(d.queue.append(start));
    for (int i = 0; i < d.queue.count; i++) {
        const int t = d.queue[i];
        TRY(visit(t));
        if (radius2 < 0)
            break;
        for (int k = 0; k < 3; k++) {
            d2d_triangle &next = d.triangles[d.triangles[t].neighbours[k]];
            if (next.stamp == stamp || !(edge_distance2(d, d.triangles[t], k, p) <= radius2))
                continue;
            next.stamp = stamp;
            TRY(d.queue.append(d.triangles[t].neighbours[k]));
        }
    }
    return status_ok;
}

// The order in which to try the neighbours of a triangle, by the signs before its three edges: the neighbour across an
// edge before which the point surely lies comes last. Where all signs are positive, or all but one, the triangle holds
// the point and no neighbour is tried.
constexpr uint8_t neighbour_orders[3][3][3][3] = {
    {{{}, {}, {2, 0, 1}}, {{}, {1, 2, 0}, {1, 2, 0}}, {{1, 0, 2}, {2, 1, 0}, {1, 2, 0}}},
    {{{}, {2, 0, 1}, {2, 0, 1}}, {{0, 1, 2}, {2, 1, 0}, {2, 1, 0}}, {{1, 0, 2}, {1, 2, 0}, {1, 2, 0}}},
    {{{0, 2, 1}, {0, 2, 1}, {0, 2, 1}}, {{0, 1, 2}, {0, 1, 2}, {0, 2, 1}}, {{0, 1, 2}, {0, 1, 2}, {0, 1, 2}}}};

// The first neighbour to try among those that the walk has not visited, and their number.
static int next_neighbour(const d2d &d, const d2d_triangle &triangle, const int signs[3], int stamp, int &unvisited)
{
    int next = 0;
    unvisited = 0;
    for (const uint8_t k : neighbour_orders[signs[0]][signs[1]][signs[2]]) {
        const int neighbour = triangle.neighbours[k];
        if (d.triangles[neighbour].stamp == stamp)
            continue;
        next = next ? next : neighbour;
        unvisited++;
    }
    return next;
}

// Goes back to the last triangle on the path with a neighbour that was not visited, and answers that neighbour; 0 when
// none is left.
static int next_from_path(const d2d &d, int_vector &path, int stamp)
{
    while (!path.empty()) {
        const int *neighbours = d.triangles[path.back()].neighbours;
        path.count--;
        for (int k = 0; k < 3; k++) {
            if (d.triangles[neighbours[k]].stamp == stamp)
                continue;
            path.count += k < 2; // there may be more
            return neighbours[k];
        }
    }
    return 0;
}

// For a point on a vertex, or nearly so: lists the first triangle around it that surely holds it, else triangle t.
static int hold_at_vertex(d2d &d, const vec2 &p, int t, double radius2, int_vector &holding)
{
    const int found = holding.count;
    TRY(visit_disc(d, p, radius2, t, [&](int near) {
        int signs[3];
        corner_signs(d, d.triangles[near], p, signs);
        const int status = list_holding(d.triangles[near], near, signs, holding);
        if (holding.count > found)
            radius2 = -1;
        return status;
    }));
    return holding.count > found ? status_ok : holding.append(t);
}

int tri_locate_robust(d2d &d, const vec2 &p, int start, int_vector &holding)
{
    const int found = holding.count, stamp = tri_next_visit_tag(d);
    int_vector &path = d.queue; // triangles with neighbours that were passed by
    path.clear();
    int nearest = 0; // the answer when none holds the point
    double least_outside = INFINITY;
    for (int t = start; t;) {
        d2d_triangle &triangle = d.triangles[t];
        triangle.stamp = stamp;
        int signs[3];
        const double outside = corner_signs(d, triangle, p, signs);
        TRY(list_holding(triangle, t, signs, holding));
        if (holding.count > found)
            return status_ok;
        if (outside > 0) {
            if (outside < least_outside) {
                least_outside = outside;
                nearest = t;
            }
        } else if (const double distance2 = triangle_distance2(d, triangle, p); distance2 <= near2) {
            return hold_at_vertex(d, p, t, distance2, holding);
        }
        int unvisited = 0;
        const int next = next_neighbour(d, triangle, signs, stamp, unvisited);
        if (unvisited > 1)
            TRY(path.append(t));
        t = next ? next : next_from_path(d, path, stamp);
    }
    return nearest ? holding.append(nearest) : status_ok;
}

// ---- The vertex grid ----

int d2d_grid_cell(const d2d &d, const vec2 &p)
{
    int cell = 0;
    for (int axis = 0; axis < 2; axis++) {
        const double i = (p[axis] - d.low[axis]) / (d.high[axis] - d.low[axis]) * d.cells_a_side;
        cell = cell * d.cells_a_side + (!(i > 0) ? 0 : i < d.cells_a_side ? static_cast<int>(i) : d.cells_a_side - 1);
    }
    return cell;
}

int d2d_rebuild_grid(d2d &d)
{
    const int wanted = static_cast<int>(std::ceil(std::sqrt((d.vertex_count() + 1) / 10.0))) + 1;
    if (std::abs(wanted - d.cells_a_side) < 0.05 * d.cells_a_side)
        return status_ok;
    buffer<int> cells;
    TRY(cells.reserve_exact(wanted * wanted));
    TRY(cells.resize(wanted * wanted));
    d.cells.swap(cells);
    d.cells_a_side = wanted;
    for (int v = 1; v < d.vertices.count; v++)
        if (d.vertices[v].triangle)
            d.cells[d2d_grid_cell(d, d.vertices[v].uv)] = v;
    return status_ok;
}

// A triangle at the vertex of a cell, 0 when there is none: the vertex may have been removed, and its number too.
static int cell_triangle(const d2d &d, int cell)
{
    const int v = d.cells[cell];
    return v < d.vertices.count ? d.vertices[v].triangle : 0;
}

// A triangle near a point: of the nearest cell that has one.
static int start_triangle(const d2d &d, const vec2 &p)
{
    const int m = d.cells_a_side, cell = d2d_grid_cell(d, p), u = cell / m, v = cell % m;
    for (int reach = 0; reach < m; reach++) {
        for (int i = std::max(u - reach, 0); i <= std::min(u + reach, m - 1); i++) {
            const int step = std::abs(i - u) == reach || reach == 0 ? 1 : 2 * reach; // only the rim is new
            for (int j = v - reach; j <= v + reach; j += step)
                if (const int t = j >= 0 && j < m ? cell_triangle(d, i * m + j) : 0)
                    return t;
        }
    }
    return 0;
}

int d2d_locate(d2d &d, const vec2 &p, int_vector &holding)
{
    holding.clear();
    int t = d.cells.empty() ? 0 : start_triangle(d, p);
    if (!t)
        return status_ok;
    TRY(tri_locate_walk(d, p, t, holding, t));
    return holding.empty() ? tri_locate_robust(d, p, t, holding) : status_ok;
}

// ---- Questions about points ----

// The point of the working box nearest to p.
static vec2 into_box(const vec2 &p)
{
    return {std::fmax(0, std::fmin(p.x, d2d_box_side)), std::fmax(0, std::fmin(p.y, d2d_box_side))};
}

int tri_locate(d2d &d, const vec2 &uv, bool &inside)
{
    inside = false;
    TRY(d2d_locate(d, into_box({d.scale.x * uv.x + d.offset.x, d.scale.y * uv.y + d.offset.y}), d.holding));
    for (const int t : d.holding)
        inside |= !d.triangles[t].exterior;
    return status_ok;
}

int d2d_nearest_vertex(d2d &d, const vec2 &p, int &nearest)
{
    nearest = 0;
    TRY(d2d_locate(d, into_box(p), d.holding));
    double distance2 = INFINITY;
    if (d.holding.empty())
        return status_ok;
    return visit_disc(d, p, distance2, d.holding[0], [&](int t) {
        for (const int v : d.triangles[t].vertices) {
            const double to_v = length2(d.vertices[v].uv - p);
            if (to_v < distance2 || (to_v == distance2 && v < nearest)) {
                distance2 = to_v;
                nearest = v;
            }
        }
        return status_ok;
    });
}
