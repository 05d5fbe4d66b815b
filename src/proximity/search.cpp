// The nearest wall that faces a vertex. An octree of the triangles finds it; a triangle counts only when it looks back
// at the vertex through the inside of a body, or from one sheet to another. Every octant knows between which bounds the
// normals of its triangles lie, so that a vertex passes over the whole region around itself, which looks the same way
// as it does.
#include "proximity/proximity.h"

#include "foundation/geometry.h"
#include "foundation/interrupt.h"
#include "foundation/octree.h"
#include "ploop.h"

#include <algorithm>
#include <atomic>
#include <memory>

constexpr double facing = 0.5 + 1e-6; // least cosine between normals; walls at exactly 60 degrees don't face each other
constexpr int mixed = -1;             // component of an octant that has several

// ---- Layers ----

double prox_layer_factor(int layers, double gradation)
{
    if (layers == 0)
        return 1 / gradation;
    double sum = 0, thickness = 1;
    for (int k = 0; k < layers / 2; k++, thickness *= gradation)
        sum += 2 * thickness;
    return layers % 2 ? sum + thickness : sum;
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
    const prox_session &session;
    prox_surface &surface;
    bool oriented;                       // only what lies through the inside counts, or between sheets
    std::atomic<int> status = status_ok; // other when the caller wants to stop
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

// How far the surface may lie from a triangle, as the normals at the corners tell.
static double sag(const prox_surface &surface, const prox_triangle &t)
{
    double longest2 = 0, sine2 = 0;
    for (int k = 0; k < 3; k++) {
        const prox_vertex &a = surface.vertices[t.vertices[k]], &b = surface.vertices[t.vertices[(k + 1) % 3]];
        longest2 = std::max(longest2, length2(b.xyz - a.xyz));
        sine2 = std::max(sine2, length2(cross(t.normal, a.normal)));
    }
    return std::sqrt(longest2 * sine2) / 4;
}

// Whether a vertex and a triangle, of which one belongs to a sheet, face each other. Sheets have no inside that would
// tell a wall from what continues them or touches them.
static bool sheets_face(const prox_query &query, const prox_triangle &t, double height, double cosine)
{
    const prox_surface &surface = query.search.surface;
    return std::abs(height) > sag(surface, t) &&
           prox_point_near_triangle(surface, t, query.vertex.xyz - height / cosine * query.normal, surface.epsilon);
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
    const double height = dot(query.vertex.xyz - surface.vertices[t.vertices[0]].xyz, t.normal);
    if (std::abs(height) <= surface.epsilon) // they lie in one plane: a contact is no thin wall
        return false;
    if (!query.search.oriented)
        return true;
    const prox_component &its = surface.components[t.component], &own = surface.components[query.vertex.component];
    const bool before = height > 0; // where the vertex lies
    const int between = before ? its.before : its.behind;
    if (between != (before == (cosine < 0) ? own.before : own.behind))
        return false; // they look into different spaces
    if (its.is_sheet() || own.is_sheet())
        return (between != prox_air || its.is_sheet() == own.is_sheet()) && sheets_face(query, t, height, cosine);
    return between != prox_air;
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
    prox_search &search = *static_cast<prox_search *>(argument);
    for (int i = first; i <= last && search.status == status_ok; i++) {
        if (thread == 0) // the caller's own
            search.status = check_interrupt_in_loop(search.session.interrupt, search.session.interrupt_data);
        if (const prox_vertex &v = search.surface.vertices[i]; !v.border)
            search_along(search, i, v.normal, thread);
    }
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
    TRY(check_interrupt(search.session.interrupt, search.session.interrupt_data));
    TRY(bound_octants(search));
    TRY(ploop_launch(loops, vertices, prox_search_range, &search));
    TRY(search.status);
    search_borders(search);
    return status_ok;
}

// ---- The session's computation ----

// A wall that is farther away than the layers of the largest useful size changes nothing.
static void set_reach(const prox_params &params, prox_surface &surface)
{
    const double beyond_all = 1.01 * length(surface.high - surface.low);
    for (int i = 1; i <= surface.vertex_count(); i++) {
        double &distance = surface.vertices[surface.new_numbers[i]].distance = beyond_all;
        if (!params.largest_sizes.empty())
            distance = std::min(distance, params.layer_factor * params.largest_sizes[i]);
    }
}

static int prox_core_run(prox_session &session, prox_surface &surface)
{
    prox_params &params = session.params;
    const int threads = std::clamp(params.thread_count, 1, octree_max_threads);
    const std::unique_ptr<ploop, void (*)(ploop *)> loops(ploop_new(threads), ploop_delete);
    if (!loops) {
        (void)print_text(stdout, "Error initializing the parallel-loop kit.\n");
        return status_no_memory;
    }
    TRY(prox_renumber_hilbert(surface, loops.get()));
    TRY(check_interrupt(session.interrupt, session.interrupt_data)); // each step takes a while
    TRY(prox_geometry_prepare(surface));
    TRY(check_interrupt(session.interrupt, session.interrupt_data));
    set_reach(params, surface);
    prox_search search{session, surface, params.oriented != 0};
    if (surface.triangle_count() > 0)
        TRY(prox_vertex_search(search, loops.get(), threads));
    for (int i = 1; i <= surface.vertex_count(); i++)
        if (const prox_vertex &v = surface.vertices[surface.new_numbers[i]]; v.found)
            params.distances[i] = v.distance;
    return status_ok;
}

int prox_compute_octree(prox_session &session)
{
    prox_params &params = session.params;
    const auto fail = [&](int number, const char *what) {
        prox_say(session, number, "%s: unable to %s\n", prox_label, what);
        return status_error;
    };
    params.layer_factor = prox_layer_factor(params.layers, std::abs(params.gradation));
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
    return prox_core_run(session, surface);
}
