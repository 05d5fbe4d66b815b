// Which way a face lies of its curves, which of them touch the sides of its working range, and whether its domain needs
// segments along these sides.
//
// A boundary that stops at a side has loose ends there. On a face whose edges tell their direction, every loose end
// on a side asks for closing it, and the direction of the whole boundary tells whether the face reaches the sides
// without touching them. Without directions, the number of loose ends on each side must do.
#include "kordo/uvtopo/sides.h"

#include "kordo/core/identities.h"
#include "kordo/uvtopo/curves_at_point.h"
#include "kordo/uvtopo/uv_range.h"
#include "kordo/xyztopo/curve_measure.h"

#include <algorithm>

constexpr double side_precision = 0.001; // of the extent, within which something lies on a side

// ---- Orientation ----

void kordo_face_set_orientation_flag(kordo_face &face)
{
    face.flags |= kordo_face_oriented;
    for (const kordo_curve *curve : face.curves)
        if (kordo_curve_is_edge(curve) && curve->cad_edge && kordo_curve_orientation(*curve) == 0)
            face.flags &= ~kordo_face_oriented;
}

// Two curve ends that are one in the CAD's own account of the parameter plane.
struct kordo_orientation_gap {
    vec2 arriving, departing;
    int count = 0;
};

static void note_gap_end(const kordo_face &face, const kordo_curve &curve, int end, bool departs,
                         buffer<kordo_orientation_gap> &gaps)
{
    int id = 0;
    if (!int_map_get(face.uv_point_id_map, curve.uv_point_ids[end], id) || id < 1 || id >= gaps.count)
        return;
    (departs ? gaps[id].departing : gaps[id].arriving) = kordo_curve_end(curve, end).uv;
    gaps[id].count++;
}

// By the leftmost sample: a boundary to the left of its domain comes down there.
static int kordo_face_orientation_simple(const kordo_face &face)
{
    double leftmost = INFINITY;
    int result = -1, curves = 0;
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_boundary(curve))
            continue;
        curves++;
        const bool backwards = kordo_curve_orientation(*curve) == -1;
        for (int i = curve->first_sample; i < curve->last_sample; i++) {
            const vec2 &a = curve->samples[i].uv, &b = curve->samples[i + 1].uv;
            if (!(a.x < leftmost))
                continue;
            leftmost = a.y == b.y ? INFINITY : a.x; // a level segment tells nothing
            result = a.y == b.y ? -1 : (a.y > b.y) != backwards;
        }
    }
    if (result >= 0)
        return result;
    kordo_trace(*face.model, 10,
                curves ? "Cannot determine face %ld orientation !\n"
                       : "Empty face %ld -> orientation supposed reversed \n",
                face.face_id);
    return curves > 0;
}

int kordo_face_orientation(kordo_face &face)
{
    if (!(face.flags & kordo_face_oriented))
        return 1;
    const bool with_gaps = !face.model->process->options.discard_input_2d_topology;
    buffer<kordo_orientation_gap> gaps;
    if (with_gaps)
        TRY(gaps.resize(face.uv_points.count() + 1));
    const vec2 centre = 0.5 * (face.uv_box.low + face.uv_box.high);
    double area = 0;
    int curves = 0;
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_boundary(curve))
            continue;
        curves++;
        const bool backwards = kordo_curve_orientation(*curve) == -1;
        if (with_gaps) {
            note_gap_end(face, *curve, kordo_first_end, !backwards, gaps);
            note_gap_end(face, *curve, kordo_last_end, backwards, gaps);
        }
        double part = 0;
        for (int i = curve->first_sample; i < curve->last_sample; i++)
            part += 0.5 * cross(curve->samples[i].uv - centre, curve->samples[i + 1].uv - centre);
        area += backwards ? -part : part;
    }
    for (const kordo_orientation_gap &gap : gaps)
        if (gap.count == 2)
            area += 0.5 * cross(gap.arriving - centre, gap.departing - centre);
    int result = area > 0;
    if (area == 0 && curves == 0)
        kordo_trace(*face.model, 10, "Empty face %ld -> orientation supposed reversed \n", face.face_id);
    else if (area == 0) {
        kordo_trace(*face.model, 10, "Cannot determine face %ld orientation !\n", face.face_id);
        result = kordo_face_orientation_simple(face);
    }
    face.flags = result ? face.flags & ~kordo_face_reversed : face.flags | kordo_face_reversed;
    return result;
}

// ---- Side classes ----

static void clear_classes(kordo_face &face)
{
    for (kordo_curve *curve : face.curves) {
        if (!curve)
            continue;
        std::fill_n(curve->side_class, 4, uint8_t(0));
        if (!kordo_curve_is_present(curve))
            continue;
        for (int end = 0; end < 2; end++)
            for (uint8_t &side : kordo_curve_uv_point(*curve, end).side_class)
                side = side == kordo_side_touched ? 0 : side;
    }
}

static void class_against_range(const kordo_face &face, kordo_curve &curve)
{
    const kordo_box<vec2> box = kordo_curve_uv_box(curve);
    for (int k = 0; k < 2; k++) {
        const double bounds[2] = {face.working_range.low[k], face.working_range.high[k]};
        const double near = side_precision * (bounds[1] - bounds[0]);
        for (int end = 0; end < 2; end++) {
            const double value = kordo_curve_end(curve, end).uv[k];
            const int high = !(std::abs(value - bounds[0]) < near);
            uint8_t &side = kordo_curve_uv_point(curve, end).side_class[2 * k + high];
            if (std::abs(value - bounds[high]) < near && side == 0)
                side = kordo_side_touched;
        }
        for (int high = 0; high < 2; high++) {
            const double close = high ? box.high[k] : box.low[k], far = high ? box.low[k] : box.high[k];
            if (std::abs(close - bounds[high]) < near)
                curve.side_class[2 * k + high] =
                    std::abs(far - bounds[high]) < near ? kordo_side_along : kordo_side_touched;
        }
    }
}

// A curve that runs along a degenerate side with the face between the two bounds it by itself.
static void release_degenerate_sides(const kordo_face &face, kordo_curve &curve)
{
    const int orientation = kordo_curve_orientation(curve);
    if (orientation == 0)
        return;
    const vec2 way =
        orientation * (kordo_curve_end(curve, kordo_last_end).uv - kordo_curve_end(curve, kordo_first_end).uv);
    for (int side = 0; side < 4; side++) {
        const int k = side / 2, high = side % 2, along = 1 - k;
        const int ends[2] = {2 * along, 2 * along + 1}; // the sides that it runs between
        const double forward = k == high ? way[along] : -way[along];
        if (!face.range_side[side] || curve.side_class[2 * k + 1 - high] != 0 ||
            curve.side_class[ends[0]] == kordo_side_along || curve.side_class[ends[1]] == kordo_side_along ||
            !(forward > 0))
            continue;
        if (curve.side_class[side] == kordo_side_along)
            curve.side_class[side] = kordo_side_touched;
        uint8_t *const first = kordo_curve_uv_point(curve, kordo_first_end).side_class;
        uint8_t *const last = kordo_curve_uv_point(curve, kordo_last_end).side_class;
        const auto at_corner = [&](const uint8_t *point) {
            return point[side] == kordo_side_touched && (point[ends[0]] || point[ends[1]]);
        };
        if (at_corner(first) && at_corner(last))
            first[side] = last[side] = 0;
    }
}

static int component_of_point(const kordo_face &face, int id)
{
    for (const kordo_curve *curve : kordo_curves_at_point(face, id))
        if (kordo_curve_is_edge(curve))
            return face.uv_components[curve->uv_component_id]->id;
    return 0;
}

// Where a loose end lies on a side, the other points of its component there need no closing.
static int keep_loose_ends_only(kordo_face &face)
{
    struct sides {
        bool on[4];
    };
    buffer<sides> loose; // by component
    TRY(loose.resize(face.uv_components.count() + 1));
    for (int pass = 0; pass < 2; pass++)
        for (int id = 1; id <= face.uv_points.count(); id++) {
            kordo_uv_point *point = face.uv_points[id];
            if (!point || point->id != id ||
                std::none_of(point->side_class, point->side_class + 4, [](int c) { return c != 0; }))
                continue;
            const bool is_loose = kordo_face_count_oriented_at_point(face, id) == 1;
            sides &component = loose[component_of_point(face, id)];
            for (int side = 0; side < 4; side++)
                if (pass == 0)
                    component.on[side] |= is_loose && point->side_class[side];
                else if (!is_loose && component.on[side] && point->side_class[side] == kordo_side_touched)
                    point->side_class[side] = 0;
        }
    for (kordo_curve *curve : face.curves)
        if (kordo_curve_is_present(curve))
            for (int side = 0; side < 4; side++)
                if (!kordo_curve_uv_point(*curve, kordo_first_end).side_class[side] ||
                    !kordo_curve_uv_point(*curve, kordo_last_end).side_class[side])
                    curve->side_class[side] = 0;
    return status_ok;
}

// ---- Which sides to close ----

// The loose ends of a boundary, and where they lie.
struct loose_ends {
    int count = 0;
    int on_box[4] = {0, 0, 0, 0};   // near a side of the uv box, or fixed on that of the working range
    int classed[4] = {0, 0, 0, 0};  // on a side of the working range
    int bounding[4] = {0, 0, 0, 0}; // those of them that belong to boundary curves
    int at_pole[2] = {0, 0};        // on a degenerate side of u, and of v
    int at_any_pole = 0;

    bool at_poles_only() const { return count > 0 && at_any_pole == count; }
};

static void count_end(const kordo_curve &curve, int end, loose_ends &ends)
{
    const kordo_face &face = *curve.face;
    const kordo_uv_point &point = kordo_curve_uv_point(curve, end);
    const vec2 &uv = kordo_curve_end(curve, end).uv;
    bool at_pole = false;
    for (int k = 0; k < 2; k++) {
        const int low = 2 * k, high = low + 1;
        const double near = side_precision * (face.uv_box.high[k] - face.uv_box.low[k]);
        if (std::abs(uv[k] - face.uv_box.low[k]) < near)
            ends.on_box[low]++;
        else if (std::abs(uv[k] - face.uv_box.high[k]) < near)
            ends.on_box[high]++;
        else if (point.side_class[low] == kordo_side_fixed)
            ends.on_box[low]++;
        else if (point.side_class[high] == kordo_side_fixed)
            ends.on_box[high]++;
        bool here = false;
        for (int side = low; side <= high; side++) {
            if (!point.side_class[side])
                continue;
            ends.classed[side]++;
            ends.bounding[side] += kordo_curve_is_boundary(&curve);
            here |= face.range_side[side] != 0;
        }
        ends.at_pole[k] += here;
        at_pole |= here;
    }
    ends.count++;
    ends.at_any_pole += at_pole;
}

static loose_ends count_loose_ends(const kordo_face &face)
{
    loose_ends ends;
    for (const kordo_curve *curve : face.curves)
        for (int end = 0; end < 2 && kordo_curve_is_present(curve); end++)
            if (kordo_face_count_oriented_at_point(face, curve->uv_point_ids[end]) == 1)
                count_end(*curve, end, ends);
    return ends;
}

// The signed area of a face whose boundary has gaps along the degenerate sides of one axis only. Integrated across
// these sides, the gaps count for nothing.
static double area_between_poles(const kordo_face &face, int axis)
{
    const int along = 1 - axis;
    const double centre = 0.5 * (face.uv_box.low[along] + face.uv_box.high[along]);
    double area = 0;
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_boundary(curve))
            continue;
        double part = 0;
        for (int i = curve->first_sample; i < curve->last_sample; i++) {
            const vec2 &a = curve->samples[i].uv, &b = curve->samples[i + 1].uv;
            part += (0.5 * (a[along] + b[along]) - centre) * (b[axis] - a[axis]);
        }
        area += kordo_curve_orientation(*curve) == -1 ? -part : part;
    }
    return axis == 1 ? area : -area;
}

// Whether the face lies to the left of a boundary whose only gaps are on the degenerate sides of an axis.
static bool lies_between_poles(const kordo_face &face, const loose_ends &ends, int axis)
{
    return ends.at_poles_only() && ends.at_pole[axis] == ends.count && ends.at_pole[1 - axis] == 0 &&
           area_between_poles(face, axis) > 0;
}

bool kordo_face_lies_between_poles(const kordo_face &face)
{
    const loose_ends ends = count_loose_ends(face);
    return face.flags & kordo_face_oriented ? lies_between_poles(face, ends, 0) || lies_between_poles(face, ends, 1)
                                            : ends.at_poles_only();
}

static void decide_by_orientation(kordo_face &face, const vec2 &period, const bool closable[2], const loose_ends &ends,
                                  int close[2])
{
    close[0] = close[1] = 0;
    for (int k = 0; k < 2; k++)
        if (lies_between_poles(face, ends, k)) {
            close[k] = 1;
            return;
        }
    for (int k = 0; k < 2; k++)
        if (ends.classed[2 * k] + ends.classed[2 * k + 1] >= 1 && closable[k]) {
            close[k] = closable[1 - k] ? 2 : 1;
            close[1 - k] = closable[1 - k] ? 2 : close[1 - k];
        }
    const bool clockwise = kordo_face_orientation(face) == 0;
    if (!close[0] && !close[1] && clockwise) { // the face lies outside of its curves
        if (closable[0] && closable[1])
            close[0] = close[1] = 2;
        else
            kordo_trace(*face.model, 5,
                        "WARNING : Contradiction between curves orientation and domain definition@%ld\n", face.face_id);
    }
    for (int k = 0; k < 2; k++)
        if (close[k] && period[k] == 0 && !face.range_side[2 * k] && !face.range_side[2 * k + 1] && !clockwise) {
            kordo_trace(*face.model, 70, "Not closing %c@%ld\n", "uv"[k], face.face_id);
            close[k] = 0;
        }
}

static bool runs_to_side(const kordo_face &face, const kordo_curve &curve, int side)
{
    const int axis = side / 2;
    const double low = face.working_range.low[axis], high = face.working_range.high[axis];
    const double bound = side % 2 ? high : low;
    for (int i = curve.first_sample; i <= curve.last_sample; i++)
        if (std::abs(curve.samples[i].uv[axis] - bound) < side_precision * (high - low))
            return true;
    return false;
}

// Curves that were removed count too: a seam that was drawn twice has told where it leads.
static bool has_curve_to_side(const kordo_face &face, int side)
{
    return std::any_of(face.curves.begin(), face.curves.end(), [&](const kordo_curve *curve) {
        return curve && !(curve->flags & kordo_curve_point_curve) && runs_to_side(face, *curve, side);
    });
}

static int surrounded_pole(const kordo_face &face, const vec2 &period, const loose_ends &ends)
{
    if ((period.x > 0) == (period.y > 0))
        return -1;
    const int along = period.x > 0 ? 0 : 1, low = 2 * (1 - along), high = low + 1;
    if (ends.bounding[2 * along] % 2 == 0 || ends.bounding[2 * along + 1] % 2 == 0)
        return -1;
    if (!face.range_side[low] || !face.range_side[high])
        return face.range_side[low] ? low : face.range_side[high] ? high : -1;
    const bool to_low = has_curve_to_side(face, low), to_high = has_curve_to_side(face, high);
    return to_low == to_high ? -1 : to_low ? low : high;
}

int kordo_face_surrounded_pole(const kordo_face &face)
{
    return surrounded_pole(face, kordo_face_periods(face), count_loose_ends(face));
}

// A curve, or several in a row, from one side to the other one bounds the face across: there is nothing to close along
// it.
static void release_bounded_sides(const kordo_face &face, const vec2 &period, const loose_ends &ends, int close[2])
{
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_boundary(curve))
            continue;
        const kordo_uv_component &component = *face.uv_components[curve->uv_component_id];
        for (int k = 0; k < 2; k++) {
            const int across = 1 - k;
            const bool reached = ends.classed[2 * across] + ends.classed[2 * across + 1] > 0;
            if (component.side_class[2 * k] && component.side_class[2 * k + 1] && (period[across] == 0 || !reached))
                close[across] = 0;
        }
    }
    if (close[0] || close[1])
        return;
    int most[2];
    for (int k = 0; k < 2; k++)
        most[k] = std::max(ends.on_box[2 * k], ends.on_box[2 * k + 1]);
    for (int k = 0; k < 2; k++)
        close[k] = (period.x > 0) != (period.y > 0) ? period[k] > 0 : most[k] >= most[1 - k];
}

static int decide_by_count(kordo_face &face, const vec2 &period, const bool closable[2], const loose_ends &ends,
                           int close[2])
{
    close[0] = close[1] = 0;
    TRY(kordo_face_build_uv_components(face));
    kordo_face_set_orientation_flag(face);
    if (std::none_of(face.curves.begin(), face.curves.end(), kordo_curve_is_boundary)) { // the whole surface
        close[0] = close[1] = closable[0] && closable[1] ? 2 : 0;
        return status_ok;
    }
    if (ends.at_poles_only()) {
        for (int k = 0; k < 2; k++)
            close[k] = ends.at_pole[k] > 0;
        return status_ok;
    }
    if (surrounded_pole(face, period, ends) >= 0) {
        close[0] = close[1] = 2;
        return status_ok;
    }
    const auto both_sides = [&](int k) { return ends.on_box[2 * k] >= 2 && ends.on_box[2 * k + 1] >= 2; };
    const auto one_side = [&](int k) {
        const int low = ends.on_box[2 * k], high = ends.on_box[2 * k + 1];
        return (low >= 2) != (high >= 2) || (low == 1 && high == 1);
    };
    for (int k = 0; k < 2; k++)
        close[k] = both_sides(k) ? 1 : close[k];
    if ((!close[1] && one_side(0)) || (!close[0] && one_side(1)))
        close[0] = close[1] = 2;
    if (close[0] && close[1])
        release_bounded_sides(face, period, ends, close);
    return status_ok;
}

int kordo_face_classify_sides(kordo_face &face, bool loose_only, int *close_u, int *close_v)
{
    clear_classes(face);
    for (kordo_curve *curve : face.curves)
        if (kordo_curve_is_present(curve))
            class_against_range(face, *curve);
    for (kordo_curve *curve : face.curves)
        if (kordo_curve_is_present(curve))
            release_degenerate_sides(face, *curve);
    if (loose_only) {
        TRY(kordo_face_build_uv_components(face));
        TRY(keep_loose_ends_only(face));
    }
    if (!close_u || !close_v)
        return status_ok;

    kordo_surface_parameters surface;
    TRY(kordo_face_surface_parameters(face, surface));
    bool closable[2];
    for (int k = 0; k < 2; k++)
        closable[k] = surface.period[k] > 0 || !std::isinf(surface.range.low[k]) || !std::isinf(surface.range.high[k]);
    const loose_ends ends = count_loose_ends(face);
    int close[2];
    if (face.flags & kordo_face_oriented)
        decide_by_orientation(face, surface.period, closable, ends, close);
    else
        TRY(decide_by_count(face, surface.period, closable, ends, close));
    *close_u = close[0];
    *close_v = close[1];
    return status_ok;
}

// ---- Curves ----

kordo_box<vec2> kordo_face_boundary_box(const kordo_face &face)
{
    kordo_box<vec2> box;
    for (const kordo_curve *curve : face.curves)
        if (kordo_curve_is_boundary(curve))
            for (int i = curve->first_sample; i <= curve->last_sample; i++)
                box.add(curve->samples[i].uv);
    return box;
}

static double max_distance(const kordo_curve &curve, int axis, double value)
{
    double distance = 0;
    for (int i = curve.first_sample; i <= curve.last_sample; i++)
        distance = std::max(distance, std::abs(curve.samples[i].uv[axis] - value));
    return distance;
}

double kordo_curve_max_u_distance(const kordo_curve &curve, double value)
{
    return max_distance(curve, 0, value);
}

double kordo_curve_max_v_distance(const kordo_curve &curve, double value)
{
    return max_distance(curve, 1, value);
}

void kordo_curve_translate_uv(kordo_curve &curve, const vec2 &move)
{
    for (int i = curve.first_sample; i <= curve.last_sample; i++)
        curve.samples[i].uv += move;
    curve.flags |= kordo_curve_shifted;
}
