// Lengths of curves, boxes of faces, lengths along a polyline, and how curves lie to each other.
#include "kordo/xyztopo/curve_measure.h"

#include <algorithm>
#include <cmath>

// ---- Lengths ----

void kordo_curve_update_lengths(kordo_curve &curve)
{
    curve.uv_length = curve.xyz_length = 0;
    for (int i = curve.first_sample; i < curve.last_sample; i++) {
        curve.uv_length += length(curve.samples[i + 1].uv - curve.samples[i].uv);
        curve.xyz_length += length(curve.samples[i + 1].xyz - curve.samples[i].xyz);
    }
}

kordo_box<vec2> kordo_curve_uv_box(const kordo_curve &curve)
{
    kordo_box<vec2> box;
    for (int i = curve.first_sample; i <= curve.last_sample; i++)
        box.add(curve.samples[i].uv);
    return box;
}

// Nothing beyond the last sample is read.
template <class polyline, class place>
static double polyline_length(const polyline &line, place at, int i, double fa, int j, double fb)
{
    const auto segment = [&](int k) { return length(at(line.samples[k + 1]) - at(line.samples[k])); };
    if (line.first_sample >= line.last_sample)
        return 0;
    if (i == j)
        return (fb - fa) * segment(i == line.last_sample ? i - 1 : i);
    double sum = fa < 1 ? (1 - fa) * segment(i) : 0;
    for (int k = i + 1; k < j; k++)
        sum += segment(k);
    return fb > 0 ? sum + fb * segment(j) : sum;
}

double kordo_curve_xyz_polyline_length(const kordo_curve &curve, int i, double fa, int j, double fb)
{
    return polyline_length(
        curve, [](const curve_sample &s) { return s.xyz; }, i, fa, j, fb);
}

double kordo_curve_uv_polyline_length(const kordo_curve &curve, int i, double fa, int j, double fb)
{
    return polyline_length(
        curve, [](const curve_sample &s) { return s.uv; }, i, fa, j, fb);
}

double kordo_wire_xyz_polyline_length(const kordo_wire &wire, int i, double fa, int j, double fb)
{
    return polyline_length(
        wire, [](const kordo_wire_sample &s) { return s.xyz; }, i, fa, j, fb);
}

// ---- Boxes ----

template <class visitor> static void visit_samples(const kordo_face &face, visitor visit)
{
    for (const kordo_curve *curve : face.curves)
        if (kordo_curve_is_present(curve))
            for (int i = curve->first_sample; i <= curve->last_sample; i++)
                visit(curve->samples[i]);
}

void kordo_face_update_uv_box(kordo_face &face)
{
    face.uv_box.clear();
    visit_samples(face, [&face](const curve_sample &s) { face.uv_box.add(s.uv); });
    kordo_face_update_extents(face);
}

void kordo_face_update_xyz_box(kordo_face &face)
{
    face.xyz_box.clear();
    visit_samples(face, [&face](const curve_sample &s) { face.xyz_box.add(s.xyz); });
    kordo_face_update_extents(face);
}

// ---- Neighbours ----

bool kordo_curve_is_free(const kordo_curve *curve)
{
    return kordo_curve_has_length(curve) && kordo_curve_xyz_edge(*curve).use_count == 1;
}

bool kordo_edge_faces(const kordo_model &model, const kordo_xyz_edge &edge, const vec3 &p)
{
    return kordo_all_curves_of_edge(model, edge, [&p](const kordo_curve &curve) {
        const kordo_place at = kordo_nearest_place(curve, p);
        const bool is_end =
            (at.segment == curve.first_sample && at.t == 0) || (at.segment == curve.last_sample - 1 && at.t == 1);
        return curve.last_sample > curve.first_sample && !is_end && curve.sources.count <= 1;
    });
}

bool kordo_curves_join_same_vertices(const kordo_curve &a, const kordo_curve &b)
{
    const int a0 = kordo_curve_vertex(a, kordo_first_end).id, a1 = kordo_curve_vertex(a, kordo_last_end).id;
    const int b0 = kordo_curve_vertex(b, kordo_first_end).id, b1 = kordo_curve_vertex(b, kordo_last_end).id;
    return (a0 == b0 && a1 == b1) || (a0 == b1 && a1 == b0);
}

bool kordo_curve_is_discrete(const kordo_curve &curve)
{
    int32_t flag = 0;
    return curve.cad_edge && orvel_cad_edge_get_from_tesselation(curve.cad_edge, &flag) == status_ok && flag;
}

double kordo_sewing_tolerance(const kordo_curve &a, const kordo_curve &b)
{
    const kordo_process &process = *a.face->model->process;
    if (process.working_mode == kordo_mode_sliver)
        return process.options.sliver_patches_tolerance.absolute;
    return (kordo_curve_is_discrete(a) || kordo_curve_is_discrete(b) ? process.options.sewing_tolerance_discrete
                                                                     : process.options.sewing_tolerance)
        .absolute;
}

double kordo_shortest_curve_at(const kordo_model &model, const kordo_xyz_vertex &vertex)
{
    double shortest = INFINITY;
    for (int i = 1; i <= vertex.edge_ids.count(); i++) {
        const kordo_curve *curve = model.edge_curve_refs[vertex.edge_ids.key(i)].curve;
        if (kordo_curve_has_length(curve) && !(curve->flags & kordo_curve_point_curve))
            shortest = std::min(shortest, curve->xyz_length);
    }
    return shortest;
}
