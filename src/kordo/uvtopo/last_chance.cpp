// The last chance of an open face: ends that lie apart are joined, and curves that find nothing are removed. That is
// for hairs, and may not undo a whole loop: the face counts as closed only when its outline is still there, and less
// than half of its shortest loop with a gap has gone.
#include "kordo/uvtopo/last_chance.h"

#include "kordo/core/face_discard.h"
#include "kordo/core/model_check.h"
#include "kordo/uvtopo/curves_at_point.h"
#include "kordo/uvtopo/sides.h"
#include "kordo/uvtopo/uv_cleaning.h"
#include "kordo/xyztopo/curve_measure.h"

#include <algorithm>

// ---- Loose ends, for the caller ----

constexpr int most_told = 4; // loose ends of a face

struct loose_end {
    const kordo_curve *curve;
    int edge; // the caller's id
    vec3 at;
};

static int find_loose_ends(const kordo_face &face, buffer<loose_end> &ends)
{
    for (const kordo_curve *curve : face.curves)
        for (const int end : {kordo_first_end, kordo_last_end}) {
            int32_t id = 0;
            if (!kordo_curve_is_edge(curve) || !curve->cad_edge ||
                kordo_face_count_oriented_at_point(face, curve->uv_point_ids[end]) != 1)
                continue;
            TRY(orvel_cad_edge_get_id(curve->cad_edge, &id));
            TRY(ends.append({curve, id, kordo_curve_end(*curve, end).xyz}));
        }
    return status_ok;
}

// Tells where a boundary is open.
static void report_loose_ends(const kordo_face &face, const buffer<loose_end> &ends)
{
    int32_t id = 0;
    if (orvel_cad_face_get_original_id(face.cad_face, 1, &id) != status_ok)
        return;
    for (int i = 0; i < std::min(ends.count, most_told); i++) {
        const auto &[curve, edge, at] = ends[i];
        const int ids[2] = {id, edge};
        char text[513];
        format_text(text,
                    "The boundary of the CAD face with id %ld is open: no other edge meets the CAD edge with id %ld at "
                    "(%g, %g, %g)\n",
                    id, edge, at.x, at.y, at.z);
        kordo_message_emit_data(face.model->process, kordo_message_open_boundary, ids, 2, at.data(), 3, text);
    }
}

// Tells of the edges that were taken out of a boundary since they met nothing: lines that bound nothing, or the rest of
// a hole. Hairs, and edges of which a piece is left, are no loss.
static void report_left_out(const kordo_face &face, const buffer<loose_end> &ends)
{
    kordo_model &model = *face.model;
    int32_t id = 0;
    const kordo_curve *last = nullptr;
    if (orvel_cad_face_get_original_id(face.cad_face, 1, &id) != status_ok)
        return;
    for (int i = 0, told = 0; i < ends.count && told < most_told; i++) {
        const auto &[curve, edge, at] = ends[i];
        if (curve == std::exchange(last, curve) || kordo_curve_is_present(curve) ||
            curve->xyz_length <= model.process->options.sewing_tolerance.absolute ||
            std::any_of(face.curves.begin(), face.curves.end(), [key = curve->edge_key](const kordo_curve *other) {
                return kordo_curve_is_present(other) && other->edge_key == key;
            }))
            continue;
        const int ids[2] = {id, edge};
        char text[513];
        format_text(text,
                    "The CAD edge with id %ld on the CAD face with id %ld meets no other edge: the mesh lacks it\n",
                    edge, id);
        kordo_message_emit_data(model.process, kordo_message_open_boundary, ids, 2, at.data(), 3, text);
        model.lost_count++;
        told++;
    }
}

// ---- What may not get lost ----

// Whether the boundary that is left lies well inside the box that it had: only holes remain.
static bool has_lost_outline(const kordo_face &face, const kordo_box<vec2> &box)
{
    constexpr double margin = 0.001; // of the box
    const vec2 least = margin * box.extents();
    const kordo_box<vec2> left = kordo_face_boundary_box(face);
    const vec2 low = left.low - box.low, high = box.high - left.high;
    return low.x > least.x && low.y > least.y && high.x > least.x && high.y > least.y;
}

static double boundary_length(const kordo_face &face)
{
    double length = 0;
    for (const kordo_curve *curve : face.curves)
        length += kordo_curve_is_boundary(curve) ? curve->xyz_length : 0;
    return length;
}

// The other curve that ends where one does, and `end` there.
static const kordo_curve *next_curve(const kordo_face &face, const kordo_curve &curve, int &end)
{
    const int point = kordo_curve_uv_point(curve, end).id;
    for (const kordo_curve *other : face.curves)
        for (const int k : {kordo_first_end, kordo_last_end})
            if (other != &curve && kordo_curve_is_edge(other) && kordo_curve_uv_point(*other, k).id == point) {
                end = k;
                return other;
            }
    return nullptr;
}

// The length of the shortest chain of edges that nearly closes: an outline or a hole, but for a gap.
static double shortest_open_loop(const kordo_face &face)
{
    constexpr double widest_gap = 0.6; // of the chain
    const auto degree = [&](const kordo_curve &curve, int end) {
        return kordo_face_count_oriented_at_point(face, curve.uv_point_ids[end]);
    };
    double shortest = INFINITY;
    for (const kordo_curve *curve : face.curves)
        for (const int first : {kordo_first_end, kordo_last_end}) {
            if (!kordo_curve_is_edge(curve) || degree(*curve, first) != 1)
                continue;
            const kordo_curve *last = curve;
            int end = 1 - first;
            double length = curve->xyz_length;
            for (int k = 0; k < face.curves.count() && degree(*last, end) == 2; k++) {
                const kordo_curve *next = next_curve(face, *last, end);
                if (!next)
                    break;
                last = next;
                end = 1 - end;
                length += last->xyz_length;
            }
            const double gap = ::length(kordo_curve_end(*last, end).xyz - kordo_curve_end(*curve, first).xyz);
            if (degree(*last, end) == 1 && gap < widest_gap * length)
                shortest = std::min(shortest, length);
        }
    return shortest;
}

// ---- The attempt ----

int kordo_face_attach_or_discard(kordo_face &face)
{
    kordo_model &model = *face.model;
    kordo_trace(model, 20, "last chance corr@%ld\n", face.face_id);
    buffer<loose_end> loose_ends;
    TRY(find_loose_ends(face, loose_ends));
    kordo_face_update_uv_box(face);
    const kordo_box<vec2> box = kordo_face_boundary_box(face);
    const double least_length = boundary_length(face) - 0.5 * shortest_open_loop(face);
    kordo_face_set_orientation_flag(face);
    TRY(carry_on(kordo_face_identify_uv_topology(face)));
    kordo_expect_sound(face, "the last attempt on an open boundary");
    const bool closed = kordo_face_boundary_is_closed(face);
    TRY(carry_on(kordo_face_remove_redundant_point_curves(face)));
    kordo_expect_sound(face, "the removal of point curves after it");
    if (closed && !has_lost_outline(face, box) && boundary_length(face) >= least_length) {
        face.flags |= kordo_face_uv_ok;
        model.suspect_face_definition_count++;
        report_left_out(face, loose_ends);
        return status_ok;
    }
    if (kordo_face_in_periodicity(face))
        return status_ok;
    kordo_trace(model, 10, " removing face %ld \n", face.face_id);
    model.removed_undefined_count++;
    TRY(kordo_face_discard(face, kordo_discard_undefined));
    report_loose_ends(face, loose_ends);
    return status_ok;
}
