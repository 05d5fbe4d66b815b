// Why a face cannot be meshed, told by the caller's ids: its boundary is open, crosses itself or encloses nothing, or
// one of its embedded points has no place.
#include "run/surface_mesher.h"

#include "foundation/geometry.h"
#include "foundation/hash.h"
#include "foundation/text.h"
#include "run/face_segments.h"
#include "sizing/cad_properties.h"
#include "sizing/process.h"

#include <algorithm>

static constexpr int open_boundary_message = 8011;
static constexpr int crossing_boundary_message = 8012;
static constexpr int most_told = 4; // of each kind

namespace
{

struct segment {
    int edge, start, end; // numbers in the face
    double low, high;     // extent in u
};

} // namespace

// ---- Points ----

// Whether an embedded point lies on a segment of the boundary or on one of the embedded points before it.
static bool lies_on_another(const dcm_face &face, const dcm_face_point &point)
{
    constexpr double on_segment = 1e-9; // share of its length
    for (const dcm_face_point *other = face.embedded_points.data; other != &point; other++)
        if (length2(other->uv - point.uv) == 0)
            return true;
    return for_each_segment(face, [&](const dcm_edge &, int, int start, int end) -> int {
               const vec2 &a = face.mesh->uv_of(start), &b = face.mesh->uv_of(end);
               double where;
               const double distance2 = point_segment_dist2_2d(point.uv, a, b, where);
               return distance2 <= on_segment * on_segment * length2(b - a) ? status_error : status_ok;
           }) != status_ok;
}

static void report_points(const dcm_face &face)
{
    for (const dcm_face_point &point : face.embedded_points)
        if (lies_on_another(face, point)) {
            const vec3 &p = face.model->xyz[point.point]; // the caller may know no such id
            veldra_message_format(*face.model->run,
                                  "The point with id %ld at (%g, %g, %g) lies on the boundary or on another point of "
                                  "the face with id %ld\n",
                                  point.id, p.x, p.y, p.z, cad_known_id(face.cad));
        }
}

// ---- Open boundaries ----

// How many edges end at a corner of the parameter plane. Those inside the face may end anywhere.
static int count_uses(const dcm_face &face, int corner)
{
    int uses = 0;
    for (const dcm_edge &edge : face.edges)
        for (const int id : edge.uv_extremities)
            uses += id == corner && !(edge.flags & dcm_edge_both_sides);
    return uses;
}

static void report_loose_ends(const dcm_face &face)
{
    int told = 0;
    for (const dcm_edge &edge : face.edges)
        for (int end = 0; end < 2 && told < most_told; end++) {
            if (count_uses(face, edge.uv_extremities[end]) != 1 || (edge.flags & dcm_edge_both_sides) ||
                cad_known_id(edge.cad) == 0)
                continue;
            const vec3 &p = face.model->xyz[edge.points[end == 0 ? 0 : edge.points.count - 1]];
            const int ids[2] = {cad_known_id(face.cad), cad_known_id(edge.cad)};
            char text[257];
            format_text(text,
                        "The boundary of the CAD face with id %ld is open: no other edge meets the CAD edge with id "
                        "%ld at (%g, %g, %g)\n",
                        ids[0], ids[1], p.x, p.y, p.z);
            veldra_message_emit_data(*face.model->run, open_boundary_message, ids, 2, p.data(), 3, text);
            told++;
        }
}

// Edges from corner to corner where one edge too many ends. That may be their neighbour: between two lines across a
// face the outline looks like a third.
static void report_dividing_edges(const dcm_face &face)
{
    const auto is_one_too_many = [&](int corner) {
        const int uses = count_uses(face, corner);
        return uses > 1 && uses % 2 == 1;
    };
    int told = 0;
    for (const dcm_edge &edge : face.edges)
        if (!(edge.flags & dcm_edge_both_sides) && cad_known_id(edge.cad) != 0 &&
            is_one_too_many(edge.uv_extremities[0]) && is_one_too_many(edge.uv_extremities[1]) && told++ < most_told)
            veldra_message_format(*face.model->run,
                                  "The CAD edge with id %ld, or one that meets it, belongs to no loop of the CAD face "
                                  "with id %ld: an edge inside a face needs the property 1, one where its surface "
                                  "closes is given twice\n",
                                  cad_known_id(edge.cad), cad_known_id(face.cad));
}

int surface_mesher_check_boundary(const dcm_face &face)
{
    const dcm_face_mesh &mesh = *face.mesh;
    buffer<char> used; // by local vertex
    TRY(used.resize(mesh.vertex_count + 1));
    for (int i = 0; i < mesh.face_element_count; i++)
        for (int k = 0; k < mesh.elements[i].kind; k++)
            used[mesh.elements[i].vertices[k]] = 1;
    return for_each_segment(face, [&](const dcm_edge &edge, int, int start, int end) -> int {
        const bool bounds = !(edge.flags & (dcm_edge_both_sides | dcm_edge_degenerated));
        return bounds && !used[start] && !used[end] ? status_error : status_ok;
    });
}

// ---- Boundaries that cross themselves ----

static int list_segments(const dcm_face &face, buffer<segment> &segments)
{
    TRY(for_each_segment(face, [&](const dcm_edge &, int number, int start, int end) -> int {
        const double a = face.mesh->uv_of(start).x, b = face.mesh->uv_of(end).x;
        return segments.append({number - 1, start, end, std::min(a, b), std::max(a, b)});
    }));
    std::sort(segments.begin(), segments.end(), [](const segment &a, const segment &b) { return a.low < b.low; });
    return status_ok;
}

static bool cross(const dcm_face &face, const segment &a, const segment &b)
{
    const bool share_end = a.start == b.start || a.start == b.end || a.end == b.start || a.end == b.end;
    const auto uv = [&](int vertex) { return face.mesh->uv_of(vertex); };
    return !share_end && segments_intersect_2d(uv(a.start), uv(a.end), uv(b.start), uv(b.end), 0);
}

// Where a segment crosses another one, in space: they may be as long as the edges.
static vec3 crossing_of(const dcm_face &face, const segment &a, const segment &b)
{
    const auto uv = [&](int vertex) { return face.mesh->uv_of(vertex); };
    const double from = orient2d(uv(a.start), uv(b.start), uv(b.end)), to = orient2d(uv(a.end), uv(b.start), uv(b.end));
    const vec3 &start = face.model->xyz[face.point_of(a.start)], &end = face.model->xyz[face.point_of(a.end)];
    return from == to ? start : start + from / (from - to) * (end - start);
}

static void report_crossing(const dcm_face &face, const int_pair &edges, const vec3 &p)
{
    const int ids[3] = {cad_known_id(face.cad), edges.a, edges.b};
    char text[257];
    if (edges.a == edges.b || edges.a == 0 || edges.b == 0) // 0 is a part of it that the preprocessing made
        format_text(text,
                    "The CAD edge with id %ld crosses the boundary of the CAD face with id %ld near (%g, %g, %g)\n",
                    std::max(edges.a, edges.b), ids[0], p.x, p.y, p.z);
    else
        format_text(text, "The CAD edges with ids %ld and %ld cross on the CAD face with id %ld near (%g, %g, %g)\n",
                    ids[1], ids[2], ids[0], p.x, p.y, p.z);
    veldra_message_emit_data(*face.model->run, crossing_boundary_message, ids, 3, p.data(), 3, text);
}

// Names each pair of the caller's edges once.
static int report_crossings(const dcm_face &face)
{
    buffer<segment> segments;
    pair_hash told;
    TRY(list_segments(face, segments));
    TRY(hash_resize(told, most_told, most_told));
    for (const segment *a = segments.begin(); a != segments.end(); a++)
        for (const segment *b = a + 1; b != segments.end() && b->low <= a->high; b++) {
            if (!cross(face, *a, *b))
                continue;
            const unordered_pair edges{cad_known_id(face.edges[a->edge].cad), cad_known_id(face.edges[b->edge].cad)};
            if (hash_find(told, edges))
                continue;
            TRY(hash_stored(hash_insert(told, edges)));
            report_crossing(face, edges, crossing_of(face, *a, *b));
            if (told.count() == most_told)
                return status_ok;
        }
    return status_ok;
}

// ---- Boundaries of too few points ----

// Two edges of one segment between the same ends lie on each other.
static int report_empty_boundary(const dcm_face &face)
{
    int segments = 0;
    pair_map edge_of; // ends -> the first edge with a segment between them
    TRY(hash_resize(edge_of, face.points.count + 1, face.points.count));
    TRY(for_each_segment(face, [&](const dcm_edge &edge, int number, int start, int end) -> int {
        segments++;
        const int *other = hash_value(edge_of, {start, end});
        if (!other)
            return hash_stored(hash_set(edge_of, {start, end}, number));
        if (*other == number)
            return status_ok; // it is closed
        veldra_message_format(*face.model->run,
                              "The CAD edges with ids %ld and %ld enclose nothing on the CAD face with id %ld: they "
                              "need more points\n",
                              cad_known_id(face.edges[*other - 1].cad), cad_known_id(edge.cad), cad_known_id(face.cad));
        return status_ok;
    }));
    if (segments == 1 || segments == 2)
        veldra_message_format(*face.model->run,
                              "The boundary of the CAD face with id %ld encloses nothing: its edges need more points\n",
                              cad_known_id(face.cad));
    return status_ok;
}

// ---- The whole ----

void surface_mesher_report_faults(const dcm_face &face)
{
    (void)report_empty_boundary(face);
    report_loose_ends(face);
    report_dividing_edges(face);
    report_points(face);
    (void)report_crossings(face);
}
