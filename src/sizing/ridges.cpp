// Ridges: the curves along which the surface folds, as the ways into the two faces tell at some places, and those where
// other than two face sides meet. They can have a size of their own.
#include "foundation/grid.h"
#include "sizing/cad_properties.h"
#include "sizing/process.h"
#include "sizing/size_edge.h"

#include <algorithm>

constexpr int ridge_samples = 5; // along a curve
constexpr double pi = 3.141593;  // in these digits: more of them would turn angles at the very limit

namespace
{

struct uv_segment {
    vec2 ends[2];
};

} // namespace

// Whether the face lies to the left of a segment of its boundary in the parameter plane: who sets out there crosses the
// boundary an odd number of times. Not from the middle: symmetric holes have the ends of their edges straight across
// from it, and these meet but for rounding.
static bool has_face_on_left(const buffer<uv_segment> &segments, const grid2d &grid, int own)
{
    constexpr double part_way = 0.43;
    const vec2 *ends = segments[own].ends, start = ends[0] + part_way * (ends[1] - ends[0]);
    const vec2 left{ends[0].y - ends[1].y, ends[1].x - ends[0].x};
    const int along = std::abs(left.x) > std::abs(left.y) ? 0 : 1, across = 1 - along; // the way there
    vec2 low = start, high = start;
    (left[along] > 0 ? high : low)[along] = left[along] > 0 ? INFINITY : -INFINITY;

    bool inside = false;
    grid2d_box_iter it;
    grid2d_box_iter_begin(it, grid, low, high);
    while (grid2d_box_iter_next(it)) {
        const vec2 &a = segments[it.item()].ends[0], &b = segments[it.item()].ends[1];
        if (it.item() == own || (a[across] > start[across]) == (b[across] > start[across]))
            continue;
        const double part = (start[across] - a[across]) / (b[across] - a[across]);
        const double crossing = std::clamp(a[along] + part * (b[along] - a[along]), std::min(a[along], b[along]),
                                           std::max(a[along], b[along]));
        // A segment stands in several cells, and counts in the one where it is crossed.
        if (crossing > low[along] && crossing < high[along] && grid.index(along, crossing) == it.cell[along])
            inside = !inside;
    }
    return inside;
}

// Marks the edges that have their face on the left.
static int mark_sides(dcm_face &face)
{
    buffer<uv_segment> segments;
    for (const dcm_edge &edge : face.edges)
        for (int k = 1; k < edge.support_count && !(edge.flags & dcm_edge_both_sides); k++)
            TRY(segments.append({{edge.support_uv[k - 1], edge.support_uv[k]}}));
    if (segments.empty())
        return status_ok;
    const owned<grid2d> grid = grid2d_new(face.uv_min, face.uv_max, segments.count, segments.count, 0);
    if (!grid)
        return status_no_memory;
    for (int i = 0; i < segments.count; i++) {
        const vec2 &a = segments[i].ends[0], &b = segments[i].ends[1];
        const vec2 low{std::min(a.x, b.x), std::min(a.y, b.y)}, high{std::max(a.x, b.x), std::max(a.y, b.y)};
        TRY(grid2d_insert_box(*grid, low, high, i));
    }
    int first = 0; // segment of an edge
    for (dcm_edge &edge : face.edges) {
        if (edge.flags & dcm_edge_both_sides)
            continue;
        if (has_face_on_left(segments, *grid, first + (edge.support_count - 1) / 2))
            edge.flags |= dcm_edge_face_on_left;
        first += edge.support_count - 1;
    }
    return status_ok;
}

// The unit vector along the surface that leads square from an edge into its face.
static int way_into_face(const dcm_edge &edge, double t, vec3 &way)
{
    vec2 uv, along;
    vec3 point, su, sv;
    TRY(orvel_cad_edge_curve(edge.cad, t, uv.data(), along.data(), nullptr));
    TRY(orvel_cad_face_surface(edge.face->cad, uv.data(), point.data(), su.data(), sv.data(), nullptr, nullptr,
                               nullptr));
    const vec3 normal = cross(su, sv), tangent = along.x * su + along.y * sv;
    way = edge.flags & dcm_edge_face_on_left ? cross(normal, tangent) : cross(tangent, normal);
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
    folded = false;
    int search = 0;
    for (int k = 1; k <= ridge_samples && !folded; k++) {
        const double t = start + k / (ridge_samples + 1.0) * (end - start);
        double other = 0;
        vec3 way_a, way_b;
        TRY(dcm_edge_map_parameter(a, b, t, search, other));
        TRY(way_into_face(a, t, way_a));
        TRY(way_into_face(b, other, way_b));
        folded = cosine >= std::clamp(-dot(way_a, way_b), -1.0, 1.0);
    }
    return status_ok;
}

static int is_ridge(const dcm_edge *const *edges, int count, const veldra_process &run, bool &ridge)
{
    const bool restricted = run.ridges_refinement_ralm_scope != 0;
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
    for (dcm_face &face : model.faces)
        TRY(mark_sides(face));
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
