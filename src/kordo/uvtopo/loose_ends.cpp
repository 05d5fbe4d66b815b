// Attaches the curve ends of a face that no other curve meets. Two loose ends along a degenerate side, a pole for
// example, are cut back to where their curves cross. On a boundary that is still open after all other repairs a missing
// short side is added; then every loose end is attached to the inside of a curve nearby, which loses the part that
// sticks out, or to the nearest end; and what finds nothing, a hair, is removed.
#include "foundation/geometry.h"
#include "kordo/core/identities.h"
#include "kordo/core/torn_points.h"
#include "kordo/uvtopo/closure.h"
#include "kordo/uvtopo/curves_at_point.h"
#include "kordo/uvtopo/sides.h"
#include "kordo/uvtopo/uv_cleaning.h"
#include "kordo/uvtopo/uv_cleaning_ends.h"
#include "kordo/xyztopo/curve_edits.h"

#include <algorithm>
#include <limits>

constexpr double infinite = std::numeric_limits<double>::infinity();

// ---- Crossings near two ends ----

constexpr double longest_walk2 = 0.1; // squared length of a walk in parts of the curve's
constexpr double least_rest = 0.0001; // of a segment that is cut

// The segments of a curve from one of its ends inwards, until the walk is too long.
struct segment_walk {
    const kordo_curve &curve;
    int end;
    double limit2;
    int segment;
    double length = 0; // walked so far, in space

    segment_walk(const kordo_curve &of, int from, double factor)
        : curve(of), end(from), limit2(factor * square(of.xyz_length)),
          segment(from == kordo_first_end ? of.first_sample : of.last_sample - 1)
    {
    }
    bool on_segment() const { return segment >= curve.first_sample && segment < curve.last_sample; }
    const vec2 &a() const { return curve.samples[segment].uv; }
    const vec2 &b() const { return curve.samples[segment + 1].uv; }

    bool advance()
    {
        length += ::length(curve.samples[segment + 1].xyz - curve.samples[segment].xyz);
        segment += end == kordo_first_end ? 1 : -1;
        return on_segment() && square(length) < limit2;
    }
};

static bool lie_on_one_side(double p, double q)
{
    return (p > 0 && q > 0) || (p < 0 && q < 0);
}

static bool boxes_overlap(const vec2 &a, const vec2 &b, const vec2 &c, const vec2 &d)
{
    return std::max(a.x, b.x) >= std::min(c.x, d.x) && std::max(c.x, d.x) >= std::min(a.x, b.x) &&
           std::max(a.y, b.y) >= std::min(c.y, d.y) && std::max(c.y, d.y) >= std::min(a.y, b.y);
}

// Where the segments ab and cd cross; false when they don't. Along each other they meet at c.
static bool find_crossing(const vec2 &a, const vec2 &b, const vec2 &c, const vec2 &d, double &on_ab, double &on_cd)
{
    const double at_c = orient2d(a, b, c), at_d = orient2d(a, b, d);
    const double at_a = orient2d(c, d, a), at_b = orient2d(c, d, b);
    if (!boxes_overlap(a, b, c, d) || lie_on_one_side(at_c, at_d) || lie_on_one_side(at_a, at_b))
        return false;
    if (at_c == at_d || at_a == at_b) {
        on_cd = 0;
        point_segment_dist2_2d(c, a, b, on_ab);
        return true;
    }
    on_ab = at_a / (at_a - at_b);
    on_cd = at_c / (at_c - at_d);
    return true;
}

// The first place at which two curves cross when they are followed from the given ends, not further than the square
// root of `factor` of their length.
static bool kordo_curves_first_uv_crossing(const kordo_curve &a, int end_a, curve_place &on_a, const kordo_curve &b,
                                           int end_b, curve_place &on_b, double factor)
{
    segment_walk along_a(a, end_a, factor);
    if (!along_a.on_segment())
        return false;
    do {
        segment_walk along_b(b, end_b, factor);
        if (!along_b.on_segment())
            return false;
        do {
            if (&a == &b && std::abs(along_a.segment - along_b.segment) < 2)
                continue;
            double s, t;
            if (find_crossing(along_a.a(), along_a.b(), along_b.a(), along_b.b(), s, t)) {
                on_a = {along_a.segment, s};
                on_b = {along_b.segment, t};
                return true;
            }
        } while (along_b.advance());
    } while (along_a.advance());
    return false;
}

// Lets a curve end at a place on it.
static void kordo_curve_trim_interpolated(kordo_curve &curve, int end, const curve_place &place)
{
    const double t = end == kordo_first_end ? std::min(place.t, 1 - least_rest) : std::max(place.t, least_rest);
    const curve_sample cut =
        sample_between(*curve.face, curve.samples[place.segment], curve.samples[place.segment + 1], t);
    if (end == kordo_first_end)
        curve.samples[curve.first_sample = place.segment] = cut;
    else
        curve.samples[curve.last_sample = place.segment + 1] = cut;
    kordo_curve_update_lengths(curve);
}

// ---- Gaps along degenerate sides ----

static bool touches_side(const kordo_uv_point &point)
{
    return std::any_of(std::begin(point.side_class), std::end(point.side_class), [](int side) { return side != 0; });
}

static bool share_degenerate_side(const kordo_face &face, const kordo_uv_point &a, const kordo_uv_point &b)
{
    for (int side : {kordo_umin, kordo_vmin, kordo_umax, kordo_vmax}) {
        if (a.side_class[side] && b.side_class[side] && face.box_side[side])
            return true;
    }
    return false;
}

static bool chords_cross(const kordo_curve &a, const kordo_curve &b)
{
    return segments_intersect_2d(kordo_curve_end(a, kordo_first_end).uv, kordo_curve_end(a, kordo_last_end).uv,
                                 kordo_curve_end(b, kordo_first_end).uv, kordo_curve_end(b, kordo_last_end).uv, 0);
}

// Joins two loose ends at the crossing of their curves, when there is one nearby.
static int join_at_crossing(const curve_end &a, const curve_end &b)
{
    const kordo_face &face = *a.curve->face;
    curve_place on_a, on_b;
    if (!chords_cross(*a.curve, *b.curve) ||
        !kordo_curves_first_uv_crossing(*a.curve, a.end, on_a, *b.curve, b.end, on_b, longest_walk2))
        return status_ok;
    kordo_trace(*face.model, 10, "face @ %ld : curves %ld and %ld meet at a degenerate side\n", face.face_id,
                a.curve->xyz_edge_id, b.curve->xyz_edge_id);
    kordo_curve_trim_interpolated(*a.curve, a.end, on_a);
    kordo_curve_trim_interpolated(*b.curve, b.end, on_b);
    return join(a, b);
}

// Joins a loose end to those of the curves that come after its own.
static int fill_gap_at(const curve_end &a)
{
    const kordo_face &face = *a.curve->face;
    const kordo_uv_point &p = a.point();
    for (int i = a.curve->index_in_face; i < face.curves.count(); i++) {
        for (int end : {kordo_first_end, kordo_last_end}) {
            const curve_end b{face.curves[i], end};
            if (kordo_curve_is_edge(b.curve) && b != a && b.point().aliases.count == 1 &&
                share_degenerate_side(face, p, b.point()))
                TRY(join_at_crossing(a, b));
        }
    }
    return status_ok;
}

int kordo_face_fill_degenerate_gaps(kordo_face &face)
{
    if (face.curves.count() == 0 || !has_degenerate_side(face))
        return status_ok;
    TRY(kordo_face_classify_sides(face, false, nullptr, nullptr));
    for (int i = 0; i < face.curves.count(); i++) {
        for (int end : {kordo_first_end, kordo_last_end}) {
            const curve_end a{face.curves[i], end};
            if (kordo_curve_is_edge(a.curve) && a.point().aliases.count == 1 && touches_side(a.point()))
                TRY(fill_gap_at(a));
        }
    }
    return status_ok;
}

// ---- The last attempt on an open boundary ----

// In parts of the extents of the uv box, or of its diagonal.
constexpr double attached_gap = 0.01; // from a loose end to the inside of a curve
constexpr double joined_gap = 0.1;    // between two ends, at most
constexpr double near_segment_end = 0.01;
constexpr double same_place2 = 0.0001; // squared distance of ends in space, in parts of their curves' squared length

// What lies nearest to a loose end.
struct neighbours {
    curve_end in_uv, in_space;
    double uv2 = infinite;     // squared distance to the first, in uv
    double uv_xyz2 = infinite; // and in space
    double space2 = infinite;  // to the second, in space
};

static int degree(const curve_end &at)
{
    return kordo_face_count_oriented_at_point(*at.curve->face, at.curve->uv_point_ids[at.end]);
}

static int find_neighbours(uv_search &search, const curve_end &from, neighbours &near)
{
    near = {};
    TRY(uv_search_around(search, from.uv()));
    const int other_point = kordo_curve_uv_point(*from.curve, 1 - from.end).id;
    for (kordo_curve *curve : search.found) {
        if (curve == from.curve)
            continue;
        for (int end : {kordo_first_end, kordo_last_end}) {
            const curve_end other{curve, end};
            const double uv2 = length2(other.uv() - from.uv());
            const double xyz2 = length2(other.xyz() - from.xyz());
            if ((uv2 >= near.uv2 && xyz2 >= near.space2) || kordo_curve_uv_point(*curve, end).id == other_point ||
                degree(other) == 0)
                continue;
            if (uv2 < near.uv2) {
                near.in_uv = other;
                near.uv2 = uv2;
                near.uv_xyz2 = xyz2;
            }
            if (xyz2 < near.space2) {
                near.in_space = other;
                near.space2 = xyz2;
            }
        }
    }
    return status_ok;
}

static bool is_inside(const kordo_curve &curve, const curve_place &place)
{
    return !(place.segment == curve.first_sample && place.t < near_segment_end) &&
           !(place.segment == curve.last_sample - 1 && place.t > 1 - near_segment_end);
}

// Attaches a loose end to the inside of the curve whose end is nearest, when that end sticks out by more than the gap
// between them, in space: the curve is cut there, and its part beyond vanishes.
static int attach_to_curve(uv_search &search, const curve_end &from)
{
    kordo_face &face = search.face;
    neighbours near;
    TRY(find_neighbours(search, from, near));
    const curve_end &other = near.in_uv;
    if (!other.curve || degree(other) % 2 == 0)
        return status_ok;
    const vec2 uv = from.uv();
    curve_place place;
    if (!(project_on_curve(*other.curve, uv, place) < square(attached_gap * face.uv_diagonal)) ||
        !is_inside(*other.curve, place))
        return status_ok;
    const curve_sample &a = other.curve->samples[place.segment], &b = other.curve->samples[place.segment + 1];
    const vec2 foot = a.uv + place.t * (b.uv - a.uv);
    const double gap2 = length2(from.xyz() - (a.xyz + place.t * (b.xyz - a.xyz)));
    const bool sticks_out = near.uv_xyz2 > 2 * gap2; // the way to that end goes across the gap and along the curve
    if (!within(uv - foot, attached_gap * face.uv_extents) || !sticks_out)
        return status_ok;
    kordo_trace(*face.model, 70, "face @ %ld : curve %ld ends on curve %ld\n", face.face_id, from.curve->xyz_edge_id,
                other.curve->xyz_edge_id);
    TRY(join_in_uv(from, other));
    kordo_curve *piece = nullptr;
    TRY(kordo_curve_split(*other.curve, place.segment, 0, place.t, false, false, piece));
    if (!piece)
        return status_ok;
    kordo_curve_collapse(other.end == kordo_first_end ? *other.curve : *piece);
    return uv_search_add(search, *piece);
}

// The end nearby to which a loose end is to be joined, or null.
static const curve_end *choose_end(const curve_end &from, const neighbours &near)
{
    const kordo_curve &curve = *from.curve;
    const auto is_close = [&](const curve_end &other) {
        return other.curve && within(other.uv() - from.uv(), joined_gap * curve.face->uv_extents);
    };
    if (is_close(near.in_uv) && (near.uv2 < square(curve.uv_length) || near.uv_xyz2 < square(curve.xyz_length)) &&
        degree(near.in_uv) % 2 != 0)
        return &near.in_uv;
    if (is_close(near.in_space) && near.space2 < same_place2 * square(curve.xyz_length) &&
        near.space2 < same_place2 * square(near.in_space.curve->xyz_length))
        return &near.in_space;
    return nullptr;
}

// The ends that a pass could attach to nothing.
struct rejections {
    int count = 0;
    kordo_curve *worst = nullptr; // with the widest gap
    double gap2 = -infinite;
};

// Calls `visit` for every loose end of the face; the curves that it makes are visited too.
template <class visitor> static int visit_loose_ends(kordo_face &face, visitor visit)
{
    for (int i = 0; i < face.curves.count(); i++) {
        for (int end : {kordo_first_end, kordo_last_end}) {
            const curve_end at{face.curves[i], end};
            if (kordo_curve_is_present(at.curve) && degree(at) == 1)
                TRY(visit(at));
        }
    }
    return status_ok;
}

// Cutting comes first for all ends: an end that sticks out beyond a corner would be joined to that corner otherwise,
// before the curve that it crosses can cut it off.
static int attach_loose_ends(kordo_face &face, rejections &rejected)
{
    uv_search search(face, joined_gap * face.uv_extents);
    TRY(uv_search_start(search));
    TRY(visit_loose_ends(face, [&](const curve_end &at) { return attach_to_curve(search, at); }));
    return visit_loose_ends(face, [&](const curve_end &at) {
        neighbours near;
        TRY(find_neighbours(search, at, near));
        if (const curve_end *other = choose_end(at, near)) {
            kordo_trace(*face.model, 70, "face @ %ld : curve %ld ends where curve %ld does\n", face.face_id,
                        at.curve->xyz_edge_id, other->curve->xyz_edge_id);
            return join_in_uv(at, *other);
        }
        rejected.count++;
        if (near.uv2 > rejected.gap2) {
            rejected.worst = at.curve;
            rejected.gap2 = near.uv2;
        }
        return status_ok;
    });
}

// ---- Stray lines ----

// Whether an end is loose, farther from all others than its curve is long, and no curve passes nearby.
static int is_alone(uv_search &search, const curve_end &at, bool &alone)
{
    const double near2 = square(attached_gap * search.face.uv_diagonal);
    neighbours near;
    alone = degree(at) == 1;
    if (!alone)
        return status_ok;
    TRY(find_neighbours(search, at, near));
    alone = near.uv2 > square(at.curve->uv_length) &&
            std::none_of(search.found.begin(), search.found.end(), [&](const kordo_curve *curve) {
                curve_place place;
                return curve != at.curve && project_on_curve(*curve, at.uv(), place) < near2;
            });
    return status_ok;
}

// Removes short lines that meet nothing, as a sketch leaves them. There may be thousands, and the last attempt would
// take a pass for each.
static int remove_stray_lines(kordo_face &face)
{
    uv_search search(face, joined_gap * face.uv_extents);
    TRY(uv_search_start(search));
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_edge(curve) || curve->uv_length > std::min(search.reach.x, search.reach.y) ||
            is_loop(*curve))
            continue;
        bool first = false, last = false;
        TRY(is_alone(search, {curve, kordo_first_end}, first));
        if (first)
            TRY(is_alone(search, {curve, kordo_last_end}, last));
        if (first && last)
            kordo_curve_remove(*curve);
    }
    return status_ok;
}

// ---- Short sides that are missing ----

constexpr double short_side = 0.1; // at most, in parts of the face's size

// The loose end nearest in space to that at i, among ends sorted by x and no further than `reach`; -1 for none.
static int nearest_loose_end(const buffer<curve_end> &ends, int i, double reach)
{
    int nearest = -1;
    for (int step : {-1, 1}) {
        for (int j = i + step; j >= 0 && j < ends.count; j += step) {
            if (std::fabs(ends[j].xyz().x - ends[i].xyz().x) > reach)
                break;
            const double distance = length(ends[j].xyz() - ends[i].xyz());
            if (distance <= reach) {
                reach = distance;
                nearest = j;
            }
        }
    }
    return nearest;
}

// Tells of a gap that is wider than what is sewn.
static void report_gap(const kordo_face &face, const curve_end &a, const curve_end &b)
{
    const double gap = length(b.xyz() - a.xyz());
    int32_t ids[2];
    if (gap <= face.model->process->options.sewing_tolerance.absolute || !a.curve->cad_edge || !b.curve->cad_edge ||
        orvel_cad_edge_get_id(a.curve->cad_edge, &ids[0]) != status_ok ||
        orvel_cad_edge_get_id(b.curve->cad_edge, &ids[1]) != status_ok)
        return;
    kordo_report_by_original_ids(face, [&](int id) {
        const int data[2] = {id, ids[0]};
        char text[513];
        format_text(text,
                    "The boundary of the CAD face with id %ld is open for %g between the CAD edges with ids %ld and "
                    "%ld: a straight side closes it\n",
                    id, gap, ids[0], ids[1]);
        kordo_message_emit_data(face.model->process, kordo_message_open_boundary, data, 2, a.xyz().data(), 3, text);
    });
}

// The point of the CAD that an end is said to be, 0 when nothing is said.
static int said_point(const curve_end &at)
{
    int32_t points[2] = {0, 0};
    const bool is_end_of_edge = at.curve->cad_edge && !(at.curve->flags & kordo_curve_end_artificial[at.end]);
    return is_end_of_edge && orvel_cad_edge_get_extremities(at.curve->cad_edge, &points[0], &points[1]) == status_ok
               ? kordo_point_at(*at.curve->face->model, points[at.end], at.xyz())
               : 0;
}

// Whether a gap is that of edges which don't quite meet, and not an edge that is missing.
static bool may_be_joined(const curve_end &a, const curve_end &b)
{
    constexpr double small_gap = 0.1; // of the shorter edge
    const kordo_face &face = *a.curve->face;
    return within(b.uv() - a.uv(), joined_gap * face.uv_extents) &&
           (length(b.xyz() - a.xyz()) <= std::max(face.model->process->options.sewing_tolerance.absolute,
                                                  small_gap * std::min(a.curve->xyz_length, b.curve->xyz_length)) ||
            (said_point(a) != 0 && said_point(a) == said_point(b)));
}

// Where a face narrows to next to nothing, many files leave out the edge across, which may be as wide in uv as the
// face; some files lack other short edges. Two loose ends get one when they are each other's nearest in space.
static int add_short_sides(kordo_face &face)
{
    buffer<curve_end> ends;
    TRY(visit_loose_ends(face, [&](const curve_end &at) { return ends.append(at); }));
    std::sort(ends.begin(), ends.end(), [](const curve_end &a, const curve_end &b) { return a.xyz().x < b.xyz().x; });
    const double reach = short_side * face.size;
    for (int i = 0; i < ends.count; i++) {
        const int j = nearest_loose_end(ends, i, reach);
        if (j <= i || nearest_loose_end(ends, j, reach) != i ||
            (ends[i].curve == ends[j].curve && !is_loop(*ends[i].curve)) || may_be_joined(ends[i], ends[j]))
            continue;
        kordo_curve *side = nullptr;
        TRY(kordo_face_insert_segment(face, ends[i].uv(), ends[j].uv(), side));
        if (!side)
            continue;
        kordo_trace(*face.model, 70, "face @ %ld : a short side between curves %ld and %ld\n", face.face_id,
                    ends[i].curve->xyz_edge_id, ends[j].curve->xyz_edge_id);
        report_gap(face, ends[i], ends[j]);
        side->flags |= kordo_curve_boundary;
        TRY(join(ends[i], {side, kordo_first_end}));
        TRY(join(ends[j], {side, kordo_last_end}));
    }
    return status_ok;
}

int kordo_face_identify_uv_topology(kordo_face &face)
{
    TRY(remove_stray_lines(face));
    TRY(add_short_sides(face));
    // Every pass that rejects an end has joined others or removes a curve: there is an end to it.
    for (;;) {
        rejections rejected;
        TRY(attach_loose_ends(face, rejected));
        if (!rejected.worst)
            return status_ok;
        const bool is_loose =
            degree({rejected.worst, kordo_first_end}) == 1 || degree({rejected.worst, kordo_last_end}) == 1;
        kordo_trace(*face.model, 70, "face @ %ld : %ld loose ends, the worst of curve %ld\n", face.face_id,
                    rejected.count, rejected.worst->xyz_edge_id);
        if (is_loose)
            kordo_curve_remove(*rejected.worst);
    }
}
