// A point inside a face that lies between a boundary segment and the curve it stands for is outside the polygon that
// the face mesher gets. Halving such segments brings the polygon round the point.
#include "linemesh/face_points.h"

#include "foundation/text.h"
#include "linemesh/face_grid.h"
#include "linemesh/segment.h"
#include "sizing/cad_properties.h"

#include <algorithm>
#include <cmath>

constexpr int most_halvings = 7; // of one segment: a point that close to its curve counts as on it

// The places in a face that its boundary must go round.
struct inner_points {
    buffer<vec2> places;
    owned<grid2d> grid; // by index

    int build(const line_mesh_face &face)
    {
        grid = grid2d_new(face.source->uv_min, face.source->uv_max, places.count, places.count, 0);
        if (!grid)
            return status_no_memory;
        for (int i = 0; i < places.count; i++)
            TRY(grid2d_insert_box(*grid, places[i], places[i], i));
        return status_ok;
    }

    // By the chord from the start of the first segment to the end of the last one.
    bool any_cut_off(const line_mesh_segment &first, const line_mesh_segment &last) const
    {
        vec2 low, high;
        line_curve_uv_box(first, last, low, high);
        grid2d_box_iter it;
        grid2d_box_iter_begin(it, *grid, low, high);
        while (grid2d_box_iter_next(it))
            if (line_chord_cuts_off(first, last, places[it.item()]))
                return true;
        return false;
    }
};

static void say_cut_off(const line_mesh_segment &segment)
{
    line_mesher &mesher = *segment.edge->mesher;
    char text[256];
    format_text(text,
                "Warning : the points required on the edge with id %d leave a point outside the face with id %d\n",
                cad_known_id(segment.edge->source_edge().cad), cad_known_id(segment.edge->face->source->cad));
    if (mesher.pass == 1)
        line_mesh_send(mesher, 0, text);
}

// `rest` is the new second half, null when the segment must stay.
static int halve_segment(line_mesh_segment &segment, line_mesh_segment *&rest)
{
    rest = nullptr;
    if (line_segment_is_imposed(segment)) {
        say_cut_off(segment);
        return status_ok;
    }
    TRY(line_mesh_segment_split(segment, 0.5 * segment.length, rest));
    if (!rest)
        return status_ok;
    TRY(line_mesh_grid_add_segment_twins(segment));
    return line_mesh_grid_add_segment_twins(*rest);
}

static int refine_segment(line_mesh_segment &segment, const inner_points &points, int halvings)
{
    if (halvings == 0 || !points.any_cut_off(segment, segment))
        return status_ok;
    line_mesh_segment *rest;
    TRY(halve_segment(segment, rest));
    if (!rest)
        return status_ok;
    TRY(refine_segment(segment, points, halvings - 1));
    return refine_segment(*rest, points, halvings - 1);
}

// Full quadrangles come from triangles on every second point of the boundary. Which ones these are is settled later, so
// no two neighbouring segments may cut off a point together. None gets shorter than `least`: a point on the edge itself
// is always cut off.
static int refine_pairs(line_mesh_edge &edge, const inner_points &points, double least)
{
    for (line_mesh_segment *segment = edge.first; segment->next; segment = segment->next) {
        line_mesh_segment *rest = segment;
        while (rest && points.any_cut_off(*segment, *segment->next)) {
            line_mesh_segment &longer = segment->length < segment->next->length ? *segment->next : *segment;
            if (!(longer.length > 2 * least))
                break;
            TRY(halve_segment(longer, rest));
        }
    }
    return status_ok;
}

static int refine_edge(line_mesh_edge &edge, const inner_points &points)
{
    double shortest = edge.first->length;
    for (line_mesh_segment *segment = edge.first, *next = nullptr; segment; segment = next) {
        next = segment->next;
        shortest = std::min(shortest, segment->length);
        TRY(refine_segment(*segment, points, most_halvings));
    }
    const double least = std::ldexp(shortest, -most_halvings);
    return edge.face->flags & line_face_full_quads ? refine_pairs(edge, points, least) : status_ok;
}

// ---- The points of a face ----

// Whether an edge bounds its face, and is none that only lies in it.
static bool bounds_face(const line_mesh_edge &edge)
{
    return !(edge.source_edge().flags & dcm_edge_both_sides);
}

static int collect_embedded(const line_mesh_face &face, buffer<vec2> &places)
{
    for (const dcm_face_point &point : face.source->embedded_points)
        TRY(places.append(point.uv));
    return status_ok;
}

// Interior edges may end in the middle of the face; those ends are points of it. `boundary_ends` is scratch.
static int collect_interior_ends(const line_mesh_face &face, int_set &boundary_ends, buffer<vec2> &places)
{
    int interior = 0;
    hash_clear(boundary_ends);
    for (const line_mesh_edge &edge : face.edges) {
        const bool bounds = bounds_face(edge);
        interior += !bounds;
        for (int end = 0; bounds && end < 2; end++)
            TRY(hash_stored(hash_insert(boundary_ends, edge.source->uv_extremities[end])));
    }
    if (interior == 0)
        return status_ok;
    for (const line_mesh_edge &edge : face.edges) {
        const bool bounds = bounds_face(edge);
        for (int end = 0; !bounds && end < 2; end++)
            if (!hash_find(boundary_ends, edge.source->uv_extremities[end]))
                TRY(places.append(edge.source->support_uv[end == 0 ? 0 : edge.source->support_count - 1]));
    }
    return status_ok;
}

int line_mesh_refine_near_face_points(line_mesher &mesher)
{
    int_set boundary_ends; // uv extremities of the edges that bound a face
    int largest = 1;
    for (const line_mesh_face &face : mesher.faces)
        largest = std::max(largest, face.edges.count);
    TRY(hash_resize(boundary_ends, 2 * largest, 2 * largest));
    inner_points points;
    for (line_mesh_face &face : mesher.faces) {
        points.places.clear();
        TRY(collect_embedded(face, points.places));
        TRY(collect_interior_ends(face, boundary_ends, points.places));
        if (points.places.empty())
            continue;
        TRY(points.build(face));
        for (line_mesh_edge &edge : face.edges) {
            if (bounds_face(edge) && !edge.is_degenerated())
                TRY(refine_edge(edge, points));
        }
    }
    return status_ok;
}
