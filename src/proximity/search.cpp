// The nearest wall that faces a vertex. An octree of the triangles finds it; a triangle counts only when it looks back
// at the vertex and lies on the inner side. Every octant knows between which bounds the normals of its triangles lie,
// so that a vertex passes over the whole region around itself, which looks the same way as it does.
#include "proximity/proximity.h"

#include "foundation/geometry.h"
#include "foundation/octree.h"
#include "ploop.h"

#include <algorithm>
#include <memory>

constexpr double facing = 0.5 + 1e-6; // least cosine between normals; walls at exactly 60 degrees don't face each other
constexpr int mixed = -1;             // component of an octant that has several

// ---- Layers ----

// The thickness of n layers between two walls, the first of which has the thickness 1: they grow towards the middle.
static double layer_factor(int n, double gradation)
{
    if (n == 0)
        return 1 / gradation;
    double sum = 0, thickness = 1;
    for (int k = 0; k < n / 2; k++, thickness *= gradation)
        sum += 2 * thickness;
    return n % 2 ? sum + thickness : sum;
}

// ---- What is searched ----

namespace
{

// The normals of an octant's triangles lie in a box.
struct prox_octant {
    vec3 low{INFINITY, INFINITY, INFINITY}, high{-INFINITY, -INFINITY, -INFINITY};
    int component = 0; // 0 for none

    void add(const vec3 &from, const vec3 &to, int its_component)
    {
        for (int axis = 0; axis < 3; axis++) {
            low[axis] = std::min(low[axis], from[axis]);
            high[axis] = std::max(high[axis], to[axis]);
        }
        component = component == 0 || component == its_component ? its_component : mixed;
    }
};

struct prox_search {
    prox_surface &surface;
    bool oriented; // only what lies through the inside counts
    owned<octree> tree = {};
    buffer<prox_octant> octants = {}; // as in the tree
};

// A vertex that looks along a normal.
struct prox_query {
    const prox_search &search;
    const prox_vertex &vertex;
    int number; // of the vertex
    vec3 normal;
};

} // namespace

static int bound_octants(prox_search &search)
{
    const octree &tree = *search.tree;
    TRY(search.octants.resize(tree.octants.count));
    for (int i = tree.octants.count - 1; i >= 0; i--) { // children stand after their parents
        const octree_octant &octant = tree.octants[i];
        prox_octant bounds;
        for (int k = 0; octant.children && k < 8; k++)
            if (const prox_octant &child = search.octants[octant.children + k]; child.component)
                bounds.add(child.low, child.high, child.component);
        for (int k = octant.items[octree_triangle - 1]; !octant.children && k < octant.items[octree_triangle]; k++) {
            const prox_triangle &t = search.surface.triangles[tree.items[k]];
            bounds.add(t.normal, t.normal, t.component);
        }
        search.octants[i] = bounds;
    }
    return status_ok;
}

// ---- Which triangles face a vertex ----

static vec3 nearest_point(const prox_surface &surface, const prox_triangle &t, const vec3 &p)
{
    const vec3 *const corners[4] = {&surface.vertices[t.vertices[0]].xyz, &surface.vertices[t.vertices[1]].xyz,
                                    &surface.vertices[t.vertices[2]].xyz, &surface.vertices[t.vertices[0]].xyz};
    const vec3 q = p - dot(p - *corners[0], t.normal) * t.normal;
    vec3 nearest = q; // unless it lies beside the triangle
    double distance2 = INFINITY, along;
    for (int k = 0; k < 3; k++) {
        const vec3 &a = *corners[k], &b = *corners[k + 1];
        if (dot(cross(a - q, b - q), t.normal) > 0)
            continue;
        if (const double d2 = point_segment_dist2(q, a, b, along); d2 < distance2) {
            distance2 = d2;
            nearest = a + along * (b - a);
        }
    }
    return nearest;
}

// Whether a point lies no farther from a triangle than a distance, both across its plane and along it.
static bool prox_point_near_triangle(const prox_surface &surface, const prox_triangle &t, const vec3 &point,
                                     double distance)
{
    const vec3 away = point - nearest_point(surface, t, point);
    const double height = dot(away, t.normal);
    return std::abs(height) <= distance && length2(away - height * t.normal) <= distance * distance;
}

// Whether a place may lie inside a component.
static bool may_hold(const prox_surface &surface, const prox_component &component, const vec3 &p)
{
    for (int axis = 0; axis < 3; axis++)
        if (!component.border &&
            (p[axis] < component.low[axis] - surface.epsilon || p[axis] > component.high[axis] + surface.epsilon))
            return false;
    return true;
}

// Whether the way from a vertex to a triangle begins inside the component of the vertex. At an edge or a corner it must
// lead away from all sides that meet there.
static bool begins_inside(const prox_surface &surface, const prox_vertex &v, const prox_triangle &t)
{
    const prox_component &component = surface.components[v.component];
    if (component.border || v.flatness <= 0)
        return false;
    const vec3 way = nearest_point(surface, t, v.xyz) - v.xyz;
    const double steepest = std::sqrt(std::max(0.0, 1 - v.flatness * v.flatness));
    return dot(way, v.normal) * component.sign >= steepest * length(way);
}

// Whether the way to a triangle that looks at a vertex leads through the inside of its component, or of the vertex's.
static bool is_inside(const prox_surface &surface, const prox_vertex &v, const prox_triangle &t)
{
    const double height = dot(surface.vertices[t.vertices[0]].xyz - v.xyz, t.normal);
    if (std::abs(height) <= surface.epsilon) // they lie in one plane
        return prox_point_near_triangle(surface, t, v.xyz, surface.epsilon);
    const prox_component &component = surface.components[t.component];
    return (height * component.sign <= 0 && may_hold(surface, component, v.xyz)) || begins_inside(surface, v, t);
}

static int prox_triangle_filter(void *data, int number)
{
    const prox_query &query = *static_cast<const prox_query *>(data);
    const prox_surface &surface = query.search.surface;
    const prox_triangle &t = surface.triangles[number];
    if (std::find(t.vertices, t.vertices + 3, query.number) != t.vertices + 3)
        return false;
    const double cosine = dot(t.normal, query.normal);
    if (t.component == query.vertex.component ? cosine > -facing : std::abs(cosine) < facing)
        return false;
    if (t.component != query.vertex.component && !surface.manifold) {
        const double way = dot(surface.vertices[t.vertices[0]].xyz - query.vertex.xyz, t.normal) / cosine;
        if (!prox_point_near_triangle(surface, t, query.vertex.xyz + way * query.normal, surface.epsilon))
            return false;
    }
    return !query.search.oriented || is_inside(surface, query.vertex, t);
}

// Whether some normal between the bounds of an octant passes the first test above.
static int prox_octant_filter(void *data, int number)
{
    const prox_query &query = *static_cast<const prox_query *>(data);
    const prox_octant &octant = query.search.octants[number];
    if (!octant.component)
        return false;
    double least = 0, most = 0;
    for (int axis = 0; axis < 3; axis++) {
        const double a = query.normal[axis] * octant.low[axis], b = query.normal[axis] * octant.high[axis];
        least += std::min(a, b);
        most += std::max(a, b);
    }
    return least <= -facing || (octant.component != query.vertex.component && most >= facing);
}

// ---- The search ----

// Lowers the distance of a vertex to that of the nearest wall seen along a normal.
static void search_along(const prox_search &search, int number, const vec3 &normal, int thread)
{
    prox_vertex &v = search.surface.vertices[number];
    if (v.non_manifold || !(v.distance > 0))
        return;
    prox_query query{search, v, number, normal};
    double distance = 0;
    if (octree_get_nearest(*search.tree, octree_triangle, v.xyz, distance, v.distance, prox_triangle_filter, &query,
                           thread, prox_octant_filter)) {
        v.distance = distance;
        v.found = true;
    }
}

static void prox_search_range(int32_t first, int32_t last, int32_t thread, void *argument)
{
    const prox_search &search = *static_cast<const prox_search *>(argument);
    for (int i = first; i <= last; i++)
        if (const prox_vertex &v = search.surface.vertices[i]; !v.border)
            search_along(search, i, v.normal, thread);
}

// Vertices on a border look along the normal of each triangle that has a side there.
static void search_borders(const prox_search &search)
{
    const prox_surface &surface = search.surface;
    for (int i = 1; i < surface.triangles.count; i++)
        if (const prox_triangle &t = surface.triangles[i]; t.on_border())
            for (const int corner : t.vertices)
                if (surface.vertices[corner].border)
                    search_along(search, corner, t.normal, 0);
}

// Finds the walls for all vertices of a surface, whose distances tell how far to look.
static int prox_vertex_search(prox_search &search, ploop *loops, int threads)
{
    prox_surface &surface = search.surface;
    octree_mesh mesh;
    mesh.vertices = {surface.vertex_count(), surface.vertices.data + 1, sizeof(prox_vertex)};
    mesh.triangles = {surface.triangle_count(), surface.triangles.data + 1, sizeof(prox_triangle)};
    search.tree = octree_new(mesh, threads);
    const int32_t vertices = ploop_type_new(loops, surface.vertex_count());
    if (!search.tree || !vertices)
        return status_no_memory;
    TRY(bound_octants(search));
    TRY(ploop_launch(loops, vertices, prox_search_range, &search));
    search_borders(search);
    return status_ok;
}

// ---- The session's computation ----

static double longest(const vec3 &extent)
{
    return std::max({extent.x, extent.y, extent.z});
}

// A wall that is farther away than the layers of the largest useful size changes nothing.
static void set_reach(const prox_params &params, prox_surface &surface)
{
    const double extent = longest(surface.high - surface.low);
    for (int i = 1; i <= surface.vertex_count(); i++) {
        double &distance = surface.vertices[surface.new_numbers[i]].distance = extent;
        if (!params.largest_sizes.empty())
            distance = std::min(distance, params.layer_factor * params.largest_sizes[i]);
    }
}

// Without a wall in sight it is as far as the model is long.
static void take_distances(const prox_surface &surface, prox_params &params)
{
    const double extent = longest(surface.high - surface.low);
    for (int i = 1; i <= surface.vertex_count(); i++)
        if (const prox_vertex &v = surface.vertices[surface.new_numbers[i]]; !v.non_manifold)
            params.distances[i] = v.found ? v.distance : extent;
}

static int prox_core_run(prox_params &params, prox_surface &surface)
{
    const int threads = std::clamp(params.thread_count, 1, octree_max_threads);
    const std::unique_ptr<ploop, void (*)(ploop *)> loops(ploop_new(threads), ploop_delete);
    if (!loops) {
        (void)print_text(stdout, "Error initializing the parallel-loop kit.\n");
        return status_no_memory;
    }
    TRY(prox_renumber_hilbert(surface, loops.get()));
    TRY(prox_geometry_prepare(surface));
    set_reach(params, surface);
    prox_search search{surface, params.oriented && surface.manifold};
    if (surface.triangle_count() > 0)
        TRY(prox_vertex_search(search, loops.get(), threads));
    take_distances(surface, params);
    return status_ok;
}

int prox_compute_octree(prox_session &session)
{
    prox_params &params = session.params;
    const auto fail = [&](int number, const char *what) {
        prox_say(session, number, "%s: unable to %s\n", prox_label, what);
        return status_error;
    };
    params.layer_factor = layer_factor(params.layers, std::abs(params.gradation));
    if (orvel_mesh_get_vertex_count(params.mesh, &params.vertex_count) != status_ok)
        return fail(-99001260, "get surface vertex count");
    if (params.distances.resize(params.vertex_count + 1) != status_ok) {
        fail(-99001262, "reallocate vertex_size (surf)");
        return status_no_memory;
    }
    params.distances.fill(prox_none);
    if (params.debug >= prox_very_talkative)
        prox_say(session, 1, "%s:%d: [debug6] %s: vertex_size allocated and initialized (nsvol=%d, stat=%d)\n",
                 "prox_session", 1269, prox_label, params.volume_vertex_count, status_ok);
    prox_surface surface;
    const int status = prox_surface_from_mesh(params.mesh, surface);
    if (status == status_error)
        return fail(-99001280, "get surface vertex coords");
    TRY(status);
    const vec3 extent = surface.high - surface.low;
    params.size_without_proximity = std::min({extent.x, extent.y, extent.z});
    return prox_core_run(params, surface);
}
