// Periods that the caller did not tell, or told wrongly. An edge that comes back to its first point in space, but not
// in the parameter plane, runs once around a surface that closes there. Without an edge along the seam the face is
// bounded only when the surface is taken for what it is, a periodic one.
#include "kordo/core/model_build.h"
#include "kordo/uvtopo/uv_range.h"
#include "sizing/cad_entities.h"

#include <algorithm>

static constexpr double same_place = 1e-6; // in parts of the edge
static constexpr double same_uv = 1e-3;    // in parts of the period

namespace
{

struct edge_ends {
    orvel_cad_edge *edge;
    int32_t id = 0;
    vec2 uv[2];
    vec2 middle_uv;
    vec3 xyz[2], middle;

    vec2 around() const { return uv[1] - uv[0]; }
    double size() const { return length(middle - xyz[0]); }
};

} // namespace

static int read_ends(const kordo_face &face, buffer<edge_ends> &edges)
{
    return cad_visit_edges(face.cad_face, [&](orvel_cad_edge *edge) {
        edge_ends e{};
        e.edge = edge;
        double t[2];
        TRY(orvel_cad_edge_get_id(edge, &e.id));
        TRY(orvel_cad_edge_get_range(edge, &t[0], &t[1]));
        const bool is_known =
            orvel_cad_edge_curve(edge, t[0], e.uv[0].data(), nullptr, nullptr) == status_ok &&
            orvel_cad_edge_curve(edge, t[1], e.uv[1].data(), nullptr, nullptr) == status_ok &&
            orvel_cad_edge_curve(edge, 0.5 * (t[0] + t[1]), e.middle_uv.data(), nullptr, nullptr) == status_ok &&
            surface_point(face.cad_face, e.uv[0], e.xyz[0]) == status_ok &&
            surface_point(face.cad_face, e.uv[1], e.xyz[1]) == status_ok &&
            surface_point(face.cad_face, e.middle_uv, e.middle) == status_ok;
        return is_known ? edges.append(e) : status_ok;
    });
}

// Whether an end of an edge meets another one in the parameter plane.
static bool is_met(const buffer<edge_ends> &edges, const edge_ends &e, int end, double reach)
{
    for (const edge_ends &other : edges)
        for (const int k : {0, 1})
            if ((&other != &e || k != end) && length(other.uv[k] - e.uv[end]) <= reach)
                return true;
    return false;
}

// The direction in which an edge runs around the surface, or -1.
static int find_axis(const edge_ends &e)
{
    const vec2 around = e.around();
    const int axis = std::fabs(around.x) > std::fabs(around.y) ? 0 : 1;
    const double period = std::fabs(around[axis]);
    const bool closes = period > same_uv * length(e.middle_uv - e.uv[0]) &&
                        std::fabs(around[1 - axis]) <= same_uv * period && e.size() > 0 &&
                        length(e.xyz[1] - e.xyz[0]) <= same_place * e.size();
    return closes ? axis : -1;
}

// Another edge at one of its ends may lie along the seam.
static bool meets_no_other(const buffer<edge_ends> &edges, const edge_ends &e)
{
    const double reach = same_uv * length(e.around());
    return !is_met(edges, e, 0, reach) && !is_met(edges, e, 1, reach);
}

// Whether the surface goes on beyond its seam, as a periodic one does.
static bool goes_on(const kordo_face &face, const edge_ends &e)
{
    for (const vec2 &uv : {e.middle_uv + e.around(), e.middle_uv - e.around()}) {
        vec3 again;
        if (surface_point(face.cad_face, uv, again) != status_ok ||
            !(length(again - e.middle) <= same_place * e.size()))
            return false;
    }
    return true;
}

template <class... values> static void report(const kordo_face &face, const char *format, const values &...v)
{
    char text[513];
    format_text(text, format, v...);
    kordo_message_emit(face.model->process, 0, text);
}

static int original_id(const kordo_face &face)
{
    int32_t id = 0;
    return orvel_cad_face_get_original_id(face.cad_face, 1, &id) == status_ok ? id : 0;
}

// ---- Periods ----

// Whether the surface is elsewhere a period further on, of which the caller has been told, or the period is so small
// that an edge would be cut into thousands of pieces.
static bool has_wrong_period(const kordo_face &face, const buffer<edge_ends> &edges)
{
    constexpr int most_turns = 1000;
    constexpr double elsewhere = 0.1; // in parts of the edge
    const vec2 periods = kordo_face_periods(face);
    for (const edge_ends &e : edges)
        for (const int axis : {0, 1}) {
            vec2 uv = e.middle_uv;
            vec3 again;
            uv[axis] += periods[axis];
            if (periods[axis] > 0 && std::fabs(e.around()[axis]) > most_turns * periods[axis]) {
                report(face,
                       "The period %g in %s of the surface of the CAD face with id %ld is left aside: an edge is more "
                       "than %ld times as long\n",
                       periods[axis], axis == 0 ? "u" : "v", original_id(face), most_turns);
                return true;
            }
            if (periods[axis] > 0 && surface_point(face.cad_face, uv, again) == status_ok &&
                length(again - e.middle) > elsewhere * e.size() && e.size() > 0)
                return true;
        }
    return false;
}

// Whether a parameter line that took the place of an edge would be much longer in space.
static bool is_shorter_than_line(const kordo_face &face, const edge_ends &e, int axis)
{
    constexpr double much = 2;
    const vec2 around = e.around();
    vec3 xyz, d[2];
    if (orvel_cad_face_surface(face.cad_face, e.middle_uv.data(), xyz.data(), d[0].data(), d[1].data(), nullptr,
                               nullptr, nullptr) != status_ok)
        return false;
    return length(around[1 - axis] * d[1 - axis]) > much * length(around.x * d[0] + around.y * d[1]);
}

// Whether the parameters lean so much that the seam of the face goes through several periods. The face is closed as it
// is. Brought into one period, it would be cut along a parameter line instead, which winds around it.
static bool has_leaning_seam(const kordo_face &face, const buffer<edge_ends> &edges)
{
    const vec2 periods = kordo_face_periods(face);
    const auto is_longer_than_period = [&](const edge_ends &e, int axis) {
        return periods[axis] > 0 && std::fabs(e.around()[axis]) > (1 + same_uv) * periods[axis];
    };
    if (std::none_of(edges.begin(), edges.end(),
                     [&](const edge_ends &e) { return is_longer_than_period(e, 0) || is_longer_than_period(e, 1); }))
        return false;
    bool leans = false;
    for (const edge_ends &e : edges) {
        const double reach = same_uv * length(e.around());
        if (!is_met(edges, e, 0, reach) || !is_met(edges, e, 1, reach))
            return false;
        const bool is_seam = std::any_of(edges.begin(), edges.end(),
                                         [&](const edge_ends &other) { return &other != &e && other.id == e.id; });
        for (const int axis : {0, 1})
            leans |= is_seam && is_longer_than_period(e, axis) && is_shorter_than_line(face, e, axis);
    }
    return leans;
}

static int find_periods(kordo_face &face, const buffer<edge_ends> &edges)
{
    vec2 periods;
    for (const edge_ends &e : edges) {
        const int axis = find_axis(e);
        if (axis < 0 || periods[axis] > 0 || !meets_no_other(edges, e))
            continue;
        if (goes_on(face, e))
            periods[axis] = std::fabs(e.around()[axis]);
        else
            report(
                face,
                "The surface of the CAD face with id %ld closes in %s, where the face has no edge: it needs one, or a "
                "surface with a period\n",
                original_id(face), axis == 0 ? "u" : "v");
    }
    return orvel_cad_face_set_surface_periodicity(face.cad_face, periods.x > 0, periods.y > 0, periods.x, periods.y);
}

// ---- The other side ----

// The edge with the only two ends that meet no other, when it runs around the surface; null for none.
static const edge_ends *find_single_border(const buffer<edge_ends> &edges)
{
    const edge_ends *border = nullptr;
    for (const edge_ends &e : edges) {
        if (find_axis(e) < 0)
            continue;
        if (border)
            return nullptr;
        border = &e;
    }
    if (!border || !meets_no_other(edges, *border))
        return nullptr;
    const double reach = same_uv * length(border->around());
    const bool all_others_meet = std::all_of(edges.begin(), edges.end(), [&](const edge_ends &e) {
        return &e == border || (is_met(edges, e, 0, reach) && is_met(edges, e, 1, reach));
    });
    return all_others_meet ? border : nullptr;
}

// Whether the surface is a single point all along a bound of its range.
static bool is_pole(const kordo_face &face, const edge_ends &border, int axis, double bound)
{
    vec3 places[2];
    for (const int k : {0, 1}) {
        vec2 uv = k == 0 ? border.uv[0] : border.middle_uv;
        uv[1 - axis] = bound;
        if (!std::isfinite(bound) || surface_point(face.cad_face, uv, places[k]) != status_ok)
            return false;
    }
    return length(places[1] - places[0]) <= same_place * border.size();
}

// Whether an edge runs around the surface in whatever copies of the period its points lie.
static bool runs_around(const edge_ends &e, int axis, double period)
{
    double way = 0;
    vec2 last = e.uv[0];
    const auto go_on = [&](const vec2 &uv) {
        way += std::remainder(uv[axis] - last[axis], period);
        last = uv;
    };
    int32_t count = 0;
    const double *points = nullptr;
    if (orvel_cad_edge_get_support_vertices(e.edge, &count, nullptr, &points, nullptr) == status_ok && count > 0)
        for (int i = 0; i < count; i++)
            go_on({points[2 * i], points[2 * i + 1]});
    else
        for (const vec2 &uv : {e.middle_uv, e.uv[1]}) // a function does not jump back
            go_on(uv);
    return 2 * std::fabs(way) > period;
}

// A single edge around a surface leaves open which side is meant, and where the face ends there.
static int check_other_side(kordo_face &face, const buffer<edge_ends> &edges)
{
    const edge_ends *border = find_single_border(edges);
    if (!border)
        return status_ok;
    const int axis = find_axis(*border);
    kordo_surface_parameters surface;
    TRY(kordo_face_surface_parameters(face, surface));
    const double period = surface.period[axis];
    if (surface.period[1 - axis] > 0 || std::any_of(edges.begin(), edges.end(), [&](const edge_ends &e) {
            return &e != border && runs_around(e, axis, period);
        }))
        return status_ok;
    int32_t id = 0, orientation = 0;
    TRY(orvel_cad_edge_get_id(border->edge, &id));
    TRY(orvel_cad_edge_get_orientation(border->edge, &orientation));
    const double low = surface.range.low[1 - axis], high = surface.range.high[1 - axis];
    if (!std::isfinite(low) && !std::isfinite(high)) {
        face.flags |= kordo_face_to_discard; // or its border would spoil that of its neighbour
        report(face,
               "The CAD edge with id %ld runs around the CAD face with id %ld and nothing bounds the other side: it "
               "needs another edge, or a parametric range that ends at a pole\n",
               id, original_id(face));
    } else if (orientation == 0 && is_pole(face, *border, axis, low) && is_pole(face, *border, axis, high))
        report(face,
               "The CAD edge with id %ld runs around the CAD face with id %ld between two poles: its orientation must "
               "tell the side that is meant\n",
               id, original_id(face));
    return status_ok;
}

// ---- The whole ----

int kordo_face_find_periods(kordo_face &face)
{
    int32_t told = 0;
    buffer<edge_ends> edges;
    TRY(orvel_cad_face_has_surface_periodicity(face.cad_face, &told));
    TRY(read_ends(face, edges));
    if (!told || has_wrong_period(face, edges) || has_leaning_seam(face, edges))
        TRY(find_periods(face, edges));
    return check_other_side(face, edges);
}
