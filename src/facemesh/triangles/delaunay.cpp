// Point location and insertion. A point removes the triangles whose circumcircle holds it (in a metric: the circle of
// the mean metric of its corners and the point) and is joined to the border of the hole: "Computing Dirichlet
// tessellations".
#include "facemesh/triangles/delaunay.h"

#include "facemesh/metric_length.h"

#include <algorithm>
#include <cmath>

// Areas between minus and plus this value count as zero, so a signed area of -5e-8 still puts the
// place on the edge. The bound is absolute and doesn't scale with the triangle.
constexpr double location_tolerance = 1e-7; // signed area under which a place lies on an edge
constexpr int first_capacity = 71;          // of lists of triangles

// The grid in which points are registered.
constexpr int points_per_cell = 10;
constexpr double side_tolerance = 0.05; // by which the grid there is may differ from the right one
// 46000 * 46000 is 2,116,000,000, just under the int limit of 2,147,483,647, so side * side can't
// overflow.
constexpr int largest_side = 46000;     // the number of cells is an int

int mesh2d_insert_workspace_init(mesh2d_insert_workspace &workspace)
{
    workspace.point = 0;
    TRY(workspace.cavity.reserve(first_capacity));
    return workspace.sides.reserve(first_capacity);
}

// ---- Circumcircles ----

mesh2d_circle mesh2d_circumcircle(const mesh2d &mesh, int triangle)
{
    const int *v = mesh.triangles[triangle].vertices;
    const vec2 &origin = mesh.points[v[0]].uv;
    const vec2 d1 = mesh.points[v[1]].uv - origin, d2 = mesh.points[v[2]].uv - origin;
    // Twice the cross product of the two edges from corner 0, so it's zero for a flat triangle.
    // The infinite radius returned then makes mesh2d_in_circle accept every finite place, and the
    // cavity may swallow flat triangles.
    const double determinant = 2 * cross(d1, d2);
    if (determinant == 0)
        return {origin, INFINITY};
    const double l1 = length2(d1), l2 = length2(d2);
    // Relative to corner 0, which keeps the products small. With d1 = (2, 0) and d2 = (0, 2), the
    // determinant is 8 and both squared lengths are 4, so the offset is (1, 1) and the squared
    // radius 2.
    const vec2 offset = {(l1 * d2.y - l2 * d1.y) / determinant, (l2 * d1.x - l1 * d2.x) / determinant};
    return {origin + offset, length2(offset)};
}

// Whether a place lies in or on a triangle's circumcircle.
static bool mesh2d_in_circle(const mesh2d &mesh, const vec2 &uv, int triangle)
{
    const mesh2d_circle circle = mesh2d_circumcircle(mesh, triangle);
    // A place exactly on the circle counts as inside, unlike in the metric test, which is strict.
    return circle.radius2 >= length2(uv - circle.centre);
}

// The metric of a point, evaluated when it isn't kept yet.
static int vertex_metric(mesh2d &mesh, int point, const mesh2d_metric2d *&metric)
{
    // Callers read the record kept in the mesh through this pointer. The copy below only serves
    // the call.
    metric = &mesh.metrics[point];
    if (metric->flags & mesh2d_size_valid)
        return status_ok;
    mesh2d_metric2d copy;
    return mesh2d_vertex_metric2d(mesh, point, copy);
}

// Does what mesh2d_circumcircle does, with lengths and products taken in one constant metric for
// the whole triangle. It may evaluate corner metrics on the way, which is why the mesh isn't
// const.
int mesh2d_in_circle_metric(mesh2d &mesh, const mesh2d_metric2d &metric, const vec2 &uv, int triangle, int &inside)
{
    inside = 0;
    const int *v = mesh.triangles[triangle].vertices;
    const mesh2d_metric2d *m0, *m1, *m2;
    TRY(vertex_metric(mesh, v[0], m0));
    TRY(vertex_metric(mesh, v[1], m1));
    TRY(vertex_metric(mesh, v[2], m2));
    // The corners' mean plus the point's own metric is twice the mean of the two. The factor
    // scales both squared distances compared below alike, so it needs no division.
    const double m11 = (m0->m11 + m1->m11 + m2->m11) / 3 + metric.m11;
    const double m12 = (m0->m12 + m1->m12 + m2->m12) / 3 + metric.m12;
    const double m22 = (m0->m22 + m1->m22 + m2->m22) / 3 + metric.m22;
    const auto times = [&](const vec2 &d) { return vec2{m11 * d.x + m12 * d.y, m12 * d.x + m22 * d.y}; };

    const vec2 &origin = mesh.points[v[0]].uv;
    const vec2 d1 = mesh.points[v[1]].uv - origin, d2 = mesh.points[v[2]].uv - origin;
    const vec2 r1 = times(d1), r2 = times(d2);
    const double determinant = 2 * cross(r1, r2);
    const double l1 = dot(d1, r1), l2 = dot(d2, r2);
    // The centre c, relative to corner 0, solves r1·c = l1 / 2 and r2·c = l2 / 2. A flat triangle
    // has determinant 0. The infinities or NaNs that follow fail the comparisons below, so such a
    // triangle is never reported as holding the place.
    const vec2 centre = {(l1 * r2.y - l2 * r1.y) / determinant, (l2 * r1.x - l1 * r2.x) / determinant};
    const vec2 to_place = uv - origin - centre;
    const double radius2 = dot(centre, times(centre)), distance2 = dot(to_place, times(to_place));
    if (!(radius2 > 0) || !(distance2 > 0))
        return status_ok;
    inside = distance2 < radius2 && std::sqrt(distance2) < std::sqrt(radius2); // a rounding apart is on the circle
    return status_ok;
}

// ---- Location grid ----

static int location_index(const mesh2d &mesh, double place, double cell)
{
    const double i = place / cell;
    // Places outside the box fall into the border cells. The limit is applied before the cast, so
    // a far place can't overflow the int, and a NaN gives 0.
    return i > 0 ? static_cast<int>(std::min<double>(i, mesh.location_side - 1)) : 0;
}

// The x index is multiplied by the side and the y index added, so dividing a cell number by the
// side gives x back. nearest_registered relies on this order.
static int location_cell(const mesh2d &mesh, const vec2 &uv)
{
    const vec2 d = uv - mesh.box_min;
    return location_index(mesh, d.x, mesh.location_cell.x) * mesh.location_side +
           location_index(mesh, d.y, mesh.location_cell.y);
}

void mesh2d_free_location_grid(mesh2d &mesh)
{
    mesh.location_cells.release();
    // A side of 0 is what the other functions read as "no grid".
    mesh.location_side = 0;
}

int mesh2d_build_location_grid(mesh2d &mesh)
{
    const int capacity = mesh.points.count;
    // For about ten points a cell: a capacity of 1000 gives ceil(sqrt(100)) + 1 = 11, thus 121
    // cells. The capacity counts rather than the points in use, so the grid needn't change with
    // every insertion.
    const int side = static_cast<int>(std::ceil(std::sqrt(static_cast<double>(capacity) / points_per_cell)) + 1);
    // A grid of side 41 is kept for new sides from 39 to 43, as 2 < 2.05. It's kept as it stands:
    // no point is registered anew.
    if (mesh.location_side && std::abs(side - mesh.location_side) < side_tolerance * mesh.location_side)
        return status_ok;
    if (side > largest_side)
        return status_no_memory;
    // Allocated aside, so that a failure leaves the old grid in place.
    buffer<int> cells;
    TRY(cells.resize(side * side));
    mesh.location_cells = std::move(cells);
    mesh.location_side = side;
    const vec2 extent = mesh.box_max - mesh.box_min;
    // A box without width in a direction gets cells of size 1 there, which avoids a division by
    // zero in location_index.
    mesh.location_cell = {extent.x > 0 ? extent.x / side : 1, extent.y > 0 ? extent.y / side : 1};
    // Only points that have a triangle are of use as a start for the walk. Where several share a
    // cell, the last one stays.
    for (int p = 1; p <= mesh.point_count; p++)
        if (mesh.points[p].triangle)
            mesh.location_cells[location_cell(mesh, mesh.points[p].uv)] = p;
    return status_ok;
}

// The point registered nearest to a cell, by squares of cells around it; 0 when there is none within half the grid.
static int nearest_registered(const mesh2d &mesh, const vec2 &uv)
{
    const int cell = location_cell(mesh, uv), side = mesh.location_side;
    if (mesh.location_cells[cell])
        return mesh.location_cells[cell];
    const int ci = cell / side, cj = cell % side;
    for (int r = 1; r <= side / 2; r++)
        for (int i = std::max(ci - r, 0); i <= std::min(ci + r, side - 1); i++) {
            // The first and last row of the square are scanned whole, the rows between only at
            // their two ends. With r = 2 these lie 4 cells apart. Rows cut off by the grid's
            // border aren't scanned in place of the missing ones.
            const int step = i == ci - r || i == ci + r ? 1 : 2 * r; // the cells within the square were empty before
            for (int j = cj - r; j <= cj + r; j += step)
                if (j >= 0 && j < side && mesh.location_cells[i * side + j])
                    return mesh.location_cells[i * side + j];
        }
    return 0;
}

// A triangle when it is live, else the live one of highest number.
static int live_triangle(const mesh2d &mesh, int t)
{
    if (t > 0 && is_live(mesh.triangles[t]))
        return t;
    for (t = mesh.triangle_count; t > 0 && !is_live(mesh.triangles[t]);)
        t--;
    return t;
}

// ---- Location ----

// The signed areas of a place with the edges of a triangle.
static void edge_areas(const mesh2d &mesh, const mesh2d_triangle &triangle, const vec2 &uv, double areas[3])
{
    const vec2 a = mesh.points[triangle.vertices[0]].uv, b = mesh.points[triangle.vertices[1]].uv,
               c = mesh.points[triangle.vertices[2]].uv;
    // Area k belongs to the edge opposite corner k, the one shared with neighbours[k]. All three
    // are positive inside a counter-clockwise triangle, and a negative one tells which neighbour
    // lies towards the place.
    areas[0] = signed_area(uv, b, c);
    areas[1] = signed_area(uv, c, a);
    areas[2] = signed_area(uv, a, b);
}

// Steps across the first edge that has the place beyond it, until no edge has. Each triangle is
// stamped when visited and entered only once, so the walk ends even where it would go in circles.
int mesh2d_locate_point(mesh2d &mesh, const vec2 &uv, int start, buffer<int> &list, int &last)
{
    const int stamp = mesh2d_next_visit_stamp(mesh);
    // Neighbour 0 stands for the outside. Stamped as visited, it stops the walk at the border
    // without a test of its own.
    mesh.triangles[0].stamp = stamp;
    int t = last = live_triangle(mesh, start ? start : 1);
    if (!t)
        return status_error;
    while (true) {
        mesh2d_triangle &triangle = mesh.triangles[t];
        triangle.stamp = stamp;
        double areas[3];
        edge_areas(mesh, triangle, uv, areas);
        int k = 0;
        while (k < 3 && !(areas[k] < -location_tolerance))
            k++;
        if (k == 3) {
            last = t;
            const double smallest = std::min({areas[0], areas[1], areas[2]});
            // On an edge or a corner the list stays empty, but last names this triangle, from
            // which the robust search can start.
            return smallest > location_tolerance ? list.append(t) : status_ok;
        }
        t = triangle.neighbours[k];
        if (mesh.triangles[t].stamp == stamp) {
            if (t)
                last = t;
            return status_ok;
        }
    }
}

// A depth-first search that can visit every triangle it can reach, so it also copes with places
// where the plain walk gives up. It uses mesh.scratch as its stack, so the list must be another
// buffer.
int mesh2d_locate_point_robust(mesh2d &mesh, const vec2 &uv, int start, buffer<int> &list)
{
    const int stamp = mesh2d_next_visit_stamp(mesh);
    mesh.triangles[0].stamp = stamp;
    buffer<int> &stack = mesh.scratch;
    stack.clear();
    int t = live_triangle(mesh, start ? start : 1), best = t;
    if (!t)
        return status_error;
    double smallest_penalty = INFINITY;
    while (t) {
        mesh2d_triangle &triangle = mesh.triangles[t];
        triangle.stamp = stamp;
        double areas[3], penalty = 0;
        edge_areas(mesh, triangle, uv, areas);
        int inside = 0, on = -1, outside = 0;
        for (int k = 0; k < 3; k++) {
            // Adds up how far the place lies beyond the edges: areas of 3, -1 and -0.5 give 1.5.
            // The triangle with the smallest sum is the answer when none holds the place.
            penalty -= std::min(areas[k], 0.0);
            if (areas[k] > location_tolerance)
                inside++;
            else if (areas[k] < -location_tolerance)
                outside++;
            else
                on = k;
        }
        // Two areas clearly positive and the third within the tolerance mean a place on that edge.
        // The triangle beyond it is listed too, unless the edge is on the border.
        if (inside == 3 || (inside == 2 && outside == 0)) {
            TRY(list.append(t));
            return inside == 2 && triangle.neighbours[on] ? list.append(triangle.neighbours[on]) : status_ok;
        }
        if (penalty < smallest_penalty) {
            smallest_penalty = penalty;
            best = t;
        }
        if (penalty == 0 && inside) // on a vertex: nothing holds the place better
            break;

        // On across the edge that the place is furthest beyond; the other ways are kept for later.
        int order[3] = {0, 1, 2};
        // The most negative area comes first.
        std::stable_sort(order, order + 3, [&](int i, int j) { return areas[i] < areas[j]; });
        int next = 0, ways = 0;
        for (int k : order)
            if (const int n = triangle.neighbours[k]; mesh.triangles[n].stamp != stamp && ways++ == 0)
                next = n;
        // Only triangles with a further unvisited neighbour are worth coming back to.
        if (ways > 1)
            TRY(stack.append(t));
        // The triangle on top stays until all its neighbours are visited. When the stack runs
        // empty, next stays 0 and the outer loop ends.
        while (!next && stack.count > 0) {
            for (int n : mesh.triangles[stack.back()].neighbours)
                if (!next && mesh.triangles[n].stamp != stamp)
                    next = n;
            if (!next)
                stack.count--;
        }
        t = next;
    }
    return list.append(best);
}

// Searches breadth first among the triangles around a, starting from the one the point refers to.
// It overwrites mesh.scratch and leaves it empty.
int mesh2d_find_edge(mesh2d &mesh, int a, int b, int &triangle)
{
    triangle = 0;
    buffer<int> &queue = mesh.scratch;
    queue.clear();
    const int first = mesh.points[a].triangle;
    if (!first)
        return status_ok;
    const int stamp = mesh2d_next_visit_stamp(mesh);
    mesh.triangles[0].stamp = mesh.triangles[first].stamp = stamp;
    TRY(queue.append(first));
    for (int i = 0; i < queue.count; i++) {
        const mesh2d_triangle &t = mesh.triangles[queue[i]];
        const int at = corner_of(t, a);
        if (at >= 0 && corner_of(t, b) >= 0) {
            triangle = queue[i];
            break;
        }
        for (int k = 0; k < 3; k++) {
            const int n = t.neighbours[k];
            // The edge opposite a leads away from a, so it isn't crossed. Going both ways from the
            // first triangle also covers a fan cut by the border.
            if (k == at || mesh.triangles[n].stamp == stamp)
                continue;
            mesh.triangles[n].stamp = stamp;
            TRY(queue.append(n));
        }
    }
    queue.clear();
    return status_ok;
}

// ---- Cavity ----

// Entry 0 is there for what has no next side in a broken mesh.
static int clear_sides(mesh2d_insert_workspace &workspace)
{
    workspace.sides.clear();
    return workspace.sides.append({});
}

static int append_side(const mesh2d &mesh, mesh2d_insert_workspace &workspace, int t, int k)
{
    const int *v = mesh.triangles[t].vertices;
    // Seen from inside the triangle, the side runs counter-clockwise, so its signed area with a
    // place on the inner side is positive.
    return workspace.sides.append({t, k, v[next_corner(k)], v[previous_corner(k)]});
}

// Works from stamps alone: every edge whose neighbour doesn't carry the workspace's stamp is a
// side. The sides of one triangle come one after the other, as mesh2d_delaunay_fill needs.
int mesh2d_find_cavity_sides(const mesh2d &mesh, mesh2d_insert_workspace &workspace)
{
    TRY(clear_sides(workspace));
    for (const int t : workspace.cavity)
        for (int k = 0; k < 3; k++)
            if (mesh.triangles[mesh.triangles[t].neighbours[k]].stamp != workspace.stamp)
                TRY(append_side(mesh, workspace, t, k));
    return status_ok;
}

// Adds to the cavity the neighbours that the criterion wants, breadth first, and finds its sides on the way.
template <mesh2d_criterion criterion> static int grow_cavity(mesh2d &mesh, mesh2d_insert_workspace &workspace)
{
    buffer<int> &cavity = workspace.cavity;
    const int stamp = workspace.stamp;
    const vec2 uv = mesh.points[workspace.point].uv;
    const bool coloured = !mesh.colours.empty();
    const auto joins = [&](int n) {
        if (coloured && mesh.colours[n] != workspace.colour)
            return false;
        int inside;
        if constexpr (criterion == mesh2d_criterion::isotropic)
            inside = mesh2d_in_circle(mesh, uv, n);
        else if (mesh2d_in_circle_metric(mesh, workspace.metric, uv, n, inside) != status_ok)
            return false; // a corner without metric stays where it is
        if (!inside)
            return false;
        // The cavity stays a tree: a triangle that touches it on two sides would close a ring around a vertex.
        int touching = 0;
        for (const int other : mesh.triangles[n].neighbours)
            touching += mesh.triangles[other].stamp == stamp;
        // The one is the triangle it is reached from. A tree of n triangles has n + 2 sides and no
        // vertex in its interior, so the filling loses no vertex.
        return touching == 1;
    };
    TRY(clear_sides(workspace));
    // The cavity is its own queue, so the count is read anew at each turn as triangles are
    // appended.
    for (int i = 0; i < cavity.count; i++) {
        const int t = cavity[i];
        for (int k = 0; k < 3; k++) {
            const int n = mesh.triangles[t].neighbours[k];
            if (mesh.triangles[n].stamp == stamp)
                continue;
            // Constrained edges and the border are never crossed.
            if (n && !mesh.triangles[t].kinds[k] && joins(n)) {
                mesh.triangles[n].stamp = stamp;
                TRY(cavity.append(n));
            } else {
                // This side stays valid while the cavity grows. If n is reached again from another
                // triangle, it touches the cavity at least twice and is refused.
                TRY(append_side(mesh, workspace, t, k));
            }
        }
    }
    return status_ok;
}

// Whether the point sees the border of a cavity triangle with more than the tolerance.
static bool sees_border(const mesh2d &mesh, const mesh2d_triangle &t, const vec2 &uv, int stamp, double tolerance)
{
    // Written as a negated comparison, so that a NaN area counts as not seen.
    for (int k = 0; k < 3; k++)
        if (mesh.triangles[t.neighbours[k]].stamp != stamp &&
            !(signed_area(mesh.points[t.vertices[next_corner(k)]].uv, mesh.points[t.vertices[previous_corner(k)]].uv,
                          uv) >= tolerance))
            return false;
    return true;
}

// Locates the point, grows the cavity from there and checks that the point sees every side. The
// status is set ahead of each step, so an early return leaves the reason behind.
int mesh2d_delaunay_cavity(mesh2d &mesh, mesh2d_insert_workspace &workspace, float tolerance, int allow_shrink, int &ok)
{
    ok = 0;
    buffer<int> &cavity = workspace.cavity;
    cavity.clear();
    const vec2 uv = mesh.points[workspace.point].uv;

    int start = workspace.start, last = 0;
    if (mesh.location_side)
        start = mesh.points[nearest_registered(mesh, uv)].triangle;
    TRY(mesh2d_locate_point(mesh, uv, start, cavity, last));
    // Without allow_shrink, a point on an edge remains not located.
    if (cavity.empty() && allow_shrink)
        TRY(mesh2d_locate_point_robust(mesh, uv, last, cavity));
    workspace.status = mesh2d_cavity_not_located;
    if (cavity.empty())
        return status_ok;

    // Kept because these triangles hold the point and must not leave the cavity when it shrinks.
    const int located[2] = {cavity[0], cavity.count > 1 ? cavity[1] : 0};
    if (located[1]) {
        const int k = edge_towards(mesh.triangles[located[0]], located[1]);
        workspace.status = mesh2d_cavity_constrained;
        if (mesh.triangles[located[0]].kinds[k])
            return status_ok;
    }
    // A fresh stamp, as the searches have marked the triangles they passed and triangle 0 with
    // theirs, and those would pass for cavity.
    const int stamp = mesh2d_next_visit_stamp(mesh); // carried by the cavity's triangles from here on
    workspace.status = mesh2d_cavity_colour;
    for (int t : cavity) {
        if (workspace.colour && !mesh.colours.empty() && mesh.colours[t] != workspace.colour)
            return status_ok;
        mesh.triangles[t].stamp = stamp;
    }
    workspace.status = mesh2d_cavity_built;
    workspace.stamp = stamp;

    if (workspace.criterion == mesh2d_criterion::metric)
        TRY(grow_cavity<mesh2d_criterion::metric>(mesh, workspace));
    else
        TRY(grow_cavity<mesh2d_criterion::isotropic>(mesh, workspace));
    const auto is_seen = [&](const mesh2d_cavity_side &side) {
        return signed_area(mesh.points[side.first].uv, mesh.points[side.last].uv, uv) >= tolerance;
    };
    // Entry 0 is no side and is skipped.
    ok = std::all_of(workspace.sides.begin() + 1, workspace.sides.end(), is_seen);
    if (ok || !allow_shrink)
        return status_ok;

    // A triangle that leaves the cavity gives its neighbours there a new border.
    buffer<int> &doubtful = mesh.scratch;
    TRY(doubtful.copy_from(cavity));
    const int grown = cavity.count;
    while (doubtful.count > 0) {
        // Taken from the end. A triangle may be listed more than once, and one that has left
        // already is passed over by its stamp.
        const int t = doubtful.data[--doubtful.count];
        mesh2d_triangle &triangle = mesh.triangles[t];
        if (triangle.stamp != stamp || sees_border(mesh, triangle, uv, stamp, tolerance))
            continue;
        // The point can't be inserted without this triangle: ok stays 0, while the status still
        // says built.
        if (t == located[0] || t == located[1])
            return status_ok;
        // Zero takes the triangle out of the cavity at once for the tests that follow.
        triangle.stamp = 0;
        cavity.count--;
        for (const int n : triangle.neighbours)
            if (n && mesh.triangles[n].stamp == stamp)
                TRY(doubtful.append(n));
    }
    // Closes the gaps. The count was lowered with each departure, so the returned end isn't
    // needed. The order is kept, so cavity[0] is still the first located triangle.
    std::remove_if(cavity.data, cavity.data + grown, [&](int t) { return mesh.triangles[t].stamp != stamp; });
    ok = 1;
    // The sides found while growing may belong to triangles that have left.
    return mesh2d_find_cavity_sides(mesh, workspace);
}

// Joins the point to every side in two passes: the first makes the triangles and their links
// outwards, the second links them to each other. Needs the sides in the order in which the cavity
// functions leave them.
int mesh2d_delaunay_fill(mesh2d &mesh, mesh2d_insert_workspace &workspace)
{
    buffer<mesh2d_cavity_side> &sides = workspace.sides;
    if (workspace.cavity.empty())
        return status_error;
    // A tree of n triangles has n + 2 sides, so this is room enough even if no old triangle were
    // reused.
    TRY(mesh2d_reserve(mesh, 0, workspace.cavity.count + 2));
    const int point = workspace.point;
    // Only the lowest two bits pass to the new triangles: 6 becomes 2.
    const int region = mesh.triangles[workspace.cavity[0]].region & 3;
    for (const int t : workspace.cavity) {
        if (mesh.triangles[t].pair)
            mesh2d_unpair(mesh, t);
        // A triangle without any side isn't refilled below and keeps this 0.
        mesh.triangles[t].vertices[0] = 0;
    }

    // A triangle over every side. The first one of each triangle that goes takes its place.
    int replaced = 0;
    for (int i = 1; i < sides.count; i++) {
        mesh2d_cavity_side &side = sides[i];
        const int t = side.triangle, k = side.corner;
        // Lets the second pass find the side that begins at a given vertex.
        mesh.points[side.first].link = i;
        // Relies on the sides of one triangle being consecutive. The point goes into corner k,
        // opposite the side, so neighbours[k] and kinds[k] are right already.
        if (t != replaced) {
            replaced = t;
            mesh2d_triangle &triangle = mesh.triangles[t];
            triangle.vertices[k] = point;
            triangle.vertices[next_corner(k)] = side.first;
            triangle.vertices[previous_corner(k)] = side.last;
            triangle.region = region & 3;
            mesh2d_triangle_changed(mesh, t);
            mesh.points[point].triangle = t;
            continue;
        }
        side.triangle = mesh2d_add_triangle(mesh, point, side.first, side.last);
        side.corner = 0;
        mesh2d_triangle &triangle = mesh.triangles[side.triangle];
        // The old triangle still has its outward links, although its vertices are new: the inner
        // ones are overwritten only in the second pass.
        const int n = mesh.triangles[t].neighbours[k];
        triangle.region = region & 3;
        triangle.neighbours[0] = n;
        triangle.kinds[0] = mesh.triangles[t].kinds[k];
        if (n) {
            mesh2d_triangle &outside = mesh.triangles[n];
            const int back = edge_towards(outside, t);
            if (back < 0)
                return status_error;
            // The triangle outside still pointed to t, which now stands over another side.
            outside.neighbours[back] = side.triangle;
            triangle.kinds[0] = outside.kinds[back];
        }
        if (!mesh.colours.empty())
            mesh.colours[side.triangle] = static_cast<uint16_t>(workspace.colour);
    }

    // Each triangle meets the one over the side that goes on from its last vertex.
    for (int i = 1; i < sides.count; i++) {
        const mesh2d_cavity_side &side = sides[i];
        mesh2d_point &vertex = mesh.points[side.last];
        const int j = vertex.link;
        const mesh2d_cavity_side &next = sides[j];
        // Both name the edge between the point and the shared vertex. If side 1 runs from 5 to 7
        // and side 2 from 7 to 9, points[7].link is 2, and the two triangles meet along the edge
        // from the point to 7.
        const int edge = next_corner(side.corner), next_edge = previous_corner(next.corner);
        mesh.triangles[side.triangle].neighbours[edge] = next.triangle;
        mesh.triangles[side.triangle].kinds[edge] = 0;
        mesh.triangles[next.triangle].neighbours[next_edge] = side.triangle;
        mesh.triangles[next.triangle].kinds[next_edge] = 0;
        // The triangle noted before may have lost this vertex, while both of these have it.
        vertex.triangle = sides[std::min(i, j)].triangle;
        // Each vertex of the border ends just one side, so its link is read once and can be
        // cleared here.
        vertex.link = 0;
    }
    return status_ok;
}

// When ok is 0 the filling is skipped and vertices and neighbours stay as they were; only stamps,
// scratch and cached metrics may have changed.
int mesh2d_insert_point(mesh2d &mesh, mesh2d_insert_workspace &workspace, float tolerance, int allow_shrink, int &ok)
{
    TRY(mesh2d_delaunay_cavity(mesh, workspace, tolerance, allow_shrink, ok));
    if (!ok)
        return status_ok;
    TRY(mesh2d_delaunay_fill(mesh, workspace));
    mesh2d_point &point = mesh.points[workspace.point];
    point.flags |= mesh2d_point_inserted;
    // The newest point replaces the one registered in its cell, so the next search nearby starts
    // close to it.
    if (mesh.location_side)
        mesh.location_cells[location_cell(mesh, point.uv)] = workspace.point;
    return status_ok;
}
