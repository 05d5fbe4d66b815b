// Splitting a segment on every face that shares its curve, and the tests of a segment against its curve.
#include "linemesh/segment.h"

#include "foundation/geometry.h"
#include "foundation/surface_inverse.h"

// ---- Split ----

// Segments that come to cover the same stretch of a curve.
struct twin_chain {
    line_mesh_segment *first = nullptr;
    line_mesh_segment *last = nullptr;

    void add(line_mesh_segment *segment, int group)
    {
        (last ? last->next_twin : first) = segment;
        last = segment;
        segment->next_twin = nullptr;
        segment->first_twin = first;
        segment->group = group;
    }
};

static void move_twin_first(line_mesh_segment &segment)
{
    if (segment.first_twin == &segment)
        return;
    line_mesh_segment *before = segment.first_twin;
    while (before->next_twin != &segment)
        before = before->next_twin;
    before->next_twin = segment.next_twin;
    segment.next_twin = segment.first_twin;
    for (line_mesh_segment *twin = &segment; twin; twin = twin->next_twin)
        twin->first_twin = &segment;
}

// Makes the point at a distance from the start of a segment, or from its end when not `forward`, and fills the support
// range of `rest`, the part behind that point in the direction of the edge.
static int place_split_point(const line_mesh_segment &segment, bool forward, double distance, line_mesh_vertex &point,
                             line_mesh_segment &rest)
{
    const line_mesh_edge &edge = *segment.edge;
    const buffer<double> &support = edge.support_length;
    const double from = line_segment_vertex(segment, forward ? 0 : 1).abscissa;
    const int step = forward ? 1 : -1;
    const int stop = forward ? segment.last_support : segment.first_support;
    int i = forward ? segment.first_support + 1 : segment.last_support - 1;
    while (i != stop && std::abs(support[i] - from) < distance)
        i += step;
    rest.first_support = forward ? i - 1 : i;
    rest.last_support = segment.last_support;

    // Back from support point i. An empty interval gives an infinite quotient, or none when the point lies on it.
    const double back = (std::abs(support[i] - from) - distance) / std::abs(support[i] - support[i - step]);
    const double f = back > 0 ? std::min(back, 1.0) : 0;
    const auto between = [&](const auto &values) { return values[i] + (values[i - step] - values[i]) * f; };
    point = {};
    point.t = between(edge.source->support_t);
    point.abscissa = between(support);
    point.xyz = between(edge.source->support_xyz);
    if (!edge.face)
        return status_ok;
    point.uv = between(edge.source->support_uv);
    point.uv_abscissa = between(edge.support_uv_length);
    if (edge.mesher->evaluate_surface)
        return surface_point(edge.face->source->cad, point.uv, point.xyz);
    return status_ok;
}

static void line_mesh_segment_split_in_face(line_mesh_segment &segment, bool forward, int vertex,
                                            line_mesh_segment &rest)
{
    line_mesh_edge &edge = *segment.edge;
    line_mesher &mesher = *edge.mesher;
    rest.edge = &edge;
    rest.orientation = segment.orientation;
    rest.uv_length2 = segment.uv_length2;
    rest.xyz_length2 = segment.xyz_length2;
    rest.curve_faces = segment.curve_faces;
    rest.twin_count = segment.twin_count;
    segment.last_support = rest.first_support + 1;

    const double whole = segment.length, at = mesher.vertices[vertex].abscissa;
    if (forward) {
        segment.length = at - line_segment_vertex(segment, 0).abscissa;
        rest.length = whole - segment.length;
    } else {
        rest.length = line_segment_vertex(segment, 1).abscissa - at;
        segment.length = whole - rest.length;
    }
    rest.vertices[0] = vertex;
    rest.vertices[1] = segment.vertices[1];
    segment.vertices[1] = vertex;

    rest.previous = &segment;
    rest.next = segment.next;
    if (rest.next)
        rest.next->previous = &rest;
    segment.next = &rest;
    segment.stamp = rest.stamp = mesher.stamp;
    edge.point_count++;
    edge.flags |= line_edge_changed;

    if (line_mesh_face *face = edge.face) {
        face->flags |= line_face_rebuilt; // also when only a neighbour wanted the point: it may cross itself now
        mesher.vertices[vertex].face_point = ++face->point_counter;
        rest.index = face->segments.count;
        face->segments.data[face->segments.count++] = &rest;
        if (const int pair = segment.pair) { // the halves keep it, the partner is left alone
            line_mesh_leave_pair(segment);
            segment.pair = rest.pair = pair;
            face->pairs[pair] = {&edge, &segment, &rest};
        }
    }
}

void line_mesh_leave_pair(line_mesh_segment &segment)
{
    if (!segment.pair)
        return;
    const line_mesh_pair &pair = segment.edge->face->pairs[segment.pair];
    pair.first->pair = pair.second->pair = 0;
}

// Makes room for everything that a split adds.
static int reserve_split(line_mesh_segment &segment)
{
    line_mesher &mesher = *segment.edge->mesher;
    const int count = segment.twin_count;
    TRY(mesher.vertices.reserve(mesher.vertices.count + count));
    TRY(mesher.groups.reserve(mesher.groups.count + 1));
    TRY(line_mesh_reserve_segments(mesher, count));
    for (line_mesh_segment *twin = segment.first_twin; twin; twin = twin->next_twin)
        if (twin->edge->face) // it may have several of the twins
            TRY(twin->edge->face->segments.reserve(twin->edge->face->segments.count + count));
    return status_ok;
}

// Makes the new points of a segment and its twins, behind the last vertex, and the segments behind them, which are
// chained by `next_twin`.
static int place_split_points(line_mesh_segment &segment, double distance, line_mesh_segment *&rests)
{
    line_mesher &mesher = *segment.edge->mesher;
    line_mesh_segment **tail = &rests;
    int vertex = mesher.vertices.count;
    for (line_mesh_segment *twin = &segment; twin; twin = twin->next_twin) {
        line_mesh_segment *rest = line_mesh_take_segment(mesher);
        *tail = rest;
        tail = &rest->next_twin;
        const bool forward = twin->orientation == segment.orientation;
        const int status = place_split_point(*twin, forward, distance, mesher.vertices.data[vertex++], *rest);
        if (status != status_ok) {
            while (rests) {
                line_mesh_segment *unused = rests;
                rests = unused->next_twin;
                line_mesh_return_segment(mesher, unused);
            }
            return status;
        }
    }
    return status_ok;
}

int line_mesh_segment_split(line_mesh_segment &segment, double distance, line_mesh_segment *&created)
{
    created = nullptr;
    if (segment.flags & line_segment_fixed)
        return status_ok;
    line_mesher &mesher = *segment.edge->mesher;
    line_mesh_segment *rests = nullptr;
    TRY(reserve_split(segment));
    move_twin_first(segment);
    TRY(place_split_points(segment, distance, rests)); // nothing can fail from here on

    // The stretch up to the new point keeps the group, the other one gets a new group.
    const int near_group = segment.group, far_group = near_group ? mesher.groups.count + 1 : 0;
    const int leader = segment.orientation;
    const int point = ++mesher.point_counter;
    twin_chain near_twins, far_twins;
    int vertex = mesher.vertices.count;
    mesher.vertices.count += segment.twin_count;
    created = rests;
    for (line_mesh_segment *twin = &segment; twin;) {
        line_mesh_segment *next = twin->next_twin, *rest = rests;
        rests = rest->next_twin;
        const bool forward = twin->orientation == leader;
        mesher.vertices[vertex].point = point;
        line_mesh_segment_split_in_face(*twin, forward, vertex++, *rest);
        near_twins.add(forward ? twin : rest, near_group);
        far_twins.add(forward ? rest : twin, far_group);
        twin = next;
    }
    if (near_group) {
        mesher.groups[near_group - 1] = near_twins.first;
        mesher.groups.data[mesher.groups.count++] = far_twins.first;
    }
    return status_ok;
}

// ---- Boxes ----

// At an end of the edge the seam-side place counts, inside the edge the vertex's own.
static void extend_uv_box(const line_mesh_segment &segment, int end, vec2 &min, vec2 &max)
{
    const line_mesh_vertex &vertex = line_segment_vertex(segment, end);
    const bool extremity = !(end == 0 ? segment.previous : segment.next);
    const vec2 &uv = extremity ? line_vertex_uv(vertex) : vertex.uv;
    min = {std::min(min.x, uv.x), std::min(min.y, uv.y)};
    max = {std::max(max.x, uv.x), std::max(max.y, uv.y)};
}

void line_segment_uv_box(const line_mesh_segment &segment, vec2 &min, vec2 &max)
{
    min = {INFINITY, INFINITY};
    max = -min;
    extend_uv_box(segment, 0, min, max);
    extend_uv_box(segment, 1, min, max);
}

void line_segment_pair_uv_box(const line_mesh_pair &pair, vec2 &min, vec2 &max)
{
    line_segment_uv_box(*pair.first, min, max);
    extend_uv_box(*pair.second, 0, min, max);
    extend_uv_box(*pair.second, 1, min, max);
}

// ---- Between a chord and its curve ----

// Calls `visit` for the places of the curve from the start of one segment to the end of another.
template <class function>
static void visit_curve(const line_mesh_segment &first, const line_mesh_segment &last, const function &visit)
{
    visit(line_vertex_uv(line_segment_vertex(first, 0)));
    for (int i = first.first_support + 1; i < last.last_support; i++)
        visit(first.edge->source->support_uv[i]);
    visit(line_vertex_uv(line_segment_vertex(last, 1)));
}

void line_curve_uv_box(const line_mesh_segment &first, const line_mesh_segment &last, vec2 &min, vec2 &max)
{
    min = {INFINITY, INFINITY};
    max = -min;
    visit_curve(first, last, [&](const vec2 &uv) {
        min = {std::min(min.x, uv.x), std::min(min.y, uv.y)};
        max = {std::max(max.x, uv.x), std::max(max.y, uv.y)};
    });
}

bool line_chord_cuts_off(const line_mesh_segment &first, const line_mesh_segment &last, const vec2 &point)
{
    // A ray from a point inside a closed line crosses it an odd number of times.
    vec2 from = line_vertex_uv(line_segment_vertex(last, 1));
    bool inside = false;
    visit_curve(first, last, [&](const vec2 &to) {
        if ((from.y > point.y) != (to.y > point.y))
            inside ^= (orient2d(from, to, point) > 0) == (to.y > from.y);
        from = to;
    });
    return inside;
}

// ---- Deviation ----

template <class point>
static double deviation2(const line_mesh_segment &segment, const point *support, const point &a, const point &b)
{
    double largest = 0;
    for (int i = segment.first_support + 1; i < segment.last_support; i++) {
        const point chord = b - a, to = support[i] - a;
        const double along = dot(to, chord), whole = length2(chord);
        const point nearest = along <= 0 ? a : along >= whole ? b : a + chord * (along / whole);
        largest = std::max(largest, length2(support[i] - nearest));
    }
    return largest;
}

double line_segment_uv_deviation2(const line_mesh_segment &segment)
{
    return deviation2(segment, segment.edge->source->support_uv, line_vertex_uv(line_segment_vertex(segment, 0)),
                      line_vertex_uv(line_segment_vertex(segment, 1)));
}

double line_segment_xyz_deviation2(const line_mesh_segment &segment)
{
    return deviation2(segment, segment.edge->source->support_xyz, line_segment_vertex(segment, 0).xyz,
                      line_segment_vertex(segment, 1).xyz);
}

// ---- Folds ----

static double cosine_gap(const vec2 &a, const vec2 &b)
{
    return std::abs(dot(a, b) / (length(a) * length(b)) - 1);
}

// Whether the curve of a segment crosses the line from `corner` to `far` between two of its support points, further out
// than the other chord reaches.
static bool curve_changes_side(const line_mesh_segment &segment, const vec2 &corner, const vec2 &chord, const vec2 &far)
{
    const vec2 *support = segment.edge->source->support_uv;
    const double radius = length(chord);
    if (radius == 0)
        return false;
    const auto side = [&](int i) {
        const double area = triangle_signed_area_2d(corner, support[i], far);
        return area * area < 1e-18 * length2(support[i] - corner) * length2(far - corner) ? 0 : area;
    };
    for (int i = segment.first_support + 1; i < segment.last_support; i++) {
        const vec2 to = support[i] - corner;
        if (length2(to) < radius * radius || dot(to, chord) < 0 || i == segment.first_support + 1)
            continue;
        if (side(i - 1) * side(i) < 0)
            return true;
    }
    return false;
}

// Whether a point lies no farther from the chord of a segment, from `start` to `end`, than the curve can.
static bool is_in_reach(const line_mesh_segment &segment, const vec2 &start, const vec2 &end, const vec2 &point)
{
    const buffer<double> &uv_length = segment.edge->support_uv_length;
    const double curve = uv_length[segment.last_support] - uv_length[segment.first_support];
    double t = 0;
    return 4 * point_segment_dist2_2d(point, start, end, t) <= curve * curve - length2(end - start);
}

line_fold_finding line_segment_fold_test(line_mesh_face &face, int i, int end_i, int j, int end_j,
                                         const line_crossing_tolerance &tolerance, line_fold mode)
{
    const line_mesh_segment &a = *face.segments[i], &b = *face.segments[j];
    const line_mesh_vertex &far_a = line_segment_vertex(a, 1 - end_i), &far_b = line_segment_vertex(b, 1 - end_j);
    const vec2 p0 = line_vertex_uv(line_segment_vertex(a, end_i)), p1 = line_vertex_uv(far_a);
    const vec2 q0 = line_vertex_uv(line_segment_vertex(b, end_j)), q1 = line_vertex_uv(far_b);
    const vec2 d1 = p1 - p0, d2 = q1 - q0;

    double gap = cosine_gap(d1, d2);
    bool folded = gap < tolerance.angle;
    if (folded && mode == line_fold::shared_vertex) {
        const double gap_q = cosine_gap(q1 - p0, d1), gap_p = cosine_gap(p1 - q0, d2);
        folded = gap_q < tolerance.angle && gap_p < tolerance.angle;
        gap = std::min({gap, gap_q, gap_p});
    }
    if (folded) {
        if (line_segment_uv_deviation2(a) < tolerance.deviation2 &&
            line_segment_uv_deviation2(b) < tolerance.deviation2) // so do the curves: no split can part them
            return {.thin = true};
        return {true, gap > tolerance.angle * tolerance.strict};
    }
    if (mode == line_fold::consecutive)
        return {};

    // The chords part, but the curve of one may wrap round the end of the other.
    if (!is_in_reach(a, p0, p1, q1) && !is_in_reach(b, q0, q1, p1))
        return {};
    const bool a_wraps = curve_changes_side(a, p0, d2, far_b.uv);
    if (!a_wraps && !curve_changes_side(b, p0, d1, far_a.uv))
        return {};
    return {true, false, a_wraps ? i : j};
}
