// Sides of the parameter plane that are one point in space: the pole of a sphere, the apex of a cone, a collapsed edge
// of a patch. Curves that run along such a side tell nothing, and rounding leads them astray there. So they are cut
// back to where they meet it; the closure draws the side anew, straight.
#include "kordo/uvtopo/uv_range.h"

#include "kordo/core/identities.h"
#include "kordo/uvtopo/sides.h"
#include "kordo/uvtopo/uv_cleaning_ends.h"
#include "kordo/xyztopo/curve_edits.h"

#include <algorithm>

constexpr int side_steps = 4;            // in which a side is measured
constexpr int least_points = 3;          // of a side that the surface must answer
constexpr double degenerate_side = 1e-3; // length in space / in the parameter plane, against those of the face
constexpr double degenerate_step = 3e-3;
constexpr double side_distance = 0.05;   // of the range, from a side of the box to that of the range
constexpr double side_precision = 0.007; // of the box, within which a curve runs along its side

static double box_side_value(const kordo_box<vec2> &box, int side)
{
    return side % 2 ? box.high[side / 2] : box.low[side / 2];
}

// ---- Sides ----

static bool kordo_face_side_is_degenerate(const kordo_face &face, const vec2 &a, const vec2 &b)
{
    const vec2 step = (b - a) / side_steps;
    vec3 last, xyz;
    double in_space = 0;
    int found = 0;
    for (int i = 0; i <= side_steps; i++) {
        const vec2 uv = a + i * step;
        if (surface_point(face.cad_face, uv, xyz) != status_ok)
            continue;
        in_space += found > 0 ? length(xyz - last) : 0;
        last = xyz;
        found++;
    }
    if (found < least_points)
        return false;
    const double in_plane = side_steps * length(step);
    const double ratio = face.uv_diagonal > 0 && std::isfinite(face.uv_diagonal) ? face.size / face.uv_diagonal : 1;
    return in_plane > 0 && in_space < face.model->process->options.sewing_tolerance.absolute &&
           in_space < degenerate_side * ratio * in_plane;
}

// The side of a box, which may be open across.
static bool is_degenerate(const kordo_face &face, const kordo_box<vec2> &box, int side)
{
    const int axis = side / 2;
    vec2 ends[2] = {box.low, box.high};
    ends[0][axis] = ends[1][axis] = box_side_value(box, side);
    return kordo_face_side_is_degenerate(face, ends[0], ends[1]);
}

int kordo_face_find_degenerate_sides(kordo_face &face)
{
    kordo_surface_parameters surface;
    TRY(kordo_face_surface_parameters(face, surface));
    kordo_box<vec2> range = surface.range;
    bool open[4];
    for (int side = 0; side < 4; side++) {
        double &bound = side % 2 ? range.high[side / 2] : range.low[side / 2];
        open[side] = std::isinf(bound);
        if (open[side])
            bound = box_side_value(face.uv_box, side);
    }
    for (int side = 0; side < 4; side++) {
        const int axis = side / 2;
        const double outwards = side % 2 ? 1 : -1;
        const uint32_t hidden = axis == 0 ? kordo_face_hidden_u_periodicity : kordo_face_hidden_v_periodicity;
        face.box_side[side] = face.range_side[side] = 0;
        if (surface.period[axis] > 0 || face.flags & hidden || open[side])
            continue;
        const double bound = box_side_value(range, side), box = box_side_value(face.uv_box, side);
        const bool outside = outwards * (bound - box) > 0; // the curves don't reach it
        const bool degenerate = is_degenerate(face, range, side);
        bool path = false;
        if (std::abs(bound - box) < side_distance * (range.high[axis] - range.low[axis]))
            path = outside ? is_degenerate(face, face.uv_box, side) : degenerate;
        double &working = side % 2 ? face.working_range.high[axis] : face.working_range.low[axis];
        if (degenerate && outwards * (working - bound) > 0) {
            kordo_trace(*face.model, 100, " Warning : surface range ends at a point @%ld %e -> %e\n", face.face_id,
                        working, bound);
            working = bound;
            path |= !outside;
        }
        face.box_side[side] = path;
        face.range_side[side] = degenerate;
    }
    kordo_trace(*face.model, 70, " degenerate range sides @%ld : %ld %ld %ld %ld\n", face.face_id, face.range_side[0],
                face.range_side[1], face.range_side[2], face.range_side[3]);
    return status_ok;
}

// ---- Samples beyond ----

static bool is_beyond(const kordo_face &face, const kordo_box<vec2> &range, const vec2 &uv)
{
    for (int side = 0; side < 4; side++)
        if (face.range_side[side] && (side % 2 ? 1 : -1) * (uv[side / 2] - box_side_value(range, side)) > 0)
            return true;
    return false;
}

static int remove_samples_beyond(const kordo_box<vec2> &range, kordo_curve &curve)
{
    for (int i = curve.first_sample + 1; i < curve.last_sample;) {
        const bool ends_source = std::any_of(curve.sources.begin(), curve.sources.end(),
                                             [i](const auto &source) { return source.first == i || source.last == i; });
        if (ends_source || !is_beyond(*curve.face, range, curve.samples[i].uv)) {
            i++;
            continue;
        }
        const int place = i - curve.first_sample;
        TRY(kordo_curve_remove_sample(curve, i));
        i = curve.first_sample + place;
    }
    return status_ok;
}

// ---- Runs along a side ----

// Samples of a curve that follow a degenerate side.
struct side_run {
    int side = -1; // none
    int start = 0, end = 0;
};

// What the runs of a face leave of it: beyond, there is nothing.
struct side_limits {
    double value[4] = {-INFINITY, INFINITY, -INFINITY, INFINITY};
};

static int side_of_step(const kordo_face &face, const curve_sample &a, const curve_sample &b)
{
    const double ratio = degenerate_step * face.size / face.uv_diagonal;
    if (!(length2(b.uv - a.uv) * ratio * ratio > length2(b.xyz - a.xyz)))
        return -1;
    for (int side = 0; side < 4; side++) {
        const double value = box_side_value(face.uv_box, side), near = side_precision * face.uv_extents[side / 2];
        if (face.box_side[side] && std::abs(a.uv[side / 2] - value) < near && std::abs(b.uv[side / 2] - value) < near)
            return side;
    }
    return -1;
}

// The first run of a curve. Answers whether the curve goes on to another degenerate side.
static bool find_run(const kordo_curve &curve, side_run &run)
{
    kordo_face &face = *curve.face;
    run = {};
    for (int j = curve.first_sample; j < curve.last_sample; j++) {
        const int side = side_of_step(face, curve.samples[j], curve.samples[j + 1]);
        if (side < 0)
            continue;
        if (run.side >= 0 && side != run.side)
            return true;
        face.box_side[side] = kordo_side_along;
        if (run.side < 0)
            run = {side, j, j + 1};
        else if (run.end == j)
            run.end = j + 1;
        else
            kordo_trace(*face.model, 100, " gap in a degenerated path @%ld\n", face.face_id);
    }
    return false;
}

static void warn_of_discretization(const kordo_curve &curve, const char *what)
{
    if (curve.flags & kordo_curve_required_discretization)
        kordo_trace(*curve.face->model, 5, "  Warning : %s a required discretization @%ld\n", what,
                    curve.face->face_id);
}

static void part_ends(kordo_curve &curve)
{
    for (const int id : curve.uv_point_ids)
        kordo_face_dissociate_uv_point(curve, id);
}

static void stick_end(kordo_curve &curve, int end)
{
    kordo_curve_uv_point(curve, end).flags |= kordo_uv_point_sticky;
}

// Takes a run off an end of a curve, which keeps its point in space.
static void cut_end(kordo_curve &curve, int end, const side_run &run, double outermost)
{
    const int kept = end == kordo_first_end ? run.end : run.start;
    warn_of_discretization(curve, "trimming a degenerated curve with");
    curve.samples[kept].xyz = kordo_curve_end(curve, end).xyz;
    curve.samples[kept].uv[run.side / 2] = outermost;
    (end == kordo_first_end ? curve.first_sample : curve.last_sample) = kept;
    if (!curve.sources.empty())
        (end == kordo_first_end ? curve.sources[0].first : curve.sources[0].last) = kept;
    kordo_curve_update_lengths(curve);
    kordo_face_dissociate_uv_point(curve, curve.uv_point_ids[end]);
    stick_end(curve, end);
}

// Takes a run out of a curve; what follows it becomes a curve of its own.
static int cut_inside(kordo_curve &curve, const side_run &run)
{
    kordo_curve *rest = nullptr;
    TRY(kordo_curve_split(curve, run.start, 0, 0, true, false, rest));
    if (!rest)
        return status_no_memory;
    curve.last_sample--; // both parts hold the step at which the curve was split
    rest->first_sample += run.end - run.start;
    if (!curve.sources.empty())
        curve.sources[0].last = curve.last_sample;
    if (!rest->sources.empty())
        rest->sources[0].first = rest->first_sample;
    const int outwards = run.side % 2 ? 1 : -1;
    const int u = run.side / 2 == 0 ? outwards : 0, v = outwards - u;
    kordo_face_dissociate_uv_point(curve, curve.uv_point_ids[kordo_last_end]);
    kordo_curve_trim(curve, kordo_last_end, u, v, 0, false);
    kordo_face_dissociate_uv_point(*rest, rest->uv_point_ids[kordo_first_end]);
    kordo_curve_trim(*rest, kordo_first_end, -u, -v, 0, false);
    kordo_curve_share_window(curve, *rest);
    stick_end(curve, kordo_last_end);
    stick_end(*rest, kordo_first_end);
    return status_ok;
}

static int cut_run(kordo_curve &curve, const side_run &run, side_limits &limits)
{
    const int axis = run.side / 2;
    double low = INFINITY, high = -INFINITY;
    for (int i = run.start; i <= run.end; i++) {
        low = std::min(low, curve.samples[i].uv[axis]);
        high = std::max(high, curve.samples[i].uv[axis]);
    }
    if (curve.flags & kordo_curve_required_discretization) {
        warn_of_discretization(curve, "degenerated curve has");
        curve.face->model->required_discretization_conflicts++;
    }
    double &limit = limits.value[run.side];
    limit = run.side % 2 ? std::min(limit, low) : std::max(limit, high);
    const double outermost = run.side % 2 ? high : low;
    if (run.start == curve.first_sample && run.end == curve.last_sample) {
        if (curve.face->model->process->options.quarn_kernel)
            return status_ok;
        warn_of_discretization(curve, "removing a degenerated curve with");
        part_ends(curve);
        kordo_curve_remove(curve);
    } else if (run.start == curve.first_sample) {
        cut_end(curve, kordo_first_end, run, outermost);
    } else if (run.end == curve.last_sample) {
        cut_end(curve, kordo_last_end, run, outermost);
    } else {
        return cut_inside(curve, run);
    }
    return status_ok;
}

static bool can_run_along(const kordo_curve *curve)
{
    return kordo_curve_is_edge(curve) && curve->uv_length > 0;
}

static int cut_runs(kordo_face &face, side_limits &limits)
{
    for (int i = 0; i < face.curves.count(); i++) // the rests of curves follow
        for (bool more = can_run_along(face.curves[i]); more && can_run_along(face.curves[i]);) {
            side_run run;
            more = find_run(*face.curves[i], run);
            if (run.side >= 0)
                TRY(cut_run(*face.curves[i], run, limits));
        }
    return status_ok;
}

// ---- Curves beyond ----

static bool is_beyond(const kordo_curve &curve, const side_limits &limits)
{
    const kordo_box<vec2> box = kordo_curve_uv_box(curve);
    return box.high.x <= limits.value[kordo_umin] || box.low.x >= limits.value[kordo_umax] ||
           box.high.y <= limits.value[kordo_vmin] || box.low.y >= limits.value[kordo_vmax];
}

static void remove_curves_beyond(kordo_face &face, const side_limits &limits)
{
    for (kordo_curve *curve : face.curves) {
        if (!can_run_along(curve) || !is_beyond(*curve, limits))
            continue;
        kordo_trace(*face.model, 20, " degenerated artifact @%ld\n", face.face_id);
        warn_of_discretization(*curve, "removing a degenerated curve artifact with");
        kordo_model_merge_xyz_vertices(*face.model, curve->xyz_vertex_ids[kordo_last_end],
                                       curve->xyz_vertex_ids[kordo_first_end]);
        part_ends(*curve);
        kordo_curve_remove(*curve);
    }
}

int kordo_face_cut_at_degenerate_sides(kordo_face &face)
{
    if (!has_degenerate_side(face))
        return status_ok;
    kordo_surface_parameters surface;
    TRY(kordo_face_surface_parameters(face, surface));
    for (kordo_curve *curve : face.curves)
        if (kordo_curve_is_edge(curve))
            TRY(remove_samples_beyond(surface.range, *curve));
    side_limits limits;
    TRY(cut_runs(face, limits));
    if (!face.model->process->options.quarn_kernel)
        remove_curves_beyond(face, limits);
    kordo_face_update_uv_box(face);
    return status_ok;
}
