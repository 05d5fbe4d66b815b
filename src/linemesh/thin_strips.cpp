// Where two curves of a face run close to each other, every point of one needs a point on the other that faces it, or
// the face mesher has to join it to a long segment by a flat element. From every vertex a line is drawn across the
// face, at right angles to the boundary; the segment that it meets first is split there when it is near enough.
#include "linemesh/thin_strips.h"

#include "foundation/geometry.h"
#include "linemesh/face_grid.h"
#include "linemesh/segment.h"

constexpr int most_rounds = 11;
constexpr double thin_width = 0.05;      // of a segment, up to which a strip gets points
constexpr double thin_width_more = 0.1;  // the same for the stronger treatment
constexpr double end_margin = 1e-8;      // of the face's diagonal, between a new point and the ends of its segment
constexpr double tolerance_share = 1e-9; // of the face's diagonal

// ---- Where a line meets a curve ----

struct line_crossing_point {
    double uv_abscissa = 0, abscissa = 0;
    vec2 uv;
    vec3 xyz;
};

static line_crossing_point end_point(const line_mesh_segment &segment, int end)
{
    const line_mesh_vertex &vertex = line_segment_vertex(segment, end);
    return {vertex.uv_abscissa, vertex.abscissa, line_vertex_uv(vertex), vertex.xyz};
}

static line_crossing_point support_point(const line_mesh_edge &edge, int i)
{
    return {edge.support_uv_length[i], edge.support_length[i], edge.source->support_uv[i], edge.source->support_xyz[i]};
}

// Calls `visit` for the straight pieces of a segment's curve, from its start, until it answers true.
template <class function> static bool visit_pieces(const line_mesh_segment &segment, const function &visit)
{
    const int last = segment.last_support;
    line_crossing_point from = end_point(segment, 0), to;
    for (int i = segment.first_support + 1; i <= last; i++, from = to) {
        to = i == last ? end_point(segment, 1) : support_point(*segment.edge, i);
        if (visit(from, to))
            return true;
    }
    return false;
}

// Where the line from p1 to p2 crosses the curve of a segment.
static bool line_segment_line_crossing(const line_mesh_segment &segment, const vec2 &p1, const vec2 &p2,
                                       double tolerance, line_crossing_point &at)
{
    bool found = false;
    visit_pieces(segment, [&](const line_crossing_point &from, const line_crossing_point &to) {
        if (!segments_intersect_2d(p1, p2, from.uv, to.uv, tolerance))
            return false;
        const vec2 line = p2 - p1, chord = to.uv - from.uv;
        const double determinant = cross(line, chord);
        if (std::abs(determinant) > 1e-10 * length(line) * length(chord)) {
            const double f = std::clamp(cross(line, p1 - from.uv) / determinant, 0.0, 1.0);
            const auto between = [f](const auto &a, const auto &b) { return a + f * (b - a); };
            at = {between(from.uv_abscissa, to.uv_abscissa), between(from.abscissa, to.abscissa),
                  between(from.uv, to.uv), between(from.xyz, to.xyz)};
            found = true;
        }
        return true;
    });
    return found;
}

// ---- Across the face ----

// Whether a segment belongs to another curve than the one that the vertex is on, and does not end at it.
static bool is_other_wall(const line_mesh_segment &other, const line_mesh_segment &segment,
                          const line_mesh_vertex &vertex)
{
    return other.edge->source->id != segment.edge->source->id && !(other.flags & line_segment_removed) &&
           !other.edge->is_degenerated() && line_segment_vertex(other, 0).face_point != vertex.face_point &&
           line_segment_vertex(other, 1).face_point != vertex.face_point;
}

// A line from a vertex of a segment to the far side of the face.
struct probe {
    const line_mesh_segment &segment;
    const line_mesh_vertex vertex; // a copy: splits move the vertices
    vec2 from, to;
    double tolerance;

    probe(const line_mesh_segment &s, int vertex_index, const vec2 &direction)
        : segment(s), vertex(s.edge->mesher->vertices[vertex_index]), from(line_vertex_uv(vertex)),
          to(from + s.edge->face->source->uv_diagonal * direction),
          tolerance(tolerance_share * s.edge->face->source->uv_diagonal)
    {
    }

    bool has_length() const
    {
        const double diagonal = segment.edge->face->source->uv_diagonal;
        return length2(to - from) > 1e-9 * diagonal * diagonal;
    }

    bool meets(const line_mesh_segment &other) const
    {
        return is_other_wall(other, segment, vertex) &&
               segments_intersect_2d(from, to, line_vertex_uv(line_segment_vertex(other, 0)),
                                     line_vertex_uv(line_segment_vertex(other, 1)), tolerance);
    }

    // Where it does, and how far away; false when no point may come there.
    bool find_place(const line_mesh_segment &other, line_crossing_point &at, double &distance) const
    {
        if (!line_segment_line_crossing(other, 2 * from - to, to, tolerance, at))
            return false;
        distance = length(vertex.xyz - at.xyz);
        const double margin = end_margin * other.edge->face->source->uv_diagonal;
        return distance >= 1e-20 && at.uv_abscissa - line_segment_vertex(other, 0).uv_abscissa >= margin &&
               line_segment_vertex(other, 1).uv_abscissa - at.uv_abscissa >= margin && !line_segment_is_imposed(other);
    }

    // Calls `take` for the segments that it meets, cell by cell, until one cell is done in which `take` answered true.
    template <class function> void walk(const function &take) const
    {
        const line_mesh_face &face = *segment.edge->face;
        grid2d_segment_iter it;
        grid2d_segment_iter_begin(it, *face.grid, from, to);
        bool taken = false;
        while (!taken && grid2d_segment_iter_next(it))
            while (grid2d_segment_iter_next_entry(it))
                if (it.item() >= 0 && meets(*face.segments[it.item()]))
                    taken |= take(*face.segments[it.item()]);
    }
};

// How far a place on a segment is from its nearer end, along the curve.
static double distance_to_ends(const line_mesh_segment &segment, const line_crossing_point &at)
{
    return std::min(at.abscissa - line_segment_vertex(segment, 0).abscissa,
                    line_segment_vertex(segment, 1).abscissa - at.abscissa);
}

static int split_opposite(line_mesh_face &face, line_mesh_segment &opposite, const line_crossing_point &at,
                          line_mesh_segment *&created)
{
    TRY(line_mesh_segment_split(opposite, at.abscissa - line_segment_vertex(opposite, 0).abscissa, created));
    if (!created)
        return status_ok;
    face.strip_points++;
    line_mesh_process_faces_again(opposite);
    TRY(line_mesh_grid_add_segment_twins(opposite));
    return line_mesh_grid_add_segment_twins(*created);
}

// ---- The standard treatment ----

// Whether another curve is so near to an end of a segment that it may need a point there. A look around in space saves
// most of the walks, which may go through the whole face.
static bool is_in_strip(const line_mesh_segment &segment, int end)
{
    const double distance = (1 + 1e-9) * thin_width * segment.length;
    const line_mesh_vertex &vertex = line_segment_vertex(segment, end);
    const line_mesh_face &face = *segment.edge->face;
    const vec3 around{distance, distance, distance};
    grid3d_box_iter it;
    grid3d_box_iter_begin(it, *face.walls, vertex.xyz - around, vertex.xyz + around);
    while (grid3d_box_iter_next(it)) {
        const line_mesh_segment &other = *face.segments[it.item()];
        double t = 0;
        if (is_other_wall(other, segment, vertex) &&
            visit_pieces(other, [&](const line_crossing_point &from, const line_crossing_point &to) {
                return point_segment_dist2(vertex.xyz, from.xyz, to.xyz, t) <= distance * distance;
            }))
            return true;
    }
    return false;
}

// Of length 1, or 0 when there is no direction.
static vec2 normal_of(const vec2 &tangent)
{
    return unit(vec2{-tangent.y, tangent.x});
}

static vec2 chord_of(const line_mesh_segment &segment)
{
    return line_vertex_uv(line_segment_vertex(segment, 1)) - line_vertex_uv(line_segment_vertex(segment, 0));
}

// The direction of the curve at an end of a segment: some of the first support points may coincide.
static vec2 tangent_at(const line_mesh_segment &segment, int end)
{
    const line_mesh_edge &edge = *segment.edge;
    const int at = end == 0 ? segment.first_support : segment.last_support;
    for (int i = 1; i <= 6 && i <= edge.source->support_count / 2; i++) {
        const int other = end == 0 ? at + i : at - i;
        if (other < 0 || other >= edge.source->support_count)
            break;
        const vec2 step = edge.source->support_uv[other] - edge.source->support_uv[at];
        if (length2(step) > 0)
            return end == 0 ? step : -step;
    }
    return chord_of(segment);
}

// The segment that wants a point where a line from a vertex of another one meets it.
static line_mesh_segment *find_opposite(const probe &line, line_crossing_point &place)
{
    line_mesh_segment *nearest = nullptr;
    double nearest_distance = INFINITY;
    if (!line.has_length())
        return nullptr;
    line.walk([&](line_mesh_segment &other) {
        line_crossing_point at;
        double distance = 0;
        if (!line.find_place(other, at, distance) || 10 * distance >= distance_to_ends(other, at))
            return false;
        if (distance < nearest_distance) {
            nearest = &other;
            place = at;
            nearest_distance = distance;
        }
        return true;
    });
    return nearest_distance <= thin_width * line.segment.length ? nearest : nullptr;
}

static int line_mesh_thin_strip_at_vertex(line_mesh_face &face, line_mesh_segment &segment, int end)
{
    TRY(line_mesh_check_interrupt(*face.mesher));
    if (!is_in_strip(segment, end))
        return status_ok;
    const vec2 normal = normal_of(tangent_at(segment, end));
    const int vertex = segment.vertices[end];
    for (const int side : {1, -1}) {
        line_crossing_point place;
        line_mesh_segment *nearest = find_opposite(probe(segment, vertex, side * normal), place);
        if (!nearest) // the other side may have split it
            continue;
        line_mesh_segment *created = nullptr;
        TRY(split_opposite(face, *nearest, place, created));
        if (created)
            segment.edge->flags |= line_edge_import;
    }
    return status_ok;
}

static bool wants_point_across(const line_mesh_segment &segment, int end)
{
    if (!is_in_strip(segment, end))
        return false;
    const vec2 normal = normal_of(tangent_at(segment, end));
    line_crossing_point place;
    return find_opposite({segment, segment.vertices[end], normal}, place) ||
           find_opposite({segment, segment.vertices[end], -normal}, place);
}

// ---- The stronger treatment ----

static vec2 line_segment_uv_normal(const line_mesh_segment &segment)
{
    return normal_of(chord_of(segment));
}

// At right angles to the boundary polyline, between two segments to both of them.
static vec2 polyline_normal(const line_mesh_segment &segment, int end)
{
    const vec2 normal = line_segment_uv_normal(segment);
    if (end == 0 || !segment.next || length2(normal) == 0)
        return normal;
    return unit(normal + line_segment_uv_normal(*segment.next));
}

// `made` holds which vertices were made across from which curve: they ask for no point on that curve in return.
static int line_mesh_thin_strip_at_vertex_strong(line_mesh_face &face, line_mesh_segment &segment, int end,
                                                 ordered_pair_hash &made)
{
    TRY(line_mesh_check_interrupt(*face.mesher));
    const vec2 normal = polyline_normal(segment, end);
    const int vertex = segment.vertices[end];
    for (const int side : {1, -1}) {
        const probe line(segment, vertex, side * normal);
        if (!line.has_length())
            continue;
        line_mesh_segment *nearest = nullptr;
        double nearest_distance2 = INFINITY;
        line.walk([&](line_mesh_segment &other) {
            double t = 0;
            const double distance2 = point_segment_dist2_2d(line.from, line_vertex_uv(line_segment_vertex(other, 0)),
                                                            line_vertex_uv(line_segment_vertex(other, 1)), t);
            if (distance2 < nearest_distance2) {
                nearest = &other;
                nearest_distance2 = distance2;
            }
            return true;
        });
        line_crossing_point at;
        double distance = 0;
        if (!nearest || !line.find_place(*nearest, at, distance) || distance >= thin_width_more * nearest->length ||
            distance_to_ends(*nearest, at) < 1.2 * distance || hash_find(made, {nearest->edge->source->id, vertex}))
            continue;
        line_mesh_segment *created = nullptr;
        TRY(split_opposite(face, *nearest, at, created));
        if (!created)
            continue;
        // When the two walls correspond to each other by a periodicity, both have got a point.
        for (const line_mesh_segment *twin = created->first_twin; twin; twin = twin->next_twin) {
            if (twin->edge->face != &face)
                continue;
            const int across = twin->edge == created->edge ? segment.edge->source->id : created->edge->source->id;
            const int point = twin->vertices[twin->orientation == created->orientation ? 0 : 1];
            TRY(hash_stored(hash_insert(made, {across, point})));
        }
    }
    return status_ok;
}

// ---- Faces ----

// Calls `treat` for every vertex of every edge, also for those made on the way.
template <class function> static int visit_vertices(line_mesh_face &face, const function &treat)
{
    for (line_mesh_edge &edge : face.edges) {
        if (edge.is_degenerated())
            continue;
        TRY(treat(*edge.first, 0));
        for (line_mesh_segment *segment = edge.first; segment; segment = segment->next)
            TRY(treat(*segment, 1));
    }
    return status_ok;
}

static bool has_no_thin_strip(const line_mesh_stretch &stretch)
{
    for (int i = stretch.first; i < stretch.end; i++) {
        const line_mesh_segment &segment = *stretch.face->segments[i];
        if (!segment.edge->is_degenerated() && !(segment.flags & line_segment_removed) &&
            (wants_point_across(segment, 1) || (!segment.previous && wants_point_across(segment, 0))))
            return false;
    }
    return true;
}

static int line_mesh_face_thin_strips(line_mesh_face &face)
{
    TRY(line_mesh_face_build_walls(face));
    TRY(visit_vertices(
        face, [&](line_mesh_segment &segment, int end) { return line_mesh_thin_strip_at_vertex(face, segment, end); }));
    face.walls.reset();
    return status_ok;
}

static int line_mesh_face_thin_strips_strong(line_mesh_face &face)
{
    ordered_pair_hash made;
    const int size = std::max(5, face.point_counter / 5);
    TRY(hash_resize(made, size, size));
    return visit_vertices(face, [&](line_mesh_segment &segment, int end) {
        return line_mesh_thin_strip_at_vertex_strong(face, segment, end, made);
    });
}

// Leaves one edge of every curve to give the model the coordinates of its points: the first one whose points others
// were placed by.
static void choose_import_edges(line_mesher &mesher)
{
    for (int curve = 1; curve <= mesher.model->curve_count(); curve++) {
        line_mesh_edge *first = nullptr, *chosen = nullptr;
        for (const int_pair &item : multimap_items_of_id(mesher.model->curves, curve)) {
            line_mesh_edge &edge = mesher.faces[item.a].edges[item.b];
            first = first ? first : &edge;
            if (!chosen && (edge.flags & line_edge_import))
                chosen = &edge;
            edge.flags &= ~line_edge_import;
        }
        (chosen ? chosen : first)->flags |= line_edge_import;
    }
}

int line_mesh_optimise_thin_strips(line_mesher &mesher)
{
    for (line_mesh_face &face : mesher.faces) {
        face.flags &= ~line_face_to_process;
        if (mesher.pass == 1 || (face.flags & line_face_rebuilt))
            face.flags |= line_face_to_process;
    }
    const auto is_due = [](const line_mesh_face &face) {
        return face.flags & line_face_to_process && !face.segments.empty();
    };
    const bool strong = mesher.optimise_thin_strips_more;
    const auto is_clean = [&](const line_mesh_stretch &stretch) { return !strong && has_no_thin_strip(stretch); };
    bool changed = true;
    for (int round = 0; changed && round < most_rounds; round++) {
        changed = false;
        TRY(line_mesh_prepare_faces(mesher, is_due, !strong && mesher.threads > 1, is_clean));
        for (line_mesh_face &face : mesher.faces) {
            if (!is_due(face))
                continue;
            const int points = face.point_counter;
            TRY(line_mesh_face_build_grid(face)); // it may be due since a face beside it split a segment of both
            face.flags &= ~line_face_to_process;
            TRY(strong ? line_mesh_face_thin_strips_strong(face) : line_mesh_face_thin_strips(face));
            changed |= face.point_counter > points;
        }
    }
    for (line_mesh_face &face : mesher.faces)
        face.walls.reset();
    choose_import_edges(mesher);
    return status_ok;
}
