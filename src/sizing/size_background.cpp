// The previous mesh of a face as a carrier of sizes. Points are located by walking from triangle to triangle towards
// them, from the last answer or from one that a uv grid keeps nearby. The mesh fills a box, with triangles outside
// the face too, so that a walk gets past holes and concave boundaries.
#include "sizing/size_background.h"

#include "foundation/geometry.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"
#include "sizing/size_update.h"

#include <algorithm>

constexpr double edge_tolerance = 1e-10; // of the area of the uv box

// ---- Build ----

// Sum over the elements of twice their area in the parameter plane.
static double doubled_area(const dcm_face_mesh &mesh)
{
    double area = 0;
    for (const dcm_element &e : mesh.elements)
        for (int k = 2; k < e.kind; k++)
            area += orient2d(mesh.uv_of(e.vertices[0]), mesh.uv_of(e.vertices[k - 1]), mesh.uv_of(e.vertices[k]));
    return area;
}

static bool is_split_well(const dcm_face_mesh &mesh, const int v[4])
{
    const vec2 &a = mesh.uv_of(v[0]), &b = mesh.uv_of(v[1]), &c = mesh.uv_of(v[2]), &d = mesh.uv_of(v[3]);
    return orient2d(a, b, c) > 0 && orient2d(a, c, d) > 0;
}

// Makes all elements counter-clockwise triangles; there is room for them. A quadrangle a b c d becomes a b c and a c d,
// unless only its other diagonal lies inside it.
static int make_triangles(dcm_face_mesh &mesh)
{
    const bool mirrored = doubled_area(mesh) < 0; // copied from a periodic face
    const int count = mesh.elements.count;
    for (int i = 0; i < count; i++) {
        dcm_element &e = mesh.elements[i];
        if (mirrored)
            std::reverse(e.vertices + 1, e.vertices + e.kind);
        if (e.kind != 4)
            continue;
        const int turned[4] = {e.vertices[1], e.vertices[2], e.vertices[3], e.vertices[0]};
        if (!is_split_well(mesh, e.vertices) && is_split_well(mesh, turned))
            std::copy_n(turned, 4, e.vertices);
        const dcm_element half{3, {e.vertices[0], e.vertices[2], e.vertices[3], 0}, e.region};
        e.kind = 3;
        e.vertices[3] = 0;
        TRY(mesh.elements.append(half));
    }
    return status_ok;
}

int size_background_mesh_build(dcm_face &face)
{
    const dcm &model = *face.model;
    dcm_face_mesh &mesh = *face.mesh;
    owned<size_background_mesh> made = owned<size_background_mesh>::make();
    if (!made)
        return status_no_memory;
    const int n = mesh.vertex_count;
    buffer<int> &changed = made->boundary.changed;
    TRY(made->sizes.resize(n));
    TRY(made->xyz.resize(n));
    TRY(changed.resize(n + 1));
    for (int v = 1; v <= n; v++) {
        const int point = face.point_of(v);
        made->sizes[v - 1] = model.sizes[point];
        made->xyz[v - 1] = model.xyz[point];
        changed[v] = point < model.size_changed.count ? model.size_changed[point] : 0;
    }
    int quadrangles = 0;
    for (const dcm_element &e : mesh.elements)
        quadrangles += e.kind == 4;
    TRY(mesh.elements.reserve(mesh.elements.count + quadrangles));

    made->unsplit_count = mesh.elements.count;
    TRY(make_triangles(mesh));
    made->mesh = std::move(face.mesh);
    face.background = std::move(made);
    return status_ok;
}

// ---- Locator ----

// Ties the triangles around every edge into a ring; two of them are each other's neighbours. A vertex of the face gets
// a triangle of the face.
static int build_neighbours(size_background_mesh &mesh)
{
    const buffer<dcm_element> &triangles = mesh.mesh->elements;
    const int count = triangles.count;
    if (count == 0)
        return status_ok;
    mesh.neighbours.clear();
    pair_map last_side; // of an edge, met so far: an index into the neighbours
    TRY(hash_resize(last_side, 2 * count, 2 * count));
    TRY(mesh.neighbours.resize(3 * count));
    mesh.vertex_triangle.clear();
    TRY(mesh.vertex_triangle.resize(mesh.mesh->uv.count + 1));
    for (int i = 0; i < count; i++) {
        const int t = (mesh.unsplit_count + i) % count; // the halves of the quadrangles come first
        const int *v = triangles[t].vertices;
        for (int k = 0; k < 3; k++) {
            const int side = 3 * t + k, known = last_side.count();
            const int id = hash_insert(last_side, {v[(k + 1) % 3], v[(k + 2) % 3]}, side);
            TRY(hash_stored(id));
            if (id <= known) {
                int &last = last_side.value(id);
                const int first = mesh.neighbours[last]; // 0 when the last one is alone
                mesh.neighbours[side] = first ? first : last / 3 + 1;
                mesh.neighbours[last] = t + 1;
                last = side;
            }
            if (triangles[t].region != dcm_region_support || !mesh.vertex_triangle[v[k]])
                mesh.vertex_triangle[v[k]] = t + 1;
        }
    }
    return status_ok;
}

// ---- Search ----

// The first edge of a triangle beyond which uv lies, 3 when uv is inside. The edges are tried in turn from `first` on.
static int edge_towards(const size_background_mesh &mesh, const vec2 &uv, int triangle, int first)
{
    const int *v = mesh.mesh->elements[triangle - 1].vertices;
    const vec2 *places = mesh.mesh->uv.data - 1;
    for (int i = 0, k = first; i < 3; i++, k = k == 2 ? 0 : k + 1)
        if (orient2d(uv, places[v[k == 2 ? 0 : k + 1]], places[v[k == 0 ? 2 : k - 1]]) < -mesh.slack)
            return k;
    return 3;
}

// Where elements lie folded over each other, as around a pole, a walk may go round for ever: then all are tried.
static int walk(const size_background_mesh &mesh, const vec2 &uv, int start, int &visited)
{
    // Always trying the edges in one order could lead round in circles where triangles are long and thin.
    uint32_t toss = 0;
    const int count = mesh.mesh->elements.count, most = 2 * count + 100;
    int triangle = start;
    for (; triangle && visited < most; visited++) {
        const int k = edge_towards(mesh, uv, triangle, static_cast<int>((toss >> 16) % 3));
        if (k == 3)
            return triangle;
        triangle = mesh.neighbours[3 * (triangle - 1) + k];
        toss = toss * 1103515245 + 12345;
    }
    for (int t = 1; triangle && t <= count; t++)
        if (edge_towards(mesh, uv, t, 0) == 3)
            return t;
    return 0;
}

static int cell_along(const size_background_mesh &mesh, const vec2 &uv, int axis)
{
    const double cell = (uv[axis] - mesh.uv_min[axis]) * mesh.cells_per_unit[axis];
    return cell > 0 ? static_cast<int>(std::min(cell, mesh.cell_count - 1.0)) : 0; // a NaN is in the first
}

void size_background_locate(const size_background_mesh &mesh, const vec2 &uv, int hint, int &triangle, int &visited)
{
    triangle = visited = 0;
    if (mesh.cells.empty())
        return;
    const int near = hint > 0 && hint <= mesh.mesh->elements.count
                         ? hint
                         : mesh.cells[cell_along(mesh, uv, 0) * mesh.cell_count + cell_along(mesh, uv, 1)];
    triangle = walk(mesh, uv, near, visited);
}

// About one cell a triangle, so that a search from a cell takes a step or two.
static int build_grid(size_background_mesh &mesh)
{
    const int n = static_cast<int>(std::ceil(std::sqrt(mesh.mesh->elements.count)));
    const vec2 extent = mesh.uv_max - mesh.uv_min;
    mesh.cell_count = n;
    mesh.cells_per_unit = {extent.x > 0 ? n / extent.x : 0, extent.y > 0 ? n / extent.y : 0};
    mesh.cells.clear();
    TRY(mesh.cells.reserve_exact(n * n));
    for (int i = 0; i < n; i++)
        for (int j = 0; j < n; j++) {
            const int before = j > 0 ? mesh.cells.back() : i > 0 ? mesh.cells[(i - 1) * n] : 1;
            const vec2 middle{mesh.uv_min.x + (i + 0.5) * extent.x / n, mesh.uv_min.y + (j + 0.5) * extent.y / n};
            int visited = 0;
            const int found = walk(mesh, middle, before, visited);
            TRY(mesh.cells.append(found ? found : before));
        }
    return status_ok;
}

int size_background_locator_build(size_background_mesh &mesh, vec2 &uv_min, vec2 &uv_max)
{
    if (!(mesh.flags & background_located)) {
        mesh.uv_min = {INFINITY, INFINITY};
        mesh.uv_max = -mesh.uv_min;
        for (const vec2 &uv : mesh.mesh->uv) { // the corners of the box are the outermost
            mesh.uv_min = {std::min(mesh.uv_min.x, uv.x), std::min(mesh.uv_min.y, uv.y)};
            mesh.uv_max = {std::max(mesh.uv_max.x, uv.x), std::max(mesh.uv_max.y, uv.y)};
        }
        const vec2 extent = mesh.uv_max - mesh.uv_min;
        mesh.slack = edge_tolerance * extent.x * extent.y;
        TRY(build_neighbours(mesh));
        TRY(build_grid(mesh));
        mesh.flags |= background_located;
    }
    uv_min = mesh.uv_min;
    uv_max = mesh.uv_max;
    return status_ok;
}

// ---- Interpolation ----

// The corners of the box have no size.
static bool has_size(const size_background_mesh &mesh, int vertex)
{
    return vertex <= mesh.sizes.count;
}

static const int *corners_of(const size_background_mesh &mesh, int triangle)
{
    return mesh.mesh->elements[triangle - 1].vertices;
}

// The weights of the second and the third corner at uv, each brought between 0 and 1.
static vec2 weights_at(const size_background_mesh &mesh, const int v[3], const vec2 &uv)
{
    const vec2 &a = mesh.mesh->uv_of(v[0]), &b = mesh.mesh->uv_of(v[1]), &c = mesh.mesh->uv_of(v[2]);
    const double area = orient2d(a, b, c);
    if (area == 0)
        return {};
    return {std::clamp(orient2d(a, uv, c) / area, 0.0, 1.0), std::clamp(orient2d(a, b, uv) / area, 0.0, 1.0)};
}

namespace
{

// The corners of a triangle that have a size, by what they weigh at a place; the weights add up to 1.
struct corner_sizes {
    int count = 0;
    const aniso_metric *sizes[3];
    double weights[3];
};

} // namespace

static corner_sizes weigh_corners(const size_background_mesh &mesh, const vec2 &uv, int triangle)
{
    const int *v = corners_of(mesh, triangle);
    const vec2 w = weights_at(mesh, v, uv);
    const double weights[3] = {std::max(1 - w.x - w.y, 0.0), w.x, w.y};
    corner_sizes corners;
    double sum = 0;
    for (int k = 0; k < 3; k++)
        if (has_size(mesh, v[k])) {
            corners.sizes[corners.count] = &mesh.sizes[v[k] - 1];
            corners.weights[corners.count++] = weights[k];
            sum += weights[k];
        }
    for (int i = 0; i < corners.count; i++)
        corners.weights[i] = sum > 0 ? corners.weights[i] / sum : 1.0 / corners.count;
    return corners;
}

float size_background_interp_iso(const size_background_mesh &mesh, const veldra_params &params, const vec2 &uv,
                                 int triangle)
{
    const corner_sizes corners = weigh_corners(mesh, uv, triangle);
    double size = 0;
    for (int i = 0; i < corners.count; i++)
        size += corners.weights[i] * static_cast<double>(corners.sizes[i]->size());
    return static_cast<float>(size > 0 ? size : params.max_size);
}

float size_background_interp_iso_graded(const size_background_mesh &mesh, const veldra_params &params, const vec3 &xyz,
                                        int triangle)
{
    const int *v = corners_of(mesh, triangle);
    double size = params.max_size, largest = 0;
    for (int k = 0; k < 3; k++)
        if (has_size(mesh, v[k])) {
            const double corner = static_cast<double>(mesh.sizes[v[k] - 1].size());
            size = std::min(size, corner + params.gradation_log * length(mesh.xyz[v[k] - 1] - xyz));
            largest = std::max(largest, corner);
        }
    // Between the vertices no size exceeds the largest of theirs, or every pass would come out coarser.
    return static_cast<float>(largest > 0 ? std::min(size, largest) : size);
}

// Lowers the sizes of a metric to the largest ones that the corners of a triangle have along its axes.
static void bound_by_corners(const size_background_mesh &mesh, const int v[3], aniso_metric &metric)
{
    const vec3 e1 = metric_direction1(metric), e2 = metric_direction2(metric), axes[3] = {e1, e2, cross(e1, e2)};
    for (int i = 0; i < 3; i++) {
        double largest = 0;
        for (int k = 0; k < 3; k++)
            if (has_size(mesh, v[k]))
                largest = std::max(largest, metric_size_along(mesh.sizes[v[k] - 1], axes[i]));
        if (largest > 0)
            metric.sizes[i] = std::min(metric.sizes[i], static_cast<float>(largest));
    }
}

void size_background_interp_metric(const size_background_mesh &mesh, const veldra_params &params, const vec3 &xyz,
                                   int triangle, const aniso_metric &own, aniso_metric &out)
{
    const int *v = corners_of(mesh, triangle);
    out = own;
    for (int k = 0; k < 3; k++)
        if (has_size(mesh, v[k])) {
            const double growth = params.gradation_log * length(mesh.xyz[v[k] - 1] - xyz);
            size_combine_metrics(params, out, size_grow_metric(mesh.sizes[v[k] - 1], growth), out);
        }
    bound_by_corners(mesh, v, out);
}

void size_background_interp_metric_update(const size_background_mesh &mesh, const vec2 &uv, int triangle,
                                          aniso_metric &out)
{
    const corner_sizes corners = weigh_corners(mesh, uv, triangle);
    if (corners.count > 0)
        out = size_mean_metric(corners.sizes, corners.weights, corners.count);
}

void size_background_interp_meshflow(const size_background_mesh &mesh, const vec3 &xyz, int triangle, aniso_metric &out)
{
    double nearest = INFINITY;
    const int *v = corners_of(mesh, triangle);
    for (int k = 0; k < 3; k++)
        if (has_size(mesh, v[k]))
            if (const double distance = length2(mesh.xyz[v[k] - 1] - xyz); distance <= nearest) {
                nearest = distance;
                out = mesh.sizes[v[k] - 1];
            }
}
