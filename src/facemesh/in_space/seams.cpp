// Periodic seams. A face that closes on itself has every seam vertex twice on its boundary, on opposite sides of the
// parameter plane. Where these images are near in the size metric, two points between them and the chain of edges
// through those keep at least three elements around the surface.
#include "facemesh/in_space/seams.h"

#include "facemesh/triangles/boundary.h"
#include "facemesh/triangles/front.h"

#include <algorithm>

constexpr double fine_threshold = 0.02; // of the integration across the face
constexpr double longest_gap = 3.0;     // between images that are kept apart
constexpr double gap_share = 0.333;     // from one seam point to the next
constexpr double search_share = 0.16666666666666666;

struct seam_point {
    vec2 uv;
    vec3 xyz;
    mesh2d_size size;
    int point = 0;
};

static bool is_inserted(const mesh2d &mesh, const seam_point &point)
{
    return mesh.points[point.point].flags & mesh2d_point_inserted;
}

// The two images of a seam vertex.
struct mesh2d_seam_pair {
    int a = 0, b = 0;
    double search_distance = 0; // within which an existing vertex is reused
    seam_point points[2];       // from a to b
};

// ---- Pairs ----

// For every point how many different references its boundary edges have, 2 standing for more.
static int count_references(const mesh2d &mesh, buffer<uint8_t> &counts)
{
    buffer<int> first;
    TRY(first.resize(mesh.point_count + 1));
    TRY(counts.resize(mesh.point_count + 1));
    for (int e = 1; e <= mesh.edges.count(); e++)
        for (int v : mesh.edges[e].vertices) {
            if (counts[v] == 0) {
                first[v] = mesh.edges[e].reference;
                counts[v] = 1;
            } else if (mesh.edges[e].reference != first[v]) {
                counts[v] = 2;
            }
        }
    return status_ok;
}

// The references that exactly two points carry, when the first of these lies within one boundary curve.
static int mesh2d_periodic_find_pairs(const mesh2d &mesh, buffer<mesh2d_seam_pair> &pairs)
{
    struct carriers {
        int count, first, second;
    };
    int_map numbers;
    buffer<carriers> references; // by their number in the map
    buffer<uint8_t> counts;
    TRY(hash_resize(numbers, std::max(mesh.point_count, 1), mesh.point_count));
    TRY(references.resize(mesh.point_count + 1));
    TRY(count_references(mesh, counts));
    for (int p = 1; p <= mesh.point_count; p++) {
        if (mesh.points[p].flags & mesh2d_point_box)
            continue;
        const int id = hash_set(numbers, mesh.points[p].reference, 0);
        TRY(hash_stored(id));
        carriers &c = references[id];
        c.count++;
        (c.count == 1 ? c.first : c.second) = p;
    }
    for (int id = 1; id <= numbers.count(); id++)
        if (const carriers &c = references[id]; c.count == 2 && counts[c.first] == 1) {
            mesh2d_seam_pair pair;
            pair.a = c.first;
            pair.b = c.second;
            TRY(pairs.append(pair));
        }
    return status_ok;
}

// ---- Points ----

// Measures the gaps and places the points in those that are small; the others' pairs are dropped.
static int mesh2d_periodic_seed_points(mesh2d &mesh, buffer<mesh2d_seam_pair> &pairs)
{
    int kept = 0;
    for (mesh2d_seam_pair &pair : pairs) {
        mesh2d_length_end a, b;
        TRY(mesh2d_vertex_end(mesh, pair.a, false, a));
        TRY(mesh2d_vertex_end(mesh, pair.b, false, b));
        b.xyz = a.xyz; // one vertex in space, whatever the rounding; only so is the way between them measured at all
        TRY(mesh2d_integrate_length(mesh, a, b, mesh.polylines[0]));
        const double length = mesh.polylines[0].samples.back().length_3d;
        if (length > longest_gap)
            continue;
        pair.search_distance = length * search_share;
        for (int k = 0; k < 2; k++) {
            seam_point &point = pair.points[k];
            point.uv = a.uv + (b.uv - a.uv) * ((k + 1) * gap_share);
            TRY(mesh2d_metric_at_uv(mesh, mesh.eval, point.uv, nullptr, point.size));
            TRY(mesh2d_surface_point(mesh.eval, point.xyz));
        }
        pairs[kept++] = pair;
    }
    pairs.count = kept;
    return status_ok;
}

static int mesh2d_periodic_place_points(mesh2d_frontal_context &context, buffer<mesh2d_seam_pair> &pairs)
{
    mesh2d &mesh = *context.mesh;
    TRY(mesh2d_reserve(mesh, 2 * pairs.count + 1, 0));
    for (mesh2d_seam_pair &pair : pairs)
        for (seam_point &point : pair.points) {
            mesh2d_cell_grid_query_begin(context.cell_grid, point.uv, point.xyz, point.size, pair.search_distance);
            point.point = mesh2d_cell_grid_search(context.cell_grid, mesh);
            // Where sizes are stretched, the other points of the chain may seem that near too.
            const bool in_chain = point.point == pair.a || point.point == pair.b ||
                                  (&point != pair.points && point.point == pair.points[0].point);
            if (point.point && !in_chain)
                continue;
            TRY(mesh2d_add_point(mesh, point.uv, point.xyz, point.point));
            mesh2d_set_size(mesh, point.point, point.size);
            TRY(mesh2d_point_grid_insert(context.point_grid, point.uv, point.point));
        }
    return status_ok;
}

static int insert_points(mesh2d_frontal_context &context, buffer<mesh2d_seam_pair> &pairs)
{
    mesh2d &mesh = *context.mesh;
    mesh2d_insert_workspace &workspace = context.workspace;
    workspace.criterion = mesh2d_criterion::isotropic;
    const auto insert_all = [&](double tolerance, int &left) -> int {
        for (mesh2d_seam_pair &pair : pairs)
            for (seam_point &point : pair.points) {
                if (is_inserted(mesh, point))
                    continue;
                workspace.point = point.point;
                workspace.start = mesh.points[pair.a].triangle;
                int ok;
                TRY(mesh2d_delaunay_cavity(mesh, workspace, static_cast<float>(tolerance), 1, ok));
                if (!ok) {
                    left += workspace.status == mesh2d_cavity_built;
                    continue;
                }
                TRY(mesh2d_delaunay_fill(mesh, workspace));
                mesh.points[point.point].flags |= mesh2d_point_inserted;
            }
        return status_ok;
    };
    TRY(mesh2d_insert_in_passes(insert_all));
    // What isn't in the triangulation must not attract new points.
    for (const mesh2d_seam_pair &pair : pairs)
        for (const seam_point &point : pair.points)
            if (!is_inserted(mesh, point))
                mesh2d_point_grid_remove(context.point_grid, point.point);
    return status_ok;
}

// ---- Edges ----

static int add_edge(mesh2d &mesh, int p, int q)
{
    if (p == q) // both seam points reuse one vertex, or one of them an image
        return status_ok;
    mesh2d_boundary_edge edge;
    edge.vertices[0] = p;
    edge.vertices[1] = q;
    edge.kind = mesh2d_kind_internal;
    edge.second_reference = -1;
    int id;
    return mesh2d_add_boundary_edge(mesh.edges, edge, id);
}

static int mesh2d_periodic_recover_edges(mesh2d &mesh, const buffer<mesh2d_seam_pair> &pairs)
{
    for (const mesh2d_seam_pair &pair : pairs) {
        const seam_point &first = pair.points[0], &second = pair.points[1];
        if (!is_inserted(mesh, first))
            continue;
        TRY(add_edge(mesh, pair.a, first.point));
        if (!is_inserted(mesh, second))
            continue;
        TRY(add_edge(mesh, first.point, second.point));
        TRY(add_edge(mesh, second.point, pair.b));
    }
    // A chain that can't be had does no harm to the face.
    return carry_on(mesh2d_recover_boundary_edges(mesh, nullptr));
}

int mesh2d_periodic_seams(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    mesh.polylines[0].flags = mesh2d_polyline_refine;
    buffer<mesh2d_seam_pair> pairs;
    TRY(mesh2d_periodic_find_pairs(mesh, pairs));
    const double threshold = mesh.integration_threshold;
    mesh.integration_threshold = fine_threshold;
    const int status = mesh2d_periodic_seed_points(mesh, pairs);
    mesh.integration_threshold = threshold;
    TRY(status);
    TRY(mesh2d_periodic_place_points(context, pairs));
    TRY(insert_points(context, pairs));
    TRY(mesh2d_periodic_recover_edges(mesh, pairs));
    if (pairs.count > 0)
        mesh.flags |= mesh2d_seams_treated;
    return status_ok;
}
