// Brings u and v of a face to comparable scales. All later steps measure distances in the parameter plane, which mean
// little when a step in u is a thousand times as long as one in v. The surface and its edges are replaced by affine
// copies, through which locations still lead to the caller's parameters.
#include "kordo/uvtopo/uv_corrections.h"

#include "kordo/uvtopo/period_window.h"
#include "kordo/uvtopo/uv_range.h"
#include "kordo/xyztopo/curve_measure.h"
#include "sizing/cad_eval.h"

#include <algorithm>
#include <limits>

constexpr double no_extent = 1e-9;          // of a face that is a line in its parameter plane
constexpr double small_extent = 1e-6;       // of one that may be
constexpr double line_ratio = 1e-8;         // and is, below this ratio of its extents
constexpr double tolerated = 20;            // ratio of tangent lengths and of extents
constexpr double tolerated_with_specks = 3; // on a face with curves of next to no length in uv
constexpr double speck_length = 1e-7;       // in parts of the diagonal of the uv box
constexpr double longest_box = 1000;        // ratio of the extents after a rescale
constexpr double tolerated_box = 500;       // ratio of the extents where the surface can't be evaluated
constexpr int steps = 4;                    // across the box, between which the tangents are measured

static bool exceeds(double ratio, double limit)
{
    return !(ratio > 1 / limit && ratio < limit);
}

// ---- Affine copies ----

struct face_handle { // deletes what it still holds
    orvel_cad_face *face = nullptr;
    ~face_handle() { orvel_cad_face_delete(face); }
};

struct edge_handles {
    buffer<orvel_cad_edge *> edges; // by slot of the curve, null for a curve without edge
    ~edge_handles()
    {
        for (orvel_cad_edge *edge : edges)
            orvel_cad_edge_delete(edge);
    }
};

static int copy_edges(const kordo_face &face, orvel_cad_face *cad_face, const vec2 &scale, edge_handles &copies)
{
    const vec2 offset;
    TRY(copies.edges.resize(face.curves.count()));
    for (int i = 0; i < face.curves.count(); i++) {
        if (!face.curves[i] || !face.curves[i]->cad_edge)
            continue;
        int32_t id = 0;
        TRY(orvel_cad_edge_get_id(face.curves[i]->cad_edge, &id));
        copies.edges[i] =
            orvel_cad_edge_new_afftrans(cad_face, face.curves[i]->cad_edge, id, scale.data(), offset.data());
        if (!copies.edges[i])
            return status_no_memory;
    }
    return status_ok;
}

static vec2 scaled(const vec2 &uv, const vec2 &scale)
{
    return {uv.x * scale.x, uv.y * scale.y};
}

static void scale_box(kordo_box<vec2> &box, const vec2 &scale)
{
    box.low = scaled(box.low, scale);
    box.high = scaled(box.high, scale);
}

// Moves the face to its new parameters; it stays as it was when that fails.
static int apply_scale(kordo_face &face, const vec2 &scale)
{
    const vec2 offset;
    int32_t id = 0;
    TRY(orvel_cad_face_get_id(face.cad_face, &id));
    face_handle cad_face{orvel_cad_face_new_pafftrans(nullptr, face.cad_face, id, scale.data(), offset.data())};
    if (!cad_face.face)
        return status_no_memory;
    edge_handles copies;
    TRY(copy_edges(face, cad_face.face, scale, copies));

    std::swap(face.cad_face, cad_face.face);
    for (int i = 0; i < face.curves.count(); i++) {
        kordo_curve *curve = face.curves[i];
        if (!curve)
            continue;
        std::swap(curve->cad_edge, copies.edges[i]);
        for (curve_sample &sample : curve->samples)
            sample.uv = scaled(sample.uv, scale);
        kordo_curve_update_lengths(*curve);
    }
    face.flags |= kordo_face_rescaled;
    face.rescale = scaled(face.rescale, scale);
    scale_box(face.working_range, scale);
    scale_box(face.uv_box, scale);
    kordo_face_update_uv_box(face);
    return status_ok;
}

// ---- By the extents alone ----

static int skip_line(const kordo_face &face, const char *trace)
{
    kordo_trace(*face.model, 70, trace);
    return status_ok;
}

// For a surface that can't be measured: the shorter extent becomes as long as the other.
static int kordo_face_rescale_uv(kordo_face &face)
{
    const vec2 extents = face.uv_box.extents();
    if (extents.x < no_extent || extents.y < no_extent)
        return skip_line(face, "1D  patch !!\n");
    const double ratio = extents.x / extents.y;
    if (!exceeds(ratio, tolerated_box))
        return status_ok;
    return apply_scale(face, ratio <= 1 ? vec2{1 / ratio, 1} : vec2{1, ratio});
}

// ---- By the length of the tangents ----

// The mean lengths in space of a step of 1 along each axis, measured on lines across the box; false when the surface
// can't be evaluated.
static bool measure_tangents(const kordo_face &face, const vec2 &extents, vec2 &tangents)
{
    vec3 points[steps + 1][steps + 1]; // the last one lies on no line
    for (int i = 0; i <= steps; i++)
        for (int j = 0; j <= steps; j++) {
            const vec2 uv = face.uv_box.low + vec2{i * extents.x / steps, j * extents.y / steps};
            if (i + j < 2 * steps && cad_eval_face_point(face.cad_face, uv, points[i][j]) != 0)
                return false;
        }
    vec2 sum;
    for (int line = 0; line < steps; line++)
        for (int i = 0; i < steps; i++)
            sum += {length(points[i + 1][line] - points[i][line]), length(points[line][i + 1] - points[line][i])};
    tangents = {sum.x / steps / extents.x, sum.y / steps / extents.y};
    return std::isfinite(tangents.x) && tangents.x > 0 && std::isfinite(tangents.y) && tangents.y > 0;
}

static bool has_specks(const kordo_face &face)
{
    return std::any_of(face.curves.begin(), face.curves.end(), [&](const kordo_curve *curve) {
        return kordo_curve_is_present(curve) && curve->uv_length < speck_length * face.uv_diagonal;
    });
}

// The extents of the uv box, none longer than a period.
static vec2 extents_in_period(const kordo_face &face)
{
    const vec2 period = kordo_face_periods(face);
    vec2 extents = face.uv_box.extents();
    for (int axis : {0, 1}) {
        if (period[axis] > 0)
            extents[axis] = std::min(extents[axis], period[axis]);
    }
    return extents;
}

// Whether the boundary only runs straight round the surface: how far it reaches across is noise, and not the extent of
// the face. `ratio` is that of the box in space.
static bool is_line_around(const kordo_face &face, const vec2 &extents, double ratio)
{
    constexpr double thinnest = 1e-5;
    const vec2 period = kordo_face_periods(face);
    return (ratio < thinnest && period.y > 0 && 2 * extents.y > period.y) ||
           (ratio > 1 / thinnest && period.x > 0 && 2 * extents.x > period.x);
}

int kordo_face_rescale_parametrization(kordo_face &face)
{
    if (face.flags & kordo_face_rescaled)
        return status_ok;
    const vec2 extents = extents_in_period(face);
    if (extents.x < no_extent || extents.y < no_extent || kordo_face_is_seam_alone(face))
        return skip_line(face, "1D  patch !!\n");
    const double box_ratio = extents.x / extents.y;
    if (std::min(extents.x, extents.y) < small_extent && exceeds(box_ratio, 1 / line_ratio))
        return skip_line(face, "1D  patch bis !!\n");
    vec2 tangents;
    if (!measure_tangents(face, extents, tangents))
        return kordo_face_rescale_uv(face);
    const double tangent_ratio = tangents.x / tangents.y;
    const double limit = has_specks(face) ? tolerated_with_specks : tolerated;
    if (!exceeds(tangent_ratio, limit) && !exceeds(box_ratio, limit))
        return status_ok;
    // Both tangents get the length of the longer one, as far as the box does not become a strip.
    vec2 scale = tangent_ratio <= 1 ? vec2{tangent_ratio, 1} : vec2{1, 1 / tangent_ratio};
    const double new_ratio = scale.x * extents.x / (scale.y * extents.y);
    if (is_line_around(face, extents, new_ratio))
        return apply_scale(face, scale);
    if (new_ratio <= 1 / longest_box)
        scale.x *= 1 / longest_box / new_ratio;
    else if (new_ratio >= longest_box)
        scale.y *= new_ratio / longest_box;
    return apply_scale(face, scale);
}
