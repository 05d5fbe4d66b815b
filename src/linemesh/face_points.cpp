// A point inside a face that lies between a boundary segment and the curve it stands for is outside the polygon that
// the face mesher gets. Halving such segments brings the polygon round the point.
#include "linemesh/face_points.h"

#include "foundation/geometry.h"
#include "linemesh/face_grid.h"
#include "linemesh/segment.h"
#include "sizing/cad_properties.h"

// Whether the point projects well inside the chord, and off its line.
static bool faces_point(const vec2 &a, const vec2 &b, const vec2 &point)
{
    const double whole = length2(b - a), along = dot(point - a, b - a);
    return whole > 0 && along >= 0.001 * whole && along <= 0.999 * whole &&
           std::abs(triangle_signed_area_2d(a, b, point)) >= 1e-12 * whole;
}

// Whether the whole curve of a segment has the point on the other side than its chord has.
static bool cuts_off(const line_mesh_segment &segment, const vec2 &a, const vec2 &b, const vec2 &point)
{
    const double side = triangle_signed_area_2d(a, b, point);
    const vec2 *support = segment.edge->support_uv;
    for (int i = segment.first_support; i < segment.last_support; i++)
        if (triangle_signed_area_2d(support[i], support[i + 1], point) * side > 0)
            return false;
    return true;
}

// Whether an edge bounds its face, and is none that only lies in it.
static int bounds_face(const line_mesh_edge &edge, bool &bounds)
{
    int32_t internal = 0;
    TRY(orvel_cad_edge_query_property(edge.cad, cad_edge_internal, &internal));
    bounds = !internal;
    return status_ok;
}

// Halves the segments that cut the point off. The walk ends at the first segment that does not face the point, and
// starts again after every split.
static int refine_edge(line_mesh_edge &edge, const vec2 &point)
{
    const int most_points = edge.point_count + 6;
    for (line_mesh_segment *segment = edge.first; segment && edge.point_count <= most_points;) {
        const vec2 a = line_vertex_uv(line_segment_vertex(*segment, 0));
        const vec2 b = line_vertex_uv(line_segment_vertex(*segment, 1));
        if (!faces_point(a, b, point) || line_segment_is_imposed(*segment))
            return status_ok;
        if (!cuts_off(*segment, a, b, point)) {
            segment = segment->next;
            continue;
        }
        line_mesh_segment *rest = nullptr;
        TRY(line_mesh_segment_split(*segment, 0.5 * segment->length, rest));
        if (!rest)
            return status_ok;
        TRY(line_mesh_grid_add_segment_twins(*segment));
        TRY(line_mesh_grid_add_segment_twins(*rest));
        segment = edge.first;
    }
    return status_ok;
}

static int line_mesh_refine_near_point(line_mesh_face &face, const vec2 &point)
{
    for (line_mesh_edge &edge : face.edges) {
        bool bounds = false;
        TRY(bounds_face(edge, bounds));
        if (bounds && !(edge.flags & line_edge_degenerated))
            TRY(refine_edge(edge, point));
    }
    return status_ok;
}

// Interior edges may end in the middle of the face; those ends are points of it.
static int refine_near_interior_edges(line_mesh_face &face, int_set &boundary_ends)
{
    int interior = 0;
    int_set_clear(boundary_ends);
    for (const line_mesh_edge &edge : face.edges) {
        bool bounds = false;
        TRY(bounds_face(edge, bounds));
        interior += !bounds;
        for (int end = 0; bounds && end < 2; end++)
            TRY(hash_stored(int_set_insert(boundary_ends, edge.uv_extremities[end])));
    }
    if (interior == 0)
        return status_ok;
    for (const line_mesh_edge &edge : face.edges) {
        bool bounds = false;
        TRY(bounds_face(edge, bounds));
        for (int end = 0; !bounds && end < 2; end++)
            if (!int_set_find(boundary_ends, edge.uv_extremities[end]))
                TRY(line_mesh_refine_near_point(face, edge.support_uv[end == 0 ? 0 : edge.support_count - 1]));
    }
    return status_ok;
}

int line_mesh_refine_near_face_points(line_mesher &mesher)
{
    int_set boundary_ends; // uv extremities of the bounds edges of a face
    int largest = 1;
    for (const line_mesh_face &face : mesher.faces)
        largest = std::max(largest, face.edges.count);
    TRY(int_set_resize(boundary_ends, 2 * largest, 2 * largest));
    for (line_mesh_face &face : mesher.faces) {
        int32_t count = 0;
        TRY(orvel_cad_face_get_point_count(face.cad, &count));
        for (int i = 1; i <= count; i++) {
            orvel_cad_point *point = nullptr;
            vec2 uv;
            TRY(orvel_cad_face_get_point(face.cad, i, &point));
            TRY(orvel_cad_point_get_uv(point, uv.data()));
            TRY(line_mesh_refine_near_point(face, uv));
        }
        TRY(refine_near_interior_edges(face, boundary_ends));
    }
    return status_ok;
}
