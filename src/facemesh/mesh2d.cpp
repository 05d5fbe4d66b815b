// Storage and topology of the working mesh: the normalised box, growth and compaction of every array together, stamps
// and colours, neighbours, and the triangles around a vertex.
#include "facemesh/mesh2d.h"

#include "facemesh/triangles/delaunay.h"
#include "foundation/interrupt.h"

#include <algorithm>
#include <climits>
#include <cmath>

constexpr double box_side = 10000;
constexpr double box_margin = 1.11; // half side of the box over the larger extent of the boundary
constexpr double flat_area = 1e-9;  // over the shorter side of the boundary's box
constexpr int first_capacity = 111; // of the scratch queue
constexpr int largest_stamp = 2000000000;
constexpr int largest_colour = 65000;
constexpr int large_face = 10000; // points

// ---- Growth ----

template <class T> static int reserve_entries(buffer<T> &array, int entries, bool wanted)
{
    return wanted ? array.reserve_exact(entries) : status_ok;
}

// Within the room reserved before. Whoever adds a point or a triangle writes its entries; only "none" and the corners
// of the box need not be.
template <class T> static void set_entries(buffer<T> &array, int entries, bool wanted)
{
    if (!wanted)
        return;
    const int known = array.count;
    (void)array.resize_for_overwrite(entries);
    for (int i = known; i < std::min(entries, mesh2d_box_corners + 1); i++)
        array[i] = {};
}

// Makes room for that many points and triangles in every array that exists.
static int mesh2d_resize(mesh2d &mesh, int points, int triangles)
{
    const int p = std::max(points + 1, mesh.points.count);
    const int t = std::max(triangles + 1, mesh.triangles.count);
    const bool changed = !mesh.point_changed.empty();
    const bool stamps = !mesh.point_stamps.empty();
    const bool colours = !mesh.colours.empty();
    const bool shapes = !mesh.shapes.empty();
    const bool anisotropic = mesh.flags & mesh2d_anisotropic;

    TRY(reserve_entries(mesh.points, p, true));
    TRY(reserve_entries(mesh.metrics, p, true));
    TRY(reserve_entries(mesh.size_metrics, p, anisotropic));
    TRY(reserve_entries(mesh.point_changed, p, changed));
    TRY(reserve_entries(mesh.point_stamps, p, stamps));
    TRY(reserve_entries(mesh.triangles, t, true));
    TRY(reserve_entries(mesh.colours, t, colours));
    TRY(reserve_entries(mesh.shapes, t, shapes));

    set_entries(mesh.points, p, true);
    set_entries(mesh.metrics, p, true);
    set_entries(mesh.size_metrics, p, anisotropic);
    set_entries(mesh.point_changed, p, changed);
    set_entries(mesh.point_stamps, p, stamps);
    set_entries(mesh.triangles, t, true);
    set_entries(mesh.colours, t, colours);
    set_entries(mesh.shapes, t, shapes);
    return status_ok;
}

// The capacity that holds more entries: the old one, or one a quarter larger so that growth costs little an entry.
static int grown_capacity(int count, int more, int capacity)
{
    const int64_t target = static_cast<int64_t>(count) + more;
    if (target < capacity)
        return capacity;
    const int64_t grown = std::max<int64_t>(target, capacity + std::max<int64_t>(capacity / 4, 11));
    return grown < INT_MAX ? static_cast<int>(grown) : target < INT_MAX ? static_cast<int>(target) : -1;
}

int mesh2d_reserve(mesh2d &mesh, int more_points, int more_triangles)
{
    const int point_capacity = mesh.points.count - 1, triangle_capacity = mesh.triangles.count - 1;
    const int points = grown_capacity(mesh.point_count, more_points, point_capacity);
    const int triangles = grown_capacity(mesh.triangle_count, more_triangles, triangle_capacity);
    if (points < 0 || triangles < 0)
        return status_no_memory;
    const bool complete = !(mesh.flags & mesh2d_anisotropic) || !mesh.size_metrics.empty();
    if (points == point_capacity && triangles == triangle_capacity && complete)
        return status_ok;
    return mesh2d_resize(mesh, points, triangles);
}

int mesh2d_add_point(mesh2d &mesh, const vec2 &uv, const vec3 &xyz, int &id)
{
    TRY(mesh2d_reserve(mesh, 1, 0));
    id = ++mesh.point_count;
    mesh.points[id] = mesh2d_point{uv, xyz};
    mesh.metrics[id].flags = 0;
    if (!mesh.point_changed.empty())
        mesh.point_changed[id] = 0;
    if (!mesh.point_stamps.empty())
        mesh.point_stamps[id] = 0;
    return status_ok;
}

int mesh2d_add_triangle(mesh2d &mesh, int a, int b, int c)
{
    const int id = ++mesh.triangle_count;
    mesh.triangles[id] = mesh2d_triangle{{a, b, c}};
    if (!mesh.colours.empty())
        mesh.colours[id] = 0;
    if (!mesh.shapes.empty())
        mesh.shapes[id] = mesh2d_shape{};
    mesh2d_triangle_changed(mesh, id);
    return id;
}

// ---- Creation ----

void mesh2d_reset_box(mesh2d &mesh)
{
    const vec2 corners[mesh2d_box_corners] = {{0, 0}, {box_side, 0}, {box_side, box_side}, {0, box_side}};
    const int around[mesh2d_box_corners] = {1, 1, 2, 2}; // a triangle at each
    for (int i = 0; i < mesh2d_box_corners; i++) {
        mesh2d_point &p = mesh.points[i + 1];
        p.uv = corners[i];
        p.triangle = around[i];
        p.flags = mesh2d_point_given | mesh2d_point_box | mesh2d_point_inserted;
    }
    mesh.triangle_count = 0;
    mesh2d_add_triangle(mesh, 1, 2, 3);
    mesh2d_add_triangle(mesh, 3, 4, 1);
    mesh.triangles[1].neighbours[1] = 2;
    mesh.triangles[2].neighbours[1] = 1;
    mesh.flags |= mesh2d_neighbours_valid;
}

// Normalises the plane to the real box, and makes the box triangulation.
static int mesh2d_init_box(mesh2d &mesh, const vec2 &box_min, const vec2 &box_max)
{
    const vec2 centre = 0.5 * (box_min + box_max);
    double half = box_margin * std::max(box_max.x - box_min.x, box_max.y - box_min.y);
    if (!(half > 0))
        half = box_side;
    mesh.scale = box_side / (2 * half);
    mesh.offset = -mesh.scale * (centre - vec2{half, half});
    mesh.metric_scale = 1 / (mesh.scale * mesh.scale);
    mesh.inverse_scale = 1 / mesh.scale;
    mesh.inverse_offset = -mesh.offset / mesh.scale;
    mesh.box_min = to_normalised(mesh, box_min);
    mesh.box_max = to_normalised(mesh, box_max);

    TRY(mesh2d_reserve(mesh, mesh2d_box_corners, 2));
    mesh.point_count = mesh2d_box_corners;
    mesh2d_reset_box(mesh);
    return mesh2d_build_location_grid(mesh);
}

owned<mesh2d> mesh2d_new(orvel_context *context, int points, int boundary_edges, int triangles,
                         orvel_cad_surface_fn surface, void *surface_data, const vec2 &box_min, const vec2 &box_max,
                         double du2, double dv2)
{
    owned<mesh2d> mesh = owned<mesh2d>::make();
    if (!mesh)
        return nullptr;
    mesh->context = context;
    mesh2d_surface_eval &eval = mesh->eval;
    eval.surface = surface;
    eval.surface_data = surface_data;
    eval.umin = box_min.x, eval.vmin = box_min.y, eval.umax = box_max.x, eval.vmax = box_max.y;
    eval.du = box_max.x - box_min.x, eval.dv = box_max.y - box_min.y;
    eval.du2 = du2, eval.dv2 = dv2;
    mesh->patch_min = {-INFINITY, -INFINITY};
    mesh->patch_max = {INFINITY, INFINITY};
    if (mesh2d_resize(*mesh, std::max(points, mesh2d_box_corners), std::max(triangles, 2)) ||
        mesh->edges.edges.reserve_exact(std::max(boundary_edges, 2) + 1) ||
        mesh->scratch.reserve_exact(first_capacity) || mesh2d_init_box(*mesh, box_min, box_max))
        return nullptr;
    return mesh;
}

// ---- Boundary edges ----

static int boundary_bucket(const mesh2d_boundary_edges &list, int a, int b)
{
    const uint64_t key =
        static_cast<uint64_t>(static_cast<uint32_t>(std::min(a, b))) << 32 | static_cast<uint32_t>(std::max(a, b));
    return static_cast<int>((key * 0x9e3779b97f4a7c15u >> 32) % static_cast<uint64_t>(list.heads.count));
}

// Chains every edge again in the buckets there are.
static void boundary_rehash(mesh2d_boundary_edges &list)
{
    list.heads.fill(0);
    for (int id = list.edges.count - 1; id > 0; id--) {
        const int bucket = boundary_bucket(list, list.edges[id].vertices[0], list.edges[id].vertices[1]);
        list.next[id] = list.heads[bucket];
        list.heads[bucket] = id;
    }
}

int mesh2d_find_boundary_edge(const mesh2d_boundary_edges &list, int a, int b)
{
    if (list.heads.empty())
        return 0;
    int id = list.heads[boundary_bucket(list, a, b)];
    for (; id; id = list.next[id]) {
        const int *v = list.edges[id].vertices;
        if ((v[0] == a && v[1] == b) || (v[0] == b && v[1] == a))
            break;
    }
    return id;
}

int mesh2d_add_boundary_edge(mesh2d_boundary_edges &list, const mesh2d_boundary_edge &edge, int &id)
{
    id = mesh2d_find_boundary_edge(list, edge.vertices[0], edge.vertices[1]);
    if (id)
        return status_ok;
    if (list.edges.count == 0) // the unused entry
        TRY(list.edges.append({}));
    TRY(list.edges.reserve(list.edges.count + 1));
    if (list.next.count < list.edges.capacity) { // as many buckets as there is room for edges
        TRY(list.next.reserve_exact(list.edges.capacity));
        TRY(list.heads.reserve_exact(list.edges.capacity));
        (void)list.next.resize(list.edges.capacity);
        (void)list.heads.resize(list.edges.capacity);
        boundary_rehash(list);
    }
    id = list.edges.count;
    (void)list.edges.append(edge);
    const int bucket = boundary_bucket(list, edge.vertices[0], edge.vertices[1]);
    list.next[id] = list.heads[bucket];
    list.heads[bucket] = id;
    return status_ok;
}

int mesh2d_check_interrupt(const mesh2d &mesh)
{
    return mesh.point_count > large_face ? check_interrupt(mesh.interrupt, mesh.interrupt_data) : status_ok;
}

int mesh2d_check_interrupt_in_loop(const mesh2d &mesh)
{
    return mesh.point_count > large_face ? check_interrupt_in_loop(mesh.interrupt, mesh.interrupt_data) : status_ok;
}

// ---- Stamps and colours ----

int mesh2d_next_visit_stamp(mesh2d &mesh)
{
    if (mesh.stamp > largest_stamp) {
        for (int t = 0; t <= mesh.triangle_count; t++)
            mesh.triangles[t].stamp = 0;
        mesh.stamp = 0;
    }
    return ++mesh.stamp;
}

int mesh2d_next_point_stamp(mesh2d &mesh, int &stamp)
{
    if (mesh.point_stamps.empty()) {
        TRY(mesh.point_stamps.resize(mesh.points.count));
        mesh.point_stamp = 0;
    }
    if (mesh.point_stamp > largest_stamp) {
        mesh.point_stamps.fill(0);
        mesh.point_stamp = 0;
    }
    stamp = ++mesh.point_stamp;
    return status_ok;
}

int mesh2d_next_colour(mesh2d &mesh)
{
    if (mesh.colours.empty()) {
        TRY(mesh.colours.resize(mesh.triangles.count));
        mesh.colour = 0;
    }
    mesh2d_colour_counter(mesh);
    return status_ok;
}

int mesh2d_colour_counter(mesh2d &mesh)
{
    if (mesh.colour > largest_colour) {
        mesh.colours.fill(0);
        mesh.colour = 0;
    }
    return ++mesh.colour;
}

// ---- Topology ----

void mesh2d_link_vertices(mesh2d &mesh)
{
    for (int t = 1; t <= mesh.triangle_count; t++)
        if (is_live(mesh.triangles[t]))
            for (int v : mesh.triangles[t].vertices)
                mesh.points[v].triangle = t;
}

// Edges are chained at their higher vertex: edge k of triangle t is entry 3 t + k, and point.link heads the chain. At
// the lower one the corners of the box would chain the edges to all of a long boundary.
int mesh2d_build_neighbours(mesh2d &mesh)
{
    if (mesh.flags & mesh2d_neighbours_valid)
        return status_ok;
    buffer<int> next;
    TRY(next.resize(3 * (mesh.triangle_count + 1)));
    int status = status_ok;
    for (int t = 1; t <= mesh.triangle_count; t++)
        std::fill(mesh.triangles[t].neighbours, mesh.triangles[t].neighbours + 3, 0);
    for (int t = 1; t <= mesh.triangle_count && status == status_ok; t++) {
        mesh2d_triangle &triangle = mesh.triangles[t];
        if (!is_live(triangle))
            continue;
        for (int k = 0; k < 3; k++) {
            const int a = triangle.vertices[next_corner(k)], b = triangle.vertices[previous_corner(k)];
            const int low = std::min(a, b), high = std::max(a, b);
            int entry = mesh.points[high].link;
            for (; entry; entry = next[entry]) {
                const mesh2d_triangle &other = mesh.triangles[entry / 3];
                if (std::min(other.vertices[next_corner(entry % 3)], other.vertices[previous_corner(entry % 3)]) == low)
                    break;
            }
            if (!entry) {
                next[3 * t + k] = mesh.points[high].link;
                mesh.points[high].link = 3 * t + k;
                continue;
            }
            int &back = mesh.triangles[entry / 3].neighbours[entry % 3];
            if (back)
                status = status_error;
            back = t;
            triangle.neighbours[k] = entry / 3;
        }
    }
    for (int p = 0; p <= mesh.point_count; p++)
        mesh.points[p].link = 0;
    if (status == status_ok)
        mesh.flags |= mesh2d_neighbours_valid;
    return status;
}

int mesh2d_vertex_ball(const mesh2d &mesh, int vertex, buffer<int> &ball, int most)
{
    ball.clear();
    const int first = mesh.points[vertex].triangle;
    if (!first)
        return status_ok;
    int t = first;
    do {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        const int k = corner_of(triangle, vertex);
        if (k < 0 || ball.count >= mesh.triangle_count)
            return status_error;
        TRY(ball.append(t));
        t = triangle.neighbours[next_corner(k)];
        if (!t)
            return status_error;
    } while (t != first && ball.count <= most);
    return status_ok;
}

// The signed area of a ball triangle as it is, and with the vertex moved.
static void areas_of_move(const mesh2d &mesh, int t, int vertex, const vec2 &uv, double &before, double &after)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int k = corner_of(triangle, vertex);
    const vec2 &b = mesh.points[triangle.vertices[next_corner(k)]].uv;
    const vec2 &c = mesh.points[triangle.vertices[previous_corner(k)]].uv;
    before = signed_area(mesh.points[vertex].uv, b, c);
    after = signed_area(uv, b, c);
}

static bool turns_over(const mesh2d &mesh, int t, int vertex, const vec2 &uv)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int k = corner_of(triangle, vertex);
    const int b = triangle.vertices[next_corner(k)], c = triangle.vertices[previous_corner(k)];
    return is_turned_over(mesh, vertex, b, c, uv) && !is_turned_over(mesh, vertex, b, c);
}

int mesh2d_check_vertex_move(const mesh2d &mesh, int vertex, const vec2 &uv, const buffer<int> &ball, int &ok)
{
    ok = 0;
    if (!(mesh.points[vertex].flags & mesh2d_point_inserted))
        return status_ok;
    for (int t : ball) {
        double before, after;
        areas_of_move(mesh, t, vertex, uv, before, after);
        if (after * before < 0 || (before < 0 && after < before) || turns_over(mesh, t, vertex, uv))
            return status_ok;
    }
    ok = 1;
    return status_ok;
}

int mesh2d_check_vertex_move_strict(const mesh2d &mesh, int vertex, const vec2 &uv, const buffer<int> &ball, int &ok)
{
    ok = 0;
    const vec2 extent = mesh.box_max - mesh.box_min;
    const double tolerance = flat_area * std::min(extent.x, extent.y);
    for (int t : ball) {
        double before, after;
        areas_of_move(mesh, t, vertex, uv, before, after);
        if (std::fabs(before) >= tolerance && std::fabs(after) >= tolerance && after * before < 0)
            return status_ok;
    }
    ok = 1;
    return status_ok;
}

// ---- Compaction ----

// The new numbers of entries 1 to count when only some are kept: 0 for the others.
template <class kept_fn> static int number_kept(int count, kept_fn is_kept, buffer<int> &numbers, int &kept)
{
    TRY(numbers.resize_for_overwrite(count + 1));
    numbers[0] = kept = 0;
    for (int i = 1; i <= count; i++)
        numbers[i] = is_kept(i) ? ++kept : 0;
    return status_ok;
}

// Moves an entry of an array that exists to its new place.
template <class T> static void move_entry(buffer<T> &array, int from, int to)
{
    if (!array.empty() && from != to)
        array[to] = array[from];
}

static void renumber_boundary(const buffer<int> &numbers, mesh2d_boundary_edges &list)
{
    bool changed = false;
    for (int id = 1; id <= list.count(); id++)
        for (int &v : list[id].vertices)
            if (const int kept = numbers[v]; kept != v) {
                v = kept;
                changed = true;
            }
    if (changed)
        boundary_rehash(list);
}

int mesh2d_compact(mesh2d &mesh)
{
    const auto is_kept = [&](int p) {
        const uint16_t flags = mesh.points[p].flags;
        return !(flags & mesh2d_point_removed) && (flags & (mesh2d_point_inserted | mesh2d_point_set_aside));
    };
    buffer<int> point_numbers, triangle_numbers;
    int points, triangles;
    TRY(number_kept(mesh.point_count, is_kept, point_numbers, points));
    TRY(number_kept(
        mesh.triangle_count, [&](int t) { return is_live(mesh.triangles[t]); }, triangle_numbers, triangles));
    if (points == mesh.point_count && triangles == mesh.triangle_count)
        return status_ok;

    renumber_boundary(point_numbers, mesh.edges);
    renumber_boundary(point_numbers, mesh.fine_edges);
    int base = mesh.base_point_count;
    while (base > 0 && !point_numbers[base])
        base--;
    mesh.base_point_count = point_numbers[base];
    for (int p = 1; p <= mesh.point_count; p++) {
        const int to = point_numbers[p];
        if (!to)
            continue;
        mesh.points[p].triangle = triangle_numbers[mesh.points[p].triangle];
        move_entry(mesh.points, p, to);
        move_entry(mesh.metrics, p, to);
        move_entry(mesh.size_metrics, p, to);
        move_entry(mesh.point_changed, p, to);
        move_entry(mesh.point_stamps, p, to);
    }
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const int to = triangle_numbers[t];
        if (!to)
            continue;
        mesh2d_triangle &triangle = mesh.triangles[t];
        for (int &v : triangle.vertices)
            v = point_numbers[v];
        for (int &n : triangle.neighbours)
            n = triangle_numbers[n];
        move_entry(mesh.triangles, t, to);
        move_entry(mesh.colours, t, to);
        move_entry(mesh.shapes, t, to);
    }
    mesh.point_count = points;
    mesh.triangle_count = triangles;
    return status_ok;
}
