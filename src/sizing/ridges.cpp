// The way from a place on one face edge to the same place on another one of its curve, by their relative lengths, and
// the curves along which the surface folds.
#include "sizing/cad_eval.h"
#include "sizing/process.h"
#include "sizing/size_edge.h"

#include <algorithm>
#include <numbers>

constexpr int cad_face_ridge_scope = 4; // the CAD face property that admits ridges when their scope is restricted
constexpr int ridge_samples = 5;

int dcm_edge_map_parameter(const dcm_edge &from, const dcm_edge &to, double t, int &search, double &mapped)
{
    const bool reversed = from.coorientation * to.coorientation < 0;
    const int last = from.support_count - 1, to_last = to.support_count - 1;
    if (t <= from.support_t[0] || t >= from.support_t[last]) {
        const bool start = t <= from.support_t[0];
        mapped = to.support_t[start != reversed ? 0 : to_last];
        return status_ok;
    }
    if ((from.length() > 0) != (to.length() > 0))
        return status_error;
    if (!(from.length() > 0)) { // a pole, where the parameters still run round it
        const double part = (t - from.support_t[0]) / (from.support_t[last] - from.support_t[0]);
        mapped = to.support_t[0] + (reversed ? 1 - part : part) * (to.support_t[to_last] - to.support_t[0]);
        return status_ok;
    }

    int i = std::clamp(search, 0, last - 1);
    if (t < from.support_t[i]) // the sweep starts anew
        i = 0;
    while (i < last - 1 && t > from.support_t[i + 1])
        i++;
    search = i;
    const double step = from.support_t[i + 1] - from.support_t[i];
    const double fraction = step > 0 ? (t - from.support_t[i]) / step : 0;
    double abscissa = from.support_length[i] + fraction * (from.support_length[i + 1] - from.support_length[i]);
    if (reversed)
        abscissa = from.length() - abscissa;
    abscissa = std::clamp(abscissa * to.length() / from.length(), 0.0, to.length());

    const double *lengths = to.support_length.data;
    const int j = std::max(1, static_cast<int>(std::lower_bound(lengths, lengths + to_last, abscissa) - lengths));
    const double gap = lengths[j] - lengths[j - 1];
    const double along = gap > 0 ? (abscissa - lengths[j - 1]) / gap : 0;
    mapped = to.support_t[j - 1] + along * (to.support_t[j] - to.support_t[j - 1]);
    return status_ok;
}

// Unit normal of the edge's face, to its positive side.
static int normal_at(const dcm_edge &edge, double t, vec3 &normal)
{
    vec2 uv;
    vec3 point, su, sv;
    TRY(orvel_cad_edge_curve(edge.cad, t, uv.data(), nullptr, nullptr));
    TRY(orvel_cad_face_surface(edge.face->cad, uv.data(), point.data(), su.data(), sv.data(), nullptr, nullptr,
                               nullptr));
    normal = cross(su, sv);
    const double area = length(normal);
    if (!(area > 0))
        return status_error;
    normal = (edge.face->orientation == -1 ? -1 / area : 1 / area) * normal;
    return status_ok;
}

// Whether the faces of two edges of one curve meet at an angle of at least `cosine` somewhere along it.
static int is_folded(const dcm_edge &a, const dcm_edge &b, double cosine, bool &folded)
{
    double start = 0, end = 0;
    TRY(orvel_cad_edge_get_range(a.cad, &start, &end));
    if (end - start == 0)
        return status_error;
    folded = false;
    int search = 0;
    for (int k = 1; k <= ridge_samples && !folded; k++) {
        const double t = start + k / (ridge_samples + 1.0) * (end - start);
        double other = 0;
        vec3 normal_a, normal_b;
        TRY(dcm_edge_map_parameter(a, b, t, search, other));
        TRY(normal_at(a, t, normal_a));
        TRY(normal_at(b, other, normal_b));
        folded = cosine >= std::clamp(dot(normal_a, normal_b), -1.0, 1.0);
    }
    return status_ok;
}

static int is_ridge(const dcm_edge *const *edges, int count, const veldra_process &run, bool &ridge)
{
    const bool restricted = (run.flags & run_ridges_ralm_scope) != 0;
    ridge = false;
    if (count != 2) {
        ridge = !restricted;
        return status_ok;
    }
    if (edges[0]->face == edges[1]->face) // a seam
        return status_ok;
    for (int i = 0; i < 2 && restricted; i++) {
        int32_t present = 0;
        TRY(orvel_cad_face_query_property(edges[i]->face->cad, cad_face_ridge_scope, &present));
        if (!present)
            return status_ok;
    }
    if (run.refined_ridges_angle < 0)
        return status_error;
    return is_folded(*edges[0], *edges[1], std::cos(run.refined_ridges_angle * 3.141593 / 180), ridge);
}

int pass_mark_ridge_edges(dcm &model)
{
    for (int curve = 1; curve <= model.curve_count(); curve++) {
        const dcm_edge *edges[3];
        int count = 0;
        bool settled = false; // known to be a ridge, or a pole, which is none
        for (const int_pair &use : multimap_items_of_id(model.curves, curve)) {
            const dcm_edge &edge = dcm_edge_of(model, use);
            if (count < 3)
                edges[count++] = &edge;
            settled = settled || (edge.flags & (dcm_edge_ridge | dcm_edge_degenerated));
        }
        bool ridge = false;
        if (!settled)
            TRY(is_ridge(edges, count, *model.run, ridge));
        if (ridge)
            for (const int_pair &use : multimap_items_of_id(model.curves, curve))
                dcm_edge_of(model, use).flags |= dcm_edge_ridge;
    }
    return status_ok;
}
