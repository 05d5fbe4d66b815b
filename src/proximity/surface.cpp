// The surface as the search sees it: with neighbours, components whose triangles are all turned the same way, normals,
// borders, and the spaces between.
#include "proximity/proximity.h"

#include "ploop.h"

#include <algorithm>

// 0x1p-23 is the spacing of single-precision numbers just above 1, so the factor is about 1.2e-6:
// a surface 1000 long gets an epsilon of about 0.0012.
constexpr double relative_epsilon = 10 * 0x1p-23; // of the longest extent
constexpr double bad_shape = 1e-4;

// ---- From the mesh ----

int prox_surface_from_mesh(orvel_mesh *mesh, prox_surface &surface)
{
    int32_t vertices = 0, triangles = 0;
    TRY(orvel_mesh_get_vertex_count(mesh, &vertices));
    TRY(orvel_mesh_get_triangle_count(mesh, &triangles));
    // Vertices and triangles keep their numbers from the mesh, which start at 1. Entry 0 stays
    // unused, so that 0 can stand for no neighbour and for no component yet.
    TRY(surface.vertices.resize(vertices + 1));
    TRY(surface.triangles.resize(triangles + 1));
    for (int i = 1; i <= vertices; i++)
        TRY(orvel_mesh_get_vertex_coordinates(mesh, i, surface.vertices[i].xyz.data()));
    for (int i = 1; i <= triangles; i++)
        TRY(orvel_mesh_get_triangle_vertices(mesh, i, surface.triangles[i].vertices));
    // The box starts inside out, so the first vertex sets both ends.
    surface.low = {INFINITY, INFINITY, INFINITY};
    surface.high = -surface.low;
    for (int i = 1; i <= vertices; i++)
        for (int axis = 0; axis < 3; axis++) {
            surface.low[axis] = std::min(surface.low[axis], surface.vertices[i].xyz[axis]);
            surface.high[axis] = std::max(surface.high[axis], surface.vertices[i].xyz[axis]);
        }
    const vec3 extent = surface.high - surface.low;
    // Without vertices every extent is minus infinity; the 0.0 in the list then makes epsilon 0.
    surface.epsilon = relative_epsilon * std::max({extent.x, extent.y, extent.z, 0.0});
    return status_ok;
}

// ---- Numbering ----

// The places of `points`, which count from 1, along the curve.
static int number_points(const prox_surface &surface, ploop *loops, const buffer<vec3> &points, buffer<int> &numbers)
{
    const double box[6] = {surface.low.x, surface.low.y, surface.low.z, surface.high.x, surface.high.y, surface.high.z};
    TRY(numbers.resize(points.count));
    return ploop_hilbert_renumber(loops, box, points.count - 1, points.data->data(), numbers.data);
}

// Moves record i to place numbers[i]: with numbers[5] = 2, record 5 becomes record 2. The numbers
// must be a permutation of 1 to count - 1, as a duplicate would overwrite a record. A second
// buffer is needed because a move in place would destroy records still to be read.
template <class record> static int reorder(const buffer<int> &numbers, buffer<record> &records)
{
    buffer<record> moved;
    TRY(moved.resize(records.count));
    for (int i = 1; i < records.count; i++)
        moved[numbers[i]] = records[i];
    records.swap(moved);
    return status_ok;
}

// Has to run before prox_geometry_prepare: it rewrites the corners of the triangles but not their
// neighbours or the sides, which would go on naming triangles by old numbers. new_numbers stays in
// the surface and leads from a vertex's old number to its new one.
int prox_renumber_hilbert(prox_surface &surface, ploop *loops)
{
    buffer<vec3> points;
    buffer<int> triangle_numbers;
    TRY(points.resize(surface.vertices.count));
    for (int i = 1; i < points.count; i++)
        points[i] = surface.vertices[i].xyz;
    TRY(number_points(surface, loops, points, surface.new_numbers));
    TRY(points.resize(surface.triangles.count));
    for (int i = 1; i < points.count; i++) {
        int(&v)[3] = surface.triangles[i].vertices;
        // The centre is taken while the corners still hold old numbers and the vertices still lie
        // in their old places; only then are the corners renumbered. For the same reason the
        // vertices move after this loop.
        points[i] = (surface.vertices[v[0]].xyz + surface.vertices[v[1]].xyz + surface.vertices[v[2]].xyz) / 3;
        for (int &corner : v)
            corner = surface.new_numbers[corner];
    }
    TRY(number_points(surface, loops, points, triangle_numbers));
    TRY(reorder(surface.new_numbers, surface.vertices));
    return reorder(triangle_numbers, surface.triangles);
}

// ---- Neighbours ----

static void join(prox_surface &surface, const prox_side &p, const prox_side &q)
{
    // The link is kept at both ends: each triangle knows the other and the number that the common
    // side has there.
    prox_triangle &from = surface.triangles[p.triangle], &to = surface.triangles[q.triangle];
    from.neighbours[p.side] = q.triangle;
    from.sides[p.side] = static_cast<char>(q.side);
    to.neighbours[q.side] = p.triangle;
    to.sides[q.side] = static_cast<char>(p.side);
}

// Two triangles at a side are neighbours, more are not.
static int prox_build_adjacency(prox_surface &surface)
{
    buffer<prox_side> &sides = surface.sides;
    TRY(sides.reserve_exact(3 * surface.triangle_count()));
    for (int t = 1; t < surface.triangles.count; t++)
        for (int k = 0; k < 3; k++) {
            const int(&v)[3] = surface.triangles[t].vertices;
            // Side k lies opposite corner k. Its ends are put in ascending order, so that
            // triangles running along it in either direction get the same key.
            const auto [a, b] = std::minmax(v[(k + 1) % 3], v[(k + 2) % 3]);
            TRY(sides.append({a, b, t, k}));
        }
    // Sorting brings the triangles at a side together; the triangle number settles their order
    // within the group.
    std::sort(sides.begin(), sides.end(), [](const prox_side &p, const prox_side &q) {
        return p.a != q.a ? p.a < q.a : p.b != q.b ? p.b < q.b : p.triangle < q.triangle;
    });
    prox_for_each_side(surface, [&](const prox_side *first, const prox_side *last) {
        if (last - first == 2)
            join(surface, first[0], first[1]);
        else if (last - first > 2)
            surface.vertices[first->a].non_manifold = surface.vertices[first->b].non_manifold = true;
    });
    return status_ok;
}

// ---- Components ----

// Whether a triangle and its neighbour run along their common side in the same direction, as they should not.
static bool runs_along(const prox_surface &surface, const prox_triangle &t, int side)
{
    const prox_triangle &other = surface.triangles[t.neighbours[side]];
    // Triangles turned the same way run along a common side in opposite directions. For (1, 2, 3)
    // and (2, 3, 4) both go from 2 to 3, so this is true; with (3, 2, 4) as the second it is
    // false.
    return other.vertices[(t.sides[side] + 1) % 3] == t.vertices[(side + 1) % 3];
}

// Turns a triangle over by swapping the corners of one of its sides.
static void flip(prox_surface &surface, int triangle, int side)
{
    prox_triangle &t = surface.triangles[triangle];
    // The corner opposite `side` stays, so that side keeps its number and its neighbour's link
    // remains right. The other two sides trade places with their corners, and their neighbours
    // must learn the new numbers. Turning (2, 3, 4) at side 2 gives (3, 2, 4).
    const int p = (side + 1) % 3, q = (side + 2) % 3;
    std::swap(t.vertices[p], t.vertices[q]);
    std::swap(t.neighbours[p], t.neighbours[q]);
    std::swap(t.sides[p], t.sides[q]);
    for (const int k : {p, q})
        if (t.neighbours[k])
            surface.triangles[t.neighbours[k]].sides[static_cast<int>(t.sides[k])] = static_cast<char>(k);
}

// Spreads from the lowest-numbered triangle of each component, which sets the direction for the
// rest. A triangle is turned only before it gets its component, so on a one-sided surface, such as
// a Möbius strip, some neighbours still run the same way.
static int prox_orient_components(prox_surface &surface)
{
    buffer<int> front;
    TRY(surface.components.resize(1));
    for (int start = 1; start < surface.triangles.count; start++) {
        if (surface.triangles[start].component)
            continue;
        const int component = surface.components.count;
        TRY(surface.components.resize(component + 1));
        surface.triangles[start].component = component;
        TRY(front.append(start));
        while (!front.empty()) {
            const int at = front.data[--front.count];
            // A reference, not a copy: if the two triangles share a second side, flip() changes
            // the side numbers in this one as well.
            const prox_triangle &t = surface.triangles[at];
            for (int side = 0; side < 3; side++) {
                const int next = t.neighbours[side];
                if (!next || surface.triangles[next].component)
                    continue;
                if (runs_along(surface, t, side))
                    flip(surface, next, t.sides[side]);
                surface.triangles[next].component = component;
                TRY(front.append(next));
            }
        }
    }
    return status_ok;
}

// ---- Normals ----

static vec3 raw_normal(const prox_surface &surface, const prox_triangle &t)
{
    const vec3 &a = surface.vertices[t.vertices[0]].xyz;
    // Its length is twice the area, and its direction follows the order of the corners.
    return cross(surface.vertices[t.vertices[1]].xyz - a, surface.vertices[t.vertices[2]].xyz - a);
}

static void prox_normalize(vec3 &v)
{
    // A zero vector stays zero instead of becoming NaN.
    if (const double l = length(v); l > 0)
        v = v / l;
}

static bool is_bad(const prox_surface &surface, const prox_triangle &t)
{
    double perimeter = 0;
    for (int k = 0; k < 3; k++)
        perimeter += length(surface.vertices[t.vertices[(k + 1) % 3]].xyz - surface.vertices[t.vertices[k]].xyz);
    // For an equilateral triangle the left side is about 0.87 times the squared perimeter, and it
    // falls to 0 as the triangle flattens. The negated comparison also counts triangles shrunk to
    // a point and those with NaN coordinates as bad.
    return !(9 * length(raw_normal(surface, t)) > bad_shape * perimeter * perimeter); // 18 times the area
}

static int prox_triangle_normals(prox_surface &surface)
{
    int bad = 0;
    for (int i = 1; i < surface.triangles.count; i++) {
        prox_triangle &t = surface.triangles[i];
        t.normal = raw_normal(surface, t);
        prox_normalize(t.normal);
        bad += is_bad(surface, t);
        for (int side = 0; side < 3; side++)
            if (!t.neighbours[side])
                for (const int k : {(side + 1) % 3, (side + 2) % 3})
                    surface.vertices[t.vertices[k]].border = true;
    }
    return bad ? print_text(stdout, " %d bad normals\n", bad) : status_ok;
}

// The mean of the triangles around a vertex by their areas, as far as they belong to the component of the first one.
static void prox_vertex_normals(prox_surface &surface)
{
    for (int i = 1; i < surface.triangles.count; i++) {
        const prox_triangle &t = surface.triangles[i];
        const vec3 normal = raw_normal(surface, t);
        for (const int corner : t.vertices) {
            prox_vertex &v = surface.vertices[corner];
            // The lowest-numbered triangle at the vertex decides. Components are turned
            // independently of each other, so normals from different ones could cancel out.
            if (!v.component)
                v.component = t.component;
            if (v.component == t.component)
                v.normal += normal;
        }
    }
    for (prox_vertex &v : surface.vertices)
        prox_normalize(v.normal);
}

// Expects a freshly filled surface, as sides and vertex normals are added to what is there.
// Turning needs the neighbours, and normals must wait for it because flip() leaves them alone. The
// spaces come last: they use the sides, components and triangle normals, and the box from
// prox_surface_from_mesh.
int prox_geometry_prepare(prox_surface &surface)
{
    TRY(prox_build_adjacency(surface));
    TRY(prox_orient_components(surface));
    TRY(prox_triangle_normals(surface));
    prox_vertex_normals(surface);
    return prox_find_spaces(surface);
}
