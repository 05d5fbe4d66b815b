// Sizes where the boundaries of a face come close to each other along it, as in narrow faces and beside close curves.
#include "gradation/gradation.h"

#include "proximity/proximity.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"

#include <algorithm>

constexpr double least_distance = 1e-6; // relative to the model
constexpr double facing = -0.7;         // cosine between the directions in which two boundaries see their face

// Curves with a tag bound their faces on either side.
static int add_tagged_curves(const dcm &model, orvel_mesh *mesh)
{
    for (int id = 1; id <= model.curve_count(); id++) {
        const dcm_edge &edge = dcm_edge_of(model, *multimap_items_of_id(model.curves, id));
        int32_t tag = 0;
        TRY(orvel_cad_edge_get_tag(edge.cad, &tag));
        if (tag)
            TRY(gradation_add_segments(edge.points, edge.id, mesh));
    }
    return status_ok;
}

static void lower_size(const veldra_process &run, orvel_sizemap *map, int vertex, float &size)
{
    double found = 0;
    if (orvel_sizemap_iso_mesh_vertex_get_size(map, vertex, &found) != status_ok || !(found > 0))
        return;
    const double wanted = found * run.surface_proximity_ratio;
    if (wanted < static_cast<double>(size))
        size = static_cast<float>(std::max(wanted, run.params.min_size));
}

static void lower_metric(const veldra_process &run, orvel_sizemap *map, int vertex, aniso_metric &metric)
{
    const veldra_params &params = run.params;
    map_tensor found;
    aniso_metric wanted;
    if (gradation_is_ignored(metric) ||
        orvel_sizemap_aniso_mesh_vertex_get_metric(map, vertex, found.data()) != status_ok)
        return;
    if (metric_from_tensor(found, wanted) != status_ok) // six zeros where no boundary is close
        return;
    wanted.weight = 1;
    for (float &size : wanted.sizes)
        size = static_cast<float>(std::min(
            std::max(static_cast<double>(size) * run.surface_proximity_ratio, params.min_size), params.max_size));
    size_combine_metrics(params, metric, wanted, metric);
}

int sizes_apply_surface_proximity(dcm &model)
{
    const veldra_process &run = *model.run;
    const veldra_params &params = run.params;
    surface_input input;
    TRY(gradation_surface_input(model, input));
    TRY(add_tagged_curves(model, input.mesh));
    const double growth = params.gradation > 0 ? params.gradation : 1;
    orvel_sizemap *map = orvel_proximity2D_compute_core(
        input.mesh, 1 / prox_layer_factor(std::max(run.surface_proximity_layers, 0), growth), params.max_size,
        params.anisotropic(), least_distance, facing);
    if (!map) // the sizes stay as they are
        return status_ok;
    if (run.debug) {
        (void)orvel_mesh_write_mesh(input.mesh, "debug_new_2d.mesh"); // the run goes on without
        (void)orvel_sizemap_write_sol(map, "debug_new_2d.sol");
    }
    for (int p = 0; p < model.point_count(); p++) {
        if (params.anisotropic())
            lower_metric(run, map, p + 1, model.sizes[p]);
        else
            lower_size(run, map, p + 1, model.sizes[p].size());
    }
    return status_ok;
}
