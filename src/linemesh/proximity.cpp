// Boundaries of different faces may touch in space although each face by itself is sound, where sheets nearly touch for
// example. Segments that meet are halved as long as they leave their curves, until the curves' own distance parts them.
// Curves that cross, or lie on each other as those of neighbours that nobody has sewn, can't be parted and are left
// alone. Where full quadrangles are wanted, only the sides of each full-quadrangle face are kept apart, pair by pair.
#include "linemesh/proximity.h"

#include "foundation/geometry.h"
#include "foundation/parallel_steps.h"
#include "foundation/text.h"
#include "linemesh/crossing_repair.h"

constexpr int most_rounds = 15;
constexpr int cells_per_group = 10;
constexpr double touch = 1e-6; // of the longer segment, within which two of them meet

// ---- Two segments ----

// Nearly on one line: they meet when they run side by side for more than the tolerance.
static bool overlap_along_line(const vec3 &a0, const vec3 &a1, const vec3 &b0, const vec3 &b1, double tolerance)
{
    const double length = ::length(a1 - a0);
    const vec3 direction = (a1 - a0) / length;
    const auto distance = [&](const vec3 &p) { return ::length(cross(direction, p - a0)); };
    const double t0 = dot(b0 - a0, direction), t1 = dot(b1 - a0, direction);
    return std::min(length, std::max(t0, t1)) - std::max(0.0, std::min(t0, t1)) > tolerance &&
           std::min(distance(b0), distance(b1)) <= tolerance;
}

bool line_segments_intersect_3d(const line_mesh_segment &a, const line_mesh_segment &b)
{
    const vec3 a0 = line_segment_vertex(a, 0).xyz, a1 = line_segment_vertex(a, 1).xyz;
    const vec3 b0 = line_segment_vertex(b, 0).xyz, b1 = line_segment_vertex(b, 1).xyz;
    const vec3 along_a = a1 - a0;
    const double a_length2 = length2(along_a), b_length2 = length2(b1 - b0);
    const double tolerance = touch * std::sqrt(std::max(a_length2, b_length2));
    for (int k = 0; k < 3; k++)
        if (std::min(a0[k], a1[k]) - tolerance > std::max(b0[k], b1[k]) ||
            std::min(b0[k], b1[k]) - tolerance > std::max(a0[k], a1[k]))
            return false;

    // The plane through a and the end of b that lies further off its line.
    const vec3 n0 = cross(along_a, b0 - a0), n1 = cross(along_a, b1 - a0);
    const bool by_b0 = length2(n0) > length2(n1);
    const vec3 normal = by_b0 ? n0 : n1;
    const double area = length(normal);
    if (area <= tolerance * std::sqrt(a_length2)) {
        if (a_length2 >= b_length2)
            return a_length2 > 0 && overlap_along_line(a0, a1, b0, b1, tolerance);
        return overlap_along_line(b0, b1, a0, a1, tolerance);
    }
    const vec3 z = normal / area;
    if (std::abs(dot((by_b0 ? b1 : b0) - a0, z)) > tolerance)
        return false;
    const double horizontal = std::hypot(z.x, z.y);
    const vec3 x = horizontal > 0 ? vec3{-z.y, z.x, 0} / horizontal : vec3{1, 0, 0}, y = cross(z, x);
    const auto flat = [&](const vec3 &p) { return vec2{dot(p - a0, x), dot(p - a0, y)}; };
    return segments_intersect_2d(flat(a0), flat(a1), flat(b0), flat(b1), tolerance * tolerance);
}

// ---- The grid ----

int line_mesh_grid3d_add_segment(line_mesh_segment &segment)
{
    line_mesher &mesher = *segment.edge->mesher;
    if (!mesher.grid)
        return status_ok;
    vec3 low, high;
    line_mesh_entity_bbox(segment, low, high);
    return grid3d_insert_box(*mesher.grid, low, high, segment.group);
}

static int line_mesh_fill_segment_grid3d(line_mesher &mesher)
{
    for (line_mesh_segment *group : mesher.groups) {
        TRY(line_mesh_check_interrupt(mesher));
        if (!(group->flags & line_segment_removed))
            TRY(line_mesh_grid3d_add_segment(*group));
    }
    return status_ok;
}

// ---- The pass ----

// Corresponding curves of a periodicity lie apart by nature; their segments are left alone.
static bool is_examined(const line_mesh_segment &segment)
{
    return segment.twin_count == segment.curve_faces && !(segment.flags & line_segment_removed) &&
           !segment.edge->is_degenerated();
}

// The squared distance up to which a segment counts as on its curve.
static double least_deviation2(const line_mesh_segment &segment)
{
    const double of_face = segment.edge->face->source->diagonal, of_model = segment.edge->mesher->model->size;
    return std::min(1e-6 * of_face * of_face, 1e-10 * of_model * of_model);
}

// A point of the curve of a segment, from first_support to last_support.
static const vec3 &curve_point(const line_mesh_segment &segment, int i)
{
    return i == segment.first_support  ? line_segment_vertex(segment, 0).xyz
           : i == segment.last_support ? line_segment_vertex(segment, 1).xyz
                                       : segment.edge->source->support_xyz[i];
}

// Squared distance of a point from the curve of a segment; `beyond` when the nearest place is an end of it.
static double distance2_to_curve(const line_mesh_segment &segment, const vec3 &point, bool &beyond)
{
    double nearest = INFINITY;
    for (int i = segment.first_support; i < segment.last_support; i++) {
        double t = 0;
        const double distance2 = point_segment_dist2(point, curve_point(segment, i), curve_point(segment, i + 1), t);
        if (distance2 < nearest) {
            nearest = distance2;
            beyond = (i == segment.first_support && t <= 0) || (i + 1 == segment.last_support && t >= 1);
        }
    }
    return nearest;
}

namespace
{

// The part of a segment's curve between two of its points.
struct curve_part {
    const line_mesh_segment &segment;
    int first, last;

    vec3 start() const { return curve_point(segment, first); }
    vec3 way() const { return curve_point(segment, last) - start(); }
    void box(vec3 &low, vec3 &high) const
    {
        low = high = start();
        for (int i = first + 1; i <= last; i++)
            for (int k = 0; k < 3; k++) {
                low[k] = std::min(low[k], curve_point(segment, i)[k]);
                high[k] = std::max(high[k], curve_point(segment, i)[k]);
            }
    }
};

} // namespace

static bool straight_parts_cross(const curve_part &a, const curve_part &b, double tolerance)
{
    constexpr double least_sine2 = 1e-6;
    const vec3 along_a = a.way(), along_b = b.way(), way = b.start() - a.start(), normal = cross(along_a, along_b);
    const double normal2 = length2(normal);
    if (normal2 <= least_sine2 * length2(along_a) * length2(along_b) ||
        std::abs(dot(way, normal)) > tolerance * std::sqrt(normal2))
        return false;
    // Where each line comes closest to the other.
    const double on_a = dot(cross(way, along_b), normal), on_b = dot(cross(way, along_a), normal);
    return std::min(on_a, on_b) >= 0 && std::max(on_a, on_b) <= normal2;
}

// Whether two curves cross, as the outlines of bodies do that touch in a plane. Only halves whose boxes meet are looked
// at further: a scanned edge has a hundred thousand points.
static bool curves_cross(const curve_part &a, const curve_part &b, double tolerance)
{
    if (a.last - a.first < b.last - b.first)
        return curves_cross(b, a, tolerance);
    vec3 low[2], high[2];
    a.box(low[0], high[0]);
    b.box(low[1], high[1]);
    for (int k = 0; k < 3; k++)
        if (std::max(low[0][k], low[1][k]) > std::min(high[0][k], high[1][k]) + tolerance)
            return false;
    if (a.last - a.first == 1)
        return straight_parts_cross(a, b, tolerance);
    const int middle = (a.first + a.last) / 2;
    return curves_cross({a.segment, a.first, middle}, b, tolerance) ||
           curves_cross({a.segment, middle, a.last}, b, tolerance);
}

// Whether the curves of two segments lie on each other as far as they run side by side.
static bool curves_coincide(const line_mesh_segment &a, const line_mesh_segment &b, double tolerance2)
{
    int on_other = 0;
    for (const auto &[segment, other] : {std::pair{&a, &b}, std::pair{&b, &a}}) {
        const vec3 start = line_segment_vertex(*segment, 0).xyz, end = line_segment_vertex(*segment, 1).xyz;
        const int i = (segment->first_support + segment->last_support) / 2;
        const vec3 middle = i > segment->first_support ? segment->edge->source->support_xyz[i] : 0.5 * (start + end);
        for (const vec3 &place : {start, middle, end}) {
            bool beyond = false;
            const double distance2 = distance2_to_curve(*other, place, beyond);
            if (distance2 > tolerance2 && !beyond)
                return false;
            on_other += distance2 <= tolerance2;
        }
    }
    return on_other > 1;
}

// Whether no points can part two segments: they have an end in common, though under two numbers, or their curves cross
// or coincide.
static bool are_inseparable(const line_mesh_segment &a, const line_mesh_segment &b)
{
    const double tolerance2 = std::min(least_deviation2(a), least_deviation2(b));
    for (int i = 0; i < 2; i++)
        for (int j = 0; j < 2; j++)
            if (length2(line_segment_vertex(a, i).xyz - line_segment_vertex(b, j).xyz) <= tolerance2)
                return true;
    return curves_coincide(a, b, tolerance2) || curves_cross({a, a.first_support, a.last_support},
                                                             {b, b.first_support, b.last_support},
                                                             std::sqrt(tolerance2));
}

static int refine(line_mesh_segment &segment)
{
    int changes = 0;
    if (segment.pair) // both halves of it, or the edge would become odd
        return line_mesh_split_segment_in_half(*segment.edge->face, segment.index, changes);
    if (line_segment_xyz_deviation2(segment) <= least_deviation2(segment) || line_segment_is_imposed(segment))
        return status_ok;
    line_mesh_segment *created = nullptr;
    return line_mesh_halve_segment(segment, created);
}

static bool share_point(const line_mesh_segment &a, const line_mesh_segment &b)
{
    for (int i = 0; i < 2; i++)
        for (int j = 0; j < 2; j++)
            if (line_segment_vertex(a, i).point == line_segment_vertex(b, j).point)
                return true;
    return false;
}

// The twins of two segments that lie on one face; false when there are none.
static bool find_common_face(line_mesh_segment &a, line_mesh_segment &b, line_mesh_segment *(&twins)[2])
{
    for (line_mesh_segment *of_a = a.first_twin; of_a; of_a = of_a->next_twin)
        for (line_mesh_segment *of_b = b.first_twin; of_b; of_b = of_b->next_twin)
            if (of_a->edge->face == of_b->edge->face) {
                twins[0] = of_a;
                twins[1] = of_b;
                return true;
            }
    return false;
}

namespace
{

// What the face mesher starts from: one segment, or with full quadrangles the chord across a pair.
struct chord {
    const line_mesh_segment &first, &last;

    const vec3 &start() const { return line_segment_vertex(first, 0).xyz; }
    const vec3 &end() const { return line_segment_vertex(last, 1).xyz; }
    double curve_length() const { return &first == &last ? first.length : first.length + last.length; }

    void box(vec3 &low, vec3 &high) const
    {
        for (int k = 0; k < 3; k++) {
            low[k] = std::min(start()[k], end()[k]);
            high[k] = std::max(start()[k], end()[k]);
        }
    }
};

} // namespace

static chord chord_of(const line_mesh_segment &segment)
{
    if (!segment.pair)
        return {segment, segment};
    const line_mesh_pair &pair = segment.edge->face->pairs[segment.pair];
    return {*pair.first, *pair.second};
}

// Whether a place stands between a chord and the curve behind it, or so closely in front of it that an element there
// would be folded over.
static bool cuts_off(const chord &line, const vec3 &place)
{
    // Over the distance between the chord and its curve.
    constexpr double largest_offset = 0.6; // of the place from the plane of both
    constexpr double least_room = 0.5;     // in front of the chord
    const vec3 a = line.start(), chord = line.end() - a;
    const double whole = length2(chord), along = dot(place - a, chord);
    if (!(along > 0 && along < whole))
        return false;
    // Where the curve passes the place.
    const vec3 *support = line.first.edge->source->support_xyz;
    int i = line.first.first_support + 1;
    while (i < line.last.last_support && dot(support[i] - a, chord) < along)
        i++;
    const vec3 from = i == line.first.first_support + 1 ? a : support[i - 1];
    const vec3 to = i == line.last.last_support ? a + chord : support[i];
    const double step = dot(to - from, chord);
    const vec3 curve = step > 0 ? from + (along - dot(from - a, chord)) / step * (to - from) : from;
    const vec3 foot = a + along / whole * chord, gap = curve - foot, off = place - foot;
    const double width2 = length2(gap), share = width2 > 0 ? dot(off, gap) / width2 : 0;
    return width2 > least_deviation2(line.first) && share > -least_room && share < 1 &&
           length2(off - share * gap) < largest_offset * largest_offset * width2;
}

// Whether a place is face to face with the middle of a pair. In a strip that is much narrower than the pair is long it
// takes more: elements would lean over.
static bool is_beside_middle(const chord &line, const vec3 &place)
{
    constexpr double most = 0.2;       // between them along the chord, over its length
    constexpr double least_sine = 0.5; // of the way between them to the chord
    const vec3 chord = line.end() - line.start(), way = place - line_segment_vertex(line.first, 1).xyz;
    const double along = std::abs(dot(way, chord));
    return &line.first != &line.last && along < most * length2(chord) &&
           along * along <= (1 - least_sine * least_sine) * length2(way) * length2(chord);
}

// Whether the chord of a segment leaves out an end of another one on its face. In the plane of the face both may lie
// side by side all the same: where it is narrower than its boundary bends, or runs to a point.
static bool leaves_out(const line_mesh_segment &segment, const line_mesh_segment &opposite)
{
    const chord line = chord_of(segment), other = chord_of(opposite);
    const auto is_left_out = [&](int end) { // middles that face each other come back together
        const line_mesh_vertex &vertex = line_segment_vertex(opposite, end);
        const bool is_middle = &(end == 0 ? other.first : other.last) != &opposite;
        return !(is_middle && is_beside_middle(line, vertex.xyz)) && cuts_off(line, vertex.xyz) &&
               !line_chord_cuts_off(line.first, line.last, line_vertex_uv(vertex));
    };
    return is_left_out(0) || is_left_out(1);
}

// Whether segments of one face are compared: with full quadrangles those in pairs, where one chord stands for both.
static bool are_compared(const line_mesh_segment &a, const line_mesh_segment &b)
{
    const bool full_quads = a.edge->mesher->flags & line_mesher_full_quads;
    return (!full_quads || (a.pair && b.pair)) && !(a.pair && a.pair == b.pair);
}

// Whether segments without a common face meet although their curves don't.
static bool meet_in_space(const line_mesh_segment &a, const line_mesh_segment &b)
{
    return !(a.edge->mesher->flags & line_mesher_full_quads) && !share_point(a, b) &&
           line_segments_intersect_3d(a, b) && !are_inseparable(a, b);
}

namespace
{

// A look at the segments that changed since a stamp. They go by the numbers of their groups.
struct proximity_look {
    const line_mesher &mesher;
    int count; // of the groups when it began
    int changed_since;
    bool is_first; // then either of two changed ones is compared with the other, in later rounds both are

    bool is_due(int s) const
    {
        return is_examined(*mesher.groups[s - 1]) && mesher.groups[s - 1]->stamp >= changed_since;
    }

    // Calls meet(other) for those around segment s. They come once for every cell of the grid: is_new(number, other)
    // tells the first time.
    template <class question, class function>
    int visit_neighbours(int s, const question &is_new, const function &meet) const
    {
        const chord line = chord_of(*mesher.groups[s - 1]);
        vec3 low, high;
        line.box(low, high);
        const double chord2 = length2(high - low), bulge2 = line.curve_length() * line.curve_length() - chord2;
        const double margin = std::max(touch * std::sqrt(chord2), bulge2 > 0 ? 0.5 * std::sqrt(bulge2) : 0);
        const vec3 around{margin, margin, margin};
        grid3d_box_iter it;
        grid3d_box_iter_begin(it, *mesher.grid, low - around, high + around);
        while (grid3d_box_iter_next(it)) {
            const int q = it.item();
            if (q > count || q == s)
                continue;
            line_mesh_segment &other = *mesher.groups[q - 1];
            const bool had_its_turn = is_first && q < s && other.stamp >= changed_since;
            if (!had_its_turn && is_examined(other) && is_new(q, other))
                TRY(meet(other));
        }
        return status_ok;
    }

    // Whether segments first to last are all apart from those around them.
    bool finds_nothing(int first, int last) const
    {
        buffer<int> compared; // by segment, with which one last
        if (compared.resize(count + 1) != status_ok)
            return false;
        for (int s = first; s <= last; s++) {
            line_mesh_segment &segment = *mesher.groups[s - 1];
            const auto is_new = [&](int q, const line_mesh_segment &) { return std::exchange(compared[q], s) != s; };
            const auto test = [&](line_mesh_segment &other) {
                line_mesh_segment *twins[2];
                const bool wrong = find_common_face(segment, other, twins)
                                       ? are_compared(*twins[0], *twins[1]) &&
                                             (leaves_out(*twins[0], *twins[1]) || leaves_out(*twins[1], *twins[0]))
                                       : meet_in_space(segment, other);
                return wrong ? status_warning : status_ok;
            };
            if (is_due(s) && visit_neighbours(s, is_new, test) != status_ok)
                return false;
        }
        return true;
    }
};

} // namespace

static void stamp_twins(const line_mesh_segment &segment, int stamp)
{
    for (line_mesh_segment *twin = segment.first_twin; twin; twin = twin->next_twin)
        twin->stamp = stamp;
}

static int part(line_mesh_segment &segment, line_mesh_segment &other, int &hits)
{
    const int stamp = segment.edge->mesher->stamp;
    line_mesh_segment *twins[2];
    if (find_common_face(segment, other, twins)) {
        if (!are_compared(*twins[0], *twins[1]))
            return status_ok;
        for (int i = 0; i < 2; i++) {
            if (!leaves_out(*twins[i], *twins[1 - i]))
                continue;
            stamp_twins(*twins[i], stamp);
            TRY(refine(*twins[i]));
            hits++;
        }
    } else if (meet_in_space(segment, other)) {
        stamp_twins(segment, stamp);
        stamp_twins(other, stamp);
        TRY(refine(segment));
        TRY(refine(other));
        hits++;
    }
    return status_ok;
}

// Parts every segment that changed since the last round from those around it.
static int part_changed(line_mesher &mesher, const proximity_look &look, int &hits)
{
    for (int s = 1; s <= look.count; s++) {
        if (!look.is_due(s))
            continue;
        TRY(line_mesh_check_interrupt(mesher));
        line_mesh_segment &segment = *mesher.groups[s - 1];
        const int visit = segment.visit = ++mesher.visit;
        const auto is_new = [&](int, line_mesh_segment &other) { return std::exchange(other.visit, visit) != visit; };
        TRY(look.visit_neighbours(s, is_new, [&](line_mesh_segment &other) { return part(segment, other, hits); }));
    }
    return status_ok;
}

// Whether a round would change nothing, as several threads tell sooner than it is done.
static int is_all_apart(line_mesher &mesher, const proximity_look &look, bool &apart)
{
    if (mesher.threads < 2)
        return status_ok;
    const int stretch = std::max(128, look.count / (4 * mesher.threads)); // each needs marks for all segments
    std::atomic<bool> clean = true;
    const auto check = [&] { return line_mesh_check_interrupt(mesher); };
    const auto look_at = [&](int i) {
        const int first = i * stretch + 1;
        if (clean && !look.finds_nothing(first, std::min(look.count, first + stretch - 1)))
            clean = false;
        return status_ok;
    };
    TRY(try_in_parallel(mesher.threads, (look.count - 1) / stretch + 1, check, look_at, {}));
    apart = clean;
    return status_ok;
}

int line_mesh_fix_3d_proximity(line_mesher &mesher)
{
    const int count = mesher.groups.count;
    if (count == 0)
        return status_ok;
    if (!mesher.grid) {
        const int cells = static_cast<int>(std::min<int64_t>(INT32_MAX, int64_t{cells_per_group} * count));
        mesher.grid = grid3d_new(mesher.model->min, mesher.model->max, cells, count);
        if (!mesher.grid)
            mesher.grid = grid3d_new(mesher.model->min, mesher.model->max, count, count);
        if (!mesher.grid)
            return status_no_memory;
        TRY(line_mesh_fill_segment_grid3d(mesher));
    }
    int hits = 1;
    for (int round = 1; hits > 0 && round <= most_rounds; round++) {
        if (mesher.verbose >= 20) {
            char text[256];
            format_text(text, "iter : %ld\n", static_cast<long>(round));
            line_mesh_send(mesher, 0, text);
        }
        hits = 0;
        const proximity_look look{mesher, mesher.groups.count, mesher.stamp++, round == 1};
        bool apart = false;
        if (round == 1)
            TRY(is_all_apart(mesher, look, apart));
        if (!apart)
            TRY(part_changed(mesher, look, hits));
    }
    return status_ok;
}
