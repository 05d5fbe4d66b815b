// Faces that have edges with one id are joined there as far as the tolerance reaches. Where the CAD is less precise the
// mesh is open, and a use of the edge that is still free tells it.
#include "kordo/core/parted_edges.h"

#include "kordo/xyztopo/curve_measure.h"

constexpr int message_doubtful_cad = 4210;
constexpr int most_told = 5;
constexpr double side_by_side = 0.3; // of their length; farther apart, two pieces of one curve follow each other

namespace
{

struct edge_use {
    int edge; // the same for all uses
    const kordo_curve *curve;
    bool is_free; // no other face is joined there
};

} // namespace

static int list_uses(const kordo_model &model, buffer<edge_use> &uses)
{
    for (const kordo_face *face : model.faces)
        for (const kordo_curve *curve : face->curves)
            if (kordo_face_is_present(face) && kordo_curve_is_edge(curve) && kordo_curve_has_length(curve) &&
                !(curve->flags & kordo_curve_seam) && kordo_curve_input_edge(*curve))
                TRY(uses.append({kordo_curve_input_edge(*curve), curve,
                                 kordo_curve_is_boundary(curve) && kordo_curve_xyz_edge(*curve).use_count == 1}));
    std::stable_sort(uses.begin(), uses.end(), [](const edge_use &a, const edge_use &b) { return a.edge < b.edge; });
    return status_ok;
}

// The distance of the sample of `from` that lies farthest from `to`, or of the first one beyond the reach.
static double farthest(const kordo_curve &from, const kordo_curve &to, double reach)
{
    constexpr int samples = 32;
    const int step = std::max(1, (from.last_sample - from.first_sample) / samples);
    double farthest2 = 0;
    for (int k = from.first_sample; k <= from.last_sample && farthest2 <= reach * reach; k += step)
        farthest2 = std::max(farthest2, kordo_nearest_place(to, from.samples[k].xyz).distance2);
    return std::sqrt(farthest2);
}

// A use of the same edge by another face that lies beside this free one but not within the tolerance; or null. Of two
// free ones the later one has the earlier one.
static const kordo_curve *find_parted(const kordo_model &model, const buffer<edge_use> &uses, int i, double &apart)
{
    const double tolerance = model.process->options.sewing_tolerance.absolute;
    const kordo_curve &b = *uses[i].curve;
    int first = i;
    while (first > 0 && uses[first - 1].edge == uses[i].edge)
        first--;
    for (int j = first; j < uses.count && uses[j].edge == uses[i].edge; j++) {
        const kordo_curve &a = *uses[j].curve;
        if ((j >= i && uses[j].is_free) || int_set_find(kordo_curve_xyz_edge(a).face_ids, b.face->face_id))
            continue; // where the face of b is joined with another piece of its own
        const double shorter = std::min(a.xyz_length, b.xyz_length);
        const double reach = std::min(side_by_side * shorter, kordo_edge_reach(shorter, model.diagonal));
        if (reach <= tolerance)
            continue;
        apart = std::min(farthest(a, b, reach), farthest(b, a, reach));
        if (apart > tolerance && apart <= reach)
            return &a;
    }
    return nullptr;
}

int kordo_report_parted_edges(kordo_model &model)
{
    buffer<edge_use> uses;
    int told = 0, last = -1; // use told of: the face's other pieces of the edge need no words of their own
    TRY(list_uses(model, uses));
    for (int i = 0; i < uses.count && told < most_told; i++) {
        if (!uses[i].is_free ||
            (last >= 0 && uses[i].edge == uses[last].edge && uses[i].curve->face == uses[last].curve->face))
            continue;
        double apart = 0;
        const kordo_curve *other = find_parted(model, uses, i, apart);
        if (!other)
            continue;
        int32_t ids[3] = {0, 0, 0};
        char text[513];
        TRY(orvel_cad_edge_get_id(other->cad_edge, &ids[0]));
        TRY(orvel_cad_face_get_id(other->face->cad_face, &ids[1]));
        TRY(orvel_cad_face_get_id(uses[i].curve->face->cad_face, &ids[2]));
        format_text(text,
                    "The CAD edges with id %ld on the CAD faces with ids %ld and %ld lie %g apart, which is more than "
                    "sewing_tolerance, %g: the mesh is open between them\n",
                    ids[0], ids[1], ids[2], apart, model.process->options.sewing_tolerance.absolute);
        kordo_message_emit_data(model.process, message_doubtful_cad, ids, 3, nullptr, 0, text);
        model.lost_count++;
        told++;
        last = i;
    }
    return status_ok;
}
