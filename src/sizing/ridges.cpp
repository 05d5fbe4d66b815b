// Ridges: the curves along which the surface folds, as the normals of the two faces tell at some places, and those
// where other than two faces meet. They can have a size of their own.
#include "sizing/cad_properties.h"
#include "sizing/process.h"
#include "sizing/size_edge.h"

#include <algorithm>

constexpr int ridge_samples = 5; // along a curve
constexpr double pi = 3.141593;  // in these digits: more of them would turn angles at the very limit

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

// Whether the normals on both sides of a curve are somewhere as far apart as the angle with this cosine.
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
    return is_folded(*edges[0], *edges[1], std::cos(run.refined_ridges_angle * pi / 180), ridge);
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
