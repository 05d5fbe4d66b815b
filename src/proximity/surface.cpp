// The surface as the search sees it: with neighbours, components whose triangles are all turned the same way, normals,
// and borders.
#include "proximity/proximity.h"

#include "ploop.h"

#include <algorithm>

constexpr double relative_epsilon = 10 * 0x1p-23; // of the longest extent
constexpr double bad_shape = 1e-4;

// ---- From the mesh ----

int prox_surface_from_mesh(orvel_mesh *mesh, prox_surface &surface)
{
    int32_t vertices = 0, triangles = 0;
    TRY(orvel_mesh_get_vertex_count(mesh, &vertices));
    TRY(orvel_mesh_get_triangle_count(mesh, &triangles));
    TRY(surface.vertices.resize(vertices + 1));
    TRY(surface.triangles.resize(triangles + 1));
    for (int i = 1; i <= vertices; i++)
        TRY(orvel_mesh_get_vertex_coordinates(mesh, i, surface.vertices[i].xyz.data()));
    for (int i = 1; i <= triangles; i++)
        TRY(orvel_mesh_get_triangle_vertices(mesh, i, surface.triangles[i].vertices));
    surface.low = {INFINITY, INFINITY, INFINITY};
    surface.high = -surface.low;
    for (int i = 1; i <= vertices; i++)
        for (int axis = 0; axis < 3; axis++) {
            surface.low[axis] = std::min(surface.low[axis], surface.vertices[i].xyz[axis]);
            surface.high[axis] = std::max(surface.high[axis], surface.vertices[i].xyz[axis]);
        }
    const vec3 extent = surface.high - surface.low;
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

template <class record> static int reorder(const buffer<int> &numbers, buffer<record> &records)
{
    buffer<record> moved;
    TRY(moved.resize(records.count));
    for (int i = 1; i < records.count; i++)
        moved[numbers[i]] = records[i];
    records.swap(moved);
    return status_ok;
}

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
        points[i] = (surface.vertices[v[0]].xyz + surface.vertices[v[1]].xyz + surface.vertices[v[2]].xyz) / 3;
        for (int &corner : v)
            corner = surface.new_numbers[corner];
    }
    TRY(number_points(surface, loops, points, triangle_numbers));
    TRY(reorder(surface.new_numbers, surface.vertices));
    return reorder(triangle_numbers, surface.triangles);
}

// ---- Neighbours ----

struct triangle_side {
    int a, b; // vertices, a < b
    int triangle, side;
};

static void join(prox_surface &surface, const triangle_side &p, const triangle_side &q)
{
    prox_triangle &from = surface.triangles[p.triangle], &to = surface.triangles[q.triangle];
    from.neighbours[p.side] = q.triangle;
    from.sides[p.side] = static_cast<char>(q.side);
    to.neighbours[q.side] = p.triangle;
    to.sides[q.side] = static_cast<char>(p.side);
}

// The triangles of a side are told apart by threes, as they come: three of them meet there without being neighbours,
// two that are left over are neighbours.
static void join_all(prox_surface &surface, const triangle_side *first, const triangle_side *last)
{
    if (last - first >= 3) {
        surface.manifold = false;
        for (const int v : {first->a, first->b})
            surface.vertices[v].non_manifold = true;
    }
    if ((last - first) % 3 == 2)
        join(surface, last[-2], last[-1]);
}

static int prox_build_adjacency(prox_surface &surface)
{
    buffer<triangle_side> sides;
    TRY(sides.reserve_exact(3 * surface.triangle_count()));
    for (int t = 1; t < surface.triangles.count; t++)
        for (int k = 0; k < 3; k++) {
            const int(&v)[3] = surface.triangles[t].vertices;
            const auto [a, b] = std::minmax(v[(k + 1) % 3], v[(k + 2) % 3]);
            TRY(sides.append({a, b, t, k}));
        }
    std::sort(sides.begin(), sides.end(), [](const triangle_side &p, const triangle_side &q) {
        return p.a != q.a ? p.a < q.a : p.b != q.b ? p.b < q.b : p.triangle < q.triangle;
    });
    for (const triangle_side *first = sides.begin(), *last; first < sides.end(); first = last) {
        for (last = first; last < sides.end() && last->a == first->a && last->b == first->b;)
            last++;
        join_all(surface, first, last);
    }
    return status_ok;
}

// ---- Components ----

// Whether a triangle and its neighbour run along their common side in the same direction, as they should not.
static bool runs_along(const prox_surface &surface, const prox_triangle &t, int side)
{
    const prox_triangle &other = surface.triangles[t.neighbours[side]];
    return other.vertices[(t.sides[side] + 1) % 3] == t.vertices[(side + 1) % 3];
}

// Turns a triangle over by swapping the corners of one of its sides.
static void flip(prox_surface &surface, int triangle, int side)
{
    prox_triangle &t = surface.triangles[triangle];
    const int p = (side + 1) % 3, q = (side + 2) % 3;
    std::swap(t.vertices[p], t.vertices[q]);
    std::swap(t.neighbours[p], t.neighbours[q]);
    std::swap(t.sides[p], t.sides[q]);
    for (const int k : {p, q})
        if (t.neighbours[k])
            surface.triangles[t.neighbours[k]].sides[static_cast<int>(t.sides[k])] = static_cast<char>(k);
}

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
            const prox_triangle &t = surface.triangles[at];
            surface.components[component].border |= t.on_border();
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
    return cross(surface.vertices[t.vertices[1]].xyz - a, surface.vertices[t.vertices[2]].xyz - a);
}

static void prox_normalize(vec3 &v)
{
    if (const double l = length(v); l > 0)
        v = v / l;
}

static bool is_bad(const prox_surface &surface, const prox_triangle &t)
{
    double perimeter = 0;
    for (int k = 0; k < 3; k++)
        perimeter += length(surface.vertices[t.vertices[(k + 1) % 3]].xyz - surface.vertices[t.vertices[k]].xyz);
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
            if (!v.component)
                v.component = t.component;
            if (v.component == t.component)
                v.normal += normal;
        }
    }
    for (prox_vertex &v : surface.vertices) {
        prox_normalize(v.normal);
        v.flatness = 1;
    }
    for (int i = 1; i < surface.triangles.count; i++)
        if (const prox_triangle &t = surface.triangles[i]; length2(t.normal) > 0)
            for (const int corner : t.vertices) {
                prox_vertex &v = surface.vertices[corner];
                v.flatness = std::min(v.flatness, dot(v.normal, t.normal));
            }
}

// ---- Inside and outside ----

// The vertices of a component that lie farthest down and up each axis, with the sums of the normals around them.
struct component_extremes {
    int vertices[6]; // lowest x, highest x, lowest y ...
    vec3 normals[6];
};

// A closed component has its normals pointing outwards when they do so at its extremes.
static int prox_component_orientation_signs(prox_surface &surface)
{
    buffer<component_extremes> all;
    TRY(all.resize(surface.components.count));
    for (const bool collecting : {true, false})
        for (int i = 1; i < surface.triangles.count; i++) {
            const prox_triangle &t = surface.triangles[i];
            component_extremes &extremes = all[t.component];
            for (const int corner : t.vertices)
                for (int k = 0; k < 6; k++) {
                    int &extreme = extremes.vertices[k];
                    const auto height = [&](int v) { return (k % 2 ? 1 : -1) * surface.vertices[v].xyz[k / 2]; };
                    if (!collecting)
                        extremes.normals[k] += corner == extreme ? t.normal : vec3{};
                    else if (!extreme || height(corner) > height(extreme))
                        extreme = corner;
                }
        }
    for (int c = 1; c < all.count; c++) {
        double outwards = 0;
        for (int k = 0; k < 6; k++) {
            prox_normalize(all[c].normals[k]);
            outwards += (k % 2 ? 1 : -1) * all[c].normals[k][k / 2];
        }
        surface.components[c].sign = outwards > 0 ? -1 : 1;
        for (int axis = 0; axis < 3; axis++) {
            surface.components[c].low[axis] = surface.vertices[all[c].vertices[2 * axis]].xyz[axis];
            surface.components[c].high[axis] = surface.vertices[all[c].vertices[2 * axis + 1]].xyz[axis];
        }
    }
    return status_ok;
}

int prox_geometry_prepare(prox_surface &surface)
{
    TRY(prox_build_adjacency(surface));
    TRY(prox_orient_components(surface));
    TRY(prox_triangle_normals(surface));
    prox_vertex_normals(surface);
    return prox_component_orientation_signs(surface);
}
