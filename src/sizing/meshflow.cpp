// A direction field for quadrangles that follow the boundary of a face: the frames that edges and ridges gave to the
// vertices on them spread over the previous mesh, edge by edge, and are averaged where they meet, until nothing
// changes.
#include "sizing/size_background.h"

#include "foundation/geometry.h"

#include <algorithm>

// What the weight of a vertex's metric says about its frame.
constexpr float frame_none = 0, frame_free = 1, frame_fixed = 2;

constexpr double frame_tolerance = 0.02; // on the cosines between two frames that agree
constexpr double straight = 0.99999;     // cosine
constexpr double bent = 0.766044;        // cosine of 40 degrees: where the boundary bends by less it has no corner
constexpr int most_sweeps = 500;

namespace
{

// Boundary vertices whose frame says nothing about the directions around them.
enum class flow_vertex : char { usual, turning, not_on_a_line, on_a_point };

struct meshflow_work {
    buffer<int_pair> edges;
    buffer<flow_vertex> kinds; // of every vertex, entry 0 unused
};

} // namespace

// ---- Preparation ----

// Whether the boundary turns at p, between its neighbours q and r, otherwise than with the surface.
static flow_vertex classify(const size_background_mesh &mesh, int p, int q, int r)
{
    const auto place = [&](int v) { return mesh.xyz[v - 1]; };
    vec3 u = place(q) - place(p), w = place(r) - place(p);
    if (length(u) == 0 || length(w) == 0)
        return flow_vertex::on_a_point;
    u = u / length(u);
    w = w / length(w);
    if (dot(u, w) <= -bent)
        return flow_vertex::usual;
    const vec3 turn = u + w;
    const int triangle = mesh.vertex_triangle[p];
    if (length(turn) == 0 || !triangle)
        return flow_vertex::turning;
    const int *v = mesh.mesh->elements[triangle - 1].vertices;
    vec3 normal;
    triangle_unit_normal(place(v[0]), place(v[1]), place(v[2]), normal);
    return std::abs(dot(turn, normal)) < straight * length(turn) ? flow_vertex::turning : flow_vertex::usual;
}

static int size_meshflow_classify_boundary(const size_background_mesh &mesh, meshflow_work &work)
{
    struct neighbours {
        int count;
        int first[2];
    };
    const dcm_face_mesh &face = *mesh.mesh;
    buffer<neighbours> around;
    TRY(work.kinds.resize(face.vertex_count + 1));
    TRY(around.resize(face.boundary_point_count + 1));
    for (int id = 1; id <= face.segment_edge.count(); id++) {
        const int_pair &segment = face.segment_edge.key(id);
        for (const int_pair &way : {segment, int_pair{segment.b, segment.a}}) {
            neighbours &at = around[way.a];
            if (at.count < 2)
                at.first[at.count] = way.b;
            at.count++;
        }
    }
    for (int p = 1; p <= face.boundary_point_count; p++)
        work.kinds[p] = around[p].count == 2 ? classify(mesh, p, around[p].first[0], around[p].first[1])
                                             : flow_vertex::not_on_a_line;
    return status_ok;
}

// The edges of the face's triangles, both halves of its quadrangles included.
static int size_meshflow_collect_edges(const size_background_mesh &mesh, meshflow_work &work)
{
    const buffer<dcm_element> &triangles = mesh.mesh->elements;
    pair_hash known;
    TRY(hash_resize(known, std::max(11, 2 * triangles.count), 2 * triangles.count));
    for (const dcm_element &t : triangles) {
        if (t.region == dcm_region_support)
            continue;
        for (int k = 0; k < 3; k++) {
            const int_pair edge{t.vertices[k], t.vertices[(k + 1) % 3]};
            const int before = known.count(), id = hash_insert(known, edge);
            TRY(hash_stored(id));
            if (id > before)
                TRY(work.edges.append(edge));
        }
    }
    return status_ok;
}

// ---- Propagation ----

static void take_frame(const aniso_metric &from, aniso_metric &to)
{
    const float weight = to.weight;
    to = from;
    to.weight = weight;
}

// Gives `to`, which has no frame, that of its neighbour, with the smaller sizes along it.
static void spread(const aniso_metric &from, aniso_metric &to)
{
    metric_intersect_in_frame(from, to, to);
    to.weight = frame_free;
}

// Lets the ends of an edge agree; changed says which of them are not as before.
static void size_meshflow_edge_step(size_background_mesh &mesh, const meshflow_work &work, const int_pair &edge,
                                    bool changed[2])
{
    changed[0] = changed[1] = false;
    if (work.kinds[edge.a] != flow_vertex::usual || work.kinds[edge.b] != flow_vertex::usual)
        return;
    aniso_metric &a = mesh.sizes[edge.a - 1], &b = mesh.sizes[edge.b - 1];
    if (a.weight == frame_none && b.weight == frame_none)
        return;
    if (a.weight == frame_none || b.weight == frame_none) {
        const bool to_a = a.weight == frame_none;
        spread(to_a ? b : a, to_a ? a : b);
        changed[to_a ? 0 : 1] = true;
        return;
    }
    if ((a.weight == frame_fixed && b.weight == frame_fixed) || !metric_frames_misaligned(a, b, frame_tolerance))
        return;
    aniso_metric average;
    metric_frame_average(a, b, average);
    changed[0] = a.weight == frame_free;
    changed[1] = b.weight == frame_free;
    if (changed[0])
        take_frame(average, a);
    if (changed[1])
        take_frame(average, b);
}

int size_meshflow_field_propagate(size_background_mesh &mesh)
{
    meshflow_work work;
    buffer<int> last_change; // sweep that changed each vertex
    TRY(size_meshflow_classify_boundary(mesh, work));
    TRY(size_meshflow_collect_edges(mesh, work));
    TRY(last_change.resize(mesh.mesh->vertex_count + 1));
    bool moving = true;
    for (int sweep = 1; sweep <= most_sweeps && moving; sweep++) {
        moving = false;
        for (const int_pair &edge : work.edges) {
            if (last_change[edge.a] < sweep - 1 && last_change[edge.b] < sweep - 1)
                continue;
            bool changed[2];
            size_meshflow_edge_step(mesh, work, edge, changed);
            if (changed[0])
                last_change[edge.a] = sweep;
            if (changed[1])
                last_change[edge.b] = sweep;
            moving = moving || changed[0] || changed[1];
        }
    }
    return status_ok;
}
