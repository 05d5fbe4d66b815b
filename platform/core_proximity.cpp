// Where the boundaries of a surface come close to each other along it. Every boundary side looks from its ends into its
// own region for a side that looks back. Such sides run along each other, however the region bends between them, as a
// fillet does. The sides of a region stand in a tree whose boxes bound their places and their directions, so that a
// search passes over all that are far or run elsewhere.
#include "core.h"

#include <cmath>

namespace
{

struct point3 {
    double x = 0, y = 0, z = 0;
};

constexpr point3 operator+(const point3 &a, const point3 &b)
{
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}

constexpr point3 operator-(const point3 &a, const point3 &b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}

constexpr point3 operator*(double s, const point3 &a)
{
    return {s * a.x, s * a.y, s * a.z};
}

constexpr double dot(const point3 &a, const point3 &b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

double length(const point3 &a)
{
    return std::sqrt(dot(a, a));
}

// A side of a triangle, or one that the mesh lists.
struct mesh_side {
    int32_t a, b;     // vertices, a < b
    int32_t triangle; // from 0, -1 for a listed one
};

// A boundary side as one of its triangles sees it.
struct boundary_side {
    int32_t region;
    int32_t a, b;   // vertices
    point3 along;   // unit, one of both ways
    point3 inwards; // unit: across the side, towards the triangle
};

// What a vertex found: the distance, and in which direction it looked.
struct closest_side {
    double distance = INFINITY;
    point3 direction;
};

struct proximity_search {
    orvel_mesh &mesh;
    double facing;                    // least cosine between sides that face each other, and of a look with its way
    double shortest;                  // distance that counts
    core_array<int32_t> regions = {}; // of each triangle: another one of its region, itself at the root
    core_array<boundary_side> sides = {};
    core_array<closest_side> found = {}; // of each vertex

    point3 at(int32_t vertex) const
    {
        const std::array<double, 3> &p = mesh.vertices.values[vertex - 1];
        return {p[0], p[1], p[2]};
    }
};

} // namespace

// ---- Boundary sides and regions ----

static int32_t region_of(core_array<int32_t> &regions, int32_t triangle)
{
    while (regions[triangle] != triangle)
        triangle = regions[triangle] = regions[regions[triangle]];
    return triangle;
}

static int collect_sides(const orvel_mesh &mesh, core_array<mesh_side> &sides)
{
    const int32_t vertices = mesh.vertices.count();
    const auto add = [&](int32_t a, int32_t b, int32_t triangle) {
        if (std::min(a, b) < 1 || std::max(a, b) > vertices)
            return core_bad;
        return sides.append({std::min(a, b), std::max(a, b), triangle});
    };
    CORE_TRY(sides.reserve(int64_t{3} * mesh.triangles.count() + mesh.edges.count()));
    for (int32_t t = 0; t < mesh.triangles.count(); t++) {
        const mesh_numbers<3> &v = mesh.triangles.values[t];
        for (size_t k = 0; k < 3; k++)
            CORE_TRY(add(v[k], v[(k + 1) % 3], t));
    }
    for (const mesh_numbers<2> &edge : mesh.edges.values)
        CORE_TRY(add(edge[0], edge[1], -1));
    std::sort(sides.begin(), sides.end(), [](const mesh_side &p, const mesh_side &q) {
        return p.a != q.a ? p.a < q.a : p.b != q.b ? p.b < q.b : p.triangle < q.triangle;
    });
    return core_ok;
}

// Whether the uses of a side make it a boundary. The listed ones come first among them.
static bool is_boundary(const orvel_mesh &mesh, const mesh_side *first, const mesh_side *last)
{
    return last - first != 2 || first->triangle < 0 ||
           mesh.triangles.get(mesh.triangles.tags, first->triangle + 1) !=
               mesh.triangles.get(mesh.triangles.tags, first[1].triangle + 1);
}

static int add_boundary_side(proximity_search &search, const mesh_side &side)
{
    const mesh_numbers<3> &v = search.mesh.triangles.values[side.triangle];
    const int32_t apex = v[0] ^ v[1] ^ v[2] ^ side.a ^ side.b;
    const point3 a = search.at(side.a), along = search.at(side.b) - a, up = search.at(apex) - a;
    const point3 inwards = up - (dot(up, along) / dot(along, along)) * along;
    const double height = length(inwards);
    if (!(height > 0)) // a triangle without area
        return core_ok;
    return search.sides.append({side.triangle, side.a, side.b, 1 / length(along) * along, 1 / height * inwards});
}

static int find_boundary(proximity_search &search)
{
    core_array<mesh_side> sides;
    CORE_TRY(collect_sides(search.mesh, sides));
    CORE_TRY(search.regions.resize(search.mesh.triangles.count()));
    for (int32_t t = 0; t < search.regions.count; t++)
        search.regions[t] = t;
    for (const mesh_side *first = sides.begin(), *last; first < sides.end(); first = last) {
        for (last = first; last < sides.end() && last->a == first->a && last->b == first->b;)
            last++;
        if (!is_boundary(search.mesh, first, last)) {
            search.regions[region_of(search.regions, first->triangle)] = region_of(search.regions, first[1].triangle);
            continue;
        }
        for (const mesh_side *side = first; side < last; side++)
            if (side->triangle >= 0)
                CORE_TRY(add_boundary_side(search, *side));
    }
    for (boundary_side &side : search.sides)
        side.region = region_of(search.regions, side.region);
    std::stable_sort(search.sides.begin(), search.sides.end(),
                     [](const boundary_side &p, const boundary_side &q) { return p.region < q.region; });
    return core_ok;
}

// ---- The sides of a region in a tree ----

namespace
{

struct box3 {
    point3 low{INFINITY, INFINITY, INFINITY}, high{-INFINITY, -INFINITY, -INFINITY};

    void add(const point3 &p)
    {
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    // The point of the box nearest to p.
    point3 nearest(const point3 &p) const
    {
        return {std::clamp(p.x, low.x, high.x), std::clamp(p.y, low.y, high.y), std::clamp(p.z, low.z, high.z)};
    }
    // The smallest product of a direction with a point of the box.
    double least_dot(const point3 &d) const
    {
        return std::min(d.x * low.x, d.x * high.x) + std::min(d.y * low.y, d.y * high.y) +
               std::min(d.z * low.z, d.z * high.z);
    }
    // The largest one, whatever its sign.
    double most_dot(const point3 &d) const { return std::max(-least_dot(d), -least_dot(-1 * d)); }
};

struct side_node {
    box3 places, directions;
    int32_t first, last;          // sides, `last` not included
    int32_t children[2] = {0, 0}; // 0 in a leaf
};

} // namespace

constexpr int32_t leaf_sides = 8;

static double middle(const proximity_search &search, const boundary_side &side, int axis)
{
    const point3 sum = search.at(side.a) + search.at(side.b);
    return axis == 0 ? sum.x : axis == 1 ? sum.y : sum.z;
}

static int build_node(proximity_search &search, core_array<side_node> &nodes, int32_t first, int32_t last)
{
    side_node node{{}, {}, first, last};
    for (int32_t i = first; i < last; i++) {
        node.places.add(search.at(search.sides[i].a));
        node.places.add(search.at(search.sides[i].b));
        node.directions.add(search.sides[i].along);
    }
    const int32_t at = nodes.count;
    CORE_TRY(nodes.append(node));
    if (last - first <= leaf_sides)
        return core_ok;
    const point3 extent = node.places.high - node.places.low;
    const int axis = extent.x >= std::max(extent.y, extent.z) ? 0 : extent.y >= extent.z ? 1 : 2;
    const int32_t half = first + (last - first) / 2;
    std::nth_element(search.sides.data + first, search.sides.data + half, search.sides.data + last,
                     [&](const boundary_side &p, const boundary_side &q) {
                         return middle(search, p, axis) < middle(search, q, axis);
                     });
    nodes[at].children[0] = nodes.count;
    CORE_TRY(build_node(search, nodes, first, half));
    nodes[at].children[1] = nodes.count;
    return build_node(search, nodes, half, last);
}

// ---- Search ----

namespace
{

// From an end of a boundary side.
struct side_query {
    const proximity_search &search;
    const core_array<side_node> &nodes;
    const boundary_side &from;
    point3 place;
    double nearest = INFINITY; // distance so far
};

} // namespace

static bool touch(const boundary_side &p, const boundary_side &q)
{
    return p.a == q.a || p.a == q.b || p.b == q.a || p.b == q.b;
}

static void look_at(side_query &query, const boundary_side &side)
{
    const double facing = query.search.facing;
    if (std::fabs(dot(side.along, query.from.along)) < facing || touch(side, query.from))
        return;
    const point3 a = query.search.at(side.a), along = query.search.at(side.b) - a;
    const double t = std::clamp(dot(query.place - a, along) / dot(along, along), 0.0, 1.0);
    const point3 way = a + t * along - query.place;
    const double distance = length(way);
    if (distance < query.nearest && distance >= query.search.shortest &&
        dot(query.from.inwards, way) >= facing * distance && dot(side.inwards, way) < 0)
        query.nearest = distance;
}

static void look_in(side_query &query, const side_node &node)
{
    if (!node.children[0]) {
        for (int32_t i = node.first; i < node.last; i++)
            look_at(query, query.search.sides[i]);
        return;
    }
    const side_node *children[2];
    double distances[2];
    for (int k = 0; k < 2; k++) {
        children[k] = &query.nodes[node.children[k]];
        distances[k] = length(children[k]->places.nearest(query.place) - query.place);
    }
    const int closer = distances[1] < distances[0];
    for (const int k : {closer, 1 - closer})
        if (distances[k] < query.nearest && children[k]->directions.most_dot(query.from.along) >= query.search.facing)
            look_in(query, *children[k]);
}

static int search_region(proximity_search &search, core_array<side_node> &nodes, int32_t first, int32_t last)
{
    nodes.count = 0;
    CORE_TRY(build_node(search, nodes, first, last));
    for (int32_t i = first; i < last; i++)
        for (const int32_t end : {search.sides[i].a, search.sides[i].b}) {
            side_query query{search, nodes, search.sides[i], search.at(end), search.found[end - 1].distance};
            look_in(query, nodes[0]);
            if (query.nearest < search.found[end - 1].distance)
                search.found[end - 1] = {query.nearest, search.sides[i].inwards};
        }
    return core_ok;
}

static int search_all(proximity_search &search, double tolerance)
{
    box3 box;
    for (int32_t v = 1; v <= search.mesh.vertices.count(); v++)
        box.add(search.at(v));
    search.shortest = tolerance * length(box.high - box.low);
    core_array<side_node> nodes;
    CORE_TRY(search.found.resize(search.mesh.vertices.count()));
    std::fill(search.found.begin(), search.found.end(), closest_side{});
    CORE_TRY(find_boundary(search));
    for (int32_t first = 0, last; first < search.sides.count; first = last) {
        for (last = first; last < search.sides.count && search.sides[last].region == search.sides[first].region;)
            last++;
        CORE_TRY(search_region(search, nodes, first, last));
    }
    return core_ok;
}

// ---- The size map ----

constexpr double longest_stretch = 1000; // of a metric: its readers keep single precision

// The metric with one size along a unit vector and another one across it.
static std::array<double, 6> metric_along(const point3 &d, double along, double across)
{
    const double rest = 1 / (across * across), more = 1 / (along * along) - rest;
    return {more * d.x * d.x + rest, more * d.x * d.y, more * d.y * d.y + rest,
            more * d.x * d.z,        more * d.y * d.z, more * d.z * d.z + rest};
}

orvel_sizemap *orvel_proximity2D_compute_core(orvel_mesh *mesh, double layer_factor, double max_size,
                                              int32_t anisotropic, double tolerance, double cosine)
{
    if (!mesh || !(layer_factor > 0))
        return nullptr;
    proximity_search search{*mesh, -cosine, 0};
    if (search_all(search, tolerance) != core_ok)
        return nullptr;
    constexpr int32_t sizes = 4, metrics = 8; // types of maps
    orvel_sizemap *map = orvel_sizemap_new_in_memory(mesh, anisotropic ? metrics : sizes);
    for (int32_t v = 1; map && v <= search.found.count; v++) {
        const closest_side &found = search.found[v - 1];
        const double size = layer_factor * found.distance;
        if (found.distance == INFINITY)
            continue;
        if (anisotropic)
            (void)orvel_sizemap_aniso_mesh_vertex_set_metric(
                map, v, metric_along(found.direction, size, std::min(max_size, longest_stretch * size)).data());
        else
            (void)orvel_sizemap_iso_mesh_vertex_set_size(map, v, &size);
    }
    return map;
}
