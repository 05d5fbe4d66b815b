// Searches among the curves of a face by a bucket grid over its uv box. A query reads every cell within reach, so that
// an end also meets the curves on the other side of a cell's border.
#include "kordo/uvtopo/uv_cleaning_ends.h"

#include "foundation/geometry.h"
#include "kordo/core/identities.h"
#include "kordo/xyztopo/curve_measure.h"
#include "sizing/cad_eval.h"

#include <algorithm>

// A merge answers 0 as well when the two were one before.
int join_in_uv(const curve_end &a, const curve_end &b)
{
    kordo_face_merge_uv_points(*a.curve->face, a.curve->uv_point_ids[a.end], b.curve->uv_point_ids[b.end]);
    return a.point().id == b.point().id ? status_ok : status_no_memory;
}

int join(const curve_end &a, const curve_end &b)
{
    TRY(join_in_uv(a, b));
    kordo_model_merge_xyz_vertices(*a.curve->face->model, a.curve->xyz_vertex_ids[a.end],
                                   b.curve->xyz_vertex_ids[b.end]);
    return a.vertex().id == b.vertex().id ? status_ok : status_no_memory;
}

bool has_closed_ends(const kordo_curve &curve)
{
    if (!(curve.flags & kordo_curve_closed_ends_identified))
        return false;
    const vec2 apart = kordo_curve_end(curve, kordo_last_end).uv - kordo_curve_end(curve, kordo_first_end).uv;
    const vec2 extents = kordo_curve_uv_box(curve).extents();
    return 2 * std::fabs(apart.x) <= extents.x && 2 * std::fabs(apart.y) <= extents.y;
}

curve_sample sample_between(const kordo_face &face, const curve_sample &a, const curve_sample &b, double t)
{
    const curve_sample on_chord = {a.t + t * (b.t - a.t), a.uv + t * (b.uv - a.uv), a.xyz + t * (b.xyz - a.xyz)};
    curve_sample sample = on_chord;
    return cad_eval_face_point(face.cad_face, sample.uv, sample.xyz) == 0 ? sample : on_chord;
}

double project_on_curve(const kordo_curve &curve, const vec2 &uv, curve_place &nearest)
{
    double distance2 = INFINITY;
    for (int i = curve.first_sample; i < curve.last_sample; i++) {
        double t;
        const double d2 = point_segment_dist2_2d(uv, curve.samples[i].uv, curve.samples[i + 1].uv, t);
        if (d2 < distance2) {
            distance2 = d2;
            nearest = {i, t};
        }
    }
    return distance2;
}

// ---- Searches ----

constexpr double cells_a_curve = 0.1;
constexpr double grid_margin = 1e-9; // in parts of the diagonal of the uv box

static int enter_curve(grid2d &grid, const kordo_curve &curve)
{
    const kordo_box<vec2> box = kordo_curve_uv_box(curve);
    return grid2d_insert_box(grid, box.low, box.high, curve.xyz_edge_id);
}

int kordo_face_build_curve_uv_grid(kordo_face &face)
{
    const int size = std::max(1, static_cast<int>(cells_a_curve * face.curves.count()));
    owned<grid2d> grid = grid2d_new(face.uv_box.low, face.uv_box.high, size, size, grid_margin * face.uv_diagonal);
    if (!grid)
        return status_no_memory;
    for (const kordo_curve *curve : face.curves) {
        if (curve)
            TRY(enter_curve(*grid, *curve));
    }
    face.curve_uv_grid = std::move(grid);
    return status_ok;
}

int uv_search_start(uv_search &search)
{
    search.face.curve_uv_grid.reset();
    return search.face.curves.count() < kordo_few_curves ? status_ok : kordo_face_build_curve_uv_grid(search.face);
}

int uv_search_add(uv_search &search, const kordo_curve &curve)
{
    return search.in_grid() ? enter_curve(*search.face.curve_uv_grid, curve) : status_ok;
}

static int find_all(uv_search &search)
{
    for (kordo_curve *curve : search.face.curves) {
        if (kordo_curve_is_present(curve))
            TRY(search.found.append(curve));
    }
    return status_ok;
}

int uv_search_around(uv_search &search, const vec2 &uv)
{
    search.found.clear();
    if (!search.in_grid())
        return find_all(search);
    TRY(search.seen.resize(search.face.curves.count()));
    search.query++;
    grid2d_box_iter it;
    grid2d_box_iter_begin(it, *search.face.curve_uv_grid, uv - search.reach, uv + search.reach);
    while (grid2d_box_iter_next(it)) {
        kordo_curve *curve = search.face.model->edge_curve_refs[it.item()].curve;
        if (!kordo_curve_is_present(curve) || search.seen[curve->index_in_face] == search.query)
            continue;
        search.seen[curve->index_in_face] = search.query;
        TRY(search.found.append(curve));
    }
    std::sort(search.found.begin(), search.found.end(),
              [](const kordo_curve *a, const kordo_curve *b) { return a->index_in_face < b->index_in_face; });
    return status_ok;
}
