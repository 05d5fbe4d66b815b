// Looks at every two segments of a face that come close to each other in its grid. Where their chords cross, or fold
// onto each other at a corner, the polyline is repaired and looked at again. The same is done where they don't cross
// but lie the wrong way round: then a vertex stands between some chord and its curve. On faces with full quadrangles
// pairs of segments are treated likewise, each one standing for the chord across both, since the face mesher starts
// from those.
#include "linemesh/crossings.h"

#include "foundation/geometry.h"
#include "linemesh/crossing_repair.h"
#include "linemesh/face_grid.h"
#include "linemesh/proximity.h"

constexpr int repair_cycles = 5;
constexpr int most_sweeps = 10000;  // of a face in one cycle
constexpr int most_growth = 3;      // of the line vertices, by repairs, and of the segments of a face
constexpr int spare_segments = 500; // beyond that: a small face needs many more to follow its curves

// ---- Chords ----

namespace
{

// What a segment or a pair looks like to the tests: a line from the start of the first to the end of the last segment.
struct chord {
    const line_mesh_segment &first, &last;

    const line_mesh_edge &edge() const { return *first.edge; }
    int vertex(int end) const { return end == 0 ? first.vertices[0] : last.vertices[1]; }
    const line_mesh_vertex &at(int end) const { return edge().mesher->vertices[vertex(end)]; }
    const vec2 &uv(int end) const { return line_vertex_uv(at(end)); }
    bool ends_edge(int end) const { return !(end == 0 ? first.previous : last.next); }
    bool is_whole_edge() const { return ends_edge(0) && ends_edge(1); }
};

} // namespace

static chord segment_chord(const line_mesh_face &face, int i)
{
    return {*face.segments[i], *face.segments[i]};
}

static chord pair_chord(const line_mesh_face &face, int p)
{
    return {*face.pairs[p].first, *face.pairs[p].second};
}

// Whether both end at the same corner of the face. The two sides of a seam don't, though they share the point.
static bool share_corner(const chord &a, int end_a, const chord &b, int end_b)
{
    return a.ends_edge(end_a) && b.ends_edge(end_b) &&
           a.edge().source->uv_extremities[end_a] == b.edge().source->uv_extremities[end_b];
}

static bool join_same_corners(const chord &a, const chord &b)
{
    if (!a.is_whole_edge() || !b.is_whole_edge())
        return false;
    const auto has = [&b](int corner) {
        return corner == b.edge().source->uv_extremities[0] || corner == b.edge().source->uv_extremities[1];
    };
    return has(a.edge().source->uv_extremities[0]) && has(a.edge().source->uv_extremities[1]);
}

struct finding {
    line_crossing code = line_crossing::none;
    bool ambiguous = false; // within the tolerance, but not certain
    int wrapping = -1;      // the segment at fault in a line_crossing::wrap
    bool thin = false;      // a fold that is accepted
};

static finding test_chords(const chord &a, const chord &b, const line_crossing_tolerance &tolerance)
{
    const auto cross_within = [&](double distance) {
        return segments_intersect_2d(a.uv(0), a.uv(1), b.uv(0), b.uv(1), distance);
    };
    if (!cross_within(tolerance.crossing))
        return {};
    return {line_crossing::chords, !cross_within(tolerance.crossing * tolerance.strict)};
}

static finding line_mesh_test_segment_crossing(line_mesh_face &face, int i, int j,
                                               const line_crossing_tolerance &tolerance)
{
    const chord a = segment_chord(face, i), b = segment_chord(face, j);
    if (a.first.next == &b.first || a.first.previous == &b.first) {
        const line_fold_finding fold = line_segment_fold_test(face, i, 1, j, 0, tolerance, line_fold::consecutive);
        return {fold.folded ? line_crossing::consecutive : line_crossing::none, fold.ambiguous, -1, fold.thin};
    }
    if (join_same_corners(a, b))
        return {line_crossing::same_ends};
    for (const auto &[end_a, end_b] : {int_pair{0, 0}, int_pair{0, 1}, int_pair{1, 0}, int_pair{1, 1}}) {
        if (!share_corner(a, end_a, b, end_b))
            continue;
        const line_fold_finding fold =
            line_segment_fold_test(face, i, end_a, j, end_b, tolerance, line_fold::shared_vertex);
        if (!fold.folded)
            return {.thin = fold.thin};
        return {fold.wrapping < 0 ? line_crossing::fold : line_crossing::wrap, fold.ambiguous, fold.wrapping};
    }
    return test_chords(a, b, tolerance);
}

// Whether two pairs leave their common corner in the same direction.
static finding line_mesh_pair_fold_test(const chord &a, int end_a, const chord &b, int end_b,
                                        const line_crossing_tolerance &tolerance)
{
    const vec2 p0 = a.uv(end_a), p1 = a.uv(1 - end_a), q0 = b.uv(end_b), q1 = b.uv(1 - end_b);
    const auto gap = [](const vec2 &d, const vec2 &e) { return std::abs(dot(d, e) / (length(d) * length(e)) - 1); };
    const double gaps[3] = {gap(p1 - p0, q1 - q0), gap(q1 - p0, p1 - p0), gap(p1 - q0, q1 - q0)};
    double smallest = INFINITY;
    for (const double g : gaps) {
        if (!(g < tolerance.angle))
            return {};
        smallest = std::min(smallest, g);
    }
    const auto follows = [&](const line_mesh_segment &segment) {
        return line_segment_uv_deviation2(segment) < tolerance.deviation2;
    };
    if (follows(a.first) && follows(a.last) && follows(b.last)) // b.first counts when the sweep comes from b to a
        return {.thin = true};
    return {line_crossing::fold, smallest > tolerance.angle * tolerance.strict};
}

static finding line_mesh_test_pair_crossing(line_mesh_face &face, int p, int q,
                                            const line_crossing_tolerance &tolerance)
{
    const chord a = pair_chord(face, p), b = pair_chord(face, q);
    const auto belongs_to_b = [&b](const line_mesh_segment *segment) {
        return segment && (segment == &b.first || segment == &b.last);
    };
    if (belongs_to_b(a.last.next) || belongs_to_b(a.first.previous))
        return {};
    if (join_same_corners(a, b))
        return {line_crossing::same_ends};
    for (const auto &[end_a, end_b] : {int_pair{0, 0}, int_pair{0, 1}, int_pair{1, 1}, int_pair{1, 0}})
        if (share_corner(a, end_a, b, end_b))
            return line_mesh_pair_fold_test(a, end_a, b, end_b, tolerance);
    return test_chords(a, b, tolerance);
}

// Whether a vertex stands between a chord and its curve, whose box is known.
static bool cuts_off(const chord &chord, const vec2 &low, const vec2 &high, const line_mesh_vertex &vertex,
                     double tolerance)
{
    const vec2 &uv = line_vertex_uv(vertex);
    if (uv.x < low.x || uv.x > high.x || uv.y < low.y || uv.y > high.y)
        return false;
    double t = 0;
    return vertex.face_point != chord.at(0).face_point && vertex.face_point != chord.at(1).face_point &&
           line_chord_cuts_off(chord.first, chord.last, uv) &&
           point_segment_dist2_2d(uv, chord.uv(0), chord.uv(1), t) > tolerance * tolerance;
}

// ---- Doubtful findings ----

// Whether the face mesher can mesh two chords as a boundary. Each one is given by its start and end line vertex.
static int line_mesh_test_segment_pair(line_mesh_face &face, const int a[2], const int b[2], bool &separable)
{
    line_mesher &mesher = *face.mesher;
    separable = false;
    if (!mesher.separable)
        return status_ok;
    line_mesh_trial trial;
    trial.face = face.source->cad;
    int points[4];
    for (int k = 0; k < 4; k++) {
        const line_mesh_vertex &vertex = mesher.vertices[k < 2 ? a[k] : b[k - 2]];
        if (vertex.flags & line_vertex_removed)
            return status_ok;
        const int known = static_cast<int>(std::find(points, points + trial.vertex_count, vertex.point) - points);
        if (known == trial.vertex_count) {
            points[known] = vertex.point;
            trial.uv[known] = line_vertex_uv(vertex);
            trial.xyz[known] = vertex.xyz;
            trial.vertex_count++;
        }
        trial.segments[k / 2][k % 2] = known;
    }
    return mesher.separable(mesher, trial, separable);
}

// A finding that is not certain stands unless the face mesher can mesh both chords.
static int confirm(line_mesh_face &face, const chord &a, const chord &b, bool ambiguous, bool &stands)
{
    stands = true;
    if (!ambiguous || a.edge().is_degenerated() || b.edge().is_degenerated())
        return status_ok;
    const int of_a[2] = {a.vertex(0), a.vertex(1)}, of_b[2] = {b.vertex(0), b.vertex(1)};
    bool separable = false;
    TRY(line_mesh_test_segment_pair(face, of_a, of_b, separable));
    stands = !separable;
    return status_ok;
}

// ---- Sweeps ----

struct face_sweep {
    line_mesh_face &face;
    line_crossing_tolerance tolerance;
    double repair_tolerance; // distance from its curve at which a chord follows it
    bool repairing;
    unsigned found = 0; // line_face_crossings, line_face_pair_crossings
    int repairs = 0;    // of the current sweep that changed something

    face_sweep(line_mesh_face &f, bool split)
        : face(f), repair_tolerance(1e-9 * f.source->uv_diagonal), repairing(split)
    {
        tolerance.deviation2 = repair_tolerance * repair_tolerance;
        tolerance.angle = 1e-11;
        tolerance.crossing = 1e-13 * f.source->uv_diagonal;
        tolerance.strict = 0.1;
    }

    // Takes down a crossing of two segments.
    void add_crossing(const line_mesh_segment &a, const line_mesh_segment &b)
    {
        found |= line_face_crossings;
        for (const line_mesh_segment *segment : {&a, &b})
            if (line_segment_is_imposed(*segment))
                face.stuck_edge = segment->edge;
    }

    bool may_split() const { return repairing && face.segments.count < face.most_segments; }

    void count(const finding &met) const
    {
        face.mesher->thin_count += met.thin;
        face.mesher->shift_count += met.wrapping >= 0;
    }

    // The next segment that meets the given one in whatever way.
    bool find_next(int i, grid2d_box_iter &near, finding &met) const
    {
        while (grid2d_box_iter_next(near)) {
            const int j = near.item();
            if (j < 0 || j == i || (face.segments[j]->flags & line_segment_removed))
                continue;
            met = line_mesh_test_segment_crossing(face, i, j, tolerance);
            if (met.code != line_crossing::none || met.thin)
                return true;
        }
        return false;
    }

    grid2d_box_iter look_around(const line_mesh_segment &segment) const
    {
        vec2 low, high;
        line_segment_uv_box(segment, low, high);
        grid2d_box_iter it;
        grid2d_box_iter_begin(it, *face.grid, low, high);
        return it;
    }

    // Whether a run would find nothing at some segments.
    bool is_clean(int first, int end) const
    {
        finding met;
        for (int i = first; i < end; i++) {
            const line_mesh_segment &segment = *face.segments[i];
            grid2d_box_iter near = look_around(segment);
            if (!(segment.flags & line_segment_removed) &&
                (find_next(i, near, met) || stands_wrong(segment_chord(face, i), false)))
                return false;
        }
        return face.pairs.empty();
    }

    int sweep_segment(int i)
    {
        const line_mesh_segment &segment = *face.segments[i];
        grid2d_box_iter near = look_around(segment);
        finding met;
        while (!(segment.flags & line_segment_removed) && find_next(i, near, met)) {
            const int j = near.item();
            count(met);
            if (met.code == line_crossing::none)
                continue;
            int changes = 0;
            bool stands = false;
            TRY(confirm(face, segment_chord(face, i), segment_chord(face, j), met.ambiguous, stands));
            if (stands)
                add_crossing(segment, *face.segments[j]);
            if (stands && may_split())
                TRY(line_mesh_repair_segment_crossing(face, i, j, repair_tolerance, met.code, met.wrapping, changes));
            repairs += changes > 0;
        }
        return status_ok;
    }

    // A segment of it may have been split alone, on another face; then it is no pair any more.
    bool is_pair(int p) const { return face.pairs[p].first->pair == p; }

    int sweep_pair(int p)
    {
        vec2 low, high;
        line_segment_pair_uv_box(face.pairs[p], low, high);
        grid2d_box_iter it;
        grid2d_box_iter_begin(it, *face.grid, low, high);
        while (is_pair(p) && grid2d_box_iter_next(it)) {
            const int q = -it.item();
            if (q <= 0 || q == p || !is_pair(q))
                continue;
            const finding met = line_mesh_test_pair_crossing(face, p, q, tolerance);
            count(met);
            if (met.code == line_crossing::none)
                continue;
            int changes = 0;
            bool stands = false;
            TRY(confirm(face, pair_chord(face, p), pair_chord(face, q), met.ambiguous, stands));
            found |= stands ? line_face_pair_crossings : 0;
            if (stands && may_split())
                TRY(line_mesh_repair_pair_crossing(face, p, q, repair_tolerance, met.code, changes));
            repairs += changes > 0;
        }
        return status_ok;
    }

    // Whether another chord begins or ends between a chord and its curve. Pairs have negative numbers in the grid.
    bool stands_wrong(const chord &of, bool pairs) const
    {
        if (of.last.last_support - of.first.first_support < 2 || of.edge().is_degenerated())
            return false;
        vec2 low, high;
        line_curve_uv_box(of.first, of.last, low, high);
        grid2d_box_iter it;
        grid2d_box_iter_begin(it, *face.grid, low, high);
        while (grid2d_box_iter_next(it)) {
            const int j = it.item();
            if ((j < 0) != pairs)
                continue;
            const chord other = pairs ? pair_chord(face, -j) : segment_chord(face, j);
            const bool follows = &other.first == of.last.next || &other.last == of.first.previous;
            if (&other.first == &of.first || follows ||
                (pairs ? !is_pair(-j) : other.first.flags & line_segment_removed))
                continue;
            if (cuts_off(of, low, high, other.at(0), repair_tolerance) ||
                cuts_off(of, low, high, other.at(1), repair_tolerance))
                return true;
        }
        return false;
    }

    int sweep_wrapping()
    {
        for (int i = 0; i < face.segments.count; i++) {
            if ((face.segments[i]->flags & line_segment_removed) || !stands_wrong(segment_chord(face, i), false))
                continue;
            int changes = 0;
            add_crossing(*face.segments[i], *face.segments[i]);
            if (may_split())
                TRY(line_mesh_repair_segment_crossing(face, i, i, repair_tolerance, line_crossing::wrap, i, changes));
            repairs += changes > 0;
        }
        for (int p = 1; p < face.pairs.count; p++) {
            if (!is_pair(p) || !stands_wrong(pair_chord(face, p), true))
                continue;
            int changes = 0;
            found |= line_face_pair_crossings;
            if (may_split())
                TRY(line_mesh_repair_pair_crossing(face, p, p, repair_tolerance, line_crossing::wrap, changes));
            repairs += changes > 0;
        }
        return status_ok;
    }

    int run()
    {
        for (int sweep = 0; sweep == 0 || (repairs > 0 && sweep < most_sweeps); sweep++) {
            repairs = 0;
            for (int i = 0; i < face.segments.count; i++) // splits append
                if (!(face.segments[i]->flags & line_segment_removed))
                    TRY(sweep_segment(i));
            for (int p = 1; p < face.pairs.count; p++)
                if (is_pair(p))
                    TRY(sweep_pair(p));
            if (repairs == 0)
                TRY(sweep_wrapping());
        }
        return status_ok;
    }
};

// Whether every edge still goes by pairs from its start. A neighbour may have split a segment alone.
static bool is_paired_up(const line_mesh_face &face)
{
    for (const line_mesh_edge &edge : face.edges)
        for (const line_mesh_segment *segment = edge.first; segment && segment->next; segment = segment->next->next)
            if (!segment->pair || segment->pair != segment->next->pair)
                return false;
    return true;
}

static void drop_pairs(line_mesh_face &face)
{
    for (line_mesh_segment *segment : face.segments)
        segment->pair = 0;
    face.pairs.clear();
    face.grid.reset(); // they stand in it
}

// Makes the grid and the pairs that a face lacks.
static int prepare_face(line_mesh_face &face)
{
    if (!face.pairs.empty() && !is_paired_up(face))
        drop_pairs(face);
    TRY(line_mesh_face_build_grid(face));
    if ((face.flags & line_face_full_quads) && face.pairs.empty())
        TRY(line_mesh_face_build_pairs(face));
    return status_ok;
}

// Sweeps one face until nothing changes, and tells which crossings were met.
static int line_mesh_fix_face_crossings(line_mesh_face &face, bool may_split, unsigned &found)
{
    TRY(prepare_face(face));
    face.flags &= ~line_face_to_process;
    face.stuck_edge = nullptr;
    face_sweep sweep(face, may_split);
    TRY(sweep.run());
    found = sweep.found;
    if (found) // also when no repair could change anything: the last cycle must see it
        face.flags |= line_face_to_process;
    return status_ok;
}

// ---- The repair loop ----

int line_mesh_fix_crossings(line_mesher &mesher)
{
    for (line_mesh_face &face : mesher.faces) {
        face.flags &= ~line_face_to_process;
        if (face.most_segments == 0)
            face.most_segments = most_growth * face.segments.count + spare_segments;
        if (mesher.pass == 1 || (face.flags & line_face_rebuilt)) {
            face.flags |= line_face_to_process;
            face.flags &= ~(line_face_crossings | line_face_pair_crossings);
        }
    }
    mesher.stamp = 1;
    for (line_mesh_segment *group : mesher.groups)
        group->stamp = 1;

    const auto is_due = [](const line_mesh_face &face) {
        constexpr unsigned state = line_face_valid | line_face_to_process | line_face_unmeshed;
        return (face.flags & state) == (line_face_valid | line_face_to_process) && !face.segments.empty();
    };
    const int64_t most_vertices = int64_t{most_growth} * mesher.vertices.count;
    bool any = true;
    for (int cycle = 1; any; cycle++) {
        // Once repairs have come to an end, what is left is only marked.
        const bool grown = mesher.vertices.count >= most_vertices, last = grown || cycle > repair_cycles;
        if ((mesher.flags & line_mesher_correct_intersections) && !grown) {
            for (line_mesh_face &face : mesher.faces)
                if ((face.flags & line_face_full_quads) && is_due(face))
                    TRY(prepare_face(face)); // it is looked at by its pairs
            TRY(line_mesh_fix_3d_proximity(mesher));
        }
        any = false;
        TRY(line_mesh_prepare_faces(
            mesher, [&](const line_mesh_face &face) { return is_due(face) && !(face.flags & line_face_full_quads); },
            false, [](const line_mesh_stretch &at) { return face_sweep(*at.face, false).is_clean(at.first, at.end); }));
        for (line_mesh_face &face : mesher.faces) {
            if (!is_due(face))
                continue;
            unsigned found = 0;
            TRY(line_mesh_check_interrupt(mesher));
            TRY(line_mesh_fix_face_crossings(face, !last, found));
            face.flags |= last ? found : 0;
            any |= found != 0;
        }
        any &= !last;
    }
    return status_ok;
}
