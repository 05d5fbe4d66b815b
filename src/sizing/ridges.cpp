// Ridges: the curves along which the surface folds, as the ways into the two faces tell at some places, and those where
// other than two face sides meet. They can have a size of their own.
#include "sizing/cad_properties.h"
#include "sizing/process.h"
#include "sizing/size_edge.h"

#include <algorithm>

constexpr int ridge_samples = 5; // along a curve
constexpr double pi = 3.141593;  // in these digits: more of them would turn angles at the very limit

// Whether the face of an edge lies to its left in the parameter plane: who sets out there from the middle of the edge
// crosses the boundary an odd number of times.
static bool has_face_on_left(const dcm_edge &edge)
{
    const vec2 *middle = edge.support_uv + (edge.support_count - 1) / 2, start = 0.5 * (middle[0] + middle[1]);
    const vec2 left{middle[0].y - middle[1].y, middle[1].x - middle[0].x};
    bool inside = false;
    for (const dcm_edge &other : edge.face->edges)
        for (int k = 1; k < other.support_count && !(other.flags & dcm_edge_both_sides); k++) {
            const vec2 *segment = other.support_uv + k - 1;
            const vec2 a = segment[0] - start, b = segment[1] - start;
            const double side_a = cross(left, a), side_b = cross(left, b);
            const bool ahead = (cross(b, a) > 0) == (side_a > side_b);
            if (segment != middle && (side_a > 0) != (side_b > 0) && ahead)
                inside = !inside;
        }
    return inside;
}

// The unit vector along the surface that leads square from an edge into its face.
static int way_into_face(const dcm_edge &edge, bool left, double t, vec3 &way)
{
    vec2 uv, along;
    vec3 point, su, sv;
    TRY(orvel_cad_edge_curve(edge.cad, t, uv.data(), along.data(), nullptr));
    TRY(orvel_cad_face_surface(edge.face->cad, uv.data(), point.data(), su.data(), sv.data(), nullptr, nullptr,
                               nullptr));
    const vec3 normal = cross(su, sv), tangent = along.x * su + along.y * sv;
    way = left ? cross(normal, tangent) : cross(tangent, normal);
    const double size = length(way);
    if (!(size > 0))
        return status_error;
    way = way / size;
    return status_ok;
}

// Whether the faces on both sides of a curve somewhere turn by as much as the angle with this cosine. Their normals
// don't tell: the surfaces may look to opposite sides.
static int is_folded(const dcm_edge &a, const dcm_edge &b, double cosine, bool &folded)
{
    double start = 0, end = 0;
    TRY(orvel_cad_edge_get_range(a.cad, &start, &end));
    if (end - start == 0)
        return status_error;
    const bool left_a = has_face_on_left(a), left_b = has_face_on_left(b);
    folded = false;
    int search = 0;
    for (int k = 1; k <= ridge_samples && !folded; k++) {
        const double t = start + k / (ridge_samples + 1.0) * (end - start);
        double other = 0;
        vec3 way_a, way_b;
        TRY(dcm_edge_map_parameter(a, b, t, search, other));
        TRY(way_into_face(a, left_a, t, way_a));
        TRY(way_into_face(b, left_b, other, way_b));
        folded = cosine >= std::clamp(-dot(way_a, way_b), -1.0, 1.0);
    }
    return status_ok;
}

static int is_ridge(const dcm_edge *const *edges, int count, const veldra_process &run, bool &ridge)
{
    const bool restricted = (run.flags & run_ridges_ralm_scope) != 0;
    ridge = false;
    if (edges[0]->curve_sides != 2) {
        ridge = !restricted;
        return status_ok;
    }
    if (count == 1 || edges[0]->face == edges[1]->face) // a line inside a face, or a seam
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
        const dcm_edge *edges[2] = {};
        int count = 0;
        bool settled = false; // known to be a ridge, or a pole, which is none
        for (const int_pair &use : multimap_items_of_id(model.curves, curve)) {
            const dcm_edge &edge = dcm_edge_of(model, use);
            if (count < 2)
                edges[count++] = &edge;
            settled = settled || (edge.flags & (dcm_edge_ridge | dcm_edge_degenerated));
        }
        bool ridge = false;
        if (count > 0 && !settled)
            TRY(is_ridge(edges, count, *model.run, ridge));
        if (ridge)
            for (const int_pair &use : multimap_items_of_id(model.curves, curve))
                dcm_edge_of(model, use).flags |= dcm_edge_ridge;
    }
    return status_ok;
}
