// Keeps vertices in space in line with the points of the parameter planes: ends that meet in the plane of a face are
// one vertex.
#include "kordo/xyztopo/coherence.h"

#include "kordo/core/identities.h"

int kordo_report_uv_topology_to_xyz(kordo_model &model)
{
    buffer<int> vertex_at; // of the face at hand, by uv point
    for (kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face))
            continue;
        TRY(vertex_at.resize(face->uv_points.count() + 1));
        vertex_at.fill(0);
        for (kordo_curve *curve : face->curves) {
            if (!curve || (!kordo_curve_is_present(curve) && !(curve->flags & kordo_curve_point_curve)))
                continue;
            for (const int end : {kordo_first_end, kordo_last_end}) {
                int &vertex = vertex_at[kordo_curve_uv_point(*curve, end).id];
                if (vertex)
                    kordo_model_merge_xyz_vertices(model, curve->xyz_vertex_ids[end], vertex);
                else
                    vertex = kordo_curve_vertex(*curve, end).id;
            }
        }
    }
    return status_ok;
}

// Tells about the ends of one uv point that are several vertices, each against the first.
static int verify_face(const kordo_model &model, const kordo_face &face, buffer<int> &vertex_at)
{
    TRY(vertex_at.resize(face.uv_points.count() + 1));
    vertex_at.fill(0);
    const auto tell = [&](const char *format, int a, int b) {
        char text[128];
        format_text(text, format, a, b);
        kordo_message_emit(model.process, -1, text);
    };
    for (const kordo_curve *curve : face.curves) {
        if (!kordo_curve_is_present(curve))
            continue;
        const int ends[2] = {kordo_curve_vertex(*curve, 0).id, kordo_curve_vertex(*curve, 1).id};
        if (curve->flags & kordo_curve_degenerated) {
            if (ends[0] != ends[1])
                tell("degen/xyz_id problem : %ld != %ld \n", ends[0], ends[1]);
            continue;
        }
        for (const int end : {kordo_first_end, kordo_last_end}) {
            int &vertex = vertex_at[kordo_curve_uv_point(*curve, end).id];
            if (!vertex)
                vertex = ends[end];
            else if (vertex != ends[end])
                tell("uvid prolem : %ld != %ld \n", ends[end], vertex);
        }
    }
    return status_ok;
}

int kordo_verify_topology_coherence(kordo_model &model)
{
    buffer<int> vertex_at;
    for (const kordo_face *face : model.faces)
        if (kordo_face_is_present(face))
            TRY(verify_face(model, *face, vertex_at));
    return status_ok;
}
