// The stages of the sewing and its work on whole curves. The tolerances grow from stage to stage, so that what lies
// closest together is joined first and a wide tolerance finds little left to confuse.
#include "kordo/xyztopo/sewing.h"

#include "foundation/heap_sort.h"
#include "kordo/core/identities.h"
#include "kordo/core/model_build.h"
#include "kordo/xyztopo/collapse.h"
#include "kordo/xyztopo/curve_measure.h"
#include "kordo/xyztopo/proximity_grid.h"

#include <algorithm>
#include <cmath>

// ---- Stages ----

// The sewing tolerances at a part of their value, for as long as it lives.
struct scaled_tolerances {
    kordo_options &options;
    const double sewing = options.sewing_tolerance.absolute;
    const double discrete = options.sewing_tolerance_discrete.absolute;

    void scale(double part)
    {
        options.sewing_tolerance.absolute = part * sewing;
        options.sewing_tolerance_discrete.absolute = part * discrete;
    }
    ~scaled_tolerances()
    {
        options.sewing_tolerance.absolute = sewing;
        options.sewing_tolerance_discrete.absolute = discrete;
    }
};

constexpr double stage_scales[] = {0.01, 0.1, 1};
constexpr int sewing_mask = kordo_mark_conflict;

// Runs a step at growing tolerances, and at the full ones last.
template <class sewing_step> static int in_stages(kordo_model &model, const char *name, sewing_step step)
{
    TRY(kordo_proximity_grid_need(model)); // for the full tolerances
    scaled_tolerances tolerances{model.process->options};
    for (int stage = 1; stage <= 3; stage++) {
        const double scale = stage_scales[stage - 1];
        tolerances.scale(scale);
        kordo_trace(model, scale < 1 ? 30 : 20, "  sewing tolerances : %e %e \n",
                    tolerances.options.sewing_tolerance.absolute,
                    tolerances.options.sewing_tolerance_discrete.absolute);
        TRY(kordo_model_analyse_topology(model));
        kordo_trace(model, 20, "Processing %sXYZ topology - step %ld-1...\n", name, stage);
        TRY(step(stage, scale));
        if (scale < 1 && model.process->options.debug) {
            kordo_trace(model, 20, "Analysing topology...\n");
            TRY(kordo_model_analyse_topology(model));
        }
    }
    return status_ok;
}

static int detect_degenerated_curves(kordo_model &model)
{
    for (kordo_face *face : model.faces)
        if (face && !(face->flags & kordo_face_removed) &&
            (model.process->working_mode != kordo_mode_sliver || (face->flags & kordo_face_sliver)))
            TRY(kordo_detect_degenerated_curves(*face));
    return status_ok;
}

int kordo_sew_xyz_topology(kordo_model &model)
{
    return in_stages(model, "", [&model](int stage, double scale) {
        if (scale < 1) // at the full tolerance short edges are still edges
            TRY(detect_degenerated_curves(model));
        TRY(kordo_sew_curve_ends_by_projection(model, sewing_mask, scale));
        kordo_trace(model, 20, "Processing XYZ topology - step %ld-2...\n", stage);
        return kordo_sew_overlapping_curves(model, sewing_mask);
    });
}

int kordo_sew_wires_by_proximity(kordo_model &model)
{
    if (model.wires.empty())
        return status_ok;
    return in_stages(model, "wire ", [&model](int, double scale) {
        TRY(kordo_sew_wire_ends_by_proximity(model, sewing_mask, scale));
        return scale < 1 ? status_ok : kordo_sew_curve_ends_by_projection(model, sewing_mask);
    });
}

int kordo_sew_wires_by_projection(kordo_model &model)
{
    if (model.wires.empty())
        return status_ok;
    return in_stages(model, "wire ", [&model](int, double scale) {
        TRY(kordo_sew_wire_ends_by_projection(model, sewing_mask, scale));
        return scale < 1 ? status_ok : kordo_sew_curve_ends_by_projection(model, sewing_mask);
    });
}

// ---- Curves that are points ----

static bool has_one_uv_point(const kordo_curve &curve)
{
    return kordo_curve_uv_point(curve, kordo_first_end).id == kordo_curve_uv_point(curve, kordo_last_end).id;
}

int kordo_detect_degenerated_curves(kordo_face &face)
{
    kordo_model &model = *face.model;
    if (face.flags & kordo_face_removed)
        return status_ok;
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_has_length(curve))
            continue;
        if (!(curve->flags & kordo_curve_point_curve) && kordo_curve_is_point_in_space(*curve)) {
            const bool closed = has_one_uv_point(*curve);
            kordo_trace(model, 20, "%s degenerated curve %ld @%ld \n", closed ? "Keeping" : "Found", curve->xyz_edge_id,
                        face.face_id);
            if (closed)
                continue;
            curve->flags |= kordo_curve_degenerated;
            kordo_model_merge_xyz_vertices(model, curve->xyz_vertex_ids[0], curve->xyz_vertex_ids[1]);
        }
        curve->flags &= ~kordo_curve_small;
        if (kordo_curve_has_length(curve) && model.process->options.sewing_tolerance.absolute > curve->xyz_length)
            curve->flags |= kordo_curve_small;
    }
    return status_ok;
}

// ---- Overlapping curves ----

struct overlap {
    double weight = 0; // mean squared distance
    int edge_id = 0;
};

struct overlap_pass {
    kordo_model &model;
    int mask = 0;
    bool in_sliver = false;
    buffer<overlap> overlaps = {};
    int_set faces = {};
};

// Whether a curve closes a face that has a rim as well. It isn't sewn: what the rims of two faces share tells whether
// these are one, or the sides of a thin wall.
static bool is_seam_beside_rim(const kordo_curve &curve)
{
    const auto &all = curve.face->curves;
    return kordo_curve_closes_face(curve) && std::any_of(all.begin(), all.end(), [](const kordo_curve *other) {
               return kordo_curve_has_length(other) && kordo_curve_is_boundary(other) &&
                      !kordo_curve_closes_face(*other);
           });
}

// The curves that lie on one, the closest first.
static int find_overlaps(overlap_pass &pass, const kordo_curve &curve)
{
    kordo_model &model = pass.model;
    const int cell = kordo_proximity_grid_cell_of_point(model, kordo_curve_end(curve, kordo_first_end).xyz);
    const int_set &ids = model.grid_cells[cell];
    pass.overlaps.clear();
    for (int i = 1; i <= ids.count(); i++) {
        const kordo_curve *other = model.edge_curve_refs[ids.key(i)].curve;
        if (other == &curve || !kordo_curve_has_length(other) || !kordo_curves_join_same_vertices(curve, *other))
            continue;
        const double tolerance = kordo_sewing_tolerance(*other, curve);
        double largest = 0, mean = 0;
        if (kordo_curves_xyz_distance(*other, curve, tolerance * tolerance,
                                      kordo_curve_compare_orientation(curve, *other), largest, mean))
            TRY(pass.overlaps.append({mean, other->xyz_edge_id}));
    }
    heap_sort_by_weight(pass.overlaps.count, pass.overlaps.data);
    return status_ok;
}

// The first face of an edge that is in a set, or 0.
static int shared_face(const kordo_xyz_edge &edge, const int_set &faces)
{
    for (int i = 1; i <= edge.face_ids.count(); i++)
        if (hash_find(faces, edge.face_ids.key(i)))
            return edge.face_ids.key(i);
    return 0;
}

static int add_faces(const kordo_xyz_edge &edge, int_set &faces)
{
    for (int i = 1; i <= edge.face_ids.count(); i++)
        TRY(hash_stored(hash_insert(faces, edge.face_ids.key(i))));
    return status_ok;
}

// An edge takes one curve of a face. Where two ask for the place at nearly the same distance, the one that came second
// goes before those that lie about as close, so that the conflict shows before they are taken.
static int order_conflicts(overlap_pass &pass, const kordo_curve &curve)
{
    constexpr double as_close = 0.5;
    const kordo_model &model = pass.model;
    buffer<overlap> &found = pass.overlaps;
    const kordo_xyz_edge &own = kordo_curve_xyz_edge(curve);
    hash_clear(pass.faces);
    TRY(add_faces(own, pass.faces));
    int k = 0, face = 0;
    for (; k < found.count; k++) {
        const kordo_xyz_edge &edge = *model.xyz_edges[found[k].edge_id];
        face = shared_face(edge, pass.faces);
        if (face)
            break;
        TRY(add_faces(edge, pass.faces));
    }
    if (k == 0 || k == found.count)
        return status_ok;
    int rival = -1; // the closer one with that face; the curve itself when none
    if (!hash_find(own.face_ids, face))
        for (rival = k - 1; rival > 0 && !hash_find(model.xyz_edges[found[rival].edge_id]->face_ids, face);)
            rival--;
    const double closest = rival < 0 ? 0 : found[rival].weight;
    int place = k;
    while (place - 1 > rival && found[k].weight - found[place - 1].weight < as_close * (found[k].weight - closest))
        place--;
    if (place < k) {
        std::swap(found[k], found[place]);
        kordo_trace(model, 50, "face overlap%ld corrected for %ld-%ld \n", rival < 0 ? 1 : 2, curve.face->face_id,
                    face);
    }
    return status_ok;
}

// Whether what lies on a curve lies clearly nearer to a third one: then these two become one edge first, each in its
// turn. A face may be so narrow that its long sides lie within the tolerance, and the neighbours of both.
static bool has_nearer_partner(const overlap_pass &pass, const kordo_xyz_edge &own, const overlap &found)
{
    constexpr double clearly = 0.5; // of the squared distance
    kordo_model &model = pass.model;
    const kordo_curve &curve = *model.edge_curve_refs[found.edge_id].curve;
    const int_set &ids =
        model.grid_cells[kordo_proximity_grid_cell_of_point(model, kordo_curve_end(curve, kordo_first_end).xyz)];
    for (int i = 1; i <= ids.count(); i++) {
        const kordo_curve *other = model.edge_curve_refs[ids.key(i)].curve;
        double largest = 0, mean = 0;
        if (kordo_curve_has_length(other) && kordo_curve_xyz_edge(*other).id != own.id &&
            kordo_curve_xyz_edge(*other).id != kordo_curve_xyz_edge(curve).id && other->face != curve.face &&
            kordo_curves_join_same_vertices(curve, *other) &&
            kordo_curves_xyz_distance(curve, *other, found.weight, kordo_curve_compare_orientation(curve, *other),
                                      largest, mean) &&
            mean < clearly * found.weight)
            return true;
    }
    return false;
}

// Makes one edge of a curve and what lies on it; the mark that the edge gets.
static int identify_overlaps(const overlap_pass &pass, const kordo_curve &curve)
{
    kordo_model &model = pass.model;
    for (const overlap &found : pass.overlaps) {
        const kordo_xyz_edge &own = kordo_curve_xyz_edge(curve), &edge = *model.xyz_edges[found.edge_id];
        const kordo_curve &other = *model.edge_curve_refs[found.edge_id].curve;
        if (own.id == edge.id)
            continue;
        if (shared_face(own, edge.face_ids) && !pass.in_sliver)
            return kordo_mark_done | kordo_mark_conflict;
        if (has_nearer_partner(pass, own, found))
            break; // its turn comes, and nothing that lies farther off may come before
        if (kordo_curves_can_identify(curve, other))
            kordo_model_merge_xyz_edges(model, curve.xyz_edge_id, found.edge_id);
    }
    return kordo_mark_done | kordo_mark_complete;
}

static int sew_overlaps_of(overlap_pass &pass, const kordo_curve &curve)
{
    const int mark = kordo_curve_xyz_edge(curve).mark;
    if (!(mark & kordo_mark_again) && (mark & (kordo_mark_done | pass.mask)))
        return status_ok;
    TRY(find_overlaps(pass, curve));
    if (pass.overlaps.empty())
        return status_ok;
    TRY(order_conflicts(pass, curve));
    const int new_mark = identify_overlaps(pass, curve);
    kordo_curve_xyz_edge(curve).mark = new_mark;
    return status_ok;
}

static int sew_overlaps(overlap_pass &pass)
{
    constexpr int buckets = 11;
    TRY(hash_resize(pass.faces, buckets, buckets));
    for (kordo_face *face : pass.model.faces) {
        TRY(kordo_check_interrupt_in_loop(*pass.model.process));
        if (!face || (pass.in_sliver && !(face->flags & kordo_face_sliver)))
            continue;
        for (const kordo_curve *curve : face->curves)
            if (kordo_curve_has_length(curve) && !is_seam_beside_rim(*curve))
                TRY(sew_overlaps_of(pass, *curve));
    }
    return status_ok;
}

int kordo_sew_overlapping_curves(kordo_model &model, int mask)
{
    overlap_pass pass{model, mask, model.process->working_mode == kordo_mode_sliver};
    if (!pass.in_sliver && !model.process->options.process_3d_topology)
        return status_ok;
    TRY(kordo_proximity_grid_need(model));
    const int status = sew_overlaps(pass);
    for (int id = 1; id <= model.xyz_edges.count(); id++)
        if (kordo_xyz_edge *edge = model.xyz_edges[id])
            edge->mark &= ~(kordo_mark_done | kordo_mark_again);
    return status;
}
